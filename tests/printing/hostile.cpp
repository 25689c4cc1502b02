/* Files that try to run PostScript of their own, one for each way by which their bytes reach the job,
 * and files with numbers that could stop a printer. */
#include <sys/resource.h>

#include <ctime>

#include "filters/filters.h"
#include "filters/image_filters.h"
#include "graphics/error_codes.h"
#include "printing.h"
#include "raises.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

using namespace std::string_literals;

const std::string code = "\n(RAN) =\n";
/* Tries to end any data block, string, procedure or array that it is placed in, and then to run `code`. */
const std::string breakOut =
    "\n%%EndOfPassThruData\n%%EndData\n%%EndBinary\n~>\n>)}]" + code + "%%Evil\n\x1B%-12345X";
const std::string evilName = "a#0A#29#7D#28RAN#29#20=#0A#25#25Evil#0A";
const std::string evilString = "(a\\n\\)}\\(RAN\\) =\\n%%Evil\\n)";

std::string repeated(const std::string& text, size_t size) {
  std::string all;
  while (all.size() < size) all += text;
  return all.substr(0, size);
}

std::string imageObject(const std::string& entries, const std::string& data) {
  return pdfStream("/Subtype/Image/Width 80/Height 80/BitsPerComponent 8/ColorSpace/DeviceGray" + entries,
                   data);
}

/* An image whose filter ends long before its stream does. */
std::string withCodeBehind(const std::string& filters, const std::string& data) {
  return imageObject("/Filter" + filters, data + std::string(9000, ' ') + breakOut);
}

struct Attack {
  const char* way;
  std::string content, resources;
  Objects objects;
  std::string catalog = "";
};

std::vector<Attack> attacksByData() {
  const std::string gray(6400, 'a');
  const std::string flate = deflated(gray);
  DCTParams jpeg;
  jpeg.width = jpeg.height = 80;
  jpeg.components = 1;
  const std::string images[] = {
      withCodeBehind("/DCTDecode",
                     encoded(gray, [&](IOStm to) { return DCTEncodeFilterNew(to, true, jpeg); })),
      withCodeBehind("/FlateDecode", flate),
      withCodeBehind("[/RunLengthDecode/FlateDecode]", static_cast<char>(flate.size() - 1) + flate + "\x80"),
      withCodeBehind("[/ASCIIHexDecode/FlateDecode]",
                     encoded(flate, [](IOStm to) { return ASCIIHexEncodeFilterNew(to, true); })),
      withCodeBehind("/CCITTFaxDecode/DecodeParms<</K -1/Columns 640/X" + evilString + ">>", "\0\x10\x01"s),
      imageObject("/F(x\\) pop \\(RAN\\) = \\(y)/FFilter/LZWDecode", ""),
      imageObject("/F(|echo RAN)", "")};
  std::vector<Attack> attacks;
  for (const std::string& each : images)
    attacks.push_back({"image data", "50 0 0 50 0 0 cm /I Do", "/XObject<</I 3 0 R>>", {{3, each}}});

  const std::string samples = repeated(breakOut, 70000);
  attacks.push_back(
      {"data in a body",
       "/Pattern cs /P scn 0 0 50 50 re f",
       "/Pattern<</P 3 0 R>>",
       {{3, pdfStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 50 50]/XStep 50/YStep 50/Resources<<"
                      "/XObject<</I 4 0 R>>/Shading<</M 6 0 R>>/ColorSpace<</N[/DeviceN[/A/None]/DeviceGray "
                      "5 0 R]>>>>",
                      "/N cs 1 1 sc 0 0 9 9 re f /M sh 9 0 0 9 0 0 cm /I Do")},
        {4, imageObject("", samples)},
        {5, pdfStream("/FunctionType 0/Domain[0 1 0 1]/Range[0 1]/Size[350 200]/BitsPerSample 8", samples)},
        {6, pdfStream("/ShadingType 5/VerticesPerRow 9/ColorSpace/DeviceGray/BitsPerCoordinate 8"
                      "/BitsPerComponent 8/Decode[0 9 0 9 0 1]",
                      samples.substr(0, 5000))}}});
  attacks.push_back({"thresholds",
                     "/H gs 0 0 9 9 re f",
                     "/ExtGState<</H<</HT 3 0 R>>>>",
                     {{3, pdfStream("/HalftoneType 6/Width 70/Height 70", samples)}}});
  return attacks;
}

Attack attackByCalculator(const std::string& program) {
  return {"calculator",
          "/S cs .5 sc 0 0 9 9 re f",
          "/ColorSpace<</S[/Separation/A/DeviceGray 3 0 R]>>",
          {{3, pdfStream("/FunctionType 4/Domain[0 1]/Range[0 1]", program)}}};
}

