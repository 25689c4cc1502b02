/* File specifications name files outside the document, by a device-independent path, or files
 * inside it (embedded_files.cpp). */
#include "document/file_specs.h"

#include <algorithm>
#include <cstring>

#include "document/document.h"
#include "document/globals.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/type_tests.h"
#include "support/extensions/extension_unload.h"
#include "support/files/file_system.h"

namespace tovk {
namespace {

bool isSpec(KelObj obj) { return isString(obj) || isDict(obj); }

// A document that has not been given a file, such as a new one, uses the default file system.
BXFileSys fileSysOf(KelDoc doc) { return doc->file ? BXFileGetFileSys(doc->file) : BXGetDefaultFileSys(); }

// Both the file system and the name must match. The pointer leads into the shared registry, so do
// not keep it across a registration.
const RegisteredFileSpecHandler* findHandler(BXFileSys fileSys, BXAtom name) {
  for (const auto& handler : globals().fileSpecHandlers) {
    if (handler.fileSys == fileSys && handler.name == name) return &handler;
  }
  return nullptr;
}

/* The FS entry, or BXAtomNull. */
BXAtom namedFileSys(PDFileSpec spec) { return nameOf(spec, atoms::FS); }

/* The name of the file system to which the path belongs. `doc` need not have a PDDoc. */
BXAtom fileSysNameOf(KelDoc doc, PDFileSpec spec) {
  const BXAtom name = namedFileSys(spec);
  return name != BXAtomNull ? name : BXFileSysGetName(fileSysOf(doc));
}

BXFileSys fileSysOfSpec(KelDoc doc, PDFileSpec spec) {
  BXFileSys own = fileSysOf(doc);
  BXAtom name = namedFileSys(spec);
  if (name == BXAtomNull) return own;
  // A URL is no path in the default file system, so null tells callers that there is no file
  // system to parse it. This precedes the search for a handler.
  if (name == atomFromText("URL") && own == BXGetDefaultFileSys()) return nullptr;
  const RegisteredFileSpecHandler* handler = findHandler(own, name);
  // Without a handler, a named file system is usable only if it is the document's own. Any other
  // name gives null, and acquirePath then cannot parse the path itself.
  if (!handler) return name == BXFileSysGetName(own) ? own : nullptr;
  // The record may name the file system to use in place of the one it was registered for. A record
  // too short to have that field falls back to the latter.
  return TOVK_HAS_FIELD(handler->record, fileSys) ? handler->record->fileSys : handler->fileSys;
}

/* Returns the string object that holds the path, or the null object. */
KelObj pathString(KelDoc doc, PDFileSpec spec) {
  if (isString(spec)) return spec;
  KelObj path = KelNewNull();
  // An entry named after the document's file system is more specific than F, so it is tried first,
  // but only if no FS entry assigns the path to another system. F and then UF follow; the first
  // string found wins.
  if (namedFileSys(spec) == BXAtomNull) path = KelDictGet(spec, BXFileSysGetName(fileSysOf(doc)));
  for (BXAtom key : {atoms::F, atomFromText("UF")})
    if (!isString(path)) path = KelDictGet(spec, key);
  return isString(path) ? path : KelNewNull();
}

/* The path of a file specification as a text object, decoded by fileNameText; null if it has none. */
TextHolder pathText(KelDoc doc, PDFileSpec spec) {
  KelObj string = pathString(doc, spec);
  return isString(string) ? fileNameText(stringBytes(string)) : nullptr;
}

// Returns a path that the caller must release, or null. A registered handler has the first say,
// and the file system parses the text only if the handler declines.
BXPathName acquirePath(KelDoc doc, PDFileSpec spec, BXPathName relativeTo) {
  BXFileSys fileSys = fileSysOfSpec(doc, spec);
  const RegisteredFileSpecHandler* handler = findHandler(fileSysOf(doc), fileSysNameOf(doc, spec));
  // The first search uses the document's file system with the name in the specification. This
  // second one finds a handler registered for the resolved file system under its own name.
  if (!handler && fileSys) handler = findHandler(fileSys, BXFileSysGetName(fileSys));
  if (handler && TOVK_HAS_FIELD(handler->record, acquirePath) && handler->record->acquirePath) {
    BXPathName path = handler->record->acquirePath(handler->clientData, spec, relativeTo);
    // Null from a handler is not final: the ordinary parsing below still gets its chance. In
    // newFromPath, by contrast, the handler's result is returned whatever it is.
    if (path) return path;
  }
  BXPathName path = nullptr; /* stays null if the file system cannot parse the name */
  unlessDamaged([&] {
    TextHolder text = pathText(doc, spec);
    if (text && fileSys) path = BXFileSysPathFromDIPathEx(fileSys, text.get(), relativeTo);
  });
  return path;
}

PDFileSpec newFromPath(PDDocRec& doc, BXFileSys fileSys, BXPathName path, BXPathName relativeTo) {
  fileSys = orDefault(fileSys);
  BXAtom name = BXFileSysGetName(fileSys);
  const RegisteredFileSpecHandler* handler = findHandler(fileSysOf(doc.kel), name);
  if (!handler) handler = findHandler(fileSys, name);
  if (handler && TOVK_HAS_FIELD(handler->record, newFromPath) && handler->record->newFromPath) {
    return handler->record->newFromPath(handler->clientData, &doc, path, relativeTo);
  }
  TextHolder text(BXTextNew());
  // A nonzero result is an error code: the path has no device-independent form, and the caller
  // gets the null object.
  if (BXFileSysDIPathFromPathEx(fileSys, path, relativeTo, text.get())) return KelNewNull();
  int32_t length = 0;
  Owned<char> bytes(BXTextGetPDTextCopy(text.get(), &length));
  PDFileSpec spec = PDFileSpecNewKelObjFromString(&doc, {bytes.get(), static_cast<size_t>(length)});
  // FS is written only for a foreign file system, because fileSysNameOf reads a missing FS as the
  // document's own.
  if (fileSys != fileSysOf(doc.kel)) putName(spec, atoms::FS, name);
  return spec;
}

}  // namespace

TextHolder fileNameText(std::string_view bytes) {
  int32_t length = checkedCast<int32_t>(bytes.size());
  // Plain ASCII is left to the PDF text branch, which reads it the same way. The bytes C3 A9 are
  // valid UTF-8 and give one accented letter; E9 alone is not, so it is read as PDF text. So is
  // UTF-16 text that starts with FE FF, as those bytes never occur in UTF-8.
  bool isUTF8 =
      std::any_of(bytes.begin(), bytes.end(), [](char c) { return static_cast<uint8_t>(c) >= 0x80; }) &&
      BXIsValidUTF8(bytes.data(), length);
  return TextHolder(isUTF8 ? BXTextFromSizedUnicode(bytes.data(), kBXTextUTF8, length)
                           : BXTextFromSizedPDText(bytes.data(), length));
}

PDFileSpec PDFileSpecNewKelObjFromString(PDDoc doc, std::string_view path) {
  KelObj spec = KelNewDict(doc->kel, true, 2);
  putName(spec, atoms::Type, atoms::Filespec);
  putString(spec, atoms::F, path);
  return spec;
}

// Finds a file only if it lies beside the document and in the same file system. On any other
// outcome `path` is null and `fileSys` is left untouched, so test `path` first. A path that is
// returned must be released by the caller.
void PDKelFileSpecProc(KelObj spec, BXFileSys* fileSys, BXPathName* path) {
  *path = nullptr;
  unlessDamaged([&] {
    KelDoc doc = KelObjGetDoc(spec);
    if (!doc->file || !isSpec(spec)) return;
    BXFileSys own = fileSysOf(doc);
    if (fileSysOfSpec(doc, spec) != own) return;
    BXPathName documentPath = BXFileAcquirePathName(doc->file);
    BXPathName found = nullptr;
    // Damage is caught here as well, so that the document's path is still released below. Once
    // `found` has been handed to the caller it is null, which keeps it from being released too.
    unlessDamaged([&] { found = acquirePath(doc, spec, documentPath); });
    if (found && BXFileSysIsFileBeside(own, found, documentPath)) {
      *fileSys = own;
      *path = std::exchange(found, nullptr);
    }
    if (found) BXFileSysReleasePathName(own, found);
    BXFileSysReleasePathName(own, documentPath);
  });
}

}  // namespace tovk

