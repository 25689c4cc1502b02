/* A client in plain C catches errors: in a jump frame, in the frames of plug-ins, and one inside the other.
 */
#include <string.h>

#include "check.h"
#include "tovk/tovk.h"

static void raiseInTheLibrary(void) { HFTNewSimple(NULL, 1); /* a bad parameter */ }

static void jumpFrames(void) {
  BXExceptionFrame outer, inner;
  volatile int reached = 0;
  BXPushExceptionFrame(&outer, NULL);
  if (_setjmp(outer.jump) == 0) {
    BXPushExceptionFrame(&inner, NULL);
    if (_setjmp(inner.jump) == 0) {
      raiseInTheLibrary();
      CHECK(!"raised");
    }
    CHECK(inner.code == 0x40000003);
    reached = 1;
    BXRaiseEx(0x40000004, 7); /* on to the outer frame, since the inner one is gone */
  }
  CHECK(reached && outer.code == 0x40000004 && outer.extra == 7);
  CHECK(*BXGetExceptionFrameListHead() == NULL);
}

static uintptr_t countAndReturn(void* count) { return (uintptr_t)++*(int*)count; }

static void plugInFrames(void) {
  jmp_buf jump;
  int passed = 0;
  BRPushExceptionFrame(&jump, RestorePlugInFrame);
  if (_setjmp(jump) == 0) {
    BRPushExceptionFrame(&passed, countAndReturn); /* returns, so the error goes on */
    raiseInTheLibrary();
    CHECK(!"raised");
  }
  BRPopExceptionFrame();
  CHECK(passed == 1 && BRGetExceptionErrorCode() == 0x40000003);
  CHECK(*BXGetExceptionFrameListHead() == NULL);
}

/* A procedure of the client that the library calls, and that fails: the error passes through the library. */
static HFT failToProvide(BXHFTServer server, uint32_t version, void* clientData) {
  (void)server, (void)version, (void)clientData;
  BXRaise(0x40000009);
}

static void throughTheLibrary(void) {
  BXExceptionFrame frame;
  BXHFTServer server = BXHFTServerNew("Failing", failToProvide, NULL, NULL);
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) == 0) {
    BXGetHFTByNameAndVersion(BXAtomFromString("Failing"), 0);
    CHECK(!"raised");
  }
  CHECK(frame.code == 0x40000009);
  BXHFTServerDestroy(server);
  CHECK(BXGetHFTByNameAndVersion(BXAtomFromString("Failing"), 0) == NULL);
}

static void texts(void) {
  static const struct {
    BXErrorCode code;
    const char* text;
  } cases[] = {
      {0x40000002, "Out of memory."},
      {0x20000002, "Out of memory."},
      {0x400D0004, "Too many open files."},
      {0x400E0001, "Bad error code"},
      {0x40130001, "Bad error code"},
      {0x4000FFFF, ""},
      {0x400B0007, "An unimplemented or obsolete function was called."},
  };
  char buffer[100];
  for (size_t i = 0; i < sizeof cases / sizeof *cases; ++i)
    CHECK(strcmp(BXGetErrorString(cases[i].code, buffer, sizeof buffer), cases[i].text) == 0);
  CHECK(strcmp(BXGetErrorString(0x40000002, buffer, 10), "Out of me") == 0);
  buffer[0] = 'x';
  BXGetErrorString(0x40000002, buffer, 0);
  CHECK(buffer[0] == 'x');

  CHECK(BXRegisterErrorString(4, "First") == 0x400C0000);
  CHECK(BXRegisterErrorString(4, "Second") == 0x400C0001);
  CHECK(strcmp(BXGetErrorString(0x400C0001, buffer, sizeof buffer), "Second") == 0);
  CHECK(strcmp(BXGetErrorString(0x400C0005, buffer, sizeof buffer), "") == 0);
}

int main(void) {
  TOVKInitRec record = {.size = sizeof record};
  CHECK(TOVKInit(&record) == 0);
  jumpFrames();
  plugInFrames();
  throughTheLibrary();
  texts();
  TOVKTerm();
  return 0;
}
