/* What stands behind a realized font, for printing and for plug-ins. A handle that is not in use gives 0 or
 * an empty result. */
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
/* Returns those bits. `kind`, which may be null, gets Type1 or TrueType by the font's technology; `subtype`
 * itself when that is Type3 or a CIDFont's; else BXAtomNull. */
uint32_t PDRealizedFontGetStatus(int32_t handle, BXAtom subtype, BXAtom* kind = nullptr);

/* A component of a composite font, empty beyond the last; any other font itself. */
gv::FontRef PDRealizedFontGetComponent(int32_t handle, size_t index);

/* The names that a Type 1 font's own encoding gives the codes, valid as long as the realized font. Null for
 * other fonts, and when it names none. */
const GlyphNameTable* PDRealizedFontGlyphNames(int32_t handle);

/* Empty for a font that is not realized. */
std::optional<gv::WritingScript> PDFontGetRealizedWritingScript(PDFont font);

/* Plug-ins reach these through a table, so they have C linkage. */
extern "C" {
/* Realizes the font, and returns its first component with a reference for the caller; null for Type 3. */
gv::Font* PDFontAcquireGVFont(PDFont font);
/* The status of a realized font, with the name and the kind of the font that stands in for it. `name` and
 * `kind` may be null. Returns 0 for a font that is not realized. */
uint32_t PDFontGetActualFontInfo(PDFont font, char* name, int32_t size, BXAtom* kind);
}

}  // namespace tovk
