/*
 * Runs an XML parse and hands its events to registered procedures, the newest first, until one
 * returns true. A parse starts with a begin chain; a Dispatcher then turns the callbacks of the
 * underlying parser into start and text events and keeps the names of open elements on a stack. A
 * second stack holds objects that the procedures push and pop. Both stacks belong to the parser
 * record and not to one parse, so procedures can read them through the parser.
 */
#include "interactive/xml/chain_parser.h"

#include "platform/values/xml_parser.h"
#include "support/errors.h"
#include "support/text/text.h"

namespace tovk {
namespace {

// In UTF-16 units. This is a threshold and not a limit: 200 units followed by 100 go out as one
// piece of 300.
constexpr size_t textPieceUnits = 256;
constexpr int32_t targetKind = -1; /* the `kind` under which XMLParserParseIntoObject pushes its target */

template <class Procedure>
struct Chain {
  struct Link {
    Procedure procedure;
    void* clientData;
  };
  Vector<Link> links;

  void add(Procedure procedure, void* clientData) {
    require(procedure);
    links.push_back({procedure, clientData});
  }

  template <class... Arguments>
  void run(Arguments... arguments) const {
    // Counting down from the size at the start also means that a procedure added during the run is
    // not called before the next event.
    for (size_t i = links.size(); i-- > 0;) { /* indexed loop: a procedure may append to `links` */
      if (links[i].procedure(arguments..., links[i].clientData)) return;
    }
  }
};

template <class Stack>
auto& elementAt(Stack& stack, int32_t index) {
  // A negative index must be refused before the cast, which would make it a huge unsigned number.
  require(index >= 0 && index < std::ssize(stack));
  return stack[static_cast<size_t>(index)];
}

}  // namespace

struct XMLParserRec : BXAlloc {
  Chain<XMLStartElementProc> startElement;
  Chain<XMLTextProc> text;
  Chain<XMLBeginIntoObjectProc> beginIntoObject;
  Chain<XMLBeginProc> begin;
  Chain<XMLDestroyProc> destroy;

  struct StackedObject {
    int32_t kind;
    KelObj object;
  };
  Vector<StackedObject> objects;
  Vector<TextHolder> elements;
};

namespace {

XMLParserRec& checkedParser(XMLParserRec* parser) {
  require(parser);
  return *parser;
}

/* Runs one parse, and passes each XML event to the chain of procedures registered for it. */
class Dispatcher final : public XMLParser {
 public:
  explicit Dispatcher(XMLParserRec& chains) : chains_(chains), depthBefore_(chains.elements.size()) {}
  // After a parse that fails midway, this drops the names of elements left open. A parse that a
  // procedure starts on the same parser likewise returns the stack to the outer depth.
  ~Dispatcher() override { chains_.elements.resize(depthBefore_); }

 private:
  void startElement(std::u16string_view name, std::span<const XMLAttribute> attributes) override {
    // Text before a child belongs to the parent, which is still on top of the stack.
    if (!pendingText_.empty()) deliverText(false);
    // The list points into the attributes, so procedures must copy what they want to keep.
    Vector<const char16_t*> list;
    for (const XMLAttribute& attribute : attributes)
      list.insert(list.end(), {attribute.name.c_str(), attribute.value.c_str()});
    list.push_back(nullptr);
    TextHolder element(textFromUnits(name));
    chains_.startElement.run(BXTextGetUnicode(element.get()), list.data());
    // Pushed after the chain has run, so a start procedure finds the parent on top and not the
    // element itself.
    chains_.elements.push_back(std::move(element));
  }

  void characterData(std::u16string_view text) override {
    pendingText_ += text;
    if (pendingText_.size() >= textPieceUnits) deliverText(false);
  }

  void endElement(std::u16string_view) override {
    // Sent even without pending text, so that the element gets its closing call. The name is
    // popped only afterwards, because deliverText reads it.
    deliverText(true);
    chains_.elements.pop_back();
  }

