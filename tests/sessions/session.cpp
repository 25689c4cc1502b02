/*
 * Runs the randomly drawn steps of a session and reads documents back into models to compare them.
 * For each number, play() draws a step and a document and calls the step. The saving steps then
 * call checkOpen for the document in memory and checkFile for a copy of the file; both go through
 * read() and describe() and throw the first line that differs. On the way out, play() adds the
 * number and name of the step to the message.
 */
#include "session.h"

#include <cstdio>
#include <filesystem>
#include <sstream>

#include "disk.h"

namespace {

std::string stringIn(KelObj object) {
  if (KelObjGetType(object) != KelTypeString) return {};
  int32_t length = 0;
  const char* bytes = KelStringValue(object, &length);
  return std::string(bytes, static_cast<size_t>(length));
}

/* A widget that was merged into another field has its name and value there. */
std::string fieldEntry(KelObj widget, const char* key) {
  // Climbs by Parent until a dictionary has the key: a widget with no T of its own takes the T of
  // its field.
  for (KelObj field = widget; KelObjGetType(field) == KelTypeDict;
       field = KelDictGetKeyString(field, "Parent"))
    if (KelDictKnownKeyString(field, key)) return stringIn(KelDictGetKeyString(field, key));
  return {};
}

// Gives 0 for a page without an integer SessionId, the value that also marks a lost destination in
// a Bookmark.
int idOf(KelObj page) {
  const KelObj id =
      KelObjGetType(page) == KelTypeDict ? KelDictGetKeyString(page, "SessionId") : KelNewNull();
  return KelObjGetType(id) == KelTypeInteger ? KelIntegerValue(id) : 0;
}

Page readPage(PDDoc doc, int index) {
  const HeldPage handle(doc, index);
  Page page = {idOf(handle.dict()), PDPageGetRotate(handle), {}, {}};
  const PDEContent content = PDPageAcquirePDEContent(handle, nullptr);
  if (!content) throw std::runtime_error("a page cannot be parsed");
  for (int i = 0; i < PDEContentGetNumElems(content); ++i)
    page.items.push_back(readElement(PDEContentGetElem(content, i), handle.dict()));
  PDPageReleasePDEContent(handle, nullptr);
  for (int i = 0; i < PDPageGetNumAnnots(handle); ++i) {
    const KelObj annot = PDPageGetAnnot(handle, i);
    const bool isField = PDAnnotGetSubtype(annot) == atom("Widget");
    page.notes.push_back(isField ? Note{fieldEntry(annot, "T"), fieldEntry(annot, "V")}
                                 : Note{"", stringIn(KelDictGetKeyString(annot, "Contents"))});
  }
  return page;
}

Bookmark readBookmark(PDDoc doc, PDBookmark mark) {
  char title[64] = {};
  PDBookmarkGetTitle(mark, title, sizeof title);
  const PDAction action = PDBookmarkGetAction(mark);
  if (!PDActionIsValid(action)) return {title, 0};
  const KelObj place = PDViewDestResolve(PDActionGetDest(action), doc);
  const KelObj page = KelObjGetType(place) == KelTypeArray ? KelArrayGet(place, 0) : KelNewNull();
  // The dictionary of a deleted page can still be reached from here, so only a page that has a
  // number in the document counts.
  return {title, KelObjGetType(page) == KelTypeDict && PDPageNumFromKelObj(page) >= 0 ? idOf(page) : 0};
}

// Expects two texts that differ, since the loop ends only at a difference. The shorter one is
// filled up with "(nothing)", and the last page line on which both agree heads the message.
std::string firstDifference(const std::string& expected, const std::string& found) {
  std::istringstream a(expected), b(found);
  std::string left, right, page;
  for (;;) {
    const bool more = static_cast<bool>(std::getline(a, left)),
               otherMore = static_cast<bool>(std::getline(b, right));
    if (!more) left = "(nothing)";
    if (!otherMore) right = "(nothing)";
    if (left != right) return page + "\n  must be: " + left + "\n  but is:  " + right;
    if (left.starts_with("page")) page = left;
  }
}

}  // namespace

Model read(PDDoc doc) {
  Model model;
  for (int i = 0; i < PDDocGetNumPages(doc); ++i) model.pages.push_back(readPage(doc, i));
  // Walks the top level only; bookmarks below others are not compared.
  if (KelDictKnownKeyString(KelDocGetRoot(PDDocGetKelDoc(doc)), "Outlines"))
    for (PDBookmark mark = PDBookmarkGetFirstChild(PDDocGetBookmarkRoot(doc)); PDBookmarkIsValid(mark);
         mark = PDBookmarkGetNext(mark))
      model.bookmarks.push_back(readBookmark(doc, mark));
  const std::unique_ptr<PDOCG, void (*)(void*)> groups(PDDocGetOCGs(doc), BXfree);
  // The array ends with a NULL group. Groups of the same name share one entry, with the state of
  // the last.
  for (PDOCG* group = groups.get(); *group; ++group) {
    BXBool isOn = true;
    PDOCGGetInitialState(*group, PDDocGetOCConfig(doc), &isOn);
    model.layers[nameOf(*group)] = isOn != 0;
  }
  for (const char* key : {"Title", "Subject"}) {
    char value[64] = {};
    // An empty or missing entry gives length 0 and stays out, so an expected model must not list
    // it either.
    if (PDDocGetInfo(doc, key, value, sizeof value)) model.info[key] = value;
  }
  return model;
}

