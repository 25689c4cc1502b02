/* The loop over the tokens, the table of operators, and how elements get into the content. */
#include "content/parser/parser.h"

#include <algorithm>

#include "content/elements/inheritance.h"
#include "content/state.h"
#include "objects/document.h"
#include "objects/streams/filters.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

// No name in the table is longer. findOperator rejects longer names before packing them, because
// pack keeps only the last four bytes and a long name could then pass for a known operator.
constexpr size_t longestOperator = 3;

/* Returns the bytes of an operator's name as one number, for a fast search. */
constexpr uint32_t pack(std::string_view name) {
  uint32_t packed = 0;
  // "cm" becomes 0x636D. The cast keeps bytes above 0x7F from being sign-extended over the letters
  // before them.
  for (char letter : name) packed = packed << 8 | static_cast<uint8_t>(letter);
  return packed;
}

/* Scatters packed names over 256 slots. */
constexpr uint8_t slotOf(uint32_t packed) { return static_cast<uint8_t>(packed * 0x9E3779B1 >> 24); }

/* Returns the mode of a Tr operand; any other number means to fill. */
TextRenderMode renderModeOf(int32_t operand) {
  return operand >= 0 && operand <= static_cast<int>(TextRenderMode::clip)
             ? static_cast<TextRenderMode>(operand)
             : TextRenderMode::fill;
}

// Puts the stream's own resources in front, so that `resource` finds its names before those of the
// outer dictionaries.
ResourceChain chainOf(const ContentSource& source) {
  ResourceChain chain = source.outerResources;
  chain.insert(chain.begin(), source.resources);
  return chain;
}

}  // namespace

// A table entry. The lambdas capture nothing, so they convert to plain function pointers and the
// whole table can be built at compile time.
struct PDEContentParser::Operator {
  constexpr Operator(std::string_view name, void (*run)(PDEContentParser&)) : name(pack(name)), run(run) {}
  uint32_t name;
  void (*run)(PDEContentParser&);
};

