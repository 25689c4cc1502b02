/*
 * Serializes the parts of a CFF font: strings, INDEXes, charset, encoding, FDSelect and
 * dictionaries, and picks the widths that make charstrings shortest. Where the format offers
 * several encodings of the same data, the functions compare sizes first and write the smaller.
 * Dictionary writers share a CffStrings, which hands out an ID for each text as it is met, so the
 * string INDEX can be complete only after every dictionary and name has been through it.
 */
#include "fonts/cff/tables.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "fonts/cff/dict.h"
#include "fonts/cff/numbers.h"
#include "fonts/cff/standard.h"

namespace tovk {

uint16_t CffWriteStringId(CffStrings& strings, const String& text) {
  if (auto standard = cffStandardStringId(text)) return *standard;
  const size_t next = cffStandardStrings + strings.custom.size();
  // The first text that is not standard gets ID 391, the next 392. A repeated text finds its entry
  // and keeps its ID.
  const auto [entry, isNew] = strings.ids.try_emplace(text, static_cast<uint16_t>(next));
  if (isNew) {
    constexpr size_t lastStringID = 64999;
    requireFont(next <= lastStringID);
    // The span points at the key inside strings.ids, not at `text`, which may be gone by the time
    // the INDEX is written. The keys must therefore stay in place as long as `custom` is used.
    strings.custom.push_back({reinterpret_cast<const uint8_t*>(entry->first.data()), entry->first.size()});
  }
  return entry->second;
}

void writeCffIndex(ByteWriter& out, const Vector<ByteSpan>& elements) {
  requireFont(elements.size() <= 0xFFFF);
  out.u16(static_cast<uint32_t>(elements.size()));
  if (elements.empty()) return;
  // Offsets count from the byte before the data, so the first is 1, and one more than the number
  // of elements is written. Elements of 3 and 5 bytes give 1, 4, 9. The last offset is the largest
  // and decides the size of them all.
  size_t end = 1;
  for (ByteSpan element : elements) end += element.size();
  requireFont(end <= 0xFFFFFFFF);
  const uint8_t size = cffOffsetSize(end);
  out.u8(size);
  uint32_t offset = 1;
  out.number(size, offset);
  for (ByteSpan element : elements) out.number(size, offset += static_cast<uint32_t>(element.size()));
  for (ByteSpan element : elements) out.bytes(element);
}

/* ---- Charset, encoding, FDSelect ---- */

namespace {

/* Consecutive values: `first`, and `more` values after it. */
struct Run {
  uint16_t first, more;
};

/* Groups `values` into runs, in which `more` is at most `mostMore`. */
Vector<Run> runsOf(const Vector<uint16_t>& values, uint16_t mostMore) {
  Vector<Run> runs;
  for (uint16_t value : values) {
    // The sum is an int, so it does not wrap: 0 after 65535 starts a new run. With `mostMore` 0
    // every value is a run of its own.
    if (!runs.empty() && runs.back().first + runs.back().more + 1 == value && runs.back().more < mostMore)
      ++runs.back().more;
    else
      runs.push_back({value, 0});
  }
  return runs;
}

}  // namespace

/* Writes the shortest of three formats: 0 lists every ID, 1 has runs whose length takes one byte, and 2 has
 * runs whose length takes two. */
void writeCharset(ByteWriter& out, const Vector<uint16_t>& ids) {
  const Vector<Run> runs[] = {runsOf(ids, 0), runsOf(ids, UINT8_MAX), runsOf(ids, UINT16_MAX)};
  // The format number is also the index into `runs` and the byte size of a run's length. For 300
  // consecutive IDs the sizes are 600, 6 (two runs, as one holds at most 256) and 4, so format 2
  // wins. The first of equal sizes is taken, which prefers the higher format.
  const auto sizeOf = [&](uint8_t format) { return (sizeof(uint16_t) + format) * runs[format].size(); };
  constexpr uint8_t formats[] = {2, 1, 0};
  const uint8_t format = std::ranges::min(formats, {}, sizeOf);
  out.u8(format);
  for (const Run& run : runs[format]) {
    out.u16(run.first);
    out.number(format, run.more);
  }
}

/* Writes the first code of each glyph, in runs if that is shorter. Further codes follow as supplements. */
void writeEncoding(ByteWriter& out, const Vector<const Vector<uint8_t>*>& codes,
                   const Vector<uint16_t>& ids) {
  Vector<uint16_t> firstCodes;
  size_t encoded = 0, more = 0;
  // Counting stops at the first glyph without a code, so the encoded glyphs must come before all
  // others.
  for (; encoded < codes.size() && !codes[encoded]->empty(); ++encoded) {
    firstCodes.push_back(codes[encoded]->front());
    more += codes[encoded]->size() - 1;
  }
  const Vector<Run> runs = runsOf(firstCodes, UINT8_MAX);
  // A run takes two bytes and a single code one. Codes 65 to 70 need 2 bytes as a run and 6 as a
  // list.
  const bool inRuns = 2 * runs.size() <= encoded;
  // The number of list entries and the number of supplements are each stored in one byte. Runs can
  // cover more than 255 glyphs.
  requireFont((inRuns || encoded <= 0xFF) && more <= 0xFF);
  out.u8((more ? cffHasSupplements : 0) | inRuns);
  out.u8(static_cast<uint32_t>(inRuns ? runs.size() : encoded));
  for (size_t i = 0; i < encoded && !inRuns; ++i) out.u8(codes[i]->front());
  for (size_t i = 0; i < runs.size() && inRuns; ++i) {
    out.u8(runs[i].first);
    out.u8(runs[i].more);
  }
  if (!more) return;
  out.u8(static_cast<uint32_t>(more));
  for (size_t i = 0; i < encoded; ++i) {
    for (size_t k = 1; k < codes[i]->size(); ++k) {
      out.u8((*codes[i])[k]);
      // A supplement names its glyph by string ID, not by glyph ID.
      out.u16(ids[i]);
    }
  }
}

/* Writes the shorter of two formats: 0 has a byte for each glyph, and 3 has ranges of glyphs. */
void writeFDSelect(ByteWriter& out, const Vector<uint8_t>& fds) {
  size_t ranges = 1;
  for (size_t i = 1; i < fds.size(); ++i) ranges += fds[i] != fds[i - 1];
  // Format 0 takes a byte for the format and one for each glyph. Format 3 takes 3 bytes for each
  // range and 5 for the format, the count and the closing glyph number. For 20 glyphs in 2 ranges
  // that is 21 against 11.
  if (fds.size() + 1 <= 3 * ranges + 5) {
    out.u8(0);
    return out.bytes(fds);
  }
  out.u8(3);
  out.u16(static_cast<uint32_t>(ranges));
  for (size_t i = 0; i < fds.size(); ++i) {
    if (i > 0 && fds[i] == fds[i - 1]) continue;
    out.u16(static_cast<uint32_t>(i));
    out.u8(fds[i]);
  }
  // The end of the last range, since each range ends where the next begins.
  out.u16(static_cast<uint32_t>(fds.size()));
}

/* ---- Dictionaries ---- */

namespace {

void CffWriteDictOp(ByteWriter& out, uint16_t op) { out.number(op >= cffFirstEscaped ? 2 : 1, op); }

/* Writes a real operand: decimal text with up to eight significant digits, four bits for each character. */
void writeNibbles(ByteWriter& out, double value) {
  requireFont(std::isfinite(value));
  char text[40];
  const char* end = std::to_chars(text, text + sizeof text, value, std::chars_format::general, 8).ptr;
  const char* c = text;
  // The zero before the point is optional: 0.25 is written as .25.
  if (end - c > 1 && c[0] == '0' && c[1] == '.') ++c;
  Vector<uint8_t> nibbles;
  for (; c != end; ++c) {
    if (*c == '+') continue;
    if (*c == 'e') {
      nibbles.push_back(c[1] == '-' ? nibbleNegativeExponent : nibbleExponent);
      // One nibble stands for the exponent mark and its minus sign, so the sign is skipped here.
      c += c[1] == '-';
    } else {
      nibbles.push_back(static_cast<uint8_t>(*c == '.' ? nibblePoint : *c == '-' ? nibbleMinus : *c - '0'));
    }
  }
  // At least one end nibble is required, and the total must be even. Three nibbles get one, four
  // get two.
  nibbles.resize(nibbles.size() + 2 - nibbles.size() % 2, nibbleEnd);
  out.u8(cffRealPrefix);
  for (size_t i = 0; i < nibbles.size(); i += 2)
    out.u8(static_cast<uint32_t>(nibbles[i] << 4 | nibbles[i + 1]));
}

void CffWriteDictInt(ByteWriter& out, int32_t value) {
  if (value >= INT16_MIN && value <= INT16_MAX) return cffNumbers::writeInteger(out, value);
  out.u8(cffInt32Prefix);
  out.u32(static_cast<uint32_t>(value));
}

/* Writes any number; a whole one as an integer, which is shorter. */
void CffWriteDictReal(ByteWriter& out, double value) {
  // Fractions and numbers beyond 32 bits differ from their saturated value and are written as
  // reals, so 3000000000 takes that path.
  const auto whole = saturate<int32_t>(value);
  if (whole == value) return CffWriteDictInt(out, whole);
  writeNibbles(out, value);
}

void writeDictText(ByteWriter& out, uint16_t op, const String& text, CffStrings& strings) {
  if (text.empty()) return;
  CffWriteDictInt(out, CffWriteStringId(strings, text));
  CffWriteDictOp(out, op);
}

/* Writes the fields of a record that differ from their defaults. */
template <class Record, size_t count>
void writeFields(ByteWriter& out, const CffField<Record> (&fields)[count], const Record& record,
                 CffStrings& strings) {
  // One default record for each record type. An omitted entry is read back as its default, so
  // nothing is lost.
  static const auto& defaults = *new Record;
  for (const CffField<Record>& field : fields) {
    if (!field.embedded) continue;
    if (auto* number = std::get_if<double Record::*>(&field.place)) {
      if (record.**number != defaults.**number) writeDictEntry(out, field.op, {record.**number});
    } else if (auto* text = std::get_if<String Record::*>(&field.place)) {
      writeDictText(out, field.op, record.**text, strings);
    } else if (const auto& values = record.*std::get<Vector<double> Record::*>(field.place);
               !values.empty()) {
      writeDictEntry(out, field.op, values, field.deltas);
    }
  }
}

}  // namespace

void writeDictEntry(ByteWriter& out, uint16_t op, const Vector<double>& operands, bool deltas) {
  // Delta operands are held as absolute values: 10, 25, 100 is written as 10, 15, 75. The reader
  // adds them up again.
  for (size_t i = 0; i < operands.size(); ++i)
    CffWriteDictReal(out, deltas && i > 0 ? operands[i] - operands[i - 1] : operands[i]);
  CffWriteDictOp(out, op);
}

void writeDictOffset(ByteWriter& out, uint16_t op, std::initializer_list<size_t> offsets) {
  Vector<double> operands;
  // DICT integers have at most 32 bits, and a double holds each of them exactly.
  for (size_t offset : offsets) operands.push_back(checkedCast<int32_t>(offset, err::badFontProgram));
  writeDictEntry(out, op, operands);
}

void writeTopDict(ByteWriter& out, const FontTopDict& top, CffStrings& strings) {
  // CFF requires ROS to be the first entry of a CID-keyed font. The two string IDs are the first
  // operands of the entry that writeDictEntry completes with the supplement.
  if (top.cidKeyed) {
    CffWriteDictInt(out, CffWriteStringId(strings, top.Registry));
    CffWriteDictInt(out, CffWriteStringId(strings, top.Ordering));
    writeDictEntry(out, cffROS, {top.Supplement});
  }
  if (top.Notice.empty()) writeDictText(out, cffCopyright, top.Copyright, strings);
  writeFields(out, cffTopFields, top, strings);
  if (std::ranges::any_of(top.FontBBox, [](double edge) { return edge != 0; }))
    writeDictEntry(out, cffFontBBox, top.FontBBox);
  /* An identity FontMatrix is omitted. Without the entry only the matrices of the Font DICTs apply, so the
   * result is unchanged. */
  if (!top.FontMatrix.empty() && top.FontMatrix != Vector<double>{1, 0, 0, 1, 0, 0})
    writeDictEntry(out, cffFontMatrix, top.FontMatrix);
}

void writeFontDict(ByteWriter& out, const FontFDDict& fd, CffStrings& strings) {
  writeDictText(out, cffFontName, fd.FontName, strings);
  if (fd.PaintType != 0) writeDictEntry(out, cffPaintType, {fd.PaintType});
  if (!fd.FontMatrix.empty()) writeDictEntry(out, cffFontMatrix, fd.FontMatrix);
}

void writePrivateDict(ByteWriter& out, FontPrivateDict dict) {
  /* A StemSnap array that only repeats the standard stem width says nothing new. */
  if (dict.StemSnapH == Vector<double>{dict.StdHW}) dict.StemSnapH.clear();
  if (dict.StemSnapV == Vector<double>{dict.StdVW}) dict.StemSnapV.clear();
  // Strings collected here are dropped, so cffPrivateFields must not list any text field.
  CffStrings none;
  writeFields(out, cffPrivateFields, dict, none);
}

/* ---- Widths ---- */

CffWidths chooseWidths(Vector<double> widths) {
  struct Kind {
    double width;
    size_t count;
  };
  Vector<Kind> kinds;
  std::sort(widths.begin(), widths.end());
  for (double width : widths) {
    if (!kinds.empty() && kinds.back().width == width)
      ++kinds.back().count;
    else
      kinds.push_back({width, 1});
  }
  if (kinds.empty()) return {};
  // The most frequent widths come first. Equal counts stay in ascending order of width.
  std::stable_sort(kinds.begin(), kinds.end(),
                   [](const Kind& a, const Kind& b) { return a.count > b.count; });
  // With a single width every glyph can omit it, and the nominal width does not matter.
  if (kinds.size() == 1) return {kinds[0].width, 0};

  /* The number of bytes of `v` as a charstring operand. */
  auto size = [](double v) {
    return v != std::trunc(v)                              ? 5
           : std::fabs(v) <= cffNumbers::largestInOneByte  ? 1
           : std::fabs(v) <= cffNumbers::largestInTwoBytes ? 2
                                                           : 3;
  };
  CffWidths best;
  size_t bestCost = SIZE_MAX;
  constexpr size_t mostCandidates = 500;
  // Each candidate is tested against all widths, so the limit keeps fonts with thousands of widths
  // from taking quadratic time.
  const size_t candidates = std::min(kinds.size(), mostCandidates);
  for (size_t i = 0; i < candidates; ++i) {
    /* Try the nominalWidthX for which kinds[i].width is the lowest width that can be written in one byte. */
    const double nominal = kinds[i].width + cffNumbers::largestInOneByte;
    // `cost` is the size of all widths if each were written. The kind that takes the most bytes
    // becomes defaultWidthX, whose glyphs omit the width, so its share `saved` is deducted. Take
    // 10 glyphs of width 500, 5 of 600 and 2 of 1000: nominal 607 costs 10 + 5 + 4 = 19, less 10
    // for width 500, which leaves 9.
    size_t cost = 0, saved = 0, standard = 0;
    for (size_t k = 0; k < kinds.size(); ++k) {
      const size_t all = static_cast<size_t>(size(kinds[k].width - nominal)) * kinds[k].count;
      cost += all;
      if (all <= saved) continue;
      saved = all;
      standard = k;
    }
    // On a tie the earlier candidate stays, which has the more frequent width or the same count.
    if (cost - saved >= bestCost) continue;
    bestCost = cost - saved;
    best = {kinds[standard].width, nominal};
  }
  return best;
}

}  // namespace tovk
