/*
 * Feeds a document's bytes to Expat and turns its events into calls of the virtual handlers. Parse
 * passes the bytes in; Expat then calls the static functions of Callbacks, which find the parser
 * object through the user data set in the constructor. Two things stop a document early: an
 * exception in a handler, which leaves Parse as an exception, and an entity declaration, after
 * which Parse returns false.
 */
#include "platform/values/xml_parser.h"

#include <expat.h>

#include <algorithm>
#include <new>
#include <utility>

#include "support/streams/stream.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

String16 utf16(std::string_view bytes) { return readUnicode(bytes, kBXTextUTF8); }

}  // namespace

/* No exception may pass through Expat. A handler's exception is therefore stored in `raised_`, and thrown
 * again when Expat has returned. */
struct XMLParser::Callbacks {
  template <class Call>
  static void guarded(void* self, Call call) {
    auto& parser = *static_cast<XMLParser*>(self);
    // Expat may still deliver an event after it was told to stop, such as the end of an empty
    // element. It is dropped, so the first exception is the one kept.
    if (parser.raised_) return;
    try {
      call(parser);
    } catch (...) {
      parser.raised_ = std::current_exception();
      XML_StopParser(parser.parser_, XML_FALSE);
    }
  }

  static void start(void* self, const char* name, const char** attributes) {
    guarded(self, [&](XMLParser& parser) {
      Vector<XMLAttribute> list;
      // Expat passes names and values in turn, with a null pointer after the last pair.
      for (; *attributes; attributes += 2) list.push_back({utf16(attributes[0]), utf16(attributes[1])});
      parser.startElement(utf16(name), list);
    });
  }

  static void end(void* self, const char* name) {
    guarded(self, [&](XMLParser& parser) { parser.endElement(utf16(name)); });
  }

  static void characters(void* self, const char* text, int length) {
    guarded(self,
            [&](XMLParser& parser) { parser.characterData(utf16({text, static_cast<size_t>(length)})); });
  }

  static void entityDeclaration(void* self, const char*, int, const char*, int, const char*, const char*,
                                const char*, const char*) {
    // Since raised_ stays empty, Parse reports this through its result and throws nothing.
    XML_StopParser(static_cast<XMLParser*>(self)->parser_, XML_FALSE);
  }
};

// A null encoding lets Expat follow the document's declaration. With '\0' as the separator, Expat
// joins namespace and local name with nothing between them.
XMLParser::XMLParser(Encoding encoding)
    : parser_(XML_ParserCreateNS(encoding == Encoding::utf8 ? "UTF-8" : nullptr, '\0')) {
  if (!parser_) throw std::bad_alloc();
  XML_SetUserData(parser_, this);
  XML_SetElementHandler(parser_, Callbacks::start, Callbacks::end);
  XML_SetCharacterDataHandler(parser_, Callbacks::characters);
  XML_SetEntityDeclHandler(parser_, Callbacks::entityDeclaration);
}

XMLParser::~XMLParser() { XML_ParserFree(parser_); }

bool XMLParser::Parse(std::string_view bytes, bool last) {
  constexpr size_t most = 1 << 30; /* Expat takes lengths as int */
  bool good = true;
  // The body runs at least once, because an empty call with `last` set still has to tell Expat
  // that the document ends.
  do {
    const std::string_view piece = bytes.substr(0, most);
    bytes.remove_prefix(piece.size());
    // `bytes` has already been shortened, so only the final piece can be marked as last: 2.5 GiB
    // go in as 1, 1 and 0.5 GiB, and `last` applies to the third.
    good = XML_Parse(parser_, piece.data(), static_cast<int>(piece.size()), last && bytes.empty()) ==
           XML_STATUS_OK;
    // Tested before `good`, since a stopped parse also reports a failure. The exchange clears
    // raised_ before the throw.
    if (raised_) std::rethrow_exception(std::exchange(raised_, nullptr));
  } while (good && !bytes.empty());
  return good;
}

bool XMLParser::Parse(BXStmRec& stream) {
  String bytes;
  const uint8_t* data;
  while (const size_t count = stream.Peek(data)) {
    bytes.append(reinterpret_cast<const char*>(data), count);
    stream.Consume(count);
  }
  return Parse(bytes, true);
}

int XMLParser::GetErrorCode() const { return XML_GetErrorCode(parser_); }

}  // namespace tovk
