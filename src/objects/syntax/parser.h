/* Reads objects: from tokens to trees of values (parsed_value.h). Every failure raises. */
#pragma once

#include "objects/syntax/parsed_value.h"
#include "objects/syntax/tokenizer.h"

namespace tovk {

struct ObjParserToken : KelToken {
  uint64_t offset = 0; /* of its first byte */
};

class ObjParser {
 public:
  explicit ObjParser(IOStm stream) : stream_(std::move(stream)) {} /* from where the stream stands */
  ObjParser(IOStm stream, uint64_t offset) : stream_(std::move(stream)) { stream_->SeekTo(offset); }

  void NextToken(ObjParserToken& token, bool skipComments = true);
  void UngetToken(ObjParserToken token); /* the last one comes back first */
  uint64_t Tell() const;                 /* where the next token is looked for */
  void Seek(uint64_t offset);

  /* One object. With `references`, "5 0 R" is one too; inside arrays and dictionaries it always is. */
  void ReadObject(ObjTree& tree, bool references = false);

  /* An object with its label, "5 0 obj". A stream is read up to its first byte of data. When it does not say
   * how long it is, the line with "endstream" tells. */
  void ReadIndirectObject(ObjTree& tree);

  BXStmRec& stream() const { return *stream_; }

  /* Makes of a damaged object what can be made of it: what makes no sense is left out, and "endobj" or the
   * end of the data closes what is still open. */
  bool forgiving = false;
  uint64_t failures = 0; /* words of it that did not fit */

  /* Where a search for the end of a stream was in vain, so that no other begins behind it. */
  uint64_t* noEndstreamFrom = nullptr;

 private:
  void nextTokenAnyhow();
  void addLength(ObjTree& tree);

  IOStm stream_;
  Vector<ObjParserToken> returned_;
  ObjParserToken token_;
};

/* ---- Lines, for what stands between tokens ---- */

/* Whether the keyword stands here. Takes what is equal. */
bool KelMatchKeywordLine(std::string_view keyword, BXStmRec& stream);
/* To the first byte of the next line that is not empty; false at the end of the data. */
bool KelSkipToNextLine(BXStmRec& stream);
/* Finds the end of stream data that begins at `start`: where a line begins with "endstream". False when there
 * is none; `noneFrom`, if given, remembers that. */
bool KelFindEndstream(BXStmRec& stream, uint64_t start, uint64_t* noneFrom, uint64_t* end);

}  // namespace tovk
