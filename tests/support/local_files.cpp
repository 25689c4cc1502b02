/* Local files: paths, folders, sharing, and replacing a file without ever losing it. */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "raises.h"
#include "support/atoms.h"
#include "support/files/error_codes.h"
#include "support/files/file.h"
#include "support/files/file_classes.h"
#include "support/files/new_file.h"
#include "support/memory.h"
#include "support/os/file.h"
#include "support/strings.h"
#include "support/text/text.h"
#include "tovk/tovk.h"

using namespace tovk;
namespace fs = std::filesystem;

namespace {

// Gives each test a new folder of its own and removes it afterwards with all that is in it, so
// tests can compare the complete list of names.
struct LocalFiles : testing::Test {
  fs::path folder;

  void SetUp() override {
    // mkdtemp writes the final name over the six X, so it needs a string that can be changed.
    std::string name = fs::temp_directory_path() / "filesXXXXXX";
    ASSERT_TRUE(mkdtemp(name.data()));
    // The folder for temporary files can itself lie behind a link. Paths are compared as text, so
    // links are resolved once here.
    folder = fs::canonical(name);
  }
  void TearDown() override { fs::remove_all(folder); }

  static PathName named(const fs::path& path) {
    return PathName(BXPathFromPlatformPath(path.c_str()), nullptr, false, true);
  }

  // The stream is a temporary object and closes at the end of its statement, so the text is in the
  // file before the path is returned. A file that is there already is emptied first.
  PathName make(const char* name, const std::string& text) {
    std::ofstream(folder / name) << text;
    return named(folder / name);
  }

  // A missing file also reads as an empty string, so tests that care look at names() too.
  std::string contents(const char* name) {
    std::ifstream in(folder / name);
    return {std::istreambuf_iterator<char>(in), {}};
  }

  // This follows links and gives the rights of the file behind them. If stat fails, the cleared
  // record makes the result 0.
  mode_t rights(const char* name) {
    struct stat facts = {};
    stat((folder / name).c_str(), &facts);
    return facts.st_mode & 07777;
  }

  /* Names in the folder. */
  std::set<std::string> names() {
    std::set<std::string> all;
    for (const auto& entry : fs::directory_iterator(folder)) all.insert(entry.path().filename());
    return all;
  }

  // Gives 0 if the file can be opened. The opened file is dropped at once, so the check itself
  // keeps no lock.
  static BXErrorCode openError(const PathName& path, uint16_t mode) {
    return attempt([&] { File::Open(path, mode); });
  }

