/* A content stream that is compiled when it is first needed, and kept for every later run. */
#pragma once

#include <functional>

#include "graphics/interpreter/compiler/compiled_content.h"
#include "support/counted_pointer.h"

namespace tovk {

/* Tells the client's warning handlers of a fault in a content stream. `detail` may be null. */
void warnOfContent(KelObj content, BXErrorCode code, const char* detail);

struct ParseListener {
  /* Called for each operator that is skipped or suspect; `detail` may be null. Raising ends the parse. */
  std::function<void(BXErrorCode code, const char* detail)> onError;
  /* Polled periodically; returning true ends the parse with err::userCanceled. */
  std::function<bool()> cancels;
  KelObj content = {}; /* the stream or array being read; set by the parser */

  /* Tells the client's warning handlers and `onError`. */
  void report(BXErrorCode code, const char* detail) const;
};

class IPParser : public BXAlloc {
 public:
  /* `owner` is a page dictionary, whose Contents are read, or a stream. */
  static CountedPointer<IPParser> make(KelObj owner);
  ~IPParser();

  /* Compiles the content, unless it is already compiled. A faulty operator is reported and left out. If an
   * error is raised, such as a failed read, the next call starts afresh. Inline images look up their color
   * spaces in `resources`. */
  void ParseAll(KelObj resources, ParseListener listener);
  bool parsed() const { return parsed_; }

  KelObj owner() const { return owner_; }
  KelDoc document() const { return document_; }
  const CompiledContent& content() const { return content_; }

  /* Returns the property list operand of a BDC or DP: a name, or a dictionary that lives as long as the
   * parser. */
  KelObj properties(uint32_t markedContentRecord);

  void AddReference() { ++references_; }
  void DropReference() {
    if (--references_ == 0) delete this;
  }

 private:
  explicit IPParser(KelObj owner);
  void destroy(KelObj dict) const noexcept;
  void destroyInlineImages(const CompiledContent& content) const noexcept;

  const KelObj owner_;
  const KelDoc document_;
  const uint32_t serial_;
  uint32_t references_ = 0;
  bool parsed_ = false;
  CompiledContent content_;
  HashMap<uint32_t, KelObj> propertyLists_; /* keyed by the index into CompiledContent::markedContent */
};

using ParserRef = CountedPointer<IPParser>;

/* Whether the parser's page or form has a transparency group whose I (isolated) or K (knockout) is true. */
bool IPParserGroupIsIsolated(const IPParser& parser);
bool IPParserGroupIsKnockout(const IPParser& parser);

}  // namespace tovk
