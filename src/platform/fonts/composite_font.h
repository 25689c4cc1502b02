/* A composite of several fonts that substitutes for a missing CIDFont. A CMap maps each CID to a component
 * and a code in it. */
#pragma once

#include "platform/fonts/encoding.h"

namespace tovk::gv {

struct Font::Component {
  FontRef font;
  Matrix matrix = {};        /* from the component's ems to the composite's, y growing upward */
  EncodingRef encoding = {}; /* of the codes from the CMap; without one they are CIDs, or text in the legacy
                                encoding of the font's script */
};
using ComponentFonts = std::vector<Font::Component>;

/* `encoding` is for text that comes without one. Empty when a font or the CMap is missing. */
FontRef makeCompositeFont(const CMapRef& cmap, const ComponentFonts& components, const EncodingRef& encoding,
                          const FontValues& values);

}  // namespace tovk::gv
