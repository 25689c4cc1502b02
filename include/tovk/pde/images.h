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
  kPDEImageHaveDecode = 0x08,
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
  BXFixed decode[8];
  BXAtom intent; /* BXAtomNull: none */
} PDEImageAttrs;

/* Places an image XObject. An image mask is painted in `color` of `space`; otherwise both may be NULL. */
TOVK_API PDEImage PDEImageCreateFromKelObj(const KelObj* stream, const BXFixedMatrix* matrix,
                                           PDEColorSpace space, const PDEColorValue* color);
/* Makes an image from `dataStream` (left open) or `data`. With kPDEImageEncodedData these are `encodedLength`
 * bytes as `filters` has encoded them. Without it an XObject is encoded by `filters` (see PDEFilterSpec), and
 * an inline image is written unencoded. `color`, for masks, and `filters` may be NULL; `space` is required,
 * for a mask too. Too little data raises kBXErrLessImageData. */
TOVK_API PDEImage PDEImageCreate(const PDEImageAttrs* attrs, uint32_t attrsSize, const BXFixedMatrix* matrix,
                                 uint32_t flags, PDEColorSpace space, const PDEColorValue* color,
                                 const PDEFilterArray* filters, BXStm dataStream, const void* data,
                                 int32_t encodedLength);

/* Stores the attributes as the first call found them. */
TOVK_API void PDEImageGetAttrs(PDEImage image, PDEImageAttrs* attrs, uint32_t size);
/* Whether the image is an XObject. */
TOVK_API BXBool PDEImageIsKelObj(PDEImage image);
/* Stores the stream, the dictionary of a parsed inline image, or the null object. `obj` may be NULL. */
TOVK_API void PDEImageGetKelObj(PDEImage image, KelObj* obj);
/* The space of the decoded data; of a mask, the space that it is painted in, or NULL. */
TOVK_API PDEColorSpace PDEImageGetColorSpace(PDEImage image);
/* Does not convert the data. An inline mask made by PDEImageCreate is left alone. */
TOVK_API void PDEImageSetColorSpace(PDEImage image, PDEColorSpace space);
/* Copies at most `count` values of Decode and returns how many; with NULL `values`, how many an array needs.
 */
TOVK_API int32_t PDEImageGetDecodeArray(PDEImage image, BXFixed* values, int32_t count);
/* Sets Decode of an XObject. */
TOVK_API void PDEImageSetDecodeArray(PDEImage image, const BXFixed* values, int32_t count);
/* Copies at most `count` values of Matte and returns how many. */
TOVK_API int32_t PDEImageGetMatteArray(PDEImage image, BXFixed* values, int32_t count);
/* Sets Matte of an XObject. */
TOVK_API void PDEImageSetMatteArray(PDEImage image, const BXFixed* values, int32_t count);
/* Whether an XObject has a soft-mask image. */
TOVK_API BXBool PDEImageHasSMask(PDEImage image);
/* Returns it as a new element, which the caller releases; or NULL. */
TOVK_API PDEImage PDEImageGetSMask(PDEImage image);
/* Does nothing unless both are XObjects. */
TOVK_API void PDEImageSetSMask(PDEImage image, PDEImage mask);
/* Returns the number of filters, and stores all of them unless `filters` is NULL. */
TOVK_API int32_t PDEImageGetFilterArray(PDEImage image, PDEFilterArray* filters);
/* Returns FlateDecode or JPXDecode when an XObject has that filter, else Unknown. */
TOVK_API BXAtom PDEImageGetType(PDEImage image);

/* ---- Data ---- */

/* Whether an inline image holds encoded data; then stores its length unless `encodedLength` is NULL. */
TOVK_API BXBool PDEImageDataIsEncoded(PDEImage image, uint32_t* encodedLength);
/* Returns the length of the decoded data in bytes. */
TOVK_API int32_t PDEImageGetDataLen(PDEImage image);
/* Copies that many bytes, or the encoded data of an inline image that holds such. `flags` is not read. Too
 * little data raises kBXErrLessImageData. */
