#include "fonts/cff/writer.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "fonts/cff/dict.h"
#include "fonts/cff/standard.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* FSType and OrigFontType are stored in the PostScript string of the Top DICT. */
void addSettings(FontTopDict& top) {
  constexpr const char* origins[] = {"Type1", "CID", "TrueType", "OCF"};
  if (top.FSType != -1)
    top.PostScript += "/FSType " + String(std::to_string(top.FSType)) + " def";
  else if (top.OrigFontType >= 0 && top.OrigFontType < 4)
    top.PostScript += "/OrigFontType /" + String(origins[top.OrigFontType]) + " def";
}

/* Whether each glyph has exactly the code that the predefined `encoding` gives to the glyph's name. */
bool isPredefined(int encoding, const Vector<const Vector<uint8_t>*>& codes, const Vector<uint16_t>& ids) {
  std::array<int, cffStandardStrings> codeOf;
  codeOf.fill(-1);
  const auto& strings = cffEncoding(encoding);
  for (int code = 0; code < 256; ++code)
    if (strings[static_cast<size_t>(code)] != 0) codeOf[strings[static_cast<size_t>(code)]] = code;
  for (size_t i = 0; i < ids.size(); ++i) {
    const int code = codes[i]->empty() ? -1 : codes[i]->front();
    if (codes[i]->size() > 1 || code != (ids[i] < cffStandardStrings ? codeOf[ids[i]] : -1)) return false;
  }
  return true;
}

/* Returns the first predefined charset that begins with these string IDs, which leave out that of .notdef. */
std::optional<CffPredefinedCharset> findPredefinedCharset(const Vector<uint16_t>& ids) {
  for (CffPredefinedCharset charset : {cffISOLatinCharset, cffExpertCharset, cffExpertSubsetCharset}) {
    size_t matching = 0;
    while (matching < ids.size() && cffCharsetString(charset, matching + 1) == ids[matching]) ++matching;
    if (matching == ids.size()) return charset;
  }
  return std::nullopt;
}

/* Returns the index of the Font DICT in `earlier` that equals `fd`, or nullopt if `fd` is new. Raises
 * badFontProgram if `earlier` has only a different DICT under the same FontName. Subsets of one font may
 * differ in initialRandomSeed, so that entry is not compared. */
std::optional<size_t> CffWriteCheckFDs(std::span<const FontFDDict> earlier, FontFDDict fd) {
  for (size_t i = 0; i < earlier.size(); ++i) {
    fd.Private.initialRandomSeed = earlier[i].Private.initialRandomSeed;
    if (earlier[i] == fd) return i;
  }
  requireFont(std::ranges::count(earlier, fd.FontName, &FontFDDict::FontName) == 0);
  return std::nullopt;
}

}  // namespace

void CffWrite::CffWriteMergeFDs(const Vector<FontFDDict>& fds) {
  fdMap_.clear();
  const size_t earlierCount = fds_.size();
  for (FontFDDict fd : fds) {
    if (!cidKeyed_) fd.FontName.clear(); /* only the Font DICTs of a CID-keyed font have names */
    const std::optional<size_t> equal = CffWriteCheckFDs(std::span(fds_).first(earlierCount), fd);
    if (!equal) fds_.push_back(std::move(fd));
    fdMap_.push_back(checkedCast<uint8_t>(equal.value_or(fds_.size() - 1), err::badFontProgram));
  }
}

void CffWrite::Store(const FontGlyphInfo& info, double width, Vector<uint8_t> charstring) {
  requireFont(info.FD < fdMap_.size() && std::fabs(width) <= INT16_MAX);
  const auto [number, isNew] = [&] {
    if (cidKeyed_) {
      const auto [entry, inserted] = byCID_.try_emplace(info.CID, glyphs_.size());
      return std::pair(entry->second, inserted);
    }
    requireFont(!info.name.empty());
    const auto [entry, inserted] = byName_.try_emplace(String(info.name), glyphs_.size());
    return std::pair(entry->second, inserted);
  }();
  if (isNew) {
    requireFont(glyphs_.size() < 0xFFFF && (bytes_ += charstring.size()) <= limits::charstrings);
    glyphs_.push_back({String(info.name), info.CID, fdMap_[info.FD], {}, width, std::move(charstring)});
  } else {
    requireFont(glyphs_[number].charstring == charstring && glyphs_[number].FD == fdMap_[info.FD]);
  }
  if (!cidKeyed_) addCodes(number, info.codes);
}

