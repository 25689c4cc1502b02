/* What the library gives only through its tables, called as a plug-in calls it. */
#include <string.h>

#include "check.h"
#include "tovk/tovk.h"

/* Set once by main before the tests run. An entry is a bare procedure pointer, so a call must cast
   it to the full signature first; the compiler checks neither the selector nor the arguments
   against it. */
static HFT tools;

static void errorsWithATextOfTheirOwn(void) {
  BXExceptionFrame frame;
  char buffer[20];
  /* The raise jumps back into _setjmp, which then returns a value other than 0. The branch is left
     that way, and the check after it finds the code in the frame. */
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) == 0) {
    ((void (*)(int32_t, BXText))tools[243])(4, BXTextFromEncoded("No paper.", 0));
    /* A string literal is not null, so its negation is 0 and the check fails if the call returns. */
    CHECK(!"raised");
  }
  CHECK(strcmp(BXGetErrorString(frame.code, buffer, sizeof buffer), "No paper.") == 0);
}

/* The table learns just the byte sizes of key and value and is handed pointers to both, so the
   types here must agree with the sizes given at creation. */
static void hashTables(void) {
  const int key = 5;
  const double value = 2.5;
  void* table = ((void* (*)(uint16_t, uint16_t, uint16_t, BXProcedure, BXProcedure))tools[114])(
      11, sizeof key, sizeof value, NULL, NULL);
  ((void (*)(void*, const void*, const void*))tools[116])(table, &key, &value);
  /* The pointer is tested before it is read, so a missing entry fails the check instead of
     crashing. */
  const double* found = ((const double* (*)(void*, const void*))tools[117])(table, &key);
  CHECK(found && *found == 2.5);
  ((void (*)(void*))tools[115])(table);
}

/* An error in the middle of a copy comes to the client's frame, and nothing of the copy's own is left behind.
 */
static void errorsWhileObjectsAreCopied(void) {
  KelDoc doc = KelDocCreate(0);
  KelObj source = KelNewArray(doc, 0, 1);
  /* The inner array gives the copy something to descend into. The document that the call is given
     as its target is NULL. */
  KelArrayPut(source, 0, KelNewArray(doc, 0, 1));
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) == 0) {
    ((KelObj(*)(KelObj, KelDoc, const void*, void*))tools[242])(source, NULL, NULL, NULL);
    CHECK(!"raised");
  }
  CHECK(frame.code == 0x40000003);
  /* The close stands after the frame's branch because an error leaves that branch by a jump. */
  KelDocClose(doc);
}

static BXBool applies(PDDoc doc, KelObj entry) { return doc && KelDictKnownKeyString(entry, "Strict"); }

/* Answers 1 for high-quality printing and 0 for other operations, where 0 means that nothing is
   refused. */
static int32_t refuse(PDDoc doc, int32_t object, int32_t operation, const void* authData) {
  (void)doc, (void)object, (void)authData;
  return operation == kPDPermOprPrintHigh;
}

/* The handler is registered under the name of an entry in the catalog's Perms dictionary, here
   House. The same request is made before and after, so the changed answer can come from the
   registration alone. */
static void permissionHandlers(void) {
  /* Static storage keeps the record valid for the rest of the run, whether the registration copies
     it or keeps the pointer. */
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
  /* Low-quality printing stays allowed, so the handler's answer counts and not its mere presence. */
  CHECK(PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprPrintLow, NULL) == 0);
  PDDocClose(doc);
}

/* Calls a selector with `first` and then zeros, and returns the error that it raises, or 0. */
static BXErrorCode errorOf(int selector, void* first) {
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) != 0) return frame.code;
  ((void (*)(void*, void*, void*))tools[selector])(first, NULL, NULL);
  /* A raise has already taken the frame off, as the early return above relies on. Here it is still
     pushed and would outlive this function's stack. */
  BXPopExceptionFrame();
  return 0;
}

