/* Names and paths as texts. A file system may supply them as BXText or as C strings in the host encoding;
 * each form is made from the other when it is missing. */
#include "support/files/file_system.h"
#include "support/text/host_encodings.h"
#include "support/text/text.h"

namespace tovk {
namespace {

/* The result for a null text: err::badParameter without its severity. */
constexpr BXErrorCode missingText = 3;

// Turns an error raised by the conversion into a result code.
BXErrorCode setHostText(BXText text, const char* bytes) {
  return attempt([&] { BXTextSetEncoded(text, bytes, hostEncoding()); });
}

// Converts to the host encoding, for procedures that take or return C strings. The bytes are freed
// with the result unless the caller releases them.
Owned<char> hostText(BXText text) { return Owned<char>(BXTextGetEncodedCopy(text, hostEncoding())); }

}  // namespace
}  // namespace tovk

using namespace tovk;

// Prefers the procedure that fills a text directly, and otherwise converts the C string of
// getName.
BXErrorCode BXFileSysGetNameFromPathAsBXText(BXFileSys fileSys, BXPathName path, BXText text) {
  return edge([&]() -> BXErrorCode {
    if (!text) return missingText;
    fileSys = orDefault(fileSys);
    if (auto getNameAsText = procedureOf(fileSys, &BXFileSysRec::getNameAsText))
      return getNameAsText(path, text);
    auto getName = procedureOf(fileSys, &BXFileSysRec::getName);
    if (!getName) return err::notImplemented;
    // The buffer starts as zeros and getName is told of 4095 bytes, so the last byte stays zero
    // and the name is terminated even if all the others are filled.
    char name[4096] = "";
    BXErrorCode code = getName(path, name, sizeof name - 1);
    return code ? code : setHostText(text, name);
  });
}

// `fileSys` itself is passed on unchanged, since the fallback applies orDefault again.
BXErrorCode BXFileSysGetNameFromPathForDisplay(BXFileSys fileSys, BXPathName path, BXText text) {
  return edge([&]() -> BXErrorCode {
    if (!text) return missingText;
    auto getNameForDisplay = procedureOf(orDefault(fileSys), &BXFileSysRec::getNameForDisplay);
    return getNameForDisplay ? getNameForDisplay(path, text)
                             : BXFileSysGetNameFromPathAsBXText(fileSys, path, text);
  });
}

BXErrorCode BXFileSysDisplayBXTextFromPath(BXFileSys fileSys, BXPathName path, BXText text) {
  return edge([&]() -> BXErrorCode {
    if (!text) return err::badParameter;
    fileSys = orDefault(fileSys);
    if (auto displayText = procedureOf(fileSys, &BXFileSysRec::displayTextFromPath))
      return displayText(path, text);
    // Checked before the call, so that a missing procedure gives err::notImplemented and a null
    // string from an existing one gives err::internal.
    if (!procedureOf(fileSys, &BXFileSysRec::displayStringFromPath)) return err::notImplemented;
    Owned<char> string(BXFileSysDisplayStringFromPath(fileSys, path));
    return string ? setHostText(text, string.get()) : err::internal;
  });
}

// The C string form comes first here, as it needs no conversion. The caller owns the result.
char* BXFileSysDIPathFromPath(BXFileSys fileSys, BXPathName path, BXPathName relativeTo) {
  return edge([&]() -> char* {
    fileSys = orDefault(fileSys);
    if (auto diPath = procedureOf(fileSys, &BXFileSysRec::diPathFromPath)) return diPath(path, relativeTo);
    auto diPathEx = procedureOf(fileSys, &BXFileSysRec::diPathFromPathEx);
    if (!diPathEx) return nullptr;
    TextHolder text(BXTextNew());
    // An empty text counts as failure even with code 0. The caller sees just null, not the code.
    bool found = diPathEx(path, relativeTo, text.get()) == 0 && !BXTextIsEmpty(text.get());
    return found ? hostText(text.get()).release() : nullptr;
  });
}

// The reverse of BXFileSysDIPathFromPath: the text form is preferred, and a C string is converted.
BXErrorCode BXFileSysDIPathFromPathEx(BXFileSys fileSys, BXPathName path, BXPathName relativeTo,
                                      BXText text) {
  return edge([&]() -> BXErrorCode {
    fileSys = orDefault(fileSys);
    if (auto diPathEx = procedureOf(fileSys, &BXFileSysRec::diPathFromPathEx))
      return diPathEx(path, relativeTo, text);
    auto diPath = procedureOf(fileSys, &BXFileSysRec::diPathFromPath);
    Owned<char> string(diPath ? diPath(path, relativeTo) : nullptr);
    if (string) return setHostText(text, string.get());
    // Emptied so that the caller does not take the old contents for a path. A missing procedure
    // and a null path string both end here.
    BXTextMakeEmpty(text);
    return err::fileError;
  });
}

BXPathName BXFileSysPathFromDIPath(BXFileSys fileSys, const char* string, BXPathName relativeTo) {
  return edge([&]() -> BXPathName {
    fileSys = orDefault(fileSys);
    if (auto fromDIPath = procedureOf(fileSys, &BXFileSysRec::pathFromDIPath))
      return fromDIPath(string, relativeTo);
    auto fromDIPathEx = procedureOf(fileSys, &BXFileSysRec::pathFromDIPathEx);
    if (!fromDIPathEx) return nullptr;
    // The holder keeps the text alive during the call below and releases it afterwards.
    TextHolder text(BXTextFromEncoded(string, hostEncoding()));
    return fromDIPathEx(text.get(), relativeTo);
  });
}

BXPathName BXFileSysPathFromDIPathEx(BXFileSys fileSys, BXText text, BXPathName relativeTo) {
  return edge([&]() -> BXPathName {
    fileSys = orDefault(fileSys);
    if (auto fromDIPathEx = procedureOf(fileSys, &BXFileSysRec::pathFromDIPathEx))
      return fromDIPathEx(text, relativeTo);
    auto fromDIPath = procedureOf(fileSys, &BXFileSysRec::pathFromDIPath);
    // The converted bytes live until fromDIPath returns, so the procedure must not keep the
    // pointer.
    return fromDIPath ? fromDIPath(hostText(text).get(), relativeTo) : nullptr;
  });
}
