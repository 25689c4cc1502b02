/* New fonts from system fonts. Their dictionaries are made in the scratch document. */
#include "content/fonts/new_dictionary.h"
#include "content/fonts/pending_work.h"
#include "content/fonts/system/match_info.h"
#include "interactive/entries.h"
#include "support/text/text.h"

namespace tovk {
namespace {

/* The arguments of PDEFontCreateFromSysFontAndEncoding. */
struct FontRequest {
  // The request only borrows the system font and the encoding. Both must outlive it, which holds
  // because a request lives no longer than one call of createFont.
  PDSysFontRec& sysFont;
  PDSysEncodingRec& encoding;
  BXAtom name;
  // These have passed through completedFlags. So a test of kPDEFontCreateEmbed alone also covers
  // requests for a subset or for two-byte codes.
  uint32_t flags;
};

/* Returns the client's flags, plus the flags they imply and those that this combination of font and
 * encoding needs. */
uint32_t completedFlags(const PDSysFontRec& sysFont, const PDSysEncodingRec& encoding, uint32_t flags) {
  // The order of these two lines matters, because each flag implies the next. A client that passes
  // only kPDEFontCreateTwoByteCodes gets the subset flag here and, because of that, the embed flag
  // below.
  if (flags & kPDEFontCreateTwoByteCodes) flags |= kPDEFontCreateSubset;
  if (flags & (kPDEFontCreateSubset | kPDEFontCreateOpenType)) flags |= kPDEFontCreateEmbed;
  // This comes after the implied flags are added, so that a subset combined with
  // kPDEFontCreateNoEmbedding is refused too, not only an explicit request to embed.
  require(!(flags & kPDEFontCreateEmbed && flags & kPDEFontCreateNoEmbedding));
  require(!(flags & kPDEFontCreateGlyphIDs) || encoding.isIdentity());
  const std::optional<uint32_t> needed = PDSysFontComputeCreateFlags(sysFont, encoding, flags);
  require(needed.has_value());
  return *needed;
}

// Translates the client's request into the createFlags of the new font. These mix two kinds of
// bits: options copied from the request, and kPDEFontNeeds flags, which mark work still to be
// done. Widths start out as pending for each font; doFirstWork drops them again where none are to
// be written.
uint32_t createFlagsOf(const FontRequest& request) {
  uint32_t flags = fontHasGivenEncoding | kPDEFontNeedsWidths |
                   (request.flags & (kPDEFontCreateAllWidths | kPDEFontCreateDeferWidths));
  if (request.flags & kPDEFontCreateToUnicode) flags |= kPDEFontNeedsToUnicode;
  // The subset, two-byte and OpenType options describe an embedded program, so a font without one
  // gets none of them.
  if (!(request.flags & kPDEFontCreateEmbed)) return flags;
  flags |= kPDEFontNeedsEmbedding |
           (request.flags & (kPDEFontCreateEmbed | kPDEFontCreateSubset | kPDEFontCreateTwoByteCodes));
  // The comparison relies on the order of the font type constants. For a program of a lower type
  // the OpenType request is dropped without an error.
  const bool isOpenType = request.sysFont.gvFont->GetFontType() >= gv::typeOpenType;
  return isOpenType ? flags | (request.flags & kPDEFontCreateOpenType) : flags;
}

// Chooses the Subtype of the new dictionary. The width of the codes is tested before the kind of
// font, so a TrueType system font with a multi-byte encoding becomes a Type0 font. With one-byte
// codes, a CID or composite system font has no matching subtype and raises badParameter.
BXAtom subtypeOf(const FontRequest& request) {
  const PDSysFontKind kind = request.sysFont.fontKind;
  if (request.encoding.isMultiByte || request.flags & kPDEFontCreateTwoByteCodes)
    return kind == PDSysFontKind::composite ? atoms::DUZFont : atoms::Type0;
  switch (kind) {
    case PDSysFontKind::type1: return atoms::Type1;
    case PDSysFontKind::trueType: return atoms::TrueType;
    case PDSysFontKind::multipleMaster: return atoms::MMType1;
    default: BXRaise(err::badParameter);
  }
}

/* Returns the CIDSystemInfo for the new CIDFont. Normally that is the encoding's. If the codes select
 * glyphs directly, it is the font program's own for a CID-keyed program, and has the Identity ordering for
 * any other program. */
CIDSystemInfo collectionOfCodes(const FontRequest& request) {
  CIDSystemInfo collection = PDSysEncodingGetCIDSystemInfo(request.encoding);
  if (request.encoding.isIdentity() || request.flags & kPDEFontCreateTwoByteCodes)
    collection =
        request.sysFont.fontKind == PDSysFontKind::cid ? collectionOf(request.sysFont) : CIDSystemInfo();
  // This also catches an encoding that names no collection of its own. putCIDSystemInfo raises an
  // error for a null ordering, so one must be filled in here.
  return collection.ordering == BXAtomNull ? standardCollection("Identity", 0) : collection;
}

// Leaves exactly one of the two bits set, whatever was there before, and keeps all other flags. A
// missing Flags entry counts as 0.
void setSymbolic(KelObj descriptor, bool isSymbolic) {
  const uint32_t others = static_cast<uint32_t>(asInteger(entryOf(descriptor, atoms::Flags)).value_or(0)) &
                          ~(gv::symbolic | gv::nonsymbolic);
  putInteger(descriptor, atoms::Flags,
             static_cast<int32_t>(others | (isSymbolic ? gv::symbolic : gv::nonsymbolic)));
}

// Adds the CIDFont of a Type0 font. The descriptor belongs to this descendant; the Type0
// dictionary itself gets none.
void putDescendant(KelObj dict, const FontRequest& request, KelObj descriptor) {
  if (request.flags & kPDEFontCreateEmbed) setSymbolic(descriptor, true);
  const bool isTrueType = request.sysFont.fontKind == PDSysFontKind::trueType;
  const KelObj cidFont = newFontDict(isTrueType ? atoms::CIDFontType2 : atoms::CIDFontType0, request.name);
  putCIDSystemInfo(cidFont, collectionOfCodes(request));
  KelDictPut(cidFont, atoms::FontDescriptor, descriptor);
  append(ensureArray(dict, atoms::DescendantFonts, true), cidFont);
}

/* Whether this is a standard 14 font that is not embedded, and so needs neither descriptor nor widths. */
bool isStandard(const FontRequest& request) {
  // Both names have to be standard ones. A standard system font that the client gives some other
  // name therefore still gets a descriptor and widths, since a viewer could not know its metrics
  // from that name.
  return PDEFontIsStd14Name(request.sysFont.name) && PDEFontIsStd14Name(request.name) &&
         subtypeOf(request) == atoms::Type1 && !(request.flags & kPDEFontCreateEmbed);
}

/* Some viewers ignore the Encoding entry of a symbolic TrueType font, and others do not. So a font gets
 * either that flag or an entry. */
KelObj encodingOfTrueType(const FontRequest& request, KelObj entry) {
  // A null result means that the font gets no Encoding entry, and makeDictionary then marks its
  // descriptor as symbolic. A result of WinAnsiEncoding leads to the nonsymbolic flag instead.
  if (request.sysFont.gvFont->hasSymbolCodesOnly()) return kelNullObj;
  return needsWinAnsi(request.sysFont, request.encoding) ? nameObj(atoms::WinAnsiEncoding) : entry;
}

// Builds the dictionary in stages and stops as soon as the subtype needs nothing more. The
// Encoding entry must be settled before the descriptor is finished, because the symbolic flag of a
// TrueType font depends on it.
KelObj makeDictionary(const FontRequest& request) {
  const BXAtom subtype = subtypeOf(request);
  const KelObj dict = newFontDict(subtype, request.name);
  // A composite font has only the basic entries. Its encodings and descriptors are in the
  // component fonts that makeComponents creates.
  if (subtype == atoms::DUZFont) return dict;
  const KelDoc doc = KelObjGetDoc(dict);
  KelObj encoding = encodingEntryOf(request.encoding, request.flags, doc);
  if (subtype == atoms::TrueType) encoding = encodingOfTrueType(request, encoding);
  KelDictPut(dict, atoms::Encoding, encoding);
  if (isStandard(request)) return dict;
  const KelObj descriptor = PDSysFontMakeFontDescriptor(request.sysFont, doc, request.name);
  if (subtype == atoms::TrueType) setSymbolic(descriptor, isNull(encoding));
  if (subtype == atoms::Type0)
    putDescendant(dict, request, descriptor);
  else
    KelDictPut(dict, atoms::FontDescriptor, descriptor);
  return dict;
}

// Creates one font for each face of a composite system font. It goes through the public functions
// again, so each component has its flags completed for its own system font.
Vector<FontRef> makeComponents(const FontRequest& request) {
  Vector<FontRef> components;
  for (const gv::FontRef& face : PDSysFontGetKRTComponentSlots(request.sysFont)) {
    const auto sysFont = SysFontRef::adopt(PDSysFontCreateFromGVFont(face.get(), BXAtomNull));
    // An identity encoding is handed on, so that the codes keep selecting glyphs directly.
    // Otherwise each component gets the default encoding for its own face, and its widths are
    // deferred; without that flag PDEFontCreateFromSysFontEx would write the widths of all glyphs
    // of each multi-byte component.
    components.push_back(FontRef::adopt(
        request.encoding.isIdentity()
            ? PDEFontCreateFromSysFontAndEncoding(sysFont.get(), &request.encoding, BXAtomNull, request.flags)
            : PDEFontCreateFromSysFont(sysFont.get(), request.flags | kPDEFontCreateDeferWidths)));
  }
  require(!components.empty());
  return components;
}

/* Writes those parts of a new simple font (program, widths, ToUnicode CMap) that need not wait for the
 * text shown in it. A subset and deferred widths have to wait. */
void doFirstWork(PDEFontRec& font) {
  if (!(font.createFlags & kPDEFontCreateSubset)) PDEFontEmbedNow(&font, font.doc());
  // Must precede the next step: with this flag cleared, PDEFontCreateWidthsNow returns without
  // writing anything. That is how a standard font stays without a Widths array.
  if (!font.source->suppliesWidths) font.createFlags &= ~kPDEFontNeedsWidths;
  if (!(font.createFlags & kPDEFontCreateDeferWidths)) PDEFontCreateWidthsNow(&font, font.doc());
  PDEFontCreateToUnicodeNow(&font, font.doc());
}

/* Adds the descriptor entries by which a viewer chooses a substitute font. */
void describeFamily(PDEFontRec& font) {
  constexpr int32_t lightest = 100, heaviest = 900;
  const KelObj descriptor = PDEFontGetFontDescriptor(font);
  // A standard font that is not embedded has no descriptor, so there is nothing to add to.
  if (isNull(descriptor)) return;
  FontMatchInfo info = {.size = sizeof info};
  PDEFontGetMatchInfo(&font, &info, true);
  if (info.family != BXAtomNull) {
    const TextHolder family(BXTextFromUnicode(atomText(info.family).data(), kBXTextUTF8));
    int32_t length = 0;
    const Owned<char> bytes(BXTextGetPDTextCopy(family.get(), &length));
    putString(descriptor, atoms::FontFamily, clientBytes(bytes.get(), length));
  }
  if (info.stretch != BXAtomNull) putName(descriptor, atoms::FontStretch, info.stretch);
  // A weight outside 100 to 900, such as 0, is left out rather than moved into the range.
  if (info.weight >= lightest && info.weight <= heaviest)
    putInteger(descriptor, atoms::FontWeight, info.weight);
}

// Puts the font together. The source and its instances come first, so that an unusable system font
// raises an error before any dictionary is made. The encoding and the source must be attached
// before doFirstWork, which reads them.
FontRef createFont(const FontRequest& request) {
  const uint32_t flags = createFlagsOf(request);
  const bool vertical = request.encoding.isVertical || request.sysFont.isVertical;
  auto source = std::make_unique<PDEFontSource>(request.sysFont);
  // The cast assigns only the PDEFontInstances part of the source and leaves its other members as
  // they are.
  static_cast<PDEFontInstances&>(*source) =
      PDEFontSetupInstances(request.sysFont, request.encoding, flags, vertical);
  require(static_cast<bool>(source->instance));
  source->madeTheFont = true;
  // False only for a standard font that is not embedded and whose widths are not deferred.
  // doFirstWork then cancels the pending widths.
  source->suppliesWidths = !isStandard(request) || flags & kPDEFontCreateDeferWidths;
  if (subtypeOf(request) == atoms::DUZFont) source->components = makeComponents(request);

  const FontRef font = PDEFontCreateFromKelDict(makeDictionary(request), flags);
  font->sysEncoding = SysEncodingRef(&request.encoding);
  font->source = std::move(source);
  font->wMode = vertical;
  // Other fonts leave this work for later. For a multi-byte font, PDEFontCreateFromSysFontEx may
  // still write the widths at once.
  if (!font->isMultiByte() && !font->isComposite()) doFirstWork(*font);
  describeFamily(*font);
  // Copied last, so that work which doFirstWork has cancelled, such as the widths of a standard
  // font, is not pending in the saved flags either.
  font->savedCreateFlags = font->createFlags;
  return font;
}

// Returns the system font itself unless it is a multiple master font; a design vector for any
// other kind is ignored. The vector must have a value for each design axis. Without a vector, the
// variant is requested with no coordinates.
SysFontRef variantOf(PDSysFontRec& sysFont, BXAtom name, const BXFixed* designVector) {
  if (sysFont.fontKind != PDSysFontKind::multipleMaster) return SysFontRef(&sysFont);
  Vector<float> coordinates;
  for (uint32_t axis = 0; designVector && axis < sysFont.gvFont->GetNumDesignAxes(); ++axis)
    coordinates.push_back(static_cast<float>(BXFixedToDouble(designVector[axis])));
  return PDSysFontCreateVariant(sysFont, name, coordinates);
}

// Chooses an encoding that suits the system font. A request for glyph IDs goes first, because
// completedFlags accepts that flag only with an identity encoding.
PDSysEncoding createDefaultEncoding(const PDEFontAttrs& attrs, uint32_t flags) {
  if (flags & kPDEFontCreateGlyphIDs)
    return PDSysEncodingCreateFromCMapName(attrs.wMode ? atoms::Identity_V : atoms::Identity_H);
  if (attrs.type == atoms::Type0 || attrs.type == atoms::DUZFont)
    return PDSysEncodingCreateFromCMapName(attrs.encoding);
  return PDSysEncodingCreateFromBaseName(attrs.flags & gv::nonsymbolic ? atoms::WinAnsiEncoding : BXAtomNull,
                                         nullptr);
}

// A code page takes precedence over a CMap name. Both 0 and BXAtomNull count as no name, so a
// client may leave the field zero.
PDSysEncoding createEncoding(const PDEFontSysFontParams& params) {
  if (params.codePage != 0) return PDSysEncodingCreateFromCodePage(params.codePage, 0);
  if (params.cmapName != 0 && params.cmapName != BXAtomNull)
    return PDSysEncodingCreateFromCMapName(params.cmapName);
  return PDSysEncodingCreateFromBaseName(BXAtomNull, nullptr);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

PDEFont PDEFontCreateFromSysFontAndEncoding(PDSysFont sysFont, PDSysEncoding encoding, BXAtom name,
                                            uint32_t flags) {
  return edge([&] {
    checked(sysFont);
    checked(encoding);
    if (name == BXAtomNull) name = sysFont->name;
    require(name != BXAtomNull && !atomText(name).empty());
    // This reference keeps the encoding alive until createFont returns, since the request only
    // borrows it.
    const SysEncodingRef named =
        encoding->differences ? withAllNames(*sysFont, *encoding) : SysEncodingRef(encoding);
    return createFont({*sysFont, *named, name, completedFlags(*sysFont, *named, flags)}).detach();
  });
}

PDEFont PDEFontCreateFromSysFontEx(PDSysFont sysFont, uint32_t flags, BXAtom name,
                                   const BXFixed* designVector) {
  return edge([&] {
    // The encoding is chosen from the font that the client passed, not from the variant made
    // below.
    const auto encoding =
        SysEncodingRef::adopt(createDefaultEncoding(PDSysFontComputeSummary(checked(sysFont)), flags));
    const SysFontRef variant = variantOf(*sysFont, name, designVector);
    auto font =
        FontRef::adopt(PDEFontCreateFromSysFontAndEncoding(variant.get(), encoding.get(), name, flags));
    // createFont writes no widths for a multi-byte font, so they are written here, for all glyphs,
    // because no text has been shown in the font yet.
    if (font->isMultiByte() && !(flags & kPDEFontCreateDeferWidths))
      PDEFontCreateCIDWidths(*font, font->kelObj(), WidthsOf::allGlyphs);
    return font.detach();
  });
}

PDEFont PDEFontCreateFromSysFont(PDSysFont sysFont, uint32_t flags) {
  return PDEFontCreateFromSysFontEx(sysFont, flags, BXAtomNull, nullptr);
}

PDEFont PDEFontCreateFromSysFontWithParams(PDSysFont sysFont, const PDEFontSysFontParams* given) {
  return edge([&] {
    const PDEFontSysFontParams& params = required(given);
    const auto encoding = SysEncodingRef::adopt(createEncoding(params));
    // A null name needs no special case: the called function replaces it with the system font's
    // own name.
    return PDEFontCreateFromSysFontAndEncoding(sysFont, encoding.get(), params.name, params.flags);
  });
}

PDEFont PDEFontCreateFromGVFont(void* gvFont, uint32_t flags, BXAtom name, const BXFixed* designVector) {
  return edge([&] {
    const auto sysFont = SysFontRef::adopt(PDSysFontCreateFromGVFont(gvFont, BXAtomNull));
    return PDEFontCreateFromSysFontEx(sysFont.get(), flags, name, designVector);
  });
}
