/* Tokens whose words are wanted as atoms: operators, operands and keywords. Nothing in the library calls
 * these: the parser reads tokens through tokenizer.h. */
#pragma once

#include "objects/syntax/tokenizer.h"

namespace tovk {

/* Reads a token and returns the atom of a keyword or name, without the slash; BXAtomNull for numbers and
 * strings. `*skipped`, where given, gets the number of bytes of white space and comments before the token. */
BXAtom KelReadNameToken(BXStmRec& stream, bool skipComments, KelToken& token, uint64_t* skipped = nullptr);

struct KelTypedToken {
  KelTokenType type;
  BXAtom name;
  int32_t integer;
  float real;
};

/* Reads a token into a KelTypedToken. Raises for a number that does not fit its field. */
KelTypedToken KelReadTypedToken(BXStmRec& stream);

}  // namespace tovk
