/*
 * Embeds a file as a stream under a new file specification, and reads such files and their
 * properties back. Embedding makes two passes over the data: newStream first encodes the source
 * into a stream, then writeParams decodes that stream again to compute its checksum and size, and
 * only then can dates be added to Params. Both passes share one AttachmentProgress, so the monitor
 * sees a single count that runs on from the first pass into the second. The reading functions find
 * the stream through embeddedStream and, where a type is not stored, guess it from the fileTypes
 * table.
 */
#include "document/embedded_files.h"

#include <strings.h>
#include <algorithm>
#include <cstring>

#include "document/destinations.h"
#include "document/document.h"
#include "document/file_specs.h"
#include "document/host_text.h"
#include "document/metadata/xmp_values.h"
#include "document/progress.h"
#include "document/read_ahead.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/streams/crypt_filters.h"
#include "objects/streams/stream_crypt.h"
#include "objects/type_tests.h"
#include "support/big_endian.h"
#include "support/files/error_codes.h"
#include "support/md5.h"
#include "support/streams/buffered.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* How the data of a new embedded file is encoded. */
struct AttachmentFilters {
  // Null means no filter; checkFilters and streamAttributes then ignore the other two fields.
  const BXAtom* names;
  int32_t count;
  /* DecodeParms: the null object, a dictionary for one filter, or an array with an element per filter. */
  KelObj decodeParams;
};

// ReportedStm keeps a reference to this record, so it must outlive every stream that reports
// through it.
struct AttachmentProgress {
  const BXProgressMonitorProcs* monitor;
  BXText text;
  void* clientData;
};

// Also the size of the copy buffers below, so a count read into one of them always fits in an
// int32_t.
constexpr int32_t reportEvery = 16384; /* bytes between two reports to a progress monitor */

struct FileType {
  const char* extension;
  uint32_t type, creator;
  const char* mimeType;
};

constexpr FileType fileTypes[] = {
#define TYPE(extension, type, creator, mime) {extension, fourCharacters(type), fourCharacters(creator), mime},
#include "document/mime_types.def"
#undef TYPE
};

// Scans the table from the start and returns the first match, so the order of rows decides which
// of several fitting types wins. The pointer refers to static data and stays valid.
template <class F>
const FileType* findType(F matches) {
  auto found = std::find_if(std::begin(fileTypes), std::end(fileTypes), matches);
  return found == std::end(fileTypes) ? nullptr : &*found;
}

const FileType* typeOfExtension(std::string_view extension) {
  return findType([&](const FileType& type) {
    // The lengths must agree because strncasecmp compares only the given number of characters:
    // without this test "htm" would also match a row for "html". The view need not end in a zero
    // byte.
    return extension.size() == strlen(type.extension) &&
           !strncasecmp(extension.data(), type.extension, extension.size());
  });
}

/* Returns the text after the last dot of a file name; empty if there is none. */
std::string_view extensionOf(std::string_view name) {
  // A dot before the last slash belongs to a folder: "a.b/c" has no extension, while "x.tar.gz"
  // gives "gz". A name that ends in a dot gives an empty extension too.
  size_t point = name.rfind('.');
  return point == std::string_view::npos || name.find('/', point) != std::string_view::npos
             ? ""
             : name.substr(point + 1);
}

KelObj entry(KelObj dict, const char* key) { return entryOf(dict, atomFromText(key)); }

/* The entry F of a file specification or of its EF dictionary. Some files have only UF, the same in Unicode.
 */
KelObj entryF(KelObj dict) {
  // UF is consulted only if F is absent or null; an F of the wrong type still wins and is left to
  // the caller's type test.
  const KelObj old = entry(dict, "F");
  return isNull(old) ? entry(dict, "UF") : old;
}

// Gives the null object for anything but a stream, so that callers which only query properties
// need not fail when nothing is embedded. Use requiredStream where the data itself is needed.
KelObj embeddedStream(PDFileSpec spec) {
  KelObj stream = entryF(entry(spec, "EF"));
  return isStream(stream) ? stream : KelNewNull();
}

KelObj requiredStream(PDFileSpec spec) {
  KelObj stream = embeddedStream(spec);
  require(isStream(stream));
  return stream;
}

