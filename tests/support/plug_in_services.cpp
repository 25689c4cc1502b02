/* What plug-ins reach through the table of inner services, called as they call it. */
#include "raises.h"
#include "support/files/file_classes.h"
#include "support/streams/kinds.h"
#include "support/text/characters.h"
#include "support/text/host_encodings.h"

using namespace tovk;

namespace {

template <class F>
F* service(int32_t selector) {
  return reinterpret_cast<F*>(BXGetHFTByNameAndVersion(BXAtomFromString("CoreTool"), 0)[selector]);
}

TEST(PlugInServices, ConvertText) {
  char16_t units[8];
  char bytes[8];
  int32_t status;
  EXPECT_EQ(service<decltype(BXHostEncodingToUCS2)>(3)(128, "\x82\xA0z", 3, units, sizeof units, &status), 4);
  EXPECT_EQ(service<decltype(BXUCS2Find)>(9)(units, units + 1), units + 1);
  EXPECT_EQ(service<decltype(BXUCS2GuessCharset)>(59)(units, 4), 128u);
  EXPECT_EQ(service<decltype(BXUCS2BEStrToUpper)>(11)(units)[1], swapUnit(u'Z'));
  EXPECT_EQ(service<decltype(BXUCS2ToHostEncoding)>(4)(128, units, 4, bytes, sizeof bytes, &status), 3);
  EXPECT_STREQ(bytes, "\x82\xA0Z");
  EXPECT_EQ(service<decltype(BXUnicodeToUpperBE)>(10)(swapUnit(u'a')), swapUnit(u'A'));
  EXPECT_EQ(*service<decltype(BXUnicodeDecomposeBE)>(12)(swapUnit(0xE9)), swapUnit(u'e'));
  EXPECT_EQ(service<decltype(BXCharsetToCodePage)>(109)(204), 1251);
  EXPECT_TRUE(service<decltype(BXHostEncodingIsUsable)>(84)(128));
}

TEST(PlugInServices, FormatIntoStreams) {
  auto* print = service<int32_t(BXStm, const char*, ...)>(120);
  auto* getByte = service<decltype(BXStmGetByte)>(123);
  BXStm counter = service<decltype(BXBufferStmRecNew)>(137)();
  EXPECT_EQ(print(counter, "%05d", 42), 5);
  EXPECT_EQ(getByte(counter), -1); /* it cannot be read, and that is an error */
  EXPECT_EQ(print(counter, "%d", 42), -1);
  BXStmClose(counter);

  char small[3];
  IOStm full = BXMemWriteStmNew(small, sizeof small);
  EXPECT_EQ(print(full.get(), "%s", "four"), -1);

  BXStm text = BXMemStmRdOpen("a", 1);
  EXPECT_EQ(getByte(text), 'a');
  EXPECT_EQ(getByte(text), -1);
  EXPECT_EQ(BXStmFlush(text), 0);
  BXStmClose(text);
  EXPECT_RAISE(err::badParameter, service<decltype(BXFilterStmNew)>(119)(nullptr, 0, nullptr));
}

}  // namespace
