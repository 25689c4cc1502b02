/*
 * Turns the color specifications and the palette of a parsed JPEG 2000 header into
 * reference-counted records, and answers the exported queries on them. JPXColorSpaceListNew sorts
 * pointers to the specifications, converts each one and links the results through `next`.
 * JPXPaletteNewFromImage makes a record whose constructor lays the values out as one byte table.
 * The records copy what they need, so the header can go away once they are made.
 */
#include "content/elements/images/jpx_colors.h"

#include "support/streams/kinds.h"

using namespace tovk;

namespace {

constexpr size_t maxColumns = 24;
constexpr int keptBits = 16; /* the decoder keeps only this many high bits of a palette value */
static_assert(sizeof(JPXCSEnumAttrs) == 36);

JPXCSEnumAttrs enumeratedAttrs(const jpx::ColorSpec& spec) {
  JPXCSEnumAttrs attrs = {.colorSpace = spec.space};
  // Without Lab parameters only the color space number is given; the other fields stay zero.
  if (!spec.lab) return attrs;
  const auto [rangeL, offsetL, rangeA, offsetA, rangeB, offsetB, illuminant] = *spec.lab;
  // The upper 16 bits tell two kinds of value apart: if they equal temperatureMark the value is a
  // color temperature, otherwise it is the code of a standard illuminant.
  attrs.isStandardIlluminant = (illuminant & 0xFFFF0000) != jpx::temperatureMark;
  // Temperatures are passed on as they are, but a code that is not in the list is reported as 0.
  const bool isKnown = !attrs.isStandardIlluminant || std::ranges::count(jpx::illuminants, illuminant) > 0;
  attrs.illuminant = isKnown ? illuminant : 0;
  std::ranges::copy(std::array{rangeL, rangeA, rangeB, offsetB}, attrs.parameters);
  return attrs;
}

PDERef<JPXColorSpaceRec> JPXColorSpaceNewFromSpec(const jpx::ColorSpec& spec) {
  const auto made = PDEObjectCreate<JPXColorSpaceRec>();
  if (spec.method == jpx::ColorMethod::restrictedIcc || spec.method == jpx::ColorMethod::anyIcc)
    made->profile.assign(spec.icc.begin(), spec.icc.end());
  const int number = static_cast<int>(spec.method);
  // The cast relies on both enumerations using the same numbers. A method outside this range
  // leaves the record at kJPXColorSpaceUnknown.
  if (number >= kJPXColorSpaceEnumerated && number <= kJPXColorSpaceVendor)
    made->method = JPXColorSpaceType(number);
  if (made->method == kJPXColorSpaceEnumerated) made->attrs = enumeratedAttrs(spec);
  return made;
}

/* Returns the specifications with the highest precedence first; equal ones stay in the order of the file. */
Vector<const jpx::ColorSpec*> JPXColorSpaceSortByPrecedence(const jpx::Header& header) {
  // The pointers refer into `header`, so the result must not outlive it.
  Vector<const jpx::ColorSpec*> specs;
  for (const jpx::ColorSpec& spec : header.colors) specs.push_back(&spec);
  // Precedences 0, 2, 2 come out as the second, the third and then the first specification.
  std::ranges::stable_sort(specs, std::greater(), &jpx::ColorSpec::precedence);
  return specs;
}

}  // namespace

/* Frees the list iteratively: a file can make it long enough for recursion to overflow the stack. */
JPXColorSpaceRec::~JPXColorSpaceRec() {
  while (next && next->references == 1) next = PDERef<JPXColorSpaceRec>(std::move(next->next));
}

