/* The keys of form fields (ISO 32000-1, 12.7.3), and the values that a field inherits. */
#pragma once

#include <array>

#include "objects/type_tests.h"
#include "support/memory.h"

namespace tovk {

/* The inheritable field keys. `DA` and the keys after it describe the appearance, and may differ between
 * the widgets of one field. */
enum class FieldKey { FT, Ff, V, DV, Opt, MaxLen, VT, DA, Q, DR, OH };
inline constexpr std::array inheritableKeys = {FieldKey::FT,  FieldKey::Ff,     FieldKey::V,  FieldKey::DV,
                                               FieldKey::Opt, FieldKey::MaxLen, FieldKey::VT, FieldKey::DA,
                                               FieldKey::Q,   FieldKey::DR,     FieldKey::OH};
inline bool describesLook(FieldKey key) { return key >= FieldKey::DA; }
BXAtom atomOf(FieldKey key);

/* The effective value of each inheritable key at one node of a field tree; the null object where there is
 * none. */
class InheritedValues {
 public:
  /* Returns the values that top-level fields inherit from the form dictionary. */
  static InheritedValues ofForm(KelObj form);
  /* Returns these values overridden by the kid's own entries. */
  InheritedValues with(KelObj kid) const;

  KelObj& operator[](FieldKey key) { return values_[static_cast<size_t>(key)]; }
  KelObj operator[](FieldKey key) const { return values_[static_cast<size_t>(key)]; }

 private:
  std::array<KelObj, inheritableKeys.size()> values_ = {};
};

/* Returns the field's T as UTF-8, split at its periods; empty when it has no name. A name with an empty
 * part, or with too many parts, is not split. */
Vector<String> partialNames(KelObj field);
/* Returns the fully qualified field name. */
String FormFieldFullName(KelObj field);

}  // namespace tovk
