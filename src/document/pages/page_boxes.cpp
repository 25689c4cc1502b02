/* The geometry of pages: boxes, rotation, size. */
#include <algorithm>
#include <cmath>
#include <cstring>

#include "document/document.h"
#include "document/pages/page.h"
#include "document/pages/thumbnails.h"
#include "document/preferences.h"
#include "objects/accessors.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/type_tests.h"
#include "support/notifications.h"

namespace tovk {
namespace {

struct Box {
  BXAtom name;
  PDPagesChange change;
};

constexpr Box boxes[] = {
    {atoms::MediaBox, kPDPagesMediaBoxChanged}, {atoms::CropBox, kPDPagesCropBoxChanged},
    {atoms::BleedBox, kPDPagesBleedBoxChanged}, {atoms::TrimBox, kPDPagesTrimBoxChanged},
    {atoms::ArtBox, kPDPagesArtBoxChanged},
};

const Box& findBox(BXAtom name) {
  for (const Box& box : boxes) {
    if (box.name == name) return box;
  }
  BXRaise(err::badParameter);
}

// Vertical coordinates grow upwards, so `top` has to be the larger one. A width or height of zero
// counts as empty.
bool isEmpty(const BXFixedRect& rect) { return rect.left >= rect.right || rect.bottom >= rect.top; }

BXFixedRect normalized(BXFixedRect rect) {
  if (rect.left > rect.right) std::swap(rect.left, rect.right);
  if (rect.bottom > rect.top) std::swap(rect.bottom, rect.top);
  return rect;
}

/* Reads four numbers, clamped to the 16.16 range. Returns false if the array does not have them. */
bool readRect(KelObj array, BXFixedRect* rect) {
  if (!isArray(array) || KelArrayLength(array) < 4) return false;
  // The array holds left, bottom, right, top, but BXFixedRect has left, top, right, bottom, hence
  // the order 0, 3, 2, 1 below. `rect` is written only on success, so callers must not read it
  // after false.
  BXFixed numbers[4];
  for (int32_t i = 0; i < 4; ++i) {
    KelObj number = KelArrayGet(array, i);
    if (!isNumber(number)) return false;
    // 612 points become 612 * 65536 = 40108032. The product is formed as a double, since a large
    // number would overflow before it could be clamped.
    numbers[i] = saturate<BXFixed>(static_cast<double>(KelFloatValue(number)) * 65536);
  }
  *rect = normalized({numbers[0], numbers[3], numbers[2], numbers[1]});
  return true;
}

/* Reads a box from the page or from its nearest ancestor that has one. Returns false if there is none. */
bool PDPageGetInheritedRect(KelObj page, BXAtom box, BXFixedRect* rect) {
  // Also false if the nearest entry is not four numbers; nodes further up are not tried then.
  return readRect(PDPageGetInheritedAttr(page, box), rect);
}

/* Returns the intersection of the rectangles, or `limit` if they do not overlap. */
BXFixedRect cutTo(const BXFixedRect& rect, const BXFixedRect& limit) {
  BXFixedRect cut = {std::max(rect.left, limit.left), std::min(rect.top, limit.top),
                     std::min(rect.right, limit.right), std::max(rect.bottom, limit.bottom)};
  // Against a limit from 0 to 612, a box from 100 to 700 is cut to 100 to 612. One from 700 to 800
  // would get left 700 and right 612, so the limit is returned.
  return isEmpty(cut) ? limit : cut;
}

bool isInheritable(BXAtom box) { return box == atoms::MediaBox || box == atoms::CropBox; }

KelObj ownOrInherited(KelObj page, BXAtom box) {
  return isInheritable(box) ? PDPageGetInheritedAttr(page, box) : KelDictGet(page, box);
}

/* Calls `write` between the WillChangePages and DidChangePages notifications. The second is sent even if
 * `write` fails. */
template <class F>
void changePages(PDDoc doc, PDPagesChange change, int32_t first, int32_t last, F write) {
  BXNotifyDocWillChangePages(doc, change, first, last);
  BXErrorCode code = attempt(write);
  BXNotifyDocDidChangePages(doc, change, first, last, code);
  raiseIf(code);
}

/* Updates the cached boxes and drops the thumbnail after a box or the rotation has changed. */
void refresh(PDPageRec& record) {
  // Reads the dictionary, so the new value must already be written. This step reaches all records
  // of the same dictionary, while the next two concern `record` alone.
  PDDocRefreshPageRecordBoxes(record.doc, record.page);
  PDPageRemoveThumb(&record);
  PDPageContentsChanged(&record);
}

void setBox(PDPage page, BXAtom name, BXFixedRect rect) {
  PDPageRec& record = checked(page);
  const Box& box = findBox(name);
  // Swapped corners are put right before the test, so only a box without width or height raises,
  // and it does so before any notification is sent.
  rect = normalized(rect);
  require(!isEmpty(rect));
  BXFixedRect before[2], after[2]; /* the viewing area and the clipping area */
  // Taken before the write, to be compared afterwards. The preferences choose the box for each
  // area, and a new media box can change the others too, as they are cut to it.
  for (int32_t area : {0, 1}) PDPageGetViewBox(page, area, &before[area]);
  changePages(record.doc, box.change, record.index, record.index, [&] {
    KelDictPutRect(record.doc->kel, record.page, name, &rect);
    refresh(record);
  });
  uint32_t areas = 0;
  for (int32_t area : {0, 1}) {
    PDPageGetViewBox(page, area, &after[area]);
    // Bit 0 stands for the viewing area and bit 1 for the clipping area; if both change, `areas`
    // is 3.
    if (memcmp(&before[area], &after[area], sizeof after[area])) areas |= 1u << area;
  }
  if (areas) BXNotifyPageAreaDidChange(record.doc, areas, record.index, record.index);
}

// Accepts 0, 90, 180 and 270. Unlike values read from a file, -90 and 360 are not reduced but
// raise.
void checkRotation(int32_t degrees) { require(degrees >= 0 && degrees <= 270 && degrees % 90 == 0); }

}  // namespace

BXFixedRect pageBox(KelObj page, BXAtom name) {
  BXFixedRect media;
  if (!PDPageGetInheritedRect(page, atoms::MediaBox, &media) || isEmpty(media)) media = letterBox;
  if (name == atoms::MediaBox) return media;
  BXFixedRect crop;
  // An empty crop box, or one outside the media box, ends up as the media box through cutTo.
  crop = PDPageGetInheritedRect(page, atoms::CropBox, &crop) ? cutTo(crop, media) : media;
  if (name == atoms::CropBox) return crop;
  BXFixedRect box;
  // These boxes are not inherited. They are cut to the media box, not to the crop box, and so may
  // be larger than the crop box, which is only their default.
  return readRect(KelDictGet(page, name), &box) ? cutTo(box, media) : crop;
}

void PDPageGetViewBox(PDPage page, int32_t area, BXFixedRect* box) {
  edge([&] { required(box) = pageBox(checked(page).page, PDPrefGetPageArea(area)); });
}

void PDDocSetRotation(PDDoc doc, int32_t degrees) {
  edge([&] {
    checkRotation(degrees);
    const int32_t pages = PDDocGetNumPages(doc);
    // Without pages the notifications would announce a range from 0 to -1.
    if (pages == 0) return;
    changePages(doc, kPDPagesRotated, 0, pages - 1, [&] {
      for (int32_t i = 0; i < pages; ++i) {
        // Each page is held only for its turn, so its record can be recycled in a long document.
        // If one page fails, the pages before it keep the new rotation.
        AcquiredPDPage page(doc, i);
        putInteger(checked(page).page, atoms::Rotate, degrees);
        refresh(checked(page));
      }
    });
  });
}

int32_t PDDocGetRotation(PDDoc doc) {
  // The temporary holds the page until the rotation has been copied. A document without pages
  // raises.
  return edge([&] { return checked(AcquiredPDPage(doc, 0)).rotation; });
}

BXAtom PDPageGetTabOrder(PDPage page) {
  return edge([&] { return nameOf(checked(page).page, atoms::Tabs); });
}

void PDPageSetTabOrder(PDPage page, BXAtom order) {
  edge([&] {
    PDPageRec& record = checked(page);
    changePages(record.doc, kPDPageTabOrderChanged, record.index, record.index, [&] {
      if (order == BXAtomNull) {
        KelDictRemove(record.page, atoms::Tabs);
      } else {
        putName(record.page, atoms::Tabs, order);
      }
    });
  });
}

}  // namespace tovk

