/* Whatever fails on the way, the old file is whole, the document is as before, and the error is reported. */
#include "save/error_codes.h"
#include "save_test.h"
#include "support/files/error_codes.h"

using namespace tovk;

namespace {

/* The machine's file system, one of whose operations fails. */
struct Flaky {
  static inline BXFileSysRec real;
  static inline int untilFailure; /* -1: never */

  static bool fails() { return untilFailure >= 0 && untilFailure-- == 0; }

  static BXFileSys make() {
    static BXFileSysRec record;
    record = real = *BXGetDefaultFileSys();
    record.write = [](const void* buffer, int32_t size, int32_t count, BXMDFile handle, BXErrorCode* error) {
      if (!fails()) return real.write(buffer, size, count, handle, error);
      /* A full disk takes some of it. */
      int32_t done = real.write(buffer, size, count / 2, handle, error);
      *error = err::diskFull;
      return done;
    };
    record.hardFlush = [](BXMDFile handle) { return fails() ? err::fileIO : real.hardFlush(handle); };
    record.replace = [](BXMDFile handle, BXPathName path, BXPathName target) {
      return fails() ? err::fileIO : real.replace(handle, path, target);
    };
    record.reopen = [](BXMDFile handle, uint16_t mode, BXErrorCode* error) -> BXMDFile {
      if (!(mode & kBXFileWrite) || !fails()) return real.reopen(handle, mode, error);
      *error = err::fileIO;
      return nullptr;
    };
    return &record;
  }
};

TEST(SaveFailure, LeavesTheFileAndTheDocument) {
  Folder folder;
  std::string path = folder / "file.pdf";
  {
    OpenDoc doc(newSample(60));
    save(doc, path, kPDSaveFull, kPDSaveCompressAll);
  }
  BXFileSys fileSys = Flaky::make();
  struct {
    uint32_t flags, compression;
  } const kinds[] = {{0, 0}, {kPDSaveFull, 0}, {kPDSaveFull, kPDSaveCompressAll}};
  for (auto kind : kinds) {
    SCOPED_TRACE(testing::Message() << "flags " << kind.flags << ", compression " << kind.compression);
    Flaky::untilFailure = -1;
    OpenDoc doc(path, nullptr, fileSys);
    changeSample(doc, 0, kind.compression ? "compressed" : kind.flags ? "full" : "update");
    const std::string bytes = bytesOf(path), contents = describe(doc.kel());
    int operation = 0;
    for (BXErrorCode code = 1; code; ++operation) {
      ASSERT_LT(operation, 200);
      Flaky::untilFailure = operation;
      code = attempt([&] { save(doc, "", kind.flags, kind.compression); });
      bool failed = Flaky::untilFailure < 0;
      Flaky::untilFailure = -1;
      EXPECT_EQ(code != 0, failed) << "operation " << operation;
      if (!code) break;
      EXPECT_EQ(bytesOf(path), bytes) << "operation " << operation;
      EXPECT_EQ(describe(doc.kel()), contents) << "operation " << operation;
      EXPECT_TRUE(PDDocGetFlags(doc) & kPDDocModified);
      EXPECT_EQ(folder.files(), 1u);
    }
    EXPECT_GE(operation, 3);
    EXPECT_EQ(describe(OpenDoc(path).kel()), contents);
  }
}

TEST(SaveFailure, ACancelledSaveLeavesTheTarget) {
  Folder folder;
  std::string target = folder / "target.pdf";
  writeBytes(target, "something else");
  OpenDoc doc(newSample());
  Path path(target);
  PDDocSaveParamsRec params = {};
  params.size = sizeof params;
  params.flags = kPDSaveFull;
  params.path = path;
  static int left;
  left = 12;
  params.cancel = [](void*) -> BXBool { return --left < 0; };
  EXPECT_RAISE(err::saveCancelled, PDDocSaveWithParams(doc, &params));
  EXPECT_EQ(bytesOf(target), "something else");
  EXPECT_EQ(folder.files(), 1u);
  params.size = offsetof(PDDocSaveParamsRec, optimizations);
  EXPECT_RAISE(err::badParameter, PDDocSaveWithParams(doc, &params));
}

TEST(SaveFailure, AListenerCannotSaveAgain) {
  Folder folder;
  OpenDoc doc(newSample());
  static BXErrorCode answer;
  static std::string target;
  answer = 0;
  target = folder / "file.pdf";
  auto listener = [](PDDoc saved, void*) { answer = attempt([&] { save(saved, target); }); };
  void (*procedure)(PDDoc, void*) = listener;
  BWExtensionMgrRegisterNotification(32, nullptr, reinterpret_cast<BXProcedure>(procedure), nullptr);
  save(doc, target);
  BWExtensionMgrUnregisterNotification(32, nullptr, reinterpret_cast<BXProcedure>(procedure), nullptr);
  EXPECT_EQ(answer, err::badParameter);
}

}  // namespace
