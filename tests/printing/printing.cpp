/*
 * Checks printing by comparison: small PDF files are assembled from strings, printed to
 * PostScript, rendered by Ghostscript and compared with the library's own drawing of the same
 * pages. A job comes from the whole-document call, from TestJob, which drives the page printing
 * call with its own client record, or from jobWriting, which lets a test write to the port
 * directly. Ghostscript's output and the library's drawing both become Pictures with three bytes
 * per pixel and the top row first, which is what lets one comparison serve for all of them.
 */
#include "printing.h"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "filters/filters.h"
#include "printing/fonts/download_context.h"
#include "printing/port/print_port.h"
#include "support/streams/kinds.h"
#include "tovk/pd/drawing.h"

namespace tovk {
namespace {

namespace fs = std::filesystem;

// A file that cannot be opened gives an empty string, the same as an empty file.
std::string contentsOf(const fs::path& path) {
  std::ostringstream text;
  text << std::ifstream(path, std::ios::binary).rdbuf();
  return text.str();
}

/* Runs Ghostscript on a job in a temporary folder, which exists until this object is destroyed. */
struct GhostscriptRun {
  GhostscriptRun(const std::string& job, const std::string& options) {
    // mkdtemp overwrites the X's in place, so it needs a buffer that may be changed.
    std::string name = (fs::temp_directory_path() / "printout-XXXXXX").string();
    folder = mkdtemp(name.data());
    // The temporary stream closes at the end of this statement, so the job is complete on disk
    // before Ghostscript starts.
    std::ofstream(folder / "job.ps", std::ios::binary) << job;
    // After the job, the -c part prints the depth of the operand and dictionary stacks. "stacks 0
    // 3" means that no operand was left behind and only the three permanent dictionaries remain,
    // so a job with an unmatched begin fails even if it exits normally.
    const std::string command =
        "cd " + folder.string() + " && gs -q -dSAFER -dBATCH -dNOPAUSE -r72 " + options +
        " job.ps -c '(stacks ) print count =only ( ) print countdictstack =' >said 2>&1";
    const int status = std::system(command.c_str());
    messages = contentsOf(folder / "said");
    ok = status == 0 && messages.find("stacks 0 3\n") != std::string::npos;
  }
  ~GhostscriptRun() { fs::remove_all(folder); }

