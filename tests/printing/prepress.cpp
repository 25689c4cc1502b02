/* What prepress asks of a job: the flattener's settings, color conversion, screens, and what other programs
 * find in it. PostScript XObjects report the printer's state. */
#include "printing.h"
#include "raises.h"

namespace tovk {
namespace {

// H makes fills half opaque. O and Z both switch overprinting on, O in mode 1, where a zero in a
// CMYK color leaves the ink below alone, and Z in mode 0, where it removes that ink.
const std::string halfOpaque = "/ExtGState<</H<</ca .5>>/O<</op true/OPM 1>>/Z<</op true/OPM 0>>>>";
const std::string courier = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";

// Cuts off the prolog, whose definitions could contain the words that the tests count. A job
// without a page makes substr throw.
std::string pagesOf(const std::string& job) { return job.substr(job.find("%%Page: ")); }

/* The amounts of ink are in quarters of the full ink. */
std::vector<int> inksAt(const std::map<std::string, Picture>& plates, int x, int y) {
  // A plate is 255 without ink and 0 at full ink; adding 32 before the division rounds to the
  // nearest quarter. A value of 127 gives (128 + 32) / 64 = 2, and 0 gives 287 / 64 = 4. The order
  // is cyan, magenta, yellow, black, and at() throws if a plate is absent.
  std::vector<int> quarters;
  for (const char* ink : {"Cyan", "Magenta", "Yellow", "Black"})
    quarters.push_back((255 - plates.at(ink).at(x, y)[0] + 32) / 64);
  return quarters;
}

TEST(FlattenerSettings, ChangeTheJobButNotItsPicture) {
  const TestDoc doc(
      pagesWith({"q /H gs 1 0 0 rg 10 10 60 60 re f 11 11 5 5 re f 21 11 5 5 re f 31 11 5 5 re f "
                 "41 11 5 5 re f 51 11 5 5 re f Q 4 w [6 3] 0 d 20 30 m 30 40 40 30 50 30 c S "
                 "BT /F 20 Tf 20 45 Td (ab) Tj ET"},
                halfOpaque + courier));
  using Change = std::function<void(PrintParamsRec&, FlattenerSettingsRec&)>;
  // Starts from fresh parameters and a fresh preset each time, so one change does not carry over
  // to the next. The picture is checked here for each change; the caller gets the text of the
  // pages to search.
  auto pagesWhen = [&](const Change& change) {
    PrintParamsRec params = paramsFor(3);
    FlattenerSettingsRec preset = FLATTENER_SETTINGS_DEFAULTS;
    params.flattenerSettings = &preset;
    change(params, preset);
    const std::string job = printed(doc, params);
    EXPECT_LT(difference(ghostscript(job).pages.at(0), drawn(doc)), 0.01);
    return pagesOf(job);
  };
  const std::string plain = pagesWhen([](auto&, auto&) {});
  // Each change is recognized by a piece of text that the plain job contains and the changed one
  // must not: the string of a text operator, a stroke operator alone on its line, or a side of 256
  // in an image or a clip.
  const struct {
    const char* goesAway;
    Change change;
  } cases[] = {
      {"(ab)", [](auto&, auto& preset) { preset.textAsOutlines = true; }},
      {"\nS\r", [](auto&, auto& preset) { preset.strokesAsOutlines = true; }},
      {"(ab)", [](auto& params, auto&) { params.flattenerLevel = 1; }},
      {"/Width 256 ", [](auto&, auto& preset) { preset.rasterResolution = 150; }},
      {"/Width 256 ",
       [](auto& params, auto&) {
         // Without a preset the resolution comes from the parameters, so the pointer is cleared as
         // well.
         params.rasterResolution = 150;
         params.flattenerSettings = nullptr;
       }},
      {"/Height 256 ", [](auto&, auto& preset) { preset.maxImageSize = 100000; }},
      {" 256.0 256.0 re", [](auto&, auto& preset) { preset.clipComplexRegions = true; }},
  };
  for (const auto& each : cases) {
    // Without this check a text that never occurs would pass the next line and prove nothing.
    EXPECT_GE(occurrences(plain, each.goesAway), 1u) << each.goesAway;
    EXPECT_EQ(occurrences(pagesWhen(each.change), each.goesAway), 0u) << each.goesAway;
  }
}

// Magenta overprints cyan at 10, 10, so both plates carry full ink there whichever side does the
// overprinting. What differs is the text: nzopmsc stands in the pages once if the printer
// overprints, and not at all if the result is simulated. The half opaque square gives the
// flattener something to do.
TEST(FlattenerSettings, LeaveOverprintingToThePrinterUnlessItIsSimulated) {
  const TestDoc doc(pagesWith(
      {"1 0 0 0 k 0 0 50 50 re f q /O gs 0 1 0 0 k 0 0 25 50 re f Q /H gs 80 80 9 9 re f"}, halfOpaque));
  for (const bool simulated : {false, true}) {
    TestJob job(doc);
    job.params.colorMgmtValue = atoms::DeviceCMYK;
    job.params.simulateOverprint = simulated;
    EXPECT_EQ(inksAt(ghostscriptPlates(job.run()), 10, 10), (std::vector{4, 4, 0, 0}));
    EXPECT_EQ(occurrences(pagesOf(job.text), "nzopmsc"), simulated ? 0u : 1u);
  }
}

/* Returns the plates of the process inks, which the library separates. */
std::map<std::string, Picture> hostPlates(PDDoc doc) {
  // The plates are filed under the names of their colorants, which is how inksAt looks them up.
  TestJob host(doc);
  host.separate({"Cyan", "Magenta", "Yellow", "Black"});
  host.run();
  std::map<std::string, Picture> plates;
  for (size_t i = 0; i < host.plates.size(); ++i)
    plates[BXAtomGetString(host.plates[i].colorant)] = ghostscript(host.plateTexts[i]).pages.at(0);
  return plates;
}

TEST(HostPlates, OverprintAsADeviceDoes) {
  const TestDoc doc(pagesWith({"1 0 0 0 k 0 0 99 99 re f /O gs 0 1 0 0 k 0 0 20 20 re f .5 g 20 0 20 20 re f "
                               "/Z gs 0 1 0 0 k 40 0 20 20 re f 0 0 0 rg 60 0 20 20 re f"},
                              halfOpaque));
  // Cyan covers the page, and the squares treat it differently. Magenta in mode 1 keeps it: 4, 4,
  // 0, 0. Gray and RGB black remove it even in mode 1 or 0, as the rule about zeros is for CMYK
  // colors. Magenta in mode 0 paints its zero cyan and removes it: 0, 4, 0, 0.
  const std::map<std::string, Picture> plates = hostPlates(doc);
  EXPECT_EQ(inksAt(plates, 10, 10), (std::vector{4, 4, 0, 0}));
  EXPECT_EQ(inksAt(plates, 30, 10), (std::vector{0, 0, 0, 2}));
  EXPECT_EQ(inksAt(plates, 50, 10), (std::vector{0, 4, 0, 0}));
  EXPECT_EQ(inksAt(plates, 70, 10), (std::vector{0, 0, 0, 4}));
}

TEST(HostPlates, KeepTheStrengthOfATranslucentInkUnderOverprinting) {
  const TestDoc doc(
      pagesWith({"q /H gs 1 0 0 0 k 0 0 99 20 re f Q q /O gs 0 0 0 1 k 0 0 20 20 re f Q /K Do"},
                halfOpaque + "/XObject<</K 3 0 R>>",
                {{3, pdfStream("/Subtype/Form/BBox[0 50 20 70]/Group<</S/Transparency/K true>>"
                               "/Resources<<" +
                                   halfOpaque + ">>",
                               "q /H gs 1 0 0 0 k 0 50 20 20 re f Q /O gs 0 0 0 1 k 0 50 20 20 re f")}}));
  // Half opaque cyan gives 2 quarters, which black in mode 1 must leave as they are, neither
  // removed nor made full. In the knockout group the black square replaces the cyan one painted
  // before it, so no cyan remains there.
  const std::map<std::string, Picture> plates = hostPlates(doc);
  EXPECT_EQ(inksAt(plates, 10, 10), (std::vector{2, 0, 0, 4}));
  EXPECT_EQ(inksAt(plates, 50, 10), (std::vector{2, 0, 0, 0}));
  EXPECT_EQ(inksAt(plates, 10, 60), (std::vector{0, 0, 0, 4})) << "in a knockout group";
}

TEST(HostPlates, HaveNoGapsBetweenThePartsOfALargePicture) {
  const TestDoc doc(pagesWith({"/S cs 1 scn 0 0 100 100 re f /H gs .2 0 0 0 k 0 0 100 100 re f"},
                              halfOpaque + "/ColorSpace<</S[/Separation/Orange/DeviceCMYK<</FunctionType 2"
                                           "/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 .5 1 0]>>]>>"));
  TestJob host(doc);
  FlattenerSettingsRec settings = FLATTENER_SETTINGS_DEFAULTS;
  // A limit this small makes the flattener divide the page into several images, whose seams the
  // test looks at.
  settings.maxImageSize = 50000;
  host.params.flattenerSettings = &settings;
  host.separate({"Cyan", "Magenta", "Yellow", "Black", "Orange"});
  host.run();
  /* The parts end within pixels of this resolution. */
  const Picture plate = ghostscript(host.plateTexts.back(), "-r254").pages.at(0);
  // Half opaque cyan without overprinting halves the orange below it, so the plate is near 128. A
  // gap between two parts would show as a lighter line, above 140. The outermost two rows are left
  // out.
  for (int y = 2; y < plate.height - 2; ++y) EXPECT_LT(plate.at(plate.width / 2, y)[0], 140) << y;
}

TEST(PlateScreens, ReachEachPlateOrTheDevice) {
  // On a device that makes the plates, the halftone is a dictionary of screens by ink, and the one
  // for Pale Gold is looked up first. The name contains a space, so it is made from a string with
  // cvn.
  const std::string report =
      "currenthalftone dup (Pale Gold) cvn known {(type 5 )print (Pale Gold) cvn get} if "
      "dup /Frequency get =only ( at )print /Angle get =";
  const TestDoc doc(pagesWith({"/P Do"}, "/XObject<</P 3 0 R>>", {{3, pdfStream("/Subtype/PS", report)}}));
  for (const bool onHost : {true, false}) {
    TestJob job(doc, 2);
    job.separate({"Black", "Pale Gold"});
    job.plates[1].frequency = 20;
    job.plates[1].angle = 15;
    job.params.emitPSXObjects = true;
    job.params.plateSetupByClient = !onHost;
    job.run();
    // On the host each plate is a text of its own and the screen is simply the current one;
    // otherwise the whole job goes to the device. Both texts exist only after run().
    const std::string said = ghostscript(onHost ? job.plateTexts[1] : job.text).messages;
    EXPECT_EQ(occurrences(said, onHost ? "20.0 at 15.0" : "type 5 20.0 at 15.0"), 1u) << said;
    EXPECT_TRUE(!onHost || occurrences(job.plateTexts[0], "% Plate 0 using built-in halftone") == 1);
  }
}

TEST(DeviceFunctions, ArePredefinedOrFollowedByThoseOfTheDevice) {
  const TestDoc doc(pagesWith(
      {"/A gs /P Do"},
      "/XObject<</P 3 0 R>>/ExtGState<</A<</HT<</HalftoneType 1/Frequency 9/Angle 0/SpotFunction/Rhomboid>>"
      "/TR<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0]>>>>>>",
      {{3, pdfStream("/Subtype/PS",
                     ".25 currenttransfer exec = 0 1 currenthalftone /SpotFunction get exec =")}}));
  // The page's transfer function is 1 - x, so .25 becomes 0.75. If it is combined, the device's
  // own function follows and halves that to 0.375. The spot function, called with 0 and 1, gives
  // 0.5 in both cases.
  for (const bool combined : {false, true}) {
    PrintParamsRec params = paramsFor(2);
    params.emitHalftones = params.emitPSXObjects = true;
    params.combineTransfer = combined;
    const std::string job = printed(doc, params);
    EXPECT_EQ(occurrences(job, "/Rhomboid /Function findRes"), 1u);
    // The device's function must be set before the job so that the job finds it. Nine characters
    // cover both numbers: 0.375, a line end and 0.5, or 0.75 and 0.5 with a line end each.
    EXPECT_EQ(ghostscript("{2 div} settransfer\n" + job).messages.substr(0, 9),
              combined ? "0.375\n0.5" : "0.75\n0.5\n");
  }
}

TEST(HostColorConversion, SendsEveryMarkInTheInksOfTheProfile) {
  // Both ends of the function are red, so the shading has one color throughout and can be checked
  // like the other marks.
  const std::string red =
      "/ColorSpace/DeviceRGB/Function<</FunctionType 2/Domain[0 1]/N 1/C0[1 0 0]/C1[1 0 0]>>";
  const std::string marks =
      "1 0 0 rg 0 0 20 20 re f q 20 0 0 20 20 0 cm BI /W 1/H 1/BPC 8/CS/RGB/F/AHx ID FF0000> EI Q "
      "q 40 0 20 20 re W n /S sh Q q 20 0 0 20 60 0 cm BI /W 1/H 1/BPC 8/CS[/I/RGB 0<FF0000>]/F/AHx ID 00> "
      "EI Q";
  const TestDoc doc(pagesWith({marks}, "/Shading<</S<</ShadingType 2/Coords[0 0 99 0]" + red + ">>>>"));
  for (const int level : {2, 3}) {
    PrintParamsRec params = paramsFor(level);
    params.useColorMgmtMethod = true;
    std::strcpy(params.colorMgmtMethod, "U.S. Web Coated (SWOP) v2");
    const std::string job = printed(doc, params);
    EXPECT_EQ(occurrences(pagesOf(job), "DeviceRGB") + occurrences(job, "CIEBased"), 0u);
    const auto plates = ghostscriptPlates(job);
    // One point in each mark: a path, an image, a shading and an indexed image. Red has to arrive
    // as full magenta and yellow in all four.
    for (const int x : {10, 30, 50, 70}) EXPECT_EQ(inksAt(plates, x, 10), (std::vector{0, 4, 4, 0})) << x;
  }
}

TEST(ProofProfile, IsTheSpaceOfEveryColorAndMustBeInstalled) {
  const TestDoc doc(pagesWith({"0 0 1 rg 0 0 50 50 re f"}));
  PrintParamsRec params = paramsFor(3);
  params.useProofProfile = params.proofAbsoluteIntent = true;
  std::strcpy(params.proofProfile, "U.S. Web Coated (SWOP) v2");
  const std::string job = printed(doc, params);
  EXPECT_EQ(occurrences(job, "/CIEBasedDEFG"), 1u);
  EXPECT_GE(occurrences(job, "/AbsoluteColorimetric ri"), 1u);
  const std::array<int, 3> blue = ghostscript(job).pages.at(0).at(10, 10);
  // Blue must still dominate, but duller than on a screen: a value of 220 or more would mean that
  // the profile was not applied.
  EXPECT_TRUE(blue[2] > blue[0] + 50 && blue[2] < 220) << "no press has that blue: " << blue[2];

  std::strcpy(params.proofProfile, "No such press");
  EXPECT_RAISE(err::badParameter, printed(doc, params));
}

TEST(FlattenedPages, KeepWhatOtherProgramsLookFor) {
  const std::string opi = "/OPI<</1.3<</F(a.tif)/Size[8 9]/Position[0 0 0 1 1 1 1 0]>>>>";
  const TestDoc doc(
      pagesWith({"/A Do /P Do q 1 0 0 1 50 0 cm /A Do Q /H gs 50 0 10 10 re f"},
                halfOpaque + "/XObject<</A 3 0 R/P 4 0 R>>",
                {{3, pdfStream("/Subtype/Form/BBox[0 0 40 40]" + opi, "0 0 9 9 re f 30 30 9 9 re f")},
                 {4, pdfStream("/Subtype/PS", "(code )print")},
                 {5, pdfStream("/Subtype/Form/BBox[0 0 1 1]", "0 0 1 1 re f")}},
                "/Annots[<</Subtype/TrapNet/Rect[0 80 9 89]/AP<</N 5 0 R>>>>]"));
  // A is used twice. The first use keeps its OPI comments for a server, while the second lies
  // under the half opaque square and becomes part of the flattened picture. The messages show that
  // the PostScript XObject runs first and that the trap network is bracketed by the two procedures
  // defined ahead of the job.
  TestJob job(doc);
  job.params.emitPSXObjects = true;
  job.params.annotFlagMode |= kPDPrintTrapNetworks;
  const Printout printout =
      ghostscript("/BeginTrapNetwork {(begin )print} def /EndTrapNetwork {(end )print} def\n" + job.run());
  EXPECT_EQ(printout.messages, "code begin end stacks 0 3\n");
  /* The proxy that lies under the transparent mark cannot be replaced. */
  EXPECT_EQ(occurrences(job.text, "%ALDImageFileName: a.tif"), 1u);
  EXPECT_EQ(printout.pages.at(0).at(5, 5)[0], 0);

  TestJob declined(doc);
  // With a client procedure that returns true, the first proxy is not painted, so 5, 5 stays
  // white. The second is painted all the same: its square from 30 to 39, moved by 50, covers 85,
  // 35.
  declined.client.opiProc = [](const PDOPIInfo*, BXStm, void*) -> BXBool { return true; };
  const Picture page = ghostscript(declined.run()).pages.at(0);
  EXPECT_EQ(page.at(5, 5)[0], 255);
  EXPECT_EQ(page.at(85, 35)[0], 0);
}

TEST(TrappingHints, AreRunByADeviceThatTrapsAndLeaveThePageAlone) {
  const std::string image = "BI /W 1/H 1/BPC 8/CS/RGB/F/AHx ID 00FF00> EI";
  const TestDoc doc(pagesWith(
      {"/Pattern cs /P scn 0 0 20 20 re f 60 60 20 20 re f q 9 0 0 9 0 0 cm " + image +
       " Q /H gs 1 g 0 0 30 30 re f"},
      halfOpaque + "/Pattern<</P 3 0 R>>",
      {{3,
        pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 20 20]/XStep 20/YStep 20/Resources<<>>",
                  "20 0 0 20 0 0 cm " + image)}}));
  PrintParamsRec params = paramsFor(3);
  params.trappingHints = true;
  // Stands in for a device that traps. The opening procedure drops its five operands, sends the
  // marks of the hints to a null device and answers true; the closing one restores the real
  // device. The picture therefore has to equal the drawn page although the hints are run.
  const std::string device =
      "/Trapping << /begintransparencyimagehints {pop 4 {pop} repeat (hints )print gsave nulldevice true} "
      "bind\n"
      "/endtransparencyimagehints {grestore (picture )print} /endtransparencyimage {(end )print} >>\n"
      "/ProcSet defineresource pop\n";
  const std::string job = printed(doc, params);
  EXPECT_EQ(occurrences(pagesOf(job), "ZKTXPHintsProxyImage"), 1u);
  const Printout printout = ghostscript(device + job);
  EXPECT_EQ(printout.messages, "hints picture end stacks 0 3\n");
  EXPECT_LT(difference(printout.pages.at(0), drawn(doc)), 0.005);
}

