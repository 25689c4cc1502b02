/* An event-based XML parser over Expat: derive from it and override the handlers.
 *
 * Names and text come as UTF-16, whatever the document is written in. A name in a namespace is the
 * namespace followed directly by the local name. Handlers may raise: parsing stops there, and Parse raises
 * the same error. Nothing outside the document is ever fetched, and a document that declares an entity is
 * refused: a chain of entities overflows Expat's stack, and a few can expand to gigabytes. */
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

class XMLParser : NotCopied {
 public:
  enum class Encoding { declared, utf8 }; /* utf8 overrides the document's declaration */

  explicit XMLParser(Encoding encoding = Encoding::declared);
  virtual ~XMLParser();

  /* Parses the next bytes of the document. Returns false when the document so far is not well formed. */
  bool Parse(std::string_view bytes, bool last);
  /* Parses the rest of a stream as the whole document. The stream is read completely first, since a long
   * token takes quadratic time when fed in pieces. */
  bool Parse(BXStmRec& stream);

  int GetErrorCode() const; /* for tests: Expat's XML_Error, 0 when there was no error */

 protected:
  virtual void startElement(std::u16string_view /*name*/, std::span<const XMLAttribute> /*attributes*/) {}
  virtual void endElement(std::u16string_view /*name*/) {}
  virtual void characterData(std::u16string_view /*text*/) {} /* one text may arrive in several calls */

 private:
  struct Callbacks;
  XML_ParserStruct* parser_;
  std::exception_ptr raised_;
};

}  // namespace tovk
