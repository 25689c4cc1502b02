#include "fonts/cff/reader.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numeric>

#include "fonts/cff/dict.h"
#include "fonts/cff/standard.h"
#include "fonts/sfnt/reader.h"
#include "support/limits.h"

namespace tovk {
namespace {

constexpr uint8_t majorVersion = 1;
constexpr uint32_t lastPredefinedCharset = 2; /* a larger charset operand is an offset */
constexpr size_t mostFontDicts = 256;         /* an FD index is one byte */

/* Sets the boolean entries that are neither 0 nor 1 to 0. */
void FontCheck(FontTopDict& top) {
  const auto normalize = [](double& flag) { flag = flag == 1; };
  normalize(top.isFixedPitch);
  for (FontFDDict& fd : top.FDArray) {
    normalize(fd.Private.ForceBold);
    normalize(fd.Private.LanguageGroup);
  }
}

class CffReader {
 public:
  CffReader(ByteSpan data, uint32_t number) : font_(new CffFont), data_(data), number_(number) {}

  std::unique_ptr<CffFont> read() {
    if (isSfnt(data_)) unwrapOpenType();
    ByteReader reader(data_);
    requireFont(reader.u8() == majorVersion);
    reader.skip(1);           /* the minor version */
    reader.seek(reader.u8()); /* to the end of the header */
    const CffIndex names(reader), topDicts(reader);
    strings_ = CffIndex(reader);
    globalSubrs_ = CffIndex(reader);
    requireFont(names.size() == 1);
    top_.name = names.text(0);
    readTopDict(topDicts[0]);
    FontCheck(top_);
    readCharStrings();
    readCharset();
    if (top_.cidKeyed)
      readFDSelect();
    else
      readEncoding();
    return std::move(font_);
  }

 private:
  /* Narrows `data_` to the CFF table of an OpenType font, and reads the font's embedding permissions. */
  void unwrapOpenType() {
    constexpr size_t fsTypeOffset = 8, singPermissionsOffset = 6;
    const SfntReadCtx sfnt = SfntReadStartFont(data_, number_);
    requireFont(sfnt.version == fourCharacters("OTTO"));
    if (const ByteSpan os2 = sfnt.Table(fourCharacters("OS/2")); !os2.empty())
      top_.FSType = u16At(os2, fsTypeOffset);
    const ByteSpan sing = sfnt.Table(fourCharacters("SING"));
    if (!sing.empty() && !SfntFindTable(sfnt, fourCharacters("name")))
      top_.FSType = u16At(sing, singPermissionsOffset);
    data_ = sfnt.Table(fourCharacters("CFF "));
  }

  /* Returns the string with this string ID. A hostile font could refer to one long string many times, and
   * each reference makes a copy. So the bytes are counted in `sharedBytes_`, and their total is limited. */
  std::string_view CffReadSidString(double number) {
    const auto id = saturate<uint16_t>(number);
    const std::string_view text =
        id < cffStandardStrings ? cffStandardString(id) : strings_.text(id - cffStandardStrings);
    requireFont((sharedBytes_ += text.size()) <= limits::fontTexts);
    return text;
  }

  /* ---- Dictionaries ---- */

  /* Stores a DICT entry in `record`. Returns false if `fields` does not list the operator. */
  template <class Record, size_t count>
  bool storeField(const CffField<Record> (&fields)[count], Record& record, uint16_t op,
                  const Vector<double>& operands) {
    auto field =
        std::find_if(std::begin(fields), std::end(fields), [&](const auto& f) { return f.op == op; });
    if (field == std::end(fields)) return false;
    requireFont(!operands.empty());
    if (auto* number = std::get_if<double Record::*>(&field->place)) {
      record.** number = operands[0];
    } else if (auto* text = std::get_if<String Record::*>(&field->place)) {
      record.** text = CffReadSidString(operands[0]);
    } else {
      requireFont(operands.size() <= field->most);
      Vector<double>& values = record.*std::get<Vector<double> Record::*>(field->place);
      values = operands;
      for (size_t i = 1; field->deltas && i < values.size(); ++i) values[i] += values[i - 1];
    }
    return true;
  }

