/* Reads linearized files that arrive in pieces, so that the first page shows before the rest is there.
 *
 * Only the head of the file is read at first. The first-page section is installed as the document's newest
 * one, and everything else is asked for when a layer is about to need it: one request for all the ranges,
 * planned from the hint tables. A file with a fault in its hints, with an update behind it, or that lies on
 * the local disk is read as any other; then nothing here does anything. */
#include <algorithm>

#include "document/document.h"
#include "document/globals.h"
#include "document/read_ahead.h"
#include "objects/document.h"
#include "objects/object_table.h"
#include "objects/open.h"
#include "objects/tokenizer.h"
#include "save/linearized/hints.h"
#include "save/linearized/start.h"
#include "support/files/byte_ranges.h"
#include "support/files/error_codes.h"
#include "support/files/file.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

constexpr uint32_t headLength = 1024;
constexpr int64_t largestFile = int64_t{1} << 31;
constexpr int64_t smallFile = 250000;    /* read whole, without the first page before the rest */
constexpr uint32_t clusterLimit = 10240; /* shared objects as near as this are asked for together */
constexpr int32_t purgePriority = 145;

/* The ranges of one request. */
class Ranges {
 public:
  void add(int64_t offset, int64_t length, int64_t fileLength) {
    offset = std::max<int64_t>(0, offset);
    length = std::min(length, fileLength - offset);
    if (length > 0) BXRangeListAdd(&list_, offset, length);
  }
  void request(BXFile file) {
    int32_t count = BXRangeListCount(&list_);
    if (count > 0) BXFileMReadRequest(file, const_cast<BXFileRange*>(BXRangeListGetArray(&list_)), count);
  }

 private:
  ByteRanges list_;
};

class Reader final : public PDLinFileRec {
 public:
  explicit Reader(PDDocRec& doc) : kel_(doc.kel), file_(doc.file) {
    BXMemoryPurgeProcAdd(purge, this, purgePriority);
    const BXErrorCode code = attempt([&] { start(); });
    if (code) {
      linearized_ = active_ = false;
      KelDocReinit(kel_); /* half of the sections may be there */
    }
    if (code == err::fileStopped) {
      BXMemoryPurgeProcRemove(purge, this);
      BXRaise(code);
    }
  }
  ~Reader() override { BXMemoryPurgeProcRemove(purge, this); }

  bool IsLinearized() const override { return linearized_; }
  uint64_t GetFirstXrefOffset() override { return active_ ? firstSection_ : 0; }
  bool IsActive() const override { return active_; }

  int32_t GetNumPages() override { return hints() ? static_cast<int32_t>(params_.pageCount) : -1; }

  KelObj GetPageObj(int32_t index) override {
    const Hints* known = hints();
    if (!known || index < 0 || static_cast<size_t>(index) >= known->pages.size()) return KelNewNull();
    KelObj page =
        KelDocGetObjByID(kel_, static_cast<int32_t>(known->pages[static_cast<size_t>(index)].firstObj));
    if (KelObjGetType(page) != KelTypeDict) return KelNewNull();
    KelObj type = KelDictGet(page, atoms::Type);
    return KelObjGetType(type) == KelTypeName && KelNameValue(type) == atoms::Page ? page : KelNewNull();
  }

  int32_t GetPageNumOfObj(KelObj page) override {
    const Hints* known = hints();
    return known && KelObjIsIndirect(page) ? known->pageOf(static_cast<uint32_t>(KelObjGetID(page))) : -1;
  }

  void ReadAheadPages(int32_t first, int32_t count) override {
    if (!active_ || first < 0 || count <= 0) return;
    const int64_t end = int64_t{first} + count;
    if (first >= lastRun_.first && end <= lastRun_.second) return;
    lastRun_ = {first, end};
    Ranges ranges;
    const bool onlyFirstPage = count == 1 && static_cast<uint32_t>(first) == params_.firstPage;
    const Hints* known = onlyFirstPage && !hints_ ? nullptr : hints();
    if (!active_) return;
    for (int64_t page = first; page < std::min<int64_t>(end, params_.pageCount); ++page) {
      if (page == params_.firstPage) {
        add(ranges, headLength, int64_t{params_.firstPageEnd} - headLength + pad);
      } else if (known && requestedPages_.insert(static_cast<uint32_t>(page)).second) {
        addPage(ranges, *known, known->pages[static_cast<size_t>(page)]);
      }
    }
    ranges.request(file_);
  }

  void ReadAheadPageOfObj(KelObj obj) override {
    const int32_t page = GetPageNumOfObj(obj);
    if (page > 0) ReadAheadPages(page, 1);
  }

