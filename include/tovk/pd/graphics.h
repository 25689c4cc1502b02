/* The text, paths and inline images that the walks of tovk/pd/enumeration.h hand to their callbacks. A handle
 * is valid until its callback returns. A function that is given another kind of handle than it names raises
 * kBXErrInternal.
 *
 * BXFixed ends at 32,767. Far down a long web page, whose content counts from the top of the first sheet,
 * only PDGraphicGetBBox gives the right place.
 *
 * Records are filled up to `size` bytes. A size below the stated minimum raises kBXErrBadParameter. */
#ifndef TOVK_PD_GRAPHICS_H
#define TOVK_PD_GRAPHICS_H

#include "tovk/pd/fonts.h"
#include "tovk/pd/xobjects.h"

typedef struct PDGraphicRec* PDGraphic;
typedef PDGraphic PDText;
typedef PDGraphic PDPath;
typedef PDGraphic PDInlineImage;

/* ---- Any of the three ---- */

enum { kPDGraphicColorValues = 4, kPDGraphicDashes = 10 };

typedef struct PDGraphicStateRecord {
  BXFixedMatrix ctm;
  BXFixed fillColor[kPDGraphicColorValues]; /* the first four components */
  BXFixed strokeColor[kPDGraphicColorValues];
  BXAtom fillFamily; /* of the color space: DeviceRGB, ICCBased, Pattern... */
  BXAtom strokeFamily;
  BXFixed flatness;
  int32_t lineCap;
  BXFixed dashPhase;
  int32_t dashCount; /* a longer pattern is cut to what `dash` holds */
  BXFixed dash[kPDGraphicDashes];
  int32_t lineJoin;
  BXFixed lineWidth;
  BXFixed miterLimit;
} PDGraphicStateRecord;

/* Stores a box that holds all that the object marks, with the current matrix applied and without clipping. */
TOVK_API void PDGraphicGetBBox(PDGraphic graphic, BXFixedRect* box);

/* Stores the current transformation matrix. In an annotation it includes the placement on the page. */
TOVK_API void PDGraphicGetCurrentMatrix(PDGraphic graphic, BXFixedMatrix* matrix);

/* Stores the graphics state. `size` must cover the whole record. */
TOVK_API void PDGraphicGetState(PDGraphic graphic, PDGraphicStateRecord* state, int32_t size);

/* ---- Text: one Tj, TJ, ' or " ---- */

typedef struct PDTextStateRecord {
  PDFont font;
  BXFixed charSpacing;
  BXFixed wordSpacing;
  BXFixed horizontalScale; /* as a fraction: 1 is 100 % */
  BXFixed leading;
  BXFixed rise;
  BXFixed fontSize;
  int32_t renderMode;
  BXFixedMatrix textMatrix; /* before the first glyph */
} PDTextStateRecord;

/* Stores the text state. `size` must reach at least to the end of renderMode. */
TOVK_API void PDTextGetState(PDText text, PDTextStateRecord* state, int32_t size);

/* `adjustment` is the move along the writing direction that the numbers before the string in a TJ array make:
 * their sum x -Th / 1000, in units of the font size (Th is the horizontal scaling). A string without a number
 * directly before it repeats the previous value; the first one gets 0. */
typedef BXBool (*PDStringEnumProc)(PDFont font, const char* bytes, int32_t length, BXFixed adjustment,
                                   void* clientData);

/* Calls `procedure` for each string that the operator shows. Returns 0 when the procedure stopped that. */
TOVK_API BXBool PDTextEnum(PDText text, PDStringEnumProc procedure, void* clientData);

/* ---- Paths ---- */

/* One callback for each operator; one that is NULL is not called. Points are as the content has them. */
typedef struct PathEnumMonitor {
  uint32_t size; /* not read */
  BXBool (*moveToProc)(const BXFixedPoint* point, void* clientData);
  BXBool (*lineToProc)(const BXFixedPoint* point, void* clientData);
  BXBool (*curveToProc)(const BXFixedPoint* control1, const BXFixedPoint* control2, const BXFixedPoint* end,
                        void* clientData);
  BXBool (*curveToVProc)(const BXFixedPoint* control2, const BXFixedPoint* end, void* clientData);
  BXBool (*curveToYProc)(const BXFixedPoint* control1, const BXFixedPoint* end, void* clientData);
  BXBool (*rectProc)(const BXFixedPoint* corner, const BXFixedPoint* widthAndHeight, void* clientData);
  BXBool (*closePathProc)(void* clientData);
} PathEnumMonitor;

/* Reports the segments of the path in order, until a callback returns 0. */
TOVK_API void PDPathEnum(PDPath path, const PathEnumMonitor* monitor, void* clientData);

enum {
  kPDPathClose = 0x1, /* s, b and b* close the path before they paint it */
  kPDPathStroke = 0x2,
  kPDPathFill = 0x4,
  kPDPathEOFill = 0x8,
  kPDPathClip = 0x10,
  kPDPathEOClip = 0x20
};

/* Returns what is done with the path, as kPDPath flags: 0 for n alone. */
TOVK_API uint32_t PDPathGetPaintOp(PDPath path);

/* ---- Inline images ---- */

/* Stores the attributes. `size` must cover the whole record. An image mask counts as DeviceGray, and `decode`
 * holds the default when the image has no Decode. */
TOVK_API void PDInlineImageGetAttrs(PDInlineImage image, PDImageAttrRecord* attrs, int32_t size);

/* Copies the decoded samples; what the content lacks of them is zero. Raises kBXErrBadParameter when `size`
 * is less than the image's dataLength. */
TOVK_API void PDInlineImageGetData(PDInlineImage image, uint8_t* buffer, int32_t size);

/* Copies the color table: hival + 1 colors of the base space, one byte for each component. Raises
 * kBXErrBadParameter when `size` is less than that, and when the color space is not Indexed. */
TOVK_API void PDInlineImageColorSpaceGetIndexLookup(PDInlineImage image, uint8_t* buffer, int32_t size);

#endif
