/* The keys of form fields (ISO 32000-1, 12.7.3), and the values that a field inherits. */
#pragma once

#include <array>

#include "objects/type_tests.h"
#include "support/memory.h"

namespace tovk {

/* The entries that a field passes on to its kids. Those from `DA` on describe the look, and may differ
 * between the widgets of one field. */
enum class FieldKey { FT, Ff, V, DV, Opt, MaxLen, VT, DA, Q, DR, OH };
inline constexpr std::array inheritableKeys = {FieldKey::FT,  FieldKey::Ff,     FieldKey::V,  FieldKey::DV,
                                               FieldKey::Opt, FieldKey::MaxLen, FieldKey::VT, FieldKey::DA,
                                               FieldKey::Q,   FieldKey::DR,     FieldKey::OH};
inline bool describesLook(FieldKey key) { return key >= FieldKey::DA; }
BXAtom atomOf(FieldKey key);

/* The value of each inheritable key at one place of a field tree; the null object where there is none. */
class InheritedValues {
 public:
  /* What the top-level fields inherit. */
  static InheritedValues ofForm(KelObj form);
  /* The values for a kid of this place: its own entries, else these. */
  InheritedValues with(KelObj kid) const;

  KelObj& operator[](FieldKey key) { return values_[static_cast<size_t>(key)]; }
  KelObj operator[](FieldKey key) const { return values_[static_cast<size_t>(key)]; }

 private:
  std::array<KelObj, inheritableKeys.size()> values_ = {};
};

/* The field's T as UTF-8, split at its dots; empty when it has no name. A name with an empty part, or with
 * too many, stays in one piece. */
Vector<String> partialNames(KelObj field);
/* The names from the top down to the field, with dots between them. */
String FormFieldFullName(KelObj field);

}  // namespace tovk
