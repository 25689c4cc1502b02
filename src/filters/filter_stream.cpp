#include "filters/filter_stream.h"

namespace tovk {
namespace {

/* Whether more than a checksum or the end of a line is left. Consumes nothing. */
bool hasMore(BXStmRec& source) {
  constexpr size_t trailer = 6;
  static_assert(trailer < BXStmRec::pushBack);
  size_t taken = 0;
  while (taken <= trailer && source.GetByte() >= 0) ++taken;
  for (size_t i = 0; i < taken; ++i) source.Unget();
  return taken > trailer;
}

}  // namespace

size_t DecodeFilter::Pull(uint8_t* data, size_t room) {
  require(!interrupted_, err::fileIO);
  interrupted_ = true;
  size_t count = Decode(data, room);
  interrupted_ = false;
  if (count > 0) return count;
  const auto* earlier = dynamic_cast<const DecodeFilter*>(source.get());
  hidesRest = (earlier && earlier->hidesRest) || (broken && hasMore(*source));
  broken |= source->broken;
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
