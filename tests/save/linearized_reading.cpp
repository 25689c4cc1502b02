/*
 * Opens linearized files through a served file that counts how its bytes are asked for, and checks
 * that a page can be had from a small part of them. Typically a test opens a document on such a
 * file, reads pages with expectPage and compares the counters, which are set back to zero where a
 * step is to be measured by itself. Others let bytes come late, purge memory, append an update or
 * spoil a cross-reference, and still expect the right pages. The last two tests check packed
 * numbers and the limits of hint tables without a served file.
 */
#include "document/document.h"
#include "document/embedded_files.h"
#include "document/read_ahead.h"
#include "objects/error_codes.h"
#include "objects/streams/filters.h"
#include "raises.h"
#include "save/linearized/hint_bits.h"
#include "save/linearized/hints.h"
#include "save_test.h"
#include "served_file.h"
#include "support/files/error_codes.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

/* Each page says in its contents which one it is, and is as high. */
void expectPage(PDDoc doc, int index, int number) {
  AcquiredPDPage page(doc, index);
  BXFixedRect box;
  PDPageGetMediaBox(page, &box);
  // The height is 16.16 fixed point, so a top of 41 << 16 belongs to page 41.
  EXPECT_EQ(box.top >> 16, number);
  IOStm contents = KelContentsOpenStm(KelDictGet(PDPageGetKelObj(page), atoms::Contents));
  char text[100];
  std::string_view words(text, contents->Read(text, sizeof text));
  // With the closing parenthesis, page 4 is not found in (page 41).
  EXPECT_NE(words.find("(page " + std::to_string(number) + ")"), words.npos) << words;
}

TEST(LinearizedReading, APageNeedsAHandfulOfRequests) {
  for (const char* name : {"data/linearized.pdf", "data/linearized-streams.pdf"}) {
    SCOPED_TRACE(name);
    ServedFile served(name);
    PDDoc doc = PDDocOpenFromBXFile(served.file, nullptr, false);
    EXPECT_LE(served.unplanned, 1); /* the page tree can wait */
    EXPECT_TRUE(PDDocGetFlags(doc) & kPDDocLinearized);
    ASSERT_TRUE(PDDocCanReadAhead(doc));
    expectPage(doc, 0, 1);
    EXPECT_LE(served.requests, 4);
    EXPECT_LE(served.unplanned, 3);
    // The budgets below are for the jump to index 40 alone, without what opening the document
    // cost.
    served.requests = served.unplanned = 0;
    EXPECT_EQ(PDDocGetNumPages(doc), 60);
    expectPage(doc, 40, 41);
    EXPECT_LE(served.requests, 4);
    EXPECT_LE(served.unplanned, 2);
    EXPECT_LT(served.arrived(), served.bytes.size() / 2);
    for (int i = 0; i < 60; ++i) expectPage(doc, i, i + 1);
    PDDocClose(doc);
  }
}

TEST(LinearizedReading, RequestsGoToALogThatTheClientNames) {
  const Folder folder;
  setenv("XDG_DATA_HOME", (folder / "").c_str(), true);
  ServedFile served("data/linearized.pdf");
  const OpenDoc doc(PDDocOpenFromBXFile(served.file, nullptr, false));
  PDDocReadAheadPages(doc, 40, 1);
  EXPECT_EQ(folder.files(), 0u);
  // PDPrefSet accepts both names, but a path that leaves the data folder starts no log. The one
  // pair of lines expected below comes from the second name; the requests before the loop and
  // after the preference is cleared add none.
  for (const char* name : {"../log", "log"}) {
    EXPECT_TRUE(PDPrefSet(atomFromText("ReadAheadLog"), const_cast<char*>(name)));
    PDDocReadAheadPages(doc, 40, 1);
  }
  PDPrefSet(atomFromText("ReadAheadLog"), nullptr);
  PDDocReadAheadPages(doc, 40, 1);
  unsetenv("XDG_DATA_HOME");
  EXPECT_EQ(bytesOf(folder / "log"), "PDDocReadAheadPages\r\nDone\r\n");
  EXPECT_EQ(folder.files(), 1u);
}

/* What the hints say of the pages is no longer true, but most bytes are where they were. */
TEST(LinearizedReading, AnUpdateBehindTheFileCounts) {
  Folder folder;
  for (const char* name : {"data/linearized.pdf", "data/linearized-streams.pdf"}) {
    SCOPED_TRACE(name);
    writeBytes(folder / "updated.pdf", bytesOf(name));
    {
      OpenDoc doc(folder / "updated.pdf");
      // Removes five pages, so 55 of 60 remain and index 30 shows page 36. The save appends, which
      // the larger size below confirms.
      PDDocDeletePages(doc, 0, 4, nullptr, nullptr);
      save(doc, "", 0);
    }
    ServedFile served((folder / "updated.pdf").c_str());
    ASSERT_GT(served.bytes.size(), bytesOf(name).size());
    OpenDoc doc(PDDocOpenFromBXFile(served.file, nullptr, false));
    EXPECT_FALSE(PDDocGetFlags(doc) & kPDDocLinearized);
    EXPECT_EQ(PDDocGetNumPages(doc), 55);
    expectPage(doc, 30, 36);
    EXPECT_LT(served.arrived(), served.bytes.size() * 2 / 3);
    for (int i = 0; i < 55; ++i) expectPage(doc, i, i + 6);
  }
}

