#include "editing/forms/field_keys.h"

#include "document/text_strings.h"
#include "objects/walks/guarded_walks.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/text/text.h"

namespace tovk {
namespace {

String nameText(KelObj field) {
  const KelObj name = entryOf(field, atoms::T);
  if (stringBytes(name).empty()) return {};
  const TextHolder text(textFromString(name));
  const Owned<char> utf8(static_cast<char*>(BXTextGetUnicodeCopy(text.get(), kBXTextUTF8)));
  return utf8.get();
}

}  // namespace

BXAtom atomOf(FieldKey key) {
  constexpr const char* names[] = {"FT", "Ff", "V", "DV", "Opt", "MaxLen", "VT", "DA", "Q", "DR", "OH"};
  static_assert(std::size(names) == inheritableKeys.size());
  return atomFromText(names[static_cast<size_t>(key)]);
}

InheritedValues InheritedValues::ofForm(KelObj form) {
  InheritedValues values;
  for (FieldKey key : {FieldKey::DA, FieldKey::Q}) values[key] = entryOf(form, atomOf(key));
  return values;
}

InheritedValues InheritedValues::with(KelObj kid) const {
  InheritedValues values = *this;
  for (FieldKey key : inheritableKeys)
    if (const KelObj own = entryOf(kid, atomOf(key)); !isNull(own)) values[key] = own;
  return values;
}

Vector<String> partialNames(KelObj field) {
  const String text = nameText(field);
  if (text.empty()) return {};
  Vector<String> parts;
  for (size_t start = 0; start <= text.size();) {
    const size_t end = std::min(text.find('.', start), text.size());
    if (end == start || parts.size() == limits::nesting) return {text};
    parts.push_back(text.substr(start, end - start));
    start = end + 1;
  }
  return parts;
}

String FormFieldFullName(KelObj field) {
  String name;
  int parts = 0;
  forEachAlong(field, atoms::Parent, [&](KelObj node) {
    const String own = parts < limits::nesting ? nameText(node) : String();
    if (own.empty()) return;
    name = parts++ ? own + '.' + name : own;
  });
  return name;
}

}  // namespace tovk
