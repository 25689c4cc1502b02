/*
 * Indexes a form's fields by dictionary and by name path, so that several dictionaries with the
 * same full name share a record. The constructor walks the tree with a stack of levels that carry
 * inherited values down, and makes direct fields indirect on the way. finishInsertion notes the
 * form's state with a stamp; startInsertion later compares against it and returns false if the
 * index can't be reused.
 */
#include "editing/forms/field_index.h"

#include "editing/containers.h"
#include "objects/walks/guarded_walks.h"
#include "objects/xref/object_table.h"
#include "support/atoms.h"
#include "support/limits.h"

namespace tovk {
namespace {

bool hasElements(KelObj array, const Vector<KelObj>& elements) {
  size_t index = 0;
  // The size test comes first, so a longer array does not read past the end of the vector.
  for (KelObj element : elementsOf(array))
    if (index == elements.size() || !KelObjEqual(element, elements[index++])) return false;
  return index == elements.size();
}

}  // namespace

FormFieldIndex::FormFieldIndex(KelObj form) {
  newRecord().values = InheritedValues::ofForm(form);
  Visited lists;
  Vector<Level> pending{{kelNullObj, entryOf(form, atoms::Fields), &root(), root().values}};
  while (!pending.empty()) {
    const Level level = pending.back();
    pending.pop_back();
    // A Kids array reached a second time is skipped, which ends loops in damaged trees.
    if (!lists.first(level.kids)) continue;
    watch(level.kids);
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
  // A node without a name keeps the record of its parent and so counts as part of that field, as a
  // separate widget does.
  for (const String& name : readNames(field)) record = &FormFieldRecRegister(*record, name);
  assign(field, *record);

  /* Only called where they are needed: a field can have thousands of widgets. */
  const auto values = [&] { return parent.values.with(field); };
  if (record != parent.record) {
    parent.record->hasNamedKids = true;
    // A second dictionary with the same full name leaves the first in the record, and the index is
    // no longer exact.
    if (record->exists())
      becomeInexact();
    else
      *record = {field, parent.dict, parent.kids, position, values()};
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
  // Counted before the names are read, so an overlong T is refused before that work.
  countNameBytes(stringBytes(entryOf(field, atoms::T)).size());
  return partialNames(field);
}

FormFieldRec& FormFieldIndex::FormFieldRecRegister(FormFieldRec& parent, const String& name) {
  constexpr uint64_t bytesPerName = 64;
  countNameBytes(bytesPerName);
  // The key includes the parent's record, so equal names under different parents stay apart.
  FormFieldRec*& record = byName_[{&parent, name}];
  if (!record) record = &newRecord();
  return *record;
}

void FormFieldIndex::watch(KelObj obj) {
  if (obj.indirect) watched_.push_back(obj);
}

void FormFieldIndex::assign(KelObj dict, FormFieldRec& record) {
  byDict_[KelObjIdentity(dict)] = &record;
  watch(dict);
}

FormFieldRec* FormFieldIndex::FormFieldRecFind(KelObj dict) const {
  if (!dict.indirect) return nullptr;
  const auto found = byDict_.find(KelObjIdentity(dict));
  return found == byDict_.end() ? nullptr : found->second;
}

void FormFieldIndex::finishInsertion(KelObj form) {
  fields_ = entryOf(form, atoms::Fields);
  topmost_.clear();
  for (KelObj field : elementsOf(fields_)) topmost_.push_back(field);
  // Taken last, so that changes made by the insertion itself do not count as later ones.
  stamp_ = KelDocTouch(KelObjGetDoc(form));
}

bool FormFieldIndex::startInsertion(KelObj form) {
  const KelDoc doc = KelObjGetDoc(form);
  const auto isUnchanged = [&](KelObj obj) {
    const KelObjEntry* entry = KelDocFindEntry(doc, obj);
    // An object that has no entry counts as changed.
    return entry && !KelObjEntryModifiedSince(static_cast<const KelIndirectEntry*>(entry), stamp_);
  };
  // Records hold values inherited from the form, so a changed form-wide value makes them stale.
  const InheritedValues values = InheritedValues::ofForm(form);
  const auto isInherited = [&](FieldKey key) { return sameBits(values[key], root().values[key]); };
  /* The names of fields that joined others were counted, too. */
  if (!isExact_ || nameBytes_ > limits::fieldNameBytes / 2 ||
      !std::ranges::all_of(inheritableKeys, isInherited) ||
      !sameBits(entryOf(form, atoms::Fields), fields_) || !hasElements(fields_, topmost_) ||
      !std::ranges::all_of(watched_, isUnchanged))
    return false;
  for (FormFieldRec& record : records_) {
    if (record.hasWidgets && record.fieldType == BXAtomNull) return false; /* it may have inherited a type */
    record.isNew = false;
  }
  return true;
}

}  // namespace tovk
