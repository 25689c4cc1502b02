/*
 * Keeps a document's XMP metadata and its information dictionary in step. The XMP is parsed once,
 * by PDDocGetXMPMetaCache, and then kept with the document; where there is no Metadata stream it
 * is built from the information dictionary. Setters change both sides in memory, and
 * PDDocSyncXMPForSave later copies the XMP to the dictionary and writes the stream. When the sides
 * differ, infoIsNewer compares their dates, and infoAgrees holds back copies that would lose
 * detail. Values are XML-escaped UTF-8 in the XMP but PDF text in the dictionary, so each crossing
 * converts both the escapes and the encoding.
 */
#include "document/metadata.h"

#include <algorithm>
#include <cstring>

#include "document/host_text.h"
#include "document/read_ahead.h"
#include "objects/document.h"
#include "objects/type_tests.h"
#include "platform/xmp/error_codes.h"
#include "platform/xmp/xml_name.h"
#include "support/limits.h"
#include "support/notifications.h"
#include "support/streams/kinds.h"
#include "support/warnings.h"

namespace tovk {
namespace {

// Used for a writable packet when the options give no positive padding.
constexpr int32_t usualPadding = 2048;

/* The document's XMP, once it was asked for. */
struct Metadata : DocumentPart {
  // Null until first asked for, and still null after a packet that does not parse, so the next
  // request tries again.
  std::unique_ptr<TXMPMeta> xmp;
  KelObj written = {}; /* the Metadata stream that the last save made */
};

Metadata& metadataOf(PDDocRec& doc) {
  // The address of `key` identifies this part of the document, not its value; being static, it is
  // the same in each call.
  static const char key = 0;
  return documentPart<Metadata>(doc, &key);
}

constexpr const char* standardKeys[] = {"Title",    "Author",  "Subject",      "Keywords", "Creator",
                                        "Producer", "Trapped", "CreationDate", "ModDate"};

// Decides the XMP schema of an entry: standard keys live in xmp::pdf under their own names, others
// in xmp::pdfx under escaped names.
bool isStandard(std::string_view key) {
  return std::find(std::begin(standardKeys), std::end(standardKeys), key) != std::end(standardKeys);
}
bool isDate(std::string_view key) { return key == "CreationDate" || key == "ModDate"; }
/* Where a date goes that does not parse: "CreationDate--Text". */
constexpr std::string_view asText = "--Text";
String dateText(std::string_view key) { return String(key).append(asText); }
/* And back: empty for any other name. */
std::string_view dateOfText(std::string_view name) {
  if (!name.ends_with(asText)) return {};
  name.remove_suffix(asText.size());
  // "ModDate--Text" gives "ModDate", but "Title--Text" gives nothing, since only dates have a text
  // form.
  return isDate(name) ? name : std::string_view();
}

KelObj infoDict(PDDocRec& doc) {
  KelObj info = KelDocGetInfoDict(doc.kel);
  // A missing dictionary and an entry of the wrong type both come back as a null object, so
  // callers test with isDict.
  return isDict(info) ? info : KelNewNull();
}

/* ---- Dates ---- */

BXTimeRec fromXMP(const XMPDateTime& date) {
  BXTimeRec time = {};
  time.year = static_cast<int16_t>(date.year);
  // An XMP date may stop after the year or month; the absent parts are raised to 1 to make a real
  // day.
  time.month = static_cast<int16_t>(std::max(1, date.month));
  time.date = static_cast<int16_t>(std::max(1, date.day));
  time.hour = static_cast<int16_t>(date.hour);
  time.minute = static_cast<int16_t>(date.minute);
  time.second = static_cast<int16_t>(date.second);
  // Counts half hours and drops the remainder: +05:45 becomes 11, which is written as +05'30'.
  int zone = 2 * date.zoneHour + date.zoneMinute / 30;
  time.gmtOffset = static_cast<int16_t>(date.zoneSign < 0 ? -zone : zone);
  return time;
}

String pdfDate(const XMPDateTime& date) {
  char buffer[100];
  PDFormatDateString(fromXMP(date), buffer, sizeof buffer);
  return buffer;
}

/* Whether the information dictionary says what the XMP says, in a way that copying would damage: Author names
 * all creators where only the first is copied, and a date may have a zone that is no whole half hour. */
bool infoAgrees(PDDocRec& doc, const TXMPMeta& xmp, std::string_view key) {
  if (key != "Author" && !isDate(key)) return false;
  const String raw(stringBytes(entryOf(infoDict(doc), atomFromText(key))));
  if (isDate(key)) {
    BXTimeRec time;
    const auto date = xmp.GetDate(xmp::pdf, key);
    // Both dates are compared in the form that a PDF date can hold. An XMP zone of +05:45
    // therefore counts as +05'30', and the coarser date in the dictionary still agrees with it.
    return date && PDParseDateString(raw, &time) && pdfDate(toXMP(time)) == pdfDate(*date);
  }
  const Vector<String> creators = xmp.GetItems(xmp::dublinCore, "creator");
  // With fewer than two creators a copy cannot drop a name, so the ordinary copying may go ahead.
  if (creators.size() < 2) return false;
  // Creators A and B agree with an Author of either "A, B" or "A; B", in that order only.
  for (const char* separator : {", ", "; "}) {
    String joined;
    for (const String& creator : creators) joined += (joined.empty() ? "" : separator) + unescapeXML(creator);
    if (joined == utf8FromPDFText(raw)) return true;
  }
  return false;
}

/* ---- From the information dictionary to XMP ---- */

void mirror(TXMPMeta& xmp, std::string_view key, std::string_view raw) {
  // Expects `raw` as the PDF text bytes of the entry. A date is kept either as a real date or
  // under its "--Text" name; setting one form deletes the other, so that a stale value cannot come
  // back later through copyPropertyToInfo.
  if (!isStandard(key)) {
    xmp.SetProperty(xmp::pdfx, escapeXMLName(key), escapeXMLText(utf8FromPDFText(raw)));
  } else if (!isDate(key)) {
    xmp.SetProperty(xmp::pdf, key, escapeXMLText(utf8FromPDFText(raw)));
  } else if (BXTimeRec time; PDParseDateString(raw, &time)) {
    xmp.SetDate(xmp::pdf, key, toXMP(time));
    xmp.DeleteProperty(xmp::pdf, dateText(key));
  } else {
    xmp.SetProperty(xmp::pdf, dateText(key), escapeXMLText(utf8FromPDFText(raw)));
    xmp.DeleteProperty(xmp::pdf, key);
  }
}

constexpr uintptr_t informationOfNoUse = 4; /* to warning handlers */

/* An entry that XMP cannot say is left out, and does not keep the others from it. */
void copyInfoToXMP(PDDocRec& doc, TXMPMeta& xmp) {
  KelObj info = infoDict(doc);
  if (!isDict(info)) return;
  struct Target {
    PDDocRec& doc;
    KelObj info;
    TXMPMeta& xmp;
  } target = {doc, info, xmp};
  KelObjEnum(
      info,
      [](KelObj key, KelObj value, void* data) -> BXBool {
        auto& to = *static_cast<Target*>(data);
        String name(atomText(KelNameValue(key)));
        KelType type = KelObjGetType(value);
        if (type == KelTypeString) {
          unlessDamaged([&] {
            // Where the sides agree, the XMP keeps its finer value, such as a zone of +05:45.
            if (!infoAgrees(to.doc, to.xmp, name)) mirror(to.xmp, name, String(stringBytes(value)));
          });
        } else if (type == KelTypeName && name == "Trapped") {
          unlessDamaged(
              [&] { to.xmp.SetProperty(xmp::pdf, name, escapeXMLText(atomText(KelNameValue(value)))); });
        } else if (type != KelTypeNull && BXWarningHandlerWants(kBXWarningDocument)) {
          // Reached for values that are neither strings nor the Trapped name, for example a
          // number. They are not copied, only reported; the object number is 0 when the dictionary
          // is not an indirect object.
          BXWarningDispatch(kBXWarningDocument, informationOfNoUse, reinterpret_cast<uintptr_t>(to.doc.kel),
                            KelObjIsIndirect(to.info) ? static_cast<uintptr_t>(KelObjGetID(to.info)) : 0, 0,
                            nullptr);
        }
        return true;
      },
      &target);
}

/* Whether the information dictionary was changed after the XMP was. */
bool infoIsNewer(PDDocRec& doc, const TXMPMeta& xmp) {
  KelObj info = infoDict(doc);
  KelObj modified = isDict(info) ? KelDictGetKeyString(info, "ModDate") : KelNewNull();
  if (isNull(modified)) return false;
  // A ModDate of the wrong type raises, whereas a missing or unparsable one merely counts as not
  // newer.
  require(isString(modified), err::badMetadata);
  BXTimeRec time;
  if (!PDParseDateString(stringBytes(modified), &time)) return false;
  auto stamped = xmp.GetDate(xmp::basic, "MetadataDate");
  // Without a MetadataDate the dictionary wins; with equal seconds the XMP does. Both times are
  // reduced to UTC first, so their zones may differ.
  return !stamped || secondsOf(time) > secondsOf(fromXMP(*stamped));
}

/* ---- From XMP to the information dictionary ---- */

void putInfo(PDDocRec& doc, const String& key, std::string_view utf8) {
  // Takes plain UTF-8: callers must undo the XML escapes first, or they would end up in the
  // dictionary.
  String bytes = pdfTextFromUTF8(utf8);
  KelDictPutKeyString(PDDocGetOrCreateInfoDict(&doc), key.c_str(),
                      KelNewString(doc.kel, false, bytes.data(), checkedCast<int32_t>(bytes.size())));
}

/* One value as the information dictionary has it, in UTF-8. */
std::optional<String> infoFromXMP(const TXMPMeta& xmp, std::string_view key) {
  // Dates take the route through pdfDate so that they come out in PDF syntax rather than in that
  // of XMP.
  if (isDate(key)) {
    auto date = xmp.GetDate(xmp::pdf, key);
    return date ? std::optional(pdfDate(*date)) : std::nullopt;
  }
  auto value =
      isStandard(key) ? xmp.GetProperty(xmp::pdf, key) : xmp.GetProperty(xmp::pdfx, escapeXMLName(key));
  return value ? std::optional(unescapeXML(*value)) : std::nullopt;
}

void copyPropertyToInfo(PDDocRec& doc, const TXMPMeta& xmp, std::string_view schema, const String& name) {
  String key = unescapeXML(name);
  /* A key of the standard's that strayed among a document's own does not hide the true one. */
  if (schema == xmp::pdfx && isStandard(key) && xmp.GetProperty(xmp::pdf, key)) return;
  // With creators A and B and an Author of "A; B", copying would replace the full list by whatever
  // single value the XMP holds.
  if (schema == xmp::pdf && infoAgrees(doc, xmp, key)) return;
  if (key == "Trapped") {
    // Trapped is stored as a name, not a string. An empty value leaves the present entry alone.
    String value = unescapeXML(xmp.GetProperty(schema, name).value_or(""));
    if (!value.empty())
      KelDictPutKeyString(PDDocGetOrCreateInfoDict(&doc), "Trapped",
                          KelNewNameFromString(doc.kel, false, value.c_str()));
  } else if (isDate(key)) {
    // The text form goes first, which returns a date that never parsed to the dictionary as it
    // was.
    if (auto text = xmp.GetProperty(xmp::pdf, dateText(key))) {
      putInfo(doc, key, unescapeXML(*text));
    } else if (auto date = xmp.GetDate(schema, name)) {
      putInfo(doc, key, pdfDate(*date));
    }
  } else if (auto value = xmp.GetProperty(schema, name)) {
    String text = unescapeXML(*value);
    putInfo(doc, key, text);
    // `mirror` deletes the plain date when it stores "ModDate--Text", so the date branch above may
    // never run for ModDate. This restores the entry from its text form.
    std::string_view date = schema == xmp::pdf ? dateOfText(key) : std::string_view();
    if (!date.empty()) putInfo(doc, String(date), text);
  }
}

/* One property that cannot be copied does not keep the others from it. */
void copyXMPToInfo(PDDocRec& doc, const TXMPMeta& xmp) {
  for (std::string_view schema : {xmp::pdf, xmp::pdfx}) {
    for (const String& name : xmp.GetNames(schema)) {
      unlessDamaged([&] { copyPropertyToInfo(doc, xmp, schema, name); });
    }
  }
}

/* ---- Identifiers and the stream ---- */

void setNewID(TXMPMeta& xmp, const char* name) {
  BXUUID uuid;
  // If no identifier can be made, the property keeps its previous value.
  if (!BXUUIDGenUnique(&uuid)) return;
  char text[64] = "uuid:";
  BXUUIDToCString(text + 5, &uuid);
  xmp.SetProperty(xmp::mediaManagement, name, text);
}

/* Another object may share the stream of the file, so only one that an earlier save made is destroyed. */
void writeMetadataStream(PDDocRec& doc, const TXMPMeta& xmp, const MetadataOptions& options) {
  // Only the writable form gets padding; the read-only form is written with 0.
  String packet = xmp.Serialize(options.packet ? XMPForm::packet : XMPForm::readOnlyPacket,
                                options.packet ? (options.padding > 0 ? options.padding : usualPadding) : 0);
  KelObj attributes = KelNewDict(doc.kel, false, 3);
  // By the PDF standard a Crypt filter without parameters stands for Identity, which leaves this
  // stream unencrypted in an encrypted document.
  if (options.inClear) {
    KelObj filters = KelNewArray(doc.kel, false, 1);
    KelArrayPut(filters, 0, KelNewName(doc.kel, false, atoms::Crypt));
    KelDictPut(attributes, atoms::Filter, filters);
  }
  KelDictPut(attributes, atoms::Type, KelNewName(doc.kel, false, atoms::Metadata));
  KelDictPut(attributes, atoms::Subtype, KelNewName(doc.kel, false, atomFromText("XML")));
  IOStm source = BXMemReadStmNew(packet.data(), packet.size());
  KelObj stream = KelNewStream64(doc.kel, true, source.get(), 0, true, attributes, KelNewNull(),
                                 static_cast<int64_t>(packet.size()), false);
  // The old stream has to be fetched before the entry is replaced. On the first save `written` is
  // still null, so the file's own stream survives; on the second, the old stream equals the one
  // made by the first save and is destroyed.
  KelObj old = KelDictGet(doc.catalog, atoms::Metadata);
  KelDictPut(doc.catalog, atoms::Metadata, stream);
  KelObj written = std::exchange(metadataOf(doc).written, stream);
  if (isStream(old) && KelObjEqual(old, written)) KelObjDestroy(old);
}

void parseInto(Metadata& metadata, BXText text) {
  // Parsing comes before the assignment, so text that raises leaves the earlier XMP in place.
  metadata.xmp = std::make_unique<TXMPMeta>(utf8FromText(text));
}

}  // namespace

// Turns half hours into sign, hours and minutes: -7 gives -1, 3 and 30. An offset of 0 and one
// beyond 47 half hours both give a zone of zero with sign 0.
XMPDateTime toXMP(const BXTimeRec& time) {
  int zone = std::abs(static_cast<int>(time.gmtOffset));
  if (zone > 47) zone = 0; /* not known */
  return {time.year,
          time.month,
          time.date,
          time.hour,
          time.minute,
          time.second,
          zone == 0            ? 0
          : time.gmtOffset < 0 ? -1
                               : 1,
          zone / 2,
          zone % 2 * 30,
          time.millisecond * 1000};
}

bool PDInfoKeyIsStandard(BXAtom key) { return isStandard(atomText(key)); }
bool PDInfoKeyIsDate(BXAtom key) { return isDate(atomText(key)); }

KelObj PDDocGetOrCreateInfoDict(PDDoc doc) {
  KelObj info = infoDict(*doc);
  if (isDict(info)) return info;
  info = KelNewDict(doc->kel, true, 4);
  KelDocSetInfoDict(doc->kel, info);
  return info;
}

// The result belongs to the document and is replaced by PDDocSetXAPMetadata, so don't keep it
// across such a call. It is null when the packet does not parse, and the function raises when the
// Metadata entry is something other than a stream.
TXMPMeta* PDDocGetXMPMetaCache(PDDoc doc) {
  Metadata& metadata = metadataOf(*doc);
  if (metadata.xmp) return metadata.xmp.get();
  KelObj stream = KelDictGet(doc->catalog, atoms::Metadata);
  if (isNull(stream)) {
    metadata.xmp = std::make_unique<TXMPMeta>();
    // An error here still leaves a usable XMP object, with whatever had been copied by then.
    unlessDamaged([&] { copyInfoToXMP(*doc, *metadata.xmp); });
    return metadata.xmp.get();
  }
  require(isStream(stream), err::badMetadata);
  unlessDamaged([&] {
    metadata.xmp = std::make_unique<TXMPMeta>(readStream(stream));
    // Runs after the assignment, so an error in the comparison or the copying does not discard the
    // parsed packet.
    if (infoIsNewer(*doc, *metadata.xmp)) copyInfoToXMP(*doc, *metadata.xmp);
  });
  return metadata.xmp.get();
}

/* The same for callers that do without: null also when what stands there is no packet at all. */
static TXMPMeta* xmpIfReadable(PDDoc doc) {
  TXMPMeta* xmp = nullptr;
  unlessDamaged([&] { xmp = PDDocGetXMPMetaCache(doc); });
  return xmp;
}

void PDDocSetInfoString(PDDoc doc, const char* key, std::string_view value) {
  TXMPMeta* xmp = xmpIfReadable(doc);
  KelObj info = PDDocGetOrCreateInfoDict(doc);
  // Clearing a key that has no value on either side would only add an empty entry.
  if (value.empty()) {
    auto other = xmp ? infoFromXMP(*xmp, key) : std::nullopt;
    if (!KelDictKnownKeyString(info, key) && (!other || other->empty())) return;
  }
  KelDictPutKeyString(info, key,
                      KelNewString(doc->kel, false, value.data(), checkedCast<int32_t>(value.size())));
  // infoAgrees reads the dictionary, so the new value must already be there. Dates skip the test:
  // a new +05'30' would agree with an old +05:45 in the XMP and leave that in place.
  if (xmp && (isDate(key) || !infoAgrees(*doc, *xmp, key))) mirror(*xmp, key, value);
}

void PDDocSetXMPMetadataDate(PDDoc doc, const BXTimeRec& time) {
  // infoIsNewer measures ModDate against this stamp. If ModDate moves on without it, the
  // dictionary counts as newer at the next load.
  if (TXMPMeta* xmp = PDDocGetXMPMetaCache(doc)) xmp->SetDate(xmp::basic, "MetadataDate", toXMP(time));
}

void PDDocSyncXMPForSave(PDDoc doc, const MetadataOptions& options) {
  TXMPMeta* xmp = PDDocGetXMPMetaCache(doc);
  if (!xmp) return; /* a packet that cannot be read stays as it is */
  // DocumentID is made once and then kept, while InstanceID is replaced at each call.
  if (!xmp->GetProperty(xmp::mediaManagement, "DocumentID")) setNewID(*xmp, "DocumentID");
  setNewID(*xmp, "InstanceID");
  if (!xmp->GetProperty(xmp::basic, "Format")) xmp->SetProperty(xmp::basic, "Format", "application/pdf");
  copyXMPToInfo(*doc, *xmp);
  // The flag suppresses only the stream; the information dictionary has been brought up to date by
  // now.
  if (!(doc->creationFlags & kPDDocCreateNoMetadata)) writeMetadataStream(*doc, *xmp, options);
}

int64_t secondsOf(const BXTimeRec& time) {
  int64_t year = time.year, month = time.month;
  // Lets the year begin in March, which puts the leap day at its end: January 1970 counts as month
  // 13 of 1969.
  if (month < 3) {
    month += 12;
    --year;
  }
  // Rounds down for negative years too, where plain division would round toward zero: -1 by 4
  // gives -1.
  auto floorDiv = [](int64_t a, int64_t b) { return a / b - (a % b < 0); };
  // Counts days from 1 January 1970. That day itself gives 718685 + 492 - 19 + 4 + 306 + 1 -
  // 719469 = 0.
  int64_t days = 365 * year + floorDiv(year, 4) - floorDiv(year, 100) + floorDiv(year, 400) +
                 (153 * (month - 3) + 2) / 5 + time.date - 719469;
  int64_t halfHours = time.gmtOffset >= -47 && time.gmtOffset <= 47 ? time.gmtOffset : 0;
  // Subtracting the offset yields UTC: 12:00 with an offset of 2 half hours becomes 11:00. Offsets
  // beyond 47 either way count as 0.
  return days * 86400 + time.hour * 3600 + time.minute * 60 + time.second - halfHours * 1800;
}

String utf8FromText(BXText text) {
  Owned<char> bytes(static_cast<char*>(BXTextGetUnicodeCopy(text, kBXTextUTF8)));
  return bytes ? String(bytes.get()) : String();
}

BXText textFromUTF8(std::string_view text) {
  // Makes a new text object; callers put it in a TextHolder or hand it on as their own result.
  return BXTextFromSizedUnicode(text.data(), kBXTextUTF8, checkedCast<int32_t>(text.size()));
}

String utf8FromPDFText(std::string_view text) {
  TextHolder holder(BXTextFromSizedPDText(text.data(), checkedCast<int32_t>(text.size())));
  return utf8FromText(holder.get());
}

String pdfTextFromUTF8(std::string_view text) {
  TextHolder holder(textFromUTF8(text));
  int32_t length = 0;
  Owned<char> bytes(BXTextGetPDTextCopy(holder.get(), &length));
  // The length is passed on because UTF-16 text contains zero bytes, at which a plain C string
  // would end.
  return String(bytes.get(), static_cast<size_t>(length));
}

String readStream(KelObj stream) {
  String data;
  BXStm source = KelStreamOpenStm(stream, KelStmModeDecodedOwnData);
  char buffer[4096];
  for (int32_t count;
       (count = BXStmRead(buffer, 1, sizeof buffer, source)) > 0 && data.size() <= limits::metadataBytes;)
    data.append(buffer, static_cast<size_t>(count));
  // Closed before the size check, so that an oversized stream does not stay open when the check
  // raises. The loop reads at most one buffer past the limit.
  BXStmClose(source);
  require(data.size() <= limits::metadataBytes, err::badMetadata);
  return data;
}

}  // namespace tovk

