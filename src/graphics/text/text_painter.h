/* Paints the strings that a machine has just laid out, in the current font and render mode. */
#pragma once

#include "graphics/interpreter/machine.h"

namespace tovk {

struct TemporaryFont; /* defined in fonts/temporary/temporary_fonts.h */

struct IETextInstance;
class PDRealizedFont;
class Type3Procedures;

class TextPainter {
 public:
  explicit TextPainter(IPMachine& machine);
  void ShowRequest();

 private:
  using Codes = std::span<const PlacedCode>;

  // Tests the surroundings of the first glyph before the whole string, so text that starts in
  // sight needs no measuring. At least one code must be placed.
  bool isOutOfSight() const;
  bool IsTextTooSmall(double fontHeight) const;
  bool GreekText();
  void ShowRun(PDRealizedFont& realized);
  void BuildTextClip(PDRealizedFont& realized);
  void showGlyphByGlyph(PDRealizedFont& realized);
  void paint(const graphics::TextRef& text);
  graphics::Matrix outlineMatrix(const PDRealizedFont& realized) const;
  const TemporaryFont* temporaryFont(PDRealizedFont& realized, std::string_view bytes) const;
  // Replaces placed_.glyphs, which therefore holds only the glyphs of the latest call. Codes
  // without a glyph are left out, so its indexes can differ from those of `codes`.
  void BindRun(PDRealizedFont& realized, Codes codes, const TemporaryFont* temporary = nullptr);
  graphics::TextRef makeText(PDRealizedFont& realized, Codes codes, std::string_view bytes);
  // Takes the matrix origin from the first code, so `codes` must not be empty.
  IETextInstance makeInstance(Codes codes, std::string_view bytes) const;

  /* Defined in type3_text.cpp. */
  void ShowType3Text();
  void runGlyphProcedures(Type3Procedures& procedures, Codes codes);
  bool fillType3Outlines(Type3Procedures& procedures, Codes codes);
  graphics::Matrix type3GlyphMatrix(const Type3Procedures& procedures, const PlacedCode& code) const;

  /* Defined in type3_printing.cpp. */
  class PrintedGlyphs;
  bool printType3Text(Type3Procedures& procedures, const IETextInstance& text);

  IPMachine& machine_;
  graphics::Port& port_;
  IETextArgs& placed_;
  // A copy, taken at construction. It must stay declared before matrix_, which is computed from
  // it, just as port_ must precede onRaster_.
  const TextParameters text_;
  const graphics::Matrix matrix_; /* the text rendering matrix */
  const bool onRaster_;
};

}  // namespace tovk
