/* What an error says: the texts of all errors.def files, and those that are registered while the library
 * runs. */
#pragma once

#include "support/errors.h"

namespace tovk {

/* The thread's error-text procedure from the start; BXGetErrorString asks it. The buffer always holds a text
 * in the end, be it an empty one, unless its size is 0. */
char* TOVKErrorToString(BXErrorCode code, char* buffer, int32_t size);

/* Null for an index that no text was registered under. */
const char* BXLookupRegisteredErrorString(uint32_t index);

/* Raises an error that says `text`, which goes. The same text raises the same code. Plug-ins reach it through
 * a table, so it has C linkage. */
extern "C" [[noreturn]] void BXRaiseWithText(int32_t severity, BXText text);

void errorTextsInit();
void errorTextsTerm();

}  // namespace tovk
