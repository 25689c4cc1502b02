/* Objects across documents, and the cache of page contents. */
#include "content/state.h"
#include "objects/dictionary.h"
#include "objects/walks/deep_equal.h"
#include "page.h"
#include "support/streams/kinds.h"
#include "tovk/pd/saving.h"
#include "tovk/pdoc.h"

using namespace tovk;

namespace {

// Exercises how page contents and their resources move between documents, and how the page content
// cache behaves with several clients. The Sharing tests parse a ContentPage into elements, write
// or paste them into a target, then compare the objects named in the resulting Resources by
// identity, data or count. Many of them also close, save or delete the source in between, to show
// that elements don't depend on it. The PageCache tests acquire a content under a client key,
// change the page by some route, and check whether a later set is accepted or refused. Acquires
// are paired with releases under the same client, nullptr included.
constexpr const char* everything =
    "/Masked gs /Multiply gs /OC /L BDC /Im Do /Fm Do /Spot cs /Sh sh BT /F 9 Tf (a)Tj /T3 9 Tf (a)Tj ET EMC "
    "/P <</MCID 0>> BDC BI /W 1 /H 1 /BPC 8 /CS /Spot ID A EI EMC";
// The second text given to a ContentPage becomes the data of its form, which the page draws as
// /Fm. This one draws /Fm again, so the form refers to itself, and reading, copying and releasing
// it must all end in spite of the loop.
constexpr const char* paintsItself = "/Fm Do /Im Do BT /F 9 Tf (b)Tj ET";

// Counts the document's dictionaries and streams by their Subtype, which reveals duplicates that a
// look at the Resources would not. Numbering starts at 1 because object 0 heads the free list in a
// PDF and is never a real object.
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
    // Writing into the source's own document gives the text to compare with, so it must happen
    // before the source is closed.
    const std::string expected = write(content, source.kel()).text();
    if (closesFirst) source.close();

    const PDDoc target = PDDocCreate();
    const KelDoc kel = PDDocGetKelDoc(target);
    // The first write brings the resources into the target. The second, whose result is checked,
    // must reuse them, or the counts below would double.
    write(content, kel);
    const Written written = write(content, kel);
    EXPECT_EQ(written.text(), expected);
    EXPECT_EQ(countObjects(kel, atoms::Type1), 1);
    EXPECT_EQ(countObjects(kel, atoms::Form), 1);
    // Two images are right here: the one that is drawn and the soft mask it refers to, which must
    // be brought along with it.
    EXPECT_EQ(countObjects(kel, atoms::Image), 2);
    EXPECT_EQ(dataOf(KelDictGet(written.resource(atoms::XObject, "Im0"), atoms::SMask)), "U");
    EXPECT_FALSE(KelDictKnown(written.resource(atoms::Font, "T1_0"), atoms::Name));
    content = nullptr;
    PDDocClose(target);
    // The scratch state must be gone once the last content is released and the target is closed.
    // The reference is dropped first, since the elements may still need that state while they
    // live.
    EXPECT_EQ(contentState().scratch, nullptr);
  }
}

// Writing into the document that the content came from must name the original objects and not
// duplicates. The full save comes between parsing and writing, so the link from element to object
// has to survive it.
TEST(Sharing, AnObjectIsItsOwnCopyEvenAfterTheCacheIsGone) {
  const ContentPage page(everything);
  const ContentRef content = page.parse();
  PDDocSave(page.doc, kPDSaveFull, nullptr, nullptr, nullptr, nullptr);
  const Written written = write(content, page.kel());
  EXPECT_TRUE(KelObjEqual(written.resource(atoms::Properties, "MC0"), page.object(ContentPage::layer)));
  EXPECT_TRUE(KelObjEqual(written.resource(atoms::Font, "T1_0"), page.object(ContentPage::font)));
}

