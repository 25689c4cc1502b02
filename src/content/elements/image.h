/* Image elements. There are three kinds: XObjects, inline images from a content stream, which keep their
 * dictionary and hold their data decoded, and inline images that a client has made, which have no dictionary.
 * Nothing is read from a dictionary until somebody asks, so a damaged image does not keep a page from being
 * edited. */
#pragma once

#include <optional>

#include "content/elements/xobject.h"
#include "objects/images/geometry.h"
#include "tovk/pde/images.h"

namespace tovk {

class JPXImageSource; /* jpx_source.h */

}  // namespace tovk

struct PDEImageRec final : tovk::PDEXObjectElement {
  static constexpr PDEType kind = kPDEImage;
  explicit PDEImageRec(tovk::XObjectRef xObject = nullptr) : PDEXObjectElement(kind, std::move(xObject)) {}

  KelObj kelObj() const override;
  /* An inline image becomes a new XObject. */
  KelObj copyKelObjToDoc(KelDoc target) override;
  BXFixedRect bbox() override { return tovk::PDERectToFixed(matrix.map(tovk::unitSquare)); }
  tovk::ElementRef copy(uint32_t flags) override;
  void enumResources(tovk::PDEResourceVisitor& visitor) override;
  void dump(const tovk::PDEDump& out) override;

  /* An entry of its dictionary by the full name of the key. */
  KelObj entry(BXAtom key) const;
  /* 0 unless it is a number. Some producers write sizes as reals. */
  int32_t integerEntry(BXAtom key) const;
  bool isMask() const;
  const PDEImageAttrs& attributes();
  /* As the dictionary or the client has given it; null for a mask and where the data alone knows. */
  PDEColorSpace storedSpace();
  /* That of the data as clients get it. */
  PDEColorSpace decodedSpace();
  tovk::ImageGeometry decodedGeometry();
  /* The values of Decode; none without it. */
  tovk::Vector<BXFixed> decode();
  tovk::PDEFilters filters() const;
  /* Null unless the image is a JPEG 2000 XObject. */
  tovk::JPXImageSource* jpx();

  tovk::PDERef<tovk::PDEKelObj> inlineDict;
  tovk::PDERef<tovk::PDEKelObj> clientFilters; /* a dictionary with Filter and DecodeParms */
  tovk::Vector<uint8_t> inlineData;
  bool isEncoded = false; /* `inlineData` is as the filters have left it */
  std::optional<PDEImageAttrs> attrs;
  tovk::ColorSpaceRef colorSpace;
  tovk::GStateRef maskPaint; /* a mask is painted in its fill color */
  std::shared_ptr<tovk::JPXImageSource> jpxSource;
};

namespace tovk {

/* The attributes that a dictionary states, with its own number of bits and without the size of JPEG 2000
 * data. */
PDEImageAttrs statedAttributes(PDEImageRec& image);

}  // namespace tovk
