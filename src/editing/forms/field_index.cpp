#include "editing/forms/field_index.h"

#include "editing/containers.h"
#include "objects/walks/guarded_walks.h"
#include "support/atoms.h"
#include "support/limits.h"

namespace tovk {

FormFieldIndex::FormFieldIndex(KelObj form) {
  newRecord().values = InheritedValues::ofForm(form);
  Visited lists;
  Vector<Level> pending{{kelNullObj, entryOf(form, atoms::Fields), &root(), root().values}};
  while (!pending.empty()) {
    const Level level = pending.back();
    pending.pop_back();
    if (!lists.first(level.kids)) continue;
    for (int32_t position = 0; position < lengthOf(level.kids); ++position)
      addField(level, position, pending);
  }
}

void FormFieldIndex::addField(const Level& parent, int32_t position, Vector<Level>& pending) {
  KelObj field = KelArrayGet(parent.kids, position);
  if (!isDict(field) || FormFieldRecFind(field)) return;
  if (!field.indirect) {
    field = indirectCopy(field);
    KelArrayPut(parent.kids, position, field);
  }
  FormFieldRec* record = parent.record;
  for (const String& name : readNames(field)) record = &FormFieldRecRegister(*record, name);
  assign(field, *record);

  /* Only called where they are needed: a field can have thousands of widgets. */
  const auto values = [&] { return parent.values.with(field); };
  if (record != parent.record) {
    parent.record->hasNamedKids = true;
    if (!record->exists()) *record = {field, parent.dict, parent.kids, position, values()};
  }
  const KelObj kids = entryOf(field, atoms::Kids);
  if (lengthOf(kids) > 0) return pending.push_back({field, kids, record, values()});
  record->hasWidgets |= nameOf(field, atoms::Subtype) == atoms::Widget;
  if (record->fieldType != BXAtomNull) return;
  if (const KelObj type = values()[FieldKey::FT]; isName(type)) record->fieldType = KelNameValue(type);
}

void FormFieldIndex::countNameBytes(uint64_t bytes) {
  nameBytes_ += bytes;
  require(nameBytes_ <= limits::fieldNameBytes, err::tooComplex);
}

Vector<String> FormFieldIndex::readNames(KelObj field) {
  countNameBytes(stringBytes(entryOf(field, atoms::T)).size());
  return partialNames(field);
}

FormFieldRec& FormFieldIndex::FormFieldRecRegister(FormFieldRec& parent, const String& name) {
  constexpr uint64_t bytesPerName = 64;
  countNameBytes(bytesPerName);
  FormFieldRec*& record = byName_[{&parent, name}];
  if (!record) record = &newRecord();
  return *record;
}

FormFieldRec* FormFieldIndex::FormFieldRecFind(KelObj dict) const {
  if (!dict.indirect) return nullptr;
  const auto found = byDict_.find(KelObjIdentity(dict));
  return found == byDict_.end() ? nullptr : found->second;
}

}  // namespace tovk
