#include "fonts/postscript/generator.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "fonts/postscript/type1_charstring.h"
#include "fonts/sfnt/glyphs.h"
#include "fonts/sfnt/writer.h"
#include "platform/fonts/encoding.h"
#include "support/errors.h"

namespace tovk {
namespace {

using Text = std::string;

constexpr size_t longestString = 65534; /* the longest string, in bytes, that all printers accept */

/* ---- Pieces of PostScript ---- */

Text number(double value) {
  char digits[64];
  const auto end = value == std::floor(value)
                       ? std::to_chars(digits, std::end(digits), std::llround(value))
                       : std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, 9);
  return {digits, end.ptr};
}

Text hexadecimal(ByteSpan bytes) {
  constexpr char digits[] = "0123456789ABCDEF";
  Text text = "<";
  for (size_t i = 0; i < bytes.size(); ++i) {
    (text += digits[bytes[i] >> 4]) += digits[bytes[i] & 0xF];
    if (i % 100 == 99) text += '\n';
  }
  return text + ">";
}

/* Whether binary data contains "%%", "%!" or "%-". A spooler could take that for a structuring comment and
 * split the job there, and the rest of the data would run as PostScript code. */
bool looksLikeComment(ByteSpan bytes) {
  const auto begins = [](uint8_t a, uint8_t b) { return a == '%' && (b == '%' || b == '!' || b == '-'); };
  return std::adjacent_find(bytes.begin(), bytes.end(), begins) != bytes.end();
}

/* Returns PostScript code for a name object. Names come from font programs and may contain any byte, so an
 * unusual name is written as a hexadecimal string followed by `cvn`. */
Text name(std::string_view text) {
  const bool plain = std::all_of(text.begin(), text.end(),
                                 [](char c) { return c > ' ' && c <= '~' && !std::strchr("()<>[]{}/%", c); });
  if (plain && !text.empty()) return "/" + Text(text) + " ";
  return hexadecimal({reinterpret_cast<const uint8_t*>(text.data()), text.size()}) + "cvn ";
}

/* ---- TrueType fonts ---- */

/* A TrueType font, taken apart for sending: first the tables that all glyphs need, then single glyphs. */
class Outlines {
 public:
  explicit Outlines(const gv::Font& font)
      : sfnt_(SfntReadStartFont(font.program(), static_cast<uint32_t>(font.programIndex()))),
        glyphs_(sfnt_),
        metrics_(sfnt_.Table(fourCharacters("hmtx"))),
        metricsCount_(u16At(sfnt_.Table(fourCharacters("hhea")), numberOfHMetricsOffset)) {
    requireFont(metricsCount_ > 0);
  }

  size_t size() const { return glyphs_.size(); }
  Vector<uint16_t> parts(uint32_t glyph) const { return partsOfGlyph(glyphs_[glyph]); }

  /* Returns the glyph's data from the glyf table. With `withMetrics`, the glyph's advance width and left
   * side bearing come before the data. */
  Vector<uint8_t> data(uint32_t glyph, bool withMetrics) const {
    if (!withMetrics) return {glyphs_[glyph].begin(), glyphs_[glyph].end()};
    const size_t last = std::min<size_t>(glyph, metricsCount_ - 1u);
    ByteWriter out;
    out.u16(u16At(metrics_, 4 * last));
    out.u16(u16At(metrics_,
                  glyph <= last ? 4 * last + 2 : 4 * size_t{metricsCount_} + 2 * (glyph - metricsCount_)));
    out.bytes(glyphs_[glyph]);
    return std::move(out.data);
  }

