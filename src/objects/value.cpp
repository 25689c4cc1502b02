/*
 * Creates, resolves, compares and hashes object values. KelObjResolve answers for a direct number,
 * boolean or common name from the KelObj itself; for other objects it tries loadedEntry and then
 * find, which may load the object, and checks the type last. The value readers wrap this in edge
 * and take the value from the entry or, without one, from the KelObj's own bits. New scalars
 * follow the same split between own bits and entry.
 */
#include "objects/value.h"

#include <cmath>
#include <cstring>

#include "objects/document.h"
#include "support/numbers.h"

namespace tovk {

// The top byte picks the slot: 0x02800005 is slot 2, indirect, number 5.
KelDoc KelDocFromIndex(uint32_t idWord) { return kelState().slots[idWord >> 24]; }

void KelRaiseWrongType(KelInternalType expected) {
  switch (expected) {
    case kelNull: BXRaise(err::expectedNull);
    case kelBoolean: BXRaise(err::expectedBoolean);
    case kelName: BXRaise(err::expectedName);
    case kelString: BXRaise(err::expectedString);
    case kelDict:
    case kelDictOrStream: BXRaise(err::expectedDict);
    case kelArray: BXRaise(err::expectedArray);
    case kelStream: BXRaise(err::expectedStream);
    // toNumber passes kelInteger, which lands here, so the error asks for a number and not for an
    // integer.
    default: BXRaise(err::expectedNumber);
  }
}

namespace {

// The internal type is compared first, then the public one, so a kelInteger64 meets an expected
// kelInteger and a kelLongName an expected kelName. kelDictOrStream matches no object's own type
// and needs its own test.
bool isExpected(KelInternalType type, KelInternalType expected) {
  if (type == expected || expected == kelAny) return true;
  KelType known = publicType(type);
  if (expected == kelDictOrStream) return known == KelTypeDict || known == KelTypeStream;
  return known == KelType(expected);
}

// Returns null, without raising, for a number past the table, an empty block, an unloaded entry or
// another generation; the callers then turn to find. The number splits in two: blockOf picks the
// block and indexInBlock the place in it.
template <class Entry>
KelObjEntry* loadedEntry(KelObjTable<Entry>& table, KelObj obj) {
  const uint32_t number = numberOf(obj);
  if (number >= table.size) return nullptr;
  KelObjBlock<Entry>& block = table.blocks[table.blockOf(number)];
  if (block.entries.empty()) return nullptr;
  KelObjEntry& entry = block.entries[table.indexInBlock(number)];
  if (!entry.isLoaded() || entry.generation != obj.generation) return nullptr;
  KelNoteUse(block);
  return &entry;
}

/* Returns the entry of an object that is in memory, and null for any other. Nearly every access to an object
 * ends here, so this calls nothing. */
KelObjEntry* loadedEntry(KelObj obj) {
  KelDoc doc = KelObjHasEntry(obj) ? kelState().slots[obj.value >> 24] : nullptr;
  if (!doc) return nullptr;
  return obj.indirect ? loadedEntry(doc->indirect, obj) : loadedEntry(doc->direct, obj);
}

/* Finds and loads the objects that loadedEntry does not return. */
[[gnu::noinline]] KelObjView find(KelObj obj, bool load) {
  KelDoc doc = KelDocFromIndex(obj.value);
  require(doc, err::objectRefuses);
  // Long names end here: they are not direct scalars, yet have no entry, so their own type and the
  // document are the whole answer.
  if (!KelObjHasEntry(obj)) return {KelInternalType(obj.type), obj, doc, nullptr};
  KelObjEntry* entry = KelDocFindEntry(doc, obj);
  if (!entry) return {kelNull, obj, doc, nullptr};
  // Without `load`, a known type is enough and the entry may stay unloaded, so callers passing
  // false must use only the type.
  if (!entry->isLoaded() && (load || entry->type == kelAny)) KelObjEntryLoad(entry);
  obj.generation = entry->generation; /* loading may have corrected it */
  return {entry->type, obj, doc, entry};
}

struct Number {
  bool isReal;
  int64_t integer;
  float real;
};

Number toNumber(KelObj obj) {
  KelObjView view = KelObjResolve(obj, kelAny);
  switch (view.type) {
    // The cast restores the sign: a direct -1 is held as 0xFFFFFFFF.
    case kelInteger: return {false, view.entry ? view.entry->integer : static_cast<int32_t>(obj.value), 0};
    case kelReal: return {true, 0, view.entry ? view.entry->real : std::bit_cast<float>(obj.value)};
    case kelInteger64: return {false, view.entry->integer64, 0};
    default: KelRaiseWrongType(kelInteger);
  }
}

/* Makes a number or boolean from its 32 bits. A direct one is held in the KelObj itself; an indirect one
 * gets a table entry. */
KelObj newScalar(KelDoc doc, bool indirect, KelInternalType type, uint32_t bits) {
  if (!indirect) return {type, 0, 0, bits};
  require(doc);
  KelObjEntry* entry = KelDocNewEntry(doc, true);
  entry->type = type;
  // The bits are stored through `boolean` whatever the type, and toNumber reads them as `integer`
  // or `real`, so these fields must share their storage.
  entry->boolean = bits;
  entry->state = kelLoaded;
  entry->flags |= kelEntryModified;
  return KelObjFromEntry(entry);
}

/* An atom created after start-up is compared as kelLongName, because documents store such names with that
 * type. */
KelInternalType comparedType(KelObj obj) {
  KelInternalType type = KelObjGetInternalType(obj);
  bool uncommon = type == kelName && !obj.indirect && obj.value > kelState().inlineNames;
  return uncommon ? kelLongName : type;
}

template <class T>
int order(T a, T b) {
  return a < b ? -1 : a > b;
}

// Orders by internal type first, then by content. Long names and 64-bit integers need their
// values, because equal ones may sit at different indexes. The rest are ordered by raw bits, which
// is no numeric order: a direct -1 (0xFFFFFFFF) comes after 1.
int compare(KelObj a, KelObj b) {
  if (sameBits(a, b)) return 0;
  KelInternalType type = comparedType(a);
  if (int before = order(type, comparedType(b))) return before;
  if (type == kelNull) return 0;
  if (type == kelLongName) return order(KelNameGetString(a).compare(KelNameGetString(b)), 0);
  if (type == kelInteger64) return order(KelInteger64Value(a), KelInteger64Value(b));
  // Both types are known to match here, and the field itself may be outdated in a reference, so it
  // must not count.
  a.type = b.type = 0;
  return order(std::bit_cast<uint64_t>(a), std::bit_cast<uint64_t>(b));
}

}  // namespace

KelObjView KelObjResolve(KelObj obj, KelInternalType expected, bool load) {
  KelObjView view = {KelInternalType(obj.type), obj, nullptr, nullptr};
  if (!KelObjIsDirectScalar(obj)) {
    KelObjEntry* entry = loadedEntry(obj);
    view = entry ? KelObjView{entry->type, obj, entry->doc(), entry} : find(obj, load);
  }
  if (!isExpected(view.type, expected)) KelRaiseWrongType(expected);
  return view;
}

KelInternalType KelObjGetInternalType(KelObj obj) {
  if (KelObjIsDirectScalar(obj)) return KelInternalType(obj.type);
  const KelObjEntry* entry = loadedEntry(obj);
  return entry ? entry->type : find(obj, false).type;
}

// The result is 0 only for identical bits, when neither value is less. Two different references to
// null objects thus differ here, but not in KelObjCmp.
int KelObjCompareValues(const KelObj* a, const KelObj* b) {
  return KelObjLess()(*a, *b) ? -1 : KelObjLess()(*b, *a);
}

uint32_t KelObjHashModulo(const void* obj, uint32_t, uint32_t buckets) {
  return edge([&] {
    require(obj && buckets > 0);
    return KelObjHash(*static_cast<const KelObj*>(obj)) % buckets;
  });
}

int32_t KelObjHashEqual(const void* a, const void* b, uint32_t) {
  return edge([&] {
    require(a && b);
    const KelObj &x = *static_cast<const KelObj*>(a), &y = *static_cast<const KelObj*>(b);
    // Equal hashes are required besides equal values, so keys that match here also share a bucket
    // in KelObjHashModulo.
    return KelObjHash(x) == KelObjHash(y) && KelObjEqual(x, y);
  });
}

int32_t KelDocGetNumObjects(KelDoc doc) {
  return edge([&] { return static_cast<int32_t>(required(doc).indirect.size); });
}

}  // namespace tovk

