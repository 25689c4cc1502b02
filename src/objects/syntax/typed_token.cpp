#include "objects/syntax/typed_token.h"

#include "support/atoms.h"
#include "support/numbers.h"

namespace tovk {

BXAtom KelReadNameToken(BXStmRec& stream, bool skipComments, KelToken& token, uint64_t* skipped) {
  uint64_t count = KelReadToken(stream, skipComments, token);
  if (skipped) *skipped = count;
  if (token.type != KelTokenWord) return BXAtomNull;
  std::string_view text = token.text;
  if (text.substr(0, 1) == "/") text.remove_prefix(1);
  return atomFromText(text);
}

KelTypedToken KelReadTypedToken(BXStmRec& stream) {
  KelToken token;
  BXAtom name = KelReadNameToken(stream, true, token);
  require(token.type != KelTokenInteger64, err::outOfRange);
  KelTypedToken typed = {token.type, name, 0, 0};
  if (token.type == KelTokenInteger) typed.integer = static_cast<int32_t>(token.integer);
  if (token.type == KelTokenReal) typed.real = BXCheckedFloat(token.real);
  return typed;
}

}  // namespace tovk
