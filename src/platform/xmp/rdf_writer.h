/* Writes properties as an RDF packet. Namespaces that `prefixes` lacks get prefixes of their own. `padding`
 * is in bytes, and only for XMPForm::packet. */
#pragma once

#include "platform/xmp/xmp.h"

namespace tovk {

String writeRDF(const Vector<XMPNode>& properties, const Map<String, String>& prefixes, XMPForm form,
                int32_t padding);

}  // namespace tovk
