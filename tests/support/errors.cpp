#include "support/errors.h"

#include <vector>

#include "raises.h"

using namespace tovk;

namespace {

struct Counted {
  explicit Counted(int& count) : count(count) { ++count; }
  ~Counted() { --count; }
  int& count;
};

TEST(Errors, AClientFrameGetsTheCodeAfterEveryDestructor) {
  BXExceptionFrame* outer = exceptionFrames;
  static int alive;
  alive = 0;
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, nullptr);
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

TEST(Errors, ExceptionsOfTheStandardLibraryBecomeCodes) {
  EXPECT_EQ(attempt([] { throw std::bad_alloc(); }), err::outOfMemory);
  EXPECT_EQ(attempt([] { std::vector<int>().at(3); }), err::internal);
  EXPECT_EQ(attempt([] {}), 0u);
}

}  // namespace
