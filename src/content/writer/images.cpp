/* Writes images. */
#include "content/writer/writer.h"

namespace tovk {
namespace {

// Callers pass only device families, so whatever is neither gray nor RGB is CMYK.
std::string_view abbreviationOf(BXAtom deviceFamily) {
  return deviceFamily == atoms::DeviceGray ? "/G" : deviceFamily == atoms::DeviceRGB ? "/RGB" : "/CMYK";
}

}  // namespace

void PDEContentWriterState::writeImage(PDEImageRec& image) {
  noteProcSets(image);
  const uint32_t parameters = image.isMask() ? uint32_t{fillColor} : 0;
  // The image matrix is written as a `cm`, so the image always gets its own q to keep that from
  // later elements. Only a mask paints with the fill color; other images need no color parameter.
  beginPainting({.state = image.gstate.get(),
                 .parameters = parameters,
                 .fill = image.maskPaint.get(),
                 .matrixLast = true},
                image.matrix, OwnLevel::always);
  if (image.xObject)
    out_.name(names_.PDEContentGetResourceName(*image.xObject, PDEResourceKind::image)).line("Do");
  else
    writeInlineImage(image);
}

void PDEContentWriterState::noteProcSets(PDEImageRec& image) {
  KelObj space = image.colorSpace ? image.colorSpace->kelObj() : image.entry(atoms::ColorSpace);
  // An indexed image is also classed by its base space, element 1 of the array: [/Indexed
  // /DeviceGray ...] sets both indexedImages and grayImages.
  if (!image.isMask() && isArray(space) && familyOf(space) == atoms::Indexed) {
    procSets_ |= indexedImages;
    space = KelArrayGet(space, 1);
  }
  const bool isGray =
      image.isMask() || familyOf(space) == atoms::DeviceGray || familyOf(space) == atoms::CalGray;
  procSets_ |= isGray ? grayImages : colorImages;
}

void PDEContentWriterState::writeInlineImage(PDEImageRec& image) {
  const PDEImageAttrs& attrs = image.attributes();
  out_.line("BI");
  out_.text("/W ").PDEWriteBufPutInt(attrs.width).line("");
  out_.text("/H ").PDEWriteBufPutInt(attrs.height).line("");
  // A mask has one bit per sample and no color space, so /CS is left out.
  if (image.isMask()) {
    out_.line("/IM true").line("/BPC 1");
  } else {
    PDEColorSpaceRec& space = required(image.storedSpace());
    out_.text("/BPC ").PDEWriteBufPutInt(attrs.bitsPerComponent).line("");
    out_.text("/CS ");
    // Device spaces have short names in inline images; any other space is referred to by its
    // resource name.
    if (space.isDevice())
      out_.text(abbreviationOf(space.family));
    else
      out_.name(names_.PDEContentGetResourceName(space, PDEResourceKind::colorSpace));
    out_.line("");
  }
  if (attrs.flags & kPDEImageInterpolate) out_.line("/I true");
  if (attrs.intent != BXAtomNull && attrs.intent != atoms::empty)
    out_.text("/Intent ").name(attrs.intent).line("");
  if (const Vector<BXFixed> decode = image.decode(); !decode.empty())
    out_.text("/D ").fixedArray(decode, exactDecimals).line("");

  // `putFilters` fills a temporary dictionary under the full key names, and the entries found
  // there are written under the inline abbreviations. Decoded data gets neither key.
  if (image.isEncoded) {
    const KelObj filters = KelNewDict(doc_, false, 0);
    putFilters(filters, image.filters());
    if (KelDictKnown(filters, atoms::Filter))
      out_.text("/F ").object(KelDictGet(filters, atoms::Filter)).line("");
    if (KelDictKnown(filters, atoms::DecodeParms))
      out_.text("/DP ").object(KelDictGet(filters, atoms::DecodeParms)).line("");
  }
  /* A client may have given the image a color space with more components than its data has. */
  const size_t length = image.isEncoded ? image.inlineData.size() : image.decodedGeometry().dataLength;
  // Encoded data is written whole. Decoded data is cut to the length its geometry gives, and too
  // little of it raises lessImageData.
  require(length <= image.inlineData.size(), err::lessImageData);
  out_.line("ID");
  buffer_->Write(image.inlineData.data(), length);
  // The newline separates the last data byte from EI.
  out_.text("\nEI ");
}

}  // namespace tovk
