/* Starts and stops the library and all of its subsystems.
 *
 * Each subsystem has a line in `steps`, after the subsystems it needs. The steps run in order when the
 * library starts on a thread, and are undone in reverse when it stops there. If a step raises, that step
 * and all earlier ones are stopped, so a stop function must cope with a half-finished start.
 *
 * Process-wide subsystems are in `processSteps`: the first thread to start runs them, the last to stop
 * undoes them. The other steps run on several threads at the same time. */
#include <mutex>
#include <span>

#include "content/state.h"
#include "document/document.h"
#include "document/globals.h"
#include "editing/forms/form_merging.h"
#include "editing/optimize/optimizing.h"
#include "fonts/embedding.h"
#include "fonts/realization/state.h"
#include "fonts/records/doc_resources.h"
#include "fonts/state.h"
#include "frame/built_in_tables.h"
#include "frame/client_data.h"
#include "frame/configuration.h"
#include "frame/extensions.h"
#include "frame/function_tables.h"
#include "frame/persist_store.h"
#include "frame/start_record.h"
#include "graphics/color/color_settings.h"
#include "graphics/state.h"
#include "interactive/state.h"
#include "objects/document.h"
#include "optional_content/usage_handlers.h"
#include "platform/color/engine.h"
#include "platform/fonts/interfaces.h"
#include "platform/graphics/interfaces.h"
#include "platform/graphics/raster/glyph_cache.h"
#include "platform/tav/error.h"
#include "platform/tav/interfaces.h"
#include "save/linearized/start.h"
#include "support/atoms.h"
#include "support/cabinets/cabinet.h"
#include "support/checked.h"
#include "support/error_texts.h"
#include "support/errors.h"
#include "support/extensions/extension_unload.h"
#include "support/extensions/plug_in_frames.h"
#include "support/files/file_system.h"
#include "support/memory.h"
#include "support/notifications.h"
#include "support/text/host_encodings.h"
#include "support/thread_block.h"
#include "support/warnings.h"
#include "text/finder/document_observer.h"
#include "tovk/library.h"