  /* Returns the sfnts array: the tables that a printer needs, without glyph data. Strings are split at
   * table boundaries where possible. */
  Text strings(bool withMetrics) const {
    SfntTables tables;
    if (withMetrics) tables[fourCharacters("hmtx")] = {metrics_.begin(), metrics_.end()};
    for (uint32_t tag : {fourCharacters("cvt "), fourCharacters("fpgm"), fourCharacters("head"),
                         fourCharacters("hhea"), fourCharacters("maxp"), fourCharacters("prep")})
      if (FontTableGetEntry(sfnt_, tag)) tables[tag] = FontStmCopyTable(sfnt_, tag);
    const Vector<uint8_t> font = SfntWriteFont(trueTypeVersion, std::move(tables));
    const SfntReadCtx read = SfntReadStartFont(font);
    Vector<size_t> starts;
    for (const SfntTableEntry& table : read.tables) starts.push_back(table.offset);
    starts.push_back(font.size());
    Text text = "[";
    for (size_t begin = 0, end; begin < font.size(); begin = end) {
      end = std::min(begin + longestString, font.size());
      const auto after = std::upper_bound(starts.begin(), starts.end(), end);
      if (after != starts.begin() && *(after - 1) > begin) end = *(after - 1);
      text += hexadecimal(ByteSpan(font).subspan(begin, end - begin)) + "\n";
    }
    return text + "]";
  }

 private:
  static constexpr size_t numberOfHMetricsOffset = 34; /* in the hhea table, in bytes */

  const SfntReadCtx sfnt_;
  const TrueTypeGlyphs glyphs_;
  const ByteSpan metrics_;
  const uint16_t metricsCount_;
};

/* ---- Fonts ---- */

class Generator : public gv::PSFontGenerator {
 public:
  Generator(const gv::FontRef& font, const gv::PSFontOptions& options)
      : font_(font),
        options_(options),
        isRenamed_(!options.fontName.empty()),
        fontName_(isRenamed_ ? options.fontName : font->GetFontName()),
        cidKeyed_(options.cidKeyed || (!isRenamed_ && font->GetFontTechnology() == gv::technologyCID)) {
    if (options.keepTrueType && font->GetFontTechnology() == gv::technologyTrueType)
      unlessDamaged([&] { outlines_ = std::make_unique<Outlines>(*font); });
    if (isRenamed_) return;
    const gv::EncodingRef own = font->ownEncoding();
    for (size_t code = 0; code < 256 && !cidKeyed_; ++code) {
      const char byte = static_cast<char>(code);
      size_t length;
      ownCodes_[code] = own->glyph(*font, {&byte, 1}, length);
    }
  }

  size_t DownloadIncr(const gv::PSGlyphs& wanted) override {
    size_ = 0;
    const BXErrorCode error = unlessDamaged([&] {
      Text text;
      if (!begun_) text += cidKeyed_ ? cidFont() : simpleFont();
      begun_ = true;
      if (wanted.all)
        for (uint32_t glyph = 0; glyph < font_->GetNumGlyphs(); ++glyph)
          if (font_->hasGlyph(glyph)) add(glyph, {}, wanted);
      for (size_t i = 0; i < wanted.glyphs.size(); ++i)
        add(wanted.glyphs[i], i < wanted.names.size() ? wanted.names[i] : Text(), wanted);
      text += filled("GlyphDirectory", directory_) + filled("CharStrings", charStrings_);
      if (!encoding_.empty()) text += find() + "/Encoding get\n" + encoding_ + "pop\n";
      for (Text* part : {&directory_, &charStrings_, &encoding_}) part->clear();
      if (CTAVError failed = text.empty() ? CTAVError() : options_.stream->Write(text.data(), text.size()))
        TAVLatchError(failed);
    });
    constexpr int generatorFailed = 6;
    if (error) TAVLatchError(CTAVError("A font could not be written.", "GV", generatorFailed));
    return size_;
  }

  const Text& GetGlyphName(uint32_t glyph) override {
    constexpr size_t longestName = 64;
    Text& given = glyphNames_[glyph];
    if (!given.empty()) return given;
    given = glyph == 0 ? ".notdef" : font_->glyphName(glyph);
    if (glyph != 0 && (given.empty() || given == ".notdef" || given.size() > longestName))
      given = "g" + std::to_string(glyph);
    while (!givenNames_.insert(given).second) given += "." + std::to_string(glyph);
    return given;
  }

  void ClearIncrGlyphList() override {
    names_.clear();
    glyphs_.clear();
  }

 private:
  int unitsPerEm() const { return font_->GetUnitsPerEm(); }

