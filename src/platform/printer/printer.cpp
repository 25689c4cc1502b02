/*
 * Builds a document in a spool, page by page, and delivers it to a connection or a file at the
 * end. Printer::open settles the capabilities and the paper; startDoc must then create the spool
 * before anything is written. From there on, raster_ decides between PWG raster and PostScript.
 * Pages of marks are recorded by port_ between startPage and endPage, which rasterizes them at
 * once. Both endDoc and abortDoc clear the state of the document but keep the settings and the
 * paper.
 */
#include "platform/printer/printer.h"

#include "support/files/new_file.h"
#include "support/streams/tokens.h"

namespace tovk::printer {
namespace {

using graphics::Matrix;

class PlainPrinterPort final : public graphics::DisplayListPort {
 public:
  Type GetPortType() const override { return plainPrinter; }
};

constexpr double pointsPerTenthOfMillimeter = 72.0 / 254;

/* Maps the coordinates of a landscape page to those of its portrait sheet. Both have their origin at the
 * top left. */
Matrix landscapeToSheet(const Paper& sheet) { return {0, -1, 1, 0, 0, sheet.height}; }

// A sheet of 612 by 792 becomes 792 by 612. The landscape origin lies at (0, 792) of the sheet,
// its bottom left corner.
Paper inLandscape(const Paper& sheet) {
  return {sheet.height, sheet.width, landscapeToSheet(sheet).inverse()->map(sheet.printable)};
}

/* Makes an untrusted title safe for a PostScript comment: truncates it, and replaces line ends and other
 * unprintable bytes. */
std::string asCommentText(std::string_view title) {
  constexpr size_t longest = 200;
  std::string text(title.substr(0, longest));
  std::ranges::replace_if(text, [](char c) { return c < ' ' || c > '~'; }, '?');
  return text;
}

}  // namespace

std::unique_ptr<Printer> Printer::open(const char* name, const char* outputFile,
                                       const PrinterSettings* settings) {
  std::unique_ptr<Printer> printer(new Printer);
  if (settings) printer->settings_ = *settings;
  const PrinterSettings& wanted = printer->settings_;
  Capabilities& capabilities = printer->capabilities_;
  if (outputFile) printer->outputFile_ = outputFile;
  // Without a connection, the capabilities keep their defaults except for a paper size in the
  // settings: a width of 2100 gives 595.28 points.
  if (name || !outputFile) {
    capabilities = printer->connection_.emplace(name).capabilities(wanted);
  } else if (wanted.paperWidth > 0 && wanted.paperLength > 0) {
    capabilities.paper = Paper::borderless(wanted.paperWidth * pointsPerTenthOfMillimeter,
                                           wanted.paperLength * pointsPerTenthOfMillimeter);
  }
  if (wanted.monochrome) capabilities.bitsPerPixel = std::min(capabilities.bitsPerPixel, 8);
  // Must precede the rotation below, as sheet_ stays in portrait orientation.
  printer->sheet_ = capabilities.paper;
  printer->choosesPaper_ = wanted.paperWidth > 0 && wanted.paperLength > 0;
  if (wanted.landscape) capabilities.paper = inLandscape(printer->sheet_);
  return printer;
}

void Printer::startDoc(const char* title, Pages pages, bool keepsOrder) {
  title_ = title && *title ? title : "Document";
  pages_ = pages;
  spool_.emplace();
  // Pages that arrive as PostScript are spooled as such, even if the printer takes raster.
  if (pages == Pages::asMarks && capabilities_.raster) {
    raster_.emplace(spool_->Target());
    return;
  }
  StmPrintf(spooled(),
            "%%!PS-Adobe-3.0\n%%%%Title: %s\n%%%%Pages: (atend)\n%s%%%%EndComments\n%%%%BeginProlog\n",
            asCommentText(title_).c_str(), keepsOrder ? "%%PageOrder: Special\n" : "");
}

void Printer::setPaper(double width, double height) {
  choosesPaper_ = true;
  settings_.landscape = false; /* the size tells how the sheet lies */
  sheet_ = capabilities_.paper = Paper::borderless(width, height);
}

void Printer::writeHeader(std::string_view bytes) { spooled().Write(bytes.data(), bytes.size()); }

void Printer::write(std::string_view bytes) {
  if (inPage_)
    spooled().Write(bytes.data(), bytes.size());
  else
    betweenPages_ += bytes;
}

/* Starts a page and requests its size, unless the printer has it already: setpagedevice starts a new sheet,
 * and so would leave all back sides empty. Printers match sizes within 5 points. LanguageLevel 1 has neither
 * `<<` nor setpagedevice, and a printer may refuse the size, so the request uses `dict` and runs under
 * `stopped`. */
void Printer::beginPostScriptPage() {
  // The prolog stays open until the first page, so that writeHeader can still add to it.
  if (pageCount_ == 1) StmWriteCString(spooled(), "\n%%EndProlog\n");
  StmPrintf(spooled(), "%%%%Page: %d %d\n", pageCount_, pageCount_);
  // Leaves the wanted size as an array, then its width and height, then those of the current page
  // device.
  StmPrintf(spooled(), "mark { [%F %F] dup aload pop currentpagedevice /PageSize get aload pop\n",
            sheet_.width, sheet_.height);
  // Adds up the differences of height and width: 612 by 792 against 595 by 842 gives 67, so the
  // size is requested. Whatever remains on the stack, including the result of `stopped`, goes with
  // cleartomark.
  StmWriteCString(spooled(),
                  "3 -1 roll sub abs 3 1 roll sub abs add 5 gt\n"
                  "{ 1 dict dup /PageSize 4 -1 roll put setpagedevice } if } stopped cleartomark\n");
  // Relies on inPage_ being set already; otherwise write() would put the bytes back into
  // betweenPages_.
  write(std::exchange(betweenPages_, {}));
  if (pages_ == Pages::asPostScript && settings_.landscape)
    StmPrintf(spooled(), "\n%F 0 translate 90 rotate\n", sheet_.width);
}

void Printer::startPage() {
  ++pageCount_;
  inPage_ = true;
  // Only the first page can set paper_. Once a page differs it stays empty for the rest of the
  // document, even if the first size returns.
  if (pageCount_ == 1 && choosesPaper_)
    paper_ = sheet_;
  else if (paper_ && (paper_->width != sheet_.width || paper_->height != sheet_.height))
    paper_.reset();
  if (!raster_) beginPostScriptPage();
  if (pages_ == Pages::asMarks) port_ = TAVMake<PlainPrinterPort>();
}

RasterSheet Printer::recordedSheet() const {
  const double x = capabilities_.xDPI / 72.0, y = capabilities_.yDPI / 72.0;
  const graphics::Rect& printable = capabilities_.paper.printable;
  // Leads from the port's pixels to points on the page. The corner is rounded to whole pixels so
  // that both grids coincide: 18.1 points at 300 dpi are 75.4 pixels, which become 75, or 18
  // points.
  Matrix toSheet = {1 / x, 0, 0, 1 / y, std::round(printable.x0 * x) / x, std::round(printable.y0 * y) / y};
  if (settings_.landscape) toSheet = toSheet * landscapeToSheet(sheet_);
  const bool isBack = capabilities_.twoSided() && pageCount_ % 2 == 0;
  // The result refers to port_ and to strings in capabilities_, so it must be used before either
  // changes.
  return {sheet_,
          capabilities_.xDPI,
          capabilities_.yDPI,
          capabilities_.bitsPerPixel,
          *port_,
          toSheet * Matrix{x, 0, 0, y, 0, 0},
          capabilities_.sides.c_str(),
          isBack ? capabilities_.sheetBack.c_str() : "normal"};
}

bool Printer::endPage() {
  inPage_ = false;
  // Runs after the page has been rasterized, and also when that raises.
  const auto dropMarks = onExit([&] { port_ = {}; });
  if (raster_) return raster_->write(recordedSheet());
  // A null port_ means that the page came as PostScript and is in the spool already.
  const bool isWhole = !port_ || writePostScriptImage(spooled(), recordedSheet());
  StmWriteCString(spooled(), "\nshowpage\n");
  return isWhole;
}

void Printer::writeOutputFile(BXStmRec& document) const {
  const PathName path(BXPathFromPlatformPath(outputFile_.c_str()), nullptr, false, true);
  requireWritable(path);
  NewFile file(path);
  const IOStm target = BXFileWriteStmNew(file.Get());
  IOStmCopyBytes(toTheEnd, document, target.get());
  target->Finish();
  // Comes last, so a copy that raises never gets here.
  file.TakePlace();
}

void Printer::endDoc(const std::function<bool()>& isCanceled) {
  // Clears the document on every way out, even if sending raises, so that startDoc can follow.
  const auto dropSpool = onExit([&] { abortDoc(); });
  if (pageCount_ == 0) return;
  if (!raster_) {
    StmWriteCString(spooled(), "%%Trailer\n");
    // writeHeader goes straight to the spool, whereas write() would only append to betweenPages_
    // outside a page.
    writeHeader(betweenPages_);
    StmPrintf(spooled(), "\n%%%%Pages: %d\n%%%%EOF\n", pageCount_);
  }
  const IOStm document = spool_->Read();
  // Without an output file, Printer::open has always made a connection.
  if (outputFile_.empty())
    connection_->send({title_, paper_, settings_.monochrome}, raster_ ? rasterType : postScriptType,
                      *document, isCanceled);
  else
    writeOutputFile(*document);
}

void Printer::abortDoc() {
  port_ = {};
  // The raster writer writes into the spool, so it is closed first.
  raster_.reset();
  spool_.reset();
  betweenPages_.clear();
  pageCount_ = 0;
  inPage_ = false;
}

}  // namespace tovk::printer
