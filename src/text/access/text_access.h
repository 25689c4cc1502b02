/* Text-access objects: how a plug-in that indexes or searches reads a whole document.
 *
 * An object asks its kinds (kinds.h) for the words of a page, keeps them as records of plain text and
 * offsets, and hands them out in lists. A page that nobody holds stays cached for a while. What the plug-in
 * finds it gathers in a range list, of which a kind makes a selection. All of it is reached through the table
 * "CoreTool" alone, hence the C linkage. A `kind` is an index into the object's kinds; null handles raise
 * badParameter. */
#pragma once

#include "text/access/kinds.h"
#include "text/finder/finder.h"

/* A list is its first node, which is empty while its page is `noPage`. */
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

/* Widens the first node that the range touches, or appends one. */
void addRange(PDTextRangeNode& list, PDTextRangeNode range);

}  // namespace tovk

struct PDTextWordRec {
  enum Flag : uint16_t {
    fromAttr = 0x880F,   /* the bits that are those of PDWordGetAttr */
    fromAttrEx = 0x0030, /* and those of its group 1 */
    hasEncodingProblem = 0x40,
    alwaysVisible = 0x80,
    endsInIgnorable = 0x200,
    rightToLeft = 0x400
  };

  tovk::String16 text; /* high byte first, without ignorable characters */
  uint16_t flags;
  PDTextWordInfo info;
  tovk::RangeList ranges; /* not empty; they tell its page, kind and part */
};

namespace tovk {

/* The words of one part of a page in one kind. */
struct TextPageRecord : BXAlloc {
  Vector<PDTextWordRec> words;
  size_t size = 0;     /* about its bytes */
  uint32_t expiry = 0; /* in ticks */
};
using TextPageRef = std::shared_ptr<TextPageRecord>;

}  // namespace tovk

struct PDTextWordListRec : tovk::BXAlloc {
  tovk::CountedPointer<PDDocTextObjRec> object;
  int32_t page;
  tovk::Vector<const PDTextWordRec*> words;
  tovk::Vector<tovk::TextPageRef> records;
};
typedef PDTextWordListRec* PDTextWordList;

struct PDDocTextObjRec : tovk::BXAlloc {
  struct Kind {
    PDTextKindRec handler;
    void* instance; /* null when the kind is unknown, or would not work here */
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
  /* Null for a kind without an instance. */
  const Kind* usableKind(uint16_t kind) const;
  int32_t partCount(int32_t page, uint16_t kind) const;
  /* From the cache, or collected now. */
  tovk::TextPageRef recordOf(PageKey key);
  void purge();

  tovk::CountedPointer<PDWordFinderRec> finder;
  uint32_t flags = 0;
  tovk::Vector<PDTextKindPair> pairs;
  tovk::Vector<Kind> kinds; /* in the order of `pairs` */

  tovk::Map<PageKey, tovk::TextPageRef> records;
  tovk::Set<PDTextWordList> lists; /* handed out */
  int32_t currentPage = -1;
  uint32_t lastPurge = 0;
  int32_t references = 0;
};

inline constexpr uint16_t kPDTextAllKinds = 0xFFFF, kPDTextAllParts = 0xFFFF;

extern "C" {

/* ---- Objects (text_access.cpp) ---- */

/* `finder` may be null; else it is a Unicode finder of the document, of version 3 or 4. Without `kinds` the
 * object gets the default ones. `flags` may have kPDTextInXYOrder. */
PDDocTextObj CoreToolTextAccessNew(PDDoc doc, PDWordFinder finder, uint32_t flags,
                                   const PDTextKindPair* kinds, uint16_t kindCount);
/* It goes with the last of its lists. */
void PDDocTextObjRelease(PDDocTextObj object);
/* Asks one kind, or kPDTextAllKinds, whether the document has changed, and then forgets that kind's pages. */
BXBool PDDocTextObjCheckStale(PDDocTextObj object, uint16_t kind);

/* ---- Lists of words (word_records.cpp) ---- */

/* The words of a page; `kind` and `part` may mean all. Raises enumerationCanceled when a kind gives up. */
PDTextWordList CoreToolTextAccessNewForObj(PDDocTextObj object, int32_t page, uint16_t kind, uint16_t part);
void PDTextWordListRelease(PDTextWordList list);
/* The word that has a character offset, or null. Stores its index unless `index` is null. */
const PDTextWordRec* PDTextWordListFindOffset(PDTextWordList list, uint16_t kind, uint16_t part,
                                              uint16_t offset, uint32_t* index);

/* ---- Range lists (range_lists.cpp) ---- */

PDTextRangeNode* PDTextRangeListNew();
void PDTextRangeListFree(PDTextRangeNode* list);
/* A `count` of 0 adds the whole word at `first`, in kinds with an id below 3. */
void PDTextRangeListAdd(PDDocTextObj object, PDTextRangeNode* list, int32_t page, uint16_t kind,
                        uint16_t part, uint16_t first, uint16_t count);
void PDTextRangeListAddWord(PDTextRangeNode* list, const PDTextWordRec* word);
/* What the kind of the first range makes of the ranges of that kind; stores its type. Null when it cannot. */
void* PDDocTextObjMakeSelection(PDDocTextObj object, const PDTextRangeNode* list, BXAtom* type);
/* Returns whether one of the kinds knew the type. */
BXBool PDDocTextObjReleaseSelection(PDDocTextObj object, void* selection, BXAtom type);

}  // extern "C"
