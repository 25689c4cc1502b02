/* Painting copies of form XObjects. The exported PDEContentAddPage is declared in tovk/pde/page_content.h. */
#pragma once

#include "content/elements/form.h"

namespace tovk {

/* Copies the form XObject `form` into `doc`, and returns an element that paints the copy; null when the form
 * has no BBox. `matrix` maps the space of the BBox to that of the element: it takes the place of the form's
 * Matrix. */
ElementRef copyOfForm(KelDoc doc, KelObj form, KelObj resources, const PDEDoubleMatrix& matrix);

}  // namespace tovk
