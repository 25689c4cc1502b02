/* What every file system of the library does, whatever holds the files. */
#include <gtest/gtest.h>

#include "raises.h"
#include "support/files/error_codes.h"
#include "support/files/file.h"
#include "support/files/file_classes.h"
#include "support/files/file_stm.h"

using namespace tovk;

namespace {

// The parameter is a function returning the file system, called once for each test's fixture, so
// every TEST_P here runs on both the machine's files and those in memory.
struct FileSystems : testing::TestWithParam<BXFileSys (*)()> {
  BXFileSys fileSys = GetParam()();

  TempPathName fileWith(const std::string& text) {
    TempPathName path(fileSys);
    File file = File::Open(path, kBXFileWrite | kBXFileCreate);
    BXFileWrite(file.Get(), text.data(), static_cast<int32_t>(text.size()));
    // Closed explicitly so that an error in closing is noticed. The returned name still owns the
    // file, which goes with its last owner.
    EXPECT_EQ(file->Close(), 0u);
    return path;
  }

  // Opens the file anew, so the position of a file already open does not matter.
  std::string contents(const PathName& path) { return rest(File::Open(path, kBXFileRead).Get()); }

  // Reads from the current position, 100 bytes at a time, until a read gives 0, and so leaves the
  // file at its end.
  static std::string rest(BXFile file) {
    char buffer[100];
    std::string text;
    while (int32_t count = BXFileRead(file, buffer, sizeof buffer))
      text.append(buffer, static_cast<size_t>(count));
    return text;
  }

