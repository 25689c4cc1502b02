/*
 * Turns name objects into keys of a document and back. nameOf splits an object into a key and the
 * document it belongs to, KelNames finds or adds the text there, and KelNameFromKey or
 * KelNewNameFromStringAtom wraps a key in an object again. KelHashCommonNames has to run first,
 * because `inlineNames` decides which atoms may serve as keys. A list key has a meaning only in
 * its own document, so a name that crosses to another goes by its text.
 */
#include "objects/names.h"

#include <cstring>

#include "objects/document.h"
#include "support/atoms.h"

namespace tovk {
namespace {

constexpr KelKey localBit = 0x80000000;

/* The hash that defines the order in which dictionary keys are enumerated. Only the last seven characters
 * affect it, so it is too weak for look-ups. */
uint32_t orderHash(std::string_view text) {
  if (text.empty()) return 0;
  auto first = static_cast<uint8_t>(text[0]);
  uint32_t hash = first > 32 ? first - 32 : 0;
  // For example, "AB" gives 65 - 32 = 33, then 33 * 32 + 66 = 1122.
  for (char c : text.substr(1)) hash = hash * 32 + static_cast<uint8_t>(c);
  return hash;
}

/* A name object: its key, and the document that the key belongs to (null for an atom). */
struct Name {
  KelDoc doc;
  KelKey key;
};

// A direct kelName comes back with a null document, and its atom may be one made after start-up,
// since KelNewName accepts such atoms when it has no document. So callers pass it through
// names.add or names.find before they use it as a key.
Name nameOf(KelObj obj) {
  KelObjView view = KelObjResolve(obj, kelName);
  if (view.entry) return {view.doc, view.entry->name};
  return view.type == kelName ? Name{nullptr, obj.value}
                              : Name{view.doc, (obj.value & kelNumberMask) | localBit};
}

std::string_view textOf(Name name) { return name.doc ? name.doc->names.text(name.key) : atomText(name.key); }

}  // namespace

void KelHashCommonNames(KelState& state) {
  // This bound is inclusive: with 500 atoms it is 499, and `atomHashes` has 500 elements.
  state.inlineNames = BXAtomGetCount() - 1;
  state.atomHashes.resize(state.inlineNames + 1);
  for (BXAtom atom = 0; atom <= state.inlineNames; ++atom) state.atomHashes[atom] = orderHash(atomText(atom));
}

/* The index of a name in the cache `recent_`: a hash of the name's length and three of its bytes. */
static size_t recentPlace(std::string_view text) {
  auto byte = [&](size_t at) { return static_cast<uint32_t>(static_cast<uint8_t>(text[at])); };
  size_t size = text.size();
  // The text must not be empty, or byte(size - 1) would read outside it; add returns early for
  // that case. The shift below leaves eight bits, one value for each of the 256 places.
  uint32_t some = byte(0) | byte(size / 2) << 8 | byte(size - 1) << 16 | static_cast<uint32_t>(size) << 24;
  return some * 0x9E3779B1u >> 24;
}

KelKey KelNames::find(std::string_view text) const {
  BXAtom atom = findAtom(text);
  // An atom made after start-up does not count as a key. Otherwise a name could have a list key at
  // first and a different key once its atom exists.
  if (atom <= kelState().inlineNames) return atom;
  auto place = places_.find(text);
  return place == places_.end() ? kelNoKey : place->second | localBit;
}

KelKey KelNames::add(std::string_view text) {
  if (text.empty()) return atoms::empty;
  require(text.size() <= kelLongestNameRead, err::tokenTooLong);
  Recent& recent = recent_[recentPlace(text)];
  if (recent.text == text) return recent.key;
  KelKey key = find(text);
  if (key == kelNoKey) {
    // Keeps the index within the bits that nameOf takes from a direct name.
    require(list_.size() <= kelNumberMask, err::tooComplex);
    auto place = static_cast<uint32_t>(list_.size());
    list_.push_back({String(text), orderHash(text), BXAtomNull});
    places_.emplace(list_.back().text, place);
    key = place | localBit;
  }
  // The cache must view the stored text, as the caller's buffer may not outlive this call.
  recent = {this->text(key), key};
  return key;
}

KelKey KelNames::find(BXAtom atom) const {
  return atom <= kelState().inlineNames ? atom : find(atomText(atom));
}
KelKey KelNames::add(BXAtom atom) { return atom <= kelState().inlineNames ? atom : add(atomText(atom)); }

std::string_view KelNames::text(KelKey key) const {
  return key & localBit ? std::string_view(list_.at(key & ~localBit).text) : atomText(key);
}

BXAtom KelNames::atom(KelKey key) {
  if (!(key & localBit)) return key;
  LongName& name = list_.at(key & ~localBit);
  if (name.atom == BXAtomNull) name.atom = atomFromText(name.text);
  return name.atom;
}

uint32_t KelNames::hash(KelKey key) const {
  return key & localBit ? list_[key & ~localBit].hash : kelState().atomHashes[key];
}

KelObj KelNameFromKey(KelDoc doc, KelKey key) {
  if (!(key & localBit)) return {kelName, 0, 0, key};
  // The slot is packed in with the index, so that the object alone leads back to its document.
  return {kelLongName, 0, 0, KelMakeIDWord(doc->slot, key & ~localBit, false)};
}

KelKey KelNameObjGetStringAtom(KelDoc doc, KelObj obj) {
  Name name = nameOf(obj);
  if (!name.doc) return doc->names.add(name.key);
  return name.doc == doc ? name.key : doc->names.add(textOf(name));
}

KelKey KelFindKeyOfName(KelDoc doc, KelObj obj) {
  Name name = nameOf(obj);
  if (!name.doc) return doc->names.find(name.key);
  return name.doc == doc ? name.key : doc->names.find(textOf(name));
}

KelObj KelNewNameFromStringAtom(KelDoc doc, bool indirect, KelKey key) {
  if (!indirect) return KelNameFromKey(doc, key);
  KelObjEntry* entry = KelDocNewEntry(doc, true);
  entry->type = key & localBit ? kelLongName : kelName;
  // Here `localBit` stays in the key, and nameOf returns it unchanged.
  entry->name = key;
  entry->state = kelLoaded;
  entry->flags |= kelEntryModified;
  return KelObjFromEntry(entry);
}

std::string_view KelNameGetString(KelObj obj) { return textOf(nameOf(obj)); }

}  // namespace tovk

