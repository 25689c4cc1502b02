/*
 * Caches a document's page thumbnails, decodes them from the Thumb streams of pages, and writes or
 * removes those streams. An acquire finds the page's record or loads it, colours first because the
 * row size depends on them, then counts a holder and takes a document reference; a release gives
 * both back. Clients hold plain pointers to cached records, so each entry point that takes one
 * looks it up in the open documents first. Records with holders survive trimming. Damage found
 * while loading stops further acquires in that document until a retry is requested.
 */
#include "document/pages/thumbnails.h"

#include <algorithm>
#include <cstring>

#include "document/document.h"
#include "document/globals.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/type_tests.h"
#include "support/files/error_codes.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

constexpr int64_t largestThumb = 64 << 20; /* bytes */

struct ThumbCache : DocumentPart {
  /* When the document is reloaded, the cache is destroyed even if clients still hold thumbnails. Each such
   * hold counts as a reference to the document, so those references are dropped here. */
  ~ThumbCache() override {
    for (const auto& thumb : thumbs) thumb->doc->references -= thumb->holders;
  }
  // Held by pointer because clients keep the address of a record, which must not move when the
  // vector grows or loses other elements.
  Vector<std::unique_ptr<PDThumbRec>> thumbs;
  bool unusable = false; /* a thumbnail could not be read */
  bool changing = false; /* a thumbnail is being loaded */
};

ThumbCache& cacheOf(PDDocRec& doc) { return documentPart<ThumbCache>(doc); }

// Returns 0 for a name that is not one of the three device spaces; callers use that to refuse it.
int32_t componentsOf(BXAtom base) {
  return base == atoms::DeviceGray ? 1 : base == atoms::DeviceRGB ? 3 : base == atoms::DeviceCMYK ? 4 : 0;
}

/* Returns the integer under `key`. Raises badThumb unless it lies from `low` to `high`. */
int32_t integerIn(KelObj dict, BXAtom key, int32_t low, int32_t high) {
  KelObj number = KelDictGet(dict, key);
  require(isInteger(number), err::badThumb);
  int64_t value = KelInteger64Value(number);
  // The comparison is made in 64 bits, before the cast, so a huge number cannot wrap round into
  // the permitted range.
  require(value >= low && value <= high, err::badThumb);
  return static_cast<int32_t>(value);
}

/* At most `size` bytes of a string or of a stream's data. */
Vector<uint8_t> readBytes(KelObj source, size_t size) {
  // The buffer is cut to what was read. Short data is no error here, so callers compare the size
  // of the result with what they need.
  Vector<uint8_t> bytes(size);
  size_t count = 0;
  if (isString(source)) {
    const std::string_view data = stringBytes(source);
    count = std::min(size, data.size());
    memcpy(bytes.data(), data.data(), count);
  } else {
    require(isStream(source), err::badThumb);
    IOStm stream = BXStmToIOStm(KelStreamOpenStm(source, KelStmModeDecodedOwnData), false);
    count = stream->Read(bytes.data(), size);
  }
  bytes.resize(count);
  return bytes;
}

BXAtom nameOf(KelObj obj) { return isName(obj) ? KelNameValue(obj) : BXAtomNull; }

ThumbColors readColors(KelObj stream) {
  ThumbColors colors;
  colors.bitsPerComponent = integerIn(stream, atoms::BitsPerComponent, 1, 8);
  // Only powers of two pass: for 4, 4 & 3 is 0; for 6, 6 & 5 is 4, which raises badThumb.
  require((colors.bitsPerComponent & (colors.bitsPerComponent - 1)) == 0, err::badThumb);
  KelObj space = KelDictGet(stream, atoms::ColorSpace);
  bool isArray = KelObjGetType(space) == KelTypeArray;
  // An array of one element, such as [DeviceRGB], is treated like the bare name.
  if (isArray && KelArrayLength(space) == 1) {
    space = KelArrayGet(space, 0);
    isArray = false;
  }
  // In an Indexed array, element 1 is the base. If it is not a name, as in [ICCBased stream], the
  // base is null, has 0 components and is refused just below.
  colors.base = isArray ? nameOf(KelArrayGet(space, 1)) : nameOf(space);
  colors.components = componentsOf(colors.base);
  require(colors.components == 1 || colors.components == 3, err::badThumb);
  if (!isArray) return colors;
  require(KelArrayLength(space) == 4 && nameOf(KelArrayGet(space, 0)) == atoms::Indexed, err::badThumb);
  KelObj highest = KelArrayGet(space, 2);
  require(isInteger(highest), err::badThumb);
  int64_t count = KelInteger64Value(highest) + 1;
  require(count >= 1 && count <= 256, err::badThumb);
  // A highest index of 15 over DeviceRGB needs 16 * 3 = 48 bytes. A longer table is cut to that, a
  // shorter one raises badThumb.
  size_t size = static_cast<size_t>(count * colors.components);
  colors.lookup = readBytes(KelArrayGet(space, 3), size);
  require(colors.lookup.size() == size, err::badThumb);
  return colors;
}

