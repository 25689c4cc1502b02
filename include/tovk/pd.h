/* The documents of PDF files: opening and saving them, their pages, and all that they hold.
 *
 *     BXPathName path = BXPathFromPlatformPath("report.pdf");
 *     BXExceptionFrame frame;
 *     BXPushExceptionFrame(&frame, NULL);
 *     if (_setjmp(frame.jump) == 0) {
 *       PDDoc doc = PDDocOpen(path, NULL, NULL, 1);
 *       printf("%d pages\n", PDDocGetNumPages(doc));
 *       PDDocClose(doc);
 *       BXPopExceptionFrame();
 *     } else if (frame.code == kBXErrPasswordNeeded) {
 *       ...
 *     }
 *     BXFileSysReleasePathName(NULL, path);
 *
 * Documents and pages belong to the thread that opened them. For each call that opens or acquires something,
 * make one that closes or releases it. Beside the errors that its comment names, any function may raise
 * kBXErrOutOfMemory, an error of reading the file, and kBXErrBadParameter for a NULL, closed or foreign
 * handle. */
#ifndef TOVK_PD_H
#define TOVK_PD_H

#include "tovk/pd/actions.h"
#include "tovk/pd/alternate_images.h"
#include "tovk/pd/annotation_handlers.h"
#include "tovk/pd/annotations.h"
#include "tovk/pd/bookmarks.h"
#include "tovk/pd/color.h"
#include "tovk/pd/color_value.h"
#include "tovk/pd/destinations.h"
#include "tovk/pd/documents.h"
#include "tovk/pd/drawing.h"
#include "tovk/pd/enumeration.h"
#include "tovk/pd/events.h"
#include "tovk/pd/files.h"
#include "tovk/pd/font_description.h"
#include "tovk/pd/font_download.h"
#include "tovk/pd/fonts.h"
#include "tovk/pd/graphics.h"
#include "tovk/pd/merging.h"
#include "tovk/pd/metadata.h"
#include "tovk/pd/notes.h"
#include "tovk/pd/pages.h"
#include "tovk/pd/preferences.h"
#include "tovk/pd/printers.h"
#include "tovk/pd/printing.h"
#include "tovk/pd/read_ahead.h"
#include "tovk/pd/resources.h"
#include "tovk/pd/saving.h"
#include "tovk/pd/security.h"
#include "tovk/pd/threads.h"
#include "tovk/pd/trees.h"
#include "tovk/pd/watermarks.h"
#include "tovk/pd/xobjects.h"

#endif
