/* The properties of a file or folder (BXFileSysItemPropsRec) as a cabinet, with an entry for each field. */
#include <algorithm>
#include <cstring>

#include "support/files/file_system.h"
#include "support/strings.h"
#include "support/time/clock.h"

namespace tovk {
namespace {

// Selects both the C++ type used to access a field and the pair of cabinet functions that read and
// store it.
enum class Kind { flag, small, number, positive, date };

struct Field {
  const char* key;
  Kind kind;
  size_t offset; /* byte offset in BXFileSysItemPropsRec; for a date, that of its "known" flag */
};

// The key is the field's own name, so renaming a field in the record would also change the
// cabinet's entry.
#define FIELD(name, kind) {#name, Kind::kind, offsetof(BXFileSysItemPropsRec, name)}
constexpr Field fields[] = {
    FIELD(isThere, flag),
    FIELD(type, small),
    FIELD(isHidden, flag),
    FIELD(isReadOnly, flag),
    {"creationDate", Kind::date, offsetof(BXFileSysItemPropsRec, creationDateKnown)},
    {"modDate", Kind::date, offsetof(BXFileSysItemPropsRec, modDateKnown)},
    FIELD(fileSize, positive),
    FIELD(fileSizeHigh, positive),
    FIELD(folderSize, number),
    FIELD(creatorCode, positive),
    FIELD(typeCode, positive),
};
#undef FIELD

// Laid over the "known" flag and the time that follows it in the record, so its layout must match
// that pair.
struct Date {
  BXBool known;
  BXTimeRec time;
};

/* Accesses a field as type T. The record must have its full size. */
template <class T>
T& at(BXFileSysItemPropsRec& properties, const Field& field) {
  // T must be the type that belongs to the field's kind; nothing checks it. The offset counts
  // bytes, hence the detour through char.
  return *reinterpret_cast<T*>(reinterpret_cast<char*>(&properties) + field.offset);
}

// A missing key gives a zeroed date with `known` false. An entry that is present but has no string
// raises.
Date readDate(BXCab cab, const char* key) {
  Date result = {};
  if (!BXCabKnown(cab, key)) return result;
  const char* text = BXCabGetString(cab, key);
  require(text);
  const DateHolder date(BXDateNew());
  BXDateSetTimeFromString(date.get(), text, kBXDatePDF);
  result.time = BXDateGetLocalTime(date.get());
  result.known = true;
  return result;
}

void putDate(BXCab cab, const char* key, const Date& value) {
  // An unknown date leaves no entry at all, which keeps it distinct from a real one.
  if (!value.known) return;
  const DateHolder date(BXDateNew());
  BXDateSetTimeFromRec(date.get(), &value.time);
  BXCabPutString(cab, key, BXDateGetTimeString(date.get(), kBXDatePDF));
}

// Missing entries get defaults: false for flags, -1 for the small kind, which marks an unknown
// type, and 0 for numbers.
void read(BXFileSysItemPropsRec& to, const Field& field, BXCab cab) {
  switch (field.kind) {
    case Kind::flag: at<BXBool>(to, field) = BXCabGetBool(cab, field.key, false); break;
    case Kind::small: at<int16_t>(to, field) = static_cast<int16_t>(BXCabGetInt(cab, field.key, -1)); break;
    case Kind::number: at<int32_t>(to, field) = BXCabGetInt(cab, field.key, 0); break;
    case Kind::positive: at<uint32_t>(to, field) = BXCabGetUns(cab, field.key, 0); break;
    case Kind::date: at<Date>(to, field) = readDate(cab, field.key); break;
  }
}

void put(BXCab cab, const Field& field, BXFileSysItemPropsRec& from) {
  switch (field.kind) {
    case Kind::flag: BXCabPutBool(cab, field.key, at<BXBool>(from, field)); break;
    case Kind::small: BXCabPutInt(cab, field.key, at<int16_t>(from, field)); break;
    case Kind::number: BXCabPutInt(cab, field.key, at<int32_t>(from, field)); break;
    case Kind::positive: BXCabPutUns(cab, field.key, at<uint32_t>(from, field)); break;
    case Kind::date: putDate(cab, field.key, at<Date>(from, field)); break;
  }
}

// Collects copies of the keys, because the caller removes and adds entries while it goes through
// them.
Vector<String> keysOf(BXCab cab) {
  Vector<String> keys;
  auto add = [](BXCab, const char* key, int16_t, void* clientData) -> BXBool {
    static_cast<Vector<String>*>(clientData)->push_back(key);
    return true;
  };
  BXConstCabEnum(cab, add, &keys);
  return keys;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXErrorCode BXFileSysConvertCabToItemProps(BXFileSysItemPropsRec* properties, BXCab cab) {
  if (!isUsable(properties)) return err::badParameter;
  // Fields are read into a full-size record, since `at` may reach any of them. It carries the
  // caller's `size`, so copying back leaves that unchanged.
  BXFileSysItemPropsRec all = {.size = properties->size};
  BXErrorCode code = attempt([&] {
    requireStarted();
    for (const Field& field : fields) read(all, field, cab);
  });
  // Done after a failure too. If modDate raises, the fields before it in the table are delivered
  // and the later ones are zero.
  memcpy(properties, &all, properties->size);
  return code;
}

BXErrorCode BXFileSysConvertItemPropsToCab(BXCab cab, const BXFileSysItemPropsRec* properties) {
  if (!isUsable(properties)) return err::badParameter;
  return attempt([&] {
    requireStarted();
    // Fields beyond the end of a shorter record stay zero here and are stored as 0 or false.
    BXFileSysItemPropsRec all = {};
    memcpy(&all, properties, properties->size);
    // An empty cabinet receives the whole table, except for unknown dates.
    if (BXCabNumEntries(cab) == 0) {
      for (const Field& field : fields) put(cab, field, all);
      return;
    }
    /* If the cabinet has entries, their keys select the fields to store. */
    for (const String& key : keysOf(cab)) {
      // Removed before the lookup, so no old value survives. A cabinet with the keys fileSize and
      // foo ends up with just fileSize, and an unknown date disappears as well.
      BXCabRemove(cab, key.c_str());
      auto field =
          std::find_if(std::begin(fields), std::end(fields), [&](const Field& f) { return key == f.key; });
      if (field != std::end(fields)) put(cab, *field, all);
    }
  });
}

// Prefers the file system's own procedure and otherwise builds the cabinet from the plain
// properties.
BXErrorCode BXFileSysGetItemPropsAsCab(BXFileSys fileSys, BXPathName path, BXCab cab) {
  return edge([&]() -> BXErrorCode {
    if (auto getAsCab = procedureOf(orDefault(fileSys), &BXFileSysRec::getItemPropsAsCab))
      return getAsCab(path, cab);
    BXFileSysItemPropsRec properties = {.size = sizeof properties};
    BXErrorCode code = BXFileSysGetItemProps(fileSys, path, &properties);
    // A missing item is still described, by the cleared record with whatever the file system
    // filled in, instead of failing the call.
    if (code && code != err::fileNotFound) return code;
    return BXFileSysConvertItemPropsToCab(cab, &properties);
  });
}