String stringOf(KelObj obj) { return String(stringBytes(obj)); }

/* Returns the file name of a file specification in UTF-8. */
String nameInUTF8(std::string_view name) { return BXTextToUnicodeString(fileNameText(name).get()); }
String fileNameOf(PDFileSpec spec) { return nameInUTF8(stringOf(entryF(spec))); }

// The copy is allocated with BXmallocOrRaise and gets a terminating zero, since a string_view has
// none of its own. Ownership passes to the caller.
char* copyOf(std::string_view text) {
  char* copy = static_cast<char*>(BXmallocOrRaise(text.size() + 1));
  memcpy(copy, text.data(), text.size());
  copy[text.size()] = 0;
  return copy;
}

// Data under no filter or under Identity is not encrypted, so authorization is asked for only with
// a real crypt filter.
bool mayUse(KelDoc doc, BXAtom cryptFilter) {
  bool isPlain = cryptFilter == BXAtomNull || cryptFilter == atoms::Identity;
  return isPlain || PDCryptAuthorizeFilterAccess(PDDocFromKelDoc(doc), cryptFilter);
}

/* ---- Embedding a file ---- */

/* Raises notAuthorized unless a new embedded file can be encrypted with the document's crypt filter for
 * embedded files (EFF). The filter's key must be known, and the next save must not change the filter's
 * method. */
void checkCryptFilter(KelDoc kel) {
  KelObj name = entry(KelDocGetEncryptDict(kel), "EFF");
  if (!isName(name) || KelNameValue(name) == atoms::Identity) return;
  PDDoc doc = PDDocFromKelDoc(kel);
  // The comparison of methods below applies only while the document keeps its crypt handler. If
  // the next save uses another handler, the function accepts the file without looking at the
  // filter.
  if (PDDocGetCryptHandler(doc) != PDDocGetNewCryptHandler(doc)) return;
  BXAtom filter = KelNameValue(name);
  KelCryptFilterData now, next;
  // Asks for the filter's data twice, as it is now and as the next save will have it. A change
  // counts only if both calls succeed and the methods differ; if either call fails, the
  // authorization test alone decides.
  bool changes = KelDocGetCryptFilterData(kel, filter, &now, false) &&
                 KelDocGetCryptFilterData(kel, filter, &next, true) && now.method != next.method;
  require(mayUse(kel, filter) && !changes, err::notAuthorized);
}

/* Reads `inner` and reports progress to the monitor, counting from `before` bytes. */
class ReportedStm final : public BufferIOStm {
 public:
  // `before` starts both counters, so the second pass continues where the first ended: after 50000
  // bytes in pass one, pass two counts from 50000 to 100000, and its first report comes 16384 or
  // more bytes later.
  ReportedStm(IOStm inner, const AttachmentProgress& progress, int64_t before)
      : inner_(std::move(inner)), progress_(progress), read_(before), reported_(before) {}

 private:
  size_t Pull(uint8_t* data, size_t room) override {
    size_t count = inner_->Read(data, room);
    read_ += static_cast<int64_t>(count);
    // Reports depend on bytes since the last report, not on calls. With reads of 10000 bytes the
    // monitor hears 20000, then 40000. A remainder below 16384 at the end is not reported.
    if (read_ - reported_ >= reportEvery) {
      // The monitor takes a 32-bit value, so a count beyond that range stays at the limit instead
      // of wrapping to a negative number.
      PDProgressMonitorSetCurrValue(progress_.monitor, saturate<int32_t>(static_cast<double>(read_)),
                                    progress_.clientData);
      reported_ = read_;
    }
    return count;
  }

  IOStm inner_;
  const AttachmentProgress& progress_;
  int64_t read_, reported_;
};

// Runs before anything is created or reported, so wrong arguments leave no half-built stream in
// the document.
void checkFilters(const AttachmentFilters& filters) {
  if (!filters.names) return;
  KelType type = KelObjGetType(filters.decodeParams);
  require(filters.count > 0);
  // Two filters, for example, accept the null object or an array of two elements. A single
  // dictionary is refused there, because it would not say which filter it belongs to.
  require(type == KelTypeNull || (type == KelTypeDict && filters.count == 1) ||
          (type == KelTypeArray && KelArrayLength(filters.decodeParams) == filters.count));
}

