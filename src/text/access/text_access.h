/* Text-access objects let an indexing or search plug-in read a whole document.
 *
 * An object asks its text handlers ("kinds", see kinds.h) for the words of a page, stores them as records
 * of plain text and offsets, and returns them in lists. A kind may divide a page into numbered "parts". A
 * page stays cached for a while after its last list is released. The plug-in collects its hits in a range
 * list, which a kind turns into a selection. These functions are reached only through the HFT "CoreTool",
 * hence the C linkage. A `kind` is an index into the object's kinds; null handles raise badParameter. */
#pragma once

#include "text/access/kinds.h"
#include "text/finder/finder.h"

/* A node of a linked list of ranges of character offsets (byte positions in the text that a page shows).
 * An empty list is a single node whose page is `noPage`. */
struct PDTextRangeNode : tovk::BXAlloc {
  static constexpr int32_t noPage = -2;

  int32_t page = noPage;
  uint16_t kind = 0, part = 0;
  uint16_t first = 0, last = 0;
  PDTextRangeNode* next = nullptr;
};

namespace tovk {

struct RangeListDeleter {
  void operator()(PDTextRangeNode* list) const {
    while (list) delete std::exchange(list, list->next);
  }
};
using RangeList = std::unique_ptr<PDTextRangeNode, RangeListDeleter>;

/* Merges `range` into the first node that it overlaps or adjoins, or else appends a new node. */
void addRange(PDTextRangeNode& list, PDTextRangeNode range);

}  // namespace tovk

struct PDTextWordRec {
  enum Flag : uint16_t {
    fromAttr = 0x880F,   /* bits copied from PDWordGetAttr */
    fromAttrEx = 0x0030, /* bits copied from PDWordGetAttrEx, group 1 */
    hasEncodingProblem = 0x40,
    alwaysVisible = 0x80,
    endsInIgnorable = 0x200,
    rightToLeft = 0x400
  };

  tovk::String16 text; /* UTF-16BE, without kPDCharTypeIgnorable characters */
  uint16_t flags;
  PDTextWordInfo info;
  tovk::RangeList ranges; /* never empty; also gives the word's page, kind and part */
};

namespace tovk {

/* The words that one kind found in one part of a page. */
struct TextPageRecord : BXAlloc {
  Vector<PDTextWordRec> words;
  size_t size = 0;     /* approximate memory use in bytes */
  uint32_t expiry = 0; /* the BXTickCount from which the record may be purged */
};
using TextPageRef = std::shared_ptr<TextPageRecord>;

}  // namespace tovk

struct PDTextWordListRec : tovk::BXAlloc {
  tovk::CountedPointer<PDDocTextObjRec> object;
  int32_t page;
  tovk::Vector<const PDTextWordRec*> words;
  tovk::Vector<tovk::TextPageRef> records;
};

struct PDDocTextObjRec : tovk::BXAlloc {
  struct Kind {
    PDTextKindRec handler;
    void* instance; /* null when the kind is unknown or created no instance */
  };
  struct PageKey {
    int32_t page;
    uint16_t kind, part;
    auto operator<=>(const PageKey&) const = default;
  };

  ~PDDocTextObjRec();
  void AddReference() { ++references; }
  void DropReference() {
    if (--references == 0) delete this;
  }

  PDDoc doc() const { return finder->doc; }
  bool hasPage(int32_t page) const;
  /* Returns the kind at that index; null if the index is out of range or the kind has no instance. */
  const Kind* usableKind(uint16_t kind) const;
  int32_t partCount(int32_t page, uint16_t kind) const;
  /* Returns the cached record, or collects the words and caches them. */
  tovk::TextPageRef recordOf(PageKey key);
  /* Drops cached pages that have expired and are in no word list. */
  void purge();

  tovk::CountedPointer<PDWordFinderRec> finder;
  uint32_t flags = 0;
  tovk::Vector<PDTextKindPair> pairs;
  tovk::Vector<Kind> kinds; /* in the order of `pairs` */

  tovk::Map<PageKey, tovk::TextPageRef> records;
  tovk::Set<PDTextWordList> lists; /* the lists that clients have not released yet */
  int32_t currentPage = -1;
  uint32_t lastPurge = 0;
  int32_t references = 0;
};

inline constexpr uint16_t kPDTextAllKinds = 0xFFFF, kPDTextAllParts = 0xFFFF;

extern "C" {

/* ---- Objects (text_access.cpp) ---- */

/* Creates a text-access object. `finder` is null, or a Unicode finder of `doc` of version 3 or 4. Null
 * `kinds` selects the default kinds. `flags` may have kPDTextInXYOrder. */
PDDocTextObj CoreToolTextAccessNew(PDDoc doc, PDWordFinder finder, uint32_t flags,
                                   const PDTextKindPair* kinds, uint16_t kindCount);
/* Drops the caller's reference. The object is freed once all its word lists are released too. */
void PDDocTextObjRelease(PDDocTextObj object);
/* Asks one kind, or kPDTextAllKinds, whether the document has changed, and if so drops that kind's cached
 * pages. */
BXBool PDDocTextObjCheckStale(PDDocTextObj object, uint16_t kind);

/* ---- Lists of words (word_records.cpp) ---- */

/* Returns the words of a page; free the list with PDTextWordListRelease. `kind` may be kPDTextAllKinds and
 * `part` kPDTextAllParts. Raises enumerationCanceled when a kind's `collectPage` returns false. */
PDTextWordList CoreToolTextAccessNewForObj(PDDocTextObj object, int32_t page, uint16_t kind, uint16_t part);
void PDTextWordListRelease(PDTextWordList list);
/* Returns the word that contains the character offset, or null. Stores its index unless `index` is null. */
const PDTextWordRec* PDTextWordListFindOffset(PDTextWordList list, uint16_t kind, uint16_t part,
                                              uint16_t offset, uint32_t* index);

/* ---- Range lists (range_lists.cpp) ---- */

PDTextRangeNode* PDTextRangeListNew();
void PDTextRangeListFree(PDTextRangeNode* list);
/* Adds to `list` the `count` character offsets from `first` on. For kinds with an id below 3, a `count` of
 * 0 adds the whole word at `first`. */
void PDTextRangeListAdd(PDDocTextObj object, PDTextRangeNode* list, int32_t page, uint16_t kind,
                        uint16_t part, uint16_t first, uint16_t count);
void PDTextRangeListAddWord(PDTextRangeNode* list, const PDTextWordRec* word);
/* Asks the kind of the first range to make a selection from all ranges of that kind, and stores the
 * selection's type. Returns null when the kind cannot make one. */
void* PDDocTextObjMakeSelection(PDDocTextObj object, const PDTextRangeNode* list, BXAtom* type);
/* Frees a selection made by PDDocTextObjMakeSelection. Returns whether one of the kinds knew `type`. */
BXBool PDDocTextObjReleaseSelection(PDDocTextObj object, void* selection, BXAtom type);

}  // extern "C"
