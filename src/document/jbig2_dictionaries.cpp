#include "document/jbig2_dictionaries.h"

#include <algorithm>

#include "document/document.h"
#include "document/error_codes.h"
#include "document/pages/page.h"
#include "document/progress.h"
#include "filters/codecs/jbig2/optimizer.h"
#include "objects/entries.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/streams/kinds.h"

namespace tovk {

namespace {

/* Globals streams of more bytes than this are left to the next optimizing save. */
constexpr int32_t largeStream = 300000;
/* How many pages each operation searches for a first JBIG2 image before it gives up. */
constexpr int32_t pagesTriedBySave = 100, pagesTriedByOptimizing = 101, pagesTriedByDeleting = 1001;

/* The key that marks an image whose optimization is left to the next optimizing save. */
BXAtom postponed() { return BXAtomFromString("ZMRA_JBIG2Unoptimized"); }

struct SharedImage {
  KelObj image;
  KelObj globals;
};

/* Whether `image` is an image whose only filter is JBIG2Decode and that has a JBIG2Globals stream. If so,
 * `found` describes the image. */
bool sharesSegments(KelObj image, SharedImage& found) {
  if (!isStream(image)) return false;
  /* Unwraps an array of one element. */
  auto only = [](KelObj value) {
    return isArray(value) && KelArrayLength(value) == 1 ? KelArrayGet(value, 0) : value;
  };
  KelObj dict = KelStreamDict(image);
  KelObj subtype = KelDictGet(dict, atoms::Subtype), filter = only(KelDictGet(dict, atoms::Filter));
  KelObj params = only(KelDictGet(dict, atoms::DecodeParms));
  if (!isName(subtype, atoms::Image) || !isName(filter, atoms::JBIG2Decode) || !isDict(params)) return false;
  found = {image, KelDictGet(params, atoms::JBIG2Globals)};
  if (!isStream(found.globals) || !KelObjIsIndirect(found.globals)) return false;
  /* Streams whose data is in an external file (F) are left alone. */
  return !KelDictKnown(dict, atoms::F) && !KelDictKnown(KelStreamDict(found.globals), atoms::F);
}

/* Calls `use` for each image with shared JBIG2 segments on pages `first` to `last`, and `step` before each
 * page. Gives up if the first `pagesToTry` pages have no such image. Unreadable pages are skipped. */
template <class Step, class Use>
void forEachImage(PDDoc doc, int32_t first, int32_t last, int32_t pagesToTry, Step step, Use use) {
  bool found = false;
  auto visit = [&](KelObj value) {
    SharedImage image;
    if (!sharesSegments(value, image)) return;
    found = true;
    use(image);
  };
  for (int32_t index = first; index <= last && (found || index - first < pagesToTry); ++index) {
    step(index);
    unlessDamaged([&] {
      AcquiredPDPage page(doc, index);
      PDPageEnumResourcesInternal(
          page, atoms::XObject,
          [](KelObj, KelObj value, void* data) -> BXBool {
            (*static_cast<decltype(visit)*>(data))(value);
            return true;
          },
          &visit);
    });
  }
}

constexpr auto noStep = [](int32_t) {};

Vector<uint8_t> JBIG2OptReadStream(KelObj stream, uint32_t mode) {
  Vector<uint8_t> data;
  IOStm collected = BXVectorWriteStmNew(data);
  IOStmCopyBytes(toTheEnd, *KelStreamGetDataStm(stream, mode), collected.get());
  collected->Flush();
  return data;
}

/* Images grouped by the object number of their JBIG2Globals stream. */
class JBIG2GlobalsOptimizer {
 public:
  void JBIG2OptAddImage(const SharedImage& image) {
    if (added_.insert(KelObjGetID(image.image)).second) groups_[KelObjGetID(image.globals)].push_back(image);
  }

  size_t size() const { return groups_.size(); }

  /* Gives each group a shorter JBIG2Globals stream where possible. Calls `step` before each group. */
  template <class Step>
  void JBIG2OptOptimizeAll(PDDoc doc, Step step) {
    for (const auto& group : groups_) {
      step();
      unlessDamaged([&] { shorten(PDDocGetKelDoc(doc), group.second); });
    }
  }

