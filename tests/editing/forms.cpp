/* The fields of inserted pages join the target's form. */
#include <gtest/gtest.h>

#include "editing/forms/field_keys.h"
#include "editing/small_documents.h"
#include "objects/walks/guarded_walks.h"

namespace tovk {
namespace {

/* One page with the widget 4, in a direct form whose only field, which is calculated, is `top`. */
std::map<int, std::string> formWith(const std::string& widget, const std::string& parent = "") {
  // Without a parent, widget 4 is itself the field at the top. With one, object 5 is, and 4 must
  // then name it in its own Parent entry. CO lists 4 either way, so the target and each source
  // start with one entry in the calculation order.
  const std::string top = parent.empty() ? "[4 0 R]" : "[5 0 R]";
  // Object 6 is always written, but a field leads to it only where `parent` lists it in Kids. It
  // is not among the page's Annots, so an insertion has to leave it and its value behind.
  return {{1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields" + top + "/CO[4 0 R]>>>>"},
          {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
          {3, "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>"},
          {4, "<</Subtype/Widget/Rect[0 0 9 9]" + widget + ">>"},
          {5, "<<" + parent + ">>"},
          {6, "<</T(elsewhere)/V(secret)/Parent 5 0 R>>"}};
}

/* As in "a=old*2 ": each terminal field with its value and its number of widgets. */
std::string listFields(PDDoc doc) {
  // Keyed by full name, so the text comes out sorted, and leaves that share a name are counted
  // together instead of being listed twice.
  std::map<std::string, std::pair<std::string, int>> fields;
  // The walk starts with the Fields array itself, whose elements are the next nodes; below that,
  // Kids are. A node that adds nothing to `next` is a leaf and counts as one widget.
  walkTree(at(doc->catalog, "AcroForm/Fields"), [&](KelObj node, Vector<KelObj>& next) {
    for (KelObj kid : elementsOf(isArray(node) ? node : entryOf(node, atoms::Kids))) next.push_back(kid);
    if (!next.empty()) return true;
    auto& [value, widgets] = fields[std::string(FormFieldFullName(node))];
    // The widgets of a joined field need not hold a V of their own, so the value is looked up
    // through their parents. In "a.b=old*2 " both leaves yield the "old" of the field above them.
    value = stringBytes(KelDictGetInherited(node, atoms::V));
    ++widgets;
    return true;
  });
  std::string list;
  for (const auto& [name, field] : fields)
    list += name + "=" + field.first + "*" + std::to_string(field.second) + " ";
  return list;
}

TEST(Forms, ArrivingFieldsJoinByFullName) {
  // The target always holds the text field a.b with the value "old", and an arriving a.b of the
  // same type becomes its second widget. A field that clashes is left out together with its
  // annotation, hence the 0 in `annots`: a button called a.b, an a.b.c that would sit below the
  // terminal a.b, or a terminal a where the target has a parent of that name. A widget without a
  // name stays on the page but becomes no field.
  const struct {
    const char *widget, *parent, *fields;
    // `calculated` is the length of CO afterwards: 2 if the arriving field is new, 1 if it joined
    // a.b, which is listed already, or became no field.
    int calculated, annots;
  } cases[] = {
      {"/T(c)/FT/Tx/V(new)", "", "a.b=old*1 c=new*1 ", 2, 1},
      {"/T(a.b)/FT/Tx/V(new)", "", "a.b=old*2 ", 1, 1},
      {"/T(a.c)/FT/Tx/V(new)", "", "a.b=old*1 a.c=new*1 ", 2, 1},
      {"/T<FEFF0062>/Parent 5 0 R", "/T(a)/FT/Tx/Kids[4 0 R 6 0 R]", "a.b=old*2 ", 1, 1},
      {"/T(a.b)/FT/Btn", "", "a.b=old*1 ", 1, 0},
      {"/T(y)/Parent 5 0 R", "/T(x)/V(v)/Parent 4 0 R/Kids[4 0 R 5 0 R]", "a.b=old*1 x.y=v*1 ", 2, 1},
      {"", "", "a.b=old*1 ", 1, 1},
      {"/T(a.b.c)/FT/Tx", "", "a.b=old*1 ", 1, 0},
      {"/T(a)/FT/Tx", "", "a.b=old*1 ", 1, 0},
      {"/T<FEFF2E2E>/V(v)", "", "a.b=old*1 \u2E2E=v*1 ", 2, 1},
      {"/T(p)/Parent 3 0 R", "", "a.b=old*1 p=*1 ", 2, 1},
  };
  // Two names test how text is compared. <FEFF0062> is "b" in UTF-16 and has to match the plain
  // (b). <FEFF2E2E> is one character whose two bytes both equal a full stop, and it must not be
  // cut there as if they separated names. Two parents test the climb to the top: 4 and 5, which
  // name each other, have to end as x.y, and a page given as the parent of p adds nothing to its
  // name.
  for (const auto& test : cases) {
    SCOPED_TRACE(test.widget);
    const TestDoc target(formWith("/T(b)/FT/Tx/V(old)/Parent 5 0 R", "/T(a)/Kids[4 0 R]"));
    const TestDoc source(formWith(test.widget, test.parent));
    PDDocInsertPages(target, kPDLastPage, source, 0, 1, 0, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(listFields(target), test.fields);
    const KelObj order = at(target.catalog(), "AcroForm/CO");
    EXPECT_EQ(lengthOf(order), test.calculated);
    // The target's own calculation stays in front, since the order decides which results later
    // ones can use. T is only the last part of the name, so a.b shows as (b).
    EXPECT_EQ(show(at(order, "0/T")), "(b)");
    EXPECT_EQ(lengthOf(entryOf(PDDocGetPageObjByNum(target, 1), atoms::Annots)), test.annots);
    EXPECT_FALSE(PDDocGetFlags(source) & kPDDocModified);
  }
}

/* One page whose widgets are the objects from 10 on. Those from 20 on are whatever `others` says. */
Objects pageWithWidgets(const std::string& form, const std::vector<std::string>& widgets,
                        Objects others = {}) {
  std::string annots;
  int number = 10;
  for (const std::string& widget : widgets) {
    annots += std::to_string(number) + " 0 R ";
    // A widget replaces an entry of the same number in `others`, so a caller that uses the numbers
    // from 20 on can pass ten widgets at most, 10 to 19.
    others[number++] = "<</Subtype/Widget/Rect[0 0 9 9]" + widget + ">>";
  }
  // An empty `form` leaves out AcroForm altogether, unlike a form with an empty Fields array. The
  // cases that need a target without any form rely on this.
  return withPages(form.empty() ? "" : "/AcroForm<<" + form + ">>", {"/Annots[" + annots + "]"}, others);
}

TEST(Forms, ActionsFollowAParentThatJoinsAnother) {
  // Both documents come from the same text, so the arriving a meets the target's a, and b joins b.
  // The arriving actions name their own a, which gets no place in the target's form, so they have
  // to be turned to the field that took its kid.
  const Objects form = pageWithWidgets(
      "/Fields[20 0 R]", {"/T(b)/FT/Tx/Parent 20 0 R/A<</S/ResetForm/Fields[20 0 R]/Next 21 0 R>>"},
      {{20, "<</T(a)/Kids[10 0 R]>>"}, {21, "<</S/Hide/T 20 0 R>>"}});
  const TestDoc target(form);
  insertPages(target, TestDoc(form));
  // The inserted page is number 1. The second path passes through Next, because a chained action
  // needs the same change as the first one.
  for (const char* path : {"Annots/0/A/Fields/0", "Annots/0/A/Next/T"})
    EXPECT_TRUE(KelObjEqual(onPage(target, 1, path), at(target.catalog(), "AcroForm/Fields/0"))) << path;
}

TEST(Forms, WhatTheFormIsAfterwards) {
  // Serves as object 20 of the source in the font cases. Where the target's F already stands for
  // Courier, Helvetica is entered as F+1 and the DA has to follow: "/F 5 Tf" turns into "/F+1 5
  // Tf" while the operators around it stay. A second field with the same font reuses F+1, and a
  // name that is still free, such as G, is kept.
  const Objects helvetica = {{20, "<</Type/Font/BaseFont/Helvetica>>"}};
  // A field and its only widget can share one dictionary, which has to be split when a second
  // widget joins. In the first case FT, V, MaxLen, TU and the C action move up to the field, while
  // F and the E action stay with the widget. The target's value, tip and C action win over the
  // arriving ones, and NeedAppearances asks for the widgets to be drawn anew.
  const struct {
    const char* what;
    Objects target, source;
    // `path` starts at the form, and an empty one shows all of it. `expected` has the keys in
    // alphabetical order without Subtype, Rect and Parent, so a bare <> is a widget with nothing
    // else to tell.
    const char *path, *expected;
  } cases[] = {
      {"a split moves the field's entries up",
       pageWithWidgets("/Fields[10 0 R]",
                       {"/T(a)/FT/Tx/V(old)/MaxLen 3/TU(tip)/F 4/AA<</C<</N 1>>/E<</N 2>>>>"}),
       pageWithWidgets("/Fields[10 0 R]/DA(1 g)", {"/T(a)/FT/Tx/V(new)/Ff 2/TU(other)/AA<</C<</N 3>>>>"}), "",
       "<Fields=[<AA=<C=<N=1>> FT=Tx Kids=[<AA=<E=<N=2>> F=4> <DA=(1 g)>] MaxLen=3 T=(a) TU=(tip) V=(old)>] "
       "NeedAppearances=true>"},
      {"a kid under another parent keeps what it inherited",
       pageWithWidgets("/Fields[20 0 R]", {"/T(b)/Parent 20 0 R"},
                       {{20, "<</T(a)/FT/Tx/Ff 1/Kids[10 0 R]>>"}}),
       pageWithWidgets("/Fields[20 0 R]/Q 2", {"/T(c)/Parent 20 0 R"},
                       {{20, "<</T(a)/FT/Ch/Kids[10 0 R]>>"}}),
       "Fields/0/Kids", "[<T=(b)> <FT=Ch Ff=0 Q=2 T=(c)>]"},
      {"export values stay in step with the kids",
       pageWithWidgets("/Fields[20 0 R]", {"/Parent 20 0 R"},
                       {{20, "<</T(r)/FT/Btn/Opt[(x)]/Kids[10 0 R]>>"}}),
       pageWithWidgets(
           "/Fields[20 0 R]", {"/Parent 20 0 R/AS/1/AP<</N<</1 1>>>>"},
           {{20, "<</T(r)/FT/Btn/V/1/Opt[(y)(z)]/Kids[21 0 R 10 0 R]>>"}, {21, "<</Parent 20 0 R>>"}}),
       "Fields", "[<FT=Btn Kids=[<> <AP=<N=<1=1>> AS=1>] Opt=[(x) (z)] T=(r) V=1>]"},
      {"a blank field takes the value that arrives", pageWithWidgets("/Fields[10 0 R]", {"/T(a)/FT/Tx/V()"}),
       pageWithWidgets("/Fields[10 0 R]", {"/T(a)/FT/Tx/V(new)/RV(rich)"}), "",
       "<Fields=[<FT=Tx Kids=[<> <>] RV=(rich) T=(a) V=(new)>] NeedAppearances=true>"},
      {"and its widgets show it",
       pageWithWidgets("/Fields[20 0 R]", {"/Parent 20 0 R/AS/Off/AP<</N<</1 1>>>>"},
                       {{20, "<</T(c)/FT/Btn/Kids[10 0 R]>>"}}),
       pageWithWidgets("/Fields[10 0 R]", {"/T(c)/FT/Btn/V/1/AS/1"}), "Fields",
       "[<FT=Btn Kids=[<AP=<N=<1=1>> AS=1> <AS=1>] T=(c) V=1>]"},
      {"a clash of types leaves a mark", pageWithWidgets("/Fields[10 0 R]", {"/T(a)/FT/Btn"}),
       pageWithWidgets("/Fields[10 0 R]", {"/T(a)/FT/Tx"}), "", "<$Wa=true Fields=[<FT=Btn T=(a)>]>"},
      {"what one form had side by side is not lost", pageWithWidgets("", {}),
       pageWithWidgets("/Fields[]", {"/T(a)/FT/Tx", "/T(a)/FT/Btn", "/T(a.b)/FT/Tx"}), "Fields",
       "[<FT=Tx T=(a)> <FT=Btn T=(a)> <FT=Tx T=(a.b)>]"},
      {"calculations follow the source's order",
       pageWithWidgets("/Fields[10 0 R<</V(nameless)>>]", {"/T(own)/AA<</C<<>>>>"}),
       pageWithWidgets("/CO[11 0 R 12 0 R 10 0 R]", {"/T(x)", "/T(y)", "/T(own)"}), "CO",
       "[<AA=<C=<>> Kids=[<> <>] T=(own)> <T=(y)> <T=(x)>]"},
      {"a new form takes the source's defaults", pageWithWidgets("", {}),
       pageWithWidgets("/DA(/F 9 Tf)/Q 1/NeedAppearances true/DR<</Font<</F 20 0 R>>>>", {"/T(a)"},
                       helvetica),
       "", "<DA=(/F 9 Tf) DR=<Font=<F=<BaseFont=Helvetica>>> Fields=[<T=(a)>] NeedAppearances=true Q=1>"},
      {"or Helvetica", pageWithWidgets("", {}), pageWithWidgets("/Fields[]", {"/T(a)"}),
       "DR/Font/Helv/Encoding/Differences/137", "ydieresis"},
      {"a standard font that DA names is supplied", pageWithWidgets("", {}),
       pageWithWidgets("/DA(0 g/TiBo 8 Tf)", {"/T(a)"}), "DR/Font/TiBo/BaseFont", "Times-Bold"},
      {"another font under the same name gets a new one",
       pageWithWidgets("/Fields[]/DA(/F 9 Tf)/DR<</Font<</F<</BaseFont/Courier>>>>>>", {}),
       pageWithWidgets("/DA(/F 9 Tf)/DR<</Font<</F 20 0 R>>>>",
                       {"/T(a)", "/T(b)/DA(1 0 0 1 2 2 Tm/F 5 Tf 0 0 0 0 k)"}, helvetica),
       "",
       "<DA=(/F 9 Tf) DR=<Font=<F=<BaseFont=Courier> F+1=<BaseFont=Helvetica>>> Fields=[<DA=(/F+1 9 Tf) "
       "T=(a)> "
       "<DA=(1 0 0 1 2 2 Tm/F+1 5 Tf 0 0 0 0 k) T=(b)>]>"},
      {"a font that only the appearance has is supplied",
       pageWithWidgets("/Fields[]/DR<</Font<</F<</BaseFont/Courier>>>>>>", {}),
       pageWithWidgets("/Fields[]",
                       {"/T(a)/DA(/F 9 Tf)/AP<</N<</Resources<</Font<</F 20 0 R>>>>>>>>",
                        "/T(b)/DA(/G 9 Tf)/AP<</N<</Resources<</Font<</G 20 0 R>>>>>>>>"},
                       helvetica),
       "DR/Font", "<F=<BaseFont=Courier> F+1=<BaseFont=Helvetica> G=<BaseFont=Helvetica>>"},
      {"a form of an early version is none", pageWithWidgets("", {}),
       pageWithWidgets("/Fields[10 0 R]/AcroForm 0.5", {"/T(a)"}), "", "null"},
      {"Kids that loop", pageWithWidgets("/Fields[20 0 R]", {}, {{20, "<</T(a)/Kids[20 0 R]>>"}}),
       pageWithWidgets("/Fields[]", {"/T(b)/Kids[10 0 R]"}), "Fields/1", "<T=(b)>"},
  };
  // Inherited entries need care: c comes from a choice field without Ff and lands under a text
  // field with Ff 1, so it must get FT Ch, Ff 0 and the Q 2 of its old form for itself. Opt goes
  // by position: the arriving widget was the second kid, so of (y)(z) it brings (z), which goes
  // behind the target's (x). In the calculation case the target's "own" stays first, and y and x
  // follow in the source's order.
  for (const auto& test : cases) {
    const TestDoc target(test.target);
    // The source is gone once this statement ends, so what is shown next has to live in the target
    // alone.
    insertPages(target, TestDoc(test.source));
    EXPECT_EQ(show(at(at(target.catalog(), "AcroForm"), test.path)), test.expected) << test.what;
  }
}

/* One read of the source's file fails, each time another one. */
TEST(Forms, AFailedReadIsRaisedAndNotTakenForDamage) {
  // Static, because the replacement for `read` is a plain function pointer and its lambda can
  // capture nothing.
  static int readsLeft;
  static BXFileSysRec fileSys;
  static const BXFileSysRec ram = *BXGetRamFileSys();
  fileSys = ram;
  fileSys.read = [](void* to, int32_t size, int32_t count, BXMDFile file, BXErrorCode* error) -> int32_t {
    // With `readsLeft` at 2, two reads pass and the third finds 0 and fails. The decrement then
    // leaves -1, so the reads after it pass again, as they do when the count starts at -1.
    if (readsLeft-- != 0) return ram.read(to, size, count, file, error);
    *error = err::fileIO;
    return 0;
  };
  Objects objects =
      pageWithWidgets("/Fields[10 0 R 11 0 R]/DR<</Font<</F 20 0 R>>>>", {"/T(a)/FT/Tx", "/T(b)/FT/Tx"},
                      {{20, "<</Type/Font/BaseFont/Courier>>"}});
  for (auto& [number, text] : objects) text += std::string(40000, ' '); /* so that each is read alone */
  const MemoryFile file(makePDF(objects));
  const BXPathName path = BXFileAcquirePathName(file);
  // Each round lets one more read succeed before the failure, starting with none, until an
  // insertion ends without reaching the read that was to fail.
  for (int failing = 0, failures = 1; failures > 0; ++failing) {
    readsLeft = -1;
    // Opened afresh in each round, so that objects read in an earlier round are not at hand, and
    // before the countdown is set, so that the failure falls into the insertion.
    const OpenDoc source(PDDocOpen(path, &fileSys, nullptr, false));
    const OpenDoc target(PDDocCreate());
    readsLeft = failing;
    failures = attempt([&] { insertPages(target, source); }) != 0;
    // An insertion that ends normally must bring both fields, even if a read failed on the way. A
    // missing one would mean that the failure was taken for a damaged object. It may also not
    // happen before round 6, so rounds 0 to 5 all have to raise.
    if (!failures) {
      EXPECT_EQ(lengthOf(at(PDDoc(target)->catalog, "AcroForm/Fields")), 2) << failing;
      EXPECT_GT(failing, 5);
      // A negative count means that the failure did occur and was overcome, so the rounds go on;
      // otherwise it was never reached and they end.
      failures = readsLeft < 0;
    }
  }
  BXFileSysReleasePathName(BXGetRamFileSys(), path);
}

TEST(Forms, DefaultFontsAreThoseOfTheAppearances) {
  const TestDoc source(pageWithWidgets("/DR<</Font<</F 20 0 R>>>>", {"/T(a)/AP<</N 21 0 R>>"},
                                       {{20, "<</Type/Font/Subtype/Type1/BaseFont/Courier>>"},
                                        {21, streamOf("/Resources<</Font<</F 20 0 R>>>>", "")}}));
  const OpenDoc target(PDDocCreate());
  insertPages(target, source);
  // The appearance and the form's DR have to share one copied font. Two equal copies would look
  // the same but fail here.
  EXPECT_TRUE(KelObjEqual(onPage(target, 0, "Annots/0/AP/N/Resources/Font/F"),
                          at(PDDoc(target)->catalog, "AcroForm/DR/Font/F")));
}

TEST(Forms, ScriptsComeAlongUnlessTheirNameIsTaken) {
  const auto withScripts = [](const std::string& names) {
    return withPages("/AcroForm<<>>/Names<</JavaScript<</Names[" + names + "]>>>>", {"", ""});
  };
  // The third name is c in UTF-16, and the arriving <FEFF0062> is b. Arriving c and b thus differ
  // from the target's names in bytes but not in text, and count as taken. Only the fourth script
  // is added, without its Next, which refers to object 4.
  const TestDoc target(withScripts("(a)<</JS(old)>>(b)<</JS(old)>><FEFF0063><</JS(old)>>"));
  const char* arriving =
      "(a)<</JS(new)>>(c)<</JS(new)>><FEFF0062><</JS(new)>><FEFF4E2D><</JS(d)/Next 4 0 R>>";
  insertPages(target, TestDoc(withScripts(arriving)), 0, 1);
  // The name c contains a zero byte, at which a plain literal would end, so its length is given.
  EXPECT_EQ(show(at(target.catalog(), "Names/JavaScript/Names")),
            "[(a) <JS=(old)> (b) <JS=(old)> (\xFE\xFF" + std::string("\0c", 2) +
                ") <JS=(old)> (\xFE\xFF\x4E\x2D) <JS=(d)>]");
}

TEST(Forms, DeepAndWideTreesTakeLinearTime) {
  constexpr int count = 20000;
  const auto ref = [](int number) { return std::to_string(number) + " 0 R "; };
  Objects objects;
  std::string widgets;
  // The chain of levels takes the numbers 10 to 20009, its one widget 20010, and the fields of a
  // single level 20011 to 40010. Each even i yields the name w0, so 10000 fields share one name
  // and the other 10000 have their own.
  for (int i = 0; i < count; ++i) {
    const int field = 10 + i, widget = field + count + 1;
    objects[field] =
        "<</T(level)/Kids[" + ref(field + 1) + "]" + (i ? "/Parent " + ref(field - 1) : "") + ">>";
    objects[widget] = "<</Subtype/Widget/FT/Tx/T(w" + std::to_string(i % 2 ? i : 0) + ")>>";
    widgets += ref(widget);
  }
  objects[10 + count] = "<</Subtype/Widget/Parent " + ref(9 + count) + ">>";
  const TestDoc doc(withPages("/AcroForm<</Fields[10 0 R " + widgets + "]>>",
                              {"/Annots[" + widgets + ref(10 + count) + "]"}, objects));
  insertPages(doc, doc);
  EXPECT_EQ(lengthOf(onPage(doc, 1, "Annots")), count + 1);
  // The document was its own source, so the arriving fields found their names taken and joined:
  // the top level still has the chain and the 20000 others.
  EXPECT_EQ(lengthOf(at(doc.catalog(), "AcroForm/Fields")), count + 1);
}

TEST(Forms, MayChangeBetweenInsertions) {
  const struct {
    const char *key, *value, *fields;
  } changes[] = {{"TU", "tip", "a=v*2 "}, {"T", "b", "a=v*1 b=v*1 "}, {"V", "w", "a=w*2 "}};
  // What an insertion may remember of the form must not outlive a change to it. After T becomes b,
  // the arriving a finds no partner and stands beside it; after V becomes w, it joins and takes
  // over the w.
  for (const auto& change : changes) {
    const TestDoc target(withPages("", {""})), source(pageWithWidgets("/Fields[]", {"/T(a)/FT/Tx/V(v)"}));
    insertPages(target, source);
    putString(at(target.catalog(), "AcroForm/Fields/0"), atomFromText(change.key), change.value);
    insertPages(target, source);
    EXPECT_EQ(listFields(target), change.fields);
  }
}

TEST(Forms, MayGetAnotherArrayOfTheSameFieldsBetweenInsertions) {
  const TestDoc target(withPages("", {""}));
  const auto insertField = [&](const char* name) {
    insertPages(target, TestDoc(pageWithWidgets("/Fields[]", {std::string("/FT/Tx/T(") + name + ")"})));
  };
  for (const char* name : {"a", "b"}) insertField(name);
  const KelObj form = at(target.catalog(), "AcroForm");
  // The new array is another object that holds the same fields. The third insertion must still
  // find a through it and add the widget there, not to the array that was replaced.
  KelDictPut(form, atoms::Fields, KelObjCopy(KelDictGet(form, atoms::Fields), KelObjGetDoc(form), false));
  insertField("a");
  EXPECT_EQ(listFields(target), "a=*2 b=*1 ");
  EXPECT_EQ(lengthOf(at(form, "Fields/0/Kids")), 2);
}

/* As when hundreds of filled forms are joined. */
TEST(Forms, TakeManyInsertionsInLinearTime) {
  constexpr int fields = 30000, insertions = 200;
  const TestDoc target(withPages("", {""})), source(pageWithWidgets("/Fields[]", {"/T(a)/FT/Tx"}));
  std::vector<std::string> widgets;
  for (int i = 0; i < fields; ++i) widgets.push_back("/FT/Tx/T(" + std::to_string(i) + ")");
  insertPages(target, TestDoc(pageWithWidgets("/Fields[]", widgets)));
  // Filling the target is not timed. If each insertion went through all fields, the loop would
  // visit 200 times 30000, or six million; the bound is in processor time.
  const clock_t start = clock();
  for (int i = 0; i < insertions; ++i) insertPages(target, source);
  EXPECT_LT(clock() - start, 4 * CLOCKS_PER_SEC);
  EXPECT_EQ(lengthOf(at(target.catalog(), "AcroForm/Fields")), fields + 1);
}

TEST(DeletedPages, TakeTheirTextsWithThem) {
  // Objects 3 and 4 are the two pages, and the second is deleted. Field a has its only widget
  // there, as has d, whose parent c must go with it. Of b only widget 14 remains. Field e is
  // itself a widget on the deleted page, but its kid 18 is on the other one, so it has to stay
  // with its value.
  const TestDoc doc(
      withPages("/AcroForm<</Fields[11 0 R 20 0 R 21 0 R 17 0 R]/CO[11 0 R]>>/StructTreeRoot 30 0 R"
                "/Threads[40 0 R]",
                {"/Annots[12 0 R 14 0 R 16 0 R 18 0 R]/StructParents 0",
                 "/Annots[10 0 R 11 0 R 13 0 R 15 0 R 16 0 R 17 0 R]/StructParents 1"},
                {{10, "<</Subtype/Text/Contents(secret)>>"},
                 {11, "<</Subtype/Widget/T(a)/FT/Tx/V(secret)>>"},
                 {12, "<</Subtype/Text/Contents(kept)/IRT 10 0 R/A<</S/ResetForm/Fields[11 0 R]>>>>"},
                 {13, "<</Subtype/Widget/Parent 20 0 R/TU(secret)>>"},
                 {14, "<</Subtype/Widget/Parent 20 0 R>>"},
                 {15, "<</Subtype/Widget/Parent 22 0 R>>"},
                 {16, "<</Subtype/Stamp/Contents(on both)>>"},
                 {17, "<</Subtype/Widget/T(e)/V(kept)/Kids[18 0 R]>>"},
                 {18, "<</Subtype/Widget/Parent 17 0 R>>"},
                 {20, "<</T(b)/FT/Btn/Opt[(x)(y)]/Kids[13 0 R 14 0 R]>>"},
                 {21, "<</T(c)/Kids[22 0 R]>>"},
                 {22, "<</T(d)/FT/Tx/V(secret)/Parent 21 0 R/Kids[15 0 R]>>"},
                 {30, "<</Type/StructTreeRoot/K 31 0 R/IDTree<</Names[(i)33 0 R]>>>>"},
                 {31, "<</S/Document/P 30 0 R/K[32 0 R 33 0 R]>>"},
                 {32, "<</S/P/P 31 0 R/Pg 3 0 R/K 0>>"},
                 {33, "<</S/Div/P 31 0 R/ID(i)/K[34 0 R]>>"},
                 {34, "<</S/P/P 33 0 R/Pg 4 0 R/K 0/ActualText(secret)>>"},
                 {40, "<</F 41 0 R>>"},
                 {41, "<</T 40 0 R/N 42 0 R/V 42 0 R/P 4 0 R/R[0 0 1 1]>>"},
                 {42, "<</N 41 0 R/V 41 0 R/P 3 0 R/R[0 0 2 2]>>"}}));
  PDDocDeletePages(doc, 1, 1, nullptr, nullptr);
  // An object that no page shows is still saved if something refers to it, as the IRT of note 12
  // does to note 10 and its reset action to field a.
  EXPECT_EQ(savedBytes(doc).find("secret"), std::string::npos);
  // Opt goes by position, so (x) leaves together with the first kid of b.
  EXPECT_EQ(show(at(doc.catalog(), "AcroForm")),
            "<CO=[] Fields=[<FT=Btn Kids=[<>] Opt=[(y)] T=(b)> <Kids=[<>] T=(e) V=(kept)>]>");
  EXPECT_EQ(show(onPage(doc, 0, "Annots/2")), "<Contents=(on both)>");
  // The path holds only if the Div is gone, since its one paragraph was on the deleted page, and K
  // is the remaining P itself instead of an array.
  EXPECT_EQ(show(at(doc.catalog(), "StructTreeRoot/K/K/S")), "P");
  // Bead 42 is left alone, so it becomes the thread's first bead, gets the T that 41 had, and is
  // its own next and previous one.
  EXPECT_EQ(show(at(doc.catalog(), "Threads")), "[<F=<N=^ R=[0 0 2 2] T=^ V=^>>]");
}

}  // namespace
}  // namespace tovk