using namespace tovk;

KelObj KelNewNull() { return kelNullObj; }

KelObj KelNewInteger(KelDoc doc, BXBool indirect, int32_t value) {
  return edge([&] { return newScalar(doc, indirect, kelInteger, static_cast<uint32_t>(value)); });
}

KelObj KelNewInteger64(KelDoc doc, BXBool indirect, int64_t value) {
  // Values that fit take the 32-bit form, so one value made here never has two internal types,
  // which compare relies on. 2147483647 goes this way; 2147483648 gets an entry, and needs a
  // document even when direct.
  if (std::in_range<int32_t>(value)) return KelNewInteger(doc, indirect, static_cast<int32_t>(value));
  return edge([&] {
    require(doc);
    KelObjEntry* entry = KelDocNewEntry(doc, indirect);
    entry->type = kelInteger64;
    entry->integer64 = value;
    entry->state = kelLoaded;
    entry->flags |= kelEntryModified;
    return KelObjFromEntry(entry);
  });
}

KelObj KelNewBoolean(KelDoc doc, BXBool indirect, BXBool value) {
  return edge([&] { return newScalar(doc, indirect, kelBoolean, value); });
}

KelObj KelNewFloat(KelDoc doc, BXBool indirect, float value) {
  return edge([&] {
    require(std::isfinite(value), err::outOfRange); /* no file could hold it */
    return newScalar(doc, indirect, kelReal, std::bit_cast<uint32_t>(value));
  });
}

