/*
 * Checks how marked sequences of page content are tied to structure elements and found again from
 * either side. The first tests tag, move and release containers and look at the MCIDs, the
 * property lists and, after writeBack, the saved file. The later ones read a page with text,
 * images and a form as a tree and ask for boxes, alternate text and the element nearest to a
 * point. Content is held during the edits, since containers are elements of it and are compared by
 * address.
 */
#include "content/elements/marked_content.h"

#include <random>

#include "content/held_page_content.h"
#include "document/text_strings.h"
#include "structure/tagged.h"
#include "text/structure/alt_text.h"
#include "text/structure/containers.h"
#include "text/structure/content_geometry.h"
#include "text/structure/element_points.h"
#include "text/structure/page_structure.h"
#include "tovk/pde/forms.h"

using namespace tovk;

namespace {

std::string pageWith(int contents, const std::string& entries) {
  return "<</Type/Page/Parent 2 0 R/Contents " + std::to_string(contents) + " 0 R" + entries + ">>";
}

PDEContainer containerAt(PDEContent content, int32_t index) {
  return &checked(static_cast<PDEContainer>(PDEContentGetElem(content, index)));
}

const std::string square = " 0 0 9 9 re f ";

/* Two untagged pages. The first two sequences of each share a named property list, the third is a layer. */
TaggedDoc untagged() {
  // Both pages use one content stream and one property list, so a change written into these
  // objects for one page would show on the other.
  const std::string resources = "/Resources<</Properties<</Named 21 0 R>>>>";
  return TaggedDoc("", {{3, pageWith(20, resources)},
                        {4, pageWith(20, resources)},
                        {20, streamOf("", "/P/Named BDC" + square + "EMC /P/Named BDC" + square +
                                              "EMC /OC/Named BDC" + square + "EMC")},
                        {21, "<</Lang(en)>>"}});
}

TEST(Tagging, ReachesTheFileAndLeadsBackToTheContainers) {
  const Folder folder;
  {
    const TaggedDoc doc = untagged();
    const AcquiredPDPage page(doc, 0);
    const HeldPageContent content(page);
    const PDSElement element = doc.addElement();
    // The later sequence is tagged first and gets MCID 0, the earlier one gets 1. Kid order and
    // content order thus differ, and a lookup by position in the content would fail.
    for (int32_t index : {1, 0})
      PDSElementInsertMCAsKid(element, doc.object(3), containerAt(content, index), kPDSAfterLast);
    // Other sequences name the same list, so the MCID must go into a list of the sequence's own.
    EXPECT_FALSE(KelDictKnown(doc.object(21), atoms::MCID));
    EXPECT_RAISE(err::duplicateEntry,
                 PDSElementInsertMCAsKid(element, doc.object(3), containerAt(content, 0), 0));
    EXPECT_RAISE(err::badStructureParameter,
                 PDSElementInsertMCAsKid(element, doc.object(3), containerAt(content, 2), 0));
    content.writeBack();
    expectSoundLinks(doc);
    save(doc, folder / "tagged.pdf");
  }
  const OpenDoc doc(folder / "tagged.pdf");
  const AcquiredPDPage page(doc, 0);
  const HeldPageContent content(page);
  KelObj root, element, parent, onPage;
  PDDocGetStructTreeRoot(doc, &root);
  PDSTreeRootGetKid(root, 0, &element);
  for (int32_t index : {0, 1}) {
    PDEContainer container = nullptr;
    PDSMCInfo info = {sizeof info};
    EXPECT_EQ(PDSElementGetKid(element, index, nullptr, &container, &onPage), atoms::MC);
    ASSERT_EQ(container, containerAt(content, 1 - index));
    // The entries of the shared list must have come along into the sequence's own list.
    EXPECT_EQ(stringBytes(entryOf(container->mark.dict(), atoms::Lang)), "en");
    PDSMCGetParent(onPage, container, &parent);
    PDSMCGetInfo(onPage, container, &info);
    EXPECT_TRUE(KelObjEqual(parent, element) && info.inPage && info.mcid == index);
  }
  EXPECT_RAISE(err::badStructure, PDSElementGetKid(element, 2, nullptr, nullptr, nullptr));
}

TEST(Tagging, TheMCIDsOfARemovedTreeAreNotUsedAgain) {
  // The page has no tree but still carries the MCIDs 4 and 0. Numbering goes on above the highest,
  // not above the last one met, so the two bare sequences get 5 and 6. Otherwise a lookup could
  // find an old sequence under a new number.
  const TaggedDoc doc(
      "", {{3, pageWith(20, "")},
           {20, streamOf("", "/P<</MCID 4>>BDC" + square + "EMC /P BMC" + square + "EMC /P BMC" + square +
                                 "EMC /P<</MCID 0>>BDC" + square + "EMC")}});
  const AcquiredPDPage page(doc, 0);
  const HeldPageContent content(page);
  const PDSElement element = doc.addElement();
  for (int32_t index : {1, 2}) {
    PDEContainer found = nullptr;
    PDSElementInsertMCAsKid(element, doc.object(3), containerAt(content, index), kPDSAfterLast);
    PDSElementGetKid(element, index - 1, nullptr, &found, nullptr);
    EXPECT_EQ(found, containerAt(content, index));
  }
  EXPECT_EQ(kidsOf(element), "0.5 0.6");
}

TEST(Tagging, AListThatRefersToAStreamStaysAResource) {
  // A list written into the page stream cannot hold a reference to a stream, so this one has to
  // stay in the Properties resource, under the new name MC0 and with the MCID added.
  const TaggedDoc doc("", {{3, pageWith(20, "/Resources<</Properties<</Named<</Metadata 20 0 R>>>>>>")},
                           {20, streamOf("", "/P/Named BDC" + square + "EMC")}});
  const AcquiredPDPage page(doc, 0);
  const HeldPageContent content(page);
  PDSElementInsertMCAsKid(doc.addElement(), doc.object(3), containerAt(content, 0), 0);
  content.writeBack();
  const KelObj list =
      entryOf(entryOf(entryOf(doc.object(3), atoms::Resources), atoms::Properties), atomFromText("MC0"));
  EXPECT_TRUE(isStream(entryOf(list, atoms::Metadata)) && asInteger(entryOf(list, atoms::MCID)) == 0);
}

TEST(Tagging, AFormsContentIsFollowedToItsNewStream) {
  const std::string form = streamOf("/Subtype/Form/BBox[0 0 9 9]", "/P BMC" + square + "EMC");
  const TaggedDoc doc("", {{20, form}, {21, form}});
  const KelObj page = doc.object(3), stream = doc.object(20);
  const auto container = ContentRef::adopt(PDEContentCreateFromKelObj(&stream, nullptr));
  const PDSElement element = doc.addElement();
  PDSElementInsertStmMCAsKid(element, page, stream, page, containerAt(container.get(), 0), 0);
  KelObj parent = {};
  EXPECT_TRUE(PDSMCIDGetParent(0, stream, &parent) && KelObjEqual(parent, element));
  // MCID 1 is merely absent from the slots of a tagged form, which gives false. The second form
  // has no slots at all, which is an error.
  EXPECT_FALSE(PDSMCIDGetParent(1, stream, &parent));
  EXPECT_RAISE(err::badStructure, PDSMCIDGetParent(0, doc.object(21), &parent));

  PDSTreeRootReplaceStreamRef(doc.root(), stream, doc.object(21));
  PDSMCInfo info = {sizeof info};
  PDSElementGetKidWithMCInfo(element, 0, nullptr, &info, nullptr, nullptr);
  EXPECT_TRUE(!info.inPage && KelObjEqual(info.stm, doc.object(21)) && KelObjEqual(info.stmOwner, page));
}

TEST(Tagging, RandomEditsOfContainersKeepBothDirectionsInStep) {
  const TaggedDoc doc = untagged();
  const AcquiredPDPage firstPage(doc, 0), secondPage(doc, 1);
  const HeldPageContent first(firstPage), second(secondPage);
  const PDSElement elements[] = {doc.addElement(), doc.addElement()};
  std::mt19937 random(1);
  const auto anyContainer = [&] {
    const bool onFirst = random() % 2;
    return std::pair(doc.object(onFirst ? 3 : 4), containerAt(onFirst ? first : second, random() % 3));
  };
  int accepted = 0;
  for (int step = 0; step < 1000; ++step) {
    const PDSElement element = elements[random() % 2];
    const auto one = anyContainer(), other = anyContainer();
    const std::string before = doc.description();
    // random() is unsigned, so 0 - 1 wraps round and becomes -1 again as an int32_t. The positions
    // tried are -1, 0 and 1.
    const std::function<void()> edits[] = {
        [&] { PDSElementInsertMCAsKid(element, one.first, one.second, random() % 3 - 1); },
        [&] { PDSElementRemoveKidMC(element, one.first, one.second); },
        [&] { PDSElementReplaceKidMC(element, one.first, one.second, other.first, other.second); }};
    const bool refused = attempt(edits[random() % 3]) != 0;
    accepted += doc.description() != before;
    ASSERT_TRUE(!refused || doc.description() == before) << step;
    expectSoundLinks(doc);
    PDSMCInfo info = {sizeof info};
    // A container that still has an MCID must be known to the tree, so this lookup has to succeed.
    if (PDSContainerGetMCID(one.second) >= 0) PDSMCGetInfo(one.first, one.second, &info);
  }
  EXPECT_GT(accepted, 100);
}

TEST(Tagging, IsUndoneOnlyByTheOwner) {
  const TaggedDoc doc = untagged();
  const AcquiredPDPage firstPage(doc, 0), secondPage(doc, 1);
  const HeldPageContent first(firstPage), second(secondPage);
  const PDSElement element = doc.addElement(), neighbor = doc.addElement();
  PDSElementInsertMCAsKid(element, doc.object(3), containerAt(first, 0), 0);
  PDSElementInsertMCAsKid(neighbor, doc.object(3), containerAt(first, 1), 0);
  EXPECT_RAISE(err::missingField, PDSElementRemoveKidMC(element, doc.object(3), containerAt(first, 1)));

  // The content moves to another page: the new container gets MCID 0 there, and the old one goes
  // back to -1, the value of an untagged container.
  PDSElementReplaceKidMC(element, doc.object(3), containerAt(first, 0), doc.object(4),
                         containerAt(second, 1));
  EXPECT_EQ(kidsOf(doc.root()), "P[1.0] P[0.1]");
  EXPECT_EQ(PDSContainerGetMCID(containerAt(first, 0)), -1);
  expectSoundLinks(doc);

  PDSElementRemoveKidMC(neighbor, doc.object(3), containerAt(first, 1));
  // That was the last tagged content of the first page and of the neighbor, so the page's key and
  // the neighbor's Pg must both go.
  EXPECT_FALSE(KelDictKnown(doc.object(3), atoms::StructParents) || KelDictKnown(neighbor, atoms::Pg));
  // The neighbor must lose its parent first to be accepted as a new kid. It then takes the place
  // of the marked content, whose container is released.
  PDSTreeRootRemoveKid(doc.root(), neighbor);
  PDSElementReplaceKid(element, entryOf(element, atoms::K), neighbor);
  EXPECT_EQ(PDSContainerGetMCID(containerAt(second, 1)), -1);
  expectSoundLinks(doc);
}

TEST(Tagging, ReferencesLearnWhereTheirContentWent) {
  const TaggedDoc doc = untagged();
  const AcquiredPDPage page(doc, 1);
  const HeldPageContent content(page);
  const auto inner = PDERef<PDEContainerRec>::adopt(PDEContainerCreate(atomFromText("Span"), nullptr, false));
  const KelDoc kel = PDDocGetKelDoc(doc);
  EXPECT_RAISE(err::badParameter, PDSMCRefCreate(inner.get(), kel, INT32_MAX));
  const PDSMCRef reference = PDSMCRefCreate(inner.get(), kel, 5);
  EXPECT_RAISE(err::badStructure, PDSMCRefCreate(inner.get(), kel, 6));
  const PDSElement element = doc.addElement();
  // The container lies in no page yet, so the reference has no place to give.
  EXPECT_RAISE(err::badStructureParameter, PDSElementInsertMCRefAsKid(element, reference, 0));

  PDEContentAddElem(containerAt(content, 0)->innerContent(), 0, inner.get());
  // Once the content is written back, the reference can name its page, and the insertion refused
  // above is accepted. The container sits inside another one, so nested containers must be met
  // too.
  content.writeBack();
  EXPECT_TRUE(PDSElementInsertMCRefAsKid(element, reference, 0));
  EXPECT_RAISE(err::duplicateEntry, PDSElementInsertMCRefAsKid(doc.addElement(), reference, 0));
  PDSMCRefDestroy(reference);
  EXPECT_EQ(kidsOf(element), "1.5");
  expectSoundLinks(doc);
}

/* A section with a paragraph, an image of its own, and a figure whose image lies in a scaled and shifted form
 * that also paints itself. */
TaggedDoc illustrated() {
  // The section's image covers 50 to 70 each way. The form draws its image at 10 to 20, its matrix
  // doubles that to 20 to 40, and the page shifts it by 100, which gives 120 to 140. The square
  // with MCID 2 has a null slot and so no owner. Object 12 has no Pg and takes the page from the
  // section.
  return TaggedDoc(
      "/K 10 0 R/RoleMap<</Note/Annot>>/ParentTree<</Nums[0[11 0 R 10 0 R null]2[12 0 R]]>>",
      {{3, pageWith(20,
                    "/StructParents 0/Resources 21 0 R/Annots[<</Subtype/Popup/Rect[0 0 9 9]>>"
                    "<</Subtype/Text/Rect[10 170 20 180]>><</Subtype/Link/Rect[130 130 131 131]>>]")},
       {4, pageWith(20, "/Resources 21 0 R")},
       {10, "<</S/Sect/P 5 0 R/Pg 3 0 R/Alt(section)/K[11 0 R 1 12 0 R]>>"},
       {11, "<</S/Note/P 10 0 R/K 0>>"},
       {12, "<</S/Figure/P 10 0 R/Alt(figure)/K<</Type/MCR/Stm 22 0 R/MCID 0>>>>"},
       {20, streamOf(
                "", "/P<</MCID 0>>BDC BT/F 10 Tf 10 180 Td(Words)Tj ET EMC /X<</MCID 2>>BDC" + square +
                        "EMC /Figure<</MCID 1>>BDC q 20 0 0 20 50 50 cm/I Do Q EMC 1 0 0 1 100 100 cm/X Do")},
       {21, "<</XObject<</X 22 0 R/I 23 0 R>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>"},
       {22, streamOf("/Subtype/Form/BBox[0 0 50 50]/Matrix[2 0 0 2 0 0]/StructParents 2/Resources 21 0 R",
                     "/X Do/Figure<</MCID 0>>BDC 10 0 0 10 10 10 cm/I Do EMC")},
       {23, streamOf("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "x")}});
}

TEST(PageStructure, ContainersAreFoundInForms) {
  const TaggedDoc doc = illustrated();
  const AcquiredPDPage page(doc, 0);
  const HeldPageContent content(page);
  BXAtom kind;
  PDEContainer container = nullptr;
  EXPECT_TRUE(KelObjEqual(PDSElementGetFirstPage(doc.object(12), &kind, nullptr, &container), doc.object(3)));
  EXPECT_EQ(container->mark.tag, atoms::Figure);
  // The container lies in the form, so the removal is given the form's stream rather than the
  // page.
  PDSElementRemoveStmMCKid(doc.object(12), doc.object(22), container);
  EXPECT_EQ(kidsOf(doc.root()), "Sect[Note[0.0] 0.1 Figure[]]");
  expectSoundLinks(doc);
}

TEST(PageStructure, TheTreeKnowsWhereItsContentIs) {
  const TaggedDoc doc = illustrated();
  WXEStructBuilder builder;
  const WXEStructNode* section = builder.Build(AcquiredPDPage(doc, 0))->kids.at(0);
  // The unowned content is the square with MCID 2. The form that paints itself does not count as
  // damage.
  EXPECT_TRUE(builder.unownedContent && !builder.contentDamaged);
  const BXFixedRect box = section->kids.at(2)->GetBBox();
  EXPECT_EQ((std::vector{box.left >> 16, box.bottom >> 16, box.right >> 16, box.top >> 16}),
            (std::vector{120, 120, 140, 140}));
  const PDEElement text = PDEContentGetElem(section->kids.at(0)->kids.at(0)->container->innerContent(), 0);
  // The matrix turns by a right angle and doubles, so the size 10 from Tf becomes 20. Taking the
  // first entry alone as the scale would give 0.
  EXPECT_EQ(WXETextGetCharSize(reinterpret_cast<PDEText>(text), 0, {0, 2, -2, 0, 0, 0}), 20 << 16);
}

/* The content lists the siblings backward. A search of K for each of them would take minutes. */
TEST(PageStructure, ManySiblingsAreSortedInLinearTime) {
  constexpr int count = 30000, firstElement = 100;
  Objects objects;
  std::string kids, marks;
  for (int i = 0; i < count; ++i) {
    objects[firstElement + i] = "<</S/P/P 5 0 R/Pg 3 0 R/K " + std::to_string(i) + ">>";
    kids += std::to_string(firstElement + i) + " 0 R ";
    marks += "/P<</MCID " + std::to_string(count - 1 - i) + ">>BDC" + square + "EMC ";
  }
  objects[3] = pageWith(20, "/StructParents 0");
  objects[20] = streamOf("", marks);
  objects[21] = "[" + kids + "]";
  // Object 21 serves both as the kids of the root and as the slots of the page: element i has MCID
  // i and sits at i in both. The result must follow this order, though the page paints MCID 29999
  // first.
  const TaggedDoc doc("/K 21 0 R/ParentTree<</Nums[0 21 0 R]>>", objects);
  WXEStructBuilder builder;
  const WXEStructNode* root = builder.Build(AcquiredPDPage(doc, 0));
  ASSERT_EQ(root->kids.size(), size_t{count});
  for (const int i : {0, 1, count - 1}) EXPECT_EQ(root->kids[i]->kids.at(0)->mcid, i);
}

TEST(PageStructure, ImagesAnswerWithTheNearestAlt) {
  const TaggedDoc doc = illustrated();
  const AcquiredPDPage page(doc, 0);
  auto altAt = [&](int x, int y) {
    const TextHolder text(WXEGetAltTextAtPoint(page, x << 16, y << 16));
    return text ? std::string(BXTextGetEncoded(text.get(), PDGetHostEncoding())) : "-";
  };
  // The points hit the section's own image, the image in the form, no content, and the words,
  // which are no image and so get no answer although the section around them has an Alt.
  EXPECT_EQ(altAt(60, 60) + " " + altAt(139, 121) + " " + altAt(15, 15) + " " + altAt(15, 183),
            "section figure - -");
  // An Alt of length 0 counts as none, so the search goes on to the section.
  PDSElementSetAlt(doc.object(12), "", 0);
  EXPECT_EQ(altAt(139, 121), "section");
}

TEST(PageStructure, PointsAndAnnotationsFindTheNearestElement) {
  const TaggedDoc doc = illustrated();
  const AcquiredPDPage page(doc, 0);
  EXPECT_EQ(KelObjGetID(PDPageFindElementAtPoint(page, 0, 200 << 16)), 11);
  // The unowned square ends at 9 and is nearer, but the answer is the section, whose image begins
  // at 50.
  EXPECT_EQ(KelObjGetID(PDPageFindElementAtPoint(page, 20 << 16, 20 << 16)), 10);
  EXPECT_TRUE(isNull(PDPageFindElementAtPoint(AcquiredPDPage(TaggedDoc(), 0), 0, 0)));
  std::vector<int32_t> parents;
  auto note = [](PDAnnot, KelObj element, int32_t, void* all) -> BXBool {
    static_cast<std::vector<int32_t>*>(all)->push_back(KelObjGetID(element));
    return true;
  };
  PDPageMatchAnnotsToStructure(page, note, &parents);
  // Three annotations yield two calls. Neither names the Note, object 11, though the top of the
  // text annotation touches the line where its words begin, at 10 180. The link lies in the
  // figure's square.
  EXPECT_EQ(parents, (std::vector{10, 12}));
}

TEST(PageStructure, OnlyTaggedContentIsRewrittenWhenItsKeyGoes) {
  const TaggedDoc tagged = illustrated();
  const AcquiredPDPage page(tagged, 0);
  PDSPageRemoveStructParents(page);
  EXPECT_FALSE(KelDictKnown(tagged.object(3), atoms::StructParents));
  // Without the key an MCID in the page would lead nowhere, so the numbers are taken out of the
  // content too.
  EXPECT_EQ(Description(entryOf(tagged.object(3), atoms::Contents)).text.find("MCID"), std::string::npos);

  const TaggedDoc plain = untagged();
  PDSPageRemoveStructParents(AcquiredPDPage(plain, 0));
  // With nothing to take out, the page must keep the very same stream object.
  EXPECT_TRUE(KelObjEqual(entryOf(plain.object(3), atoms::Contents), plain.object(20)));
}

}  // namespace
