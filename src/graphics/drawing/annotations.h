/* Which annotations are drawn with a page, in which order, and with which appearance. */
#pragma once

#include <span>

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

/* The `mode` that a handler's GetAppearance is called with. */
enum AppearanceMode : uint32_t { withContents = 1, withoutContents = 2 };

/* The appearance stream; the null object when the annotation is not displayed, or not printed. */
KelObj AnnotGetDrawAppearance(PDAnnot annot, bool printing, AppearanceMode mode);
/* False without a Subtype, and when the subtype's handler declines. */
bool AnnotHandlerWantsDraw(PDAnnot annot);

/* Form fields and the like, which are drawn also when other annotations are not. */
bool isPartOfDocument(PDAnnot annot);
/* All annotations of the page when one of them would be drawn, else 0. */
int32_t PDPageCountDrawableAnnots(PDPage page, bool countAll, bool stampsToo);

/* Whether all annotations of the page, if any, are links without an appearance, as in most manuals. They are
 * not loaded for this. */
bool hasOnlyBareLinks(PDPage page);

Vector<PDAnnot> PDPageGetAnnotsInPageOrder(PDPage page);
/* Lower layers first, and without replies. Empty `subtypes` stand for all. */
Vector<PDAnnot> PDPageGetAnnotsInLayerOrder(PDPage page, std::span<const BXAtom> subtypes = {});

}  // namespace tovk
