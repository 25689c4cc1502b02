/* Reads the XML form of objects (objects/syntax/xml_dump.cpp) back into a document.
 *
 * At an element's start tag its object is made and added to the innermost container. A string is made at
 * its end tag instead, because its bytes are the element's text. DEFINE makes an object indirect and gives
 * it an id, by which a later REF names it. Elements that are unknown or in the wrong place are ignored. */
#include <algorithm>
#include <charconv>
#include <optional>

#include "interactive/entries.h"
#include "interactive/xml/chain_parser.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/names.h"
#include "objects/streams/stream.h"
#include "support/limits.h"
#include "support/numbers.h"
#include "support/text/text.h"
#include "support/text/unicode.h"
#include "tovk/pd/preferences.h"

namespace tovk {
namespace {

using Name = std::u16string_view;

/* ---- From text to bytes ---- */

String hostBytes(std::u16string_view text) {
  if (std::all_of(text.begin(), text.end(), [](char16_t c) { return c < 0x80; }))
    return String(text.begin(), text.end());
  return BXTextGetEncoded(TextHolder(textFromUnits(text)).get(), PDGetHostEncoding());
}

/* -1 for anything but 0-9 and A-F. */
int hexDigit(char16_t c) {
  if (c >= '0' && c <= '9') return c - '0';
  return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}

String hexBytes(std::u16string_view text) {
  String bytes;
  for (size_t i = 0; i + 1 < text.size(); ++i) {
    const int high = hexDigit(text[i]);
    const int low = hexDigit(text[i + 1]);
    if (high < 0 || low < 0) continue;
    bytes += static_cast<char>(high << 4 | low);
    ++i;
  }
  return bytes;
}

/* Decodes a PDF name, in which an escape such as "%20" stands for one byte. */
BXAtom nameFrom(std::u16string_view text) {
  const String escaped = hostBytes(text);
  auto digitAt = [&](size_t i) { return std::max(hexDigit(static_cast<char16_t>(escaped[i])), 0); };
  String bytes;
  for (size_t i = 0; i < escaped.size(); ++i) {
    const bool isEscape = escaped[i] == '%' && i + 2 < escaped.size();
    bytes += isEscape ? static_cast<char>(digitAt(i + 1) << 4 | digitAt(i + 2)) : escaped[i];
    if (isEscape) i += 2;
  }
  return atomFromText(bytes);
}

int64_t integerFrom(std::u16string_view text) {
  const String bytes = hostBytes(text);
  std::string_view digits = bytes;
  digits.remove_prefix(std::min(digits.find_first_not_of(" \t\r\n"), digits.size()));
  if (digits.starts_with('+')) digits.remove_prefix(1);
  int64_t value = 0;
  const auto result = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  require(result.ec != std::errc::result_out_of_range, err::outOfRange);
  return value;
}

/* ---- Elements ---- */

struct Attributes {
  std::optional<String16> key, id;
  String16 value, encoding, mode;
  bool defines = false;

  bool refers() const { return id && !defines; }
};

Attributes XMLKelParseAttributes(const char16_t* const* list) {
  Attributes attributes;
  for (; *list; list += 2) {
    const Name name = list[0];
    const char16_t* value = list[1];
    if (name == u"KEY") attributes.key = value;
    if (name == u"VAL") attributes.value = value;
    if (name == u"ENCODING") attributes.encoding = value;
    if (name == u"MODE") attributes.mode = value;
    if (name == u"REF") {
      require(*value);
      attributes.id = value;
    }
    if (name == u"DEFINE") {
      attributes.defines = true;
      if (!attributes.id) attributes.id = value;
    }
  }
  return attributes;
}

/* Other elements are ignored with their attributes, but the elements inside them are read. */
bool isValueOrData(Name element) {
  constexpr Name known[] = {u"NULL", u"BOOL",  u"INT",    u"FIXED",  u"NAME",
                            u"DICT", u"ARRAY", u"STRING", u"STREAM", u"DATA"};
  return std::find(std::begin(known), std::end(known), element) != std::end(known);
}

enum class Kind { container, stream, string, data };

/* An element that has started and not yet ended. */
struct OpenElement {
  Kind kind;
  int32_t depth;
  KelObj container = {}; /* receives the values of the child elements; null: they are dropped */
  KelObj stream = {};    /* a stream that still awaits its data; `container` is then its future dictionary */
  int directNesting = 0;
  Attributes attributes;
  String16 text;
};

String bytesOf(const OpenElement& element) {
  const Name encoding = element.attributes.encoding;
  if (encoding == u"HEX") return hexBytes(element.text);
  if (encoding == u"ASCII") return hostBytes(element.text);
  if (encoding != u"Unicode") return {};
  if (element.kind == Kind::string) return "\xFE\xFF" + writeUnicode(element.text, kBXTextUTF16BE);
  return String(reinterpret_cast<const char*>(element.text.data()), element.text.size() * sizeof(char16_t));
}

/* Filling a dictionary in the order of the dump leaves its hash chains reversed. This reverses them again,
 * so that a new dump lists the keys in the same order as the imported one. */
void keepOrderOfKeys(KelObj dict) {
  KelObjEntryGetDictValue(KelObjResolve(dict, kelDict).entry).reverseBuckets();
}

void fillStream(OpenElement& element, std::string_view bytes, bool encode) {
  const KelObj dict = std::exchange(element.container, kelNullObj);
  keepOrderOfKeys(dict);
  const BXStm source = BXMemStmRdOpen(bytes.data(), bytes.size());
  auto close = onExit([&] { BXStmClose(source); });
  KelStreamSetData(std::exchange(element.stream, kelNullObj), source, 0, encode, dict, kelNullObj,
                   checkedCast<int32_t>(bytes.size()));
}

class XMLKelImporterState : public BXAlloc {
 public:
  explicit XMLKelImporterState(XMLParserRec* parser) : parser_(parser) {}

