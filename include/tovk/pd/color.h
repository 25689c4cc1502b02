/* The color management settings of the calling thread, which inks and transparency a page uses, and
 * evaluating PDF functions. */
#ifndef TOVK_PD_COLOR_H
#define TOVK_PD_COLOR_H

#include "tovk/br.h"
#include "tovk/pd/types.h"

/* ---- Working spaces ----
 *
 * A working space says what DeviceRGB or DeviceCMYK colors mean where the document does not. On screen,
 * DeviceGray colors are drawn without a working space. The working space for gray is the color space of gray
 * pixel buffers, and of transparency groups that blend in DeviceGray. That for CMYK is the color space of
 * CMYK pixel buffers: all other colors are separated for its press. */

/* Sets the working space for gray from ICC data, which is copied. NULL turns it off; DeviceGray then uses no
 * output intent either. Returns 0 or an error of the color engine; 'bPro' when the data is not a gray
 * profile. Raises kBXErrBadParameter for a negative length, or NULL with a length. */
TOVK_API BRError PDPrefSetWorkingGray(const void* iccData, int32_t length);
/* As PDPrefSetWorkingGray, for DeviceRGB. */
TOVK_API BRError PDPrefSetWorkingRGB(const void* iccData, int32_t length);
/* As PDPrefSetWorkingGray, for DeviceCMYK. When it is off, DeviceCMYK is converted with the built-in profile.
 * When that for DeviceRGB is off too, DeviceRGB is drawn into CMYK pixel buffers as its plain complement,
 * without black. */
TOVK_API BRError PDPrefSetWorkingCMYK(const void* iccData, int32_t length);

/* As PDPrefSetWorkingGray, with a profile of the color engine. The caller keeps its own reference. */
TOVK_API BRError PDPrefSetWorkingGray_UMV(BRProfile profile);
/* As PDPrefSetWorkingRGB, with a profile of the color engine. The caller keeps its own reference. */
TOVK_API BRError PDPrefSetWorkingRGB_UMV(BRProfile profile);
/* As PDPrefSetWorkingCMYK, with a profile of the color engine. The caller keeps its own reference. */
TOVK_API BRError PDPrefSetWorkingCMYK_UMV(BRProfile profile);

/* ---- Conversion ---- */

/* 1 turns black point compensation on for printing, any other value off. */
TOVK_API void PDPrefSetBlackPointCompensation(uint16_t value);
/* Returns the value that PDPrefSetBlackPointCompensation was last given; 1 at first. */
TOVK_API uint16_t PDPrefGetBlackPointCompensation(void);

/* Sets whether a document's PDF/X or PDF/A output intent replaces the working space of its family. */
TOVK_API void PDPrefSetUseOutputIntents(BXBool on);
/* Returns whether output intents are used; they are at first. */
TOVK_API BXBool PDPrefGetUseOutputIntents(void);

/* CIE chromaticity. */
typedef struct PDChromaticity {
  BXFixed x, y;
} PDChromaticity;

/* The calibration of a monitor. */
typedef struct PDColorCalRec {
  PDChromaticity white, red, green, blue;
  BXFixed redGamma, greenGamma, blueGamma;
} PDColorCalRec;

/* Stores a calibration for PDPrefGetColorCal; drawing does not use it. Returns 0, and keeps the old one, when
 * a chromaticity is impossible, a gamma is not positive or the primaries lie on one line. Raises
 * kBXErrBadParameter for NULL, as does the getter. */
TOVK_API BXBool PDPrefSetColorCal(const PDColorCalRec* calibration);
/* Copies the calibration that was last accepted. Returns 0 when there is none. */
TOVK_API BXBool PDPrefGetColorCal(PDColorCalRec* calibration);

/* Sets the thread's working spaces and the use of output intents back to their defaults, and frees cached
 * color spaces. A working space that was turned off stays off. */
TOVK_API void PDClearCaches(void);

/* ---- What a page uses ----
 *
 * The results come from the page's resources, whether its content uses them or not. Damaged resources are
 * skipped. All raise kBXErrBadParameter for an invalid page. */

/* Whether the page has a constant alpha below 1, a blend mode other than Normal, or a soft mask. */
TOVK_API BXBool PDPageHasTransparency(PDPage page, BXBool includeAnnotations);

typedef struct PDPageInkRec {
  size_t size; /* sizeof(PDPageInkRec) */
  BXAtom colorantName;
  BXBool isProcessColor;
} PDPageInkRec;

/* The record is valid during the call. Returns 0 to stop. */
typedef BXBool (*PDPageEnumInksProc)(const PDPageInkRec* ink, void* clientData);

enum {
  kPDWalkAnnotations = 0x1, /* also the appearances of annotations */
  kPDWalkForPrinting = 0x2, /* annotations and alternate images as they are printed, not as they are shown */
  /* With the other two flags: look at annotations only if one of them is a form field, a Screen annotation or
   * typewriter text. */
  kPDWalkFormFieldsOnly = 0x4,
};

/* Calls `procedure` once for each ink, until it returns 0: first the process inks of the device color spaces
 * in the page's resources, then the colorants of its Separation and DeviceN spaces. Raises kBXErrBadParameter
 * for a NULL page or procedure. */
TOVK_API void PDPageEnumInks(PDPage page, PDPageEnumInksProc procedure, void* clientData);
/* As PDPageEnumInks; `options` holds kPDWalk flags, which say what else is looked at. */
TOVK_API void PDPageEnumInksEx(PDPage page, uint32_t options, PDPageEnumInksProc procedure, void* clientData);

/* ---- Functions ---- */

/* Evaluates a PDF function. The arrays have one number for each of its inputs and outputs. Sampled functions
 * are interpolated linearly, whatever their Order. To change a function between calls, make it indirect:
 * changes to a direct object that is in no container go unnoticed. Raises kBXErrBadParameter for a NULL
 * array, and kBXErrInvalidFunction or an error of the object's type for an object that is no valid function.
 */
TOVK_API void PDApplyFunction(KelObj function, const float* inputs, float* outputs);

/* A PDF function (sampled, exponential, stitching or calculator) as an object of the graphics layer, QEL. */
typedef struct QELFunctionRec* QELFunction;

/* Writes `function` into `doc` as a new dictionary or stream; NULL gives the null object. Raises
 * kBXErrBadParameter when `result` is NULL. */
TOVK_API void QELFunctionGetKelObj(QELFunction function, KelDoc doc, KelObj* result);

#endif
