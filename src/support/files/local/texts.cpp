/* Names and paths as BXText objects. Their bytes are UTF-8. */
#include <cstring>

#include "support/files/local/local.h"
#include "support/text/text.h"

namespace tovk::local {
namespace {

/* Linux takes any bytes as a file's name. Those that are not UTF-8 come from older systems, mostly Western
 * ones. */
BXErrorCode setText(BXText text, const char* bytes) {
  return attempt([&] {
    if (BXIsValidUTF8(bytes, checkedCast<int32_t>(strlen(bytes))))
      BXTextSetUnicode(text, bytes, kBXTextUTF8);
    else
      BXTextSetEncoded(text, bytes, 0);
  });
}

}  // namespace

Owned<char> utf8Of(const void* argument) {
  BXText text = static_cast<BXText>(const_cast<void*>(argument));
  require(textUnits(text).find(u'\0') == std::u16string_view::npos); /* a zero would cut the path */
  return Owned<char>(static_cast<char*>(BXTextGetUnicodeCopy(text, kBXTextUTF8)));
}

BXErrorCode diPathFromPathEx(BXPathName path, BXPathName relativeTo, BXText text) {
  Owned<char> bytes(diPathFromPath(path, relativeTo));
  /* A path that is not valid UTF-8 would be altered by the conversion to text, and then name another file. */
  if (!bytes || !BXIsValidUTF8(bytes.get(), checkedCast<int32_t>(strlen(bytes.get())))) return err::fileError;
  return setText(text, bytes.get());
}

BXPathName pathFromDIPathEx(BXText text, BXPathName relativeTo) {
  return pathFromDIPath(utf8Of(text).get(), relativeTo);
}

BXErrorCode getNameAsText(BXPathName path, BXText text) {
  return path && text ? setText(text, Path(textOf(path)).filename().c_str()) : err::badParameter;
}

BXErrorCode displayTextFromPath(BXPathName path, BXText text) {
  return path && text ? setText(text, textOf(path)) : err::badParameter;
}

}  // namespace tovk::local
