/*
 * Adapts the optimization passes to the signature the save code calls, passing on each save's
 * progress monitor and cancel callback, and installs them as one table in optimizingStart.
 */
#include "editing/optimize/optimizing.h"

#include "editing/optimize/font_merging.h"
#include "save/optimizers.h"
#include "support/notifications.h"
#include "tovk/pd/pages.h"

namespace tovk {
namespace {

ProgressProcs progressOf(const PDDocSaveParamsRec& params) {
  return {params.monitor, params.monitorData, params.cancel, params.cancelData};
}

void mergeFonts(PDDoc doc, const PDDocSaveParamsRec& params) {
  PDDocMergeFontsForSave(doc, progressOf(params));
  // The registry serves only this merge, so it is dropped at once instead of waiting for the
  // listeners below.
  PDDocFreeMergedFontData(doc);
}

void removeDuplicates(PDDoc doc, const PDDocSaveParamsRec& params) {
  PDDocRemoveDuplicateObjects(doc, progressOf(params));
}

void consolidateBackgrounds(PDDoc doc, const PDDocSaveParamsRec& params) {
  // In decoded bytes: a shared stream of 1025 stays shared, while one of 1000 is copied for each
  // use.
  constexpr uint32_t threshold = 1024;
  if (PDDocGetNumPages(doc) > 0) PDDocConsolidatePageBackgrounds(doc, threshold, progressOf(params));
}

// Initialized by position, so the order must match the members of SaveOptimizers.
constexpr SaveOptimizers optimizers = {mergeFonts, removeDuplicates, consolidateBackgrounds};

}  // namespace

/* Also registers listeners that free the font merging cache before pages are deleted and after a save,
 * since both can destroy the fonts it refers to. */
void optimizingStart() {
  setSaveOptimizers(&optimizers);
  // The typed variable makes the compiler check the signature, which the cast at registration
  // erases; a capturing lambda would not convert.
  const BXNotifyDocWillDeletePagesProc beforeDeleting = [](PDDoc doc, int32_t, int32_t, void*) {
    PDDocFreeMergedFontData(doc);
  };
  const BXNotifyDocDidSaveProc afterSaving = [](PDDoc doc, BXErrorCode, void*) {
    PDDocFreeMergedFontData(doc);
  };
  BXNotificationRegister(kBXNotifyDocWillDeletePages, nullptr, reinterpret_cast<BXProcedure>(beforeDeleting),
                         nullptr, 0);
  BXNotificationRegister(kBXNotifyDocDidSave, nullptr, reinterpret_cast<BXProcedure>(afterSaving), nullptr,
                         0);
}

}  // namespace tovk