  /* Returns PostScript code that pushes `bytes` as a string, and counts the printer memory that this takes.
   * Data that is too long for a string becomes an empty string. */
  Text string(ByteSpan bytes) {
    constexpr size_t overheadOfString = 16;
    size_ += bytes.size() + overheadOfString;
    if (bytes.size() > longestString) bytes = {};
    /* `readstring` refuses an empty string. */
    if (!options_.binary || bytes.empty() || looksLikeComment(bytes)) return hexadecimal(bytes);
    return " currentfile " + std::to_string(bytes.size()) + " string readstring " +
           Text(bytes.begin(), bytes.end()) + " pop ";
  }

  Vector<uint8_t> charstring(uint32_t glyph) {
    graphics::Path path;
    font_->outline(glyph, path);
    Vector<uint8_t> made;
    const auto make = [&] { made = Type1Charstring(path, font_->width(glyph), unitsPerEm()); };
    if (unlessDamaged(make) || made.size() > longestString) return Type1Charstring({}, 0, unitsPerEm());
    return made;
  }

  Text matrix(double scale) const {
    return "/FontMatrix[" + number(scale) + " 0 0 " + number(scale) + " 0 0]def\n";
  }

  /* Returns the entries that Type 42 fonts and Type 2 CIDFonts share. */
  Text trueTypeParts() const {
    return matrix(1) + "/GlyphDirectory 256 dict def/sfnts" + outlines_->strings(!cidKeyed_) + "def\n";
  }

  /* Returns PostScript code that defines a Type 1 or Type 42 font with only the glyph .notdef. */
  Text simpleFont() {
    Text text = "20 dict begin/FontName" + name(fontName_) +
                "def/PaintType 0 def/FontBBox[0 0 0 0]def\n"
                "/Encoding 256 array 0 1 255{1 index exch/.notdef put}for def/CharStrings " +
                std::to_string((isRenamed_ ? 0 : std::min(font_->GetNumGlyphs(), 0xFFFFu)) + 257) +
                " dict def\n";
    if (outlines_)
      text += "/FontType 42 def" + trueTypeParts();
    else
      text += "/FontType 1 def" + matrix(1.0 / unitsPerEm()) +
              "/Private 8 dict dup begin/BlueValues[]def/MinFeature{16 16}def/password 5839 def end def\n";
    text += outlines_ ? "CharStrings/.notdef 0 put GlyphDirectory 0" + string(outlines_->data(0, cidKeyed_)) +
                            "put\n"
                      : "CharStrings/.notdef" + string(charstring(0)) + "put\n";
    return text + name(fontName_) + "currentdict end definefont pop\n";
  }

  /* Returns PostScript code that defines a CIDFont with only CID 0, and a Type 0 font on top of it. */
  Text cidFont() {
    Text text =
        "20 dict begin/CIDFontName" + name(fontName_) +
        "def/PaintType 0 def/FontBBox[0 0 0 0]def/CIDCount 65536 def/GDBytes 2 def\n"
        "/CIDSystemInfo 3 dict dup begin/Registry(Adobe)def/Ordering(Identity)def/Supplement 0 def end def\n";
    if (outlines_)
      text +=
          "/CIDFontType 2 def/CIDMap 0 def/Encoding 256 array def/CharStrings 1 dict dup/.notdef 0 put "
          "def/MetricsCount 2 def" +
          trueTypeParts();
    else
      text += "/CIDFontType 0 def/FDBytes 0 def/CIDMapOffset 0 def" + matrix(1) +
              "/GlyphDirectory 256 dict def/FDArray[8 dict begin/FontName" + name(fontName_) +
              "def/FontType 1 def/PaintType 0 def" + matrix(1.0 / unitsPerEm()) +
              "/Private 12 dict dup begin/BlueValues[]def/MinFeature{16 16}def/password 5839 "
              "def/SubrMapOffset 0 def/SDBytes 0 def/SubrCount 0 def end def currentdict end]def\n";
    text += "GlyphDirectory 0" + string(outlines_ ? outlines_->data(0, cidKeyed_) : charstring(0)) + "put\n";
    return text + name(fontName_) + "currentdict end/CIDFont defineresource pop\n" +
           name(fontName_ + "-Identity-H") + "/Identity-H[" + name(fontName_) +
           "/CIDFont findresource]composefont pop\n";
  }

