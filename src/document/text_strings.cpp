/*
 * Converts text objects to string objects and back through their encoded bytes.
 */
#include "document/text_strings.h"

#include "objects/type_tests.h"
#include "support/memory.h"

namespace tovk {

KelObj stringFromText(KelDoc doc, BXText text) {
  require(text);
  int32_t length = 0;
  // The length travels with the bytes because UTF-16 text can contain zero bytes.
  const Owned<char> bytes(BXTextGetPDTextCopy(text, &length));
  return KelNewString(doc, false, bytes.get(), length);
}

BXText textFromString(KelObj string) {
  const std::string_view bytes = stringBytes(string);
  return bytes.empty() ? BXTextNew()
                       : BXTextFromSizedPDText(bytes.data(), static_cast<int32_t>(bytes.size()));
}

}  // namespace tovk