using namespace tovk;

void PDPageGetMediaBox(PDPage page, BXFixedRect* box) {
  edge([&] { required(box) = checked(page).mediaBox; });
}

void PDPageGetCropBox(PDPage page, BXFixedRect* box) {
  edge([&] { required(box) = checked(page).cropBox; });
}

void PDPageSetMediaBox(PDPage page, BXFixedRect box) {
  edge([&] { setBox(page, atoms::MediaBox, box); });
}

void PDPageSetCropBox(PDPage page, BXFixedRect box) {
  edge([&] { setBox(page, atoms::CropBox, box); });
}

BXBool PDPageGetBox(PDPage page, BXAtom name, BXFixedRect* box) {
  return edge([&]() -> BXBool {
    PDPageRec& record = checked(page);
    // Called only for its check: it raises for a name that is not one of the five boxes, before
    // `box` is written.
    findBox(name);
    required(box) = pageBox(record.page, name);
    // `box` is filled in either case; the result tells whether the file has an entry for it or the
    // value is a default.
    return !isNull(ownOrInherited(record.page, name));
  });
}

void PDPageSetBox(PDPage page, BXAtom name, BXFixedRect box) {
  edge([&] { setBox(page, name, box); });
}

void PDPageGetSize(PDPage page, BXFixed* width, BXFixed* height) {
  edge([&] {
    PDPageRec& record = checked(page);
    const BXFixedRect& crop = record.cropBox;
    // Edges at -20000 and 20000 points are 40000 apart, more than 16.16 can hold, so the
    // difference is formed as a double and clamped.
    required(width) = saturate<BXFixed>(static_cast<double>(crop.right) - crop.left);
    required(height) = saturate<BXFixed>(static_cast<double>(crop.top) - crop.bottom);
    // A page of 612 by 792 turned by 90 degrees is reported as 792 by 612. UserUnit is not
    // applied.
    if (record.rotation == 90 || record.rotation == 270) std::swap(*width, *height);
  });
}

