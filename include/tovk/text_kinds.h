/* Reading the text of whole documents from a plug-in, and kinds of text of its own.
 *
 * A text-access object gives the words of a page. It asks its "kinds" for them: named handlers, of which the
 * library brings "Text", and a plug-in can register others. A kind may divide a page into numbered parts. An
 * indexer collects its hits in a list of ranges, which a kind turns into a selection.
 *
 * The functions are entries of the table "CoreTool". In them `kind` is an index into the object's kinds,
 * 0xFFFF means all kinds or parts, and a list or an object is freed by its Release or Free function.
 *
 *     166  uint16_t PDTextKindsGetAll(const PDTextKindPair** pairs)   returns the number of registered kinds
 *     167  uint16_t PDTextKindsGetDefault(const PDTextKindPair** pairs)
 *     168  PDDocTextObj (PDDoc, PDWordFinder, uint32_t flags, const PDTextKindPair* kinds, uint16_t count)
 *          makes an object; NULL for the finder or the kinds means the usual ones
 *     169  void PDDocTextObjRelease(PDDocTextObj)
 *     170  uint16_t PDDocTextObjGetKinds(PDDocTextObj, const PDTextKindPair** pairs)
 *     171  int32_t PDDocTextObjGetItemCount(PDDocTextObj, int32_t page, uint16_t kind)   the number of parts
 *     172  PDTextWordList (PDDocTextObj, int32_t page, uint16_t kind, uint16_t part)   the words of a page
 *     173  void PDTextWordListRelease(PDTextWordList)
 *     174  int32_t PDTextWordListGetPage(PDTextWordList)
 *     175  uint32_t PDTextWordListGetCount(PDTextWordList)
 *     176  PDTextWord PDTextWordListGetNth(PDTextWordList, uint32_t index)
 *     177  PDTextWord PDTextWordListFindOffset(PDTextWordList, uint16_t kind, uint16_t part,
 *                                              uint16_t offset, uint32_t* index)
 *     178  const uint16_t* PDTextWordGetText(PDTextWord)   big-endian UTF-16, ended by 0
 *     179  uint16_t PDTextWordGetLength(PDTextWord)        in units
 *     180  uint16_t PDTextWordGetFlags(PDTextWord)
 *     181  uint32_t PDTextWordGetOCTag(PDTextWord)
 *     182  int32_t PDTextWordGetMCID(PDTextWord)
 *     184  KelObj PDTextWordGetObject(PDTextWord)
 *     185  uint16_t PDTextWordGetKind(PDTextWord)
 *     186  uint16_t PDTextWordGetPart(PDTextWord)
 *     187  PDTextRangeList PDTextWordGetRanges(PDTextWord)   belongs to the word
 *     188  uint32_t PDTextRangeGetLength(PDTextRangeList, uint16_t character)
 *     189  PDTextRangeList PDTextRangeListNew(void)
 *     190  void PDTextRangeListFree(PDTextRangeList)
 *     191  void PDTextRangeListAdd(PDDocTextObj, PDTextRangeList, int32_t page, uint16_t kind, uint16_t part,
 *                                  uint16_t first, uint16_t count)
 *     192  void PDTextRangeListAddWord(PDTextRangeList, PDTextWord)
 *     193  void* PDDocTextObjMakeSelection(PDDocTextObj, PDTextRangeList, BXAtom* type)
 *     194  BXBool PDDocTextObjReleaseSelection(PDDocTextObj, void* selection, BXAtom type)
 *     195  uint16_t PDDocTextObjGetKindID(PDDocTextObj, uint16_t kind)
 *     196  BXBool PDDocTextObjCheckStale(PDDocTextObj, uint16_t kind)   drops what has changed
 *     197  void PDTextKindRegister(const PDTextKindRec*)                copies the record
 *     198  KelObj PDDocTextObjGetPageObject(PDDocTextObj, int32_t page, uint16_t kind)
 *     199  BXBool PDDocTextObjIsVisible(PDDocTextObj, int32_t page, uint16_t kind, uint16_t part,
 *                                       uint32_t ocTag, PDOCContext)
 *     200  BXBool PDDocTextObjMakeVisible(...)   as 199
 *     201  int32_t PDDocTextObjPreparePage(PDDocTextObj, int32_t page, uint16_t kind, uint16_t part,
 *                                          PDTextWordInfo* settings)
 *     258  void PDDocTextObjReleasePages(PDDocTextObj)   empties its word lists; each must still be released
 *     259  PDTextWordList PDDocTextObjAcquireKindWords(PDDocTextObj, int32_t page, uint16_t kind)
 *     260  PDTextWordList PDDocTextObjAcquirePageWords(PDDocTextObj, int32_t page) */
