#include "platform/xmp/rdf_reader.h"

#include <expat.h>

#include <algorithm>
#include <memory>

#include "platform/xmp/error_codes.h"
#include "platform/xmp/rdf_writer.h"
#include "support/limits.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

/* Whether an XMPNode or Element has this name in the RDF namespace. */
bool isRDF(const auto& node, std::string_view name) { return node.schema == xmp::rdf && node.name == name; }

/* An XML element of the packet, before it is interpreted as RDF. */
struct Element {
  String schema, name, text;
  Vector<XMPNode> attributes;
  Vector<Element> children;
  bool isLiteral = false; /* what it contains is no RDF, and `text` holds it as markup */
};

/* Expat gives names as namespace, local name and prefix, joined by this character. */
constexpr char separator = '\x01';

/* Builds the elements from what Expat reports. Nothing may be thrown through Expat, so an error is stored
 * and raised afterwards. */
class TreeBuilder {
 public:
  explicit TreeBuilder(Map<String, String>& prefixes) : prefixes_(prefixes) { open_.push_back(&root_); }

  /* `encoding` overrides what the packet says; null: it is as the packet says. */
  Element parse(std::string_view packet, const char* encoding) {
    std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(
        XML_ParserCreateNS(encoding, separator), XML_ParserFree);
    require(parser.get(), err::outOfMemory);
    parser_ = parser.get();
    XML_SetReturnNSTriplet(parser_, 1);
    XML_SetUserData(parser_, this);
    XML_SetElementHandler(parser_, onStart, onEnd);
    XML_SetCharacterDataHandler(parser_, onText);
    XML_SetStartDoctypeDeclHandler(parser_, onDoctype);
    constexpr size_t piece = 1 << 20;
    bool fine = true;
    do {
      size_t size = std::min(piece, packet.size());
      fine =
          XML_Parse(parser_, packet.data(), static_cast<int>(size), size == packet.size()) == XML_STATUS_OK;
      packet.remove_prefix(size);
    } while (fine && !packet.empty());
    raiseIf(error_);
    require(fine, err::notXMP);
    return std::move(root_);
  }

 private:
  template <class F>
  void guarded(F body) {
    if (error_) return;
    error_ = attempt(body);
    if (error_) XML_StopParser(parser_, XML_FALSE);
  }

  /* An XML name and its namespace, as Expat gives them. */
  struct Name {
    explicit Name(std::string_view full) {
      const size_t first = full.find(separator);
      if (first == full.npos) {
        local = full;
        return;
      }
      schema = full.substr(0, first);
      local = full.substr(first + 1);
      const size_t second = local.find(separator);
      if (second == local.npos) return;
      prefix = local.substr(second + 1);
      local = local.substr(0, second);
    }
    /* The name as it stands in XML. */
    String tag() const { return (prefix.empty() ? String() : String(prefix) + ":") + String(local); }

    std::string_view schema, local, prefix;
  };

  /* Adds a start tag to the markup of a literal. The tag declares its own namespaces, since the packet may be
   * written with other prefixes. */
  void addTag(String& markup, std::string_view full, const char** attributes) {
    Set<String> declared;
    auto declare = [&](const Name& name) {
      if (name.schema.empty() || name.schema == xmp::xml || !declared.insert(String(name.prefix)).second)
        return;
      markup.append(name.prefix.empty() ? " xmlns" : " xmlns:").append(name.prefix).append("=\"");
      appendXML(markup, name.schema);
      markup += '"';
    };
    countName(full);
    markup.append("<").append(Name(full).tag());
    declare(Name(full));
    for (; *attributes; attributes += 2) {
      countName(attributes[0]);
      declare(Name(attributes[0]));
      markup.append(" ").append(Name(attributes[0]).tag()).append("=\"");
      appendXML(markup, attributes[1]);
      markup += '"';
    }
    markup += '>';
  }

  void splitName(std::string_view full, String& schema, String& name) {
    countName(full);
    const Name parts(full);
    schema = parts.schema;
    name = parts.local;
    if (!parts.prefix.empty()) prefixes_.try_emplace(schema, parts.prefix);
  }