const PDEContentParser::Operator* PDEContentParser::findOperator(std::string_view name) {
  using P = PDEContentParser&;
  // clang-format off
  static constexpr std::array operators = {
    Operator{"m",   [](P p) { p.PDEParserAddPathSegment(kPDEMoveTo); }},
    Operator{"l",   [](P p) { p.PDEParserAddPathSegment(kPDELineTo); }},
    Operator{"c",   [](P p) { p.PDEParserAddPathSegment(kPDECurveTo); }},
    Operator{"v",   [](P p) { p.PDEParserAddPathSegment(kPDECurveToV); }},
    Operator{"y",   [](P p) { p.PDEParserAddPathSegment(kPDECurveToY); }},
    Operator{"re",  [](P p) { p.PDEParserAddPathSegment(kPDERect); }},
    Operator{"h",   [](P p) { p.PDEParserAddPathSegment(kPDEClosePath); }},
    Operator{"S",   [](P p) { p.PDEParserPaintPath(kPDEStroke); }},
    Operator{"s",   [](P p) { p.closeAndPaint(kPDEStroke); }},
    Operator{"f",   [](P p) { p.PDEParserPaintPath(kPDEFill); }},
    Operator{"F",   [](P p) { p.closeAndPaint(kPDEFill); }},
    Operator{"f*",  [](P p) { p.PDEParserPaintPath(kPDEEoFill); }},
    Operator{"B",   [](P p) { p.PDEParserPaintPath(kPDEStroke | kPDEFill); }},
    Operator{"B*",  [](P p) { p.PDEParserPaintPath(kPDEStroke | kPDEEoFill); }},
    Operator{"b",   [](P p) { p.closeAndPaint(kPDEStroke | kPDEFill); }},
    Operator{"b*",  [](P p) { p.closeAndPaint(kPDEStroke | kPDEEoFill); }},
    Operator{"n",   [](P p) { p.PDEParserPaintPath(kPDEInvisible); }},
    Operator{"W",   [](P p) { p.path_.clipOp = kPDEFill; }},
    Operator{"W*",  [](P p) { p.path_.clipOp = kPDEEoFill; }},

    Operator{"q",   [](P p) { p.opSave(); }},
    Operator{"Q",   [](P p) { p.opRestore(); }},
    Operator{"cm",  [](P p) { p.state_.ctm = p.operands_.popMatrix() * p.state_.ctm; }},
    Operator{"w",   [](P p) { p.opLineWidth(); }},
    Operator{"J",   [](P p) { p.changeGraphics(kPDELineCapWasSet).lineCap = p.operands_.popInteger(); }},
    Operator{"j",   [](P p) { p.changeGraphics(kPDELineJoinWasSet).lineJoin = p.operands_.popInteger(); }},
    Operator{"M",   [](P p) { p.changeGraphics(kPDEMiterLimitWasSet).miterLimit = p.operands_.popFixed(); }},
    Operator{"i",   [](P p) { p.changeGraphics(kPDEFlatnessWasSet).flatness = p.operands_.popFixed(); }},
    Operator{"ri",  [](P p) { p.changeGraphics(kPDERenderIntentWasSet).renderIntent = atomFromText(p.operands_.popName()); }},
    Operator{"d",   [](P p) { p.opDash(); }},
    Operator{"gs",  [](P p) { p.opExtGState(); }},

    Operator{"cs",  [](P p) { p.setColorSpace(fill, p.colorSpace(p.operands_.popName())); }},
    Operator{"CS",  [](P p) { p.setColorSpace(stroke, p.colorSpace(p.operands_.popName())); }},
    Operator{"sc",  [](P p) { p.setColor(fill); }},
    Operator{"scn", [](P p) { p.setColor(fill); }},
    Operator{"SC",  [](P p) { p.setColor(stroke); }},
    Operator{"SCN", [](P p) { p.setColor(stroke); }},
    Operator{"g",   [](P p) { p.setDeviceColor(fill, atoms::DeviceGray); }},
    Operator{"G",   [](P p) { p.setDeviceColor(stroke, atoms::DeviceGray); }},
    Operator{"rg",  [](P p) { p.setDeviceColor(fill, atoms::DeviceRGB); }},
    Operator{"RG",  [](P p) { p.setDeviceColor(stroke, atoms::DeviceRGB); }},
    Operator{"k",   [](P p) { p.setDeviceColor(fill, atoms::DeviceCMYK); }},
    Operator{"K",   [](P p) { p.setDeviceColor(stroke, atoms::DeviceCMYK); }},

    Operator{"BT",  [](P p) { p.opBeginText(); }},
    Operator{"ET",  [](P p) { p.opEndText(); }},
    Operator{"Tc",  [](P p) { p.changeText(kPDECharSpacingWasSet).charSpacing = p.operands_.popNumber(); }},
    Operator{"Tw",  [](P p) { p.changeText(kPDEWordSpacingWasSet).wordSpacing = p.operands_.popNumber(); }},
    Operator{"Tz",  [](P p) { p.changeText(kPDEHScaleWasSet).hScale = p.operands_.popNumber(); }},
    Operator{"Ts",  [](P p) { p.changeText(kPDETextRiseWasSet).textRise = p.operands_.popNumber(); }},
    Operator{"Tr",  [](P p) { p.changeText(kPDERenderModeWasSet).renderMode = renderModeOf(p.operands_.popInteger()); }},
    Operator{"TL",  [](P p) { p.state_.leading = p.operands_.popNumber(); }},
    Operator{"Tf",  [](P p) { p.opFont(); }},
    Operator{"Td",  [](P p) { p.moveLine(p.operands_.popPoint()); }},
    Operator{"TD",  [](P p) { p.opMoveSetLeading(); }},
    Operator{"Tm",  [](P p) { p.setTextMatrix(p.operands_.popMatrix()); }},
    Operator{"T*",  [](P p) { p.moveLine({0, -p.state_.leading}); }},
    Operator{"Tj",  [](P p) { p.PDEParserShowText(p.operands_.popString()); }},
    Operator{"TJ",  [](P p) { p.opShowArray(); }},
    Operator{"'",   [](P p) { p.opShowOnNextLine(); }},
    Operator{"\"",  [](P p) { p.opShowWithSpacing(); }},
    Operator{"d0",  [](P p) { p.setGlyphMetrics(kPDESetCharWidth, 2); }},
    Operator{"d1",  [](P p) { p.setGlyphMetrics(kPDESetCacheDevice, 6); }},

    Operator{"Do",  [](P p) { p.opXObject(); }},
    Operator{"sh",  [](P p) { p.opShading(); }},
    Operator{"BI",  [](P p) { p.opInlineImage(); }},
    Operator{"PS",  [](P p) { p.opPostScript(); }},

    Operator{"BMC", [](P p) { p.beginSequence(none); }},
    Operator{"BDC", [](P p) { p.beginSequence(given); }},
    Operator{"EMC", [](P p) { p.opEndSequence(); }},
    Operator{"MP",  [](P p) { p.addPlace(none); }},
    Operator{"DP",  [](P p) { p.addPlace(given); }},
    Operator{"BX",  [](P p) { p.opBeginCompatibility(); }},
    Operator{"EX",  [](P p) { p.opEndCompatibility(); }},
  };
  // clang-format on
  /* An operator's place in the table, plus 1, lies in the slot of its name or in the next free one. */
  static constexpr auto slots = [] {
    // Zero marks a free slot, which is why places are stored plus 1. The uint8_t slot wraps from
    // 255 to 0. The table must stay below 256 operators, so that a place fits in a byte and a free
    // slot is left to end each search.
    std::array<uint8_t, 256> filled = {};
    for (size_t i = 0; i < operators.size(); ++i) {
      uint8_t slot = slotOf(operators[i].name);
      while (filled[slot]) ++slot;
      filled[slot] = static_cast<uint8_t>(i + 1);
    }
    return filled;
  }();
  if (name.size() > longestOperator) return nullptr;
  const uint32_t packed = pack(name);
  // Starts at the name's own slot and passes over the names that collided with it. An unknown name
  // ends at the first free slot.
  for (uint8_t slot = slotOf(packed); slots[slot]; ++slot)
    if (const Operator& known = operators[slots[slot] - 1u]; known.name == packed) return &known;
  return nullptr;
}

