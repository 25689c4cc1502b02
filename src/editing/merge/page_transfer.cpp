/*
 * Holds the checks made before pages are taken from a source, the preparation of both documents,
 * and the carrying over of inherited page attributes. PDDocReplacePages runs the checks first, so
 * a refusal comes before any page is replaced. The box functions work as a pair: the effective
 * values are read from the source page, and are written to the target page after its contents have
 * been replaced.
 */
#include "editing/merge/page_transfer.h"

#include "document/pages/page_tree.h"
#include "editing/error_codes.h"
#include "editing/optimize/font_merging.h"
#include "objects/accessors.h"
#include "objects/document.h"
#include "objects/entries.h"

namespace tovk {
namespace {

constexpr uint64_t spareDiskBytes = 204800;
constexpr size_t neededMemoryBytes = 50000;
constexpr size_t purgedMemoryBytes = 70000;

// Estimates the need from the average page size: a source of 10,000,000 bytes with 100 pages needs
// 704,800 bytes for 5 pages, spare included. The source must have at least one page. Without a
// file on both sides, or without a path, nothing is checked.
void PDDocCheckInsertDiskSpace(PDDoc target, PDDoc source, int32_t count) {
  if (!target->file || !source->file) return;
  const BXFileSys fileSys = BXFileGetFileSys(target->file);
  const BXPathName path = BXFileAcquirePathName(target->file);
  if (!path) return;
  const auto release = onExit([&] { BXFileSysReleasePathName(fileSys, path); });
  const uint64_t perPage = static_cast<uint64_t>(BXFileGetEOF64(source->file) / PDDocGetNumPages(source));
  /* In bytes; UINT32_MAX means at least that many. */
  const uint32_t available = BXFileSysGetStorageFreeSpace(fileSys, path);
  // Without the first test, an insertion that needs more than 4 GB would be refused on any disk,
  // as the reported value cannot go higher.
  require(available == UINT32_MAX || available >= perPage * static_cast<uint64_t>(count) + spareDiskBytes,
          err::noSpaceForPages);
}

/* Returns the page's own or inherited box; nothing if it is missing or malformed. */
std::optional<graphics::Rect> readBox(KelObj page, BXAtom name) {
  const KelObj array = PDPageGetInheritedAttr(page, name);
  double sides[4];
  if (lengthOf(array) < std::ssize(sides)) return {};
  for (int32_t i = 0; i < std::ssize(sides); ++i) {
    const std::optional<double> side = asNumber(KelArrayGet(array, i));
    if (!side) return {};
    sides[i] = *side;
  }
  return graphics::Rect{sides[0], sides[1], sides[2], sides[3]}.normalized();
}

// An empty box counts as missing, so callers get a box with an area.
graphics::Rect mediaBoxOf(KelObj page) {
  constexpr graphics::Rect letter = {0, 0, 612, 792};
  const graphics::Rect box = readBox(page, atoms::MediaBox).value_or(letter);
  return box.empty() ? letter : box;
}

// With a MediaBox of 0 0 612 792, a CropBox of -10 0 300 900 gives 0 0 300 792. If nothing is left
// after clipping, the whole MediaBox is used.
graphics::Rect cropBoxOf(KelObj page) {
  const graphics::Rect media = mediaBoxOf(page);
  const graphics::Rect crop = readBox(page, atoms::CropBox).value_or(media) & media;
  return crop.empty() ? media : crop;
}

int32_t effectiveRotate(KelObj page) {
  return asInteger(PDPageGetInheritedAttr(page, atoms::Rotate)).value_or(0);
}

}  // namespace

void checkPageSource(PDDoc target, PDDoc source) {
  if (source == target) return;
  if (PDDocGetCryptHandler(source) != BXAtomNull) {
    // Either permission is enough; a result of zero means granted.
    require(!PDDocPermRequest(source, kPDPermObjDocument, kPDPermOprSecure, nullptr) &&
                !PDDocPermRequest(source, kPDPermObjPage, kPDPermOprModify, nullptr),
            err::notPermitted);
  }
  require(!(source->flags & kPDDocNewerMajorVersion), err::sourceTooNew);
}

void checkRoomForPages(PDDoc target, PDDoc source, int32_t count) {
  PDDocCheckInsertDiskSpace(target, source, count);
  if (BXGetAvailableMemory() >= neededMemoryBytes) return;
  PDFreeMemory(purgedMemoryBytes);
  // Measured again, since the purge may free less than it was asked for.
  require(BXGetAvailableMemory() >= neededMemoryBytes, err::outOfMemory);
}

bool prepareFontMerging(PDDoc target, const ProgressProcs& monitor) {
  return PDDocHasMergedFontRec(target) ||
         PDDocMergeFontsForInsertedPages(target, 0, kPDAllPages, false, monitor);
}

void mergeArrivedFonts(PDDoc target, int32_t first, int32_t count, bool areNew,
                       const ProgressProcs& monitor) {
  // The cancel procedure is not passed on, because the pages are already in the target.
  PDDocMergeFontsForInsertedPages(target, first, count, areNew, {monitor.monitor, monitor.monitorData});
}

void prepareSource(PDDoc source, const ProgressProcs& monitor) {
  monitor.step(1);
  PDPageTreePrepareChange(source);
  for (int32_t step = 2; step <= preparationSteps; ++step) monitor.step(step);
}

void raiseVersionToSource(PDDoc target, PDDoc source) {
  uint16_t major = 0;
  uint16_t minor = 0;
  PDDocGetVersion(source, &major, &minor);
  constexpr uint16_t lastMinorOfVersion1 = 7;
  // Only the minor version is raised, so a 2.0 source asks for 7, not for its own 0.
  KelDocSetMinorVersionAtLeast(target->kel, static_cast<int16_t>(major > 1 ? lastMinorOfVersion1 : minor));
}

PDPageInheritedBoxes PDPageGetInheritedBoxes(KelObj page) {
  return {effectiveRotate(page), mediaBoxOf(page), cropBoxOf(page)};
}

void PDPageSetInheritedBoxes(PDDoc doc, KelObj page, const PDPageInheritedBoxes& boxes) {
  if (effectiveRotate(page) != boxes.rotate) putInteger(page, atoms::Rotate, boxes.rotate);
  // A missing MediaBox is written even if it equals the Letter default that mediaBoxOf returns.
  // This comes before the CropBox, which is compared after clipping to the MediaBox.
  if (!PDPageHasInheritedAttr(page, atoms::MediaBox) || mediaBoxOf(page) != boxes.mediaBox)
    putBox(doc, page, atoms::MediaBox, boxes.mediaBox);
  /* Readers differ on a CropBox that lies wholly outside the MediaBox. */
  const bool isOutside = (readBox(page, atoms::CropBox).value_or(boxes.mediaBox) & boxes.mediaBox).empty();
  // For a CropBox outside the MediaBox, cropBoxOf returns the MediaBox, so the comparison alone
  // could find no difference and leave the stray entry in place.
  if (isOutside || cropBoxOf(page) != boxes.cropBox) putBox(doc, page, atoms::CropBox, boxes.cropBox);
}

// Makes a new array instead of changing the old one, which other pages may share.
void putBox(PDDoc doc, KelObj dict, BXAtom key, const graphics::Rect& box) {
  const KelObj array = KelNewArray(doc->kel, false, 4);
  for (double side : {box.x0, box.y0, box.x1, box.y1})
    append(array, KelNewFloat(doc->kel, false, static_cast<float>(side)));
  KelDictPut(dict, key, array);
}

}  // namespace tovk