KelObj streamAttributes(KelDoc doc, const AttachmentFilters& filters) {
  KelObj attributes = KelNewDict(doc, false, 3);
  KelDictPut(attributes, atoms::Type, KelNewNameFromString(doc, false, "EmbeddedFile"));
  if (!filters.names) return attributes;
  KelObj names = KelNewName(doc, false, filters.names[0]);
  // A single filter is stored as a plain name and several as an array in the given order.
  // DecodeParms has the matching shape because checkFilters has already compared the two.
  if (filters.count > 1) {
    names = KelNewArray(doc, false, filters.count);
    for (int32_t i = 0; i < filters.count; ++i)
      KelArrayPut(names, i, KelNewName(doc, false, filters.names[i]));
  }
  KelDictPut(attributes, atoms::Filter, names);
  if (!isNull(filters.decodeParams)) KelDictPut(attributes, atoms::DecodeParms, filters.decodeParams);
  return attributes;
}

/* Buffer sizes that make PDFormatDateString include or omit the time zone. */
constexpr size_t withZone = 28, withoutZone = 17;

// `room` is the limit given to the formatter, not the size of `text`, and selects the form of the
// date. It must not exceed the 64 bytes of `text`.
void putDate(KelObj dict, const char* key, const BXTimeRec& date, size_t room) {
  char text[64];
  PDFormatDateString(date, text, room);
  KelDictPutKeyString(dict, key,
                      KelNewString(KelObjGetDoc(dict), false, text, static_cast<int32_t>(strlen(text))));
}

/* Computes and writes CheckSum and Size in the Params dictionary, and the stream's DL. */
void writeParams(KelObj stream, const AttachmentProgress& progress, int64_t alreadyRead) {
  KelDoc doc = KelObjGetDoc(stream);
  IOStm data = makeStream<ReportedStm>(
      BXStmToIOStm(KelStreamOpenStm(stream, KelStmModeDecodedOwnData), false), progress, alreadyRead);
  MD5Context md5;
  MD5Init(&md5);
  int64_t size = 0;
  uint8_t buffer[reportEvery];
  while (size_t count = data->Read(buffer, sizeof buffer)) {
    MD5Update(&md5, buffer, count);
    size += static_cast<int64_t>(count);
  }
  MD5Final(&md5);
  KelObj digest = KelNewString(doc, false, reinterpret_cast<const char*>(md5.digest), sizeof md5.digest);
  // The digest is 16 arbitrary bytes, not text, so it is marked to be written in hexadecimal.
  KelStringSetHexFlag(digest, true);
  KelObj params = entry(stream, "Params");
  // Creates Params if the stream has none. Callers rely on this: they fetch Params afterwards to
  // add the dates, so writeParams must run before putDate.
  if (!isDict(params)) {
    params = KelNewDict(doc, false, 2);
    KelDictPutKeyString(stream, "Params", params);
  }
  KelDictPutKeyString(params, "CheckSum", digest);
  KelDictPutKeyString(params, "Size", KelNewInteger64(doc, false, size));
  KelDictPutKeyString(stream, "DL", KelNewInteger64(doc, false, size));
}

// Builds the chain that embeddedStream follows back: the specification's EF holds a dictionary
// whose F is the stream. `name` goes into F of the specification itself and must already be PDF
// text.
PDFileSpec newSpec(KelDoc doc, KelObj stream, std::string_view name) {
  KelObj spec = KelNewDict(doc, true, 3), files = KelNewDict(doc, false, 1);
  putName(spec, atoms::Type, atoms::Filespec);
  putString(spec, atoms::F, name);
  KelDictPut(files, atoms::F, stream);
  KelDictPut(spec, atoms::EF, files);
  return spec;
}

// With a null type no Subtype is written, and PDFileAttachmentGetMIMEType later falls back to the
// type codes or the extension.
void putMIMEType(KelObj stream, const char* mimeType) {
  if (mimeType)
    KelDictPut(stream, atoms::Subtype, KelNewNameFromString(KelObjGetDoc(stream), false, mimeType));
}