// Members are initialized in the order of their declaration in the class, so doc_, repairs_ and
// budget_ have to stay declared before operands_, which is built from them.
PDEContentParser::PDEContentParser(ContentRef content, ContentSource source, ParseMode mode)
    : content_(std::move(content)),
      contents_(source.contents),
      resources_(source.resources),
      resourceChain_(chainOf(source)),
      doc_(PDEKelObjGetDoc(source.contents)),
      mode_(mode),
      repairs_(contentState().repairContent),
      budget_(KelDocLimit(doc_, limits::parsedContentBytes)),
      operands_(doc_, repairs_, budget_),
      inherited_(std::move(source.inherited)),
      working_(defaultGraphicState()) {
  working_.flatness = fixedOne;
  // The text state keeps its own flags, so both sets need the starting value.
  if (content_->inheritsState) working_.wasSetFlags = state_.text.wasSetFlags = inheritsUnset;
  // Never left null, because clipList dereferences it; an empty list stands for no clip.
  state_.clip = PDEObjectCreate<PDEClipRec>();
  // A plain pointer; inherited_ holds the reference for as long as the parser lives.
  state_.font = inherited_.font.get();
  if (state_.font) state_.text.fontSize = inherited_.fontSize;
  state_.leading = inherited_.leading;
  // The outermost level stays until the parser is destroyed, so levels_.back() is valid
  // throughout. It starts as painted, hence no clip markers are recorded for it.
  levels_.push_back({.content = content_, .painted = true});
  /* Resource dictionaries keep such names too. */
  token_.acceptsLongNames = true;
  token_.mergesMinusSigns = true;
  token_.guesses = repairs_;
  readDefaultSpaces(*content_, resources_);
  // For null contents source_ stays null, and the first step returns true without reading
  // anything.
  if (isStream(source.contents) || isArray(source.contents)) source_ = KelContentsOpenStm(source.contents);
  if (source_ && repairs_) source_ = readIntoMemory(*source_);
}

