/* Destinations, transitions, file specifications, embedded files, thumbnails and page tokens. */
#include <unistd.h>

#include <cstring>

#include "document/destinations.h"
#include "document/embedded_files.h"
#include "document/error_codes.h"
#include "document/pages/thumbnails.h"
#include "pdf.h"
#include "raises.h"
#include "support/files/file_system.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

// BXFixed holds 16 integer and 16 fraction bits, so 1.0 is 65536 and 0.5 is 32768.
constexpr BXFixed one = 1 << 16;

TEST(Destinations, FollowThePagesRotation) {
  struct Case {
    int rotation;
    BXAtom type;
    int left, top; /* as they are read back; -1: unspecified */
  };
  // The corner read back is the one that a clockwise turn brings to the upper left. From a rect of
  // 100, 700, 300, 500, a turn of 90 gives the lower left corner (100, 500), and 180 gives the
  // lower right (300, 500). FitH and FitV keep a single edge: at 90 the page's left side is shown
  // on top, so FitH reads back 100 as its top.
  const Case cases[] = {
      {0, atoms::XYZ, 100, 700},   {90, atoms::XYZ, 100, 500},  {180, atoms::XYZ, 300, 500},
      {270, atoms::XYZ, 300, 700}, {0, atoms::FitH, -1, 700},   {90, atoms::FitH, -1, 100},
      {180, atoms::FitV, 300, -1}, {270, atoms::FitV, 700, -1},
  };
  const BXFixedRect rect = {100 * one, 700 * one, 300 * one, 500 * one};
  PDDoc doc = newDocWithPages(2);
  // The second page is used so that the index read back, 1, can't be mistaken for a zero left by
  // default.
  AcquiredPDPage page(doc, 1);
  for (const Case& test : cases) {
    PDPageSetRotate(page, test.rotation);
    PDViewDest dest = PDViewDestCreate(doc, page, test.type, &rect, kPDUnspecified);
    BXFixedRect read;
    BXFixed zoom;
    BXAtom type;
    int32_t index;
    PDViewDestGetAttr(dest, &index, &type, &read, &zoom);
    EXPECT_EQ(index, 1);
    EXPECT_EQ(type, test.type);
    EXPECT_EQ(read.left, test.left < 0 ? kPDUnspecified : test.left * one);
    EXPECT_EQ(read.top, test.top < 0 ? kPDUnspecified : test.top * one);
    EXPECT_EQ(zoom, kPDUnspecified);
  }
  PDPageSetRotate(page, 0);
  // On an unturned page XYZ takes just the left and top of the rect, so the other two sides may
  // stay unspecified. The null arguments to the getter show that a caller can ask for a part of
  // the attributes.
  const BXFixedRect corner = {100 * one, 700 * one, kPDUnspecified, kPDUnspecified};
  BXFixedRect read;
  PDViewDestGetAttr(PDViewDestCreate(doc, page, atoms::XYZ, &corner, 0), nullptr, nullptr, &read, nullptr);
  EXPECT_EQ(read.left, corner.left);
  EXPECT_EQ(read.top, corner.top);
  // Page is an atom, but names no kind of destination, and is refused with an error instead of
  // being stored.
  EXPECT_RAISE(err::badAction, PDViewDestCreate(doc, page, atoms::Page, &rect, 0));
  // Fit shows the whole page and needs no rect, hence the null. The destination is kept past the
  // deletion of its page below and then has to report index -1, not the number the page once had.
  PDViewDest dest = PDViewDestCreate(doc, page, atoms::Fit, nullptr, 0);
  page.Release();
  PDDocDeletePages(doc, 1, 1, nullptr, nullptr);
  int32_t index;
  PDViewDestGetAttr(dest, &index, nullptr, nullptr, nullptr);
  EXPECT_EQ(index, -1);
  PDDocClose(doc);
}

