/* Parses XHTML into rich text runs. Each element's style is a copy of its parent's style plus the
 * element's own changes. Every stretch of text between two tags becomes a run with the style of the
 * innermost element. */
#include <algorithm>

#include "interactive/rich_text/css.h"
#include "interactive/rich_text/rich_text.h"
#include "interactive/rich_text/runs.h"
#include "platform/values/xml_parser.h"
#include "support/atoms.h"
#include "support/errors.h"
#include "support/limits.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

String utf8(std::u16string_view text) { return writeUnicode(text, kBXTextUTF8); }

/* Strips `nameSpace` from the front of a name; a bare name is returned as it is. */
String localName(std::u16string_view name, std::string_view nameSpace) {
  const String full = utf8(name);
  return full.starts_with(nameSpace) ? full.substr(nameSpace.size()) : full;
}

void applyAttribute(BXCab style, std::string_view element, const XMLAttribute& attribute) {
  const String value = utf8(attribute.value);
  if (attribute.name == u"style") {
    applyCSS(style, value);
  } else if (attribute.name == u"dir") {
    if (value == "ltr" || value == "rtl") BXCabPutAtom(style, runKey::dir, atomFromText(value));
  } else if (element == "body" && localName(attribute.name, xfaNamespace) == "APIVersion") {
    if (value.find(producerPrefix) == value.npos) BXCabPutBool(style, runKey::ownMarkup, false);
  }
}

void applyElement(BXCab style, std::string_view element, std::span<const XMLAttribute> attributes) {
  if (element == "b") {
    BXCabPutBool(style, runKey::bold, true);
    BXCabPutInt(style, runKey::fontWeight, boldWeight);
  } else if (element == "i") {
    BXCabPutBool(style, runKey::italic, true);
    BXCabPutAtom(style, runKey::fontStyle, atomFromText("italic"));
  } else if (element == "span" || element == "p" || element == "body") {
    for (const XMLAttribute& attribute : attributes) applyAttribute(style, element, attribute);
  }
}

class CRichTextParser final : public XMLParser {
 public:
  CRichTextParser(Encoding encoding, BXCab runs, BXCab baseStyle)
      : XMLParser(encoding), runs_(runs), baseStyle_(baseStyle) {}

  /* `input` is what XMLParser::Parse takes. The runs that were read before an error stay. */
  template <class... Input>
  bool read(Input&&... input) {
    auto keepText = onFailure([&] { storeText(); });
    const bool wellFormed = Parse(input...);
    storeText();
    if (wellFormed && inEmptyParagraph_ && PDRichTextLastRun(runs_)) startRun(copyOfStyle(baseStyle_));
    return wellFormed;
  }

 private:
  void startElement(std::u16string_view name, std::span<const XMLAttribute> attributes) override {
    require(styles_.size() < limits::nesting, err::tooComplex);
    const String element = localName(name, xhtmlNamespace);
    styles_.push_back(copyOfStyle(styles_.empty() ? baseStyle_ : styles_.back().get()));
    applyElement(styles_.back().get(), element, attributes);
    inRun_ = false;
    if (element == "p") endParagraph();
    if (element != "br") return;
    if (inEmptyParagraph_ || !PDRichTextLastRun(runs_)) startRun(copyOfStyle(styles_.back().get()));
    pendingText_ += u'\r';
  }

  void endElement(std::u16string_view) override {
    styles_.pop_back();
    inRun_ = false;
  }

  void characterData(std::u16string_view data) override {
    if (!inRun_) startRun(copyOfStyle(styles_.back().get()));
    std::replace_copy(data.begin(), data.end(), std::back_inserter(pendingText_), u'\n', u'\r');
  }

  /* Ends the paragraph before a <p>. One without text gets an empty run, so that blank lines are kept. */
  void endParagraph() {
    if (inEmptyParagraph_) startRun(copyOfStyle(styles_.back().get()));
    if (const BXCab last = PDRichTextLastRun(runs_)) BXCabPutBool(last, runKey::endParagraph, true);
    inRun_ = false;
    inEmptyParagraph_ = true;
  }

  void startRun(CabHolder run) {
    storeText();
    PDRichTextAppendRun(runs_, std::move(run));
    inRun_ = true;
    inEmptyParagraph_ = false;
  }

  void storeText() {
    const BXCab last = PDRichTextLastRun(runs_);
    if (last && !pendingText_.empty())
      BXCabPutText(last, runKey::text, textFromUnits(String16(textOfRun(last)) + pendingText_));
    pendingText_.clear();
  }

  BXCab runs_;
  BXCab baseStyle_;
  Vector<CabHolder> styles_;
  bool inRun_ = false;            /* text is appended to the last run until the next tag */
  bool inEmptyParagraph_ = false; /* no run was made since the last <p> */
  /* Text not yet stored in the last run; appending to a BXText would copy it each time. */
  String16 pendingText_;
};

}  // namespace

bool parseRichText(std::u16string_view markup, BXCab runs, BXCab baseStyle) {
  bool wellFormed = false;
  unlessDamaged([&] {
    wellFormed = CRichTextParser(XMLParser::Encoding::utf8, runs, baseStyle).read(utf8(markup), true);
  });
  return wellFormed;
}

BXCab PDRichTextParseStyle(const char16_t* declarations) {
  return edge([&] {
    require(declarations);
    CabHolder style(BXCabNew());
    applyCSS(style.get(), utf8(declarations));
    return style.release();
  });
}

BXBool PDRichTextParseStm(BXStm stream, BXCab runs, BXCab baseStyle) {
  bool wellFormed = false;
  ignoreErrors([&] {
    require(stream && runs);
    wellFormed = CRichTextParser(XMLParser::Encoding::declared, runs, baseStyle).read(*stream);
  });
  return !wellFormed;
}

BXBool PDRichTextParseText(BXText text, BXCab runs, BXCab baseStyle) {
  return edge([&]() -> BXBool {
    require(text && runs);
    const int32_t countBefore = BXCabNumEntries(runs);
    /* Keep a copy of the last run, to restore it if the parse fails: a leading <p> or <br> changes that
     * run. */
    const BXCab last = PDRichTextLastRun(runs);
    CabHolder lastBefore(last ? BXCabDup(last) : nullptr);
    if (parseRichText(textUnits(text), runs, baseStyle)) return false;
    for (int32_t index = BXCabNumEntries(runs); index-- > countBefore;)
      BXCabRemove(runs, indexKey(index).c_str());
    if (lastBefore) BXCabPutCab(runs, indexKey(countBefore - 1).c_str(), lastBefore.release());
    CabHolder run = copyOfStyle(baseStyle);
    BXCabPutText(run.get(), runKey::text, BXTextDup(text));
    PDRichTextAppendRun(runs, std::move(run));
    return true;
  });
}

}  // namespace tovk
