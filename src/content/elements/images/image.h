/* Image elements. There are three kinds:
 * - image XObjects;
 * - inline images from a content stream, which keep their dictionary and hold their data decoded;
 * - inline images that a client has made, which have no dictionary.
 *
 * A dictionary is read only on demand, so a damaged image does not keep a page from being edited. */
#pragma once

#include <optional>

#include "content/elements/xobject.h"
#include "objects/images/geometry.h"
#include "tovk/pde/images.h"

namespace tovk {

class JPXImageSource; /* defined in jpx_source.h */

}  // namespace tovk

struct PDEImageRec final : tovk::PDEXObjectElement {
  static constexpr PDEType kind = kPDEImage;
  explicit PDEImageRec(tovk::XObjectRef xObject = nullptr) : PDEXObjectElement(kind, std::move(xObject)) {}

  KelObj kelObj() const override;
  /* For an inline image, returns a new image XObject of `target`. */
  KelObj PDEObjectCopyKelObjToDoc(KelDoc target) override;
  BXFixedRect bbox() override { return tovk::toFixedRect(matrix.map(tovk::unitSquare)); }
  tovk::ElementRef copy(uint32_t flags) override;
  void PDEElementEnumResources(tovk::PDEResourceVisitor& visitor) override;
  void dump(const tovk::PDEDump& out) override;

  /* Returns an entry of the image dictionary. `key` is the unabbreviated name. */
  KelObj entry(BXAtom key) const;
  /* Returns a numeric entry as an integer, or 0 if it is not a number. Reals are accepted, since some
   * producers write sizes that way. */
  int32_t integerEntry(BXAtom key) const;
  bool isMask() const;
  /* Returns the bits per component of the stored samples, or 0 when the dictionary should tell and does not.
   */
  int32_t storedBits() const;
  const PDEImageAttrs& attributes();
  /* Returns the color space given by the dictionary or the client; a device space where that of the
   * dictionary does not fit JPEG data. Null for an image mask, and when only the JPEG 2000 data specifies a
   * color space. */
  PDEColorSpace storedSpace();
  /* Returns the color space of the decoded samples that clients get. */
  PDEColorSpace decodedSpace();
  tovk::ImageGeometry decodedGeometry();
  /* Returns the Decode array; empty if there is none. */
  tovk::Vector<BXFixed> decode();
  tovk::PDEFilters filters() const;
  /* Null unless the image is a JPEG 2000 XObject. Raises badParameter if its data cannot be read. */
  tovk::JPXImageSource* jpx();
  /* Forgets what was read from the XObject if another element has changed that since. */
  void noticeEdits();
  /* Tells the other elements that this one has changed the XObject. */
  void countEdit() {
    noticeEdits();
    knownEdits = ++xObject->contentEdits;
  }

  tovk::PDERef<tovk::PDEKelObj> inlineDict;
  tovk::PDERef<tovk::PDEKelObj> clientFilters; /* a dictionary with Filter and DecodeParms */
  tovk::Vector<uint8_t> inlineData;
  bool isEncoded = false; /* `inlineData` is still encoded by the filters */
  std::optional<PDEImageAttrs> attrs;
  bool hasSizeOfData = false; /* `attrs` has the size of the JPEG data, and not that of the dictionary */
  tovk::ColorSpaceRef colorSpace;
  bool hasSpaceOfData = false; /* `colorSpace` fits the JPEG data, and is not that of the dictionary */
  tovk::GStateRef maskPaint;   /* supplies the fill color of an image mask */
  std::shared_ptr<tovk::JPXImageSource> jpxSource;
  /* The JPEG 2000 data is damaged and about to be replaced, so the image is what its dictionary says. */
  bool ignoresJPX = false;
  bool isReplaced = false; /* the data is about to be replaced, so a JPEG header is not asked any more */
  /* The `contentEdits` of the XObject when the fields above were read. */
  uint32_t knownEdits = xObject ? xObject->contentEdits : 0;
};

namespace tovk {

/* Returns the attributes as the dictionary states them: the stored bit depth, and no size from JPEG 2000
 * data. */
PDEImageAttrs statedAttributes(PDEImageRec& image);

/* Reduces 16-bit samples to 8 bits. */
void keepHighBytes(Vector<uint8_t>& samples);

}  // namespace tovk
