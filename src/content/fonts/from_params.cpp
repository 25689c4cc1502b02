/* Creates fonts from a client's description. Their dictionaries are complete at once: nothing is left to
 * be written when the font is used. */
#include <algorithm>

#include "content/fonts/font.h"
#include "content/fonts/new_dictionary.h"
#include "content/kel_copy.h"
#include "objects/accessors.h"

namespace tovk {
namespace {

using Params = PDEFontCreateParams;

constexpr int32_t toTheEndOfStream = -1;

// Zero counts as not given, because a client that clears the structure, as PDEFontCreate does for
// the fields it does not set, leaves 0 in the names.
bool isGiven(BXAtom name) { return name != 0 && name != BXAtomNull; }
bool isType0(const Params& params) { return params.attrs->type == atoms::Type0; }

/* Creates a stream with the dictionary `attributes`, and encodes the data with that dictionary's Filter. */
KelObj streamOf(BXStm data, int32_t length, KelObj attributes) {
  return KelNewStream(KelObjGetDoc(attributes), true, data, -1, true, attributes, kelNullObj, length);
}

KelObj newDirectDict() { return KelNewDict(PDEGetScratchKelDoc(), false, 0); }

KelObj makeDescendant(const Params& params) {
  const PDEFontAttrs& attrs = *params.attrs;
  // The CMap name in `attrs` is required even if `encodingName` is given and will be used in its
  // place.
  require(isGiven(attrs.encoding) && isGiven(attrs.cidFontType));
  const KelObj cidFont = newFontDict(attrs.cidFontType, attrs.name);
  const KelDoc doc = KelObjGetDoc(cidFont);
  if (params.hasDW) putInteger(cidFont, atoms::DW, params.dw);
  // The client's array may belong to another document, so it is copied with all its contents into
  // that of the CIDFont.
  if (isArray(params.w)) KelDictPut(cidFont, atoms::W, PDEKelCopyRecursive(doc, params.w, false));
  if (params.hasDW2) KelDictPutIntArray(doc, cidFont, atoms::DW2, params.dw2, 2);
  if (isArray(params.w2)) KelDictPut(cidFont, atoms::W2, PDEKelCopyRecursive(doc, params.w2, false));
  putCIDSystemInfo(cidFont, {attrs.registry, attrs.ordering, attrs.supplement});
  if (params.cidToGidMapStm)
    KelDictPut(cidFont, atoms::CIDToGIDMap,
               streamOf(params.cidToGidMapStm, toTheEndOfStream, newDirectDict()));
  return cidFont;
}

// `widths` starts at firstChar, not at code 0. With firstChar 32 and lastChar 126, widths[0] is
// the width of code 32 and 95 values are read. The range check limits the reading to 256 values.
void putWidths(KelObj dict, const Params& params) {
  require(params.firstChar >= 0 && params.firstChar <= params.lastChar && params.lastChar <= UINT8_MAX);
  putInteger(dict, atoms::FirstChar, params.firstChar);
  putInteger(dict, atoms::LastChar, params.lastChar);
  const KelObj array = ensureArray(dict, atoms::Widths, true);
  for (int32_t i = 0; i <= params.lastChar - params.firstChar; ++i)
    KelArrayPutInt(KelObjGetDoc(dict), array, i, params.widths[i]);
}

/* Returns the box as integers. Clients pass it as 16.16 numbers or as plain integers; it is taken to hold
 * plain integers if all four values, read as 16.16 numbers, lie within ±0.5. */
std::array<int32_t, 4> fontBBoxOf(const BXFixedRect& box) {
  constexpr int32_t half = 0x8000;
  std::array sides = {box.left, box.bottom, box.right, box.top};
  // One side outside the range is enough to convert all four. A side of 1000 in 16.16 form is
  // 65536000, far above 32768, and becomes 1000 again; a plain 1000 stays as it is. Adding half
  // rounds to the nearest integer, and the 64-bit sum cannot overflow for sides near the limits of
  // int32_t.
  if (std::any_of(sides.begin(), sides.end(), [](int32_t side) { return side < -half || side > half; }))
    for (int32_t& side : sides) side = static_cast<int32_t>((int64_t{side} + half) >> 16);
  return sides;
}

void putMetrics(KelObj descriptor, const PDEFontAttrs& attrs) {
  using Metric = std::pair<BXAtom, int32_t>;
  // The temporary array that fontBBoxOf returns lives until the end of this call, so its data()
  // must not be kept for later.
  KelDictPutIntArray(KelObjGetDoc(descriptor), descriptor, atoms::FontBBox, fontBBoxOf(attrs.fontBBox).data(),
                     4);
  const Metric always[] = {{atoms::Flags, static_cast<int32_t>(attrs.flags)},
                           {atoms::CapHeight, attrs.capHeight},
                           {atoms::Ascent, attrs.ascent},
                           {atoms::Descent, attrs.descent},
                           {atoms::StemV, attrs.stemV},
                           {atoms::ItalicAngle, attrs.italicAngle}};
  // The PDF standard gives these entries a default of 0, so leaving them out says the same. The
  // entries above have no such default and are written even when 0.
  const Metric unlessZero[] = {{atoms::StemH, attrs.stemH},
                               {atoms::XHeight, attrs.xHeight},
                               {atoms::Leading, attrs.leading},
                               {atoms::AvgWidth, attrs.avgWidth},
                               {atoms::MaxWidth, attrs.maxWidth}};
  for (const auto& [key, value] : always) putInteger(descriptor, key, value);
  for (const auto& [key, value] : unlessZero) KelDictPutIntIfNonZero(descriptor, key, value);
}

void putCIDFontEntries(KelObj descriptor, const Params& params) {
  constexpr size_t panoseLength = 12;
  if (params.panose) {
    const KelObj style = newDirectDict();
    // The client passes a bare pointer, so exactly 12 bytes are read from it, and zero bytes among
    // them do not end the string.
    putString(style, atoms::Panose, {reinterpret_cast<const char*>(params.panose), panoseLength});
    KelDictPut(descriptor, atoms::Style, style);
  }
  if (isGiven(params.attrs->lang)) putName(descriptor, atoms::Lang, params.attrs->lang);
  KelDictPut(descriptor, atoms::FD, PDEResourceValueForDoc(KelObjGetDoc(descriptor), params.fd));
  if (params.cidSetStm)
    KelDictPut(descriptor, atoms::CIDSet, streamOf(params.cidSetStm, toTheEndOfStream, newDirectDict()));
}

// A Type 1 kind in either field decides first, so a font of type TrueType with the file type Type1
// yields false. If neither field settles it, only a Type 0 font is accepted, and its CIDFont type
// decides.
bool hasTrueTypeProgram(const Params& params) {
  for (BXAtom type : {params.attrs->type, params.fontFileType})
    if (type == atoms::Type1 || type == atoms::MMType1) return false;
  if (params.attrs->type == atoms::TrueType || params.fontFileType == atoms::TrueType) return true;
  require(isType0(params));
  return params.attrs->cidFontType == atoms::CIDFontType2;
}

// Chooses the key by the kind of program: FontFile2 for TrueType, FontFile for a Type 1 program in
// three portions, recognized by a nonzero length2, and otherwise FontFile3, whose Subtype names
// the format.
void putProgram(KelObj descriptor, const Params& params) {
  require(params.length1 >= 0 && params.length2 >= 0 && params.length3 >= 0);
  const KelObj attributes = newDirectDict();
  putInteger(attributes, atoms::Length1, params.length1);
  BXAtom key = atoms::FontFile3;
  int64_t length = params.length1;
  if (hasTrueTypeProgram(params)) {
    key = atoms::FontFile2;
  } else if (params.length2 != 0) {
    key = atoms::FontFile;
    // Only here do the three lengths add up: 1000, 20000 and 500 make the stream 21500 bytes long.
    // The sum is 64-bit so that checkedCast can detect a total beyond int32_t.
    length += int64_t{params.length2} + params.length3;
    putInteger(attributes, atoms::Length2, params.length2);
    putInteger(attributes, atoms::Length3, params.length3);
  } else if (params.paramFlags & kPDEFontParamsOpenType) {
    putName(attributes, atoms::Subtype, atoms::OpenType);
  } else {
    putName(attributes, atoms::Subtype, isType0(params) ? atoms::CIDFontType0C : atoms::Type1C);
  }
  KelDictPut(descriptor, key, streamOf(params.fontStm, checkedCast<int32_t>(length), attributes));
}

KelObj makeDescriptor(const Params& params) {
  const uint32_t characterSet = params.attrs->flags & (gv::symbolic | gv::nonsymbolic);
  // Exactly one of the two flags must be set; both or neither is an error.
  require(characterSet == gv::symbolic || characterSet == gv::nonsymbolic);
  // The descriptor is an indirect object, as the PDF standard requires, unlike the dictionaries
  // from newDirectDict.
  const KelObj descriptor = KelNewDict(PDEGetScratchKelDoc(), true, 0);
  putName(descriptor, atoms::Type, atoms::FontDescriptor);
  putName(descriptor, atoms::FontName, params.attrs->name);
  putMetrics(descriptor, *params.attrs);
  if (isType0(params)) putCIDFontEntries(descriptor, params);
  if (params.fontStm) putProgram(descriptor, params);
  return descriptor;
}

// A simple font takes `encodingName` as the base, possibly none, and `encoding` as the glyph
// names. A Type 0 font takes a CMap name, from `attrs` if `encodingName` is not given.
PDSysEncoding createEncoding(const Params& params) {
  const BXAtom name = isGiven(params.encodingName) ? params.encodingName : BXAtomNull;
  if (!isType0(params)) return PDSysEncodingCreateFromBaseName(name, params.encoding);
  return PDSysEncodingCreateFromCMapName(name == BXAtomNull ? params.attrs->encoding : name);
}

FontRef createFont(const Params& params) {
  const PDEFontAttrs& attrs = required(params.attrs);
  require(isGiven(attrs.name) && isGiven(attrs.type));
  const KelObj dict = newFontDict(attrs.type, attrs.name);
  // The descriptor belongs to the CIDFont of a Type 0 font, but to the font dictionary itself in a
  // simple font.
  const KelObj described = isType0(params) ? makeDescendant(params) : dict;
  if (isType0(params)) append(ensureArray(dict, atoms::DescendantFonts), described);
  // Without the flag, a font with a standard 14 name gets neither Widths nor a descriptor, and
  // `fontStm` is not used either, since putProgram is reached only through makeDescriptor. An
  // alias does not count as a standard name here.
  if (!PDEFontIsStd14Name(attrs.name) || params.paramFlags & kPDEFontParamsDescribeStandardFont) {
    if (params.widths && !(params.paramFlags & kPDEFontParamsOmitWidths)) putWidths(dict, params);
    KelDictPut(described, atoms::FontDescriptor, makeDescriptor(params));
  }
  const auto encoding = SysEncodingRef::adopt(createEncoding(params));
  KelDictPut(dict, atoms::Encoding, PDSysEncodingMakeKelObj(*encoding, KelObjGetDoc(dict)));
  if (params.toUnicodeStm) {
    const KelObj attributes = PDEKelStreamAttrsWithFlate(KelObjGetDoc(dict));
    KelDictPut(dict, atoms::ToUnicode, streamOf(params.toUnicodeStm, params.toUnicodeLength, attributes));
  }
  // These flags lack fontFromDictionary, which PDEFontSetSysFont demands, so a font made here does
  // not accept a system font through it.
  const FontRef font = PDEFontCreateFromKelDict(dict, fontHasGivenEncoding);
  requireComplete(*font);
  font->sysEncoding = encoding;
  return font;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

PDEFont PDEFontCreateWithParams(const PDEFontCreateParams* params) {
  // detach hands the reference over to the caller.
  return edge([&] { return createFont(required(params)).detach(); });
}

PDEFont PDEFontCreate(const PDEFontAttrs* attrs, uint32_t flags, int32_t firstChar, int32_t lastChar,
                      const int16_t* widths, const char* const* encoding, BXAtom encodingName, BXStm fontStm,
                      int32_t length1, int32_t length2, int32_t length3) {
  // Fields not named here are zero, so the font gets no ToUnicode, CIDSet or CIDToGIDMap stream.
  // The flag is set when there is a font program, because a standard 14 name would otherwise leave
  // the program out.
  const PDEFontCreateParams params = {
      .attrs = attrs,
      .flags = flags,
      .firstChar = firstChar,
      .lastChar = lastChar,
      .widths = widths,
      .encoding = encoding,
      .encodingName = encodingName,
      .fontStm = fontStm,
      .length1 = length1,
      .length2 = length2,
      .length3 = length3,
      .paramFlags = fontStm ? uint32_t{kPDEFontParamsDescribeStandardFont} : 0};
  return PDEFontCreateWithParams(&params);
}
