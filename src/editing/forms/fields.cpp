#include "editing/forms/fields.h"

#include "document/text_strings.h"

namespace tovk {

KelObj FormGetFormDict(PDDoc doc) { return dictOf(doc->catalog, atoms::AcroForm); }

String partialName(KelObj field) {
  const KelObj name = entryOf(field, atoms::T);
  if (stringBytes(name).empty()) return {};
  const TextHolder text(textFromString(name));
  const Owned<char> utf8(static_cast<char*>(BXTextGetUnicodeCopy(text.get(), kBXTextUTF8)));
  return utf8.get();
}

String joinNames(const String& parent, const String& partial) {
  return parent.empty() || partial.empty() ? parent + partial : parent + '.' + partial;
}

String FormFieldFullName(KelObj field) {
  String name;
  forEachAlong(field, atoms::Parent, [&](KelObj node) { name = joinNames(partialName(node), name); });
  return name;
}

bool isTerminalField(KelObj field) {
  for (KelObj kid : elementsOf(entryOf(field, atoms::Kids)))
    if (!stringBytes(entryOf(kid, atoms::T)).empty()) return false;
  return true;
}

Vector<KelObj> widgetsOf(KelObj field) {
  Vector<KelObj> widgets;
  walkTree(field, [&](KelObj node, Vector<KelObj>& kids) {
    for (KelObj kid : elementsOf(entryOf(node, atoms::Kids))) kids.push_back(kid);
    if (kids.empty() && isDict(node)) widgets.push_back(node);
    return true;
  });
  return widgets;
}

FormFieldIndex indexFields(KelObj form) {
  struct Level {
    KelObj fields;
    String parentName;
  };
  FormFieldIndex index;
  Visited visited;
  Vector<Level> levels{{entryOf(form, atoms::Fields), {}}};
  while (!levels.empty()) {
    const Level level = std::move(levels.back());
    levels.pop_back();
    for (KelObj field : elementsOf(level.fields)) {
      if (!isDict(field) || !visited.first(field)) continue;
      const String name = joinNames(level.parentName, partialName(field));
      if (!name.empty()) index.emplace(name, field);
      if (KelDictKnown(field, atoms::Kids)) levels.push_back({KelDictGet(field, atoms::Kids), name});
    }
  }
  return index;
}

Vector<String> calculationOrder(KelObj form, const FormFieldIndex& index) {
  Vector<String> names;
  const KelObj order = arrayOf(form, atoms::CO);
  for (KelObj field : elementsOf(order)) names.push_back(FormFieldFullName(field));
  if (isArray(order)) return names;
  for (const auto& [name, field] : index)
    if (!isNull(entryOf(dictOf(field, atoms::AA), atoms::C))) names.push_back(name);
  return names;
}

}  // namespace tovk
