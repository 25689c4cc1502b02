/* The glyph procedures of a Type 3 font. Each is compiled when it is first shown, and kept with the font. */
#pragma once

#include "fonts/records/type3.h"
#include "graphics/interpreter/machine.h"
#include "graphics/text/type3_outlines.h"

namespace tovk {

class Type3Procedures : public Type3Glyphs {
 public:
  /* Raises err::invalidType3Font for a font without FontMatrix, CharProcs or glyph names. */
  explicit Type3Procedures(PDFont font);
  size_t byteCount() const override;

  /* Returns the parser of the code's glyph procedure, which may not be compiled yet; null when there is
   * none. */
  const ParserRef& procedureOf(uint8_t code);

  const graphics::Matrix fontMatrix;
  const TAVRef<Type3Outlines> outlines = TAVMake<Type3Outlines>();
  const uint64_t changeCount; /* of the document, when the procedures were set up */
  std::bitset<256> measured;  /* the codes whose marks IPExecType3Glyph has measured */

 private:
  const PDFont font_;
  std::array<ParserRef, 256> procedures_;
  Map<uint64_t, ParserRef> byStream_; /* codes may share a procedure */
  std::bitset<256> lookedUp_;
};

/* Returns the glyph procedures of `font`, which the first call sets up. The caller holds `record` from
 * PDFontAcquireType3Font. Reports an error and returns null for an unusable font. */
Type3Procedures* Type3FontCreateParser(IPMachine& machine, PDFont font, Type3Font& record);

/* Compiles the glyph procedures of the codes. A font whose FontBBox is all zero gets a box around their
 * marks. Returns false for a font that cannot be used. */
bool IPExecType3Glyph(IPMachine& caller, PDFont font, std::string_view codes);

}  // namespace tovk
