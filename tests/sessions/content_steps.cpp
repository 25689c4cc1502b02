/* Steps that change what pages show. */
#include <algorithm>

#include "session.h"

namespace {

// Indexes into the model's pages and into the items of that page. The item's index is also that of
// its element in the page's content, so a step that adds or removes one must do the same to the
// other at the same position.
struct Place {
  int page, item;
};

Page& pageAt(Document& document, int index) { return document.model.pages[static_cast<size_t>(index)]; }

// Callers must check for -1 before they use the result as an index.
int anyPage(Session& session, Document& document) {
  return document.model.pages.empty() ? -1 : session.random.below(document.model.pages.size());
}

/* Returns any item for which `fits` is true; -1 as its page when there is none. */
Place anyItem(Session& session, Document& document, const std::function<bool(const Item&)>& fits) {
  // Gathers the fitting places before drawing one, so an item is found whenever one fits.
  std::vector<Place> places;
  for (int page = 0; page < std::ssize(document.model.pages); ++page)
    for (int item = 0; item < std::ssize(pageAt(document, page).items); ++item)
      if (fits(pageAt(document, page).items[static_cast<size_t>(item)])) places.push_back({page, item});
  return places.empty() ? Place{-1, -1} : places[static_cast<size_t>(session.random.below(places.size()))];
}

Item& itemAt(Document& document, Place place) {
  return pageAt(document, place.page).items[static_cast<size_t>(place.item)];
}

/* Calls `edit(content, page)` and writes the page. Uses the content that the session holds of the page, if it
 * does. */
template <class Edit>
void editPage(Document& document, int index, Edit edit) {
  // Held contents are looked up by the page's id, because its index changes when pages are moved,
  // added or deleted.
  const int id = pageAt(document, index).id;
  const auto held = std::ranges::find(document.held, id, &HeldContent::pageId);
  if (held != document.held.end()) {
    edit(held->content, held->page->dict());
    // The held content is written but not released: the session goes on using it, and later edits
    // of this page must go through it too.
    return PDPageSetPDEContentCanRaise(*held->page, nullptr);
  }
  const HeldPage page(document.doc, index);
  const PDEContent content = PDPageAcquirePDEContent(page, nullptr);
  if (!content) throw std::runtime_error("the page cannot be parsed");
  edit(content, page.dict());
  PDPageSetPDEContentCanRaise(page, nullptr);
  PDPageReleasePDEContent(page, nullptr);
}

// The library adds after a given index and the model inserts before one, hence `at - 1`. With `at`
// 2, the element goes after element 1 and becomes element 2; with `at` 0, the library gets -1 and
// puts it first.
void insert(Document& document, int page, int at, const Item& item, PDEElement element) {
  editPage(document, page, [&](PDEContent content, KelObj) { PDEContentAddElem(content, at - 1, element); });
  auto& items = pageAt(document, page).items;
  items.insert(items.begin() + at, item);
}

bool addItem(Session& session, Document& document) {
  const int page = anyPage(session, document);
  if (page < 0) return false;
  constexpr Kind kinds[] = {Kind::path, Kind::text, Kind::image, Kind::form};
  Item item = {.kind = kinds[session.random.below(4)], .value = session.newNumber()};
  if (item.kind == Kind::image && session.random.oneIn(2)) item.mask = session.newNumber();
  // Gives 1 to 99. The value 100 is left out because it stands for an item without an opacity of
  // its own.
  if (session.random.oneIn(3)) item.opacity = 1 + session.random.below(99);
  const auto& layers = document.model.layers;
  // Picks only among the layers of this document, since `makeElement` looks the layer up there by
  // name.
  if (!layers.empty() && session.random.oneIn(3))
    item.layer = std::next(layers.begin(), session.random.below(layers.size()))->first;
  // One more than the number of items, so that the end of the page can be drawn too.
  const int at = session.random.below(pageAt(document, page).items.size() + 1);
  insert(document, page, at, item, makeElement(document.doc, item));
  return true;
}

// Puts the item into a marked container that belongs to a new structure element. The tag is kept
// as that element's title, which `readElement` later finds through the container's parent.
bool addTaggedItem(Session& session, Document& document) {
  const int page = anyPage(session, document);
  if (page < 0) return false;
  const Item item = {.value = session.newNumber(), .tag = "tag " + std::to_string(session.newNumber())};
  PDSTreeRoot root;
  PDDocCreateStructTreeRoot(document.doc, &root);
  PDSElement owner;
  PDSElementCreate(document.doc, &owner);
  PDSElementSetType(owner, atom("P"));
  PDSElementSetTitle(owner, item.tag.data(), static_cast<int32_t>(item.tag.size()));
  PDSTreeRootInsertKid(root, owner, kPDSAfterLast);
  editPage(document, page, [&](PDEContent content, KelObj dict) {
    const Held<PDEContainer> container(PDEContainerCreate(atom("P"), nullptr, true));
    const Held<PDEContent> inner(PDEContentCreate());
    // The temporary element gives up its reference at the end of this statement; from then on the
    // content keeps it alive.
    PDEContentAddElem(inner, kPDEAfterLast, makeElement(document.doc, item));
    PDEContainerSetContent(container, inner);
    PDEContentAddElem(content, kPDEAfterLast, container.element());
    // Comes last, when the container is filled and lies in the page's content. The page's
    // dictionary tells the structure tree which page the container belongs to.
    PDSElementInsertMCAsKid(owner, dict, reinterpret_cast<PDSMC>(static_cast<PDEContainer>(container)),
                            kPDSAfterLast);
  });
  pageAt(document, page).items.push_back(item);
  return true;
}

// Does the work of three steps: removing only takes the item off the page, cutting also puts it
// into the clipboard, and copying leaves it on the page and puts a copy there.
bool takeItem(Session& session, Document& document, bool keepsIt, bool removesIt) {
  const Place place =
      anyItem(session, document, [&](const Item& item) { return !keepsIt || item.tag.empty(); });
  if (place.page < 0) return false;
  editPage(document, place.page, [&](PDEContent content, KelObj) {
    const PDEElement element = PDEContentGetElem(content, place.item);
    // The clip's `Held` releases one reference at its end. A copy brings its own, but the element
    // taken from the content is only borrowed, so a cut has to acquire one.
    if (keepsIt && removesIt) PDEAcquire(reinterpret_cast<PDEObject>(element));
    if (keepsIt)
      session.clipboard.push_back(
          {Held<PDEElement>(removesIt ? element : PDEElementCopy(element, 0)), itemAt(document, place)});
    // Must follow the lines above: without the clip's reference, the removal could free the
    // element. The model's item is erased later still, as the clip copies it first.
    if (removesIt) PDEContentRemoveElem(content, place.item);
  });
  auto& items = pageAt(document, place.page).items;
  if (removesIt) items.erase(items.begin() + place.item);
  return true;
}

bool removeItem(Session& session, Document& document) { return takeItem(session, document, false, true); }
bool cutItem(Session& session, Document& document) { return takeItem(session, document, true, true); }
bool copyItem(Session& session, Document& document) { return takeItem(session, document, true, false); }

/* ---- Changing the objects that items use ---- */

enum class Part { value, mask, opacity };

/* Returns a number that tells the object from others; 0 when the item has none that can be changed. */
int objectOf(const Item& item, Part part) {
  // A mask of 0 means that there is none, which fits the 0 that this function returns for no
  // object.
  if (part == Part::mask) return item.mask;
  // Items with equal opacity count as sharing an object even if each has its own. That only makes
  // a change rarer, never wrong.
  if (part == Part::opacity) return item.opacity == 100 ? 0 : item.opacity;
  // The number of a path or a text lies in the drawing itself and not in an object that others
  // could share.
  return item.kind == Kind::image || item.kind == Kind::form ? item.value : 0;
}

/* Whether no other item of the document and none in the clipboard uses the object, since those would change
 * too. The other document may have a copy, which must stay as it is. */
bool isUsedOnce(Session& session, Document& document, const Item& item, Part part) {
  const int object = objectOf(item, part);
  const auto usesIt = [&](const Item& other) { return objectOf(other, part) == object; };
  std::ptrdiff_t uses = std::ranges::count_if(session.clipboard, usesIt, &Clip::item);
  for (const Page& page : document.model.pages) uses += std::ranges::count_if(page.items, usesIt);
  // The count includes the item itself, so 1 means that nobody else uses the object. An image with
  // value 7 and a copy of it in the clipboard give 2. Without the test of `object`, a single item
  // lacking the part would pass as its only user.
  return object && uses == 1;
}

void changeObject(Session& session, Document& document, Place place, Part part) {
  Item& item = itemAt(document, place);
  editPage(document, place.page, [&](PDEContent content, KelObj) {
    const PDEElement element = PDEContentGetElem(content, place.item);
    switch (part) {
      // The assignment inside the call stores the new number in the model and hands the same
      // number to the element.
      case Part::value: return changeValue(element, item.kind, item.value = session.newNumber());
      case Part::mask: return changeMask(element, item.mask = session.newNumber());
      case Part::opacity: return changeOpacity(element, item.opacity = 1 + session.random.below(99));
    }
  });
}

// The 3 is the number of enumerators of `Part` and must grow with them.
Part anyPart(Session& session) { return static_cast<Part>(session.random.below(3)); }

bool changeItem(Session& session, Document& document) {
  const Part part = anyPart(session);
  const Place place =
      anyItem(session, document, [&](const Item& item) { return isUsedOnce(session, document, item, part); });
  if (place.page >= 0) changeObject(session, document, place, part);
  return place.page >= 0;
}

/* A layer comes along into another document. What was pasted is often adapted to its new place. */
bool paste(Session& session, Document& document) {
  const int page = anyPage(session, document);
  if (page < 0 || session.clipboard.empty()) return false;
  const int index = session.random.below(session.clipboard.size());
  const auto clip = session.clipboard.begin() + index;
  // A copy, because the clip may be erased below while the item is still needed.
  const Item item = clip->item;
  const int at = session.random.below(pageAt(document, page).items.size() + 1);
  if (session.random.oneIn(3)) {
    insert(document, page, at, item, Held<PDEElement>(PDEElementCopy(clip->element, 0)));
  } else {
    // The clip is erased only after the insertion, so its reference keeps the element alive until
    // the content has one.
    insert(document, page, at, item, clip->element);
    session.clipboard.erase(clip);
  }
  // `insert` leaves a layer that the document already has as it was. The lookup relies on
  // `session.layers` knowing the name, which `addLayer` sees to.
  if (!item.layer.empty()) document.model.layers.insert(*session.layers.find(item.layer));
  const Part part = anyPart(session);
  // Asked only now, when the model has the new item and a moved clip is gone. If the clip was
  // copied, it still counts as a second user and its object is left alone.
  if (isUsedOnce(session, document, item, part)) changeObject(session, document, {page, at}, part);
  return true;
}

bool setOpacityOfItem(Session& session, Document& document) {
  const Place place = anyItem(session, document, [](const Item&) { return true; });
  if (place.page < 0) return false;
  Item& item = itemAt(document, place);
  item.opacity = 1 + session.random.below(99);
  // `setOpacity` gives the element a new graphics state object instead of changing the present
  // one. Items that share the old one are not affected, so `isUsedOnce` is not needed here.
  editPage(document, place.page, [&](PDEContent content, KelObj) {
    setOpacity(document.doc, PDEContentGetElem(content, place.item), item.opacity);
  });
  return true;
}

bool holdContent(Session& session, Document& document) {
  const int index = anyPage(session, document);
  if (index < 0) return false;
  HeldContent held = {pageAt(document, index).id, std::make_unique<HeldPage>(document.doc, index), nullptr};
  held.content = PDPageAcquirePDEContent(*held.page, nullptr);
  document.held.push_back(std::move(held));
  return true;
}

bool letContentsGo(Session&, Document& document) {
  if (document.held.empty()) return false;
  letGo(document);
  return true;
}

// The model stays as it is, because emptying the cache must not change what a document shows.
bool purgeCache(Session&, Document& document) {
  PDEPurgeCache(document.doc);
  return true;
}

}  // namespace

// A step that finds nothing to work on returns false before it has touched the document or its
// model.
const std::vector<Step> contentSteps = {
    {"add an item", 20, addItem},       {"add a tagged item", 5, addTaggedItem},
    {"remove an item", 5, removeItem},  {"cut an item", 6, cutItem},
    {"copy an item", 6, copyItem},      {"paste", 14, paste},
    {"change an item", 14, changeItem}, {"set an opacity", 4, setOpacityOfItem},
    {"hold a content", 5, holdContent}, {"let contents go", 2, letContentsGo},
    {"purge the cache", 1, purgeCache}};
