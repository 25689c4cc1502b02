/* The built-in text handler ("kind", see kinds.h) named "Text". It gives a text-access object the words
 * that the object's word finder finds, with each page as a single part. */
#include "document/document.h"
#include "objects/document.h"
#include "text/access/text_access.h"
#include "text/selection/selection.h"
#include "tovk/pd/metadata.h"
#include "tovk/pdoc/contexts.h"

namespace tovk {
namespace {

// Also the type of the selections made here. Making and releasing a selection must use the same
// name, or the release would not recognise it.
constexpr const char* kindName = "Text";

/* Returns the second ID of the trailer, which every save changes. */
String changingIDOf(PDDoc doc) {
  uint8_t id[32];
  const int32_t length = doc ? PDDocGetID(doc, 1, id, sizeof id) : 0;
  // The length is clamped at both ends: a negative result gives an empty string, and one above 32
  // is cut to the bytes that the buffer holds.
  return String(id, id + std::clamp<int32_t>(length, 0, sizeof id));
}

// Watches the document for one text-access object and remembers whether its text may have changed.
// The reference to the object is not counted; the object destroys this instance from its own
// destructor, so the instance does not outlive it.
struct PDTextKindInstance : DocumentObserver {
  explicit PDTextKindInstance(PDDocTextObjRec& owner)
      : DocumentObserver(owner.doc()), object(owner), savedID(changingIDOf(doc)) {}
  void documentChanged(TextChange change) override {
    // The flag gathers changes until PDTextKindIsStale takes it, so a harmless change does not
    // clear an earlier one. Changes to resources or annotations do not set it.
    stale |= change != TextChange::resources && change != TextChange::annotations;
  }
  void documentDropped() override { stale = true; }

