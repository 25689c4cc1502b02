#include "document/metadata/info_and_xmp.h"

#include <algorithm>
#include <cstring>

#include "document/date_record.h"
#include "document/host_text.h"
#include "document/metadata/metadata_stream.h"
#include "document/read_ahead.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/names.h"
#include "objects/type_tests.h"
#include "platform/xmp/error_codes.h"
#include "platform/xmp/xml_name.h"
#include "support/notifications.h"
#include "support/warnings.h"

namespace tovk {
namespace {

constexpr int32_t defaultPadding = 2048; /* bytes of white space that let a packet be edited in place */

/* The document's parsed XMP, cached on first use. */
struct Metadata : DocumentPart {
  std::unique_ptr<TXMPMeta> xmp;
  KelObj source = {};  /* the catalog's Metadata entry that `xmp` stands for */
  KelObj written = {}; /* the Metadata stream that the last save made */
};

Metadata& metadataOf(PDDocRec& doc) { return documentPart<Metadata>(doc); }

constexpr const char* standardKeys[] = {"Title",    "Author",  "Subject",      "Keywords", "Creator",
                                        "Producer", "Trapped", "CreationDate", "ModDate"};

bool PDInfoKeyIsStandard(std::string_view key) {
  return std::find(std::begin(standardKeys), std::end(standardKeys), key) != std::end(standardKeys);
}
bool PDInfoKeyIsDate(std::string_view key) { return key == "CreationDate" || key == "ModDate"; }
/* Suffix of the XMP property that holds a date which does not parse, as in "CreationDate--Text". */
constexpr std::string_view asText = "--Text";
String PDInfoDateTextName(std::string_view key) { return String(key).append(asText); }
/* The inverse of PDInfoDateTextName. Returns an empty string for any other name. */
std::string_view dateOfText(std::string_view name) {
  if (!name.ends_with(asText)) return {};
  name.remove_suffix(asText.size());
  return PDInfoKeyIsDate(name) ? name : std::string_view();
}

KelObj infoDict(PDDocRec& doc) {
  KelObj info = KelDocGetInfoDict(doc.kel);
  return isDict(info) ? info : KelNewNull();
}

/* A name may be any bytes, as in files with Latin-1 keys. An entry whose name is no text is in the
 * information dictionary alone. */
bool canBeInXMP(std::string_view key) {
  return !key.empty() && BXIsValidUTF8(key.data(), checkedCast<int32_t>(key.size()));
}

/* The authors of the XMP in one text, as programs write them into the Info entry Author. */
String joinCreators(const TXMPMeta& xmp, std::string_view separator) {
  String joined;
  for (const String& creator : xmp.GetItems(xmp::dublinCore, "creator")) {
    if (!joined.empty()) joined += separator;
    joined += XMLNameEscaper(creator).Unescape();
  }
  return joined;
}

/* Returns the text of an XMP property, which for the author is that of all authors; nullopt if there is none.
 */
std::optional<String> textFromXMP(const TXMPMeta& xmp, std::string_view schema, std::string_view name) {
  const auto value = xmp.GetProperty(schema, name);
  if (!value) return std::nullopt;
  const bool isAuthor = schema == xmp::pdf && name == "Author";
  return isAuthor ? joinCreators(xmp, "; ") : XMLNameEscaper(*value).Unescape();
}

/* Returns the XMP value for an Info key, in the Info dictionary's format but as UTF-8; nullopt if there is
 * none. */
std::optional<String> PDDocGetInfoFromXMP(const TXMPMeta& xmp, std::string_view key) {
  if (!canBeInXMP(key)) return std::nullopt;
  if (PDInfoKeyIsDate(key)) {
    auto date = xmp.GetDate(xmp::pdf, key);
    return date ? std::optional(XMPDateTimeToPDFDateString(*date)) : std::nullopt;
  }
  return PDInfoKeyIsStandard(key) ? textFromXMP(xmp, xmp::pdf, key)
                                  : textFromXMP(xmp, xmp::pdfx, XMLNameEscaper(key).EscapeName());
}

/* Whether a text lists the authors of the XMP, as other programs write them into the Info entry Author. */
bool listsCreators(const TXMPMeta& xmp, std::string_view text) {
  return !text.empty() && (joinCreators(xmp, ", ") == text || joinCreators(xmp, "; ") == text);
}

bool isSameTime(std::string_view a, std::string_view b) {
  BXTimeRec first, second;
  return PDParseDateString(a, &first) && PDParseDateString(b, &second) &&
         PDDateRec(first).GetTime() == PDDateRec(second).GetTime();
}

/* Whether the string `raw` of an Info entry says the same as `text`, its UTF-8 form in the XMP. Then neither
 * is copied over the other, since that can lose something: the bytes of a string in another encoding, a time
 * zone, or the way in which authors are separated. */
bool saysTheSame(const TXMPMeta& xmp, std::string_view key, std::string_view raw, std::string_view text) {
  const String present = pdfTextToUTF8(raw);
  return present == text || (PDInfoKeyIsDate(key) && isSameTime(raw, text)) ||
         (key == "Author" && listsCreators(xmp, present));
}

/* Whether the Info entry `key` already matches the XMP. */
bool infoAgrees(PDDocRec& doc, const TXMPMeta& xmp, std::string_view key) {
  const KelObj value = entryOf(infoDict(doc), atomFromText(key));
  const auto text = PDDocGetInfoFromXMP(xmp, key);
  return isString(value) && text && saysTheSame(xmp, key, String(stringBytes(value)), *text);
}

/* ---- From the information dictionary to XMP ---- */

void XMPMetaSetInfoText(TXMPMeta& xmp, std::string_view schema, std::string_view name, std::string_view raw) {
  xmp.SetProperty(schema, name, XMLNameEscaper(pdfTextToUTF8(raw)).EscapeText());
}

void XMPMetaSetInfoDate(TXMPMeta& xmp, std::string_view key, std::string_view raw) {
  if (const auto date = PDFDateStringToXMPDateTime(raw)) {
    xmp.SetDate(xmp::pdf, key, *date);
    xmp.DeleteProperty(xmp::pdf, PDInfoDateTextName(key));
  } else {
    XMPMetaSetInfoText(xmp, xmp::pdf, PDInfoDateTextName(key), raw);
    xmp.DeleteProperty(xmp::pdf, key);
  }
}

/* Copies one Info entry into the XMP. `raw` is the entry's value as a PDF text string. */
void PDDocMirrorInfoToXMP(TXMPMeta& xmp, std::string_view key, std::string_view raw) {
  if (!canBeInXMP(key) || (key == "Author" && listsCreators(xmp, pdfTextToUTF8(raw)))) return;
  if (PDInfoKeyIsDate(key)) {
    XMPMetaSetInfoDate(xmp, key, raw);
  } else if (PDInfoKeyIsStandard(key)) {
    XMPMetaSetInfoText(xmp, xmp::pdf, key, raw);
  } else {
    XMPMetaSetInfoText(xmp, xmp::pdfx, XMLNameEscaper(key).EscapeName(), raw);
  }
}

void PDDocMirrorTrappedToXMP(TXMPMeta& xmp, BXAtom trapped) {
  xmp.SetProperty(xmp::pdf, "Trapped", XMLNameEscaper(atomText(trapped)).EscapeText());
}

constexpr uintptr_t infoEntryOfWrongType = 4; /* a warning of type kBXWarningDocument */

void PDDocCopyInfoEntryToXMP(PDDocRec& doc, TXMPMeta& xmp, std::string_view key, KelObj value) {
  if (isString(value)) {
    const String raw(stringBytes(value));
    /* Some programs write only the first author here. The XMP keeps the others. */
    const bool isFirstAuthor = key == "Author" && xmp.GetProperty(xmp::pdf, key) == pdfTextToUTF8(raw);
    if (!isFirstAuthor && !infoAgrees(doc, xmp, key)) PDDocMirrorInfoToXMP(xmp, key, raw);
  } else if (isName(value) && key == "Trapped") {
    PDDocMirrorTrappedToXMP(xmp, KelNameValue(value));
  } else if (!isNull(value) && BXWarningHandlerWants(kBXWarningDocument)) {
    const KelObj info = infoDict(doc);
    BXWarningDispatch(kBXWarningDocument, infoEntryOfWrongType, reinterpret_cast<uintptr_t>(doc.kel),
                      KelObjIsIndirect(info) ? static_cast<uintptr_t>(KelObjGetID(info)) : 0, 0, nullptr);
  }
}

/* An entry that XMP cannot hold is left out; the others are still copied. */
void PDDocCopyInfoToXMP(PDDocRec& doc, TXMPMeta& xmp) {
  const KelObj info = infoDict(doc);
  if (!isDict(info)) return;
  for (const KelDictItem& item : KelDictItems(info)) {
    const String key(KelNameGetString(KelNameFromKey(doc.kel, item.key)));
    unlessDamaged([&] { PDDocCopyInfoEntryToXMP(doc, xmp, key, item.value); });
  }
}

/* Returns the time at which the XMP was last changed, if it says so. */
std::optional<PDDateRec> PDDocGetXMPMetadataDate(const TXMPMeta& xmp) {
  const auto date = xmp.GetDate(xmp::basic, "MetadataDate");
  BXTimeRec time;
  if (!date || !PDParseDateString(XMPDateTimeToPDFDateString(*date), &time)) return std::nullopt;
  return PDDateRec(time);
}

/* Whether the information dictionary was changed after the XMP was. */
bool PDDocInfoIsNewerThanXMP(PDDocRec& doc, const TXMPMeta& xmp) {
  const KelObj modified = entryOf(infoDict(doc), atomFromText("ModDate"));
  if (isNull(modified)) return false;
  require(isString(modified), err::badMetadata);
  BXTimeRec time;
  if (!PDParseDateString(stringBytes(modified), &time)) return false;
  const auto xmpDate = PDDocGetXMPMetadataDate(xmp);
  return !xmpDate || PDDateRec(time).IsLaterThan(*xmpDate);
}

/* ---- From XMP to the information dictionary ---- */

/* Returns false if the entry said the same already. */
bool PDDocPutInfoFromXMP(PDDocRec& doc, const TXMPMeta& xmp, const String& key, std::string_view utf8) {
  const KelObj info = PDDocGetOrCreateInfoDict(&doc), present = KelDictGetKeyString(info, key.c_str());
  if (isString(present) && saysTheSame(xmp, key, String(stringBytes(present)), utf8)) return false;
  KelDictPutKeyString(info, key.c_str(), UTF8ToKelString(utf8, doc.kel));
  return true;
}

void PDDocPutTrappedFromXMP(PDDocRec& doc, const String& value) {
  const KelObj info = PDDocGetOrCreateInfoDict(&doc);
  if (!value.empty() && nameOf(info, atomFromText("Trapped")) != atomFromText(value))
    KelDictPutKeyString(info, "Trapped", KelNewNameFromString(doc.kel, false, value.c_str()));
}

void PDDocCopyXMPPropertyToInfo(PDDocRec& doc, const TXMPMeta& xmp, std::string_view schema,
                                const String& name) {
  const String key = XMLNameEscaper(name).Unescape();
  /* A standard Info key (such as Title) in the schema of custom entries, pdfx, does not override the same
   * key in the pdf schema. */
  if (schema == xmp::pdfx && PDInfoKeyIsStandard(key) && xmp.GetProperty(xmp::pdf, key)) return;
  if (PDInfoKeyIsDate(key)) {
    if (xmp.GetProperty(xmp::pdf, PDInfoDateTextName(key))) return; /* which is copied instead */
    if (auto date = xmp.GetDate(schema, name))
      PDDocPutInfoFromXMP(doc, xmp, key, XMPDateTimeToPDFDateString(*date));
  } else if (const auto text = textFromXMP(xmp, schema, name)) {
    if (key == "Trapped") return PDDocPutTrappedFromXMP(doc, *text);
    const std::string_view date = schema == xmp::pdf ? dateOfText(key) : std::string_view();
    if (date.empty() || PDDocPutInfoFromXMP(doc, xmp, String(date), *text))
      PDDocPutInfoFromXMP(doc, xmp, key, *text);
  }
}

/* A property that cannot be copied is left out; the others are still copied. Properties that are as in
 * `known` stay as the information dictionary has them. */
void PDDocCopyXMPToInfo(PDDocRec& doc, const TXMPMeta& xmp, const TXMPMeta* known = nullptr) {
  for (std::string_view schema : {xmp::pdf, xmp::pdfx}) {
    for (const String& name : xmp.GetNames(schema)) {
      if (known && known->GetItems(schema, name) == xmp.GetItems(schema, name)) continue;
      unlessDamaged([&] { PDDocCopyXMPPropertyToInfo(doc, xmp, schema, name); });
    }
  }
}

/* Makes the information dictionary match a packet that replaces `old`. Entries that XMP cannot hold stay, and
 * so do those that were missing from `old`: whoever edited that has not seen them. If `onlyChanges` is set,
 * what is as in `old` stays too, even where the dictionary differs. */
void PDDocReplaceInfoFromXMP(PDDocRec& doc, const TXMPMeta& xmp, const TXMPMeta* old, bool onlyChanges) {
  const auto shows = [](const TXMPMeta& packet, std::string_view key) {
    return PDDocGetInfoFromXMP(packet, key) ||
           (PDInfoKeyIsDate(key) && packet.GetProperty(xmp::pdf, PDInfoDateTextName(key)));
  };
  const KelObj info = infoDict(doc);
  for (const DictEntry& entry : dictEntries(info)) {
    const std::string_view key = KelNameGetString(entry.key);
    const bool isCopied = isString(entry.value) ? canBeInXMP(key) : isName(entry.value) && key == "Trapped";
    if (isCopied && old && shows(*old, key) && !shows(xmp, key)) KelDictRemove(info, KelNameValue(entry.key));
  }
  PDDocCopyXMPToInfo(doc, xmp, onlyChanges ? old : nullptr);
}

/* ---- Identifiers and the stream ---- */

/* Returns a new identifier such as "uuid:1b2f...", or nullopt if the system cannot make one. */
std::optional<String> newIdentifier() {
  BXUUID uuid;
  if (!BXUUIDGenUnique(&uuid)) return std::nullopt;
  char text[64];
  BXUUIDToCString(text, &uuid);
  return String("uuid:") + text;
}

void XMPMetaSetPropertyIfAbsent(TXMPMeta& xmp, std::string_view schema, std::string_view name,
                                std::string_view value) {
  if (!xmp.GetProperty(schema, name)) xmp.SetProperty(schema, name, value);
}

void XMPMetaEnsureDocumentID(TXMPMeta& xmp) {
  if (const auto id = newIdentifier())
    XMPMetaSetPropertyIfAbsent(xmp, xmp::mediaManagement, "DocumentID", *id);
}

void XMPMetaSetNewInstanceID(TXMPMeta& xmp) {
  if (const auto id = newIdentifier()) xmp.SetProperty(xmp::mediaManagement, "InstanceID", *id);
}

/* Marks the metadata as that of a new version of the same document. */
void PDDocNewXMPInstanceID(TXMPMeta& xmp) {
  XMPMetaEnsureDocumentID(xmp);
  XMPMetaSetNewInstanceID(xmp);
}

void XMPMetaEnsureFormat(TXMPMeta& xmp) {
  XMPMetaSetPropertyIfAbsent(xmp, xmp::basic, "Format", "application/pdf");
}

/* Writes the XMP into a new Metadata stream of the catalog. The old stream is destroyed only if an earlier
 * save created it: a stream that came from the file may be shared with another object. */
void PDDocWriteMetadataStream(PDDocRec& doc, const TXMPMeta& xmp, const MetadataOptions& options) {
  String packet =
      xmp.Serialize(options.packet ? XMPForm::packet : XMPForm::readOnlyPacket,
                    options.packet ? (options.padding > 0 ? options.padding : defaultPadding) : 0);
  const KelObj stream = PDDocNewMetadataStream(doc.kel, packet, options.inClear);
  KelObj old = KelDictGet(doc.catalog, atoms::Metadata);
  KelDictPut(doc.catalog, atoms::Metadata, stream);
  metadataOf(doc).source = stream;
  KelObj written = std::exchange(metadataOf(doc).written, stream);
  if (isStream(old) && KelObjEqual(old, written)) KelObjDestroy(old);
}

/* Fills the document's XMP cache: parses the Metadata stream, and updates the result from the information
 * dictionary if that is newer. Without a stream, builds the XMP from that dictionary. The cache stays null
 * if the stream does not parse, and after an error that is not the file's: the next call then tries again. */
void PDDocLoadXMPMeta(PDDocRec& doc) {
  const KelObj stream = KelDictGet(doc.catalog, atoms::Metadata);
  require(isNull(stream) || isStream(stream), err::badMetadata);
  std::unique_ptr<TXMPMeta> xmp;
  unlessDamaged([&] {
    xmp = isNull(stream) ? std::make_unique<TXMPMeta>()
                         : std::make_unique<TXMPMeta>(readMetadataStream(stream));
  });
  if (!xmp) return;
  unlessDamaged([&] {
    if (isNull(stream) || PDDocInfoIsNewerThanXMP(doc, *xmp)) PDDocCopyInfoToXMP(doc, *xmp);
  });
  metadataOf(doc).xmp = std::move(xmp);
  metadataOf(doc).source = stream;
}

}  // namespace

KelObj PDDocGetOrCreateInfoDict(PDDoc doc) {
  KelObj info = infoDict(*doc);
  if (isDict(info)) return info;
  info = KelNewDict(doc->kel, true, 4);
  KelDocSetInfoDict(doc->kel, info);
  return info;
}

TXMPMeta* PDDocGetXMPMetaCache(PDDoc doc) {
  Metadata& metadata = metadataOf(*doc);
  /* A client may have replaced the stream, as KelDictSetXAPMetadata does. */
  if (!KelObjEqual(KelDictGet(doc->catalog, atoms::Metadata), metadata.source)) metadata.xmp.reset();
  if (!metadata.xmp) PDDocLoadXMPMeta(*doc);
  return metadata.xmp.get();
}

/* Like PDDocGetXMPMetaCache, but returns null instead of raising if the Metadata entry is not a stream. */
static TXMPMeta* xmpIfReadable(PDDoc doc) {
  TXMPMeta* xmp = nullptr;
  unlessDamaged([&] { xmp = PDDocGetXMPMetaCache(doc); });
  return xmp;
}

/* Replaces the XMP, which `stream` stands for from now on, and changes the information dictionary to match;
 * `onlyChanges` is as for PDDocReplaceInfoFromXMP. */
static void replaceXMP(PDDocRec& doc, std::unique_ptr<TXMPMeta> xmp, KelObj stream, bool onlyChanges) {
  PDDocReplaceInfoFromXMP(doc, *xmp, xmpIfReadable(&doc), onlyChanges);
  metadataOf(doc).xmp = std::move(xmp);
  metadataOf(doc).source = stream;
}

void PDDocTakePacket(PDDoc doc, std::string_view packet, KelObj stream) {
  unlessDamaged([&] {
    auto xmp = std::make_unique<TXMPMeta>(packet);
    if (const TXMPMeta* current = xmpIfReadable(doc)) {
      const KelObj oldStream = KelDictGet(doc->catalog, atoms::Metadata);
      TXMPMeta old;
      if (isStream(oldStream)) unlessDamaged([&] { old = TXMPMeta(readMetadataStream(oldStream)); });
      auto merged = std::make_unique<TXMPMeta>(*current);
      merged->RepeatChanges(old, *xmp);
      xmp = std::move(merged);
    }
    replaceXMP(*doc, std::move(xmp), stream, true);
  });
}

/* Returns the XMP value as a PDF text string. Nullopt if there is none, or if the Info dictionary's value
 * takes precedence. */
static std::optional<String> PDDocGetInfoValueFromXMP(PDDocRec& doc, std::string_view key,
                                                      bool infoHasValue) {
  const TXMPMeta* xmp = PDDocGetXMPMetaCache(&doc);
  if (!xmp || (infoHasValue && (PDDocInfoIsNewerThanXMP(doc, *xmp) || infoAgrees(doc, *xmp, key))))
    return std::nullopt;
  const auto value = PDDocGetInfoFromXMP(*xmp, key);
  return value && !value->empty() ? std::optional(UTF8ToPDFText(*value)) : std::nullopt;
}

void PDDocSetInfoString(PDDoc doc, const char* key, std::string_view value) {
  TXMPMeta* xmp = xmpIfReadable(doc);
  KelObj info = PDDocGetOrCreateInfoDict(doc);
  if (value.empty()) {
    auto other = xmp ? PDDocGetInfoFromXMP(*xmp, key) : std::nullopt;
    if (!KelDictKnownKeyString(info, key) && (!other || other->empty())) return;
  }
  KelDictPutKeyString(info, key,
                      KelNewString(doc->kel, false, value.data(), checkedCast<int32_t>(value.size())));
  if (xmp) PDDocMirrorInfoToXMP(*xmp, key, value);
}

void PDDocSetXMPMetadataDate(PDDoc doc, const BXTimeRec& time) {
  if (TXMPMeta* xmp = PDDocGetXMPMetaCache(doc))
    xmp->SetDate(xmp::basic, "MetadataDate", BXTimeRecToXMPDateTime(time));
}

void PDDocSyncXMPForSave(PDDoc doc, const MetadataOptions& options) {
  TXMPMeta* xmp = PDDocGetXMPMetaCache(doc);
  if (!xmp) return; /* a Metadata stream that does not parse is left unchanged */
  PDDocNewXMPInstanceID(*xmp);
  XMPMetaEnsureFormat(*xmp);
  if (!(doc->creationFlags & kPDDocCreateNoMetadata)) PDDocWriteMetadataStream(*doc, *xmp, options);
}

}  // namespace tovk