#ifndef TOVK_TEXT_KINDS_H
#define TOVK_TEXT_KINDS_H

#include "tovk/pdword.h"

typedef struct PDDocTextObjRec* PDDocTextObj;
typedef struct PDTextWordListRec* PDTextWordList;
typedef const struct PDTextWordRec* PDTextWord;
typedef struct PDTextRangeNode* PDTextRangeList;

/* A flag of function 168: the words come in the order of their places on the page, or in a tagged document in
 * that of the content. */
enum { kPDTextInXYOrder = 0x1 };

typedef struct PDTextKindPair {
  BXAtom name;
  uint32_t value;
} PDTextKindPair;

/* What a kind tells about a word beside its text. */
typedef struct PDTextWordInfo {
  uint32_t size; /* sizeof(PDTextWordInfo) */
  uint32_t ocTag;
  BXBool alwaysVisible;
  int32_t mcid;     /* of the marked content that holds the word; -1: none */
  int32_t reserved; /* -1 */
  KelObj object;
  BXBool artifactOrReplaced;
} PDTextWordInfo;

typedef struct PDTextRange {
  int32_t page;
  uint16_t part;
  /* The first and last byte position in the text that the page shows. All positions from 0xFFFF on are stored
   * as that, and words there cannot be selected. */
  uint16_t first, last;
} PDTextRange;

/* Returns false to stop. */
typedef BXBool (*PDTextCollectProc)(PDWordFinder finder, PDWord word, const PDTextWordInfo* info,
                                    void* clientData);

/* The callbacks of a kind. Fields beyond `size` count as null, and any callback may be null. */
typedef struct PDTextKindRec {
  uint32_t size;
  const char* name;
  uint32_t value;
  BXBool isDefault; /* the kind is used by text-access objects created without a list of kinds */
  uint16_t id;
  void* (*create)(PDDocTextObj object, PDDoc doc); /* returns the `instance` for the other callbacks */
  void (*destroy)(void* instance);
  void (*invalidate)(void* instance);
  int32_t (*pageItemCount)(void* instance, int32_t page); /* the number of parts of the page */
  int32_t (*preparePage)(void* instance, int32_t page, uint16_t part, PDTextWordInfo* settings);
  /* Calls `procedure` for each word of one part of a page. Returns false when it was stopped. */
  BXBool (*collectPage)(void* instance, uint32_t flags, int32_t page, const PDTextWordInfo* settings,
                        uint16_t part, PDTextCollectProc procedure, void* clientData);
  void* (*makeSelection)(void* instance, const PDTextRange* ranges, int32_t count, BXAtom* type);
  BXBool (*releaseSelection)(void* instance, void* selection, BXAtom type);
  BXBool (*isStale)(void* instance);
  KelObj (*pageObject)(void* instance, int32_t page);
  BXBool (*isVisible)(void* instance, int32_t page, uint16_t part, uint32_t ocTag, PDOCContext context);
  BXBool (*makeVisible)(void* instance, int32_t page, uint16_t part, uint32_t ocTag, PDOCContext context);
} PDTextKindRec;

#endif
