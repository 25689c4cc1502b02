/* An index of a form's fields by fully qualified name, for insertions of pages. The next insertion uses it
 * again unless the form has changed, so that joining many forms one by one takes linear time.
 *
 * Full names are never concatenated: a record is keyed by its parent record and its partial name. So the
 * cost is linear in the size of the form, however deep its tree is. */
#pragma once

#include <deque>

#include "editing/forms/field_keys.h"

namespace tovk {

/* The record of one fully qualified field name. The record of the empty name stands for the form itself. */
struct FormFieldRec {
  /* The topmost field of that name; null if there is none, as for "a" when a field's T is "a.b". */
  KelObj dict = kelNullObj;
  KelObj parentDict = kelNullObj;
  KelObj siblings = kelNullObj; /* the Kids or Fields array that holds `dict` */
  int32_t position = 0;         /* index of `dict` in `siblings` */
  InheritedValues values;       /* the values that the field's kids inherit */
  BXAtom fieldType = BXAtomNull;
  bool hasWidgets = false; /* some widget has exactly this full name */
  bool hasNamedKids = false;
  bool isNew = false; /* the field came with the inserted pages */

  bool exists() const { return !isNull(dict); }
  bool isTerminal() const { return !hasNamedKids && (hasWidgets || fieldType != BXAtomNull); }
};

class FormFieldIndex : public BXAlloc {
 public:
  /* Indexes the form's field tree. A field reached twice is indexed once, and direct fields are made
   * indirect. Raises tooComplex when the names exceed the size limit. */
  explicit FormFieldIndex(KelObj form);

  FormFieldRec& root() { return records_.front(); }
  /* Returns the parts of the field's T (see partialNames). Raises tooComplex when the names read so far
   * exceed the size limit; many fields can share one long T. */
  Vector<String> readNames(KelObj field);
  /* Returns the record for `name` under `parent`, creating it if needed. */
  FormFieldRec& FormFieldRecRegister(FormFieldRec& parent, const String& name);
  /* Returns a new record that cannot be looked up by name. */
  FormFieldRec& newRecord() { return records_.emplace_back(); }

  /* Associates a field or widget dictionary with the record of its full name. */
  void assign(KelObj dict, FormFieldRec& record);
  /* Returns the record of a field or widget; null for a dictionary that is not in the index. */
  FormFieldRec* FormFieldRecFind(KelObj dict) const;

  /* Call this for a field that a new index of the form would show otherwise. */
  void becomeInexact() { isExact_ = false; }
  /* Call this after all changes that an insertion makes to the form. */
  void finishInsertion(KelObj form);
  /* Returns whether the index still shows what the form holds. If so, no field is new any more. */
  bool startInsertion(KelObj form);

 private:
  struct Level {
    KelObj dict, kids;
    FormFieldRec* record;
    InheritedValues values;
  };
  void countNameBytes(uint64_t bytes);
  void watch(KelObj obj);
  void addField(const Level& parent, int32_t position, Vector<Level>& pending);

  std::deque<FormFieldRec, Allocator<FormFieldRec>> records_;
  Map<std::pair<const FormFieldRec*, String>, FormFieldRec*> byName_;
  HashMap<uint64_t, FormFieldRec*> byDict_;
  uint64_t nameBytes_ = 0;

  bool isExact_ = true;
  Vector<KelObj> watched_; /* the fields, widgets and indirect Kids arrays */
  /* After the last insertion: the form's Fields and its elements, and what KelDocTouch returned. */
  KelObj fields_ = kelNullObj;
  Vector<KelObj> topmost_;
  uint32_t stamp_ = 0;
};

}  // namespace tovk
