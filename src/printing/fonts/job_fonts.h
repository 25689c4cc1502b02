/* Font management for one job: which fonts are printer-resident, when the others are downloaded, and when
 * they are undefined. The job calls it at each stage; the client's callbacks write the fonts.
 *
 * A "body" is the PostScript procedure of a form, pattern or Type 3 glyph, which runs later than it is
 * written. */
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "printing/job/save_levels.h"
#include "tovk/pd/printing.h"

namespace tovk {

struct _t_PDPrintController;
struct CPDRes;

/* Where the glyphs of a font come from. */
enum class FontSource {
  download, /* a downloaded font with the glyphs that rendering uses */
  printer,  /* a font that the printer has, or that the client has sent by itself */
  outlines  /* there is no font: text is written as paths */
};

/* The PostScript font that a text operator selects. */
struct FontSelection {
  String name;
  uint64_t definition = 0; /* serial number; changes when the name is redefined */
  double shift = 0;        /* baseline shift, in ems */
  bool isVertical = false; /* the font is in vertical writing mode in the printer */
  bool operator==(const FontSelection&) const = default;
};

class JobFonts {
 public:
  /* JobFonts is the last member of `job` to be constructed, so the constructor may use all the others. */
  explicit JobFonts(_t_PDPrintController& job);
  ~JobFonts();

  /* ---- Before the pages ---- */

  /* Registers a font. The pre-scan calls this for each font of the resource tree. */
  void PrintJobCensusFont(CPDRes& node);
  /* Whether the job will download the font. */
  bool isSupplied(PDFont font) { return recordOf(font).supplied; }
  /* Whether the DSC comments list any supplied font (`supplied`) or any needed font (otherwise). */
  bool hasListedFonts(bool supplied) const;
  /* Calls the client's `fontSetupProc` for each font, before the procsets are written. */
  void PSSetupFonts();
  /* Downloads the font or requests it from the printer, and re-encodes it. Does nothing unless the font's
   * kPDSend policy matches the job's current phase. */
  void PSEmitFontForResource(CPDRes& node);

  /* ---- While showing text; call only outside a body ---- */

  /* Downloads the font or requests it from the printer, and re-encodes it, unless that is already done.
   * Pass `forBody` if a body refers to the font: the font then stays defined for as long as that body
   * does. */
  FontSource PSEmitFontAtFirstUse(PDFont font, bool forBody);
  /* Like PSEmitFontAtFirstUse for a Type 3 font; `define` writes the font without glyphs. Returns, for
   * each character code, the save level in which its glyph was defined. */
  std::array<SaveMark, 256>& emitType3Font(PDFont font, bool forBody, const std::function<void()>& define);
  /* Returns how to select one of the PostScript fonts ("components") that represent `font`, defining it
   * first if necessary. Empty if there is no such component. */
  std::optional<FontSelection> selectionOf(PDFont font, uint16_t component);
  /* Adds the client's `printerMemory` to the job's VM estimate, and resets it to 0. */
  void countPrinterMemory();
  /* If the estimated use of printer VM has reached `fontVMBudget`, undefines the fonts that were
   * downloaded on demand while showing text. */
  void PrintFlushFontsIfDue();

  /* ---- After a page or the job ---- */

  /* Releases the fonts of the innermost save level (a page's or an OPI object's). Call just before writing
   * that level's `restore`. */
  void PrintJobReleasePageFonts();
  /* Frees the font program in host memory if this job loaded it. Called after the last page that uses the
   * font. */
  void unloadFont(const CPDRes& node);
  /* Writes a "%%+ font" trailer line for each supplied font, or for each needed font. */
  void PSListFontResources(bool supplied);
  void PrintJobReportFontWarnings();

 private:
  /* The state of a font while it is defined in the printer. */
  struct Download {
    SaveMark sent, encoded; /* the save levels in which the font was sent and re-encoded */
    SaveMark body;          /* save level of the outermost body that uses the font */
    FontSource source = FontSource::outlines;
    uint64_t definition = 0;
    Vector<SaveMark> simpleComponents;
    std::unique_ptr<std::array<SaveMark, 256>> type3Glyphs;
  };
  struct Record {
    bool supplied = false; /* the job downloads the font */
    /* The job uses a printer-resident font for it. That can also be so if `supplied` is set. */
    bool needsPrinterFont = false;
    bool isListed = false;    /* appears in the DSC resource comments */
    bool wasRealized = false; /* the font was realized before the job began */
    Download download;
  };

  Record& recordOf(PDFont font);
  void PSEmitFontResource(PDFont font, Record& record);
  bool callDownloadProc(PDFont font);
  Download* PSFindDownload(PDFont font);
  void PSRecordDownload(PDFont font, Download& download, FontSource source);
  void PSEmitEncodingForResource(PDFont font, Download& download, bool forBody);
  void noteInList(PDFont font, size_t component, std::string_view name);
  void release(PDFont font, bool emit);
  void PSUndefineFont(PDFont font, const Download& download);
  void releaseWhere(const std::function<bool(PDFont, const Download&)>& goes, bool emit);
  bool FontMemoryLimitReached() const;

  _t_PDPrintController& job_;
  PrintClientRec* contextsClient_ = nullptr; /* the download context's client before the job */
  /* Estimated bytes of printer VM used since fonts were last released. */
  uint64_t printerMemory_ = 0;
  uint64_t lastDefinition_ = 0;
  HashMap<PDFont, Record> records_;
  Vector<PDFont> order_;     /* all fonts, in order of first appearance */
  Vector<PDFont> pageFonts_; /* fonts to release at the end of the page, or earlier */
  Set<String> suppliedNames_, neededNames_;
};

}  // namespace tovk
