/* Rich text: the XHTML of an annotation's RC entry, and its form in memory.
 *
 * In memory it is a cabinet of runs under the keys "0", "1" and so on. A run is a cabinet with a stretch
 * of text and its attributes (runs.h); a style is a run without text. Cabinets and texts that are returned
 * belong to the caller. The functions have C linkage because plug-ins call them through a function table. */
#pragma once

#include <string_view>

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {
extern "C" {

/* The style that CSS declarations describe. What is not understood is ignored. */
BXCab PDRichTextParseStyle(const char16_t* declarations);
/* Appends to `runs`; `baseStyle` may be null. Returns true when the parse FAILED: the runs read before the
 * error stay. */
BXBool PDRichTextParseStm(BXStm stream, BXCab runs, BXCab baseStyle);
/* As PDRichTextParseStm, but text that is not well-formed becomes one plain run; the result is then true. */
BXBool PDRichTextParseText(BXText text, BXCab runs, BXCab baseStyle);

BXText PDRichTextToPlainText(BXCab runs);
/* Writes the runs as XHTML. A run's markup states only what differs from `bodyStyle`, which may be null. */
BXText PDRichTextToXML(BXCab runs, BXCab bodyStyle, BXBool writeBodyStyle);

/* Returns the runs of RC; or Contents as one plain run, when the text of the two differs. Null when there
 * is no text. */
BXCab PDAnnotGetRichContents(PDAnnot annot);
/* Sets RC, Contents and the date, and drops control characters from `runs`. Null or no runs remove RC and
 * Contents. */
void PDAnnotSetRichContents(PDAnnot annot, BXCab runs);

}  // extern "C"

/* As PDRichTextParseStm, for UTF-16 text; an encoding that the markup declares is ignored. Unlike that
 * function, returns true on success. */
bool parseRichText(std::u16string_view markup, BXCab runs, BXCab baseStyle);
/* As PDRichTextToXML; the result is ASCII. */
String writeRichText(BXCab runs, BXCab bodyStyle, bool writeBodyStyle);

}  // namespace tovk