// Two places are searched: a name is looked up in the catalog's Dests dictionary, where the
// destination sits under D, and a string in the name tree, where it is the array itself.
TEST(Destinations, AreFoundByName) {
  TestDoc doc({{1,
                "<</Pages 2 0 R/Dests<</old<</D[3 0 R/Fit]>>>>/Names<</Dests<</Names[<FEFF00FC>[3 0 "
                "R/FitB](x)5]>>>>>>"},
               {2, "<</Kids[3 0 R]/Count 1>>"},
               {3, "<</Type/Page/Parent 2 0 R>>"}});
  KelDoc kel = PDDocGetKelDoc(doc);
  EXPECT_EQ(PDViewDestGetValidPageNum(PDViewDestResolve(KelNewNameFromString(kel, false, "old"), doc), doc),
            0);
  // The tree's key is UTF-16 with a byte order mark, <FEFF00FC>, while the one asked for is the
  // single byte FC. Both spell the same letter, so keys have to be compared as text, not byte by
  // byte. They also stand out of order here, since this one comes before x.
  EXPECT_EQ(PDViewDestGetValidPageNum(PDViewDestResolve(KelNewString(kel, false, "\xFC", 1), doc), doc), 0);
  EXPECT_EQ(KelObjGetType(PDViewDestResolve(KelNewString(kel, false, "none", 4), doc)), KelTypeNull);
}

TEST(Transitions, KeepWhatIsSetAndForgiveTheRest) {
  PDDoc doc = newDocWithPages(1);
  AcquiredPDPage page(doc, 0);
  // A page without a duration of its own reads as -1, which keeps it apart from a duration of 0.
  EXPECT_EQ(PDPageGetDuration(page), -one);
  PDPageSetDuration(page, 5 * one);
  PDPageSetTransition(page, PDTransNew(doc, atomFromText("Wipe"), 2 * one));
  EXPECT_EQ(PDTransGetDuration(PDPageGetTransition(page)), 2 * one);
  EXPECT_EQ(atomText(PDTransGetSubtype(PDPageGetTransition(page))), "Wipe");
  PDPageSetTransition(page, PDTransNull());
  EXPECT_FALSE(PDPageHasTransition(page));
  // The empty dictionary is put in behind the setter's back, as a damaged file would have it.
  // Reading it gives an invalid transition without raising an error, and setting the null
  // transition still removes the entry.
  KelDictPut(PDPageGetKelObj(page), atoms::Trans, KelNewDict(PDDocGetKelDoc(doc), false, 0));
  EXPECT_FALSE(PDTransIsValid(PDPageGetTransition(page)));
  PDPageSetTransition(page, PDTransNull());
  EXPECT_FALSE(PDPageHasTransition(page));
  page.Release();
  PDDocClose(doc);
}

/* In most files a page holds its transition itself, as a direct object. */
TEST(Transitions, CanBeTakenFromAnotherPage) {
  TestDoc doc({{1, "<</Pages 2 0 R>>"},
               {2, "<</Kids[3 0 R 4 0 R]/Count 2>>"},
               {3, "<</Type/Page/Parent 2 0 R/Trans<</S/Wipe/D 2>>>>"},
               {4, "<</Type/Page/Parent 2 0 R>>"}});
  AcquiredPDPage first(doc, 0), second(doc, 1);
  PDPageSetTransition(second, PDPageGetTransition(first));
  // The first page is checked too: giving its transition to the second must not take it away or
  // change it.
  for (PDPage page : {PDPage(first), PDPage(second)})
    EXPECT_EQ(PDTransGetDuration(PDPageGetTransition(page)), 2 * one);
}

// References count only within their own document, so what they lead to must come along. On page 0
// the dictionary is direct but its duration is object 5; on page 1 the whole transition is object
// 6. Either way the target has to read 2.
TEST(Transitions, CanBeTakenFromAnotherDocument) {
  TestDoc source({{1, "<</Pages 2 0 R>>"},
                  {2, "<</Kids[3 0 R 4 0 R]/Count 2>>"},
                  {3, "<</Type/Page/Parent 2 0 R/Trans<</S/Wipe/D 5 0 R>>>>"},
                  {4, "<</Type/Page/Parent 2 0 R/Trans 6 0 R>>"},
                  {5, "2"},
                  {6, "<</S/Wipe/D 2>>"}});
  PDDoc target = newDocWithPages(2);
  for (int32_t i : {0, 1}) {
    AcquiredPDPage from(source, i), to(target, i);
    PDPageSetTransition(to, PDPageGetTransition(from));
    EXPECT_EQ(PDTransGetDuration(PDPageGetTransition(to)), 2 * one);
  }
  PDDocClose(target);
}

