/*
 * Reads and changes the MCIDs in the marks of marked-content containers, and searches page content
 * for the container a structure kid names. Changes replace the whole mark with one built on a
 * copied property list, and canBeInline decides how that list may be written. Searches hold the
 * page and its parsed content only while they run, so PDSFindMCContainer hands its result to a
 * callback instead of returning it. The position of the last hit is stored with the document and
 * shared by the searches on its pages.
 */
#include "text/structure/containers.h"

#include "content/element_walk.h"
#include "content/held_page_content.h"
#include "document/document.h"
#include "document/pages/page_matrices.h"
#include "objects/dictionary.h"
#include "objects/entries.h"
#include "support/limits.h"

namespace tovk {
namespace {

// Anything but a container or the beginning of one raises wrongPDEObjectType, so the functions
// that go through here need no type check of their own.
PDEMark& markOf(PDEElement container) {
  PDEMarkedContent* marked = asMarkedContent(PDECheckElement(container));
  require(marked && marked->type != kPDEPlace, err::wrongPDEObjectType);
  return marked->mark;
}

KelObj PDSContainerGetMCIDObj(PDEElement container) { return entryOf(markOf(container).dict(), atoms::MCID); }

/* Whether the property list can be written inline. A content stream cannot hold indirect references, such
 * as one to a Metadata stream. */
bool canBeInline(KelObj properties) {
  return walkTree(properties, [](KelObj value, Vector<KelObj>& inside) {
    if (value.indirect && (isArray(value) || isDictOrStream(value))) return false;
    for (const KelObj element : elementsOf(value)) inside.push_back(element);
    for (const auto& entry : dictEntries(value)) inside.push_back(entry.value);
    return true;
  });
}

/* Caches the index of the top-level element where the last search succeeded. Clients that walk the
 * structure tree ask for containers roughly in content order, so starting there keeps searches short. */
struct LastHit : DocumentPart {
  int32_t index = 0;
};

/* Returns the container of `kid`, or null. Starts at the top-level element `index`, and sets `index` to
 * the top-level element that holds the container. */
PDEContainer PDEContentFindMCContainer(PDEContent content, const StructKid& kid, int32_t& index) {
  PDEContainer found = nullptr;
  Visited forms;
  auto look = [&](const ElementPlace& place) {
    // Only top-level elements move `index`; for a container nested deeper it stays at the
    // top-level element around it.
    if (place.depth == 0) index = place.index;
    // Forms are entered only if the kid lies in a stream, and each only once, however often the
    // page places it.
    if (place.element->type == kPDEForm)
      return !isNull(kid.stream) && forms.first(place.element->kelObj()) ? ElementStep::enter
                                                                         : ElementStep::skip;
    const PDEContainer container = PDEObjectAs<PDEContainerRec>(place.element);
    // MCIDs are unique only within one content stream, so the enclosing form must match too. A
    // container that does not match is still entered, since containers can nest.
    if (!container || !KelObjEqual(place.form, kid.stream) || PDSContainerGetMCID(container) != kid.mcid)
      return ElementStep::enter;
    found = container;
    return ElementStep::stop;
  };
  walkElements(content, look, {.first = index, .skipDamagedForms = true});
  return found;
}

}  // namespace

int32_t PDSContainerGetMCID(PDEElement container) {
  return asInteger(PDSContainerGetMCIDObj(container)).value_or(-1);
}

void requireTaggable(PDEElement container) { requireArgument(markOf(container).tag != atoms::OC); }

void setMCID(PDEElement container, KelDoc doc, int32_t mcid) {
  PDEMark& mark = markOf(container);
  const KelObj properties = isDict(mark.dict()) ? directCopyOf(mark.dict()) : KelNewDict(doc, false, 1);
  putInteger(properties, atoms::MCID, mcid);
  mark = PDEMark(mark.tag, properties, canBeInline(properties));
}

bool PDSContainerRemoveMCID(PDEElement container) {
  PDEMark& mark = markOf(container);
  // Leaves before copying, so a container without an MCID keeps its mark and is not reported as
  // changed.
  if (isNull(PDSContainerGetMCIDObj(container))) return false;
  const KelObj properties = directCopyOf(mark.dict());
  KelDictRemove(properties, atoms::MCID);
  mark = PDEMark(mark.tag, properties, canBeInline(properties));
  return true;
}

bool PDSFindMCContainer(const StructKid& kid, const std::function<void(PDEContainer)>& use) {
  const AcquiredPDPage page(kid.mcid >= 0 && isDict(kid.page) ? acquirePageOf(kid.page) : nullptr);
  if (!page) return false;
  const HeldPageContent content(page, HeldPageContent::nullIfDamaged);
  int32_t& index = documentPart<LastHit>(*page->doc).index;
  const bool resumed = index > 0;
  PDEContainer found = PDEContentFindMCContainer(content, kid, index);
  // The stored index may come from another page or lie behind the kid, so a failed search is
  // repeated from the start. With the index at 40 and the container in element 3, the first search
  // misses it, and the second finds it and leaves 3. A search that began at 0 has already seen
  // everything.
  if (!found && resumed) {
    index = 0;
    found = PDEContentFindMCContainer(content, kid, index);
  }
  if (found) use(found);
  return found != nullptr;
}

int32_t highestMCID(KelObj pageDict, KelObj stream) {
  const AcquiredPDPage page(acquirePageOf(pageDict));
  if (!page) return -1;
  const HeldPageContent content(page, HeldPageContent::nullIfDamaged);
  int32_t highest = -1;
  Visited forms;
  const auto look = [&](const ElementPlace& place) {
    if (place.element->type == kPDEForm)
      return !isNull(stream) && forms.first(place.element->kelObj()) ? ElementStep::enter : ElementStep::skip;
    if (place.element->type == kPDEContainer && KelObjEqual(place.form, stream)) {
      /* Higher MCIDs cannot become kids (see PDSRegisterMCParent). */
      const int32_t mcid = PDSContainerGetMCID(place.element);
      // A container without an MCID gives -1 here, which leaves `highest` as it is.
      if (mcid < limits::markedContentID) highest = std::max(highest, mcid);
    }
    return ElementStep::enter;
  };
  walkElements(content, look, {.skipDamagedForms = true});
  return highest;
}

void PDSPageRemoveStructParents(PDPage page) {
  edge([&] {
    // Done before the permission check, so the key goes even when the content has to stay
    // unchanged.
    KelDictRemove(checked(page).page, atoms::StructParents);
    if (PDDocPermRequest(page->doc, kPDPermObjDocument, kPDPermOprExport, nullptr) != kPDPermGranted) return;
    const HeldPageContent content(page, HeldPageContent::nullIfDamaged);
    bool changed = false;
    walkElements(content, [&](const ElementPlace& place) {
      // The `|=` makes the call for each container; a short-circuiting `||` would stop removing
      // after the first success.
      if (place.element->type == kPDEContainer) changed |= PDSContainerRemoveMCID(place.element);
      return place.element->type == kPDEForm ? ElementStep::skip : ElementStep::enter;
    });
    // Content in which no MCID was found is not written again.
    if (changed) content.writeBack();
  });
}

}  // namespace tovk