// Rounds up to whole bytes: 10 pixels of 1 bit take 2 bytes, 10 pixels of 24 bits take 30. The
// latter are padded to 32 by paddedTo4.
int64_t packedRow(int32_t width, int32_t bitsPerPixel) { return (int64_t{width} * bitsPerPixel + 7) / 8; }
int64_t paddedTo4(int64_t bytes) { return (bytes + 3) / 4 * 4; }

/* Rows may be packed or padded to four bytes; the length of the data tells which. */
ThumbBitmap readBitmap(KelObj stream, int32_t bitsPerPixel) {
  ThumbBitmap bitmap;
  bitmap.width = integerIn(stream, atoms::Width, 1, UINT16_MAX);
  bitmap.height = integerIn(stream, atoms::Height, 1, UINT16_MAX);
  int64_t row = packedRow(bitmap.width, bitsPerPixel), padded = paddedTo4(row);
  // Must come before readBytes, which allocates the full size up front. 8000 by 8000 pixels pass
  // at 8 bits per pixel and are refused at 24.
  require(padded * bitmap.height <= largestThumb, err::badThumb);
  // Asks for the larger, padded size, so that packed data shows itself by being shorter. With 4
  // rows of 30 bytes, 120 bytes mean packed and 128 mean padded; 124 raise badThumb.
  bitmap.pixels = readBytes(stream, static_cast<size_t>(padded * bitmap.height));
  int64_t count = static_cast<int64_t>(bitmap.pixels.size());
  require(count == row * bitmap.height || count == padded * bitmap.height, err::badThumb);
  bitmap.rowBytes = count == row * bitmap.height ? row : padded;
  return bitmap;
}

/* Leaves `thumb` unchanged on failure, since a client may hold it. */
void PDThumbLoad(PDThumbRec& thumb, KelObj stream) {
  // Both reads can raise, so nothing is assigned to the record until both have succeeded. The
  // stream is stored with the data it produced, since PDDocFindOrLoadThumb compares it to see
  // whether the record is current.
  ThumbColors colors = readColors(stream);
  thumb.bitmap = readBitmap(stream, colors.bitsPerPixel());
  thumb.colors = std::move(colors);
  thumb.stream = stream;
}

/* Protects the cache from a low-memory purge while a thumbnail is being loaded. */
struct ChangeScope {
  explicit ChangeScope(ThumbCache& cache) : cache(cache) { cache.changing = true; }
  ~ChangeScope() { cache.changing = false; }
  ThumbCache& cache;
};

// A record counts as a hit only if the page still has the same Thumb stream. Otherwise the same
// record is reloaded in place, so clients that hold it see the new thumbnail.
PDThumbRec* PDDocFindOrLoadThumb(PDPageRec& page, KelObj stream) {
  ThumbCache& cache = cacheOf(*page.doc);
  ChangeScope scope(cache);
  PDThumbRec* thumb = nullptr;
  for (const auto& known : cache.thumbs) {
    if (KelObjEqual(known->page, page.page)) thumb = known.get();
  }
  if (thumb && KelObjEqual(thumb->stream, stream)) return thumb;
  if (!thumb) {
    // Trimming comes before the new record is added: that one has no holders yet and would be last
    // in the vector, where trimming starts.
    PDDocTrimThumbCache(page.doc, 1);
    cache.thumbs.push_back(std::make_unique<PDThumbRec>());
    thumb = cache.thumbs.back().get();
    thumb->doc = page.doc;
    thumb->page = page.page;
  }
  PDThumbLoad(*thumb, stream);
  return thumb;
}

