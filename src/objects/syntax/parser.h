/* Reads objects: from tokens to trees of values (parsed_value.h). Every failure raises. */
#pragma once

#include "objects/syntax/endstream.h"
#include "objects/syntax/parsed_value.h"
#include "objects/syntax/tokenizer.h"

namespace tovk {

struct ObjParserToken : KelToken {
  ObjParserToken() { skipsWrongDigits = true; } /* one wrong byte must not cost a title, or the file's ID */
  uint64_t offset = 0;                          /* offset of the token's first byte in the stream */
};

struct ObjParser {
  /* Reads from the stream's current position. */
  explicit ObjParser(IOStm stream) : stream(std::move(stream)) {}
  ObjParser(IOStm source, uint64_t offset) : stream(std::move(source)) { stream->SeekTo(offset); }

  IOStm stream;
  Vector<ObjParserToken> pushedBack; /* the last one is read first */
  ObjParserToken token;              /* the token being worked on; kept here so that its buffer is reused */

  /* Set by the caller to salvage a damaged object: misplaced tokens are dropped, and "endobj" or the end
   * of the data closes what is still open. */
  bool forgiving = false;
  uint64_t failures = 0; /* the number of tokens that `forgiving` dropped */

  /* The results of earlier searches for "endstream" in `stream`; may be null. */
  KnownEndstreams* endstreams = nullptr;
};

/* Returns the token that was pushed back last, or else reads one. */
void ObjParserNextToken(ObjParser& parser, ObjParserToken& token, bool skipComments = true);
void ObjParserUngetToken(ObjParser& parser, ObjParserToken token);
/* The offset in the stream at which the next token is read. */
uint64_t ObjParserTell(const ObjParser& parser);
/* Moves to an offset in the stream, and drops the tokens that were pushed back. */
void ObjParserSeek(ObjParser& parser, uint64_t offset);

/* Reads one object. With `references`, "5 0 R" is read as a reference; inside arrays and dictionaries it
 * always is. */
void ObjParserReadObject(ObjParser& parser, ObjTree& tree, bool references = false);

/* Reads an object with its label, "5 0 obj". A stream is read up to its first byte of data; if it has no
 * Length, one is computed from the line with "endstream". */
void ObjParserReadIndirectObject(ObjParser& parser, ObjTree& tree);

/* The same in two steps. */
struct ObjLabel {
  uint32_t number;
  uint16_t generation;
};
ObjLabel ObjParserReadLabel(ObjParser& parser);
void ObjParserReadLabelledObject(ObjParser& parser, ObjLabel label, ObjTree& tree);

}  // namespace tovk
