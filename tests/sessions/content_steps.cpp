/* Steps that change what pages show. */
#include <algorithm>

#include "session.h"

namespace {

struct Place {
  int page, item;
};

Page& pageAt(Document& document, int index) { return document.model.pages[static_cast<size_t>(index)]; }

int anyPage(Session& session, Document& document) {
  return document.model.pages.empty() ? -1 : session.random.below(document.model.pages.size());
}

/* Returns any item for which `fits` is true; -1 as its page when there is none. */
Place anyItem(Session& session, Document& document, const std::function<bool(const Item&)>& fits) {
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
  const int id = pageAt(document, index).id;
  const auto held = std::ranges::find(document.held, id, &HeldContent::pageId);
  if (held != document.held.end()) {
    edit(held->content, held->page->dict());
    return PDPageSetPDEContentCanRaise(*held->page, nullptr);
  }
  const HeldPage page(document.doc, index);
  const PDEContent content = PDPageAcquirePDEContent(page, nullptr);
  if (!content) throw std::runtime_error("the page cannot be parsed");
  edit(content, page.dict());
  PDPageSetPDEContentCanRaise(page, nullptr);
  PDPageReleasePDEContent(page, nullptr);
}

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
  if (session.random.oneIn(3)) item.opacity = 1 + session.random.below(99);
  const auto& layers = document.model.layers;
  if (!layers.empty() && session.random.oneIn(3))
    item.layer = std::next(layers.begin(), session.random.below(layers.size()))->first;
  const int at = session.random.below(pageAt(document, page).items.size() + 1);
  insert(document, page, at, item, makeElement(document.doc, item));
  return true;
}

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
    PDEContentAddElem(inner, kPDEAfterLast, makeElement(document.doc, item));
    PDEContainerSetContent(container, inner);
    PDEContentAddElem(content, kPDEAfterLast, container.element());
    PDSElementInsertMCAsKid(owner, dict, reinterpret_cast<PDSMC>(static_cast<PDEContainer>(container)),
                            kPDSAfterLast);
  });
  pageAt(document, page).items.push_back(item);
  return true;
}

bool takeItem(Session& session, Document& document, bool keepsIt, bool removesIt) {
  const Place place =
      anyItem(session, document, [&](const Item& item) { return !keepsIt || item.tag.empty(); });
  if (place.page < 0) return false;
  editPage(document, place.page, [&](PDEContent content, KelObj) {
    const PDEElement element = PDEContentGetElem(content, place.item);
    if (keepsIt && removesIt) PDEAcquire(reinterpret_cast<PDEObject>(element));
    if (keepsIt)
      session.clipboard.push_back(
          {Held<PDEElement>(removesIt ? element : PDEElementCopy(element, 0)), itemAt(document, place)});
    if (removesIt) PDEContentRemoveElem(content, place.item);
  });
  auto& items = pageAt(document, place.page).items;
  if (removesIt) items.erase(items.begin() + place.item);
  return true;
}

bool removeItem(Session& session, Document& document) { return takeItem(session, document, false, true); }
bool cutItem(Session& session, Document& document) { return takeItem(session, document, true, true); }
bool copyItem(Session& session, Document& document) { return takeItem(session, document, true, false); }

/* A layer comes along into another document. */
bool paste(Session& session, Document& document) {
  const int page = anyPage(session, document);
  if (page < 0 || session.clipboard.empty()) return false;
  const int index = session.random.below(session.clipboard.size());
  const auto clip = session.clipboard.begin() + index;
  const Item item = clip->item;
  const int at = session.random.below(pageAt(document, page).items.size() + 1);
  if (session.random.oneIn(2)) {
    insert(document, page, at, item, Held<PDEElement>(PDEElementCopy(clip->element, 0)));
  } else {
    insert(document, page, at, item, clip->element);
    session.clipboard.erase(clip);
  }
  if (!item.layer.empty()) document.model.layers.insert(*session.layers.find(item.layer));
  return true;
}

/* Changes an object that only this one item of the document uses. Another document or the clipboard may have
 * a copy, which must stay as it is. */
template <class Change>
bool changeObject(Session& session, Document& document, const std::function<int(const Item&)>& objectOf,
                  Change change) {
  std::map<int, int> uses;
  for (const Page& page : document.model.pages)
    for (const Item& item : page.items) ++uses[objectOf(item)];
  for (const Clip& clip : session.clipboard) ++uses[objectOf(clip.item)];
  const Place place = anyItem(session, document,
                              [&](const Item& item) { return objectOf(item) && uses[objectOf(item)] == 1; });
  if (place.page < 0) return false;
  editPage(document, place.page, [&](PDEContent content, KelObj) {
    change(PDEContentGetElem(content, place.item), itemAt(document, place));
  });
  return true;
}

bool changeItem(Session& session, Document& document) {
  const auto objectOf = [](const Item& item) {
    return item.kind == Kind::image || item.kind == Kind::form ? item.value : 0;
  };
  return changeObject(session, document, objectOf, [&](PDEElement element, Item& item) {
    item.value = session.newNumber();
    changeValue(element, item.kind, item.value);
  });
}

bool changeMaskOfItem(Session& session, Document& document) {
  return changeObject(session, document, &Item::mask, [&](PDEElement element, Item& item) {
    item.mask = session.newNumber();
    changeMask(element, item.mask);
  });
}

bool changeOpacityOfItem(Session& session, Document& document) {
  const auto objectOf = [](const Item& item) { return item.opacity == 100 ? 0 : item.opacity; };
  return changeObject(session, document, objectOf, [&](PDEElement element, Item& item) {
    item.opacity = 1 + session.random.below(99);
    changeOpacity(element, item.opacity);
  });
}

bool setOpacityOfItem(Session& session, Document& document) {
  const Place place = anyItem(session, document, [](const Item&) { return true; });
  if (place.page < 0) return false;
  Item& item = itemAt(document, place);
  item.opacity = 1 + session.random.below(99);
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

bool purgeCache(Session&, Document& document) {
  PDEPurgeCache(document.doc);
  return true;
}

}  // namespace

const std::vector<Step> contentSteps = {{"add an item", 20, addItem},
                                        {"add a tagged item", 5, addTaggedItem},
                                        {"remove an item", 5, removeItem},
                                        {"cut an item", 6, cutItem},
                                        {"copy an item", 6, copyItem},
                                        {"paste", 14, paste},
                                        {"change an image or a form", 8, changeItem},
                                        {"change a mask", 4, changeMaskOfItem},
                                        {"change an opacity", 4, changeOpacityOfItem},
                                        {"set an opacity", 4, setOpacityOfItem},
                                        {"hold a content", 5, holdContent},
                                        {"let contents go", 2, letContentsGo},
                                        {"purge the cache", 1, purgeCache}};
