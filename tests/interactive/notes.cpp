/*
 * Notes are carried from one document to another, either directly or through an FDF document, and
 * the tests check what arrives and what stays behind. One source document and one set of
 * expectations serve both ways, so the two have to agree. A filter can hold notes back, and then
 * nothing that only they use may travel either. Further tests cover the choice of notes,
 * permissions, names that occur twice, layers, and a failure on one of several pages. The source
 * or the FDF document is often closed before the result is examined, so that copies which still
 * lean on it would show.
 */
#include "helpers.h"
#include "support/files/file_classes.h"

using namespace tovk;

// The type is taken from PDPageAddNewAnnot, so the two cannot drift apart.
extern "C" decltype(PDPageAddNewAnnot) PDPageAddNewAnnotChecked; /* only a table names it */

namespace {

std::string stream(const std::string& data) {
  // Length counts the data alone: "abc" gives 3, without the line breaks around it.
  return "<</Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream";
}

// Five annotations are to arrive: the reply 7, its parent 5 and the popup 6 from the first page,
// and both stamps from the second. The null, the page listed as an annotation, the link and the
// private note 8 stay behind. The reply is listed before its parent, so its IRT points to
// something that has not been copied yet.
Objects reviewedDocument() {
  return withPages(
      {{5, note("/Contents(first)/Popup 6 0 R/P 3 0 R/StructParent 1/AP<</N<</On 12 0 R>>>>"
                "/A<</S/GoTo/D[4 0 R/Fit]/Next<</S/Hide/T 8 0 R>>>>")},
       {6, "<</Subtype/Popup/Rect[0 0 9 9]/Parent 5 0 R>>"},
       {7, note("/IRT 5 0 R/RC(<p>reply</p>)")},
       {8, note("/T(private)/Contents(withheld note)/Sound 13 0 R/Shared 11 0 R")},
       {9, "<</Subtype/Stamp/Rect[0 0 9 9]/AP<</N 11 0 R>>>>"},
       {10, stream("page contents")},
       {11, stream("stamp picture")},
       {12, stream("note icon")},
       {13, stream("withheld sound")}},
      "/Contents 10 0 R/Annots[7 0 R 5 0 R 6 0 R null 3 0 R 8 0 R<</Subtype/Link/Rect[0 0 1 1]>>]",
      "/Contents 10 0 R/Annots[9 0 R<</Subtype/Stamp/Rect[0 0 1 1]/AP<</N 11 0 R>>>>]");
}

BXBool unlessPrivate(PDDoc, PDPage, PDAnnot annot, KelObj) { return stringOf(annot, atoms::T) != "private"; }

void expectReviewIn(PDDoc doc) {
  const AcquiredPDPage first(doc, 0), second(doc, 1);
  // An assertion that ends the function is needed here, as the indices below would not exist on a
  // page with fewer annotations.
  ASSERT_EQ(PDPageGetNumAnnots(first), 3);
  const PDAnnot reply = PDPageGetAnnot(first, 0), popup = PDPageGetAnnot(first, 1),
                parent = PDPageGetAnnot(first, 2);
  // The source has only rich text in the reply, so its plain Contents are derived from the markup.
  EXPECT_EQ(stringOf(reply, atoms::Contents), "reply");
  EXPECT_TRUE(KelObjEqual(KelDictGet(reply, atoms::IRT), parent));
  EXPECT_TRUE(KelObjEqual(KelDictGet(popup, atoms::Parent), parent));
  // In FDF an annotation says by Page where it belongs. On a real page the entry must be gone.
  EXPECT_FALSE(KelDictKnown(popup, atoms::Page));
  EXPECT_TRUE(KelObjEqual(KelDictGet(parent, atoms::Popup), popup));
  // The destination now means the second page of this document. The Hide action has lost its T,
  // which would have brought in the withheld note.
  EXPECT_EQ(show(KelDictGet(parent, atoms::A)), "<</D [page1 /Fit]/Next <</S /Hide>>/S /GoTo>>");
  for (BXAtom key : {atoms::AP, atoms::Page, atoms::StructParent}) EXPECT_FALSE(KelDictKnown(parent, key));

  auto pictureOf = [&](int index) {
    return entryOf(entryOf(PDPageGetAnnot(second, index), atoms::AP), atoms::N);
  };
  EXPECT_TRUE(isStream(pictureOf(0)));
  // The stamps shared one picture in the source and must do so again, not get a copy each.
  EXPECT_TRUE(KelObjEqual(pictureOf(0), pictureOf(1)));
}

TEST(Notes, TravelThroughAnFDFFileThatHoldsNothingElse) {
  TestDoc source(reviewedDocument());
  int32_t count = 0;
  KelDoc fdf = PDDocExportNotes(source, nullptr, nullptr, nullptr, nullptr, unlessPrivate, &count);
  EXPECT_EQ(count, 5);
  MemoryFile file("");
  const KelDocSaveParams saving = {.size = sizeof saving, .header = "%FDF-1.2"};
  // The whole document is written out, so the search below sees every object that the export has
  // taken along.
  KelDocSaveToFile(fdf, file, KelSaveFlagFull, &saving);
  KelDocClose(fdf);
  const std::string bytes = bytesOf(file);
  // Finding this text shows that stream data can be read in the bytes as it is. Without that, the
  // absence of the other texts would prove nothing.
  EXPECT_NE(bytes.find("stamp picture"), bytes.npos);
  for (const char* absent : {"withheld", "page contents", "note icon", "MediaBox"})
    EXPECT_EQ(bytes.find(absent), bytes.npos) << absent;

  const PathName path(file);
  const KelDocOpenParams opening = {sizeof opening, KelDocOpenRepair, path.GetFileSys(),
                                    path.Get(),     "%FDF-",          file};
  fdf = KelDocOpenWithParams(&opening);
  TestDoc target(withPages({}));
  EXPECT_EQ(PDDocImportKelDocNotes(target, fdf, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 5);
  KelDocClose(fdf);
  expectReviewIn(target);
}

TEST(Notes, TravelBetweenDocuments) {
  TestDoc source(reviewedDocument()), target(withPages({}));
  const PDDocImportFilterProc filter = [](PDDoc, PDPage, KelObj copy) -> BXBool {
    // The filter raises an error for stamps, and they are still expected among the five.
    require(PDAnnotGetSubtype(copy) != atoms::Stamp); /* which lets it pass */
    return stringOf(copy, atoms::T) != "private";
  };
  EXPECT_EQ(PDDocImportNotes(target, source, nullptr, nullptr, filter), 5);
  // From here on the copies have to stand by themselves.
  source.close();
  expectReviewIn(target);
}

TEST(Notes, AreChosenAndTwoOfOneNameBothArrive) {
  TestDoc source(withPages({{5, note("/NM(a)")}, {6, note("/NM(a)")}, {7, note()}}, "/Annots[7 0 R]",
                           "/Annots[5 0 R 6 0 R]"));
  const PDAnnot chosen[] = {object(source, 5), object(source, 6)};
  // There is one entry for each page, with a number of notes and the notes: none from the first
  // page, so 7 is left out, and two from the second.
  const PDPageAnnotList selection[] = {{0, nullptr}, {2, chosen}};
  const KelDoc fdf =
      PDDocExportSomeNotes(source, nullptr, nullptr, nullptr, nullptr, nullptr, selection, nullptr);
  TestDoc target(withPages({}));
  EXPECT_EQ(PDDocImportKelDocNotes(target, fdf, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 2);
  EXPECT_EQ(PDPageGetNumAnnots(AcquiredPDPage(target, 1)), 2);
  // The page that both notes belong to is removed, so a second import finds no place for them and
  // reports 0.
  PDDocDeletePages(target, 1, 1, nullptr, nullptr);
  EXPECT_EQ(PDDocImportKelDocNotes(target, fdf, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
  KelDocClose(fdf);
}

TEST(Notes, NeedPermissionToBeImportedButNotToBeExported) {
  // The record is static because the handler stays registered when the test ends. It denies what
  // concerns annotations and grants everything else.
  static const PDPermHandlerRec forbidding = {sizeof forbidding, [](PDDoc, KelObj) -> BXBool { return true; },
                                              [](PDDoc, int32_t object, int32_t, const void*) -> int32_t {
                                                return object == kPDPermObjAnnotation ? kPDPermDenied
                                                                                      : kPDPermGranted;
                                              }};
  PDRegisterPermHandler("NoNotes", &forbidding);
  // Only the first document names the handler in its Perms, so the second is not affected by it.
  TestDoc locked(withPages({}, "", "", "/Perms<</NoNotes<<>>>>")), unlocked(withPages({}));
  // A locked document is refused on either side of a direct import, whether it would receive the
  // notes or give them. Exporting from it goes through.
  EXPECT_RAISE(err::transferNotPermitted, PDDocImportNotes(locked, unlocked, nullptr, nullptr, nullptr));
  EXPECT_RAISE(err::transferNotPermitted, PDDocImportNotes(unlocked, locked, nullptr, nullptr, nullptr));
  KelDocClose(PDDocExportNotes(locked, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr));

  const BXFixedRect rect = {};
  EXPECT_RAISE(err::notPermitted,
               PDPageAddNewAnnotChecked(AcquiredPDPage(locked, 0), kPDAfterLast, atoms::Text, &rect));
  EXPECT_TRUE(PDAnnotIsValid(
      PDPageAddNewAnnotChecked(AcquiredPDPage(unlocked, 0), kPDAfterLast, atoms::Text, &rect)));
}

// One note listed twice is not the same as two notes of one name: it arrives once, and its name is
// not changed to avoid a clash with itself.
TEST(Notes, ListedTwiceArriveOnceUnderTheirName) {
  TestDoc source(withPages({{5, note("/NM(a)")}}, "/Annots[5 0 R 5 0 R]")), target(withPages({}));
  EXPECT_EQ(PDDocImportNotes(target, source, nullptr, nullptr, nullptr), 1);
  EXPECT_EQ(stringOf(PDPageGetAnnot(AcquiredPDPage(target, 0), 0), atoms::NM), "a");
}

TEST(Notes, JoinTheLayersOfTheSameNames) {
  TestDoc source(withPages({{5, note("/OC 8 0 R")},
                            {6, note("/OC<</Type/OCMD/OCGs[10 0 R 8 0 R]>>")},
                            {7, note("/OC 9 0 R")},
                            {8, "<</Type/OCG/Name(Review)>>"},
                            {9, "<</Type/OCG/Name(Twice)>>"},
                            {10, "<</Type/OCG/Name(Unknown)>>"}},
                           "/Annots[5 0 R 6 0 R 7 0 R]", "",
                           "/OCProperties<</OCGs[8 0 R 9 0 R 10 0 R]/D<</OFF[8 0 R]>>>>"));
  // The Review layer has its name in UTF-16 here and in plain bytes in the source, so names have
  // to be compared as text.
  const Objects layers = withPages({{5, "<</Type/OCG/Name(Twice)>>"},
                                    {6, "<</Type/OCG/Name<FEFF005200650076006900650077>>>"},
                                    {7, "<</Type/OCG/Name(Twice)>>"}},
                                   "", "", "/OCProperties<</OCGs[5 0 R 6 0 R 7 0 R]/D<</OFF[6 0 R]>>>>");
  // Each way gets its own copy of the same target, so that the layers added by one cannot be found
  // by the other.
  TestDoc direct(layers), throughFDF(layers);
  EXPECT_EQ(PDDocImportNotes(direct, source, nullptr, nullptr, nullptr), 3);
  const KelDoc fdf = PDDocExportNotes(source, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  PDDocImportKelDocNotes(throughFDF, fdf, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  KelDocClose(fdf);
  for (PDDoc target : {PDDoc(direct), PDDoc(throughFDF)}) {
    const AcquiredPDPage page(target, 0);
    auto layerOf = [&](int32_t index) { return entryOf(PDPageGetAnnot(page, index), atoms::OC); };
    EXPECT_EQ(objectNumber(layerOf(0)), 6);
    // The members keep their order: Unknown, which the target lacked, comes along as a new layer,
    // and Review is replaced by the target's own 6.
    const KelObj members = entryOf(layerOf(1), atoms::OCGs);
    EXPECT_EQ(stringOf(KelArrayGet(members, 0), atoms::Name), "Unknown");
    EXPECT_EQ(objectNumber(KelArrayGet(members, 1)), 6);
    // The target's own objects end at 7, so a higher number means a layer that was added.
    EXPECT_GT(objectNumber(layerOf(2)), 7); /* which of the two is meant is unknown */
  }
}

TEST(Notes, ReachTheOtherPagesWhenOneFails) {
  TestDoc source(withPages({{5, note()}, {6, note()}}, "/Annots[5 0 R]", "/Annots[6 0 R]"));
  TestDoc target(withPages({}));
  const PDDocImportFilterProc spoilFirst = [](PDDoc, PDPage page, KelObj copy) -> BXBool {
    // Destroying the copy makes the import of the first page fail after the filter has let the
    // note pass.
    if (PDPageGetNumber(page) == 0) KelObjDestroy(copy);
    return true;
  };
  // The error must still reach the caller, but only after the second page has received its note.
  EXPECT_NE(attempt([&] { PDDocImportNotes(target, source, nullptr, nullptr, spoilFirst); }), 0u);
  EXPECT_EQ(PDPageGetNumAnnots(AcquiredPDPage(target, 0)), 0);
  EXPECT_EQ(PDPageGetNumAnnots(AcquiredPDPage(target, 1)), 1);
}

}  // namespace
