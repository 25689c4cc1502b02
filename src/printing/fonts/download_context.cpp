/*
 * Ties a print client's callbacks to the record of what its job has downloaded. A callback reaches
 * the context through the client's fontDownloadContext and finds an entry by the handle of the
 * realized font, so a font that is not realized has none. Entries own their PostScript fonts
 * through shared references, while generators holds weak ones. An operation calls begin before it
 * writes, since that sets the stream.
 */
#include "printing/fonts/download_context.h"

#include "printing/job/global_vm.h"

using namespace tovk;

void PDFontDownloadContextRec::begin(BXStm to) {
  require(to && client->params);
  stream = to;
  writeError = 0;
  client->printerMemory = 0;
}

// Global VM outlives the restore of an inner save level, so what is defined there counts as made
// at the job's own level.
SaveMark PDFontDownloadContextRec::mark() const {
  if (!levels) return {};
  return usesGlobalVM(params()) ? levels->jobMark() : levels->mark();
}

/* Fonts are not shared at LanguageLevel 1, where a font's CharStrings dictionary cannot grow to hold the
 * glyphs of a second encoding. */
DownloadedFontRef PDFontDownloadContextRec::sharedFont(const gv::FontRef& font, FontKeying keying,
                                                       std::string_view wishedName) {
  if (params().psLevel < 2) return std::make_shared<DownloadedFont>(*this, font, keying, wishedName);
  // Slots whose font is gone stay behind until they are swept here: with 10 named fonts, once
  // there are 21 slots. The sweep comes before the lookup, because a new slot is still empty and
  // would be erased while in use.
  if (generators.size() > 2 * fontsByName.size())
    std::erase_if(generators, [](const auto& slot) { return slot.second.expired(); });
  std::weak_ptr<DownloadedFont>& slot = generators[{font.get(), keying}];
  DownloadedFontRef shared = slot.lock();
  if (!shared) slot = shared = std::make_shared<DownloadedFont>(*this, font, keying, wishedName);
  return shared;
}

void PDFontDownloadContextRec::clear() {
  textRunFonts.clear();
  entries.clear();
  generators.clear();
  residentNames.clear();
}

namespace tovk {

DownloadEntry* PDFontDownloadContextGet(PDFontDownloadContext context, PDFont font) {
  if (!context || !font->realized) return nullptr;
  const auto found = context->entries.find(font->realized->handle);
  return found == context->entries.end() ? nullptr : found->second.get();
}

bool PDFontDownloadContextSet(PDFontDownloadContextRec& context, PDFont font, DownloadEntryPtr entry) {
  const int32_t handle = font->realized->handle;
  // emplace does not overwrite, so the old entry has to go first. Pointers to it from
  // PDFontDownloadContextGet are invalid from here on.
  context.entries.erase(handle);
  return entry && context.entries.emplace(handle, std::move(entry)).second;
}

BXBool PDFontPSStreamFont(BXStm stream, PDFont font, PrintClientRec* client, uint32_t flags) {
  PDFontDownloadContext context = client->fontDownloadContext;
  // Inside a save level, glyphs are sent on first use even if the flags do not ask for it. This
  // needs the library to write the text, as it then knows when a glyph is first shown.
  const bool isForOnePage = context->servesLibrary && context->levels && context->levels->depth() > 0;
  return PDFontStreamPSEx(font, stream, context, (flags & kPDFontPSIncremental) || isForOnePage);
}

BXBool PDFontPSCanDownload(PDFont font, PrintClientRec* client) {
  bool mayDownload = true; /* the text of a damaged font becomes outlines */
  // Permissions are consulted only in EPS mode, and not for Type 3 fonts; in other cases the
  // answer stays true.
  if (client->params->epsMode && !font->isType3())
    unlessDamaged([&] { mayDownload = GVFontMayDownload(*realizedFontOf(font)->font, *client->params); });
  return mayDownload;
}

BXBool PDFontPSReleaseFont(BXStm stream, PDFont font, BXBool emit, PrintClientRec* client) {
  PDFontDownloadContext context = client->fontDownloadContext;
  if (DownloadEntry* entry = PDFontDownloadContextGet(context, font)) {
    context->begin(stream);
    // Fonts are released while the entry still exists, because removing the entry does not pass on
    // `emit`.
    entry->releaseFonts(emit);
    PDFontDownloadContextSet(*context, font, nullptr);
  }
  return true;
}

LibraryFontProcs::LibraryFontProcs(PrintClientRec& client) : context_(&client) {
  context_.servesLibrary = true;
  // The record and context_ now point to each other, so this object must stay in place for as long
  // as the record's callbacks may run.
  client.fontDownloadContext = &context_;
  if (!client.downloadFontProc) client.downloadFontProc = PDFontPSStreamFont;
  client.emitGlyphsProc = PDFontPSEmitGlyphsIncr;
  client.componentFontListProc = PDFontPSGetComponentFontList;
  client.flushGlyphListProc = PDFontPSFlushIncrGlyphList;
}

}  // namespace tovk

PDFontDownloadContext PDFontDownloadContextCreate(PrintClientRec* client) {
  return edge([&] {
    require(client);
    PDFontDownloadContext context = nullptr;
    ignoreErrors([&] { context = new PDFontDownloadContextRec(client); });
    return context;
  });
}

void PDFontDownloadContextDestroy(PDFontDownloadContext context) { delete context; }

void PDFontPSGetComponentFontList(PDFont font, PDFontPSComponentList* list, PrintClientRec* client) {
  edge([&] {
    require(list && client);
    PDFontDownloadContext context = client->fontDownloadContext;
    if (!PDFontDownloadContextGet(context, &checked(font)) && context && font->isType0()) {
      // Realizing the font gives it the handle that PDFontDownloadContextSet uses as key. The
      // false argument keeps this query from sending PostScript.
      realizedFontOf(font);
      PDFontDownloadContextSet(*context, font, PDFontPSPrepareResidentCJKFont(*context, font, false));
    }
    list->count = 0;
    list->components = nullptr;
    DownloadEntry* entry = PDFontDownloadContextGet(context, font);
    if (!entry) return;
    list->count = static_cast<int32_t>(entry->componentCount());
    // The array belongs to the entry, and is valid only until that entry is replaced or removed.
    list->components = entry->componentNames().data();
    list->downloaded = entry->kind == DownloadEntry::Kind::composite && !entry->hasSubstitute();
  });
}

void PDFontPSFlushIncrGlyphList(BXStm, PrintClientRec* client) {
  if (!client || !client->fontDownloadContext) return;
  // Goes through the fonts rather than the entries, since several entries may share one font.
  for (const auto& font : client->fontDownloadContext->fontsByName) font.second->ClearIncrGlyphList();
}
