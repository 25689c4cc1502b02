/* The recipe of a composite font that stands in for a CJK font: a CMap that sends each CID to one of several
 * components, and those components in the CMap's order. */
#pragma once

#include "fonts/codes/collections.h"
#include "platform/fonts/composite_font.h"
#include "support/memory.h"

namespace tovk {

struct CJKSubstitutionRequest {
  const CJKCollection& collection;
  int32_t wMode = 0;
  gv::FontRef matched;       /* the installed font that resembles the missing one */
  gv::FontRef fallback;      /* for what that lacks; may be empty */
  gv::FontRef supplementary; /* for proportional Latin letters; may be empty */
};

struct CompositeFontSpec {
  String cmapName;
  gv::ComponentFonts components;
  uint32_t glyphCount = 0;
  int32_t supplement = 0;
  int32_t wMode = 0;
};

/* A CID-keyed match is addressed by CID, one component for each supplement; any other by the codes of the
 * collection's code page. */
CompositeFontSpec CJKCompositeFontSpecBuild(const CJKSubstitutionRequest& request);

/* The one-byte half of a collection's code page: ASCII, with a yen sign for the backslash in Japanese. */
gv::EncodingRef CJKHostEncodingNew(const CJKCollection& collection);

}  // namespace tovk
