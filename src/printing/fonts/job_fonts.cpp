#include "printing/fonts/job_fonts.h"

#include <algorithm>

#include "document/document.h"
#include "printing/error_codes.h"
#include "printing/fonts/font_names.h"
#include "printing/fonts/font_setup.h"
#include "printing/fonts/text_runs.h"
#include "printing/job/global_vm.h"

namespace tovk {
namespace {

int policyOfKind(PDFont font, const PrintParamsRec& params) {
  if (font->isType3()) return kPDSendWithPage;
  if (PDFontCheckEmbedded(font)) return params.fontPolicyEmbedded;
  if (PSIsBase13Font(font)) return params.fontPolicyBase13;
  if (font->isType0() || font->isCIDFont()) return params.fontPolicyType0;
  if (font->subtype == atoms::TrueType) return params.fontPolicyTrueType;
  if (font->subtype == atoms::Type1 || font->subtype == atoms::MMType1) return params.fontPolicyType1;
  return kPDSendInSetup;
}

/* Returns the kPDSend policy that says when the font is downloaded. `node` may be null. */
int PSFontPolicy(PDFont font, const CPDRes* node, const PrintParamsRec& params) {
  const int policy = policyOfKind(font, params);
  if (policy == kPDSendNever) return policy;
  const bool withPage = (policy == kPDSendAtFirstUse && params.psLevel < 2) ||
                        (node && (node->perPage || (policy == kPDSendInSetup && node->singlePage)));
  return withPage ? kPDSendWithPage : policy;
}

/* Returns null for a damaged font. */
PDFont PSFontFromResource(const CPDRes& node) {
  PDFont font = nullptr;
  unlessDamaged([&] { font = PDFontFromKelObj(node.object); });
  return font;
}

void reportWarnings(PDFont font) {
  if (!font->realized) return;
  font->realized->warnings.Report();
  font->realized->warnings.Clear();
}

/* Writes a DSC line that names a font. `prefix` is the comment's keyword, or "%%+" to continue a list. */
void PSEmitFontResourceLine(PSOutput& out, const char* prefix, std::string_view name) {
  out.print("%s font %W\n", prefix, name);
}

bool isVerticalCMap(std::string_view name) { return name == "V" || name.ends_with("-V"); }

}  // namespace

/* Points the font download context at the job's copy of the client record. The destructor points the
 * context back at the original record. */
JobFonts::JobFonts(PrintJob& job) : job_(job) {
  PDFontDownloadContext context = job.client.fontDownloadContext;
  if (!context) return;
  contextsClient_ = std::exchange(context->client, &job.client);
  context->levels = &job.levels;
  context->clear();
}

JobFonts::~JobFonts() {
  if (!contextsClient_) return;
  PDFontDownloadContext context = job_.client.fontDownloadContext;
  context->clear();
  context->client = contextsClient_;
  context->levels = nullptr;
}

/* ---- Collecting the fonts of the job ---- */

/* A damaged font does not end the job, but an error of the client's callback does. */
JobFonts::Record& JobFonts::recordOf(PDFont font) {
  if (const auto known = records_.find(font); known != records_.end()) return known->second;
  PrintClientRec& client = job_.client;
  Record record;
  record.wasRealized = font->realized != nullptr;
  if (font->realized) font->realized->warnings.Clear();
  unlessDamaged([&] {
    record.supplied = font->isType3() || policyOfKind(font, job_.params) != kPDSendNever;
    record.isListed = !PDFontIsSubset(font);
  });
  if (record.supplied && !font->isType3() && client.fontDownloadQueryProc)
    record.supplied = client.fontDownloadQueryProc(font, &client);
  unlessDamaged([&] {
    record.needsPrinterFont = !record.supplied || (record.isListed && client.fontDownloadContext &&
                                                   staysResident(font, job_.params));
    if (!record.supplied && client.fontDownloadContext)
      client.fontDownloadContext->residentNames.insert(residentNameOf(font).name);
  });
  order_.push_back(font);
  return records_.emplace(font, std::move(record)).first->second;
}

void JobFonts::PrintJobCensusFont(CPDRes& node) {
  if (PDFont font = PSFontFromResource(node)) recordOf(font);
}

bool JobFonts::hasListedFonts(bool supplied) const {
  return std::any_of(records_.begin(), records_.end(), [&](const auto& entry) {
    return entry.second.isListed && (supplied ? entry.second.supplied : entry.second.needsPrinterFont);
  });
}

/* Adds `name` to the DSC list of supplied fonts or to that of needed fonts. If the font has a
 * DownloadEntry, the entry decides which list: the library may have used a resident font although the
 * job's settings asked for a download. */
void JobFonts::noteInList(PDFont font, size_t component, std::string_view name) {
  const Record& record = recordOf(font);
  if (!record.isListed) return;
  PDFontDownloadContext context = job_.client.fontDownloadContext;
  const DownloadEntry* entry = PDFontDownloadContextGet(context, font);
  bool supplied = record.supplied;
  if (entry)
    supplied = component < entry->componentCount() && entry->fontOf(component);
  else if (context && context->servesLibrary)
    supplied = font->isType3();
  (supplied ? suppliedNames_ : neededNames_).emplace(name);
}

void JobFonts::PSListFontResources(bool supplied) {
  for (const String& name : supplied ? suppliedNames_ : neededNames_)
    PSEmitFontResourceLine(job_.out, "%%+", name);
}

void JobFonts::PSSetupFonts() {
  if (!job_.client.fontSetupProc) return;
  for (PDFont font : order_) job_.client.fontSetupProc(job_.stm(), font, &job_.client);
}

void JobFonts::PrintJobReportFontWarnings() {
  for (PDFont font : order_) reportWarnings(font);
}

/* ---- Sending ---- */

/* Calls the client's `downloadFontProc`. A failure is recorded on the document and returns false; the job
 * continues. */
bool JobFonts::callDownloadProc(PDFont font) {
  PrintClientRec& client = job_.client;
  const PrintParamsRec& params = job_.params;
  const CPDRes* node = job_.resources.Find(font->fontDict, ResKind::font);
  const uint32_t flags = params.useVMPerPage && !(node && node->perPage) ? kPDFontPSIncremental : 0;
  if (client.fontResourceBeginProc) client.fontResourceBeginProc(job_.stm(), font, &client);
  if (params.useGlobalVM) PSGlobalVMBegin(job_.out, params);
  client.printerMemory = 0;
  job_.stm()->Flush(); /* the callback may write to the printer without using the stream */
  const bool sent = client.downloadFontProc(job_.stm(), font, &client, flags);
  countPrinterMemory();
  if (params.useGlobalVM) PSGlobalVMEnd(job_.out, params);
  if (client.fontResourceEndProc) client.fontResourceEndProc(job_.stm(), font, &client);
  if (!sent) PDDocNoteError(job_.doc(), err::fontDownloadFailed, nullptr);
  return sent;
}

/* Returns the font's state in the printer, or null if the font has yet to be sent. That includes a font
 * which the client has unrealized since it was sent, because its DownloadEntry is lost then. */
JobFonts::Download* JobFonts::PSFindDownload(PDFont font) {
  Download& download = recordOf(font).download;
  const bool lostItsEntry = download.source == FontSource::download && !font->isType3() &&
                            !PDFontDownloadContextGet(job_.client.fontDownloadContext, font);
  return job_.levels.holds(download.sent) && !lostItsEntry ? &download : nullptr;
}

void JobFonts::PSRecordDownload(PDFont font, Download& download, FontSource source) {
  const bool outlivesPage = usesGlobalVM(job_.params) && !font->isType3();
  download = {.sent = outlivesPage ? job_.levels.jobMark() : job_.levels.mark(), .source = source};
  if (!outlivesPage && job_.phase != PrintPhase::documentSetup) pageFonts_.push_back(font);
}

void JobFonts::PSEmitFontResource(PDFont font, Record& record) {
  const PrintParamsRec& params = job_.params;
  const bool failed = record.supplied && !callDownloadProc(font);
  if (!record.supplied && params.emitDSC && record.isListed && !font->isType0())
    PSEmitFontResourceLine(job_.out, "%%IncludeResource:", residentNameOf(font).name);

  const DownloadEntry* entry = PDFontDownloadContextGet(job_.client.fontDownloadContext, font);
  FontSource source =
      entry && entry->kind != DownloadEntry::Kind::resident ? FontSource::download : FontSource::printer;
  /* Draw a font as outlines if the printer cannot supply it: a Type 0 font at LanguageLevel 1, and, if the
   * download failed, an embedded font or one that is not of a standard CJK collection. The text would be
   * missing, or in another font, otherwise. */
  const bool isUnknown =
      PDFontCheckEmbedded(font) || (font->isType0() && !findCJKCollection(font->glyphFont().cidSystemInfo));
  if (source == FontSource::printer && ((font->isType0() && params.psLevel < 2) || (failed && isUnknown)))
    source = FontSource::outlines;
  if (!font->isType0() && source != FontSource::outlines)
    noteInList(font, 0, entry ? entry->fontOf(0)->name() : printerNameOf(job_, font).name);
  PSRecordDownload(font, record.download, source);
}

/* Re-encodes the font unless the printer still has the re-encoded font. */
void JobFonts::PSEmitEncodingForResource(PDFont font, Download& download, bool forBody) {
  /* Estimated bytes of printer VM for re-encoding a Type 0 font and a simple font. */
  constexpr uint64_t compositeMemory = 2500, simpleMemory = 1000;
  if (forBody && !job_.levels.holds(download.body)) download.body = job_.levels.mark();
  if (download.source == FontSource::outlines || job_.levels.holds(download.encoded)) return;
  PSEmitFontEncoding(job_, font);
  download.encoded = job_.levels.mark();
  download.definition = ++lastDefinition_;
  printerMemory_ += font->isType0() ? compositeMemory : simpleMemory;
}

FontSource JobFonts::PSEmitFontAtFirstUse(PDFont font, bool forBody) {
  Record& record = recordOf(font);
  if (!PSFindDownload(font)) {
    if (job_.levels.holds(record.download.sent)) std::erase(pageFonts_, font);
    PSEmitFontResource(font, record);
  }
  PSEmitEncodingForResource(font, record.download, forBody);
  return record.download.source;
}

std::array<SaveMark, 256>& JobFonts::emitType3Font(PDFont font, bool forBody,
                                                   const std::function<void()>& define) {
  PrintClientRec& client = job_.client;
  Download& download = recordOf(font).download;
  if (!PSFindDownload(font)) {
    if (client.fontResourceBeginProc) client.fontResourceBeginProc(job_.stm(), font, &client);
    if (job_.params.emitDSC) job_.out.print("%%%%BeginResource: font %s\n", fontResourceName(font));
    define();
    if (job_.params.emitDSC) job_.out.print("%%%%EndResource\n");
    if (client.fontResourceEndProc) client.fontResourceEndProc(job_.stm(), font, &client);
    noteInList(font, 0, fontResourceName(font));
    PSRecordDownload(font, download, FontSource::download);
    download.type3Glyphs = std::make_unique<std::array<SaveMark, 256>>();
  }
  PSEmitEncodingForResource(font, download, forBody);
  return *download.type3Glyphs;
}

/* Sends the font if its download policy matches the job's phase. If the library shows the text
 * (`servesLibrary`), a font that is due with the page waits for its first use, since pages often list
 * fonts that they never show. Type 3 fonts always wait: only the interpreter has their glyphs. */
void JobFonts::PSEmitFontForResource(CPDRes& node) {
  PDFont font = PSFontFromResource(node);
  if (!font || font->isType3()) return;
  const PDFontDownloadContextRec* context = job_.client.fontDownloadContext;
  if (job_.phase == PrintPhase::pageContent && context && context->servesLibrary) return;
  const int policy = recordOf(font).supplied ? PSFontPolicy(font, &node, job_.params) : kPDSendInSetup;
  if (policy == static_cast<int>(job_.phase)) PSEmitFontAtFirstUse(font, false);
}

std::optional<FontSelection> JobFonts::selectionOf(PDFont font, uint16_t index) {
  constexpr double shiftUnit = 0.001;
  Download& download = recordOf(font).download;
  FontSelection selection{fontResourceName(font, index), download.definition};
  const std::span<PDFontPSComponent> components = componentsOf(job_.client, font);
  if (components.empty() && index == 0) {
    selection.isVertical = font->wMode == 1;
    if (font->isType0()) noteInList(font, 0, residentNameOf(font).name);
    return selection;
  }
  if (index >= components.size() || !components[index].fontName) return std::nullopt;

  PDFontPSComponent& component = components[index];
  if (!std::exchange(component.used, 1)) noteInList(font, index, component.fontName);
  selection.shift = component.shift * shiftUnit;
  if (!(component.flags & kPDFontPSSimpleComponent)) {
    selection.isVertical = component.cmapName ? isVerticalCMap(component.cmapName) : font->wMode == 1;
    return selection;
  }
  download.simpleComponents.resize(components.size());
  if (!job_.levels.holds(download.simpleComponents[index])) {
    writeSimpleComponent(job_, font, index, component);
    download.simpleComponents[index] = job_.levels.mark();
    selection.definition = download.definition = ++lastDefinition_;
  }
  return selection;
}

/* ---- Releasing ---- */

void JobFonts::PSUndefineFont(PDFont font, const Download& download) {
  if (job_.params.psLevel < 2 || download.source == FontSource::outlines) return;
  const std::span<PDFontPSComponent> components = componentsOf(job_.client, font);
  for (size_t i = 0; i < std::max<size_t>(components.size(), 1); ++i)
    if (components.empty() || components[i].used || !(components[i].flags & kPDFontPSSimpleComponent))
      job_.out.print("/%s /Font _pdfUndefineResource\n", fontResourceName(font, i));
}

void JobFonts::release(PDFont font, bool emit) {
  PrintClientRec& client = job_.client;
  Record& record = records_.at(font);
  if (emit) PSUndefineFont(font, record.download);
  record.download = {};
  if (record.supplied && !font->isType3())
    (client.releaseFontProc ? client.releaseFontProc : PDFontPSReleaseFont)(job_.stm(), font, emit, &client);
}

/* Releases those of `pageFonts_` for which `goes` returns true; with `emit`, also undefines them in the
 * printer. Unless fonts are in global VM, the remaining fonts must send their glyphs again. */
void JobFonts::releaseWhere(const std::function<bool(PDFont, const Download&)>& goes, bool emit) {
  PrintClientRec& client = job_.client;
  if (!usesGlobalVM(job_.params)) {
    (client.flushGlyphListProc ? client.flushGlyphListProc : PDFontPSFlushIncrGlyphList)(job_.stm(), &client);
    PDFontPSReleaseTextRunFonts(job_.stm(), emit, client);
  }
  for (PDFont font : std::exchange(pageFonts_, {})) {
    if (goes(font, records_.at(font).download))
      release(font, emit);
    else
      pageFonts_.push_back(font);
  }
}

void JobFonts::unloadFont(const CPDRes& node) {
  PDFont font = PSFontFromResource(node);
  if (!font || recordOf(font).wasRealized || PDFontDownloadContextGet(job_.client.fontDownloadContext, font))
    return;
  reportWarnings(font);
  PDFontUnrealize(font);
}

void JobFonts::countPrinterMemory() { printerMemory_ += std::exchange(job_.client.printerMemory, 0); }

bool JobFonts::FontMemoryLimitReached() const {
  return job_.params.fontVMBudget > 0 && printerMemory_ >= job_.params.fontVMBudget;
}

void JobFonts::PrintFlushFontsIfDue() {
  if (!FontMemoryLimitReached()) return;
  printerMemory_ = 0;
  releaseWhere(
      [this](PDFont font, const Download& download) {
        return !job_.levels.holds(download.body) &&
               PSFontPolicy(font, nullptr, job_.params) == kPDSendAtFirstUse;
      },
      true);
}

/* Keeps a font that is used by a form or pattern defined at save level 0 (outside all pages), since later
 * pages may run that form or pattern. */
void JobFonts::PrintJobReleasePageFonts() {
  const uint32_t depth = job_.levels.depth();
  const bool endsPage = depth == 1;
  if (endsPage) printerMemory_ = 0;
  releaseWhere(
      [&](PDFont, const Download& download) {
        const bool servesLaterPages = download.body.depth == 0 && job_.levels.holds(download.body);
        return download.sent.depth >= depth || (endsPage && !servesLaterPages);
      },
      endsPage);
}

}  // namespace tovk
