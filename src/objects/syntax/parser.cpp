/* Containers are read without recursion. The contents of all open ones are on one stack; when a container
 * ends, its part of the stack moves to the tree in one piece. An "R" turns the two integers on top of the
 * stack into a reference, so no look-ahead is needed. */
#include "objects/syntax/parser.h"

#include <algorithm>

#include "objects/error_codes.h"
#include "support/limits.h"
#include "support/numbers.h"

namespace tovk {

void ObjParser::NextToken(ObjParserToken& token, bool skipComments) {
  if (!returned_.empty()) {
    token = std::move(returned_.back());
    returned_.pop_back();
    return;
  }
  uint64_t start = stream_->Tell();
  token.offset = start + KelReadToken(*stream_, skipComments, token);
}

/* Reads the next token into token_. A malformed one becomes the word "?", which is no valid object. */
void ObjParser::nextTokenLeniently() {
  uint64_t start = stream_->Tell();
  token_.cutsLongNames = true;
  BXErrorCode code = attempt([&] { NextToken(token_); });
  token_.cutsLongNames = false;
  if (!code) return;
  ++failures;
  constexpr uint32_t syntax = 2; /* the subsystem of syntax errors */
  require((code >> 16 & 0xFF) == syntax, code);
  if (stream_->Tell() == start) {
    int c = stream_->GetByte();
    while (c >= 0 && !(classesOf(c = stream_->GetByte()) & kelEndsToken)) {
    }
    if (c >= 0) stream_->Unget();
  }
  token_.type = kelTokenWord;
  token_.text.assign(1, '?');
}

void ObjParser::UngetToken(ObjParserToken token) { returned_.push_back(std::move(token)); }

uint64_t ObjParser::Tell() const { return returned_.empty() ? stream_->Tell() : returned_.back().offset; }

void ObjParser::Seek(uint64_t offset) {
  stream_->SeekTo(offset);
  returned_.clear();
}

/* ---- Objects ---- */

namespace {

bool isCount(const ObjNode& node) { return node.type == kelInteger && node.integer >= 0; }

ObjNode reference(const ObjNode& number, const ObjNode& generation) {
  ObjNode node = {
      kelReference, static_cast<uint16_t>(generation.integer), static_cast<uint32_t>(number.integer), {}};
  return node;
}

class TreeBuilder {
 public:
  explicit TreeBuilder(ObjTree& tree) : tree_(tree), stack_(tree.open) { stack_.clear(); }

