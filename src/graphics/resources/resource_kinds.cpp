/*
 * Maps each ResKind to its atom and its PostScript category, and maps atoms back to kinds. Both
 * directions read one table whose row number is the enum value, so a new kind needs its row at the
 * same position. The way back searches the table first, then handles XObject, whose kind depends
 * on the object, and the ExtGState keys that share a kind with another atom.
 */
#include "graphics/resources/resource_kinds.h"

#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {
namespace {

struct KindNames {
  BXAtom atom;
  const char* category;
};

/* In the order of ResKind. */
constexpr KindNames kinds[] = {{atoms::BG, "Function"},
                               {atoms::ColorSpace, "ColorSpace"},
                               {atoms::stream, "DataSource"},
                               {atoms::ExtGState, "ExtGState"},
                               {atoms::Font, "Font"},
                               {atoms::Form, "Form"},
                               {atoms::ShadingFunction, "FunctionDictionary"},
                               {atoms::Halftone, "Halftone"},
                               {atoms::Image, "Image"},
                               {atoms::InlineImage, "Image"},
                               {atoms::null, "MadePattern"},
                               {atoms::Page, nullptr},
                               {atoms::Pattern, "PatternPrototype"},
                               {atoms::Function, "Function"},
                               {atoms::ProcSet, nullptr},
                               {atoms::Properties, nullptr},
                               {atoms::PS, nullptr},
                               {atoms::Shading, "Shading"},
                               {atoms::SpotFunction, "Function"},
                               {atoms::TintTransform, "Function"},
                               {atoms::TransferFunction, "Function"},
                               {atoms::UCR, "Function"},
                               {atoms::null, nullptr}};
// Catches a missing or extra row, but not two rows that have changed places.
static_assert(std::size(kinds) == static_cast<size_t>(ResKind::other) + 1);

const KindNames& namesOf(ResKind kind) {
  // The cast turns a negative value into a huge one, so this single comparison rejects both ends
  // of the range.
  require(static_cast<size_t>(kind) < std::size(kinds));
  return kinds[static_cast<size_t>(kind)];
}

ResKind kindOfXObject(KelObj object) {
  // Subtype2 is looked at first: an object with Subtype Form and Subtype2 PS counts as PostScript,
  // not as a form.
  KelObj subtype = entryOf(object, atoms::Subtype2);
  if (isNull(subtype)) subtype = entryOf(object, atoms::Subtype);
  // With both entries missing, the switch gets BXAtomNull and the result is ResKind::other.
  switch (isNull(subtype) ? BXAtomNull : KelNameValue(subtype)) {
    case atoms::Form: return ResKind::form;
    case atoms::Image: return ResKind::image;
    case atoms::PS: return ResKind::postScript;
    default: return ResKind::other;
  }
}

}  // namespace

const char* ResKindGetName(ResKind kind) { return namesOf(kind).category; }
BXAtom ResKindGetAtom(ResKind kind) { return namesOf(kind).atom; }

BXAtom ResKindGetCategory(ResKind kind) {
  if (kind == ResKind::image || kind == ResKind::form) return atoms::XObject;
  return ResKindGetAtom(kind) == atoms::null ? BXAtomNull : ResKindGetAtom(kind);
}

ResKind ResKindFromAtom(BXAtom atom, KelObj object) {
  // The first row that matches wins. That matters for atoms::null, which is in two rows: it gives
  // madePattern, not other.
  for (size_t kind = 0; kind < std::size(kinds); ++kind)
    if (kinds[kind].atom == atom) return static_cast<ResKind>(kind);
  switch (atom) {
    case atoms::XObject: return kindOfXObject(object);
    case atoms::TR:
    case atoms::TR2: return ResKind::transferFunction;
    case atoms::HT: return ResKind::halftone;
    case atoms::UCR2: return ResKind::undercolorRemoval;
    case atoms::BG2: return ResKind::blackGeneration;
    default: return ResKind::other;
  }
}

}  // namespace tovk