  fs::path folder;
  std::string messages;
  bool ok;
};

// Ghostscript puts all pages into one file, each picture starting right after the pixels of the
// one before. The loop's getline takes the format line; at the end of the file it fails and ends
// the loop.
std::vector<Picture> readPixmaps(const std::string& bytes) {
  std::vector<Picture> pictures;
  std::istringstream in(bytes);
  for (std::string line; std::getline(in, line);) {
    Picture& picture = pictures.emplace_back();
    while (in.peek() == '#') std::getline(in, line);
    in >> picture.width >> picture.height >> line;
    // Exactly one whitespace byte separates the header from the pixels. Skipping more could
    // swallow pixels that look like spaces.
    in.get();
    picture.pixels.resize(size_t{3} * picture.width * picture.height);
    in.read(reinterpret_cast<char*>(picture.pixels.data()), std::ssize(picture.pixels));
  }
  return pictures;
}

/* Reads an uncompressed gray TIFF file with a single strip, whose samples are at the end of the file. */
Picture readPlate(const std::string& bytes, int width, int height) {
  // Each gray sample is repeated three times so that a plate can be used like any RGB picture. For
  // 100 by 100, the last 10000 bytes are taken.
  Picture picture{width, height};
  for (const char sample : bytes.substr(bytes.size() - static_cast<size_t>(width * height)))
    picture.pixels.insert(picture.pixels.end(), 3, static_cast<uint8_t>(sample));
  return picture;
}

/* Smoothing mixes neighbors, so any color between them will do. */
bool isFoundNear(const Picture& picture, int x, int y, const std::array<int, 3>& color, int slack) {
  // Each channel is tested by itself against the range in the 3 by 3 block around the pixel, cut
  // off at the edges. If red is 255 throughout the block and slack is 2, a red of 253 passes and
  // 252 does not.
  for (size_t c = 0; c < 3; ++c) {
    int low = 255, high = 0;
    for (int v = std::max(y - 1, 0); v <= std::min(y + 1, picture.height - 1); ++v)
      for (int u = std::max(x - 1, 0); u <= std::min(x + 1, picture.width - 1); ++u) {
        low = std::min(low, picture.at(u, v)[c]);
        high = std::max(high, picture.at(u, v)[c]);
      }
    if (color[c] < low - slack || color[c] > high + slack) return false;
  }
  return true;
}

// The end marker stays, but the begin marker goes, so each search finds the next procset and the
// loop ends. Without an end marker, everything from the start is erased.
std::string withoutProcsets(std::string job) {
  for (size_t start; (start = job.find("%%BeginResource: procset")) != std::string::npos;)
    job.erase(start, job.find("%%EndResource", start) - start);
  return job;
}

}  // namespace

// Length counts only the data, not the line break before endstream.
std::string pdfStream(const std::string& entries, const std::string& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + data + "\nendstream";
}

std::string encoded(const std::string& data, const std::function<IOStm(IOStm)>& encoder) {
  Vector<uint8_t> bytes;
  const IOStm stream = encoder(BXVectorWriteStmNew(bytes));
  stream->Write(data.data(), data.size());
  stream->Finish();
  return {bytes.begin(), bytes.end()};
}

std::string deflated(const std::string& data) {
  return encoded(data, [](IOStm to) { return FlateEncodeFilterNew(to, true, {.effort = 1}); });
}

// Pages take the even numbers from 100 and their contents the odd ones: two contents give pages
// 100 and 102. A caller may supply its own catalog as object 1, but object 2 and the page numbers
// are overwritten.
Objects pagesWith(const std::vector<std::string>& contents, const std::string& resources, Objects objects,
                  const std::string& entries) {
  std::string kids;
  int number = 100;
  for (const std::string& content : contents) {
    kids += std::to_string(number) + " 0 R ";
    objects[number] = "<</Type/Page/Parent 2 0 R/Contents " + std::to_string(number + 1) +
                      " 0 R/Resources<<" + resources + ">>" + entries + ">>";
    objects[number + 1] = pdfStream("", content);
    number += 2;
  }
  objects.try_emplace(1, "<</Type/Catalog/Pages 2 0 R>>");
  objects[2] = "<</Type/Pages/MediaBox[0 0 100 100]/Kids[" + kids + "]/Count " +
               std::to_string(contents.size()) + ">>";
  return objects;
}

PrintParamsRec paramsFor(int level, bool binary) {
  PrintParamsRec params = PRINT_PARAMS_DEFAULTS;
  params.psLevel = level;
  params.binaryOK = binary;
  params.setPageSize = true;
  params.autoRotate = false;
  params.annotMode = kPDPrintAllAnnots;
  params.fontPolicyBase13 = kPDSendInSetup;
  params.colorMgmtValue = atoms::DeviceRGB;
  return params;
}

std::string printed(PDDoc doc, PrintParamsRec params) {
  Vector<uint8_t> job;
  const IOStm stream = BXVectorWriteStmNew(job);
  TOVKPrintParamsRec print = {
      .size = sizeof print, .printToFile = 1, .params = &params, .outStream = stream.get()};
  print.pageWidth = print.pageHeight = 100; /* LanguageLevel 1 cannot ask for a medium */
  raiseIf(TOVKPrintDoc(doc, &print));
  return {job.begin(), job.end()};
}

// The client keeps the addresses of params and of this object, so both must stay in place while it
// is in use. The text receives every byte, a plate only those written while its stream is set.
TestJob::TestJob(PDDoc doc, int level) : params(paramsFor(level)) {
  client = {.size = sizeof client, .doc = doc, .params = &params};
  client.clientData = this;
  client.writeProc = [](const char* bytes, int32_t count, PrintClientRec* client) {
    of(client).text.append(bytes, static_cast<size_t>(count));
    for (const PrintPlateRec& plate : of(client).plates)
      if (plate.stream) plate.stream->Write(bytes, static_cast<size_t>(count));
    return count;
  };
}

void TestJob::separate(const std::vector<const char*>& inks) {
  const std::vector<std::string> process = {"Cyan", "Magenta", "Yellow", "Black"};
  for (const char* ink : inks) {
    // Yellow gives 2; an ink that is not a process color gives the end position, 4, and so becomes
    // -1.
    const auto index = std::find(process.begin(), process.end(), ink) - process.begin();
    plates.push_back({BXAtomFromString(ink), static_cast<int8_t>(index < 4 ? index : -1), kPDPlatePrints,
                      nullptr, -1, -1});
  }
  // Taken only after the last push_back, since a growing vector moves its elements.
  plateList = {static_cast<int32_t>(plates.size()), false, plates.data()};
  client.plateList = &plateList;
  params.colorMgmtValue = atoms::DeviceCMYK;
}

const std::string& TestJob::run() {
  // Sized in advance, because the streams write into these elements. If the client sets up the
  // plates itself, no streams are made and each plate text comes out empty.
  std::vector<Vector<uint8_t>> bytes(plates.size());
  std::vector<IOStm> streams;
  for (size_t i = 0; i < plates.size() && !params.plateSetupByClient; ++i)
    plates[i].stream = streams.emplace_back(BXVectorWriteStmNew(bytes[i])).get();
  const LibraryFontProcs fontProcs(client);
  PDDocPrintPages(&client);
  streams.clear();
  for (const Vector<uint8_t>& plate : bytes) plateTexts.emplace_back(plate.begin(), plate.end());
  return text;
}

std::string jobWriting(int level, bool binary, const std::function<void(PDPSPrintPortImpl&)>& write) {
  const TestDoc doc(pagesWith({""}));
  TestJob test(doc, level);
  test.params.binaryOK = binary;
  PrintJob job(&test.client);
  job.port = NewPDPSPrintPort(job);
  // The procsets come first, as the next line already uses their dictionaries. Its two begins are
  // matched by the two ends after the page.
  PSEmitProcsets(job);
  job.out.print("PDFVars begin PDF begin PDFVars/DocInitAll get exec PDFVars/InitAll get exec\n");
  job.port->writePage([&] { write(*job.port); });
  job.out.print("\nPDFVars/TermAll get exec end end showpage\n");
  // Pushes buffered output through the write callback, which is what fills the text.
  job.stream->Flush();
  return test.text;
}

// Here y counts from the bottom while rows are stored from the top: in a 100 by 100 picture, (0,
// 0) is at byte 29700.
std::array<int, 3> Picture::at(int x, int y) const {
  const uint8_t* pixel = &pixels.at(size_t{3} * ((height - 1 - y) * width + x));
  return {pixel[0], pixel[1], pixel[2]};
}

Printout ghostscript(const std::string& job, const std::string& options) {
  const GhostscriptRun run(job,
                           "-sDEVICE=ppmraw -dDEVICEWIDTHPOINTS=100 -dDEVICEHEIGHTPOINTS=100 -dUseFastColor "
                           "-dGraphicsAlphaBits=1 -dTextAlphaBits=4 -sOutputFile=pages " +
                               options);
  return {run.ok, run.messages, readPixmaps(contentsOf(run.folder / "pages"))};
}

std::map<std::string, Picture> ghostscriptPlates(const std::string& job) {
  // readPlate relies on the lack of compression and on the single strip. No page size is given, so
  // the job must set 100 by 100 itself.
  const GhostscriptRun run(job,
                           "-sDEVICE=tiffsep -sCompression=none -dMaxStripSize=0 -sOutputFile=plate.tif");
  EXPECT_TRUE(run.ok) << run.messages;
  std::map<std::string, Picture> plates;
  for (const fs::directory_entry& file : fs::directory_iterator(run.folder)) {
    const std::string name = file.path().filename().string();
    // Only separations have a parenthesis in their names: "plate(Cyan).tif" gives "Cyan". The job,
    // the messages and the composite are passed over.
    if (const size_t open = name.find('('); open != std::string::npos)
      plates[name.substr(open + 1, name.rfind(')') - open - 1)] = readPlate(contentsOf(file), 100, 100);
  }
  return plates;
}

Picture drawn(PDDoc doc, int number, uint32_t flags) {
  const AcquiredPDPage page(doc, number);
  BXFixed width, height;
  PDPageGetSize(page, &width, &height);
  // Sizes are 16.16 fixed point, so 100 points, stored as 6553600, become 100 pixels.
  Picture picture{width >> 16, height >> 16};
  picture.pixels.assign(size_t{3} * picture.width * picture.height, 255);
  PDPixelBuffer buffer = {sizeof buffer,  picture.pixels.data(),     picture.width,
                          picture.height, size_t{3} * picture.width, kPDPixelsRGB};
  BXFixedMatrix matrix;
  PDPageGetFlippedMatrix(page, &matrix);
  PDPrefSetAntialiasLevel(kPDAntialiasAll);
  PDPageDrawContentsToWindowEx(page, &buffer, nullptr, false, &matrix, flags, nullptr, nullptr, nullptr);
  return picture;
}

// Returns the share of pixels that neither picture's smoothing explains, or 1 if the sizes differ.
// Both directions are needed: if only a has a thin black line on white, b's white is found near it
// in a, but a's black is not found in b. 50 such pixels in 100 by 100 give 0.005.
double difference(const Picture& a, const Picture& b, int slack) {
  if (a.width != b.width || a.height != b.height) return 1;
  int strangers = 0;
  for (int y = 0; y < a.height; ++y)
    for (int x = 0; x < a.width; ++x)
      strangers += a.at(x, y) != b.at(x, y) &&
                   !(isFoundNear(a, x, y, b.at(x, y), slack) && isFoundNear(b, x, y, a.at(x, y), slack));
  return static_cast<double>(strangers) / (a.width * a.height);
}

void expectPrintsAsDrawn(PDDoc doc, const std::vector<int>& levels, double tolerance) {
  for (const int level : levels)
    for (const bool binary : {false, true}) {
      SCOPED_TRACE("level " + std::to_string(level) + (binary ? ", binary" : ", 7-bit"));
      const std::string job = printed(doc, paramsFor(level, binary));
      EXPECT_TRUE(binary ||
                  std::all_of(job.begin(), job.end(), [](char byte) { return (byte & 0x80) == 0; }));
      // LanguageLevel 1 has neither dictionary brackets nor ASCII85 strings. Brackets inside
      // procsets are not counted.
      EXPECT_TRUE(level > 1 || occurrences(withoutProcsets(job), "<<") + occurrences(job, "<~") == 0);
      const Printout printout = ghostscript(job);
      ASSERT_TRUE(printout.ok) << printout.messages;
      // Checked before the loop, which draws one page for each printed one and would not notice
      // missing pages.
      ASSERT_EQ(std::ssize(printout.pages), PDDocGetNumPages(doc));
      for (size_t page = 0; page < printout.pages.size(); ++page)
        EXPECT_LE(difference(printout.pages[page], drawn(doc, static_cast<int>(page))), tolerance)
            << "page " << page;
    }
}

// Counts without overlap, so "<<<" holds "<<" once. The part must not be empty, or the search
// would never advance.
size_t occurrences(const std::string& text, const std::string& part) {
  size_t count = 0;
  for (size_t at = 0; (at = text.find(part, at)) != std::string::npos; at += part.size()) ++count;
  return count;
}

}  // namespace tovk
