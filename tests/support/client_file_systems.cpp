/* File systems of clients: small ones, and ones whose bytes arrive in pieces. */
#include <gtest/gtest.h>

#include <cstddef>
#include <functional>

#include "raises.h"
#include "support/atoms.h"
#include "support/files/byte_ranges.h"
#include "support/files/error_codes.h"
#include "support/files/file.h"
#include "support/files/file_classes.h"
#include "support/files/file_system.h"
#include "support/files/open_file.h"
#include "support/strings.h"
#include "support/text/text.h"

using namespace tovk;

namespace {

/* One file in a string. A path name is any pointer. */
struct Small {
  // The procedures of a record are plain functions without an object, so the file's state is
  // static and shared by all records made here. The number of open handles has to be back at 0
  // when a test has closed its file.
  static inline std::string text;
  static inline int32_t position;
  static inline int open;

  static BXFileSysRec record() {
    BXFileSysRec r = {};
    r.size =
        offsetof(BXFileSysRec, getFileSysName) + sizeof r.getFileSysName; /* an old client's: it ends here */
    // The mode is ignored, and the handle is just the address of the text. Each opening starts
    // again at position 0, which the reopening below relies on.
    r.open = [](BXPathName, uint16_t, BXMDFile* handle) -> BXErrorCode {
      *handle = reinterpret_cast<BXMDFile>(&text);
      ++open;
      position = 0;
      return 0;
    };
    r.close = [](BXMDFile) -> BXErrorCode {
      --open;
      return 0;
    };
    r.setPos = [](BXMDFile, int32_t to) -> BXErrorCode {
      position = to;
      return 0;
    };
    r.getEOF = [](BXMDFile, int32_t* end) -> BXErrorCode {
      *end = static_cast<int32_t>(text.size());
      return 0;
    };
    // At the end of the text the count is short or 0, and that is no error. A position beyond the
    // end would make copy throw.
    r.read = [](void* buffer, int32_t, int32_t count, BXMDFile, BXErrorCode* error) {
      *error = 0;
      size_t done =
          text.copy(static_cast<char*>(buffer), static_cast<size_t>(count), static_cast<size_t>(position));
      position += static_cast<int32_t>(done);
      return static_cast<int32_t>(done);
    };
    r.write = [](const void* buffer, int32_t, int32_t count, BXMDFile, BXErrorCode* error) {
      *error = 0;
      // Replaces what stands there and grows the text when the end is reached: ten bytes written
      // at 0 into an empty text make it ten long.
      text.replace(static_cast<size_t>(position), static_cast<size_t>(count),
                   static_cast<const char*>(buffer), static_cast<size_t>(count));
      position += count;
      return count;
    };
    // Path names are neither copied nor freed, so one address can serve for all.
    r.copyPathName = [](BXPathName path) { return path; };
    r.disposePathName = [](BXPathName) {};
    r.getFileSysName = [] { return atomFromText("Small"); };
    return r;
  }
  static BXPathName path() { return reinterpret_cast<BXPathName>(&text); }
};

TEST(ClientFileSystem, NeedsOnlyTheBasicProcedures) {
  BXFileSysRec record = Small::record();
  // Without getPos the library has to keep the position itself: set to 3, then three bytes read,
  // makes 6.
  record.getPos = nullptr;
  record.getEOF = nullptr;
  record.yield = [](BXMDFile) { FAIL() << "lies beyond the record's size"; };
  Small::text.clear();
  BXFile file;
  ASSERT_EQ(BXFileSysOpenFile(&record, Small::path(), kBXFileWrite, &file), 0u);
  BXFileWrite(file, "0123456789", 10);
  BXFileSetPos64(file, 3);
  char found[4] = "";
  EXPECT_EQ(BXFileRead(file, found, 3), 3);
  EXPECT_STREQ(found, "345");
  EXPECT_EQ(BXFileGetPos(file), 6);
  EXPECT_RAISE(err::notImplemented, BXFileGetEOF64(file));
  // 2^31 is one more than the int32_t of setPos can hold, so it is refused instead of being cut to
  // a negative position.
  EXPECT_RAISE(err::fileIO, BXFileSetPos64(file, int64_t{1} << 31));
  EXPECT_RAISE(err::notImplemented, BXFileSetEOF(file, 3));
  // A missing flush counts as success, while a missing change of the length raises: only there
  // would the caller's request be left undone.
  EXPECT_EQ(BXFileHardFlush(file), 0u);
  EXPECT_EQ(BXFileSysURLFromPath(&record, Small::path()), nullptr);
  EXPECT_EQ(BXFileSysGetFilePosLimit(&record), INT32_MAX);
  EXPECT_EQ(BXFileSysGetStorageFreeSpace(&record, Small::path()), UINT32_MAX)
      << "unknown, so no reason to stop";

  /* Without `reopen`, the file is closed and opened. */
  EXPECT_EQ(BXFileReopen(file, kBXFileRead), 0u);
  // The text kept its ten bytes, but the new opening put the position back to 0.
  EXPECT_EQ(BXFileRead(file, found, 3), 3);
  EXPECT_STREQ(found, "012");
  EXPECT_EQ(BXFileClose(file), 0u);
  EXPECT_EQ(Small::open, 0);
}

TEST(ClientFileSystem, AFileThatCannotBeReopenedIsOutOfUse) {
  // Static, so that the open procedure can read it without a capture. It is set separately because
  // a static is initialised once per process, not once per run of the test.
  static bool refuse;
  refuse = false;
  BXFileSysRec record = Small::record();
  record.open = [](BXPathName path, uint16_t mode, BXMDFile* handle) -> BXErrorCode {
    return refuse ? err::fileInUse : Small::record().open(path, mode, handle);
  };
  BXFile file;
  ASSERT_EQ(BXFileSysOpenFile64(&record, Small::path(), kBXFileRead, &file), 0u);
  refuse = true;
  // The old handle is closed before the refused opening, so the file is left with none. Further
  // calls raise, and the final close returns 1 without calling the close procedure again.
  EXPECT_EQ(BXFileReopen(file, kBXFileWrite), err::fileInUse);
  EXPECT_RAISE(err::fileIO, BXFileGetPos(file));
  EXPECT_EQ(BXFileClose(file), 1u);
  EXPECT_EQ(Small::open, 0) << "closed once, not twice";
}

TEST(ClientFileSystem, IsFoundByItsName) {
  BXFileSysRec first = Small::record(), second = Small::record();
  // Any distinct address will do as an owner here.
  BXExtension owner = reinterpret_cast<BXExtension>(&first);
  BXAtom name = atomFromText("Small");
  EXPECT_EQ(BXFileGetFileSysByName(atoms::DOS), BXGetDefaultFileSys());
  EXPECT_EQ(BXFileGetFileSysByName(atoms::Unix), BXGetDefaultFileSys());
  // The default file system already answers to its names and cannot be registered again.
  EXPECT_FALSE(BXFileRegisterFileSys(owner, BXGetDefaultFileSys()));
  EXPECT_TRUE(BXFileRegisterFileSys(owner, &first));
  EXPECT_FALSE(BXFileRegisterFileSys(nullptr, &second)) << "the name is taken";
  EXPECT_EQ(BXFileGetFileSysByName(name), &first);
  EXPECT_TRUE(BXFileUnregisterFileSys(owner, &first));
  EXPECT_TRUE(BXFileRegisterFileSys(nullptr, &second));
  EXPECT_TRUE(BXFileRegisterFileSys(nullptr, BXGetRamFileSys()));
  // Drops what this owner registered. The second record came with a null owner and stays until
  // null itself is passed.
  forgetFileSystemsOf(owner);
  EXPECT_EQ(BXFileGetFileSysByName(name), &second);
  forgetFileSystemsOf(nullptr);
  EXPECT_EQ(BXFileGetFileSysByName(name), nullptr);
}

TEST(ClientFileSystem, IsNotCalledAfterItsPlugInWent) {
  static BXFileSysRec record;
  record = Small::record();
  // The full size brings the procedures behind getFileSysName into view.
  record.size = sizeof record;
  record.getTempPathName = [](BXPathName) { return Small::path(); };
  record.remove = [](BXPathName) -> BXErrorCode { return 0; };
  BXExtension owner = reinterpret_cast<BXExtension>(&record);
  ASSERT_TRUE(BXFileRegisterFileSys(owner, &record));
  EXPECT_TRUE(BXFileSysSetDefaultTempPath(&record, Small::path()));
  BXSetTempFileSys(&record);
  BXFile file;
  ASSERT_EQ(BXFileSysOpenFile(&record, Small::path(), kBXFileRead, &file), 0u);
  // The record now serves as temporary file system, has a default temporary path and has an open
  // file. All three must be undone while its procedures can still be called: the file is closed,
  // the defaults return, and the later close of the same file returns 1.
  forgetFileSystemsOf(owner);
  EXPECT_EQ(Small::open, 0);
  EXPECT_EQ(BXFileClose(file), 1u);
  EXPECT_EQ(BXGetTempFileSys(), BXGetDefaultFileSys());
  EXPECT_EQ(BXFileSysGetDefaultTempPath(), nullptr);
}

TEST(ClientFileSystem, MayKnowPathsAsStringsOrAsTexts) {
  BXFileSysRec strings = Small::record(), texts;
  strings.size = sizeof strings;
  // Copied before either gets its path procedures, so that each record knows just one kind. The
  // library must convert for the other: the byte E9 on one side is U+00E9 on the other.
  texts = strings;
  strings.diPathFromPath = [](BXPathName, BXPathName) {
    // The result passes to the caller, who frees it, so it has to be a heap copy.
    return BXstrdupOrRaise("a/\xE9");
  }; /* in the host's encoding */
  strings.pathFromDIPath = [](const char* path, BXPathName) {
    return strcmp(path, "a/\xE9") ? nullptr : Small::path();
  };
  texts.diPathFromPathEx = [](BXPathName, BXPathName, BXText text) -> BXErrorCode {
    BXTextSetUnicode(text, "a/\u00E9", kBXTextUTF8);
    return 0;
  };
  texts.pathFromDIPathEx = [](BXText text, BXPathName) {
    return textUnits(text) == u"a/\u00E9" ? Small::path() : nullptr;
  };
  for (BXFileSysRec* record : {&strings, &texts}) {
    TextHolder text(BXTextNew());
    EXPECT_EQ(BXFileSysDIPathFromPathEx(record, Small::path(), nullptr, text.get()), 0u);
    EXPECT_EQ(textUnits(text.get()), u"a/\u00E9");
    EXPECT_EQ(BXFileSysPathFromDIPathEx(record, text.get(), nullptr), Small::path());
    Owned<char> string(BXFileSysDIPathFromPath(record, Small::path(), nullptr));
    EXPECT_STREQ(string.get(), "a/\xE9");
    EXPECT_EQ(BXFileSysPathFromDIPath(record, string.get(), nullptr), Small::path());
  }
}

/* ---- Byte ranges ---- */

using Pairs = std::vector<std::pair<int32_t, int32_t>>;

Pairs pairs(ByteRanges& ranges) {
  Pairs all;
  const BXFileRange* array = BXRangeListGetArray(&ranges);
  for (int32_t i = 0; i < BXRangeListCount(&ranges); ++i) all.emplace_back(array[i].offset, array[i].length);
  return all;
}

TEST(ByteRanges, HoldEachByteOnceInTheOrderOfAdditions) {
  ByteRanges r;
  BXRangeListAdd(&r, 100, 10);
  BXRangeListAdd(&r, 0, 10);
  // 5 to 205 overlaps both earlier ranges. They stay as they are, and the gaps 10 to 100 and 110
  // to 205 are added behind them.
  BXRangeListAdd(&r, 5, 200);
  EXPECT_EQ(pairs(r), (Pairs{{100, 10}, {0, 10}, {10, 90}, {110, 95}}));
  // Takes out 8 to 118: two ranges vanish, 0 to 10 ends at 8, and 110 to 205 now begins at 118
  // with 87 bytes.
  BXRangeListRemove(&r, 8, 110);
  EXPECT_EQ(pairs(r), (Pairs{{0, 8}, {118, 87}}));
  // A hole inside a range splits it in two, and both parts keep its place in the order.
  BXRangeListRemove(&r, 130, 10);
  EXPECT_EQ(pairs(r), (Pairs{{0, 8}, {118, 12}, {140, 65}}));

  /* What no file can hold is no range. */
  EXPECT_FALSE(BXRangeListAdd(&r, 5, 0));
  EXPECT_FALSE(BXRangeListAdd(&r, -5, 10));
  EXPECT_FALSE(BXRangeListAdd(&r, 5, INT64_MAX));
  // The end of this range would overflow, so nothing is removed and the three ranges remain.
  BXRangeListRemove(&r, 5, INT64_MAX);
  EXPECT_EQ(BXRangeListCount(&r), 3);

  ByteRanges wanted, missing;
  BXRangeListAdd(&wanted, 120, 100);
  BXRangeListAdd(&wanted, 4, 6);
  // Gives what is wanted and not held, in the order of the wanted list: from 120 to 220 the gaps
  // 130 to 140 and 205 to 220, then 8 to 10 from the second range.
  BXRangeListDifference(&r, &wanted, &missing);
  EXPECT_EQ(pairs(missing), (Pairs{{130, 10}, {205, 15}, {8, 2}}));
}

/* ---- Files served in pieces ---- */

struct PushedFile : testing::Test {
  // Static for the same reason as in Small. The test plays the sender: requests collects the
  // ranges that the library asks for, and source may answer them with push.
  static inline Pairs requests;
  static inline std::function<void()> source; /* runs while a read waits */
  static inline uint32_t mode, status;
  static inline int32_t end;

