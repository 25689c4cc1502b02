/* How the filters of plug-ins come to be: over the client's stream, and from records of the client's size. */
#pragma once

#include <cstring>
#include <optional>

#include "support/streams/stream.h"

namespace tovk {

/* With `close` the filter takes the client's handle over, but only once it is made. A client whose data has
 * not arrived is told so, and may try again. */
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

/* The fields that the client has set; the others are 0. Nothing when the size is wrong. */
template <class Record>
std::optional<Record> readRecord(const Record* given) {
  if (!given || !hasSoundSize(given)) return {};
  Record record = {};
  std::memcpy(&record, given, given->size);
  return record;
}

/* Fills the fields that the client's record has, but for its size. */
template <class Record>
void writeRecord(Record* given, Record record) {
  record.size = given->size;
  std::memcpy(given, &record, record.size);
}

}  // namespace tovk