using namespace tovk;

int32_t PDDocGetInfo(PDDoc doc, const char* key, char* buffer, int32_t size) {
  return edge([&]() -> int32_t {
    PDDocRec& it = checked(doc);
    require(key);
    PDDocReadAheadInfoDict(doc);
    KelObj info = infoDict(it);
    KelObj value = isDict(info) ? KelDictGetKeyString(info, key) : KelNewNull();
    bool has = isString(value);
    String text = has ? String(stringBytes(value)) : String();
    // `text` already holds the dictionary's value, which therefore stands if the XMP is damaged.
    unlessDamaged([&] {
      TXMPMeta* xmp = PDDocGetXMPMetaCache(doc);
      // The dictionary's string wins if it is newer or says the same as the XMP. Otherwise the XMP
      // value replaces it, unless that is missing or empty.
      if (!xmp || (has && (infoIsNewer(it, *xmp) || infoAgrees(it, *xmp, key)))) return;
      if (auto other = infoFromXMP(*xmp, key); other && !other->empty()) text = pdfTextFromUTF8(*other);
    });
    int32_t length = checkedCast<int32_t>(text.size());
    if (!buffer) return length;
    if (size <= 0) return 0;
    // One byte is kept for the zero. Callers should go by the returned count, since the value may
    // be UTF-16 with zero bytes inside.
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
    // For a document created without metadata the call does nothing and raises no error.
    if (!(it.creationFlags & kPDDocCreateNoMetadata))
      PDDocSetInfoString(doc, key, {value, static_cast<size_t>(length)});
  });
}

