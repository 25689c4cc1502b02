/* Whatever fails on the way, the old file is whole, the document is as before, and the error is reported. */
#include "document/pages/page_tree.h"
#include "save/error_codes.h"
#include "save_test.h"
#include "support/files/error_codes.h"

using namespace tovk;

namespace {

/* The machine's file system, one of whose operations fails. */
struct Flaky {
  // Filled by make with the default operations, to which the replacements pass on. The state is
  // static because they are plain function pointers.
  static inline BXFileSysRec real;
  static inline int untilFailure = -1;            /* -1: never */
  static inline bool lost;                        /* something that was to be written */
  static inline std::set<BXMDFile> written, open; /* ever, and now, for writing */

  static bool fails(bool loses = true) {
    // The counter is the number of calls that still succeed. With 2, two calls pass and the third
    // finds 0, fails and leaves -1, which switches the failures off again. So one setting gives
    // one failure, and a negative counter afterwards tells failEverywhere that it happened.
    if (untilFailure < 0 || untilFailure-- > 0) return false;
    lost = loses;
    return true;
  }

  static BXFileSys make(bool simple) {
    static BXFileSysRec record;
    record = real = *BXGetDefaultFileSys();
    record.open64 = [](BXPathName path, uint16_t mode, BXMDFile* handle) {
      BXErrorCode code = real.open64(path, mode, handle);
      if (!code && mode & kBXFileWrite) {
        written.insert(*handle);
        open.insert(*handle);
      }
      return code;
    };
    record.close = [](BXMDFile handle) {
      BXErrorCode code = real.close(handle);
      written.erase(handle);
      // The real close has run by now, so the handle is gone even when a failure is made up. A
      // handle that was open for reading is not in the set and does not use up the counter.
      return open.erase(handle) && fails() ? err::fileIO : code;
    };
    record.write = [](const void* buffer, int32_t size, int32_t count, BXMDFile handle, BXErrorCode* error) {
      if (!fails()) return real.write(buffer, size, count, handle, error);
      /* A full disk takes some of it. */
      int32_t done = real.write(buffer, size, count / 2, handle, error);
      *error = err::diskFull;
      return done;
    };
    record.read = [](void* buffer, int32_t size, int32_t count, BXMDFile handle, BXErrorCode* error) {
      // The set is asked first, so that reads of files that were not opened for writing do not
      // move the counter. A failed read takes nothing from what was written, hence false: the save
      // may get over it and still succeed.
      if (!written.count(handle) || !fails(false)) return real.read(buffer, size, count, handle, error);
      *error = err::fileIO;
      return 0;
    };
    record.setPos64 = [](BXMDFile handle, int64_t position) {
      return written.count(handle) && fails(false) ? err::fileIO : real.setPos64(handle, position);
    };
    record.hardFlush = [](BXMDFile handle) { return fails() ? err::fileIO : real.hardFlush(handle); };
    record.replace = [](BXMDFile handle, BXPathName path, BXPathName target) {
      if (fails()) return err::fileIO;
      open.erase(handle);
      return real.replace(handle, path, target);
    };
    record.reopen = [](BXMDFile handle, uint16_t mode, BXErrorCode* error) -> BXMDFile {
      if (fails()) {
        *error = err::fileIO;
        return nullptr;
      }
      if (mode & kBXFileWrite) {
        written.insert(handle);
        open.insert(handle);
      } else {
        open.erase(handle);
      }
      return real.reopen(handle, mode, error);
    };
    if (simple) { /* like one that a client brings, and which raises its errors */
      record.rename = [](BXMDFile* handle, BXPathName from, BXPathName to) {
        if (fails()) BXRaise(err::fileIO);
        return real.rename(handle, from, to);
      };
      record.replace = nullptr;
      record.reopen = nullptr;
    }
    return &record;
  }
};

struct Kind {
  uint32_t flags, compression;
  bool simple;
};

// Saves again and again, with the failure one counted operation later each round, until a save
// ends before the counter runs out. If saves make 9 counted calls, the rounds 0 to 8 fail and
// round 9 leaves the counter at 0, not below it, which ends the loop.
void failEverywhere(const std::string& path, Kind kind) {
  BXFileSys fileSys = Flaky::make(kind.simple);
  OpenDoc doc(path, nullptr, fileSys);
  save(doc, "", kind.flags, kind.compression); /* which may put the pages in order */
  int operation = 0;
  for (bool failed = true; failed; ++operation) {
    SCOPED_TRACE(testing::Message() << "operation " << operation);
    ASSERT_LT(operation, 300);
    // Gives the save something new to write in each round. The sample has 12 pages, hence the
    // remainder.
    changeSample(doc, operation % 12, ("change " + std::to_string(operation)).c_str());
    const std::string bytes = bytesOf(path), contents = describe(doc.kel());
    Flaky::lost = false;
    Flaky::untilFailure = operation;
    BXErrorCode code = attempt([&] { save(doc, "", kind.flags, kind.compression); });
    // Has to be read before the counter is reset, as -1 would look like a failure that happened.
    // The reset in turn comes before the checks, so that they run on a file system that works.
    failed = Flaky::untilFailure < 0;
    Flaky::untilFailure = -1;
    EXPECT_EQ(describe(doc.kel()), contents);
    if (code) {
      EXPECT_TRUE(failed);
      EXPECT_EQ(bytesOf(path), bytes);
      EXPECT_TRUE(PDDocGetFlags(doc) & kPDDocModified);
    } else {
      // A save may report success despite a failure, provided that nothing to be written was lost;
      // the file then has to hold the changes.
      EXPECT_FALSE(Flaky::lost);
      EXPECT_EQ(describe(OpenDoc(path).kel()), contents);
    }
  }
  // The loop has counted the rounds, the last of which had no failure, so at least four different
  // operations were made to fail.
  EXPECT_GE(operation, 5);
}

TEST(SaveFailure, LeavesTheFileAndTheDocument) {
  for (bool simple : {false, true}) {
    for (Kind kind :
         {Kind{0, 0, simple}, {kPDSaveFull, kPDSaveCompressAll, simple}, {kPDSaveLinearized, 0, simple}}) {
      SCOPED_TRACE(testing::Message() << "flags " << kind.flags << ", compression " << kind.compression
                                      << ", simple " << simple);
      Folder folder;
      std::string path = folder / "file.pdf";
      {
        OpenDoc doc(newSample(12));
        save(doc, path, kPDSaveFull, kPDSaveCompressAll);
      }
      failEverywhere(path, kind);
      EXPECT_EQ(folder.files(), 1u);
    }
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
  // The first 12 questions are answered with no and the 13th with yes, so the save is under way
  // when it stops.
  params.cancel = [](void*) -> BXBool { return --left < 0; };
  EXPECT_RAISE(err::saveCancelled, PDDocSaveWithParams(doc, &params));
  EXPECT_EQ(bytesOf(target), "something else");
  EXPECT_EQ(folder.files(), 1u);
  // A size that ends before optimizations must be refused as such. The cancel procedure would by
  // now answer yes, and hearing it first would give saveCancelled.
  params.size = offsetof(PDDocSaveParamsRec, optimizations);
  EXPECT_RAISE(err::badParameter, PDDocSaveWithParams(doc, &params));
}

/* PDDocSync refuses a document with unsaved changes. */
TEST(SaveFailure, DoesNotCountAsAChange) {
  const Folder folder;
  const std::string path = folder / "file.pdf", update = folder / "update";
  save(OpenDoc(newSample()), path);
  for (const bool isUpdated : {false, true}) {
    const OpenDoc doc(openWithUpdate(path, update));
    PDDocSaveParamsRec params = {};
    params.size = sizeof params;
    params.cancel = [](void*) -> BXBool { return true; };
    for (const uint32_t flags : {0u, uint32_t{kPDSaveFull}, uint32_t{kPDSaveLinearized}}) {
      SCOPED_TRACE(flags);
      params.flags = flags;
      EXPECT_NE(attempt([&] { PDDocSaveWithParams(doc, &params); }), 0u);
      // The second round opens the file together with the update that the first one saved, and
      // such a document counts as modified from the start. PDDocSync accepts it all the same, so
      // it does not go by this flag alone.
      EXPECT_EQ((PDDocGetFlags(doc) & kPDDocModified) != 0, isUpdated);
      PDDocSync(doc);
    }
    for (const uint32_t flags : {uint32_t{kPDSaveFull}, uint32_t{kPDSaveLinearized}}) {
      save(doc, folder / "copy.pdf", flags);
      PDDocSync(doc);
    }
    changeSample(doc, 0, "changed");
    // A copy elsewhere does not store the change for this document, so PDDocSync still refuses.
    // The save after it writes the update that the second round needs.
    save(doc, folder / "copy.pdf");
    EXPECT_RAISE(err::badParameter, PDDocSync(doc));
    save(doc, "", kPDSaveUpdateFile);
  }
}

/* A client that goes on working in its cancel procedure must not get a file with half of its changes. */
TEST(SaveFailure, TheDocumentDoesNotChangeMeanwhile) {
  struct Edit {
    PDDoc doc;
    int calls, kind;
    BXErrorCode refused;
  };
  const BXCancelProc change = [](void* data) -> BXBool {
    auto& edit = *static_cast<Edit*>(data);
    // Acts at one question: with 4, the counter reaches 0 at the fourth call, and later calls make
    // it negative, which also returns here. If the save asks less often, it stays above 0.
    if (--edit.calls) return false;
    edit.refused = attempt([&] {
      if (edit.kind == 0)
        PDPageRelease(PDDocCreatePage(edit.doc, 0, {0, 99 << 16, 99 << 16, 0}));
      else if (edit.kind == 1)
        PDDocDeletePages(edit.doc, 0, 0, nullptr, nullptr);
      else if (edit.kind == 2)
        changeSample(edit.doc, 0, "meanwhile");
      else /* as reading may do */
        KelDocSetDirty(edit.doc->kel, true);
    });
    return false;
  };
  for (uint32_t flags : {0u, uint32_t{kPDSaveFull}, uint32_t{kPDSaveLinearized}}) {
    for (int kind = 0; kind < 4; ++kind) {
      for (int calls : {1, 4, 15}) {
        SCOPED_TRACE(testing::Message() << "flags " << flags << ", kind " << kind << ", calls " << calls);
        const Folder folder;
        const std::string path = folder / "file.pdf";
        const OpenDoc doc(newSample(6));
        save(doc, path, kPDSaveFull | kPDSaveAdopt, kPDSaveCompressAll);
        for (int page = 0; page < 6; ++page) changeSample(doc, page, "changed");
        const std::string bytes = bytesOf(path);
        Edit edit = {doc, calls, kind, 0};
        PDDocSaveParamsRec params = {};
        params.size = sizeof params;
        params.flags = flags;
        params.cancel = change;
        params.cancelData = &edit;
        const BXErrorCode code = attempt([&] { PDDocSaveWithParams(doc, &params); });
        if (code) {
          EXPECT_LT(kind, 3);
          EXPECT_EQ(code, err::objectRefuses);
          EXPECT_TRUE(bytesOf(path) == bytes);
          EXPECT_EQ(PDDocGetNumPages(doc), PDPageTreeNodeCount(static_cast<PDDoc>(doc)->pagesRoot));
          save(doc, "", flags);
        }
        EXPECT_TRUE(code || edit.refused || edit.calls > 0 || kind == 3);
        EXPECT_TRUE(describe(OpenDoc(path).kel()) == describe(doc.kel()));
      }
    }
  }
}

TEST(SaveFailure, AListenerCannotSaveAgain) {
  Folder folder;
  OpenDoc doc(newSample());
  static BXErrorCode answer;
  static std::string target;
  answer = 0;
  target = folder / "file.pdf";
  auto listener = [](PDDoc saved, void*) { answer = attempt([&] { save(saved, target); }); };
  // A lambda has to become a function pointer before the cast, and both calls must get the same
  // one so that the listener is found again.
  void (*procedure)(PDDoc, void*) = listener;
  BWExtensionMgrRegisterNotification(32, nullptr, reinterpret_cast<BXProcedure>(procedure), nullptr);
  save(doc, target);
  BWExtensionMgrUnregisterNotification(32, nullptr, reinterpret_cast<BXProcedure>(procedure), nullptr);
  EXPECT_EQ(answer, err::badParameter);
}

}  // namespace
