#include "optional_content/layered.h"

using namespace tovk;

namespace {

TEST(Contexts, StartAsTheConfigurationSays) {
  const struct {
    const char* config;
    const char* on; /* when only a was ON before */
  } cases[] = {{"", "abc"},
               {"/BaseState/OFF/ON[@b]", "b"},
               {"/ON[@b]/OFF[@b]", "ac"},
               {"/BaseState/Unchanged/ON[@c]", "ac"},
               {"/BaseState/Sideways/OFF[3 0 R null@c]", "ab"}};
  for (const auto& [entries, on] : cases) {
    const LayeredDoc doc(std::string("/D<<>>/Configs[<<") + entries + ">>]");
    const OCContextHolder context = doc.context("a");
    PDOCContextInit(context.get(), kPDOCInitFromConfig, nullptr, doc.config(1));
    EXPECT_EQ(groupsOn(context.get()), on) << entries;
  }
}

TEST(Contexts, CopiesAreIndependentAndSeeNewGroups) {
  const LayeredDoc doc;
  const OCContextHolder first = doc.context("b");
  OCContextStamp stamp;
  EXPECT_TRUE(PDOCContextCheckChanged(first.get(), &stamp));
  const OCContextHolder copy(PDOCContextMakeCopy(first.get()));
  ChangeLog log;
  PDOCGSetCurrentState(doc.group('b'), first.get(), true);
  EXPECT_EQ(log.take(), "<c0 0>");
  EXPECT_FALSE(PDOCContextCheckChanged(first.get(), &stamp));
  PDOCGSetCurrentState(doc.group('a'), copy.get(), true);
  PDOCGCreate(doc, textOf("d").get());
  EXPECT_TRUE(PDOCContextCheckChanged(first.get(), &stamp));
  EXPECT_EQ(groupsOn(first.get()), "bd");
  EXPECT_EQ(groupsOn(copy.get()), "abd");
}

TEST(Contexts, RefuseHandlesOfOtherDocuments) {
  const LayeredDoc doc;
  const LayeredDoc other;
  const OCContextHolder holder = doc.context("");
  const PDOCContext context = holder.get();
  const PDOCG strangers[] = {doc.group('a'), other.group('c'), nullptr};
  const BXBool states[] = {true, true};
  const std::function<void()> calls[] = {
      [&] { PDOCGGetCurrentState(other.group('a'), context); },
      [&] { PDOCContextSetOCGStates(context, strangers, states); },
      [&] { PDOCContextInit(context, kPDOCInitFromContext, PDDocGetOCContext(other), nullptr); },
      [&] { PDOCContextNew(kPDOCInitFromConfig, nullptr, other.config(0), doc); },
      [&] { PDOCContextPushOCMD(context, other.membership(10)); },
      [&] { PDOCMDIsCurrentlyVisible(other.membership(10), context); },
      [&] { PDOCContextFindAutoStateChanges(context, other.config(0), atoms::View); },
      [&] { PDOCGSetInitialState(other.group('a'), doc.config(0), true); },
      [&] { PDOCGSetLocked(other.group('a'), doc.config(0), true); },
      [&] { PDOCMDCreate(doc, strangers + 1, kPDOCAllOn); },
      [&] { PDOCConfigMakeRadioButtonGroup(doc.config(0), strangers + 1); },
  };
  for (const auto& call : calls) EXPECT_RAISE(err::differentDocuments, call()) << &call - calls;
  EXPECT_EQ(groupsOn(context), "");
}

TEST(Contexts, CanStillBeFreedAfterTheDocumentWasReadAgain) {
  const LayeredDoc doc;
  const OCContextHolder context = doc.context("a");
  PDOCContextPushOCMD(context.get(), doc.membership(10));
  PDOCContextFree(PDDocGetOCContext(doc));
  PDDocSync(doc);
  EXPECT_RAISE(err::badParameter, PDOCContextContentIsVisible(context.get()));
  EXPECT_EQ(groupsOn(PDDocGetOCContext(doc)), "abc");
}

/* Sets one of the host's callbacks for as long as it lives. */
class HostCallback {
 public:
  template <class Procedure>
  HostCallback(const char* key, Procedure* procedure) : key_(atomFromText(key)) {
    PDPrefGet(key_, &old_);
    PDPrefSet(key_, reinterpret_cast<void*>(procedure));
  }
  ~HostCallback() { PDPrefSet(key_, old_); }

