/* Helpers for the filters that plug-ins open: they wrap the client's stream, and read and write records
 * that begin with their size and may be shorter than ours. */
#pragma once

#include <cstring>
#include <optional>

#include "support/streams/stream.h"

namespace tovk {

/* Returns the filter that `make` builds over `stream`, or null on failure. With `close` the filter takes
 * over the client's reference, but only on success. Only err::bytesNotReady is raised, so that the client
 * can try again. */
template <class Make>
BXStm openOver(BXStm stream, uint16_t close, Make make) {
  IOStm filter;
  const BXErrorCode error = stream ? attempt([&] { filter = make(IOStm(stream)); }) : 0;
  if (error == err::bytesNotReady) edge([&] { BXRaise(error); });
  if (filter && close) stream->DropReference();
  return BXIOStmToStm(std::move(filter));
}

template <class Record>
bool hasSoundSize(const Record* record) {
  return record->size > 0 && record->size <= sizeof(Record);
}

/* Returns a full-size copy of the client's record, with 0 in the fields beyond the record's `size`. Empty
 * when that `size` is invalid. */
template <class Record>
std::optional<Record> readRecord(const Record* given) {
  if (!given || !hasSoundSize(given)) return {};
  Record record = {};
  std::memcpy(&record, given, given->size);
  return record;
}

/* Writes the fields that fit in the `size` of the client's record, and leaves that `size` unchanged. */
template <class Record>
void writeRecord(Record* given, Record record) {
  record.size = given->size;
  std::memcpy(given, &record, record.size);
}

}  // namespace tovk
