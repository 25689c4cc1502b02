#include "content/state.h"

#include "content/doc_data.h"
#include "content/elements/graphic_state.h"
#include "content/fonts/system/list.h"
#include "content/page_cache.h"
#include "support/atoms.h"

namespace tovk {

ContentState::ContentState() { BXDLListInit(&liveList); }
ContentState::~ContentState() = default;

void PDFEditInit() {
  block().content = new ContentState;
  contentState().graphicStates = std::make_unique<PDEAttrTable>();
  PDEDocDataInit();
  PDSysFontInit();
  contentState().pageCache = std::make_unique<PagePDEContentCache>();
}

void PDFEditWillTerm() { contentState().stopping = true; }

/* Objects that clients have not released are freed with the thread's heap. */
void PDFEditTerm() {
  if (!block().content) return;
  ContentState& state = contentState();
  state.stopping = true;
  state.pageCache.reset();
  PDSysFontTerm();
  state.noSoftMask = nullptr;
  state.deviceSpaces = {};
  PDEDocDataTerm();
  delete std::exchange(block().content, nullptr);
}

}  // namespace tovk

using namespace tovk;

namespace {

/* Returns the thread's variable for the preference `key`; null for an unknown key. */
uint16_t* preference(BXAtom key) {
  if (!threadBlock) return nullptr;
  if (key == atoms::OptimizeForSpeed) return &contentState().optimizeForSpeed;
  return key != BXAtomNull && key == findAtom("RepairContent") ? &contentState().repairContent : nullptr;
}

}  // namespace

BXBool PDEPrefGet(BXAtom key, uint16_t* value) {
  if (!preference(key) || !value) return false;
  *value = *preference(key);
  return true;
}

BXBool PDEPrefSet(BXAtom key, const uint16_t* value) {
  if (!preference(key) || !value) return false;
  *preference(key) = *value;
  return true;
}

/* There are no debugging flags; these functions exist for clients that call them. */
void PEDebugSetFlags(uint32_t) {}
void PEDebugClearFlags(uint32_t) {}
uint32_t PEDebugGetFlags() { return 0; }
