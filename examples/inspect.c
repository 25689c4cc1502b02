/* Says what the library finds in a PDF file: its pages, its information dictionary and its objects. */
#include <stdio.h>

#include "tovk/tovk.h"

static KelObj get(KelObj dict, const char* key) {
  return KelObjGetType(dict) == KelTypeDict ? KelDictGetKeyString(dict, key) : KelNewNull();
}

static void printText(const char* label, KelObj string) {
  if (KelObjGetType(string) != KelTypeString) return;
  int32_t length;
  const char* bytes = KelStringValue(string, &length);
  BXText text = BXTextFromSizedPDText(bytes, length);
  char* utf8 = BXTextGetUnicodeCopy(text, kBXTextUTF8);
  printf("%-10s %s\n", label, utf8);
  BXfree(utf8);
  BXTextDestroy(text);
}

static BXBool count(KelObj object, KelObj unused, void* counts) {
  (void)unused;
  ++((int*)counts)[KelObjGetType(object)];
  return 1;
}

static void inspect(KelDoc doc) {
  KelObj pages = get(KelDocGetRoot(doc), "Pages");
  if (KelObjGetType(get(pages, "Count")) == KelTypeInteger)
    printf("%-10s %d\n", "Pages", KelIntegerValue(get(pages, "Count")));

  static const char* const entries[] = {"Title", "Author", "Subject", "Creator", "Producer"};
  KelObj info = KelDocGetInfoDict(doc);
  for (size_t i = 0; i < sizeof entries / sizeof *entries; ++i) printText(entries[i], get(info, entries[i]));

  int counts[KelTypeStream + 1] = {0};
  int all = 0;
  KelDocEnumIndirect(doc, count, counts);
  for (int type = 0; type <= KelTypeStream; ++type) all += counts[type];
  printf("%-10s %d: %d dictionaries, %d streams, %d arrays, %d others\n", "Objects", all, counts[KelTypeDict],
         counts[KelTypeStream], counts[KelTypeArray],
         all - counts[KelTypeDict] - counts[KelTypeStream] - counts[KelTypeArray]);
}

int main(int argumentCount, char** arguments) {
  if (argumentCount != 2) {
    fprintf(stderr, "usage: inspect FILE\n");
    return 2;
  }
  TOVKInitRec record = {.size = sizeof record};
  if (TOVKInit(&record)) return 2;

  int result = 0;
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) == 0) {
    KelDocOpenParams params = {.size = sizeof params, .flags = KelDocOpenRepair};
    params.path = BXPathFromPlatformPath(arguments[1]);
    KelDoc doc = KelDocOpenWithParams(&params);
    printf("%-10s %s\n", "File", arguments[1]);
    inspect(doc);
    KelDocClose(doc);
    BXFileSysReleasePathName(NULL, params.path);
    BXPopExceptionFrame();
  } else {
    char text[200];
    fprintf(stderr, "%s: %s\n", arguments[1], BXGetErrorString(frame.code, text, sizeof text));
    result = 1;
  }
  TOVKTerm();
  return result;
}
