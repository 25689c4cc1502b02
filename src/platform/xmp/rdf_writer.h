/* Writes properties as an RDF packet. `about` is the URI of what they describe. Namespaces that `prefixes`
 * lacks get prefixes of their own. `padding` is in bytes, and only for XMPForm::packet. */
#pragma once

#include "platform/xmp/xmp.h"

namespace tovk {

/* Appends text, with the characters escaped that XML gives a meaning. */
void appendXML(String& xml, std::string_view text);

String writeRDF(std::string_view about, const Vector<XMPNode>& properties,
                const Map<String, String>& prefixes, XMPForm form, int32_t padding);

}  // namespace tovk
