/* The small accessors, called as a layer panel would call them. */
#include "optional_content/drawing.h"
#include "optional_content/values.h"

using namespace tovk;

namespace {

TEST(LayerPanel, ReadsAndEditsAConfiguration) {
  const LayeredDoc doc("/D<</Name(first)/BaseState/OFF/ON[@a 5]/Intent[/Design 3]/RBGroups[[@a@b][5][@c]]>>");
  const PDOCConfig config = PDDocGetOCConfig(doc);
  EXPECT_EQ(PDOCConfigGetPDDoc(config), doc);
  EXPECT_EQ(utf8(PDOCConfigGetName(config)), "first");
  EXPECT_EQ(PDOCConfigGetCreator(config), nullptr);
  PDOCConfigSetCreator(config, textOf("中").get());
  EXPECT_EQ(utf8(PDOCConfigGetCreator(config)), "中");
  // The array also holds the number 3. Only the name comes back, followed by the BXAtomNull that
  // ends a list of atoms.
  const Owned<BXAtom> intent(PDOCConfigGetIntent(config));
  EXPECT_EQ(std::pair(intent.get()[0], intent.get()[1]),
            std::pair(BXAtom{atoms::Design}, BXAtom{BXAtomNull}));

  PDOCConfigBaseState base = kPDOCBaseStateOn;
  PDOCG *on = nullptr, *off = nullptr;
  // base starts as ON, so the OFF it ends with must come from the dictionary. The 5 in the ON
  // array is not a group and is skipped.
  PDOCConfigGetInitState(config, &base, &on, &off);
  EXPECT_EQ(base, kPDOCBaseStateOff);
  EXPECT_EQ(names(on) + "|" + names(off), "a|");
  // Group a was ON only through the ON array. Once it is taken out, BaseState OFF applies to it
  // too, and a fresh context has no group ON.
  PDOCGRemoveInitialState(doc.group('a'), config);
  EXPECT_EQ(groupsOn(OCContextHolder(PDOCContextNewWithInitialState(doc)).get()), "");

  const PDOCG locked[] = {doc.group('c'), doc.group('a'), nullptr};
  PDOCConfigSetLockedArray(config, locked);
  EXPECT_EQ(names(PDOCConfigGetLockedArray(config)), "ca");
  EXPECT_FALSE(PDOCGGetLocked(doc.group('b'), config));
  EXPECT_TRUE(PDOCGGetLocked(doc.group('c'), config));
  PDOCConfigSetLockedArray(config, nullptr);
  EXPECT_EQ(PDOCConfigGetLockedArray(config), nullptr);

  // The set [5] contains no group and is left out. names frees each inner list and Owned the outer
  // one, so the sets can be read only once.
  const Owned<PDOCG*> sets(PDOCConfigGetAllRadioButtonGroups(PDOCConfigCreate(doc)));
  std::string all;
  for (PDOCG* set : itemsOf<PDOCG*>(sets.get())) all += names(set) + "|";
  EXPECT_EQ(all, "ab|c|");
}

TEST(LayerPanel, ReadsGroupsMembershipsAndAContext) {
  const LayeredDoc doc("/D<</OFF[@b]>>", {{12, "<</Type/OCG/Name(c)/Intent/Design/Usage<<>>>>"},
                                          {20, "<</Type/OCMD/OCGs[@a@b]/P/AnyOff/VE[/Not@b]>>"}});
  const PDOCContext context = PDDocGetOCContext(doc);
  std::vector<PDOCG> groups;
  // Returning false ends the enumeration, so a and b are collected and c is not. The lambda
  // captures nothing because it has to convert to a plain procedure pointer.
  const PDOCGEnumProc takeTwo = [](PDOCG group, void* data) -> BXBool {
    static_cast<std::vector<PDOCG>*>(data)->push_back(group);
    return static_cast<std::vector<PDOCG>*>(data)->size() < 2;
  };
  PDDocEnumOCGs(doc, takeTwo, &groups);
  groups.push_back(nullptr);
  // The null entry ends the list, so the third state keeps its 7, which shows that nothing is
  // written past the groups given.
  std::vector<BXBool> states(3, 7);
  PDOCContextGetOCGStates(context, groups.data(), states.data());
  EXPECT_EQ(states, (std::vector<BXBool>{1, 0, 7}));
  // Doubling the answer for c tells the two apart: 0 + 2 * 1 = 2 means that c has usage
  // information and a has none. An empty Usage dictionary is enough.
  EXPECT_EQ(PDOCGHasUsageInfo(groups[0]) + 2 * PDOCGHasUsageInfo(doc.group('c')), 2);
  EXPECT_FALSE(PDOCGUsedInOCContext(doc.group('c'), context));
  EXPECT_TRUE(PDOCGUsedInOCContext(doc.group('c'), nullptr));
  PDOCGSetUserOverride(groups[0], context, true);
  EXPECT_TRUE(PDOCGGetUserOverride(groups[0], context));
  PDOCContextClearAllUserOverrides(context);
  EXPECT_FALSE(PDOCGGetUserOverride(groups[0], context));
  PDOCContextSetOCDrawEnumType(context, 5);
  EXPECT_EQ(PDOCContextGetOCDrawEnumType(context), kPDOCDrawVisible);
  EXPECT_TRUE(PDOCContextGetNonOCDrawing(context));

  const PDOCMD memberships[] = {PDOCMDFindOrCreate(doc, groups.data(), kPDOCAnyOn), doc.membership(20),
                                nullptr};
  EXPECT_EQ(PDOCMDGetPDDoc(memberships[0]), doc);
  EXPECT_EQ(PDOCMDGetVisPolicy(memberships[1]), kPDOCAnyOff);
  EXPECT_FALSE(PDOCMDGetVisibilityExpression(memberships[0], nullptr));
  KelObj expression = kelNullObj;
  ASSERT_TRUE(PDOCMDGetVisibilityExpression(memberships[1], &expression));
  EXPECT_TRUE(PDOCMDsAreCurrentlyVisible(memberships, context));
  // expression is the array in the document, so [/Not b] becomes [/Not a], which is false while a
  // is ON. One hidden membership is enough to make the answer for the whole list false.
  KelArrayPut(expression, 1, doc.object(10));
  EXPECT_FALSE(PDOCMDsAreCurrentlyVisible(memberships, context))
      << "an edit of the dictionary counts at once";
}

/* Each array is converted at the top, and holds the one before. Freeing such a chain would recurse. */
TEST(Values, SharedValuesNestNoDeeperThanOthers) {
  const LayeredDoc doc;
  const KelDoc kel = PDDocGetKelDoc(doc);
  const KelObj all = KelNewArray(kel, false, 0);
  // The arrays are indirect objects, so a converted one could be shared wherever it is referred
  // to. If it always were, entry 999 would lead through 999 arrays down to the empty first one.
  for (int32_t i = 0; i < 1000; ++i) {
    KelArrayPut(all, i, KelNewArray(kel, true, 1));
    if (i > 0) KelArrayPut(KelArrayGet(all, i), 0, KelArrayGet(all, i - 1));
  }
  const CVYSObject converted = KelObjToVYS(all);
  for (const CVYSObject& item : static_cast<VYSArray&>(*converted).items) {
    int depth = 0;
    for (auto* array = &static_cast<VYSArray&>(*item); !array->items.empty(); ++depth)
      array = &static_cast<VYSArray&>(*array->items[0]);
    ASSERT_LT(depth, 256);
  }
}

}  // namespace