using namespace tovk;

void PDRegisterFileSpecHandlerByName(BXAtom name, BXFileSys fileSys, const PDFileSpecHandlerRec* handler,
                                     void* clientData) {
  edge([&] {
    require(handler && handler->size >= 4 && handler->size <= 65535);
    fileSys = orDefault(fileSys);
    // Only the pointer to the handler's record is stored, so the record must stay valid as long as
    // it is registered.
    RegisteredFileSpecHandler entry = {name, fileSys, handler, clientData, currentPlugIn()};
    // Registering the same name and file system again replaces the earlier entry, so findHandler
    // never has two to choose from.
    if (auto* known = const_cast<RegisteredFileSpecHandler*>(findHandler(fileSys, name))) {
      *known = entry;
    } else {
      globals().fileSpecHandlers.push_back(entry);
    }
  });
}

void PDRegisterFileSpecHandler(BXFileSys fileSys, const PDFileSpecHandlerRec* handler, void* clientData) {
  edge([&] {
    PDRegisterFileSpecHandlerByName(BXFileSysGetName(orDefault(fileSys)), fileSys, handler, clientData);
  });
}

BXBool PDFileSpecIsValid(PDFileSpec spec) {
  return edge([&] { return BXBool{isSpec(spec)}; });
}

PDFileSpec PDFileSpecFromKelObj(KelObj obj) {
  return edge([&] {
    // The object itself is returned; this is a checked conversion, not a copy.
    require(isSpec(obj), err::badFileSpec);
    return obj;
  });
}

