/* The crypt filters of a document: the methods and keys by which its streams and strings are encrypted. */
#pragma once

#include "tovk/pd/security.h"

namespace tovk {

constexpr int32_t cryptFilterVersion = 4; /* the V of a document that uses crypt filters */

/* Reads the crypt filters of the encryption dictionary for the open file. They also apply to the next
 * save, unless a client has set others. */
void readCryptFilters(PDDocRec& doc, const PDCryptHandlerRec& handler, KelObj encrypt);

/* Writes the crypt filters that a client has set for the next save into its new encryption dictionary. */
void writeNewCryptFilters(PDDocRec& doc, KelObj encrypt);

/* Sets the crypt filters of the next save as its new encryption dictionary describes them, because that is
 * how readers will decrypt the file. A key that a client has set for that save goes before the handler's.
 * Raises unsupportedCipher for version 4 without a crypt filter, since nothing would be encrypted. */
void takeNewCryptFilters(PDDocRec& doc, const PDCryptHandlerRec& handler, KelObj encrypt);

}  // namespace tovk
