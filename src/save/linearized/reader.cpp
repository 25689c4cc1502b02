/* Reads linearized files that arrive in pieces, so that the first page shows before the rest is there.
 *
 * Only the head of the file is read at first. The first-page cross-reference section is installed as the
 * document's newest one, and everything else is requested just before it is needed: one request for all
 * the ranges, planned from the hint tables. A file with an incremental update is opened from its end, like
 * any other, and the hints only serve to request what did not change. With faulty hints, or a file on the
 * local disk, nothing is requested ahead. */
#include <algorithm>

#include "document/document.h"
#include "document/globals.h"
#include "document/read_ahead.h"
#include "objects/document.h"
#include "objects/syntax/tokenizer.h"
#include "objects/type_tests.h"
#include "objects/xref/object_table.h"
#include "objects/xref/open.h"
#include "save/linearized/hints.h"
#include "save/linearized/start.h"
#include "support/files/byte_ranges.h"
#include "support/files/error_codes.h"
#include "support/files/file.h"
#include "support/files/file_classes.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

constexpr uint32_t headLength = 1024;
constexpr int64_t largestFile = int64_t{1} << 31;
constexpr int64_t smallFile = 250000;    /* bytes; smaller files are requested whole */
constexpr uint32_t clusterLimit = 10240; /* bytes; shared objects this close are requested together */
/* A flag of getFileFlags: the file is read page by page even if it is small. */
constexpr uint32_t alwaysReadAhead = 0x10;
constexpr int32_t purgePriority = 145;

/* The byte ranges of one request to the file, in the order in which they are wanted. Offsets count from
 * the "%PDF-" header. */
class Ranges {
 public:
  Ranges(BXFile file, int64_t header, int64_t length) : file_(file), header_(header), length_(length) {}

  void add(int64_t offset, int64_t length) {
    const int64_t end = std::min(offset + length, length_);
    offset = std::max<int64_t>(0, offset);
    if (offset < end) BXRangeListAdd(&list_, header_ + offset, end - offset);
  }
  void request() {
    const int32_t count = BXRangeListCount(&list_);
    if (count > 0) BXFileMReadRequest(file_, BXRangeListGetArray(&list_), count);
  }

 private:
  BXFile file_;
  int64_t header_, length_;
  ByteRanges list_;
};

class Reader final : public PDLinFileRec {
 public:
  explicit Reader(PDDocRec& doc) : kel_(doc.kel), file_(doc.file) {
    const BXErrorCode code = attempt([&] { start(); });
    if (!code) return;
    linearized_ = active_ = false;
    KelDocReinit(kel_); /* the sections may be half read */
    if (!isDamage(code)) BXRaise(code);
  }

  bool IsLinearized() const override { return linearized_; }
  uint64_t GetFirstXrefOffset() override { return active_ && !updated_ ? firstSection_ : 0; }
  bool IsActive() const override { return active_; }

  int32_t GetNumPages() override { return trustedHints() ? static_cast<int32_t>(params_.pageCount) : -1; }

  KelObj GetPageObj(int32_t index) override {
    const Known known = hintsInPageOrder();
    if (!known || index < 0 || static_cast<size_t>(index) >= known->pages.size()) return KelNewNull();
    KelObj page =
        KelDocGetObjByID(kel_, static_cast<int32_t>(known->pages[static_cast<size_t>(index)].firstObj));
    if (!isDict(page)) return KelNewNull();
    return isName(KelDictGet(page, atoms::Type), atoms::Page) ? page : KelNewNull();
  }

  int32_t GetPageNumOfObj(KelObj page) override {
    const Known known = hintsInPageOrder();
    return known && KelObjIsIndirect(page) ? known->PageOfObject(static_cast<uint32_t>(KelObjGetID(page)))
                                           : -1;
  }

  void ReadAheadPages(int32_t first, int32_t count) override {
    if (!active_ || first < 0 || count <= 0) return;
    const int64_t end = int64_t{first} + count;
    if (first >= lastRun_.first && end <= lastRun_.second) return;
    const bool onlyFirstPage = count == 1 && static_cast<uint32_t>(first) == params_.firstPage;
    const Known known = onlyFirstPage ? hints_ : HintsAvailable();
    if (!active_) return;
    lastRun_ = {first, end};
    Ranges ranges = newRanges();
    /* Which shared object groups are already requested. */
    Vector<bool> asked(known ? known->groups.size() : 0);
    for (int64_t page = first; page < std::min<int64_t>(end, params_.pageCount); ++page) {
      if (page == params_.firstPage) {
        addFirstPage(ranges);
      } else if (requestedPages_.insert(static_cast<uint32_t>(page)).second) {
        addPage(ranges, *known, known->pages[static_cast<size_t>(page)], asked);
      }
    }
    ranges.request();
  }

