#include "document/document.h"
#include "document/progress.h"
#include "editing/error_codes.h"
#include "editing/optimize/flate_stream.h"
#include "editing/optimize/optimizing.h"
#include "objects/type_tests.h"
#include "save/error_codes.h"

namespace tovk {
namespace {

struct PageStreams {
  KelObj page;
  Vector<KelObj> streams;
};

Vector<KelObj> contentStreamsOf(KelObj page) {
  const KelObj contents = KelDictGet(page, atoms::Contents);
  Vector<KelObj> streams;
  if (!isArray(contents) && !isNull(contents)) streams.push_back(contents);
  for (KelObj stream : elementsOf(contents)) streams.push_back(stream);
  for (KelObj stream : streams) require(isStream(stream));
  return streams;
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

  /* A stream whose data lies in another file, or cannot be decoded to its end, stays as it is. */
  KelObj recoded(KelObj stream) {
    if (usesFlate(stream) || KelDictKnown(stream, atoms::F)) return stream;
    if (const auto shared = long_.find(KelObjIdentity(stream)); shared != long_.end()) return shared->second;
    uint64_t length = 0;
    const BXErrorCode damage = unlessDamaged([&] {
      const IOStm data = KelStreamGetDataStm(stream, KelStmModeDecodedOwnData);
      length = IOStmCopyBytes(toTheEnd, *data, nullptr);
      require(!data->broken);
    });
    const KelObj result = damage ? stream
                                 : newFlateStream(doc_, KelStreamGetDataStm(stream, KelStmModeDecodedOwnData),
                                                  KelNewDict(doc_, false, 2));
    if (length > threshold_) long_[KelObjIdentity(stream)] = result;
    return result;
  }

 private:
  const KelDoc doc_;
  const uint32_t threshold_;
  HashMap<uint64_t, KelObj> long_;
};

void rewriteContents(KelDoc doc, const PageStreams& old, ContentRecoder& recoder) {
  if (old.streams.size() == 1) {
    const KelObj stream = recoder.recoded(old.streams[0]);
    if (!KelObjEqual(stream, KelDictGet(old.page, atoms::Contents)))
      KelDictPut(old.page, atoms::Contents, stream);
    return;
  }
  const KelObj array = KelNewArray(doc, true, static_cast<int32_t>(old.streams.size()));
  for (KelObj stream : old.streams) KelArrayInsert(array, KelArrayLength(array), recoder.recoded(stream));
  KelDictPut(old.page, atoms::Contents, array);
}

}  // namespace

void PDDocConsolidatePageBackgrounds(PDDoc doc, uint32_t threshold, const ProgressProcs& progress) {
  constexpr uint32_t leastThreshold = 1024;
  const int32_t count = PDDocGetNumPages(doc);
  require(count > 0);
  ProgressScope scope(progress.monitor, progress.monitorData, count);
  PDProgressMonitorSetErrorText(progress.monitor, err::consolidatingBackgrounds, progress.monitorData);
  Vector<PageStreams> pages;
  for (int32_t index = 0; index < count; ++index) {
    scope.step(index);
    require(!progress.cancelled(), err::saveCancelled);
    unlessDamaged([&] {
      const AcquiredPDPage page(doc, index);
      if (!PDPageLastAnnotIsTrapNet(page))
        pages.push_back({PDPageGetKelObj(page), contentStreamsOf(PDPageGetKelObj(page))});
    });
  }
  ContentRecoder recoder(doc->kel, std::max(threshold, leastThreshold));
  for (const PageStreams& page : pages)
    if (!page.streams.empty()) rewriteContents(doc->kel, page, recoder);
}

}  // namespace tovk
