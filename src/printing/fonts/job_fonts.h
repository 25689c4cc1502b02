/* The fonts of one job: which the printer has, and when the others are sent. The job calls this at each of
 * its stages. */
#pragma once

#include <array>
#include <memory>
#include <span>

#include "platform/graphics/text.h"
#include "printing/job/save_levels.h"
#include "tovk/pd/printing.h"

namespace tovk {

struct _t_PDPrintController;
struct CPDRes;
class PSOutput;

class JobFonts {
 public:
  /* The job is complete but for this, its last member. */
  explicit JobFonts(_t_PDPrintController& job);
  ~JobFonts();

  /* How text selects a font. */
  enum class Form {
    components, /* by the names that the client lists */
    named,      /* by the name of its object */
    outlines    /* not at all */
  };
  /* See port/text/shape_fonts.h. */
  struct ShapeFont {
    TAVRef<graphics::GlyphSource> source;
    String name;
    SaveMark defined;
    std::array<SaveMark, 256> glyphs;
  };

  /* In the pre-scan, for each font of the resource tree. */
  void PrintJobCensusFont(CPDRes& node);
  /* Whether the comments have fonts to list that the job supplies, or that the printer must have. */
  bool hasListedFonts(bool supplied) const;
  /* Before the procsets: the client's `fontSetupProc` for each font. */
  void PSSetupFonts();

  /* Downloads or requests the font and gives it its encoding, if its policy says so in the job's phase. */
  void PSEmitFontForResource(CPDRes& node);
  /* The same now, unless the printer has it. Not for Type 3 fonts, and not in a body. */
  Form PSEmitFontResource(PDFont font);
  /* After the client has sent glyphs of it. A font that a body names must stay in the printer. */
  void noteUse(PDFont font, bool inBody);
  /* When `fontVMBudget` is used up, undefines the fonts that were sent at their first use. Not in a body. */
  void PrintFlushFontsIfDue();
  ShapeFont& shapeFontOf(const TAVRef<graphics::GlyphSource>& source);
  /* Just before the job's innermost save level, a page's or an OPI object's, is restored. */
  void PrintJobReleasePageFonts();

  /* In the trailer: a "%%+ font" line for each. */
  void PSListFontResources(bool supplied);
  void PrintJobReportFontWarnings();

 private:
  struct Record {
    bool supplied = false; /* the job downloads it */
    bool isListed = false; /* in the comments */
    bool endsWithPage = false;
    bool isInBody = false;
    Form form = Form::outlines;
    SaveMark defined;
  };

  Record& recordOf(PDFont font);
  void download(PDFont font);
  void release(PDFont font, Record& record, bool emit);

  _t_PDPrintController& job_;
  PrintClientRec* contextsClient_ = nullptr; /* before the job */
  uint64_t printerMemory_ = 0;               /* an estimate, since the last flush */
  HashMap<PDFont, Record> records_;
  Vector<PDFont> order_; /* in which they were met */
  HashMap<const graphics::GlyphSource*, ShapeFont> shapeFonts_;
};

/* MacRomanEncoding or WinAnsiEncoding as codes and names. */
void writeEncodingList(PSOutput& out, bool winAnsi);

/* Gives a client record the library's font procedures, but for `downloadFontProc`, and a download context
 * that lives as long as this. */
class LibraryFontProcs {
 public:
  explicit LibraryFontProcs(PrintClientRec& client);
  ~LibraryFontProcs();

 private:
  std::unique_ptr<PDFontDownloadContextRec> context_;
};

/* A `downloadFontProc` that leaves out the named fonts. Null names are skipped. */
bool downloadUnlessResident(BXStm stm, PDFont font, PrintClientRec& client, uint32_t flags,
                            std::span<const char* const> residentFonts);

}  // namespace tovk