KelObj newStream(KelDoc doc, BXStm source, const AttachmentFilters& filters,
                 const AttachmentProgress& progress) {
  // Comes before any data is read, so a file that could not be encrypted properly is refused
  // before a stream exists.
  checkCryptFilter(doc);
  IOStm reported = makeStream<ReportedStm>(BXStmToIOStm(source, true), progress, 0);
  KelObj stream = KelNewStream64(doc, true, reported.get(), -1, true, streamAttributes(doc, filters),
                                 KelNewNull(), -1, false);
  // The position of `reported` after the first pass is the number of source bytes consumed, from
  // which the second pass goes on counting.
  writeParams(stream, progress, static_cast<int64_t>(reported->Tell()));
  return stream;
}

/* Holds a reference, so that the document stays open even if a client's callback closes it. */
struct HeldOpen : NotCopied {
  explicit HeldOpen(KelDoc kel) {
    // If the lookup raises, `doc` stays null and the destructor has nothing to drop.
    ignoreErrors([&] { PDDocAddRef(doc = PDDocFromKelDoc(kel)); }); /* a KelDoc need not have a PDDoc */
  }
  ~HeldOpen() {
    // Errors are swallowed because an exception that leaves a destructor would end the program.
    if (doc) ignoreErrors([&] { PDDocDropRef(doc); });
  }
  PDDoc doc = nullptr;
};

/* Tells the progress monitor when the operation begins and ends. */
struct ReportedOperation {
  ReportedOperation(KelDoc doc, const AttachmentProgress& progress, int64_t duration)
      : open(doc),
        scope(progress.monitor, progress.clientData, saturate<int32_t>(static_cast<double>(duration))) {
    const BXProgressMonitorProcs* monitor = progress.monitor;
    if (progress.text && monitor && TOVK_HAS_FIELD(monitor, setText) && monitor->setText) {
      monitor->setText(progress.text, progress.clientData);
    }
  }

  // The order of these two members matters. The reference is taken before the monitor is first
  // called, and as members are destroyed in reverse, it is dropped only after the monitor has
  // heard of the end.
  const HeldOpen open;
  const ProgressScope scope;
};

bool dateIn(PDFileSpec spec, const char* key, BXTimeRec* date) {
  return PDParseDateString(stringOf(entry(entry(embeddedStream(spec), "Params"), key)), date);
}

/* Reads the Mac OS type and creator codes stored with the file; 0 for a missing one. */
void ownTypeCreator(PDFileSpec spec, uint32_t* type, uint32_t* creator) {
  // The Mac dictionary under the stream's Params takes precedence; one in the file specification
  // itself is used only if that is no dictionary.
  KelObj mac = entry(entry(embeddedStream(spec), "Params"), "Mac");
  if (!isDict(mac)) mac = entry(spec, "Mac");
  // A code may be stored as an integer or as a string of exactly four characters; a string of any
  // other length counts as missing. For the type, Subtype is preferred and Type is tried only if
  // Subtype gives 0.
  auto read = [&](const char* key) -> uint32_t {
    KelObj value = entry(mac, key);
    if (isInteger(value)) return static_cast<uint32_t>(KelInteger64Value(value));
    String text = stringOf(value);
    return text.size() == 4 ? fourCharacters(text) : 0;
  };
  *type = read("Subtype") ? read("Subtype") : read("Type");
  *creator = read("Creator");
}

const FileType* typeOfCodes(uint32_t type, uint32_t creator) {
  // A zero code matches any row, so a known type with creator 0 finds the first row of that type.
  // With both zero every row would match, hence the early return.
  if (!type && !creator) return nullptr;
  return findType([&](const FileType& known) {
    return (!type || known.type == type) && (!creator || known.creator == creator);
  });
}

// The text belongs to the atom, so callers copy it before handing it out. Null means that no
// Subtype name is stored.
const char* subtypeOf(PDFileSpec spec) {
  KelObj subtype = entry(embeddedStream(spec), "Subtype");
  return isName(subtype) ? atomText(KelNameValue(subtype)).data() : nullptr;
}

const FileType* typeOfSubtype(PDFileSpec spec) {
  const char* subtype = subtypeOf(spec);
  // MIME types must match exactly, including case, unlike extensions.
  return subtype ? findType([&](const FileType& type) { return !strcmp(type.mimeType, subtype); }) : nullptr;
}

}  // namespace

