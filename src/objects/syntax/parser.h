/* Reads objects: from tokens to trees of values (parsed_value.h). Every failure raises. */
#pragma once

#include "objects/syntax/parsed_value.h"
#include "objects/syntax/tokenizer.h"

namespace tovk {

struct ObjParserToken : KelToken {
  uint64_t offset = 0; /* offset of the token's first byte in the stream */
};

class ObjParser {
 public:
  /* Reads from the stream's current position. */
  explicit ObjParser(IOStm stream) : stream_(std::move(stream)) {}
  ObjParser(IOStm stream, uint64_t offset) : stream_(std::move(stream)) { stream_->SeekTo(offset); }

  void NextToken(ObjParserToken& token, bool skipComments = true);
  void UngetToken(ObjParserToken token); /* the token pushed back last is read first */
  uint64_t Tell() const;                 /* the offset at which the next token is read */
  void Seek(uint64_t offset);

  /* Reads one object. With `references`, "5 0 R" is read as a reference; inside arrays and dictionaries it
   * always is. */
  void ReadObject(ObjTree& tree, bool references = false);

  /* Reads an object with its label, "5 0 obj". A stream is read up to its first byte of data; if it has no
   * Length, one is computed from the line with "endstream". */
  void ReadIndirectObject(ObjTree& tree);

  BXStmRec& stream() const { return *stream_; }

  /* Set by the caller to salvage a damaged object: misplaced tokens are dropped, and "endobj" or the end
   * of the data closes what is still open. */
  bool forgiving = false;
  uint64_t failures = 0; /* the number of tokens that `forgiving` dropped */

  /* If not null: a variable that keeps the stream offset beyond which there is no "endstream", so that a
   * failed search is not repeated. */
  uint64_t* noEndstreamFrom = nullptr;

 private:
  void nextTokenLeniently();
  void addLength(ObjTree& tree);

  IOStm stream_;
  Vector<ObjParserToken> returned_;
  ObjParserToken token_;
};

/* ---- Lines, for what stands between tokens ---- */

/* Whether the keyword comes next. Consumes the bytes that match. */
bool KelMatchKeywordLine(std::string_view keyword, BXStmRec& stream);
/* Skips to the first byte of the next line that is not empty; false at the end of the data. */
bool KelSkipToNextLine(BXStmRec& stream);
/* Finds the end of stream data that begins at offset `start`, and stores it in `*end`: the offset of the
 * next line that begins with "endstream". Returns false when there is none, and then stores `start` in
 * `*noneFrom`, if given, so that later searches fail at once. */
bool KelFindEndstream(BXStmRec& stream, uint64_t start, uint64_t* noneFrom, uint64_t* end);

}  // namespace tovk
