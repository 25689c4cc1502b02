/* Page content as objects: take a page apart into text, paths, images and forms, change them, and write it
 * back.
 *
 *     PDEContent content = PDPageAcquirePDEContent(page, NULL);
 *     PDEContentRemoveElem(content, 0);
 *     PDPageSetPDEContentCanRaise(page, NULL);
 *     PDPageReleasePDEContent(page, NULL);
 *
 * The rules that all functions share stand at the head of tovk/pde/objects.h. */
#ifndef TOVK_PDE_H
#define TOVK_PDE_H

#include "tovk/pde/colors.h"
#include "tovk/pde/content.h"
#include "tovk/pde/elements.h"
#include "tovk/pde/fonts.h"
#include "tovk/pde/forms.h"
#include "tovk/pde/glyph_runs.h"
#include "tovk/pde/graphics_state.h"
#include "tovk/pde/images.h"
#include "tovk/pde/marked_content.h"
#include "tovk/pde/new_fonts.h"
#include "tovk/pde/objects.h"
#include "tovk/pde/page_content.h"
#include "tovk/pde/paths.h"
#include "tovk/pde/streaming.h"
#include "tovk/pde/system_encodings.h"
#include "tovk/pde/system_fonts.h"
#include "tovk/pde/text.h"

#endif