BXAtom PDDocGetTrapped(PDDoc doc) {
  return edge([&] {
    KelObj info = infoDict(checked(doc));
    KelObj trapped = isDict(info) ? KelDictGetKeyString(info, "Trapped") : KelNewNull();
    // Reads the dictionary alone; a Trapped that is stored as a string counts as not set.
    return isName(trapped) ? KelNameValue(trapped) : BXAtomNull;
  });
}

void PDDocSetTrapped(PDDoc doc, BXAtom trapped) {
  edge([&] {
    PDDocRec& it = checked(doc);
    TXMPMeta* xmp = xmpIfReadable(doc);
    KelDictPutKeyString(PDDocGetOrCreateInfoDict(doc), "Trapped", KelNewName(it.kel, false, trapped));
    if (xmp) xmp->SetProperty(xmp::pdf, "Trapped", escapeXMLText(atomText(trapped)));
  });
}

BXText PDDocGetXAPMetadata(PDDoc doc) {
  return edge([&] {
    checked(doc);
    TXMPMeta* xmp = xmpIfReadable(doc);
    // Serialized from the XMP in memory, so it includes changes that are not saved yet. Without a
    // readable packet the result is an empty text.
    return xmp ? textFromUTF8(xmp->Serialize(XMPForm::packet)) : BXTextNew();
  });
}

