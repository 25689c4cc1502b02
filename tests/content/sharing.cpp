/* Objects across documents, and the cache of page contents. */
#include "content/state.h"
#include "objects/walks/deep_equal.h"
#include "page.h"

using namespace tovk;

namespace {

constexpr const char* everything =
    "/Masked gs /Multiply gs /OC /L BDC /Im Do /Fm Do /Spot cs /Sh sh BT /F 9 Tf (a)Tj /T3 9 Tf (a)Tj ET EMC "
    "/P <</MCID 0>> BDC BI /W 1 /H 1 /BPC 8 /CS /Spot ID A EI EMC";
constexpr const char* paintsItself = "/Fm Do /Im Do BT /F 9 Tf (b)Tj ET";

int countObjects(KelDoc doc, BXAtom subtype) {
  int count = 0;
  for (int32_t number = 1; number < KelDocGetNumObjects(doc); ++number)
    count += nameOf(KelDocGetObjByID(doc, number), atoms::Subtype) == subtype;
  return count;
}

TEST(Sharing, ElementsBringTheirResourcesOnceAndOutliveTheirDocument) {
  for (const bool closesFirst : {false, true}) {
    SCOPED_TRACE(closesFirst);
    ContentPage source(everything, paintsItself);
    ContentRef content = source.parse();
    const std::string expected = write(content, source.kel()).text();
    if (closesFirst) source.close();

    const PDDoc target = PDDocCreate();
    const KelDoc kel = PDDocGetKelDoc(target);
    write(content, kel);
    const Written written = write(content, kel);
    EXPECT_EQ(written.text(), expected);
    EXPECT_EQ(countObjects(kel, atoms::Type1), 1);
    EXPECT_EQ(countObjects(kel, atoms::Form), 1);
    EXPECT_EQ(countObjects(kel, atoms::Image), 2);
    EXPECT_EQ(dataOf(KelDictGet(written.resource(atoms::XObject, "Im0"), atoms::SMask)), "U");
    EXPECT_FALSE(KelDictKnown(written.resource(atoms::Font, "T1_0"), atoms::Name));
    content = nullptr;
    PDDocClose(target);
    EXPECT_EQ(contentState().scratch, nullptr);
  }
}

TEST(Sharing, AnObjectIsItsOwnCopyEvenAfterTheCacheIsGone) {
  const ContentPage page(everything);
  const ContentRef content = page.parse();
  PDDocSave(page.doc, kPDSaveFull, nullptr, nullptr, nullptr, nullptr);
  const Written written = write(content, page.kel());
  EXPECT_TRUE(KelObjEqual(written.resource(atoms::Properties, "MC0"), page.object(ContentPage::layer)));
  EXPECT_TRUE(KelObjEqual(written.resource(atoms::Font, "T1_0"), page.object(ContentPage::font)));
}

TEST(Sharing, OneObjectMayBeTwoKindsOfResource) {
  const ContentPage page("");
  const KelObj dict = page.object(ContentPage::font);
  const auto font = own(PDEFontCreateFromKelObj(&dict));
  EXPECT_EQ(own(PDEFontCreateFromKelObj(&dict)), font);
  EXPECT_EQ(own(PDEExtGStateCreate(&dict))->type, kPDEExtGState);
}

TEST(Sharing, DeepEqualityEndsOnLoops) {
  const ContentPage one("a"), same("a"), other("b");
  EXPECT_TRUE(PDEKelDeepEqual(one.doc.catalog(), same.doc.catalog()));
  EXPECT_FALSE(PDEKelDeepEqual(one.doc.catalog(), other.doc.catalog()));
  EXPECT_FALSE(PDEKelDeepEqual(KelNewInteger(nullptr, false, 1), KelNewFloat(nullptr, false, 1)));
}

TEST(Sharing, APageIsPlacedAsAForm) {
  const ContentPage source("/Im Do"), target("");
  const ContentRef content = own(PDEContentCreate());
  const BXFixedMatrix half = {fix(0.5), 0, 0, fix(0.5), fix(7), 0};
  PDEContentAddPage(content.get(), kPDEAfterLast, target.kel(), source.page, &half, nullptr, 0, nullptr);
  const Written written = write(content, target.kel());
  EXPECT_EQ(written.text(), "q 0.5 0 0 0.5 7 0 cm /Fm0 Do Q");
  EXPECT_EQ(oneLine(dataOf(written.resource(atoms::XObject, "Fm0"))), "q /Im0 Do Q");
  EXPECT_EQ(PDDocGetNumPages(target.doc), 1);
}

TEST(Sharing, MergedResourcesKeepTheirNames) {
  const ContentPage page("BT /F 9 Tf (a)Tj ET /Im Do");
  const Written target = write(page.parse(), page.kel());
  const ContentPage other("/Mask Do /Sh sh");
  const Written source = write(other.parse(), other.kel());
  PDEMergeResourcesDict(&target.resources, page.kel(), &source.resources);
  EXPECT_TRUE(KelObjEqual(target.resource(atoms::XObject, "Im0"), page.object(ContentPage::image)));
  EXPECT_TRUE(isDict(target.resource(atoms::Shading, "Sh0")));
  EXPECT_EQ(KelArrayLength(KelDictGet(target.resources, atoms::ProcSet)), 3);
}

int first, second;
const auto clientA = reinterpret_cast<BXExtension>(&first), clientB = reinterpret_cast<BXExtension>(&second);
int calls = 0;
void count(PDPage, PDEContent) { ++calls; }

TEST(PageCache, ClientsShareAContentAndHearOfChanges) {
  const ContentPage page("0 0 1 1 re f 0 0 2 2 re f");
  const PDEContent content = PDPageAcquirePDEContent(page.page, clientA);
  EXPECT_EQ(PDPageAcquirePDEContent(page.page, clientB), content);
  for (BXExtension client : {clientA, clientB}) PDPageRegisterForPDEContentChanged(count, client);
  calls = 0;
  PDEContentRemoveElem(content, 0);
  EXPECT_TRUE(PDPageSetPDEContent(page.page, clientA));
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(PDEContentGetNumElems(page.parse().get()), 1);
  EXPECT_EQ(PDPageReleasePDEContent(page.page, nullptr), 2); /* which holds nothing */
  EXPECT_EQ(PDPageReleasePDEContent(page.page, clientA), 1);

  PDPageNotifyContentsDidChange(page.page);
  EXPECT_EQ(calls, 2);
  EXPECT_NE(PDPageAcquirePDEContent(page.page, clientA), content);
  EXPECT_EQ(PDEContentGetNumElems(content), 1); /* B still holds it */
  for (BXExtension client : {clientA, clientB}) {
    PDPageReleasePDEContent(page.page, client);
    PDPageUnRegisterForPDEContentChanged(count, client);
  }
}

TEST(PageCache, AHeldContentSurvivesItsPageUntilItIsReleased) {
  const ContentPage page("/Im Do");
  const ContentRef content(PDPageAcquirePDEContent(page.page, clientA));
  PDPageRegisterForPDEContentNotCached(count, clientB);
  calls = 0;
  PDDocDeletePages(page.doc, 0, 0, nullptr, nullptr);
  PDPageUnRegisterForPDEContentNotCached(count, clientB);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(content->references, 2u);
  PDPageReleasePDEContent(page.page, clientA);
  EXPECT_EQ(content->references, 1u);
}

TEST(PageCache, ADamagedPageGivesNull) {
  const ContentPage page("1 2 w");
  uint32_t flags;
  EXPECT_EQ(PDPageAcquirePDEContent(page.page, nullptr), nullptr);
  EXPECT_FALSE(PDPageGetPDEContentFlags(page.page, &flags));
}

}  // namespace