  /* Every name holds a copy of its namespace, so a small packet can stand for a great deal of text. */
  void countName(std::string_view full) {
    nameBytes_ += full.size();
    require(nameBytes_ <= limits::metadataNames, err::notXMP);
  }

  static void onStart(void* data, const char* name, const char** attributes) {
    auto& self = *static_cast<TreeBuilder*>(data);
    self.guarded([&] {
      require(self.open_.size() < limits::nesting, err::notXMP);
      if (Element* outer = self.open_.back(); outer->isLiteral) {
        self.addTag(outer->text, name, attributes);
        self.open_.push_back(outer);
        return;
      }
      Element& element = self.open_.back()->children.emplace_back();
      self.splitName(name, element.schema, element.name);
      for (; *attributes; attributes += 2) {
        XMPNode& attribute = element.attributes.emplace_back();
        self.splitName(attributes[0], attribute.schema, attribute.name);
        attribute.value = attributes[1];
        element.isLiteral |= isRDF(attribute, "parseType") && attribute.value == "Literal";
      }
      self.open_.push_back(&element);
    });
  }
  static void onEnd(void* data, const char* name) {
    auto& self = *static_cast<TreeBuilder*>(data);
    self.guarded([&] {
      Element* const ended = self.open_.back();
      self.open_.pop_back();
      if (self.open_.back() == ended) ended->text.append("</").append(Name(name).tag()).append(">");
    });
  }
  static void onText(void* data, const char* text, int length) {
    auto& self = *static_cast<TreeBuilder*>(data);
    self.guarded([&] {
      const std::string_view added(text, static_cast<size_t>(length));
      Element& element = *self.open_.back();
      if (element.isLiteral) {
        appendXML(element.text, added);
      } else {
        element.text += added;
      }
    });
  }
  static void onDoctype(void* data, const char*, const char*, const char*, int) {
    auto& self = *static_cast<TreeBuilder*>(data);
    self.guarded([] { BXRaise(err::notXMP); });
  }

  Map<String, String>& prefixes_;
  XML_Parser parser_ = nullptr;
  Element root_;
  /* The open elements; the pointers stay valid, since only the innermost one gets new children. Elements
   * inside a literal are represented by the literal. */
  Vector<Element*> open_;
  size_t nameBytes_ = 0;
  BXErrorCode error_ = 0;
};

/* ---- What the elements mean ---- */

std::optional<XMPKind> arrayKind(const Element& element) {
  if (isRDF(element, "Bag")) return XMPKind::bag;
  if (isRDF(element, "Seq")) return XMPKind::sequence;
  if (isRDF(element, "Alt")) return XMPKind::alternative;
  return std::nullopt;
}

/* Whether an attribute is short for a child element: a field, or rdf:value. */
bool isField(const XMPNode& attribute) {
  return !attribute.schema.empty() && attribute.schema != xmp::xml &&
         (attribute.schema != xmp::rdf || attribute.name == "value");
}

XMPNode readProperty(const Element& element);

/* Reads the fields of a structure into `node`. If one is rdf:value, it becomes the node's value and the
 * others its qualifiers. */
void readFields(XMPNode& node, const Element& description) {
  node.kind = XMPKind::structure;
  std::ranges::copy_if(description.attributes, std::back_inserter(node.children), isField);
  for (const Element& child : description.children) node.children.push_back(readProperty(child));
  for (size_t i = 0; i < node.children.size(); ++i) {
    if (!isRDF(node.children[i], "value")) continue;
    XMPNode value = std::move(node.children[i]);
    node.children.erase(node.children.begin() + static_cast<ptrdiff_t>(i));
    Vector<XMPNode> others = std::move(node.children);
    node.kind = value.kind;
    node.value = std::move(value.value);
    node.isReference = value.isReference;
    node.isMarkup = value.isMarkup;
    node.children = std::move(value.children);
    for (XMPNode& qualifier : value.qualifiers)
      if (!node.qualifier(qualifier.schema, qualifier.name)) node.qualifiers.push_back(std::move(qualifier));
    for (XMPNode& other : others) node.qualifiers.push_back(std::move(other));
    return;
  }
}