using namespace tovk;

int32_t PDDocGetInfo(PDDoc doc, const char* key, char* buffer, int32_t size) {
  return edge([&]() -> int32_t {
    PDDocRec& it = checked(doc);
    require(key);
    PDDocReadAheadInfoDict(doc);
    const KelObj value = entryOf(infoDict(it), atomFromText(key));
    String text(stringBytes(value));
    unlessDamaged([&] {
      if (auto newer = PDDocGetInfoValueFromXMP(it, key, isString(value))) text = std::move(*newer);
    });
    int32_t length = checkedCast<int32_t>(text.size());
    if (!buffer) return length;
    if (size <= 0) return 0;
    length = std::min(length, size - 1);
    memcpy(buffer, text.data(), static_cast<size_t>(length));
    buffer[length] = 0;
    return length;
  });
}

void PDDocSetInfo(PDDoc doc, const char* key, const char* value, int32_t length) {
  edge([&] {
    PDDocRec& it = checked(doc);
    require(key && *key && length >= 0 && (value || length == 0));
    if (!(it.creationFlags & kPDDocCreateNoMetadata))
      PDDocSetInfoString(doc, key, {value, static_cast<size_t>(length)});
  });
}

BXAtom PDDocGetTrapped(PDDoc doc) {
  return edge([&] {
    const KelObj trapped = entryOf(infoDict(checked(doc)), atomFromText("Trapped"));
    return isName(trapped) ? KelNameValue(trapped) : BXAtomNull;
  });
}

