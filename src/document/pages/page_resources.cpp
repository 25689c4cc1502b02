/* Changes to a page's Resources and Contents as plain PDF objects, without parsing the content into
 * elements. */
#include <algorithm>

#include "document/document.h"
#include "document/pages/page_tree.h"
#include "objects/dictionary.h"
#include "objects/names.h"
#include "objects/type_tests.h"
#include "support/notifications.h"

namespace tovk {
namespace {

/* Raises notPermitted unless the document allows any operation that can need a change of a page: who may fill
 * in a form, for example, must be able to give the page its font. */
PDPageRec& changeable(PDPage page) {
  static constexpr struct {
    int32_t object, operation;
  } reasons[] = {{kPDPermObjPage, kPDPermOprAll},        {kPDPermObjLink, kPDPermOprAll},
                 {kPDPermObjBookmark, kPDPermOprAll},    {kPDPermObjThumbnail, kPDPermOprAll},
                 {kPDPermObjDocument, kPDPermOprInsert}, {kPDPermObjDocument, kPDPermOprModify},
                 {kPDPermObjForm, kPDPermOprFillIn},     {kPDPermObjSignature, kPDPermOprFillIn}};
  PDPageRec& record = checked(page);
  require(std::ranges::any_of(reasons,
                              [&](const auto& reason) {
                                return PDDocPermRequest(record.doc, reason.object, reason.operation,
                                                        nullptr) == kPDPermGranted;
                              }),
          err::notPermitted);
  return record;
}

/* Returns the page's own Resources. Inherited resources are first copied into the page, so that other
 * pages are not affected; the objects that they refer to stay shared. */
KelObj ownResources(PDPageRec& page) {
  KelObj own = KelDictGet(page.page, atoms::Resources);
  if (isDict(own)) return own;
  KelDoc doc = page.doc->kel;
  KelObj inherited = PDPageGetInheritedAttr(page.page, atoms::Resources);
  KelObj fresh = KelNewDict(doc, true, 0);
  if (isDict(inherited)) {
    for (const KelDictItem& item : KelDictItems(inherited))
      KelDictPutKey(fresh, KelNameFromKey(doc, item.key), KelObjCopy(item.value, doc, false));
  }
  KelDictPut(page.page, atoms::Resources, fresh);
  return fresh;
}

void notifyChange(PDPageRec& page, PDPagesChange change) {
  BXNotifyDocDidChangePages(page.doc, change, page.index, page.index, 0);
}

/* Drops what is cached about the page's contents, and then tells the listeners about the change. */
void PDPageInvalidateCachedContent(PDPageRec& page, PDPagesChange change) {
  PDPageContentsChanged(&page);
  notifyChange(page, change);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDPageAddKelResource(PDPage page, const char* category, const char* name, KelObj resource) {
  edge([&] {
    PDPageRec& record = changeable(page);
    require(category && name);
    KelObj resources = ownResources(record);
    KelObj entries = KelDictGetKeyString(resources, category);
    if (isNull(entries)) {
      entries = KelNewDict(record.doc->kel, false, 2);
      KelDictPutKeyString(resources, category, entries);
    }
    KelDictPutKeyString(entries, name, resource);
    notifyChange(record, kPDPageResourceAdded);
  });
}

void PDPageRemoveKelResource(PDPage page, const char* category, const char* name) {
  edge([&] {
    PDPageRec& record = changeable(page);
    require(category && name);
    KelObj own = KelDictGet(record.page, atoms::Resources);
    KelObj entries = isDict(own) ? KelDictGetKeyString(own, category) : KelNewNull();
    if (!isDict(entries)) return;
    KelDictRemoveKeyString(entries, name);
    PDPageInvalidateCachedContent(record, kPDPageResourceRemoved);
  });
}

void PDPageAddKelContents(PDPage page, KelObj contents) {
  edge([&] {
    PDPageRec& record = changeable(page);
    KelDictPut(record.page, atoms::Contents, contents);
    PDPageInvalidateCachedContent(record, kPDPageContentsAdded);
  });
}

void PDPageRemoveKelContents(PDPage page) {
  edge([&] {
    PDPageRec& record = changeable(page);
    if (isNull(KelDictGet(record.page, atoms::Contents))) return;
    KelDictRemove(record.page, atoms::Contents);
    PDPageInvalidateCachedContent(record, kPDPageContentsRemoved);
  });
}
