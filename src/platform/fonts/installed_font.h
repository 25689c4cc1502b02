/* Fonts of the machine.
 *
 * To make a list of them, a thread asks each for its names and its kind. The process keeps the answers, so
 * only the first thread opens every font file for that; the others open a file when they need its glyphs. */
#pragma once

#include "platform/fonts/font.h"

namespace tovk::gv {

/* Returns null for a file that is no readable font. */
FontRef openInstalledFont(const std::string& path, int index);

}  // namespace tovk::gv
