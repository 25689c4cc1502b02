/*
 * Sends an outline font to the printer as a PostScript font and adds glyphs to it as text needs
 * them. GVFontStreamThroughGenerator checks permissions, takes the shared font from the context
 * and calls `define`, which passes only the glyphs not yet sent to the generator. The generator's
 * output goes through a stream adaptor to the context's stream. `defined_` and `sent_` mirror what
 * the printer holds, so they must change together with it.
 */
#include "printing/fonts/downloaded_font.h"

#include "frame/bindings/gv.h"
#include "printing/error_codes.h"
#include "printing/fonts/download_context.h"
#include "printing/fonts/font_names.h"
#include "printing/job/global_vm.h"
#include "printing/port/output.h"

namespace tovk {
namespace {

class FontPSEmitStreamAdaptor final : public TAVSimpleStream {
 public:
  explicit FontPSEmitStreamAdaptor(PDFontDownloadContextRec& context) : context_(context) {}

  CTAVError Read(size_t&, void*, size_t) override { return {}; }
  CTAVError Write(const void* buffer, size_t size) override {
    // Keeps only the first write error and skips writing after it. The generator is told of
    // success regardless; `define` raises the stored error once the generator has returned.
    if (!context_.writeError) context_.writeError = attempt([&] { context_.stream->Write(buffer, size); });
    return {};
  }

