/* CHECK(condition): ends the program with a message when it does not hold. */
#include <stdio.h>
#include <stdlib.h>

#define CHECK(condition)                                                      \
  do {                                                                        \
    if (!(condition)) {                                                       \
      fprintf(stderr, "%s:%d: not so: %s\n", __FILE__, __LINE__, #condition); \
      exit(1);                                                                \
    }                                                                         \
  } while (0)

/* Checks that the call raises this code. */
#define CHECK_RAISES(expected, call)    \
  do {                                  \
    BXExceptionFrame frame;             \
    BXPushExceptionFrame(&frame, NULL); \
    if (_setjmp(frame.jump) == 0) {     \
      call;                             \
      CHECK(!#call);                    \
    }                                   \
    CHECK(frame.code == (expected));    \
  } while (0)