static PDFileSpec newFromFile(KelDoc doc, BXFile file, const AttachmentFilters& filters,
                              const AttachmentProgress& progress) {
  checkFilters(filters);
  // The data is read twice, once to encode and once for the checksum, so a file of 50000 bytes is
  // announced as 100000.
  ReportedOperation reported(doc, progress, 2 * BXFileGetEOF64(file));
  KelObj stream = newStream(doc, BXFileReadStmNew(file, 0).get(), filters, progress);

  BXFileSys fileSys = BXFileGetFileSys(file);
  BXPathName path = BXFileAcquirePathName(file);
  String name;
  // Errors are caught here so that the path name is released in every case; raiseIf then raises
  // them again.
  BXErrorCode code = attempt([&] {
    TextHolder text(BXTextNew());
    require(!BXFileSysGetNameFromPathAsBXText(fileSys, path, text.get()));
    int32_t length = 0;
    Owned<char> bytes(BXTextGetPDTextCopy(text.get(), &length));
    name.assign(bytes.get(), static_cast<size_t>(length));
    BXFileSysItemPropsRec properties = {};
    properties.size = sizeof properties;
    // Missing properties only leave out the dates, whereas a failure to get the name above
    // abandons the operation.
    if (!BXFileSysGetItemProps(fileSys, path, &properties)) {
      KelObj params = entry(stream, "Params");
      if (properties.creationDateKnown) putDate(params, "CreationDate", properties.creationDate, withZone);
      if (properties.modDateKnown) putDate(params, "ModDate", properties.modDate, withZone);
    }
  });
  BXFileSysReleasePathName(fileSys, path);
  raiseIf(code);
  // The stored name is PDF text, so it is converted to UTF-8 before its extension is compared. An
  // unknown extension leaves the stream without a Subtype.
  const FileType* type = typeOfExtension(extensionOf(nameInUTF8(name)));
  putMIMEType(stream, type ? type->mimeType : nullptr);
  return newSpec(doc, stream, name);
}

PDFileSpec PDFileAttachmentNewFromFile(KelDoc doc, BXFile file, const BXAtom* filters, int32_t filterCount,
                                       KelObj decodeParams, const BXProgressMonitorProcs* monitor,
                                       BXText text, void* clientData) {
  return edge([&] {
    require(doc && file);
    return newFromFile(doc, file, {filters, filterCount, decodeParams}, {monitor, text, clientData});
  });
}

PDFileSpec PDFileAttachmentNewFromStream(KelDoc doc, BXStm data, const char* fileName, const char* mimeType,
                                         const BXTimeRec* created, const BXTimeRec* modified,
                                         const BXAtom* filters, int32_t filterCount, KelObj decodeParams,
                                         const BXProgressMonitorProcs* monitor, BXText text,
                                         void* clientData) {
  return edge([&] {
    const AttachmentFilters encoding = {filters, filterCount, decodeParams};
    const AttachmentProgress progress = {monitor, text, clientData};
    checkFilters(encoding);
    require(doc && data && fileName);
    // The length of a stream is not known beforehand, so the duration is given as -1.
    ReportedOperation reported(doc, progress, -1);
    KelObj stream = newStream(doc, data, encoding, progress);
    putMIMEType(stream, mimeType);
    KelObj params = entry(stream, "Params");
    if (created) putDate(params, "CreationDate", *created, withoutZone);
    if (modified) putDate(params, "ModDate", *modified, withoutZone);
    // A valid UTF-8 name, which includes plain ASCII, is converted to PDF text. Any other bytes
    // are stored unchanged, as if they were PDF text already.
    bool isUTF8 = BXIsValidUTF8(fileName, checkedCast<int32_t>(strlen(fileName)));
    return newSpec(doc, stream, isUTF8 ? UTF8ToPDFText(fileName) : String(fileName));
  });
}

bool PDFileAttachmentIsAccessible(PDFileSpec spec) {
  return edge([&]() -> bool {
    KelObj stream = embeddedStream(spec);
    // Without an embedded stream there is nothing to unlock, so the answer is true.
    // PDFileAttachmentSaveToFile then passes this test and raises in requiredStream instead.
    if (!isStream(stream)) return true;
    KelDoc doc = KelObjGetDoc(stream);
    return mayUse(doc, KelStreamCryptFilter(doc, stream, false));
  });
}

