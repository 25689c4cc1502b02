/* Containers are read without recursion. The contents of all open ones are on one stack; when a container
 * ends, its part of the stack moves to the tree in one piece. An "R" turns the two integers on top of the
 * stack into a reference, so no look-ahead is needed. */
#include "objects/syntax/parser.h"

#include <algorithm>
#include <cfloat>

#include "objects/error_codes.h"
#include "support/limits.h"

namespace tovk {

void ObjParserNextToken(ObjParser& parser, ObjParserToken& token, bool skipComments) {
  if (!parser.pushedBack.empty()) {
    token = std::move(parser.pushedBack.back());
    parser.pushedBack.pop_back();
    return;
  }
  uint64_t start = parser.stream->Tell();
  token.offset = start + KelReadToken(*parser.stream, skipComments, token);
}

void ObjParserUngetToken(ObjParser& parser, ObjParserToken token) {
  parser.pushedBack.push_back(std::move(token));
}

uint64_t ObjParserTell(const ObjParser& parser) {
  return parser.pushedBack.empty() ? parser.stream->Tell() : parser.pushedBack.back().offset;
}

void ObjParserSeek(ObjParser& parser, uint64_t offset) {
  parser.stream->SeekTo(offset);
  parser.pushedBack.clear();
}

/* ---- Objects ---- */

namespace {

bool isCount(const ObjNode& node) { return node.type == kelInteger && node.integer >= 0; }

ObjNode reference(int64_t number, int64_t generation) {
  return {kelReference, static_cast<uint16_t>(generation), static_cast<uint32_t>(number), {}};
}

class TreeBuilder {
 public:
  explicit TreeBuilder(ObjTree& tree) : tree_(tree), stack_(tree.open) { stack_.clear(); }

  /* Takes the next token; true when it completes the object. Every token of a file comes through here. */
  [[gnu::always_inline]] inline bool take(const KelToken& token) {
    std::string_view text = token.text;
    if (token.type == KelTokenWord && text.size() <= 2) {
      bool two = text.size() == 2;
      if (text[0] == '<' && two) return open(kelDict);
      if (text[0] == '>' && two) return close(kelDict);
      if (text[0] == '[') return open(kelArray);
      if (text[0] == ']') return close(kelArray);
      if (text[0] == 'R' && !two) return joinReference();
    }
    return add(scalar(token));
  }

  /* Like take(), for a damaged object. Counts misplaced tokens in `failures`. */
  bool takeLeniently(const KelToken& token, uint64_t& failures) {
    if (endsObject(token)) {
      require(depth_ > 0, err::unknownObjectName);
      while (!closeUnfinished()) {
      }
      return true;
    }
    bool complete = false;
    BXErrorCode code = unlessDamaged([&] { complete = take(token); });
    if (!code) return complete;
    ++failures;
    require(depth_ > 0, code);
    if (token.is(">>") || token.is("]")) return closeUpTo(token.is("]") ? kelArray : kelDict);
    if (level().type != kelDict || level().state == wantsKey) return false;
    dropUnfinished();
    return token.type == KelTokenWord && token.text[0] == '/' && take(token);
  }

  static bool endsObject(const KelToken& token) {
    return token.type == KelTokenNone || token.is("endobj") || token.is("obj") || token.is("stream") ||
           token.is("endstream");
  }

 private:
  /* In an open dictionary, drops a last key that has no value, or a second integer that no "R" followed. */
  void dropUnfinished() {
    if (level().type != kelDict) return;
    if (level().state == wantsValue || level().state == hasTwoIntegers) stack_.pop_back();
    level().state = wantsKey;
  }

  bool closeUnfinished() {
    dropUnfinished();
    return close(level().type);
  }

  /* Closes the innermost open container of `type`, and those still open inside it. Does nothing when there
   * is none. Returns true when that completes the object. */
  bool closeUpTo(KelInternalType type) {
    auto isOfType = [type](const Level& level) { return level.type == type; };
    if (std::none_of(levels_, levels_ + depth_, isOfType)) return false;
    while (level().type != type) closeUnfinished();
    return closeUnfinished();
  }

  /* What a dictionary expects next. An integer may be the value, or the beginning of a reference. */
  enum State : uint8_t { wantsKey, wantsValue, hasInteger, hasTwoIntegers };

  struct Level {
    KelInternalType type;
    State state;
    size_t first; /* index of the container's first node in stack_ */
  };

  Level& level() { return levels_[depth_ - 1]; }

