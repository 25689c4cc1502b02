/* Steps that change the rest of a document: its pages, notes, fields, bookmarks, layers and metadata. */
#include <algorithm>

#include "session.h"

namespace {

// Writes the model's id into the page's dictionary, so that the page can be recognized wherever it
// is moved.
void setId(PDDoc doc, int index, int id) {
  const HeldPage page(doc, index);
  KelDictPutKeyString(page.dict(), "SessionId", KelNewInteger(PDDocGetKelDoc(doc), false, id));
}

KelObj stringOf(PDDoc doc, const std::string& text) {
  return KelNewString(PDDocGetKelDoc(doc), false, text.data(), static_cast<int32_t>(text.size()));
}

bool addPage(Session& session, Document& document) {
  const int at = session.random.below(document.model.pages.size() + 1);
  // The new page goes after index `at - 1`, so it ends up at `at`, where the model inserts it
  // below. It is released at once, as later steps reach it by its index.
  PDPageRelease(PDDocCreatePage(document.doc, at - 1, {0, fixed(500), fixed(400), 0}));
  const int id = session.newNumber();
  setId(document.doc, at, id);
  document.model.pages.insert(document.model.pages.begin() + at, Page{id, 0, {}, {}});
  return true;
}

bool deletePage(Session& session, Document& document) {
  auto& pages = document.model.pages;
  // Keeps at least two pages in the document.
  if (pages.size() < 3) return false;
  // Held contents go first, since one of them may belong to the page that is about to be deleted.
  letGo(document);
  const int index = session.random.below(pages.size());
  PDDocDeletePages(document.doc, index, index, nullptr, nullptr);
  // Bookmarks outlive their page and then point to page 0, which stands for none. This has to
  // happen before the page is erased from the model, where its id is read.
  for (Bookmark& mark : document.model.bookmarks)
    if (mark.page == pages[static_cast<size_t>(index)].id) mark.page = 0;
  pages.erase(pages.begin() + index);
  return true;
}

bool movePage(Session& session, Document& document) {
  auto& pages = document.model.pages;
  if (pages.size() < 2) return false;
  const int from = session.random.below(pages.size()), to = session.random.below(pages.size());
  // `to` is the final index, but the library wants the page to move behind, counted before the
  // move. With pages A B C D, moving 0 to 2 goes behind C and gives B C A D; moving 3 to 1 goes
  // behind A and gives A D B C. Erasing and inserting in the model gives the same orders.
  PDDocMovePage(document.doc, to > from ? to : to - 1, from);
  const Page page = pages[static_cast<size_t>(from)];
  pages.erase(pages.begin() + from);
  pages.insert(pages.begin() + to, page);
  return true;
}

/* Turning a page counts as a change of its contents, so one that is held would be stale. */
bool rotatePage(Session& session, Document& document) {
  if (document.model.pages.empty()) return false;
  letGo(document);
  const int index = session.random.below(document.model.pages.size());
  Page& page = document.model.pages[static_cast<size_t>(index)];
  // Goes through 0, 90, 180 and 270; 270 plus 90 becomes 0 again.
  page.rotation = (page.rotation + 90) % 360;
  PDPageSetRotate(HeldPage(document.doc, index), page.rotation);
  return true;
}

// Records the layers that the items of a page bring into the document. A layer that is already
// there keeps its entry.
void addLayersOf(Session& session, Document& document, const Page& page) {
  for (const Item& item : page.items)
    if (!item.layer.empty()) document.model.layers.insert(*session.layers.find(item.layer));
}

/* A document without pages takes over the texts of the source. */
bool insertPage(Session& session, Document& document) {
  constexpr size_t mostPages = 12;
  // One time in four the document is its own source, so a page is duplicated within it.
  Document& source = session.random.oneIn(4) ? document : session.other(document);
  // A document of 12 pages may still take one more; with 13 this step refuses.
  if (source.model.pages.empty() || document.model.pages.size() > mostPages) return false;
  const int from = session.random.below(source.model.pages.size());
  const int at = session.random.below(document.model.pages.size() + 1);
  // A copy and not a reference: when the document is its own source, the insertion into the vector
  // below would invalidate a reference.
  Page page = source.model.pages[static_cast<size_t>(from)];
  PDDocInsertPages(document.doc, at - 1, source.doc, from, 1, 0, nullptr, nullptr, nullptr, nullptr);
  // The inserted page came with the id of its source, so both the model and the page's dictionary
  // get a new one. Otherwise two pages could have the same id, and lookups by id would be
  // ambiguous.
  page.id = session.newNumber();
  setId(document.doc, at, page.id);
  addLayersOf(session, document, page);
  // Must be asked before the page enters the model on the line below, after which the list is no
  // longer empty.
  if (document.model.pages.empty())
    for (const auto& [key, value] : source.model.info) document.model.info[key] = value;
  document.model.pages.insert(document.model.pages.begin() + at, page);
  return true;
}

/* The page keeps its notes. What it shows is no longer tagged. */
bool replacePage(Session& session, Document& document) {
  const Document& source = session.other(document);
  if (source.model.pages.empty() || document.model.pages.empty()) return false;
  const int from = session.random.below(source.model.pages.size());
  const int to = session.random.below(document.model.pages.size());
  // The contents of the target are about to be replaced, so what is held of it would be outdated.
  letGo(document);
  PDDocReplacePages(document.doc, to, source.doc, from, 1, false, nullptr, nullptr, nullptr, nullptr);
  Page& page = document.model.pages[static_cast<size_t>(to)];
  const Page& shown = source.model.pages[static_cast<size_t>(from)];
  // Only the rotation and the items are taken over. The id stays, and with it the bookmarks that
  // point to this page.
  page.rotation = shown.rotation;
  page.items = shown.items;
  for (Item& item : page.items) item.tag.clear();
  addLayersOf(session, document, page);
  return true;
}

/* ---- Annotations ---- */

bool addNote(Session& session, Document& document) {
  if (document.model.pages.empty()) return false;
  const int index = session.random.below(document.model.pages.size());
  const HeldPage page(document.doc, index);
  const BXFixedRect box = {fixed(20), fixed(60), fixed(60), fixed(20)};
  // An empty name means a text annotation, any other a form field. `changeNote` tells the two
  // apart by it.
  Note note = {"", "note " + std::to_string(session.newNumber())};
  if (session.random.oneIn(2)) {
    const PDAnnot annot = PDPageAddNewAnnot(page, kPDAfterLast, atom("Text"), &box);
    PDTextAnnotSetContents(annot, note.text.data(), static_cast<int32_t>(note.text.size()));
  } else {
    note.name = "field " + std::to_string(session.newNumber());
    const KelDoc kel = PDDocGetKelDoc(document.doc);
    const KelObj root = KelDocGetRoot(kel);
    // The first field of a document creates the form dictionary with an empty list of fields;
    // later ones find it there.
    if (!KelDictKnownKeyString(root, "AcroForm")) {
      KelDictPutKeyString(root, "AcroForm", KelNewDict(kel, true, 1));
      KelDictPutKeyString(KelDictGetKeyString(root, "AcroForm"), "Fields", KelNewArray(kel, false, 0));
    }
    const KelObj fields = KelDictGetKeyString(KelDictGetKeyString(root, "AcroForm"), "Fields");
    const PDAnnot widget = PDPageAddNewAnnot(page, kPDAfterLast, atom("Widget"), &box);
    // One dictionary serves as both annotation and field: it lies on the page and also in the
    // form's list, with type, name and value as FT, T and V.
    KelDictPutKeyString(widget, "FT", KelNewName(kel, false, atom("Tx")));
    KelDictPutKeyString(widget, "T", stringOf(document.doc, note.name));
    KelDictPutKeyString(widget, "V", stringOf(document.doc, note.text));
    KelArrayInsert(fields, KelArrayLength(fields), widget);
  }
  // Appended at the end, as the annotation was. So an index into `notes` is also the index of the
  // annotation on the page, which `changeNote` relies on.
  document.model.pages[static_cast<size_t>(index)].notes.push_back(note);
  return true;
}

bool changeNote(Session& session, Document& document) {
  if (document.model.pages.empty()) return false;
  const int index = session.random.below(document.model.pages.size());
  auto& notes = document.model.pages[static_cast<size_t>(index)].notes;
  if (notes.empty()) return false;
  const int which = session.random.below(notes.size());
  Note& note = notes[static_cast<size_t>(which)];
  const HeldPage page(document.doc, index);
  // Fields are only ever removed here. A text annotation is removed one time in three and
  // otherwise gets a new text.
  if (!note.name.empty() || session.random.oneIn(3)) {
    PDPageRemoveAnnot(page, which);
    notes.erase(notes.begin() + which);
    return true;
  }
  note.text = "changed " + std::to_string(session.newNumber());
  PDTextAnnotSetContents(PDPageGetAnnot(page, which), note.text.data(),
                         static_cast<int32_t>(note.text.size()));
  return true;
}

/* ---- Bookmarks ---- */

PDBookmark bookmarkAt(PDDoc doc, int index) {
  // Follows the siblings below the root, which suffices because `addBookmark` adds its bookmarks
  // directly to the root. The index must be less than their number, since the end of the chain is
  // not checked.
  PDBookmark mark = PDBookmarkGetFirstChild(PDDocGetBookmarkRoot(doc));
  while (index-- > 0) mark = PDBookmarkGetNext(mark);
  return mark;
}

bool addBookmark(Session& session, Document& document) {
  if (document.model.pages.empty()) return false;
  const int index = session.random.below(document.model.pages.size());
  const std::string title = "mark " + std::to_string(session.newNumber());
  const PDBookmark mark = PDBookmarkAddNewChild(PDDocGetBookmarkRoot(document.doc), title.c_str());
  const HeldPage page(document.doc, index);
  const PDViewDest place = PDViewDestCreate(document.doc, page, atom("Fit"), nullptr, 0);
  PDBookmarkSetAction(mark, PDActionNewFromDest(document.doc, place, document.doc));
  // Stores the page's id and not its index, so that the bookmark stays right when pages are moved.
  document.model.bookmarks.push_back({title, document.model.pages[static_cast<size_t>(index)].id});
  return true;
}

bool changeBookmark(Session& session, Document& document) {
  auto& marks = document.model.bookmarks;
  if (marks.empty()) return false;
  const int index = session.random.below(marks.size());
  // Found before the model changes, while the index still means the same in both lists.
  const PDBookmark mark = bookmarkAt(document.doc, index);
  if (session.random.oneIn(2)) {
    PDBookmarkDestroy(mark);
    marks.erase(marks.begin() + index);
    return true;
  }
  std::string& title = marks[static_cast<size_t>(index)].title;
  title = "renamed " + std::to_string(session.newNumber());
  PDBookmarkSetTitle(mark, title.data(), static_cast<int32_t>(title.size()));
  return true;
}

/* ---- Layers and metadata ---- */

bool addLayer(Session& session, Document& document) {
  const std::string name = "layer " + std::to_string(session.newNumber());
  const bool isOn = session.random.oneIn(2);
  const std::unique_ptr<std::remove_pointer_t<BXText>, void (*)(BXText)> text(
      BXTextFromSizedPDText(name.data(), static_cast<int32_t>(name.size())), BXTextDestroy);
  const PDOCG group = PDOCGCreate(document.doc, text.get());
  // Sets the state in the document's configuration and the one in the present context alike, so
  // that both agree with the single flag in the model.
  PDOCGSetInitialState(group, PDDocGetOCConfig(document.doc), isOn);
  PDOCGSetCurrentState(group, PDDocGetOCContext(document.doc), isOn);
  // The session's own list keeps the layers of all its documents. `paste` and `addLayersOf` take
  // the state from there when an item carries its layer into another document.
  document.model.layers[name] = session.layers[name] = isOn;
  return true;
}

bool setInfo(Session& session, Document& document) {
  const char* key = session.random.oneIn(2) ? "Title" : "Subject";
  const std::string value = "text " + std::to_string(session.newNumber());
  // Replaces an earlier value of the key, as the assignment in the model does.
  PDDocSetInfo(document.doc, key, value.data(), static_cast<int32_t>(value.size()));
  document.model.info[key] = value;
  return true;
}

}  // namespace

const std::vector<Step> documentSteps = {
    {"add a page", 8, addPage},         {"delete a page", 2, deletePage},
    {"move a page", 3, movePage},       {"turn a page", 2, rotatePage},
    {"insert a page", 4, insertPage},   {"replace a page", 3, replacePage},
    {"add a note", 4, addNote},         {"change a note", 4, changeNote},
    {"add a bookmark", 3, addBookmark}, {"change a bookmark", 3, changeBookmark},
    {"add a layer", 3, addLayer},       {"set a text", 2, setInfo}};
