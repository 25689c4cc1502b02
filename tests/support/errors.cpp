/*
 * Checks how a raised error reaches whoever waits for it: a client's frame with a jump buffer, a
 * client's handler, or a C++ caller that gets a code. Frames form a chain headed by
 * exceptionFrames, so the tests compare that head before and after. Further tests cover codes
 * registered for texts at run time.
 */
#include "support/errors.h"

#include <thread>
#include <vector>

#include "raises.h"
#include "support/error_texts.h"
#include "tovk/tovk.h"

using namespace tovk;

namespace {

// Counts live objects, so a destructor skipped by a jump would leave the count above 0.
struct Counted {
  explicit Counted(int& count) : count(count) { ++count; }
  ~Counted() { --count; }
  int& count;
};

TEST(Errors, AClientFrameGetsTheCodeAfterEveryDestructor) {
  BXExceptionFrame* outer = exceptionFrames;
  // Static, so that lambdas without captures can use it and its value stays defined after the
  // jump.
  static int alive;
  alive = 0;
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, nullptr);
  // The raise comes back here with a nonzero result and skips the block.
  if (_setjmp(frame.jump) == 0) {
    edge([] {
      Counted one(alive);
      edge([] {
        Counted two(alive);
        BXRaiseEx(0x40000004, 7);
      });
    });
    FAIL();
  }
  EXPECT_EQ(frame.code, 0x40000004u);
  EXPECT_EQ(frame.extra, 7u);
  EXPECT_EQ(alive, 0);
  EXPECT_EQ(exceptionFrames, outer);
}

/* A handler that leaves by a jump, here to `resume`, finds its frame where it was. */
jmp_buf resume;
uintptr_t leave(BXExceptionFrame*, BXErrorCode code, uint32_t) {
  // A jump with 0 would arrive as 1; the low byte of this code is 3.
  longjmp(resume, static_cast<int>(code & 0xFF));
}

TEST(Errors, AHandlersFrameStaysUntilItIsPopped) {
  BXExceptionFrame* outer = exceptionFrames;
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, leave);
  static int round;
  for (round = 1; round <= 2; ++round) {
    if (const int code = setjmp(resume)) {
      EXPECT_EQ(code, 3);
    } else {
      edge([] { BXRaise(err::badParameter); });
      FAIL();
    }
    ASSERT_EQ(exceptionFrames, &frame);
  }
  // Since the handler left by its own jump, the frame is still in the chain and must be taken out
  // by hand.
  BXPopExceptionFrame();
  EXPECT_EQ(exceptionFrames, outer);
}

TEST(Errors, ExceptionsOfTheStandardLibraryBecomeCodes) {
  EXPECT_EQ(attempt([] { throw std::bad_alloc(); }), err::outOfMemory);
  EXPECT_EQ(attempt([] { (void)std::vector<int>().at(3); }), err::internal);
  EXPECT_EQ(attempt([] {}), 0u);
}

/* The same text has the same code, and nothing of it is left behind. */
TEST(Errors, CanCarryATextOfTheirOwn) {
  auto raised = [](int32_t severity, const char* text) {
    return attempt([&] { BXRaiseWithText(severity, BXTextFromEncoded(text, 0)); });
  };
  const BXErrorCode first = raised(4, "No paper."), second = raised(4, "No ink.");
  EXPECT_EQ(second, first + 1);
  EXPECT_EQ(raised(4, "No paper."), first);
  // The severity sits in the top four bits. The same text at another severity is a new entry, two
  // after the first because "No ink." came between.
  EXPECT_EQ(raised(2, "No paper."), (first & 0x0FFFFFFF) + 2 + 0x20000000);
  char buffer[20];
  EXPECT_STREQ(BXGetErrorString(first, buffer, sizeof buffer), "No paper.");
}

/* On a thread of its own, whose texts run out. */
TEST(Errors, RegisteredTextsNeverSpeakForEachOther) {
  std::thread([] {
    TOVKInitRec record = {};
    record.size = sizeof record;
    record.flags = kTOVKInitNoPlugIns;
    ASSERT_EQ(TOVKInit(&record), 0u);
    BXErrorCode code = 0;
    while ((code & 0xFFFF) != 0xFFFF) code = BXRegisterErrorString(4, "x");
    EXPECT_RAISE(err::tooComplex, BXRegisterErrorString(4, "one too many"));
    TOVKTerm();
  }).join();
}

}  // namespace
