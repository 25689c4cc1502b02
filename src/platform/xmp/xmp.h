/* XMP metadata (ISO 16684-1): a small reader and writer of RDF packets over a tree of properties.
 *
 * A schema is identified by its namespace URI. A property is identified by its name in the schema, or by a
 * path such as "name[2]", "name/field" or "name[?xml:lang="de"]". Unknown properties stay in the tree and are
 * written back.
 *
 * Some keys of the PDF document information dictionary are aliases of standard properties. For example,
 * Title in the pdf schema stands for the default-language title of Dublin Core. */
#pragma once

#include <optional>
#include <string_view>

#include "support/memory.h"

namespace tovk {

namespace xmp {
inline constexpr std::string_view pdf = "http://ns.adobe.com/pdf/1.3/";
/* The schema for custom keys of the document information dictionary. */
inline constexpr std::string_view pdfx = "http://ns.adobe.com/pdfx/1.3/";
inline constexpr std::string_view basic = "http://ns.adobe.com/xap/1.0/";
inline constexpr std::string_view mediaManagement = "http://ns.adobe.com/xap/1.0/mm/";
inline constexpr std::string_view dublinCore = "http://purl.org/dc/elements/1.1/";
inline constexpr std::string_view rdf = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";
inline constexpr std::string_view xml = "http://www.w3.org/XML/1998/namespace";
}  // namespace xmp

/* Parts that a date leaves out are 0. */
struct XMPDateTime {
  int32_t year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
  int32_t zoneSign = 0, zoneHour = 0, zoneMinute = 0;
  int32_t microsecond = 0;
};

enum class XMPKind : uint8_t { simple, structure, bag, sequence, alternative };

struct XMPNode {
  String schema; /* empty for an item of an array */
  String name;
  String value;
  XMPKind kind = XMPKind::simple;
  bool isReference = false;   /* the value is a URI */
  Vector<XMPNode> children;   /* the fields of a structure, or the items of an array */
  Vector<XMPNode> qualifiers; /* xml:lang, for example */
  bool isMarkup = false;      /* the value is XML (rdf:parseType "Literal") */

  bool isArray() const { return kind >= XMPKind::bag; }
  const XMPNode* qualifier(std::string_view schema, std::string_view name) const;
  bool operator==(const XMPNode&) const = default;
};

struct XMPPacket {
  String about; /* the URI of what the properties describe; usually empty */
  Vector<XMPNode> properties;
};

enum class XMPForm {
  packet, /* with the xpacket wrapper, and padding for edits in place */
  readOnlyPacket,
  text /* without the xpacket wrapper */
};

/* Values must not have characters that XML forbids, such as most control characters. For text that may have
 * them, callers use XMLNameEscaper: EscapeText before they set it, and Unescape after they get it. */
class TXMPMeta {
 public:
  TXMPMeta();
  /* Raises for text that is no XMP packet. */
  explicit TXMPMeta(std::string_view packet);

  /* The prefix may end with its colon. A namespace that has a prefix already keeps it, whatever `prefix` is.
   * Raises for what XML does not allow as a namespace or as a new prefix. */
  void RegisterNamespace(std::string_view schema, std::string_view prefix);

  /* For a language alternative, returns the default text; for another array, the first item. */
  std::optional<String> GetProperty(std::string_view schema, std::string_view path) const;
  /* Sets a simple property, and makes the property and its parents if necessary. A list of Dublin Core, such
   * as the creators, gets this one item in place of all others. Of a text in several languages, such as the
   * title, the default one is set. */
  void SetProperty(std::string_view schema, std::string_view path, std::string_view value);
  std::optional<XMPDateTime> GetDate(std::string_view schema, std::string_view path) const;
  void SetDate(std::string_view schema, std::string_view path, const XMPDateTime& date);
  void DeleteProperty(std::string_view schema, std::string_view name);

  /* Returns the values of an array's items; for a simple property, its one value. */
  Vector<String> GetItems(std::string_view schema, std::string_view name) const;
  /* Sets the property to an unordered array of the parts of `text`, split at commas and semicolons outside
   * quotes. */
  void SeparateArrayItems(std::string_view schema, std::string_view name, std::string_view text);

  /* The names of a schema's properties, including aliases whose target is set. */
  Vector<String> GetNames(std::string_view schema) const;

  /* Sets and deletes what a client has set and deleted in `old` to get `changed`. */
  void RepeatChanges(const TXMPMeta& old, const TXMPMeta& changed);

  /* For a new object that is to describe a file made from the one that `source` describes. Copies the
   * properties that also hold for the new file, sets dc:format, and records the IDs of `source` in
   * xmpMM:DerivedFrom. */
  void InitializeDerivedDocument(std::string_view format, const TXMPMeta& source);

  /* `padding` is in bytes, and only for XMPForm::packet. */
  String Serialize(XMPForm form, int32_t padding = 0) const;

 private:
  const XMPNode* FindTop(std::string_view schema, std::string_view name) const;
  const XMPNode* Find(std::string_view schema, std::string_view path) const;
  XMPNode& Make(std::string_view schema, std::string_view path);
  void Add(XMPNode property);
  /* Puts a property in the place of the one with the same name, or at the end. */
  void Put(XMPNode property);
  /* Like DeleteProperty, but does not resolve aliases. */
  void Remove(std::string_view schema, std::string_view name);

  String about_;
  Vector<XMPNode> properties_;   /* in packet order */
  Map<String, size_t> places_;   /* index in `properties_`, by namespace and name */
  Map<String, String> prefixes_; /* the prefix of each namespace */
};

}  // namespace tovk
