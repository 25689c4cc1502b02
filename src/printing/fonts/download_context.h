/* Tracks the fonts that one print job has downloaded to the printer.
 *
 * Each PDF font has an entry (download_entry.h), which translates its character codes. Entries share the
 * PostScript fonts defined for them (downloaded_font.h). The glyphs sent are the same that rendering uses. */
#pragma once

#include "printing/fonts/download_entry.h"
#include "printing/port/output.h"

struct PDFontDownloadContextRec : tovk::BXAlloc {
  explicit PDFontDownloadContextRec(PrintClientRec* owner) : client(owner) {}

  const PrintParamsRec& params() const { return *client->params; }
  /* Starts an operation that may write to `to`. Resets `writeError` and the client's `printerMemory`, the
   * field in which the operation counts the printer VM that it uses. */
  void begin(BXStm to);
  void raiseWriteError() const { tovk::raiseIf(writeError); }
  tovk::PSOutput output() const { return {stream, params().psLevel, false}; }

  /* Returns a mark for the current PostScript save level. `holds` tells whether what was defined at a mark
   * still exists in the printer. Outside a job, `holds` is always true. */
  tovk::SaveMark mark() const;
  bool holds(tovk::SaveMark mark) const { return !levels || levels->holds(mark); }

  bool isNameTaken(const tovk::String& name) const {
    return fontsByName.contains(name) || residentNames.contains(name);
  }
  /* Returns the downloaded font for `font` and `keying`, and creates it if there is none. */
  tovk::DownloadedFontRef sharedFont(const tovk::gv::FontRef& font, tovk::FontKeying keying,
                                     std::string_view wishedName);
  /* Forgets all fonts, without undefining them in the printer. */
  void clear();

  /* The client's record; during a job, the job's copy of that record. */
  PrintClientRec* client;
  const tovk::SaveLevels* levels = nullptr; /* the job's save levels; null outside a job */
  /* True if the library, not the client, writes the PostScript that shows text. Sending a font can then
   * wait until its first use. */
  bool servesLibrary = false;
  BXStm stream = nullptr;     /* where font programs are currently written */
  BXErrorCode writeError = 0; /* the first error from writing a font to `stream`; see `raiseWriteError` */

  bool metDamagedFont = false; /* set when PDFontPSEmitGlyphsIncr returns false; the job clears it */

  tovk::Set<tovk::String> residentNames; /* printer-resident fonts, which a download must not shadow */
  tovk::Map<tovk::String, tovk::DownloadedFont*> fontsByName;
  tovk::Map<std::pair<const tovk::gv::Font*, tovk::FontKeying>, std::weak_ptr<tovk::DownloadedFont>>
      generators;
  tovk::HashMap<int32_t, tovk::DownloadEntryPtr> entries; /* keyed by the handle of the realized font */
  tovk::Map<const tovk::gv::Font*, std::pair<tovk::gv::FontRef, tovk::DownloadEntryPtr>> textRunFonts;
};

namespace tovk {

/* Returns the font's entry, owned by the context. Returns null if there is none or `context` is null. */
DownloadEntry* PDFontDownloadContextGet(PDFontDownloadContext context, PDFont font);
/* Replaces the entry of a realized font; a null `entry` removes it. Returns whether the font now has one. */
bool PDFontDownloadContextSet(PDFontDownloadContextRec& context, PDFont font, DownloadEntryPtr entry);

/* Like PDFontStreamPS, downloads the font. With `incremental`, each glyph of a simple font is sent only
 * when it is first used. */
bool PDFontStreamPSEx(PDFont font, BXStm stream, PDFontDownloadContext context, bool incremental);

/* Whether PDFontStreamPSEx would rely on a printer-resident font: a standard font, perhaps under an alias, a
 * Type 0 font that `compositeFontMode` leaves to the printer, or a simple font that an EPS file may not
 * contain. */
bool staysResident(PDFont font, const PrintParamsRec& params);

/* ---- Procedures for a PrintClientRec ---- */

/* The library's `downloadFontProc` callback. Returns false if the font could not be downloaded. */
BXBool PDFontPSStreamFont(BXStm stream, PDFont font, PrintClientRec* client, uint32_t flags);
/* The library's `fontDownloadQueryProc` callback. Returns whether the font's embedding permissions allow
 * downloading it. */
BXBool PDFontPSCanDownload(PDFont font, PrintClientRec* client);
/* The library's `releaseFontProc` callback. Removes the font's entry; with `emit`, also undefines the
 * PostScript fonts that no other entry uses. */
BXBool PDFontPSReleaseFont(BXStm stream, PDFont font, BXBool emit, PrintClientRec* client);

/* Installs the library's font callbacks in a client record, with a download context owned by this object.
 * If the record already has a `downloadFontProc`, that callback is kept. */
class LibraryFontProcs {
 public:
  explicit LibraryFontProcs(PrintClientRec& client);

 private:
  PDFontDownloadContextRec context_;
};

}  // namespace tovk
