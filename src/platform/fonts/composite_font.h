/* A font made of several component fonts (called a composite here, though it is not a Type 0 font), which
 * substitutes for a missing CIDFont. A CMap maps each CID to a component and to a code in that component. */
#pragma once

#include "platform/fonts/encoding.h"

namespace tovk::gv {

struct Font::Component {
  FontRef font;
  Matrix matrix = {}; /* from the component's ems to the composite's, y growing upward */
  /* Maps the CMap's output codes to glyphs of `font`. If null, the codes are CIDs, or text in the code
   * page of the font's writing system. */
  EncodingRef encoding = {};
};
using ComponentFonts = std::vector<Font::Component>;

/* `encoding` becomes the font's default encoding. Returns null if the CMap or a component is null, a
 * component is itself composite, or there are no components or more than 256. */
FontRef makeCompositeFont(const CMapRef& cmap, const ComponentFonts& components, const EncodingRef& encoding,
                          const FontValues& values);

}  // namespace tovk::gv
