/*
 * Passes progress reports on to a client's monitor, skipping each callback that the client did not
 * supply; error codes are first turned into messages and sent as ordinary text.
 */
#include "document/progress.h"

#include "support/text/text.h"
#include "tovk/pd/preferences.h"

namespace tovk {

// The order of the tests matters: the monitor must exist and have the field before the callback is
// read. Being a bare `if`, the macro must not be followed by an `else`.
#define TELL(procedure, ...) \
  if (monitor && TOVK_HAS_FIELD(monitor, procedure) && monitor->procedure) monitor->procedure(__VA_ARGS__)

void PDProgressMonitorBegin(const BXProgressMonitorProcs* monitor, void* clientData) {
  TELL(beginOperation, clientData);
}
void PDProgressMonitorEnd(const BXProgressMonitorProcs* monitor, void* clientData) {
  TELL(endOperation, clientData);
}

void PDProgressMonitorSetDuration(const BXProgressMonitorProcs* monitor, int32_t value, void* clientData) {
  TELL(setDuration, value, clientData);
}

void PDProgressMonitorSetCurrValue(const BXProgressMonitorProcs* monitor, int32_t value, void* clientData) {
  TELL(setCurrValue, value, clientData);
}

void PDProgressMonitorSetText(const BXProgressMonitorProcs* monitor, const char* message, void* clientData) {
  // The holder keeps the converted text alive until the callback returns.
  TextHolder text(BXTextFromEncoded(message, PDGetHostEncoding()));
  TELL(setText, text.get(), clientData);
}

void PDProgressMonitorSetErrorText(const BXProgressMonitorProcs* monitor, BXErrorCode code,
                                   void* clientData) {
  // Starts as an empty string, so it is valid text even if nothing is written to it.
  char message[256] = "";
  BXGetErrorString(code, message, sizeof message);
  PDProgressMonitorSetText(monitor, message, clientData);
}

}  // namespace tovk
