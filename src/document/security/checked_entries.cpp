/* Variants of some functions for plug-ins: each checks the document's permissions first. They are listed
 * in the first "PDModel" table (library/tables/pd_model.def). */
#include "document/document.h"

using namespace tovk;

namespace {

PDDoc docOfPage(PDPage page) { return checked(page).doc; }

/* Returns the tree's PDDoc, or null if it has none. All permissions are granted for null. */
PDDoc docOfTree(KelObj tree) {
  PDDoc doc = nullptr;
  ignoreErrors([&] { doc = PDDocFromKelDoc(KelObjGetDoc(tree)); });
  return doc;
}

}  // namespace

#define ASK(document, object, operation) \
  edge([&] { PDDocRequirePerm(document, kPDPermObj##object, kPDPermOpr##operation); })

extern "C" {

PDPage PDDocCreatePageChecked(PDDoc doc, int32_t after, BXFixedRect mediaBox) {
  ASK(&checked(doc), Page, Create);
  return PDDocCreatePage(doc, after, mediaBox);
}

void PDDocSetInfoChecked(PDDoc doc, const char* key, const char* value, int32_t length) {
  ASK(&checked(doc), Document, Modify);
  PDDocSetInfo(doc, key, value, length);
}

void PDDocSetNewSecurityDataChecked(PDDoc doc, const void* data) {
  ASK(doc, Document, Secure);
  PDDocSetNewSecurityData(doc, data);
}

void PDDocSetNewCryptHandlerChecked(PDDoc doc, BXAtom handler) {
  ASK(doc, Document, Secure);
  PDDocSetNewCryptHandler(doc, handler);
}

void PDDocSetNewCryptHandlerExChecked(PDDoc doc, BXAtom handler, void* clientData) {
  ASK(doc, Document, Secure);
  PDDocSetNewCryptHandlerEx(doc, handler, clientData);
}

void PDPageSetRotateChecked(PDPage page, int32_t degrees) {
  ASK(docOfPage(page), Page, Rotate);
  PDPageSetRotate(page, degrees);
}

void PDPageSetMediaBoxChecked(PDPage page, BXFixedRect box) {
  ASK(docOfPage(page), Document, Modify);
  PDPageSetMediaBox(page, box);
}

void PDPageSetCropBoxChecked(PDPage page, BXFixedRect box) {
  ASK(docOfPage(page), Page, Crop);
  PDPageSetCropBox(page, box);
}

void PDNameTreePutChecked(PDNameTree tree, KelObj key, KelObj value) {
  ASK(docOfTree(tree), Document, Modify);
  PDNameTreePut(tree, key, value);
}

void PDNameTreeRemoveChecked(PDNameTree tree, const char* key, int32_t length) {
  ASK(docOfTree(tree), Document, Modify);
  PDNameTreeRemove(tree, key, length);
}

}  // extern "C"
