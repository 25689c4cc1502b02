/* How bulk data (samples, meshes, thresholds, tables) travel to the printer.
 *
 * A decoder in the printer stops at its own end mark, and whatever a hostile stream holds behind that would
 * run as code. So data that follow in the job always lie inside a filter of ours whose end we know, which the
 * procsets read to its end. A body cannot read the job at all, and carries its data as strings. */
#pragma once

#include "printing/port/output.h"

namespace tovk {

inline constexpr size_t longestPSString = 65535;

/* One string token: hexadecimal at LanguageLevel 1, else literal where the channel is binary, else ASCII85.
 * Raises err::operandTooLarge beyond `longestPSString`. */
void PSWriteString(PSOutput& out, std::span<const uint8_t> bytes);

/* A decode filter that the printer runs. */
struct PSFilter {
  BXAtom name;
  String parameters;              /* a PostScript dictionary, or empty */
  uint32_t columns = 0, rows = 0; /* for the encoder of CCITTFaxDecode */
};

/* In the order in which the printer runs them. LanguageLevel 1 has no filters. */
struct PSFilterChain {
  Vector<PSFilter> added; /* the writer encodes for these: LZW, Flate, CCITTFax, ASCIIHex or ASCII85 */
  Vector<PSFilter> own;   /* the data are already encoded for these */
};

/* The chain that compresses plain data as well as the LanguageLevel can; empty in a job that wants no
 * compression. */
PSFilterChain compressingChain(const PSOutput& out);
/* Puts the filters over the data source on the operand stack. `after` follows each. */
void PSWriteFilterChain(PSOutput& out, const PSFilterChain& chain, std::string_view after = {});
/* Group 4 compression of a black and white image. */
PSFilter faxFilter(uint32_t columns, uint32_t rows);

/* Takes data and encodes them once; nothing is written until all are there. They can then be written in
 * either form, and more than once:
 *
 *     EncodingWriter data(out, compressingChain(out));
 *     data.stream().Write(samples, size);
 *     if (out.inBody()) {
 *       out.print("/DataSource ");
 *       data.writeAsStrings();
 *       out.print(">> image\n");
 *     } else {
 *       out.print("/_Filters ");
 *       data.writeFiles();
 *       out.print(">>\n");
 *       data.writeBehind("pdf_image");
 *     }
 */
class EncodingWriter {
 public:
  /* Raises err::badParameter for an encoder that there is not, and for any filter at LanguageLevel 1. */
  EncodingWriter(PSOutput& out, PSFilterChain chain);
  ~EncodingWriter();

  /* Valid until one of the functions below is called. */
  BXStmRec& stream() { return *head_; }

  /* An array of the filters over `currentfile`, the last one twice: the "files" of the procsets. Raises
   * err::internal in a body. */
  void writeFiles();
  /* `reader`, whose last token reads the files and flushes them, and the data behind it. At LanguageLevel 1
   * those are hexadecimal without an end mark, and the reader must take exactly all. */
  void writeBehind(std::string_view reader);

  /* A procedure that returns the data string by string, and then an empty one; with filters, a file over it.
   */
  void writeAsStrings();

 private:
  class Spool;

  Spool& finished();
  bool goesBinary();

  PSOutput& out_;
  const PSFilterChain chain_;
  CountedPointer<Spool> spool_;
  IOStm head_;
};

/* A string on the operand stack, by whichever way is shorter and possible here. At most `longestPSString`. */
void PSWriteDataString(PSOutput& out, std::span<const uint8_t> bytes);
/* Data that can be read more than once: such a string, or beyond its size a reusable stream, which needs
 * LanguageLevel 3. */
void PSWriteReusableData(PSOutput& out, std::span<const uint8_t> bytes);

}  // namespace tovk