void PDDocSetXAPMetadata(PDDoc doc, BXText text) {
  edge([&] {
    PDDocRec& it = checked(doc);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    require(text);
    // Parsing comes first, so text that is not valid raises before the dictionary is dropped.
    // Dropping it removes entries that the new XMP lacks, and copyXMPToInfo then builds a fresh
    // one.
    parseInto(metadataOf(it), text);
    KelDocSetInfoDict(it.kel, KelNewNull());
    copyXMPToInfo(it, *metadataOf(it).xmp);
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
        value = xmp->GetProperty(utf8FromText(nameSpace), utf8FromText(path));
    });
    return value ? textFromUTF8(unescapeXML(*value)) : BXTextNew();
  });
}

void PDDocSetXAPMetadataProperty(PDDoc doc, BXText nameSpace, BXText prefix, BXText path, BXText value) {
  edge([&] {
    PDDocRec& it = checked(doc);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    TXMPMeta* xmp = PDDocGetXMPMetaCache(doc);
    // An unreadable packet raises here, where the getter above returns an empty text.
    require(xmp, err::notXMP);
    // The namespace needs its prefix before a property in it can be set.
    xmp->RegisterNamespace(utf8FromText(nameSpace), utf8FromText(prefix));
    xmp->SetProperty(utf8FromText(nameSpace), utf8FromText(path), escapeXMLText(utf8FromText(value)));
    copyXMPToInfo(it, *xmp);
    KelDocSetDirty(it.kel, true);
    // Listeners get the whole packet, not just the changed property. The stream in the file is
    // left to the next save.
    TextHolder all(textFromUTF8(xmp->Serialize(XMPForm::packet)));
    BXNotifyDocDidChangeMetadata(doc, all.get());
  });
}

