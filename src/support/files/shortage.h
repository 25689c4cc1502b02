/* For look-ups that remember what they did not find. */
#pragma once

#include <cerrno>

#include "support/errors.h"
#include "support/files/error_codes.h"

namespace tovk {

/* Raises for an errno value that means too many open files or too little memory. Such a shortage passes, and
 * says nothing about the file that could not be opened. */
inline void raiseShortage(int error) {
  if (error == EMFILE || error == ENFILE || error == ENOMEM) BXRaise(codeForErrno(error));
}

}  // namespace tovk
