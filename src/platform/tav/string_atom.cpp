#include "platform/tav/string_atom.h"

#include <mutex>
#include <string>
#include <unordered_map>

namespace tovk {
namespace {

struct Atoms {
  std::mutex lock;
  /* The reference count of each text. Keys never move in memory, so atoms can point at them. */
  std::unordered_map<std::string, size_t> references;
};

Atoms& atoms() {
  static auto* theAtoms = new Atoms; /* outlives every static atom */
  return *theAtoms;
}

}  // namespace

CTAVStringAtom::CTAVStringAtom(const char* text) {
  if (!text) return;
  std::lock_guard hold(atoms().lock);
  auto found = atoms().references.try_emplace(text).first;
  ++found->second;
  text_ = found->first.c_str();
}

CTAVStringAtom::CTAVStringAtom(const CTAVStringAtom& other) noexcept : text_(other.text_) {
  if (!text_) return;
  std::lock_guard hold(atoms().lock);
  ++atoms().references.find(text_)->second;
}

CTAVStringAtom::~CTAVStringAtom() {
  if (!text_) return;
  std::lock_guard hold(atoms().lock);
  auto found = atoms().references.find(text_);
  if (--found->second == 0) atoms().references.erase(found);
}

}  // namespace tovk
