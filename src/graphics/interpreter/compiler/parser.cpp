/*
 * Compiles a page's or form's content on first use and keeps the result for later runs. ParseAll
 * opens the data, lets ContentCompiler fill a local CompiledContent, and moves that into the
 * parser only at the end, so an error raised midway leaves the parser unparsed. Property lists are
 * turned into Kel objects later, on request, and cached. Those objects and the dictionaries of
 * inline images belong to the parser, which destroys them only while their document is still open.
 */
#include "graphics/interpreter/compiler/parser.h"

#include "graphics/error_codes.h"
#include "graphics/interpreter/compiler/content_compiler.h"
#include "objects/document.h"
#include "objects/lifetime.h"
#include "objects/streams/filters.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/streams/kinds.h"
#include "support/warnings.h"
#include "tovk/pd/drawing.h"

namespace tovk {
namespace {

// Counts capacity, not size, so reserved but unused elements are included. Memory that an element
// owns elsewhere is not.
template <class... Tables>
size_t bytesOf(const Tables&... tables) {
  return (... + (tables.capacity() * sizeof(typename Tables::value_type)));
}

/* Opens the content data. Content of ordinary size is buffered in memory, so that the parser can seek back
 * after a damaged inline image. */
IOStm OpenContents(KelObj contents, BXErrorCode& damage) {
  constexpr size_t firstStep = 1 << 12, mostInMemory = 1 << 20;
  require(isStream(contents) || isArray(contents), err::wrongContentsType);
  const IOStm input = KelContentsOpenStm(contents, &damage);
  Vector<uint8_t> data;
  const BXErrorCode fault = unlessDamaged([&] {
    data.reserve(firstStep);
    const uint8_t* part;
    // The limit is tested before each Peek, so the last part may carry the data past 1 MiB. That
    // excess marks the content as too large. Exactly 1048576 bytes still stay in memory.
    for (size_t size; data.size() <= mostInMemory && (size = input->Peek(part)) > 0; input->Consume(size))
      data.insert(data.end(), part, part + size);
  });
  if (input->broken && !damage) damage = err::sourceTooShort;
  // The first stream is already partly consumed, so large or faulty content is opened anew instead
  // of being continued.
  return fault || data.size() > mostInMemory ? KelContentsOpenStm(contents, &damage)
                                             : BXVectorReadStmNew(std::move(data));
}

KelObj OperandToKelObj(KelDoc doc, const CompiledContent& content, const Operand& operand) {
  auto part = [&](uint32_t n) { return OperandToKelObj(doc, content, content.operands[operand.index + n]); };
  switch (operand.type) {
    case Operand::integer: return KelNewInteger(doc, false, operand.integerValue);
    case Operand::real: return KelNewFloat(doc, false, operand.realValue);
    case Operand::name: return content.names[operand.index];
    case Operand::string:
      return KelNewString(doc, false, content.bytes.data() + operand.index,
                          static_cast<int32_t>(operand.length));
    case Operand::array: {
      const KelObj array = KelNewArray(doc, false, 0);
      for (uint32_t n = 0; n < operand.length; ++n) KelArrayPut(array, static_cast<int32_t>(n), part(n));
      return array;
    }
    case Operand::dictionary: {
      const KelObj dict = KelNewDict(doc, false, 0);
      for (uint32_t n = 0; n < operand.length; n += 2) KelDictPutKey(dict, part(n), part(n + 1));
      return dict;
    }
    default:
      return operand.op == Operator::constantNull
                 ? kelNullObj
                 : KelNewBoolean(doc, false, operand.op == Operator::constantTrue);
  }
}

bool groupFlag(KelObj owner, BXAtom key) {
  const KelObj group = dictOf(owner, atoms::Group);
  return nameOf(group, atoms::S) == atoms::Transparency && asBoolean(entryOf(group, key)).value_or(false);
}

}  // namespace

size_t CompiledContent::memorySize() const {
  // inlineImages holds only pointers to the images, so their own memory is added through
  // inlineImageBytes.
  return inlineImageBytes + tovk::bytesOf(instructions, numbers, names, paths, segments, coordinates, texts,
                                          textElements, bytes, markedContent, operands, inlineImages);
}

void warnOfContent(KelObj content, BXErrorCode code, const char* detail) {
  if (!BXWarningHandlerWants(kBXWarningContent)) return;
  const PDContentWarning warning = {1, code, detail};
  const KelDoc doc = KelObjHasEntry(content) ? KelDocFromIndex(content.value) : nullptr;
  BXWarningDispatch(kBXWarningContent, 0, reinterpret_cast<uintptr_t>(doc),
                    content.indirect ? numberOf(content) : 0, content.indirect ? content.generation : 0,
                    &warning);
}

void ParseListener::report(BXErrorCode code, const char* detail) const {
  // The handlers are told first, because onError may raise and end the parse.
  warnOfContent(content, code, detail);
  if (onError) onError(code, detail);
}

ParserRef IPParser::make(KelObj owner) {
  require(isDictOrStream(owner), err::wrongContentsType);
  return ParserRef(new IPParser(owner));
}

// The serial is kept beside the document so that destroy can later tell this document from another
// one found under the same handle.
IPParser::IPParser(KelObj owner)
    : owner_(owner), document_(KelObjGetDoc(owner)), serial_(KelDocGetSerial(document_)) {}

IPParser::~IPParser() {
  destroyInlineImages(content_);
  for (const auto& list : propertyLists_) destroy(list.second);
}

void IPParser::destroy(KelObj dict) const noexcept {
  const bool documentIsOpen =
      block().kel && KelDocFromIndex(owner_.value) == document_ && KelDocGetSerial(document_) == serial_;
  // Errors are swallowed because this runs in the destructor and is noexcept, where a raised error
  // would end the process.
  if (documentIsOpen) ignoreErrors([&] { KelObjDestroyUnacquired(dict, true); });
}

void IPParser::destroyInlineImages(const CompiledContent& content) const noexcept {
  for (const auto& image : content.inlineImages) destroy(image->dict);
}

void IPParser::ParseAll(KelObj resources, ParseListener listener) {
  if (parsed_) return;
  listener.content = isStream(owner_) ? owner_ : KelDictGet(owner_, atoms::Contents);
  /* The listener may draw the same content, which compiles it too. Then that result stays. */
  CompiledContent compiled;
  // Runs on every exit. After a successful swap `compiled` holds the empty former content, so
  // nothing is destroyed. If a nested call finished first, or an error is raised, it holds this
  // call's images.
  const auto discard = onExit([&] { destroyInlineImages(compiled); });
  BXErrorCode damage = 0; /* an error in the stream data; the readable part is still compiled */
  IOStm input;
  if (const BXErrorCode fault = unlessDamaged([&] {
        if (!isNull(listener.content)) input = OpenContents(listener.content, damage);
      }))
    damage = fault;
  if (input) ContentCompiler(input, document_, resources, listener, compiled).run();
  // Content that was not buffered is read during compilation, so a break in the stream may show
  // only now.
  if (input && input->broken && !damage) damage = err::sourceTooShort;
  if (damage) listener.report(damage, nullptr);
  // The flag is tested again because the listener may have set it through a nested call since the
  // test at the top.
  if (!std::exchange(parsed_, true)) std::swap(content_, compiled);
}

KelObj IPParser::properties(uint32_t record) {
  const Operand& operand = content_.markedContent[record].properties;
  if (operand.type == Operand::name) return content_.names[operand.index];
  KelObj& list = propertyLists_[record];
  // Converted at the first request only, so that later calls return the same dictionary and the
  // destructor finds it in the map.
  if (KelObjIsNullValue(list)) list = OperandToKelObj(document_, content_, operand);
  return list;
}

bool IPParserGroupIsIsolated(const IPParser& parser) { return groupFlag(parser.owner(), atoms::I); }
bool IPParserGroupIsKnockout(const IPParser& parser) { return groupFlag(parser.owner(), atoms::K); }

}  // namespace tovk
