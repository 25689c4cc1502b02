/* The fonts that one job has streamed.
 *
 * Each font of the document has an entry (download_entry.h), which translates its codes. Entries share the
 * fonts that were defined in the printer for them (downloaded_font.h). Glyphs are those that drawing shows.
 */
#pragma once

#include "printing/fonts/download_entry.h"
#include "printing/port/output.h"

struct PDFontDownloadContextRec : tovk::BXAlloc {
  explicit PDFontDownloadContextRec(PrintClientRec* owner) : client(owner) {}

  const PrintParamsRec& params() const { return *client->params; }
  /* Begins an operation that may write to `to`, and adds up the printer memory that it takes. */
  void begin(BXStm to);
  void raiseWriteError() const { tovk::require(!writeError, writeError); }
  tovk::PSOutput output() const { return {stream, params().psLevel, false}; }

  /* For a font that is being defined. Outside a job nothing is known of `save` and `restore`. */
  tovk::SaveMark mark() const;
  bool holds(tovk::SaveMark mark) const { return !levels || levels->holds(mark); }

  bool isNameTaken(const tovk::String& name) const {
    return fontsByName.contains(name) || residentNames.contains(name);
  }
  /* Returns the downloaded font with these outlines, and creates it if there is none. */
  tovk::DownloadedFontRef sharedFont(const tovk::gv::FontRef& font, tovk::FontKeying keying,
                                     std::string_view wishedName);
  /* Forgets all fonts, and writes no PostScript for that. */
  void clear();

  PrintClientRec* client;                   /* during a job, the job's copy */
  const tovk::SaveLevels* levels = nullptr; /* of that job */
  bool servesLibrary = false;               /* no client sees the fonts, so pages get only what they show */
  BXStm stream = nullptr;                   /* where the font generators currently write */
  BXErrorCode writeError = 0;               /* kept here, since the generators do not raise it */

  tovk::Set<tovk::String> residentNames; /* a download under one of them would hide the printer's font */
  tovk::Map<tovk::String, tovk::DownloadedFont*> fontsByName;
  tovk::Map<std::pair<const tovk::gv::Font*, tovk::FontKeying>, std::weak_ptr<tovk::DownloadedFont>>
      generators;
  tovk::HashMap<int32_t, tovk::DownloadEntryPtr> entries; /* by the handle of the realized font */
  tovk::Map<const tovk::gv::Font*, std::pair<tovk::gv::FontRef, tovk::DownloadEntryPtr>> textRunFonts;
};

namespace tovk {

/* Null when there is none, and for a null context. */
DownloadEntry* PDFontDownloadContextGet(PDFontDownloadContext context, PDFont font);
/* Replaces the entry of a realized font; an empty one removes it. Returns whether it has one now. */
bool PDFontDownloadContextSet(PDFontDownloadContextRec& context, PDFont font, DownloadEntryPtr entry);

/* PDFontStreamPS; with `incremental` the glyphs of a simple font follow as they are used, too. */
bool PDFontStreamPSEx(PDFont font, BXStm stream, PDFontDownloadContext context, bool incremental);

/* ---- Procedures for a PrintClientRec ---- */

/* A `downloadFontProc`. */
BXBool PDFontPSStreamFont(BXStm stream, PDFont font, PrintClientRec* client, uint32_t flags);
/* A `fontDownloadQueryProc`: whether the font's permissions allow it. */
BXBool PDFontPSCanDownload(PDFont font, PrintClientRec* client);
/* A `releaseFontProc`. */
BXBool PDFontPSReleaseFont(BXStm stream, PDFont font, BXBool emit, PrintClientRec* client);

/* Gives a client record the library's font procedures, and a download context that lives as long as this. A
 * `downloadFontProc` that the record has stays. */
class LibraryFontProcs {
 public:
  explicit LibraryFontProcs(PrintClientRec& client);

 private:
  PDFontDownloadContextRec context_;
};

}  // namespace tovk