using namespace tovk;

KelObj KelNewName(KelDoc doc, BXBool indirect, BXAtom name) {
  return edge([&] {
    if (!doc && !indirect) return KelObj{kelName, 0, 0, name};
    require(doc);
    return KelNewNameFromStringAtom(doc, indirect, doc->names.add(name));
  });
}

KelObj KelNewNameFromString(KelDoc doc, BXBool indirect, const char* name) {
  return edge([&] {
    require(name);
    std::string_view text(name);
    require(text.size() <= kelLongestName, err::tokenTooLong);
    BXAtom atom = findAtom(text);
    // A direct name known since start-up needs no list, so `doc` may be null for it.
    if (!indirect && atom <= kelState().inlineNames) return KelObj{kelName, 0, 0, atom};
    require(doc);
    return KelNewNameFromStringAtom(doc, indirect, doc->names.add(text));
  });
}

BXAtom KelNameValue(KelObj obj) {
  return edge([&] {
    Name name = nameOf(obj);
    return name.doc ? name.doc->names.atom(name.key) : name.key;
  });
}

char* KelCopyNameStringValue(KelObj obj, int32_t* length) {
  return edge([&] {
    std::string_view text = KelNameGetString(obj);
    // The extra zeroed byte terminates the copy; `length` does not count it.
    auto* copy = static_cast<char*>(BXcallocOrRaise(text.size() + 1, 1));
    std::memcpy(copy, text.data(), text.size());
    if (length) *length = static_cast<int32_t>(text.size());
    return copy;
  });
}
