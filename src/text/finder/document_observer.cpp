/*
 * Delivers document events to the observers registered for that document. Notifications about
 * opening, pages, contents and annotations become documentChanged calls, while the destruction of
 * a DropSignal attached to the document becomes documentDropped. Both paths look the document up
 * in the thread's TextAccessState, so documents without an entry are ignored. PDDocTextInit must
 * therefore run before an observer is constructed with a document.
 */
#include "text/finder/document_observer.h"

#include "document/document.h"
#include "objects/document.h"
#include "text/finder/state.h"
#include "tovk/notifications.h"

namespace tovk {
namespace {

/* The priority of our listeners. They must run first, since a client's listener may ask for words. */
constexpr int32_t beforeClients = -2000;

// Also returns null once PDDocTextTerm has cleared the state, so a late DropSignal or observer
// destructor does nothing. It uses find because operator[] would create an entry for a document
// that nobody observes.
DocumentText* findDocumentText(PDDoc doc) {
  if (!block().textAccess) return nullptr;
  const auto found = textAccessState().documents.find(doc);
  return found == textAccessState().documents.end() ? nullptr : &found->second;
}

/* Attached to a document, and destroyed together with its objects. The destructor notifies the observers. */
struct DropSignal : DocumentPart, BXAlloc {
  ~DropSignal() override {
    DocumentText* text = findDocumentText(doc);
    if (!text) return;
    for (DocumentObserver* observer : text->observers) {
      observer->documentDropped();
      if (doc->closing) observer->doc = nullptr;
    }
    // On a reload the entry stays. On closing it goes last, since the loop above walks its set,
    // and the finders it owns may be deleted with it: their `doc` is null by now, so their
    // destructors do not look up the entry being erased.
    if (doc->closing) textAccessState().documents.erase(doc);
  }

  PDDoc doc = nullptr;
};

/* Attaches a DropSignal to the document unless it has one. A reload destroys the signal, so it is attached
 * again when the document has opened. */
void expectDrop(PDDoc doc) { documentPart<DropSignal>(checked(doc)).doc = doc; }

void notifyObservers(PDDoc doc, TextChange change) {
  if (const DocumentText* text = findDocumentText(doc))
    for (DocumentObserver* observer : text->observers) observer->documentChanged(change);
}

void docDidOpen(PDDoc doc, void*) {
  if (findDocumentText(doc)) expectDrop(doc);
}

void PDWordFinderNotifyPageChanged(PDDoc doc, PDPagesChange change, int32_t, int32_t, BXErrorCode, void*) {
  if (change == kPDPagesRotated) return;
  const bool isResource = change == kPDPageResourceAdded || change == kPDPageResourceRemoved;
  notifyObservers(doc, isResource ? TextChange::resources : TextChange::pages);
}

void contentsDidChange(PDPage page, void*) { notifyObservers(page->doc, TextChange::contents); }
void didAddAnnot(PDPage page, PDAnnot, BXErrorCode, void*) {
  notifyObservers(page->doc, TextChange::annotations);
}
void didRemoveAnnot(PDPage page, int32_t, BXErrorCode, void*) {
  notifyObservers(page->doc, TextChange::annotations);
}

void annotDidChange(PDAnnot annot, BXAtom key, BXErrorCode, void*) {
  notifyObservers(static_cast<PDDoc>(KelDocGetPDDoc(KelObjGetDoc(annot))),
                  key == atoms::AP ? TextChange::appearance : TextChange::annotations);
}

template <class Visit>
void forEachListener(Visit visit) {
  visit(kBXNotifyDocDidOpen, BXNotifyDocDidOpenProc{docDidOpen});
  visit(kBXNotifyDocDidChangePages, BXNotifyDocDidChangePagesProc{PDWordFinderNotifyPageChanged});
  visit(kBXNotifyPageContentsDidChange, BXNotifyPageContentsDidChangeProc{contentsDidChange});
  visit(kBXNotifyPageDidAddAnnot, BXNotifyPageDidAddAnnotProc{didAddAnnot});
  visit(kBXNotifyPageDidRemoveAnnot, BXNotifyPageDidRemoveAnnotProc{didRemoveAnnot});
  visit(kBXNotifyAnnotDidChange, BXNotifyAnnotDidChangeProc{annotDidChange});
}

}  // namespace

DocumentObserver::DocumentObserver(PDDoc document) : doc(document) {
  if (!doc) return;
  // Comes first because it raises for a document that is not open. Were `this` inserted before,
  // the failed constructor would leave a dangling pointer in the set.
  expectDrop(doc);
  textAccessState().documents[doc].observers.insert(this);
}

DocumentObserver::~DocumentObserver() {
  if (DocumentText* text = doc ? findDocumentText(doc) : nullptr) text->observers.erase(this);
}

void PDDocTextInit() {
  block().textAccess = new TextAccessState;
  forEachListener([](int32_t selector, auto procedure) {
    BXNotificationRegister(selector, nullptr, reinterpret_cast<BXProcedure>(procedure), nullptr,
                           beforeClients);
  });
}

void PDDocTextTerm() {
  forEachListener([](int32_t selector, auto procedure) {
    BWExtensionMgrUnregisterNotification(selector, nullptr, reinterpret_cast<BXProcedure>(procedure),
                                         nullptr);
  });
  // The pointer becomes null before the delete, so finders destroyed along with the state do not
  // search the map that is being destroyed.
  delete std::exchange(block().textAccess, nullptr);
}

}  // namespace tovk
