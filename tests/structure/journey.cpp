/* A document is tagged from nothing, saved and read back, and then its tree is changed in every way. */
#include "content/held_page_content.h"
#include "structure/tagged.h"
#include "tovk/pd/annotations.h"

using namespace tovk;

namespace {

// No check guards the cast, so the index must be that of a marked sequence: 0 or 1 in the stream
// that both test pages use.
PDSMC sequenceAt(PDEContent content, int32_t index) {
  return reinterpret_cast<PDSMC>(PDEContentGetElem(content, index));
}

// The document comes from the parent itself, and the new element goes behind the kids the parent
// has by then, so the order of calls fixes the order in the tree.
PDSElement addTo(PDSElement parent, const char* type) {
  PDSElement element;
  PDSElementCreate(static_cast<PDDoc>(KelDocGetPDDoc(KelObjGetDoc(parent))), &element);
  PDSElementSetType(element, atomFromText(type));
  PDSElementInsertKid(parent, element, kPDSAfterLast);
  return element;
}

/* Sect[Title[0.0] P[0.1 Link[0.o] 1.0]], with an entry of each kind. */
void tag(PDDoc doc) {
  const AcquiredPDPage pages[] = {{doc, 0}, {doc, 1}};
  const HeldPageContent first(pages[0]), second(pages[1]);
  const KelObj firstPage = PDPageGetKelObj(pages[0]), secondPage = PDPageGetKelObj(pages[1]);
  PDSTreeRoot root;
  PDDocCreateStructTreeRoot(doc, &root);
  PDSElement section;
  PDSElementCreate(doc, &section);
  PDSElementSetType(section, atomFromText("Sect"));
  PDSTreeRootInsertKid(root, section, kPDSAfterLast);

  const PDSElement title = addTo(section, "Title"), paragraph = addTo(section, "P");
  PDSElementInsertMCAsKid(title, firstPage, sequenceAt(first, 0), kPDSAfterLast);
  PDSElementInsertMCAsKid(paragraph, firstPage, sequenceAt(first, 1), kPDSAfterLast);
  const BXFixedRect rect = {0, 9 << 16, 9 << 16, 0};
  PDSElementInsertOBJAsKid(addTo(paragraph, "Link"), firstPage,
                           PDPageAddNewAnnot(pages[0], kPDAfterLast, atomFromText("Link"), &rect),
                           kPDSAfterLast);
  // The paragraph already has content on the first page, so this kid must carry its own page. It
  // prints as 1.0, the page index and then the MCID, which starts at 0 again on the second page.
  PDSElementInsertMCAsKidEx(paragraph, secondPage, sequenceAt(second, 0), kPDSAfterLast, kelNullObj,
                            kelNullObj);
  // Tagging marks the sequences in the held contents, so these are written back once the last
  // sequence is tagged. Saving before this would leave the tree naming MCIDs that the pages lack.
  first.writeBack();
  second.writeBack();

  PDSRoleMap roles;
  PDSTreeRootCreateRoleMap(root, &roles);
  PDSRoleMapMap(roles, atomFromText("Title"), atomFromText("H1"));
  PDSClassMap classes;
  PDSTreeRootCreateClassMap(root, &classes);
  PDSAttrObj shared;
  // One attribute object goes to both the class map and the title, which lets the test compare the
  // two by identity after reading.
  PDSAttrObjCreate(doc, atomFromText("Layout"), true, &shared);
  PDSClassMapAddAttrObj(classes, atomFromText("wide"), shared);
  PDSElementSetID(title, "title", 5);
  // The revision rises from 0 to 1 before the attribute is added, so the attribute is stored with
  // revision 1. That is the number PDSElementGetAttrObj returns later.
  PDSElementIncrementRevision(title);
  PDSElementAddAttrObj(title, shared);
  PDSElementAddClass(title, atomFromText("wide"));
}

TEST(Journey, ATreeMadeFromNothingIsReadBackAndChanged) {
  const Folder folder;
  {
    const std::string marks = "/P BMC 0 0 9 9 re f EMC /P BMC 9 9 9 9 re f EMC";
    // Both pages draw the same content stream, yet tagging gives them different MCIDs, so each
    // must end up with marks of its own.
    const TestDoc doc({{1, "<</Type/Catalog/Pages 2 0 R>>"},
                       {2, "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 99 99]>>"},
                       {3, "<</Type/Page/Parent 2 0 R/Contents 5 0 R>>"},
                       {4, "<</Type/Page/Parent 2 0 R/Contents 5 0 R>>"},
                       {5, streamOf("", marks)}});
    tag(doc);
    save(doc, folder / "tagged.pdf");
  }
  const OpenDoc doc(folder / "tagged.pdf");
  PDSTreeRoot root;
  PDSElement title, section, paragraph, link;
  PDSRoleMap roles;
  PDSClassMap classes;
  PDSAttrObj own, ofClass;
  ASSERT_TRUE(PDDocGetStructTreeRoot(doc, &root) && PDSTreeRootGetElementFromID(root, "title", 5, &title));
  const auto expectTree = [&](const std::string& kids, const std::vector<KelObj>& loose = {}) {
    EXPECT_EQ(kidsOf(root), kids);
    expectSoundLinks(root, loose);
  };
  expectTree("Sect[Title[0.0] P[0.1 Link[0.o] 1.0]]");
  EXPECT_TRUE(PDSTreeRootGetRoleMap(root, &roles) && PDSTreeRootGetClassMap(root, &classes));
  EXPECT_TRUE(PDSRoleMapDoesMap(roles, PDSElementGetType(title), atomFromText("H1")));
  EXPECT_EQ(PDSElementGetRevision(title), 1);
  EXPECT_EQ(PDSElementGetAttrObj(title, 0, &own), 1);
  PDSClassMapGetAttrObj(classes, atomFromText("wide"), 0, &ofClass);
  EXPECT_TRUE(KelObjEqual(own, ofClass));

  PDSElementGetParent(title, &section, nullptr);
  PDSElementGetKid(section, 1, &paragraph, nullptr, nullptr);
  PDSElementGetKid(paragraph, 1, &link, nullptr, nullptr);
  // Removal only detaches the title: it keeps its content 0.0 and can be inserted again, here
  // behind the paragraph.
  PDSElementRemoveKid(section, title);
  PDSElementInsertKid(section, title, kPDSAfterLast);
  expectTree("Sect[P[0.1 Link[0.o] 1.0] Title[0.0]]");
  PDSElementRemoveKid(paragraph, link);
  // The link was detached first because an element with a parent is refused as a new kid. Now the
  // title is the one without a parent.
  PDSElementReplaceKid(section, title, link);
  expectTree("Sect[P[0.1 1.0] Link[0.o]]", {title});

  const AcquiredPDPage page(doc, 0);
  const HeldPageContent content(page);
  int32_t mcid = -1;
  PDEContainer container = nullptr;
  EXPECT_EQ(PDSElementGetKidEx(paragraph, 0, nullptr, &mcid, &container, nullptr), atoms::MC);
  // The container found through the tree is the very element of the held content, so it can be
  // handed on to the removal.
  EXPECT_TRUE(mcid == 1 && PDSMCGetPDEContainer(container) == sequenceAt(content, 1));
  PDSElementRemoveKidMC(paragraph, PDPageGetKelObj(page), container);
  KelObj annotation, owner;
  PDSElementGetKid(link, 0, &annotation, nullptr, nullptr);
  PDSOBJGetParent(annotation, &owner);
  EXPECT_TRUE(KelObjEqual(owner, link));
  PDSElementRemoveKidOBJ(link, annotation);
  expectTree("Sect[P[1.0] Link[]]", {title});

  PDSElementRemoveAllAttrObjs(title);
  PDSElementRemoveAllClasses(title);
  EXPECT_EQ(PDSElementGetNumAttrObjs(title) + PDSElementGetNumClasses(title), 0);
  PDSClassMapRemoveClass(classes, atomFromText("wide"));
  EXPECT_EQ(PDSClassMapGetNumAttrObjs(classes, atomFromText("wide")), 0);
  PDSTreeRootRemoveRoleMap(root);
  PDSTreeRootRemoveClassMap(root);
  EXPECT_FALSE(PDSTreeRootGetRoleMap(root, nullptr) || PDSTreeRootGetClassMap(root, nullptr));
  PDDocRemoveStructTreeRoot(doc);
  // The section handle outlives the tree, but leads to no root any more.
  EXPECT_FALSE(PDSElementGetStructTreeRoot(section, &root));
}

}  // namespace