std::vector<Attack> attacksByText() {
  const std::string tint = "/DeviceGray<</FunctionType 2/Domain[0 1]/N 1>>";
  const std::string screen = "/HalftoneType 1/Frequency 60/Angle 0/SpotFunction/Round";
  const std::string opi = "/F" + evilString + "/Size[8 9]/CropRect[0 0 8 9]/Tags[1" + evilString + "]";
  const std::string paintImage = "50 0 0 50 0 0 cm /I Do";
  const std::string glyph = pdfStream("", "9 0 0 0 9 9 d1 0 0 9 9 re f");
  return {
      attackByCalculator("{%\f(RAN) =\n}"),
      attackByCalculator("{dup 0 gt {pop pop pop pop 1} {2 index} ifelse}"),
      {"ink names", "/S cs 1 sc 0 0 9 9 re f /N cs 1 sc 0 0 9 9 re f",
       "/ColorSpace<</S[/Separation/" + evilName + tint + "]/N[/DeviceN[/" + evilName + "]" + tint + "]>>"},
      {"a comment where a long string is broken", "/S cs 1 sc 0 0 9 9 re f",
       "/ColorSpace<</S[/Separation/" + repeated("#01", 180) + "#25#25Evil" + tint + "]>>"},
      {"halftone names", "/H gs 0 0 9 9 re f",
       "/ExtGState<</H<</HT<</HalftoneType 5/HalftoneName" + evilString + "/Default<<" + screen + ">>/" +
           evilName + "<<" + screen + ">>>>>>>>"},
      {"OPI 1.3",
       paintImage,
       "/XObject<</I 3 0 R>>",
       {{3, imageObject("/OPI<</1.3<<" + opi + "/Position[0 0 0 1 1 1 1 0]/ID" + evilString + "/Comments" +
                            evilString + "/Color[0 0 0 1" + evilString + "]>>>>",
                        std::string(6400, 'a'))}}},
      {"OPI 2.0",
       paintImage,
       "/XObject<</I 3 0 R>>",
       {{3, imageObject("/OPI<</2.0<<" + opi + "/MainImage" + evilString + "/Inks[/monochrome" + evilString +
                            "1]>>>>",
                        std::string(6400, 'a'))}}},
      {"page label", "", "", {}, "/PageLabels<</Nums[0<</P" + evilString + ">>]>>"},
      {"text in trapping hints",
       "BT /F 9 Tf 5 5 Td (\\n%%ZKTEndXPHints\\n\\)\\(RAN\\) = ) Tj ET /H gs 0 0 50 50 re f",
       "/ExtGState<</H<</ca .5>>>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"},
      {"glyph names",
       "BT /F 1 Tf 5 5 Td (abcd) Tj ET",
       "/Font<</F<</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar "
       "100"
       "/Widths[9 9 9 9]/Encoding<</Differences[97/end/def/bind/" +
           evilName +
           "]>>"
           "/CharProcs<</end 3 0 R/def 3 0 R/bind 3 0 R/" +
           evilName + " 3 0 R>>>>>>",
       {{3, glyph}}},
      {"PostScript XObject",
       "/P Do /H gs 0 0 9 9 re f",
       "/ExtGState<</H<</ca .5>>>>/XObject<</P 3 0 R>>",
       {{3, pdfStream("/Subtype/PS", code)}}},
  };
}

/* Spoolers read comments too, but skip the data whose length the job announces. */
bool hasEvilComment(std::string job) {
  for (size_t at = 0; (at = job.find("\n%%BeginData: ", at)) != std::string::npos;) {
    const size_t length = std::stoul(job.substr(at + 14, 20));
    at = job.find('\n', at + 1);
    if (job.compare(at - 13, 12, "Binary Bytes") == 0) job.erase(at + 1, length);
  }
  return occurrences(job, "\n%%Evil") + occurrences(job, "\r%%Evil") > 0;
}

void expectHarmless(const std::string& job) {
  EXPECT_FALSE(hasEvilComment(job));
  EXPECT_EQ(occurrences(job, "\x1B%-12345X"), 0u);
  const Printout printout = ghostscript(job);
  ASSERT_TRUE(printout.ok) << printout.messages;
  EXPECT_EQ(occurrences(printout.messages, "RAN"), 0u);
  EXPECT_EQ(printout.pages.at(0).at(90, 90)[0], 0);
}

