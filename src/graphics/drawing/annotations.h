/* Which annotations are drawn with a page, in which order, and with which appearance. */
#pragma once

#include <span>

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

/* The `mode` passed to an annotation handler's GetAppearance: whether the page contents are drawn too. */
enum AppearanceMode : uint32_t { withContents = 1, withoutContents = 2 };

/* The appearance stream; the null object when the annotation is not displayed, or not printed. */
KelObj AnnotGetDrawAppearance(PDAnnot annot, bool printing, AppearanceMode mode);
/* Returns false for an annotation without a Subtype, and when the subtype's handler declines to draw it. */
bool AnnotHandlerWantsDraw(PDAnnot annot);

/* Whether the annotation counts as document content, as form fields do. Such annotations are drawn even
 * when the others are turned off. */
bool isPartOfDocument(PDAnnot annot);
/* Returns the number of annotations on the page. Without `countAll`, returns 0 unless one of them is part of
 * the document or, with `stampsToo`, is a stamp or a watermark. */
int32_t PDPageCountDrawableAnnots(PDPage page, bool countAll, bool stampsToo);

/* Whether every annotation of the page, if any, is a link without an appearance. The dictionaries are read
 * without being added to the object cache. */
bool hasOnlyBareLinks(PDPage page);

Vector<PDAnnot> PDPageGetAnnotsInPageOrder(PDPage page);
/* Returns the annotations without replies, sorted by the drawing layer that their handlers give them,
 * lowest first. An empty `subtypes` selects all subtypes. */
Vector<PDAnnot> PDPageGetAnnotsInLayerOrder(PDPage page, std::span<const BXAtom> subtypes = {});

}  // namespace tovk
