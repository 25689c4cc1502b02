/* The default appearance (DA), quadding (Q) and resources (DR) of a form that takes in fields of another. */
#pragma once

#include "editing/merge/context.h"

namespace tovk {

/* A new dictionary for Helvetica in PDFDocEncoding. */
KelObj newDefaultTextFont(KelDoc doc);

/* Gives the target a form with the source's DA and Q, or with Helvetica when the source has no DA. */
KelObj FormCreateFormDict(PDMergeCtx& context, KelObj sourceForm);
/* Copies the resources whose names `form` lacks. */
void mergeDefaultResources(PDMergeCtx& context, KelObj sourceForm, KelObj form);
/* Gives an arriving top-level field the DA and Q of its old form, where the new one has others. */
void keepFormDefaults(PDMergeCtx& context, KelObj sourceForm, KelObj form, KelObj field);

}  // namespace tovk
