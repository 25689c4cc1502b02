/* No font is sent: the port paints the outlines of glyphs. */
#include "printing/fonts/job_fonts.h"

namespace tovk {

void JobFonts::PrintJobCensusFont(CPDRes&) {}
bool JobFonts::hasListedFonts(bool) const { return false; }
void JobFonts::PSSetupFonts() {}
void JobFonts::beginPage() {}
void JobFonts::endPage() {}
void JobFonts::PSEmitFontForResource(CPDRes&) {}
void JobFonts::PrintJobReleasePageFonts() {}
void JobFonts::PSListFontResources(bool) {}
void JobFonts::PrintJobReportFontWarnings() {}

void writeEncodingList(PSOutput&, bool) {}

LibraryFontProcs::LibraryFontProcs(PrintClientRec& client) {
  client.emitGlyphsProc = [](auto...) -> BXBool { return false; };
  client.componentFontListProc = [](auto...) {};
}

bool downloadUnlessResident(BXStm, PDFont, PrintClientRec&, uint32_t, std::span<const char* const>) {
  return false;
}

}  // namespace tovk