TEST(FileSpecs, NamePathsOfTheDocumentsFileSystem) {
  const std::string own(atomText(BXFileSysGetName(BXGetDefaultFileSys())));
  PDDoc doc = PDDocCreate();
  KelDoc kel = PDDocGetKelDoc(doc);
  // Makes a dictionary file specification from pairs of key and string. A null fileSys leaves FS
  // out, which is a case of its own below.
  auto dict = [&](std::initializer_list<std::pair<const char*, const char*>> entries, const char* fileSys) {
    KelObj spec = KelNewDict(kel, false, 0);
    for (const auto& entry : entries)
      KelDictPutKeyString(spec, entry.first,
                          KelNewString(kel, false, entry.second, static_cast<int32_t>(strlen(entry.second))));
    if (fileSys) KelDictPut(spec, atoms::FS, KelNewNameFromString(kel, false, fileSys));
    return spec;
  };
  struct Case {
    KelObj spec;
    const char* path;
    bool hasFileSys;
  };
  // Which entry gives the path depends on FS. Without it, the key named after the own file system
  // wins over F, so "mine" beats "other"; once FS names that file system, F is taken. URL is no
  // file system known here: the path can still be read, but the file system is null. With no path
  // at all the text is empty, not an error.
  const Case cases[] = {
      {KelNewString(kel, false, "a/b.pdf", 7), "a/b.pdf", true},
      {dict({{"F", "page.html"}}, "URL"), "page.html", false},
      {dict({{"F", "other"}, {own.c_str(), "mine"}}, nullptr), "mine", true},
      {dict({{"F", "f"}, {own.c_str(), "mine"}}, own.c_str()), "f", true},
      {dict({{"Desc", "nothing"}}, nullptr), "", true},
  };
  for (const Case& test : cases) {
    char path[100] = "";
    EXPECT_EQ(PDFileSpecGetDIPath(test.spec, path, sizeof path), static_cast<int32_t>(strlen(test.path)));
    EXPECT_STREQ(path, test.path);
    EXPECT_EQ(PDFileSpecGetFileSys(test.spec), test.hasFileSys ? BXGetDefaultFileSys() : nullptr);
  }
  char little[4];
  // The result is the full length, 7, though only three characters and the terminator fit into the
  // buffer. A caller can tell from it that the path was cut and how much room it needs.
  EXPECT_EQ(PDFileSpecGetDIPath(cases[0].spec, little, sizeof little), 7);
  EXPECT_STREQ(little, "a/b");
  EXPECT_RAISE(err::badFileSpec, PDFileSpecFromKelObj(KelNewNull()));

  // The name holds a letter outside ASCII, in UTF-8, to send it through the conversions of both
  // directions. The process number keeps tests that run at the same time from sharing a file.
  const std::string file = "/tmp/\xC3\xBC" + std::to_string(getpid()) + ".txt";
  fclose(fopen(file.c_str(), "w"));
  BXPathName folder = BXPathFromPlatformPath("/tmp/folder/file.pdf"),
             target = BXPathFromPlatformPath(file.c_str());
  // The same base path goes into making the specification and into resolving it. The target lies
  // one folder above the base's own, so a path relative to it has to climb.
  PDFileSpec spec = PDFileSpecNewFromBXPath(doc, nullptr, target, folder);
  BXPathName found = PDFileSpecAcquireBXPath(spec, folder);
  ASSERT_NE(found, nullptr);
  Owned<char> foundText(BXFileSysDisplayStringFromPath(nullptr, found)),
      targetText(BXFileSysDisplayStringFromPath(nullptr, target));
  EXPECT_STREQ(foundText.get(), targetText.get());

  /* A client's handler is asked first, and need not know every file. */
  static BXPathName answer;
  // Function pointers take only lambdas without captures, so the handler can reach its answer only
  // through a static. It is reset here because statics keep their value if the test runs twice in
  // one process.
  answer = nullptr;
  static PDFileSpecHandlerRec handler = {};
  handler.size = sizeof handler;
  // The exchange gives each answer out once and then returns null, which means the handler doesn't
  // know the file. The first call below therefore falls through to the usual lookup, and the
  // second gets folder itself.
  handler.acquirePath = [](void*, PDFileSpec, BXPathName) { return std::exchange(answer, nullptr); };
  PDRegisterFileSpecHandler(nullptr, &handler, nullptr);
  BXPathName again = PDFileSpecAcquireBXPath(spec, folder);
  EXPECT_NE(again, nullptr);
  answer = folder;
  EXPECT_EQ(PDFileSpecAcquireBXPath(spec, folder), folder);
  // The handler is not unregistered, so its record is static and outlives the test. A size of 4
  // ends the record before acquirePath.
  handler.size = 4;
  remove(file.c_str());
  // folder was also handed back by the handler, but it is the same path name and is released once.
  // found and again were acquired separately, and each needs its own release.
  for (BXPathName path : {folder, target, found, again}) BXFileSysReleasePathName(nullptr, path);
  PDDocClose(doc);
}