BXStm PDFileAttachmentOpenStm(PDFileSpec spec) {
  return edge([&]() -> BXStm {
    KelObj stream = requiredStream(spec);
    // Must precede the opening of the stream, as it prepares the data that the stream will read.
    PDDocReadAheadEmbeddedFile(PDDocFromKelDoc(KelObjGetDoc(stream)), stream);
    return KelStreamOpenStm(stream, KelStmModeDecodedOwnData);
  });
}

void PDFileAttachmentSaveToFile(PDFileSpec spec, BXFile file) {
  edge([&] {
    require(PDFileAttachmentIsAccessible(spec), err::notAuthorized);
    IOStm data = BXStmToIOStm(PDFileAttachmentOpenStm(spec), false);
    uint8_t buffer[reportEvery];
    while (size_t count = data->Read(buffer, sizeof buffer)) {
      // A short write, as on a full disk, raises at once; what was written before stays in the
      // file.
      require(BXFileWrite(file, buffer, static_cast<int32_t>(count)) == static_cast<int32_t>(count),
              err::fileWrite);
    }
    // Read returns 0 at the end of the data and also where damage stops it, so only this flag,
    // tested after the loop, tells the two apart.
    require(!data->broken, err::damaged);
  });
}

char* PDFileAttachmentGetFileName(PDFileSpec spec) {
  // The type is tested first so that a missing name gives null and not an empty string.
  return edge([&]() -> char* { return isString(entryF(spec)) ? copyOf(fileNameOf(spec)) : nullptr; });
}

BXText PDFileAttachmentGetFileNameText(PDFileSpec spec) {
  return edge([&]() -> BXText { return fileNameText(stringOf(entryF(spec))).release(); });
}

char* PDFileAttachmentGetMIMEType(PDFileSpec spec) {
  return edge([&]() -> char* {
    // A stored Subtype is returned as it is, even if the table does not know it. Only without one
    // are the Mac OS codes tried, and then the extension of the name.
    if (const char* subtype = subtypeOf(spec)) return copyOf(subtype);
    uint32_t macType, creator;
    ownTypeCreator(spec, &macType, &creator);
    const FileType* type = typeOfCodes(macType, creator);
    if (!type) type = typeOfExtension(extensionOf(fileNameOf(spec)));
    return type ? copyOf(type->mimeType) : nullptr;
  });
}

char* PDFileAttachmentGetExtension(PDFileSpec spec, bool* nameHasNone) {
  return edge([&]() -> char* {
    // `own` is a view into this string, so the string must live until the extension has been
    // copied.
    const String name = fileNameOf(spec);
    std::string_view own = extensionOf(name);
    // Set before any return, so the caller learns that the extension was guessed even when the
    // result is null.
    required(nameHasNone) = own.empty();
    if (!own.empty()) return copyOf("." + String(own));
    uint32_t macType, creator;
    ownTypeCreator(spec, &macType, &creator);
    const FileType* type = typeOfSubtype(spec);
    if (!type) type = typeOfCodes(macType, creator);
    return type ? copyOf(String(".") + type->extension) : nullptr;
  });
}

void PDFileAttachmentGetMacTypeCreator(PDFileSpec spec, uint32_t* type, uint32_t* creator, BXBool* derived) {
  edge([&] {
    require(type && creator && derived);
    ownTypeCreator(spec, type, creator);
    *derived = !*type && !*creator;
    // One nonzero code is enough to count as stored; the other then stays 0 and is not guessed. If
    // guessing fails, both stay 0 and `derived` remains set.
    if (!*derived) return;
    const FileType* known = typeOfSubtype(spec);
    if (!known) known = typeOfExtension(extensionOf(fileNameOf(spec)));
    if (!known) return;
    *type = known->type;
    *creator = known->creator;
  });
}

int64_t PDFileAttachmentGetSize(PDFileSpec spec) {
  return edge([&]() -> int64_t {
    KelObj size = entry(entry(embeddedStream(spec), "Params"), "Size");
    return isInteger(size) ? KelInteger64Value(size) : 0;
  });
}

