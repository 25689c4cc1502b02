#include "fonts/cff/writer.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "fonts/cff/dict.h"
#include "fonts/cff/standard.h"
#include "fonts/cff/tables.h"
#include "support/limits.h"

namespace tovk {
namespace {

void check(bool condition) { require(condition, err::badFontProgram); }

/* Permissions and origin travel in the font's PostScript text. */
void addSettings(FontTopDict& top) {
  constexpr const char* origins[] = {"Type1", "CID", "TrueType", "OCF"};
  if (top.FSType != -1)
    top.PostScript += "/FSType " + String(std::to_string(top.FSType)) + " def";
  else if (top.OrigFontType >= 0 && top.OrigFontType < 4)
    top.PostScript += "/OrigFontType /" + String(origins[top.OrigFontType]) + " def";
}

/* Whether each glyph has just the code that a predefined encoding gives to its name. */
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

}  // namespace

void CffWrite::MergeFDs(const Vector<FontFDDict>& fds) {
  fdMap_.clear();
  const auto earlier = static_cast<ptrdiff_t>(fds_.size());
  for (FontFDDict fd : fds) {
    if (!cidKeyed_) fd.FontName.clear(); /* the font has a name of its own */
    auto end = fds_.begin() + earlier, found = std::find(fds_.begin(), end, fd);
    if (found == end) {
      check(fds_.size() < 256 && std::none_of(fds_.begin(), end, [&](const FontFDDict& ours) {
              return ours.FontName == fd.FontName;
            }));
      found = fds_.insert(fds_.end(), std::move(fd));
    }
    fdMap_.push_back(static_cast<uint8_t>(found - fds_.begin()));
  }
}

void CffWrite::Store(const FontGlyphInfo& info, double width, Vector<uint8_t> charstring) {
  check(info.FD < fdMap_.size() && std::fabs(width) <= 32767);
  const auto [number, isNew] = [&] {
    if (cidKeyed_) {
      const auto [entry, inserted] = byCID_.try_emplace(info.CID, glyphs_.size());
      return std::pair(entry->second, inserted);
    }
    check(!info.name.empty());
    const auto [entry, inserted] = byName_.try_emplace(String(info.name), glyphs_.size());
    return std::pair(entry->second, inserted);
  }();
  if (isNew) {
    check(glyphs_.size() < 0xFFFF && (bytes_ += charstring.size()) <= limits::charstrings);
    glyphs_.push_back({String(info.name), info.CID, fdMap_[info.FD], {}, width, std::move(charstring)});
  } else {
    check(glyphs_[number].charstring == charstring && glyphs_[number].FD == fdMap_[info.FD]);
  }
  if (!cidKeyed_) AddCodes(number, info.codes);
}

void CffWrite::AddCodes(size_t glyph, const Vector<uint8_t>& codes) {
  for (uint8_t code : codes) {
    const auto [entry, isNew] = byCode_.try_emplace(code, glyph);
    check(entry->second == glyph);
    if (isNew) glyphs_[glyph].codes.push_back(code);
  }
}

void CffWrite::DropUnusedFDs() {
  Vector<int> newPlace(fds_.size(), -1);
  for (const Glyph& glyph : glyphs_) newPlace[glyph.FD] = 0;
  int next = 0;
  for (size_t i = 0; i < fds_.size(); ++i) {
    if (newPlace[i] < 0) continue;
    newPlace[i] = next;
    if (static_cast<size_t>(next) != i) fds_[static_cast<size_t>(next)] = std::move(fds_[i]);
    ++next;
  }
  fds_.resize(static_cast<size_t>(next));
  for (Glyph& glyph : glyphs_) glyph.FD = static_cast<uint8_t>(newPlace[glyph.FD]);
}

Vector<uint8_t> CffWrite::Write(FontTopDict top) {
  /* The glyph for missing characters comes first, then those with a code. */
  auto key = [&](const Glyph& glyph) {
    const bool isFirst = cidKeyed_ ? glyph.CID == 0 : glyph.name == ".notdef";
    const int code = glyph.codes.empty() ? 0x100 : glyph.codes.front();
    return std::tuple(!isFirst, cidKeyed_ ? glyph.CID : code, std::string_view(glyph.name));
  };
  std::sort(glyphs_.begin(), glyphs_.end(), [&](const Glyph& a, const Glyph& b) { return key(a) < key(b); });
  check(!glyphs_.empty() && !std::get<0>(key(glyphs_[0])));
  DropUnusedFDs();
  top.cidKeyed = cidKeyed_;
  addSettings(top);

  CffStrings strings;
  Vector<uint16_t> ids;
  Vector<const Vector<uint8_t>*> codes;
  Vector<uint8_t> fds(1, glyphs_[0].FD);
  for (size_t i = 1; i < glyphs_.size(); ++i) {
    const Glyph& glyph = glyphs_[i];
    ids.push_back(cidKeyed_ ? glyph.CID : strings.Id(glyph.name));
    codes.push_back(&glyph.codes);
    fds.push_back(glyph.FD);
  }

  /* Each charstring begins with the width, unless that is the commonest of its dictionary. */
  Vector<CffWidths> widths;
  for (size_t fd = 0; fd < fds_.size(); ++fd) {
    Vector<double> all;
    for (const Glyph& glyph : glyphs_)
      if (glyph.FD == fd) all.push_back(glyph.width);
    widths.push_back(chooseWidths(std::move(all)));
  }
  Vector<ByteSpan> charstrings;
  for (Glyph& glyph : glyphs_) {
    if (const CffWidths& w = widths[glyph.FD]; glyph.width != w.standard) {
      ByteWriter width;
      writeCharstringNumber(width, glyph.width - w.nominal);
      glyph.charstring.insert(glyph.charstring.begin(), width.data.begin(), width.data.end());
    }
    charstrings.push_back(glyph.charstring);
  }

  /* What stands behind the dictionaries. Offsets count from there until its place is known. */
  ByteWriter body;
  writeCharset(body, ids);
  const size_t encoding = body.data.size();
  int predefined = -1;
  if (cidKeyed_) {
    top.CIDCount = glyphs_.back().CID + 1;
    writeFDSelect(body, fds);
  } else {
    for (int i : {1, 0})
      if (isPredefined(i, codes, ids)) predefined = i;
    if (predefined < 0) writeEncoding(body, codes, ids);
  }
  const size_t charStrings = body.data.size();
  writeCffIndex(body, charstrings);
  Vector<size_t> privates, privateSizes;
  for (size_t i = 0; i < fds_.size(); ++i) {
    privates.push_back(body.data.size());
    writePrivateDict(body, fds_[i].Private);
    if (widths[i].standard != 0) writeDictEntry(body, cffDefaultWidthX, {widths[i].standard});
    if (widths[i].nominal != 0) writeDictEntry(body, cffNominalWidthX, {widths[i].nominal});
    privateSizes.push_back(body.data.size() - privates.back());
  }
  const size_t fdArray = body.data.size();

  /* The first round finds out how much room the dictionaries take. */
  const ByteSpan name(reinterpret_cast<const uint8_t*>(top.name.data()), top.name.size());
  ByteWriter head, tail;
  for (size_t start = 0, round = 0; round < 2; ++round, start = head.data.size()) {
    head = {};
    head.u32(0x01000404);
    writeCffIndex(head, {name});
    ByteWriter dict;
    writeTopDict(dict, top, strings);
    if (!ids.empty()) writeDictOffset(dict, cffCharset, {start});
    if (predefined == 1 || (!cidKeyed_ && predefined < 0))
      writeDictOffset(dict, cffEncodingOp, {predefined < 0 ? start + encoding : 1});
    writeDictOffset(dict, cffCharStrings, {start + charStrings});
    tail = {};
    if (cidKeyed_) {
      writeDictOffset(dict, cffFDSelect, {start + encoding});
      writeDictOffset(dict, cffFDArray, {start + fdArray});
      Vector<ByteWriter> dicts(fds_.size());
      Vector<ByteSpan> elements;
      for (size_t i = 0; i < fds_.size(); ++i) {
        writeFontDict(dicts[i], fds_[i], strings);
        writeDictOffset(dicts[i], cffPrivate, {privateSizes[i], start + privates[i]});
        elements.push_back(dicts[i].data);
      }
      writeCffIndex(tail, elements);
    } else {
      if (fds_[0].PaintType != 0) writeDictEntry(dict, cffPaintType, {fds_[0].PaintType});
      if (!fds_[0].FontMatrix.empty()) writeDictEntry(dict, cffFontMatrix, fds_[0].FontMatrix);
      writeDictOffset(dict, cffPrivate, {privateSizes[0], start + privates[0]});
    }
    writeCffIndex(head, {ByteSpan(dict.data)});
    writeCffIndex(head, strings.custom());
    head.u16(0); /* no global subroutines */
  }
  head.bytes(body.data);
  head.bytes(tail.data);
  return std::move(head.data);
}

}  // namespace tovk
