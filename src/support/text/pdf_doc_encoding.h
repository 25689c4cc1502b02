/* PDFDocEncoding: the one-byte encoding of text strings in PDF files. */
#pragma once

#include <string_view>

#include "support/memory.h"

namespace tovk {

/* Marks of writing direction go, and a no-break space becomes a space. Any other character that the encoding
 * lacks sets `lossy`, and its simpler parts stand for it, or the byte 0x95. */
String toPDFDocEncoding(std::u16string_view text, bool* lossy = nullptr);
/* The two ligatures become two letters each. */
String16 fromPDFDocEncoding(std::string_view bytes);

}  // namespace tovk
