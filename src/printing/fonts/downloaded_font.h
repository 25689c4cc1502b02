/* One PostScript font that a job defines in the printer: the generator that writes it, and the set of
 * glyphs sent so far. PDF fonts with the same outlines share one. */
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

class DownloadedFont : public BXAlloc, NotCopied {
 public:
  /* The font is named `wishedName`, or a unique variant if that name is taken. Writes nothing yet. */
  DownloadedFont(PDFontDownloadContextRec& context, gv::FontRef font, FontKeying keying,
                 std::string_view wishedName);
  ~DownloadedFont();

  const String& name() const { return name_; }
  /* The name by which the job's PostScript selects the font. If the font is CID-keyed, its CIDs are its
   * glyph IDs. */
  String selectionName() const;
  const std::string& glyphName(uint32_t glyph) { return generator_->GetGlyphName(glyph); }

  /* Defines the font with `glyphs`, or adds the missing ones if it is already defined. `codes` fills the
   * Encoding of a name-keyed font. Raises the stream's write errors, and err::fontDownloadFailed if the font
   * program cannot be generated. */
  void define(std::span<const uint32_t> glyphs = {}, const CodeToGID* codes = nullptr);
  /* Like `define`, for use during a page. If the job keeps its fonts in global VM, the font's first
   * definition is made there. */
  void DownloadIncr(std::span<const uint32_t> glyphs, const CodeToGID* codes = nullptr);
  /* Forgets which glyphs were sent, so that each is sent again when next needed. */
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

/* Returns false if the output is EPS and the font forbids embedding, because EPS files are passed on to
 * others just as documents are. */
bool GVFontMayDownload(const gv::Font& font, const PrintParamsRec& params);

/* Like GVFontMayDownload, with one more rule: a CID-keyed font, or a TrueType font that is used by CID,
 * also needs the permission gv::mayStandIn. */
bool mayBeSentAs(const gv::Font& font, FontKeying keying, const PrintParamsRec& params);

/* Defines the font with `glyphs`, or adds them if it was already downloaded. Returns null if the font may
 * not be downloaded. */
DownloadedFontRef GVFontStreamThroughGenerator(PDFontDownloadContextRec& context, const gv::FontRef& font,
                                               FontKeying keying, std::string_view wishedName,
                                               std::span<const uint32_t> glyphs = {});

/* Releases one reference. With `emit`, releasing the last one undefines the font in the printer. */
void GVFontRelease(DownloadedFontRef font, bool emit);

}  // namespace tovk
