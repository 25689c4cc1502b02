/* The stream filters for images, built on the codecs in codecs/. A decoder delivers rows of samples, each
 * starting at a byte boundary; an encoder takes rows in that layout. */
#pragma once

#include <optional>

#include "filters/codecs/ccitt.h"
#include "filters/codecs/dct/encoder.h"
#include "support/limits.h"
#include "support/streams/stream.h"

namespace tovk {

namespace jpx {
class Decoder;
struct EncoderOptions;
}  // namespace jpx

IOStm CCITTFaxDecodeFilterNew(IOStm source, const CCITTFaxParams& format);
/* If the last row is incomplete, it is not encoded, and the stream's Finish raises. */
IOStm CCITTFaxEncodeFilterNew(IOStm target, bool finishTarget, const CCITTFaxParams& format);

struct JBIG2DecodeParams {
  uint64_t length = toTheEnd; /* the most bytes to read from the source */
  IOStm globals = nullptr;    /* the segments that several images share, or null */
};
/* Delivers black as 0. */
IOStm JBIG2DecodeFilterNew(IOStm source, JBIG2DecodeParams params = {});

struct JBIG2EncodeParams {
  uint32_t width = 0;
  uint32_t height = 0;
  bool blackIs1 = false;
  bool completeFile = false; /* with a file header, which PDF does not allow */
  bool halftones = true;     /* tune the coding to halftone patterns */
};
/* Bytes written after the image's last row are dropped. */
IOStm JBIG2EncodeFilterNew(IOStm target, bool finishTarget, const JBIG2EncodeParams& params);

/* ---- DCT (JPEG) ---- */

struct DCTDecodeInfo {
  uint32_t width, height, components;
  /* The transform in the data; the filter delivers gray, RGB or CMYK, or untransformed components. */
  DCTColor color;
  bool progressive;
  std::array<uint8_t, 4> h{}, v{}; /* the sampling factors of the components */
  float qFactor = 0;               /* estimated from the quantization table */
  DCTNotes notes;
};
inline constexpr auto DCTMostBlocks = static_cast<uint64_t>(limits::dctBlocksKept.most);

/* `color` is the color transform to assume when the data states none; if `color` is empty too, three
 * components are taken as YCbCr. With `info`, the header is read at once, and an unreadable header raises.
 * A progressive image with more than `mostBlocks` blocks is refused. */
IOStm DCTDecodeFilterNew(IOStm source, std::optional<DCTColor> color = {}, DCTDecodeInfo* info = nullptr,
                         uint64_t mostBlocks = DCTMostBlocks);
/* Lets a DCTDecode filter that has not been read from yet tolerate an incomplete header: a frame without a
 * height has `height` rows, missing Huffman tables are the usual ones, and a quantizer of 0 is 1. Does
 * nothing for any other stream. */
void DCTDecodeFilterFillGaps(BXStmRec& stream, uint32_t height);
/* Reads the JPEG header through a DCTDecode filter. Empty for any other stream, and when the header cannot
 * be read. */
std::optional<DCTDecodeInfo> DCTDecodeFilterInfo(BXStmRec& stream);
/* When rows are missing at the end, Finish raises. */
IOStm DCTEncodeFilterNew(IOStm target, bool finishTarget, const DCTParams& params);

/* Rewrites a JPEG image as a sequential one, without loss. `color` is its color transform if the data does
 * not say; the result always states one. */
void DCTTranscodeStart(BXStmRec& source, BXStmRec& target, std::optional<DCTColor> color = {});
/* Rewrites the image as DCTTranscodeStart does, and returns the result as a stream to read. For printers that
 * accept no progressive images. */
IOStm DCTTranscodeThroughTempFile(IOStm source, std::optional<DCTColor> color = {});

/* ---- JPX (JPEG 2000) ---- */

struct JPXDecodeInfo {
  const jpx::Decoder* decoder; /* valid as long as the stream */
  int bits;                    /* bits per sample that the filter delivers */
};
/* Delivers the color components or, for an image with a palette, the indexes. Samples have 1, 2, 4, 8 or
 * 16 bits, the high byte first. With `info`, the header is read at once, and an unreadable header raises.
 * A tile with more than `mostSamples` is refused. */
IOStm JPEG2000DecodeFilterNew(IOStm source, uint64_t length, JPXDecodeInfo* info = nullptr,
                              uint64_t mostSamples = static_cast<uint64_t>(limits::jpxTileSamples.most));
/* Takes samples in the layout that JPEG2000DecodeFilterNew delivers. */
IOStm JPEG2000EncodeFilterNew(IOStm target, bool finishTarget, const jpx::EncoderOptions& options);

}  // namespace tovk
