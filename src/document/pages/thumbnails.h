/* Thumbnails: small pictures of pages, kept in the file as image streams. A document caches the decoded ones;
 * a handle keeps its document referenced. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

/* How the pixels of a thumbnail are to be read. Without a lookup they are components of the base space. */
struct ThumbColors {
  BXAtom base = 0; /* DeviceGray, DeviceRGB or DeviceCMYK */
  int32_t components = 1;
  int32_t bitsPerComponent = 8;
  Vector<uint8_t> lookup; /* of an indexed space: the components of each color */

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

/* Puts a picture on a page as its thumbnail, in place of an earlier one. */
void PDThumbStore(PDPage page, const ThumbColors& colors, const ThumbBitmap& bitmap);

/* Only the key goes: other pages may share the stream. */
void PDPageRemoveThumb(PDPage page);

/* Frees decoded thumbnails that nobody holds, the oldest last, until at most `maximum` are left. */
bool PDDocTrimThumbCache(PDDoc doc, size_t maximum);

/* All that nobody holds. Memory that runs short while one is loaded leaves the cache alone. */
bool PDDocFlushThumbCache(PDDoc doc);

/* After new thumbnails were made: those of a document that could not be read are tried again. */
void PDDocRetryThumbs(PDDoc doc);

}  // namespace tovk