PDThumb acquire(PDPageRec& page) {
  ThumbCache& cache = cacheOf(*page.doc);
  KelObj stream = KelDictGet(page.page, atoms::Thumb);
  if (cache.unusable || !isStream(stream)) return nullptr;
  PDThumbRec* thumb = nullptr;
  BXErrorCode code = attempt([&] { thumb = PDDocFindOrLoadThumb(page, stream); });
  if (code) {
    // Drops the page's record if nobody holds it, which includes one just added and never filled.
    // A held record stays with its former contents.
    auto isPage = [&](const auto& known) {
      return KelObjEqual(known->page, page.page) && known->holders == 0;
    };
    cache.thumbs.erase(std::remove_if(cache.thumbs.begin(), cache.thumbs.end(), isPage), cache.thumbs.end());
    // Other errors leave the cache usable, so the next acquire tries again.
    cache.unusable = isDamage(code);
    BXRaise(code);
  }
  // Each holder is matched by one document reference. PDThumbRelease and the destructor of
  // ThumbCache rely on this pairing.
  ++thumb->holders;
  PDDocAddRef(page.doc);
  return thumb;
}

// Compares addresses only and reads the record after a match, so a pointer to a record that is
// gone raises an error. Null matches nothing and raises too.
PDThumbRec& PDThumbCheckValid(PDThumb thumb) {
  const auto hasThumb = [&](PDDoc doc) {
    return std::ranges::any_of(cacheOf(*doc).thumbs,
                               [&](const auto& record) { return record.get() == thumb; });
  };
  require(std::ranges::any_of(globals().documents, hasThumb));
  return *thumb;
}

/* Returns the array [ASCII85Decode `last`]. */
KelObj filterArray(KelDoc doc, BXAtom last) {
  KelObj filters = KelNewArray(doc, false, 2);
  KelArrayPut(filters, 0, KelNewName(doc, false, atoms::ASCII85Decode));
  KelArrayPut(filters, 1, KelNewName(doc, false, last));
  return filters;
}

KelObj PDThumbNewStream(KelDoc doc, const Vector<uint8_t>& bytes, KelObj attributes, KelObj params) {
  IOStm source = BXMemReadStmNew(bytes.data(), bytes.size());
  return KelNewStream64(doc, true, source.get(), 0, true, attributes, params,
                        static_cast<int64_t>(bytes.size()), false);
}

KelObj PDThumbMakeColorSpace(KelDoc doc, const ThumbColors& colors) {
  if (!colors.isIndexed()) return KelNewName(doc, false, colors.base);
  KelObj space = KelNewArray(doc, false, 4);
  KelObj attributes = KelNewDict(doc, false, 1);
  KelDictPut(attributes, atoms::Filter, filterArray(doc, atoms::FlateDecode));
  KelArrayPut(space, 0, KelNewName(doc, false, atoms::Indexed));
  KelArrayPut(space, 1, KelNewName(doc, false, colors.base));
  // The reverse of readColors: 48 bytes with 3 components give 16 colours, so the highest index is
  // 15.
  KelArrayPut(space, 2,
              KelNewInteger(doc, false, static_cast<int32_t>(colors.lookup.size()) / colors.components - 1));
  KelArrayPut(space, 3, PDThumbNewStream(doc, colors.lookup, attributes, KelNewNull()));
  return space;
}

}  // namespace

ThumbColors PDThumbNewColorSpaceRec(BXAtom base, int32_t bitsPerComponent) {
  require(componentsOf(base) > 0);
  return {base, componentsOf(base), bitsPerComponent};
}

// Rows are packed, not padded. `fill` is a byte, not a pixel: at 1 bit per pixel it sets eight
// neighbouring pixels.
ThumbBitmap PDThumbAllocBitmap(int32_t width, int32_t height, int32_t bitsPerPixel, uint8_t fill) {
  const int64_t rowBytes = packedRow(width, bitsPerPixel);
  return {width, height, rowBytes, Vector<uint8_t>(static_cast<size_t>(rowBytes * height), fill)};
}

