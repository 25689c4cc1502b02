/* Records that pass between a client and the library. A client's version of a record may be shorter or longer
 * than ours. Its size tells: a field is present if the size covers it (TOVK_HAS_FIELD). */
#pragma once

#include <algorithm>
#include <cstring>

#include "support/errors.h"

namespace tovk {

/* Returns a copy of a client's record that begins with its size. Fields beyond that size are as in
 * `defaults`. Raises badParameter for a null record, and for a size of 0 or above `largest`, which cannot be
 * meant. */
template <class Record>
Record takeSizedRecord(const Record* given, const Record& defaults = {}, size_t largest = 0x10000) {
  require(given && given->size > 0 && given->size <= largest);
  Record record = defaults;
  std::memcpy(&record, given, std::min<size_t>(given->size, sizeof record));
  record.size = sizeof record;
  return record;
}

/* Copies as many bytes as the smaller of the two sizes, and fills the rest of `target` with zeros. Raises
 * badParameter for a null target. */
void PDECopyAttrsToBuffer(void* target, size_t targetSize, const void* source, size_t sourceSize);

/* These two copy a record whose size a client gives beside it. */
template <class Record>
void giveRecord(const Record& record, Record* target, size_t size) {
  PDECopyAttrsToBuffer(target, size, &record, sizeof record);
}
template <class Record>
Record takeRecord(const Record* source, size_t size) {
  require(source && size > 0);
  Record record;
  PDECopyAttrsToBuffer(&record, sizeof record, source, size);
  return record;
}

}  // namespace tovk