  void readTopDict(ByteSpan dict) {
    FontFDDict only; /* a font without CIDs has the entries of its one Font DICT in the Top DICT */
    CffReadDict(dict, [&](uint16_t op, const Vector<double>& operands) {
      if (storeField(cffTopFields, top_, op, operands)) return;
      switch (op) {
        case cffROS:
          requireFont(operands.size() >= 3);
          top_.cidKeyed = true;
          top_.Registry = CffReadSidString(operands[0]);
          top_.Ordering = CffReadSidString(operands[1]);
          top_.Supplement = operands[2];
          break;
        case cffFontMatrix: top_.FontMatrix = matrixOf(operands); break;
        case cffFontBBox: top_.FontBBox = firstOf(operands, 4); break;
        case cffCIDFontType: requireFont(!operands.empty() && operands[0] == 0); break;
        case cffCharset: charset_ = offsetOf(operands); break;
        case cffEncodingOp: encoding_ = offsetOf(operands); break;
        case cffCharStrings: charStrings_ = offsetOf(operands); break;
        case cffFDArray: fdArray_ = offsetOf(operands); break;
        case cffFDSelect: fdSelect_ = offsetOf(operands); break;
        default: readFontDictEntry(only, op, operands);
      }
    });
    readPostScript();
    if (!top_.cidKeyed) {
      only.FontName = top_.name;
      only.FontMatrix = emptyIfDefault(std::exchange(top_.FontMatrix, {}));
      addFontDict(std::move(only));
    } else {
      readFDArray();
    }
  }

  void readFDArray() {
    requireFont(fdArray_ != 0);
    ByteReader reader(data_, fdArray_);
    const CffIndex dicts(reader);
    requireFont(dicts.size() >= 1 && dicts.size() <= mostFontDicts);
    /* Without a matrix of its own, a Font DICT would have only the one at the top, and not the default. */
    const bool topHasMatrix = !top_.FontMatrix.empty() && top_.FontMatrix != Vector<double>{1, 0, 0, 1, 0, 0};
    for (size_t i = 0; i < dicts.size(); ++i) {
      FontFDDict fd;
      privateSeen_ = false;
      CffReadDict(dicts[i], [&](uint16_t op, const Vector<double>& operands) {
        if (op == cffFontMatrix)
          fd.FontMatrix = topHasMatrix ? matrixOf(operands) : emptyIfDefault(matrixOf(operands));
        else
          readFontDictEntry(fd, op, operands);
      });
      addFontDict(std::move(fd));
    }
  }

  void readFontDictEntry(FontFDDict& fd, uint16_t op, const Vector<double>& operands) {
    auto first = [&] {
      requireFont(!operands.empty());
      return operands[0];
    };
    switch (op) {
      case cffPaintType: fd.PaintType = first(); break;
      case cffFontName: fd.FontName = CffReadSidString(first()); break;
      case cffCharstringType: requireFont(first() == 2); break;
      case cffPrivate:
        requireFont(operands.size() >= 2);
        private_ = bytesAt(data_, saturate<uint32_t>(operands[1]), saturate<uint32_t>(operands[0]));
        privateSeen_ = true;
        break;
      case cffSyntheticBase:
      case cffMultipleMaster:
      case cffChameleon: requireFont(false);
      default: break; /* other operators are ignored */
    }
  }

  static Vector<double> firstOf(const Vector<double>& operands, ptrdiff_t count) {
    requireFont(std::ssize(operands) >= count);
    return {operands.begin(), operands.begin() + count};
  }
  static Vector<double> matrixOf(const Vector<double>& operands) {
    requireFont(firstOf(operands, 4) != Vector<double>(4));
    return firstOf(operands, 6);
  }
  static Vector<double> emptyIfDefault(Vector<double> matrix) {
    return matrix == Vector<double>{0.001, 0, 0, 0.001, 0, 0} ? Vector<double>() : matrix;
  }

  uint32_t offsetOf(const Vector<double>& operands) const {
    requireFont(!operands.empty() && operands[0] >= 0);
    return saturate<uint32_t>(operands[0]);
  }

  /* Completes a Font DICT with its Private DICT and local subroutines. */
  void addFontDict(FontFDDict fd) {
    requireFont(privateSeen_ && (sharedBytes_ += private_.size()) <= limits::fontTexts);
    T2ParseParams& program = font_->programs.emplace_back();
    program.globalSubrs = globalSubrs_;
    CffReadDict(private_, [&](uint16_t op, const Vector<double>& operands) {
      if (storeField(cffPrivateFields, fd.Private, op, operands)) return;
      if (op == cffSubrs) {
        ByteReader reader(data_, static_cast<size_t>(private_.data() - data_.data()) + offsetOf(operands));
        program.localSubrs = CffIndex(reader);
      } else if (op == cffDefaultWidthX || op == cffNominalWidthX) {
        requireFont(!operands.empty());
        (op == cffDefaultWidthX ? program.defaultWidth : program.nominalWidth) = operands[0];
      } else if (op == cffLenIV) {
        requireFont(operands.size() == 1 && operands[0] == -1);
      }
    });
    program.countersAsGiven = fd.Private.LanguageGroup == 1;
    top_.FDArray.push_back(std::move(fd));
  }

