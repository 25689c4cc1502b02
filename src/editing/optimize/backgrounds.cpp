/* Compresses the content streams of pages, and decides which ones stay shared between pages. */
#include "document/document.h"
#include "document/progress.h"
#include "editing/containers.h"
#include "editing/error_codes.h"
#include "editing/optimize/flate_stream.h"
#include "editing/optimize/optimizing.h"
#include "objects/entries.h"
#include "objects/walks/guarded_walks.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* Raises unless every item is a stream. References to missing objects are skipped, so that they do not
 * fail the save. */
void checkContents(KelObj contents) {
  for (KelObj stream : itemsOf(contents)) require(isStream(stream));
}

bool usesFlate(KelObj stream) {
  const KelObj filter = KelDictGet(stream, atoms::Filter);
  for (KelObj name : elementsOf(filter))
    if (isName(name, atoms::FlateDecode)) return true;
  return isName(filter, atoms::FlateDecode);
}

class ContentRecoder {
 public:
  ContentRecoder(KelDoc doc, uint32_t threshold) : doc_(doc), threshold_(threshold) {}

  /* The new value of a page's Contents; the null object when it has no stream. */
  KelObj recodedContents(KelObj contents) {
    if (const auto known = arrays_.find(KelObjIdentity(contents));
        contents.indirect && known != arrays_.end())
      return known->second;
    const Vector<KelObj> streams = itemsOf(contents);
    if (streams.size() < 2) return streams.empty() ? kelNullObj : recoded(streams[0]);
    const KelObj array = KelNewArray(doc_, true, 0);
    for (KelObj stream : streams) append(array, recoded(stream));
    if (contents.indirect) arrays_.emplace(KelObjIdentity(contents), array);
    return array;
  }

 private:
  struct Recoded {
    KelObj stream;
    bool isShared; /* if false, each further use of the original gets its own copy of `stream` */
  };

  KelObj recoded(KelObj stream) {
    if (usesFlate(stream) || KelDictKnown(stream, atoms::F)) return stream;
    const auto known = streams_.find(KelObjIdentity(stream));
    if (known == streams_.end())
      return streams_.emplace(KelObjIdentity(stream), recode(stream)).first->second.stream;
    return known->second.isShared ? known->second.stream : KelObjCopy(known->second.stream, doc_, false);
  }

  /* Returns a Flate-compressed copy, or `stream` itself if it cannot be decoded to its end. */
  Recoded recode(KelObj stream) const {
    const auto open = [&] { return KelStreamGetDataStm(stream, KelStmModeDecodedOwnData); };
    uint64_t length = 0;
    const BXErrorCode damage = unlessDamaged([&] {
      const IOStm data = open();
      length = IOStmCopyBytes(limits::filterInput, *data, nullptr);
      require(!data->broken && length < limits::filterInput);
    });
    if (damage) return {stream, true};
    return {newFlateStream(doc_, open(), KelNewDict(doc_, false, 2)), length > threshold_};
  }

  const KelDoc doc_;
  const uint32_t threshold_;
  HashMap<uint64_t, Recoded> streams_; /* keyed by the identity of the original stream */
  HashMap<uint64_t, KelObj> arrays_;
};

}  // namespace

void PDDocConsolidatePageBackgrounds(PDDoc doc, uint32_t threshold, const ProgressProcs& progress) {
  constexpr uint32_t leastThreshold = 1024;
  const int32_t count = PDDocGetNumPages(doc);
  require(count > 0);
  ProgressScope scope(progress.monitor, progress.monitorData, count);
  PDProgressMonitorSetErrorText(progress.monitor, err::consolidatingBackgrounds, progress.monitorData);
  Vector<KelObj> pages;
  Visited checked;
  for (int32_t index = 0; index < count; ++index) {
    scope.step(index);
    require(!progress.cancelled(), err::saveCancelled);
    const AcquiredPDPage page(doc, index);
    if (PDPageLastAnnotIsTrapNet(page)) continue;
    pages.push_back(PDPageGetKelObj(page));
    if (const KelObj contents = KelDictGet(pages.back(), atoms::Contents); checked.first(contents))
      checkContents(contents);
  }
  ContentRecoder recoder(doc->kel, std::max(threshold, leastThreshold));
  for (KelObj page : pages) {
    const KelObj contents = KelDictGet(page, atoms::Contents);
    const KelObj recoded = recoder.recodedContents(contents);
    if (!isNull(recoded) && !KelObjEqual(recoded, contents)) KelDictPut(page, atoms::Contents, recoded);
  }
}

}  // namespace tovk
