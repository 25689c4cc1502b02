/* Lets programs in other languages call the library. An error of the library is a jump, which would end an
 * interpreter, so each function here catches it and returns its code, or 0. shim.py uses them from Python.
 *
 * Add a function for each thing that your program needs. Results come through pointers. Compile it as the
 * README shows, with "-shared -fPIC -o shim.so". */
#include "common.h"

#define CATCH(...)                                                                   \
  BXExceptionFrame frame;                                                            \
  BXPushExceptionFrame(&frame, NULL);                                                \
  if (_setjmp(frame.jump) != 0) return frame.code; /* the frame is popped already */ \
  __VA_ARGS__;                                                                       \
  BXPopExceptionFrame();                                                             \
  return 0

/* Call this first, on each thread that uses the library. */
BXErrorCode shimStart(void) {
  TOVKInitRec start = {.size = sizeof start};
  return TOVKInit(&start);
}

void shimStop(void) { TOVKTerm(); }

void shimExplain(BXErrorCode error, char text[256]) {
  char buffer[256];
  snprintf(text, 256, "%s", explain(error, buffer));
}

/* `password` may be NULL. */
BXErrorCode shimOpen(const char* file, const char* password, PDDoc* doc) {
  CATCH(*doc = openDocument(file, password, true));
}

BXErrorCode shimClose(PDDoc doc) { CATCH(PDDocClose(doc)); }

BXErrorCode shimCountPages(PDDoc doc, int32_t* count) { CATCH(*count = PDDocGetNumPages(doc)); }

/* Stores an entry of the document's information, such as Title, as UTF-8. */
static void copyInfo(PDDoc doc, const char* key, char* utf8, size_t size) {
  char value[1024];
  BXText text = BXTextFromSizedPDText(value, PDDocGetInfo(doc, key, value, sizeof value));
  char* copy = BXTextGetUnicodeCopy(text, kBXTextUTF8);
  snprintf(utf8, size, "%s", copy);
  BXfree(copy);
  BXTextDestroy(text);
}

BXErrorCode shimGetInfo(PDDoc doc, const char* key, char* utf8, size_t size) {
  CATCH(copyInfo(doc, key, utf8, size));
}
