/* Reads the properties of an RDF packet. */
#pragma once

#include "platform/xmp/xmp.h"

namespace tovk {

/* Returns a packet in UTF-16 or UTF-32 as UTF-8, and nullopt for any other. A packet begins with an ASCII
 * character or a byte order mark. */
std::optional<String> fromWideEncoding(std::string_view packet);

/* Reads a packet in UTF-8, UTF-16 or UTF-32. Raises for text without RDF, and for a document type
 * declaration, whose entities could expand without bound. Adds the packet's namespaces to `prefixes`, which
 * maps each namespace to its prefix; those already there keep theirs. */
XMPPacket readRDF(std::string_view packet, Map<String, String>& prefixes);

}  // namespace tovk