KelObj PDFileSpecGetKelObj(PDFileSpec spec) { return spec; }

PDDoc PDFileSpecGetDoc(PDFileSpec spec) {
  return edge([&] { return PDDocFromKelDoc(KelObjGetDoc(PDFileSpecFromKelObj(spec))); });
}

BXAtom PDFileSpecGetFileSysName(PDFileSpec spec) {
  return edge([&] { return fileSysNameOf(PDFileSpecGetDoc(spec)->kel, spec); });
}

BXFileSys PDFileSpecGetFileSys(PDFileSpec spec) {
  return edge([&] { return fileSysOfSpec(PDFileSpecGetDoc(spec)->kel, spec); });
}

int32_t PDFileSpecGetDIPath(PDFileSpec spec, char* buffer, int32_t size) {
  return edge([&]() -> int32_t {
    KelObj string = pathString(PDFileSpecGetDoc(spec)->kel, spec);
    const std::string_view path = stringBytes(string);
    // Copies at most size - 1 bytes and a zero. The result is the full length even if the copy was
    // cut: for "/a/b.txt" and a size of 5 the buffer holds "/a/b" and the result is 8. Call with a
    // null buffer to measure first.
    if (buffer && size > 0) buffer[path.copy(buffer, static_cast<size_t>(size) - 1)] = 0;
    return checkedCast<int32_t>(path.size());
  });
}

BXPathName PDFileSpecAcquireBXPath(PDFileSpec spec, BXPathName relativeTo) {
  return edge([&] { return acquirePath(PDFileSpecGetDoc(spec)->kel, spec, relativeTo); });
}

PDFileSpec PDFileSpecNewFromBXPath(PDDoc doc, BXFileSys fileSys, BXPathName path, BXPathName relativeTo) {
  return edge([&] {
    PDDocRec& it = checked(doc);
    // The document must allow modification, although the new specification is not yet attached to
    // anything.
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    return newFromPath(it, fileSys, path, relativeTo);
  });
}

/* Plug-ins reach these through an HFT, so they have C linkage. */
extern "C" {

/* The older form of PDFileSpecNewFromBXPath. `needed` holds the permission bits that the document must
 * grant. */
PDFileSpec PDFileSpecNewFromBXPathWithPerms(PDDoc doc, BXFileSys fileSys, BXPathName path,
                                            BXPathName relativeTo, uint32_t needed) {
  return edge([&] {
    // Every requested bit must be granted: asking for 12 when only 4 is granted raises. With 0 no
    // permission is required.
    require((PDDocGetPermissions(doc) & needed) == needed, err::notPermitted);
    return newFromPath(checked(doc), fileSys, path, relativeTo);
  });
}

/* This function and the next resolve relative paths against the document's own file. */
BXPathName PDDocAcquirePathOfFileSpec(PDDoc doc, PDFileSpec spec) {
  return edge([&] {
    // `own` holds the document's path until the call below has returned. A document without a file
    // passes null, so relative paths have no base.
    const PathName own = checked(doc).file ? PathName(doc->file) : PathName();
    return acquirePath(doc->kel, PDFileSpecFromKelObj(spec), own ? own.Get() : nullptr);
  });
}

PDFileSpec PDDocNewFileSpecOfPath(PDDoc doc, BXFileSys fileSys, BXPathName path) {
  return edge([&] {
    const PathName own = checked(doc).file ? PathName(doc->file) : PathName();
    // Goes through the public function, so the permission to modify the document is needed here
    // too.
    return PDFileSpecNewFromBXPath(doc, fileSys, path, own ? own.Get() : nullptr);
  });
}

}  // extern "C"
