/* Places arriving fields in a form. Equal full names mean one field: it keeps its value, and gains the
 * arriving widgets as kids. */
#pragma once

#include "editing/forms/fields.h"

namespace tovk {

class FieldJoiner {
 public:
  FieldJoiner(PDDoc doc, KelObj form) : doc_(doc), form_(form), index_(indexFields(form)) {}

  /* Takes a top-level field as pruneToWidgets leaves it. Errors are noted on the document. */
  void add(KelObj root);

  const FormFieldIndex& index() const { return index_; }
  /* Widgets that are in no field, since their name belongs to a field of another type. */
  const Visited& rejected() const { return rejected_; }

 private:
  struct Arrival {
    KelObj field;
    KelObj parent; /* in the form; null at the top */
    String parentName;
  };

  void place(Arrival arrival);
  bool descendDottedName(Arrival& arrival, String& partial);
  void queueKids(KelObj field, KelObj parent, const String& parentName);
  void attach(KelObj field, KelObj parent);
  void join(KelObj& existing, KelObj field);
  KelObj split(KelObj widget);
  void reject(KelObj field);

  PDDoc doc_;
  KelObj form_;
  FormFieldIndex index_;
  Vector<Arrival> pending_;
  Visited rejected_;
};

}  // namespace tovk
