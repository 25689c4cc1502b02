/*
 * Creates and releases text-access objects and passes questions about a page to the kind at a
 * given index. Creation settles the finder and then makes one entry in `kinds` for each name and
 * value pair, so that one index serves both vectors. An entry stays in place even if its kind is
 * unknown or made no instance; usableKind filters such entries out, and the caller gets a neutral
 * answer. The object is counted, and word lists hold references to it, so it can outlive its
 * release by the client.
 */
#include "text/access/text_access.h"

#include "support/errors.h"
#include "text/finder/state.h"
#include "tovk/pd/pages.h"

using namespace tovk;

namespace {

// A new finder's reference is taken over by `adopt`, while a given finder gets an additional
// reference, so the caller keeps its own. A given finder that belongs to another document, does
// not put out Unicode or uses the legacy engine is refused with an error.
CountedPointer<PDWordFinderRec> finderFor(PDDoc doc, PDWordFinder given) {
  if (!given) return CountedPointer<PDWordFinderRec>::adopt(PDDocCreateWordFinderEx(doc, 0, true, nullptr));
  require(given->doc == doc && given->outputMode == OutputMode::unicode && !given->usesLegacyEngine());
  return CountedPointer(given);
}

/* Calls a callback of the object's text handler ("kind", see kinds.h) at `index` for `page`, which may be
 * -1. Returns `otherwise` when the kind, the callback or the page does not exist. */
template <class Result, class Procedure, class... Arguments>
Result askKind(PDDocTextObj object, uint16_t index, Procedure PDTextKindRec::* procedure, Result otherwise,
               int32_t page, Arguments... arguments) {
  return edge([&] {
    const PDDocTextObjRec::Kind* kind = required(object).usableKind(index);
    // Page -1 is let through without a check, so handlers must be ready for it.
    if (!kind || !(kind->handler.*procedure) || (page != -1 && !object->hasPage(page))) return otherwise;
    return (kind->handler.*procedure)(kind->instance, page, arguments...);
  });
}

}  // namespace

// An error in one `destroy` is swallowed so that the remaining instances are still destroyed and
// nothing leaves the destructor. The members go after this body, so the finder still exists while
// the callbacks run.
PDDocTextObjRec::~PDDocTextObjRec() {
  for (const Kind& kind : kinds)
    if (kind.instance && kind.handler.destroy) ignoreErrors([&] { kind.handler.destroy(kind.instance); });
}

bool PDDocTextObjRec::hasPage(int32_t page) const {
  // Page -1 is not a page here; callers that accept it test for it separately.
  return doc() && page >= 0 && page < PDDocGetNumPages(doc());
}

const PDDocTextObjRec::Kind* PDDocTextObjRec::usableKind(uint16_t kind) const {
  return kind < kinds.size() && kinds[kind].instance ? &kinds[kind] : nullptr;
}

// Follows the same rules as askKind but without its `edge` wrapper, which PDDocTextObjGetItemCount
// adds for outside callers.
int32_t PDDocTextObjRec::partCount(int32_t page, uint16_t index) const {
  const Kind* kind = usableKind(index);
  if (!kind || !kind->handler.pageItemCount || (page != -1 && !hasPage(page))) return 0;
  return kind->handler.pageItemCount(kind->instance, page);
}