void PDDocSetTrapped(PDDoc doc, BXAtom trapped) {
  edge([&] {
    PDDocRec& it = checked(doc);
    TXMPMeta* xmp = xmpIfReadable(doc);
    const KelObj info = PDDocGetOrCreateInfoDict(doc);
    if (trapped == BXAtomNull) {
      KelDictRemoveKeyString(info, "Trapped");
      if (xmp) xmp->DeleteProperty(xmp::pdf, "Trapped");
      return;
    }
    KelDictPutKeyString(info, "Trapped", KelNewName(it.kel, false, trapped));
    if (xmp) PDDocMirrorTrappedToXMP(*xmp, trapped);
  });
}

BXText PDDocGetXAPMetadata(PDDoc doc) {
  return edge([&] {
    checked(doc);
    TXMPMeta* xmp = xmpIfReadable(doc);
    return xmp ? textFromUTF8(xmp->Serialize(XMPForm::packet)) : BXTextNew();
  });
}

void PDDocSetXAPMetadata(PDDoc doc, BXText text) {
  edge([&] {
    PDDocRec& it = checked(doc);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    require(text);
    replaceXMP(it, std::make_unique<TXMPMeta>(BXTextToUnicodeString(text)),
               KelDictGet(it.catalog, atoms::Metadata), false);
    KelDocSetDirty(it.kel, true);
    BXNotifyDocDidChangeMetadata(doc, text);
  });
}

