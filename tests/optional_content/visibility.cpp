/*
 * Checks how the states of groups in a context decide whether content is visible, and which states
 * are chosen to make hidden content visible. The tests build a small document, often with the
 * membership in question as object 20, set the groups in a context and compare the answers.
 * Visibility is asked for directly, through the stack of pushed memberships, and through numbered
 * nodes that record such a stack for later contexts. The last test converts the layer dictionaries
 * to shared values.
 */
#include "optional_content/layered.h"
#include "optional_content/values.h"

using namespace tovk;

namespace {

// Put in as object 12, this replaces group c. A new context does not ask for the intent Design, so
// the group counts neither as ON nor as OFF and drops out of policies and expressions.
const std::string designGroup = "<</Type/OCG/Name(c)/Intent/Design>>";

TEST(Visibility, FollowsPolicyExpressionAndIntent) {
  // An unknown policy acts like AnyOn, and entries that are not groups are skipped. VE takes
  // precedence over OCGs: with a OFF, /OCGs a hides the content but /VE[/Not a] shows it. An
  // expression that cannot be evaluated, such as an empty /And or a /Not with two operands, leaves
  // the content visible and does not fall back on OCGs.
  const struct {
    const char* membership;
    const char* visible; /* with no group ON, with a, with b, with both */
  } cases[] = {
      {"/OCGs[@a@b]", "-+++"},
      {"/OCGs[@a@b]/P/AllOn", "---+"},
      {"/OCGs[@a@b]/P/AnyOff", "+++-"},
      {"/OCGs[@a@b]/P/AllOff", "+---"},
      {"/OCGs[@a@b]/P/Other", "-+++"},
      {"/OCGs@b/P/AllOff", "++--"},
      {"/OCGs[]", "++++"},
      {"/OCGs[null 3 0 R@a]/P/AllOn", "-+-+"},
      {"/OCGs@c", "++++"},
      {"/OCGs[@a@c]/P/AllOn", "-+-+"},
      {"/OCGs@a/VE[/Not@a]", "+-+-"},
      {"/VE[/And@a[/Not@b]]", "-+--"},
      {"/VE[/Or@c@b]", "--++"},
      {"/VE[/Or[/And@a@b][/And[/Not@a][/Not@b]]]", "+--+"},
      {"/OCGs@a/VE[/And]", "++++"},
      {"/VE[/Not@a@b]", "++++"},
      {"/VE[/Xor@a@b]", "++++"},
      {"/VE[/And null@b]", "--++"},
  };
  for (const auto& [entries, expected] : cases) {
    const LayeredDoc doc("/D<<>>", {{12, designGroup}, {20, std::string("<</Type/OCMD") + entries + ">>"}});
    std::string visible;
    for (const char* on : {"", "a", "b", "ab"})
      visible += PDOCMDIsCurrentlyVisible(doc.membership(20), doc.context(on).get()) ? '+' : '-';
    EXPECT_EQ(visible, expected) << entries;
  }
}

TEST(Visibility, IntentsDecideWhichGroupsCount) {
  // With every group OFF, a group is hidden exactly when its intent counts, so the result names
  // the groups that count. Group a has no Intent and is treated as View.
  const LayeredDoc doc("/D<</BaseState/OFF>>", {{11, "<</Type/OCG/Name(b)/Intent/All>>"}, {12, designGroup}});
  const PDOCContext context = PDDocGetOCContext(doc);
  auto hidden = [&](std::vector<BXAtom> intent) {
    intent.push_back(BXAtomNull);
    PDOCContextSetIntent(context, intent.data());
    std::string result;
    for (int i = 0; i < 3; ++i)
      result += PDOCMDIsCurrentlyVisible(doc.membership(10 + i), context) ? "" : outline(doc.object(10 + i));
    return result;
  };
  EXPECT_EQ(hidden({atoms::View}), "ab");
  EXPECT_EQ(hidden({atoms::All, atoms::Print}), "abc");
  EXPECT_EQ(hidden({}), "");
  EXPECT_EQ(hidden({atoms::Print, atoms::Design, atoms::Print}), "bc");
  // The repeated Print is stored once, and the order is not the one given. The third atom read is
  // the null that ends the list.
  const Owned<BXAtom> intent(PDOCContextGetIntent(context));
  EXPECT_EQ(std::vector(intent.get(), intent.get() + 3),
            (std::vector{atoms::Design, atoms::Print, BXAtomNull}));
  EXPECT_RAISE(err::badLayerValue, PDOCGGetIntent(doc.group('b')));
  EXPECT_FALSE(PDOCGUsedInOCConfig(doc.group('c'), doc.config(0)));
}

TEST(Visibility, EndlessExpressionsAreUndetermined) {
  Objects objects = {{20, "<</Type/OCMD/VE 21 0 R>>"},
                     {21, "[/And@a 21 0 R]"},
                     {22, "<</Type/OCMD/VE 30 0 R>>"},
                     {70, "[/And@a]"}};
  // Each of the forty arrays names the next one twice, so following every path would reach object
  // 70 2^40 times. Group a is OFF and a full evaluation would hide the content; the expected
  // visible result therefore shows that the evaluation gave up.
  for (int i = 30; i < 70; ++i)
    objects[i] = "[/And " + std::to_string(i + 1) + " 0 R " + std::to_string(i + 1) + " 0 R]";
  const LayeredDoc doc("/D<</BaseState/OFF>>", objects);
  for (int number : {20, 22}) {
    EXPECT_TRUE(PDOCMDIsCurrentlyVisible(doc.membership(number), PDDocGetOCContext(doc)));
    EXPECT_EQ(names(PDOCMDGetOCGs(doc.membership(number))), "a");
  }
}

TEST(Visibility, TheStackCombinesMembershipsWithTheDrawType) {
  const LayeredDoc doc("/D<<>>", {{20, "<</OC@b>>"}});
  const struct {
    PDOCDrawEnumType type;
    bool nonOC;
    const char* drawn; /* outside; in a; in a plain sequence; in b, which is OFF; in a again; outside */
  } cases[] = {{kPDOCDrawVisible, true, "+++--+"},
               {kPDOCDrawVisible, false, "-++---"},
               {kPDOCDrawAll, true, "++++++"},
               {kPDOCDrawNone, true, "+----+"}};
  for (const auto& [type, nonOC, expected] : cases) {
    const OCContextHolder holder = doc.context("a");
    const PDOCContext context = holder.get();
    PDOCContextSetOCDrawEnumType(context, type);
    PDOCContextSetNonOCDrawing(context, nonOC);
    PDOCContextResetOCMDStack(context);
    std::string drawn = PDOCContextContentIsVisible(context) ? "+" : "-";
    // A null membership stands for a marked sequence that is not optional and inherits from what
    // encloses it. Inside b the second a stays hidden although a is ON, because the enclosing
    // levels count too.
    for (PDOCMD membership : {doc.membership(10), PDOCMD{}, doc.membership(11), doc.membership(10)}) {
      PDOCContextPushOCMD(context, membership);
      drawn += PDOCContextContentIsVisible(context) ? '+' : '-';
    }
    // There are four pushes and five pops: the extra pop on an empty stack must do no harm.
    for (int i = 0; i < 5; ++i) PDOCContextPopOCMD(context);
    EXPECT_EQ(drawn + (PDOCContextContentIsVisible(context) ? '+' : '-'), expected);
    EXPECT_EQ(PDOCContextXObjectIsVisible(context, doc.object(20)), type == kPDOCDrawAll);
    EXPECT_EQ(PDAnnotIsCurrentlyVisible(doc.object(20), context), type == kPDOCDrawAll);
  }
  // The loop above pushes a null membership without an error. Here it raises because the stack of
  // this context was not set up by PDOCContextResetOCMDStack first.
  EXPECT_RAISE(err::badLayerValue, PDOCContextPushOCMD(PDDocGetOCContext(doc), nullptr));
}

TEST(Visibility, NodesStayValidAcrossRunsAndFollowEveryChange) {
  const LayeredDoc doc;
  const AcquiredPDPage page(doc, 0);
  // Each run has its own context, which is freed on return, so a node has to outlive the context
  // that recorded it. The cache must be created before the first push.
  auto record = [&](std::initializer_list<int> path) {
    const OCContextHolder run(PDOCContextNewWithOCDisabled(doc));
    PDOCContextCreateVisCache(run.get());
    for (int number : path) PDOCContextPushOCMD(run.get(), doc.membership(number));
    return PDOCContextGetVisCacheNode(run.get());
  };
  const uint32_t inAB = record({10, 11});
  const uint32_t inC = record({12});
  EXPECT_EQ(record({10, 11}), inAB);

  const OCContextHolder context = doc.context("b");
  EXPECT_FALSE(PDOCPageContentIsVisible(page, context.get(), inAB));
  EXPECT_TRUE(PDOCPageContentIsVisible(page, doc.context("ab").get(), inAB));
  EXPECT_TRUE(PDOCPageContentIsVisible(page, context.get(), 999));
  EXPECT_TRUE(PDOCPageContentMakeVisible(page, context.get(), inAB));
  EXPECT_EQ(groupsOn(context.get()), "ab");
  EXPECT_TRUE(PDOCPageContentIsVisible(page, context.get(), inAB));

  EXPECT_FALSE(PDOCPageContentIsVisible(page, context.get(), inC));
  const BXAtom design[] = {atoms::Design, BXAtomNull};
  // c is still OFF, but with the intent Design it no longer counts, so a result remembered for the
  // node must not be used again.
  PDOCGSetIntent(doc.group('c'), design);
  EXPECT_TRUE(PDOCPageContentIsVisible(page, context.get(), inC));
}

TEST(MakeVisible, SwitchesWhatTheMembershipAsksFor) {
  // Groups the membership does not name keep their state, and nothing changes if the content is
  // visible already. In the fifth case a is ON and b is OFF: switching b alone would break
  // /Not[/And a b], so b goes ON and a goes OFF. In the last case a would have to be both ON and
  // OFF, so the call fails and the states stay as they were.
  const struct {
    const char* membership;
    const char* before;
    const char* after; /* null: there is no way */
  } cases[] = {{"/OCGs[@a@b]/P/AllOff", "abc", "c"},
               {"/OCGs[@a@b@c]", "", "abc"},
               {"/OCGs[@a@b]", "b", "b"},
               {"/VE[/And[/Not@a][/Or@a@b]]", "ab", "b"},
               {"/VE[/And[/Or@a@b][/Not[/And@a@b]][/Or@b[/Not@a]]]", "ac", "bc"},
               {"/VE[/And@a[/Not@b@c]]", "b", "ab"},
               {"/VE[/And@b@a[/Not@a]]", "a", nullptr}};
  for (const auto& [entries, before, after] : cases) {
    const LayeredDoc doc("/D<<>>", {{20, std::string("<</Type/OCMD") + entries + ">>"}});
    const OCContextHolder context = doc.context(before);
    const PDOCMD memberships[] = {doc.membership(20), nullptr};
    EXPECT_EQ(PDOCMDsMakeContentVisible(memberships, context.get()), after != nullptr) << entries;
    EXPECT_EQ(groupsOn(context.get()), after ? after : before) << entries;
  }
}

TEST(MakeVisible, GivesUpOnFortySharedGroups) {
  Objects objects;
  std::string groups;
  for (int i = 30; i < 70; ++i) {
    objects[i] = "<</Type/OCG/Name(x)>>";
    groups += " " + std::to_string(i) + " 0 R";
  }
  // layeredObjects adds only objects whose numbers are still free, so this catalog is kept and the
  // properties passed to the constructor have no effect.
  objects[1] = "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[" + groups + "]>>>>";
  // The first part needs one group ON and the second needs all of them OFF, so no states fit.
  // Trying them all would take 2^40 steps.
  objects[20] = "<</Type/OCMD/VE[/And[/Or" + groups + "][/Not[/Or" + groups + "]]]>>";
  const LayeredDoc doc("", objects);
  const PDOCMD memberships[] = {doc.membership(20), nullptr};
  EXPECT_FALSE(PDOCMDsMakeContentVisible(memberships, PDDocGetOCContext(doc)));
}

TEST(Values, ShareIndirectObjectsAndFormNoRing) {
  const LayeredDoc doc("/D 21 0 R",
                       {{20, "<</Type/OCMD/OCGs[@c@a]/P/AllOff>>"}, {21, "<</Self 21 0 R/ON[@b]>>"}});
  const auto properties = IsVYSDict(PDDocOCPropertiesToVYS(doc));
  const auto config = IsVYSDict(properties->Get("D"));
  const CVYSObject second = IsVYSArray(properties->Get("OCGs"))->items.at(1);
  auto number = [](const CVYSObject& value) { return dynamic_cast<const VYSNumber&>(*value).value; };
  // The entry that leads back to its own dictionary is left out, since a value that held itself
  // would form a ring.
  EXPECT_FALSE(config->Get("Self"));
  // Group b is an indirect object, so both places hold the same value and not just equal ones. Its
  // OCGID is its index in OCGs, which is 1 for b and 2 for c.
  EXPECT_EQ(IsVYSArray(config->Get("ON"))->items.at(0), second);
  EXPECT_EQ(number(IsVYSDict(second)->Get("OCGID")), 1);
  EXPECT_EQ(
      number(IsVYSArray(IsVYSDict(PDOCMDToVYSProperties(doc.membership(20)))->Get("OCGs"))->items.at(0)), 2);
}

}  // namespace