  /* `target` is null for a whole document. */
  void begin(KelDoc doc, KelObj target) {
    if (doc != doc_) ids_.clear();
    doc_ = doc;
    wholeDocument_ = isNull(target);
    section_ = Section::none;
    open_.assign(1, {.kind = Kind::container, .depth = -1, .container = target});
  }

  void startElement(Name name, const char16_t* const* attributeList) {
    if (!doc_) return;
    const int32_t depth = XMLParserGetElementTop(parser_) + 1;
    dropOpenFrom(depth);
    if (collectsText()) return;
    const Section section = std::exchange(section_, sectionOf(name));
    if (!isValueOrData(name)) return;
    Attributes attributes = XMLKelParseAttributes(attributeList);
    if (name == u"DATA") {
      if (!isNull(open_.back().stream) && open_.back().depth == depth - 1)
        open_.push_back({.kind = Kind::data, .depth = depth, .attributes = std::move(attributes)});
    } else if (name == u"STRING" && !attributes.refers()) {
      open_.push_back({.kind = Kind::string, .depth = depth, .attributes = std::move(attributes)});
    } else if (name == u"DICT" && section != Section::none) {
      startSectionDict(section, attributes, depth);
    } else {
      const KelObj value = valueOf(name, attributes);
      store(value, attributes);
      if (name == u"DICT" || name == u"ARRAY" || name == u"STREAM") openContainer(value, attributes, depth);
    }
  }

  void text(std::u16string_view piece, bool isEnd) {
    if (!doc_) return;
    const int32_t depth = XMLParserGetElementTop(parser_);
    dropOpenFrom(depth + 1);
    if (collectsText()) open_.back().text += piece;
    if (!isEnd) return;
    section_ = Section::none;
    if (open_.back().depth != depth) return;
    OpenElement element = std::move(open_.back());
    open_.pop_back();
    finish(element);
  }

 private:
  enum class Section { none, catalog, info };

  Section sectionOf(Name name) const {
    if (wholeDocument_ && name == u"CATALOG") return Section::catalog;
    return wholeDocument_ && name == u"INFO" ? Section::info : Section::none;
  }

  bool collectsText() const { return open_.back().kind == Kind::string || open_.back().kind == Kind::data; }

  /* Drops the open elements at `depth` and deeper. They can remain when a plug-in's procedure consumed
   * their end events. */
  void dropOpenFrom(int32_t depth) {
    while (open_.back().depth >= depth) open_.pop_back();
  }

  KelObj referred(const Attributes& attributes) const {
    const auto found = ids_.find(*attributes.id);
    return found == ids_.end() ? kelNullObj : found->second;
  }

  /* The object that an element makes or refers to. */
  KelObj valueOf(Name name, const Attributes& attributes) const {
    const bool indirect = attributes.defines;
    if (attributes.refers()) return referred(attributes);
    if (name == u"BOOL") return KelNewBoolean(doc_, indirect, attributes.value == u"true");
    if (name == u"INT") return KelNewInteger64(doc_, indirect, integerFrom(attributes.value));
    if (name == u"FIXED")
      return KelNewFloat(doc_, indirect, BXCheckedFloat(BXatofChecked(hostBytes(attributes.value))));
    if (name == u"NAME") return KelNewName(doc_, indirect, nameFrom(attributes.value));
    if (name == u"DICT") return KelNewDict(doc_, indirect, 1);
    if (name == u"ARRAY") return KelNewArray(doc_, indirect, 1);
    if (name == u"STREAM") return KelNewEmptyStream(doc_);
    return kelNullObj;
  }

