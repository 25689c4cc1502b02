/* Adds the fields of inserted pages (the "arriving" fields) to the interactive form of the target
 * document, parents before kids. The "source" is the document that the pages came from.
 *
 * Fields with the same full name become one: the existing field keeps its value, if it has one, and gains the
 * arriving widgets as kids. A field that gets a new parent stores the values it used to inherit. */
#pragma once

#include <span>

#include "editing/forms/field_index.h"
#include "editing/merge/context.h"

namespace tovk {

class FieldJoiner {
 public:
  FieldJoiner(PDDoc doc, KelObj form, FormFieldIndex& index) : doc_(doc), form_(form), index_(index) {}

  /* Adds a field tree prepared by makeFieldTrees (arrivals.h). `defaults` are the values that `root`
   * inherited from the source's form. A damaged field, or one that clashes with the form, is left out,
   * which is noted on the document. */
  void add(KelObj root, const InheritedValues& defaults);

  /* An arriving parent field that was merged into another field is no longer part of the form. This makes
   * the references to it in the copied objects, such as the Fields of a ResetForm action, refer to that other
   * field. Call it after the last `add`. */
  void redirectReferences(const Vector<ObjectPair>& copies);

  /* The widgets that could not be placed, mostly because a field of another type has their name. */
  const Visited& rejected() const { return rejected_; }

 private:
  struct Arrival {
    KelObj field;
    FormFieldRec* parent;
    InheritedValues values;          /* the field's effective values in the source */
    bool joins = false;              /* the field's old parent was merged into `parent` */
    KelObj exportValue = kelNullObj; /* for a button: its entry in the old parent's Opt */
  };

  void place(const Arrival& arrival);
  void fillIfBlank(FormFieldRec& record, const Arrival& arrival);
  void placeNameless(const Arrival& arrival);
  void placeNew(Arrival arrival, const Vector<String>& names, std::span<FormFieldRec* const> path);
  void adopt(const Arrival& arrival, FormFieldRec& record);
  void queueKids(const Arrival& arrival, FormFieldRec& parent, bool joins);
  void attach(KelObj field, FormFieldRec& parent);
  void takeAlong(const Arrival& arrival, const FormFieldRec& parent, FieldKey key);
  bool areEqual(KelObj a, KelObj b);
  KelObj forAnotherContainer(KelObj value);

  void joinWidget(const Arrival& arrival, FormFieldRec& record);
  void giveUpFieldEntries(const Arrival& arrival, const FormFieldRec& record, const InheritedValues& present);
  void removeFieldActions(KelObj widget, KelObj field);
  void joinOptions(const Arrival& arrival, FormFieldRec& record);
  void split(FormFieldRec& record);
  void reject(KelObj field, BXErrorCode reason);

  PDDoc doc_;
  KelObj form_;
  FormFieldIndex& index_;
  std::deque<Arrival, Allocator<Arrival>> pending_;
  HashMap<uint64_t, KelObj> sharedValues_; /* indirect copies of long direct values */
  Map<std::pair<uint64_t, uint64_t>, bool> comparisons_;
  Map<std::pair<uint64_t, Vector<BXAtom>>, KelObj> remainingActions_; /* cache for removeFieldActions */
  /* The record of the field that took over the kids of an arriving field, keyed by the latter's identity. */
  HashMap<uint64_t, const FormFieldRec*> successors_;
  Visited rejected_;
  bool anyRejected_ = false;
};

}  // namespace tovk