  /* Takes FSType and OrigFontType out of the PostScript string. The fsType of an OS/2 table has priority. */
  void readPostScript() {
    String& text = top_.PostScript;
    if (const String value = takeSetting(text, "/FSType"); !value.empty()) {
      uint32_t type = 0;
      const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), type);
      requireFont(error == std::errc() && end == value.data() + value.size() && type <= 0xFFFF);
      if (top_.FSType == -1) top_.FSType = static_cast<int32_t>(type);
    }
    if (const String value = takeSetting(text, "/OrigFontType"); !value.empty()) {
      constexpr std::string_view types[] = {"/Type1", "/CID", "/TrueType", "/OCF"};
      const auto* found = std::find(std::begin(types), std::end(types), value);
      requireFont(found != std::end(types));
      top_.OrigFontType = static_cast<int32_t>(found - types);
    }
    if (text.find_first_not_of(" \t\r\n\f") == text.npos) text.clear();
  }

  /* Cuts "KEY VALUE def" out of the text and returns the value. */
  static String takeSetting(String& text, std::string_view key) {
    constexpr const char* space = " \t\r\n\f";
    const size_t at = text.find(key);
    if (at == text.npos) return {};
    const size_t value = text.find_first_not_of(space, at + key.size());
    const size_t valueEnd = text.find_first_of(space, value);
    const size_t def = text.find_first_not_of(space, valueEnd);
    requireFont(def != text.npos && text.compare(def, 3, "def") == 0);
    String taken = text.substr(value, valueEnd - value);
    text.erase(at, def + 3 - at);
    return taken;
  }

  /* ---- Glyphs ---- */

  void readCharStrings() {
    requireFont(charStrings_ != 0);
    ByteReader reader(data_, charStrings_);
    const CffIndex charStrings(reader);
    requireFont(charStrings.size() > 0);
    font_->glyphs.resize(charStrings.size());
    for (size_t i = 0; i < charStrings.size(); ++i) {
      font_->glyphs[i].charstring = charStrings[i];
      requireFont(!charStrings[i].empty());
    }
  }

  /* Reads the charset, which gives the CID or the string ID (name) of each glyph. */
  void readCharset() {
    const size_t count = font_->glyphs.size();
    ids_.assign(count, 0);
    if (charset_ <= lastPredefinedCharset && top_.cidKeyed) {
      /* The predefined charsets list glyph names, so they do not apply. Each CID is the glyph ID. */
      std::iota(ids_.begin(), ids_.end(), uint16_t{0});
    } else if (charset_ <= lastPredefinedCharset) {
      for (size_t i = 0; i < count; ++i)
        ids_[i] = cffCharsetString(static_cast<int>(charset_), i).value_or(0);
    } else {
      ByteReader reader(data_, charset_);
      const uint8_t format = reader.u8();
      /* Format 0 lists single IDs. In formats 1 and 2 each ID begins a run, whose length follows in 1 or 2
       * bytes. */
      requireFont(format <= 2);
      for (size_t glyph = 1; glyph < count;) {
        uint16_t id = reader.u16();
        size_t run = 1 + (format == 0 ? 0 : reader.number(format));
        for (; run > 0 && glyph < count; --run) ids_[glyph++] = id++;
      }
    }
    for (size_t i = 0; i < count; ++i) {
      if (top_.cidKeyed)
        font_->glyphs[i].CID = ids_[i];
      else
        font_->glyphs[i].name = CffReadSidString(ids_[i]);
    }
    if (!top_.cidKeyed) findStandardGlyphs();
  }

  void findStandardGlyphs() {
    const auto& standard = cffEncoding(cffStandardEncoding);
    Vector<uint16_t> glyphOf(cffStandardStrings);
    for (size_t i = 0; i < ids_.size(); ++i)
      if (ids_[i] < cffStandardStrings) glyphOf[ids_[i]] = static_cast<uint16_t>(i);
    for (size_t code = 0; code < 256; ++code)
      if (standard[code] != 0) font_->standardGlyphs[code] = glyphOf[standard[code]];
  }

