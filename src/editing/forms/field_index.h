/* The fields of a form by their full names. It is built for one insertion of pages, and dropped after it.
 *
 * Full names are never put together: a record is found under the record of the name before its last dot. So
 * the cost is linear in the size of the form, however deep its tree is. */
#pragma once

#include <deque>

#include "editing/forms/field_keys.h"

namespace tovk {

/* One full name. The record of the empty name stands for the form itself. */
struct FormFieldRec {
  KelObj dict = kelNullObj; /* the topmost of that name; null when it is only part of a T like "a.b" */
  KelObj parentDict = kelNullObj;
  KelObj siblings = kelNullObj; /* the Kids or Fields array that holds `dict` */
  int32_t position = 0;         /* in that array */
  InheritedValues values;       /* that its kids inherit */
  BXAtom fieldType = BXAtomNull;
  bool hasWidgets = false; /* that bear this very name */
  bool hasNamedKids = false;
  bool isNew = false; /* it came with the pages */

  bool exists() const { return !isNull(dict); }
  bool isTerminal() const { return !hasNamedKids && (hasWidgets || fieldType != BXAtomNull); }
};

class FormFieldIndex {
 public:
  /* Reads the form's tree. A field that is met twice counts once, and direct fields become indirect. Raises
   * tooComplex for names beyond the limit. */
  explicit FormFieldIndex(KelObj form);

  FormFieldRec& root() { return records_.front(); }
  /* The record of parent.name, which is made when it is missing. */
  FormFieldRec& FormFieldRecRegister(FormFieldRec& parent, const String& name);
  /* A record that no name leads to. */
  FormFieldRec& newRecord() { return records_.emplace_back(); }

  /* Notes that a field or widget dictionary bears the record's name. */
  void assign(KelObj dict, FormFieldRec& record) { byDict_[KelObjIdentity(dict)] = &record; }
  /* Null for a dictionary that is not in the tree. */
  FormFieldRec* FormFieldRecFind(KelObj dict) const;

 private:
  struct Level {
    KelObj dict, kids;
    FormFieldRec* record;
    InheritedValues values;
  };
  void addField(const Level& parent, int32_t position, Vector<Level>& pending);

  std::deque<FormFieldRec, Allocator<FormFieldRec>> records_;
  Map<std::pair<const FormFieldRec*, String>, FormFieldRec*> byName_;
  HashMap<uint64_t, FormFieldRec*> byDict_;
  uint64_t nameBytes_ = 0;
};

}  // namespace tovk
