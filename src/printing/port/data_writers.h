/* Writes bulk data (image samples, meshes, thresholds, tables) into the job.
 *
 * A decode filter in the printer stops at its own end-of-data marker, and any bytes that a hostile stream
 * has after that would run as PostScript. So inline data is always wrapped in an outer filter whose end we
 * control, and the procsets read that filter to its end. A body (the procedure of a form, pattern or
 * glyph) cannot read `currentfile`, so it holds its data as strings. */
#pragma once

#include "printing/port/output.h"

namespace tovk {

inline constexpr size_t longestPSString = 65535;

/* Writes one string token: hexadecimal at LanguageLevel 1, otherwise literal on a binary channel and
 * ASCII85 on others. Raises err::operandTooLarge if it is longer than `longestPSString`. */
void PSWriteString(PSOutput& out, std::span<const uint8_t> bytes);

/* A decode filter that the printer runs. */
struct PSFilter {
  BXAtom name;
  String parameters;              /* a PostScript dictionary, or empty */
  uint32_t columns = 0, rows = 0; /* image size in pixels; only for the encoder of CCITTFaxDecode */
};

/* Decode filters in the order in which the printer applies them, `added` first. LanguageLevel 1 has no
 * filters. */
struct PSFilterChain {
  /* Filters for which EncodingWriter encodes the data: LZW, Flate, CCITTFax, ASCIIHex or ASCII85. */
  Vector<PSFilter> added;
  Vector<PSFilter> own; /* filters for which the data are already encoded */
};

/* Returns the best compression for the LanguageLevel (Flate, LZW or none); empty if the job disables
 * compression. */
PSFilterChain compressingChain(const PSOutput& out);
/* Writes PostScript that applies the filters to the data source on the operand stack. The text `after`
 * follows the PostScript for each filter. */
void PSWriteFilterChain(PSOutput& out, const PSFilterChain& chain, std::string_view after = {});
/* Group 4 compression of a black and white image. */
PSFilter faxFilter(uint32_t columns, uint32_t rows);

/* Collects data and encodes it once, without any output. The result can then be written any number of
 * times, as strings or as inline data:
 *
 *     EncodingWriter data(out, compressingChain(out));
 *     data.stream().Write(samples, size);
 *     if (out.inBody()) {
 *       out.print("/DataSource ");
 *       data.PSWriteBufferAsStringProc();
 *       out.print(">> image\n");
 *     } else {
 *       out.print("/_Filters ");
 *       data.PSWriteBufferAsFilteredData();
 *       out.print(">>\n");
 *       data.PSWriteStreamWithBeginData("pdf_image");
 *     }
 */
class EncodingWriter {
 public:
  /* Raises err::badParameter for an unsupported `added` filter, and for any filter at LanguageLevel 1. */
  EncodingWriter(PSOutput& out, PSFilterChain chain);
  ~EncodingWriter();

  /* The stream to write the data to. Valid until one of the functions below is called. */
  BXStmRec& stream() { return *head_; }

  /* Writes a PostScript array of the decode filters stacked on `currentfile`, with the last filter listed
   * twice; the procsets take this array as their "files" operand. Raises err::internal in a body. */
  void PSWriteBufferAsFilteredData();
  /* Writes the PostScript text `reader`, then the data. The last token of `reader` must read and flush the
   * filters that `PSWriteBufferAsFilteredData` set up. At LanguageLevel 1 the data is hexadecimal with no end
   * marker, so `reader` must consume exactly that much data. */
  void PSWriteStreamWithBeginData(std::string_view reader);

  /* Writes a data source procedure that returns the data one string at a time, then an empty string. If
   * there are decode filters, they are applied to that procedure, so the PostScript pushes a file instead. */
  void PSWriteBufferAsStringProc();

 private:
  class Spool;

  Spool& finished();
  bool goesBinary();

  PSOutput& out_;
  const PSFilterChain chain_;
  CountedPointer<Spool> spool_;
  IOStm head_;
};

/* Writes PostScript that pushes `bytes` as a string, compressed where that is possible and worthwhile.
 * Raises err::operandTooLarge if it is longer than `longestPSString`. */
void PSWriteStreamAsString(PSOutput& out, std::span<const uint8_t> bytes);
/* Writes PostScript that pushes a rereadable data source: a string, or above `longestPSString` a reusable
 * stream, which needs LanguageLevel 3. */
void WriteData(PSOutput& out, std::span<const uint8_t> bytes);

}  // namespace tovk
