/* The security handler "Standard": documents with a user password that opens them and an owner password that
 * lifts every restriction. */
#pragma once

#include "tovk/pd/security.h"

namespace tovk {

/* Returns the handler's callback table, which lives as long as the process. */
const PDCryptHandlerRec* PDMakeStdSecurityHandler();

}  // namespace tovk