TOVK_API void PDEImageGetData(PDEImage image, uint32_t flags, void* buffer);
/* Replaces the data by PDEImageGetDataLen decoded bytes, or with kPDEImageEncodedData by `encodedLength`
 * encoded ones. Decoded data for a JPEG, JBIG2 or JPEG 2000 image is stored with FlateDecode; an alpha
 * channel inside the old JPEG 2000 data is lost. */
TOVK_API void PDEImageSetData(PDEImage image, uint32_t flags, const void* data, int32_t encodedLength);
/* Opens the data of an XObject; close it with BXStmClose. */
TOVK_API BXStm PDEImageGetDataStm(PDEImage image, uint32_t flags);
/* Replaces the data of an XObject, and its filters unless `filters` is NULL. Takes over `stream` and closes
 * it. */
TOVK_API void PDEImageSetDataStm(PDEImage image, uint32_t flags, const PDEFilterArray* filters, BXStm stream);

/* ---- Read-only views of the stored data ---- */

/* Returns a new view, or NULL unless the image's type is FlateDecode. */
TOVK_API PDEImageFlate PDEImageAcquireImageFlate(PDEImage image);
/* Stores the stream. */
TOVK_API void PDEImageFlateGetKelObj(PDEImageFlate view, KelObj* stream);
/* Stores the attributes with the true number of bits, and without kPDEImageIsMask. */
TOVK_API void PDEImageFlateGetAttrs(PDEImageFlate view, PDEImageAttrs* attrs, uint32_t size);
/* Returns the space of the ColorSpace entry. */
TOVK_API PDEColorSpace PDEImageFlateAcquireColorSpace(PDEImageFlate view);
/* Opens the data, decoded unless kPDEImageEncodedData is given; close it with BXStmClose. */
TOVK_API BXStm PDEImageFlateGetDataStm(PDEImageFlate view, uint32_t flags);

enum { kPDEMaxJPXComponents = 24 };

/* All zero for an image that cannot be read. */
typedef struct PDEImageJPXAttrs {
  uint32_t filled;
  int32_t width;
  int32_t height;
  uint32_t tileWidth;
  uint32_t tileHeight;
  int32_t highestResolution;
  int32_t numComponents;
  int32_t depths[kPDEMaxJPXComponents];
  int32_t reserved[24];
} PDEImageJPXAttrs;

/* Returns a new view, or NULL unless the image's type is JPXDecode. */
TOVK_API PDEImageJPX PDEImageAcquireImageJPX(PDEImage image);
/* Stores the stream. */
TOVK_API void PDEImageJPXGetKelObj(PDEImageJPX view, KelObj* stream);
/* Stores what the JPEG 2000 data says about itself. */
TOVK_API void PDEImageJPXGetAttrs(PDEImageJPX view, PDEImageJPXAttrs* attrs, uint32_t size);
/* Returns the space of the ColorSpace entry, or NULL without one. */
TOVK_API PDEColorSpace PDEImageJPXAcquireColorSpace(PDEImageJPX view);
/* Opens the decoded data; close it with BXStmClose. Returns NULL for an image that cannot be read. */
TOVK_API BXStm PDEImageJPXGetDataStm(PDEImageJPX view);
/* Returns the number of color specifications in the data. */
TOVK_API int32_t PDEImageJPXGetNumColorSpaces(PDEImageJPX view);
/* Returns the one of the highest precedence, or NULL. */
TOVK_API JPXColorSpace PDEImageJPXAcquireJPXColorSpace(PDEImageJPX view);
/* Whether the data has a palette. */
TOVK_API BXBool PDEImageJPXHasPalette(PDEImageJPX view);
/* Returns NULL without one. */
TOVK_API JPXPalette PDEImageJPXAcquirePalette(PDEImageJPX view);

#endif