  void readEncoding() {
    Vector<FontGlyphInfo>& glyphs = font_->glyphs;
    if (encoding_ <= cffExpertEncoding) {
      const auto& encoding = cffEncoding(static_cast<int>(encoding_));
      std::array<uint8_t, cffStandardStrings> codeOf{};
      for (size_t code = 0; code < 256; ++code)
        if (encoding[code] != 0) codeOf[encoding[code]] = static_cast<uint8_t>(code);
      for (size_t i = 0; i < glyphs.size(); ++i)
        if (ids_[i] < cffStandardStrings && codeOf[ids_[i]] != 0) glyphs[i].codes.push_back(codeOf[ids_[i]]);
      return;
    }
    ByteReader reader(data_, encoding_);
    const uint8_t format = reader.u8();
    requireFont((format & ~cffHasSupplements) <= 1);
    size_t glyph = 1;
    for (uint8_t entries = reader.u8(); entries > 0; --entries) {
      uint8_t code = reader.u8();
      size_t run = 1 + ((format & ~cffHasSupplements) == 0 ? 0 : reader.u8());
      for (; run > 0 && glyph < glyphs.size(); --run) glyphs[glyph++].codes.push_back(code++);
    }
    if (!(format & cffHasSupplements)) return;
    for (uint8_t entries = reader.u8(); entries > 0; --entries) {
      const uint8_t code = reader.u8();
      const auto found = std::find(ids_.begin(), ids_.end(), reader.u16());
      requireFont(found != ids_.end());
      glyphs[static_cast<size_t>(found - ids_.begin())].codes.push_back(code);
    }
  }

  void readFDSelect() {
    Vector<FontGlyphInfo>& glyphs = font_->glyphs;
    requireFont(fdSelect_ != 0);
    ByteReader reader(data_, fdSelect_);
    const uint8_t format = reader.u8();
    requireFont(format == 0 || format == 3);
    if (format == 0) {
      for (FontGlyphInfo& glyph : glyphs) glyph.FD = reader.u8();
    } else {
      const uint16_t ranges = reader.u16();
      size_t first = reader.u16();
      for (uint16_t i = 0; i < ranges; ++i) {
        const uint8_t fd = reader.u8();
        const size_t next = reader.u16();
        /* `first` never goes back, so ranges that are out of order cannot make this quadratic. */
        for (; first < std::min(next, glyphs.size()); ++first) glyphs[first].FD = fd;
      }
    }
    for (const FontGlyphInfo& glyph : glyphs) requireFont(glyph.FD < top_.FDArray.size());
  }

  std::unique_ptr<CffFont> font_;
  FontTopDict& top_ = font_->top;
  ByteSpan data_;
  const uint32_t number_; /* the index of the font in an OpenType collection */
  CffIndex strings_, globalSubrs_;
  uint64_t sharedBytes_ = 0; /* total size of the strings and Private DICTs read, counting each use */
  /* The byte offsets in `data_` that the Top DICT gives; 0 for an absent entry. */
  uint32_t charset_ = 0, encoding_ = 0, charStrings_ = 0, fdArray_ = 0, fdSelect_ = 0;
  ByteSpan private_; /* the Private DICT of the Font DICT being read */
  bool privateSeen_ = false;
  Vector<uint16_t> ids_; /* the CID or string ID of each glyph */
};

}  // namespace

std::unique_ptr<CffFont> CffReadStartFont(ByteSpan data, uint32_t font) {
  return CffReader(data, font).read();
}

void CffReadIterateGlyphs(const CffFont& font, GlyphCallbacks& glyphs, bool drawAccented) {
  Vector<T2ParseParams> programs = font.programs;
  for (T2ParseParams& program : programs) {
    if (!drawAccented) break;
    program.component = [&font](uint8_t code) {
      const uint16_t glyph = font.standardGlyphs[code];
      return glyph == 0 ? ByteSpan() : font.glyphs[glyph].charstring;
    };
  }
  uint64_t steps = 0;
  for (const FontGlyphInfo& glyph : font.glyphs) {
    const GlyphCallbacks::Extent extent = glyphs.Begin(glyph);
    if (extent == GlyphCallbacks::nothing) continue;
    steps += T2ParseGlyph(glyph.charstring, programs[glyph.FD], glyphs, extent == GlyphCallbacks::widthOnly);
    requireFont(steps <= limits::fontSteps);
    glyphs.End();
  }
}

}  // namespace tovk
