/* Describes a substitute for a CJK font that is put together from several installed fonts, called
 * components. The description consists of a CMap, which maps each CID to a font number, and the component
 * for each font number. */
#pragma once

#include "fonts/codes/collections.h"
#include "platform/fonts/composite_font.h"
#include "support/memory.h"

namespace tovk {

struct CJKSubstitutionRequest {
  const CJKCollection& collection;
  int32_t wMode = 0;
  gv::FontRef matched;       /* the installed font that resembles the missing one */
  gv::FontRef fallback;      /* for characters that `matched` lacks; may be null */
  gv::FontRef supplementary; /* for proportional Latin letters; may be null */
  double verticalShift = 0;  /* how far to raise the glyphs of `matched`, in ems */
};

struct CompositeFontSpec {
  String cmapName;
  gv::ComponentFonts components;
  uint32_t glyphCount = 0;
  int32_t supplement = 0;
  int32_t wMode = 0;
};

/* Chooses the CMap and the components. If `request.matched` is CID-keyed, glyphs are selected by CID, with
 * one component for each supplement; otherwise by codes of the collection's code page. */
CompositeFontSpec CJKCompositeFontSpecBuild(const CJKSubstitutionRequest& request);

/* Returns an encoding for the single-byte codes of a collection's code page: ASCII, with a yen sign for
 * the backslash in Japanese. */
gv::EncodingRef CJKHostEncodingNew(const CJKCollection& collection);

}  // namespace tovk