void PDThumbStore(PDPage page, const ThumbColors& colors, const ThumbBitmap& bitmap) {
  PDPageRec& record = checked(page);
  KelDoc doc = record.doc->kel;
  // Only 24 bits per pixel go to JPEG; the fixed Colors value of 3 below depends on this test.
  bool asJPEG = colors.bitsPerPixel() == 24;
  KelObj attributes = KelNewDict(doc, false, 6);
  KelDictPut(attributes, atoms::Filter, filterArray(doc, asJPEG ? atoms::DCTDecode : atoms::FlateDecode));
  putInteger(attributes, atoms::Width, bitmap.width);
  putInteger(attributes, atoms::Height, bitmap.height);
  putInteger(attributes, atoms::BitsPerComponent, colors.bitsPerComponent);
  KelDictPut(attributes, atoms::ColorSpace, PDThumbMakeColorSpace(doc, colors));
  KelObj params = KelNewNull();
  if (asJPEG) {
    KelObj jpeg = KelNewDict(doc, false, 3);
    putInteger(jpeg, atoms::Columns, bitmap.width);
    putInteger(jpeg, atoms::Rows, bitmap.height);
    putInteger(jpeg, atoms::Colors, 3);
    // One entry per filter, in the order of filterArray: null for ASCII85, then the JPEG settings.
    params = KelNewArray(doc, false, 2);
    KelArrayPut(params, 0, KelNewNull());
    KelArrayPut(params, 1, jpeg);
  }
  KelDictPut(record.page, atoms::Thumb, PDThumbNewStream(doc, bitmap.pixels, attributes, params));
}

void PDPageRemoveThumb(PDPage page) {
  const KelObj dict = checked(page).page;
  if (!isDict(dict) || !KelDictKnown(dict, atoms::Thumb)) return;
  KelDictRemove(dict, atoms::Thumb);
  // Drops the unheld thumbnails of all pages, not just this one.
  PDDocTrimThumbCache(page->doc, 0);
}

// Walks from the end, so an erasure does not shift the records still to be visited. With A and B
// unheld and a maximum of 1, B goes and A stays. Held records are skipped, so more than `maximum`
// may remain.
bool PDDocTrimThumbCache(PDDoc doc, size_t maximum) {
  auto& thumbs = cacheOf(*doc).thumbs;
  bool any = false;
  for (size_t i = thumbs.size(); i-- > 0 && thumbs.size() > maximum;) {
    if (thumbs[i]->holders > 0) continue;
    thumbs.erase(thumbs.begin() + static_cast<ptrdiff_t>(i));
    any = true;
  }
  return any;
}

/* Runs when memory is short, so it allocates no cache. */
bool PDDocFlushThumbCache(PDDoc doc) {
  const ThumbCache* cache = findDocumentPart<ThumbCache>(*doc);
  // A record being loaded may have no holders yet; without the test of `changing`, a purge could
  // free it while PDThumbLoad fills it.
  return cache && !cache->changing && PDDocTrimThumbCache(doc, 0);
}

void PDDocRetryThumbs(PDDoc doc) { cacheOf(checked(doc)).unusable = false; }

}  // namespace tovk

using namespace tovk;

PDThumb PDPageAcquireThumb(PDPage page) {
  return edge([&] { return acquire(checked(page)); });
}

void PDThumbRelease(PDThumb thumb) {
  edge([&] {
    if (!thumb) return;
    PDThumbRec& record = PDThumbCheckValid(thumb);
    require(record.holders > 0, err::notLocked);
    // At 0 holders the record stays cached for the next acquire until it is trimmed. The count
    // drops before the reference, so that the destructor of ThumbCache cannot subtract this hold a
    // second time.
    --record.holders;
    PDDocDropRef(record.doc);
  });
}

BXStm PDThumbGetImageData(PDThumb thumb, int32_t* height, int32_t* width, int32_t* bitsPerComponent,
                          BXAtom* colorSpace) {
  return edge([&] {
    PDThumbRec& record = PDThumbCheckValid(thumb);
    if (height) *height = record.bitmap.height;
    if (width) *width = record.bitmap.width;
    if (bitsPerComponent) *bitsPerComponent = record.colors.bitsPerComponent;
    if (colorSpace) *colorSpace = record.colors.isIndexed() ? BXAtom{atoms::Indexed} : record.colors.base;
    // The data is decoded afresh from the stream, not taken from the cached bitmap, so rows are
    // packed or padded as the file has them.
    return KelStreamOpenStm(record.stream, KelStmModeDecodedOwnData);
  });
}

BXStm PDThumbGetIndexedColorSpace(PDThumb thumb, int32_t* highest, BXAtom* base) {
  return edge([&]() -> BXStm {
    PDThumbRec& record = PDThumbCheckValid(thumb);
    const ThumbColors& colors = record.colors;
    // Without a lookup table the result is null and the output arguments keep their values.
    if (!colors.isIndexed()) return nullptr;
    if (highest) *highest = static_cast<int32_t>(colors.lookup.size()) / colors.components - 1;
    if (base) *base = colors.base;
    return BXIOStmToStm(BXVectorReadStmNew({colors.lookup.begin(), colors.lookup.end()}));
  });
}
