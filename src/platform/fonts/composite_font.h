/* A composite of several fonts that substitutes for a missing CIDFont. A CMap maps each CID to a component
 * and a code in it. */
#pragma once

#include "platform/fonts/encoding.h"

namespace tovk::gv {

struct Font::Component {
  FontRef font;
  Matrix matrix = {}; /* from the component's ems to the composite's, y growing upward */
  /* Maps the CMap's output codes to glyphs. If null, they are CIDs, or text in the code page of the font's
   * script. */
  EncodingRef encoding = {};
};
using ComponentFonts = std::vector<Font::Component>;

/* `encoding` becomes the font's default encoding. Returns null if the CMap or a component is null, a
 * component is itself composite, or there are no components or more than 256. */
FontRef makeCompositeFont(const CMapRef& cmap, const ComponentFonts& components, const EncodingRef& encoding,
                          const FontValues& values);

}  // namespace tovk::gv