  /* What saving does. */
  static BXErrorCode save(BXFileSys fileSys, const PathName& target, const std::string& text) {
    return attempt([&] {
      // The temporary file lies beside the target and on the same file system. If a later step
      // raises, the destructor of this object removes it.
      TempPathName path(fileSys, PathName(target.Get(), fileSys));
      File file = File::Open(path, kBXFileWrite | kBXFileCreate);
      BXFileWrite(file.Get(), text.data(), static_cast<int32_t>(text.size()));
      raiseIf(BXFileReplace(file.Get(), target.Get()));
      // After the replacement the temporary name is used up, so the destructor must not try to
      // remove it. This has to come after raiseIf, or a failed replacement would leave the file
      // behind.
      path->removed = true;
      raiseIf(file->Close());
    });
  }
};

/* ---- Paths ---- */

std::string take(char* text) {
  // Frees the text on return. The string to return is built before that happens, so the copy is
  // complete.
  Owned<char> owned(text);
  return text ? text : "(null)";
}

std::string textOf(const PathName& path) {
  return path ? take(BXFileSysDisplayStringFromPath(nullptr, path.Get())) : "(null)";
}

TEST_F(LocalFiles, PathsAreFull) {
  EXPECT_EQ(textOf(named("/a//b/./c/")), "/a/b/c");
  EXPECT_EQ(textOf(named("x.pdf")), fs::current_path() / "x.pdf");
  // This folder does not exist, so ".." can only be resolved in the text, by dropping the part in
  // front of it.
  EXPECT_EQ(textOf(named("/nowhere/a/../b")), "/nowhere/b");
  /* Behind a link, ".." is the folder that the system goes to. */
  fs::create_directories(folder / "far/inner");
  fs::create_directory_symlink(folder / "far/inner", folder / "link");
  // The link leads to far/inner, whose parent is far. Dropping "link/.." from the text would give
  // the wrong folder.
  EXPECT_EQ(textOf(named(folder / "link/../x")), folder / "far/x");

  auto parent = [](const char* path) {
    return textOf(PathName(BXFileSysAcquireParent(nullptr, named(path).Get()), nullptr, false, true));
  };
  EXPECT_EQ(parent("/a/b.pdf"), "/a");
  EXPECT_EQ(parent("/a"), "/");
  EXPECT_EQ(parent("/"), "(null)");
  auto joined = [](const char* folder, const char* name) {
    return textOf(PathName(BXFileSysCreatePathName(nullptr, atoms::FolderPathName, folder, name), nullptr,
                           false, true));
  };
  EXPECT_EQ(joined("/a/", "b"), "/a/b");
  // A slash at the start of the name does not make it a path from the root; it is still joined to
  // the folder.
  EXPECT_EQ(joined("/a", "/b"), "/a/b");
  // The joined path has more than 1200 characters, so a buffer of fixed size would cut it. Nothing
  // has to exist on disk for this.
  std::string deep = "/" + std::string(600, 'd') + "/" + std::string(600, 'e');
  EXPECT_EQ(joined(deep.c_str(), "b"), deep + "/b") << "whole, however long";
  EXPECT_RAISE(err::badParameter, BXFileSysCreatePathName(nullptr, atoms::Unix, "x", nullptr));
  // The slashes stay, while blanks, the signs with a meaning in URLs and each byte of a UTF-8
  // letter are escaped, so ä becomes two escapes.
  EXPECT_EQ(take(BXFileSysURLFromPath(nullptr, named("/My Files/a#1?%ä.pdf").Get())),
            "file:///My%20Files/a%231%3F%25%C3%A4.pdf");
}

TEST_F(LocalFiles, DocumentsNameFilesBesideThem) {
  struct Case {
    const char *path, *document, *text;
  };
  // Paths are told from the folder of the document, not from the document: from /a/c/y.pdf one
  // step up leads to /a. The name "..x" only begins with dots and is no step up. Without a
  // document the path stays full. Each text is then turned back into the path it came from.
  for (const Case& c : {Case{"/a/b/x.pdf", "/a/c/y.pdf", "../b/x.pdf"},
                        {"/a/b/x.pdf", "/a/b/z.pdf", "x.pdf"},
                        {"/a/sub/x.pdf", "/a/y.pdf", "sub/x.pdf"},
                        {"/a/x.pdf", "/a/x.pdf", "x.pdf"},
                        {"/a/..x/b", "/a/c", "..x/b"},
                        {"/a/b", nullptr, "/a/b"}}) {
    PathName document = c.document ? named(c.document) : PathName();
    EXPECT_EQ(take(BXFileSysDIPathFromPath(nullptr, named(c.path).Get(), document.Get())), c.text);
    PathName back(BXFileSysCreatePathName(nullptr, atoms::DIPath, c.text, document.Get()), nullptr, false,
                  true);
    EXPECT_EQ(textOf(back), c.path);
  }
  PathName document = make("doc.pdf", ""), other = make("other.pdf", "");
  // Unlike BXFileSysCreatePathName above, which accepts names of files that do not exist, this
  // call finds only what is there.
  auto find = [&](const char* text) {
    return textOf(PathName(BXFileSysPathFromDIPath(nullptr, text, document.Get()), nullptr, false, true));
  };
  EXPECT_EQ(find("other.pdf"), textOf(other));
  EXPECT_EQ(find("missing.pdf"), "(null)");
  // More steps up than there are folders end at the root.
  EXPECT_EQ(find("../../../../../../../.."), "/");
  EXPECT_EQ(find(""), "(null)");
}

std::string utf8(const TextHolder& text) {
  return take(static_cast<char*>(BXTextGetUnicodeCopy(text.get(), kBXTextUTF8)));
}

TEST_F(LocalFiles, NamesAreTextsWithoutLoss) {
  PathName path = make("\u043F\u0443\u0442\u044C \u4E2D.pdf", "");
  TextHolder text(BXTextNew());
  EXPECT_EQ(BXFileSysGetNameFromPathAsBXText(nullptr, path.Get(), text.get()), 0u);
  EXPECT_EQ(utf8(text), "\u043F\u0443\u0442\u044C \u4E2D.pdf");
  EXPECT_EQ(BXFileSysDisplayBXTextFromPath(nullptr, path.Get(), text.get()), 0u);
  EXPECT_EQ(utf8(text), textOf(path));
  EXPECT_EQ(BXFileSysDIPathFromPathEx(nullptr, path.Get(), path.Get(), text.get()), 0u);
  EXPECT_EQ(
      textOf(PathName(BXFileSysPathFromDIPathEx(nullptr, text.get(), path.Get()), nullptr, false, true)),
      textOf(path));
  // The name goes in as a text object here and the folder as plain bytes, and the result must be
  // the same path.
  PathName byText(
      BXFileSysCreatePathName(nullptr, atoms::FolderPathNameWithBXText, folder.c_str(), text.get()), nullptr,
      false, true);
  EXPECT_EQ(textOf(byText), textOf(path));

  PathName latin = make("caf\xE9.pdf", ""); /* a name that is no UTF-8 */
  // A text cannot carry this byte back without loss, so the call fails instead of giving a path
  // that leads elsewhere. The call with plain bytes below still works.
  EXPECT_EQ(BXFileSysDIPathFromPathEx(nullptr, latin.Get(), nullptr, text.get()), err::fileError);
  EXPECT_EQ(take(BXFileSysDIPathFromPath(nullptr, latin.Get(), latin.Get())), "caf\xE9.pdf");
  // A name that is only shown may be converted loosely, so here the same bytes are no error.
  EXPECT_EQ(BXFileSysGetNameFromPathAsBXText(nullptr, latin.Get(), text.get()), 0u);
  EXPECT_EQ(utf8(text), "café.pdf") << "shown as Latin letters";
  EXPECT_EQ(BXFileSysGetNameFromPathAsBXText(nullptr, path.Get(), nullptr), 3u);
}

TEST_F(LocalFiles, PathsComeInTheFormOfTheSystem) {
  PathName path = make("a", "");
  BXPlatformPath platform;
  EXPECT_EQ(BXFileSysAcquirePlatformPath(nullptr, path.Get(), atoms::Cstring, &platform), 0u);
  EXPECT_EQ(BXPlatformPathGetCstringPtr(platform), folder / "a");
  EXPECT_EQ(platform->type, atoms::Cstring);
  // A platform path that was acquired has to be released by the caller. After a failure there is
  // nothing to release, as the pointer is set to null.
  BXFileSysReleasePlatformPath(nullptr, platform);
  EXPECT_EQ(BXFileSysAcquirePlatformPath(nullptr, nullptr, atoms::Cstring, &platform), err::badParameter);
  EXPECT_EQ(platform, nullptr);

  File file = File::Open(path, kBXFileRead | kBXFileWrite | kBXFileCreate);
  // The flag for creating belongs to the opening and is not part of the mode that is reported.
  EXPECT_EQ(BXFileGetOpenMode(file.Get()), kBXFileRead | kBXFileWrite);
  EXPECT_EQ(take(BXFileGetURL(file.Get())), "file://" + (folder / "a").native());
  BXMDFile handle;
  BXFileSys fileSys;
  BXFile found;
  ASSERT_TRUE(BXFileGetMDFile(file.Get(), &handle, &fileSys));
  EXPECT_TRUE(BXFileFromMDFile(handle, fileSys, &found) && found == file.Get());
  // A handle means something only together with its file system, so the same handle is not found
  // under another one.
  EXPECT_FALSE(BXFileFromMDFile(handle, BXGetRamFileSys(), &found));
}

/* ---- Sharing ---- */

TEST_F(LocalFiles, ManyReadersOrOneWriter) {
  PathName path = make("a", "text");
  {
    // Both readers close at the end of this block. Only then can the writer below open the file.
    File reader = File::Open(path, kBXFileRead), second = File::Open(path, kBXFileRead);
    EXPECT_EQ(openError(path, kBXFileWrite), err::fileInUse);
    EXPECT_EQ(openError(path, kBXFileWrite | kBXFileCreate), err::fileInUse);
    EXPECT_EQ(contents("a"), "text") << "not emptied before it was ours";
  }
  // The writer stays open, so now even a reader is refused.
  File writer = File::Open(path, kBXFileWrite);
  EXPECT_EQ(openError(path, kBXFileRead), err::fileInUse);
}

TEST_F(LocalFiles, AThreadThatStopsLeavesNothingOpen) {
  PathName path = make("a", "text");
  // The thread initialises the library for itself and never closes its file. TOVKTerm has to do
  // that, or the file would still be in use when the main thread opens it for writing.
  std::thread([&] {
    TOVKInitRec record = {.size = sizeof record, .flags = kTOVKInitNoPlugIns};
    ASSERT_EQ(TOVKInit(&record), 0u);
    BXFile file;
    EXPECT_EQ(BXFileSysOpenFile(nullptr, named(folder / "a").Get(), kBXFileWrite, &file), 0u);
    TOVKTerm();
  }).join();
  EXPECT_EQ(openError(path, kBXFileWrite), 0u);
}

TEST_F(LocalFiles, ReopenOnlyTheSameFile) {
  PathName path = make("a", "text");
  File file = File::Open(path, kBXFileRead);
  // Reopening with more rights works while nobody else has the file open. The write behind the
  // four letters makes it "text!".
  EXPECT_EQ(BXFileReopen(file.Get(), kBXFileRead | kBXFileWrite), 0u);
  BXFileSetPos(file.Get(), 4);
  BXFileWrite(file.Get(), "!", 1);
  EXPECT_EQ(BXFileReopen(file.Get(), kBXFileRead), 0u);

  {
    File other = File::Open(path, kBXFileRead);
    EXPECT_EQ(BXFileReopen(file.Get(), kBXFileWrite), err::fileInUse);
  }
  // The name now belongs to another file. Reopening by name alone would switch to that one
  // unnoticed, so the call fails and the old file stays open.
  fs::remove(folder / "a");
  make("a", "of somebody else");
  EXPECT_EQ(BXFileReopen(file.Get(), kBXFileWrite), err::fileNotFound);
  char text[6] = "";
  // No position is set before this read, so it also shows that reopening went back to the start:
  // the write had left the position at 5.
  EXPECT_EQ(BXFileRead(file.Get(), text, 5), 5) << "still open as it was";
  EXPECT_STREQ(text, "text!");
}

TEST_F(LocalFiles, OldCallsRefuseLargeFiles) {
  PathName path = make("a", "");
  // Five GiB are more than 32 bits can count. Only the length is set, so on common file systems
  // this takes hardly any space.
  fs::resize_file(folder / "a", int64_t{5} << 30);
  BXFile file;
  EXPECT_EQ(BXFileSysOpenFile(nullptr, path.Get(), kBXFileRead, &file), err::fileTooBig);
  EXPECT_EQ(file, nullptr);
  // Opening for writing succeeds only if the refused call above has closed its file again.
  ASSERT_EQ(BXFileSysOpenFile64(nullptr, path.Get(), kBXFileWrite, &file), 0u) << "nothing was left open";
  BXFileSetPos64(file, int64_t{4} << 30);
  BXFileWrite(file, "x", 1);
  EXPECT_EQ(BXFileGetPos64(file), (int64_t{4} << 30) + 1);
  // The position is 4 GiB + 1. Cut to 32 bits it would be 1, so an error is raised instead.
  EXPECT_RAISE(err::fileTooBig, BXFileGetPos(file));
  EXPECT_RAISE(err::fileTooBig, BXFileGetEOF(file));
  EXPECT_TRUE(BXFileReadAheadAll(file)) << "which does nothing for it, and no harm";
  EXPECT_EQ(BXFileClose(file), 0u);
}

TEST_F(LocalFiles, OpenNothingThatCouldWaitOrNeverEnd) {
  EXPECT_EQ(openError(named("/dev/zero"), kBXFileRead), err::fileOpenFailed);
  // Opening a pipe for reading normally waits until somebody writes to it, which would hang the
  // program.
  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
  EXPECT_EQ(openError(named(folder / "pipe"), kBXFileRead), err::fileOpenFailed);
  EXPECT_EQ(openError(named(folder), kBXFileRead), err::fileOpenFailed);
  // A mode without reading or writing is refused as such, although the file does not exist either.
  EXPECT_EQ(openError(named(folder / "x"), 0), err::badParameter);
}

TEST_F(LocalFiles, TemporaryFilesArePrivate) {
  PathName target = make("target", "");
  // One lies in the folder of the target, so that it can take its place by renaming, the other in
  // the common folder for temporary files.
  TempPathName beside(nullptr, target), anywhere(nullptr);
  EXPECT_EQ(fs::path(textOf(beside)).parent_path(), folder);
  for (const PathName& path : {PathName(beside), PathName(anywhere)}) {
    struct stat facts;
    // The file exists as soon as the object does, so the name is taken. Only its owner may read or
    // write it.
    ASSERT_EQ(stat(textOf(path).c_str(), &facts), 0);
    EXPECT_EQ(facts.st_mode & 0777, 0600u);
  }

  for (const char* missing : {"missing", "no/such/folder"})
    EXPECT_FALSE(BXFileSysSetDefaultTempPath(nullptr, named(folder / missing).Get())) << missing;
  EXPECT_TRUE(BXFileSysSetDefaultTempPath(nullptr, named(folder).Get()));
  EXPECT_EQ(fs::path(textOf(TempPathName(nullptr))).parent_path(), folder);
  // The setting outlasts this test, but the folder does not. Null brings back the normal folder.
  EXPECT_TRUE(BXFileSysSetDefaultTempPath(nullptr, nullptr));
}

TEST_F(LocalFiles, TemporaryFilesNeedAFolderThatExists) {
  // This changes the environment of the whole process, so it is taken back at the end.
  setenv("TMPDIR", (folder / "gone").c_str(), 1);
  EXPECT_TRUE(TempPathName(nullptr));
  unsetenv("TMPDIR");
}

TEST_F(LocalFiles, AfterAForkEachProcessHasItsOwnTemporaryFile) {
  const File file =
      File::Open(TempPathName(nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate | kBXFileTemporary);
  BXFileWrite(file.Get(), "before", 6);
  const pid_t child = fork();
  if (child == 0) {
    char text[11] = "";
    // The child goes on where the parent stopped and must see "beforefork". If both shared one
    // open file, its writing would also lengthen the file of the parent.
    BXFileWrite(file.Get(), "fork", 4);
    BXFileSetPos(file.Get(), 0);
    BXFileRead(file.Get(), text, 10);
    // _exit ends the child at once, without destructors or the rest of the tests. Equal texts give
    // status 0.
    _exit(strcmp(text, "beforefork"));
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(BXFileGetEOF(file.Get()), 6) << "what the child wrote is its own";
}

TEST_F(LocalFiles, AForkedProcessNeitherKeepsNorEndsALock) {
  const PathName path = make("closed", "text"), other = make("open", "text");
  File closed = File::Open(path, kBXFileRead), open = File::Open(other, kBXFileRead);
  const pid_t child = fork();
  if (child == 0) {
    open->Close();
    // The child stops here but stays alive, so it keeps its copies of the descriptors while the
    // parent checks the locks.
    raise(SIGSTOP);
    _exit(0);
  }
  // WUNTRACED makes the call return when the child has stopped. Without it the parent would wait
  // for an end that does not come.
  waitpid(child, nullptr, WUNTRACED);
  closed->Close();
  EXPECT_EQ(openError(path, kBXFileWrite), 0u) << "the child still has a copy of the closed file";
  EXPECT_EQ(openError(other, kBXFileWrite), err::fileInUse) << "only the child has closed it";
  // A stopped process cannot act on other signals until it continues, but SIGKILL ends it right
  // away.
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
}

TEST_F(LocalFiles, WithoutStandardStreamsNothingIsPrintedIntoAFile) {
  const pid_t child = fork();
  if (child == 0) {
    // The system gives out the lowest free number, so the next file opened would become 0, 1 or 2,
    // and whatever is printed would end up in it.
    for (int stream : {0, 1, 2}) close(stream);
    const File file =
        File::Open(TempPathName(nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate | kBXFileTemporary);
    BXFileWrite(file.Get(), "data", 4);
    ssize_t printed = 0;
    for (int stream : {0, 1, 2}) printed += write(stream, "noise", 5);
    // Each of the three writes must fail with -1, which adds up to -3. That shows that no file has
    // taken these numbers, and the length of 4 shows that no noise got in.
    _exit(printed == -3 && BXFileGetEOF(file.Get()) == 4 ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

/* ---- Saving ---- */

TEST_F(LocalFiles, ANewFileTakesOverRightsAndLinks) {
  PathName target = make("target", "old");
  chmod((folder / "target").c_str(), 0640);
  fs::create_symlink("target", folder / "link");
  // The save goes through the link: the file behind it is replaced and keeps its rights, and the
  // link stays a link.
  EXPECT_EQ(save(nullptr, named(folder / "link"), "new"), 0u);
  EXPECT_EQ(contents("target"), "new");
  EXPECT_EQ(rights("target"), 0640u);
  EXPECT_TRUE(fs::is_symlink(folder / "link"));
  // Two links in a row lead to a file that does not exist yet. It has to be made at the end of the
  // chain, not in place of a link.
  fs::create_symlink("link2", folder / "link1");
  fs::create_symlink("later", folder / "link2");
  EXPECT_EQ(save(nullptr, named(folder / "link1"), "new"), 0u);
  EXPECT_EQ(contents("later"), "new");

  // A new file gets the usual rights, 0666 without 027, which is 0640, and not the 0600 of a
  // temporary file. The mask counts for the whole process and is put back before the checks.
  mode_t mask = umask(027);
  EXPECT_EQ(save(nullptr, named(folder / "fresh"), "new"), 0u);
  umask(mask);
  EXPECT_EQ(contents("fresh"), "new");
  EXPECT_EQ(rights("fresh"), 0640u);
  EXPECT_EQ(names(), (std::set<std::string>{"target", "link", "link1", "link2", "later", "fresh"}));
}

TEST_F(LocalFiles, AFileThatIsNotOursStaysAsItIs) {
  PathName target = make("target", "old");
  {
    File writer = File::Open(target, kBXFileWrite);
    EXPECT_EQ(save(nullptr, target, "new"), err::fileInUse);
  }
  chmod((folder / "target").c_str(), 0444);
  EXPECT_EQ(save(nullptr, target, "new"), err::fileReadOnly);
  EXPECT_EQ(openError(target, kBXFileWrite), err::fileReadOnly);
  // A folder cannot be replaced by a file. The list of names below also shows that none of the
  // failed saves left its temporary file.
  fs::create_directory(folder / "inner");
  EXPECT_EQ(save(nullptr, named(folder / "inner"), "new"), err::fileOpenFailed);
  EXPECT_EQ(contents("target"), "old");
  EXPECT_EQ(names(), (std::set<std::string>{"target", "inner"}));
}

/* Threads add to a number in a file, as programs do that save the same document at the same time. */
TEST_F(LocalFiles, OfSeveralReplacementsAtOnceOneSucceeds) {
  const PathName target = make("target", "0");
  std::atomic<int> successes = 0;
  std::vector<std::thread> threads;
  // Each of four threads tries a hundred times to read the number, add one and replace the file.
  // Only a replacement of the very file that was read may succeed.
  for (int n = 0; n < 4; ++n)
    threads.emplace_back([&] {
      TOVKInitRec record = {.size = sizeof record, .flags = kTOVKInitNoPlugIns};
      ASSERT_EQ(TOVKInit(&record), 0u);
      for (int tries = 0; tries < 100; ++tries) {
        BXExceptionFrameGuard guard;
        const PathName path = named(folder / "target");
        const File old = File::Open(path, kBXFileRead);
        // The number is at most 400, so the cleared bytes behind the digits end the string for
        // atoi.
        char digits[8] = {};
        BXFileRead(old.Get(), digits, sizeof digits);
        const std::string next = std::to_string(std::atoi(digits) + 1);
        NewFile file(path);
        BXFileWrite(file.Get(), next.data(), static_cast<int32_t>(next.size()));
        // If another thread was faster, the file under this name is no longer the one in old, and
        // the result is fileChanged. Otherwise two threads could both turn 5 into 6.
        const BXErrorCode code = attempt([&] { file.TakePlace(old.Get()); });
        successes += code == 0;
        EXPECT_TRUE(code == 0 || code == err::fileChanged) << code;
      }
      TOVKTerm();
    });
  for (std::thread& thread : threads) thread.join();
  // Each success must have added exactly one. A lost update would leave the number in the file
  // smaller than the count.
  EXPECT_EQ(contents("target"), std::to_string(successes));
  EXPECT_EQ(names(), std::set<std::string>{"target"});
}

/* The folder of a container's mounted file, say. Root could change any, so it becomes somebody else. */
TEST_F(LocalFiles, AWritableFileIsSavedInAFolderThatIsNot) {
  constexpr uid_t nobody = 65534;
  // The old text is longer than the new one, so leftovers would show if the file were written over
  // without being shortened.
  const PathName target = make("target", "an old and longer text");
  chmod((folder / "target").c_str(), 0666);
  // In a folder without write permission no file can be made or renamed, so the new contents have
  // to go into the existing file.
  chmod(folder.c_str(), 0555);
  const uid_t self = geteuid();
  ASSERT_EQ(seteuid(self == 0 ? nobody : self), 0);
  // Errors are caught and only kept here, so that the test surely gets its rights back before
  // anything is checked.
  const BXErrorCode saved = attempt([&] {
    NewFile file(target);
    BXFileWrite(file.Get(), "new", 3);
    file.TakePlace();
  });
  // This file does not exist and the folder allows no new one, so there is no way to save it.
  const BXErrorCode made = attempt([&] { NewFile(named(folder / "other")).TakePlace(); });
  ASSERT_EQ(seteuid(self), 0);
  // The folder must be writable again, or TearDown could not remove what is in it.
  chmod(folder.c_str(), 0755);
  EXPECT_EQ(saved, 0u);
  EXPECT_NE(made, 0u);
  EXPECT_EQ(contents("target"), "new");
  EXPECT_EQ(names(), std::set<std::string>{"target"});
}

/* So a program that is killed while it saves leaves nothing behind. */
TEST_F(LocalFiles, ANewFileHasNoNameUntilItIsComplete) {
  os::Descriptor probe;
  // A result other than 0 means that the folder cannot hold a file without a name, and then there
  // is nothing to test.
  if (os::createUnnamed(folder.c_str(), probe)) GTEST_SKIP() << "not on this file system";
  const PathName target = make("target", "old");
  chmod((folder / "target").c_str(), 0640);
  {
    // This one is dropped without TakePlace, so its half-written contents must vanish and the
    // target must stay as it was.
    NewFile abandoned(target);
    BXFileWrite(abandoned.Get(), "half", 4);
  }
  NewFile file(target);
  BXFileWrite(file.Get(), "new", 3);
  // The new file is written but not in place yet: the folder shows only the target, with its old
  // contents.
  EXPECT_EQ(names(), std::set<std::string>{"target"});
  EXPECT_EQ(contents("target"), "old");
  file.TakePlace();
  EXPECT_EQ(names(), std::set<std::string>{"target"});
  EXPECT_EQ(contents("target"), "new");
  // The rights come from the file that was replaced, which was set to 0640 above.
  EXPECT_EQ(rights("target"), mode_t{0640});

  const std::string name = folder / "copy";
  std::ofstream(name) << "taken";
  // Giving a name to a file never pushes out another one. A name that is taken is reported as
  // EEXIST.
  EXPECT_EQ(os::giveName(probe, name.c_str()), EEXIST);
}

/* A client's file system: the machine's, but one of its procedures fails. */
BXErrorCode fail(BXMDFile) { return err::diskFull; }

TEST_F(LocalFiles, AFailedSaveLeavesTheOldFile) {
  // Each fault spoils one procedure in a copy of the default file system and names the error that
  // saving must then report.
  struct Fault {
    const char* what;
    void (*put)(BXFileSysRec& record);
    BXErrorCode code;
  };
  const Fault faults[] = {
      {"a write fails",
       [](BXFileSysRec& r) {
         r.write = [](const void*, int32_t, int32_t, BXMDFile, BXErrorCode* error) {
           *error = err::diskFull;
           return -1;
         };
       },
       err::diskFull},
      {"a write comes short",
       [](BXFileSysRec& r) {
         r.write = [](const void* data, int32_t, int32_t count, BXMDFile handle, BXErrorCode* error) {
           // This writes one byte less than asked and reports no error, so the loss shows only in
           // the count that is returned.
           return BXGetDefaultFileSys()->write(data, 1, count - 1, handle, error);
         };
       },
       err::fileWrite},
      {"the disk fails", [](BXFileSysRec& r) { r.hardFlush = fail; }, err::diskFull},
      {"replacing fails",
       [](BXFileSysRec& r) {
         r.replace = [](BXMDFile, BXPathName, BXPathName) -> BXErrorCode { return err::fileBusy; };
       },
       err::fileBusy},
      {"the new file cannot be renamed",
       [](BXFileSysRec& r) {
         // Without a replace procedure, saving has to manage with renaming.
         r.replace = nullptr;
         r.rename = [](BXMDFile* handle, BXPathName from, BXPathName to) -> BXErrorCode {
           static int calls;
           // The first renaming goes through and the second fails. Later ones work again, so
           // whatever was moved before the failure can be put back. The lambda has no captures, so
           // the count is static and lasts beyond the call.
           return ++calls == 2 ? err::fileBusy : BXGetDefaultFileSys()->rename(handle, from, to);
         };
       },
       err::fileBusy},
  };
  PathName target = make("target", "old");
  for (const Fault& fault : faults) {
    static BXFileSysRec record;
    // The record is filled anew each time, so the fault of the turn before is gone.
    record = *BXGetDefaultFileSys();
    fault.put(record);
    // After each fault three things must hold: the right error is reported, the old contents are
    // there, and no other file is left in the folder.
    EXPECT_EQ(save(&record, target, "new"), fault.code) << fault.what;
    EXPECT_EQ(contents("target"), "old") << fault.what;
    EXPECT_EQ(names(), std::set<std::string>{"target"}) << fault.what;
  }

  static BXFileSysRec plain;
  plain = *BXGetDefaultFileSys();
  // The same way of renaming is taken here, but with nothing failing, so the new text must arrive.
  plain.replace = nullptr;
  EXPECT_EQ(save(&plain, target, "new"), 0u);
  EXPECT_EQ(contents("target"), "new");
  EXPECT_EQ(names(), std::set<std::string>{"target"});
}

TEST_F(LocalFiles, AFailedCloseIsReportedOnce) {
  static BXFileSysRec record;
  record = *BXGetDefaultFileSys();
  record.close = [](BXMDFile handle) {
    // The file is really closed before the error is reported, so no descriptor stays open.
    BXGetDefaultFileSys()->close(handle);
    return err::diskFull;
  };
  File file = File::Open(PathName(make("a", "").Get(), &record), kBXFileWrite);
  EXPECT_EQ(file->Close(), err::diskFull);
  // The failed close still counts as closing. Asking again gives 0 and does not call the procedure
  // on a handle that is gone.
  EXPECT_EQ(file->Close(), 0u);
}

/* ---- Folders ---- */

TEST_F(LocalFiles, FoldersListTheirItems) {
  PathName here = named(folder);
  // An empty folder gives no iterator, the same as the end of a list, whereas a missing folder or
  // a plain file raises an error.
  EXPECT_EQ(BXFileSysFirstFolderItem(nullptr, here.Get(), nullptr, nullptr), nullptr);
  make("a", "12345");
  make(".b", "");
  fs::create_directory(folder / "c");

  std::map<std::string, std::tuple<int, int, uint32_t>> items;
  BXFileSysItemPropsRec properties = {.size = sizeof properties};
  BXPathName item;
  BXFolderIterator iterator = BXFileSysFirstFolderItem(nullptr, here.Get(), &properties, &item);
  ASSERT_TRUE(iterator);
  // The first call has already delivered an item, so it is used before asking for the next. The
  // results go into a map because folders are listed in no fixed order.
  do {
    PathName path(item, nullptr, false, true);
    // The path of the folder is cut off, so the keys begin with a slash.
    items[textOf(path).substr(folder.native().size())] = {properties.type, properties.isHidden,
                                                          properties.fileSize};
    EXPECT_TRUE(properties.modDateKnown);
  } while (BXFileSysNextFolderItem(nullptr, iterator, &properties, &item));
  BXFileSysDestroyFolderIterator(nullptr, iterator);
  // The numbers are the type, 0 for a file and 1 for a folder, whether it is hidden, and the size.
  // The dot at the start hides ".b".
  EXPECT_EQ(items, (decltype(items){{"/a", {0, 0, 5}}, {"/.b", {0, 1, 0}}, {"/c", {1, 0, 0}}}));

  EXPECT_RAISE(err::notAFolder,
               BXFileSysFirstFolderItem(nullptr, named(folder / "a").Get(), nullptr, nullptr));
  EXPECT_RAISE(err::fileNotFound,
               BXFileSysFirstFolderItem(nullptr, named(folder / "x").Get(), nullptr, nullptr));
}

TEST_F(LocalFiles, PropertiesFillOnlyTheirRecord) {
  PathName path = make("a", "12345");
  BXFileSysItemPropsRec properties;
  // The pattern shows which fields were written: those that the call must leave alone still hold
  // it afterwards.
  memset(&properties, 0x55, sizeof properties);
  // The caller tells the size of its record, and only fields that lie wholly inside may be filled.
  // This is how records of different lengths can be passed.
  properties.size = offsetof(BXFileSysItemPropsRec, isHidden) + 1; /* half a field is none */
  EXPECT_EQ(BXFileSysGetItemProps(nullptr, path.Get(), &properties), 0u);
  EXPECT_EQ(properties.isThere, 1);
  EXPECT_EQ(properties.type, 0);
  EXPECT_EQ(properties.isReadOnly, 0x5555);

  properties.size = sizeof properties;
  // The time lies a quarter of a second before a full minute, so it must be counted as second 59
  // and 750 milliseconds. Cutting toward zero would go wrong with negative times.
  fs::last_write_time(folder / "a", fs::file_time_type(std::chrono::milliseconds(-250)));
  EXPECT_EQ(BXFileSysGetItemProps(nullptr, path.Get(), &properties), 0u);
  EXPECT_EQ(properties.modDate.second, 59);
  EXPECT_EQ(properties.modDate.millisecond, 750);
  // Asking about a missing item is no error; the record itself says that it is not there.
  EXPECT_EQ(BXFileSysGetItemProps(nullptr, named(folder / "x").Get(), &properties), 0u);
  EXPECT_EQ(properties.isThere, 0);
  EXPECT_EQ(properties.type, -1);
  // A record larger than the known one is refused, as its further fields could not be filled.
  properties.size = sizeof properties + 1;
  EXPECT_EQ(BXFileSysGetItemProps(nullptr, path.Get(), &properties), err::badParameter);
}

TEST_F(LocalFiles, PropertiesFitInACabinet) {
  PathName path = make("a", "12345");
  std::unique_ptr<BXCabRec, void (*)(BXCab)> cab(BXCabNew(), BXCabDestroy);
  EXPECT_EQ(BXFileSysGetItemPropsAsCab(nullptr, path.Get(), cab.get()), 0u);
  // The second record starts as a copy of the first, so that memcmp, which compares every byte,
  // finds no difference in anything left unfilled.
  BXFileSysItemPropsRec direct = {.size = sizeof direct}, back = direct;
  EXPECT_EQ(BXFileSysGetItemProps(nullptr, path.Get(), &direct), 0u);
  direct.creationDate.millisecond = direct.modDate.millisecond = 0; /* dates in PDF documents know none */
  EXPECT_EQ(BXFileSysConvertCabToItemProps(&back, cab.get()), 0u);
  EXPECT_EQ(memcmp(&direct, &back, sizeof direct), 0);

  /* A cabinet with entries is asked for these. */
  BXCabMakeEmpty(cab.get());
  // The empty entries are a list of wishes. The size is filled in, while "color" is no property of
  // a file and disappears, so one entry remains.
  BXCabPutNull(cab.get(), "fileSize");
  BXCabPutNull(cab.get(), "color");
  direct.modDateKnown = false;
  EXPECT_EQ(BXFileSysConvertItemPropsToCab(cab.get(), &direct), 0u);
  EXPECT_EQ(BXCabNumEntries(cab.get()), 1);
  EXPECT_EQ(BXCabGetUns(cab.get(), "fileSize", 0), 5u);

  // An entry of the right name must also hold a date. Neither other text nor a value of another
  // type is accepted.
  BXCabPutString(cab.get(), "modDate", BXstrdupOrRaise("yesterday"));
  EXPECT_EQ(BXFileSysConvertCabToItemProps(&back, cab.get()), err::badParameter);
  BXCabPutBool(cab.get(), "modDate", true);
  EXPECT_EQ(BXFileSysConvertCabToItemProps(&back, cab.get()), err::badParameter);
}

TEST_F(LocalFiles, FoldersAreMadeWithTheirParents) {
  PathName inner = named(folder / "a/b/c");
  // Without the last argument only the folder itself may be made, so a missing parent is an error.
  EXPECT_EQ(BXFileSysCreateFolder(nullptr, inner.Get(), false), err::fileNotFound);
  EXPECT_EQ(BXFileSysCreateFolder(nullptr, inner.Get(), true), 0u);
  EXPECT_EQ(BXFileSysCreateFolder(nullptr, inner.Get(), false), 0u) << "it is there";
  // The folder still holds b, and only empty folders are removed.
  EXPECT_EQ(BXFileSysRemoveFolder(nullptr, named(folder / "a").Get()), err::fileBusy);
  EXPECT_EQ(BXFileSysRemoveFolder(nullptr, inner.Get()), 0u);
  EXPECT_EQ(BXFileSysRemoveFolder(nullptr, make("file", "").Get()), err::notAFolder);
  // A plain file stands where a parent should be, and even making parents cannot get past it.
  EXPECT_EQ(BXFileSysCreateFolder(nullptr, named(folder / "file/x").Get(), true), err::fileNotFound);
  // This path is far longer than the system allows. The call has to fail before it makes the first
  // folder, so no "y" may appear in the list below.
  std::string endless = folder / "y";
  for (int i = 0; i < 100000; ++i) endless += "/y";
  EXPECT_EQ(BXFileSysCreateFolder(nullptr, named(endless).Get(), true), err::fileError);
  EXPECT_EQ(names(), (std::set<std::string>{"a", "file"})) << "no part of it was made";
}

}  // namespace
