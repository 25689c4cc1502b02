/* The form dictionary of a document that takes in fields of another, with its default appearance (DA),
 * quadding (Q) and resources (DR). */
#pragma once

#include "editing/forms/field_keys.h"
#include "editing/merge/context.h"

namespace tovk {

/* The catalog's form dictionary, direct or not; the null object when there is none. */
KelObj FormGetFormDict(PDDoc doc);
/* False also for a form that is marked as being of an early, incompatible version. */
bool FormIsFormDict(KelObj form);
/* Gives the target a form, or takes the version mark off the one that it has. Unless it has a DA it gets the
 * DA and Q of the source, or Helvetica when the source has no DA either. */
KelObj FormCreateFormDict(PDMergeCtx& context, KelObj sourceForm);
/* Adds the font of the form's DA to its resources, if that is a standard font which they lack. */
void supplyDefaultFont(KelObj form);

/* Brings the default resources of the source's form into the target's. */
class DefaultResourceMerge {
 public:
  /* Copies the resources whose names `form` lacks. Another font under a name that it has gets a new name. */
  DefaultResourceMerge(PDMergeCtx& context, KelObj sourceForm, KelObj form);

  /* The DA and Q that arriving top-level fields had inherited, as objects of the target. */
  InheritedValues inheritedValues();
  /* Makes the DA of each field in the tree follow the fonts that got new names. */
  void renameFontsIn(KelObj root);

 private:
  void addFont(KelObj fonts, const String& name, KelObj font);
  KelObj withNewFontName(KelObj appearance);

  PDMergeCtx& context_;
  KelObj sourceForm_;
  Map<String, String> fontSuffixes_;      /* by the old name */
  HashMap<uint64_t, KelObj> appearances_; /* what became of indirect strings */
};

}  // namespace tovk
