/* Device colors, as annotations, bookmarks and rich text have them. */
#ifndef TOVK_PD_COLOR_VALUE_H
#define TOVK_PD_COLOR_VALUE_H

#include "tovk/bx.h"

enum { kPDDeviceGray = 0, kPDDeviceRGB = 1, kPDDeviceCMYK = 2 };

typedef struct PDColorValueRec {
  int16_t space;         /* kPDDeviceGray, kPDDeviceRGB or kPDDeviceCMYK */
  BXFixed components[4]; /* from 0 to 1; those that the space does not have are ignored */
} PDColorValueRec;

typedef PDColorValueRec* PDColorValue;

#endif