XMPNode readProperty(const Element& element) {
  XMPNode node;
  if (!isRDF(element, "li")) {
    node.schema = element.schema;
    node.name = element.name;
  }
  bool asResource = false, hasFields = false;
  for (const XMPNode& attribute : element.attributes) {
    if (isRDF(attribute, "resource")) {
      node.value = attribute.value;
      node.isReference = true;
    } else if (isRDF(attribute, "parseType")) {
      asResource = attribute.value == "Resource";
    } else if (attribute.schema == xmp::xml && attribute.name == "lang") {
      node.qualifiers.push_back(attribute);
    } else if (isField(attribute)) {
      hasFields = true;
    }
  }
  if (node.isReference && element.children.empty()) { /* all other attributes are qualifiers */
    std::ranges::copy_if(element.attributes, std::back_inserter(node.qualifiers), isField);
  } else if (asResource || hasFields) {
    readFields(node, element);
  } else if (element.children.empty()) {
    node.value = element.text;
    node.isMarkup = element.isLiteral;
  } else if (auto kind = arrayKind(element.children[0])) {
    node.kind = *kind;
    for (const Element& item : element.children[0].children) node.children.push_back(readProperty(item));
  } else {
    const Element& description = element.children[0];
    readFields(node, description);
    if (!isRDF(description, "Description")) { /* its name is the structure's type */
      XMPNode type = {String(xmp::rdf), "type", description.schema + description.name};
      type.isReference = true;
      node.qualifiers.push_back(std::move(type));
    }
  }
  return node;
}

const Element* findRDF(const Element& element) {
  if (isRDF(element, "RDF")) return &element;
  for (const Element& child : element.children) {
    if (const Element* found = findRDF(child)) return found;
  }
  return nullptr;
}

}  // namespace

std::optional<String> fromWideEncoding(std::string_view packet) {
  auto isZero = [&](size_t place) { return place < packet.size() && packet[place] == 0; };
  const bool bigEndian = packet.starts_with("\xFE\xFF") || isZero(0);
  const bool littleEndian = !bigEndian && (packet.starts_with("\xFF\xFE") || isZero(1));
  if (!bigEndian && !littleEndian) return std::nullopt;
  String bytes(packet);
  const bool isWide = bigEndian ? isZero(0) && isZero(1) : isZero(2) && isZero(3);
  const ptrdiff_t unit = isWide ? 4 : 2;
  if (littleEndian) {
    for (auto place = bytes.begin(); bytes.end() - place >= unit; place += unit)
      std::reverse(place, place + unit);
  }
  const String16 units = readUnicode(bytes, isWide ? kBXTextUTF32BE : kBXTextUTF16BE);
  return writeUnicode(units, kBXTextUTF8);
}

XMPPacket readRDF(std::string_view packet, Map<String, String>& prefixes) {
  const std::optional<String> recoded = fromWideEncoding(packet);
  if (recoded) packet = *recoded;
  while (!packet.empty() &&
         (packet.back() == 0 || packet.back() == ' ' || packet.back() == '\n' || packet.back() == '\r')) {
    packet.remove_suffix(1);
  }
  Element root = TreeBuilder(prefixes).parse(packet, recoded ? "UTF-8" : nullptr);
  const Element* rdf = findRDF(root);
  require(rdf, err::notXMP);
  XMPPacket read;
  for (const Element& description : rdf->children) {
    for (const XMPNode& attribute : description.attributes)
      if (isRDF(attribute, "about") && read.about.empty()) read.about = attribute.value;
    std::ranges::copy_if(description.attributes, std::back_inserter(read.properties), isField);
    for (const Element& child : description.children) read.properties.push_back(readProperty(child));
  }
  return read;
}

}  // namespace tovk