  /* Each kind once; a kind that the file does not have ends the call. */
  void ReadAhead(uint32_t flags) override {
    const Hints* known = hints();
    if (!known) return;
    struct Kind {
      uint32_t flag;
      const std::optional<HintedObjects>& objects;
    };
    for (const Kind& kind :
         {Kind{kPDReadAheadForm, known->form}, Kind{kPDReadAheadStructure, known->structure},
          Kind{kPDReadAheadRenditions, known->renditions}}) {
      if ((flags & kind.flag) && !requestOnce(kind.flag, kind.objects)) return;
    }
    if (flags & kPDReadAheadWholeFile) {
      Ranges ranges;
      add(ranges, headLength, length_ - headLength);
      ranges.request(file_);
    }
    if (flags & kPDReadAheadPageLabels) requestOnce(kPDReadAheadPageLabels, known->pageLabels);
  }

  void ReadAheadOutlines() override {
    const Hints* known = hints();
    if (known && known->outlines) request(*known, *known->outlines);
  }
  void ReadAheadNamedDests() override {
    if (const Hints* known = hints()) requestOnce(onceNamedDests, known->namedDests);
  }
  void ReadAheadInfoDict() override {
    if (const Hints* known = hints()) requestOnce(onceInfo, known->info);
  }

  void ReadAheadEmbeddedFile(KelObj stream) override {
    require(KelObjIsIndirect(stream));
    const Hints* known = hints();
    if (!known || KelObjGetGeneration(stream) != 0) return;
    for (const HintedObjects& file : known->embeddedFiles) {
      if (file.firstObj == static_cast<uint32_t>(KelObjGetID(stream))) return request(*known, file);
    }
  }

 private:
  static constexpr int64_t pad = 1024; /* what the object layer reads beyond an object */
  static constexpr uint32_t onceNamedDests = 0x10000, onceInfo = 0x20000;

  /* The hint tables can be read again at any time, unless somebody is using them. */
  struct Busy {
    explicit Busy(bool& flag) : flag(flag), before(std::exchange(flag, true)) {}
    ~Busy() { flag = before; }
    bool& flag;
    bool before;
  };
  static BXBool purge(size_t, void* data) {
    auto& self = *static_cast<Reader*>(data);
    if (self.busy_ || !self.hints_) return false;
    self.hints_.reset();
    return true;
  }

  void start() {
    Busy busy(busy_);
    length_ = BXFileGetEOF64(file_);
    if (length_ >= largestFile) return;
    const bool slow = BXFileGetFlags(file_) & (kBXFileSlow | kBXFileServedInPieces);
    const bool firstPageFirst =
        preferences().readFirstPageAhead && slow && (length_ >= smallFile || (BXFileGetFlags(file_) & 0x10));
    char head[headLength];
    BXFileSetPos64(file_, 0);
    if (BXFileRead(file_, head, headLength) != static_cast<int32_t>(headLength)) return;
    const auto found = readLinearizationDict({head, headLength}, static_cast<uint32_t>(length_));
    if (found) {
      params_ = found->params;
      linearized_ = true;
    }
    if (!slow) return;
    /* An update behind the end changes what the hints say; then, and without a dictionary, all is needed. */
    active_ = found && firstPageFirst && params_.length == length_ && found->headerOffset == 0;
    if (!active_) {
      Ranges ranges;
      add(ranges, headLength, length_ - headLength);
      return ranges.request(file_);
    }
    ReadAheadPages(static_cast<int32_t>(params_.firstPage), 1);
    installFirstPageSection(found->end);
  }

  /* The section at the head is the newest; the main one, which it names, is read record by record. */
  void installFirstPageSection(uint32_t offset) {
    KelXRefSection* first = KelDocGetXrefSection(kel_, offset);
    kel_->firstPageSection = first;
    const uint64_t previous = first->trailer.value().Get("Prev").AsUInt64();
    auto main = first->IsStream() ? KelXRefStreamSectionAt(kel_, previous)
                                  : KelXRefTableSectionAt(kel_, params_.mainXref, previous);
    Ranges ranges;
    const int64_t block = kel_->blockSize;
    add(ranges, static_cast<int64_t>(first->IsStream() ? previous : params_.mainXref) - block, 4 * block);
    ranges.request(file_);
    first->previous = main.get();
    const auto placed = kel_->sections.emplace(previous, std::move(main));
    require(placed.second, err::badXrefStream);
    placed.first->second->InstallAsTable();
    kel_->newestSection = first;
    firstSection_ = offset;
    firstPageBound_ = first->firstNumber;
    mainIsStream_ = first->IsStream();
  }

