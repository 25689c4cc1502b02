/*
 * Checks how documents open, close, read their file again and tell listeners of changes, how the
 * Info dictionary and the XMP packet are kept in step, and how text and dates are converted. The
 * tests build small PDF files in memory, act through the client functions and expect either a
 * value or a raised error code. Open documents, preferences, the host encoding and registered
 * listeners are shared by the whole process. A test must therefore close its documents, take its
 * listeners away and put settings back, or later tests will see what it left.
 */
#include <unistd.h>

#include <array>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "core_tool.h"
#include "document/catalog.h"
#include "document/error_codes.h"
#include "document/host_text.h"
#include "document/metadata/info_and_xmp.h"
#include "document/metadata/metadata_stream.h"
#include "objects/error_codes.h"
#include "pdf.h"
#include "platform/xmp/error_codes.h"
#include "platform/xmp/xmp.h"
#include "raises.h"
#include "support/files/error_codes.h"
#include "support/notifications.h"
#include "support/text/unicode.h"
#include "tovk/pd/merging.h"

using namespace tovk;

namespace {

// The keys are object numbers. pagesOfHeight numbers its pages from the size of this map, so the
// numbers must stay 1 and 2 without a gap.
const std::map<int, std::string> small = {{1, "<</Type/Catalog/Pages 2 0 R>>"},
                                          {2, "<</Type/Pages/Kids[]/Count 0>>"}};

// Builds the string from the returned length and not from a closing zero, so that bytes of zero
// inside a value would be kept. The value has to fit in 200 bytes.
std::string info(PDDoc doc, const char* key) {
  char text[200];
  return std::string(text, static_cast<size_t>(PDDocGetInfo(doc, key, text, sizeof text)));
}

// The first close gives back only the reference that was acquired, so the document still answers.
// After the second one the old handle must be refused with an error and not be followed.
TEST(Documents, CloseWithTheLastReference) {
  PDDoc doc = PDDocCreate();
  PDDocAcquire(doc);
  PDDocClose(doc);
  EXPECT_EQ(PDDocGetNumPages(doc), 0);
  PDDocClose(doc);
  EXPECT_RAISE(err::badParameter, PDDocGetNumPages(doc));
}

/* A listener may close the document that is just closing. */
TEST(Documents, CloseOnce) {
  // Static, because the listener has to be a plain function without captures. It is set to zero
  // separately so that the test can run more than once in a process.
  static int closed;
  closed = 0;
  BXNotifyDocWillCloseProc hear = [](PDDoc doc, void*) {
    ++closed;
    // Closing from inside the listener must neither call the listener again nor end the document
    // early: it still has its page on the next line.
    PDDocClose(doc);
    EXPECT_EQ(PDDocGetNumPages(doc), 1);
  };
  BXNotificationRegister(kBXNotifyDocWillClose, nullptr, reinterpret_cast<BXProcedure>(hear), nullptr, 0);
  PDDocClose(newDocWithPages(1));
  BWExtensionMgrUnregisterNotification(kBXNotifyDocWillClose, nullptr, reinterpret_cast<BXProcedure>(hear),
                                       nullptr);
  EXPECT_EQ(closed, 1);
}

// The limit of 1000 ends the loop should no error ever come. Creating one more document after all
// are closed shows that their places are free again.
TEST(Documents, ThatAreTooManyDoNotOpen) {
  std::vector<PDDoc> all;
  BXErrorCode code = 0;
  while (!code && all.size() < 1000) code = attempt([&] { all.push_back(PDDocCreate()); });
  EXPECT_EQ(code, 0x4001000Bu);
  for (PDDoc doc : all) PDDocClose(doc);
  PDDocClose(PDDocCreate());
}

// The acquired page keeps the document alive after the client has given up its only reference, so
// both handles work until the page is released.
TEST(Documents, APageOutlivesTheClientsDocument) {
  PDDoc doc = newDocWithPages(1);
  PDPage page = PDDocAcquirePage(doc, 0);
  PDDocClose(doc);
  EXPECT_EQ(PDPageGetNumber(page), 0);
  PDPageRelease(page);
  PDDocClose(PDDocCreate()); /* the next to open or close ends what nobody holds */
  EXPECT_RAISE(err::badParameter, PDPageGetNumber(page));
}

// The last argument asks for repair. Searching the file for pages finds none here either, so both
// ways of opening end with the same error.
TEST(Documents, WithoutPagesDoNotOpen) {
  MemoryFile noPages(makePDF({{1, "<</Type/Catalog/Pages[]>>"}}));
  EXPECT_RAISE(err::noPages, PDDocOpenFromBXFile(noPages, nullptr, false));
  EXPECT_RAISE(err::noPages, PDDocOpenFromBXFile(noPages, nullptr, true));
  MemoryFile noise("not a document at all");
  EXPECT_NE(attempt([&] { PDDocOpenFromBXFile(noise, nullptr, true); }), 0u);
}

// Makes a file with a page for each height, so that tests can tell pages apart by their height.
// Pages are numbered from 3, and object 9 is the thumbnail that they share, so more than six
// heights would run into it. Heights 1 and 2 give objects 3 and 4 and a count of 2.
std::string pagesOfHeight(std::initializer_list<int> heights) {
  std::map<int, std::string> objects = small;
  std::string kids;
  for (int height : heights) {
    const int number = static_cast<int>(objects.size()) + 1;
    objects[number] =
        "<</Type/Page/Parent 2 0 R/Thumb 9 0 R/MediaBox[0 0 10 " + std::to_string(height) + "]>>";
    kids += std::to_string(number) + " 0 R ";
  }
  objects[2] = "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(heights.size()) + ">>";
  objects[9] = "<</Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Length 1>>stream\nx\nendstream";
  return makePDF(objects);
}

/* Programs that write the catalog last leave files without one when they are cut off. */
TEST(Documents, FindTheirPagesInADamagedTree) {
  // The widths show how the pages were found. Following the tree gives pages 4, 6 and 3, that is
  // "10 20 30 ", while collecting them by object number gives "30 10 20 ". Lang stands only in the
  // catalog and shows whether the original catalog was found or another one had to take its place.
  const std::string text = makePDF({{1, "<</Type/Catalog/Pages 2 0 R/Lang(en)>>"},
                                    {2, "<</Type/Pages/Kids[5 0 R 3 0 R]/Count 3>>"},
                                    {3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 30 9]>>"},
                                    {4, "<</Type/Page/Parent 5 0 R/MediaBox[0 0 10 9]>>"},
                                    {5, "<</Type/Pages/Parent 2 0 R/Kids[4 0 R 6 0 R]/Count 2>>"},
                                    {6, "<</Type/Page/Parent 5 0 R/MediaBox[0 0 20 9]>>"}});
  const struct {
    const char *from, *to, *widths;
    bool hasLang;
  } cases[] = {{"/Root 1", "/Root 2", "10 20 30 ", true},
               {"/Pages 2", "/Rages 2", "10 20 30 ", true},
               {"2 0 obj\n<<", "2 0 obj\nx<", "30 10 20 ", true},
               {"/Pages/Kids[5", "/Pages/Lids[5", "30 10 20 ", true},
               {"1 0 obj\n<<", "1 0 obj\nx<", "10 20 30 ", false},
               {"5 0 obj\n<<", "5 0 obj\nx<", "10 20 30 ", true},
               {"Kids[4", "Lids[4", "10 20 30 ", true},
               {"/Type/Pages/Kids[5", "/Tipe/Pages/Lids[5", "30 10 20 ", true},
               {nullptr, "%PDF-1.4\n", "30 10 20 ", false}};
  for (const auto& item : cases) {
    // The replacements that name a text have the length of what they replace, so the offsets in
    // the cross-reference table stay right and only the named spot is damaged.
    std::string damaged = text;
    const size_t place = item.from ? text.find(item.from) : 0;
    // The case without a text to look for replaces everything before object 3, and with it the
    // catalog and the root of the pages, by a bare header.
    damaged.replace(place, item.from ? strlen(item.from) : text.find("3 0 obj"), item.to);
    // Cuts off the cross-reference table and the trailer as well, as in a file whose end was never
    // written.
    if (!item.from) damaged.resize(damaged.find("xref"));
    MemoryFile file(damaged);
    PDDoc doc = PDDocOpenFromBXFile(file, nullptr, true);
    std::string widths;
    for (int32_t index = 0; index < PDDocGetNumPages(doc); ++index) {
      PDPage page = PDDocAcquirePage(doc, index);
      BXFixedRect box;
      PDPageGetMediaBox(page, &box);
      widths += std::to_string(box.right >> 16) + " ";
      PDPageRelease(page);
    }
    EXPECT_EQ(widths, item.widths) << item.to;
    EXPECT_EQ(bool(KelDictKnownKeyString(KelDocGetRoot(PDDocGetKelDoc(doc)), "Lang")), item.hasLang)
        << item.to;
    PDDocClose(doc);
  }
}

// Reading again either succeeds as a whole or changes nothing. After success a handle to a page
// that still exists shows the new contents, while handles to a lost page and to an old thumbnail
// are refused.
TEST(Documents, AreReadAgainFromTheirFile) {
  MemoryFile file(pagesOfHeight({1, 2}));
  PDDoc doc = PDDocOpenFromBXFile(file, nullptr, false);
  PDPage first = PDDocAcquirePage(doc, 0), second = PDDocAcquirePage(doc, 1);
  PDThumb thumb = PDPageAcquireThumb(first);
  // The flag belongs to the open document and not to the file, so it must still be set after the
  // file has been read again.
  PDDocSetFlags(doc, 0x8000);
  file.write("no document any more");
  EXPECT_RAISE(err::noHeader, PDDocSync(doc));
  EXPECT_EQ(PDDocGetNumPages(doc), 2) << "all is as it was";
  EXPECT_EQ(pageHeight(doc, 1), 2);

  file.write(pagesOfHeight({30}));
  PDDocSync(doc);
  EXPECT_EQ(PDDocGetNumPages(doc), 1);
  EXPECT_EQ(PDDocGetFlags(doc), 0x8000u);
  BXFixedRect box;
  PDPageGetMediaBox(first, &box);
  EXPECT_EQ(box.top >> 16, 30);
  EXPECT_RAISE(err::badParameter, PDPageGetMediaBox(second, &box));
  EXPECT_RAISE(err::badParameter, PDThumbRelease(thumb));
  PDPageRelease(first);
  // The page is gone from the file, but its handle still has to be given back. The last line shows
  // that neither handle keeps the document open.
  PDPageRelease(second);

  // The page mode is now a change that the file does not have, so reading the file again has to be
  // refused.
  PDDocSetPageMode(doc, kPDPageModeUseThumbs);
  EXPECT_RAISE(err::badParameter, PDDocSync(doc)) << "its changes would be lost";
  PDDocClose(doc);
  EXPECT_RAISE(err::badParameter, PDDocGetNumPages(doc));
}

TEST(Documents, FollowTheirPath) {
  // The process number keeps test runs at the same time from writing to each other's file.
  const std::string path = std::filesystem::temp_directory_path() / ("document-" + std::to_string(getpid()));
  // The stream is a temporary and closes at the end of the statement, so the bytes are in the file
  // before the next step reads it.
  auto write = [](const std::string& name, const std::string& bytes) {
    std::ofstream(name, std::ios::binary) << bytes;
  };
  write(path, pagesOfHeight({1}));
  BXPathName name = BXPathFromPlatformPath(path.c_str());
  PDDoc doc = PDDocOpen(name, nullptr, nullptr, false);
  write(path + "-new", pagesOfHeight({2, 3}));
  // Renaming puts a different file at the path. A handle opened earlier would still read the old
  // one, so the document has to open its path again.
  std::filesystem::rename(path + "-new", path);
  PDDocSync(doc);
  EXPECT_EQ(PDDocGetNumPages(doc), 2);
  PDDocSetPageLayout(doc, kPDLayoutOneColumn);
  // Saving is what allows the next sync, which would refuse a document with changes. The layout is
  // then read back from the file.
  PDDocSave(doc, 0, nullptr, nullptr, nullptr, nullptr);
  PDDocSync(doc);
  EXPECT_EQ(PDDocGetPageLayout(doc), kPDLayoutOneColumn);
  std::filesystem::remove(path);
  // With the file gone, reading again fails, but the document must go on with the pages it had.
  EXPECT_NE(attempt([&] { PDDocSync(doc); }), 0u);
  EXPECT_EQ(pageHeight(doc, 1), 3);
  PDDocClose(doc);
  BXFileSysReleasePathName(nullptr, name);
}

/* A file of which only the beginning has arrived. */
struct ArrivingFile {
  // The functions of the record are plain pointers without captures, so the state is static and
  // there is one such file at a time. A test sets bytes and arrived before it opens the file, and
  // may change arrived while it is open.
  static inline std::string bytes;
  static inline size_t arrived, position;

