#include "filters/filter_stream.h"

namespace tovk {

size_t DecodeFilter::Pull(uint8_t* data, size_t room) {
  require(!interrupted_, err::fileIO);
  interrupted_ = true;
  size_t count = Decode(data, room);
  interrupted_ = false;
  if (count == 0 && source->broken) broken = true;
  return count;
}

void EncodeFilter::Flush() {
  if (ended) return;
  BufferOutIOStm::Flush();
  target->Flush();
}

void EncodeFilter::Finish() {
  if (ended) return;
  BufferOutIOStm::Flush();
  broken = true; /* stays set if one of the following steps raises */
  EncodeEnd(base, Pending());
  offset = Tell();
  position = base;
  ended = true;
  if (finishTarget_) target->Finish();
  broken = false;
}

}  // namespace tovk
