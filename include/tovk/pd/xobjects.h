/* The images and forms that PDPageEnumResources and PDFormEnumResources hand to their callback. A handle is
 * valid until that returns; another kind of handle raises kBXErrInternal. An entry that is missing or has the
 * wrong type raises as the functions of tovk/kel.h do, unless something else is said. */
#ifndef TOVK_PD_XOBJECTS_H
#define TOVK_PD_XOBJECTS_H

#include "tovk/pd/types.h"

typedef struct PDXObjectRec* PDXObject;
typedef PDXObject PDForm;
typedef PDXObject PDImage;

/* ---- Any XObject ---- */

/* Returns its stream, which belongs to the document. */
TOVK_API KelObj PDXObjectGetKelObj(PDXObject xobject);

/* Returns its Subtype: Image, Form or PS. */
TOVK_API BXAtom PDXObjectGetSubtype(PDXObject xobject);

/* Returns its Length: the bytes of the data as it is stored, encoded. */
TOVK_API int32_t PDXObjectGetDataLength(PDXObject xobject);

typedef void (*PDXObjectDataProc)(const uint8_t* bytes, int32_t count, void* clientData);

/* Passes the decoded data to `procedure`, at most 1,024 bytes at a time. An external file that the stream
 * names is not read. */
TOVK_API void PDXObjectGetData(PDXObject xobject, PDXObjectDataProc procedure, void* clientData);

/* `decodeParms` is the null object for a filter without parameters. Returns 0 to stop. */
typedef BXBool (*PDXObjectFilterProc)(const char* filter, KelObj decodeParms, void* clientData);

/* Calls `procedure` for each filter, in the order of decoding. */
TOVK_API void PDXObjectEnumFilters(PDXObject xobject, PDXObjectFilterProc procedure, void* clientData);

/* ---- Images ---- */

enum { kPDImageDecodeValues = 8 };

typedef struct PDImageAttrRecord {
  int32_t width;
  int32_t height;
  int32_t bitsPerComponent;
  BXBool imageMask;
  BXBool interpolate;
  BXBool hasDecode;
  BXFixed decode[kPDImageDecodeValues]; /* the first values of Decode; the rest is 0 */
  BXAtom colorSpaceName; /* the color space's family, such as DeviceRGB; 0 without a color space */
  BXBool isIndexed;
  int32_t hival; /* the highest index of an Indexed space */
  KelObj colorSpace;
  int32_t dataLength; /* bytes of the decoded samples */
  int32_t components;
} PDImageAttrRecord;

/* Stores the first `size` bytes of the attributes. Without a color space, as in an image mask, components and
 * dataLength are 0; dataLength is also 0 for 16 bits per component. Raises kBXErrBadParameter when `size`
 * ends before the end of dataLength, and kBXErrOutOfRange when dataLength cannot hold the length. */
TOVK_API void PDImageGetAttrs(PDImage image, PDImageAttrRecord* attrs, int32_t size);

/* Copies the color table: hival + 1 colors of the base space, one byte for each component. Raises
 * kBXErrBadParameter when the table does not fit into `size` bytes or the color space is no valid Indexed
 * space, and kBXErrIndexedTableTooSmall when the table's stream ends early. */
TOVK_API void PDImageColorSpaceGetIndexLookup(PDImage image, uint8_t* buffer, int32_t size);

/* ---- Forms ---- */

/* Returns its FormType. Raises when the form has none. */
TOVK_API int32_t PDFormGetFormType(PDForm form);

/* Stores its BBox, with the corners in the order of the file. */
TOVK_API void PDFormGetBBox(PDForm form, BXFixedRect* box);

/* Stores its Matrix. Raises when the form has none. */
TOVK_API void PDFormGetMatrix(PDForm form, BXFixedMatrix* matrix);

/* Returns its XUID array, or the null object. */
TOVK_API KelObj PDFormGetXUIDKelObj(PDForm form);

#endif
