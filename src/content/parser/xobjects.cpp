/* The parser's operators for XObjects, shadings and inline images. */
#include "content/elements/form.h"
#include "content/elements/image.h"
#include "content/elements/shading.h"
#include "content/kel_copy.h"
#include "content/parser/parser.h"
#include "objects/images/inline_image.h"
#include "objects/streams/stream.h"

namespace tovk {
namespace {

/* The array of an inline Indexed space may abbreviate both families; a resource may not. */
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
      xObject->inheritResources(resources_);
      form->textState = state_.text;
      return appendPainted(*form);
    }
    case atoms::PS: markPainting(); return append(ElementRef(new PDEPSRec(xObject)));
    default: BXRaise(err::unknownXObjectType);
  }
}

void PDEContentParser::opShading() {
  const KelObj shading = resource(atoms::Shading, operands_.popName());
  require(isDictOrStream(shading), err::noShadingResource);
  appendPainted(*PDEObjectCreate<PDEShadingRec>(PDEXObjectNew(shading)));
}

void PDEContentParser::opInlineImage() {
  const KelObj dict = KelReadInlineImageDict(doc_, source_);
  InlineImageData data = readInlineImage(source_, dict, resources_, InlineSamples::keep);
  require(data.fault != err::imageDataShort || repairs_, err::cannotReadImage);
  const auto image = PDEObjectCreate<PDEImageRec>();
  image->inlineDict = PDEObjectCreate<PDEKelObj>(dict);
  const KelObj space = image->entry(atoms::ColorSpace);
  if (image->isMask()) {
    image->maskPaint = graphics();
  } else if (isName(space)) {
    image->colorSpace = ColorSpaceRef(colorSpace(KelNameGetString(space)));
  } else {
    require(isArray(space), err::badColorSpace);
    expandIndexedSpace(space, resources_);
    image->colorSpace = colorSpaceOf(space);
  }
  charge(data.geometry.dataLength);
  data.samples.resize(data.geometry.dataLength);
  image->inlineData = std::move(data.samples);
  appendPainted(*image);
}

/* Inline PostScript was withdrawn from the standard, and makes no element. */
void PDEContentParser::opPostScript() {
  operands_.popString();
  markPainting();
}

}  // namespace tovk
