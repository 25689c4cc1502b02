/* Thumbnails: small pictures of pages, kept in the file as image streams. A document caches the decoded ones;
 * a handle keeps its document referenced. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

/* The color format of a thumbnail's pixels. If `lookup` is empty, a pixel holds components of the `base`
 * color space; otherwise it is an index into `lookup`. */
struct ThumbColors {
  BXAtom base = 0; /* DeviceGray, DeviceRGB or DeviceCMYK */
  int32_t components = 1;
  int32_t bitsPerComponent = 8;
  Vector<uint8_t> lookup; /* the palette of an Indexed space; else empty */

  bool isIndexed() const { return !lookup.empty(); }
  int32_t bitsPerPixel() const { return isIndexed() ? bitsPerComponent : components * bitsPerComponent; }
};

struct ThumbBitmap {
  int32_t width = 0, height = 0;
  int64_t rowBytes = 0;
  Vector<uint8_t> pixels;
};

}  // namespace tovk

struct PDThumbRec : tovk::BXAlloc {
  PDDoc doc = nullptr;
  KelObj page = {};
  KelObj stream = {};
  tovk::ThumbColors colors;
  tovk::ThumbBitmap bitmap;
  int32_t holders = 0;
};

namespace tovk {

/* Returns the format of direct colors in the device color space `base`. Raises for any other space. */
ThumbColors PDThumbNewColorSpaceRec(BXAtom base, int32_t bitsPerComponent);

/* Returns a bitmap whose rows are padded to whole bytes, with every byte set to `fill`. */
ThumbBitmap PDThumbAllocBitmap(int32_t width, int32_t height, int32_t bitsPerPixel, uint8_t fill);

/* Stores a bitmap as the page's thumbnail, replacing any earlier one. */
void PDThumbStore(PDPage page, const ThumbColors& colors, const ThumbBitmap& bitmap);

/* Removes the page's Thumb entry. The stream is not destroyed, since other pages may share it. */
void PDPageRemoveThumb(PDPage page);

/* Frees decoded thumbnails that nobody holds, from the end of the cache, until at most `maximum` are left.
 * Returns whether it freed any. */
bool PDDocTrimThumbCache(PDDoc doc, size_t maximum);

/* Frees all thumbnails that nobody holds. Does nothing while a thumbnail is being loaded. */
bool PDDocFlushThumbCache(PDDoc doc);

/* Call after creating thumbnails: clears the mark that the document's thumbnails are unreadable. */
void PDDocRetryThumbs(PDDoc doc);

}  // namespace tovk
