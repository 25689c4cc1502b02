/* The sources of rows for one draw of an image. Each keeps what it decodes in the image's cache entry. */
#pragma once

#include "graphics/images/image_cache.h"

namespace tovk {

class ImageDataProducer : public BXAlloc {
 public:
  virtual ~ImageDataProducer();

  /* Returns a band of whole rows that includes row `first`. If the data is too short, the band is empty or
   * partly zeros, and `isShort` becomes true. */
  CQELVirtualImageTile GetRows(int first);

  const ImageGeometry geometry; /* smaller than the image when the source lowers the resolution */
  bool isShort = false;
  std::function<bool()> cancels; /* cancel callback, polled during long work; may be empty */

 protected:
  ImageDataProducer(const ImageGeometry& geometry, Resource<ICDataItem> item)
      : geometry(geometry), item(std::move(item)) {}
  /* Does the work of GetRows. */
  virtual CQELVirtualImageTile decodeRows(int first) = 0;
  bool isCanceled() const { return cancels && cancels(); }

  const Resource<ICDataItem> item;
};

/* Chooses the source for a request. With `mayReduce` the source may have a lower resolution than the
 * image, but not lower than the request's scale needs. */
std::unique_ptr<ImageDataProducer> PlanSource(const ImageSourceLayout& layout,
                                              const qel::ImageRequest& request, bool mayReduce);

}  // namespace tovk
