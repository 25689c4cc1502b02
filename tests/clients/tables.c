/* What the library gives only through its tables, called as a plug-in calls it. */
#include <string.h>

#include "check.h"
#include "tovk/tovk.h"

static HFT tools;

static void errorsWithATextOfTheirOwn(void) {
  BXExceptionFrame frame;
  char buffer[20];
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) == 0) {
    ((void (*)(int32_t, BXText))tools[243])(4, BXTextFromEncoded("No paper.", 0));
    CHECK(!"raised");
  }
  CHECK(strcmp(BXGetErrorString(frame.code, buffer, sizeof buffer), "No paper.") == 0);
}

static void hashTables(void) {
  const int key = 5;
  const double value = 2.5;
  void* table = ((void* (*)(uint16_t, uint16_t, uint16_t, BXProcedure, BXProcedure))tools[114])(
      11, sizeof key, sizeof value, NULL, NULL);
  ((void (*)(void*, const void*, const void*))tools[116])(table, &key, &value);
  const double* found = ((const double* (*)(void*, const void*))tools[117])(table, &key);
  CHECK(found && *found == 2.5);
  ((void (*)(void*))tools[115])(table);
}

/* An error in the middle of a copy comes to the client's frame, and nothing of the copy's own is left behind.
 */
static void errorsWhileObjectsAreCopied(void) {
  KelDoc doc = KelDocCreate(0);
  KelObj source = KelNewArray(doc, 0, 1);
  KelArrayPut(source, 0, KelNewArray(doc, 0, 1));
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) == 0) {
    ((KelObj(*)(KelObj, KelDoc, const void*, void*))tools[242])(source, NULL, NULL, NULL);
    CHECK(!"raised");
  }
  CHECK(frame.code == 0x40000003);
  KelDocClose(doc);
}

static BXBool applies(PDDoc doc, KelObj entry) { return doc && KelDictKnownKeyString(entry, "Strict"); }

static int32_t refuse(PDDoc doc, int32_t object, int32_t operation, const void* authData) {
  (void)doc, (void)object, (void)authData;
  return operation == kPDPermOprPrintHigh;
}

static void permissionHandlers(void) {
  static const PDPermHandlerRec handler = {sizeof handler, applies, refuse, NULL};
  PDDoc doc = PDDocCreate();
  KelDoc objects = PDDocGetKelDoc(doc);
  KelObj permissions = KelNewDict(objects, 0, 1), entry = KelNewDict(objects, 0, 1);
  KelDictPutKeyString(entry, "Strict", KelNewBoolean(objects, 0, 1));
  KelDictPutKeyString(permissions, "House", entry);
  KelDictPutKeyString(KelDocGetRoot(objects), "Perms", permissions);
  CHECK(PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprPrintHigh, NULL) == 0);
  ((void (*)(const char*, const PDPermHandlerRec*))tools[239])("House", &handler);
  CHECK(PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprPrintHigh, NULL) != 0);
  CHECK(PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprPrintLow, NULL) == 0);
  PDDocClose(doc);
}

int main(void) {
  TOVKInitRec record = {.size = sizeof record};
  CHECK(TOVKInit(&record) == 0);
  tools = BXGetHFTByNameAndVersion(BXAtomFromString("CoreTool"), 0x70000);
  CHECK(tools != NULL);
  errorsWithATextOfTheirOwn();
  hashTables();
  errorsWhileObjectsAreCopied();
  permissionHandlers();
  TOVKTerm();
  return 0;
}