/* Buffers the stream, so that the parser can seek back to find the end of a damaged inline image. */
IOStm PDEContentParser::readIntoMemory(BXStmRec& source) {
  Vector<uint8_t> data;
  const uint8_t* part;
  // `part` points into the stream's buffer, so the bytes are copied before Consume moves on.
  for (size_t size; (size = source.Peek(part)) > 0; source.Consume(size)) {
    // Charged before the copy is made, so an oversized stream raises before it takes the memory.
    // One megabyte of data uses up two megabytes of the budget.
    charge(2 * size); /* a growing vector may allocate twice its size */
    data.insert(data.end(), part, part + size);
  }
  return BXVectorReadStmNew(std::move(data));
}

/* Whether repair mode may skip the operator that failed with `error`.
 *
 * Nothing is skipped once the tokenizer has had to guess at a malformed token (`token_.guessed`).
 * Malformed tokens together with failing operators indicate corrupted data. Each viewer draws such data
 * differently, so no repair could preserve the page's appearance. */
bool PDEContentParser::canSkip(BXErrorCode error) {
  // The counter comes last, so it counts only errors that pass the other tests. tooComplex is
  // excluded because it reports an exhausted limit rather than one damaged operator.
  return repairs_ && error != err::tooComplex && !token_.guessed &&
         ++skippedErrors_ <= limits::skippedOperators;
}

bool PDEContentParser::PDEContentParserStep() {
  const PDEKelDocDirtyGuard guard(doc_);
  // An error leaves the stream just behind the last token read. If it may be skipped, the operands
  // gathered so far are dropped and the next run goes on from there.
  while (const BXErrorCode error = unlessDamaged([&] { PDEContentParserRun(); })) {
    require(canSkip(error), error);
    operands_.reset();
  }
  // A stream that is still open means that stepwise mode has an element ready. What follows closes
  // the sequences left open at the end of the stream, beginning with the flat ones, which are the
  // innermost, and then appends the last text.
  if (source_) return false;
  while (flatSequences_ > 0) opEndSequence();
  while (levels_.size() > 1) endSequence();
  keepUnusedClipText(0);
  PDEParserFlushText();
  return true;
}

/* Parses to the end of the stream, or in stepwise mode until an element is ready. */
void PDEContentParser::PDEContentParserRun() {
  // Text that is still collecting runs is not yet in `elements`, so a step continues until
  // something flushes it or the stream ends.
  while (source_ && (mode_ == ParseMode::whole || content_->elements.empty())) {
    KelReadToken(*source_, true, token_);
    if (token_.type == KelTokenNone) {
      /* What the damage hides would be lost when the elements are written back. */
      require(repairs_ || !source_->broken || !KelContentsHideRest(contents_), err::sourceTooShort);
      // Tells both this loop and PDEContentParserStep that the end has been reached.
      source_ = nullptr;
    } else if (!operands_.PDEParserReadOperand(token_, *source_)) {
      constexpr size_t costOfOperator = 64; /* one that makes no element takes time, if not memory */
      // Bounds the work as well as the memory: in whole mode, a budget of 64 MB admits at most
      // 1,048,576 operators, even if none makes an element.
      charge(costOfOperator);
      PDEContentParserDispatch(token_.text);
    }
    // Runs after operands as well as operators. If reading a dictionary raised, its bytes are
    // still counted in operands_ and are charged after the next token.
    if (const size_t bytes = operands_.takeObjectBytes()) charge(bytes);
  }
}

