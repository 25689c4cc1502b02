/* Drawing pages, and what follows from it: the box of a page's marks, and thumbnails.
 *
 *     PDPixelBuffer buffer = {sizeof buffer, pixels, 612, 792, 612 * 3, kPDPixelsRGB};
 *     BXFixedMatrix matrix;
 *     PDPageGetFlippedMatrix(page, &matrix);
 *     PDPrefSetAntialiasLevel(kPDAntialiasAll);
 *     PDPageDrawContentsToWindow(page, &buffer, NULL, 0, &matrix, NULL, NULL, NULL);
 *
 * A `matrix` maps the page's default user space to pixels, whose y grows from the first row to the last. An
 * `updateRect` is in default user space; only that part of the page is drawn, and NULL is all of it. A
 * `cancel` procedure may be NULL; when it returns true the call ends early, which is no error.
 *
 * A broken operator, font or image is left out, and warning handlers are told (PDContentWarning); the rest of
 * the page is drawn. Drawing changes no object. */
#ifndef TOVK_PD_DRAWING_H
#define TOVK_PD_DRAWING_H

#include "tovk/pd/types.h"

/* What a BXWarningProc gets as `information` for a warning of type kBXWarningContent. Its arguments `second`
 * to `fourth` are then the KelDoc, and the object number and generation of the content stream (0 when that is
 * not known). */
typedef struct PDContentWarning {
  uint32_t count; /* 1 */
  BXErrorCode code;
  const char* detail; /* the operator or name that is at fault; may be NULL */
} PDContentWarning;

/* ---- Where to draw ---- */

typedef enum PDPixelFormat {
  kPDPixelsGray,   /* one byte; 0 is black */
  kPDPixelsRGB,    /* three bytes */
  kPDPixelsCMYK,   /* four bytes; 0 is no ink */
  kPDPixelsBGRX,   /* blue, green, red, and a byte that becomes 255 */
  kPDPixelsIndexed /* one byte: the nearest color of the palette */
} PDPixelFormat;

/* What `window` and `displayContext` point to. The window is used when both are given. */
typedef struct PDPixelBuffer {
  uint32_t size; /* sizeof(PDPixelBuffer) */
  void* pixels;  /* the top row first */
  int32_t width, height;
  size_t rowBytes;
  PDPixelFormat format;
  const uint8_t* palette; /* for kPDPixelsIndexed: red, green and blue of each color */
  int32_t paletteCount;   /* 1 to 256 */
} PDPixelBuffer;

/* What PDPrefSetAntialiasLevel can smooth. */
enum { kPDAntialiasText = 0x1, kPDAntialiasLineArt = 0x2, kPDAntialiasImages = 0x10, kPDAntialiasAll = 0x13 };

/* ---- What to draw ---- */

/* The `flags` of the drawing functions. Bits without a name are ignored. */
enum {
  kPDDrawBackground = 0x1, /* paint the page in the paper color first */
  /* These two draw a page in two passes, so that its text appears before its images are decoded. The first
   * leaves out forms and image XObjects. The second draws those, and again the text and inline images that
   * lie over them. Paths that lie over an XObject stay covered by it. */
  kPDDrawSkipXObjects = 0x4,
  kPDDrawXObjectsOnly = 0x8,
  /* Do not report an error of the port that is drawn into. Also turns off the two flags above. */
  kPDDrawIgnorePortError = 0x10,
  /* In a file that is still arriving, drawing ends quietly at the first content stream, font or image whose
   * data have not arrived. Without this flag it waits for them. */
  kPDDrawWithoutWaiting = 0x20,
  /* Draw the annotations too: those that have an appearance (AP). The library makes none by itself. */
  kPDDrawAnnotations = 0x40,
  /* Draw as for paper: with the form fields and, if kPDDrawAnnotations is set, the other annotations, as far
   * as they are to be printed. This flag and kPDDrawForPrinter are the "printing flags". */
  kPDDrawForPrinting = 0x80,
  kPDDrawOverprintPreview = 0x100, /* simulate overprint and spot inks */
  /* Leave out the page's contents. With a printing flag, form fields are drawn; without one, nothing. */
  kPDDrawAnnotationsOnly = 0x200,
  kPDDrawProgressiveImages = 0x400, /* no effect: images always come at full quality */
  kPDDrawDeviceDependent = 0x800,   /* no effect on pixel buffers: text is never hinted */
  kPDDrawDropPageClips = 0x1000,    /* ignore rectangular clips within 37 points of the crop box */
  kPDDrawPrinterMarks = 0x2000,     /* draw TrapNet and PrinterMark annotations, else left out */
  /* When inks are simulated on a CMYK target: convert the result to the target's color space, instead of
   * copying the CMYK values as they are. */
  kPDDrawConvertComposite = 0x4000,
  kPDDrawForPrinter = 0x8000, /* as kPDDrawForPrinting */
  kPDDrawPlaced = 0x10000,    /* a page with transparency is always one transparency group */
  /* A printer without PostScript shows text in installed fonts, so the library installs temporary ones for
   * it. These flags forbid those that it builds from glyph outlines, and those that it copies from embedded
   * fonts. */
  kPDDrawNoBuiltFonts = 0x200000,
  kPDDrawNoEmbeddedFonts = 0x400000,
  /* Send the notification PageContentsDidChange before and after the drawing. */
  kPDDrawNotifyChange = 0x800000,
  /* Never simulate inks. With a printing flag, also do not draw the page as one transparency group. */
  kPDDrawNeverComposite = 0x2000000,
  kPDDrawPrintColors = 0x4000000, /* treat colors as with a printing flag, but annotations as without */
  /* With a printing flag: draw stamps, watermarks and 3D annotations even without kPDDrawAnnotations. */
  kPDDrawStamps = 0x8000000,
  kPDDrawZeroWidthLines = 0x10000000, /* every stroke as thin as the device can draw */
  kPDDrawPrinterProfile = 0x40000000  /* with a printing flag: convert colors through the printer's profile */
};
/* With kPDDrawPrinterProfile: convert the white of the paper through that profile too. */
#define kPDDrawPaperThroughProfile 0x80000000u