extern "C" {

PDDocTextObj CoreToolTextAccessNew(PDDoc doc, PDWordFinder finder, uint32_t flags,
                                   const PDTextKindPair* kinds, uint16_t kindCount) {
  return edge([&] {
    require(doc && (!kinds || kindCount > 0));
    // The counted pointer frees the half-built object if a later step throws, and its destructor
    // then destroys the instances made so far.
    CountedPointer object(new PDDocTextObjRec);
    object->finder = finderFor(doc, finder);
    object->flags = flags;
    if (flags & kPDTextInXYOrder) {
      // This changes the finder itself, so a finder that the caller passed in keeps the flag
      // afterwards.
      object->finder->creationFlags |= kPDWordFinderXYTable;
      object->finder->isStale = true; /* the finder's cached words may lack the table sorted by position */
    }
    object->pairs =
        kinds ? Vector<PDTextKindPair>(kinds, kinds + kindCount) : textAccessState().kinds.defaults;
    for (const PDTextKindPair& pair : object->pairs) {
      auto& kind = object->kinds.emplace_back();
      // An unknown name yields a zeroed record, hence no `create` and a null instance. The entry
      // is kept all the same, as dropping it would shift the indices of the kinds after it.
      kind.handler = textAccessState().kinds.find(pair.name);
      if (kind.handler.create) kind.instance = kind.handler.create(object.get(), doc);
    }
    // Uses up the state that kinds start with: the built-in kind begins as stale, and without this
    // call the client's first check could be answered by that flag rather than by a later change.
    PDDocTextObjCheckStale(object.get(), kPDTextAllKinds);
    return object.detach();
  });
}

void PDDocTextObjRelease(PDDocTextObj object) {
  edge([&] {
    // The purge comes first because dropping the last reference deletes the object.
    required(object).purge();
    object->DropReference();
  });
}

BXBool PDDocTextObjCheckStale(PDDocTextObj object, uint16_t wanted) {
  return edge([&] {
    bool anyIsStale = false;
    for (uint16_t index = 0; index < required(object).kinds.size(); ++index) {
      const PDDocTextObjRec::Kind* kind = object->usableKind(index);
      // The index is compared before the handler is asked, because asking can reset its state: the
      // built-in kind clears its flag when it answers.
      if ((wanted != kPDTextAllKinds && wanted != index) || !kind || !kind->handler.isStale ||
          !kind->handler.isStale(kind->instance))
        continue;
      anyIsStale = true;
      // Records are shared, so a word list that still holds one keeps its words; the object merely
      // stops offering it for new lists.
      std::erase_if(object->records, [&](const auto& record) { return record.first.kind == index; });
    }
    return anyIsStale;
  });
}

/* ---- The kinds of an object ---- */

uint16_t PDDocTextObjGetKinds(PDDocTextObj object, const PDTextKindPair** pairs) {
  return edge([&] {
    const Vector<PDTextKindPair>& own = required(object).pairs;
    if (pairs) *pairs = own.data();
    return static_cast<uint16_t>(own.size());
  });
}

/* Returns the index of the object's kind of that name, or 0xFFFF when there is none. */
uint16_t PDDocTextObjFindKind(PDDocTextObj object, BXAtom name) {
  return edge([&] {
    const auto found = std::ranges::find(required(object).pairs, name, &PDTextKindPair::name);
    return found == object->pairs.end() ? kPDTextAllKinds
                                        : static_cast<uint16_t>(found - object->pairs.begin());
  });
}

uint16_t PDDocTextObjGetKindID(PDDocTextObj object, uint16_t kind) {
  // A kind without an instance still reports the id of its record, which is 0 for an unknown name,
  // as for an index out of range.
  return edge(
      [&] { return kind < required(object).kinds.size() ? object->kinds[kind].handler.id : uint16_t{0}; });
}

int32_t PDDocTextObjGetItemCount(PDDocTextObj object, int32_t page, uint16_t kind) {
  return edge([&] { return required(object).partCount(page, kind); });
}

KelObj PDDocTextObjGetPageObject(PDDocTextObj object, int32_t page, uint16_t kind) {
  return askKind(object, kind, &PDTextKindRec::pageObject, KelObj{}, page);
}

BXBool PDDocTextObjIsVisible(PDDocTextObj object, int32_t page, uint16_t kind, uint16_t part, uint32_t ocTag,
                             PDOCContext context) {
  // A missing kind, callback or page counts as visible, so text is not suppressed for lack of an
  // answer.
  return askKind(object, kind, &PDTextKindRec::isVisible, BXBool{true}, page, part, ocTag, context);
}

BXBool PDDocTextObjMakeVisible(PDDocTextObj object, int32_t page, uint16_t kind, uint16_t part,
                               uint32_t ocTag, PDOCContext context) {
  return askKind(object, kind, &PDTextKindRec::makeVisible, BXBool{true}, page, part, ocTag, context);
}

int32_t PDDocTextObjPreparePage(PDDocTextObj object, int32_t page, uint16_t kind, uint16_t part,
                                PDTextWordInfo* settings) {
  return askKind(object, kind, &PDTextKindRec::preparePage, int32_t{0}, page, part, settings);
}

}  // extern "C"