  void deliverText(BXBool isEnd) {
    const char16_t* text = pendingText_.empty() ? nullptr : pendingText_.c_str();
    const auto size = checkedCast<uint32_t>(pendingText_.size() * sizeof(char16_t));
    chains_.text.run(BXTextGetUnicode(chains_.elements.back().get()), text, size, isEnd);
    pendingText_.clear();
  }

  XMLParserRec& chains_;
  const size_t depthBefore_;
  String16 pendingText_;
};

}  // namespace

XMLParserRec* XMLParserNew() { return new XMLParserRec; }

void XMLParserDestroy(XMLParserRec* parser) {
  if (!parser) return;
  for (size_t i = parser->destroy.links.size(); i-- > 0;) {
    // A copy, because the procedure may add to the list and so move its entries.
    const auto link = parser->destroy.links[i];
    // An error in one procedure does not keep the others from running or the parser from being
    // freed.
    ignoreErrors([&] { link.procedure(link.clientData); });
  }
  delete parser;
}

void XMLParserParse(XMLParserRec* parser, BXStm stream, void* argument) {
  edge([&] {
    require(parser && stream);
    parser->begin.run(stream, argument);
    require(Dispatcher(*parser).Parse(*stream));
  });
}

void XMLParserParseIntoObject(XMLParserRec* parser, BXStm stream, KelObj target) {
  edge([&] {
    require(parser && stream);
    parser->beginIntoObject.run(stream, target);
    XMLParserPushObject(parser, target, targetKind);
    // Runs also when the parse raises. It takes off whatever is on top, so procedures must pop
    // what they have pushed.
    auto pop = onExit([&] { XMLParserPopObject(parser); });
    require(Dispatcher(*parser).Parse(*stream));
  });
}

void XMLParserAddStartElementProc(XMLParserRec* parser, XMLStartElementProc procedure, void* clientData) {
  edge([&] { checkedParser(parser).startElement.add(procedure, clientData); });
}

void XMLParserAddTextProc(XMLParserRec* parser, XMLTextProc procedure, void* clientData) {
  edge([&] { checkedParser(parser).text.add(procedure, clientData); });
}

void XMLParserAddBeginIntoObjectProc(XMLParserRec* parser, XMLBeginIntoObjectProc procedure,
                                     void* clientData) {
  edge([&] { checkedParser(parser).beginIntoObject.add(procedure, clientData); });
}

void XMLParserAddBeginProc(XMLParserRec* parser, XMLBeginProc procedure, void* clientData) {
  edge([&] { checkedParser(parser).begin.add(procedure, clientData); });
}

void XMLParserAddDestroyProc(XMLParserRec* parser, XMLDestroyProc procedure, void* clientData) {
  edge([&] { checkedParser(parser).destroy.add(procedure, clientData); });
}

int32_t XMLParserGetElementTop(XMLParserRec* parser) {
  return edge([&] { return static_cast<int32_t>(checkedParser(parser).elements.size()) - 1; });
}

BXText XMLParserGetElement(XMLParserRec* parser, int32_t index) {
  return edge([&] { return elementAt(checkedParser(parser).elements, index).get(); });
}

int32_t XMLParserGetObjectTop(XMLParserRec* parser) {
  return edge([&] { return static_cast<int32_t>(checkedParser(parser).objects.size()) - 1; });
}

int32_t XMLParserGetObjectKind(XMLParserRec* parser, int32_t index) {
  return edge([&] { return elementAt(checkedParser(parser).objects, index).kind; });
}

KelObj XMLParserGetObject(XMLParserRec* parser, int32_t index) {
  return edge([&] { return elementAt(checkedParser(parser).objects, index).object; });
}

void XMLParserPushObject(XMLParserRec* parser, KelObj object, int32_t kind) {
  edge([&] { checkedParser(parser).objects.push_back({kind, object}); });
}

int32_t XMLParserPopObject(XMLParserRec* parser) {
  // The count is taken before the pop: with three objects the result is 3 and two stay, while an
  // empty stack gives 0 and is not touched.
  const int32_t count = XMLParserGetObjectTop(parser) + 1;
  if (count > 0) parser->objects.pop_back();
  return count;
}

}  // namespace tovk
