/* The traits by which a similar font is chosen: family, weight, width, slant and script. Plug-ins call the
 * functions through an HFT, so the functions have C linkage. */
#pragma once

#include "tovk/pde/system_fonts.h"

namespace tovk {

enum SysFontStyle : uint16_t { kSysFontBold = 0x1, kSysFontItalic = 0x2 };
enum FontPitch : uint32_t { kFontPitchFixed = 1, kFontPitchVariable = 2 };

/* Atoms are BXAtomNull where nothing is known. */
struct FontMatchInfo {
  uint32_t size;  /* set by the caller; that many bytes are written */
  int32_t weight; /* 100 to 900 */
  uint32_t pitch; /* a FontPitch */
  uint16_t italic, smallCaps;
  int32_t script;       /* a value of the enum Script, such as kScriptRoman */
  BXAtom stretch;       /* a name as in a font descriptor's FontStretch entry */
  BXAtom fontType;      /* the Subtype; that of the descendant for a Type 0 font */
  BXAtom genericFamily; /* serif, sans-serif, cursive, fantasy, monospace or Symbol */
  BXAtom family;        /* UTF-8, including any foundry name */
  BXAtom shortFamily;   /* `family` without the foundry name, and without trailing style words and numbers */
};

extern "C" {

/* Fills `info` from the font's name and flags, from its system font if `lookUpSysFont`, and from its
 * descriptor. */
void PDEFontGetMatchInfo(PDEFont font, FontMatchInfo* info, BXBool lookUpSysFont);
void PDEFontGetMatchInfoNoLookup(PDEFont font, FontMatchInfo* info);
void PDSysFontGetMatchInfo(PDSysFont font, FontMatchInfo* info);

/* The family name in UTF-8. */
BXAtom PDSysFontGetFamilyAtom(PDSysFont font);
/* Sets `text` to the name under which a font menu shows the font; empties it when there is none. */
void PDSysFontGetMenuName(PDSysFont font, BXText text);
/* Like PDSysFontGetMenuName, for the full name in the font's native language. */
void PDSysFontGetFullName(PDSysFont font, BXText text);
/* Returns the font's writing system as a kScript... value; kScriptRoman for every font that is not CJK. */
int32_t PDSysFontGetScriptCode(PDSysFont font);
/* SysFontStyle bits. */
uint16_t PDSysFontGetStyleBits(PDSysFont font);
}

}  // namespace tovk