BXText PDDocGetXAPMetadataProperty(PDDoc doc, BXText nameSpace, BXText path) {
  return edge([&] {
    checked(doc);
    std::optional<String> value;
    unlessDamaged([&] {
      if (TXMPMeta* xmp = PDDocGetXMPMetaCache(doc))
        value = xmp->GetProperty(BXTextToUnicodeString(nameSpace), BXTextToUnicodeString(path));
    });
    return value ? textFromUTF8(XMLNameEscaper(*value).Unescape()) : BXTextNew();
  });
}

void PDDocSetXAPMetadataProperty(PDDoc doc, BXText nameSpace, BXText prefix, BXText path, BXText value) {
  edge([&] {
    PDDocRec& it = checked(doc);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    TXMPMeta* xmp = PDDocGetXMPMetaCache(doc);
    require(xmp, err::notXMP);
    xmp->RegisterNamespace(BXTextToUnicodeString(nameSpace), BXTextToUnicodeString(prefix));
    xmp->SetProperty(BXTextToUnicodeString(nameSpace), BXTextToUnicodeString(path),
                     XMLNameEscaper(BXTextToUnicodeString(value)).EscapeText());
    PDDocCopyXMPToInfo(it, *xmp);
    KelDocSetDirty(it.kel, true);
    TextHolder all(textFromUTF8(xmp->Serialize(XMPForm::packet)));
    BXNotifyDocDidChangeMetadata(doc, all.get());
  });
}

