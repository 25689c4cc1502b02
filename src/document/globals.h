/* The per-thread state of the document layer. */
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

/* In a table between two encodings: the other encoding does not have the character. */
inline constexpr uint16_t noCounterpart = 0xFFFF;

struct PDGlobals {
  uint32_t hostEncoding = 0;
  std::array<uint8_t, 256> trailingBytes = {}; /* the number of trail bytes after each lead byte */
  std::array<uint16_t, 256> toHost = {};       /* indexed by PDFDocEncoding byte; may hold noCounterpart */
  std::array<uint16_t, 256> fromHost = {};     /* the inverse of toHost */

  Vector<PDDoc> documents;
  uint32_t lastSerial = 0; /* the serial number of the newest document */

  Vector<RegisteredCryptHandler> cryptHandlers;
  Vector<RegisteredPermHandler> permHandlers;
  const PDPermHandlerRec* usageRights = nullptr;
  BXExtension usageRightsOwner = nullptr;
  Vector<RegisteredFileSpecHandler> fileSpecHandlers;

  /* While set, functions that normally return a default value after an error raise the error instead. Set
   * while reading the pages of a file that is still being downloaded. */
  bool raiseOriginalErrors = false;

  /* Callback set by the interpreter: drops the resources that it has cached for a document. */
  void (*purgeResources)(KelDoc doc) = nullptr;

  PDPreferences preferences;
};

/* PDGetGlobals returns null on a thread without the document layer; `globals` must not be called there. */
inline PDGlobals* PDGetGlobals() { return threadBlock ? threadBlock->pd : nullptr; }
inline PDGlobals& globals() { return *block().pd; }

inline bool PDGetRaiseOriginalErrors() { return PDGetGlobals() && globals().raiseOriginalErrors; }

/* If `on` is true, sets PDGlobals::raiseOriginalErrors for the lifetime of this object. */
class RaiseOriginalErrors : NotCopied {
 public:
  explicit RaiseOriginalErrors(bool on) : before_(globals().raiseOriginalErrors) {
    globals().raiseOriginalErrors |= on;
  }
  ~RaiseOriginalErrors() { globals().raiseOriginalErrors = before_; }

 private:
  bool before_;
};

/* Returns the thread's PDGlobals, creating them if necessary. */
PDGlobals& makeGlobals();
/* Computes toHost and fromHost for `state.hostEncoding`. */
void fillHostTables(PDGlobals& state);

/* Start and stop the document layer on the calling thread. Stopping closes the thread's documents. */
void PDLayerInit();
void PDLayerTerm();

}  // namespace tovk