  /* Takes the next token; true when it completes the object. Every token of a file comes through here. */
  [[gnu::always_inline]] inline bool take(const KelToken& token) {
    std::string_view text = token.text;
    if (token.type == kelTokenWord && text.size() <= 2) {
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
    BXErrorCode code = attempt([&] { complete = take(token); });
    if (!code) return complete;
    ++failures;
    require(depth_ > 0, code);
    if (token.is(">>") || token.is("]")) return closeUpTo(token.is("]") ? kelArray : kelDict);
    if (level().type != kelDict || level().state == wantsKey) return false;
    dropUnfinished();
    return token.type == kelTokenWord && token.text[0] == '/' && take(token);
  }

  static bool endsObject(const KelToken& token) {
    return token.type == kelTokenNone || token.is("endobj") || token.is("obj") || token.is("stream") ||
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
    number = reference(number, generation);
    stack_.pop_back();
    return false;
  }

  ObjNode scalar(const KelToken& token) {
    ObjNode node = {};
    switch (token.type) {
      case kelTokenInteger:
      case kelTokenInteger64:
        node.type = token.type == kelTokenInteger ? kelInteger : kelInteger64;
        node.integer = token.integer;
        return node;
      case kelTokenReal:
        node.type = kelReal;
        node.real = BXCheckedFloat(token.real);
        return node;
      case kelTokenString: return textNode(kelString, token.text);
      case kelTokenWord:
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

}  // namespace

void ObjParser::ReadObject(ObjTree& tree, bool references) {
  tree.clear();
  TreeBuilder builder(tree);
  NextToken(token_);
  tree.offset = token_.offset;
  if (forgiving) {
    while (!builder.takeLeniently(token_, failures)) nextTokenLeniently();
    if (TreeBuilder::endsObject(token_)) UngetToken(token_);
    return;
  }
  while (!builder.take(token_)) {
    if (returned_.empty())
      KelReadToken(*stream_, true, token_); /* faster than NextToken, which also computes the offset */
    else
      NextToken(token_);
  }
  if (!references || !isCount(tree.root)) return;
  ObjParserToken generation, keyword;
  NextToken(generation);
  if (generation.isCount()) {
    NextToken(keyword);
    if (keyword.is("R")) {
      tree.root = {kelReference,
                   static_cast<uint16_t>(generation.integer),
                   static_cast<uint32_t>(tree.root.integer),
                   {}};
      return;
    }
    UngetToken(std::move(keyword));
  }
  UngetToken(std::move(generation));
}

void ObjParser::ReadIndirectObject(ObjTree& tree) {
  ObjParserToken number, generation;
  NextToken(number);
  NextToken(generation);
  NextToken(token_);
  require(number.isCount() && number.integer > 0 && generation.isCount() && generation.integer <= 0xFFFF &&
              token_.is("obj"),
          err::badLabel);
  ReadObject(tree);
  tree.number = static_cast<uint32_t>(number.integer);
  tree.generation = static_cast<uint16_t>(generation.integer);
  forgiving ? nextTokenLeniently() : NextToken(token_);
  if (token_.is("endobj")) return;
  require(tree.root.type == kelDict || forgiving, err::badLabel);
  if (!token_.is("stream") || tree.root.type != kelDict) return UngetToken(token_);
  skipLineEnd(*stream_);
  tree.root.type = kelStream;
  tree.dataOffset = stream_->Tell();
  if (!tree.value().Get("Length").IsNotNull()) addLength(tree);
}

void ObjParser::addLength(ObjTree& tree) {
  uint64_t end = 0;
  require(KelFindEndstream(*stream_, tree.dataOffset, noEndstreamFrom, &end), err::cannotRepair);
  /* The pairs of the outermost dictionary are the last nodes of the tree, so appending adds a pair to it. */
  constexpr std::string_view key = "Length";
  ObjNode name = {kelName, 0, key.size(), {}}, length = {kelInteger64, 0, 0, {}};
  name.start = tree.text.size();
  length.integer = static_cast<int64_t>(end - tree.dataOffset);
  tree.text.append(key);
  tree.nodes.insert(tree.nodes.end(), {name, length});
  ++tree.root.count;
}

/* ---- Lines ---- */

bool KelMatchKeywordLine(std::string_view keyword, BXStmRec& stream) {
  for (char expected : keyword) {
    int c = stream.GetByte();
    if (c == static_cast<uint8_t>(expected)) continue;
    if (c >= 0) stream.Unget();
    return false;
  }
  int c = stream.GetByte();
  if (c >= 0) stream.Unget();
  return classesOf(c) & kelEndsToken;
}

/* Whether "endstream" comes next, followed in its line by nothing or by "endobj". */
static bool matchEndstream(BXStmRec& stream) {
  if (!KelMatchKeywordLine("endstream", stream)) return false;
  const uint64_t behindWord = stream.Tell();
  int c = stream.GetByte();
  while (c == ' ' || c == '\t') c = stream.GetByte();
  if (c >= 0) stream.Unget();
  const bool ends = c < 0 || c == '\r' || c == '\n' || KelMatchKeywordLine("endobj", stream);
  stream.SeekTo(behindWord);
  return ends;
}

bool KelFindEndstream(BXStmRec& stream, uint64_t start, uint64_t* noneFrom, uint64_t* end) {
  if (noneFrom && start >= *noneFrom) return false;
  stream.SeekTo(start);
  *end = start;
  while (!matchEndstream(stream)) {
    if (!KelSkipToNextLine(stream)) {
      if (noneFrom) *noneFrom = start;
      return false;
    }
    *end = stream.Tell();
  }
  return true;
}

bool KelSkipToNextLine(BXStmRec& stream) {
  const uint8_t* data;
  bool lineEnded = false;
  while (size_t size = stream.Peek(data)) {
    const uint8_t* end = data + size;
    const uint8_t* next = data;
    if (!lineEnded) next = std::find_if(next, end, [](uint8_t c) { return c == '\r' || c == '\n'; });
    lineEnded |= next != end;
    if (lineEnded) next = std::find_if(next, end, [](uint8_t c) { return c != '\r' && c != '\n'; });
    stream.Consume(static_cast<size_t>(next - data));
    if (next != end) return true;
  }
  return lineEnded;
}

}  // namespace tovk
