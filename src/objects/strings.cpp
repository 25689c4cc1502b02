/*
 * Creates string objects, hands out their bytes and moves their values to and from a stream. New
 * strings come from a caller's bytes or from the parser, which has them decrypted first. The three
 * functions that return a value all go through KelStringValueAsView, which also notes the string
 * as recently used. They differ in who owns the memory: the record, a new block or the caller's
 * buffer.
 */
#include "objects/strings.h"

#include <cstring>

#include "objects/document.h"
#include "objects/syntax/parsed_value.h"

namespace tovk {

// Writes a four-byte length and then the bytes, so "abc" takes 7 bytes. restore() must read the
// same layout, and raises an error if either part is cut short.
void KelStringRec::save(BXStmRec& target) const {
  auto length = static_cast<uint32_t>(text.size());
  target.Write(&length, sizeof length);
  target.Write(text.data(), length);
}

void KelStringRec::restore(BXStmRec& source) {
  uint32_t length;
  require(source.Read(&length, sizeof length) == sizeof length, err::memoryManager);
  text.resize(length);
  require(source.Read(text.data(), length) == length, err::memoryManager);
}

// The view points into the record and lasts only as long as its text is unchanged. The ids of the
// strings read last are kept in a ring, where each call overwrites the oldest slot.
std::string_view KelStringValueAsView(KelObj obj) {
  KelObjEntry* entry = KelObjResolve(obj, kelString).entry;
  KelState& state = kelState();
  state.recentStrings[state.recentString++ % state.recentStrings.size()] = entry->id;
  return static_cast<KelStringRec*>(entry->record)->text;
}

KelObj KelStringFromParsed(KelDoc doc, ObjValue value, KelObjEntry* target) {
  auto record = std::make_unique<KelStringRec>();
  record->text = KelDocDecryptString(doc, value.text());
  // The entry to fill is the one returned here, which need not be the one passed in.
  target = KelObjEntryForParsedValue(doc, target);
  KelObjEntrySetValueRec(target, std::move(record), kelString);
  return KelObjFromEntry(target);
}

}  // namespace tovk

using namespace tovk;

KelObj KelNewString(KelDoc doc, BXBool indirect, const char* bytes, int32_t length) {
  return edge([&] {
    require(length >= 0, err::outOfRange);
    // Null is accepted for an empty string only.
    require(bytes || length == 0);
    std::string_view text(bytes, static_cast<size_t>(length));
    return KelNewTableHeld(doc, indirect, std::make_unique<KelStringRec>(text), kelString);
  });
}

const char* KelStringValue(KelObj obj, int32_t* length) {
  return edge([&] {
    std::string_view text = KelStringValueAsView(obj);
    if (length) *length = static_cast<int32_t>(text.size());
    return text.data();
  });
}

char* KelCopyStringValue(KelObj obj, int32_t* length) {
  return edge([&] {
    std::string_view text = KelStringValueAsView(obj);
    // The block is zeroed and three bytes longer than the text, so "abc" gets 6 bytes. Even after
    // an odd length, text read in 16-bit units therefore ends in a whole zero unit.
    auto* copy = static_cast<char*>(BXcallocOrRaise(text.size() + 3, 1));
    std::memcpy(copy, text.data(), text.size());
    if (length) *length = static_cast<int32_t>(text.size());
    return copy;
  });
}

// Copies at most `size` bytes and adds no terminator. `length` receives the full length, so a
// value above `size` tells of truncation: "abc" with size 2 gives "ab" and 3. A null buffer just
// asks for the length.
char* KelStringValueSafe(KelObj obj, char* buffer, int32_t size, int32_t* length) {
  return edge([&] {
    require(size >= 0 && length);
    std::string_view text = KelStringValueAsView(obj);
    if (buffer) {
      constexpr int filler = 0x88; /* marks the bytes behind the string as not being part of it */
      std::memset(buffer, filler, static_cast<size_t>(size));
      text.copy(buffer, static_cast<size_t>(size));
    }
    *length = static_cast<int32_t>(text.size());
    return buffer;
  });
}

// The flag belongs to the entry, not the record, so the string's bytes stay the same and save()
// does not write it.
BXBool KelStringSetHexFlag(KelObj obj, BXBool hex) {
  return edge([&] {
    KelObjEntry* entry = KelObjResolve(obj, kelString).entry;
    if (hex)
      entry->flags |= kelEntryHexString;
    else
      entry->flags &= ~kelEntryHexString;
    return hex;
  });
}

BXBool KelStringGetHexFlag(KelObj obj) {
  return edge(
      [&]() -> BXBool { return (KelObjResolve(obj, kelString).entry->flags & kelEntryHexString) != 0; });
}
