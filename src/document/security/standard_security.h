/* The security handler "Standard": documents with a user password that opens them and an owner password that
 * lifts every restriction. */
#pragma once

#include "tovk/pd/security.h"

namespace tovk {

/* The handler's record; it lasts for the whole process. */
const PDCryptHandlerRec* PDMakeStdSecurityHandler();

}  // namespace tovk