void PDDocCalculateImplicitMetadata(PDDoc doc) {
  edge([&] {
    PDDocRec& it = checked(doc);
    TXMPMeta* xmp = PDDocGetXMPMetaCache(doc);
    if (!xmp) return;
    if (PDDocInfoIsNewerThanXMP(it, *xmp)) PDDocCopyInfoToXMP(it, *xmp);
    PDDocNewXMPInstanceID(*xmp);
  });
}

namespace {

/* Returns a keyword as SeparateArrayItems reads it: in quotes if it has a separator or a quote itself. */
String quotedKeyword(const String& word) {
  if (word.find_first_of(",;\"") == word.npos) return word;
  String quoted = "\"";
  for (const char c : word) quoted.append(c == '"' ? 2 : 1, c);
  return quoted + '"';
}

/* Merges the keywords of the Info dictionary and the XMP, without duplicates, in order of appearance. */
String mergedKeywords(PDDocRec& doc) {
  TXMPMeta split;
  Vector<String> merged;
  Set<String> seen;
  auto add = [&](std::string_view text) {
    split.SeparateArrayItems(xmp::pdf, "Keywords", text);
    for (String& word : split.GetItems(xmp::pdf, "Keywords")) {
      if (seen.insert(word).second) merged.push_back(std::move(word));
    }
  };
  const KelObj keywords = entryOf(infoDict(doc), atomFromText("Keywords"));
  if (isString(keywords)) add(pdfTextToUTF8(stringBytes(keywords)));
  if (TXMPMeta* xmp = xmpIfReadable(&doc)) {
    add(XMLNameEscaper(xmp->GetProperty(xmp::pdf, "Keywords").value_or("")).Unescape());
    const Vector<String> subjects = xmp->GetItems(xmp::dublinCore, "subject");
    for (const String& subject : subjects) {
      const String word = XMLNameEscaper(subject).Unescape();
      /* Many programs write the whole list as the only item. */
      const bool mayBeList = subjects.size() == 1 && word.find('"') == word.npos;
      if (!seen.contains(word)) add(mayBeList ? word : quotedKeyword(word));
    }
  }
  String text;
  for (const String& word : merged) text += (text.empty() ? "" : "; ") + quotedKeyword(word);
  return text;
}

}  // namespace

BXText PDDocGetMergedXAPKeywords(PDDoc doc) {
  return edge([&] { return textFromUTF8(mergedKeywords(checked(doc))); });
}

void PDDocMergeXAPKeywords(PDDoc doc) {
  edge([&] {
    PDDocRec& it = checked(doc);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    String merged = mergedKeywords(it);
    PDDocSetInfoString(doc, "Keywords", UTF8ToPDFText(merged));
    if (TXMPMeta* xmp = xmpIfReadable(doc))
      xmp->SeparateArrayItems(xmp::dublinCore, "subject", XMLNameEscaper(merged).EscapeText());
  });
}
