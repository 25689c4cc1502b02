#include "editing/forms/field_joiner.h"

#include "document/pages/deleted_annots.h"
#include "document/text_strings.h"
#include "objects/walks/deep_equal.h"

namespace tovk {
namespace {

/* Keys that belong to the field rather than to its widgets, and are not inheritable. */
constexpr const char* ownFieldKeys[] = {"T", "TU", "TM", "RV", "I", "TI"};
/* The keys of an additional-actions dictionary (AA) that belong to a field, and not to a widget. */
constexpr BXAtom fieldTriggers[] = {atoms::F, atoms::K, atoms::V, atoms::C};

bool hasKids(KelObj field) { return lengthOf(entryOf(field, atoms::Kids)) > 0; }

bool hasNamedKids(KelObj field) {
  for (KelObj kid : elementsOf(entryOf(field, atoms::Kids)))
    if (!stringBytes(entryOf(kid, atoms::T)).empty()) return true;
  return false;
}

BXAtom typeIn(const InheritedValues& values) {
  return isName(values[FieldKey::FT]) ? KelNameValue(values[FieldKey::FT]) : BXAtomNull;
}

/* Returns the values of the field's first widget: some forms store them there instead of in the field. */
InheritedValues valuesOfFirstWidget(KelObj field, const InheritedValues& values) {
  return hasKids(field) ? values.with(KelArrayGet(entryOf(field, atoms::Kids), 0)) : values;
}

/* Whether `field` cannot be merged with the field of `record`: their field types differ, or only one of
 * them is a terminal field. */
bool clashes(const FormFieldRec& record, KelObj field, const InheritedValues& values) {
  if (hasNamedKids(field)) return record.isTerminal();
  if (record.hasNamedKids && !record.hasWidgets) return true;
  const BXAtom type = typeIn(valuesOfFirstWidget(field, values));
  return type != BXAtomNull && record.fieldType != BXAtomNull && type != record.fieldType;
}

void setPartialName(KelObj field, std::span<const String> parts) {
  String name;
  for (const String& part : parts) name += name.empty() ? part : '.' + part;
  const TextHolder text(BXTextFromUnicode(name.c_str(), kBXTextUTF8));
  KelDictPut(field, atoms::T, stringFromText(KelObjGetDoc(field), text.get()));
}

/* Sets AS of a check box or radio button to `value`, or to Off if the widget has no appearance for that
 * state. */
void applyValue(KelObj widget, KelObj value) {
  if (!KelDictKnown(widget, atoms::AS)) return;
  const KelObj states = dictOf(dictOf(widget, atoms::AP), atoms::N);
  const bool hasState = isName(value) && !isNull(entryOf(states, KelNameValue(value)));
  putName(widget, atoms::AS, hasState ? KelNameValue(value) : atomFromText("Off"));
}

/* Whether a field value is unset: null, an empty string or array, or Off. */
bool isBlank(KelObj value) {
  return isNull(value) || isName(value, atomFromText("Off")) ||
         (isString(value) && stringBytes(value).empty()) || (isArray(value) && lengthOf(value) == 0);
}

}  // namespace

void FieldJoiner::add(KelObj root, const InheritedValues& defaults) {
  for (pending_.push_back({root, &index_.root(), defaults.with(root)}); !pending_.empty();) {
    const Arrival arrival = pending_.front();
    pending_.pop_front();
    if (const BXErrorCode damage = unlessDamaged([&] { place(arrival); })) reject(arrival.field, damage);
  }
}

void FieldJoiner::redirectReferences(const Vector<ObjectPair>& copies) {
  if (successors_.empty()) return;
  const auto redirectIn = [&](KelObj container, Vector<KelObj>& nested) {
    const auto visit = [&](KelObj value, auto&& replaceWith) {
      if (!value.indirect) return nested.push_back(value);
      const auto successor = successors_.find(KelObjIdentity(value));
      if (successor != successors_.end()) replaceWith(successor->second->dict);
    };
    for (int32_t i = 0; i < lengthOf(container); ++i)
      visit(KelArrayGet(container, i), [&](KelObj field) { KelArrayPut(container, i, field); });
    for (const DictEntry& entry : dictEntries(container))
      visit(entry.value, [&](KelObj field) { KelDictPutKey(container, entry.key, field); });
    return true;
  };
  for (const ObjectPair& pair : copies) walkTree(pair.copy, redirectIn);
}

/* ---- Fields ---- */

void FieldJoiner::place(const Arrival& arrival) {
  const Vector<String> names = index_.readNames(arrival.field);
  if (names.empty()) return placeNameless(arrival);
  Vector<FormFieldRec*> path;
  for (const String& name : names)
    path.push_back(&index_.FormFieldRecRegister(path.empty() ? *arrival.parent : *path.back(), name));
  FormFieldRec& record = *path.back();
  if (!record.exists()) return placeNew(arrival, names, path);

  if (clashes(record, arrival.field, arrival.values)) {
    require(record.isNew, err::badParameter);
    /* The clashing field in `record` also came with the inserted pages, so both fields are kept. */
    index_.becomeInexact();
    return adopt(arrival, index_.newRecord());
  }
  /* The arriving parent may be left without kids. */
  if (!KelObjEqual(record.parentDict, arrival.parent->dict)) index_.becomeInexact();
  index_.assign(arrival.field, record);
  if (record.isTerminal()) fillIfBlank(record, arrival);
  if (hasKids(arrival.field)) return queueKids(arrival, record, true);
  joinWidget(arrival, record);
}

/* Gives the field of `record` the arriving field's value if it has none. So the filled copies of a form may
 * follow the blank one. */
void FieldJoiner::fillIfBlank(FormFieldRec& record, const Arrival& arrival) {
  const KelObj value = valuesOfFirstWidget(arrival.field, arrival.values)[FieldKey::V];
  if (isBlank(value) || !isBlank(valuesOfFirstWidget(record.dict, record.values)[FieldKey::V])) return;
  walkTree(record.dict, [&](KelObj widget, Vector<KelObj>& kids) {
    KelDictRemove(widget, atoms::V);
    applyValue(widget, value);
    for (KelObj kid : elementsOf(entryOf(widget, atoms::Kids))) kids.push_back(kid);
    return true;
  });
  KelDictPut(record.dict, atoms::V, forAnotherContainer(value));
  for (BXAtom key : {atomFromText("RV"), atoms::I})
    KelDictPut(record.dict, key, forAnotherContainer(entryOf(arrival.field, key)));
  record.values = record.values.with(record.dict);
  /* The appearances of the present widgets are blank. */
  putBoolean(form_, atomFromText("NeedAppearances"), true);
}

/* Places a field or widget without T. A top-level widget without a name stays on its page but is not added
 * to the form. */
void FieldJoiner::placeNameless(const Arrival& arrival) {
  FormFieldRec& parent = *arrival.parent;
  if (hasKids(arrival.field)) return queueKids(arrival, parent, arrival.joins);
  if (&parent == &index_.root()) return;
  if (arrival.joins) return joinWidget(arrival, parent);
  for (FieldKey key : inheritableKeys) takeAlong(arrival, parent, key);
  attach(arrival.field, parent);
  index_.assign(arrival.field, parent);
  parent.hasWidgets = true;
  if (parent.fieldType == BXAtomNull) parent.fieldType = typeIn(arrival.values);
}

/* Adds a field whose name is not in the form yet. For a T like a.b.c, the missing ancestors a and b are
 * created. */
void FieldJoiner::placeNew(Arrival arrival, const Vector<String>& names,
                           std::span<FormFieldRec* const> path) {
  size_t level = 0;
  for (; level + 1 < path.size(); ++level) {
    FormFieldRec& ancestor = *path[level];
    if (ancestor.isTerminal()) {
      require(ancestor.isNew, err::badParameter);
      /* A terminal field of the inserted pages has this name and cannot get child fields. The remaining
       * parts of the name stay together in one T, separated by periods. */
      index_.becomeInexact();
      break;
    }
    if (!ancestor.exists()) {
      const KelObj dict = KelNewDict(doc_->kel, true, 0);
      setPartialName(dict, {&names[level], 1});
      FormFieldRec& parent = *arrival.parent;
      ancestor = {.dict = dict, .parentDict = parent.dict, .values = parent.values, .isNew = true};
      attach(dict, parent);
      index_.assign(dict, ancestor);
      parent.hasNamedKids = true;
    }
    arrival.parent = &ancestor;
  }
  if (level > 0) setPartialName(arrival.field, std::span(names).subspan(level));
  adopt(arrival, *path.back());
}

void FieldJoiner::adopt(const Arrival& arrival, FormFieldRec& record) {
  FormFieldRec& parent = *arrival.parent;
  for (FieldKey key : inheritableKeys) takeAlong(arrival, parent, key);
  attach(arrival.field, parent);
  parent.hasNamedKids = true;
  const KelObj siblings = parent.exists() ? entryOf(parent.dict, atoms::Kids) : entryOf(form_, atoms::Fields);
  record = {arrival.field, parent.dict, siblings, lengthOf(siblings) - 1, parent.values.with(arrival.field)};
  record.isNew = true;
  index_.assign(arrival.field, record);
  if (hasKids(arrival.field)) {
    record.hasNamedKids = hasNamedKids(arrival.field);
    queueKids(arrival, record, false);
  } else {
    record.hasWidgets = true;
    record.fieldType = typeIn(arrival.values);
  }
}

/* Moves the field's kids to the front of the queue, so that the field's subtree is complete before another
 * inserted field is compared with that field. */
void FieldJoiner::queueKids(const Arrival& arrival, FormFieldRec& parent, bool joins) {
  const KelObj kids = KelDictGet(arrival.field, atoms::Kids);
  const bool byKid = joins && hasExportValuesByKid(arrival.field);
  for (int32_t i = lengthOf(kids) - 1; i >= 0; --i) {
    const KelObj kid = KelArrayGet(kids, i);
    const KelObj exportValue = byKid ? KelArrayGet(arrival.values[FieldKey::Opt], i) : kelNullObj;
    pending_.push_front({kid, &parent, arrival.values.with(kid), joins, exportValue});
  }
  KelDictRemove(arrival.field, atoms::Kids);
  if (parent.exists() && !KelObjEqual(parent.dict, arrival.field))
    successors_[KelObjIdentity(arrival.field)] = &parent;
}

void FieldJoiner::attach(KelObj field, FormFieldRec& parent) {
  KelDictPut(field, atoms::Parent, parent.dict);
  append(parent.exists() ? ensureArray(parent.dict, atoms::Kids) : ensureArray(form_, atoms::Fields), field);
}

/* Stores in the field the value it used to inherit under `key`, if its new parent would supply a different
 * one. */
void FieldJoiner::takeAlong(const Arrival& arrival, const FormFieldRec& parent, FieldKey key) {
  const KelObj old = arrival.values[key];
  const KelObj present = parent.values[key];
  if (sameBits(old, present) || KelDictKnown(arrival.field, atomOf(key))) return;
  if (!isNull(old)) {
    if (!areEqual(old, present)) KelDictPut(arrival.field, atomOf(key), forAnotherContainer(old));
  } else if ((key == FieldKey::Ff || key == FieldKey::Q) && asInteger(present).value_or(0) != 0) {
    putInteger(arrival.field, atomOf(key), 0);
  }
}

/* Deep comparison with a cache, since thousands of kids may inherit one long value. */
bool FieldJoiner::areEqual(KelObj a, KelObj b) {
  if (!KelObjHasEntry(a) || !KelObjHasEntry(b)) return PDEKelDeepEqual(a, b);
  const std::pair key = {KelObjIdentity(a), KelObjIdentity(b)};
  if (const auto known = comparisons_.find(key); known != comparisons_.end()) return known->second;
  return comparisons_.emplace(key, PDEKelDeepEqual(a, b)).first->second;
}

/* Returns `value` in a form that a second container can store: a direct object is copied. A long one is
 * copied only once, as an indirect object that all containers share. */
KelObj FieldJoiner::forAnotherContainer(KelObj value) {
  constexpr size_t longString = 256;
  const bool isLong = isArray(value) || isDict(value) || stringBytes(value).size() > longString;
  if (value.indirect || !isLong) return storable(value);
  KelObj& shared = sharedValues_[KelObjIdentity(value)];
  if (!shared.indirect) shared = indirectCopy(value);
  return shared;
}

/* ---- Widgets that join a field ---- */

void FieldJoiner::joinWidget(const Arrival& arrival, FormFieldRec& record) {
  if (nameOf(record.dict, atoms::Subtype) == atoms::Widget && !hasKids(record.dict)) split(record);
  const KelObj widget = arrival.field;
  const InheritedValues present =
      record.hasNamedKids ? record.values : valuesOfFirstWidget(record.dict, record.values);

  const KelObj oldValue = arrival.values[FieldKey::V], value = present[FieldKey::V];
  if (!(isBlank(oldValue) && isBlank(value)) && !areEqual(oldValue, value)) {
    applyValue(widget, value);
    /* The widget's appearance shows its old value. */
    putBoolean(form_, atomFromText("NeedAppearances"), true);
  }
  joinOptions(arrival, record);
  for (FieldKey key : inheritableKeys)
    if (describesLook(key)) takeAlong(arrival, record, key);
  giveUpFieldEntries(arrival, record, present);

  attach(widget, record);
  index_.assign(widget, record);
  record.hasWidgets = true;
  if (record.fieldType == BXAtomNull) record.fieldType = typeIn(arrival.values);
}

/* Removes the field-level entries from a widget that joins the field of `record`. `present` has the
 * effective values of that field's first widget. If the field itself lacks one of these values, the value
 * is stored in the joining widget, since some forms repeat it on each widget. */
void FieldJoiner::giveUpFieldEntries(const Arrival& arrival, const FormFieldRec& record,
                                     const InheritedValues& present) {
  const KelObj widget = arrival.field;
  for (FieldKey key : inheritableKeys) {
    if (describesLook(key) || key == FieldKey::Opt) continue;
    const KelObj value = key == FieldKey::FT && isNull(present[key]) ? arrival.values[key] : present[key];
    KelDictPut(widget, atomOf(key), isNull(record.values[key]) ? forAnotherContainer(value) : kelNullObj);
  }
  const bool keepsTip = !KelDictKnownKeyString(record.dict, "TU");
  for (std::string_view key : ownFieldKeys)
    if (key != "TU" || !keepsTip) KelDictRemove(widget, atomFromText(key));
  removeFieldActions(widget, record.dict);
  if (const int32_t flags = asInteger(KelDictGet(record.dict, atoms::F)).value_or(0))
    putInteger(widget, atoms::F, flags | asInteger(KelDictGet(widget, atoms::F)).value_or(0));
}

/* Removes from the widget's AA the field triggers that `field` has too. The widget gets a new AA, since
 * the old one may be shared. */
void FieldJoiner::removeFieldActions(KelObj widget, KelObj field) {
  const KelObj actions = dictOf(widget, atoms::AA);
  Vector<BXAtom> triggers;
  for (BXAtom trigger : fieldTriggers)
    if (!isNull(entryOf(actions, trigger)) && !isNull(entryOf(dictOf(field, atoms::AA), trigger)))
      triggers.push_back(trigger);
  if (triggers.empty()) return;
  const auto [rest, isFirst] = remainingActions_.try_emplace({KelObjIdentity(actions), triggers}, kelNullObj);
  if (isFirst) {
    const KelObj copy = indirectCopy(actions);
    for (BXAtom trigger : triggers) KelDictRemove(copy, trigger);
    if (!dictEntries(copy).empty()) rest->second = copy;
  }
  KelDictPut(widget, atoms::AA, rest->second);
}

/* Merges Opt. For a button, appends the widget's export value to the field's Opt. A choice widget keeps
 * its own Opt if it differs from the field's. */
void FieldJoiner::joinOptions(const Arrival& arrival, FormFieldRec& record) {
  const BXAtom key = atomOf(FieldKey::Opt);
  const KelObj own = arrival.values[FieldKey::Opt];
  KelObj& present = record.values[FieldKey::Opt];
  if (record.fieldType != atomFromText("Btn")) {
    const bool keeps = isArray(own) && isArray(present) && !areEqual(own, present);
    if (!keeps) return KelDictRemove(arrival.field, key);
    return takeAlong(arrival, record, FieldKey::Opt);
  }
  KelObj value =
      !isNull(arrival.exportValue) || lengthOf(own) != 1 ? arrival.exportValue : KelArrayGet(own, 0);
  KelDictRemove(arrival.field, key);
  if (!hasExportValuesByKid(record.dict)) return;
  if (present.indirect) { /* copy the array: other fields may share it */
    KelDictPut(record.dict, key, KelNewArray(doc_->kel, false, 0));
    for (KelObj option : elementsOf(present)) append(KelDictGet(record.dict, key), storable(option));
    present = KelDictGet(record.dict, key);
  }
  append(present, isNull(value) ? newString(doc_->kel, {}) : storable(value));
}

/* Splits a dictionary that is both field and widget: a new field dictionary replaces it in the field tree,
 * and the old dictionary becomes the new field's widget kid. */
void FieldJoiner::split(FormFieldRec& record) {
  const KelDoc doc = doc_->kel;
  const KelObj widget = record.dict;
  const KelObj field = KelNewDict(doc, true, 0);
  Vector<BXAtom> keys;
  for (FieldKey key : inheritableKeys) keys.push_back(atomOf(key));
  for (const char* key : ownFieldKeys) keys.push_back(atomFromText(key));
  for (BXAtom key : keys) KelDictPut(field, key, storable(KelDictGet(widget, key)));
  const KelObj actions = dictOf(widget, atoms::AA);
  for (BXAtom trigger : fieldTriggers)
    if (const KelObj action = entryOf(actions, trigger); !isNull(action))
      KelDictPut(ensureDict(field, atoms::AA), trigger, storable(action));
  KelDictPut(field, atoms::Parent, record.parentDict);

  KelArrayPut(record.siblings, record.position, field);
  record.dict = field;
  record.values = record.values.with(field);
  index_.assign(field, record);
  attach(widget, record);
  for (BXAtom key : keys) KelDictRemove(widget, key);
  removeFieldActions(widget, field);
}

void FieldJoiner::reject(KelObj field, BXErrorCode reason) {
  index_.becomeInexact();
  walkTree(field, [&](KelObj node, Vector<KelObj>& kids) {
    rejected_.first(node);
    for (KelObj kid : elementsOf(entryOf(node, atoms::Kids))) kids.push_back(kid);
    return true;
  });
  putBoolean(form_, atomFromText("$Wa"), true);
  if (std::exchange(anyRejected_, true))
    PDDocNoteError(doc_, reason, nullptr);
  else
    PDDocNoteErrorString(doc_, reason, FormFieldFullName(field).c_str());
}

}  // namespace tovk
