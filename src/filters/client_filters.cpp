/*
 * Opens ASCII85, Flate and LZW filters over a plug-in's stream: openOver deals with errors and
 * references and calls back to build the filter, and the encoders are also told `close`, so that
 * they know whether to finish the target.
 */
#include "filters/client_filters.h"

#include "filters/client_records.h"
#include "filters/filters.h"

namespace tovk {

BXStm ASCII85DecodeStmOpenDefault(BXStm source, uint16_t close) {
  return openOver(source, close, ASCII85DecodeFilterNew);
}

BXStm FlateDecodeStmOpenDefault(BXStm source, uint16_t close) {
  return openOver(source, close, [](IOStm stream) { return FlateDecodeFilterNew(std::move(stream)); });
}

BXStm FlateEncodeStmOpenDefault(BXStm target, uint16_t close) {
  return openOver(target, close,
                  [&](IOStm stream) { return FlateEncodeFilterNew(std::move(stream), close); });
}

BXStm LZWEncodeStmOpenDefault(BXStm target, uint16_t close) {
  return openOver(target, close, [&](IOStm stream) { return LZWEncodeFilterNew(std::move(stream), close); });
}

}  // namespace tovk
