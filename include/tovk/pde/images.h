/* Image elements: XObjects and inline images. The matrix of the element places the unit square.
 *
 * Decoded data comes row by row, components interleaved, each row padded to a whole byte. It never has more
 * than 8 bits per component: 16-bit and JPEG 2000 images are converted. */
#ifndef TOVK_PDE_IMAGES_H
#define TOVK_PDE_IMAGES_H

#include "tovk/pde/colors.h"

/* PDEImageAttrs.flags */
enum {
  kPDEImageExternal = 0x01, /* an XObject; otherwise inline */
  kPDEImageIsMask = 0x02,
  kPDEImageInterpolate = 0x04,
  kPDEImageHaveDecode = 0x08, /* `decode` is set */
  kPDEImageIsIndexed = 0x10,
  kPDEImageMaskedByPosition = 0x20, /* Mask is a stream */
  kPDEImageMaskedByColor = 0x40     /* Mask is an array */
};

/* A flag of the data functions: the data is as the image's filters have encoded it. */
enum { kPDEImageEncodedData = 0x1 };

typedef struct PDEImageAttrs {
  uint32_t flags;
  int32_t width;
  int32_t height;
  int32_t bitsPerComponent;
  BXFixed decode[8]; /* the first 8 values of Decode; PDEImageGetDecodeArray gives all */
  BXAtom intent;     /* the rendering intent (Intent), or BXAtomNull when there is none */
} PDEImageAttrs;

/* Returns an element that paints an image XObject. An image mask is painted in `color` of `space`. For other
 * images pass NULL: their samples would be read as if they were in `space`, not in the stream's own space. To
 * give a mask another color, create a new element: the fill color of its graphics state has no effect. */
TOVK_API PDEImage PDEImageCreateFromKelObj(const KelObj* stream, const BXFixedMatrix* matrix,
                                           PDEColorSpace space, const PDEColorValue* color);
/* Creates an image from `dataStream` (which is left open) or from `data`. With kPDEImageEncodedData the
 * source has `encodedLength` bytes that are already encoded by `filters`. Without that flag, the library
 * encodes an XObject by `filters` (see PDEFilterSpec) and writes an inline image unencoded. `filters` may be
 * NULL, and so may `color`, which only masks use. `space` is required, for a mask too. Too little data raises
 * kBXErrLessImageData. kBXErrBadParameter is raised for a width or height below 1, a Pattern space for other
 * than a mask, and samples that the last filter cannot encode: JPEG takes 8 bits, CCITT and JBIG2 take 1, and
 * JBIG2 only one component. */
TOVK_API PDEImage PDEImageCreate(const PDEImageAttrs* attrs, uint32_t attrsSize, const BXFixedMatrix* matrix,
                                 uint32_t flags, PDEColorSpace space, const PDEColorValue* color,
                                 const PDEFilterArray* filters, BXStm dataStream, const void* data,
                                 int32_t encodedLength);

/* Stores the attributes of the image. Where JPEG or JPEG 2000 data has another width than the dictionary
 * says, the width and height are those of the data. The attributes are read once: later changes of the
 * dictionary from outside are not seen. */
TOVK_API void PDEImageGetAttrs(PDEImage image, PDEImageAttrs* attrs, uint32_t size);
/* Whether the image is an XObject. */
TOVK_API BXBool PDEImageIsKelObj(PDEImage image);
/* Stores the stream of an XObject, or the dictionary of an inline image that was parsed; for an inline image
 * that PDEImageCreate made, the null object. `obj` may be NULL. */
TOVK_API void PDEImageGetKelObj(PDEImage image, KelObj* obj);
/* Returns the color space of the decoded data, borrowed; a device space where that of the dictionary does not
 * fit JPEG data. For an image mask, returns the space that the mask is painted in; NULL for an inline one
 * that PDEImageCreate made. */
TOVK_API PDEColorSpace PDEImageGetColorSpace(PDEImage image);
/* Sets the color space without converting the data. Does nothing to an inline image mask that PDEImageCreate
 * made. */
TOVK_API void PDEImageSetColorSpace(PDEImage image, PDEColorSpace space);
/* Copies at most `count` values of Decode and returns how many were copied. With NULL `values`, returns how
 * many values the image's Decode array takes. */
TOVK_API int32_t PDEImageGetDecodeArray(PDEImage image, BXFixed* values, int32_t count);
/* Sets Decode of an XObject; values beyond those that the array takes are ignored. Raises kBXErrBadParameter
 * for an inline image, and when there are no values. */
TOVK_API void PDEImageSetDecodeArray(PDEImage image, const BXFixed* values, int32_t count);
/* Copies at most `count` values of Matte and returns how many; with NULL `values`, how many there are. */
TOVK_API int32_t PDEImageGetMatteArray(PDEImage image, BXFixed* values, int32_t count);
/* Sets Matte of an XObject. Raises kBXErrBadParameter for an inline image, and when there are no values. */
TOVK_API void PDEImageSetMatteArray(PDEImage image, const BXFixed* values, int32_t count);
/* Whether an XObject has a soft-mask image. */
TOVK_API BXBool PDEImageHasSMask(PDEImage image);
/* Returns the soft-mask image as a new element, which the caller releases; NULL when there is none. */
TOVK_API PDEImage PDEImageGetSMask(PDEImage image);
/* Makes `mask` the soft-mask image of `image`. Does nothing unless both are XObjects. */
TOVK_API void PDEImageSetSMask(PDEImage image, PDEImage mask);
/* Returns the number of filters, and stores all of them unless `filters` is NULL. */
TOVK_API int32_t PDEImageGetFilterArray(PDEImage image, PDEFilterArray* filters);
/* Returns FlateDecode or JPXDecode when an XObject has that filter, else Unknown. */
TOVK_API BXAtom PDEImageGetType(PDEImage image);