  /* The tables, read when they are first needed. Data that makes no sense switches them off for good; a file
   * that has not arrived yet raises, and they are tried again. */
  const Hints* hints() {
    if (!active_) return nullptr;
    if (hints_) return hints_.get();
    Busy busy(busy_);
    const BXErrorCode code = attempt([&] {
      KelObj stream = hintStream();
      IOStm data = BXStmToIOStm(KelStreamOpenStm(stream, KelStmModeDecodedOwnData), false);
      hints_ = std::make_unique<Hints>(readHints(stream, *data, params_, KelDocIndirectSize(kel_)));
    });
    if (!code) return hints_.get();
    const uint32_t system = code >> 16 & 0xFF;
    if (code != err::outOfMemory && system != 1 && system != 2) BXRaise(code);
    active_ = false;
    return nullptr;
  }

  /* The object whose label stands at the place that the dictionary names. */
  KelObj hintStream() {
    IOStm source = BXFileReadStmNew(file_, headLength);
    source->SeekTo(params_.hintOffset);
    KelToken number, generation, word;
    KelReadToken(*source, true, number);
    KelReadToken(*source, true, generation);
    KelReadToken(*source, true, word);
    require(number.isCount() && number.integer > 0 && generation.isCount() && word.is("obj"), err::badLabel);
    KelObj stream = KelDocGetObjByID(kel_, static_cast<int32_t>(number.integer));
    require(KelObjGetType(stream) == KelTypeStream, err::badHintData);
    return stream;
  }

  void add(Ranges& ranges, int64_t offset, int64_t length) const { ranges.add(offset, length, length_); }

  /* The records of the main section for a run of objects. A stream is needed whole, and was asked for at the
   * start. */
  void addXrefEntries(Ranges& ranges, uint32_t first, uint32_t count) const {
    if (mainIsStream_ || first >= firstPageBound_) return;
    constexpr int64_t row = 20;
    const int64_t block = kel_->blockSize;
    const int64_t start = params_.mainXref + row * first;
    add(ranges, start / block * block - block, row * count + 3 * block);
  }

  void addPage(Ranges& ranges, const Hints& known, const HintedPage& page) const {
    addXrefEntries(ranges, page.firstObj, page.objects);
    /* What the page uses first comes first: parts of the page take turns with the shared objects. */
    const int64_t step = page.length / 16;
    constexpr int64_t margin = 300;
    int64_t asked = 0;
    for (const SharedReference& reference : page.shared) {
      const int64_t upTo = std::min<int64_t>(page.length, (int64_t{reference.numerator} + 1) * step + margin);
      if (step > 0 && upTo > asked) {
        add(ranges, page.offset + asked, upTo - asked);
        asked = upTo;
      }
      const SharedGroup& group = known.groups[reference.group];
      addXrefEntries(ranges, group.obj, 1);
      add(ranges, group.offset, group.length + pad);
    }
    add(ranges, page.offset + asked, page.length - asked + pad);
  }

  /* Shared objects that lie close together are asked for as one range. */
  void addShared(Ranges& ranges, const Hints& known, const Vector<uint32_t>& groups) const {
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
      add(ranges, sorted[i].offset, end - sorted[i].offset + pad);
      for (; i < next; ++i) addXrefEntries(ranges, sorted[i].obj, 1);
    }
  }

  void request(const Hints& known, const HintedObjects& objects) const {
    Ranges ranges;
    add(ranges, objects.offset, objects.length + pad);
    addXrefEntries(ranges, objects.firstObj, objects.objects);
    addShared(ranges, known, objects.shared);
    ranges.request(file_);
  }

  bool requestOnce(uint32_t kind, const std::optional<HintedObjects>& objects) {
    if (!objects || (requested_ & kind)) return false;
    requested_ |= kind;
    request(*hints_, *objects);
    return true;
  }

  KelDoc kel_;
  BXFile file_;
  int64_t length_ = 0;
  bool linearized_ = false;
  bool active_ = false;
  bool busy_ = false;
  LinearizationParams params_;
  uint64_t firstSection_ = 0;
  uint32_t firstPageBound_ = 0; /* the lowest object number of the first-page section */
  bool mainIsStream_ = false;
  std::unique_ptr<Hints> hints_;
  std::pair<int64_t, int64_t> lastRun_ = {INT64_MAX, 0};
  Set<uint32_t> requestedPages_;
  uint32_t requested_ = 0;
};

}  // namespace

void useLinearizedReader() {
  setLinearizedReader(
      [](PDDoc doc) -> std::shared_ptr<PDLinFileRec> { return std::make_shared<Reader>(*doc); });
}

}  // namespace tovk
