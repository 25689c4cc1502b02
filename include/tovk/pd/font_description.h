/* How a toolkit finds an installed font: by its face name, weight and slant. */
#ifndef TOVK_PD_FONT_DESCRIPTION_H
#define TOVK_PD_FONT_DESCRIPTION_H

#include <stdint.h>

/* lfPitchAndFamily is one of the first two, plus one of the others. */
enum {
  kLogFontFixedPitch = 0x01,
  kLogFontVariablePitch = 0x02,
  kLogFontFamilyRoman = 0x10,  /* with serifs */
  kLogFontFamilySwiss = 0x20,  /* without serifs */
  kLogFontFamilyModern = 0x30, /* monospaced */
  kLogFontFamilyScript = 0x40,
  kLogFontFamilyDecorative = 0x50
};

typedef struct LOGFONTA {
  int32_t lfHeight, lfWidth, lfEscapement, lfOrientation;
  int32_t lfWeight; /* 400 is regular, 700 bold; a search takes 0 as 400 */
  uint8_t lfItalic, lfUnderline, lfStrikeOut;
  uint8_t lfCharSet; /* a host encoding, or 2 for symbols */
  uint8_t lfOutPrecision, lfClipPrecision, lfQuality;
  uint8_t lfPitchAndFamily;
  char lfFaceName[32]; /* the family or the full name, terminated */
} LOGFONTA;

#endif