TEST(EmbeddedFiles, ComeOutAsTheyWentIn) {
  PDDoc doc = PDDocCreate();
  // sizeof counts the terminator, so 32 bytes are embedded, not 31. That is why the bytes read
  // back can be compared as a string without ending them first.
  const char data[] = "some text, some text, some text";
  const BXTimeRec created = {2004, 5, 6, 7, 8, 9, 0, 0, 0};
  BXAtom flate = atoms::FlateDecode;
  BXStm source = BXMemStmRdOpen(data, sizeof data);
  PDFileSpec spec =
      PDFileAttachmentNewFromStream(PDDocGetKelDoc(doc), source, "report.TXT", nullptr, &created, nullptr,
                                    &flate, 1, KelNewNull(), nullptr, nullptr, nullptr);
  // The source is closed before anything is read back: its data must have been taken over by then.
  BXStmClose(source);
  EXPECT_EQ(PDFileAttachmentGetSize(spec), int64_t{sizeof data});
  Owned<char> mime(PDFileAttachmentGetMIMEType(spec));
  // No type was passed in, so it comes from the extension, whose case must not matter: TXT counts
  // as txt.
  EXPECT_STREQ(mime.get(), "text/plain");
  BXTimeRec read = {};
  EXPECT_TRUE(PDFileAttachmentGetCreationDate(spec, &read));
  EXPECT_EQ(read.minute, 8);
  char back[100];
  BXStm stream = PDFileAttachmentOpenStm(spec);
  EXPECT_EQ(BXStmRead(back, 1, sizeof back, stream), int32_t{sizeof data});
  BXStmClose(stream);
  EXPECT_STREQ(back, data);
  EXPECT_RAISE(err::badParameter,
               PDFileAttachmentNewFromStream(PDDocGetKelDoc(doc), nullptr, "x", nullptr, nullptr, nullptr,
                                             &flate, 0, KelNewNull(), nullptr, nullptr, nullptr));
  PDDocClose(doc);
}