KelObj KelNewFixed(KelDoc doc, BXBool indirect, BXFixed value) {
  // A BXFixed counts in 1/65536, so 98304 gives 1.5. The cast to float may round.
  return KelNewFloat(doc, indirect, static_cast<float>(value / 65536.0));
}

KelType KelObjGetType(KelObj obj) {
  return edge([&] { return publicType(KelObjGetInternalType(obj)); });
}

BXBool KelObjIsIndirect(KelObj obj) { return obj.indirect != 0; }

int32_t KelObjGetID(KelObj obj) {
  return edge([&] {
    // The low bits of a direct object are a plain value or an index, not an object number, so it
    // is refused.
    require(obj.indirect, err::objectRefuses);
    return static_cast<int32_t>(obj.value & kelNumberMask);
  });
}

uint16_t KelObjGetGeneration(KelObj obj) {
  return edge([&] {
    require(obj.indirect, err::objectRefuses);
    return obj.generation;
  });
}

KelDoc KelObjGetDoc(KelObj obj) {
  return edge([&] {
    // The value word of a direct scalar holds no slot, so its top byte would name an arbitrary
    // document.
    require(!KelObjIsDirectScalar(obj), err::objectRefuses);
    return KelDocFromIndex(obj.value);
  });
}

KelObj KelDocGetObjByID(KelDoc doc, int32_t number) {
  return edge([&] {
    require(doc);
    if (number < 0 || static_cast<uint32_t>(number) >= doc->indirect.size) return kelNullObj;
    KelObjEntry* entry = KelDocGetLoadedEntry(doc, static_cast<uint32_t>(number));
    if (entry->generation > 0) KelObjCheckGeneration(doc, entry);
    return entry->state == kelFree ? kelNullObj : KelObjFromEntry(entry);
  });
}

uint32_t KelObjHash(KelObj obj) {
  return edge([&]() -> uint32_t {
    // The id word serves as hash without loading the object. The generation is left out, which
    // costs at most a collision.
    if (obj.indirect) return obj.value ^ 0x100000;
    /* Equal values of these two types may have different entries. */
    switch (comparedType(obj)) {
      case kelLongName: return static_cast<uint32_t>(std::hash<std::string_view>()(KelNameGetString(obj)));
      case kelInteger64: return static_cast<uint32_t>(std::hash<int64_t>()(KelInteger64Value(obj)));
      default: return obj.value;
    }
  });
}

int32_t KelObjCmp(KelObj a, KelObj b) {
  return edge([&] { return compare(a, b); });
}

BXBool KelObjEqual(KelObj a, KelObj b) { return KelObjCmp(a, b) == 0; }

BXBool KelBooleanValue(KelObj obj) {
  return edge([&] {
    KelObjView view = KelObjResolve(obj, kelBoolean);
    return (view.entry ? view.entry->boolean : obj.value) != 0;
  });
}

int32_t KelIntegerValue(KelObj obj) {
  return edge([&] {
    Number number = toNumber(obj);
    return number.isReal ? BXDoubleToInt32Rounded(number.real) : checkedCast<int32_t>(number.integer);
  });
}

int64_t KelInteger64Value(KelObj obj) {
  return edge([&] {
    Number number = toNumber(obj);
    return number.isReal ? BXDoubleToInt64Rounded(number.real) : number.integer;
  });
}

BXFixed KelFixedValue(KelObj obj) {
  return edge([&] {
    Number number = toNumber(obj);
    return number.isReal ? BXFloatToFixedChecked(number.real) : BXCheckedInt64ToFixed(number.integer);
  });
}

float KelFloatValue(KelObj obj) {
  return edge([&] {
    Number number = toNumber(obj);
    // A float has 24 significant bits, so 16777217 comes back as 16777216.
    return number.isReal ? number.real : static_cast<float>(number.integer);
  });
}

BXBool KelNumberIsWithinBXFixedRange(KelObj obj) {
  return edge([&]() -> BXBool {
    Number number = toNumber(obj);
    if (number.isReal) return number.real >= -32768 && number.real <= 32768;
    return std::in_range<int16_t>(number.integer);
  });
}

BXBool KelNumberIsWithinBXInt32Range(KelObj obj) {
  return edge([&]() -> BXBool {
    Number number = toNumber(obj);
    // The limits are doubles because a float cannot hold 2147483647: it would round up to
    // 2147483648, and that value would pass. The largest float that passes is 2147483520.
    if (number.isReal) return number.real >= -2147483648.0 && number.real <= 2147483647.0;
    return std::in_range<int32_t>(number.integer);
  });
}