  void store(KelObj value, const Attributes& attributes) {
    if (attributes.defines) ids_[*attributes.id] = value;
    const KelObj container = open_.back().container;
    if (isArray(container))
      append(container, value);
    else if (isDict(container) && attributes.key)
      KelDictPut(container, nameFrom(*attributes.key), value);
  }

  /* Only direct containers count against the nesting limit, because a dump nests an indirect object inside
   * the object that refers to it, to any depth. */
  void openContainer(KelObj value, const Attributes& attributes, int32_t depth) {
    OpenElement element = {
        .kind = Kind::container, .depth = depth, .container = value, .attributes = attributes};
    element.directNesting = value.indirect ? 0 : open_.back().directNesting + 1;
    require(element.directNesting <= limits::nesting, err::tooComplex);
    if (isStream(value) && !attributes.refers()) {
      element.kind = Kind::stream;
      element.stream = value;
      element.container = KelNewDict(doc_, false, 1);
    }
    open_.push_back(std::move(element));
  }

  /* Starts the DICT inside a CATALOG or INFO element. Its entries go into the document's own catalog or
   * Info dictionary. */
  void startSectionDict(Section section, const Attributes& attributes, int32_t depth) {
    /* The Info dictionary may be just a REF to one that was defined inside the catalog. */
    const KelObj known = attributes.refers() ? referred(attributes) : kelNullObj;
    if (section == Section::info && !isDict(KelDocGetInfoDict(doc_)))
      KelDocSetInfoDict(doc_, isDict(known) ? known : KelNewDict(doc_, true, 1));
    const KelObj dict = section == Section::info ? KelDocGetInfoDict(doc_) : KelDocGetRoot(doc_);
    if (attributes.defines) ids_[*attributes.id] = dict;
    if (isDict(known) && !KelObjEqual(known, dict)) {
      for (const KelDictItem& item : KelDictItems(known)) {
        const KelObj value = item.value.indirect ? item.value : KelObjCopy(item.value, doc_, false);
        KelDictPutKey(dict, KelNameFromKey(doc_, item.key), value);
      }
    }
    openContainer(dict, attributes, depth);
  }

  void finish(OpenElement& element) {
    if (element.kind == Kind::string) {
      const String bytes = bytesOf(element);
      store(KelNewString(doc_, element.attributes.defines, bytes.data(), checkedCast<int32_t>(bytes.size())),
            element.attributes);
    } else if (element.kind == Kind::data) {
      fillStream(open_.back(), bytesOf(element), element.attributes.mode == u"FILTERED");
    } else if (!isNull(element.stream)) {
      fillStream(element, "", false);
    } else if (isDict(element.container) && !element.attributes.refers()) {
      keepOrderOfKeys(element.container);
    }
  }

  XMLParserRec* parser_;
  KelDoc doc_ = nullptr;
  bool wholeDocument_ = false;
  /* Which of CATALOG and INFO the most recently started element is, if either. */
  Section section_ = Section::none;
  Vector<OpenElement> open_;  /* element 0 stands for the target and is never popped */
  Map<String16, KelObj> ids_; /* objects by DEFINE id; kept between parses into one document */
};

XMLKelImporterState& stateOf(void* clientData) { return *static_cast<XMLKelImporterState*>(clientData); }

BXBool XMLKelBeginProc(BXStm, void* doc, void* state) {
  stateOf(state).begin(static_cast<KelDoc>(doc), kelNullObj);
  return true;
}

BXBool XMLKelBeginIntoObjectProc(BXStm, KelObj target, void* state) {
  stateOf(state).begin(KelObjGetDoc(target), target);
  return true;
}

BXBool XMLKelStartElementProc(const char16_t* name, const char16_t* const* attributes, void* state) {
  stateOf(state).startElement(name, attributes);
  return true;
}

BXBool XMLKelTextProc(const char16_t*, const char16_t* text, uint32_t size, BXBool isEnd, void* state) {
  stateOf(state).text({text, size / sizeof(char16_t)}, isEnd);
  return true;
}

BXBool XMLKelDestroyProc(void* state) {
  delete &stateOf(state);
  return true;
}

}  // namespace

XMLParserRec* XMLParserNewKelImporter() {
  return edge([] {
    XMLParserRec* parser = XMLParserNew();
    auto undo = onFailure([&] { XMLParserDestroy(parser); });
    auto owned = std::make_unique<XMLKelImporterState>(parser);
    XMLParserAddDestroyProc(parser, XMLKelDestroyProc, owned.get());
    XMLKelImporterState* state = owned.release();
    XMLParserAddBeginProc(parser, XMLKelBeginProc, state);
    XMLParserAddBeginIntoObjectProc(parser, XMLKelBeginIntoObjectProc, state);
    XMLParserAddStartElementProc(parser, XMLKelStartElementProc, state);
    XMLParserAddTextProc(parser, XMLKelTextProc, state);
    return parser;
  });
}

}  // namespace tovk