  bool open(KelInternalType type) {
    if (depth_ > 0 && level().type == kelDict) require(level().state == wantsValue, err::badDictKey);
    require(depth_ < limits::nesting, err::tooComplex);
    levels_[depth_++] = {type, wantsKey, stack_.size()};
    return false;
  }

  bool close(KelInternalType type) {
    require(depth_ > 0 && level().type == type, err::unknownObjectName);
    Level done = level();
    require(done.state != wantsValue, err::unknownObjectName);
    require(done.state != hasTwoIntegers, err::badDictKey);
    size_t count = stack_.size() - done.first;
    ObjNode node = {type, 0, checkedCast<uint32_t>(type == kelDict ? count / 2 : count), {}};
    node.start = tree_.nodes.size();
    tree_.nodes.insert(tree_.nodes.end(), stack_.end() - static_cast<ptrdiff_t>(count), stack_.end());
    stack_.resize(done.first);
    --depth_;
    return add(node);
  }

  bool add(const ObjNode& node) {
    if (depth_ == 0) {
      tree_.root = node;
      return true;
    }
    if (level().type == kelDict && !fits(node)) return false;
    if (stack_.size() == stack_.capacity()) require(stack_.size() < limits::parsedValues, err::tooComplex);
    stack_.push_back(node);
    return false;
  }

  /* Advances the state of the open dictionary by `node`, and returns whether to store the node. A null
   * value is dropped together with its key. */
  bool fits(const ObjNode& node) {
    State& state = level().state;
    if (state == wantsValue) {
      state = isCount(node) ? hasInteger : wantsKey;
      if (node.type != kelNull) return true;
      stack_.pop_back();
      return false;
    }
    bool second = state == hasInteger && isCount(node);
    require(second || (state != hasTwoIntegers && node.type == kelName), err::badDictKey);
    state = second ? hasTwoIntegers : wantsValue;
    return true;
  }

  bool joinReference() {
    require(depth_ > 0 && stack_.size() >= level().first + 2, err::unknownObjectName);
    ObjNode &number = *(stack_.end() - 2), &generation = stack_.back();
    require(isCount(number) && isCount(generation), err::unknownObjectName);
    if (level().type == kelDict) {
      require(level().state == hasTwoIntegers, err::unknownObjectName);
      level().state = wantsKey;
    }
    number = reference(number.integer, generation.integer);
    stack_.pop_back();
    return false;
  }

  ObjNode scalar(const KelToken& token) {
    ObjNode node = {};
    switch (token.type) {
      case KelTokenInteger:
      case KelTokenInteger64:
        node.type = token.type == KelTokenInteger ? kelInteger : kelInteger64;
        node.integer = token.integer;
        return node;
      case KelTokenReal:
        node.type = kelReal;
        node.real = static_cast<float>(std::clamp<double>(token.real, -FLT_MAX, FLT_MAX));
        return node;
      case KelTokenString: return textNode(kelString, token.text);
      case KelTokenWord:
        if (token.text[0] == '/') return textNode(kelName, std::string_view(token.text).substr(1));
        if (token.text == "null") return node;
        require(token.text == "true" || token.text == "false", err::unknownObjectName);
        node.type = kelBoolean;
        node.integer = token.text == "true";
        return node;
      default: BXRaise(err::endOfFile);
    }
  }

  ObjNode textNode(KelInternalType type, std::string_view text) {
    ObjNode node = {type, 0, checkedCast<uint32_t>(text.size()), {}};
    node.start = tree_.text.size();
    tree_.text.append(text);
    return node;
  }

