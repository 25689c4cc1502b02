#include "printing/fonts/download_context.h"

#include <algorithm>

#include "fonts/realization/realized_font.h"
#include "fonts/records/standard_fonts.h"
#include "printing/fonts/job_fonts.h"

namespace tovk {
namespace {

DownloadEntry* entryOfFont(PDFont font, const PrintClientRec* client) {
  require(client);
  if (!client->fontDownloadContext) return nullptr;
  auto& entries = client->fontDownloadContext->entries;
  const auto found = entries.find(font);
  return found == entries.end() ? nullptr : &found->second;
}

/* An EPS file is handed on, as a document is. */
bool GVFontMayDownload(const gv::Font& font, const PrintParamsRec& params) {
  return !params.epsMode || (font.GetPermissions() & gv::mayBeEmbedded);
}

void sendAllCodes(DownloadEntry& entry, PDRealizedFont& realized) {
  for (uint16_t code = 0; code < 256; ++code)
    if (const uint32_t glyph = realized.glyphOf({.code = code, .cid = code}); glyph != noGlyph)
      entry.GlyphCodeMapLookup(glyph, static_cast<uint8_t>(code));
  entry.sendNewGlyphs();
  entry.keep();
}

struct Translation {
  uint32_t consumed = 0, written = 0, positions = 0;
  uint16_t component = 0;
};

/* Without `entry` the codes stay as they are. */
Translation translate(PDFont font, DownloadEntry* entry, const PDFontPSInputRun& input,
                      PDFontPSOutputRun& output) {
  const PDFontWidthsRec& widths = PDFontFindOrMakeWidthsRec(font);
  PDRealizedFont* realized = entry ? realizedFontOf(font) : nullptr;
  const bool withPositions = input.positions && output.positions;
  Translation done;
  for (std::string_view rest(reinterpret_cast<const char*>(input.bytes), input.length); !rest.empty();) {
    const ShownCode shown = widths.next(rest);
    const auto length = static_cast<uint32_t>(input.length - done.consumed - rest.size());
    if (done.written + (entry ? 1 : length) > output.capacity) break;
    if (withPositions && done.positions == output.positionCapacity) break;
    const uint32_t glyph = entry ? realized->glyphOf(shown) : 0;
    if (!entry) {
      std::copy_n(input.bytes + done.consumed, length, output.bytes + done.written);
      done.written += length;
    } else if (glyph != noGlyph) {
      const GlyphCode place = entry->GlyphCodeMapLookup(glyph, static_cast<uint8_t>(shown.code));
      if (done.written > 0 && place.component != done.component) break;
      done.component = place.component;
      output.bytes[done.written++] = place.code;
    }
    if (withPositions && glyph != noGlyph)
      std::copy_n(input.positions + 2 * size_t{done.consumed}, 2,
                  output.positions + 2 * size_t{done.positions++});
    done.consumed += length;
  }
  return done;
}

}  // namespace

bool PSIsBase13Font(PDFont font) {
  const StandardFont* standard = findStandardFont(font->name());
  return standard && standard->encoding != NamedEncoding::zapfDingbats && !font->isType0() &&
         !font->isType3() && !PDFontCheckEmbedded(font);
}

bool PDFontStreamPSEx(PDFont font, BXStm stream, PDFontDownloadContext context, bool incremental) {
  require(stream && context && context->client->params);
  const PrintParamsRec& params = *context->client->params;
  context->client->printerMemory = 0;
  context->entries.erase(font);
  PDRealizedFont* realized = realizedFontOf(&checked(font));
  if (!realized || !realized->font) return false;
  if (params.fontPolicyBase13 == kPDSendNever && PSIsBase13Font(font)) return true;
  if (font->isType0() && params.compositeFontMode != 0 && !PDFontCheckEmbedded(font))
    return params.compositeFontMode == 1;
  if (!GVFontMayDownload(*realized->font, params)) return false;

  context->stream = stream;
  DownloadEntry& entry = context->entries.try_emplace(font, *context, realized->font).first->second;
  auto forget = onFailure([&] { context->entries.erase(font); });
  if (!incremental && !font->isType0()) sendAllCodes(entry, *realized);
  return true;
}

BXBool PDFontPSReleaseFont(BXStm stream, PDFont font, BXBool emit, PrintClientRec* client) {
  const DownloadEntry* entry = entryOfFont(font, client);
  if (!entry) return true;
  if (emit && client->params->psLevel > 1) entry->writeUndefinitions(*stream);
  client->fontDownloadContext->entries.erase(font);
  return true;
}

LibraryFontProcs::LibraryFontProcs(PrintClientRec& client) : context_(new PDFontDownloadContextRec(&client)) {
  client.fontDownloadContext = context_.get();
  client.emitGlyphsProc = PDFontPSEmitGlyphsIncr;
  client.componentFontListProc = PDFontPSGetComponentFontList;
  client.flushGlyphListProc = PDFontPSFlushIncrGlyphList;
}

LibraryFontProcs::~LibraryFontProcs() = default;

bool downloadUnlessResident(BXStm stm, PDFont font, PrintClientRec& client, uint32_t flags,
                            std::span<const char* const> residentFonts) {
  constexpr uint32_t incremental = 0x1;
  auto isIt = [&](const char* name) { return name && font->name() == name; };
  return std::any_of(residentFonts.begin(), residentFonts.end(), isIt) ||
         PDFontStreamPSEx(font, stm, client.fontDownloadContext, flags & incremental);
}

}  // namespace tovk

using namespace tovk;

PDFontDownloadContext PDFontDownloadContextCreate(PrintClientRec* client) {
  return edge([&] {
    require(client);
    PDFontDownloadContext context = nullptr;
    ignoreErrors([&] { context = new PDFontDownloadContextRec(client); });
    return context;
  });
}

void PDFontDownloadContextDestroy(PDFontDownloadContext context) { delete context; }

BXBool PDFontStreamPS(PDFont font, BXStm stm, PDFontDownloadContext context) {
  return edge([&] { return PDFontStreamPSEx(font, stm, context, false); });
}

BXBool PDFontPSEmitGlyphsIncr(BXStm stm, PDFont font, const PDFontPSInputRun* input,
                              PDFontPSOutputRun* output, uint32_t* consumed, uint32_t* written,
                              uint32_t* positionsWritten, uint16_t* component, PrintClientRec* client) {
  return edge([&] {
    require(stm && input && output && consumed && written && positionsWritten && component);
    require((input->bytes || input->length == 0) && (output->bytes || output->capacity == 0));
    DownloadEntry* entry = entryOfFont(&checked(font), client);
    client->printerMemory = 0;
    Translation done;
    const bool translated = !unlessDamaged([&] { done = translate(font, entry, *input, *output); });
    *consumed = done.consumed;
    *written = done.written;
    *positionsWritten = done.positions;
    *component = done.component;
    if (entry && !(input->flags & kPDFontPSTranslateOnly)) {
      client->fontDownloadContext->stream = stm;
      entry->sendNewGlyphs();
    }
    return translated;
  });
}

void PDFontPSGetComponentFontList(PDFont font, PDFontPSComponentList* list, PrintClientRec* client) {
  edge([&] {
    require(list);
    DownloadEntry* entry = entryOfFont(font, client);
    *list = {};
    if (entry) *list = {static_cast<int32_t>(entry->names().size()), true, entry->names().data()};
  });
}

void PDFontPSFlushIncrGlyphList(BXStm, PrintClientRec* client) {
  if (!client || !client->fontDownloadContext) return;
  for (auto& entry : client->fontDownloadContext->entries) entry.second.flush();
}