/* ---- Data ---- */

/* Returns whether the image is an inline image that holds encoded data. If so, stores the length of the data
 * in bytes unless `encodedLength` is NULL. */
TOVK_API BXBool PDEImageDataIsEncoded(PDEImage image, uint32_t* encodedLength);
/* Returns the length of the decoded data in bytes. */
TOVK_API int32_t PDEImageGetDataLen(PDEImage image);
/* Copies the PDEImageGetDataLen bytes of decoded data; if PDEImageDataIsEncoded is true, copies the encoded
 * data instead. `flags` is not read. Too little data raises kBXErrLessImageData. */
TOVK_API void PDEImageGetData(PDEImage image, uint32_t flags, void* buffer);
/* Replaces the data by PDEImageGetDataLen decoded bytes, or with kPDEImageEncodedData by `encodedLength`
 * encoded ones. Decoded data for a JPEG, JBIG2 or JPEG 2000 image is stored with FlateDecode; an alpha
 * channel inside the old JPEG 2000 data is lost. */
TOVK_API void PDEImageSetData(PDEImage image, uint32_t flags, const void* data, int32_t encodedLength);
/* Opens the data of an XObject; close it with BXStmClose. With kPDEImageEncodedData it comes as it is stored,
 * but that of a 16-bit image is always decoded. */
TOVK_API BXStm PDEImageGetDataStm(PDEImage image, uint32_t flags);
/* Replaces the data of an XObject, and its filters unless `filters` is NULL. Takes over `stream` and closes
 * it. */
TOVK_API void PDEImageSetDataStm(PDEImage image, uint32_t flags, const PDEFilterArray* filters, BXStm stream);

/* ---- Read-only views of the stored data, whose samples may have 16 bits ---- */

/* Returns a new view, or NULL unless the image's type is FlateDecode. */
TOVK_API PDEImageFlate PDEImageAcquireImageFlate(PDEImage image);
/* Stores the image's stream. */
TOVK_API void PDEImageFlateGetKelObj(PDEImageFlate view, KelObj* stream);
/* Stores the attributes with the number of bits per component that the file has, even 16. kPDEImageIsMask is
 * never set.
 * An image without BitsPerComponent gives 1, and one without Intent gives RelativeColorimetric. */
TOVK_API void PDEImageFlateGetAttrs(PDEImageFlate view, PDEImageAttrs* attrs, uint32_t size);
/* Returns the space of the ColorSpace entry. */
TOVK_API PDEColorSpace PDEImageFlateAcquireColorSpace(PDEImageFlate view);
/* Opens the data, decoded unless kPDEImageEncodedData is given; close it with BXStmClose. */
TOVK_API BXStm PDEImageFlateGetDataStm(PDEImageFlate view, uint32_t flags);

enum { kPDEMaxJPXComponents = 24 };

/* All zero for an image that cannot be read. */
typedef struct PDEImageJPXAttrs {
  uint32_t filled; /* 1 if the image could be read */
  int32_t width;   /* sizes are in pixels */
  int32_t height;
  uint32_t tileWidth;
  uint32_t tileHeight;
  int32_t highestResolution; /* the number of resolution levels */
  int32_t numComponents;
  int32_t depths[kPDEMaxJPXComponents]; /* the bits per sample of each component */
  int32_t reserved[24];
} PDEImageJPXAttrs;

/* Returns a new view, or NULL unless the image's type is JPXDecode. */
TOVK_API PDEImageJPX PDEImageAcquireImageJPX(PDEImage image);
/* Stores the image's stream. */
TOVK_API void PDEImageJPXGetKelObj(PDEImageJPX view, KelObj* stream);
/* Stores what the JPEG 2000 data says about itself. */
TOVK_API void PDEImageJPXGetAttrs(PDEImageJPX view, PDEImageJPXAttrs* attrs, uint32_t size);
/* Returns the space of the ColorSpace entry, or NULL without one. */
TOVK_API PDEColorSpace PDEImageJPXAcquireColorSpace(PDEImageJPX view);
/* Opens the decoded data; close it with BXStmClose. Returns NULL for an image that cannot be read. */
TOVK_API BXStm PDEImageJPXGetDataStm(PDEImageJPX view);
/* Returns the number of color specifications in the data. */
TOVK_API int32_t PDEImageJPXGetNumColorSpaces(PDEImageJPX view);
/* Returns the color specification that has the highest precedence, or NULL when there is none. */
TOVK_API JPXColorSpace PDEImageJPXAcquireJPXColorSpace(PDEImageJPX view);
/* Whether the data has a palette. */
TOVK_API BXBool PDEImageJPXHasPalette(PDEImageJPX view);
/* Returns the palette of the JPEG 2000 data, or NULL when there is none. */
TOVK_API JPXPalette PDEImageJPXAcquirePalette(PDEImageJPX view);

#endif