void CffWrite::addCodes(size_t glyph, const Vector<uint8_t>& codes) {
  for (uint8_t code : codes) {
    const auto [entry, isNew] = byCode_.try_emplace(code, glyph);
    requireFont(entry->second == glyph);
    if (isNew) glyphs_[glyph].codes.push_back(code);
  }
}

void CffWrite::dropUnusedFDs() {
  Vector<int> newIndex(fds_.size(), -1);
  for (const Glyph& glyph : glyphs_) newIndex[glyph.FD] = 0;
  int next = 0;
  for (size_t i = 0; i < fds_.size(); ++i) {
    if (newIndex[i] < 0) continue;
    newIndex[i] = next;
    if (static_cast<size_t>(next) != i) fds_[static_cast<size_t>(next)] = std::move(fds_[i]);
    ++next;
  }
  fds_.resize(static_cast<size_t>(next));
  for (Glyph& glyph : glyphs_) glyph.FD = static_cast<uint8_t>(newIndex[glyph.FD]);
}

/* .notdef comes first, then the glyphs by CID or by code; unencoded ones last. */
void CffWrite::sortGlyphs() {
  auto key = [&](const Glyph& glyph) {
    const bool isFirst = cidKeyed_ ? glyph.CID == 0 : glyph.name == ".notdef";
    const int code = glyph.codes.empty() ? UINT8_MAX + 1 : glyph.codes.front();
    return std::tuple(!isFirst, cidKeyed_ ? glyph.CID : code, std::string_view(glyph.name));
  };
  std::sort(glyphs_.begin(), glyphs_.end(), [&](const Glyph& a, const Glyph& b) { return key(a) < key(b); });
  requireFont(!glyphs_.empty() && !std::get<0>(key(glyphs_[0])));
}

/* Chooses the default and nominal width of each Font DICT, and puts the other widths into the charstrings. */
Vector<CffWidths> CffWrite::prependWidths() {
  Vector<Vector<double>> byFD(fds_.size());
  for (const Glyph& glyph : glyphs_) byFD[glyph.FD].push_back(glyph.width);
  Vector<CffWidths> widths;
  for (Vector<double>& all : byFD) widths.push_back(chooseWidths(std::move(all)));
  for (Glyph& glyph : glyphs_) {
    if (glyph.width == widths[glyph.FD].standard) continue;
    ByteWriter width;
    writeCharstringNumber(width, glyph.width - widths[glyph.FD].nominal);
    glyph.charstring.insert(glyph.charstring.begin(), width.data.begin(), width.data.end());
  }
  return widths;
}

/* The part of the font that follows the INDEXes at its head; it begins with the charset, if any. The offsets
 * in this record are in bytes from the start of `out`. */
struct CffWrite::Body {
  ByteWriter out;
  std::optional<CffPredefinedCharset> predefinedCharset;
  std::optional<CffPredefinedEncoding> predefinedEncoding;
  size_t encodingOrFDSelect = 0, charStrings = 0;
  Vector<size_t> privates, privateSizes;
};

CffWrite::Body CffWrite::writeBody(CffStrings& strings) {
  const Vector<CffWidths> widths = prependWidths();
  Vector<uint16_t> ids;
  Vector<const Vector<uint8_t>*> codes;
  Vector<uint8_t> fds;
  Vector<ByteSpan> charstrings;
  for (const Glyph& glyph : glyphs_) {
    fds.push_back(glyph.FD);
    charstrings.push_back(glyph.charstring);
    if (&glyph == &glyphs_.front()) continue;
    ids.push_back(cidKeyed_ ? glyph.CID : CffWriteStringId(strings, glyph.name));
    codes.push_back(&glyph.codes);
  }

  Body body;
  ByteWriter& out = body.out;
  if (!cidKeyed_ || ids.empty()) body.predefinedCharset = findPredefinedCharset(ids);
  if (!body.predefinedCharset) writeCharset(out, ids);
  body.encodingOrFDSelect = out.data.size();
  if (cidKeyed_)
    writeFDSelect(out, fds);
  else if (isPredefined(cffStandardEncoding, codes, ids))
    body.predefinedEncoding = cffStandardEncoding;
  else if (isPredefined(cffExpertEncoding, codes, ids))
    body.predefinedEncoding = cffExpertEncoding;
  else
    writeEncoding(out, codes, ids);
  body.charStrings = out.data.size();
  writeCffIndex(out, charstrings);
  for (size_t i = 0; i < fds_.size(); ++i) {
    body.privates.push_back(out.data.size());
    writePrivateDict(out, fds_[i].Private);
    if (widths[i].standard != 0) writeDictEntry(out, cffDefaultWidthX, {widths[i].standard});
    if (widths[i].nominal != 0) writeDictEntry(out, cffNominalWidthX, {widths[i].nominal});
    body.privateSizes.push_back(out.data.size() - body.privates.back());
  }
  return body;
}