TEST(LinearizedReading, PlacesCountFromTheHeader) {
  for (const char* name : {"data/linearized.pdf", "data/linearized-streams.pdf"}) {
    SCOPED_TRACE(name);
    ServedFile served(name);
    // The header moves everything by 19 bytes, while the places written in the file stay as they
    // were. What the served file notes about its bytes has to grow with them.
    served.bytes.insert(0, "HTTP/1.1 200 OK\r\n\r\n");
    served.asked.resize(served.bytes.size());
    OpenDoc doc(PDDocOpenFromBXFile(served.file, nullptr, false));
    EXPECT_TRUE(PDDocGetFlags(doc) & kPDDocLinearized);
    expectPage(doc, 0, 1);
    expectPage(doc, 40, 41);
    EXPECT_LE(served.requests + served.unplanned, 8);
    EXPECT_LT(served.arrived(), served.bytes.size() / 2);
    for (int i = 0; i < 60; ++i) expectPage(doc, i, i + 1);
  }
}

/* A client that never waits, or whose user stops it, hears of that and tries again. Nothing is taken for
 * broken meanwhile. */
TEST(LinearizedReading, WhatHasNotArrivedIsTriedAgain) {
  const struct {
    const char* name;
    BXErrorCode late;
  } cases[] = {{"data/linearized.pdf", err::bytesNotReady},
               {"data/linearized-streams.pdf", err::bytesNotReady},
               {"data/linearized.pdf", err::fileStopped},
               {"data/linearized-streams.pdf", err::fileStopped}};
  for (auto [name, late] : cases) {
    SCOPED_TRACE(name);
    ServedFile served(name);
    served.late = late;
    int failures = 0;
    // Repeats the step from its beginning until it succeeds. An ASSERT leaves just this lambda,
    // which is why the document is checked again after opening. The counter runs on across the
    // calls, so the limit of 1000 is for one file as a whole.
    auto untilItIsThere = [&](auto&& f) {
      for (;; ++failures) {
        const BXErrorCode code = attempt(f);
        if (!code) return;
        ASSERT_EQ(code, served.late);
        ASSERT_LT(failures, 1000);
      }
    };
    PDDoc doc = nullptr;
    untilItIsThere([&] { doc = PDDocOpenFromBXFile(served.file, nullptr, true); });
    ASSERT_TRUE(doc);
    EXPECT_TRUE(PDDocCanReadAhead(doc));
    for (int i : {0, 59, 3, 30}) untilItIsThere([&] { expectPage(doc, i, i + 1); });
    EXPECT_GT(failures, 5);
    PDDocClose(doc);
  }
}

/* Any request for memory may make the caches give theirs back. */
TEST(LinearizedReading, HintsAreReadAgainAfterAPurge) {
  ServedFile served("data/linearized.pdf");
  OpenDoc doc(PDDocOpenFromBXFile(served.file, nullptr, false));
  // Purges in the middle of a request, when the hints that led to it may be in use. The purge in
  // the loop then makes the next step do without what was cached.
  served.whenAsked = [] { BXPurgeMemory(SIZE_MAX); };
  for (int i : {7, 20, 50}) {
    PDDocReadAheadPages(doc, i, 3);
    BXPurgeMemory(SIZE_MAX);
    expectPage(doc, i, i + 1);
  }
  PDDocReadAhead(doc, kPDReadAheadForm | kPDReadAheadPageLabels);
}

TEST(LinearizedReading, AnAttachmentOrTheWholeFileCanBeAskedFor) {
  Folder folder;
  const std::string path = folder / "attached.pdf";
  {
    OpenDoc doc(newSample(40));
    const std::string text(50000, 'x');
    BXStm source = BXMemStmRdOpen(text.data(), text.size());
    PDFileSpec file = PDFileAttachmentNewFromStream(doc.kel(), source, "file.txt", nullptr, nullptr, nullptr,
                                                    nullptr, 0, KelNewNull(), nullptr, nullptr, nullptr);
    BXStmClose(source);
    KelDictPutKeyString(KelDocGetRoot(doc.kel()), "File", file);
    save(doc, path, kPDSaveLinearized);
  }
  ServedFile served(path.c_str());
  OpenDoc doc(PDDocOpenFromBXFile(served.file, nullptr, false));
  ASSERT_TRUE(PDDocCanReadAhead(doc));
  const KelObj file = KelDictGetKeyString(KelDocGetRoot(doc.kel()), "File");
  const KelObj stream = KelDictGetKeyString(KelDictGetKeyString(file, "EF"), "F");
  PDDocReadAheadEmbeddedFile(doc, stream);
  // Forgets the cost of opening and of reading ahead, so that the read below is measured by
  // itself.
  served.requests = served.unplanned = 0;
  std::string data(60000, ' ');
  EXPECT_EQ(KelStreamGetDataStm(stream, KelStmModeDecoded)->Read(data.data(), data.size()), 50000u);
  EXPECT_EQ(served.unplanned, 0);
  EXPECT_LT(served.arrived(), served.bytes.size());
  PDDocRequestEntireFile(doc);
  // The counter was last reset before the attachment was read, so that read made no request of its
  // own.
  EXPECT_EQ(served.requests, 1);
  EXPECT_EQ(served.arrived(), served.bytes.size());
}

