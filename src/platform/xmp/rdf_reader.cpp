#include "platform/xmp/rdf_reader.h"

#include <expat.h>

#include <memory>

#include "platform/xmp/error_codes.h"
#include "support/limits.h"

namespace tovk {
namespace {

/* An XML element of the packet, before it is interpreted as RDF. */
struct Element {
  String schema, name, text;
  Vector<XMPNode> attributes;
  Vector<Element> children;
};

/* Expat gives names as namespace, local name and prefix, joined by this character. */
constexpr char separator = '\x01';

/* Builds the elements from what Expat reports. Nothing may be thrown through Expat, so an error is stored
 * and raised afterwards. */
class TreeBuilder {
 public:
  explicit TreeBuilder(Map<String, String>& prefixes) : prefixes_(prefixes) { open_.push_back(&root_); }

  Element parse(std::string_view packet) {
    std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(
        XML_ParserCreateNS(nullptr, separator), XML_ParserFree);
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
    if (error_) BXRaise(error_);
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

  void splitName(std::string_view full, String& schema, String& name) {
    /* Every name holds a copy of its namespace, so a small packet can stand for a great deal of text. */
    nameBytes_ += full.size();
    require(nameBytes_ <= limits::metadataNames, err::notXMP);
    size_t first = full.find(separator);
    if (first == std::string_view::npos) {
      name = full;
      return;
    }
    schema = full.substr(0, first);
    std::string_view rest = full.substr(first + 1);
    size_t second = rest.find(separator);
    name = rest.substr(0, second);
    if (second != std::string_view::npos) prefixes_.try_emplace(schema, rest.substr(second + 1));
  }

  static void onStart(void* data, const char* name, const char** attributes) {
    auto& self = *static_cast<TreeBuilder*>(data);
    self.guarded([&] {
      require(self.open_.size() < limits::nesting, err::notXMP);
      Element& element = self.open_.back()->children.emplace_back();
      self.splitName(name, element.schema, element.name);
      for (; *attributes; attributes += 2) {
        XMPNode& attribute = element.attributes.emplace_back();
        self.splitName(attributes[0], attribute.schema, attribute.name);
        attribute.value = attributes[1];
      }
      self.open_.push_back(&element);
    });
  }
  static void onEnd(void* data, const char*) {
    auto& self = *static_cast<TreeBuilder*>(data);
    self.guarded([&] { self.open_.pop_back(); });
  }
  static void onText(void* data, const char* text, int length) {
    auto& self = *static_cast<TreeBuilder*>(data);
    self.guarded([&] { self.open_.back()->text.append(text, static_cast<size_t>(length)); });
  }
  static void onDoctype(void* data, const char*, const char*, const char*, int) {
    auto& self = *static_cast<TreeBuilder*>(data);
    self.guarded([] { BXRaise(err::notXMP); });
  }

  Map<String, String>& prefixes_;
  XML_Parser parser_ = nullptr;
  Element root_;
  /* The open elements; the pointers stay valid, since only the innermost one gets new children. */
  Vector<Element*> open_;
  size_t nameBytes_ = 0;
  BXErrorCode error_ = 0;
};

/* ---- What the elements mean ---- */

bool isRDF(const Element& element, std::string_view name) {
  return element.schema == xmp::rdf && element.name == name;
}
bool isRDF(const XMPNode& node, std::string_view name) {
  return node.schema == xmp::rdf && node.name == name;
}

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
  } else if (auto kind = arrayKind(element.children[0])) {
    node.kind = *kind;
    for (const Element& item : element.children[0].children) node.children.push_back(readProperty(item));
  } else {
    readFields(node, element.children[0]);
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

Vector<XMPNode> readRDF(std::string_view packet, Map<String, String>& prefixes) {
  while (!packet.empty() &&
         (packet.back() == 0 || packet.back() == ' ' || packet.back() == '\n' || packet.back() == '\r')) {
    packet.remove_suffix(1);
  }
  Element root = TreeBuilder(prefixes).parse(packet);
  const Element* rdf = findRDF(root);
  require(rdf, err::notXMP);
  Vector<XMPNode> properties;
  for (const Element& description : rdf->children) {
    std::ranges::copy_if(description.attributes, std::back_inserter(properties), isField);
    for (const Element& child : description.children) properties.push_back(readProperty(child));
  }
  return properties;
}

}  // namespace tovk
