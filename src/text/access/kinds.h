/* Kinds of text: named handlers that give a text-access object (text_access.h) the words of a page.
 * Plug-ins register their own; the library brings the kind "Text". A kind may divide a page into numbered
 * "parts"; "Text" has one. */
#pragma once

#include "support/memory.h"
#include "tovk/pdword.h"

typedef struct PDDocTextObjRec* PDDocTextObj;

/* The information that a kind supplies with each word. */
struct PDTextWordInfo {
  uint32_t size = sizeof(PDTextWordInfo);
  uint32_t ocTag = 0;
  BXBool alwaysVisible = true;
  int32_t mcid = -1;
  int32_t reserved = -1;
  KelObj object = {};
  BXBool artifactOrReplaced = false;
};

struct PDTextRange {
  int32_t page;
  uint16_t part;
  uint16_t first, last; /* the first and last byte position in the text that the page shows */
};

struct PDTextKindPair {
  BXAtom name;
  uint32_t value;
};

enum { kPDTextInXYOrder = 0x1 };

/* Returns false to stop. */
typedef BXBool (*PDTextCollectProc)(PDWordFinder finder, PDWord word, const PDTextWordInfo* info,
                                    void* clientData);

/* The callbacks of a kind. Fields beyond `size` count as null, and any callback may be null. */
struct PDTextKindRec {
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
};

namespace tovk {

extern const PDTextKindRec builtInTextKind;

/* The kinds registered on one thread. */
class TextKinds {
 public:
  TextKinds() { add(builtInTextKind); }

  /* Registers a copy of the record, replacing a kind of the same name. A record without a name or with too
   * large a `size` is ignored. */
  void add(const PDTextKindRec& record);
  /* Returns a zeroed record for an unknown name. */
  PDTextKindRec find(BXAtom name) const;

  /* All kinds, and those with `isDefault`. Pointers into these vectors are valid until the next `add`. */
  Vector<PDTextKindPair> all, defaults;

 private:
  Vector<PDTextKindRec> records_; /* the record of each entry of `all`, at the same index */
};

}  // namespace tovk