  void ReadAheadPageOfObj(KelObj obj) override {
    const Known known = HintsAvailable();
    const int32_t page =
        known && KelObjIsIndirect(obj) ? known->PageOfObject(static_cast<uint32_t>(KelObjGetID(obj))) : -1;
    if (page > 0) ReadAheadPages(page, 1);
  }

  /* Requests each kind of objects that `flags` names, at most once per document. If the form, structure or
   * renditions are asked for but are absent or requested already, the remaining flags are ignored. */
  void ReadAhead(uint32_t flags) override {
    const Known known = HintsAvailable();
    if (!known) return;
    struct Kind {
      uint32_t flag;
      const std::optional<HintedObjects>& objects;
    };
    for (const Kind& kind :
         {Kind{kPDReadAheadForm, known->form}, Kind{kPDReadAheadStructure, known->structure},
          Kind{kPDReadAheadRenditions, known->renditions}}) {
      if ((flags & kind.flag) && !requestOnce(*known, kind.flag, kind.objects)) return;
    }
    if (flags & kPDReadAheadWholeFile) requestWholeFile();
    if (flags & kPDReadAheadPageLabels) requestOnce(*known, kPDReadAheadPageLabels, known->pageLabels);
  }

  void ReadAheadOutlines() override {
    const Known known = HintsAvailable();
    if (known && known->outlines) RequestGroup(*known, *known->outlines);
  }
  void ReadAheadNamedDests() override {
    if (const Known known = HintsAvailable()) requestOnce(*known, onceNamedDests, known->namedDests);
  }
  void ReadAheadInfoDict() override {
    if (const Known known = HintsAvailable()) requestOnce(*known, onceInfo, known->info);
  }

  void ReadAheadEmbeddedFile(KelObj stream) override {
    require(KelObjIsIndirect(stream));
    const Known known = HintsAvailable();
    if (!known || KelObjGetGeneration(stream) != 0) return;
    for (const HintedObjects& file : known->embeddedFiles) {
      if (file.firstObj == static_cast<uint32_t>(KelObjGetID(stream))) return RequestGroup(*known, file);
    }
  }

 private:
  static constexpr int64_t pad = 1024; /* bytes that the parser may read past an object's end */
  static constexpr uint32_t onceNamedDests = 0x10000, onceInfo = 0x20000;

  /* Shared ownership of the hint tables, so that a purge of memory cannot free them while they are in use. */
  using Known = std::shared_ptr<const Hints>;

  /* Lets a purge of memory free the hints, which can be read again at any time. */
  struct PurgeScope {
    explicit PurgeScope(Reader& reader) : reader(reader) {
      BXMemoryPurgeProcAdd(PurgeHints, &reader, purgePriority);
    }
    ~PurgeScope() { BXMemoryPurgeProcRemove(PurgeHints, &reader); }
    PurgeScope(const PurgeScope&) = delete;
    static BXBool PurgeHints(size_t, void* data) {
      Known& hints = static_cast<Reader*>(data)->hints_;
      if (hints.use_count() != 1) return false;
      hints.reset();
      return true;
    }
    Reader& reader;
  };

  Ranges newRanges() const { return Ranges(file_, header_, length_); }

  void start() {
    /* The first bytes of the file are essential, so wait for them even in non-blocking mode. */
    BXFileModeScope waiting(file_, false, !preferences().keepFileMode);
    char head[headLength];
    BXFileSetPos64(file_, 0);
    if (BXFileRead(file_, head, headLength) != static_cast<int32_t>(headLength)) return;
    const int64_t fileLength = length_ = BXFileGetEOF64(file_);
    if (fileLength >= largestFile) return;
    const uint32_t flags = BXFileGetFlags(file_);
    const bool slow = flags & (kBXFileSlow | kBXFileServedInPieces);
    const auto found = CheckLinearizationDict({head, headLength}, static_cast<uint32_t>(fileLength));
    if (found) {
      params_ = found->params;
      linearized_ = true;
    }
    if (!slow) return;
    active_ =
        found && preferences().readFirstPageAhead && (fileLength >= smallFile || (flags & alwaysReadAhead));
    if (!active_) return requestWholeFile();
    header_ = found->headerOffset;
    length_ = fileLength - header_;
    updated_ = params_.length != length_;
    linearized_ = !updated_;
    ReadAheadPages(static_cast<int32_t>(params_.firstPage), 1);
    if (updated_) return;
    if (header_) {
      kel_->headerOffset = found->headerOffset;
      KelDocSetFile(kel_, file_);
    }
    InstallFirstPageXref(found->end);
  }

