/* A content stream after parsing: a list of instructions, whose operands lie in tables beside it.
 *
 * The parser has checked every instruction, so the machine trusts them. A whole path is one instruction; text
 * objects and marked-content sequences are balanced. Nothing here changes when the content is run. */
#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <span>
#include <string_view>

#include "graphics/interpreter/operators/operators.h"
#include "objects/images/inline_image.h"
#include "support/memory.h"
#include "tovk/kel.h"

namespace tovk {

class InlineImage;

struct Instruction {
  Operator op;
  uint8_t numberCount;
  uint32_t firstNumber; /* index into CompiledContent::numbers */
  uint32_t record;      /* index into the CompiledContent table that `op` uses: names, paths, texts... */
};

struct PathRecord {
  enum Flags : uint16_t {
    clip = 0x1,
    eoClip = 0x2,
    fill = 0x4,
    eoFill = 0x8,
    stroke = 0x10,
    close = 0x40,
    noPaint = 0x80,
    cell = 0x100 /* a filled rectangle that shares a whole side with the one filled before or after it */
  };
  FloatRect bounds; /* bounding box of the path's points, in user space */
  float length;     /* of all lines, each measured along both axes, in user space */
  uint32_t firstSegment;
  uint32_t segmentCount;
  uint32_t firstCoordinate;
  /* From a filled rectangle to the one filled before or after it, in user space, if these lie side by side;
   * otherwise infinite. */
  float gap = HUGE_VALF;
  uint16_t flags;
  bool isRectangle;   /* the path is exactly the rectangle `bounds` */
  bool isRectilinear; /* the path has only horizontal and vertical lines */

  bool clips() const { return flags & (clip | eoClip); }
  bool fills() const { return flags & (fill | eoFill); }
  bool strokes() const { return flags & stroke; }
};

/* One string of a text operator, with the sum of the numbers that precede it in a TJ array. Numbers at the
 * end of the array make an element with an empty string. */
struct TextElement {
  float adjustment; /* in thousandths of the font size, against the writing direction */
  uint32_t firstByte;
  uint32_t length;
  bool followsNumber = false;
};

/* The operand of Tj, TJ, ' or ". */
struct TextRecord {
  uint32_t firstElement;
  uint32_t elementCount;
  bool isArray;
};

/* An operand as the parser read it. An array or a dictionary is a range of CompiledContent::operands. A
 * `mark` is an opening [ or << that is not closed yet. */
struct Operand {
  enum Type : uint8_t { integer, real, name, string, array, dictionary, constant, mark };
  Type type;
  uint32_t length; /* a string's number of bytes, or an array's or dictionary's number of operands */
  union {
    int32_t integerValue;
    float realValue;
    uint32_t index; /* index into `names`, `bytes` or `operands` of CompiledContent */
    Operator op;    /* the token of a constant (true, false, null) or of a mark ([ or <<) */
  };

  bool isNumber() const { return type <= real; }
  float number() const { return type == integer ? static_cast<float>(integerValue) : realValue; }
};

/* The operands of BDC and DP. An inline dictionary becomes an object only on demand
 * (IPParser::properties). */
struct MarkedContentRecord {
  uint32_t tag; /* index into names */
  Operand properties;
};

/* BI ... EI. */
struct InlineImageRecord {
  KelObj dict; /* belongs to the parser */
  InlineImageData data;
  std::shared_ptr<InlineImage> image; /* made when the image is first drawn */
};

/* How many numbers a path segment has. */
constexpr int coordinateCount(Operator segment) {
  switch (segment) {
    case Operator::closePath: return 0;
    case Operator::moveTo:
    case Operator::lineTo: return 2;
    case Operator::curveTo: return 6;
    default: return 4;
  }
}

struct CompiledContent {
  Vector<Instruction> instructions;
  Vector<float> numbers;
  Vector<KelObj> names;
  Vector<PathRecord> paths;
  Vector<Operator> segments; /* the segments of all paths, concatenated */
  Vector<float> coordinates; /* the coordinates of all segments, concatenated */
  Vector<TextRecord> texts;
  Vector<TextElement> textElements;
  String bytes; /* the bytes of all strings, concatenated */
  Vector<MarkedContentRecord> markedContent;
  Vector<Operand> operands; /* the elements of inline property lists */
  Vector<std::unique_ptr<InlineImageRecord>> inlineImages;
  size_t inlineImageBytes = 0;
  uint64_t sourceBytes = 0; /* the decoded length of the content stream */

  std::span<const Operator> segmentsOf(const PathRecord& path) const {
    return {segments.data() + path.firstSegment, path.segmentCount};
  }
  /* Calls `visit(segment, coordinates)` for each segment of `path`, until it returns false. `coordinates`
   * points to coordinateCount(segment) numbers. */
  template <class Visit>
  void EnumPathRecord(const PathRecord& path, Visit&& visit) const {
    const float* next = coordinates.data() + path.firstCoordinate;
    for (const Operator segment : segmentsOf(path)) {
      if (!visit(segment, next)) return;
      next += coordinateCount(segment);
    }
  }
  std::span<const TextElement> elementsOf(const TextRecord& text) const {
    return {textElements.data() + text.firstElement, text.elementCount};
  }
  std::string_view bytesOf(const TextElement& element) const {
    return {bytes.data() + element.firstByte, element.length};
  }
  bool has(Operator op) const {
    return std::ranges::find(instructions, op, &Instruction::op) != instructions.end();
  }
  InlineImageRecord& IPParserGetInlineImage(uint32_t index) const { return *inlineImages[index]; }
  size_t memorySize() const;
};

/* The operands passed to an operator's handler. */
class Operands {
 public:
  Operands(const CompiledContent& content, const Instruction& instruction)
      : content_(&content), instruction_(&instruction) {}

  /* The numeric operands, in the order in which they were written. A color operator has 32 at most. */
  std::span<const float> numbers() const {
    return {content_->numbers.data() + instruction_->firstNumber, instruction_->numberCount};
  }
  float operator[](size_t index) const { return content_->numbers[instruction_->firstNumber + index]; }
  /* The name object, of operators that have one. scn and SCN without a name are compiled as sc and SC. */
  KelObj name() const { return content_->names[instruction_->record]; }

  Operator op() const { return instruction_->op; }
  uint32_t record() const { return instruction_->record; }
  const CompiledContent& content() const { return *content_; }
  const Instruction& instruction() const { return *instruction_; }

 private:
  const CompiledContent* content_;
  const Instruction* instruction_;
};

}  // namespace tovk
