/* The messages of error codes: those of all errors.def files, and those that clients register. */
#pragma once

#include "support/errors.h"

namespace tovk {

/* Bits 16 to 23 of an error code name its subsystem. This is the one of BXRegisterErrorString. */
constexpr uint32_t registeredSubsystem = 12;

/* The default procedure behind BXGetErrorString. Always terminates the buffer unless its size is 0. */
char* TOVKErrorToString(BXErrorCode code, char* buffer, int32_t size);

/* Null for an index that no text was registered under. */
const char* BXLookupRegisteredErrorString(uint32_t index);

/* Raises an error with the message `text`, and destroys the text. The same message always gets the same
 * code. Plug-ins reach it through an HFT, so it has C linkage. */
extern "C" [[noreturn]] void BXRaiseWithText(int32_t severity, BXText text);

void errorTextsInit();
void errorTextsTerm();

}  // namespace tovk