KelObj contentsOf(const ContentPage& page) {
  return KelDictGet(page.object(ContentPage::pageObject), atoms::Contents);
}
// Looks only in the page's own Resources, not in those inherited from its Parent. It therefore
// finds something only after the page was written or was given a dictionary of its own.
KelObj resourceOf(const ContentPage& page, BXAtom category, const char* name) {
  const KelObj resources = KelDictGet(page.object(ContentPage::pageObject), atoms::Resources);
  return KelDictGetKeyString(KelDictGet(resources, category), name);
}

TEST(Sharing, WhatWasCutIsPastedAfterAFullSave) {
  const ContentPage page(everything, paintsItself);
  const PDOCG layer = PDOCGCreateFromKelObj(page.object(ContentPage::layer)); /* enters it into the catalog */
  const PDEContent content = PDPageAcquirePDEContent(page.page, nullptr);
  PDPageSetPDEContentCanRaise(page.page, nullptr);
  const std::string expected = oneLine(dataOf(contentsOf(page)));
  // Copying the vector takes a reference to each element, so the elements outlive the clear() on
  // the next line.
  const Vector<ElementRef> cut = content->elements;
  content->elements.clear();
  PDPageSetPDEContentCanRaise(page.page, nullptr);
  // The Parent's Resources still refer to the image after the page was emptied. Without this
  // removal the full save would keep it, and the count of 0 below would fail.
  KelDictRemove(KelDictGet(page.object(ContentPage::pageObject), atoms::Parent), atoms::Resources);
  PDDocSave(page.doc, kPDSaveFull, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(countObjects(page.kel(), atoms::Image), 0);

  // The elements now have to supply objects that the document itself has dropped. The page must
  // come out with the same text as before the cut, soft mask included.
  for (const ElementRef& element : cut) PDEContentAddElem(content, kPDEAfterLast, element.get());
  PDPageSetPDEContentCanRaise(page.page, nullptr);
  EXPECT_EQ(oneLine(dataOf(contentsOf(page))), expected);
  EXPECT_EQ(dataOf(KelDictGet(resourceOf(page, atoms::XObject, "Im0"), atoms::SMask)), "U");
  // The layer is the exception: the catalog still refers to it, so the pasted element must name
  // that same object and not a second layer.
  EXPECT_TRUE(KelObjEqual(resourceOf(page, atoms::Properties, "MC0"), PDOCGGetKelObj(layer)));
  PDPageReleasePDEContent(page.page, nullptr);
}

/* The page has an ExtGState and a color space of its own, as direct objects in its Resources. */
TEST(Sharing, WhatWasCopiedIsPastedAfterItsPageWasDeleted) {
  ContentPage page("/Half gs /Stencil cs 0 0.5 0 /P scn 0 0 9 9 re f");
  const KelObj pageObj = page.object(ContentPage::pageObject);
  // The Resources are copied from the Parent onto the page, so that they disappear together with
  // the page and the copied element can't lean on the inherited ones.
  KelDictPut(pageObj, atoms::Resources,
             KelObjCopy(KelDictGet(KelDictGet(pageObj, atoms::Parent), atoms::Resources), page.kel(), false));
  // A second page is added behind the first, because a document can't go without pages and the
  // paste needs a target. Once page 0 is deleted, the new page moves up to index 0.
  PDPageRelease(PDDocCreatePage(page.doc, 0, {0, fix(200), fix(200), 0}));
  const PDEContent content = PDPageAcquirePDEContent(page.page, nullptr);
  // The copy holds its own reference, so it stays valid when the content it was taken from and
  // then the page are released.
  const auto copy = own(PDEElementCopy(PDEContentGetElem(content, 0), 0));
  PDPageReleasePDEContent(page.page, nullptr);
  page.page.Release();
  PDDocDeletePages(page.doc, 0, 0, nullptr, nullptr);

  const AcquiredPDPage target(page.doc, 0);
  const PDEContent pasted = PDPageAcquirePDEContent(target, nullptr);
  PDEContentAddElem(pasted, kPDEAfterLast, copy.get());
  PDPageSetPDEContentCanRaise(target, nullptr);
  PDPageReleasePDEContent(target, nullptr);
  const KelObj resources = KelDictGet(PDPageGetKelObj(target), atoms::Resources);
  const auto resource = [&](BXAtom category, const char* name) {
    return KelDictGetKeyString(KelDictGet(resources, category), name);
  };
  EXPECT_EQ(asNumber(KelDictGet(resource(atoms::ExtGState, "GS0"), atoms::ca)), 0.5);
  // The fill uses an uncoloured pattern, whose color space is an array of two: the Pattern name
  // and the space for the three numbers before /P. A length of 2 shows that the underlying space
  // came along.
  EXPECT_EQ(lengthOf(resource(atoms::ColorSpace, "CS0")), 2);
}

// Two pages in different documents get copies of the same elements, and then only one of them is
// edited. The other page, and the source while it is open, must keep the old data, so a paste may
// share objects only until one side changes.
TEST(Sharing, APastedObjectIsChangedAlone) {
  for (const bool closesSource : {false, true}) {
    SCOPED_TRACE(closesSource);
    ContentPage source("/Half gs /Im Do /Fm Do", "0 0 1 1 re f");
    const ContentPage target(""), another("");
    const auto content = source.parse();
    if (closesSource) source.close();
    // Pastes a copy of each element and writes the page. The content stays acquired under nullptr
    // on return, which lets the test edit it further and requires the release at the end of the
    // loop.
    const auto paste = [&](const ContentPage& page) {
      const PDEContent pasted = PDPageAcquirePDEContent(page.page, nullptr);
      for (const ElementRef& element : content->elements)
        PDEContentAddElem(pasted, kPDEAfterLast, own(PDEElementCopy(element.get(), 0)).get());
      PDPageSetPDEContentCanRaise(page.page, nullptr);
      return pasted;
    };
    const PDEContent changed = paste(target);
    paste(another);
    const auto image = static_cast<PDEImage>(PDEContentGetElem(changed, 0));
    const auto form = static_cast<PDEForm>(PDEContentGetElem(changed, 1));
    PDEImageSetData(image, 0, "xy", 0);
    PDEFormSetContent(form, own(PDEContentCreate()).get());
    PDEExtGStateSetOpacityFill(image->gstate->extGState, fix(0.25));
    PDPageSetPDEContentCanRaise(target.page, nullptr);
    // Joins image data, form text and fill opacity into one string, so a single comparison covers
    // all three. A missing ca counts as 1, the default in PDF.
    const auto show = [](const ContentPage& page) {
      return dataOf(resourceOf(page, atoms::XObject, "Im0")) +
             oneLine(dataOf(resourceOf(page, atoms::XObject, "Fm0"))) +
             std::to_string(
                 asNumber(KelDictGet(resourceOf(page, atoms::ExtGState, "GS0"), atoms::ca)).value_or(1));
    };
    // The image gives "xy", the emptied form gives nothing and the opacity gives 0.250000.
    EXPECT_EQ(show(target), "xy0.250000");
    // The untouched page is written once more before it is checked, because a change that leaked
    // into shared elements would only show when they are written again.
    PDPageSetPDEContentCanRaise(another.page, nullptr);
    EXPECT_EQ(show(another), "AaBb0 0 1 1 re f0.500000");
    for (const ContentPage* page : {&target, &another}) PDPageReleasePDEContent(page->page, nullptr);
    if (!closesSource) {
      EXPECT_EQ(dataOf(source.object(ContentPage::image)), "AaBb");
      EXPECT_EQ(dataOf(source.object(ContentPage::form)), "0 0 1 1 re f");
    }
  }
}

// Writes the same content into one target twice, with a change in between. The target already has
// a copy from the first write, which must not be reused for an object that has changed since.
TEST(Sharing, WhatChangedIsCopiedAnewEvenIfItsDocumentIsClosed) {
  ContentPage source("/Half gs /Im Do");
  const ContentPage target("");
  const ContentRef content = source.parse();
  const auto showCopy = [&] {
    const Written copy = write(content, target.kel());
    return dataOf(copy.resource(atoms::XObject, "Im0")) +
           std::to_string(
               asNumber(KelDictGet(copy.resource(atoms::ExtGState, "GS0"), atoms::ca)).value_or(1));
  };
  EXPECT_EQ(showCopy(), "AaBb0.500000");
  const auto image = static_cast<PDEImage>(content->elements[0].get());
  PDEImageSetData(image, 0, "xy", 0);
  PDEExtGStateSetOpacityFill(image->gstate->extGState, fix(0.25));
  // Closing comes after the edits but before the second write, so both the old parts and the new
  // values must be available without the source document.
  source.close();
  EXPECT_EQ(showCopy(), "xy0.250000");
}

// Makes an image of one pixel with 8 bits in DeviceGray, which takes exactly one byte of data. A
// single character is therefore the whole sample, and dataOf() returns it unchanged.
PDERef<PDEImageRec> newImage(const char* sample) {
  const PDEImageAttrs attrs = {.flags = kPDEImageExternal, .width = 1, .height = 1, .bitsPerComponent = 8};
  const BXFixedMatrix matrix = {fix(1), 0, 0, fix(1), 0, 0};
  return own(
      PDEImageCreate(&attrs, sizeof attrs, &matrix, 0, deviceGray(), nullptr, nullptr, nullptr, sample, 0));
}

/* A client may change a new image after it was written, and place it again. */
TEST(Sharing, ANewImageIsWrittenAsItIsThen) {
  const ContentPage page("");
  const PDEContent content = PDPageAcquirePDEContent(page.page, nullptr);
  const auto image = newImage("a"), mask = newImage("b");
  PDEImageSetSMask(image.get(), mask.get());
  PDEContentAddElem(content, kPDEAfterLast, image.get());
  PDPageSetPDEContentCanRaise(page.page, nullptr);
  const KelObj first = resourceOf(page, atoms::XObject, "Im0");
  // Only the mask is changed, not the image that refers to it. The next write must notice a change
  // one level down and make a new image object, while the one already written keeps its "b".
  PDEImageSetData(mask.get(), 0, "c", 0);
  PDPageSetPDEContentCanRaise(page.page, nullptr);
  const KelObj second = resourceOf(page, atoms::XObject, "Im0");
  EXPECT_EQ(dataOf(KelDictGet(first, atoms::SMask)), "b");
  EXPECT_EQ(dataOf(KelDictGet(second, atoms::SMask)), "c");
  // Nothing has changed since the second write, so a third must name the same object again and not
  // add another copy.
  PDPageSetPDEContentCanRaise(page.page, nullptr);
  EXPECT_TRUE(KelObjEqual(resourceOf(page, atoms::XObject, "Im0"), second));
  PDPageReleasePDEContent(page.page, nullptr);
}

// A layer's visibility is kept in the document's configuration and not in the layer's own
// dictionary. Copying the dictionary alone would make the layer visible in the target, so its
// state has to be carried over too.
TEST(Sharing, AHiddenLayerStaysHidden) {
  const ContentPage source("/OC /L BDC 0 0 1 1 re f EMC"), target("");
  const PDOCG layer = PDOCGCreateFromKelObj(source.object(ContentPage::layer));
  PDOCGSetInitialState(layer, PDDocGetOCConfig(source.doc), false);
  PDOCGSetCurrentState(layer, PDDocGetOCContext(source.doc), false);
  const PDEContent content = PDPageAcquirePDEContent(source.page, nullptr);
  // With the cache purged, the held content must still lead back to the original layer object when
  // it is written.
  PDEPurgeCache(source.doc);
  PDPageSetPDEContentCanRaise(source.page, nullptr);
  EXPECT_TRUE(KelObjEqual(resourceOf(source, atoms::Properties, "MC0"), PDOCGGetKelObj(layer)));

  const PDEContent pasted = PDPageAcquirePDEContent(target.page, nullptr);
  PDEContentAddElem(pasted, kPDEAfterLast, own(PDEElementCopy(PDEContentGetElem(content, 0), 0)).get());
  PDPageSetPDEContentCanRaise(target.page, nullptr);
  const PDOCG copy = PDOCGGetFromKelObj(resourceOf(target, atoms::Properties, "MC0"));
  // Stops the test here if the pasted layer is not known to the target, since the state can't be
  // asked of a null layer.
  ASSERT_TRUE(copy);
  // Starts as true, so that the check for false passes only if the call really stored the state.
  BXBool isOn = true;
  EXPECT_TRUE(PDOCGGetInitialState(copy, PDDocGetOCConfig(target.doc), &isOn));
  EXPECT_FALSE(isOn);
  for (const ContentPage* page : {&source, &target}) PDPageReleasePDEContent(page->page, nullptr);
}

/* Viewers look in the page's Resources for a name that the form's own lack. */
TEST(Sharing, AFormKeepsWhatItBorrowsFromThePage) {
  const ContentPage page("/Fm Do", "/Im Do /Mask Do (/Sh) pop");
  const KelObj form = page.object(ContentPage::form), resources = KelNewDict(page.kel(), true, 0);
  // The form gets Resources of its own that define Im but lack Mask. It names both, so Mask can
  // come only from the page.
  KelDictPut(form, atoms::Resources, resources);
  KelDictPut(resources, atoms::XObject, KelNewDict(page.kel(), true, 0));
  KelDictPutKeyString(KelDictGet(resources, atoms::XObject), "Im", page.object(ContentPage::type3));
  PDPageAcquirePDEContent(page.page, nullptr);
  PDPageSetPDEContentCanRaise(page.page, nullptr);
  PDPageReleasePDEContent(page.page, nullptr);
  const KelObj complete = KelDictGet(KelDictGet(form, atoms::Resources), atoms::XObject);
  // After writing, the form has both entries: Mask added from the page, and Im still the object
  // that the form itself had chosen. A name the form defines wins over the page's, even though
  // here it leads to a font.
  EXPECT_EQ(dictEntries(complete).size(), 2u);
  EXPECT_EQ(dataOf(KelDictGetKeyString(complete, "Mask")), "U");
  EXPECT_TRUE(KelObjEqual(KelDictGetKeyString(complete, "Im"), page.object(ContentPage::type3)));
  EXPECT_EQ(dictEntries(KelDictGet(resources, atoms::XObject)).size(), 1u); /* others may share it */
}

/* The same for a form inside a form: reading it finds the page's image, and so does drawing once the page was
 * written. */
TEST(Sharing, AFormInsideAFormKeepsWhatItBorrowsFromThePage) {
  // An inner form may have no Resources at all or an empty dictionary. In both cases its /Im has
  // to be looked up through the outer form to the page.
  for (const bool innerHasResources : {false, true}) {
    const ContentPage page("/Fm Do", "/Inner Do");
    const KelDoc kel = page.kel();
    const KelObj outer = page.object(ContentPage::form), image = page.object(ContentPage::image);
    const KelObj dict = KelNewDict(kel, false, 0), resources = KelNewDict(kel, false, 0);
    KelDictPut(dict, atoms::Subtype, nameObj(atoms::Form));
    KelDictPut(dict, atoms::BBox, KelObjCopy(KelDictGet(outer, atoms::BBox), kel, false));
    if (innerHasResources) KelDictPut(dict, atoms::Resources, KelNewDict(kel, false, 0));
    // The length of 6 is that of "/Im Do" without the terminating zero.
    const KelObj inner =
        KelNewStreamInternal(kel, BXMemReadStmNew("/Im Do", 6), -1, false, dict, kelNullObj, -1, false);
    KelDictPut(resources, atoms::XObject, KelNewDict(kel, false, 0));
    KelDictPutKeyString(KelDictGet(resources, atoms::XObject), "Inner", inner);
    KelDictPut(outer, atoms::Resources, resources);

    PDPageAcquirePDEContent(page.page, nullptr);
    {
      const ContentRef ofPage = page.parse();
      // Each level is read through the form element of the level above, so the lookup knows the
      // forms that surround it. The block releases these references before the page is written.
      const ContentRef ofOuter = own(PDEFormGetContent(elementAt<PDEFormRec>(ofPage, 0)));
      const ContentRef ofInner = own(PDEFormGetContent(elementAt<PDEFormRec>(ofOuter, 0)));
      EXPECT_TRUE(KelObjEqual(elementAt<PDEImageRec>(ofInner, 0)->kelObj(), image));
    }
    PDPageSetPDEContentCanRaise(page.page, nullptr);
    PDPageReleasePDEContent(page.page, nullptr);
    // Wraps the outer form's Resources in a Written with empty text, just to use its resource()
    // lookup. Im must now stand there beside Inner, since that is where drawing the inner form
    // will find it.
    const Written ofOuter = {{}, KelDictGet(outer, atoms::Resources)};
    EXPECT_TRUE(KelObjEqual(ofOuter.resource(atoms::XObject, "Im"), image));
    EXPECT_TRUE(KelObjEqual(ofOuter.resource(atoms::XObject, "Inner"), inner));
  }
}

// Elements are cached by the object they were made from, so asking twice for a font gives the same
// element. The kind must count as well, or the graphics state made from this dictionary would come
// back as a font.
TEST(Sharing, OneObjectMayBeTwoKindsOfResource) {
  const ContentPage page("");
  const KelObj dict = page.object(ContentPage::font);
  const auto font = own(PDEFontCreateFromKelObj(&dict));
  EXPECT_EQ(own(PDEFontCreateFromKelObj(&dict)), font);
  EXPECT_EQ(own(PDEExtGStateCreate(&dict))->type, kPDEExtGState);
}

// A catalog leads to pages whose Parent leads back up, so a plain recursive comparison would never
// end. It must still find the one difference, the page text "a" against "b".
TEST(Sharing, DeepEqualityEndsOnLoops) {
  const ContentPage one("a"), same("a"), other("b");
  EXPECT_TRUE(PDEKelDeepEqual(one.doc.catalog(), same.doc.catalog()));
  EXPECT_FALSE(PDEKelDeepEqual(one.doc.catalog(), other.doc.catalog()));
  EXPECT_FALSE(PDEKelDeepEqual(KelNewInteger(nullptr, false, 1), KelNewFloat(nullptr, false, 1)));
}

TEST(Sharing, APageIsPlacedAsAForm) {
  const ContentPage source("/Im Do"), target("");
  const ContentRef content = own(PDEContentCreate());
  // Halves the size and then moves 7 to the right: the point (10, 10) lands on (12, 5).
  const BXFixedMatrix half = {fix(0.5), 0, 0, fix(0.5), fix(7), 0};
  PDEContentAddPage(content.get(), kPDEAfterLast, target.kel(), source.page, &half, nullptr, 0, nullptr);
  const Written written = write(content, target.kel());
  EXPECT_EQ(written.text(), "q 0.5 0 0 0.5 7 0 cm /Fm0 Do Q");
  EXPECT_EQ(oneLine(dataOf(written.resource(atoms::XObject, "Fm0"))), "q /Im0 Do Q");
  // The source page arrives as a form XObject, so the target must not gain a page.
  EXPECT_EQ(PDDocGetNumPages(target.doc), 1);
}

TEST(Sharing, MergedResourcesKeepTheirNames) {
  const ContentPage page("BT /F 9 Tf (a)Tj ET /Im Do");
  const Written target = write(page.parse(), page.kel());
  const ContentPage other("/Mask Do /Sh sh");
  const Written source = write(other.parse(), other.kel());
  // Both sides have called their image Im0. The target's text already uses that name, so its entry
  // must stay as it is, while Sh0, which only the source has, is added.
  PDEMergeResourcesDict(&target.resources, page.kel(), &source.resources);
  EXPECT_TRUE(KelObjEqual(target.resource(atoms::XObject, "Im0"), page.object(ContentPage::image)));
  EXPECT_TRUE(isDict(target.resource(atoms::Shading, "Sh0")));
  EXPECT_EQ(KelArrayLength(KelDictGet(target.resources, atoms::ProcSet)), 3);
}

// Only the addresses matter: two variables give two distinct client keys, and their values aren't
// read.
int first, second;
const auto clientA = reinterpret_cast<BXExtension>(&first), clientB = reinterpret_cast<BXExtension>(&second);
int calls = 0;
// The callback's counter is shared between tests, so a test sets it to 0 after registering and
// before the change it measures.
void count(PDPage, PDEContent) { ++calls; }

TEST(PageCache, ClientsShareAContentAndHearOfChanges) {
  const ContentPage page("0 0 1 1 re f 0 0 2 2 re f");
  const PDEContent content = PDPageAcquirePDEContent(page.page, clientA);
  EXPECT_EQ(PDPageAcquirePDEContent(page.page, clientB), content);
  for (BXExtension client : {clientA, clientB}) PDPageRegisterForPDEContentChanged(count, client);
  calls = 0;
  // The edit is made on the content both clients share. It reaches the page only through the set
  // that follows, which announces one change.
  PDEContentRemoveElem(content, 0);
  EXPECT_TRUE(PDPageSetPDEContent(page.page, clientA));
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(PDEContentGetNumElems(page.parse().get()), 1);
  EXPECT_EQ(PDPageReleasePDEContent(page.page, nullptr), 2); /* which holds nothing */
  // A release returns how many holds remain: 2 while A and B both hold the content, then 1 when A
  // has let go.
  EXPECT_EQ(PDPageReleasePDEContent(page.page, clientA), 1);

  PDPageNotifyContentsDidChange(page.page);
  EXPECT_EQ(calls, 2);
  // The notification drops the content from the cache, so A's next acquire parses the page anew.
  // The old one lives on for B.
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
  // One reference belongs to client A's hold and the other to the local ContentRef, so deleting
  // the page has taken neither away. A's release then leaves 1.
  EXPECT_EQ(content->references, 2u);
  PDPageReleasePDEContent(page.page, clientA);
  EXPECT_EQ(content->references, 1u);
}

TEST(PageCache, AHeldContentIsEditedAfterSaves) {
  const ContentPage page("0 0 1 1 re f");
  const PDEContent content = PDPageAcquirePDEContent(page.page, clientA);
  // Hides the callback of the same name. It starts at the one element on the page and grows with
  // each round, so the page holds 2, 3 and then 4.
  int32_t count = 1;
  // The plain save, the full save and the linearized one follow each other on the same document.
  // After each, the held content must still count as current, or the next round's set would return
  // false.
  for (const uint32_t flags : {0u, uint32_t{kPDSaveFull}, uint32_t{kPDSaveFull | kPDSaveLinearized}}) {
    PDEContentAddElem(content, kPDEAfterLast, own(PDEElementCopy(PDEContentGetElem(content, 0), 0)).get());
    EXPECT_TRUE(PDPageSetPDEContent(page.page, clientA));
    EXPECT_EQ(PDEContentGetNumElems(page.parse().get()), ++count);
    PDDocSave(page.doc, flags, nullptr, nullptr, nullptr, nullptr);
  }
  EXPECT_EQ(PDPageReleasePDEContent(page.page, clientA), 0);
}

TEST(PageCache, AStaleContentIsNotWritten) {
  const ContentPage page("0 0 1 1 re f");
  const PDEContent stale = PDPageAcquirePDEContent(page.page, clientA);
  PDPageNotifyContentsDidChange(page.page);
  const PDEContent fresh = PDPageAcquirePDEContent(page.page, clientB);
  PDEContentRemoveElem(stale, 0);
  EXPECT_FALSE(PDPageSetPDEContent(page.page, clientA));
  // A now holds two contents of one page, the stale one and the fresh one, and needs two releases.
  EXPECT_EQ(PDPageAcquirePDEContent(page.page, clientA), fresh);
  EXPECT_TRUE(PDPageSetPDEContent(page.page, clientA)); /* the one that it acquired last */
  PDPageReleasePDEContent(page.page, clientA);
  // The release above gave up the fresh content, so A is back to the stale one. Here the refusal
  // is raised as an error, where the other call returns false.
  EXPECT_RAISE(err::badParameter, PDPageSetPDEContentCanRaise(page.page, clientA));
  for (BXExtension client : {clientA, clientB}) PDPageReleasePDEContent(page.page, client);
}

TEST(PageCache, ContentsThatOthersAddedAreNotOverwritten) {
  const ContentPage page("0 0 1 1 re f");
  PDPageAcquirePDEContent(page.page, clientA);
  // Turning the page changes its dictionary but not its contents, so the held content remains
  // valid.
  PDPageSetRotate(page.page, 90);
  EXPECT_TRUE(PDPageSetPDEContent(page.page, clientA));
  const KelObj added = KelNewArray(page.kel(), false, 2);
  // Both entries refer to the same stream, so the rectangle is drawn twice and the new parse finds
  // 2 elements.
  for (int32_t i : {0, 1}) KelArrayPut(added, i, KelDictGet(page.object(page.pageObject), atoms::Contents));
  PDPageAddKelContents(page.page, added);
  EXPECT_FALSE(PDPageSetPDEContent(page.page, clientA));
  EXPECT_EQ(PDEContentGetNumElems(PDPageAcquirePDEContent(page.page, clientA)), 2);
  EXPECT_TRUE(PDPageSetPDEContent(page.page, clientA));
  for (int i = 0; i < 2; ++i) PDPageReleasePDEContent(page.page, clientA);
}

TEST(PageCache, APageWrittenAnewIsNotOverwritten) {
  const ContentPage page("0 0 1 1 re f 0 0 2 2 re f");
  const PDEContent held = PDPageAcquirePDEContent(page.page, clientA);
  // The writer replaces the page's contents without going through the cache. A's content with 2
  // elements is outdated from then on, and the page must keep the single element that the writer
  // put there.
  const PDEWriter writer = PDEWriterCreateFromPDPage(page.page);
  PDEWriterPut(writer, PDEContentGetElem(held, 0));
  PDEWriterClose(writer);
  EXPECT_FALSE(PDPageSetPDEContent(page.page, clientA));
  EXPECT_EQ(PDEContentGetNumElems(page.parse().get()), 1);
  PDPageReleasePDEContent(page.page, clientA);
}

TEST(PageCache, AHeldContentIsWrittenIntoAnEmptiedPage) {
  const ContentPage page("0 0 1 1 re f");
  PDPageAcquirePDEContent(page.page, clientA);
  // Removing the contents leaves nothing that a set could overwrite, so the held content is
  // accepted here, unlike after contents were added or written anew.
  PDPageRemoveKelContents(page.page);
  EXPECT_TRUE(PDPageSetPDEContent(page.page, clientA));
  EXPECT_EQ(PDEContentGetNumElems(page.parse().get()), 1);
  PDPageReleasePDEContent(page.page, clientA);
}

TEST(PageCache, ADamagedPageGivesNull) {
  // The w operator takes one number, and here it gets two.
  const ContentPage page("1 2 w");
  uint32_t flags;
  EXPECT_EQ(PDPageAcquirePDEContent(page.page, nullptr), nullptr);
  EXPECT_FALSE(PDPageGetPDEContentFlags(page.page, &flags));
}

}  // namespace
