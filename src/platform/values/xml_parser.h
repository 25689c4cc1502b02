/* XML, element by element: a class to derive from, over the system's Expat.
 *
 * Names and text come as UTF-16, whatever the document is written in. A name in a namespace is the namespace
 * followed directly by the local name. Handlers may raise: parsing stops there, and Parse raises the same
 * error. Nothing outside the document is ever fetched, and a document that declares an entity is refused: a
 * chain of them overflows Expat's stack, and a few expand to gigabytes. */
#pragma once

#include <exception>
#include <span>
#include <string_view>

#include "support/memory.h"

struct XML_ParserStruct;

namespace tovk {

struct XMLAttribute {
  String16 name, value;
};

class XMLParser {
 public:
  enum class Encoding { declared, utf8 }; /* utf8: whatever the document declares */

  explicit XMLParser(Encoding encoding = Encoding::declared);
  virtual ~XMLParser();
  XMLParser(const XMLParser&) = delete;
  XMLParser& operator=(const XMLParser&) = delete;

  /* The next bytes of the document. False when it is not well formed, now or before. */
  bool Parse(std::string_view bytes, bool last);
  /* Parses the rest of a stream as the whole document. It is read completely first: fed in pieces, a long
   * token takes quadratic time. */
  bool Parse(BXStmRec& stream);

  int GetErrorCode() const; /* of Expat; 0 when there was no error */

 protected:
  virtual void startElement(std::u16string_view /*name*/, std::span<const XMLAttribute> /*attributes*/) {}
  virtual void endElement(std::u16string_view /*name*/) {}
  virtual void characterData(std::u16string_view /*text*/) {} /* a text may come in pieces */

 private:
  struct Callbacks;
  XML_ParserStruct* parser_;
  std::exception_ptr raised_;
};

}  // namespace tovk