  BXErrorCode openError(const PathName& path, uint16_t mode) {
    // The opened file is dropped at once; a result of 0 means that opening worked.
    return attempt([&] { File::Open(path, mode); });
  }
};

INSTANTIATE_TEST_SUITE_P(, FileSystems, testing::Values(BXGetDefaultFileSys, BXGetRamFileSys),
                         [](const auto& info) { return info.param == BXGetRamFileSys ? "Ram" : "Machine"; });

TEST_P(FileSystems, ReadWhatWasWritten) {
  TempPathName path = fileWith("0123456789");
  File file = File::Open(path, kBXFileRead | kBXFileWrite);
  EXPECT_EQ(BXFileGetEOF(file.Get()), 10);
  BXFileSetPos(file.Get(), 8);
  EXPECT_EQ(rest(file.Get()), "89");
  EXPECT_EQ(BXFileGetPos64(file.Get()), 10);
  char byte;
  EXPECT_EQ(BXFileRead(file.Get(), &byte, 1), 0);

  BXFileSetPos(file.Get(), 4);
  BXFileWrite(file.Get(), "ab", 2);
  // Reading and writing share one position: after two bytes at 4 it stands at 6.
  EXPECT_EQ(rest(file.Get()), "6789");
  EXPECT_EQ(file->Close(), 0u);
  EXPECT_EQ(contents(path), "0123ab6789");
}

TEST_P(FileSystems, CreateFiles) {
  TempPathName path = fileWith("text");
  // Opening with the create flag empties an existing file on disk but keeps one in memory.
  EXPECT_EQ(File::Open(path, kBXFileWrite | kBXFileCreate)->Close(), 0u);
  EXPECT_EQ(contents(path), fileSys == BXGetRamFileSys() ? "text" : "") << "a file in memory is kept";
}

TEST_P(FileSystems, BytesNeverWrittenAreZero) {
  TempPathName path = fileWith("secret secret");
  File file = File::Open(path, kBXFileRead | kBXFileWrite);
  // Cut to 2 and grown to 6, the file must not show its old bytes again. Each change of length
  // also moves the position to the new end.
  BXFileSetEOF(file.Get(), 2);
  BXFileSetEOF64(file.Get(), 6);
  EXPECT_EQ(BXFileGetPos(file.Get()), 6);
  // Writing at 8 in a file of 6 bytes leaves a gap at 6 and 7 that must read as zeros.
  BXFileSetPos(file.Get(), 8);
  BXFileWrite(file.Get(), "x", 1);
  BXFileSetPos(file.Get(), 0);
  // The length is given because the text contains zeros, at which the string would otherwise end.
  EXPECT_EQ(rest(file.Get()), std::string("se\0\0\0\0\0\0x", 9));
}

TEST_P(FileSystems, LargeFilesKeepEveryByte) {
  TempPathName path(fileSys);
  File file = File::Open(path, kBXFileRead | kBXFileWrite | kBXFileCreate);
  std::vector<int32_t> numbers(100000);
  for (int32_t round = 0; round < 20; ++round) { /* 8 MB: more than stays in memory */
    // Every integer equals its own index in the file, so any one can be checked alone.
    for (size_t i = 0; i < numbers.size(); ++i) numbers[i] = round * 100000 + static_cast<int32_t>(i);
    BXFileWrite(file.Get(), numbers.data(), 400000);
  }
  // The first, the last, and the two on either side of 4 MiB: 1048576 * 4 is 4194304.
  for (int32_t number : {0, 1048575, 1048576, 1999999}) {
    int32_t found;
    BXFileSetPos(file.Get(), number * 4);
    EXPECT_EQ(BXFileRead(file.Get(), &found, 4), 4);
    EXPECT_EQ(found, number);
  }
}

TEST(RamFiles, StayInMemoryWhenTheDiskCannotTakeThem) {
  const char* old = getenv("TMPDIR");
  // Copied, because the pointer from getenv may not outlive the setenv below.
  const std::string saved = old ? old : "";
  setenv("TMPDIR", "/no/such/folder", true);
  {
    // The block ends the file's life before TMPDIR is put back, so the missing folder applies for
    // as long as the file exists.
    File file = File::Open(TempPathName(BXGetRamFileSys()), kBXFileRead | kBXFileWrite | kBXFileCreate);
    const std::string text(5 << 20, 'x');
    // With no folder for temporary files, the write of 5 MiB must still succeed and lose nothing.
    EXPECT_EQ(attempt([&] { BXFileWrite(file.Get(), text.data(), 5 << 20); }), 0u);
    EXPECT_EQ(BXFileGetEOF(file.Get()), 5 << 20);
  }
  if (old) {
    setenv("TMPDIR", saved.c_str(), true);
  } else {
    unsetenv("TMPDIR");
  }
}

// A relative text starts from the folder of the document, not the document itself: from dir/doc,
// other/x is "../other/x". A path that begins with a slash is kept whole.
TEST(RamFiles, AreNamedFromEachOther) {
  BXFileSys ram = BXGetRamFileSys();
  auto named = [&](const char* text, const PathName& from) {
    return PathName(BXFileSysPathFromDIPath(ram, text, from.Get()), ram, false, true);
  };
  struct {
    const char *path, *document, *text;
  } cases[] = {{"dir/x", "dir/doc", "x"},
               {"dir/sub/x", "dir/doc", "sub/x"},
               {"other/x", "dir/doc", "../other/x"},
               {"x", "a/b/doc", "../../x"},
               {"x", "doc", "x"},
               {"/dir/x", "/dir/doc", "/dir/x"}};
  for (const auto& [path, document, text] : cases) {
    const PathName from = named(document, {});
    EXPECT_STREQ(Owned<char>(BXFileSysDIPathFromPath(ram, named(path, {}).Get(), from.Get())).get(), text);
    // The way back: the text, taken from the same document, must name the original path again.
    EXPECT_STREQ(Owned<char>(BXFileSysDIPathFromPath(ram, named(text, from).Get(), nullptr)).get(), path);
  }
}

TEST_P(FileSystems, ReportErrors) {
  TempPathName path = fileWith("text");
  PathName missing(BXFileSysGetTempPathName(fileSys, nullptr), fileSys, false, true);
  // Makes sure that no file has this name, whether or not asking for a temporary name created one.
  // The result does not matter here.
  BXFileSysRemove(fileSys, missing.Get());
  EXPECT_EQ(openError(missing, kBXFileRead), err::fileNotFound);
  EXPECT_EQ(openError(missing, kBXFileWrite), err::fileNotFound);
  EXPECT_EQ(BXFileSysRemove(fileSys, missing.Get()), err::fileNotFound);

  File file = File::Open(path, kBXFileRead);
  EXPECT_RAISE(err::fileWrite, BXFileWrite(file.Get(), "x", 1));
  EXPECT_RAISE(err::fileError, BXFileSetEOF(file.Get(), 1));
  EXPECT_RAISE(err::fileIO, BXFileSetPos(file.Get(), -1));
  // The raw handle is kept past closing to show that it is recognised as closed: asking for the
  // position raises, and closing again returns 1.
  BXFile closed = file.Get();
  EXPECT_EQ(file->Close(), 0u);
  EXPECT_RAISE(err::fileIO, BXFileGetPos(closed));
  EXPECT_EQ(BXFileClose(closed), 1u);
}

TEST_P(FileSystems, RenameOnlyToFreeNames) {
  TempPathName path = fileWith("0123"), taken = fileWith("taken");
  File file = File::Open(path, kBXFileRead);
  BXFileSetPos(file.Get(), 2);
  // The refused rename must leave both files as they were, so the same file can be renamed once
  // the name is free.
  EXPECT_EQ(file->RenameTo(taken), err::fileExists);
  EXPECT_EQ(contents(taken), "taken");
  EXPECT_EQ(taken->Remove(), 0u);
  EXPECT_EQ(file->RenameTo(taken), 0u);
  EXPECT_EQ(rest(file.Get()), "0123") << "a renamed file is read from its start";
  EXPECT_EQ(openError(path, kBXFileRead), err::fileNotFound);
  EXPECT_TRUE(BXFileIsSame(file.Get(), taken.Get(), fileSys));
  // Removing the file marked this name as having none. The renamed file lives there now, so the
  // mark is cleared for it to be deleted in the end.
  taken->removed = false;
}

TEST_P(FileSystems, ReplaceAFileWholly) {
  TempPathName target = fileWith("old"), fresh = fileWith("new contents");
  // Both files are open before the replacement: one reader must keep the old contents, while the
  // other file moves to the target's name.
  File old = File::Open(target, kBXFileRead), file = File::Open(fresh, kBXFileWrite);
  EXPECT_EQ(BXFileReplace(file.Get(), target.Get()), 0u);
  EXPECT_EQ(contents(target), "new contents");
  EXPECT_EQ(rest(file.Get()), "new contents") << "it stays open";
  EXPECT_EQ(rest(old.Get()), "old") << "whoever reads the old file can go on";
  EXPECT_EQ(openError(fresh, kBXFileRead), err::fileNotFound);
  // The path is asked from the open file, which must know its new place.
  PathName now(file.Get());
  EXPECT_TRUE(BXFileIsSame(file.Get(), now.Get(), fileSys));
}

TEST_P(FileSystems, KeepARemovedFileForItsReaders) {
  TempPathName path = fileWith("still here");
  File file = File::Open(path, kBXFileRead);
  // Only the name goes away; an open file can still be read to its end.
  EXPECT_EQ(path->Remove(), 0u);
  EXPECT_EQ(rest(file.Get()), "still here");
}

TEST_P(FileSystems, RemoveTemporaryFilesWithTheirLastOwner) {
  PathName copy;
  {
    TempPathName path = fileWith("x");
    // Made from the bare path, this copy is no owner and does not keep the file alive.
    copy = PathName(path.Get(), fileSys);
    PathName second = path;
    // The first owner lets go, so only `second` holds the file; it disappears when the block ends.
    path = TempPathName(fileSys);
    EXPECT_EQ(contents(copy), "x");
  }
  EXPECT_EQ(openError(copy, kBXFileRead), err::fileNotFound);
}

TEST_P(FileSystems, TemporaryFilesAreGoneWhenTheyAreClosed) {
  PathName path(BXFileSysGetTempPathName(fileSys, nullptr), fileSys, false, true);
  File file = File::Open(path, kBXFileRead | kBXFileWrite | kBXFileCreate | kBXFileTemporary);
  BXFileWrite(file.Get(), "text", 4);
  // Changing the mode must not count as closing, or the temporary file would be gone already.
  // Reading then starts from the beginning.
  EXPECT_EQ(BXFileReopen(file.Get(), kBXFileRead), 0u);
  EXPECT_EQ(rest(file.Get()), "text");
  EXPECT_EQ(file->Close(), 0u);
  EXPECT_EQ(openError(path, kBXFileRead), err::fileNotFound);
}

TEST_P(FileSystems, TellTheLastPartOfAPath) {
  PathName path(BXPathFromPlatformPath("/some/folder/report.pdf"), fileSys, false, true);
  // "report.pdf" has 10 characters and needs an eleventh for the closing zero, so a size of 10
  // fails instead of cutting the name.
  char name[11];
  EXPECT_EQ(BXFileSysGetNameFromPath(fileSys, path.Get(), name, 11), 0u);
  EXPECT_STREQ(name, "report.pdf");
  EXPECT_EQ(BXFileSysGetNameFromPath(fileSys, path.Get(), name, 10), err::fileError)
      << "a part would be another name";
}

TEST_P(FileSystems, AreReadAndWrittenThroughStreams) {
  TempPathName path(fileSys);
  {
    FileStm writer(File::Open(path, kBXFileWrite | kBXFileCreate), kBXFileWrite);
    writer.GetStm()->Write("one two", 7);
    writer.GetStm()->Finish();
  }
  FileStm reader(File::Open(path, kBXFileRead));
  // Filled with zeros, so the seven bytes read form a terminated string.
  char text[8] = "";
  // Asking for more than there is gives the count actually read.
  EXPECT_EQ(reader.GetStm()->Read(text, 8), 7u);
  EXPECT_STREQ(text, "one two");
  EXPECT_RAISE(err::badParameter, FileStm(File::Open(path, kBXFileRead), 3));
}

TEST_P(FileSystems, CopyToEachOther) {
  // Far longer than one read of 100 bytes, so the comparison covers many pieces.
  TempPathName path = fileWith(std::string(100000, 'x'));
  BXFileSys other = fileSys == BXGetRamFileSys() ? BXGetDefaultFileSys() : BXGetRamFileSys();
  // The other file system cannot use this path directly, so it hands out one of its own that leads
  // to the same contents.
  PathName copy(BXFileSysAcquireFileSysPath(fileSys, path.Get(), other), other, true, true);
  EXPECT_EQ(contents(copy), std::string(100000, 'x'));
}

}  // namespace