void expectHarmless(const Attack& attack) {
  SCOPED_TRACE(attack.way + " "s + (attack.objects.empty() ? "" : attack.objects.at(3).substr(0, 130)));
  Objects objects = attack.objects;
  objects[1] = "<</Type/Catalog/Pages 2 0 R" + attack.catalog + ">>";
  const TestDoc doc(
      pagesWith({"q " + attack.content + " Q 0 g 80 80 20 20 re f"}, attack.resources, objects));
  for (const auto& [level, binary] : {std::pair{1, true}, {2, true}, {3, true}, {3, false}}) {
    PrintParamsRec params = paramsFor(level, binary);
    params.noCompression = level == 2; /* so that the hostile bytes appear unchanged in the job */
    params.emitHalftones = params.delimitPassThrough = params.trappingHints = params.externalData = true;
    expectHarmless(printed(doc, params));
  }
  TestJob plates(doc);
  plates.separate({"Black", "a\n)}(RAN) =\n%%Evil\n"});
  plates.params.emitHalftones = true;
  plates.run();
  expectHarmless(plates.plateTexts[0]);
}

TEST(HostilePrintFiles, RunNothingOfTheirData) {
  for (const Attack& attack : attacksByData()) expectHarmless(attack);
}

TEST(HostilePrintFiles, DoNotStopThePrinterWithAbsurdNumbers) {
  const std::string huge = "100000000000000000000.0";
  auto pattern = [](const std::string& box, const std::string& step) -> Attack {
    return {"pattern",
            "/Pattern cs /P scn 0 0 50 50 re f",
            "/Pattern<</P 3 0 R>>",
            {{3, pdfStream("/PatternType 1/PaintType 1/TilingType 1/Resources<<>>/BBox[0 0 " + box + " " +
                               box + "]/XStep " + step + "/YStep " + step,
                           "0 0 " + box + " " + box + " re f")}}};
  };
  auto tint = [](const std::string& function) -> Attack {
    return {"tint transform",
            "/C cs 0.7 sc 0 0 50 50 re f",
            "/ColorSpace<</C[/Separation/A/DeviceGray 3 0 R]>>",
            {{3, function}}};
  };
  auto shading = [](const std::string& matrix) -> Attack {
    return {"shading matrix", "/Pattern cs /P scn 0 0 50 50 re f",
            "/Pattern<</P<</PatternType 2/Matrix[" + matrix +
                "]/Shading<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 40 0]/Extend[true true]"
                "/Function<</FunctionType 2/Domain[0 1]/N 1>>>>>>>>"};
  };
  const std::string font = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const Attack attacks[] = {
      pattern("0.0000001", "0.0000001"),
      pattern("100000000", "10"),
      pattern("10", "0.01"),
      tint("<</FunctionType 2/Domain[2 9]/N 100000000>>"),
      tint(pdfStream("/FunctionType 4/Domain[0 1]/Range[0 1]", "{100000000 mul dup mul dup mul dup mul}")),
      tint(pdfStream("/FunctionType 4/Domain[0 1]/Range[0 1]",
                     "{9 mul dup mul dup mul dup mul dup mul dup mul dup mul}")),
      tint(pdfStream("/FunctionType 4/Domain[0 1]/Range[0 1]",
                     "{dup mul dup mul dup mul dup mul dup mul dup mul dup mul dup mul 1 exch div}")),
      {"white point", "/C cs 1 1 1 sc 0 0 50 50 re f",
       "/ColorSpace<</C[/Lab<</WhitePoint[.0000001 1 .0000001]/Range[-9 9 -9 9]>>]>>"},
      shading("1 0 0 1 " + huge + " 0"),
      shading("1 " + huge + " 0 1 0 0"),
      {"font size", "BT /F 100000000 Tf (Hi) Tj ET", font},
      {"glyph position", "BT /F 9 Tf 100000000 Tc (Hi) Tj ET", font},
      {"dashes", "[1 1] 0 d 9 9 m 50 60 l 9000000000 9 l s", ""},
      {"skewed pen", "[9 9] 0 d 1 0 " + huge + " 1 9 9 cm 20 w 0 0 50 50 re S", ""},
      {"path beyond the range of numbers", "9 9 m 50 60 l " + std::string(50, '9') + " 9 l b", ""},
      {"stitching",
       "/Pattern cs /P scn 0 0 50 50 re f",
       "/Pattern<</P<</PatternType 2/Shading<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 40 0]"
       "/Function<</FunctionType 3/Domain[0 1]/Bounds[.5]/Encode[0 1 0 -100000000]/Functions[3 0 R 3 0 "
       "R]>>>>>>>>",
       {{3, "<</FunctionType 2/Domain[0 1]/N 1>>"}}},
      {"mesh",
       "/Pattern cs /P scn 0 0 50 50 re f",
       "/Pattern<</P<</PatternType 2/Shading 3 0 R>>>>",
       {{3, pdfStream("/ShadingType 6/ColorSpace/DeviceGray/BitsPerCoordinate 8/BitsPerComponent "
                      "8/BitsPerFlag 8/Decode[0 " +
                          huge + " 0 99 0 1]/Filter/ASCIIHexDecode",
                      "00 0000 1050 00a0 00ff 50f0 a0ff ffff f0a0 ff50 ff00 a010 5000 004080ff>")}}},
      {"circles", "/S sh",
       "/Shading<</S<</ShadingType 3/ColorSpace/DeviceGray/Extend[true true]/Coords[0 0 1 " + huge + " 50 " +
           huge + "]/Function<</FunctionType 2/Domain[0 1]/N 1>>>>>>"}};
  for (const Attack& attack : attacks)
    for (const int level : {2, 3}) {
      const TestDoc doc(pagesWith({attack.content}, attack.resources, attack.objects));
      const Printout printout = ghostscript(printed(doc, paramsFor(level)));
      EXPECT_TRUE(printout.ok) << attack.way << " at level " << level << ": " << printout.messages;
    }
}

