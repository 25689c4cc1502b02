/* Enumerating, copying, comparing and combining whole cabinets. */
#include <cstring>

#include "support/cabinets/value.h"
#include "support/checked.h"
#include "support/errors.h"
#include "support/strings.h"

namespace tovk {
namespace {

/* Calls `visit(key, value)` for each entry until it returns false. `visit` may change the cabinet: entries
 * added meanwhile are not visited, nor are removed ones. */
template <class Visit>
void forEachEntry(BXCab cabinet, Visit visit) {
  require(cabinet != nullptr);
  Vector<String> keys;
  keys.reserve(cabinet->entries.size());
  for (const auto& entry : cabinet->entries) keys.push_back(entry.first);
  for (const String& key : keys) {
    BXCabEntry* value = findValue(cabinet, key.c_str());
    if (value && !visit(key.c_str(), *value)) return;
  }
}

void copyInto(BXCab destination, const char* key, const BXCabEntry& value) {
  putValue(destination, key, copyValue(value));
}

bool isInside(BXCab inner, BXCab outer) {
  for (BXCab parent = inner->parent; parent; parent = parent->parent)
    if (parent == outer) return true;
  return false;
}

bool mungeRemoves(int32_t mode, BXCab destination, BXCab source, const char* key) {
  switch (mode) {
    case kBXCabRemoveKnown: return true;
    case kBXCabRemoveEqual: return BXCabValueEqual(destination, key, source, key);
    case kBXCabRemoveDifferent: return !BXCabValueEqual(destination, key, source, key);
    case kBXCabRemoveNull: return BXCabGetType(source, key) == kBXCabNull;
    default: return false;
  }
}

bool mungeCopies(int32_t mode, bool known) {
  return mode == kBXCabCopyAll || (mode == kBXCabCopyKnown && known) || (mode == kBXCabCopyUnknown && !known);
}

BXCabEntry valueOf(const BXCabEntryRec& entry) {
  const char* bytes = static_cast<const char*>(entry.pointer);
  switch (entry.type) {
    case kBXCabBool: return makeValue<kBXCabBool>((entry.value & 0xFFFF) != 0);
    case kBXCabInt: return makeValue<kBXCabInt>(entry.value);
    case kBXCabAtom: return makeValue<kBXCabAtom>(static_cast<BXAtom>(entry.value));
    case kBXCabDouble: return makeValue<kBXCabDouble>(entry.number);
    case kBXCabString:
      return makeValue<kBXCabString>(BXstrdupOrRaise(bytes ? bytes : ""),
                                     checkedCast<int32_t>(BXstrlen(bytes)));
    case kBXCabText: return makeValue<kBXCabText>(BXTextFromScriptText(bytes, entry.value));
    case kBXCabBinary: {
      require(entry.value >= 0 && (bytes || entry.value == 0));
      size_t length = static_cast<size_t>(entry.value);
      BXCabEntry binary = makeValue<kBXCabBinary>(BXmallocOrRaise(length + 1), entry.value);
      if (length) std::memcpy(std::get<kBXCabBinary>(binary).data.get(), bytes, length);
      return binary;
    }
    case kBXCabNull: return makeValue<kBXCabNull>();
    case kBXCabUns: return makeValue<kBXCabUns>(static_cast<uint32_t>(saturate<int64_t>(entry.number)));
    case kBXCabInt64: return makeValue<kBXCabInt64>(saturate<int64_t>(entry.number));
    case kBXCabUns64: return makeValue<kBXCabUns64>(saturate<uint64_t>(entry.number));
    default: BXRaise(err::badParameter);
  }
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void BXCabEnum(BXCab cabinet, BXCabEnumProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    forEachEntry(cabinet, [&](const char* key, const BXCabEntry& value) {
      return procedure(cabinet, key, typeOf(value), clientData) != 0;
    });
  });
}

void BXConstCabEnum(BXCab cabinet, BXCabEnumProc procedure, void* clientData) {
  BXCabEnum(cabinet, procedure, clientData);
}

void BXCabCopy(BXCab source, BXCab destination) { BXCabMunge(destination, source, kBXCabCopyAll); }

BXCab BXCabDup(BXCab cabinet) {
  return edge([&] {
    CabHolder copy(BXCabNew());
    BXCabCopy(cabinet, copy.get());
    return copy.release();
  });
}

BXBool BXCabEqual(BXCab a, BXCab b) {
  return edge([&]() -> BXBool {
    require(a && b);
    if (a == b) return true;
    if (a->entries.size() != b->entries.size()) return false;
    /* Entries are sorted by key, so they can be compared pairwise. */
    for (auto inA = a->entries.begin(), inB = b->entries.begin(); inA != a->entries.end(); ++inA, ++inB)
      if (inA->first != inB->first || !valuesEqual(inA->second, inB->second)) return false;
    return true;
  });
}

BXBool BXCabValueEqual(BXCab a, const char* keyA, BXCab b, const char* keyB) {
  return edge([&]() -> BXBool {
    const BXCabEntry *valueA = findValue(a, keyA), *valueB = findValue(b, keyB);
    return valueA && valueB && valuesEqual(*valueA, *valueB);
  });
}

void BXCabMunge(BXCab destination, BXCab source, int32_t mode) {
  edge([&] {
    require(destination && source);
    /* Changing `destination` may destroy a cabinet inside it, so such a source is copied first. */
    const CabHolder copy(isInside(source, destination) ? BXCabDup(source) : nullptr);
    if (copy) source = copy.get();
    if (mode == kBXCabRemoveUnknown) {
      forEachEntry(destination, [&](const char* key, const BXCabEntry&) {
        if (!BXCabKnown(source, key)) BXCabRemove(destination, key);
        return true;
      });
      return;
    }
    forEachEntry(source, [&](const char* key, const BXCabEntry& value) {
      if (mungeCopies(mode, BXCabKnown(destination, key)))
        copyInto(destination, key, value);
      else if (mungeRemoves(mode, destination, source, key))
        BXCabRemove(destination, key);
      return true;
    });
  });
}

void BXCabDestroyEmpties(BXCab cabinet, BXBool recursive) {
  edge([&] {
    forEachEntry(cabinet, [&](const char* key, const BXCabEntry& value) {
      const CabHolder* inner = std::get_if<kBXCabCabinet>(&value);
      if (!inner) return true;
      if (recursive) BXCabDestroyEmpties(inner->get(), recursive);
      if ((*inner)->entries.empty()) BXCabRemove(cabinet, key);
      return true;
    });
  });
}

BXCab BXCabFromEntryList(const BXCabEntryRec* entries) {
  return edge([&] {
    CabHolder cabinet(BXCabNew());
    for (; entries && entries->key; ++entries) putValue(cabinet.get(), entries->key, valueOf(*entries));
    return cabinet.release();
  });
}