void PDDocCalculateImplicitMetadata(PDDoc doc) {
  edge([&] {
    PDDocRec& it = checked(doc);
    TXMPMeta* xmp = PDDocGetXMPMetaCache(doc);
    if (!xmp) return;
    // Does the in-memory part of PDDocSyncXMPForSave, without touching the dictionary or the
    // stream.
    if (infoIsNewer(it, *xmp)) copyInfoToXMP(it, *xmp);
    if (!xmp->GetProperty(xmp::mediaManagement, "DocumentID")) setNewID(*xmp, "DocumentID");
    setNewID(*xmp, "InstanceID");
  });
}

namespace {

/* Each keyword of both sides once, in order of appearance. */
String mergedKeywords(PDDocRec& doc) {
  // Serves only to split strings into words; the document's own XMP is not changed.
  TXMPMeta split;
  Vector<String> merged;
  auto add = [&](std::string_view text) {
    split.SeparateArrayItems(xmp::pdf, "Keywords", text);
    for (String& word : split.GetItems(xmp::pdf, "Keywords")) {
      // Compares exactly, so "Map" and "map" both stay. Keywords "a; b" in the dictionary, "b; c"
      // in the XMP and a subject "d" merge to "a; b; c; d".
      if (std::find(merged.begin(), merged.end(), word) == merged.end()) merged.push_back(std::move(word));
    }
  };
  KelObj info = infoDict(doc);
  KelObj keywords = isDict(info) ? KelDictGetKeyString(info, "Keywords") : KelNewNull();
  if (isString(keywords)) add(utf8FromPDFText(stringBytes(keywords)));
  if (TXMPMeta* xmp = xmpIfReadable(&doc)) {
    add(unescapeXML(xmp->GetProperty(xmp::pdf, "Keywords").value_or("")));
    for (const String& subject : xmp->GetItems(xmp::dublinCore, "subject")) add(subject);
  }
  String text;
  for (const String& word : merged) text += (text.empty() ? "" : "; ") + word;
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
    // Has to be collected before the next call overwrites Keywords, one of its sources. Afterwards
    // Keywords on both sides and the subject list of the XMP hold the same words.
    String merged = mergedKeywords(it);
    PDDocSetInfoString(doc, "Keywords", pdfTextFromUTF8(merged));
    if (TXMPMeta* xmp = xmpIfReadable(doc)) xmp->SeparateArrayItems(xmp::dublinCore, "subject", merged);
  });
}