namespace tovk {
namespace {

struct Step {
  const char* name; /* only for the reader of the lists below */
  void (*start)();
  void (*stop)();
};

/* The arguments of the thread's TOVKInitFriends call in progress, for the steps to read. `givenReplacements`
 * may be null; it offers the client's replacements for the platform layers. */
thread_local const TOVKInitRec* given;
thread_local const TOVKTAVContext* givenReplacements;

/* Guards the process-wide subsystems, and lets one thread at a time load plug-ins or unload them. Recursive,
 * since a plug-in may start or stop the library on its own thread. */
std::recursive_mutex processLock;
int startedThreads = 0;

/* Whether the record has the required fields (up to `secondFontPath`), a plausible size and, if it gives
 * an allocator, both `allocate` and `free`. */
bool isComplete(const TOVKInitRec* record) {
  return record && TOVK_HAS_FIELD(record, secondFontPath) && record->size <= 0x40000 &&
         (!record->memory || (record->memory->allocate && record->memory->free));
}

void takeMemoryProcedures() {
  if (given->memory) BXSetMemProcs(*given->memory);
}

void takeReplacements() {
  if (givenReplacements && givenReplacements->getter)
    TAVOffer(givenReplacements->getter, givenReplacements->clientData);
}

void loadPlugIns() {
  if (TOVKGetFlags() & kTOVKInitNoPlugIns) return;
  const std::lock_guard hold(processLock);
  serveTables(kWithPlugIns);
  PlugInLoadAll();
}

void unloadPlugIns() {
  const std::lock_guard hold(processLock);
  PlugInUnloadAll();
  withdrawTables(kWithPlugIns);
}

constexpr Step processSteps[] = {
    {"memory procedures", takeMemoryProcedures, [] {}},
    {"files in memory", [] {}, BXRamFileSysTerm},
    {"graphics manager", QELRegister, QELUnregister},
    {"font technology", GVRegister, GVUnregister},
    {"font formats", serveFontLayer, leaveFontLayer},
    {"color engine", UMVRegister, UMVUnregister},
    {"persistent data stores", TOVKPersistStoreRegister, TOVKPersistStoreUnregister},
    {"the client's replacements for the platform layers", takeReplacements, [] {}},
    {"linearized files", useLinearizedReader, [] {}},
};

constexpr Step steps[] = {
    {"memory", BXHeapCreate, BXHeapDestroy},
    {"plug-in frames", plugInFramesInit, plugInFramesTerm},
    {"errors of the platform layers", TAVThreadInit, TAVThreadTerm},
    {"error texts", errorTextsInit, errorTextsTerm},
    {"atoms", BXAtomTableInit, BXAtomTableTerm},
    {"text", textStart, textStop},
    {"cabinets", cabinetsStart, cabinetsStop},
    {"configuration", configurationInit, configurationTerm},
    {"extensions", BXExtensionMgrInit, BXExtensionMgrTerm},
    {"extension unloading", extensionUnloadInit, extensionUnloadTerm},
    {"function tables", HFTInit, BXHFTServersTerm},
    {"the library's tables", [] { serveTables(kAtStart); }, [] { withdrawTables(kAtStart); }},
    {"warnings", warningHandlersInit, warningHandlersTerm},
    {"files", BXFileStart, BXFileStop},
    {"start record", [] { startRecordInit(*given); }, startRecordTerm},
    {"notifications", BXNotificationTablesInit, BXNotificationTablesTerm},
    {"color transforms", color::start, color::stop},
    {"temporary files in memory during start-up", [] { BXSetTempFileSys(BXGetRamFileSys()); }, [] {}},
    {"objects", KelInit, KelTerm},
    {"documents", PDLayerInit, PDLayerTerm},
    {"annotation handlers", PDAnnotHandlersInit, PDAnnotHandlersTerm},
    {"action handlers", PDActionHandlerListCreate, PDActionHandlersDestroyAll},
    {"link annotation handler", PDLinkAnnotHandlerRegister, [] {}},
    {"watermark annotation handler", PDWatermarkAnnotHandlerRegister, [] {}},
    {"optional content", PDOCInit, [] {}},
    {"fonts", fontsStart, fontsStop},
    {"fonts of documents", PDFontRecordsInit, PDFontRecordsTerm},
    {"font realization", PDFontRealizeInit, PDFontRealizeTerm},
    /* The glyph cache refers to fonts, so it must be stopped before the font subsystems. */
    {"glyph cache", graphics::GlyphCache::start, graphics::GlyphCache::stop},
    {"color settings", colorSettingsStart, colorSettingsStop},
    {"content interpreter", IPThreadInit, IPThreadTerm},
    {"page content as objects", PDFEditInit, PDFEditTerm},
    {"text extraction", PDDocTextInit, PDDocTextTerm},
    {"optimizing saves", optimizingStart, [] {}},
    {"plug-ins", loadPlugIns, unloadPlugIns},
    {"action handlers, which plug-ins may own", [] {}, PDActionHandlersDestroyAll},
    {"annotation handlers, which plug-ins may own", [] {}, PDAnnotHandlersDestroyAll},
    {"open documents, which may need plug-ins to close", [] {}, PDDocCloseAll},
    {"page content of the documents that are about to close", [] {}, PDFEditWillTerm},
    {"private tables", [] { serveTables(kAfterPlugIns); }, [] { withdrawTables(kAfterPlugIns); }},
    {"forms, unless a plug-in serves them", formsStart, [] {}},
    {"temporary files on disk", [] { BXSetTempFileSys(BXGetDefaultFileSys()); }, [] {}},
};

/* True during a start or stop on this thread; a nested start then fails, and a nested stop does nothing. */
thread_local bool busy = false;

void undo(std::span<const Step> list, size_t count) {
  while (count > 0) ignoreErrors(list[--count].stop);
}

BXErrorCode run(std::span<const Step> list) {
  size_t done = 0;
  const BXErrorCode error = attempt([&] {
    while (done < list.size()) list[done++].start();
  });
  if (error) undo(list, done);
  return error;
}

BXErrorCode joinProcess() {
  const std::lock_guard hold(processLock);
  const BXErrorCode error = startedThreads == 0 ? run(processSteps) : 0;
  if (!error) ++startedThreads;
  return error;
}

void leaveProcess() {
  const std::lock_guard hold(processLock);
  if (--startedThreads == 0) undo(processSteps, std::size(processSteps));
}

BXErrorCode startThread() {
  BXErrorCode error = joinProcess();
  if (error) return error;
  error = BXThreadBlockCreate();
  if (!error) {
    block().startFlags = given->flags;
    error = run(steps);
  }
  if (error) {
    BXThreadBlockDestroy();
    leaveProcess();
  }
  return error;
}

void stopThread() {
  undo(steps, std::size(steps));
  BXThreadBlockDestroy();
  leaveProcess();
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXErrorCode TOVKInit(TOVKInitRec* record) { return TOVKInitFriends(record, nullptr); }

BXErrorCode TOVKInitFriends(TOVKInitRec* record, const TOVKTAVContext* replacements) {
  if (!isComplete(record)) return err::badParameter;
  if (busy) return err::internal;
  busy = true;
  given = record;
  givenReplacements = replacements;
  const bool first = TOVKGetInitCount() == 0;
  const BXErrorCode error = first ? startThread() : 0;
  if (!error) {
    BXNotifyLibraryWillFinishInit();
    BXNotifyLibraryDidInit();
    ++block().startCount;
  }
  busy = false;
  return error;
}

void TOVKTermFriends() {
  if (TOVKGetInitCount() == 0) return;
  if (busy) return;
  busy = true;
  BXNotifyLibraryWillTerm();
  clientDataFree();
  if (--block().startCount == 0) stopThread();
  busy = false;
}

void TOVKTerm() { TOVKTermFriends(); }

uint32_t TOVKGetVersion() { return 0x70000; }
int32_t TOVKGetInitCount() { return threadBlock ? threadBlock->startCount : 0; }
uint32_t TOVKGetFlags() { return threadBlock ? threadBlock->startFlags : 0; }

/* Returns the function through which plug-ins look up the procedures of the platform layers. */
extern "C" decltype(&TAVGetProcedure) TOVKGetTAVHandle() { return TAVGetProcedure; }

HFT TOVKGetCoreHFT() {
  return threadBlock ? BXGetHFTByNameAndVersion(BXAtomFromString("Core"), 0x50000) : nullptr;
}