static void nullArguments(void) {
  PDDoc doc = PDDocCreate();
  void* walker = ((void* (*)(void))tools[52])(); /* an XML writer that has no stream yet */
  const BXErrorCode refused = kBXErrBadParameter;
  const struct {
    void* first;
    BXErrorCode error;
    /* The longest row has 23 selectors, which leaves one element for the closing 0. A longer row
       needs a larger array, or the loop below runs past its end. */
    int selectors[24]; /* ends with 0 */
  } cases[] = {
      {NULL, refused, {2,  16, 17, 46, 47,  48,  50,  51,  54,  55,  56, 57,
                       58, 60, 61, 92, 104, 110, 111, 112, 113, 263, 278}},
      {NULL, refused, {127, 280}},
      {NULL, 0, {18, 53, 91}},
      {walker, refused, {50, 51, 55, 56, 57, 58, 60, 61}},
      {PDDocGetKelDoc(doc), refused, {111}},
      {doc, refused, {280}},
  };
  for (size_t i = 0; i < sizeof cases / sizeof *cases; ++i)
    for (const int* selector = cases[i].selectors; *selector; ++selector)
      CHECK(errorOf(*selector, cases[i].first) == cases[i].error);
  /* Comes after the loop, which still passes the writer to other selectors. */
  CHECK(errorOf(53, walker) == 0);
  PDDocClose(doc);
}

static void filterInformationOfTheStandardHandler(void) {
  const PDCryptHandlerRec* handler =
      ((const PDCryptHandlerRec* (*)(BXAtom))tools[322])(BXAtomFromString("Standard"));
  /* The first number gives the size in bytes, 12 for three numbers. The fourth lies beyond it and
     must keep its 7. */
  uint32_t info[] = {3 * sizeof(uint32_t), 7, 7, 7};
  handler->cryptFilter->getInfo(NULL, NULL, info);
  CHECK(info[1] == 0 && info[2] == 0 && info[3] == 7);
}

static void proceduresFoundByName(void) {
  typedef BXProcedure (*Finder)(const char*, const char*, const char*);
  const Finder find = ((Finder(*)(void))tools[159])();
  CHECK(find("TOVKTAVPersistDataStoreInterface", "New", "TOVKTAVNewPersistDataStoreProc"));

  const BXProcedure make = find("UMVInterface2", "MakeROMProfile", "UMV_MakeROMProfileProc2");
  /* Static, to keep 64 KB off the stack. */
  static uint8_t data[1 << 16];
  BRProfile given, made;
  uint32_t size, sizeAgain;
  CHECK(make && BRProfileFromCode(&given, 0x73524742 /* 'sRGB' */) == 0);
  CHECK(BRProfileSize(given, &size) == 0 && size <= sizeof data && BRProfileData(given, data) == 0);
  CHECK(((BRError(*)(BRProfile*, const void*))make)(&made, data) == 0);
  CHECK(BRProfileSize(made, &sizeAgain) == 0 && sizeAgain == size);
  /* The extra reference is taken and dropped again, and the profile must still tell its size
     afterwards. The last release gives back the reference from its creation. */
  const BXProcedure reference = find("UMVInterface2", "ReferenceProfile", "UMV_ReferenceProfileProc2");
  CHECK(reference && ((BRError(*)(BRProfile))reference)(made) == 0 && BRUnReferenceProfile(made) == 0);
  CHECK(BRProfileSize(made, &sizeAgain) == 0 && sizeAgain == size);
  CHECK(BRUnReferenceProfile(made) == 0 && BRUnReferenceProfile(given) == 0);

  const BXProcedure unsupported = find("UMVInterface2", "PurgeCaches", "UMV_PurgeCachesProc2");
  /* Being found does not mean being supported: this procedure exists but answers with an error. */
  CHECK(unsupported && ((BRError(*)(void))unsupported)() == 0x67656E20 /* 'gen ' */);
  CHECK(find("UMVInterface2", "ApplicationCount", "UMV_ApplicationCountProc"));
  CHECK(find("QELNewHalftoneInterface", "NewHalftoneType16", "QELNewHalftoneType16ProcV2"));
  CHECK(find("QELNewOPIInterface", "NewOPI", "QELNewOPIProcV3"));
  CHECK(find("QELNewDictionaryInterface", "NewDictionary", "QELNewDictionaryProc"));
}

int main(void) {
  /* The record states its own size before it is handed over, and the library must be initialized
     before its table is asked for. */
  TOVKInitRec record = {.size = sizeof record};
  CHECK(TOVKInit(&record) == 0);
  tools = BXGetHFTByNameAndVersion(BXAtomFromString("CoreTool"), 0x70000);
  CHECK(tools != NULL);
  errorsWithATextOfTheirOwn();
  hashTables();
  errorsWhileObjectsAreCopied();
  permissionHandlers();
  nullArguments();
  filterInformationOfTheStandardHandler();
  proceduresFoundByName();
  TOVKTerm();
  return 0;
}