  ObjTree& tree_;
  Vector<ObjNode>& stack_;
  Level levels_[limits::nesting];
  int depth_ = 0;
};

/* Skips to a stream's first byte of data. Blanks may precede the line end. */
void skipLineEnd(BXStmRec& stream) {
  int c = stream.GetByte();
  while (c == ' ' || c == '\t') c = stream.GetByte();
  require(c == '\r' || c == '\n', err::noLineAfterStream);
  if (c == '\r' && (c = stream.GetByte()) != '\n' && c >= 0) stream.Unget();
}

/* Reads the next token into `parser.token`. A malformed one becomes the word "?", which is no valid
 * object. */
void nextTokenLeniently(ObjParser& parser) {
  BXStmRec& stream = *parser.stream;
  ObjParserToken& token = parser.token;
  uint64_t start = stream.Tell();
  token.acceptsLongNames = true;
  BXErrorCode code = attempt([&] { ObjParserNextToken(parser, token); });
  token.acceptsLongNames = false;
  if (!code) return;
  ++parser.failures;
  require(subsystemOf(code) == ErrorSubsystem::syntax, code);
  if (stream.Tell() == start) KelSkipBrokenToken(stream);
  token.type = KelTokenWord;
  token.text.assign(1, '?');
}

/* `tree` holds a non-negative integer. Turns it into a reference if a generation and "R" follow. */
void readRestOfReference(ObjParser& parser, ObjTree& tree) {
  ObjParserToken generation, keyword;
  ObjParserNextToken(parser, generation);
  if (generation.isCount()) {
    ObjParserNextToken(parser, keyword);
    if (keyword.is("R")) {
      tree.root = reference(tree.root.integer, generation.integer);
      return;
    }
    ObjParserUngetToken(parser, std::move(keyword));
  }
  ObjParserUngetToken(parser, std::move(generation));
}

/* Gives the stream in `tree` the Length that it lacks: the distance from its data to "endstream". */
void addLength(ObjParser& parser, ObjTree& tree) {
  const std::optional<uint64_t> end = KelFindEndstream(*parser.stream, tree.dataOffset, parser.endstreams);
  require(end.has_value(), err::cannotRepair);
  /* The pairs of the outermost dictionary are the last nodes of the tree, so appending adds a pair to it. */
  constexpr std::string_view key = "Length";
  ObjNode name = {kelName, 0, key.size(), {}}, length = {kelInteger64, 0, 0, {}};
  name.start = tree.text.size();
  length.integer = static_cast<int64_t>(*end - tree.dataOffset);
  tree.text.append(key);
  tree.nodes.insert(tree.nodes.end(), {name, length});
  ++tree.root.count;
}

}  // namespace

void ObjParserReadObject(ObjParser& parser, ObjTree& tree, bool references) {
  ObjParserToken& token = parser.token;
  tree.clear();
  TreeBuilder builder(tree);
  ObjParserNextToken(parser, token);
  tree.offset = token.offset;
  if (parser.forgiving) {
    while (!builder.takeLeniently(token, parser.failures)) nextTokenLeniently(parser);
    if (TreeBuilder::endsObject(token)) ObjParserUngetToken(parser, token);
    return;
  }
  while (!builder.take(token)) {
    /* KelReadToken is faster than ObjParserNextToken, which also computes the token's offset. */
    if (parser.pushedBack.empty())
      KelReadToken(*parser.stream, true, token);
    else
      ObjParserNextToken(parser, token);
  }
  if (references && isCount(tree.root)) readRestOfReference(parser, tree);
}

/* Reads the word "obj". Some writers put no space between it and a number. */
static bool readObj(ObjParser& parser) {
  constexpr std::string_view obj = "obj";
  const ObjParserToken& word = parser.token;
  ObjParserNextToken(parser, parser.token);
  if (word.is(obj)) return true;
  const bool hasNumber = word.type == KelTokenWord && word.text.starts_with(obj) &&
                         word.text.find_first_of("+-.0123456789") == obj.size();
  if (hasNumber) ObjParserSeek(parser, word.offset + obj.size());
  return hasNumber;
}

ObjLabel ObjParserReadLabel(ObjParser& parser) {
  ObjParserToken number, generation;
  ObjParserNextToken(parser, number);
  ObjParserNextToken(parser, generation);
  const bool hasObj = readObj(parser);
  require(number.isCount() && number.integer > 0 && generation.isCount() &&
              generation.integer <= kelLastGeneration && hasObj,
          err::badLabel);
  return {static_cast<uint32_t>(number.integer), static_cast<uint16_t>(generation.integer)};
}

void ObjParserReadIndirectObject(ObjParser& parser, ObjTree& tree) {
  ObjParserReadLabelledObject(parser, ObjParserReadLabel(parser), tree);
}

void ObjParserReadLabelledObject(ObjParser& parser, ObjLabel label, ObjTree& tree) {
  ObjParserToken& token = parser.token;
  ObjParserReadObject(parser, tree);
  tree.number = label.number;
  tree.generation = label.generation;
  if (parser.forgiving) {
    nextTokenLeniently(parser);
  } else {
    ObjParserNextToken(parser, token);
  }
  if (token.is("endobj")) return;
  require(tree.root.type == kelDict || parser.forgiving, err::badLabel);
  if (!token.is("stream") || tree.root.type != kelDict) return ObjParserUngetToken(parser, token);
  skipLineEnd(*parser.stream);
  tree.root.type = kelStream;
  tree.dataOffset = parser.stream->Tell();
  if (!tree.value().Get("Length").IsNotNull()) addLength(parser, tree);
}

}  // namespace tovk
