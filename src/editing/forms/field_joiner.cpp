#include "editing/forms/field_joiner.h"

#include "document/text_strings.h"
#include "objects/deep_equal.h"

namespace tovk {
namespace {

constexpr const char* inheritableKeys[] = {"FT", "Ff", "V",  "DV",  "DA",    "Q",
                                           "DR", "OH", "VT", "Opt", "MaxLen"};
/* What belongs to a field as a whole, and not to one of its widgets. */
constexpr const char* fieldKeys[] = {"T",  "FT", "Ff",  "V",      "DV", "TU",
                                     "TM", "RV", "Opt", "MaxLen", "I",  "TI"};
constexpr const char* sharedLookKeys[] = {"DA", "Q", "DR", "OH", "VT"};
constexpr BXAtom fieldTriggers[] = {atoms::F, atoms::K, atoms::V, atoms::C};

/* Stores in the field what it inherits, before it leaves its ancestors. */
void keepInherited(KelDoc doc, KelObj field) {
  for (const char* name : inheritableKeys) {
    const BXAtom key = atomFromText(name);
    if (!KelDictKnown(field, key)) KelDictPut(field, key, shareable(doc, inheritedEntry(field, key)));
  }
}

/* Moves the actions of a field off its widget: to `field`, or nowhere when that is null. */
void moveFieldActions(KelDoc doc, KelObj widget, KelObj field) {
  const KelObj actions = dictOf(widget, atoms::AA); /* other widgets may share it */
  KelObj rest = kelNullObj;
  for (const DictEntry& entry : dictEntries(actions)) {
    const KelObj action = shareable(doc, entry.value);
    if (std::count(std::begin(fieldTriggers), std::end(fieldTriggers), KelNameValue(entry.key))) {
      if (!isNull(field)) KelDictPutKey(ensureDictEntry(field, atoms::AA), entry.key, action);
      continue;
    }
    if (isNull(rest)) rest = KelNewDict(doc, false, 0);
    KelDictPutKey(rest, entry.key, action);
  }
  KelDictPut(widget, atoms::AA, rest);
}

void setPartialName(KelDoc doc, KelObj field, const String& name) {
  const TextHolder text(BXTextFromUnicode(name.c_str(), kBXTextUTF8));
  KelDictPut(field, atoms::T, stringFromText(doc, text.get()));
}

/* A check box or radio button shows the state that the value names, if it has it. */
void applyValue(KelObj widget, KelObj value) {
  if (!KelDictKnown(widget, atoms::AS)) return;
  const KelObj states = dictOf(dictOf(widget, atoms::AP), atoms::N);
  const bool hasState = isName(value) && !isNull(entryOf(states, KelNameValue(value)));
  putName(widget, atoms::AS, hasState ? KelNameValue(value) : atomFromText("Off"));
}

}  // namespace

void FieldJoiner::add(KelObj root) {
  pending_ = {{root, kelNullObj, {}}};
  for (size_t i = 0; i < pending_.size(); ++i) {
    const BXErrorCode error = attempt([&] { place(pending_[i]); });
    if (error) PDDocNoteError(doc_, error, nullptr);
  }
}

void FieldJoiner::place(Arrival arrival) {
  const KelObj field = arrival.field;
  String partial = partialName(field);
  const bool terminal = isTerminalField(field);
  if (partial.empty()) { /* a widget without any name stays on its page, outside the form */
    if (!terminal) return queueKids(field, arrival.parent, arrival.parentName);
    if (!isNull(arrival.parent)) attach(field, arrival.parent);
    return;
  }
  const String name = joinNames(arrival.parentName, partial);
  const auto existing = index_.find(name);
  if (existing == index_.end()) {
    if (!descendDottedName(arrival, partial)) return reject(field);
    attach(field, arrival.parent);
    index_.emplace(name, field);
    if (!terminal) queueKids(field, field, name);
  } else if (terminal != isTerminalField(existing->second)) {
    reject(field);
  } else if (terminal) {
    join(existing->second, field);
  } else {
    queueKids(field, existing->second, name);
  }
}

/* Finds or makes the ancestors that a name like a.b.c stands for. False when one is a terminal field. */
bool FieldJoiner::descendDottedName(Arrival& arrival, String& partial) {
  for (size_t dot; (dot = partial.find('.')) != String::npos && dot > 0 && dot + 1 < partial.size();) {
    const String part = partial.substr(0, dot);
    partial.erase(0, dot + 1);
    arrival.parentName = joinNames(arrival.parentName, part);
    if (!index_.contains(arrival.parentName)) {
      const KelObj ancestor = KelNewDict(doc_->kel, true, 0);
      setPartialName(doc_->kel, ancestor, part);
      attach(ancestor, arrival.parent);
      index_.emplace(arrival.parentName, ancestor);
    } else if (isTerminalField(index_[arrival.parentName])) {
      return false;
    }
    arrival.parent = index_[arrival.parentName];
    setPartialName(doc_->kel, arrival.field, partial);
  }
  return true;
}

void FieldJoiner::queueKids(KelObj field, KelObj parent, const String& parentName) {
  for (KelObj kid : elementsOf(KelDictGet(field, atoms::Kids))) {
    if (!KelObjEqual(field, parent)) keepInherited(doc_->kel, kid);
    pending_.push_back({kid, parent, parentName});
  }
  KelDictRemove(field, atoms::Kids);
}

void FieldJoiner::attach(KelObj field, KelObj parent) {
  KelDictPut(field, atoms::Parent, parent);
  append(isNull(parent) ? ensureArray(form_, atoms::Fields, false) : ensureArray(parent, atoms::Kids, false),
         field);
}

void FieldJoiner::join(KelObj& existing, KelObj field) {
  const Vector<KelObj> widgets = widgetsOf(field);
  const KelObj type = inheritedEntry(widgets.front(), atoms::FT);
  const KelObj present = widgetsOf(existing).front();
  const KelObj existingType = inheritedEntry(present, atoms::FT);
  if (isName(type) && isName(existingType) && KelNameValue(type) != KelNameValue(existingType))
    return reject(field);
  if (nameOf(existing, atoms::Subtype) == atoms::Widget && !lengthOf(entryOf(existing, atoms::Kids)))
    existing = split(existing);
  const KelObj value = inheritedEntry(present, atoms::V);
  for (KelObj widget : widgets) {
    keepInherited(doc_->kel, widget);
    if (!KelObjDeepEqual(KelDictGet(widget, atoms::V), value)) {
      applyValue(widget, value);
      putBoolean(form_, atomFromText("NeedAppearances"), true);
    }
    for (const char* key : fieldKeys) KelDictRemoveKeyString(widget, key);
    moveFieldActions(doc_->kel, widget, kelNullObj);
    attach(widget, existing);
  }
}

/* Turns a dictionary that is both field and widget into a new field, in its place, with the widget as its
 * kid. */
KelObj FieldJoiner::split(KelObj widget) {
  const KelDoc doc = doc_->kel;
  require(widget.indirect);
  const KelObj field = KelNewDict(doc, true, 0);
  for (const char* key : fieldKeys) {
    KelDictPutKeyString(field, key, shareable(doc, KelDictGetKeyString(widget, key)));
    KelDictRemoveKeyString(widget, key);
  }
  for (const char* key : sharedLookKeys)
    KelDictPutKeyString(field, key, shareable(doc, KelDictGetKeyString(widget, key)));
  moveFieldActions(doc, widget, field);
  const KelObj parent = dictOf(widget, atoms::Parent);
  KelDictPut(field, atoms::Parent, shareable(doc, parent));
  for (KelObj list : {isNull(parent) ? entryOf(form_, atoms::Fields) : entryOf(parent, atoms::Kids),
                      entryOf(form_, atoms::CO)}) {
    for (int32_t i = 0; i < lengthOf(list); ++i)
      if (KelObjEqual(KelArrayGet(list, i), widget)) KelArrayPut(list, i, field);
  }
  attach(widget, field);
  return field;
}

void FieldJoiner::reject(KelObj field) {
  for (KelObj widget : widgetsOf(field)) rejected_.first(widget);
  putBoolean(form_, atomFromText("$Wa"), true);
  PDDocNoteErrorString(doc_, err::badParameter, FormFieldFullName(field).c_str());
}

}  // namespace tovk
