#include "printing/fonts/job_fonts.h"

#include <algorithm>

#include "document/document.h"
#include "fonts/realization/realized_font.h"
#include "printing/error_codes.h"
#include "printing/fonts/download_context.h"
#include "printing/fonts/resident_fonts.h"

namespace tovk {
namespace {

int policyOfKind(PDFont font, const PrintParamsRec& params) {
  if (PDFontCheckEmbedded(font)) return params.fontPolicyEmbedded;
  if (PSIsBase13Font(font)) return params.fontPolicyBase13;
  if (font->isType0() || font->isCIDFont()) return params.fontPolicyType0;
  return font->subtype == atoms::TrueType ? params.fontPolicyTrueType : params.fontPolicyType1;
}

/* `node` may be null. */
int PSFontPolicy(PDFont font, const CPDRes* node, const PrintParamsRec& params) {
  const int policy = policyOfKind(font, params);
  if (policy == kPDSendNever) return policy;
  const bool withPage = (policy == kPDSendAtFirstUse && params.psLevel < 2) ||
                        (node && (node->perPage || (policy == kPDSendInSetup && node->singlePage)));
  return withPage ? kPDSendWithPage : policy;
}

/* Null for one that is damaged, and for a Type 3 font, which the port defines from its glyphs. */
PDFont PSFontFromResource(const CPDRes& node) {
  PDFont font = nullptr;
  unlessDamaged([&] { font = PDFontFromKelObj(node.object); });
  return font && !font->isType3() ? font : nullptr;
}

}  // namespace

/* The context must see the job's copies of the client's records. */
JobFonts::JobFonts(PrintJob& job) : job_(job) {
  if (PDFontDownloadContext context = job.client.fontDownloadContext)
    contextsClient_ = std::exchange(context->client, &job.client);
}

JobFonts::~JobFonts() {
  if (!contextsClient_) return;
  job_.client.fontDownloadContext->client = contextsClient_;
  job_.client.fontDownloadContext->entries.clear();
}

JobFonts::Record& JobFonts::recordOf(PDFont font) {
  const auto [place, isNew] = records_.try_emplace(font);
  if (!isNew) return place->second;
  order_.push_back(font);
  PrintClientRec& client = job_.client;
  if (font->realized) font->realized->warnings.Clear();
  place->second.supplied = policyOfKind(font, job_.params) != kPDSendNever &&
                           (!client.fontDownloadQueryProc || client.fontDownloadQueryProc(font, &client));
  return place->second;
}

void JobFonts::PrintJobCensusFont(CPDRes& node) {
  if (PDFont font = PSFontFromResource(node)) recordOf(font).isListed = !PDFontIsSubset(font);
}

bool JobFonts::hasListedFonts(bool supplied) const {
  return std::any_of(records_.begin(), records_.end(), [&](const auto& entry) {
    return entry.second.isListed && entry.second.supplied == supplied;
  });
}

void JobFonts::PSListFontResources(bool supplied) {
  HashSet<std::string_view> names;
  for (PDFont font : order_) {
    const Record& record = records_.at(font);
    if (record.isListed && record.supplied == supplied && names.insert(PSFontPostScriptName(font)).second)
      job_.out.print("%%%%+ font %W\n", PSFontPostScriptName(font));
  }
}

void JobFonts::PSSetupFonts() {
  if (!job_.client.fontSetupProc) return;
  for (PDFont font : order_) job_.client.fontSetupProc(job_.stm(), font, &job_.client);
}

/* Glyphs follow as they are used unless the font is to serve many pages. */
void JobFonts::download(PDFont font) {
  PrintClientRec& client = job_.client;
  const PrintParamsRec& params = job_.params;
  const bool incremental = params.useVMPerPage || job_.phase != PrintPhase::documentSetup;
  const bool hasComments = params.emitDSC && !incremental && !font->isType0();
  if (client.fontResourceBeginProc) client.fontResourceBeginProc(job_.stm(), font, &client);
  if (hasComments) job_.out.print("%%%%BeginResource: font %W\n", PSFontPostScriptName(font));
  if (params.useGlobalVM) PSGlobalVMBegin(job_);
  bool sent = false;
  unlessDamaged([&] { sent = client.downloadFontProc(job_.stm(), font, &client, incremental); });
  if (params.useGlobalVM) PSGlobalVMEnd(job_);
  if (hasComments) job_.out.print("%%%%EndResource\n");
  if (client.fontResourceEndProc) client.fontResourceEndProc(job_.stm(), font, &client);
  if (!sent) PDDocNoteError(job_.doc(), err::fontDownloadFailed, nullptr);
}

JobFonts::Form JobFonts::PSEmitFontResource(PDFont font) {
  Record& record = recordOf(font);
  if (job_.levels.holds(record.defined)) return record.form;
  PDFontPSComponentList components = {};
  if (record.supplied) {
    download(font);
    job_.client.componentFontListProc(font, &components, &job_.client);
  } else if (job_.params.emitDSC && !font->isType0() && !PDFontIsSubset(font)) {
    job_.out.print("%%%%IncludeResource: font %W\n", PSFontPostScriptName(font));
  }
  const bool printerHasKind = canBeResident(font) && (!font->isType0() || job_.params.psLevel >= 2);
  record.form = components.downloaded ? Form::components : printerHasKind ? Form::named : Form::outlines;
  if (record.form == Form::named) PSEmitFontEncoding(job_, font);
  record.defined = job_.levels.mark();
  record.endsWithPage = job_.phase != PrintPhase::documentSetup;
  return record.form;
}

/* Fonts that go with a page wait for their first use: a page often names many more than it shows. */
void JobFonts::PSEmitFontForResource(CPDRes& node) {
  PDFont font = PSFontFromResource(node);
  if (!font) return;
  const int policy = PSFontPolicy(font, &node, job_.params);
  const bool isDue = job_.phase == PrintPhase::documentSetup
                         ? policy == kPDSendInSetup || !recordOf(font).supplied
                         : policy == static_cast<int>(job_.phase) &&
                               (policy != kPDSendWithPage || job_.client.printPageProc);
  if (isDue) PSEmitFontResource(font);
}

JobFonts::ShapeFont& JobFonts::shapeFontOf(const TAVRef<graphics::GlyphSource>& source) {
  ShapeFont& font = shapeFonts_[source.get()];
  if (!font.source) font = {source, String("T").append(std::to_string(shapeFonts_.size()))};
  return font;
}

void JobFonts::noteUse(PDFont font, bool inBody) {
  printerMemory_ += std::exchange(job_.client.printerMemory, 0);
  recordOf(font).isInBody |= inBody;
}

void JobFonts::PrintFlushFontsIfDue() {
  const PrintParamsRec& params = job_.params;
  if (params.fontVMBudget == 0 || printerMemory_ < params.fontVMBudget) return;
  printerMemory_ = 0;
  for (PDFont font : order_) {
    Record& record = records_.at(font);
    if (job_.levels.holds(record.defined) && record.form == Form::components && !record.isInBody &&
        PSFontPolicy(font, nullptr, params) == kPDSendAtFirstUse)
      release(font, record, true);
  }
}

void JobFonts::release(PDFont font, Record& record, bool emit) {
  PrintClientRec& client = job_.client;
  record.defined = {};
  if (record.supplied)
    (client.releaseFontProc ? client.releaseFontProc : PDFontPSReleaseFont)(job_.stm(), font, emit, &client);
}

/* A `restore` undefines fonts by itself. */
void JobFonts::PrintJobReleasePageFonts() {
  PrintClientRec& client = job_.client;
  const bool endsPage = job_.levels.depth() == 1;
  if (endsPage) printerMemory_ = 0;
  for (PDFont font : order_) {
    Record& record = records_.at(font);
    if (!job_.levels.holds(record.defined)) continue;
    const bool isInnermost = record.defined.depth == job_.levels.depth();
    if (isInnermost || (endsPage && record.endsWithPage))
      release(font, record, !isInnermost || job_.params.useGlobalVM);
  }
  (client.flushGlyphListProc ? client.flushGlyphListProc : PDFontPSFlushIncrGlyphList)(job_.stm(), &client);
}

void JobFonts::PrintJobReportFontWarnings() {
  for (PDFont font : order_) {
    if (!font->realized) continue;
    font->realized->warnings.Report();
    font->realized->warnings.Clear();
  }
}

}  // namespace tovk