  BXFileSysRec record = Small::record();
  BXFile file = nullptr;
  std::string text = std::string(100000, ' ');

  void SetUp() override {
    // 7919 leaves 15 when divided by 26, so the text runs a, p, e and so on and repeats after 26
    // bytes. A piece put in the wrong place shows up unless it is off by a multiple of 26.
    for (size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>('a' + i * 7919 % 26);
    // Statics outlive a test, so they are reset before the opening, which already calls the
    // procedures below.
    requests.clear();
    source = [] {};
    mode = status = 0;
    end = static_cast<int32_t>(text.size());
    record.size = sizeof record;
    record.getEOF = [](BXMDFile, int32_t* out) -> BXErrorCode {
      *out = end;
      return 0;
    };
    record.getFileFlags = [](BXMDFile) -> uint32_t {
      return kBXFileSlow | kBXFileTakesRequests | kBXFilePushed;
    };
    record.getStatus = [](BXMDFile) { return status; };
    record.setMode = [](BXMDFile, uint32_t value, uint32_t mask) {
      uint32_t old = mode;
      mode = (mode & ~mask) | (value & mask);
      return old;
    };
    record.yield = [](BXMDFile) { source(); };
    record.mreadRequest = [](BXMDFile, BXFile, const BXFileRange* ranges, int32_t count) -> BXErrorCode {
      for (int32_t i = 0; i < count; ++i) requests.emplace_back(ranges[i].offset, ranges[i].length);
      return ranges ? 0 : err::fileIO; /* of the first call, which only names the file, nobody minds */
    };
    ASSERT_EQ(BXFileSysOpenFile(&record, Small::path(), kBXFileRead, &file), 0u);
  }
  void TearDown() override { BXFileClose(file); }

  void push(int32_t offset, int32_t length) { BXFilePushData(file, text.data() + offset, offset, length); }

  // Cut to the number of bytes really read, so a short read gives a shorter string.
  std::string read(int32_t offset, int32_t count) {
    std::string found(static_cast<size_t>(count), 0);
    BXFileSetPos(file, offset);
    found.resize(static_cast<size_t>(BXFileRead(file, found.data(), count)));
    return found;
  }
};

TEST_F(PushedFile, ReadsWaitForWhatTheyAskedFor) {
  push(0, 1000);
  EXPECT_EQ(read(100, 500), text.substr(100, 500));
  EXPECT_TRUE(requests.empty());
  // The list is emptied before the first push, so a request that arrives meanwhile cannot disturb
  // the loop and is left for the next turn.
  source = [&] {
    for (auto [offset, length] : std::exchange(requests, {})) push(offset, length);
  };
  EXPECT_EQ(read(500, 60000), text.substr(500, 60000));
  EXPECT_EQ(read(90000, 60000), text.substr(90000)) << "no more than the file has";
  EXPECT_EQ(read(100000, 1), "");
  EXPECT_FALSE(BXFileHasOutstandingMReads(file));
}

TEST_F(PushedFile, NothingIsAskedForTwice) {
  push(0, 100);
  // 0 to 100 is there, so the first range shrinks to 100 to 200. The second overlaps that request
  // and adds 200 to 250. The third is cut to the one byte left before the end, and the last two
  // lie outside the file.
  BXFileRange ranges[] = {{0, 200}, {150, 100}, {99999, INT32_MAX}, {200000, 5}, {-5, 3}};
  BXFileMReadRequest(file, ranges, 5);
  EXPECT_EQ(requests, (Pairs{{100, 100}, {200, 50}, {99999, 1}}));
  BXFileMReadRequest(file, ranges, 5);
  EXPECT_EQ(requests.size(), 3u);
  EXPECT_TRUE(BXFileHasOutstandingMReads(file));
  push(0, 300);
  push(99999, 1);
  EXPECT_FALSE(BXFileHasOutstandingMReads(file));
  // Reading ahead is switched off, so the call succeeds without asking for anything.
  mode = kBXFileNoReadAhead;
  EXPECT_TRUE(BXFileReadAheadAll(file));
  EXPECT_EQ(requests.size(), 3u);

  /* What is forgotten is asked for again. */
  EXPECT_EQ(BXFileSetMode(file, 0, kBXFileNoReadAhead), kBXFileNoReadAhead);
  BXFileRange again = {50000, 10};
  BXFileMReadRequest(file, &again, 1);
  // The bytes never came, but the request no longer counts as outstanding. The same range is
  // therefore asked for again, which makes 3 + 1 + 1 = 5.
  BXFileClearOutstandingMReads(file);
  EXPECT_FALSE(BXFileHasOutstandingMReads(file));
  BXFileMReadRequest(file, &again, 1);
  EXPECT_EQ(requests.size(), 5u);
}

TEST_F(PushedFile, MissingBytesAreReported) {
  // Without waiting, a missing byte raises at once. With the second flag it is not even requested,
  // and without it one request still goes out.
  mode = kBXFileNoWait | kBXFileNoRequest;
  EXPECT_RAISE(err::bytesNotReady, read(0, 10));
  EXPECT_TRUE(requests.empty());
  mode = kBXFileNoWait;
  EXPECT_RAISE(err::bytesNotReady, read(0, 10));
  EXPECT_EQ(requests.size(), 1u);

  mode = 0;
  // Moves the time of the last request back, so the read times out without a real wait.
  source = [&] { file->lastRequest -= 100; };
  EXPECT_RAISE(err::fileTimedOut, read(0, 10));
  requests.clear();
  // The request that timed out must not block a new one, or this read would wait for bytes that
  // nobody was asked for.
  source = [&] { push(0, 10); };
  EXPECT_EQ(read(0, 10), text.substr(0, 10)) << "asked again";
  EXPECT_EQ(requests.size(), 1u);

  // A second read inside a waiting one is refused, but pushing data there is allowed and lets the
  // outer read finish.
  source = [&] {
    EXPECT_RAISE(err::fileBlocked, read(20, 10));
    push(20, 10);
  };
  EXPECT_EQ(read(20, 10), text.substr(20, 10));
  // Once the file is stopped, even the bytes 0 to 10 that are already there are refused, until the
  // mode permits it.
  source = [&] { status = 1; };
  EXPECT_RAISE(err::fileStopped, read(50, 10));
  EXPECT_RAISE(err::fileStopped, read(0, 10));
  mode = kBXFileReadWhenStopped;
  EXPECT_EQ(read(0, 10), text.substr(0, 10));
}

TEST_F(PushedFile, MayBeClosedWhileItIsRead) {
  // The file goes away in the middle of the wait. The read has to notice this when it resumes,
  // before it uses the file again.
  source = [&] { BXFileClose(file); };
  EXPECT_RAISE(err::fileIO, read(0, 10));
}

TEST_F(PushedFile, AFullDiskCostsTheOldestBytes) {
  // Static because TearDown closes the file after the body of the test has ended, and the file
  // keeps its bytes in this file system until then.
  static BXFileSysRec tiny;
  tiny = *BXGetRamFileSys();
  tiny.getStorageFreeSpace = [](BXPathName) -> uint32_t { return 2 * 65536; }; /* two pages */
  // The file of SetUp was opened with the usual temporary file system. It is opened again while
  // the tiny one is set, and keeps that one after the reset below.
  BXFileClose(file);
  BXSetTempFileSys(&tiny);
  ASSERT_EQ(BXFileSysOpenFile(&record, Small::path(), kBXFileRead, &file), 0u);
  BXSetTempFileSys(nullptr);
  push(0, 32768);
  push(32768, 32768);
  EXPECT_EQ(read(0, 65536), text.substr(0, 65536));
  push(65536, 30000);
  // These bytes lie in the second and third push, which are still held. The first push had to make
  // room, so 0 to 10 is requested again at the end.
  EXPECT_EQ(read(40000, 50000), text.substr(40000, 50000));
  requests.clear();
  mode = kBXFileNoWait;
  EXPECT_RAISE(err::bytesNotReady, read(0, 10));
  EXPECT_EQ(requests, (Pairs{{0, 10}}));
}

}  // namespace
