/*
 * Keeps a document's XMP metadata as a list of property nodes, with an index from schema and name
 * to the position in that list. A packet is read into the list by readRDF() and written from it by
 * writeRDF(). Look-ups and changes by path go through resolvePath(), which replaces aliases, and
 * then walk the node tree, with Make() creating what is missing. List and index must change
 * together, which Add(), Put() and Remove() see to; pointers into the list do not outlast an
 * addition or removal.
 */
#include "platform/xmp/xmp.h"

#include <algorithm>
#include <charconv>

#include "platform/xmp/error_codes.h"
#include "platform/xmp/rdf_reader.h"
#include "platform/xmp/rdf_writer.h"
#include "platform/xmp/xml_name.h"

namespace tovk {
namespace {

constexpr std::string_view resourceRef = "http://ns.adobe.com/xap/1.0/sType/ResourceRef#";
constexpr std::string_view resourceEvent = "http://ns.adobe.com/xap/1.0/sType/ResourceEvent#";

// These are entered before a packet is read, so they win over the prefixes that the packet uses
// for the same namespaces.
constexpr std::pair<std::string_view, std::string_view> standardPrefixes[] = {
    {xmp::pdf, "pdf"},       {xmp::pdfx, "pdfx"},
    {xmp::basic, "xmp"},     {xmp::mediaManagement, "xmpMM"},
    {xmp::dublinCore, "dc"}, {"http://ns.adobe.com/xap/1.0/rights/", "xmpRights"},
    {resourceRef, "stRef"},  {resourceEvent, "stEvt"},
};

/* Schemas that describe one file, not its content: its identity, and the standards that it conforms to. */
constexpr std::string_view schemasOfOneFile[] = {
    xmp::mediaManagement,
    "http://www.aiim.org/pdfa/ns/id/",
    "http://www.aiim.org/pdfe/ns/id/",
    "http://www.aiim.org/pdfua/ns/id/",
    "http://www.npes.org/pdfvt/ns/id/",
    "http://www.npes.org/pdfx/ns/id/",
};

struct Alias {
  std::string_view from, name; /* the alias's schema and name */
  std::string_view schema, actual;
};

constexpr Alias aliases[] = {
    {xmp::pdf, "Title", xmp::dublinCore, "title"},         {xmp::pdf, "Author", xmp::dublinCore, "creator"},
    {xmp::pdf, "Subject", xmp::dublinCore, "description"}, {xmp::pdf, "Creator", xmp::basic, "CreatorTool"},
    {xmp::pdf, "CreationDate", xmp::basic, "CreateDate"},  {xmp::pdf, "ModDate", xmp::basic, "ModifyDate"},
    {xmp::basic, "Format", xmp::dublinCore, "format"},
};

const Alias* findAlias(std::string_view schema, std::string_view name) {
  for (const Alias& alias : aliases) {
    if (alias.from == schema && alias.name == name) return &alias;
  }
  return nullptr;
}

/* The properties of Dublin Core that are arrays, even of one item. Readers that go by the schema ignore them
 * in any other form. */
constexpr std::pair<std::string_view, XMPKind> dublinCoreArrays[] = {
    {"title", XMPKind::alternative},  {"description", XMPKind::alternative},
    {"rights", XMPKind::alternative}, {"creator", XMPKind::sequence},
    {"date", XMPKind::sequence},      {"contributor", XMPKind::bag},
    {"language", XMPKind::bag},       {"publisher", XMPKind::bag},
    {"relation", XMPKind::bag},       {"subject", XMPKind::bag},
    {"type", XMPKind::bag},
};

// For a property outside the table, simple means no more than that no array form is prescribed;
// Make() then picks a sequence if an index is asked for.
XMPKind kindOf(std::string_view schema, std::string_view name) {
  for (const auto& [known, kind] : dublinCoreArrays)
    if (schema == xmp::dublinCore && name == known) return kind;
  return XMPKind::simple;
}

/* Returns the namespace of the fields of a structure in the property `name`. */
std::string_view schemaOfFields(std::string_view schema, std::string_view name) {
  // For example, "History[1]/action" gets its field from resourceEvent and
  // "DerivedFrom/documentID" from resourceRef. Outside media management, fields share the schema
  // of their property.
  if (schema != xmp::mediaManagement || name == "Versions") return schema;
  return name == "History" ? resourceEvent : resourceRef;
}

// Without a colon find() returns npos, and npos + 1 wraps to 0, so the whole name is kept.
std::string_view withoutPrefix(std::string_view name) { return name.substr(name.find(':') + 1); }

/* One step of a path: the name of a field, the index of an array item, counted from 1 (SIZE_MAX: the last),
 * or a qualifier that the item has. */
struct Step {
  std::string_view name;
  // Zero means that the step is no index; follow() then goes by the name or the qualifier.
  size_t item = 0;
  std::string_view qualifier = {}, value = {};
};

/* Parses what stands between brackets: 2, last() or ?xml:lang="de". */
Step parseSelector(std::string_view inside) {
  if (inside == "last()") return {{}, SIZE_MAX};
  Step step;
  if (inside.starts_with('?')) {
    const size_t equals = inside.find('=');
    // The three characters are the equals sign and two quotes. In ?xml:lang="de" the sign is at 9
    // and the size is 14, so the value starts at 11 and has 14 - 9 - 3 = 2 characters.
    require(equals != inside.npos && inside.size() >= equals + 3);
    const char quote = inside[equals + 1];
    require((quote == '"' || quote == '\'') && inside.back() == quote);
    step.qualifier = withoutPrefix(inside.substr(1, equals - 1));
    step.value = inside.substr(equals + 2, inside.size() - equals - 3);
    require(!step.qualifier.empty());
  } else {
    const auto read = std::from_chars(inside.data(), inside.data() + inside.size(), step.item);
    // Refuses trailing characters, overflow and index 0, since items count from 1.
    require(read.ec == std::errc() && read.ptr == inside.data() + inside.size() && step.item > 0);
  }
  return step;
}

/* Parses a path like "prefix:name[2]/prefix:field". Prefixes are dropped: the schema is passed separately. */
Vector<Step> parsePath(std::string_view path) {
  // The steps are views into `path`, so its text must outlive them.
  // "xmpMM:History[2]/stEvt:action" gives the name History, the item 2 and the name action.
  Vector<Step> steps;
  while (!path.empty()) {
    if (path[0] == '[') {
      size_t end = path.find(']');
      require(end != std::string_view::npos);
      steps.push_back(parseSelector(path.substr(1, end - 1)));
      path.remove_prefix(end + 1);
    } else {
      if (path[0] == '/') path.remove_prefix(1);
      std::string_view name = path.substr(0, path.find_first_of("/["));
      path.remove_prefix(name.size());
      steps.push_back({withoutPrefix(name)});
    }
  }
  // The first step names the property to look up in the index, so a path cannot begin with a
  // bracket.
  require(!steps.empty() && !steps[0].name.empty());
  return steps;
}

/* Parses a path. If it begins with an alias, that and `schema` are replaced by what it stands for. */
Vector<Step> resolvePath(std::string_view& schema, std::string_view path) {
  Vector<Step> steps = parsePath(path);
  // Only the first step can be an alias: "Author" in xmp::pdf becomes "creator" in
  // xmp::dublinCore, and further steps stay as they are.
  if (const Alias* alias = findAlias(schema, steps[0].name)) {
    schema = alias->schema;
    steps[0].name = alias->actual;
  }
  return steps;
}

// Goes by the name alone, since parsePath() has dropped the prefixes; the first match wins.
const XMPNode* findField(const Vector<XMPNode>& fields, std::string_view name) {
  for (const XMPNode& field : fields) {
    if (field.name == name) return &field;
  }
  return nullptr;
}

/* The part of `node` to which a step of a path leads, or null. */
const XMPNode* follow(const XMPNode& node, const Step& step) {
  const Vector<XMPNode>& children = node.children;
  if (!step.name.empty()) return findField(children, step.name);
  if (!node.isArray() || children.empty()) return nullptr;
  if (step.item == SIZE_MAX) return &children.back();
  if (step.item) return step.item <= children.size() ? &children[step.item - 1] : nullptr;
  for (const XMPNode& item : children)
    if (const XMPNode* found = findField(item.qualifiers, step.qualifier);
        found && found->value == step.value)
      return &item;
  return nullptr;
}

/* Whether a client may use `schema` as the namespace of a property. */
bool isNamespace(std::string_view schema) {
  // Names in the RDF and xml namespaces are syntax to the reader and writer. The comparison fails
  // if anything had to be escaped, that is, if the schema has characters that XML cannot hold or
  // the escape mark.
  return !schema.empty() && schema != xmp::rdf && schema != xmp::xml &&
         XMLNameEscaper(schema).EscapeText() == schema;
}

/* The key for `places_`. A newline separates schema and name, since no name contains one. */
String placeKey(std::string_view schema, std::string_view name) {
  // Without a separator, "ab" with "c" and "a" with "bc" would share a key.
  return String(schema) + '\n' + String(name);
}

/* The item that stands for an array: the default language of a language alternative, else the first. */
const XMPNode* representative(const XMPNode& node) {
  // Repeats for arrays within arrays until it reaches a node that is none. Null means that an
  // array on the way is empty.
  const XMPNode* chosen = &node;
  while (chosen->isArray()) {
    if (chosen->children.empty()) return nullptr;
    const XMPNode* item = &chosen->children[0];
    for (const XMPNode& candidate : chosen->children) {
      const XMPNode* language = candidate.qualifier(xmp::xml, "lang");
      if (language && language->value == "x-default") item = &candidate;
    }
    chosen = item;
  }
  return chosen;
}

// Makes an item marked x-default, which representative() prefers over the other languages.
XMPNode languageItem(std::string_view value) {
  XMPNode item, language;
  item.value = value;
  language.schema = xmp::xml;
  language.name = "lang";
  language.value = "x-default";
  item.qualifiers.push_back(language);
  return item;
}

/* ---- Dates: YYYY-MM-DDThh:mm:ss.sTZD, from the end of which parts may be missing ---- */

bool readNumber(std::string_view& text, size_t digits, int32_t* value) {
  // Advances `text` only on success. The end pointer is checked because from_chars() stops quietly
  // at a non-digit, as in "12a4", and the sign because it accepts a minus.
  if (text.size() < digits) return false;
  auto read = std::from_chars(text.data(), text.data() + digits, *value);
  if (read.ec != std::errc() || read.ptr != text.data() + digits || *value < 0) return false;
  text.remove_prefix(digits);
  return true;
}

bool skip(std::string_view& text, char c) {
  if (text.empty() || text[0] != c) return false;
  text.remove_prefix(1);
  return true;
}

// A missing separator means that the part is absent, but one that is present must be followed by
// its digits. "2024-05" is thus a date, and "2024-" is none.
std::optional<XMPDateTime> parseDate(std::string_view text) {
  XMPDateTime date;
  if (!readNumber(text, 4, &date.year)) return std::nullopt;
  if (skip(text, '-') && (!readNumber(text, 2, &date.month) || date.month > 12)) return std::nullopt;
  if (skip(text, '-') && (!readNumber(text, 2, &date.day) || date.day > 31)) return std::nullopt;
  if (skip(text, 'T')) {
    if (!readNumber(text, 2, &date.hour) || !skip(text, ':') || !readNumber(text, 2, &date.minute))
      return std::nullopt;
    if (skip(text, ':') && !readNumber(text, 2, &date.second)) return std::nullopt;
    if (skip(text, '.')) {
      // Each digit counts a tenth of the one before: ".25" gives 2 * 100000 + 5 * 10000 = 250000.
      // After six digits `unit` is 0, so further ones are read but add nothing.
      int32_t unit = 100000;
      while (!text.empty() && text[0] >= '0' && text[0] <= '9') {
        date.microsecond += (text[0] - '0') * unit;
        unit /= 10;
        text.remove_prefix(1);
      }
    }
    if (skip(text, 'Z')) return text.empty() ? std::optional(date) : std::nullopt;
    date.zoneSign = skip(text, '+') ? 1 : skip(text, '-') ? -1 : 0;
    if (date.zoneSign) {
      if (!readNumber(text, 2, &date.zoneHour)) return std::nullopt;
      // The result is ignored, since the colon is optional: "+0200" reads like "+02:00".
      skip(text, ':');
      if (!readNumber(text, 2, &date.zoneMinute)) return std::nullopt;
    }
  }
  // Anything left over, such as text after the day, makes the whole date invalid.
  return text.empty() ? std::optional(date) : std::nullopt;
}

String formatDate(const XMPDateTime& date) {
  char buffer[64];
  int length =
      snprintf(buffer, sizeof buffer, "%04d-%02d-%02dT%02d:%02d:%02d", date.year % 10000, date.month % 100,
               date.day % 100, date.hour % 100, date.minute % 100, date.second % 100);
  if (date.microsecond > 0)
    length += snprintf(buffer + length, sizeof buffer - static_cast<size_t>(length), ".%06d",
                       date.microsecond % 1000000);
  if (date.zoneSign) {
    snprintf(buffer + length, sizeof buffer - static_cast<size_t>(length), "%c%02d:%02d",
             date.zoneSign < 0 ? '-' : '+', date.zoneHour % 100, date.zoneMinute % 100);
  } else {
    snprintf(buffer + length, sizeof buffer - static_cast<size_t>(length), "Z");
  }
  return buffer;
}

}  // namespace

const XMPNode* XMPNode::qualifier(std::string_view wantedSchema, std::string_view wantedName) const {
  for (const XMPNode& node : qualifiers) {
    if (node.schema == wantedSchema && node.name == wantedName) return &node;
  }
  return nullptr;
}

TXMPMeta::TXMPMeta() {
  for (const auto& entry : standardPrefixes) prefixes_.emplace(entry.first, entry.second);
}

TXMPMeta::TXMPMeta(std::string_view packet) : TXMPMeta() {
  XMPPacket read = readRDF(packet, prefixes_);
  about_ = std::move(read.about);
  // Add() rather than Put() keeps properties that the packet lists twice; FindTop() then returns
  // the first of them.
  for (XMPNode& property : read.properties) Add(std::move(property));
  /* Earlier versions of the library wrote this alias literally, which no schema allows. */
  if (const XMPNode* format = FindTop(xmp::basic, "Format")) {
    // FindTop() and Remove() take names literally. Find() and DeleteProperty() would resolve this
    // alias and reach the Dublin Core property instead.
    if (!FindTop(xmp::dublinCore, "format")) SetProperty(xmp::dublinCore, "format", String(format->value));
    Remove(xmp::basic, "Format");
  }
}

void TXMPMeta::RegisterNamespace(std::string_view schema, std::string_view prefix) {
  if (!prefix.empty() && prefix.back() == ':') prefix.remove_suffix(1);
  // The prefix needs to be valid only for a new namespace, since a known one keeps the prefix that
  // it has. "dc:" is accepted as "dc".
  require(isNamespace(schema) && (isXMLName(prefix) || prefixes_.contains(String(schema))));
  prefixes_.try_emplace(String(schema), prefix);
}

/* Appends a property. If its name is already in use, look-ups keep finding the earlier one. */
void TXMPMeta::Add(XMPNode property) {
  // The key is made first, because the move on the next line empties the property's strings.
  String key = placeKey(property.schema, property.name);
  properties_.push_back(std::move(property));
  // If the index cannot take the entry, the property is taken out again, so that list and index
  // still agree.
  const auto undo = onFailure([&] { properties_.pop_back(); });
  places_.try_emplace(std::move(key), properties_.size() - 1);
}

void TXMPMeta::Put(XMPNode property) {
  if (const XMPNode* known = FindTop(property.schema, property.name)) {
    // Schema and name stay the same, so the position and its index entry remain valid.
    const_cast<XMPNode&>(*known) = std::move(property);
  } else {
    Add(std::move(property));
  }
}

void TXMPMeta::Remove(std::string_view schema, std::string_view name) {
  auto isMeant = [&](const XMPNode& node) { return node.schema == schema && node.name == name; };
  // The new index is complete before anything is erased, so running out of memory while building
  // it changes nothing. `kept++` is evaluated even if the key exists already, so a later duplicate
  // still counts as a position: without B, the list A, B, A, C gives A at 0 and C at 2.
  Map<String, size_t> places;
  size_t kept = 0;
  for (const XMPNode& node : properties_)
    if (!isMeant(node)) places.try_emplace(placeKey(node.schema, node.name), kept++);
  std::erase_if(properties_, isMeant);
  places_.swap(places);
}

// Looks up the literal name, without aliases or paths. The pointer leads into `properties_`.
const XMPNode* TXMPMeta::FindTop(std::string_view schema, std::string_view name) const {
  auto place = places_.find(placeKey(schema, name));
  return place == places_.end() ? nullptr : &properties_[place->second];
}

// Raises for a malformed path, but returns null if a step leads nowhere.
const XMPNode* TXMPMeta::Find(std::string_view schema, std::string_view path) const {
  const Vector<Step> steps = resolvePath(schema, path);
  const XMPNode* node = FindTop(schema, steps[0].name);
  for (size_t i = 1; node && i < steps.size(); ++i) node = follow(*node, steps[i]);
  return node;
}

// Returns the node at `path` and creates what is missing on the way. A node of another kind in the
// way is replaced by an empty array or structure, so its value is lost.
XMPNode& TXMPMeta::Make(std::string_view schema, std::string_view path) {
  if (const XMPNode* known = Find(schema, path)) return const_cast<XMPNode&>(*known);
  // Find() resolved its own copy of `schema`, so the alias has to be resolved here again.
  const Vector<Step> steps = resolvePath(schema, path);
  /* Refuse names that are invalid in XML: the serialized packet could not be read again. */
  for (const Step& step : steps)
    require(step.item || isXMLName(step.name)); /* and no item by its qualifier */
  require(prefixes_.count(String(schema)) || isNamespace(schema));
  const bool isNew = !FindTop(schema, steps[0].name);
  if (isNew) Add({String(schema), String(steps[0].name)});
  // If a later step raises, a property that this call added is removed again, so no empty one
  // stays behind.
  const auto undo = onFailure([&] {
    if (isNew) Remove(schema, steps[0].name);
  });
  // Looked up only now, since Add() may have moved the nodes.
  XMPNode* node = const_cast<XMPNode*>(FindTop(schema, steps[0].name));
  for (size_t i = 1; i < steps.size(); ++i) {
    if (steps[i].item) {
      const size_t count = node->isArray() ? node->children.size() : 0;
      // An array can grow only at its end: with three items, [4] appends and [5] raises. What is
      // no array counts as empty, so it accepts just [1] or last().
      require(steps[i].item == SIZE_MAX || steps[i].item <= count + 1);
      if (!node->isArray()) {
        const XMPKind known = kindOf(node->schema, node->name);
        const XMPKind kind = known == XMPKind::simple ? XMPKind::sequence : known;
        *node = {node->schema, node->name, {}, kind, false, {}, {}};
      }
      const bool needsLanguage = node->kind == XMPKind::alternative && count == 0;
      // The second condition is for last() on an empty array, which creates the first item.
      if (steps[i].item == count + 1 || count == 0)
        node->children.push_back(needsLanguage ? languageItem({}) : XMPNode());
      // For last(), the minimum is the number of items: with three of them, index 2.
      node = &node->children[std::min(steps[i].item, node->children.size()) - 1];
    } else {
      // An array has no fields of its own; the path must choose an item first.
      require(!node->isArray());
      if (node->kind != XMPKind::structure) *node = {node->schema, node->name, {}, XMPKind::structure};
      XMPNode* field = const_cast<XMPNode*>(findField(node->children, steps[i].name));
      if (!field)
        field = &node->children.emplace_back(
            XMPNode{String(schemaOfFields(schema, steps[0].name)), String(steps[i].name)});
      node = field;
    }
  }
  return *node;
}

std::optional<String> TXMPMeta::GetProperty(std::string_view schema, std::string_view path) const {
  const XMPNode* node = Find(schema, path);
  // An array yields the value of its representative item, so a title gives its default language.
  // Structures and empty arrays give nullopt.
  if (node) node = representative(*node);
  if (!node || node->kind != XMPKind::simple) return std::nullopt;
  return node->value;
}

void TXMPMeta::SetProperty(std::string_view schema, std::string_view path, std::string_view value) {
  // A copy, because Make() resolves the alias itself and needs the schema that belongs to `path`.
  // For "Title" in xmp::pdf, the kind comes from Dublin Core's title.
  std::string_view actualSchema = schema;
  const Vector<Step> steps = resolvePath(actualSchema, path);
  // Only a whole property can get a prescribed array. "title[1]" names an item, which is simple.
  const XMPKind kind = steps.size() == 1 ? kindOf(actualSchema, steps[0].name) : XMPKind::simple;
  /* All is allocated before the property changes: an empty one would replace the real text elsewhere. */
  String text(value);
  Vector<XMPNode> list;
  if (kind != XMPKind::simple)
    list.push_back(kind == XMPKind::alternative ? languageItem(value) : XMPNode{{}, {}, text});

  XMPNode& node = Make(schema, path);
  if (kind == XMPKind::alternative && node.isArray()) { /* the other languages stay */
    // Null for an array without items; the code below then gives it the prepared list.
    if (const XMPNode* shown = representative(node)) {
      const_cast<XMPNode*>(shown)->value = std::move(text);
      return;
    }
  }
  node.kind = kind;
  node.isReference = node.isMarkup = false;
  node.value = kind == XMPKind::simple ? std::move(text) : String();
  node.children = std::move(list);
  // The languages now stand on the items. A simple node keeps its qualifiers, so setting
  // "title[1]" leaves the item's xml:lang in place.
  if (kind != XMPKind::simple) node.qualifiers.clear();
}

std::optional<XMPDateTime> TXMPMeta::GetDate(std::string_view schema, std::string_view path) const {
  auto text = GetProperty(schema, path);
  // A value that is no date gives nullopt, just as a missing property does.
  return text ? parseDate(*text) : std::nullopt;
}

void TXMPMeta::SetDate(std::string_view schema, std::string_view path, const XMPDateTime& date) {
  SetProperty(schema, path, formatDate(date));
}

void TXMPMeta::DeleteProperty(std::string_view schema, std::string_view name) {
  if (const Alias* alias = findAlias(schema, name)) {
    schema = alias->schema;
    name = alias->actual;
  }
  // Remove() rebuilds the whole index, which is needless if there is nothing to delete.
  if (FindTop(schema, name)) Remove(schema, name);
}

Vector<String> TXMPMeta::GetItems(std::string_view schema, std::string_view name) const {
  Vector<String> items;
  const XMPNode* node = Find(schema, name);
  if (!node) return items;
  if (!node->isArray()) {
    // A single value counts as a list of one.
    items.push_back(node->value);
  } else {
    for (const XMPNode& item : node->children) items.push_back(item.value);
  }
  return items;
}

// Splits at commas and semicolons outside quotes: red, "a, b"; c gives the three items red, then
// a, b with its comma, and c. The result replaces the property, even if no items are found.
void TXMPMeta::SeparateArrayItems(std::string_view schema, std::string_view name, std::string_view text) {
  XMPNode array = {String(schema), String(name), {}, XMPKind::bag, false, {}, {}};
  String item;
  bool quoted = false, wasQuoted = false;
  auto finish = [&] {
    // Spaces at the end may have stood inside the quotes, so they are trimmed only from unquoted
    // items.
    if (!wasQuoted) {
      while (!item.empty() && item.back() == ' ') item.pop_back();
    }
    if (!item.empty()) array.children.push_back({{}, {}, item});
    item.clear();
    wasQuoted = false;
  };
  for (size_t i = 0; i < text.size(); ++i) {
    char c = text[i];
    if (c == '"') {
      // Two quotes in a row inside a quoted item stand for one; the index skips the second.
      if (quoted && i + 1 < text.size() && text[i + 1] == '"') {
        item += text[++i];
      } else {
        quoted = !quoted;
        wasQuoted = true;
      }
    } else if (!quoted && (c == ',' || c == ';')) {
      finish();
    } else if (quoted || c != ' ' || !item.empty()) {
      item += c;
    }
  }
  // No separator follows the last item, so it is finished here.
  finish();
  Put(std::move(array));
}

Vector<String> TXMPMeta::GetNames(std::string_view schema) const {
  Vector<String> names;
  for (const XMPNode& node : properties_) {
    // A name that is an alias is left to the loop below, which lists it if the property behind it
    // exists. With Dublin Core's creator present, the names of xmp::pdf include "Author".
    if (node.schema == schema && !findAlias(schema, node.name)) names.push_back(node.name);
  }
  for (const Alias& alias : aliases) {
    if (alias.from == schema && Find(alias.schema, alias.actual)) names.push_back(String(alias.name));
  }
  return names;
}

// Applies the differences between `old` and `changed` to this object, whose other properties stay.
// Neither argument may be this object, since its list is emptied before they are compared.
void TXMPMeta::RepeatChanges(const TXMPMeta& old, const TXMPMeta& changed) {
  prefixes_.insert(changed.prefixes_.begin(), changed.prefixes_.end());
  places_.clear();
  // The list is moved out and refilled through Add(), which rebuilds the index too. Left out is
  // what `old` has and `changed` lacks, that is, what was deleted.
  for (const XMPNode& property : std::exchange(properties_, {}))
    if (changed.FindTop(property.schema, property.name) || !old.FindTop(property.schema, property.name))
      Add(property);
  for (const XMPNode& property : changed.properties_) {
    if (changed.FindTop(property.schema, property.name) != &property) continue; /* listed twice */
    const XMPNode* before = old.FindTop(property.schema, property.name);
    // Put() is called only for a real change: if a title is A in both and C here, C stays; if
    // `changed` has B, it becomes B.
    if (!before || *before != property) Put(property);
  }
}

void TXMPMeta::InitializeDerivedDocument(std::string_view format, const TXMPMeta& source) {
  prefixes_ = source.prefixes_;
  for (const XMPNode& property : source.properties_)
    if (std::ranges::find(schemasOfOneFile, property.schema) == std::end(schemasOfOneFile)) Add(property);
  // Comes after the copying, so that it replaces the format taken over from the source.
  SetProperty(xmp::dublinCore, "format", format);
  XMPNode from = {String(xmp::mediaManagement), "DerivedFrom", {}, XMPKind::structure, false, {}, {}};
  for (const char* name : {"InstanceID", "DocumentID"}) {
    // The identifiers are read from the source, because the loop above does not copy the media
    // management schema.
    if (auto id = source.GetProperty(xmp::mediaManagement, name)) {
      from.children.push_back({String(resourceRef), name[0] == 'I' ? "instanceID" : "documentID", *id});
    }
  }
  // A source without identifiers leaves no empty DerivedFrom behind.
  if (!from.children.empty()) Put(std::move(from));
}

String TXMPMeta::Serialize(XMPForm form, int32_t padding) const {
  return writeRDF(about_, properties_, prefixes_, form, padding);
}

}  // namespace tovk
