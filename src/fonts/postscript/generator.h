/* The generator of PostScript fonts that the font layer hands out. */
#pragma once

#include "platform/fonts/postscript_generator.h"

namespace tovk {

/* Empty without a stream, and for a composite font that is given no name. */
gv::PSFontGeneratorRef NewPSFontGenerator(const gv::FontRef& font, const gv::PSFontOptions& options);

}  // namespace tovk
