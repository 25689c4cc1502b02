/* The name table: what a font is called, its copyright and the like, in several languages. */
#pragma once

#include "fonts/bytes.h"

namespace tovk {

struct NameRecord {
  uint16_t platform, encoding, language, nameID;
  String text; /* in the record's encoding */
};
using NameRecords = Vector<NameRecord>;

/* Parses a name table. A record whose text lies outside the table gets an empty text. */
NameRecords readNames(ByteSpan table);
Vector<uint8_t> writeNames(const NameRecords& names);

/* Returns the records for a font renamed to `name`. Of the old records only copyright and trademark are
 * kept. With `forSymbols`, the Windows records get the encoding ID of symbol fonts. */
NameRecords renamed(const NameRecords& names, std::string_view name, bool forSymbols);

}  // namespace tovk
