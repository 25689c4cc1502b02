/* Text objects to and from the string objects of a document (ISO 32000-1, 7.9.2.2). */
#pragma once

#include "tovk/kel.h"

namespace tovk {

/* A new direct string, in PDFDocEncoding or UTF-16. Raises for a null text. */
KelObj stringFromText(KelDoc doc, BXText text);
/* A new text, which the caller destroys. It is empty when the object is not a string. */
BXText textFromString(KelObj string);

}  // namespace tovk
