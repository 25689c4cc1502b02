/* Changes to a page's Resources and Contents as plain PDF objects, without parsing the content into
 * elements. */
#include "document/document.h"
#include "document/pages/page_tree.h"
#include "objects/type_tests.h"
#include "support/notifications.h"

namespace tovk {
namespace {

PDPageRec& changeable(PDPage page) {
  PDPageRec& record = checked(page);
  PDDocRequirePerm(record.doc, kPDPermObjDocument, kPDPermOprModify);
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
    struct Target {
      KelObj dict;
      KelDoc doc;
    } target = {fresh, doc};
    KelObjEnum(
        inherited,
        [](KelObj key, KelObj value, void* data) -> BXBool {
          auto& to = *static_cast<Target*>(data);
          KelDictPut(to.dict, KelNameValue(key), KelObjCopy(value, to.doc, false));
          return true;
        },
        &target);
  }
  KelDictPut(page.page, atoms::Resources, fresh);
  return fresh;
}

void notifyChange(PDPageRec& page, PDPagesChange change) {
  BXNotifyDocDidChangePages(page.doc, change, page.index, page.index, 0);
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
    if (!isDict(entries)) {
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
    PDPageContentsChanged(page);
    notifyChange(record, kPDPageResourceRemoved);
  });
}

void PDPageAddKelContents(PDPage page, KelObj contents) {
  edge([&] {
    PDPageRec& record = changeable(page);
    KelDictPut(record.page, atoms::Contents, contents);
    PDPageContentsChanged(page);
    notifyChange(record, kPDPageContentsAdded);
  });
}

void PDPageRemoveKelContents(PDPage page) {
  edge([&] {
    PDPageRec& record = changeable(page);
    if (isNull(KelDictGet(record.page, atoms::Contents))) return;
    KelDictRemove(record.page, atoms::Contents);
    PDPageContentsChanged(page);
    notifyChange(record, kPDPageContentsRemoved);
  });
}