typedef struct PDPageDrawParams {
  uint32_t size; /* sizeof(PDPageDrawParams) */
  void* window;
  void* displayContext;
  BXFixedMatrix matrix;
  uint32_t flags;
  BXFixedRect updateRect; /* always used: all zero draws nothing */
  BXCancelProc cancelProc;
  void* cancelProcClientData;
  PDOCContext ocContext; /* NULL: the document's */
} PDPageDrawParams;

/* ---- Into a pixel buffer ----
 * `window` or `displayContext` is a PDPixelBuffer; kBXErrNoRasterPort is raised when it is missing or
 * inconsistent. `unused` is ignored. Smoothing follows PDPrefSetAntialiasLevel. */

/* Draws the page with its background and its annotations. */
TOVK_API void PDPageDrawContentsToWindow(PDPage page, void* window, void* displayContext, BXBool unused,
                                         const BXFixedMatrix* matrix, const BXFixedRect* updateRect,
                                         BXCancelProc cancel, void* cancelData);
/* As PDPageDrawContentsToWindow, but raises kBXErrNotPermitted unless the document may be exported. */
TOVK_API void PDPageDrawContentsPlacedToWindow(PDPage page, void* window, void* displayContext, BXBool unused,
                                               const BXFixedMatrix* matrix, const BXFixedRect* updateRect,
                                               BXCancelProc cancel, void* cancelData);
/* Draws the page as the kPDDraw `flags` say. With a printing flag, a page that cannot be finished raises
 * kBXErrDrawingFailed; otherwise warning handlers are told. */
TOVK_API void PDPageDrawContentsToWindowEx(PDPage page, void* window, void* displayContext, BXBool unused,
                                           const BXFixedMatrix* matrix, uint32_t flags,
                                           const BXFixedRect* updateRect, BXCancelProc cancel,
                                           void* cancelData);
/* As PDPageDrawContentsToWindowEx, with an optional-content context. Raises kBXErrBadParameter for NULL. */
TOVK_API void PDPageDrawContentsWithParams(PDPage page, const PDPageDrawParams* params);
/* As PDPageDrawContentsWithParams, but raises kBXErrNotPermitted unless the document may be exported. */
TOVK_API void PDPageDrawContentsPlacedWithParams(PDPage page, const PDPageDrawParams* params);

/* Draws a form XObject, clipped to its BBox, or a page dictionary, without background and annotations. The
 * form's own Matrix is not applied. Raises when BBox is not four numbers, and kBXErrDrawingFailed when the
 * content cannot be finished. */
TOVK_API void PDDrawKelObjToWindow(KelObj object, void* window, void* displayContext, BXBool unused,
                                   const BXFixedMatrix* matrix, const BXFixedRect* updateRect,
                                   BXCancelProc cancel, void* cancelData);
/* As PDDrawKelObjToWindow, with an optional-content context. The flags of `params` are ignored. */
TOVK_API void PDDrawKelObjWithParams(KelObj object, const PDPageDrawParams* params);

/* Copies the palette of an indexed buffer, filled up with white to 256 colors. False for any other buffer.
 * `page` is ignored. */
TOVK_API BXBool PDPageGetPalette(PDPage page, void* displayContext, uint8_t palette[768]);

/* ---- Into memory ---- */

/* The `smoothFlags`. */
enum { kPDSmoothText = 0x1, kPDSmoothLineArt = 0x2, kPDSmoothImages = 0x4 };