TEST(LinearizedReading, ASaveAsksForTheWholeFileAtOnce) {
  const Folder folder;
  ServedFile served("data/linearized.pdf");
  const OpenDoc doc(PDDocOpenFromBXFile(served.file, nullptr, false));
  served.requests = served.unplanned = 0;
  save(doc, folder / "out.pdf");
  EXPECT_LE(served.requests, 2);
  EXPECT_EQ(served.unplanned, 0);
}

/* The main section that the first one names takes no other's place. */
TEST(LinearizedReading, AFirstSectionThatNamesItselfIsNotFollowed) {
  ServedFile served("data/linearized.pdf");
  // The place of the first section, past the line break. It replaces the five digits behind /Prev
  // and is filled up with spaces so that nothing else in the file moves; it must not have more
  // than five digits itself.
  std::string self = std::to_string(served.bytes.find("\nxref") + 1);
  served.bytes.replace(served.bytes.find("/Prev ") + 6, 5, self + std::string(5 - self.size(), ' '));
  PDDoc doc = PDDocOpenFromBXFile(served.file, nullptr, true);
  EXPECT_FALSE(PDDocCanReadAhead(doc));
  expectPage(doc, 59, 60);
  PDDocClose(doc);
}

TEST(Hints, WhatIsPackedIsReadAgain) {
  LinBitWriter packer;
  const Vector<uint32_t> numbers = {0, 5, 7, 1, 6};
  packer.PutU32(0xDEADBEEF);
  packer.PutItem(numbers, 3);
  packer.PutItem(numbers, 0);
  packer.PutItem(numbers, 32);
  packer.PutU16(77);
  // Five numbers of 3 bits make 15 bits and fill 2 bytes, at 0 bits they take nothing, and at 32
  // bits they take 20 bytes. With the 4 and 2 bytes of the plain numbers that is 28.
  EXPECT_EQ(packer.bytes().size(), 4u + 2 + 20 + 2);
  IOStm source = BXMemReadStmNew(packer.bytes().data(), packer.bytes().size());
  HintReader reader(*source);
  EXPECT_EQ(reader.StmReadUInt32BE(), 0xDEADBEEF);
  EXPECT_EQ(reader.array(5, 3), numbers);
  // A width of 0 says that the numbers are 0, whatever was packed.
  EXPECT_EQ(reader.array(5, 0), Vector<uint32_t>(5));
  EXPECT_EQ(reader.array(5, 32), numbers);
  EXPECT_EQ(reader.StmReadUInt16BE(), 77u);
  EXPECT_RAISE(err::badHintData, reader.StmReadUInt16BE());
}

TEST(Hints, ThatClaimTooMuchAreRefused) {
  KelDoc doc = KelDocCreate(0);
  KelObj dict = KelNewDict(doc, false, 0);
  KelDictPutKeyString(dict, "S", KelNewInteger(doc, false, 1));
  LinearizationParams params;
  params.pageCount = 0x7FFFFFFF;
  const uint8_t zeros[200] = {};
  IOStm data = BXMemReadStmNew(zeros, sizeof zeros);
  EXPECT_RAISE(err::badHintData, ParseHintStream(dict, *data, params, 1000));
  // A file of 1000 bytes would have 10 for a page, which is refused; 2000 bytes, 20 for a page,
  // pass.
  params.pageCount = 100;
  params.length = 1000; /* of the file, which has no room for so many */
  data = BXMemReadStmNew(zeros, sizeof zeros);
  EXPECT_RAISE(err::badHintData, ParseHintStream(dict, *data, params, 1000));
  params.length = 2000;
  data = BXMemReadStmNew(zeros, sizeof zeros);
  EXPECT_EQ(ParseHintStream(dict, *data, params, 1000).pages.size(), 100u);
  params.pageCount = 0;
  data = BXMemReadStmNew(zeros, sizeof zeros);
  // Without pages no object belongs to one, and the answer is -1 rather than an error.
  EXPECT_EQ(ParseHintStream(dict, *data, params, 1000).PageOfObject(5), -1);
  KelDocClose(doc);
}

}  // namespace
