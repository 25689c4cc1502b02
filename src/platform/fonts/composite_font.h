/* Several fonts that stand together for one with CIDs which is not there. A CMap tells for each CID which
 * component shows it, and under which code. */
#pragma once

#include "platform/fonts/encoding.h"

namespace tovk::gv {

struct Font::Component {
  FontRef font;
  Matrix matrix = {}; /* from the component's ems to the composite's, y growing upward */
  EncodingRef encoding =
      {}; /* of the codes from the CMap; without one they are CIDs, or text of the font's country */
};
using ComponentFonts = std::vector<Font::Component>;

/* `encoding` is for text that comes without one. Empty when a font or the CMap is missing. */
FontRef makeCompositeFont(const CMapRef& cmap, const ComponentFonts& components, const EncodingRef& encoding,
                          const FontValues& values);

}  // namespace tovk::gv
