/*
 * Finds the font program embedded in a document, decodes it into memory and repairs it.
 * PDFontReadEmbeddedProgram runs the whole path and records the outcome in the font;
 * PDFontStreamProgram does the decoding and repair for a stream already at hand. The bytes belong
 * to the caller and are not cached here.
 */
#include "fonts/records/program.h"

#include "document/document.h"
#include "fonts/bytes.h"
#include "fonts/records/problems.h"
#include "fonts/repair.h"
#include "objects/type_tests.h"
#include "support/files/file.h"
#include "support/limits.h"
#include "support/streams/stream.h"

namespace tovk {
namespace {

constexpr int64_t endstreamLength = 10; /* bytes of the line end and the keyword after the data */

/* On a slow or partly loaded file, requests all of the stream's bytes at once rather than block by block. */
void requestBytes(PDDoc doc, KelObj stream) {
  // This is only a hint to the file, so errors are ignored, even a length too large for the 32-bit
  // range.
  if (!doc->file || !(BXFileGetFlags(doc->file) & (kBXFileSlow | kBXFileServedInPieces))) return;
  ignoreErrors([&] {
    const BXFileRange range = {KelStreamPos(stream),
                               checkedCast<int32_t>(KelStreamLength64(stream) + endstreamLength)};
    BXFileMReadRequest(doc->file, &range, 1);
  });
}

std::vector<uint8_t> PDFontCopyProgramStream(KelObj object) {
  const IOStm stream = BXStmToIOStm(KelStreamOpenStm(object, KelStmModeDecoded), false);
  std::vector<uint8_t> bytes;
  const uint8_t* data;
  while (const size_t count = stream->Peek(data)) {
    // The limit is checked before the bytes are appended, so a small stream that decodes to a huge
    // one cannot fill memory.
    requireFont(bytes.size() + count <= limits::fontProgram);
    bytes.insert(bytes.end(), data, data + count);
    stream->Consume(count);
  }
  return bytes;
}

}  // namespace

KelObj fontProgramStream(PDFont font) {
  const KelObj descriptor = PDFontGetFontDescriptor(font);
  KelObj program = kelNullObj;
  // The first stream in this order wins. An entry that is not a stream is kept only until a later
  // non-null one replaces it, so a number in FontFile3 does not hide a stream in FontFile2.
  for (BXAtom key : {atoms::FontFile3, atoms::FontFile, atoms::FontFile2})
    if (const KelObj entry = entryOf(descriptor, key); !isStream(program) && !isNull(entry)) program = entry;
  return program;
}

std::vector<uint8_t> PDFontStreamProgram(KelObj stream) {
  std::vector<uint8_t> bytes = PDFontCopyProgramStream(stream);
  requireFont(!bytes.empty());
  repairFontProgram(bytes);
  return bytes;
}

std::vector<uint8_t> PDFontReadEmbeddedProgram(PDFont font) {
  std::vector<uint8_t> bytes;
  const BXErrorCode error = unlessDamaged([&] {
    const KelObj stream = fontProgramStream(font);
    requireFont(isStream(stream));
    requestBytes(font->doc, stream);
    bytes = PDFontStreamProgram(stream);
  });
  if (error) {
    // Only errors that unlessDamaged returns mark the font as failed; one that it lets through
    // leaves the font unmarked.
    font->set(kFontProgramFailed);
    PDFontReportError(font, err::cannotExtractFont);
    BXRaise(error);
  }
  PDFontMarkExtracted(font);
  return bytes;
}

}  // namespace tovk
