/* Prepares a string for showing. A PDF font is represented by one or more PostScript fonts, its
 * "components". The string's character codes are translated to those of one component, and the glyphs that
 * the component lacks are downloaded. */
#include <algorithm>

#include "document/document.h"
#include "printing/fonts/download_context.h"

using namespace tovk;

namespace {

struct Translation {
  uint32_t consumed = 0, written = 0, positions = 0;
  uint16_t component = 0;
  Vector<uint32_t> glyphs;
};

/* Translates character codes until the output is full or the next code needs another PostScript font. If
 * `entry` is null, the codes are copied unchanged. */
void translate(PDFont font, DownloadEntry* entry, const PDFontPSInputRun& input, PDFontPSOutputRun& output,
               Translation& done) {
  const PDFontWidthsRec& widths = PDFontFindOrMakeWidthsRec(font);
  const bool withPositions = input.positions && output.positions;
  for (std::string_view rest(reinterpret_cast<const char*>(input.bytes), input.length); !rest.empty();) {
    const ShownCode shown = widths.next(rest);
    const PrinterCode code =
        entry ? entry->translate(*font->realized, shown) : PrinterCode{shown.code, shown.length};
    if (code.length > 0) {
      if (done.written > 0 && code.component != done.component) return;
      if (code.length > output.capacity - done.written) return;
      if (withPositions && done.positions == output.positionCapacity) return;
      done.component = code.component;
      for (int byte = code.length; byte-- > 0;)
        output.bytes[done.written++] = static_cast<uint8_t>(code.value >> 8 * byte);
      if (withPositions)
        std::copy_n(input.positions + 2 * size_t{done.consumed}, 2,
                    output.positions + 2 * size_t{done.positions++});
      if (code.glyph != noGlyph) done.glyphs.push_back(code.glyph);
    }
    done.consumed = static_cast<uint32_t>(input.length - rest.size());
  }
}

}  // namespace

BXBool PDFontPSEmitGlyphsIncr(BXStm stm, PDFont font, const PDFontPSInputRun* input,
                              PDFontPSOutputRun* output, uint32_t* consumed, uint32_t* written,
                              uint32_t* positionsWritten, uint16_t* component, PrintClientRec* client) {
  return edge([&] {
    require(stm && input && output && consumed && written && positionsWritten && component && client);
    require((input->bytes || input->length == 0) && (output->bytes || output->capacity == 0));
    DownloadEntry* entry = PDFontDownloadContextGet(client->fontDownloadContext, &checked(font));
    client->printerMemory = 0;
    Translation done;
    BXErrorCode damage = unlessDamaged([&] { translate(font, entry, *input, *output, done); });
    *consumed = done.consumed;
    *written = done.written;
    *positionsWritten = done.positions;
    *component = done.component;
    const PDFontDownloadContext context = client->fontDownloadContext;
    if (!damage && entry && !(input->flags & kPDFontPSTranslateOnly)) {
      context->begin(stm);
      damage = unlessDamaged([&] { entry->sendGlyphs(done.component, done.glyphs); });
      context->raiseWriteError();
    }
    if (!damage) return true;
    PDDocNoteError(font->doc, damage, nullptr);
    if (context) context->metDamagedFont = true;
    return false;
  });
}
