/* Writes rich text runs as XHTML. Non-ASCII characters are written as character references, so the result
 * reads the same as UTF-8 and as a PDF string. */
#include "interactive/rich_text/css.h"
#include "interactive/rich_text/rich_text.h"
#include "interactive/rich_text/runs.h"
#include "support/atoms.h"
#include "support/errors.h"
#include "support/text/unicode.h"
#include "tovk/library.h"

namespace tovk {
namespace {

bool isXMLCharacter(char32_t c) {
  if (c < ' ') return c == '\t' || c == '\n' || c == '\r';
  return c != 0xFFFE && c != 0xFFFF && c != invalidCodePoint;
}

/* Returns the version as text, such as "7.0.0". */
String libraryVersion() {
  const auto version = static_cast<int32_t>(TOVKGetVersion());
  return indexKey(version >> 16) + '.' + indexKey(version >> 8 & 0xFF) + '.' + indexKey(version & 0xFF);
}

class CRichTextOutput {
 public:
  CRichTextOutput(BXCab bodyStyle, bool writeBodyStyle) : base_(copyOfStyle(bodyStyle)) {
    out_.append("<?xml version=\"1.0\"?><body xmlns=\"").append(xhtmlNamespace);
    out_.append("\" xmlns:xfa=\"").append(xfaNamespace);
    out_.append("\" xfa:APIVersion=\"").append(producerPrefix).append(libraryVersion());
    out_.append("\" xfa:spec=\"2.0.2\" ");
    if (bodyStyle && writeBodyStyle) out_ += attributesOf(bodyStyle, CabHolder(BXCabNew()).get());
    out_ += "><p>";
  }

  /* Writes one run. In markup written by this library, the text of a paragraph ends in a carriage return;
   * set `addCarriageReturn` when the run lacks that character. */
  void WriteRun(BXCab run, bool addCarriageReturn) {
    const String attributes = attributesOf(run, base_.get());
    const char* target = BXCabGetString(run, runKey::href);
    if (!attributes.empty()) out_ += "<span" + attributes + '>';
    if (target) out_ += "<a href=\"" + escaped(target) + "\">";
    out_ += escaped(textOfRun(run));
    if (addCarriageReturn) out_ += escaped(u"\r");
    if (target) out_ += "</a>";
    if (!attributes.empty()) out_ += "</span>";
  }

  void WriteParagraphBreak() { out_ += "</p><p>"; }

  String Finish() { return std::move(out_) + "</p></body>"; }

 private:
  static String escaped(std::u16string_view text) {
    String result;
    for (text = text.substr(0, text.find(u'\0')); !text.empty();) {
      switch (const char32_t c = BXUTF16Decode(text)) {
        case '"': result += "&quot;"; break;
        case '&': result += "&amp;"; break;
        case '<': result += "&lt;"; break;
        case '>': result += "&gt;"; break;
        default:
          if (c >= ' ' && c <= 0x7F)
            result += static_cast<char>(c);
          else if (isXMLCharacter(c))
            result += "&#" + indexKey(static_cast<int32_t>(c)) + ';';
      }
    }
    return result;
  }

  static String escaped(std::string_view utf8) { return escaped(readUnicode(utf8, kBXTextUTF8)); }

  /* The dir and style attributes; empty when the style adds nothing to the base. */
  static String attributesOf(BXCab style, BXCab base) {
    const String css = writeCSS(style, base);
    const BXAtom direction = RichTextCabGetAtom(style, runKey::dir, BXAtomNull);
    const std::string_view name = atomText(direction);
    String attributes;
    if ((name == "ltr" || name == "rtl") && direction != RichTextCabGetAtom(base, runKey::dir, BXAtomNull))
      attributes.append(" dir=\"").append(name).append("\"");
    if (!attributes.empty() || !css.empty()) attributes += " style=\"" + escaped(css) + '"';
    return attributes;
  }

  CabHolder base_;
  String out_;
};

}  // namespace

String writeRichText(BXCab runs, BXCab bodyStyle, bool writeBodyStyle) {
  CRichTextOutput output(bodyStyle, writeBodyStyle);
  const bool textsHoldBreaks = isOwnMarkup(runs);
  const Vector<String> keys = keysOf(runs);
  for (const String& key : keys) {
    const BXCab run = BXCabGetCab(runs, key.c_str());
    if (!run) continue;
    const bool breaks = BXCabGetBool(run, runKey::endParagraph, false) && &key != &keys.back();
    output.WriteRun(run, breaks && !textsHoldBreaks);
    if (breaks) output.WriteParagraphBreak();
  }
  return output.Finish();
}

BXText PDRichTextToXML(BXCab runs, BXCab bodyStyle, BXBool writeBodyStyle) {
  return edge([&] {
    require(runs);
    return BXTextFromUnicode(writeRichText(runs, bodyStyle, writeBodyStyle).c_str(), kBXTextUTF8);
  });
}

}  // namespace tovk