/* ---- The metadata of any dictionary ---- */

BXText KelDictGetXAPMetadata(KelObj dict) {
  return edge([&] {
    KelObj stream = KelDictGet(dict, atoms::Metadata);
    String text;
    // A missing, unreadable or oversized stream gives an empty text. The bytes are not parsed as
    // XMP.
    if (isStream(stream)) unlessDamaged([&] { text = readStream(stream); });
    return textFromUTF8(text);
  });
}

void KelDictSetXAPMetadata(KelObj dict, BXText text) {
  edge([&] {
    require(text);
    KelDoc doc = KelObjGetDoc(dict);
    // An empty text removes the entry instead of storing an empty stream, and listeners are
    // notified in both cases.
    if (BXTextIsEmpty(text)) {
      KelDictRemove(dict, atoms::Metadata);
    } else {
      String data = utf8FromText(text);
      KelObj attributes = KelNewDict(doc, false, 2);
      KelDictPut(attributes, atoms::Type, KelNewName(doc, false, atoms::Metadata));
      KelDictPut(attributes, atoms::Subtype, KelNewName(doc, false, atomFromText("XML")));
      IOStm source = BXMemReadStmNew(data.data(), data.size());
      KelDictPut(dict, atoms::Metadata,
                 KelNewStream64(doc, true, source.get(), 0, true, attributes, KelNewNull(),
                                static_cast<int64_t>(data.size()), false));
    }
    BXNotifyObjDidChangeMetadata(dict, text);
  });
}