 private:
  PDFontDownloadContextRec& context_;
};

bool hasCIDOutlines(const gv::Font& font, FontKeying keying) {
  const gv::Technology technology = font.GetFontTechnology();
  return technology == gv::technologyCID ||
         (technology == gv::technologyTrueType && keying == FontKeying::byCID);
}

/* Estimates the printer VM, in bytes, that a font needs in addition to its glyph data. */
size_t GVFontEstimatePrinterMemory(const gv::Font& font, FontKeying keying, size_t glyphCount) {
  // With 50 glyphs, a font with CID outlines counts (50 + 40) * 500 = 45000 bytes, and another
  // font (50 + 200) * 100 = 25000.
  return hasCIDOutlines(font, keying) ? (glyphCount + 40) * 500 : (glyphCount + 200) * 100;
}

}  // namespace

DownloadedFont::DownloadedFont(PDFontDownloadContextRec& context, gv::FontRef font, FontKeying keying,
                               std::string_view wishedName)
    : context_(context), font_(std::move(font)), keying_(keying), name_(fitForDownload(wishedName)) {
  // Each round salts the previous candidate again, with a salt one higher, until the context
  // reports the name as free.
  for (uint64_t salt = context.fontsByName.size(); context.isNameTaken(name_); ++salt)
    name_ = UniqueFontName(name_, salt).text();
  makeGenerator();
  context.fontsByName[name_] = this;
}

DownloadedFont::~DownloadedFont() { context_.fontsByName.erase(name_); }

String DownloadedFont::selectionName() const {
  return PDFontAppendIdentityHSuffix(keying_ == FontKeying::byCID, name_);
}

void DownloadedFont::makeGenerator() {
  const PrintParamsRec& params = context_.params();
  const bool cidKeyed = keying_ == FontKeying::byCID;
  const bool keepTrueType = cidKeyed ? params.type2Fonts : params.trueTypeOption;
  generator_ =
      GVNewPSFontGenerator(font_, gv::PSFontOptions{.stream = TAVMake<FontPSEmitStreamAdaptor>(context_),
                                                    .binary = params.binaryOK && params.psLevel >= 2,
                                                    .cidKeyed = cidKeyed,
                                                    .keepTrueType = keepTrueType && params.psLevel >= 2,
                                                    .fontName = std::string(name_)});
  require(static_cast<bool>(generator_), err::outOfMemory);
}

void DownloadedFont::define(std::span<const uint32_t> glyphs, const CodeToGID* codes) {
  /* In bytes. If the font generator reports a VM use below this, the figure covers only the glyph data. */
  constexpr size_t smallestTrueFigure = 10000;
  // The save level in which the font was defined is gone, and the font with it. Start over with a
  // new generator and no sent glyphs, so that a full definition is written.
  if (defined_ && !context_.holds(*defined_)) {
    makeGenerator();
    defined_.reset();
    sent_.clear();
  }
  Vector<uint32_t> missing;
  // Inserting while filtering also drops duplicates within `glyphs`.
  for (const uint32_t glyph : glyphs)
    if (sent_.insert(glyph).second) missing.push_back(glyph);
  // An undefined font goes on even without glyphs, because its definition must still be written.
  if (defined_ && missing.empty()) return;

  // After a failure these glyphs count as unsent, so a later call tries them again.
  const auto undo = onFailure([&] {
    for (const uint32_t glyph : missing) sent_.erase(glyph);
  });
  TAVTakePendingError(); /* an earlier error must not be taken for the generator's */
  size_t memory = generator_->DownloadIncr({.glyphs = missing, .codes = codes});
  require(!TAVTakePendingError(), err::fontDownloadFailed);
  if (!defined_) {
    defined_ = context_.mark();
    // Only the first definition gets the estimate: a reported 4000 for 50 glyphs without CID
    // outlines becomes 29000.
    if (memory <= smallestTrueFigure) memory += GVFontEstimatePrinterMemory(*font_, keying_, missing.size());
  }
  context_.client->printerMemory = saturate<uint32_t>(context_.client->printerMemory + memory);
  context_.raiseWriteError();
}

void DownloadedFont::DownloadIncr(std::span<const uint32_t> glyphs, const CodeToGID* codes) {
  if (defined_ || !usesGlobalVM(context_.params())) return define(glyphs, codes);
  PSOutput out = context_.output();
  PSGlobalVMBegin(out, context_.params());
  // The error is held back so that the global VM section is closed before it is raised.
  const BXErrorCode error = attempt([&] { define(glyphs, codes); });
  PSGlobalVMEnd(out, context_.params());
  raiseIf(error);
}

void DownloadedFont::ClearIncrGlyphList() {
  // `defined_` stays set, so the next `define` adds glyphs to the existing font.
  generator_->ClearIncrGlyphList();
  sent_.clear();
}

void DownloadedFont::writeUndefinition() const {
  PSOutput out = context_.output();
  if (!defined_ || out.level() < 2) return;
  // A CID-keyed font "X" takes up two resources, the CIDFont "X" and the Type 0 font
  // "X-Identity-H" that wraps it.
  if (keying_ == FontKeying::byCID) out.print("%N/CIDFont _pdfUndefineResource\n", name_);
  out.print("%N/Font _pdfUndefineResource\n", selectionName());
}

bool GVFontMayDownload(const gv::Font& font, const PrintParamsRec& params) {
  return !params.epsMode || (font.GetPermissions() & gv::mayBeEmbedded);
}

bool mayBeSentAs(const gv::Font& font, FontKeying keying, const PrintParamsRec& params) {
  return GVFontMayDownload(font, params) &&
         (!hasCIDOutlines(font, keying) || font.GetPermissions() & gv::mayStandIn);
}

DownloadedFontRef GVFontStreamThroughGenerator(PDFontDownloadContextRec& context, const gv::FontRef& font,
                                               FontKeying keying, std::string_view wishedName,
                                               std::span<const uint32_t> glyphs) {
  if (!mayBeSentAs(*font, keying, context.params())) return {};
  const DownloadedFontRef downloaded = context.sharedFont(font, keying, wishedName);
  downloaded->define(glyphs);
  return downloaded;
}

void GVFontRelease(DownloadedFontRef font, bool emit) {
  // `font` is passed by value, so the count is 1 only if the caller moved its own reference in. A
  // null reference has count 0 and is never dereferenced.
  if (emit && font.use_count() == 1) font->writeUndefinition();
}

}  // namespace tovk
