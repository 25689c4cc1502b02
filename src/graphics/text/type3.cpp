/*
 * Finds, compiles and measures the glyph procedures of Type 3 fonts. IPExecType3Glyph locks the
 * font's record, gets its Type3Procedures from Type3FontCreateParser, and runs each code's
 * procedure once without painting; the marks can enlarge the font's bounding box. The procedures
 * live in the record, so later calls find them there until the document's change count differs.
 */
#include "graphics/text/type3.h"

#include "fonts/encodings/encoding_record.h"
#include "graphics/interpreter/nested_content.h"
#include "objects/document.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

// Adds a tenth of the width or height on each side in glyph space, then maps the box with the font
// matrix. Marks from (0, 0) to (500, 700) become (-50, -70) to (550, 770) before mapping. A box
// that is already set is only enlarged.
void growFontBBox(PDFont font, const graphics::Rect& marks, const graphics::Matrix& fontMatrix) {
  constexpr double margin = 0.1;
  const double dx = marks.width() * margin, dy = marks.height() * margin;
  graphics::Rect box =
      fontMatrix.map(graphics::Rect{marks.x0 - dx, marks.y0 - dy, marks.x1 + dx, marks.y1 + dy});
  const BXFixedRect known = PDFontCopyBBox(font);
  if (known.left != unsetBBoxMarker) box = unite(box, toRect(known).normalized());
  PDFontSetBBox(font, toFixedRect(box));
}

uint64_t changeCountOf(PDFont font) { return KelObjGetDoc(font->fontDict)->changeCount; }

}  // namespace

Type3Procedures::Type3Procedures(PDFont font)
    : fontMatrix(toMatrix(type3FontMatrix(font))), changeCount(changeCountOf(font)), font_(font) {
  require(isDict(entryOf(font->fontDict, atoms::CharProcs)) && !PDFontEncodingArray(font, true).empty(),
          err::invalidType3Font);
}

size_t Type3Procedures::byteCount() const {
  size_t bytes = sizeof *this + outlines->byteCount();
  // Goes through byStream_ and not procedures_, so a procedure shared by several codes counts
  // once.
  for (const auto& [stream, procedure] : byStream_)
    bytes += sizeof(IPParser) + procedure->content().memorySize();
  return bytes;
}

const ParserRef& Type3Procedures::procedureOf(uint8_t code) {
  if (!lookedUp_[code]) {
    const char* name = PDFontEncodingArray(font_, true).GetName(code);
    const KelObj stream =
        name ? KelDictGetKeyString(KelDictGet(font_->fontDict, atoms::CharProcs), name) : kelNullObj;
    if (isStream(stream)) {
      const uint64_t identity = KelObjIdentity(stream);
      // The test comes first because the arguments of emplace are evaluated even if the key
      // exists, which would make a needless parser. Codes with the same stream share one.
      if (!byStream_.contains(identity)) byStream_.emplace(identity, IPParser::make(stream));
      procedures_[code] = byStream_[identity];
    }
    // Set for a missing procedure too, so that its null result is not looked up again.
    lookedUp_[code] = true;
  }
  return procedures_[code];
}

Type3Procedures* Type3FontCreateParser(IPMachine& machine, PDFont font, Type3Font& record) {
  const auto* known = static_cast<const Type3Procedures*>(record.glyphs.get());
  constexpr int callersLock = 1;
  // Only the caller's own lock may be held. With a second one, an outer user could still be
  // running these procedures, so the old ones stay.
  if (known && known->changeCount != changeCountOf(font) && record.lockCount == callersLock)
    record.glyphs.reset(); /* a glyph procedure may have been edited */
  if (!record.glyphs && !record.unusable) {
    // A failed setup is remembered in the record, so later calls return null without a new attempt
    // or report.
    record.unusable = unlessDamaged([&] { record.glyphs = std::make_unique<Type3Procedures>(font); }) != 0;
    if (record.unusable) machine.ReportError(err::invalidType3Font);
  }
  return static_cast<Type3Procedures*>(record.glyphs.get());
}

bool IPExecType3Glyph(IPMachine& caller, PDFont font, std::string_view codes) {
  const Type3Lock record = PDFontAcquireType3Font(font);
  Type3Procedures* procedures = Type3FontCreateParser(caller, font, *record);
  if (!procedures) return false;
  for (const uint8_t code : codes) {
    if (procedures->measured[code] || !procedures->procedureOf(code)) continue;
    const graphics::Rect marks = caller.MeasureSilently([&] {
      caller.changeState().inGlyph = true;
      NestedContent(caller, ContentKind::glyph, font->fontDict).run(procedures->procedureOf(code));
    });
    // Set after the run, so a code whose run raises an error is not taken as measured.
    procedures->measured[code] = true;
    if (PDFontHasEmptyBBox(font) && !holdsNothing(marks)) growFontBBox(font, marks, procedures->fontMatrix);
  }
  return true;
}

}  // namespace tovk
