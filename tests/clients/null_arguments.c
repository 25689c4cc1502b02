/* A missing handle or pointer is an error, never a crash. */
#include "check.h"
#include "tovk/tovk.h"

/* Passes NULL in place of handles, strings and output pointers, and checks how each call refuses.
   Functions that can raise must raise kBXErrBadParameter; the others must return a failure value
   or leave their data alone. Calls made before TOVKInit come first in main, which then starts the
   library and creates the text and font that raisers needs as valid companions to the missing
   arguments. */
#define CHECK_REFUSED(call) CHECK_RAISES(kBXErrBadParameter, call)

static void raisers(KelDoc doc, PDEText text, PDEFont font) {
  BXFixedRect box;
  CHECK_REFUSED(KelDocGetObjByID(NULL, 1));
  CHECK_REFUSED(KelDocSetDirty(NULL, true));
  CHECK_REFUSED(KelNewNameFromString(doc, false, NULL));
  CHECK_REFUSED(KelNewString(doc, false, NULL, 1));
  CHECK_REFUSED(KelDictGetKeyString(KelDocGetRoot(doc), NULL));
  CHECK_REFUSED(KelDictPutKeyString(KelDocGetRoot(doc), NULL, KelNewBoolean(doc, false, true)));
  CHECK_REFUSED(KelEncryptData("a", 1, NULL, "key", 3));
  CHECK_REFUSED(BXCabGetPathNameCopy(NULL, "key", NULL, NULL));
  CHECK_REFUSED(PDGraphicGetBBox(NULL, &box));
  CHECK_REFUSED(PDETextAddGlyphs(text, kPDETextRun, 0, NULL, font, NULL, 0, NULL, 0, NULL));
}

static void dates(void) {
  BXDate date = BXDateNew();
  CHECK_REFUSED(BXDateDup(NULL));
  CHECK_REFUSED(BXDateCopy(date, NULL));
  CHECK_REFUSED(BXDateCompare(NULL, date));
  CHECK_REFUSED(BXTimeSpanNegate(NULL));
  BXDateDestroy(date);
}

/* These functions cannot raise, so they do nothing. */
static void uuidsAndMatrices(void) {
  BXUUID uuid;
  CHECK(!BXUUIDGenUnique(NULL));
  CHECK(!BXUUIDFromCString(&uuid, NULL));
  BXUUIDToCString(NULL, &uuid);
  BXFixedMatrix matrix = {1, 2, 3, 4, 5, 6};
  /* The matrix stands in both remaining places, so a write through either would show in a and d,
     which must still be 1 and 4 at the end. */
  BXFixedMatrixConcat(&matrix, NULL, &matrix);
  BXFixedMatrixInvert(&matrix, NULL);
  BXFixedMatrixTransform(NULL, &matrix, NULL);
  CHECK(matrix.a == 1 && matrix.d == 4);
}

int main(void) {
  /* Nor does a call crash before the library is started. */
  BXfree(NULL);
  /* No frame has been pushed here, so this pop meets an empty stack. */
  BRPopExceptionFrame();
  PDClearCaches();
  CHECK(!PDEPrefGet(0, NULL));
  CHECK(!PDPageAcquirePDEContent(NULL, NULL));
  CHECK(BXGetTempFileSys() == BXGetDefaultFileSys());

  TOVKInitRec start = {.size = sizeof start};
  CHECK(TOVKInit(&start) == 0);
  /* Its atoms are made at run time, so this must follow the start. */
  const PDEFontAttrs courier = {.name = BXAtomFromString("Courier"), .type = BXAtomFromString("Type1")};
  PDEFont font = PDEFontCreate(&courier, 0, 0, 0, NULL, NULL, BXAtomNull, NULL, 0, 0, 0);
  PDEText text = PDETextCreate();
  raisers(PDDocGetKelDoc(PDDocCreate()), text, font);
  PDERelease((PDEObject)text);
  PDERelease((PDEObject)font);
  dates();
  uuidsAndMatrices();

  /* These report through their result, so no exception frame is needed. */
  CHECK(BXFileSysOpenFile(NULL, NULL, kBXFileRead, NULL) == kBXErrBadParameter);
  CHECK(!BXFileSysNextFolderItem(NULL, NULL, NULL, NULL));
  CHECK(!KelDocGetID(NULL, NULL, NULL, NULL, NULL));
  CHECK(BREngineCount(NULL) != 0);
  TOVKTerm();
  return 0;
}
