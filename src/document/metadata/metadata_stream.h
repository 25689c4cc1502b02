/* Metadata streams: the XMP packet of the catalog, or of any other dictionary. */
#pragma once

#include <string_view>

#include "support/memory.h"
#include "tovk/kel.h"

namespace tovk {

/* Returns the decoded data, up to any damage. Raises err::badMetadata beyond limits::metadataBytes. */
String readMetadataStream(KelObj stream);

/* Creates a Metadata stream. With `inClear` it uses the Identity crypt filter, so that it stays readable
 * in an encrypted file. */
KelObj PDDocNewMetadataStream(KelDoc doc, std::string_view packet, bool inClear = false);

}  // namespace tovk