/* `start` is the byte offset of `body` from the start of the font, here and in writeHead. */
void CffWrite::writeFDArray(ByteWriter& out, const Body& body, size_t start, CffStrings& strings) const {
  Vector<ByteWriter> dicts(fds_.size());
  Vector<ByteSpan> elements;
  for (size_t i = 0; i < fds_.size(); ++i) {
    writeFontDict(dicts[i], fds_[i], strings);
    writeDictOffset(dicts[i], cffPrivate, {body.privateSizes[i], start + body.privates[i]});
    elements.push_back(dicts[i].data);
  }
  writeCffIndex(out, elements);
}

/* Returns the header, followed by the INDEXes of names, Top DICTs, strings and global subroutines. */
ByteWriter CffWrite::writeHead(const FontTopDict& top, const Body& body, size_t start,
                               CffStrings& strings) const {
  ByteWriter dict;
  writeTopDict(dict, top, strings);
  if (body.predefinedCharset != cffISOLatinCharset)
    writeDictOffset(dict, cffCharset, {body.predefinedCharset ? size_t{*body.predefinedCharset} : start});
  if (!cidKeyed_ && body.predefinedEncoding != cffStandardEncoding)
    writeDictOffset(dict, cffEncodingOp,
                    {body.predefinedEncoding ? size_t{cffExpertEncoding} : start + body.encodingOrFDSelect});
  writeDictOffset(dict, cffCharStrings, {start + body.charStrings});
  if (cidKeyed_) {
    writeDictOffset(dict, cffFDSelect, {start + body.encodingOrFDSelect});
    writeDictOffset(dict, cffFDArray, {start + body.out.data.size()});
    /* The FDArray is written last, but its names must be in the String INDEX below. */
    for (const FontFDDict& fd : fds_)
      if (!fd.FontName.empty()) CffWriteStringId(strings, fd.FontName);
  } else {
    if (fds_[0].PaintType != 0) writeDictEntry(dict, cffPaintType, {fds_[0].PaintType});
    if (!fds_[0].FontMatrix.empty()) writeDictEntry(dict, cffFontMatrix, fds_[0].FontMatrix);
    writeDictOffset(dict, cffPrivate, {body.privateSizes[0], start + body.privates[0]});
  }
  constexpr uint8_t major = 1, minor = 0, headerSize = 4, offSizeNotYetKnown = 0;
  ByteWriter head = {{major, minor, headerSize, offSizeNotYetKnown}};
  writeCffIndex(head, {ByteSpan(reinterpret_cast<const uint8_t*>(top.name.data()), top.name.size())});
  writeCffIndex(head, {ByteSpan(dict.data)});
  writeCffIndex(head, strings.custom);
  writeCffIndex(head, {});
  return head;
}

Vector<uint8_t> CffWrite::Write(FontTopDict top) {
  CffWriteEndFont(top);
  return CffWriteEndSet(top);
}

/* Puts the glyphs and Font DICTs into their final order, and completes `top` to match them. */
void CffWrite::CffWriteEndFont(FontTopDict& top) {
  sortGlyphs();
  dropUnusedFDs();
  top.cidKeyed = cidKeyed_;
  if (cidKeyed_) top.CIDCount = glyphs_.back().CID + 1;
  addSettings(top);
}

/* Lays out the CFF data, and returns it. */
Vector<uint8_t> CffWrite::CffWriteEndSet(const FontTopDict& top) {
  CffStrings strings;
  const Body body = writeBody(strings);
  /* The offsets in the head depend on its size, and larger offsets take more bytes. So the head is written
   * until it stops growing. */
  ByteWriter out;
  size_t start;
  do {
    start = out.data.size();
    out = writeHead(top, body, start, strings);
  } while (out.data.size() != start);
  out.bytes(body.out.data);
  if (cidKeyed_) writeFDArray(out, body, start, strings);
  constexpr size_t offSizePosition = 3; /* the header's last byte */
  out.data[offSizePosition] = cffOffsetSize(out.data.size());
  return std::move(out.data);
}

}  // namespace tovk
