/* The parser's operators for XObjects, shadings and inline images. */
#include "content/elements/form.h"
#include "content/elements/images/image.h"
#include "content/elements/shading.h"
#include "content/kel_copy.h"
#include "content/parser/parser.h"
#include "objects/images/inline_image.h"
#include "objects/streams/stream.h"

namespace tovk {
namespace {

/* In an inline image's Indexed array, spells out the abbreviated names, and replaces a base that is a
 * resource name by that resource. The array will be written into a resource dictionary, where neither
 * short form is allowed. */
void expandIndexedSpace(KelObj space, KelObj resources) {
  if (familyOf(space) != atoms::Indexed) return;
  KelArrayPut(space, 0, nameObj(atoms::Indexed));
  const KelObj base = KelArrayGet(space, 1);
  if (!isName(base)) return;
  const BXAtom device = inlineDeviceSpace(base);
  const KelObj named = device != BXAtomNull
                           ? nameObj(device)
                           : entryOf(dictOf(resources, atoms::ColorSpace), KelNameValue(base));
  KelArrayPut(space, 1, PDEResourceValueForDoc(KelObjGetDoc(space), named));
}

}  // namespace

InheritedState PDEContentParser::stateForForm() const {
  return {.font = FontRef(state_.font),
          .fontSize = state_.text.fontSize,
          .leading = state_.leading,
          .spaces = {ColorSpaceRef(presentSpace(fill)), ColorSpaceRef(presentSpace(stroke))}};
}

void PDEContentParser::opXObject() {
  const KelObj stream = resource(atoms::XObject, operands_.popName());
  require(isStream(stream), err::expectedDict);
  const XObjectRef xObject = PDEXObjectNew(stream);
  switch (nameOf(stream, atoms::Subtype)) {
    case atoms::Image: {
      const auto image = PDEObjectCreate<PDEImageRec>(xObject);
      if (image->isMask()) image->maskPaint = graphics();
      return appendPainted(*image);
    }
    case atoms::Form: {
      const auto form = PDEObjectCreate<PDEFormRec>(xObject);
      xObject->inheritResources(resourceChain_);
      form->textState = state_.text;
      form->inherited = stateForForm();
      return appendPainted(*form);
    }
    case atoms::PS: PDEParserMarkPainting(); return PDEContentAppendElem(ElementRef(new PDEPSRec(xObject)));
    default: BXRaise(err::unknownXObjectType);
  }
}

void PDEContentParser::opShading() {
  const KelObj shading = resource(atoms::Shading, operands_.popName());
  require(isDictOrStream(shading), err::noShadingResource);
  appendPainted(*PDEObjectCreate<PDEShadingRec>(PDEXObjectNew(shading)));
}

/* Sets the image's color space or mask color, and returns the layout of its data. */
ImageGeometry PDEContentParser::describeInlineImage(PDEImageRec& image) {
  const int32_t width = image.integerEntry(atoms::Width), height = image.integerEntry(atoms::Height);
  if (image.isMask()) {
    image.maskPaint = graphics();
    return {width, height, 1, 1};
  }
  const KelObj space = image.entry(atoms::ColorSpace);
  require(isName(space) || isArray(space), err::badColorSpace);
  if (isArray(space)) expandIndexedSpace(space, resources_);
  if (isArray(space) || inlineDeviceSpace(space) != BXAtomNull)
    image.colorSpace = colorSpaceOf(space);
  else
    image.colorSpace = ColorSpaceRef(colorSpace(KelNameGetString(space)));
  require(image.colorSpace->family != atoms::Pattern, err::badImage);
  return {width, height, image.storedBits(), image.colorSpace->components()};
}

void PDEContentParser::opInlineImage() {
  const auto image = PDEObjectCreate<PDEImageRec>();
  auto skipImage = onFailure([&] { skipToEndOfInlineImage(*source_); });
  const KelObj dict = KelReadInlineImageDict(doc_, source_);
  image->inlineDict = PDEObjectCreate<PDEKelObj>(dict);
  const ImageGeometry geometry = describeInlineImage(*image);
  constexpr size_t imageBytes = 1024; /* of the element and the dictionary */
  charge(imageBytes + geometry.dataLength);
  skipImage.dismiss();

  InlineImageData data = readInlineImage(source_, dict, geometry, InlineSamples::keep);
  require(data.fault == 0 || repairs_, err::cannotReadImage);
  data.samples.resize(geometry.dataLength);
  if (geometry.bitsPerComponent > 8) keepHighBytes(data.samples);
  image->inlineData = std::move(data.samples);
  appendPainted(*image);
}

/* Inline PostScript was withdrawn from the standard, and makes no element. */
void PDEContentParser::opPostScript() {
  operands_.popString();
  PDEParserMarkPainting();
}

}  // namespace tovk
