/*
 * Copies actions out of small documents, pastes them into the same or another one and compares the
 * printed result; it then checks how web addresses are gathered. Clipboard data comes from
 * PDActionCopy, may outlive its source document and the registration of its handler, and goes back
 * to PDActionDestroyClipboardData. The address tests pass callbacks whose return value decides
 * whether the enumeration goes on.
 */
#include "helpers.h"
#include "interactive/actions/action.h"

using namespace tovk;
using namespace std::string_literals;

namespace {

/* A thread of two beads, titled "T". */
const Objects article = {{10, "<</F 11 0 R/I<</Title(T)>>>>"},
                         {11, "<</T 10 0 R/N 12 0 R/V 12 0 R/R[0 0 1 1]>>"},
                         {12, "<</N 11 0 R/V 11 0 R/R[0 0 2 2]>>"}};

TEST(Actions, TravelBetweenDocuments) {
  // Each pair holds object 5 of the source and the text of the pasted action, where an empty text
  // means that copying is refused. A bare destination turns into a GoTo action, and its page
  // reference 4 0 R into the target's page1. The Thread case trades its references for the title T
  // and the bead index 1, as bead 12 follows the first bead 11.
  const std::pair<std::string, std::string> cases[] = {
      {"[4 0 R/XYZ null 40000.5 null]", "<</D [page1 /XYZ null 40000.5 null]/S /GoTo>>"},
      {"[3 0 R/FitR 1 2 3 4 5 6]", "<</D [page0 /FitR 1 2 3 4]/S /GoTo>>"},
      {"[3 0 R/FitR null 2 3 4]", ""},
      {"[0/Fit]", ""},
      {"/Intro", "<</D /Intro/S /GoTo>>"},
      {"<</S/GoTo/D<FEFF0041>>>", "<</D (\xFE\xFF\0A)/S /GoTo>>"s},
      {"<</S/GoToR/D[70/Fit]/F<</FS/URL/F(http://a/b)>>/NewWindow false>>",
       "<</D [70 /Fit]/F <</F (http://a/b)/FS /URL/Type /Filespec>>/NewWindow false/S /GoToR>>"},
      {"<</S/GoToR/D(d)/F<</F(?)/UF<FEFF0416>>>>>",
       "<</D (d)/F <</F (?)/Type /Filespec/UF (\xFE\xFF\x04\x16)>>/S /GoToR>>"},
      {"<</S/GoToR/D[0/Fit]>>", ""},
      {"<</S/GoToE/D(d)/T<</R/P/T<</R/C/P 2/A(n)>>>>>>",
       "<</D (d)/S /GoToE/T <</R /P/T <</A (n)/P 2/R /C>>>>>>"},
      {"<</S/GoToE/D(d)/T<</R/C/P 2>>>>", "<</D (d)/S /GoToE>>"},
      {"<</S/Named>>", ""},
      {"<</S/Hide/T[(a)<0062>]/H false>>", "<</H false/S /Hide/T [(a) (\0b)]>>"s},
      {"<</S/Hide/T[(a)<<>>]>>", ""},
      {"<</S/Launch/F(a)/Win<</F(b)/P(c)>>>>",
       "<</F <</F (a)/Type /Filespec>>/S /Launch/Win <</F (b)/P (c)>>>>"},
      {"<</S/Thread/D 10 0 R/B 12 0 R>>", "<</B 1/D (T)/S /Thread>>"},
      {"<</S/SubmitForm>>", ""},
      {"<</S/Named/N/A/Next[<</S/Named/N/B/Next 5 0 R>><</S/URI/URI(c)/IsMap true>>]>>",
       "<</N /A/Next <</N /B/Next <</IsMap true/S /URI/URI (c)>>/S /Named>>/S /Named>>"},
  };
  for (const auto& [action, pasted] : cases) {
    Objects objects = article;
    objects[5] = action;
    TestDoc source(withPages(objects));
    EXPECT_EQ(PDActionCanCopy(object(source, 5)), !pasted.empty()) << action;
    // Copying is tried for refused actions too, so the calls below must cope with what it then
    // returns. The source is closed before pasting, so the data can't lean on its objects.
    PDActionClipboardData* data = PDActionCopy(object(source, 5));
    source.close();
    TestDoc target(withPages({}));
    EXPECT_EQ(PDActionCanPaste(target, data), !pasted.empty()) << action;
    if (!pasted.empty()) {
      EXPECT_EQ(show(PDActionPaste(target, data)), pasted);
    }
    PDActionDestroyClipboardData(data);
  }
}

TEST(Actions, FindTheirThreadsAndGroupsAgain) {
  Objects objects = article;
  objects.insert({{5, "<</S/Thread/D 10 0 R/B 12 0 R/Next<</S/SetOCGState/State[/ON 7 0 R/OFF 6 0 R]>>>>"},
                  {6, "<</Name(six)>>"},
                  {7, "<</Name(seven)>>"}});
  TestDoc doc(withPages(objects, "", "", "/Threads[10 0 R]/OCProperties<</OCGs[6 0 R 7 0 R]>>"));
  PDActionClipboardData* data = PDActionCopy(object(doc, 5));
  // Takes group 6 off the document's list after the copy. The pasted State then keeps group 7
  // under ON and drops OFF with its group.
  KelArrayRemoveNth(entryOf(entryOf(doc.catalog(), atoms::OCProperties), atoms::OCGs), 0);
  const PDAction pasted = PDActionPaste(doc, data);
  EXPECT_EQ(objectNumber(KelDictGet(pasted, atoms::D)), 10);
  EXPECT_EQ(objectNumber(KelDictGet(pasted, atoms::B)), 12);
  EXPECT_EQ(show(KelDictGet(pasted, atoms::Next)),
            "<</PreserveRB true/S /SetOCGState/State [/ON <</Name (seven)>>]>>");
  EXPECT_FALSE(PDActionCanPaste(TestDoc(withPages({})), data));
  PDActionDestroyClipboardData(data);
}

TEST(Actions, ClipboardDataOutlivesTheReplacementOfItsHandler) {
  TestDoc doc(withPages({{5, "<</S/URI/URI(a)>>"}}));
  PDActionClipboardData* data = PDActionCopy(object(doc, 5));
  PDActionHandler* builtIn = PDGetActionHandlerByType(atoms::URI);
  bool destroyed = false;
  // Leaves the copy callbacks unset, so PDActionCanCopy turns false once this handler takes over
  // the URI type. Data copied earlier must still paste.
  PDActionHandler own = {.size = sizeof own, .clientData = &destroyed, .GetType = builtIn->GetType};
  own.Destroy = [](PDActionHandler* self) { *static_cast<bool*>(self->clientData) = true; };
  PDRegisterActionHandler(&own);
  EXPECT_FALSE(PDActionCanCopy(object(doc, 5)));
  EXPECT_EQ(show(PDActionPaste(doc, data)), "<</S /URI/URI (a)>>");
  PDActionDestroyClipboardData(data);
  PDRegisterActionHandler(builtIn);
  EXPECT_TRUE(destroyed);
}

TEST(Actions, ADestinationInAnotherFileNamesItsPageByIndex) {
  TestDoc here(withPages({})), there(withPages({{5, "[4 0 R/Fit]"}}));
  const PDAction action = PDActionNewFromDest(here, object(there, 5), there);
  EXPECT_EQ(PDActionGetSubtype(action), atoms::GoToR);
  // The page reference 4 0 R becomes index 1, since an object of the other file can't be referred
  // to from here.
  EXPECT_EQ(show(PDActionGetDest(action)), "[1 /Fit]");
  EXPECT_TRUE(PDFileSpecIsValid(PDActionGetFileSpec(action)));
}

TEST(WebAddresses, AreJoinedToTheBaseAndReportedOnce) {
  // Object 5 names itself in Next, and page 1 uses it again, yet its address is heard once.
  // Against the base, c replaces the last part of the path, /d the whole path, and #f keeps even
  // the query.
  TestDoc doc(withPages({{5, "<</S/URI/URI(c)/Next[5 0 R<</S/URI/URI(/d)>><<>><</S/URI/URI(mailto:e)>>]>>"}},
                        "/Annots[7<</A 5 0 R/AA<</E<</S/URI/URI(#f)>>>>>>]", "/Annots[<</A 5 0 R>>]",
                        "/URI<</Base(http://h/a/b?q)>>"));
  std::string heard;
  const PDURLProc collect = [](const char* address, int32_t length, void* text) -> BXBool {
    static_cast<std::string*>(text)->append(address, length).append(" ");
    return true;
  };
  EXPECT_TRUE(PDDocEnumURL(doc, collect, &heard));
  EXPECT_EQ(heard, "http://h/a/c http://h/d mailto:e http://h/a/b?q#f ");
  // Stops at page 1, so the false result below shows that this enumerator reports the shared
  // action there as well.
  const PDURLRichProc stopOnSecondPage = [](int32_t page, PDAnnot, const char*, int32_t, void*) -> BXBool {
    return page == 0;
  };
  EXPECT_FALSE(PDDocEnumURLRich(doc, stopOnSecondPage, nullptr));
}

TEST(WebAddresses, AreAllReportedToAClientThatRemovesTheirLinks) {
  const std::string link = "<</A<</S/URI/URI(a)>>>>";
  TestDoc doc(withPages({}, "/Annots[" + link + link + link + "]"));
  const PDURLRichProc removeLink = [](int32_t index, PDAnnot annot, const char*, int32_t,
                                      void* data) -> BXBool {
    const AcquiredPDPage page(*static_cast<TestDoc*>(data), index);
    // Each removal moves the later links down by one, so counting up through the live array would
    // skip the second of the three.
    PDPageRemoveAnnot(page, PDPageGetAnnotIndex(page, annot));
    return true;
  };
  EXPECT_TRUE(PDDocEnumURLRich(doc, removeLink, &doc));
  EXPECT_EQ(PDPageGetNumAnnots(AcquiredPDPage(doc, 0)), 0);
}

}  // namespace