  PDDocTextObjRec& object;
  String savedID;
  bool stale = true;
};

PDTextKindInstance& instanceOf(void* instance) {
  return required(static_cast<PDTextKindInstance*>(instance));
}

void* PDTextKindCreate(PDDocTextObj object, PDDoc doc) {
  // Returning null leaves the kind unusable in this object. That happens if the finder belongs to
  // another document or its `acquired` is not empty at this moment.
  return object->doc() == doc && object->finder->acquired.empty() ? new PDTextKindInstance(*object) : nullptr;
}

// Marks the finder, not this instance, so PDTextKindIsStale does not report it.
void PDTextKindInvalidate(void* instance) { instanceOf(instance).object.finder->isStale = true; }

void PDTextKindDestroy(void* instance) { delete &instanceOf(instance); }

int32_t PDTextKindPageItemCount(void* instance, int32_t page) {
  // The truth value doubles as the count: 1 part for an existing page, 0 for others, including -1.
  return instanceOf(instance).object.hasPage(page);
}

BXBool PDTextKindCollectPage(void* instance, uint32_t flags, int32_t page, const PDTextWordInfo*,
                             uint16_t part, PDTextCollectProc procedure, void* clientData) {
  if (part != 0) return false;
  // Holds the page's words until the function returns, on whichever path. The word pointers passed
  // to `procedure` lie in this list, so they are good only during the call.
  const AcquiredWordList list(instanceOf(instance).object.finder.get(), page);
  for (size_t n = 0; n < list->words.size(); ++n) {
    // The table sorted by position has an entry for each word, so `n` runs over either order. It
    // exists because CoreToolTextAccessNew asks the finder for it under the same flag.
    const PDWord word = flags & kPDTextInXYOrder ? list->xyTable[n] : &list->words[n];
    PDTextWordInfo info = defaultWordInfo;
    info.ocTag = word->ocTag;
    // Tag 0 means that the word depends on no layer; askAboutLayers follows the same rule.
    info.alwaysVisible = word->ocTag == 0;
    info.mcid = word->runTag;
    info.artifactOrReplaced = (word->attrEx & kPDWordArtifactOrReplaced) != 0;
    if (!procedure(list.finder(), word, &info, clientData)) return false;
  }
  return true;
}

void* PDTextKindMakeSelection(void* instance, const PDTextRange* ranges, int32_t count, BXAtom* type) {
  const PDDocTextObjRec& object = instanceOf(instance).object;
  if (type) *type = atomFromText(kindName);
  PDTextSelect chain = nullptr;
  // Captures `chain` by reference, so a failure on a later page frees whatever has been merged by
  // then. On success the caller owns the chain.
  const auto undo = onFailure([&] { PDTextSelectDestroy(chain); });
  // The inner loop advances `n`, by at least one since a range matches its own page and part.
  // Ranges on pages 2, 2 and 5 form two groups, starting at 0 and 2. Only neighbours are grouped;
  // a page that comes up again later is selected again and merged.
  for (int32_t n = 0; n < count;) {
    const PDTextRange& first = ranges[n];
    Vector<OffsetRange> offsets;
    for (; n < count && ranges[n].page == first.page && ranges[n].part == first.part; ++n)
      if (ranges[n].first != UINT16_MAX) offsets.push_back({ranges[n].first, ranges[n].last});
    // `n` has already passed the group, so skipping it cannot stall the loop. Page -1 is skipped
    // here too.
    if (first.part != 0 || !object.hasPage(first.page)) continue;
    const PDTextSelect onPage = selectOffsets(AcquiredPDPage(object.doc(), first.page), std::move(offsets));
    // A page may yield no selection. The first real one becomes the chain, and if there is none
    // the result is null, although `type` has been set.
    if (!chain)
      chain = onPage;
    else if (onPage)
      PDTextSelectMerge(chain, onPage);
  }
  return chain;
}

BXBool PDTextKindReleaseSelection(void*, void* selection, BXAtom type) {
  // Refusing a foreign type lets PDDocTextObjReleaseSelection go on to the next kind.
  if (type != atomFromText(kindName)) return false;
  PDTextSelectDestroy(static_cast<PDTextSelect>(selection));
  return true;
}

/* Returns whether the text may have changed since the last call. A notification alone does not count if the
 * document is unmodified and still has the ID that it had then. */
BXBool PDTextKindIsStale(void* data) {
  PDTextKindInstance& instance = instanceOf(data);
  // Taking the flag resets it, so a second call without a new notification returns false and does
  // not read the ID.
  if (!std::exchange(instance.stale, false)) return false;
  const String before = std::exchange(instance.savedID, changingIDOf(instance.doc));
  // Just after creation the flag is set, but an unmodified document with the same ID still gives
  // false. A document without an ID counts as changed, since nothing can be compared. That test
  // must come first: a null document gives an empty ID, and `doc->kel` is then not reached.
  return instance.savedID.empty() || instance.savedID != before || KelDocIsDirty(instance.doc->kel);
}

KelObj PDTextKindPageObject(void* instance, int32_t page) {
  const PDDocTextObjRec& object = instanceOf(instance).object;
  return object.hasPage(page) ? PDPageGetKelObj(AcquiredPDPage(object.doc(), page)) : kelNullObj;
}

template <bool ask(PDPage, PDOCContext, uint32_t)>
BXBool askAboutLayers(void* instance, int32_t page, uint16_t, uint32_t ocTag, PDOCContext context) {
  const PDDocTextObjRec& object = instanceOf(instance).object;
  // Tag 0 and missing pages answer true before a page is acquired. A null context stands for the
  // document's own.
  return ocTag == 0 || !object.hasPage(page) ||
         ask(AcquiredPDPage(object.doc(), page), context ? context : PDDocGetOCContext(object.doc()), ocTag);
}

constexpr auto PDTextKindIsVisible = askAboutLayers<PDOCPageContentIsVisible>;
constexpr auto PDTextKindMakeVisible = askAboutLayers<PDOCPageContentMakeVisible>;

}  // namespace

// The id of 2 is below the limit in PDTextRangeListAdd, so a count of 0 there selects a whole word
// of this kind. `isDefault` puts the kind into objects created without a list of kinds.
const PDTextKindRec builtInTextKind = {.size = sizeof(PDTextKindRec),
                                       .name = kindName,
                                       .value = 1,
                                       .isDefault = true,
                                       .id = 2,
                                       .create = PDTextKindCreate,
                                       .destroy = PDTextKindDestroy,
                                       .invalidate = PDTextKindInvalidate,
                                       .pageItemCount = PDTextKindPageItemCount,
                                       .collectPage = PDTextKindCollectPage,
                                       .makeSelection = PDTextKindMakeSelection,
                                       .releaseSelection = PDTextKindReleaseSelection,
                                       .isStale = PDTextKindIsStale,
                                       .pageObject = PDTextKindPageObject,
                                       .isVisible = PDTextKindIsVisible,
                                       .makeVisible = PDTextKindMakeVisible};

}  // namespace tovk
