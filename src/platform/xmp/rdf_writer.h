/* Writes properties as an RDF packet. */
#pragma once

#include "platform/xmp/xmp.h"

namespace tovk {

String writeRDF(const Vector<XMPNode>& properties, const Map<String, String>& prefixes, XMPForm form,
                int32_t padding);

}  // namespace tovk
