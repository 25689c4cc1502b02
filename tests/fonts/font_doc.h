/* A document around a few font dictionaries. */
#pragma once

#include <span>

#include "../document/pdf.h"
#include "../raises.h"
#include "fonts/realization/realized_font.h"

namespace tovk {

// Length counts the data alone, not the line break before endstream. The entries follow the number
// directly, so they must begin with a slash or a space.
inline std::string streamOf(std::string_view data, const std::string& entries = "") {
  return "<</Length " + std::to_string(data.size()) + entries + ">>stream\n" + std::string(data) +
         "\nendstream";
}
// The size goes along with the pointer, so zero bytes within a font program do not end it early.
inline std::string programOf(std::span<const uint8_t> bytes, const std::string& entries = "") {
  return streamOf({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, entries);
}

/* The FontDescriptor entry, complete; `entries` replace its own. */
inline std::string descriptor(int flags, const std::string& entries = "") {
  // The given entries are written after the defaults, so replacing one of them rests on the last
  // of two equal keys being the one that counts.
  return "/FontDescriptor<</Flags " + std::to_string(flags) +
         "/FontBBox[0 -200 1000 800]/Ascent 800/Descent -200/CapHeight 700/StemV 80/ItalicAngle 0" + entries +
         ">>";
}

/* The entries of a Type 0 font whose CIDFont has `entries`. */
inline std::string type0(const std::string& cmap, const std::string& ordering,
                         const std::string& entries = "", const std::string& name = "Missing") {
  // The cmap is pasted in as PDF source: a name with its slash, such as /EUC-H, or a reference,
  // such as 4 0 R. The ordering comes without parentheses, and the extra entries go into the
  // CIDFont, not into the Type 0 font around it.
  return "/Subtype/Type0/BaseFont/" + name + "/Encoding " + cmap +
         "/DescendantFonts[<</Subtype/CIDFontType2/BaseFont/" + name +
         "/CIDSystemInfo<</Registry(Adobe)/Ordering(" + ordering + ")/Supplement 0>>" + descriptor(4) +
         entries + ">>]";
}

/* The font with these entries is object 3; the other objects may have any number from 4 on. */
class FontDoc {
 public:
  explicit FontDoc(const std::string& entries, std::map<int, std::string> objects = {})
      : doc_(withFont(entries, std::move(objects))) {}

  operator PDDoc() const { return doc_; }
  KelObj object(int number) const { return KelDocGetObjByID(PDDocGetKelDoc(doc_), number); }
  PDFont font(int number = 3) const { return PDFontFromKelObj(object(number)); }

  float advance(std::string_view text) const { return PDFontFindOrMakeWidthsRec(font()).advance(text); }
  PDRealizedFont& realized() const { return *realizedFontOf(font()); }
  /* Of the first code. */
  uint32_t glyph(std::string_view text) const {
    // The widths record splits the text into codes, and the realized font then finds the glyph for
    // the code it read.
    return realized().glyphOf(PDFontFindOrMakeWidthsRec(font()).next(text));
  }
  // The codes come in the order in which the document noted them, so tests can compare the whole
  // list.
  std::vector<BXErrorCode> notes() const {
    std::vector<BXErrorCode> codes;
    for (const NotedError& note : PDDoc(doc_)->notedErrors) codes.push_back(note.code);
    return codes;
  }

 private:
  static std::map<int, std::string> withFont(const std::string& entries, std::map<int, std::string> objects) {
    // The catalog and the page tree are added only where the caller has none of its own, but
    // object 3 is overwritten in each case.
    objects.try_emplace(1, "<</Type/Catalog/Pages 2 0 R>>");
    objects.try_emplace(2, "<</Type/Pages/Kids[]/Count 0>>");
    objects[3] = "<</Type/Font" + entries + ">>";
    return objects;
  }

  TestDoc doc_;
};

using Notes = std::vector<BXErrorCode>;

}  // namespace tovk
