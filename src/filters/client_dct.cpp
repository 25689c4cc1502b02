/* The DCT filters for plug-ins: converts between their records and those of the codec. */
#include <algorithm>

#include "filters/client_filters.h"
#include "filters/client_records.h"
#include "filters/image_filters.h"
#include "support/checked.h"

namespace tovk {
namespace {

// Leaves `size` at 0, since writeRecord puts the client's own size there. Without a density, the
// zeroed fields say so.
DCTDecodeInfoRec recordOf(const DCTDecodeInfo& info) {
  DCTDecodeInfoRec record = {};
  record.width = info.width;
  record.height = info.height;
  record.components = info.components;
  record.qFactor = info.qFactor;
  record.colorTransform = static_cast<uint32_t>(info.color);
  if (const auto& density = info.notes.density) {
    record.hasDensity = 1;
    record.densityUnit = density->unit;
    record.xDensity = density->x;
    record.yDensity = density->y;
  }
  return record;
}

DCTParams paramsOf(const DCTEncodeRec& record) {
  // Both values are cast below, to an enumeration and to a byte, so they are checked while they
  // still have their full range.
  require(record.colorTransform <= 2 && record.densityUnit <= 2);
  DCTParams params;
  params.width = record.columns;
  params.height = record.rows;
  params.components = record.colors;
  params.qFactor = record.qFactor;
  // A 0 in the first horizontal factor means that the client gives no sampling, and the defaults
  // of DCTParams stay. Otherwise one pair per color is read, up to the size of the array.
  const size_t used = record.hSamples[0] ? std::min<size_t>(record.colors, params.h.size()) : 0;
  for (size_t i = 0; i < used; ++i) { /* the other entries may hold anything */
    params.h[i] = checkedCast<uint8_t>(record.hSamples[i]);
    params.v[i] = checkedCast<uint8_t>(record.vSamples[i]);
  }
  params.color = static_cast<DCTColor>(record.colorTransform);
  if (record.hasDensity)
    params.notes.density = {static_cast<uint8_t>(record.densityUnit), record.xDensity, record.yDensity};
  // A progressive image with a progression of 0 gets 1; without the flag, the client's number is
  // ignored.
  if (record.progressive) params.progression = std::max<int>(record.progression, 1);
  return params;
}

}  // namespace

BXStm DCTDecodeStmOpen(BXStm source, uint16_t close, const DCTDecodeRec* params, DCTDecodeInfoRec* info) {
  if ((params && !hasSoundSize(params)) || (info && !hasSoundSize(info))) return nullptr;
  return openOver(source, close, [&](IOStm stream) {
    DCTDecodeInfo found;
    IOStm filter = DCTDecodeFilterNew(std::move(stream), {}, info ? &found : nullptr);
    // Comes after the filter is made, so a failure leaves the client's record as it was.
    if (info) writeRecord(info, recordOf(found));
    return filter;
  });
}

BXStm DCTEncodeStmOpen(BXStm target, uint16_t close, const DCTEncodeRec* given) {
  const auto params = readRecord(given);
  if (!params) return nullptr;
  return openOver(target, close, [&](IOStm stream) {
    // The record is converted inside the callback, so that values which paramsOf refuses make
    // openOver return null.
    return DCTEncodeFilterNew(std::move(stream), close, paramsOf(*params));
  });
}

BXStm DCTTranscodeThroughTempFile(BXStm source) {
  return edge([&] {
    require(source != nullptr);
    // Calls the overload that takes an IOStm. There is no openOver here to turn errors into null,
    // so they reach the client.
    return BXIOStmToStm(DCTTranscodeThroughTempFile(IOStm(source)));
  });
}

}  // namespace tovk