void PDEContentParser::PDEContentParserDispatch(std::string_view name) {
  // An unknown operator without operands is kept as an element of its own, so that it survives
  // writing the content back.
  const Operator* known = findOperator(name);
  if (known)
    known->run(*this);
  else if (operands_.size() == 0)
    appendUnpainted(ElementRef(new PDEUnknownRec(atomFromText(name))));
  // An operator has to use up its operands. 3 1 J pops the 1 and leaves the 3, which raises
  // tooManyArguments unless in repair mode. BX excuses leftovers only for unknown operators, not
  // for known ones.
  require(operands_.size() == 0 || repairs_ || (!known && compatibilitySections_ > 0), err::tooManyArguments);
  // Names and strings that operators popped are views into the operands' buffer, so this may only
  // happen once the operator has returned.
  operands_.reset();
}

void PDEContentParser::opBeginCompatibility() { ++compatibilitySections_; }

void PDEContentParser::opEndCompatibility() {
  // An EX without a BX is ignored; decrementing would wrap the unsigned count and make every later
  // unknown operator look enclosed.
  if (compatibilitySections_ > 0) --compatibilitySections_;
}

KelObj PDEContentParser::resource(BXAtom category, std::string_view name) const {
  for (const KelObj resources : resourceChain_) {
    const KelObj entries = dictOf(resources, category);
    if (isNull(entries)) continue;
    // Needs a zero-terminated name, which popName provides. An entry that is null counts as
    // missing, and the search goes on in the next outer dictionary.
    if (const KelObj found = KelDictGetKeyString(entries, name.data()); !isNull(found)) return found;
  }
  return kelNullObj;
}

/* Adds `bytes` to the memory used by this parse, and raises tooComplex beyond the limit. In stepwise mode
 * the count restarts with each element, since the client releases elements after reading them. */
void PDEContentParser::charge(size_t bytes) {
  chargedBytes_ = mode_ == ParseMode::stepwise && !content_->elements.empty() ? bytes : chargedBytes_ + bytes;
  // The sum is stored before the test, so once whole mode has gone over the budget, each later
  // charge raises as well.
  require(chargedBytes_ <= budget_, err::tooComplex);
}

void PDEContentParser::PDEContentAppendElem(ElementRef element) {
  constexpr size_t elementBytes = 256;
  // Comes first, so that a raise leaves the content as it was. The pending text was shown earlier
  // than this element and has to precede it in the list.
  charge(elementBytes);
  PDEParserFlushText();
  levels_.back().content->elements.push_back(std::move(element));
}

void PDEContentParser::PDEParserFlushText() {
  if (!pendingText_) return;
  // The text goes to whichever level is innermost now, so it must be flushed before a sequence is
  // opened or closed, or it would land in the wrong content.
  levels_.back().content->elements.emplace_back(pendingText_.get());
  pendingText_ = nullptr;
}

void PDEContentParser::appendPainted(PDEElementRec& element) {
  // The element records the state of this moment. It copies the matrix and refers to the interned
  // graphics state, so later operators do not alter it.
  PDEParserMarkPainting();
  element.matrix = state_.ctm;
  element.gstate = graphics();
  PDEParserAttachClip(element);
  noteClipInUse();
  PDEContentAppendElem(ElementRef(&element));
}

void PDEContentParser::PDEParserAttachClip(PDEElementRec& element) const {
  // Without any clipping, the element's clip is left unset instead of pointing to an empty one.
  if (clipList().size() > 0) element.clip = state_.clip;
}

void PDEContentParser::setClip(ClipList elements) {
  constexpr size_t clipBytes = 384;
  charge(clipBytes);
  PDEParserFlushText();
  // Creates a new clip instead of changing the present one, which appended elements, saved states
  // and open levels may share. The pending text is flushed beforehand, so that runs shown under
  // the new clip do not join an element that has the old one.
  state_.clip = PDEObjectCreate<PDEClipRec>(elements);
}

}  // namespace tovk
