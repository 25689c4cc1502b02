/* The layout of a KelObj, and how its object is found.
 *
 * The first four bytes of a value are its type, whether it is indirect, and its generation. The last four
 * are, for a direct number, boolean or name, the value; otherwise the id word: the document's slot in bits
 * 24-31, bit 23 set for an indirect object, and in bits 0-22 the object's number (or, for a direct object,
 * its index in the document's table of direct objects). A long name - one that was no atom at start-up -
 * holds its index in the document's list of names instead, and needs no entry of its own.
 *
 * Everything that reads an object goes through KelObjResolve, which loads it on first use. */
#pragma once

#include <bit>
#include <cstdint>

#include "objects/error_codes.h"
#include "support/errors.h"
#include "tovk/kel.h"

namespace tovk {

enum KelInternalType : uint8_t {
  kelNull,
  kelInteger,
  kelReal,
  kelBoolean,
  kelName,
  kelString,
  kelDict,
  kelArray,
  kelStream,
  kelInteger64, /* an integer beyond 32 bits, which is stored in a table entry */
  kelLongName = 11,
  kelDictOrStream = 14, /* only as the `expected` argument of KelObjResolve */
  kelAny = 15,          /* as `expected`: any type; as an object's type: not loaded yet */
  kelReference = 15     /* "5 0 R"; only in parsed values (syntax/parsed_value.h) */
};

struct KelObjEntry;

inline constexpr uint32_t kelIndirectBit = 0x800000;
inline constexpr uint32_t kelNumberMask = 0x7FFFFF;
/* The highest generation: that of object 0, and of numbers that must not be used again. */
inline constexpr uint16_t kelLastGeneration = 0xFFFF;

inline constexpr KelObj kelNullObj = {};

inline bool KelObjIsNullValue(KelObj obj) { return std::bit_cast<uint64_t>(obj) == 0; }
inline bool KelObjIsDirectScalar(KelObj obj) { return !obj.indirect && obj.type <= kelName; }
/* A direct string, dictionary, array or 64-bit integer: it has an entry, and belongs to one container. */
inline bool KelObjIsDirectTableHeld(KelObj obj) {
  return !obj.indirect && obj.type > kelName && obj.type != kelLongName;
}
/* The number of an indirect object in its document's table. */
inline uint32_t numberOf(KelObj reference) { return reference.value & kelNumberMask; }

inline bool KelObjHasEntry(KelObj obj) { return obj.indirect || KelObjIsDirectTableHeld(obj); }
inline bool sameBits(KelObj a, KelObj b) { return std::bit_cast<uint64_t>(a) == std::bit_cast<uint64_t>(b); }

/* Identifies an indirect object, as a key for sets and maps. Leaves out the `type` field, which differs
 * between references made before and after the object was loaded. */
inline uint64_t KelObjIdentity(KelObj obj) { return uint64_t{obj.generation} << 32 | obj.value; }

inline uint32_t KelMakeIDWord(uint32_t slot, uint32_t number, bool indirect) {
  return slot << 24 | (indirect ? kelIndirectBit : 0) | number;
}

constexpr KelType publicType(KelInternalType type) {
  return type == kelInteger64 ? KelTypeInteger : type == kelLongName ? KelTypeName : KelType(type);
}

/* A resolved object. `entry` is null for an object that the KelObj holds itself, and for a dangling
 * reference (whose type is null). */
struct KelObjView {
  KelInternalType type;
  KelObj obj;
  KelDoc doc;
  KelObjEntry* entry;
};

/* The document in the slot that an id word names; null when that document is closed. */
KelDoc KelDocFromIndex(uint32_t idWord);

/* Finds and loads an object. Raises unless its public type is `expected`, which may also be kelAny or
 * kelDictOrStream. Without `load`, the object is only loaded when its type is not known yet. */
KelObjView KelObjResolve(KelObj obj, KelInternalType expected, bool load = true);
[[noreturn]] void KelRaiseWrongType(KelInternalType expected);

/* Like KelObjGetType, but tells kelInteger64 and kelLongName apart from kelInteger and kelName. */
KelInternalType KelObjGetInternalType(KelObj obj);
/* Like KelObjGetType, but quicker, for the library's own code. */
inline KelType typeOf(KelObj obj) {
  return publicType(KelObjIsDirectScalar(obj) ? KelInternalType(obj.type) : KelObjGetInternalType(obj));
}
inline bool KelObjIsNull(KelObj obj) { return typeOf(obj) == KelTypeNull; }

/* Compares the bits of two KelObj values, without loading anything: a strict order for sets and maps. */
int KelObjCompareValues(const KelObj* a, const KelObj* b);
struct KelObjLess {
  bool operator()(KelObj a, KelObj b) const {
    return std::rotl(std::bit_cast<uint64_t>(a), 32) < std::rotl(std::bit_cast<uint64_t>(b), 32);
  }
};

/* C linkage: plug-ins call these through an HFT. */
extern "C" {
/* The hash and compare procedures for BXHashTableNew with objects as keys. */
uint32_t KelObjHashModulo(const void* obj, uint32_t keySize, uint32_t buckets);
int32_t KelObjHashEqual(const void* a, const void* b, uint32_t keySize);

int32_t KelDocGetNumObjects(KelDoc doc); /* one more than the highest object number */
}

}  // namespace tovk
