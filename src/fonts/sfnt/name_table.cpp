/*
 * Parses, writes and replaces the records of the name table. The table has a list of fixed-size
 * records followed by a store of texts, to which the records point by offset and length. readNames
 * copies the texts out, so its records do not depend on the font's bytes; renamed picks and adds
 * records, and writeNames lays them out again in the order given.
 */
#include "fonts/sfnt/name_table.h"

#include <algorithm>
#include <tuple>

#include "platform/fonts/sfnt_ids.h"
#include "support/limits.h"

namespace tovk {
namespace {

enum NameID : uint16_t {
  copyright = 0,
  family = 1,
  style = 2,
  uniqueId = 3,
  fullName = 4,
  postScriptName = 6,
  trademark = 7
};

String toUTF16BE(std::string_view text) {
  String result;
  for (char c : text) result.append({'\0', c});
  return result;
}

}  // namespace

NameRecords readNames(ByteSpan table) {
  NameRecords names;
  if (table.size() < 6) return names;
  ByteReader reader(table, 2);
  const uint16_t count = reader.u16(), texts = reader.u16();
  uint64_t bytes = 0; /* total size of the texts; limited, since many records may point to one text */
  for (uint16_t i = 0; i < count; ++i) {
    NameRecord& record = names.emplace_back();
    for (uint16_t* field : {&record.platform, &record.encoding, &record.language, &record.nameID})
      *field = reader.u16();
    // Offsets count from the start of the text store, not of the table.
    const size_t length = reader.u16(), offset = size_t{texts} + reader.u16();
    requireFont((bytes += length) <= limits::fontTexts);
    if (rangeFits(offset, length, table.size()))
      record.text.assign(reinterpret_cast<const char*>(table.data()) + offset, length);
  }
  return names;
}

Vector<uint8_t> writeNames(const NameRecords& names) {
  ByteWriter out;
  String texts;
  const size_t head = 6 + 12 * names.size();
  out.u16(0);
  out.u16(static_cast<uint32_t>(names.size()));
  // This check also covers the count above: more than 5460 records would push the text store
  // beyond a 16-bit offset.
  out.u16(checkedCast<uint16_t>(head, err::badFontProgram));
  for (const NameRecord& record : names) {
    for (uint16_t field : {record.platform, record.encoding, record.language, record.nameID}) out.u16(field);
    out.u16(checkedCast<uint16_t>(record.text.size(), err::badFontProgram));
    // The size before appending is where this text will start. Equal texts are stored again, not
    // shared.
    out.u16(checkedCast<uint16_t>(texts.size(), err::badFontProgram));
    texts += record.text;
  }
  out.text(texts);
  return std::move(out.data);
}

NameRecords renamed(const NameRecords& names, std::string_view name, bool forSymbols) {
  NameRecords result;
  // Kept records stay unchanged, including their encoding ID. Of the Macintosh ones only the
  // English are taken.
  for (const NameRecord& record : names)
    if ((record.nameID == copyright || record.nameID == trademark) &&
        (record.platform != sfnt::macintosh || record.language == sfnt::macEnglish))
      result.push_back(record);
  const uint16_t encoding = forSymbols ? sfnt::windowsSymbol : sfnt::windowsUnicode;
  const auto addForWindows = [&](uint16_t nameID, std::string_view text) {
    result.push_back({sfnt::windows, encoding, sfnt::windowsEnglish, nameID, toUTF16BE(text)});
  };
  for (uint16_t nameID : {uniqueId, fullName, postScriptName}) {
    result.push_back({sfnt::macintosh, sfnt::macRoman, sfnt::macEnglish, nameID, String(name)});
    addForWindows(nameID, name);
  }
  // "Foo-Bold" gives the family "Foo"; a name without a hyphen is used whole, since substr accepts
  // npos as a length.
  addForWindows(family, name.substr(0, name.find('-')));
  addForWindows(style, "Regular");
  // The format wants records sorted by these four fields in this order, and writeNames does not
  // sort.
  std::stable_sort(result.begin(), result.end(), [](const NameRecord& a, const NameRecord& b) {
    return std::tie(a.platform, a.encoding, a.language, a.nameID) <
           std::tie(b.platform, b.encoding, b.language, b.nameID);
  });
  return result;
}

}  // namespace tovk