bool PDFileAttachmentGetCreationDate(PDFileSpec spec, BXTimeRec* date) {
  return edge([&] { return dateIn(spec, "CreationDate", date); });
}
bool PDFileAttachmentGetModDate(PDFileSpec spec, BXTimeRec* date) {
  return edge([&] { return dateIn(spec, "ModDate", date); });
}

KelObj PDFileSpecIsEmbeddable(KelObj spec) {
  return edge([&]() -> KelObj {
    // A plain string is a complete file specification. A dictionary may lack Type, but a Type name
    // that is present must be one of the three spellings below.
    if (isString(spec)) return spec;
    require(isDict(spec));
    KelObj type = entry(spec, "Type");
    if (isName(type)) {
      std::string_view name = atomText(KelNameValue(type));
      require(name == "F" || name == "Filespec" || name == "FileSpec");
    }
    // One path key is enough, whatever its value; the value is not examined here.
    for (const char* key : {"F", "UF", "Mac", "DOS", "Unix"}) {
      if (KelDictKnownKeyString(spec, key)) return spec;
    }
    BXRaise(err::badParameter);
  });
}

bool PDFileSpecHasEmbeddedStream(KelObj spec) {
  // Tests only that the entry is an indirect reference, which a stream in a PDF file must be. It
  // does not check that the object is a stream.
  return edge([&]() -> bool { return KelObjIsIndirect(entryF(entry(spec, "EF"))) != 0; });
}

static int32_t pageOf(PDDoc doc, const CPDFileAttachmentOpenParams& target) {
  if (target.pageName.empty()) return target.pageIndex;
  KelObj name = KelNewString(PDDocGetKelDoc(doc), false, target.pageName.data(),
                             checkedCast<int32_t>(target.pageName.size()));
  // Set up before the destination is resolved, so the temporary name is destroyed even if
  // resolving raises.
  const auto destroy = onExit([&] { KelObjDestroy(name); });
  // Stays -1 if the destination is damaged, which PDFileAttachmentFindTarget treats as no page.
  int32_t page = -1;
  unlessDamaged([&] { page = PDViewDestGetValidPageNum(PDViewDestResolve(name, doc), doc); });
  return page;
}

/* Returns the file specification of the page's file attachment annotation that `target` names, or the null
 * object. */
static KelObj attachedTo(KelObj page, const CPDFileAttachmentOpenParams& target) {
  int32_t index = 0;
  for (KelObj annot : elementsOf(entryOf(page, atoms::Annots))) {
    const bool found = target.annotationName.empty()
                           ? index == target.annotationIndex
                           : stringBytes(entryOf(annot, atoms::NM)) == target.annotationName;
    // An index counts all annotations, so with a link at 0 and an attachment at 1, index 1 finds
    // the attachment and index 0 finds nothing. When searching by name, an annotation of another
    // type is passed over and the search goes on.
    if (found && nameOf(annot, atoms::Subtype) == atoms::FileAttachment) return entryOf(annot, atoms::FS);
    ++index;
  }
  return kelNullObj;
}

PDFileSpec PDFileAttachmentFindTarget(PDDoc doc, const CPDFileAttachmentOpenParams* given) {
  return edge([&]() -> PDFileSpec {
    PDDocCheckValid(doc);
    const CPDFileAttachmentOpenParams& target = required(given);
    KelObj found = KelNewNull();
    // A file name takes precedence over page and annotation. Without one, the page must lie
    // between 0 and the page count less one; the default of -1 therefore finds nothing.
    if (!target.fileName.empty()) {
      found = PDNameTreeLookup(PDDocGetNameTree(doc, atoms::EmbeddedFiles), target.fileName.data(),
                               checkedCast<int32_t>(target.fileName.size()));
    } else if (int32_t page = pageOf(doc, target); page >= 0 && page < PDDocGetNumPages(doc)) {
      found = attachedTo(PDDocGetPageObjByNum(doc, page), target);
    }
    // Nothing found is a normal result, but an object that is found and is no usable file
    // specification raises.
    return isNull(found) ? found : PDFileSpecIsEmbeddable(found);
  });
}

}  // namespace tovk
