/* The fonts of one job: which the printer has, and when the others are sent. The job calls this at each of
 * its stages. */
#pragma once

#include <span>

#include "tovk/pd/printing.h"

namespace tovk {

struct _t_PDPrintController;
struct CPDRes;
class PSOutput;

class JobFonts {
 public:
  /* The job is complete but for this, its last member. */
  explicit JobFonts(_t_PDPrintController& job) : job_(job) {}

  /* In the pre-scan, for each font of the resource tree. */
  void PrintJobCensusFont(CPDRes& node);
  /* Whether the comments have fonts to list that the job supplies, or that the printer must have. */
  bool hasListedFonts(bool supplied) const;
  /* Before the procsets: the client's `fontSetupProc` for each font. */
  void PSSetupFonts();

  /* Before the page's setup, when the job's `page` and `content` are set; and after the page, however it
   * ends. */
  void beginPage();
  void endPage();
  /* Downloads or requests the font and gives it its encoding, if its policy says so in the job's phase. */
  void PSEmitFontForResource(CPDRes& node);
  /* Just before the job's innermost save level, a page's or an OPI object's, is restored. */
  void PrintJobReleasePageFonts();

  /* In the trailer: a "%%+ font" line for each. */
  void PSListFontResources(bool supplied);
  void PrintJobReportFontWarnings();

 private:
  _t_PDPrintController& job_;
};

/* MacRomanEncoding or WinAnsiEncoding as codes and names. */
void writeEncodingList(PSOutput& out, bool winAnsi);

/* Gives a client record the library's font procedures, but for `downloadFontProc`, and a download context
 * that lives as long as this. */
class LibraryFontProcs {
 public:
  explicit LibraryFontProcs(PrintClientRec& client);
};

/* A `downloadFontProc` that leaves out the named fonts. Null names are skipped. */
bool downloadUnlessResident(BXStm stm, PDFont font, PrintClientRec& client, uint32_t flags,
                            std::span<const char* const> residentFonts);

}  // namespace tovk
