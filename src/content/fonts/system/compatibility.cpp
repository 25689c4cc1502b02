/* Which system fonts can be used with which encodings, and which create flags a PDEFont needs for such a
 * pair. */
#include <algorithm>

#include "content/fonts/system/font.h"
#include "platform/fonts/composite_font.h"

using namespace tovk;

namespace {

/* With an Identity encoding, a font with at least this many glyphs is embedded as a subset only. */
constexpr uint32_t manyGlyphs = 4096;

enum Verdict : int32_t { unusable = -1, usable = 0, usableWhenEmbedded = 1 };

Verdict usableIf(bool condition, Verdict verdict = usable) { return condition ? verdict : unusable; }

std::optional<gv::WritingScript> PDCIDOrderingToScript(BXAtom ordering) {
  switch (ordering) {
    case atoms::Japan1: return gv::scriptJapanese;
    case atoms::GB1: return gv::scriptSimplifiedChinese;
    case atoms::Korea1: return gv::scriptKorean;
    case atoms::CNS1: return gv::scriptTraditionalChinese;
    default: return std::nullopt;
  }
}

bool hasScriptOf(const PDSysFontRec& font, const PDSysEncodingRec& encoding) {
  return PDSysEncodingHasCJKCollection(encoding) &&
         font.gvFont->hasScript(*PDCIDOrderingToScript(encoding.collection.ordering));
}

bool hasCollection(const PDSysFontRec& font, const CIDSystemInfo& wanted) {
  const CIDSystemInfo own = collectionOf(font);
  return own.registry == wanted.registry && own.ordering == wanted.ordering;
}

/* Whether the font has one-byte codes in a font dictionary. */
bool canBeSimple(const PDSysFontRec& font) {
  return font.fontKind != PDSysFontKind::composite && font.fontKind != PDSysFontKind::cid;
}

bool lacksCodePage(const PDSysFontRec& font, const PDSysEncodingRec& encoding) {
  return encoding.encodingKind == PDSysEncodingKind::codePage &&
         !PDSysFontHasCodePage(font, encoding.codePage);
}

std::optional<uint32_t> flagsForIdentity(const PDSysFontRec& font, uint32_t flags) {
  /* With the CIDs of a standard collection, a viewer can find the glyphs even if the font is not embedded. */
  const bool hasStandardCIDs = PDSysFontHasStandardCJKCollection(font) &&
                               (font.fontKind == PDSysFontKind::cid || font.fontKind == PDSysFontKind::ocf);
  if (!hasStandardCIDs) flags |= kPDEFontCreateEmbed | kPDEFontCreateToUnicode;
  if (!(flags & kPDEFontCreateEmbed)) return flags;
  if (hasStandardCIDs && font.fontKind == PDSysFontKind::ocf) return std::nullopt;
  return font.gvFont->GetNumGlyphs() >= manyGlyphs ? flags | kPDEFontCreateSubset : flags;
}

bool servesMultiByte(const PDSysFontRec& font, const PDSysEncodingRec& encoding) {
  /* Text of a code page is written as glyph IDs, so the font's collection does not matter. That the font has
   * the code page was checked before. */
  if (encoding.encodingKind == PDSysEncodingKind::codePage) return true;
  if (font.fontKind == PDSysFontKind::trueType) return hasScriptOf(font, encoding);
  return !PDSysFontHasStandardCJKCollection(font) || hasCollection(font, encoding.collection);
}

/* Returns the create flags for a multi-byte encoding other than Identity, or nullopt if the font cannot be
 * used with that encoding. A predefined CMap needs no further flags if the font has that CMap's CIDs, or
 * is TrueType and so gets a CIDToGIDMap. In all other cases text is written as glyph IDs, which needs an
 * embedded subset. */
std::optional<uint32_t> flagsForOtherMultiByte(const PDSysFontRec& font, const PDSysEncodingRec& encoding,
                                               uint32_t flags) {
  if (!servesMultiByte(font, encoding)) return std::nullopt;
  const bool hasCIDs = font.fontKind == PDSysFontKind::cid && hasCollection(font, encoding.collection);
  if (encoding.encodingKind == PDSysEncodingKind::cmapName &&
      (hasCIDs || font.fontKind == PDSysFontKind::trueType))
    return flags;
  return flags | kPDEFontCreateEmbed | kPDEFontCreateSubset | kPDEFontCreateTwoByteCodes |
         kPDEFontCreateToUnicode;
}

Verdict verifyTrueType(const PDSysFontRec& font, const PDSysEncodingRec& encoding) {
  const CIDSystemInfo& collection = encoding.collection;
  if (encoding.differences) return unusable;
  if (collection.registry == BXAtomNull) return usableIf(!encoding.isMultiByte);
  if (collection.registry != atoms::Adobe) return unusable;
  return usableIf(encoding.isIdentity() || hasScriptOf(font, encoding), usableWhenEmbedded);
}

/* A font with CIDs of its own also serves the CMaps of a script that it covers. Its text is then written as
 * glyph IDs, so it must be embedded. */
Verdict verifyCIDKeyed(const PDSysFontRec& font, const PDSysEncodingRec& encoding) {
  if (hasCollection(font, encoding.collection)) return usable;
  return usableIf(!PDSysFontHasStandardCJKCollection(font) && hasScriptOf(font, encoding),
                  usableWhenEmbedded);
}

Verdict verify(const PDSysFontRec& font, const PDSysEncodingRec& encoding);

Verdict verifyComponents(const PDSysFontRec& font, const PDSysEncodingRec& encoding) {
  Verdict all = usable;
  for (const gv::Font::Component& component : font.gvFont->components()) {
    const PDSysFont listed = PDSysFontFromGVFont(component.font.get(), BXAtomNull);
    const Verdict verdict = listed ? verify(*listed, encoding) : unusable;
    if (verdict == unusable) return unusable;
    all = std::max(all, verdict);
  }
  return all;
}

Verdict verify(const PDSysFontRec& font, const PDSysEncodingRec& encoding) {
  if (!font.gvFont || (!encoding.isMultiByte && !canBeSimple(font))) return unusable;
  if (encoding.encodingKind == PDSysEncodingKind::codePage)
    return usableIf(
        font.fontKind != PDSysFontKind::ocf && !lacksCodePage(font, encoding),
        encoding.isMultiByte && font.fontKind == PDSysFontKind::trueType ? usableWhenEmbedded : usable);
  switch (font.fontKind) {
    case PDSysFontKind::type1:
    case PDSysFontKind::multipleMaster: return usableIf(!encoding.isMultiByte || encoding.isIdentity());
    case PDSysFontKind::trueType: return verifyTrueType(font, encoding);
    case PDSysFontKind::cid: return verifyCIDKeyed(font, encoding);
    case PDSysFontKind::ocf:
      return usableIf(PDCIDOrderingToScript(encoding.collection.ordering) == font.gvFont->GetWritingScript());
    case PDSysFontKind::composite: return verifyComponents(font, encoding);
  }
  return unusable;
}

}  // namespace

std::optional<uint32_t> tovk::PDSysFontComputeCreateFlags(const PDSysFontRec& font,
                                                          const PDSysEncodingRec& encoding,
                                                          uint32_t requested) {
  if (!font.gvFont) return std::nullopt;
  if (!encoding.isMultiByte && !canBeSimple(font)) return std::nullopt;
  if (font.fontKind == PDSysFontKind::composite) return requested;
  if (lacksCodePage(font, encoding)) return std::nullopt;
  if (!encoding.isMultiByte) return requested;
  return encoding.isIdentity() ? flagsForIdentity(font, requested)
                               : flagsForOtherMultiByte(font, encoding, requested);
}

int32_t PDSysFontGetCreateFlags(PDSysFont font, PDSysEncoding encoding) {
  return edge([&] {
    const std::optional<uint32_t> flags = PDSysFontComputeCreateFlags(checked(font), checked(encoding), 0);
    return flags ? static_cast<int32_t>(*flags) : -1;
  });
}

int32_t PDSysFontVerifyEncoding(PDSysFont font, PDSysEncoding encoding) {
  return edge([&]() -> int32_t { return verify(checked(font), checked(encoding)); });
}
