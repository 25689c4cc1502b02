#include "filters/filter_stream.h"

namespace tovk {

size_t DecodeFilter::Pull(uint8_t* data, size_t room) {
  size_t count = Decode(data, room);
  if (count == 0 && source->broken) broken = true;
  return count;
}

size_t EncodeFilter::Push(const uint8_t* data, size_t count) { return Encode(data, count); }

void EncodeFilter::Flush() {
  if (ended) return;
  BufferOutIOStm::Flush();
  target->Flush();
}

void EncodeFilter::Finish() {
  if (ended) return;
  BufferOutIOStm::Flush();
  broken = true; /* until all is written */
  EncodeEnd(base, Pending());
  position = base;
  ended = true;
  if (finishTarget_) target->Finish();
  broken = false;
}

}  // namespace tovk
