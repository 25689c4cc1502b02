/* Elements that paint a resource: forms, shadings and PostScript XObjects. */
#ifndef TOVK_PDE_FORMS_H
#define TOVK_PDE_FORMS_H

#include "tovk/pde/objects.h"

/* Returns an element that paints a form XObject, which must have a BBox. A form without Resources is given
 * `resources` (which may be NULL, and must be of the form's document). One without Subtype, as the appearance
 * of an annotation can be, is given that. The document does not count as changed by either. */
TOVK_API PDEForm PDEFormCreateFromKelObj(const KelObj* stream, const KelObj* resources,
                                         const BXFixedMatrix* matrix);
/* Returns a new element that paints a copy of the form's stream with the form's matrix; NULL when copying
 * fails. */
TOVK_API PDEForm PDEFormCreateClone(PDEForm form);
/* Stores the stream of the form XObject. */
TOVK_API void PDEFormGetKelObj(PDEForm form, KelObj* stream);
/* Returns the form's elements, parsed on first use. The caller releases the result. Raises for a damaged
 * form: see the preference RepairContent (PDEPrefGet). In a damaged file a form can contain itself, so limit
 * the depth of a walk.
 *
 * The elements are in the form's own space. Its Matrix entry, and then the matrix of the form element, lead
 * to the content that the form is in:
 *
 *     PDEContentGetAttrs(content, &attrs, sizeof attrs);
 *     PDEElementGetMatrix((PDEElement)form, &matrix);
 *     BXFixedMatrixConcat(&toOuter, &matrix, &attrs.matrix); */
TOVK_API PDEContent PDEFormGetContent(PDEForm form);
/* Writes `content` into the form's stream, which changes every place where the form is painted. Resources is
 * replaced, and BBox grows to hold the elements that the form did not have. Those that it had and that BBox
 * cropped stay cropped: if need be, they get the old BBox as a clip. The form does not keep `content`.
 *
 * An element that was moved or removed and comes back counts as new. So to undo an edit, put the old BBox
 * back too, or the form shows what that cropped: KelDictPut for the stream of PDEFormGetKelObj. */
TOVK_API void PDEFormSetContent(PDEForm form, PDEContent content);
/* Whether the form has a Group entry. */
TOVK_API BXBool PDEFormHasXGroup(PDEForm form);
/* Returns the form's group dictionary as an object, or NULL when Group is missing or no dictionary. */
TOVK_API PDEXGroup PDEFormAcquireXGroup(PDEForm form);
/* Makes the form a transparency group. */
TOVK_API void PDEFormSetXGroup(PDEForm form, PDEXGroup group);

/* Returns the object for an XObject stream. Asking again for one stream returns the same PDEXObject with
 * another reference. */
TOVK_API PDEXObject PDEXObjectCreate(const KelObj* stream);
/* Stores the XObject's stream in `*stream`, and returns the pointer `stream`. */
TOVK_API KelObj* PDEXObjectGetKelObj(PDEXObject xObject, KelObj* stream);

/* Returns an element that paints a shading dictionary over its whole clip. The element has no graphics state
 * yet. */
TOVK_API PDEShading PDEShadingCreateFromKelObj(const KelObj* shading, const BXFixedMatrix* matrix);
/* Like PDEShadingCreateFromKelObj for a shading of the graphics layer, QEL. Its
 * dictionary is made in `doc`. */
TOVK_API PDEShading PDEShadingCreateFromQELShade(void* shade, KelDoc doc, const BXFixedMatrix* matrix);
/* Stores the shading's dictionary or stream. */
TOVK_API void PDEShadingGetKelObj(PDEShading shading, KelObj* obj);

/* Returns an element for a PostScript XObject, or NULL when `*stream` is the null object. The library keeps
 * and copies the stream, but never interprets it. */
TOVK_API PDEPS PDEPSCreateFromKelObj(const KelObj* stream);
/* For old clients: returns NULL. */
TOVK_API PDEPS PDEPSCreate(const void* attrs, uint32_t attrsSize, BXStm stream, const uint8_t* data,
                           int32_t size);
/* For old clients: leaves `attrs` as it is. */
TOVK_API void PDEPSGetAttrs(PDEPS ps, void* attrs, uint32_t size);
/* For old clients: returns 0. */
TOVK_API int32_t PDEPSGetData(PDEPS ps, uint8_t* buffer, int32_t size, int32_t offset);
/* For old clients: returns NULL. */
TOVK_API BXStm PDEPSGetDataStm(PDEPS ps);
/* For old clients: does nothing. */
TOVK_API void PDEPSSetData(PDEPS ps, const uint8_t* data, int32_t size);
/* For old clients: does nothing, and leaves `stream` open. */
TOVK_API void PDEPSSetDataStm(PDEPS ps, BXStm stream);

#endif
