/* The generator of PostScript fonts that the font layer hands out. */
#pragma once

#include "platform/fonts/postscript_generator.h"

namespace tovk {

/* Empty for a composite font, and without a stream. */
gv::PSFontGeneratorRef NewPSFontGenerator(const gv::FontRef& font, const gv::PSFontOptions& options);

}  // namespace tovk
