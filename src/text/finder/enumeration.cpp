/* Enumerates the words of a page, a document or a string through a client's callback. */
#include "support/errors.h"
#include "text/engine/word_builder.h"
#include "text/finder/finder.h"
#include "text/walk/run_making.h"
#include "tovk/pd/documents.h"
#include "tovk/pd/pages.h"

using namespace tovk;

namespace {

struct Visitor {
  bool visit(PDWordFinder finder, std::span<PDWordRec> words, int32_t page) const {
    for (PDWordRec& word : words)
      if (!procedure(finder, &word, page, clientData)) return false;
    return true;
  }

  PDWordProc procedure;
  void* clientData;
};

/* Pass one `context` to visit only the words visible in it, or none to visit all words. */
template <class... Context>
bool visitPages(PDWordFinder handle, int32_t page, const Visitor& visitor, Context... context) {
  const CountedPointer finder(handle);
  const auto visitPage = [&](int32_t number) {
    const AcquiredWordList list(handle, number, context...);
    return visitor.visit(handle, list->words, number);
  };
  if (page != kPDAllPages) return visitPage(page);
  for (int32_t number = 0; finder->doc && number < PDDocGetNumPages(finder->doc); ++number)
    if (!visitPage(number)) return false;
  return true;
}

}  // namespace

BXBool PDWordFinderEnumWords(PDWordFinder finder, int32_t page, PDWordProc procedure, void* clientData) {
  return edge([&] {
    return finder && finder->doc && procedure && visitPages(finder, page, {procedure, clientData});
  });
}

BXBool PDWordFinderEnumVisibleWords(PDWordFinder finder, int32_t page, PDOCContext context,
                                    PDWordProc procedure, void* clientData) {
  return edge([&] {
    require(finder && finder->doc && procedure);
    return visitPages(finder, page, {procedure, clientData}, context);
  });
}

BXBool PDWordFinderEnumWordsStr(PDWordFinder finder, const uint16_t* text, uint32_t byteCount,
                                uint32_t firstOffset, PDWordProc procedure, void* clientData) {
  return edge([&] {
    require(finder && !finder->usesLegacyEngine() && procedure);
    if (!text || byteCount == 0 || !finder->acquired.empty() || finder->isBuilding) return false;
    const CountedPointer held(finder);
    finder->PDWordFinderReleaseCurrentList();

    /* A word extractor (access/extractor.h) that uses this finder may have unfinished runs in
     * `finder->chain`: set them aside and restore them. */
    RunChain waiting = std::exchange(finder->chain, {});
    WordList list;
    {
      const auto restore = onExit([&] { finder->chain = std::move(waiting); });
      WordWriter writer(*finder, list, {}, true);
      WordBuilder builder(writer);
      if (PDTextRunFromUnicode(*finder, String16(text, text + byteCount / 2), firstOffset))
        builder.PDWordBuildAddRun(0);
      builder.finish();
    }
    return Visitor{procedure, clientData}.visit(finder, list.words, -1);
  });
}
