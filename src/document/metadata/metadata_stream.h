/* Metadata streams: the XMP packet of the catalog, or of any other dictionary. */
#pragma once

#include <string_view>

#include "support/memory.h"
#include "tovk/kel.h"

namespace tovk {

/* The decoded data, up to the first error. Raises err::badMetadata beyond limits::metadataBytes. */
String readMetadataStream(KelObj stream);

/* A new stream. With `inClear` it names the Identity crypt filter, so that an encrypted file shows it. */
KelObj PDDocNewMetadataStream(KelDoc doc, std::string_view packet, bool inClear = false);

}  // namespace tovk
