/* A font made of several component fonts (called a composite here, though it is not a Type 0 font), which
 * substitutes for a missing CIDFont. A CMap maps each CID to a component and to a code in that component. */
#pragma once

#include "platform/fonts/encoding.h"

namespace tovk::gv {

struct Font::Component {
  FontRef font;
  /* Maps the component's glyph space to the composite's; both in ems, with y growing upward. */
  Matrix matrix = {};
  /* Maps the CMap's output codes to glyphs of `font`. If null, the codes are CIDs, or text in the code
   * page of the font's writing system. */
  EncodingRef encoding = {};
};
using ComponentFonts = std::vector<Font::Component>;

/* Returns the composite, with `encoding` as its default encoding. Returns null if `cmap` or a component is
 * null, if a component is itself a composite, or if there are no components or more than 256. */
FontRef makeCompositeFont(const CMapRef& cmap, const ComponentFonts& components, const EncodingRef& encoding,
                          const FontValues& values);

}  // namespace tovk::gv
