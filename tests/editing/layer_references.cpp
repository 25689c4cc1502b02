/*
 * Checks how references to optional content groups are listed, replaced and destroyed, and how
 * membership dictionaries are looked up, reused and copied. One fixture puts group a into many
 * kinds of holder, and helpers print these holders as one string, so a single expected text shows
 * the state of them together. Handles are taken before a group is destroyed and used afterwards,
 * which shows how stale ones behave. Two tests bound the processor time for 8000 groups.
 */
#include "optional_content/layered.h"

using namespace tovk;

namespace {

std::string form(const std::string& entries) {
  return "<</Subtype/Form/BBox[0 0 9 9]" + entries + "/Length 0>>stream\n\nendstream";
}

/* Group a stands in every place where a reference can; only the last few of them are shown on a screen. */
LayeredDoc withReferences() {
  // Some shapes here are traps for a walk: form 23 lists itself as a resource, order array 40
  // contains itself, and both the second configuration's ON list and OCMD 20 name group a twice.
  return LayeredDoc(
      "/D<</OFF[@a@b]/Locked[@a]/Order 40 0 "
      "R/RBGroups[[@a@b]]/AS[<</Event/View/OCGs[@a@c]>>]>>/Configs[<</ON[@a@a]>>]",
      {{3,
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots[22 0 R]/Resources<</XObject<</F 23 0 R/I 24 0 R>>"
        "/ExtGState<</S<</SMask<</G 25 0 R>>>>>>/Properties<</A@a/M 20 0 R/Plain<</MCID 1>>>>>>>>"},
       {20, "<</Type/OCMD/OCGs[@a@b@a]/VE 41 0 R>>"},
       {21, "<</Type/OCMD/OCGs@a/P/AllOff>>"},
       {22, "<</Subtype/Stamp/OC@a/AP<</D<</On 26 0 R>>>>>>"},
       {23, form("/OC<</Type/OCMD/OCGs@a>>/Resources<</XObject<</Self 23 0 R>>>>")},
       {24, "<</Subtype/Image/Alternates[<</OC@a>>]/Length 0>>stream\n\nendstream"},
       {25, form("/OC@a/Resources<</Properties<</C@c>>>>")},
       {26, form("/OC@a")},
       {40, "[@a[(label)@a@b]40 0 R]"},
       {41, "[/And@a[/Not@a]]"}});
}

// Prints four OC entries without a gap, then the OCGs of three memberships after spaces, then
// expression 41. A null appears as a hyphen, so the position in the text tells which holder
// differs.
std::string references(const LayeredDoc& doc) {
  const KelObj alternate = KelArrayGet(entryOf(doc.object(24), atoms::Alternates), 0);
  std::string text;
  for (KelObj holder : {doc.object(22), doc.object(25), doc.object(26), alternate})
    text += outline(entryOf(holder, atoms::OC));
  for (KelObj membership : {doc.object(20), doc.object(21), entryOf(doc.object(23), atoms::OC)})
    text += " " + outline(entryOf(membership, atoms::OCGs));
  return text + " " + outline(doc.object(41));
}

KelObj namedProperty(const LayeredDoc& doc) {
  return entryOf(entryOf(entryOf(doc.object(3), atoms::Resources), atoms::Properties), atoms::A);
}

TEST(LayerReferences, APageReportsEachShownGroupOnce) {
  const LayeredDoc doc = withReferences();
  // Group c is not expected, although form 25, the soft mask's group, names it in its properties.
  EXPECT_EQ(names(PDPageGetOCGs(AcquiredPDPage(doc, 0))), "ab");
  auto refuse = [](PDOCG, void*) -> BXBool { BXRaise(err::badLayerValue); };
  EXPECT_RAISE(err::badLayerValue, PDPageEnumOCGs(AcquiredPDPage(doc, 0), refuse, nullptr));
  EXPECT_EQ(PDPageGetOCGs(AcquiredPDPage(LayeredDoc(), 0)), nullptr);
}

TEST(LayerReferences, ReplacingReachesAllOfThem) {
  const LayeredDoc doc = withReferences();
  doc.membership(21); /* no page uses it */
  ChangeLog log;
  // Replacing a group by itself must leave the references in place, since the next call has to
  // find them.
  PDDocReplaceOCG(doc.group('a'), doc.group('a'));
  PDDocReplaceOCG(doc.group('a'), doc.group('c'));
  EXPECT_EQ(log.take(), "<2 2>");
  // OCMD 20 goes from [a b a] to [c b c]: repeated entries are kept.
  EXPECT_EQ(references(doc), "cccc [cbc] c c [/And c[/Not c]]");
  EXPECT_EQ(outline(namedProperty(doc)), "c");
  EXPECT_EQ(names(PDDocGetOCGs(doc)), "abc");
}

TEST(LayerReferences, DestroyingLeavesNoneAndNoDanglingHandle) {
  const LayeredDoc doc = withReferences();
  doc.membership(21);
  const PDOCG group = doc.group('a');
  const PDOCMD direct = doc.membership(10);
  const OCContextHolder context = doc.context("");
  PDOCContextPushOCMD(context.get(), direct);
  PDOCGDestroy(group);

  // An array loses just the group, so [a b a] becomes [b], while a lone reference becomes null.
  // The operators of the expression keep their places.
  EXPECT_EQ(references(doc), "---- [b] - - [/And -[/Not -]]");
  // Property A named the group directly. A membership dictionary takes its place, so the name
  // still leads to one.
  EXPECT_EQ(nameOf(namedProperty(doc), atoms::Type), atoms::OCMD);
  const KelObj config = PDOCConfigGetKelObj(doc.config(0));
  // Group a was the first item of order array 40, so item 0 is now the nested list with its label.
  std::string lists =
      outline(entryOf(doc.properties(), atoms::OCGs)) + outline(KelArrayGet(doc.object(40), 0));
  for (BXAtom key : {atoms::OFF, atoms::Locked, atoms::RBGroups}) lists += outline(entryOf(config, key));
  lists += outline(entryOf(KelArrayGet(entryOf(config, atoms::AS), 0), atoms::OCGs));
  EXPECT_EQ(lists + outline(entryOf(PDOCConfigGetKelObj(doc.config(1)), atoms::ON)),
            "[bc][(label)b][b][][[b]][c][]");

  const PDOCMD stack[] = {direct, nullptr};
  EXPECT_TRUE(PDOCMDsMakeContentVisible(stack, context.get()));
  PDOCContextPopOCMD(context.get());
  EXPECT_EQ(PDOCGGetPDDoc(group), nullptr);
  EXPECT_RAISE(err::badLayerValue, PDOCGDestroy(group));
  EXPECT_RAISE(err::badLayerValue, PDAnnotSetOCMD(doc.object(22), direct));

  // A reference made after the first removal has to be found as well. OCMD 20 now loses its last
  // group, and its OCGs entry goes instead of staying as an empty array.
  KelDictPut(doc.object(22), atoms::OC, PDOCGGetKelObj(doc.group('c')));
  for (char other : {'b', 'c'}) PDOCGDestroy(doc.group(other));
  EXPECT_EQ(references(doc), "---- - - - [/And -[/Not -]]");
}

TEST(LayerReferences, EqualMembershipsAreReused) {
  const LayeredDoc doc(
      "/D<<>>",
      {{3, "<</Type/Page/Parent 2 0 R/Resources<</Properties<</M 20 0 R/D<</Type/OCMD/OCGs[@b@c]>>>>>>>>"},
       {20, "<</Type/OCMD/OCGs[@a@b]>>"},
       {21, "[/Not@c]"}});
  auto find = [&](std::string_view groups, PDOCMDVisPolicy policy, KelObj expression = kelNullObj) {
    std::vector<PDOCG> list;
    for (char name : groups) list.push_back(doc.group(name));
    list.push_back(nullptr);
    return PDOCMDGetKelObj(PDOCMDFindOrCreateEx(doc, list.data(), policy, expression));
  };
  // Neither order nor repetition counts: b a finds the membership of a b, and a a finds an
  // existing one too.
  EXPECT_EQ(KelObjGetID(find("ba", kPDOCAnyOn)), 20);
  EXPECT_EQ(KelObjGetID(find("aa", kPDOCAnyOn)), 10);
  const int32_t made = KelObjGetID(find("ab", kPDOCAllOn));
  EXPECT_GT(made, 21);
  EXPECT_EQ(KelObjGetID(find("ab", kPDOCAllOn)), made);
  // This pair is so far just a direct dictionary on the page, but the caller must get an indirect
  // object.
  EXPECT_TRUE(find("bc", kPDOCAnyOn).indirect);
  const KelObj withExpression = find("a", kPDOCAllOn, doc.object(21));
  EXPECT_EQ(outline(entryOf(withExpression, atoms::VE)), "[/Not c]");
  EXPECT_TRUE(KelObjEqual(find("a", kPDOCAllOn, doc.object(21)), withExpression));
}

TEST(LayerReferences, ThousandsOfLayersTakeLinearTime) {
  const OpenDoc doc(newDocWithPages(1));
  const PDOCConfig config = PDDocGetOCConfig(doc);
  const TextHolder name(BXTextNew());
  std::vector<PDOCG> groups(8000);
  for (PDOCG& group : groups) group = PDOCGCreate(doc, name.get());
  const clock_t start = clock();
  for (size_t i = 0; i < groups.size(); ++i) PDOCGSetInitialState(groups[i], config, i % 2);
  for (size_t i = 0; i < groups.size(); ++i) {
    BXBool isOn;
    PDOCGGetInitialState(groups[i], config, &isOn);
    ASSERT_EQ(isOn, i % 2);
  }
  for (size_t i = 0; i < groups.size(); ++i) {
    // The last group pairs with the first, so there are 8000 different pairs. Comparing each with
    // the earlier ones would take some 32 million steps.
    const PDOCG pair[] = {groups[i], groups[(i + 1) % groups.size()], nullptr};
    const PDOCMD membership = PDOCMDFindOrCreate(doc, pair, kPDOCAllOn);
    ASSERT_EQ(PDOCMDFindOrCreate(doc, pair, kPDOCAllOn), membership);
  }
  EXPECT_LT(clock() - start, 8 * CLOCKS_PER_SEC);
}

TEST(LayerReferences, DestroyingThousandsOfLayersTakesLinearTime) {
  const OpenDoc doc(newDocWithPages(1));
  const TextHolder name(BXTextNew());
  std::vector<PDOCG> groups(8000);
  for (PDOCG& group : groups) group = PDOCGCreate(doc, name.get());
  for (size_t i = 1; i < groups.size(); ++i) {
    const PDOCG pair[] = {groups[i - 1], groups[i], nullptr};
    PDOCMDCreate(doc, pair, kPDOCAllOn);
  }
  const clock_t start = clock();
  for (PDOCG group : groups) PDOCGDestroy(group);
  EXPECT_LT(clock() - start, 3 * CLOCKS_PER_SEC);
}

TEST(LayerReferences, AnnotationsGetACopyOfADirectMembership) {
  const LayeredDoc doc = withReferences();
  const LayeredDoc other;
  const PDAnnot annot = doc.object(22);
  // The OC entry of form 23 is a direct dictionary. Its group a is in the OFF list, so the
  // annotation that receives it becomes hidden.
  PDAnnotSetOCMD(annot, PDOCMDGetFromKelObj(entryOf(doc.object(23), atoms::OC)));
  EXPECT_FALSE(PDAnnotIsCurrentlyVisible(annot, PDDocGetOCContext(doc)));
  EXPECT_RAISE(err::differentDocuments, PDAnnotSetOCMD(annot, other.membership(10)));
  PDAnnotRemoveOCMD(annot);
  EXPECT_EQ(PDAnnotGetOCMD(annot), nullptr);
}

}  // namespace