  /* Installs the first-page cross-reference section as the newest. The main section, which its Prev names,
   * is read on demand. */
  void InstallFirstPageXref(uint32_t offset) {
    KelXRefSection* first = KelDocGetXrefSection(kel_, offset);
    kel_->firstPageSection = first;
    mainSection_ = first->trailer.value().Get("Prev").AsUInt64();
    /* For a table, the linearization dictionary's T (mainXref) lies just past Prev: only the "xref" line
     * and a subsection header come between. */
    require(first->IsStream() || (params_.mainXref > mainSection_ && params_.mainXref - mainSection_ < 64),
            err::noXref);
    auto main = first->IsStream() ? KelXRefStreamSectionAt(kel_, mainSection_)
                                  : KelXRefTableSectionAt(kel_, params_.mainXref, mainSection_);
    first->previous = main.get();
    const auto placed = kel_->sections.emplace(mainSection_, std::move(main));
    require(placed.second, err::badXrefStream);
    KelDocInstallLazyXref(*placed.first->second);
    kel_->newestSection = first;
    firstSection_ = offset;
    firstPageBound_ = first->firstNumber;
    mainIsStream_ = first->IsStream();
  }

  /* Returns the hint tables, reading them at first use. Malformed tables turn reading ahead off for good,
   * and yield null. If their bytes have not arrived yet, this raises, and the next call tries again. */
  Known HintsAvailable() {
    if (active_ && !hints_) LoadHints();
    return active_ ? hints_ : nullptr;
  }

  void LoadHints() {
    const BXErrorCode damage = unlessDamaged([&] {
      KelObj stream = hintStream();
      IOStm data = BXStmToIOStm(KelStreamOpenStm(stream, KelStmModeDecodedOwnData), false);
      hints_ =
          std::make_shared<const Hints>(ParseHintStream(stream, *data, params_, KelDocIndirectSize(kel_)));
    });
    if (damage) active_ = false;
  }

  /* Like HintsAvailable(), but null after an update or a repair, which may have invalidated the tables. */
  Known trustedHints() { return kel_->firstPageSection ? HintsAvailable() : nullptr; }

  /* Like trustedHints(), but also null unless the file opens at its first page. Only then is an index in the
   * page offset hint table known to be a page index. */
  Known hintsInPageOrder() { return params_.firstPage == 0 ? trustedHints() : nullptr; }

  /* The object at the offset that the linearization dictionary gives for the hint stream. */
  KelObj hintStream() {
    IOStm source = BXFileReadStmNew(file_, headLength, false, static_cast<uint64_t>(header_));
    source->SeekTo(params_.hintOffset);
    KelToken number, generation, word;
    KelReadToken(*source, true, number);
    KelReadToken(*source, true, generation);
    KelReadToken(*source, true, word);
    require(number.isCount() && number.integer > 0 && generation.isCount() && word.is("obj"), err::badLabel);
    KelObj stream = KelDocGetObjByID(kel_, static_cast<int32_t>(number.integer));
    require(isStream(stream), err::badHintData);
    return stream;
  }

  /* Requests the end of the file first, since the cross-reference data is there. */
  void requestWholeFile() const {
    Ranges ranges = newRanges();
    for (int64_t tail : {1024, length_ > 2000000 ? 204800 : 8192})
      ranges.add(std::max<int64_t>(headLength, length_ - tail), tail);
    ranges.add(headLength, length_);
    ranges.request();
  }

  void addFirstPage(Ranges& ranges) const {
    /* After an incremental update, also request the main cross-reference section and everything after it. */
    if (updated_) ranges.add(int64_t{params_.mainXref} - 50, length_);
    ranges.add(headLength - header_, params_.firstPageEnd + header_ - headLength + pad);
  }

