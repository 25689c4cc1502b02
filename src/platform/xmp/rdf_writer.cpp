/*
 * Turns a list of property nodes into RDF/XML text and, unless plain text is asked for, wraps it
 * as an xpacket. A Writer is built for one call: it first gives the known namespaces their
 * prefixes, then walks the nodes to collect the namespaces in use, and last writes the elements
 * recursively into one string. The collecting has to come first, because the namespace
 * declarations stand in the start tag ahead of the properties.
 */
#include "platform/xmp/rdf_writer.h"

#include <algorithm>

#include "support/strings.h"

namespace tovk {
namespace {

class Writer {
 public:
  // The names rdf, xml and x are taken from the start, so a known namespace that wants one of them
  // gets a numbered prefix instead. For the RDF namespace itself this has no effect, since name()
  // writes "rdf:" without a look-up.
  explicit Writer(const Map<String, String>& known) {
    for (const auto& entry : known) prefixFor(entry.first, entry.second);
  }

  String write(std::string_view about, const Vector<XMPNode>& properties) {
    for (const XMPNode& node : properties) use(node);
    out_ = "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\">\n <rdf:RDF xmlns:rdf=\"";
    out_.append(xmp::rdf).append("\">\n  <rdf:Description rdf:about=\"");
    escape(about);
    out_ += '"';
    for (const String& schema : used_) {
      out_.append("\n    xmlns:").append(prefixes_[schema]).append("=\"");
      escape(schema);
      out_ += "\"";
    }
    out_ += ">\n";
    for (const XMPNode& node : properties) property(node, name(node), 3);
    out_ += "  </rdf:Description>\n </rdf:RDF>\n</x:xmpmeta>\n";
    return std::move(out_);
  }

 private:
  /* Returns the namespace's prefix. A new namespace gets `wanted`, or a numbered prefix if that is taken. */
  const String& prefixFor(const String& schema, const String& wanted) {
    auto known = prefixes_.find(schema);
    if (known != prefixes_.end()) return known->second;
    // With nothing wanted, the first new namespace gets "ns" and the next "ns1", because insert()
    // fails for a prefix in use and the loop counts on until one is free.
    String prefix = wanted.empty() ? "ns" : wanted;
    while (!taken_.insert(prefix).second) prefix = "ns" + toString(++numbered_);
    return prefixes_[schema] = prefix;
  }

  // Skips the RDF namespace, which the rdf:RDF tag declares, and the xml one, which XML
  // predefines. A namespace that already has a prefix keeps it, so the empty wish matters only for
  // unknown ones.
  void use(const XMPNode& node) {
    if (!node.schema.empty() && node.schema != xmp::rdf && node.schema != xmp::xml) {
      prefixFor(node.schema, "");
      used_.insert(node.schema);
    }
    for (const XMPNode& child : node.children) use(child);
    for (const XMPNode& qualifier : node.qualifiers) use(qualifier);
  }

  String name(const XMPNode& node) {
    if (node.schema.empty()) return node.name.empty() ? String("rdf:li") : node.name;
    if (node.schema == xmp::rdf) return "rdf:" + node.name;
    if (node.schema == xmp::xml) return "xml:" + node.name;
    return prefixes_[node.schema] + ":" + node.name;
  }

  void escape(std::string_view text) { appendXML(out_, text); }

  void indent(int depth) { out_.append(static_cast<size_t>(depth), ' '); }

  // A node with qualifiers besides xml:lang becomes a resource that holds rdf:value and one
  // element for each of the other qualifiers, the form that readFields() folds back into one node.
  void property(const XMPNode& node, const String& tag, int depth) {
    const XMPNode* language = node.qualifier(xmp::xml, "lang");
    bool qualified = node.qualifiers.size() > (language ? 1u : 0u);
    indent(depth);
    out_.append("<").append(tag);
    if (language) {
      out_ += " xml:lang=\"";
      escape(language->value);
      out_ += "\"";
    }
    if (qualified) {
      out_ += " rdf:parseType=\"Resource\">\n";
      // The copy has no qualifiers, so the recursive call takes one of the branches below instead
      // of coming here again.
      XMPNode plain = node;
      plain.qualifiers.clear();
      property(plain, "rdf:value", depth + 1);
      for (const XMPNode& qualifier : node.qualifiers) {
        // Compares addresses, as `language` points into this same vector; the language is already
        // written as an attribute.
        if (&qualifier != language) property(qualifier, name(qualifier), depth + 1);
      }
      indent(depth);
    } else if (node.isReference) {
      out_ += " rdf:resource=\"";
      escape(node.value);
      out_ += "\"/>\n";
      return;
    } else if (node.isMarkup) {
      // The value is markup already, so escaping it would turn its tags into text.
      out_.append(" rdf:parseType=\"Literal\">").append(node.value);
    } else if (node.kind == XMPKind::simple) {
      out_ += ">";
      escape(node.value);
    } else if (node.kind == XMPKind::structure) {
      out_ += " rdf:parseType=\"Resource\">\n";
      for (const XMPNode& field : node.children) property(field, name(field), depth + 1);
      indent(depth);
    } else {
      const char* kind = node.kind == XMPKind::bag        ? "rdf:Bag"
                         : node.kind == XMPKind::sequence ? "rdf:Seq"
                                                          : "rdf:Alt";
      out_ += ">\n";
      indent(depth + 1);
      out_.append("<").append(kind).append(">\n");
      for (const XMPNode& item : node.children) property(item, "rdf:li", depth + 2);
      indent(depth + 1);
      out_.append("</").append(kind).append(">\n");
      indent(depth);
    }
    out_.append("</").append(tag).append(">\n");
  }

  String out_;
  Map<String, String> prefixes_;
  Set<String> taken_ = {"rdf", "xml", "x"};
  Set<String> used_;
  int numbered_ = 0; /* counts the generated prefixes ns1, ns2, ... */
};

}  // namespace

// Tab, LF and CR become character references because an XML parser turns them into spaces in
// attribute values, and a bare CR into LF in text.
void appendXML(String& xml, std::string_view text) {
  for (char c : text) {
    switch (c) {
      case '&': xml += "&amp;"; break;
      case '<': xml += "&lt;"; break;
      case '>': xml += "&gt;"; break;
      case '"': xml += "&quot;"; break;
      case '\t': xml += "&#x9;"; break;
      case '\n': xml += "&#xA;"; break;
      case '\r': xml += "&#xD;"; break;
      default: xml += c;
    }
  }
}

String writeRDF(std::string_view about, const Vector<XMPNode>& properties,
                const Map<String, String>& prefixes, XMPForm form, int32_t padding) {
  String body = Writer(prefixes).write(about, properties);
  if (form == XMPForm::text) return body;
  String packet = "<?xpacket begin=\"\xEF\xBB\xBF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n";
  packet += body;
  if (form == XMPForm::packet) {
    constexpr int32_t line = 100;
    // Fills exactly `padding` bytes, in lines of at most 100 with their newline: 250 gives lines
    // of 100, 100 and 50 bytes. A negative padding counts as zero.
    for (int32_t left = std::max(0, padding); left > 0; left -= line) {
      packet.append(static_cast<size_t>(std::min(left, line)) - 1, ' ');
      packet += '\n';
    }
  }
  packet += form == XMPForm::packet ? "<?xpacket end=\"w\"?>" : "<?xpacket end=\"r\"?>";
  return packet;
}

}  // namespace tovk
