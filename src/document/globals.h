/* What the document layer keeps for a thread. */
#pragma once

#include <array>

#include "document/file_specs.h"
#include "document/preferences.h"
#include "document/security/permissions.h"
#include "document/security/security.h"
#include "support/memory.h"
#include "support/thread_block.h"
#include "tovk/pd/security.h"

namespace tovk {

inline constexpr uint16_t noCounterpart = 0xFFFF;

struct PDGlobals {
  uint32_t hostEncoding = 0;
  std::array<uint8_t, 256> trailingBytes = {}; /* after each lead byte of the host encoding */
  std::array<uint16_t, 256> toHost = {};       /* from PDFDocEncoding; may be noCounterpart */
  std::array<uint16_t, 256> fromHost = {};

  Vector<PDDoc> documents;
  uint32_t lastSerial = 0;

  Vector<RegisteredCryptHandler> cryptHandlers;
  Vector<RegisteredPermHandler> permHandlers;
  const PDPermHandlerRec* usageRights = nullptr;
  Vector<RegisteredFileSpecHandler> fileSpecHandlers;

  /* Getters that would swallow an error raise it; set while pages of a served file are read. */
  bool raiseOriginalErrors = false;

  /* Set by the interpreter: drops what it has built from the objects of a document. */
  void (*purgeResources)(KelDoc doc) = nullptr;

  PDPreferences preferences;
};

/* Null on a thread without the document layer. */
inline PDGlobals* PDGetGlobals() { return threadBlock ? threadBlock->pd : nullptr; }
inline PDGlobals& globals() { return *block().pd; }

inline bool PDGetRaiseOriginalErrors() { return PDGetGlobals() && globals().raiseOriginalErrors; }

/* Lets errors through that getters would swallow, for as long as it lives. */
class RaiseOriginalErrors {
 public:
  explicit RaiseOriginalErrors(bool on) : before_(globals().raiseOriginalErrors) {
    globals().raiseOriginalErrors |= on;
  }
  ~RaiseOriginalErrors() { globals().raiseOriginalErrors = before_; }
  RaiseOriginalErrors(const RaiseOriginalErrors&) = delete;
  RaiseOriginalErrors& operator=(const RaiseOriginalErrors&) = delete;

 private:
  bool before_;
};

/* Makes the thread's record when it has none yet. */
PDGlobals& makeGlobals();
void fillHostTables(PDGlobals& state);

void PDLayerInit();
void PDLayerTerm();

}  // namespace tovk
