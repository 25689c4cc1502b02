/* Rich text: the XHTML of an annotation's RC entry, and its form in memory.
 *
 * In memory it is a cabinet of runs under the keys "0", "1" and so on. A run is a cabinet with a stretch of
 * text and its attributes (runs.h); a style is a run without text. Plug-ins reach all this through a table,
 * so it has C linkage. Cabinets and texts that are returned belong to the caller. */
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
/* The same, but text that is not well-formed becomes one plain run, and then it returns true. */
BXBool PDRichTextParseText(BXText text, BXCab runs, BXCab baseStyle);

BXText PDRichTextToPlainText(BXCab runs);
/* The runs state only what differs from `bodyStyle`, which may be null. */
BXText PDRichTextToXML(BXCab runs, BXCab bodyStyle, BXBool writeBodyStyle);

/* The runs of RC, or one plain run when Contents says something else. Null when there is no text. */
BXCab PDAnnotGetRichContents(PDAnnot annot);
/* Sets RC, Contents and the date, and drops control characters from `runs`. Null or no runs remove RC and
 * Contents. */
void PDAnnotSetRichContents(PDAnnot annot, BXCab runs);

}  // extern "C"

/* As PDRichTextParseStm, for text whose encoding is known whatever it declares. Returns true on success. */
bool parseRichText(std::u16string_view markup, BXCab runs, BXCab baseStyle);
/* As PDRichTextToXML; the result is ASCII. */
String writeRichText(BXCab runs, BXCab bodyStyle, bool writeBodyStyle);

}  // namespace tovk