  /* Adds to `ranges` the main cross-reference section's records for `count` objects from number `first`
   * on. A cross-reference stream is requested whole. */
  void RequestXrefEntries(Ranges& ranges, uint32_t first, uint32_t count) {
    if (updated_ || first >= firstPageBound_) return;
    if (mainIsStream_) {
      if (!std::exchange(mainRequested_, true)) ranges.add(static_cast<int64_t>(mainSection_), length_);
      return;
    }
    constexpr int64_t row = 20;
    const int64_t block = kel_->blockSize;
    const int64_t start = params_.mainXref + row * first;
    ranges.add(start / block * block - block, row * count + 3 * block);
  }

  void addPage(Ranges& ranges, const Hints& known, const HintedPage& page, Vector<bool>& askedGroups) {
    RequestXrefEntries(ranges, page.firstObj, page.objects);
    /* Request the bytes in order of use: slices of the page's own objects alternate with the shared
     * objects that they need. */
    const int64_t step = page.length / 16;
    constexpr int64_t margin = 300;
    int64_t asked = 0;
    for (uint32_t i = page.firstReference; i < page.firstReference + page.references; ++i) {
      const uint32_t number = known.usedGroups[i];
      if (askedGroups[number]) continue;
      askedGroups[number] = true;
      const int64_t upTo = std::min<int64_t>(page.length, (int64_t{known.numerators[i]} + 1) * step + margin);
      if (step > 0 && upTo > asked) {
        ranges.add(page.offset + asked, upTo - asked);
        asked = upTo;
      }
      const SharedGroup& group = known.groups[number];
      RequestXrefEntries(ranges, group.obj, 1);
      ranges.add(group.offset, group.length + pad);
    }
    ranges.add(page.offset + asked, page.length - asked + pad);
  }

  /* Shared objects that lie close together are asked for as one range. */
  void RequestSharedGroups(Ranges& ranges, const Hints& known, const Vector<uint32_t>& groups) {
    Vector<SharedGroup> sorted;
    for (uint32_t group : groups) sorted.push_back(known.groups[group]);
    std::sort(sorted.begin(), sorted.end(),
              [](const SharedGroup& a, const SharedGroup& b) { return a.offset < b.offset; });
    for (size_t i = 0; i < sorted.size();) {
      int64_t end = int64_t{sorted[i].offset} + sorted[i].length;
      size_t next = i + 1;
      for (; next < sorted.size() && sorted[next].offset <= end + clusterLimit; ++next) {
        end = std::max(end, int64_t{sorted[next].offset} + sorted[next].length);
      }
      ranges.add(sorted[i].offset, end - sorted[i].offset + pad);
      for (; i < next; ++i) RequestXrefEntries(ranges, sorted[i].obj, 1);
    }
  }

  void RequestGroup(const Hints& known, const HintedObjects& objects) {
    Ranges ranges = newRanges();
    if (objects.firstObj) { /* otherwise all are shared */
      ranges.add(objects.offset, objects.length + pad);
      RequestXrefEntries(ranges, objects.firstObj, objects.objects);
    }
    RequestSharedGroups(ranges, known, objects.shared);
    ranges.request();
  }

  bool requestOnce(const Hints& known, uint32_t kind, const std::optional<HintedObjects>& objects) {
    if (!objects || (requested_ & kind)) return false;
    requested_ |= kind;
    RequestGroup(known, *objects);
    return true;
  }

  KelDoc kel_;
  BXFile file_;
  int64_t header_ = 0; /* the offset of "%PDF-" in the file */
  int64_t length_ = 0; /* the length of the file from the header on */
  bool linearized_ = false;
  bool active_ = false;
  bool updated_ = false; /* an incremental update was appended to the linearized file */
  LinearizationParams params_;
  uint64_t firstSection_ = 0, mainSection_ = 0;
  uint32_t firstPageBound_ = 0; /* the lowest object number of the first-page section */
  bool mainIsStream_ = false, mainRequested_ = false;
  Known hints_;
  std::pair<int64_t, int64_t> lastRun_ = {INT64_MAX, 0};
  Set<uint32_t> requestedPages_;
  uint32_t requested_ = 0;
  PurgeScope purging_{*this};
};

}  // namespace

void useLinearizedReader() {
  setLinearizedReader(
      [](PDDoc doc) -> std::shared_ptr<PDLinFileRec> { return std::make_shared<Reader>(*doc); });
}

}  // namespace tovk
