/* Queries about a realized font, for printing and for plug-ins. For an invalid handle they return 0 or
 * null. */
#pragma once

#include "fonts/realization/realized_font.h"

namespace tovk {

enum RealizedStatus : uint32_t {
  kStatusSubstitute = 0x1,
  kStatusEmbedded = 0x2,
  kStatusHasEncoding = 0x4,
  kStatusCIDFont = 0x8,
  kStatusDefault = 0x10
};
/* Returns RealizedStatus bits. `kind`, which may be null, receives `subtype` if that is Type3 or a CIDFont
 * subtype; otherwise Type1 or TrueType according to the font's technology, or BXAtomNull. */
uint32_t PDRealizedFontGetStatus(int32_t handle, BXAtom subtype, BXAtom* kind = nullptr);

/* For a substitute that is made of several fonts, returns the one at `index`, or null if `index` is out of
 * range. For any other font, returns the font itself. */
gv::FontRef PDRealizedFontGetComponent(int32_t handle, size_t index);

/* Returns the built-in encoding of a Type 1 font; the table lives as long as the realized font. Null for
 * other fonts, and if the encoding is empty. */
const GlyphNameTable* PDRealizedFontGlyphNames(int32_t handle);

/* Returns nullopt for a font that is not realized. */
std::optional<gv::WritingScript> PDFontGetRealizedWritingScript(PDFont font);

/* C linkage: plug-ins call these through a function table. */
extern "C" {
/* Realizes the font, and returns PDRealizedFontGetComponent for index 0; the caller must release it. Null
 * for a Type 3 font. */
gv::Font* PDFontAcquireGVFont(PDFont font);
/* Returns the RealizedStatus bits, or 0 if the font is not realized. `name` and `kind`, which may be null,
 * receive the name and type of the font that is actually used. */
uint32_t PDFontGetActualFontInfo(PDFont font, char* name, int32_t size, BXAtom* kind);
}

}  // namespace tovk
