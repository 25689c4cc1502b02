/* The word finder: its settings, its caches across pages, and the words of one page.
 *
 * A page is processed in three steps. The content walk (walk/page_walk.h) makes a run of each shown
 * string, using the font information (walk/font_info.h). An engine (engine/word_builder.h,
 * engine/legacy_engine.h) splits the runs into words. Then engine/word_tables.h merges and sorts them. */
#pragma once

#include "support/counted_pointer.h"
#include "text/engine/runs.h"
#include "text/finder/character_tables.h"
#include "text/finder/document_observer.h"
#include "text/structure/standard_types.h"
#include "text/walk/font_info.h"
#include "text/words/styles.h"
#include "text/words/word_list.h"

/* Returns false to cancel. */
typedef BXBool (*PDWordFinderProgressProc)(uint32_t startTime, void* clientData);

namespace tovk {

inline constexpr uint16_t latestFinderVersion = 4;

enum class OutputMode { clientEncoding, host, unicode };

struct FinderProgress {
  /* Calls the progress callback if its interval has passed. Returns false if the callback cancels. */
  bool goesOn();

  PDWordFinderProgressProc procedure = nullptr;
  void* clientData = nullptr;
  uint32_t interval = 0; /* seconds between calls; 0: call for every shown string */
  uint32_t startTime = 0, nextTime = 0;
};

}  // namespace tovk

struct PDWordFinderRec : tovk::DocumentObserver {
  /* Raises badParameter for an unknown version or a malformed table. */
  PDWordFinderRec(PDDoc document, int16_t wantedVersion, tovk::OutputMode mode, uint16_t flags,
                  const PDWordFinderOptionsRec& clientOptions);
  ~PDWordFinderRec() override;

  void AddReference() { ++references; }
  void DropReference() {
    if (--references == 0) delete this;
  }
  void documentChanged(tovk::TextChange change) override;
  void documentDropped() override;

  /* Finders of versions 1 and 2 split words by the rules in engine/legacy_engine.h. */
  bool usesLegacyEngine() const { return version < 3; }
  void PDWordFinderReleaseCurrentList();

  /* ---- Settings ---- */
  uint16_t version;
  uint16_t variant = 0;
  const tovk::OutputMode outputMode;
  uint16_t creationFlags;
  const PDWordFinderOptionsRec options; /* the tables that the options point to are read only at creation */
  const tovk::CharacterTables characters;
  const uint16_t* charTypes = nullptr; /* the client's table of character types, or null */
  const char* const* outputEncoding;   /* 256 glyph names */
  const char* const* ligatureNames;
  /* Whether the document is read from left to right. When it does not say, each line decides for itself. */
  const std::optional<bool> leftToRight;
  tovk::FinderProgress progress;

  /* ---- Kept from page to page ---- */
  tovk::FontInfoCache fonts;
  tovk::StyleTable styles;
  std::unique_ptr<tovk::WXERoleMap> roleMap;
  tovk::RunChain chain;       /* the runs being split into words; empty between pages */
  PDStyleRec firstStyle = {}; /* what PDWordGetNthCharStyle returns for the start of a word */

  /* ---- The current page ---- */
  int32_t pageNumber = -1;
  tovk::WordListRef list;
  /* The words of `list` that are visible in the optional-content context used last. */
  tovk::WordListRef visibleList;
  bool isStale = false;     /* the page must be read again before `list` is handed out */
  uint64_t changeCount = 0; /* the document's changeCount when the page was read */
  bool fontsAreStale = false;
  bool isBuilding = false;

  /* The lists that are acquired and not released yet, in that order. They outlive the current page, since
   * selections read pages with the same finder as a client that still holds a list. */
  tovk::Vector<tovk::WordListRef> acquired;
  tovk::WordListRef currentList; /* the list whose words PDWordFinderGetNthWord returns */

  bool belongsToDocument = false;
  int32_t references = 0;
};

namespace tovk {

/* Holds the words of a page for a loop inside the library. The words and the finder stay valid as long as
 * this object lives, whatever a client's callback does. */
class AcquiredWordList : NotCopied {
 public:
  /* All words. Raises badParameter for a finder without a document and for a page that does not exist. */
  AcquiredWordList(PDWordFinder finder, int32_t page);
  /* Only the words visible in `context`; null means the document's default context. */
  AcquiredWordList(PDWordFinder finder, int32_t page, PDOCContext context);
  ~AcquiredWordList();

  PDWordFinder finder() const { return finder_.get(); }
  WordList* operator->() const { return list_.get(); }

 private:
  const CountedPointer<PDWordFinderRec> finder_;
  WordListRef list_;
};

}  // namespace tovk
