/* The fonts of one job: which the printer has, when the others are sent, and when they go again. The job
 * calls this at each of its stages. The fonts themselves are written by the client's procedures. */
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
  download, /* they are those that drawing shows */
  printer,
  outlines /* there is no font: text is written as paths */
};

/* A font of the printer, as text selects it. */
struct FontSelection {
  String name;
  uint64_t definition = 0; /* tells it from earlier fonts of that name */
  double shift = 0;        /* of its baseline, in ems */
  bool isVertical = false; /* the printer places its glyphs by their vertical origins */
  bool operator==(const FontSelection&) const = default;
};

class JobFonts {
 public:
  /* This is the last member of `job` to be constructed, so all the others may be used. */
  explicit JobFonts(_t_PDPrintController& job);
  ~JobFonts();

  /* ---- Before the pages ---- */

  /* In the pre-scan, for each font of the resource tree. */
  void PrintJobCensusFont(CPDRes& node);
  /* Whether the job is to download it. */
  bool isSupplied(PDFont font) { return recordOf(font).supplied; }
  /* Whether the comments have fonts to list that the job supplies, or that the printer must have. */
  bool hasListedFonts(bool supplied) const;
  /* Before the procsets: the client's `fontSetupProc` for each font. */
  void PSSetupFonts();
  /* Downloads or requests the font and gives it its encoding, if its policy says so in the job's phase. */
  void PSEmitFontForResource(CPDRes& node);

  /* ---- For text; not inside a body ---- */

  /* The same now, unless the printer has it. A font that a body is to name must then stay. */
  FontSource PSEmitFontAtFirstUse(PDFont font, bool forBody);
  /* The same for a Type 3 font, which `define` writes without glyphs. Returns, by code, where its glyphs were
   * defined. */
  std::array<SaveMark, 256>& emitType3Font(PDFont font, bool forBody, const std::function<void()>& define);
  /* Sets the component up if need be. Empty when the font has no such component. */
  std::optional<FontSelection> selectionOf(PDFont font, uint16_t component);
  /* Takes over the client's `printerMemory`. */
  void countPrinterMemory();
  /* When `fontVMBudget` is used up, undefines the fonts that were sent at their first use. */
  void PrintFlushFontsIfDue();

  /* ---- After them ---- */

  /* Just before the job's innermost save level, a page's or an OPI object's, is restored. */
  void PrintJobReleasePageFonts();
  /* After the last page that uses it: frees its program on the host, if only this job has loaded that. */
  void unloadFont(const CPDRes& node);
  /* In the trailer: a "%%+ font" line for each. */
  void PSListFontResources(bool supplied);
  void PrintJobReportFontWarnings();

 private:
  /* The state of a font while the printer has it. */
  struct Download {
    SaveMark sent, encoded;
    SaveMark body; /* of the outermost body that names it */
    FontSource source = FontSource::outlines;
    uint64_t definition = 0;
    Vector<SaveMark> simpleComponents;
    std::unique_ptr<std::array<SaveMark, 256>> type3Glyphs;
  };
  struct Record {
    bool supplied = false;    /* the job downloads it */
    bool isListed = false;    /* in the DSC comments */
    bool wasRealized = false; /* before the job */
    Download download;
  };

  Record& recordOf(PDFont font);
  void PSEmitFontResource(PDFont font, Record& record);
  bool callDownloadProc(PDFont font);
  void PSRecordDownload(PDFont font, Download& download, FontSource source);
  void encode(PDFont font, Download& download, bool forBody);
  void noteInList(PDFont font, size_t component, std::string_view name);
  void release(PDFont font, bool emit);
  void PSUndefineFont(PDFont font, const Download& download);
  void releaseWhere(const std::function<bool(PDFont, const Download&)>& goes, bool emit);
  bool FontMemoryLimitReached() const;

  _t_PDPrintController& job_;
  PrintClientRec* contextsClient_ = nullptr; /* before the job */
  uint64_t printerMemory_ = 0;               /* an estimate, since the last flush */
  uint64_t lastDefinition_ = 0;
  HashMap<PDFont, Record> records_;
  Vector<PDFont> order_;     /* in the order in which they were met */
  Vector<PDFont> pageFonts_; /* those that go when the page ends, or earlier */
  Set<String> suppliedNames_, neededNames_;
};

}  // namespace tovk
