/* One PostScript font that a job defines in the printer: the generator that writes it, and the glyphs that it
 * has been given. Fonts of the document that have the same outlines share one. */
#pragma once

#include <memory>
#include <optional>

#include "platform/fonts/postscript_generator.h"
#include "printing/job/save_levels.h"
#include "tovk/pd/font_download.h"

namespace tovk {

/* The glyph that each code of a simple font shows. */
using CodeToGID = std::array<uint32_t, 256>;

enum class FontKeying { byName, byCID };

class DownloadedFont : public BXAlloc {
 public:
  /* It gets `wishedName` unless another font has that. Nothing is written yet. */
  DownloadedFont(PDFontDownloadContextRec& context, gv::FontRef font, FontKeying keying,
                 std::string_view wishedName);
  ~DownloadedFont();
  DownloadedFont(const DownloadedFont&) = delete;
  DownloadedFont& operator=(const DownloadedFont&) = delete;

  const String& name() const { return name_; }
  /* The name by which text selects the font. The CIDs of a CID-keyed font are its glyph numbers. */
  String selectionName() const;
  const std::string& glyphName(uint32_t glyph) { return generator_->GetGlyphName(glyph); }

  /* Defines it with these glyphs, or adds them. `codes` go into the Encoding of a font that is keyed by name.
   * Raises what the stream raises. */
  void define(std::span<const uint32_t> glyphs = {}, const CodeToGID* codes = nullptr);
  /* The same while pages are written. It also chooses the kind of printer memory. */
  void DownloadIncr(std::span<const uint32_t> glyphs, const CodeToGID* codes = nullptr);
  /* The printer has forgotten glyphs: each is sent again when it is next needed. */
  void ClearIncrGlyphList();
  void writeUndefinition() const;

 private:
  void makeGenerator();

  PDFontDownloadContextRec& context_;
  const gv::FontRef font_;
  const FontKeying keying_;
  String name_;
  gv::PSFontGeneratorRef generator_;
  std::optional<SaveMark> defined_;
  HashSet<uint32_t> sent_;
};

using DownloadedFontRef = std::shared_ptr<DownloadedFont>;

/* An EPS file is handed on as a document is, so its fonts must allow embedding. */
bool GVFontMayDownload(const gv::Font& font, const PrintParamsRec& params);

/* Defines the font with `glyphs`, unless the printer has it already: then they are added. Empty for a font
 * that may not be downloaded. */
DownloadedFontRef GVFontStreamThroughGenerator(PDFontDownloadContextRec& context, const gv::FontRef& font,
                                               FontKeying keying, std::string_view wishedName,
                                               std::span<const uint32_t> glyphs = {});

/* Gives up one use of the font. With `emit`, the last one undefines it in the printer. */
void GVFontRelease(DownloadedFontRef font, bool emit);

}  // namespace tovk
