#include "document/document.h"
#include "document/read_ahead.h"
#include "raises.h"
#include "save/linearized/hint_bits.h"
#include "save/linearized/hints.h"
#include "served_file.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

int pageHeight(PDDoc doc, int index) {
  AcquiredPDPage page(doc, index);
  BXFixedRect box;
  PDPageGetMediaBox(page, &box);
  BXStm contents = KelStreamOpenStm(KelDictGet(PDPageGetKelObj(page), atoms::Contents), KelStmModeDecoded);
  char text[100];
  BXStmRead(text, 1, sizeof text, contents);
  BXStmClose(contents);
  EXPECT_NE(std::string(text, sizeof text).find("(page " + std::to_string(index + 1) + ")"),
            std::string::npos);
  return box.top >> 16;
}

TEST(LinearizedReading, APageNeedsAHandfulOfRequests) {
  for (const char* name : {"data/linearized.pdf", "data/linearized-streams.pdf"}) {
    SCOPED_TRACE(name);
    ServedFile served(name);
    PDDoc doc = PDDocOpenFromBXFile(served.file, nullptr, false);
    EXPECT_TRUE(PDDocGetFlags(doc) & kPDDocLinearized);
    ASSERT_TRUE(PDDocCanReadAhead(doc));
    EXPECT_EQ(pageHeight(doc, 0), 1);
    EXPECT_LE(served.requests, 4);
    EXPECT_LE(served.unplanned, 3);
    served.requests = served.unplanned = 0;
    EXPECT_EQ(PDDocGetNumPages(doc), 60);
    EXPECT_EQ(pageHeight(doc, 40), 41);
    EXPECT_LE(served.requests, 4);
    EXPECT_LE(served.unplanned, 2);
    size_t arrived = 0;
    for (bool byte : served.asked) arrived += byte;
    EXPECT_LT(arrived, served.bytes.size() / 2);
    for (int i = 0; i < 60; ++i) EXPECT_EQ(pageHeight(doc, i), i + 1);
    PDDocClose(doc);
  }
}

TEST(LinearizedReading, AFileWithAnUpdateIsReadAsAnyOther) {
  ServedFile served("data/linearized.pdf");
  served.bytes += "\n% something was appended\n" + served.bytes.substr(served.bytes.rfind("startxref"));
  served.asked.resize(served.bytes.size());
  PDDoc doc = PDDocOpenFromBXFile(served.file, nullptr, true);
  EXPECT_FALSE(PDDocCanReadAhead(doc));
  EXPECT_EQ(pageHeight(doc, 59), 60);
  PDDocClose(doc);
}

/* The main section that the first one names takes no other's place. */
TEST(LinearizedReading, AFirstSectionThatNamesItselfIsNotFollowed) {
  ServedFile served("data/linearized.pdf");
  std::string self = std::to_string(served.bytes.find("\nxref") + 1);
  served.bytes.replace(served.bytes.find("/Prev ") + 6, 5, self + std::string(5 - self.size(), ' '));
  PDDoc doc = PDDocOpenFromBXFile(served.file, nullptr, true);
  EXPECT_FALSE(PDDocCanReadAhead(doc));
  EXPECT_EQ(pageHeight(doc, 59), 60);
  PDDocClose(doc);
}

TEST(Hints, WhatIsPackedIsReadAgain) {
  HintPacker packer;
  const Vector<uint32_t> numbers = {0, 5, 7, 1, 6};
  packer.word32(0xDEADBEEF);
  packer.array(numbers, 3);
  packer.array(numbers, 0);
  packer.array(numbers, 32);
  packer.word16(77);
  EXPECT_EQ(packer.bytes().size(), 4u + 2 + 20 + 2);
  IOStm source = BXMemReadStmNew(packer.bytes().data(), packer.bytes().size());
  HintReader reader(*source);
  EXPECT_EQ(reader.word32(), 0xDEADBEEF);
  EXPECT_EQ(reader.array(5, 3), numbers);
  EXPECT_EQ(reader.array(5, 0), Vector<uint32_t>(5));
  EXPECT_EQ(reader.array(5, 32), numbers);
  EXPECT_EQ(reader.word16(), 77u);
  EXPECT_RAISE(0x2002001B, reader.word16());
}

TEST(Hints, ThatClaimTooMuchAreRefused) {
  KelDoc doc = KelDocCreate(0);
  KelObj dict = KelNewDict(doc, false, 0);
  KelDictPutKeyString(dict, "S", KelNewInteger(doc, false, 1));
  LinearizationParams params;
  params.pageCount = 0x7FFFFFFF;
  const uint8_t zeros[200] = {};
  IOStm data = BXMemReadStmNew(zeros, sizeof zeros);
  EXPECT_RAISE(0x2002001B, readHints(dict, *data, params, 1000));
  params.pageCount = 0;
  data = BXMemReadStmNew(zeros, sizeof zeros);
  EXPECT_EQ(readHints(dict, *data, params, 1000).pageOf(5), -1);
  KelDocClose(doc);
}

}  // namespace