TEST(InkLists, GetTheInksOfAShadingBelowLevel3) {
  const TestDoc doc(
      pagesWith({"/S sh"},
                "/Shading<</S<</ShadingType 1/Matrix[99 0 0 99 0 0]/Function 3 0 R"
                "/ColorSpace[/DeviceN[/Cyan/Gold]/DeviceCMYK 4 0 R]>>>>",
                {{3, pdfStream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1]", "{}")},
                 {4, pdfStream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]", "{0 exch 0}")}}));
  TestJob job(doc, 2);
  job.separate({"Cyan", "Magenta", "Yellow", "Black", "Gold"});
  job.params.plateSetupByClient = true;
  // Makes the device set up a plate for Gold, and has to precede the job.
  const auto plates = ghostscriptPlates("<</SeparationColorNames[/Gold]>> setpagedevice\n" + job.run());
  // The first function passes its inputs on, so x / 99 is the amount of cyan and y / 99 that of
  // Gold. At 50, 75 this is about half cyan, 2 quarters, and .76 of Gold, a plate value near 62.
  // Yellow stays 0 although the tint transform would turn Gold into yellow, so the ink itself was
  // used.
  EXPECT_EQ(inksAt(plates, 50, 75), (std::vector{2, 0, 0, 0}));
  EXPECT_NEAR(plates.at("Gold").at(50, 75)[0], 64, 8);
}

}  // namespace
}  // namespace tovk