 private:
  BXAtom key_;
  void* old_ = nullptr;
};

LayeredDoc withUsage(const std::string& a, const std::string& b) {
  const std::string all = "/Category[/Print/Zoom/View/Language/User/Unknown]/OCGs[@a@b]";
  return LayeredDoc(
      "/D<</OFF[@b]/AS[<</Category[]>> 7<</Event/Print>><</Event/Print" + all + ">><</Event/View" + all +
          ">>]>>",
      {{10, "<</Type/OCG/Name(a)/Usage<<" + a + ">>>>"}, {11, "<</Type/OCG/Name(b)/Usage<<" + b + ">>>>"}});
}

TEST(AutoStates, FollowTheUsageDictionaries) {
  const HostCallback zoom("OCZoomProc", +[](PDDoc) { return 2.0f; });
  const HostCallback language(
      "OCLanguageProc", +[] { return strcpy(static_cast<char*>(BXmalloc(6)), "en-US"); });
  const HostCallback user(
      "OCUserProc", +[](BXAtom type) { return type == atoms::Ind ? textOf("Ann").release() : nullptr; });
  const struct {
    const char* a; /* starts ON */
    const char* b; /* starts OFF */
    BXAtom event;
    const char* on;
  } cases[] = {
      {"/Print<</PrintState/OFF>>", "/Print<</PrintState/ON>>", atoms::Print, "bc"},
      {"/Print<</PrintState/OFF>>", "/View<</ViewState/ON>>", atoms::View, "abc"},
      {"/Print<</PrintState/OFF>>/Zoom<</min 1>>", "/Print<<>>", atoms::Print, "c"},
      {"/Zoom<</min 1.5/max 2>>", "/Zoom<</min 2/max -3>>", atoms::View, "bc"},
      {"/Language<</Lang(en-GB)/Preferred/ON>>", "/Language<</Lang(en-US)>>", atoms::View, "bc"},
      {"/Language<</Lang(fr)/Preferred/ON>>", "/Language<</Lang(en-GB)/Preferred/ON>>", atoms::View, "bc"},
      {"/User<</Type/Ind/Name(Bob)>>", "/User<</Type/Ind/Name[(Bob)(Ann)]>>", atoms::View, "bc"},
      {"/User<</Type/Org/Name(Bob)>>", "", atoms::View, "ac"},
      {"/Export<</ExportState/OFF>>", "", atoms::Export, "ac"},
  };
  for (const auto& [a, b, event, on] : cases) {
    const LayeredDoc doc = withUsage(a, b);
    const OCContextHolder copy(
        PDOCContextMakeCopyWithAutoStateChanges(PDDocGetOCContext(doc), doc.config(0), event));
    EXPECT_EQ(groupsOn(copy.get()), on) << a << b;
  }
}

TEST(AutoStates, AreNotSearchedThroughMillionsOfRepeats) {
  const LayeredDoc doc(
      "/D<</AS[" + repeated("20 0 R ", 999) + "]>>",
      {{20, "<</Event/View/Category[" + repeated("/View", 999) + "]/OCGs[" + repeated("@a", 999) + "]>>"}});
  EXPECT_RAISE(err::tooComplex,
               PDOCContextFindAutoStateChanges(PDDocGetOCContext(doc), doc.config(0), atoms::View));
}

TEST(AutoStates, YieldToTheUserAndToTheHost) {
  const LayeredDoc doc =
      withUsage("/View<</ViewState/OFF>>/Print<</PrintState/OFF>>", "/View<</ViewState/ON>>");
  const PDOCContext context = PDDocGetOCContext(doc);
  PDOCGSetUserOverride(doc.group('a'), context, true);
  EXPECT_EQ(names(PDOCContextFindAutoStateChanges(context, doc.config(0), atoms::View)), "b");
  EXPECT_EQ(names(PDOCContextFindAutoStateChanges(context, doc.config(0), atoms::Print)), "a");
  const HostCallback refuse("OCAutoStateProc", +[]() -> BXBool { return false; });
  EXPECT_FALSE(PDOCContextApplyAutoStateChanges(context, doc.config(0), atoms::View));
  EXPECT_EQ(groupsOn(context), "ac");
}

}  // namespace
