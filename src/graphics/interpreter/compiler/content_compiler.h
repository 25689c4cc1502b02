/* Turns the tokens of a content stream into CompiledContent.
 *
 * Operands wait on a stack. An operator takes the topmost operands and empties the stack. An operator that
 * cannot be compiled raises an error; `run` reports the error and goes on with the next token. */
#pragma once

#include "graphics/interpreter/compiler/parser.h"
#include "graphics/interpreter/compiler/path_builder.h"
#include "objects/syntax/tokenizer.h"

namespace tovk {

class ContentCompiler {
 public:
  ContentCompiler(IOStm input, KelDoc doc, KelObj resources, const ParseListener& listener,
                  CompiledContent& out);
  void run();

 private:
  struct Syntax;
  static const Syntax syntaxOf[];

  /* ---- Tokens (content_tokens.cpp) ---- */
  bool Parse();
  bool readWithTokenizer();
  const uint8_t* readPlainToken(const uint8_t* start, const uint8_t* end, Operator& op);
  bool skipBrokenToken();
  void pushNumber(double value, bool isInteger);
  void pushName(std::string_view text);
  void pushString(std::string_view bytes);
  void unknownKeyword(const char* keyword);

  /* ---- Operators (content_compiler.cpp) ---- */
  void compile(Operator op);
  void dropOperands();
  void EndOfContent();
  std::span<const Operand> takeOperands(size_t count);
  std::span<const Operand> takeByType(Operand::Type last);
  void emit(Operator op, std::span<const Operand> numbers = {}, uint32_t record = 0);
  void closeCollection(Operator opening, Operand::Type type);
  void emitText(size_t firstElement, std::span<const Operand> numbers);
  void expectText(bool inside);

  void ParsePlain();
  void ParseNotInText();
  void ParseTextOnly();
  void ParseNumberAtLeast();
  void ParseDash();
  void ParseSetColor();
  void ParseSetColorN();
  void ParseBT();
  void ParseET();
  void ParseShowText();
  void ParseShowArray();
  void ParseBMC();
  void ParseEMC();
  void ParseMarkedContent();
  void ParseMark();
  void ParseArrayEnd();
  void ParseDictEnd();
  void ParseConstant();
  void ParseBI();
  void ParseID(KelObj dict);
  void ParseBX();
  void ParseEX();
  void ParsePS();
  void ParsePathSegment();
  void ParsePathPaint();
  void ParseClip();
  void ParseUnexpected();

  const IOStm input_;
  const KelDoc doc_;
  const KelObj resources_;
  const ParseListener& listener_;
  CompiledContent& out_;

  KelToken token_;
  bool inTokenizer_ = false;
  Operator op_ = Operator::none;
  std::string_view signature_;
  Vector<Operand> stack_;
  int openMarks_ = 0;
  size_t keptOperands_ = 0; /* out_.operands below this index are final; later ones belong to the stack */

  PathBuilder path_;
  uint16_t pendingClip_ = 0;
  bool inText_ = false;
  Vector<bool> openSequences_; /* per open marked-content sequence: whether its BMC or BDC was compiled */
  size_t compatibilityDepth_ = 0;
  size_t unknownOperators_ = 0;
};

}  // namespace tovk
