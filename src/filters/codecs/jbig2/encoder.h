/* Writes JBIG2 data (ITU-T T.88): pages, each as one generic region without loss, and symbol dictionaries. */
#pragma once

#include <span>

#include "filters/codecs/jbig2/bitmap.h"

namespace tovk {

/* The header of a file with an unknown number of pages. Images in PDF have none. */
void JBIG2EncoderWriteFileHeader(Vector<uint8_t>& out);

/* Appends the segments of page 1; with `inFile`, also the end-of-page and end-of-file segments. With
 * `halftones` the adaptive pixels are tuned to halftone patterns. */
void JBIG2EncoderEncodePage(Vector<uint8_t>& out, const JBIG2Bitmap& bitmap, bool inFile, bool halftones);

/* Returns the data of a symbol dictionary that exports `symbols`. It defines the last `added` of them
 * itself; the others come from dictionaries that it refers to. The order is kept, since text regions refer
 * to symbols by index. */
Vector<uint8_t> JBIG2SymbolDictEncode(std::span<const JBIG2Symbol> symbols, size_t added);

/* Appends a segment's header and data. */
void JBIG2WriteSegment(Vector<uint8_t>& out, uint32_t number, uint8_t type,
                       std::span<const uint32_t> references, uint32_t page, std::span<const uint8_t> data);

}  // namespace tovk
