/* PDFDocEncoding: the one-byte encoding of text strings in PDF files. */
#pragma once

#include <string_view>

#include "support/memory.h"

namespace tovk {

/* Drops the marks of writing direction, and turns a no-break space into a space. Any other character that
 * the encoding lacks sets `lossy`, and is replaced by its Unicode decomposition, or by the byte 0x95. */
String toPDFDocEncoding(std::u16string_view text, bool* lossy = nullptr);
/* The ligatures fi and fl become two letters each. */
String16 fromPDFDocEncoding(std::string_view bytes);

}  // namespace tovk