PDDoc open(const std::string& path, const std::string& update, const std::string& password) {
  const Path name(path);
  const std::unique_ptr<Path> changes(update.empty() ? nullptr : new Path(update));
  PDDocOpenParams params = {};
  params.size = sizeof params;
  params.path = name;
  params.fileSys = smallDisk();
  params.authorize = [](PDDoc doc, void* given) -> BXBool {
    return (PDDocAuthorize(doc, kPDPermOwner, given) & kPDPermOwner) != 0;
  };
  params.clientData = const_cast<char*>(password.c_str());
  params.updatePath = changes ? static_cast<BXPathName>(*changes) : nullptr;
  return PDDocOpenWithParams(&params);
}

void letGo(Document& document) {
  for (const HeldContent& held : document.held) PDPageReleasePDEContent(*held.page, nullptr);
  document.held.clear();
}

Session::Session(std::string prefix) : prefix_(std::move(prefix)) {
  for (Document& document : documents) document.doc = PDDocCreate();
}

Session::~Session() {
  const ThrowingErrors throwing;
  // An exception that left a destructor would end the program, so errors are only printed.
  try {
    clipboard.clear();
    for (Document& document : documents) {
      letGo(document);
      PDDocClose(document.doc);
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "at the end: %s\n", error.what());
  }
  // Every number handed out is tried; remove() just returns false for a file that was never
  // written.
  for (int i = 0; i < nextFile_; ++i) std::filesystem::remove(prefix_ + "-" + std::to_string(i) + ".pdf");
  std::filesystem::remove(prefix_ + "-copy.pdf");
}

void Session::checkOpen(Document& document, const char* when) {
  const std::string expected = describe(document.model), found = describe(read(document.doc));
  if (expected != found)
    throw std::runtime_error(std::string("the open document ") + when + ": " +
                             firstDifference(expected, found));
}

void Session::checkFile(const std::string& path, const std::string& update, const std::string& password,
                        const Model& model, const char* when) {
  const std::string copy =
      prefix_ + "-copy.pdf"; /* opening the same file again would give the open document */
  std::filesystem::copy_file(path, copy, std::filesystem::copy_options::overwrite_existing);
  // Only `path` is copied; the update file is opened where it is. The copy is closed even when the
  // comparison throws.
  const std::unique_ptr<PDDocRec, void (*)(PDDoc)> doc(open(copy, update, password), PDDocClose);
  const std::string expected = describe(model), found = describe(read(doc.get()));
  if (expected != found)
    throw std::runtime_error(std::string("the file ") + when + ": " + firstDifference(expected, found));
}

void Session::play(uint32_t seed, int count, const std::set<int>& chosen) {
  std::vector<Step> steps;
  for (const auto* some : {&contentSteps, &documentSteps, &savingSteps})
    steps.insert(steps.end(), some->begin(), some->end());
  int weights = 0;
  for (const Step& step : steps) weights += step.weight;
  for (int number = 0; number < count; ++number) {
    if (!chosen.empty() && !chosen.contains(number)) continue;
    // Each step has a seed of its own, so leaving out others does not shift its draws: seed 2,
    // step 5 restarts with 131047. Seeds 1 and 2 would share values only from step 65521 on.
    random.restart(seed * 65521 + static_cast<uint32_t>(number));
    // Leaves four numbers to a step: step 0 starts at 1, step 1 at 5. A step that took more would
    // meet those of the next.
    nextNumber_ = 1 + number * 4;
    // With weights 16, 3, 1 and 4, a place of 17 passes the first step, becomes 1 and stops at the
    // second. The place is below the sum, so the loop ends inside the list.
    int place = random.below(static_cast<size_t>(weights));
    const Step* step = steps.data();
    for (; place >= step->weight; ++step) place -= step->weight;
    Document& document = documents[random.oneIn(3)];
    const ThrowingErrors throwing;
    try {
      if (step->take(*this, document) && std::getenv("VERBOSE"))
        std::printf("%d %s %td\n", number, step->name, &document - documents);
    } catch (const std::exception& error) {
      throw std::runtime_error("step " + std::to_string(number) + ", " + step->name + ": " + error.what());
    }
  }
}