TEST(HostilePrintFiles, KeepTheVisiblePartOfPathsThatReachFarBeyondThePage) {
  for (const std::string content :
       {"10 10 m 20 60 l 3000000 1000000 l f", /* closed only by the fill */
        "8 w 10 10 m 3000000 1000000 l -900000 2000000 l 30 50 l S",
        "20 20 m 900000 100000 100000 900000 20 40 c f",
        "-900000 -900000 1800000 1800000 re 30 30 20 900000 re W* n 9 9 70 70 re f"}) {
    SCOPED_TRACE(content);
    expectPrintsAsDrawn(TestDoc(pagesWith({content})), {2});
  }
}

TEST(HostilePrintFiles, TakeLittleMemoryForTextThatRunsOffThePage) {
  const auto mostMemory = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
  };
  const TestDoc doc(pagesWith({"BT /F 30 Tf 5 40 Td (Hi" + std::string(400000, '@') + ") Tj ET"},
                              "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  const Picture expected = drawn(doc);
  const long before = mostMemory();
  const Printout printout = ghostscript(printed(doc, paramsFor(2)));
  EXPECT_LT(mostMemory() - before, 300) << "MB";
  EXPECT_LT(difference(printout.pages.at(0), expected), 0.005);
}

TEST(HostilePrintFiles, AreSampledCoarselyWhereAFunctionTakesLong) {
  const TestDoc doc(pagesWith(
      {"/S sh"},
      "/Shading<</S<</ShadingType 1/ColorSpace/DeviceRGB/Matrix[100 0 0 100 0 0]/Function 3 0 R>>>>",
      {{3, pdfStream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1]",
                     "{0 " + repeated("3 1 roll ", 20000 * 9) + "}")}}));
  const clock_t start = clock();
  const std::string job = printed(doc, paramsFor(3));
  EXPECT_LT((clock() - start) / CLOCKS_PER_SEC, 5);
  EXPECT_LT(difference(ghostscript(job).pages.at(0), drawn(doc)), 0.005);
}

TEST(HostilePrintFiles, EndNoJobByOnePageThatIsTooComplex) {
  const std::string shade = "/F Do ";
  const TestDoc doc(pagesWith(
      {"0 0 50 50 re f", "0 0 50 50 re f " + repeated(shade, 8000 * shade.size()), "0 0 50 50 re f"},
      "/XObject<</F 3 0 R>>",
      {{3, pdfStream("/Subtype/Form/BBox[0 0 100 100]/Resources<</Shading<</S 4 0 R>>>>", "/S sh")},
       {4,
        "<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 100 0]/Function<</FunctionType 2/Domain[0 1]/N "
        "1>>>>"}}));
  TestJob job(doc);
  EXPECT_RAISE(err::drawingFailed, job.run());
  const Printout printout = ghostscript(job.text);
  ASSERT_TRUE(printout.ok && printout.pages.size() == 3) << printout.messages;
  for (const Picture& page : printout.pages) EXPECT_LT(page.at(25, 25)[0], 99);
}

TEST(HostilePrintFiles, KeepTheMarksOfAPatternWithAnOversizedBox) {
  const std::string fill = "/Pattern cs /P scn 0 0 80 80 re f";
  const TestDoc doc(pagesWith({fill, fill}, "/Pattern<</P 3 0 R>>",
                              {{3, pdfStream("/PatternType 1/PaintType 1/TilingType "
                                             "1/Resources<<>>/BBox[-9000 -9000 9000 9000]/XStep 20/YStep 20",
                                             "0 0 10 10 re f")}}));
  expectPrintsAsDrawn(doc, {2});
}

TEST(HostilePrintFiles, RunNothingOfTheirNamesAndTexts) {
  for (const Attack& attack : attacksByText()) expectHarmless(attack);
}

}  // namespace
}  // namespace tovk