int32_t PDPageGetRotate(PDPage page) {
  return edge([&] { return checked(page).rotation; });
}

void PDPageSetRotate(PDPage page, int32_t degrees) {
  edge([&] {
    PDPageRec& record = checked(page);
    checkRotation(degrees);
    changePages(record.doc, kPDPagesRotated, record.index, record.index, [&] {
      putInteger(record.page, atoms::Rotate, degrees);
      refresh(record);
    });
  });
}

float PDPageGetUserUnitSize(PDPage page) {
  return edge([&] {
    KelObj unit = KelDictGet(checked(page).page, atoms::UserUnit);
    const float size = isNumber(unit) ? KelFloatValue(unit) : 1.0f;
    // Zero, negative numbers and NaN all fail this comparison and give the default of 1.
    return size > 0 ? size : 1.0f;
  });
}

void PDPageSetUserUnitSize(PDPage page, float size) {
  edge([&] {
    PDPageRec& record = checked(page);
    require(size > 0 && std::isfinite(size));
    // 1 is the default, so the entry is removed and the file needs no newer version.
    if (size == 1.0f) {
      KelDictRemove(record.page, atoms::UserUnit);
    } else {
      KelDictPut(record.page, atoms::UserUnit, KelNewFloat(record.doc->kel, false, size));
      KelDocSetMinorVersionAtLeast(record.doc->kel, 6); /* UserUnit is new in PDF 1.6 */
    }
  });
}

void PDPageSetKelGroup(PDPage page, KelObj group) {
  edge([&] { KelDictPut(checked(page).page, atoms::Group, group); });
}