/* Draws a part of the page into `buffer`, whose rows are padded to four bytes, and returns the size of the
 * image in bytes; with a NULL buffer it only returns the size. `destRect` is that part in pixels, after
 * `matrix`; `flags` are kPDDraw flags. Pixels outside the page stay as they are, so clear the buffer first.
 * `colorSpace` is DeviceGray (1 or 8 bits), DeviceRGB or DeviceCMYK (8 bits). An `updateRect` of zeros counts
 * as NULL. Needs the permission to export the document. Raises kBXErrBadParameter for a buffer that is too
 * small or an image beyond 2 GB, and kBXErrDrawingFailed when the page could not be finished. */
TOVK_API int32_t PDPageDrawContentsToMemory(PDPage page, uint32_t flags, const BXFixedMatrix* matrix,
                                            const FloatRect* updateRect, uint32_t smoothFlags,
                                            BXAtom colorSpace, int32_t bitsPerComponent,
                                            const BXFixedRect* destRect, void* buffer, int32_t bufferSize,
                                            BXCancelProc cancel, void* cancelData);

/* ---- Into a port of the graphics layer, QEL ---- */

/* Callbacks of a client that draws into a port. */
typedef struct PDDrawProcs {
  void (*reserved[7])(void); /* never called */
  /* Called before the contents are run, and before each appearance. May be NULL; its result is ignored. */
  int32_t (*willDraw)(const struct PDDrawProcs* procs);
} PDDrawProcs;

/* Draws the page into a port whose matrix the caller has set; a NULL port draws nothing. `scale` is the zoom,
 * 1 for 100 %, or 0 to take it from the port's matrix. It decides what text is too small to read, see
 * PDPrefSetGreekLevel. `drawProcs` may be NULL. kPDDrawPlaced is added to `flags`. Raises kBXErrNotPermitted
 * unless the document may be exported. */
TOVK_API void PDPageDrawContentsPlaced(PDPage page, void* port, const PDDrawProcs* drawProcs, BXFixed scale,
                                       uint32_t flags, const BXFixedRect* updateRect, BXCancelProc cancel,
                                       void* cancelData);
/* As PDPageDrawContentsPlaced, but uses `flags` as they are and takes an optional-content context; NULL is
 * the document's. */
TOVK_API void PDPageDrawContentsPlacedEx(PDPage page, void* port, const PDDrawProcs* drawProcs, BXFixed scale,
                                         uint32_t flags, const BXFixedRect* updateRect, BXCancelProc cancel,
                                         void* cancelData, PDOCContext ocContext);

/* ---- The marks of a page ---- */

/* A box around all marks of the contents, hidden ones too, within the crop box. All zero without marks. Text
 * counts by the box of its font, a form by its BBox, and a stroke as if it had the longest corners that its
 * miter limit allows, so the marks may end some points inside. */
TOVK_API void PDPageGetBBox(PDPage page, BXFixedRect* box);
/* As PDPageGetBBox, joined with the rectangles of the annotations that are drawn. */
TOVK_API void PDPageGetBBoxWithAnnots(PDPage page, BXFixedRect* box);
/* As PDPageGetBBox or PDPageGetBBoxWithAnnots, but leaves out what `ocContext` hides. NULL is the document's
 * context. */
TOVK_API void PDPageGetVisibleBBox(PDPage page, PDOCContext ocContext, BXBool includeAnnotations,
                                   BXFixedRect* box);

/* ---- Thumbnails ---- */

typedef struct PDThumbCreationRec {
  uint32_t size;            /* sizeof(PDThumbCreationRec) */
  BXAtom colorSpace;        /* DeviceRGB or DeviceGray */
  int32_t bitsPerComponent; /* 8; also 1, 2 or 4 for DeviceGray and with a lookup table */
  int32_t hival;            /* the highest index of the table */
  const uint8_t* lookup;    /* the components of each color; NULL for a thumbnail that is not indexed */
} PDThumbCreationRec;

/* Draws the pages `first` to `last` (or kPDLastPage), or all when `first` is kPDAllPages, each at most 106
 * pixels wide and high, and stores the images as their thumbnails. A NULL `creation` is DeviceRGB; `monitor`
 * may be NULL. A page that cannot be drawn keeps what it had. Raises kBXErrBadParameter for a bad range or
 * record, and kBXErrNotPermitted. */
TOVK_API void PDDocCreateThumbs(PDDoc doc, int32_t first, int32_t last, const PDThumbCreationRec* creation,
                                const BXProgressMonitorProcs* monitor, void* monitorData, BXCancelProc cancel,
                                void* cancelData);
/* Removes the thumbnails of the pages `first` to `last`; `monitor` may be NULL. Raises as PDDocCreateThumbs
 * does. */
TOVK_API void PDDocDeleteThumbs(PDDoc doc, int32_t first, int32_t last, const BXProgressMonitorProcs* monitor,
                                void* monitorData);
/* Whether the page has a Thumb entry; the image is not read. */
TOVK_API BXBool PDPageHasThumb(PDPage page);
/* `image` is an image stream of the page's document; the null object removes the thumbnail. */
TOVK_API void PDPageSetThumb(PDPage page, KelObj image);

#endif
