#include <regex>

#include "optional_content/copy.h"
#include "optional_content/layered.h"

using namespace tovk;

namespace {

std::string entry(PDOCConfig config, BXAtom key) {
  return outline(entryOf(PDOCConfigGetKelObj(config), key));
}

TEST(Groups, AreListedOnceAndSurviveASave) {
  const Folder folder;
  {
    const OpenDoc doc(newDocWithPages(1));
    EXPECT_FALSE(PDDocHasOC(doc));
    ChangeLog log;
    const PDOCG group = PDOCGCreate(doc, textOf("Straße Ω").get());
    PDOCGSetInitialState(group, PDDocGetOCConfig(doc), false);
    EXPECT_EQ(log.take(), "<0 0><1<7 7> 1>");
    EXPECT_EQ(PDOCGCreateFromKelObj(PDOCGGetKelObj(group)), group);
    PDOCGCreate(doc, textOf("+").get());
    save(doc, folder / "layers.pdf");
  }
  const OpenDoc doc(folder / "layers.pdf");
  EXPECT_EQ(names(PDDocGetOCGs(doc)), "Straße Ω+");
  EXPECT_EQ(groupsOn(PDDocGetOCContext(doc)), "+");

  const LayeredDoc odd("", {{1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[@b null 7@b@a]/D 7>>>>"}});
  EXPECT_EQ(names(PDDocGetOCGs(odd)), "ba");
  EXPECT_EQ(odd.group('c'), nullptr);
}

TEST(Groups, UsageIsEditedInAPrivateCopy) {
  const LayeredDoc doc("/D<<>>", {{10, "<</Type/OCG/Usage 20 0 R>>"},
                                  {11, "<</Type/OCG/Usage 20 0 R>>"},
                                  {20, "<</Print<</PrintState/OFF>>/View<<>>>>"}});
  PDOCGSetUsageDictEntry(doc.group('a'), atoms::View, kelNullObj);
  EXPECT_TRUE(isNull(PDOCGGetUsageEntry(doc.group('a'), atoms::View)));
  EXPECT_EQ(nameOf(PDOCGGetUsageEntry(doc.group('a'), atoms::Print), atoms::PrintState), atoms::OFF);
  EXPECT_TRUE(isDict(PDOCGGetUsageEntry(doc.group('b'), atoms::View)));
}

TEST(Edits, TellListenersOfFailuresAndChangeNothing) {
  const LayeredDoc doc("/D<<>>/Configs[20 0 R]", {{20, "<<>>"}});
  const PDOCConfig destroyed = doc.config(1);
  PDOCConfigDestroy(destroyed);
  const std::string before = Description(doc.catalog()).text;
  const BXAtom all[] = {atoms::View, atoms::All, BXAtomNull};
  const PDOCG groups[] = {doc.group('a'), nullptr};
  ChangeLog log;
  EXPECT_RAISE(err::badLayerValue, PDOCGSetIntent(doc.group('a'), all + 1));
  EXPECT_RAISE(err::badLayerValue, PDOCConfigSetIntent(doc.config(0), all));
  EXPECT_RAISE(err::badLayerValue, PDOCConfigSetOCGOrder(doc.config(0), doc.catalog()));
  EXPECT_RAISE(err::badLayerValue, PDOCConfigSetName(destroyed, textOf("x").get()));
  EXPECT_RAISE(err::badLayerValue, PDOCMDCreate(doc, groups, 4));
  PDOCConfigDestroy(doc.config(0));
  EXPECT_EQ(log.take(), "<1!1><7!7><7!7><7!7>");

  forbidEverything(doc);
  EXPECT_RAISE(err::notPermitted, PDOCGSetName(doc.group('a'), textOf("x").get()));
  EXPECT_RAISE(err::notPermitted, PDOCConfigCreate(doc));
  EXPECT_RAISE(err::notPermitted, PDOCMDCreate(doc, groups, kPDOCAllOn));
  EXPECT_EQ(log.take(), "<1!1><6!6>");
  EXPECT_EQ(Description(doc.catalog()).text, before);
}

TEST(DamagedLists, MakeNoPageAGroupOrAConfiguration) {
  const LayeredDoc doc("",
                       {{1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[3 0 R@a]/Configs[2 0 R]>>>>"}});
  EXPECT_EQ(PDDocGetNumOCGs(doc), 1);
  EXPECT_EQ(doc.config(1), nullptr); /* the element of Configs */
}

TEST(Edits, FinishBeforeADocumentThatAListenerClosedGoesAway) {
  struct Closer {
    PDDoc doc;
    int documentsAtDidChange = 0;
    static int countDocuments() {
      int count = 0;
      PDEnumDocs([](PDDoc, void* sum) -> BXBool { return ++*static_cast<int*>(sum) > 0; }, &count);
      return count;
    }
    static void will(void*, int32_t, void*, Closer* self) { PDDocClose(std::exchange(self->doc, nullptr)); }
    static void did(void*, int32_t, void*, BXErrorCode, Closer* self) {
      self->documentsAtDidChange = countDocuments();
    }
    void subscribe(decltype(BWExtensionMgrRegisterNotification)* change) {
      for (int32_t event : {kBXNotifyDocWillChangeOC, kBXNotifyOCContextWillChange})
        change(event, nullptr, reinterpret_cast<BXProcedure>(will), this);
      for (int32_t event : {kBXNotifyDocDidChangeOC, kBXNotifyOCContextDidChange})
        change(event, nullptr, reinterpret_cast<BXProcedure>(did), this);
    }
  };
  void (*const edits[])(PDDoc, PDOCG) = {
      [](PDDoc doc, PDOCG) { PDOCGCreate(doc, textOf("b").get()); },
      [](PDDoc doc, PDOCG group) { PDOCGSetLocked(group, PDDocGetOCConfig(doc), true); },
      [](PDDoc doc, PDOCG group) { PDOCGSetCurrentState(group, PDDocGetOCContext(doc), false); },
  };
  const LayeredDoc other;
  for (const auto edit : edits) {
    Closer closer{PDDocCreate()};
    const PDOCG group = PDOCGCreate(closer.doc, textOf("a").get());
    closer.subscribe(BWExtensionMgrRegisterNotification);
    edit(closer.doc, group);
    closer.subscribe(BWExtensionMgrUnregisterNotification);
    EXPECT_EQ(closer.documentsAtDidChange, 2);
    EXPECT_EQ(Closer::countDocuments(), 1);
  }
}

TEST(Configurations, InheritOrderAndRadioButtons) {
  const LayeredDoc doc("/D<</Order[@a[@b]]/RBGroups[[@a@b]]>>");
  const PDOCConfig alternate = PDOCConfigCreate(doc);
  PDOCGCreate(doc, textOf("d").get());
  KelObj order;
  EXPECT_FALSE(PDOCConfigGetOCGOrder(alternate, &order));
  EXPECT_EQ(outline(order), "[a[b]]");
  EXPECT_EQ(names(PDOCConfigGetRadioButtonGroupForOCG(alternate, doc.group('b'))), "ab");

  const PDOCG pair[] = {doc.group('c'), doc.group('b'), nullptr};
  PDOCConfigMakeRadioButtonGroup(alternate, pair);
  PDOCConfigSetOCGOrder(alternate, order);
  EXPECT_EQ(entry(alternate, atoms::RBGroups), "[[a][cb]]");
  const auto setOf = [&](char group) {
    return names(PDOCConfigGetRadioButtonGroupForOCG(alternate, doc.group(group)));
  };
  EXPECT_EQ(setOf('b'), "cb");
  const PDOCG twice[] = {doc.group('b'), doc.group('b'), nullptr};
  PDOCConfigMakeRadioButtonGroup(alternate, twice);
  EXPECT_EQ(entry(alternate, atoms::RBGroups), "[[a][c][bb]]");
  EXPECT_EQ(setOf('c') + setOf('b'), "cbb");
  KelArrayRemoveNth(entryOf(PDOCConfigGetKelObj(alternate), atoms::RBGroups), 2);
  EXPECT_EQ(PDOCConfigGetRadioButtonGroupForOCG(alternate, doc.group('b')), nullptr);
  EXPECT_EQ(entry(doc.config(0), atoms::RBGroups), "[[ab]]");
  EXPECT_TRUE(PDOCConfigGetOCGOrder(alternate, &order));
}

TEST(Configurations, InitialStatesReadBackAsTheyWereSet) {
  const LayeredDoc doc("/D<</OFF[@c]>>");
  const PDOCConfig config = PDOCConfigCreate(doc);
  const PDOCG groups[] = {doc.group('a'), doc.group('b'), nullptr};
  BXBool state = false;
  PDOCConfigSetInitState(config, kPDOCBaseStateOn, groups, groups + 1);
  EXPECT_TRUE(PDOCGGetInitialState(doc.group('c'), config, &state) && state);
  EXPECT_TRUE(PDOCGGetInitialState(doc.group('b'), config, &state) && !state);
  PDOCConfigSetInitState(config, kPDOCBaseStateUnchanged, groups, nullptr);
  EXPECT_FALSE(PDOCGGetInitialState(doc.group('c'), config, &state) || state);
  for (int i = 0; i < 2; ++i) PDOCGSetInitialState(doc.group('a'), config, false);
  EXPECT_EQ(entry(config, atoms::ON) + entry(config, atoms::OFF), "[b][a]");
}

TEST(Memberships, WriteOnlyWhatDiffersFromTheDefault) {
  const LayeredDoc doc;
  const PDOCG groups[] = {doc.group('b'), doc.group('a'), nullptr};
  const struct {
    const PDOCG* groups;
    PDOCMDVisPolicy policy;
    const char* written;
  } cases[] = {{groups + 1, kPDOCAllOn, "a-"},
               {groups + 1, kPDOCAllOff, "[a]/AllOff "},
               {groups, kPDOCAnyOn, "[ba]-"},
               {groups, kPDOCAllOn, "[ba]/AllOn "}};
  for (const auto& [list, policy, written] : cases) {
    const PDOCMD membership = PDOCMDCreate(doc, list, policy);
    const KelObj dict = PDOCMDGetKelObj(membership);
    EXPECT_EQ(outline(entryOf(dict, atoms::OCGs)) + outline(entryOf(dict, atoms::P)), written);
    EXPECT_EQ(PDOCMDGetFromKelObj(dict), membership);
  }
}

/* Copies the groups x and y of a source whose groups are x, y and z. */
void copyLayers(PDDoc target, const std::string& properties, bool byDocument, const Objects& more = {}) {
  Objects objects = more;
  for (int i = 0; i < 3; ++i) objects[10 + i] = std::string("<</Type/OCG/Name(") + char('x' + i) + ")>>";
  const LayeredDoc source(properties, objects);
  const std::string before = Description(source.catalog()).text;
  std::map<int, KelObj> copies;
  for (int number : {10, 11}) copies[number] = KelObjCopy(source.object(number), target->kel, true);
  auto map = [](KelObj obj, KelObj* copy, void* data) -> BXBool {
    *copy = (*static_cast<std::map<int, KelObj>*>(data))[KelObjGetID(obj)];
    return !isNull(*copy);
  };
  PDDocCopyOCFromDoc(target, source, map, &copies, byDocument);
  EXPECT_EQ(Description(source.catalog()).text, before);
}

TEST(Copying, RefusesToMultiplyASharedLabel) {
  const LayeredDoc target;
  const LayeredDoc source("/D<</Order[" + repeated("20 0 R ", 999) + "]>>",
                          {{20, "(" + repeated("x", 60000) + ")"}});
  KelObj copy = KelObjCopy(source.object(10), PDDocGetKelDoc(target), true);
  const OCMapProc map = [](KelObj, KelObj* mapped, void* only) -> BXBool {
    *mapped = *static_cast<KelObj*>(only);
    return true;
  };
  EXPECT_RAISE(err::tooComplex, PDDocCopyOCFromDoc(target, source, map, &copy, false));
}

TEST(Copying, MergesTheDefaultConfigurations) {
  const LayeredDoc doc("/D<</Order[@a]/OFF[@b]>>");
  forbidEverything(doc);
  copyLayers(doc,
             "/D<</BaseState/OFF/ON[@a]/Locked[@b@c]/Order[@a[(kept)@b][(lost)@c]]/RBGroups[[@a@b][@a@c]]"
             "/AS[<</Event/Print/Category[/Print]/OCGs[@c]>><</Event/View/Category[/Zoom]/OCGs[@b@c]>>]>>",
             false);
  const PDOCConfig config = doc.config(0);
  EXPECT_EQ(groupsOn(PDDocGetOCContext(doc)), "acx");
  EXPECT_EQ(entry(config, atoms::OFF) + entry(config, atoms::Locked), "[by][y]");
  EXPECT_EQ(entry(config, atoms::Order), "[ax[(kept)y]]");
  EXPECT_EQ(entry(config, atoms::RBGroups), "[[xy]]");
  const KelObj applications = entryOf(PDOCConfigGetKelObj(config), atoms::AS);
  ASSERT_EQ(lengthOf(applications), 1);
  EXPECT_EQ(outline(entryOf(KelArrayGet(applications, 0), atoms::OCGs)), "[y]");
}

TEST(Copying, GroupsTheOrderByDocument) {
  const LayeredDoc doc("/D<</Order[@a]>>");
  for (int i = 0; i < 2; ++i) copyLayers(doc, "/D<</Order[@a@b]>>", true);
  EXPECT_EQ(std::regex_replace(entry(doc.config(0), atoms::Order), std::regex("\\([^)]*\\)"), "L"),
            "[[La][Lxy][Lxy]]");
}

TEST(Copying, MergesOrAddsAlternateConfigurations) {
  const LayeredDoc doc("/D<</Order[@a]>>/Configs[<</Name(same)/BaseState/OFF/ON[@a]>>]");
  copyLayers(doc,
             "/Configs[<</Name(same)/BaseState/Unchanged/ON[@b]>><</Name(same)/Intent/Design/OFF[@a@c]>>]",
             false);
  EXPECT_EQ(entry(doc.config(1), atoms::BaseState) + entry(doc.config(1), atoms::ON) +
                entry(doc.config(1), atoms::OFF),
            "/Unchanged [ay][bc]");
  EXPECT_EQ(entry(doc.config(2), atoms::Intent) + entry(doc.config(2), atoms::OFF), "/Design [x]");
}

TEST(Copying, CutsAnOrderThatOurParserCouldNotReadBack) {
  Objects chain;
  for (int i = 20; i < 600; ++i) chain[i] = "[@a " + std::to_string(i < 599 ? i + 1 : 20) + " 0 R]";
  const Folder folder;
  const OpenDoc doc(newDocWithPages(1));
  copyLayers(doc, "/D<</Order 20 0 R>>", false, chain);
  save(doc, folder / "deep.pdf");
  writeBytes(folder / "again.pdf", bytesOf(folder / "deep.pdf")); /* the open one would be shared */
  const OpenDoc again(folder / "again.pdf");
  EXPECT_TRUE(entry(PDDocGetOCConfig(again), atoms::Order).starts_with("[x[x[x"));
}

}  // namespace
