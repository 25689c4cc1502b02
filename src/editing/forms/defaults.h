/* Sets up the interactive form dictionary of a document (the target) when fields of another (the source)
 * are added: the default appearance (DA), quadding (Q) and default resources (DR). */
#pragma once

#include "editing/forms/field_keys.h"
#include "editing/merge/context.h"

namespace tovk {

/* The catalog's form dictionary, direct or not; the null object when there is none. */
KelObj FormGetFormDict(PDDoc doc);
/* Whether `form` is a dictionary without a "version mark": a number under the key AcroForm, which
 * identifies an early, incompatible kind of form. */
bool FormIsFormDict(KelObj form);
/* Creates the target's form dictionary, or removes the version mark from the existing one, and returns it.
 * A form without DA gets the source's DA and Q, or Helvetica if the source has no DA either. */
KelObj FormCreateFormDict(PDMergeCtx& context, KelObj sourceForm);
/* Adds the font named in the form's DA to DR, if it is a standard font and missing there. */
void supplyDefaultFont(KelObj form);

/* Brings the default resources of the source's form into the target's. */
class DefaultResourceMerge {
 public:
  /* Copies the resources whose names `form` lacks. A different font whose name is already taken is added
   * under a new name. */
  DefaultResourceMerge(PDMergeCtx& context, KelObj sourceForm, KelObj form);

  /* Some producers put the font that a widget's DA names only into its appearance. Adds it to `form`, for
   * viewers that make the appearance anew. `widgets` are those of the target. */
  void addFontsOf(const Vector<KelObj>& widgets, KelObj form);
  /* Returns the DA and Q that top-level fields inherited from the source's form, copied into the target. */
  InheritedValues inheritedValues();
  /* Rewrites the DA of each field in the tree to use the new names of renamed fonts. */
  void renameFontsIn(KelObj root);

 private:
  using FontComparison = bool (*)(KelObj, KelObj);
  void addFont(KelObj fonts, const String& name, KelObj font, FontComparison isSame);
  KelObj withNewFontName(KelObj appearance);

  PDMergeCtx& context_;
  KelObj sourceForm_;
  Map<String, String> fontSuffixes_;      /* old font name -> suffix appended to it */
  HashMap<uint64_t, KelObj> appearances_; /* cache for withNewFontName, by string identity */
};

}  // namespace tovk