 private:
  static void shorten(KelDoc doc, const Vector<SharedImage>& group) {
    Vector<Vector<uint8_t>> images;
    for (const SharedImage& image : group)
      images.push_back(JBIG2OptReadStream(image.image, KelStmModeDecrypted));
    const Vector<uint8_t> globals = JBIG2OptReadStream(group[0].globals, KelStmModeDecoded);
    std::optional<Vector<uint8_t>> shorter = JBIG2OptOptimizeGroup(globals, images);
    if (!shorter || shorter->size() >= globals.size()) return;
    KelObj stream = KelNewStreamInternal(doc, BXVectorReadStmNew(std::move(*shorter)), 0, false, kelNullObj,
                                         kelNullObj, -1, false);
    for (const SharedImage& image : group) JBIG2OptWriteImage(doc, image.image, stream);
  }

  /* Points the image to `globals`. It gets a DecodeParms of its own, since it may share the old one with
   * images that need other symbols. */
  static void JBIG2OptWriteImage(KelDoc doc, KelObj image, KelObj globals) {
    KelObj dict = KelStreamDict(image), params = KelNewDict(doc, false, 1);
    KelDictPut(params, atoms::JBIG2Globals, globals);
    if (isArray(KelDictGet(dict, atoms::DecodeParms))) {
      KelObj array = KelNewArray(doc, false, 1);
      KelArrayPut(array, 0, params);
      params = array;
    }
    KelDictPut(dict, atoms::DecodeParms, params);
  }

  Map<int32_t, Vector<SharedImage>> groups_;
  HashSet<int32_t> added_; /* the object numbers of all images */
};

}  // namespace

void PDDocOptimizeJBIG2Dictionaries(PDDoc doc, const BXProgressMonitorProcs* monitor, void* monitorData,
                                    BXCancelProc cancel, void* cancelData) {
  if (!doc) return;
  const int32_t pages = PDDocGetNumPages(doc);
  ProgressScope progress(monitor, monitorData, 2 * pages);
  progress.text("Optimizing JBIG2 Dictionaries");
  JBIG2GlobalsOptimizer groups;
  const BXAtom mark = postponed();
  auto step = [&](int32_t value) {
    progress.step(value);
    require(!cancel || !cancel(cancelData), err::saveCancelled);
  };
  forEachImage(doc, 0, pages - 1, pagesTriedBySave, step, [&](const SharedImage& image) {
    KelObj dict = KelStreamDict(image.image);
    if (!asBoolean(KelDictGet(dict, mark)).value_or(false)) return;
    putBoolean(dict, mark, false);
    groups.JBIG2OptAddImage(image);
  });
  int32_t done = 0;
  groups.JBIG2OptOptimizeAll(doc,
                             [&] { step(pages + done++ * pages / static_cast<int32_t>(groups.size())); });
}

void PDDocOptimizeJBIG2DictionariesForPages(PDDoc doc, const Vector<int32_t>* only, int32_t first,
                                            int32_t last, bool wholeDocument) {
  if (!doc) return;
  const int32_t pages = PDDocGetNumPages(doc);
  if (wholeDocument) {
    first = 0;
    last = pages - 1;
  }
  require(wholeDocument || (first >= 0 && first <= last && last < pages));
  const DocHold hold(doc);
  JBIG2GlobalsOptimizer groups;
  forEachImage(doc, first, last, pagesTriedByOptimizing, noStep, [&](const SharedImage& image) {
    if (only && !std::ranges::binary_search(*only, KelObjGetID(image.globals))) return;
    if (KelStreamLength(image.globals) > largeStream)
      putBoolean(KelStreamDict(image.image), postponed(), true);
    else
      groups.JBIG2OptAddImage(image);
  });
  groups.JBIG2OptOptimizeAll(doc, [] {});
}

Vector<int32_t> PDDocJBIG2DictionariesOnDeletePages(PDDoc doc, int32_t first, int32_t last) {
  const DocHold hold(doc);
  Set<int32_t> numbers;
  forEachImage(doc, first, last, pagesTriedByDeleting, noStep,
               [&](const SharedImage& image) { numbers.insert(KelObjGetID(image.globals)); });
  return {numbers.begin(), numbers.end()};
}

}  // namespace tovk