TEST(EmbeddedFiles, MayHaveOnlyUnicodeNames) {
  // Neither the specification nor its EF has an F entry, so name and stream have to be found under
  // UF. The stream is empty while its Params claim 7 bytes, which shows that the size is read from
  // there and not counted.
  TestDoc doc({{1, "<</Pages 2 0 R/Names<</EmbeddedFiles<</Names[(x)3 0 R]>>>>>>"},
               {2, "<</Kids[]/Count 0>>"},
               {3, "<</Type/Filespec/UF<FEFF4E2D002E007400780074>/EF<</UF 4 0 R>>>>"},
               {4, "<</Length 0/Params<</Size 7>>>>stream\n\nendstream"}});
  const CPDFileAttachmentOpenParams target = {"x"};
  const PDFileSpec spec = PDFileAttachmentFindTarget(doc, &target);
  EXPECT_STREQ(Owned<char>(PDFileAttachmentGetFileName(spec)).get(), "\u4E2D.txt");
  EXPECT_STREQ(Owned<char>(PDFileAttachmentGetMIMEType(spec)).get(), "text/plain");
  EXPECT_EQ(PDFileAttachmentGetSize(spec), 7);
  EXPECT_TRUE(PDFileSpecHasEmbeddedStream(spec));
  // With no buffer and a size of 0 only the length is asked for.
  EXPECT_GT(PDFileSpecGetDIPath(spec, nullptr, 0), 0);
}

TEST(EmbeddedFiles, TellHowFarTheyAre) {
  struct Seen {
    int32_t duration = 0, last = 0, reports = 0;
    bool ended = false;
  } seen;
  BXProgressMonitorProcs monitor = {};
  monitor.size = sizeof monitor;
  monitor.endOperation = [](void* data) { static_cast<Seen*>(data)->ended = true; };
  monitor.setDuration = [](int32_t value, void* data) { static_cast<Seen*>(data)->duration = value; };
  monitor.setCurrValue = [](int32_t value, void* data) {
    Seen& seen = *static_cast<Seen*>(data);
    // Values must rise strictly, from above 0 on: a report that repeats the last one fails as
    // well.
    EXPECT_GT(value, seen.last);
    seen.last = value;
    ++seen.reports;
  };
  MemoryFile file(std::string(100 << 10, 'x'));
  PDDoc doc = PDDocCreate();
  PDFileAttachmentNewFromFile(PDDocGetKelDoc(doc), file, nullptr, 0, KelNewNull(), &monitor, nullptr, &seen);
  // The duration is twice the file's 102400 bytes, 204800. Reports at steps of about 16384 make at
  // most 13 of them, and the last must lie above 204800 - 16384 - 4096 = 184320, so that progress
  // doesn't stop halfway.
  EXPECT_EQ(seen.duration, 200 << 10);
  EXPECT_GT(seen.last, seen.duration - 16384 - 4096);
  EXPECT_LT(seen.reports, 14);
  EXPECT_TRUE(seen.ended);
  PDDocClose(doc);
}

TEST(EmbeddedFiles, TheirDocumentOutlivesAMonitorThatClosesIt) {
  PDDoc doc = PDDocCreate();
  BXProgressMonitorProcs monitor = {};
  monitor.size = sizeof monitor;
  // The document itself is passed as the monitor's data, and is closed in the middle of the call
  // that embeds the file.
  monitor.setDuration = [](int32_t, void* doc) { PDDocClose(static_cast<PDDoc>(doc)); };
  MemoryFile file("some data");
  PDFileSpec spec = PDFileAttachmentNewFromFile(PDDocGetKelDoc(doc), file, nullptr, 0, KelNewNull(), &monitor,
                                                nullptr, doc);
  // This has to come before the next close: until then the closed document can still be read, and
  // afterwards its handle is refused.
  EXPECT_EQ(PDFileAttachmentGetSize(spec), 9);
  PDDocClose(PDDocCreate()); /* and with it whatever nobody holds */
  EXPECT_RAISE(err::badParameter, PDDocGetFlags(doc));
}

