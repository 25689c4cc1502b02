/* What plug-ins reach through the table of inner services, called as they call it. */
#include "core_tool.h"
#include "raises.h"
#include "support/files/file_classes.h"
#include "support/streams/format.h"
#include "support/streams/kinds.h"
#include "support/text/characters.h"
#include "support/text/host_encodings.h"

using namespace tovk;

namespace {

TEST(PlugInServices, ConvertText) {
  char16_t units[8];
  char bytes[8];
  int32_t status;
  // Sizes and results are in bytes: the two-byte character and 'z' become two 16-bit units, hence
  // 4.
  EXPECT_EQ(service(3, BXHostEncodingToUCS2)(128, "\x82\xA0z", 3, units, sizeof units, &status), 4);
  EXPECT_EQ(service(9, BXUCS2Find)(units, units + 1), units + 1);
  EXPECT_EQ(service(59, BXUCS2GuessCharset)(units, 4), 128u);
  // Works in place on big-endian units, so the conversion back below sees the capital; the first
  // character has no case and stays.
  EXPECT_EQ(service(11, BXUCS2BEStrToUpper)(units)[1], swapUnit(u'Z'));
  EXPECT_EQ(service(4, BXUCS2ToHostEncoding)(128, units, 4, bytes, sizeof bytes, &status), 3);
  EXPECT_STREQ(bytes, "\x82\xA0Z");
  EXPECT_EQ(service(10, BXUnicodeToUpperBE)(swapUnit(u'a')), swapUnit(u'A'));
  EXPECT_EQ(*service(12, BXUnicodeDecomposeBE)(swapUnit(0xE9)), swapUnit(u'e'));
  EXPECT_EQ(service(109, BXCharsetToCodePage)(204), 1251);
  EXPECT_TRUE(service(84, BXHostEncodingIsUsable)(128));
}

TEST(PlugInServices, MoveInStreams) {
  HFT table = BXGetHFTByNameAndVersion(BXAtomFromString("CoreTool"), 0);
  // The table holds untyped entries, so the casts must match the real signatures exactly.
  auto* tell = reinterpret_cast<int64_t (*)(BXStm)>(table[121]);
  auto* seek = reinterpret_cast<int32_t (*)(BXStm, int64_t, int32_t)>(table[122]);
  auto* unget = reinterpret_cast<int32_t (*)(int32_t, BXStm)>(table[124]);
  BXStm text = BXMemStmRdOpen("abcd", 4);
  // Nothing has been read yet, so there is no byte to put back.
  EXPECT_EQ(unget('a', text), -1);
  EXPECT_EQ(seek(text, -1, 2), 0);
  EXPECT_EQ(BXStmGetByte(text), 'd');
  EXPECT_EQ(unget('x', text), -1); /* not what was read */
  // The refused byte left the position at 4; putting back the right one moves it to 3, and two
  // back from there is 'b'.
  EXPECT_EQ(tell(text), 4);
  EXPECT_EQ(unget('d', text), 'd');
  EXPECT_EQ(seek(text, -2, 1), 0);
  EXPECT_EQ(BXStmGetByte(text), 'b');
  EXPECT_EQ(seek(text, -1, 0), -1);
  EXPECT_EQ(seek(text, 0, 3), -1);
  // Reading 'b' moved to 2, and neither the seek before the start nor the unknown origin changed
  // that.
  EXPECT_EQ(tell(text), 2);
  BXStmClose(text);
}

TEST(PlugInServices, FormatIntoStreams) {
  auto* print = service(120, FormatEngineStmPrintf);
  auto* getByte = service(123, BXStmGetByte);
  BXStm counter = service(137, BXBufferStmRecNew)();
  EXPECT_EQ(print(counter, "%05d", 42), 5);
  // The failed read leaves the stream in error, which is why the next print, though valid, returns
  // -1.
  EXPECT_EQ(getByte(counter), -1); /* it cannot be read, and that is an error */
  EXPECT_EQ(print(counter, "%d", 42), -1);
  BXStmClose(counter);

  char small[3];
  IOStm full = BXMemWriteStmNew(small, sizeof small);
  // Four characters do not fit three bytes, and the failure comes back as -1 instead of a count.
  EXPECT_EQ(print(full.get(), "%s", "four"), -1);

  BXStm text = BXMemStmRdOpen("a", 1);
  EXPECT_EQ(getByte(text), 'a');
  EXPECT_EQ(getByte(text), -1);
  // Running out of data also reads as -1 but is no error, so flushing still succeeds.
  EXPECT_EQ(BXStmFlush(text), 0);
  BXStmClose(text);
  EXPECT_RAISE(err::badParameter, service(119, BXFilterStmNew)(nullptr, 0, nullptr));
}

}  // namespace
