#include "filters/client_filters.h"

#include "filters/filters.h"

namespace tovk {
namespace {

template <class Make>
BXStm openOver(BXStm stream, uint16_t close, Make make) {
  return stream ? edge([&] { return BXIOStmToStm(make(BXStmToIOStm(stream, !close))); }) : nullptr;
}

}  // namespace

BXStm ASCII85DecodeStmOpenDefault(BXStm source, uint16_t close) {
  return openOver(source, close, ASCII85DecodeFilterNew);
}

BXStm FlateDecodeStmOpenDefault(BXStm source, uint16_t close) {
  return openOver(source, close, [](IOStm stream) { return FlateDecodeFilterNew(std::move(stream)); });
}

BXStm FlateEncodeStmOpenDefault(BXStm target, uint16_t close) {
  return openOver(target, close, [&](IOStm stream) { return FlateEncodeFilterNew(std::move(stream), close); });
}

BXStm LZWEncodeStmOpenDefault(BXStm target, uint16_t close) {
  return openOver(target, close, [&](IOStm stream) { return LZWEncodeFilterNew(std::move(stream), close); });
}

}  // namespace tovk
