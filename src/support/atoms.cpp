/* The table of atoms: their texts by number, and an open-addressed hash index from text to number.
 *
 * Names come from files, so the hash is keyed with random bytes: nobody can choose names that collide. */
#include "support/atoms.h"

#include <bit>
#include <cstring>

#include "support/errors.h"
#include "support/memory.h"
#include "support/os/random.h"
#include "support/strings.h"
#include "support/thread_block.h"

namespace tovk {
namespace {

/* The texts of the atoms from 1 on, each followed by a zero. */
constexpr char knownNames[] =
#define ATOM(number, constant, text) text "\0"
#define RESERVED(number) "reserved " #number "\0"
#include "resources/atoms.def"
#undef RESERVED
#undef ATOM
    ;

/* Calls visit(atom, text) for each of them. */
template <class Visit>
constexpr void forEachKnownName(Visit&& visit) {
  std::string_view rest(knownNames, sizeof knownNames - 1);
  for (BXAtom atom = 1; !rest.empty(); ++atom) {
    const std::string_view text = rest.substr(0, rest.find('\0'));
    visit(atom, text);
    rest.remove_prefix(text.size() + 1);
  }
}

static_assert([] {
  BXAtom last = 0, tagSuspect = 0;
  forEachKnownName([&](BXAtom atom, std::string_view text) {
    last = atom;
    if (text == "TagSuspect") tagSuspect = atom;
  });
  return last == atoms::last && tagSuspect == atoms::TagSuspect;
}());

/* SipHash-1-3. */
struct KeyedHash {
  uint64_t key[2];

  uint64_t operator()(std::string_view text) const {
    uint64_t a = key[0] ^ 0x736f6d6570736575, b = key[1] ^ 0x646f72616e646f6d;
    uint64_t c = key[0] ^ 0x6c7967656e657261, d = key[1] ^ 0x7465646279746573;
    const auto mix = [](uint64_t& sum, uint64_t& other, int bits) {
      sum += other;
      other = std::rotl(other, bits) ^ sum;
    };
    const auto round = [&] {
      mix(a, b, 13);
      a = std::rotl(a, 32);
      mix(c, d, 16);
      mix(a, d, 21);
      mix(c, b, 17);
      c = std::rotl(c, 32);
    };
    const auto absorb = [&](uint64_t word) {
      d ^= word;
      round();
      a ^= word;
    };
    const char* next = text.data();
    size_t left = text.size();
    uint64_t word;
    for (; left >= 8; next += 8, left -= 8) {
      std::memcpy(&word, next, 8);
      absorb(word);
    }
    word = uint64_t{text.size()} << 56;
    for (size_t n = 0; n < left; ++n) word |= uint64_t{static_cast<unsigned char>(next[n])} << 8 * n;
    absorb(word);
    c ^= 0xFF;
    for (int n = 0; n < 3; ++n) round();
    return a ^ b ^ c ^ d;
  }
};

}  // namespace

struct AtomState : BXAlloc {
  struct Slot {
    uint32_t hash;
    BXAtom atom; /* 0 for an unused slot: the empty name is not looked up */
  };

  KeyedHash hash;
  Vector<std::string_view> texts;
  Vector<Slot> slots;        /* the size is a power of two; at most half are used */
  char* chunkNext = nullptr; /* the free part of the newest chunk, where the next text is copied */
  size_t chunkLeft = 0;
  Vector<Owned<char>> chunks;

  /* The slot that holds the text, or the unused one where it belongs. */
  Slot* find(std::string_view text, uint32_t hashed) {
    size_t mask = slots.size() - 1;
    for (size_t n = hashed & mask;; n = (n + 1) & mask) {
      Slot& slot = slots[n];
      if (!slot.atom || (slot.hash == hashed && texts[slot.atom] == text)) return &slot;
    }
  }

  void grow() {
    Vector<Slot> old(slots.size() * 2);
    old.swap(slots);
    for (const Slot& slot : old) {
      if (slot.atom) *find(texts[slot.atom], slot.hash) = slot;
    }
  }

  /* Makes a new atom for `text`, which must not have one yet. The text is not copied. */
  BXAtom add(std::string_view text, uint32_t hashed) {
    require(texts.size() < BXAtomNull, err::outOfMemory);
    if (texts.size() * 2 > slots.size()) grow();
    auto atom = static_cast<BXAtom>(texts.size());
    texts.push_back(text);
    *find(text, hashed) = {hashed, atom};
    return atom;
  }

  /* Copies the text, zero-terminated, into a chunk, where its address never changes. */
  std::string_view keep(std::string_view text) {
    if (text.size() >= chunkLeft) {
      size_t size = std::max<size_t>(text.size() + 1, 8000);
      Owned<char> made(static_cast<char*>(BXmallocOrRaise(size)));
      chunks.push_back(std::move(made));
      chunkNext = chunks.back().get();
      chunkLeft = size;
    }
    char* copy = chunkNext;
    std::memcpy(copy, text.data(), text.size());
    copy[text.size()] = 0;
    chunkNext += text.size() + 1;
    chunkLeft -= text.size() + 1;
    return {copy, text.size()};
  }
};

namespace {

std::string_view upToZero(std::string_view text) { return text.substr(0, text.find('\0')); }

}  // namespace

BXAtom findAtom(std::string_view text) {
  text = upToZero(text);
  if (text.empty()) return atoms::empty;
  AtomState& state = *block().atoms;
  BXAtom atom = state.find(text, static_cast<uint32_t>(state.hash(text)))->atom;
  return atom ? atom : BXAtomNull;
}

BXAtom atomFromText(std::string_view text) {
  text = upToZero(text);
  if (text.empty()) return atoms::empty;
  AtomState& state = *block().atoms;
  auto hash = static_cast<uint32_t>(state.hash(text));
  AtomState::Slot* slot = state.find(text, hash);
  return slot->atom ? slot->atom : state.add(state.keep(text), hash);
}

std::string_view atomText(BXAtom atom) {
  auto& texts = block().atoms->texts;
  return atom < texts.size() ? texts[atom] : std::string_view("");
}

void BXAtomTableInit() {
  auto* state = new AtomState;
  block().atoms = state;
  KelCryptRandomBytes(&state->hash, sizeof state->hash);
  state->slots.resize(4096);
  state->texts.reserve(2 * atoms::last);
  state->texts.push_back("");
  forEachKnownName(
      [&](BXAtom, std::string_view text) { state->add(text, static_cast<uint32_t>(state->hash(text))); });
}

void BXAtomTableTerm() {
  delete block().atoms;
  block().atoms = nullptr;
}

}  // namespace tovk

using namespace tovk;

BXAtom BXAtomFromString(const char* text) {
  return edge([&] { return atomFromText(viewOf(text)); });
}

BXBool BXAtomExistsForString(const char* text, BXAtom* atom) {
  const BXAtom found = threadBlock ? findAtom(viewOf(text)) : BXAtomNull;
  if (atom) *atom = found;
  return found != BXAtomNull;
}

const char* BXAtomGetString(BXAtom atom) {
  if (atom == BXAtomNull) return "";
  return atom < BXAtomGetCount() ? block().atoms->texts[atom].data() : nullptr;
}

BXAtom BXAtomGetCount() { return threadBlock ? static_cast<BXAtom>(block().atoms->texts.size()) : 0; }