TEST(EmbeddedFiles, AreFoundAsTargets) {
  TestDoc doc({{1,
                "<</Pages 2 0 R/Dests<</here[3 0 R/Fit]>>/Names<</EmbeddedFiles<</Names[(\374)6 0 "
                "R(x)5]>>/Dests<</Names[(there)[3 0 R/Fit]]>>>>>>"},
               {2, "<</Kids[3 0 R]/Count 1>>"},
               {3, "<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Link>>4 0 R 5 0 R]>>"},
               {4, "<</Subtype/FileAttachment/NM(first)/FS 6 0 R>>"},
               {5, "<</Subtype/FileAttachment/NM(second)/FS 7 0 R>>"},
               {6, "<</Type/Filespec/F(\374.txt)>>"},
               {7, "<</Type/Filespec/F(seven)>>"}});
  struct Case {
    CPDFileAttachmentOpenParams target;
    const char* file; /* null: there is none */
  };
  // The members are the name among the embedded files, the page's number or named destination, and
  // the annotation's index or NM. Index 2 is the third annotation, object 5, whose file is
  // "seven"; index 3 and page 1 lie just past the end. With both numbers at -1 the names decide:
  // "there" leads to the page and "first" to object 4.
  const Case cases[] = {
      {{"\xFC"}, "\xC3\xBC.txt"},
      {{"none"}, nullptr},
      {{"", 0, "", 0}, nullptr}, /* the link counts, but holds no file */
      {{"", 0, "", 2}, "seven"},
      {{"", 0, "", 3}, nullptr},
      {{"", 1, "", 0}, nullptr},
      {{"", -1, "there", -1, "first"}, "\xC3\xBC.txt"},
      {{}, nullptr},
  };
  for (const Case& test : cases) {
    PDFileSpec found = PDFileAttachmentFindTarget(doc, &test.target);
    EXPECT_EQ(KelObjGetType(found) != KelTypeNull, test.file != nullptr);
    if (!test.file) continue;
    Owned<char> name(PDFileAttachmentGetFileName(found));
    EXPECT_STREQ(name.get(), test.file);
  }
  const CPDFileAttachmentOpenParams named = {"x"};
  // A name that is missing gives a null object, but x exists and holds the number 5 where a file
  // specification belongs, and that raises.
  EXPECT_RAISE(err::badParameter, PDFileAttachmentFindTarget(doc, &named));
}

TEST(Thumbnails, AreStoredAndReadAgain) {
  PDDoc doc = newDocWithPages(1);
  AcquiredPDPage page(doc, 0);
  EXPECT_EQ(PDPageAcquireThumb(page), nullptr);
  ThumbColors colors;
  colors.base = atoms::DeviceRGB;
  colors.components = 3;
  colors.lookup.assign(100 * 3, 7); /* as many colors as it takes, no power of two */
  ThumbBitmap bitmap;
  bitmap.width = 3;
  bitmap.height = 2;
  bitmap.rowBytes = 3;
  bitmap.pixels = {1, 2, 3, 4, 5, 6};
  PDThumbStore(page, colors, bitmap);
  PDThumb thumb = PDPageAcquireThumb(page);
  ASSERT_NE(thumb, nullptr);
  // The second call returns the same thumbnail and adds a hold, so two releases are due below.
  EXPECT_EQ(PDPageAcquireThumb(page), thumb);
  int32_t width, highest;
  uint8_t pixels[10];
  BXStm data = PDThumbGetImageData(thumb, nullptr, &width, nullptr, nullptr);
  EXPECT_EQ(BXStmRead(pixels, 1, sizeof pixels, data), 6);
  BXStmClose(data);
  EXPECT_EQ(pixels[5], 6);
  EXPECT_EQ(width, 3);
  PDThumbStore(page, {atoms::DeviceGray}, {}); /* no picture at all: who holds the old one keeps it */
  EXPECT_RAISE(err::badThumb, PDPageAcquireThumb(page));
  // The palette is opened from the thumbnail held, after the page's own was replaced. Its highest
  // index is 99 for 100 colors.
  BXStm palette = PDThumbGetIndexedColorSpace(thumb, &highest, nullptr);
  EXPECT_EQ(highest, 99);
  PDThumbRelease(thumb);
  while (BXMemoryPurgeRound(1)) continue; /* what can go, goes */
  // The first release left one hold, which must have kept the thumbnail through the purge. The
  // next release finds none and raises notLocked, as the object is still in memory; once it is
  // purged, the same call raises badParameter because the handle is no longer known.
  PDThumbRelease(thumb);
  EXPECT_RAISE(err::notLocked, PDThumbRelease(thumb));
  EXPECT_TRUE(BXMemoryPurgeRound(1));                          /* nobody holds it now */
  EXPECT_EQ(BXStmRead(pixels, 1, sizeof pixels, palette), 10); /* the stream outlives the thumbnail */
  BXStmClose(palette);
  EXPECT_RAISE(err::badParameter, PDThumbRelease(thumb));
  page.Release();
  PDDocClose(doc);
}

