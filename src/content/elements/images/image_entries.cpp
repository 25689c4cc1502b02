/* The exported functions for what an image's dictionary holds. */
#include "content/elements/images/image.h"
#include "content/kel_copy.h"

using namespace tovk;

namespace {

// Replaces an array of numbers in the dictionary, for the Decode and the Matte setter. Null
// `values`, a `count` below 1 or an image without an xObject raises before anything is changed.
void setNumbers(PDEImageRec& image, BXAtom key, const BXFixed* values, int32_t count) {
  require(values && count > 0 && image.xObject);
  image.xObject->put(key,
                     PDEKelFixedsToArray(image.xObject->doc(), false, {values, static_cast<size_t>(count)}));
  // The attributes kept so far were made before this entry changed, so they are dropped.
  image.attrs.reset();
  image.countEdit();
}

}  // namespace

void PDEImageGetAttrs(PDEImage image, PDEImageAttrs* attrs, uint32_t size) {
  edge([&] { giveRecord(checked(image).attributes(), attrs, size); });
}

BXBool PDEImageIsKelObj(PDEImage image) {
  return edge([&] { return static_cast<bool>(checked(image).xObject); });
}

void PDEImageGetKelObj(PDEImage image, KelObj* obj) {
  edge([&] {
    const KelObj own = checked(image).kelObj();
    if (obj) *obj = own;
  });
}

PDEColorSpace PDEImageGetColorSpace(PDEImage image) {
  return edge([&] {
    if (!checked(image).isMask()) return image->decodedSpace();
    return image->maskPaint && (image->xObject || image->inlineDict) ? image->maskPaint->fill.space : nullptr;
  });
}

void PDEImageSetColorSpace(PDEImage image, PDEColorSpace space) {
  edge([&] {
    checked(image);
    require(space);
    checked(space);
    if (image->isMask()) {
      if (!image->xObject && !image->inlineDict) return;
      // The paint is changed in a copy and interned again, because an interned state can be shared
      // with other holders.
      PDEGraphicState paint = defaultGraphicState();
      if (image->maskPaint) paint = *image->maskPaint;
      paint.fill.space = space;
      image->maskPaint = PDEAttrIntern(paint);
      return;
    }
    // Tested only after the mask branch: a mask can be painted with a pattern, but samples cannot
    // be colors of a Pattern space.
    require(space->family != atoms::Pattern);
    if (image->xObject) {
      // An object can refer only to objects of its own document, so the space is copied into the
      // image's document first.
      const KelDoc doc = image->xObject->doc();
      image->xObject->put(atoms::ColorSpace,
                          PDEResourceValueForDoc(doc, space->PDEObjectCopyKelObjToDoc(doc)));
      image->countEdit();
    }
    image->colorSpace = ColorSpaceRef(space);
    image->hasSpaceOfData = false;
    // A JPXImageSource chooses its space and component count from the ColorSpace entry at the time
    // it is made, so the old one no longer fits.
    image->jpxSource.reset();
    if (!image->attrs) return;
    // Cleared first, so that a change from Indexed to another family also shows.
    image->attrs->flags &= ~kPDEImageIsIndexed;
    if (space->family == atoms::Indexed) image->attrs->flags |= kPDEImageIsIndexed;
  });
}

int32_t PDEImageGetDecodeArray(PDEImage image, BXFixed* values, int32_t count) {
  return edge([&] {
    // With null `values` the result is the expected length, two numbers per component: 2 for a
    // mask, 6 for three components.
    if (!values) return checked(image).isMask() ? 2 : 2 * required(image->decodedSpace()).components();
    const Vector<BXFixed> own = checked(image).decode();
    count = std::clamp(count, 0, static_cast<int32_t>(own.size()));
    std::copy_n(own.begin(), count, values);
    return count;
  });
}

void PDEImageSetDecodeArray(PDEImage image, const BXFixed* values, int32_t count) {
  edge([&] {
    // Surplus numbers are cut off: 8 values for a three-component image store 6. A count of 0 or
    // less passes through and raises in setNumbers.
    setNumbers(checked(image), atoms::Decode, values,
               std::min(count, PDEImageGetDecodeArray(image, nullptr, 0)));
  });
}

int32_t PDEImageGetMatteArray(PDEImage image, BXFixed* values, int32_t count) {
  return edge([&] { return PDEKelArrayToFixeds(checked(image).entry(atoms::Matte), values, count); });
}

void PDEImageSetMatteArray(PDEImage image, const BXFixed* values, int32_t count) {
  edge([&] { setNumbers(checked(image), atoms::Matte, values, count); });
}

BXBool PDEImageHasSMask(PDEImage image) {
  return edge([&] { return checked(image).xObject && isStream(image->entry(atoms::SMask)); });
}

PDEImage PDEImageGetSMask(PDEImage image) {
  return edge([&]() -> PDEImage {
    if (!PDEImageHasSMask(image)) return nullptr;
    const KelObj mask = image->entry(atoms::SMask);
    return PDEImageCreateFromKelObj(&mask, &fixedIdentity, nullptr, nullptr);
  });
}

void PDEImageSetSMask(PDEImage image, PDEImage mask) {
  edge([&] {
    checked(image);
    if (checked(mask).xObject && image->xObject)
      image->xObject->put(atoms::SMask, mask->PDEObjectCopyKelObjToDoc(image->xObject->doc()));
  });
}

int32_t PDEImageGetFilterArray(PDEImage image, PDEFilterArray* filters) {
  return edge([&] {
    const PDEFilters own = checked(image).filters();
    // There is no capacity argument, so `spec` must have room for every filter. A first call with
    // null tells how many there are.
    if (filters) {
      filters->numFilters = static_cast<int32_t>(own.size());
      std::copy(own.begin(), own.end(), +filters->spec);
    }
    return static_cast<int32_t>(own.size());
  });
}

BXAtom PDEImageGetType(PDEImage image) {
  return edge([&] {
    if (!checked(image).xObject) return atoms::Unknown;
    // The first match in filter order wins: ASCII85Decode followed by FlateDecode gives
    // FlateDecode, while DCTDecode alone gives Unknown. The views in image_views.cpp are chosen by
    // this result.
    for (const PDEFilterSpec& filter : image->filters())
      if (filter.name == atoms::JPXDecode || filter.name == atoms::FlateDecode) return filter.name;
    return atoms::Unknown;
  });
}