  static BXFileSysRec record() {
    BXFileSysRec r = {};
    r.size = sizeof r;
    // The handle only has to be something other than null: the other functions ignore it and use
    // the static state.
    r.open = [](BXPathName, uint16_t, BXMDFile* handle) -> BXErrorCode {
      *handle = reinterpret_cast<BXMDFile>(&bytes);
      return 0;
    };
    r.close = [](BXMDFile) -> BXErrorCode { return 0; };
    r.setPos = [](BXMDFile, int32_t to) -> BXErrorCode {
      position = static_cast<size_t>(to);
      return 0;
    };
    // Reports the full size even when only a part has arrived, so a reader learns of missing bytes
    // from read alone.
    r.getEOF = [](BXMDFile, int32_t* end) -> BXErrorCode {
      *end = static_cast<int32_t>(bytes.size());
      return 0;
    };
    r.read = [](void* buffer, int32_t, int32_t count, BXMDFile, BXErrorCode* error) -> int32_t {
      // The count is first cut at the end of the file, so a read across the end is no error. If a
      // part of the rest has not arrived, nothing is copied and the position stays. With 60000
      // bytes arrived, 4096 bytes from 58000 would end at 62096 and fail.
      const size_t wanted = std::min(static_cast<size_t>(count), bytes.size() - position);
      *error = position + wanted > arrived ? err::bytesNotReady : 0;
      if (*error) return 0;
      bytes.copy(static_cast<char*>(buffer), wanted, position);
      position += wanted;
      return static_cast<int32_t>(wanted);
    };
    // The path is only the address of the static bytes, so a copy is the same pointer and there is
    // nothing to free.
    r.copyPathName = [](BXPathName path) { return path; };
    r.disposePathName = [](BXPathName) {};
    r.getFileFlags = [](BXMDFile) -> uint32_t { return kBXFileSlow; };
    return r;
  }
};

/* Were the page taken for one without a size, it would keep the wrong one. */
TEST(Documents, APageThatHasNotArrivedCanBeAskedForAgain) {
  // The gaps put the page box, object 5, beyond the first 60000 bytes and also far from the end.
  // The page, object 3, lies before them, so later the page has arrived but its size has not.
  const std::string gap(70000, ' ');
  ArrivingFile::bytes = makePDF({{1, "<</Type/Catalog/Pages 2 0 R>>"},
                                 {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
                                 {3, "<</Type/Page/Parent 2 0 R/MediaBox 5 0 R>>"},
                                 {4, gap},
                                 {5, "[0 0 10 77]"},
                                 {6, gap}});
  ArrivingFile::arrived = ArrivingFile::bytes.size();
  BXFileSysRec fileSys = ArrivingFile::record();
  BXPathName path = reinterpret_cast<BXPathName>(&ArrivingFile::bytes);
  PDDoc doc = PDDocOpen(path, &fileSys, nullptr, false);
  // Lowered only after the document is open, so that opening succeeds and the missing box is met
  // when the page is acquired.
  ArrivingFile::arrived = 60000;
  EXPECT_RAISE(err::bytesNotReady, PDDocAcquirePage(doc, 0));
  ArrivingFile::arrived = ArrivingFile::bytes.size();
  EXPECT_EQ(pageHeight(doc, 0), 77);
  PDDocClose(doc);
}

/* Each try that left something open would take one of the places for open documents. */
TEST(Documents, AFileThatCannotBeReadMayBeTriedOften) {
  ArrivingFile::bytes = makePDF(small);
  ArrivingFile::arrived = 0;
  BXFileSysRec fileSys = ArrivingFile::record();
  // Without this function the file is no longer reported as slow, and the missing bytes must still
  // come out as the same error.
  fileSys.getFileFlags = nullptr;
  BXPathName path = reinterpret_cast<BXPathName>(&ArrivingFile::bytes);
  for (int n = 0; n < 300; ++n) EXPECT_RAISE(err::bytesNotReady, PDDocOpen(path, &fileSys, nullptr, false));
}

// Global, because the listener that fills it is a plain function without captures.
std::vector<std::array<int, 3>> heard; /* what changed, on the pages from and to */

TEST(Documents, ServePlugIns) {
  PDDoc doc = newDocWithPages(3);
  AcquiredPDPage page(doc, 1);
  // Each call of service checks that the function stands at the given place in the table and then
  // hands it back to be called. The places are fixed for plug-ins, so a function must not move to
  // another number.
  service(20, PDDocSetRotation)(doc, 90);
  EXPECT_EQ(service(21, PDDocGetRotation)(doc), 90);
  EXPECT_EQ(PDPageGetRotate(page), 90);
  EXPECT_RAISE(err::badParameter, PDDocSetRotation(doc, 45));
  service(222, PDPageSetTabOrder)(page, atoms::R);
  EXPECT_EQ(service(221, PDPageGetTabOrder)(page), atoms::R);
  PDPageSetTabOrder(page, BXAtomNull);
  EXPECT_EQ(PDPageGetTabOrder(page), BXAtomNull);

  service(335, PDDocSetNotedOnce)(doc, 0x55);
  // Clears only the bits it is given: 0x55 without 0x5 leaves 0x50.
  service(337, PDDocClearNotedOnce)(doc, 0x5);
  EXPECT_EQ(service(336, PDDocGetNotedOnce)(doc), 0x50u);

  auto hear = +[](PDDoc, uint32_t areas, int32_t first, int32_t last, void*) {
    heard.push_back({static_cast<int>(areas), first, last});
  };
  BXNotificationRegister(93, nullptr, reinterpret_cast<BXProcedure>(hear), nullptr, 0);
  // Created after the listener is registered, so that a change of the setting is heard for two
  // open documents: pages 0 to 2 of the first and page 0 of this one.
  PDDoc other = newDocWithPages(1);
  auto* setArea = service(85, PDPrefSetPageArea);
  setArea(1, atoms::TrimBox);
  // Setting the same box again changes nothing, so it must not be heard.
  setArea(1, atoms::TrimBox);
  EXPECT_EQ(heard, (std::vector<std::array<int, 3>>{{2, 0, 2}, {2, 0, 0}}));
  EXPECT_RAISE(err::badParameter, setArea(1, atoms::Tabs));
  EXPECT_EQ(service(86, PDPrefGetPageArea)(1), atoms::TrimBox);
  heard.clear();
  PDPageSetBox(page, atoms::TrimBox, {0, 1 << 16, 1 << 16, 0});
  // No page area uses the ArtBox, so only the TrimBox set on the line before is heard, for page 1
  // alone.
  PDPageSetBox(page, atoms::ArtBox, {0, 1 << 16, 1 << 16, 0});
  EXPECT_EQ(heard, (std::vector<std::array<int, 3>>{{2, 1, 1}}));
  // The setting is shared by all documents and would outlast the test.
  setArea(1, atoms::CropBox);
  BWExtensionMgrUnregisterNotification(93, nullptr, reinterpret_cast<BXProcedure>(hear), nullptr);

  service(27, PDPrefSetReadingDirection)(2);
  EXPECT_FALSE(PDDocIsLeftToRight(doc));
  EXPECT_EQ(service(37, PDPrefGetReadingDirection)(), 2);
  PDPrefSetReadingDirection(0);
  EXPECT_TRUE(PDDocIsLeftToRight(doc));
  PDDocClose(other);
  // The holder would otherwise release the page at the end of the scope, after the document has
  // been closed.
  page.Release();
  PDDocClose(doc);
}

// Full screen takes the place of the page mode in the catalog, so the other mode has to be kept
// elsewhere. It can be read meanwhile and stands in the catalog again when full screen ends.
TEST(Documents, FullScreenKeepsTheOtherMode) {
  TestDoc doc(small);
  PDDocSetPageMode(doc, kPDPageModeUseOutlines);
  PDDocSetFullScreen(doc, true);
  EXPECT_TRUE(PDDocGetFullScreen(doc));
  EXPECT_EQ(PDDocGetPageMode(doc), kPDPageModeUseOutlines);
  PDDocSetFullScreen(doc, false);
  EXPECT_EQ(KelNameValue(KelDictGet(KelDocGetRoot(PDDocGetKelDoc(doc)), atoms::PageMode)),
            atoms::UseOutlines);
  EXPECT_RAISE(err::badParameter, PDDocSetPageMode(doc, 5));
}

TEST(Documents, SayHowTheyOpen) {
  TestDoc doc({{1, "<</Type/Catalog/Pages 2 0 R/OpenAction[3 0 R/Fit]/PageLayout/TwoPageLeft/PageMode/Odd>>"},
               {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
               {3, "<</Type/Page/Parent 2 0 R>>"}},
              "/ID[<0102030405><0A0B>]");
  // Shorter than the first identifier, which has five bytes. The result is the number of bytes
  // copied, 4, and not the full length.
  uint8_t id[4] = {};
  EXPECT_EQ(PDDocGetID(doc, 0, id, sizeof id), 4);
  EXPECT_EQ(id[3], 4);
  EXPECT_EQ(PDDocGetID(doc, 1, id, sizeof id), 2);
  EXPECT_EQ(id[0], 10);
  EXPECT_RAISE(err::badParameter, PDDocGetID(doc, 2, id, sizeof id));

  // An unknown name in the file reads as no mode, whereas a client that sets an unknown number
  // gets an error.
  EXPECT_EQ(PDDocGetPageMode(doc), kPDPageModeNone);
  EXPECT_EQ(PDDocGetPageLayout(doc), kPDLayoutTwoPageLeft);
  PDDocSetPageLayout(doc, kPDLayoutNone);
  EXPECT_FALSE(KelDictKnown(doc.catalog(), atoms::PageLayout));
  EXPECT_RAISE(err::badParameter, PDDocSetPageLayout(doc, 7));
  EXPECT_EQ(KelObjGetType(PDDocGetOpenAction(doc)), KelTypeArray);
  PDDocRemoveOpenAction(doc);
  EXPECT_EQ(KelObjGetType(PDDocGetOpenAction(doc)), KelTypeNull);
  PDDocClearFlags(doc, kPDDocModified);
  // There is no action left to remove, so setting null must not mark the document as changed.
  PDDocSetOpenAction(doc, KelNewNull());
  EXPECT_EQ(PDDocGetFlags(doc), 0u);

  AcquiredPDPage page(doc, 0);
  PDPageSetUserUnitSize(page, 2);
  EXPECT_EQ(PDPageGetUserUnitSize(page), 2);
  uint16_t major, minor;
  PDDocGetVersion(doc, &major, &minor);
  // A user unit needs PDF 1.6, so setting one has to bring the version to that.
  EXPECT_EQ(minor, 6);
  for (float size : {0.0f, -1.0f, 1.0f / 0.0f})
    EXPECT_RAISE(err::badParameter, PDPageSetUserUnitSize(page, size));
}

// Closing a document removes it from the list that is being walked. The function would go on up to
// the fifth call, so a count of 3 shows that none was skipped or met twice. It also requires that
// no earlier test left a document open.
TEST(Documents, MayCloseWhileTheyAreCounted) {
  for (int i = 0; i < 3; ++i) PDDocCreate();
  int count = 0;
  auto closeIt = [](PDDoc doc, void* data) -> BXBool {
    PDDocClose(doc);
    return ++*static_cast<int*>(data) < 5;
  };
  PDEnumDocs(closeIt, &count);
  EXPECT_EQ(count, 3);
}

TEST(Metadata, KeywordsOfBothSidesMerge) {
  // The quotes make the second subject a single item whose commas still separate keywords. Both
  // subjects must therefore merge with "a, b" to the same three.
  for (const char* subject : {"b; c", "\"a, b, c\""}) {
    PDDoc doc = PDDocCreate();
    PDDocSetInfo(doc, "Keywords", "a, b", 4);
    // A reference to the packet held by the document, not a copy: changes through it are seen by
    // the merge, and it must not be used after the close.
    TXMPMeta& xmp = *PDDocGetXMPMetaCache(doc);
    xmp.SeparateArrayItems(xmp::dublinCore, "subject", subject);
    TextHolder merged(PDDocGetMergedXAPKeywords(doc));
    EXPECT_EQ(BXTextToUnicodeString(merged.get()), "a; b; c");
    PDDocMergeXAPKeywords(doc);
    EXPECT_EQ(info(doc, "Keywords"), "a; b; c");
    PDDocClose(doc);
  }
}

TEST(Metadata, KeywordsWithSeparatorsStayWhole) {
  PDDoc doc = PDDocCreate();
  // Quotes keep a separator inside a keyword, and a doubled quote stands for one, so the last
  // keyword is 5" disk; new.
  const std::string keywords = "\"Paris, France\"; Rome; \"5\"\" disk; new\"";
  PDDocSetInfo(doc, "Keywords", keywords.data(), static_cast<int32_t>(keywords.size()));
  TXMPMeta& xmp = *PDDocGetXMPMetaCache(doc);
  xmp.SeparateArrayItems(xmp::dublinCore, "subject", "Rome; \"Oslo; Norway\"");
  // The second merge starts from the result of the first and must change nothing: Rome, present on
  // both sides, is still listed once.
  for (int merge = 0; merge < 2; ++merge) {
    PDDocMergeXAPKeywords(doc);
    EXPECT_EQ(info(doc, "Keywords"), keywords + "; \"Oslo; Norway\"");
    EXPECT_EQ(xmp.GetItems(xmp::dublinCore, "subject"),
              (Vector<String>{"Paris, France", "Rome", "5\" disk; new", "Oslo; Norway"}));
  }
  PDDocClose(doc);
}

TEST(Metadata, KeywordsWithControlCharactersLeaveTheXMPReadable) {
  PDDoc doc = PDDocCreate();
  // XML cannot hold the character 1 as it is, so it has to be written in another way that reads
  // back to the same byte. Otherwise the packet taken below could not be set again.
  PDDocSetInfo(doc, "Keywords", "a\x01z, b", 6);
  PDDocMergeXAPKeywords(doc);
  PDDocMergeXAPKeywords(doc);
  EXPECT_EQ(info(doc, "Keywords"), "a\x01z; b");
  TextHolder text(PDDocGetXAPMetadata(doc));
  PDDocSetXAPMetadata(doc, text.get());
  EXPECT_EQ(info(doc, "Keywords"), "a\x01z; b");
  PDDocClose(doc);
}

TEST(Metadata, QualifiersMayBeAttributes) {
  const TXMPMeta read(
      "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' xmlns:q='urn:q'>"
      "<rdf:Description rdf:about='' xmlns:n='urn:n'><n:text rdf:value='word' q:scheme='a'/>"
      "<n:link rdf:resource='urn:there' q:scheme='b'/></rdf:Description></rdf:RDF>");
  // The second packet is what the first one writes. There the qualifiers are elements, so both
  // spellings are read and must give the same values.
  for (const TXMPMeta& xmp : {read, TXMPMeta(read.Serialize(XMPForm::text))}) {
    EXPECT_EQ(xmp.GetProperty("urn:n", "text"), "word");
    EXPECT_EQ(xmp.GetProperty("urn:n", "link"), "urn:there");
    const String packet = xmp.Serialize(XMPForm::text);
    EXPECT_NE(packet.find("<q:scheme>a</q:scheme>"), packet.npos) << packet;
    EXPECT_NE(packet.find("<q:scheme>b</q:scheme>"), packet.npos) << packet;
  }
}

// Wraps the properties as they are, without escaping, so they must be well-formed XML and declare
// their own namespaces.
std::string packetWith(const std::string& properties) {
  return "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about=''>" +
         properties + "</rdf:Description></rdf:RDF>";
}

TEST(Metadata, AClientMayReplaceTheStream) {
  PDDoc doc = PDDocCreate();
  // Writes the stream straight into the catalog, past the functions that keep Info and XMP in
  // step. The document has to notice the new stream when it is next asked.
  const auto replace = [&](const std::string& properties) {
    TextHolder packet(BXTextFromUnicode(packetWith(properties).c_str(), kBXTextUTF8));
    KelDictSetXAPMetadata(KelDocGetRoot(PDDocGetKelDoc(doc)), packet.get());
  };
  PDDocSetInfo(doc, "Title", "Old", 3);
  replace("<n:a xmlns:n='urn:n'>new</n:a>");
  EXPECT_EQ(PDDocGetXMPMetaCache(doc)->GetProperty("urn:n", "a"), "new");

  PDDocSetInfo(doc, "ModDate", "D:20260102", 10); /* newer than a packet without a date */
  replace("<dc:title xmlns:dc='http://purl.org/dc/elements/1.1/'>New</dc:title>");
  // Title in the pdf schema reads the item of dc:title, the property that was in fact written.
  EXPECT_EQ(PDDocGetXMPMetaCache(doc)->GetProperty(xmp::pdf, "Title"), "New");
  EXPECT_EQ(info(doc, "Title"), "New");

  /* What a client has left as it was does not undo a later change. */
  PDDocSetInfo(doc, "Title", "Newer", 5);
  // The title equals the one in the stream before and so is no change by the client, unlike n:a.
  // That is why "Newer" stays and "b" arrives.
  replace("<dc:title xmlns:dc='http://purl.org/dc/elements/1.1/'>New</dc:title><n:a xmlns:n='urn:n'>b</n:a>");
  EXPECT_EQ(info(doc, "Title"), "Newer");
  EXPECT_EQ(PDDocGetXMPMetaCache(doc)->GetProperty(xmp::pdf, "Title"), "Newer");
  EXPECT_EQ(PDDocGetXMPMetaCache(doc)->GetProperty("urn:n", "a"), "b");

  /* Nor does it undo what only the XMP has, or a deletion. */
  PDDocGetXMPMetaCache(doc)->SetProperty("urn:n", "a", "c");
  PDDocGetXMPMetaCache(doc)->DeleteProperty(xmp::dublinCore, "title");
  // Compared with the stream before, only n:d is new. The title stays deleted, n:a keeps "c", and
  // of the two entries for n:d the first is taken.
  replace(
      "<dc:title xmlns:dc='http://purl.org/dc/elements/1.1/'>New</dc:title><n:a xmlns:n='urn:n'>b</n:a>"
      "<n:d xmlns:n='urn:n'>d</n:d><n:d xmlns:n='urn:n'>listed twice</n:d>");
  EXPECT_EQ(PDDocGetXMPMetaCache(doc)->GetProperty("urn:n", "a"), "c");
  EXPECT_EQ(PDDocGetXMPMetaCache(doc)->GetProperty("urn:n", "d"), "d");
  EXPECT_FALSE(PDDocGetXMPMetaCache(doc)->GetProperty(xmp::pdf, "Title"));
  PDDocClose(doc);
}

/* Whoever edits the packet has not seen it. */
TEST(Metadata, InformationThatThePacketLacksStays) {
  PDDoc doc = PDDocCreate();
  const KelDoc kel = PDDocGetKelDoc(doc);
  const std::string packet = packetWith("<n:a xmlns:n='urn:n'>new</n:a>");
  for (const char* key : {"Title", "Size [mm]"}) PDDocSetInfo(doc, key, "Old", 3);
  // Put in by hand after the information was set, so the packet lacks both keys. When the client
  // hands it back, a missing key must not be taken for a deletion.
  KelDictPut(KelDocGetRoot(kel), atoms::Metadata, PDDocNewMetadataStream(kel, packet));
  TextHolder seen(PDDocGetXAPMetadata(doc));
  EXPECT_EQ(BXTextToUnicodeString(seen.get()).find("Old"), String::npos);
  PDDocSetXAPMetadata(doc, seen.get());
  for (const char* key : {"Title", "Size [mm]"}) EXPECT_EQ(info(doc, key), "Old");
  PDDocClose(doc);
}

TEST(Metadata, PacketsMayBeInAnyUnicodeEncoding) {
  const std::string text = packetWith("<n:a xmlns:n='urn:n'>caf\xC3\xA9</n:a>");
  const String16 units = readUnicode(text, kBXTextUTF8);
  for (const int16_t format : {kBXTextUTF8, kBXTextUTF16BE, kBXTextUTF32BE}) {
    // The units have 1, 2 and 4 bytes. The encoding has to be recognized from the bytes
    // themselves, with a byte order mark or without.
    const int unit = static_cast<int>(unicodeUnitSize(format));
    for (const std::u16string_view mark : {u"", u"\xFEFF"}) {
      String packet = writeUnicode(String16(mark) + units + u"\n", format);
      for (const bool swapped : {false, true}) {
        SCOPED_TRACE(testing::Message() << format << mark.size() << swapped);
        EXPECT_EQ(TXMPMeta(packet).GetProperty("urn:n", "a"), "caf\xC3\xA9");
        // Turns the bytes of each unit around, so the second pass reads the little-endian form.
        // For UTF-8 this changes nothing.
        for (auto at = packet.begin(); at != packet.end(); at += unit) std::reverse(at, at + unit);
      }
    }
  }
}

TEST(Metadata, APathMayNameALanguage) {
  TXMPMeta xmp(
      packetWith("<dc:title xmlns:dc='http://purl.org/dc/elements/1.1/'><rdf:Alt><rdf:li "
                 "xml:lang='x-default'>One</rdf:li>"
                 "<rdf:li xml:lang='de'>Eins</rdf:li></rdf:Alt></dc:title>"));
  EXPECT_EQ(xmp.GetProperty(xmp::dublinCore, "title[?xml:lang=\"de\"]"), "Eins");
  xmp.SetProperty(xmp::dublinCore, "title[?xml:lang='de']", "Neu");
  // The item for German was second and still is, so setting by language changed it in place and
  // added none.
  EXPECT_EQ(xmp.GetProperty(xmp::dublinCore, "title[2]"), "Neu");
  EXPECT_EQ(xmp.GetProperty(xmp::pdf, "Title"), "One");
  // A language that is not there gives no value, while a path that is badly written raises an
  // error. Items are counted from 1, so 0 is such a path.
  EXPECT_FALSE(xmp.GetProperty(xmp::dublinCore, "title[?xml:lang='fr']"));
  for (const char* path : {"title[?xml:lang=de]", "title[?='de']", "title[?xml:lang=']", "title[0]"})
    EXPECT_RAISE(err::badParameter, xmp.GetProperty(xmp::dublinCore, path)) << path;
}

TEST(Metadata, DublinCoreKeepsTheFormOfItsSchema) {
  TXMPMeta xmp(
      packetWith("<dc:title xmlns:dc='http://purl.org/dc/elements/1.1/'><rdf:Alt><rdf:li "
                 "xml:lang='de'>Eins</rdf:li>"
                 "<rdf:li xml:lang='x-default'>One</rdf:li></rdf:Alt></dc:title>"));
  // A title set without a language goes to the x-default item, here the second one, and leaves the
  // German one alone.
  xmp.SetProperty(xmp::dublinCore, "title", "Two");
  EXPECT_EQ(xmp.GetItems(xmp::dublinCore, "title"), (Vector<String>{"Eins", "Two"}));
  // Paths that a client sets as plain text, and what the packet must then contain: an ordered
  // list, an unordered one, a text with a language, or just the text. With or without an index the
  // form is the same.
  const std::pair<const char*, const char*> cases[] = {
      {"creator", "<rdf:Seq>"},        {"subject", "<rdf:Bag>"},
      {"subject[1]", "<rdf:Bag>"},     {"description", "x-default"},
      {"description[1]", "x-default"}, {"source", "<dc:source>text</dc:source>"}};
  for (const auto& [path, expected] : cases) {
    TXMPMeta fresh;
    fresh.SetProperty(xmp::dublinCore, path, "text");
    EXPECT_EQ(fresh.GetProperty(xmp::dublinCore, path), "text");
    const String packet = fresh.Serialize(XMPForm::text);
    EXPECT_NE(packet.find(expected), packet.npos) << packet;
  }
}

TEST(Metadata, APathThatCannotBeMadeChangesNothing) {
  TXMPMeta xmp;
  xmp.SetProperty(xmp::basic, "Label", "text");
  const String before = xmp.Serialize(XMPForm::text);
  // Label is a text and has no items, and Nickname does not exist, so it cannot have a second item
  // before a first. The comparison of whole packets shows that no empty array was left behind.
  for (const char* path : {"Label[3]", "Nickname[2]"})
    EXPECT_RAISE(err::badParameter, xmp.SetProperty(xmp::basic, path, "new"));
  EXPECT_EQ(xmp.Serialize(XMPForm::text), before);
}

TEST(Metadata, AllAuthorsAreReadAndStoredAgain) {
  PDDoc doc = PDDocCreate();
  TXMPMeta& xmp = *PDDocGetXMPMetaCache(doc);
  xmp.SeparateArrayItems(xmp::dublinCore, "creator", "Ann; Bob");
  char authors[32];
  const int32_t length = PDDocGetInfo(doc, "Author", authors, sizeof authors);
  EXPECT_STREQ(authors, "Ann; Bob");
  // Stores just what was read. The joined text must be split again, or the two authors would
  // become one named "Ann; Bob".
  PDDocSetInfo(doc, "Author", authors, length);
  EXPECT_EQ(xmp.GetItems(xmp::dublinCore, "creator"), (Vector<String>{"Ann", "Bob"}));
  PDDocClose(doc);
}

TEST(Metadata, ANewAuthorReplacesTheOthers) {
  PDDoc doc = PDDocCreate();
  TXMPMeta& xmp = *PDDocGetXMPMetaCache(doc);
  xmp.SeparateArrayItems(xmp::dublinCore, "creator", "Ann; Bob");
  // With a comma the text still counts as two authors, while a single name replaces both.
  PDDocSetInfo(doc, "Author", "Ann, Bob", 8);
  EXPECT_EQ(xmp.GetItems(xmp::dublinCore, "creator").size(), 2u);
  PDDocSetInfo(doc, "Author", "Zed", 3);
  EXPECT_EQ(xmp.GetItems(xmp::dublinCore, "creator"), Vector<String>{"Zed"});
  PDDocClose(doc);
}

TEST(Metadata, ANewTextKeepsTheLanguageOfItsItem) {
  TXMPMeta xmp;
  // Creates the item with the language x-default, and the change by index on the next line must
  // leave that in place.
  xmp.SetProperty(xmp::pdf, "Title", "Old");
  xmp.SetProperty(xmp::dublinCore, "title[1]", "New");
  const String packet = xmp.Serialize(XMPForm::text);
  EXPECT_NE(packet.find("<rdf:li xml:lang=\"x-default\">New</rdf:li>"), packet.npos) << packet;
}

TEST(Metadata, InformationAndXMPStayInStep) {
  PDDoc doc = PDDocCreate();
  PDDocSetInfo(doc, "Title", "A <title> & more", 16);
  PDDocSetInfo(doc, "Custom Key", "value", 5);
  // The date goes into the XMP in its ISO form, with +01:30 for +01'30', and has to come back in
  // the form of Info.
  PDDocSetInfo(doc, "CreationDate", "D:20040102030405+01'30'", 23);
  TXMPMeta& xmp = *PDDocGetXMPMetaCache(doc);
  EXPECT_EQ(*xmp.GetProperty(xmp::dublinCore, "title"), "A <title> & more");
  EXPECT_EQ(*xmp.GetProperty(xmp::basic, "CreateDate"), "2004-01-02T03:04:05+01:30");

  TextHolder text(PDDocGetXAPMetadata(doc));
  TXMPMeta read(BXTextToUnicodeString(text.get()));
  EXPECT_EQ(*read.GetProperty(xmp::dublinCore, "title"), "A <title> & more");
  read.SetProperty(xmp::pdf, "Title", "Another");
  // Takes the way of a client that edits the packet: read it all, change the title, write it and
  // set it. Info must follow the new title and keep the other entries.
  TextHolder changed(textFromUTF8(read.Serialize(XMPForm::packet)));
  PDDocSetXAPMetadata(doc, changed.get());
  EXPECT_EQ(info(doc, "Title"), "Another");
  EXPECT_EQ(info(doc, "Custom Key"), "value");
  EXPECT_EQ(info(doc, "CreationDate"), "D:20040102030405+01'30'");

  TextHolder broken(BXTextFromPDText("<no xmp"));
  // The packet is refused before anything is stored, so the title set earlier is still there.
  EXPECT_RAISE(err::notXMP, PDDocSetXAPMetadata(doc, broken.get()));
  EXPECT_EQ(info(doc, "Title"), "Another");
  PDDocClose(doc);
}

TEST(Metadata, APacketThatExpandsEntitiesIsRefused) {
  // The entities are declared but never used: declaring them is enough to be refused. The second
  // packet has 100000 elements inside each other, which would use up the stack of a reader that
  // calls itself for each level.
  const char bomb[] =
      "<!DOCTYPE x [<!ENTITY a \"aaaaaaaaaa\"><!ENTITY b \"&a;&a;&a;&a;&a;&a;\">]>"
      "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"/>";
  EXPECT_RAISE(err::notXMP, TXMPMeta(bomb));
  std::string deep;
  for (int i = 0; i < 100000; ++i) deep += "<a>";
  EXPECT_RAISE(err::notXMP, TXMPMeta(deep));
}

TEST(Metadata, APacketThatRepeatsAHugeNamespaceIsRefused) {
  std::string items;
  for (int i = 0; i < 300; ++i) items += "<n:a/>";
  // A megabyte of namespace for 300 items would take about 300 megabytes if each item kept its own
  // copy.
  const std::string schema(1 << 20, 'n');
  EXPECT_RAISE(err::notXMP, TXMPMeta(packetWith("<n:all xmlns:n='" + schema + "'>" + items + "</n:all>")));
}

// The language stands on the value inside the resource and not on the property, and must still be
// there after reading and writing.
TEST(Metadata, AQualifiedValueKeepsItsLanguage) {
  const TXMPMeta xmp(
      packetWith("<n:a xmlns:n='urn:n' rdf:parseType='Resource'><rdf:value "
                 "xml:lang='de'>ja</rdf:value><n:b>1</n:b></n:a>"));
  EXPECT_NE(xmp.Serialize(XMPForm::packet).find("xml:lang=\"de\""), String::npos);
}

TEST(Metadata, ATitleMayHoldAnArrayOfNothing) {
  TXMPMeta xmp(
      packetWith("<dc:title xmlns:dc='http://purl.org/dc/elements/1.1/'>"
                 "<rdf:Alt><rdf:li><rdf:Alt/></rdf:li></rdf:Alt></dc:title>"));
  EXPECT_FALSE(xmp.GetProperty(xmp::pdf, "Title"));
  // The item holds an empty array where a text is expected. It reads as no title, and setting one
  // must still work.
  xmp.SetProperty(xmp::pdf, "Title", "New");
  EXPECT_EQ(*xmp.GetProperty(xmp::pdf, "Title"), "New");
}

TEST(Metadata, EntriesThatXMPCannotSayKeepNoOthersFromIt) {
  TestDoc doc({{1, "<</Type/Catalog/Pages 2 0 R>>"},
               {2, "<</Type/Pages/Kids[]/Count 0>>"},
               {3,
                "<</Odd/Name/Number 5/ (no key)/Trapped/True/CreationDate(long ago)/A#20b(\\001 and "
                "\\376)/Last(l)>>"}},
              "/Info 3 0 R");
  // Last comes after the entries that are no text, have an empty key or cannot be written as they
  // are, so finding it shows that none of them ended the packet early.
  TextHolder all(PDDocGetXAPMetadata(doc));
  TXMPMeta read(BXTextToUnicodeString(all.get()));
  EXPECT_EQ(*read.GetProperty(xmp::pdf, "Trapped"), "True");
  // A date that cannot be read as one is kept as text under a name of its own, from which it comes
  // back below.
  EXPECT_EQ(*read.GetProperty(xmp::pdf, "CreationDate--Text"), "long ago");
  EXPECT_EQ(*read.GetProperty(xmp::pdfx, "Last"), "l");
  PDDocSetXAPMetadata(doc, all.get()); /* and all of it comes back */
  EXPECT_EQ(info(doc, "CreationDate"), "long ago");
  EXPECT_EQ(info(doc, "A b"), "\001 and \xFE");
  EXPECT_EQ(atomText(PDDocGetTrapped(doc)), "True");
}

TEST(Metadata, TheLastDateStands) {
  PDDoc doc = PDDocCreate();
  for (const char* date : {"D:20040102030405Z", "some day", "D:20050102030405Z"}) {
    PDDocSetInfo(doc, "CreationDate", date, static_cast<int32_t>(strlen(date)));
    // Makes the XMP look newer than Info, yet the value set last must win, before and after the
    // step that precedes saving. In the third round the text "some day" must not come back.
    PDDocSetXMPMetadataDate(doc, {2050, 1, 1});
    EXPECT_EQ(info(doc, "CreationDate"), date);
    PDDocSyncXMPForSave(doc, {});
    EXPECT_EQ(info(doc, "CreationDate"), date);
  }
  PDDocClose(doc);
}

TEST(Metadata, WhatClientsSetCanBeReadAgain) {
  PDDoc doc = PDDocCreate();
  // Sets a value and reads it back by the same path, so a path that is refused raises an error
  // before anything is compared.
  auto set = [&](const char* schema, const char* prefix, const char* path, const char* value) {
    TextHolder a(textFromUTF8(schema)), b(textFromUTF8(prefix)), c(textFromUTF8(path)),
        d(textFromUTF8(value));
    PDDocSetXAPMetadataProperty(doc, a.get(), b.get(), c.get(), d.get());
    TextHolder read(PDDocGetXAPMetadataProperty(doc, a.get(), c.get()));
    EXPECT_EQ(BXTextToUnicodeString(read.get()), value);
  };
  set("urn:mine", "my:", "record/field", "<\001 \xE2\x86\x82>");
  // These paths hold parts that are no XML names, so a packet that contained them could not be
  // read again.
  for (const char* path : {"a b", "a><b", "1", "record/x y"})
    EXPECT_RAISE(err::badParameter, set("urn:mine", "my", path, "v"));
  EXPECT_RAISE(err::badParameter, set("urn:other", "p q", "a", "v"));
  EXPECT_RAISE(err::badParameter, set("", "p", "a", "v"));
  TextHolder all(PDDocGetXAPMetadata(doc));
  // The whole packet, with its markup and control characters, must be accepted as input.
  PDDocSetXAPMetadata(doc, all.get());
  PDDocClose(doc);
}

TEST(Metadata, TrappingCanBeSetAndForgotten) {
  PDDoc doc = PDDocCreate();
  TextHolder schema(textFromUTF8("http://ns.adobe.com/pdf/1.3/")), name(textFromUTF8("Trapped"));
  // The empty text stands for the null atom, which forgets the setting: the XMP then gives an
  // empty text.
  for (const char* value : {"True", "Unknown", ""}) {
    const BXAtom trapped = *value ? BXAtomFromString(value) : BXAtomNull;
    PDDocSetTrapped(doc, trapped);
    EXPECT_EQ(PDDocGetTrapped(doc), trapped);
    TextHolder inXMP(PDDocGetXAPMetadataProperty(doc, schema.get(), name.get()));
    EXPECT_EQ(BXTextToUnicodeString(inXMP.get()), value);
  }
  PDDocClose(doc);
}

/* Takes a minute when each key looks through those before it. */
TEST(Metadata, InformationMayHaveManyKeys) {
  std::string entries;
  for (int i = 0; i < 30000; ++i) entries += "/K" + std::to_string(i) + "(v)";
  TestDoc doc({{1, "<</Type/Catalog/Pages 2 0 R>>"},
               {2, "<</Type/Pages/Kids[]/Count 0>>"},
               {3, "<<" + entries + ">>"}},
              "/Info 3 0 R");
  PDDocSyncXMPForSave(doc, {});
  EXPECT_EQ(info(doc, "K29999"), "v");
}

/* Takes minutes when every namespace looks for a free prefix from the beginning. */
TEST(Metadata, ManyNamespacesMayShareAPrefix) {
  std::string properties;
  // Each namespace asks for the prefix a, so writing them all in one packet needs a different
  // prefix for each. The last one is read back.
  for (int i = 0; i < 50000; ++i) properties += "<a:b xmlns:a='urn:" + std::to_string(i) + "'>v</a:b>";
  TXMPMeta again(TXMPMeta(packetWith(properties)).Serialize(XMPForm::text));
  EXPECT_EQ(*again.GetProperty("urn:49999", "b"), "v");
}

TEST(Metadata, WhatTheLibraryDoesNotKnowIsKept) {
  // Holds a property written as an attribute, a list with a language, a record and a link, none
  // from a schema known here. Each is asked for after one round of writing and reading.
  const char packet[] =
      "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>"
      "<rdf:Description rdf:about='' xmlns:my='urn:mine' my:simple='one'>"
      "<my:list><rdf:Bag><rdf:li>x</rdf:li><rdf:li xml:lang='de'>y</rdf:li></rdf:Bag></my:list>"
      "<my:record rdf:parseType='Resource'><my:field>z</my:field></my:record>"
      "<my:link rdf:resource='urn:there'/></rdf:Description></rdf:RDF></x:xmpmeta>";
  TXMPMeta again(TXMPMeta(packet).Serialize(XMPForm::packet, 100));
  EXPECT_EQ(*again.GetProperty("urn:mine", "my:simple"), "one");
  EXPECT_EQ(*again.GetProperty("urn:mine", "list[2]"), "y");
  EXPECT_EQ(*again.GetProperty("urn:mine", "record/field"), "z");
  EXPECT_EQ(*again.GetProperty("urn:mine", "link"), "urn:there");
}

TEST(HostText, DatesNeverOutgrowTheirBuffer) {
  // The last field counts half hours from Greenwich, so 11 is written as +05'30'.
  BXTimeRec time = {2005, 1, 31, 12, 0, 0, 0, 0, 11};
  char text[28];
  PDFormatDateString(time, text, sizeof text);
  EXPECT_STREQ(text, "D:20050131120000+05'30'");
  BXTimeRec read;
  EXPECT_TRUE(PDParseDateString(text, &read));
  EXPECT_EQ(read.gmtOffset, 11);
  // Fills the fields with large negative numbers, which need more digits than a real date. The
  // text must still end within the 28 bytes.
  memset(&time, 0x80, sizeof time);
  PDFormatDateString(time, text, sizeof text);
  EXPECT_LT(strlen(text), sizeof text);
}

TEST(HostText, GoesByteByByteToo) {
  char text[] = "a \x84 \xE9\x18"; /* a long dash, and an accent that the host does not have */
  // Source and target are the same buffer, so the conversion has to work in place. The accent
  // becomes a space and cannot come back.
  PDXlateToHost(text, text, sizeof text);
  EXPECT_STREQ(text, "a \x97 \xE9 ");
  PDXlateToPDFDocEnc(text, text, sizeof text);
  EXPECT_STREQ(text, "a \x84 \xE9 ");
}

TEST(HostText, GoesToPDFTextAndBack) {
  char text[64];
  int32_t length = PDXlateToExtPDFDocEnc("caf\xE9", 4, false, text, sizeof text);
  EXPECT_EQ(std::string(text, static_cast<size_t>(length)), "caf\xE9");
  // The true asks for Unicode even where plain bytes would do: a byte order mark and two bytes for
  // each letter, 6 in all.
  length = PDXlateToExtPDFDocEnc("ab", 2, true, text, sizeof text);
  EXPECT_EQ(std::string(text, static_cast<size_t>(length)), std::string("\xFE\xFF\0a\0b", 6));
  // Without a buffer the call only tells how many bytes the result needs.
  EXPECT_EQ(PDXlateToExtHost(text, length, nullptr, 0), 2);
}

TEST(HostText, MayHaveSeveralBytesForACharacter) {
  constexpr uint32_t shiftJIS = 128;
  const uint32_t before = PDGetHostEncoding();
  PDSetHostEncoding(shiftJIS, 0);
  // Counts the bytes that follow the first one: 1 for a character of two bytes, 0 for a single
  // letter.
  EXPECT_EQ(PDHostMBLen("\x82\xA0"), 1);
  EXPECT_EQ(PDHostMBLen("a"), 0);
  char text[8];
  EXPECT_EQ(PDXlateToExtPDFDocEnc("\x82\xA0", 2, false, text, sizeof text), 4);
  EXPECT_EQ(std::string(text, 4), "\xFE\xFF\x30\x42");
  EXPECT_EQ(PDXlateToExtHost("\xFE\xFF\x30\x42", 4, text, sizeof text), 2);
  EXPECT_EQ(std::string(text, 2), "\x82\xA0");
  // The encoding is shared by the process, and the other tests here expect the one from before.
  PDSetHostEncoding(before, 0);
}

TEST(Preferences, KeepEachItsOwnValue) {
  const BXAtom popup = BXAtomFromString("Popup"), text = BXAtomFromString("Text");
  PDPrefSetGreekLevel(5);
  PDPrefSetAntialiasLevel(7);
  PDPrefSetAnnotZoomFactor(2.5f);
  PDPrefSetDontDrawAnnot(popup, true);
  // Family 2 is set as well but must read as not set below, where only 1 and 4 are expected.
  for (int32_t family : {1, 2, 4}) PDPrefSetSuppressICCSpaces(family, true);
  EXPECT_EQ(PDPrefGetGreekLevel(), 5);
  EXPECT_EQ(PDPrefGetAntialiasLevel(), 7);
  EXPECT_EQ(PDPrefGetAnnotZoomFactor(), 2.5f);
  EXPECT_TRUE(PDPrefGetDontDrawAnnot(popup));
  EXPECT_FALSE(PDPrefGetDontDrawAnnot(text));
  for (int32_t family = 0; family < 6; ++family)
    EXPECT_EQ(PDPrefGetSuppressICCSpaces(family) != 0, family == 1 || family == 4) << family;
  // Preferences outlast the test, so they are put back for those that follow.
  PDPrefSetGreekLevel(0);
  PDPrefSetAntialiasLevel(0);
  PDPrefSetAnnotZoomFactor(1);
  PDPrefSetDontDrawAnnot(popup, false);
  EXPECT_FALSE(PDPrefGetDontDrawAnnot(popup));
  for (int32_t family : {1, 4}) PDPrefSetSuppressICCSpaces(family, false);
}

// A listener for events with different arguments: it closes the document, which comes first, and
// ignores the rest. The type of the event's procedure decides which version is made.
template <class... Rest>
void closeIt(PDDoc doc, Rest...) {
  PDDocClose(doc);
}

// Runs an action while a listener closes the document from under it, and expects the document to
// be gone afterwards. Whether the action itself raises an error does not matter, so attempt
// catches it and the listener is taken away in either case.
template <class Procedure>
void expectClosed(int32_t event, Procedure listener, void (*act)(PDDoc)) {
  SCOPED_TRACE(event);
  const PDDoc doc = PDDocCreate();
  // Three pages are enough for the moves and deletions below. They are made before the listener is
  // registered, or adding them would already close the document.
  for (int n = 0; n < 3; ++n) PDPageRelease(PDDocCreatePage(doc, kPDLastPage, {0, 9 << 16, 9 << 16, 0}));
  BWExtensionMgrRegisterNotification(event, nullptr, BXProcedure(listener), nullptr);
  (void)attempt([&] { act(doc); });
  BWExtensionMgrUnregisterNotification(event, nullptr, BXProcedure(listener), nullptr);
  PDDocClose(PDDocCreate()); /* a document that a page kept open goes when the next one is opened */
  EXPECT_RAISE(err::badParameter, PDDocGetNumPages(doc));
}

TEST(Documents, AListenerMayCloseTheOneThatItHearsOf) {
  expectClosed(kBXNotifyDocWillInsertPages, BXNotifyDocWillInsertPagesProc{closeIt},
               [](PDDoc doc) { PDPageRelease(PDDocCreatePage(doc, 0, {0, 9 << 16, 9 << 16, 0})); });
  expectClosed(kBXNotifyDocWillMovePages, BXNotifyDocWillMovePagesProc{closeIt},
               [](PDDoc doc) { PDDocMovePage(doc, 2, 0); });
  expectClosed(kBXNotifyDocWillDeletePages, BXNotifyDocWillDeletePagesProc{closeIt},
               [](PDDoc doc) { PDDocDeletePages(doc, 0, 1, nullptr, nullptr); });
  // Deleting pages is also announced as a change of pages, so the same action is tried with the
  // more general event.
  expectClosed(kBXNotifyDocWillChangePages, BXNotifyDocWillChangePagesProc{closeIt},
               [](PDDoc doc) { PDDocDeletePages(doc, 0, 1, nullptr, nullptr); });

  const BXNotifyDocDidOpenProc refuse = closeIt;
  BWExtensionMgrRegisterNotification(kBXNotifyDocDidOpen, nullptr, BXProcedure(refuse), nullptr);
  // The listener closes the document before its creator gets it, so there is nothing to return and
  // an error is raised instead.
  EXPECT_RAISE(err::noSuchDocument, PDDocCreate());
  // Left in place, the listener would close every document that a later test creates.
  BWExtensionMgrUnregisterNotification(kBXNotifyDocDidOpen, nullptr, BXProcedure(refuse), nullptr);
}

}  // namespace