TEST(PageTokens, ComeOneByOne) {
  // Both the string and the name are longer than a token's text can hold, and they are treated
  // differently: the string goes whole to the callback, the name is cut.
  const std::string contents =
      "q 0.5 /Name <41> (" + std::string(300, 'x') + ") /" + std::string(300, 'n') + " Tj";
  BXStm stream = BXMemStmRdOpen(contents.data(), contents.size());
  PDPageStmToken token;
  std::string seen;
  int32_t taken = 0;
  auto longString = [](const char*, int32_t length, void* data) {
    *static_cast<std::string*>(data) += "long" + std::to_string(length) + " ";
  };
  do {
    // Each call returns the bytes it consumed, separators and the cut part of the name included,
    // so the sum must match the length of the contents.
    taken += PDPageStmGetToken(stream, 1, longString, &seen, &token);
    if (token.type == kPDTokenReal) seen += std::to_string(token.value) + " ";
    if (token.type >= kPDTokenText && token.length) seen += std::string(token.text, token.length) + " ";
  } while (token.type != kPDTokenNone);
  BXStmClose(stream);
  // 0.5 arrives as 32768 in fixed point and <41> decoded as A. Of the long name 255 characters
  // remain, the slash and 254 letters.
  EXPECT_EQ(seen, "q 32768 /Name A long300 /" + std::string(254, 'n') + " Tj ");
  EXPECT_EQ(taken, static_cast<int32_t>(contents.size()));
}

TEST(PageTokens, GoOnBehindAMalformedOne) {
  const std::string long_(300, 'w');
  // Four tokens fail: a number with two points, a word and a comment of over 250 characters with
  // no callback to take them, and a hex string broken off by Tj. Each must cost one error and
  // leave the reader at the next token; the last one takes Tj with it.
  const std::string contents = "1 0.0.5 2 " + long_ + "/N %" + long_ + "\n3 <41 Tj 4";
  BXStm stream = BXMemStmRdOpen(contents.data(), contents.size());
  std::string seen;
  PDPageStmToken token = {};
  do {
    const BXErrorCode code = attempt([&] { PDPageStmGetToken(stream, 0, nullptr, nullptr, &token); });
    // The end token has no text and adds a lone space, hence the two at the end of the expected
    // string. The size limit in the loop's condition stops a reader that never gets past an error.
    seen += code                            ? "error "
            : token.type == kPDTokenInteger ? std::to_string(token.value) + " "
                                            : std::string(token.text, token.length) + " ";
  } while (token.type != kPDTokenNone && seen.size() < contents.size());
  BXStmClose(stream);
  EXPECT_EQ(seen, "1 error 2 error /N error 3 error 4  ");
}

/* Scanned pages with inline images can be that long. */
TEST(PageTokens, AreReadBehindTheFirstGigabyte) {
  BXProcStmRdExRec procedures = {};
  procedures.size = sizeof procedures;
  // The source never ends and consists of closing brackets, each a token by itself, so any
  // position is a good place to start.
  procedures.read = [](void* buffer, int32_t size, void*) -> int32_t {
    memset(buffer, ']', static_cast<size_t>(size));
    return size;
  };
  const IOStm stream = BXProcReadStmNew(procedures, nullptr);
  // 1100 << 20 is 1153433600, beyond 2^30 = 1073741824. The count returned afterwards must still
  // be 1, for the one byte of this token, whatever the position.
  stream->Skip(uint64_t{1100} << 20);
  PDPageStmToken token = {};
  EXPECT_EQ(PDPageStmGetToken(stream.get(), 0, nullptr, nullptr, &token), 1);
}

}  // namespace