// The table goes entry by entry, and within an entry column by column. Each value takes whole
// bytes, high byte first: with depths 8 and 12 an entry has 1 + 2 = 3 bytes.
JPXPaletteRec::JPXPaletteRec(const jpx::Palette& palette)
    : PDEObjectRec(kind), entries(palette.entries), depths(palette.depths.begin(), palette.depths.end()) {
  for (int32_t entry = 0; entry < entries; ++entry)
    for (size_t column = 0; column < depths.size(); ++column) {
      // Moves the kept bits back to their place: at depth 20 the value 0xABCD is shifted by 4 to
      // 0xABCD0. The limit of 48 keeps 16 bits within the 64 of `value`.
      const uint64_t value = uint64_t{palette.columns[column][entry]}
                             << std::clamp(depths[column] - keptBits, 0, 48);
      // Depth 20 needs 27 / 8 = 3 bytes, so 0xABCD0 is written as 0A BC D0. Bytes from index 8 up
      // are written as 0, since a shift by 64 or more is undefined.
      for (int byte = (depths[column] + 7) / 8; byte-- > 0;)
        table.push_back(byte < 8 ? static_cast<uint8_t>(value >> 8 * byte) : 0);
    }
}

namespace tovk {

PDERef<JPXColorSpaceRec> JPXColorSpaceListNew(const jpx::Header& header) {
  const Vector<const jpx::ColorSpec*> specs = JPXColorSpaceSortByPrecedence(header);
  PDERef<JPXColorSpaceRec> head;
  for (auto spec = specs.rbegin(); spec != specs.rend(); ++spec) {
    const auto node = JPXColorSpaceNewFromSpec(**spec);
    // Each node goes in front of the list so far, hence the reverse loop: for A, B, C in order of
    // precedence the list grows as C, then B C, then A B C.
    node->next = std::exchange(head, node);
  }
  return head;
}

PDERef<JPXPaletteRec> JPXPaletteNewFromImage(const jpx::Header& header) {
  if (!header.palette || header.palette->depths.size() > maxColumns) return nullptr;
  return PDEObjectCreate<JPXPaletteRec>(*header.palette);
}

}  // namespace tovk

JPXColorSpace JPXColorSpaceAcquireNext(JPXColorSpace specification) {
  // Gives null at the end of the list. A client may keep a later node after releasing earlier
  // ones, because the destructor's loop stops at a node that has other references.
  return edge([&] { return PDERef<JPXColorSpaceRec>(checked(specification).next).detach(); });
}

JPXColorSpaceType JPXColorSpaceGetType(JPXColorSpace specification) {
  return edge([&] { return checked(specification).method; });
}

BXBool JPXColorSpaceGetEnumAttrs(JPXColorSpace specification, JPXCSEnumAttrs* attrs) {
  return edge([&] {
    // Other methods leave `attrs` untouched, and only an enumerated one requires it to be
    // non-null.
    if (checked(specification).method != kJPXColorSpaceEnumerated) return false;
    require(attrs);
    *attrs = specification->attrs;
    return true;
  });
}

int32_t JPXColorSpaceGetProfile(JPXColorSpace specification, uint8_t* buffer, int32_t size) {
  return edge([&] {
    const int32_t length = checkedCast<int32_t>(checked(specification).profile.size());
    if (!buffer) return length;
    require(size >= 0);
    // A short buffer gets the beginning of the profile without an error: 128 of 560 bytes, for
    // instance. Call with a null buffer first to learn the full length.
    const int32_t count = std::min(size, length);
    std::copy_n(specification->profile.begin(), count, buffer);
    return count;
  });
}

int32_t JPXPaletteGetNumEntries(JPXPalette palette) {
  return edge([&] { return checked(palette).entries; });
}

int32_t JPXPaletteGetNumComponents(JPXPalette palette) {
  return edge([&] { return static_cast<int32_t>(checked(palette).depths.size()); });
}

int32_t JPXPaletteGetBitDepths(JPXPalette palette, int32_t* depths) {
  return edge([&] {
    const int32_t count = JPXPaletteGetNumComponents(palette);
    require(depths);
    // `depths` must have room for as many numbers as JPXPaletteGetNumComponents returns, as no
    // size is passed.
    std::ranges::copy(palette->depths, depths);
    return count;
  });
}

BXStm JPXPaletteGetTable(JPXPalette palette, int32_t* size) {
  return edge([&] {
    const Vector<uint8_t>& table = checked(palette).table;
    if (size) *size = checkedCast<int32_t>(table.size());
    return BXIOStmToStm(BXVectorReadStmNew(table));
  });
}