  void add(uint32_t glyph, const Text& wantedName, const gv::PSGlyphs& wanted) {
    if ((glyph > 0xFFFF && (cidKeyed_ || !isRenamed_)) || (outlines_ && glyph >= outlines_->size())) return;
    if (outlines_ || cidKeyed_) addToDirectory(glyph);
    if (cidKeyed_) return;
    const Text& glyphName = wantedName.empty() ? GetGlyphName(glyph) : wantedName;
    if (glyphName != ".notdef" && names_.insert(glyphName).second)
      charStrings_ += "dup " + name(glyphName) +
                      (outlines_ ? std::to_string(glyph) + " " : string(charstring(glyph))) + "put\n";
    const auto& codes = wanted.codes ? *wanted.codes : ownCodes_;
    for (size_t code = 0; code < 256 && glyph != 0; ++code)
      if (codes[code] == glyph) encoding_ += "dup " + std::to_string(code) + name(glyphName) + "put\n";
  }

  /* Collects the GlyphDirectory entries of a glyph and of its components, unless they were written before. */
  void addToDirectory(uint32_t first) {
    for (Vector<uint32_t> waiting(1, first); !waiting.empty();) {
      const uint32_t glyph = waiting.back();
      waiting.pop_back();
      if ((outlines_ && glyph >= outlines_->size()) || !glyphs_.insert(glyph).second) continue;
      if (glyph != 0) /* glyph 0 was written with the font dictionary */
        directory_ += "dup " + std::to_string(glyph) +
                      string(outlines_ ? outlines_->data(glyph, cidKeyed_) : charstring(glyph)) + "put\n";
      if (!outlines_) continue;
      for (uint16_t part : outlines_->parts(glyph)) waiting.push_back(part);
    }
  }

  Text find() const { return name(fontName_) + (cidKeyed_ ? "/CIDFont findresource" : "findfont"); }

  /* Returns PostScript code that adds `entries` to one of the font's dictionaries. The allocation mode
   * (local or global VM) is switched to that of the dictionary. The code avoids `begin`, since a glyph
   * name could then shadow an operator. */
  Text filled(const char* dictionary, const Text& entries) const {
    if (entries.empty()) return {};
    return find() + "/" + dictionary +
           " get\n/setglobal where{pop currentglobal 1 index gcheck setglobal}{false}ifelse exch\n" +
           entries + "pop/setglobal where{pop setglobal}{pop}ifelse\n";
  }

  const gv::FontRef font_;
  const gv::PSFontOptions options_;
  const bool isRenamed_; /* the caller has given the font a name, and chooses the codes of its glyphs */
  const Text fontName_;
  const bool cidKeyed_;
  std::unique_ptr<Outlines> outlines_;      /* null: glyphs are converted to Type 1 charstrings */
  std::array<uint32_t, 256> ownCodes_ = {}; /* the glyph of each code in the font's built-in encoding */

  bool begun_ = false;
  size_t size_ = 0; /* estimated bytes of printer memory for the current DownloadIncr call */
  std::unordered_map<uint32_t, Text> glyphNames_;
  std::unordered_set<Text> givenNames_;
  std::set<Text> names_;                    /* the glyph names already written to CharStrings */
  std::set<uint32_t> glyphs_;               /* the glyph IDs already written to GlyphDirectory */
  Text directory_, charStrings_, encoding_; /* entries collected by the current DownloadIncr call */
};

}  // namespace

gv::PSFontGeneratorRef NewPSFontGenerator(const gv::FontRef& font, const gv::PSFontOptions& options) {
  if (!font || !options.stream) return {};
  if (font->GetFontTechnology() >= gv::technologyOCF && options.fontName.empty()) return {};
  const gv::FontRef designed =
      options.designVector.empty() ? gv::FontRef() : font->withDesign(options.designVector);
  return TAVMake<Generator>(designed ? designed : font, options);
}

}  // namespace tovk
