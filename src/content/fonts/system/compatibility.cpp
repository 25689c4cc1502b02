/* Which system fonts can be used with which encodings, and what a PDEFont of the two then needs. */
#include <algorithm>

#include "content/fonts/system/font.h"
#include "platform/fonts/composite_font.h"

using namespace tovk;

namespace {

constexpr uint32_t kPDEFontCreateEmbedded = 0x1, kPDEFontWillSubset = 0x2, kPDEFontCreateSubset = 0x20,
                   kPDEFontCreateToUnicode = 0x40;

/* A font with this many glyphs is embedded as a subset only. */
constexpr uint32_t manyGlyphs = 4096;

enum Verdict : int32_t { unusable = -1, usable = 0, usableWhenEmbedded = 1 };

Verdict usableIf(bool condition, Verdict verdict = usable) { return condition ? verdict : unusable; }

std::optional<gv::WritingScript> scriptOfOrdering(BXAtom ordering) {
  switch (ordering) {
    case atoms::Japan1: return gv::scriptJapanese;
    case atoms::GB1: return gv::scriptSimplifiedChinese;
    case atoms::Korea1: return gv::scriptKorean;
    case atoms::CNS1: return gv::scriptTraditionalChinese;
    default: return std::nullopt;
  }
}

bool hasScriptOf(const PDSysFontRec& font, const CIDSystemInfo& collection) {
  return collection.isStandardCJK() && font.gvFont->hasScript(*scriptOfOrdering(collection.ordering));
}

bool hasCollection(const PDSysFontRec& font, const CIDSystemInfo& wanted) {
  const CIDSystemInfo own = collectionOf(font);
  return own.registry == wanted.registry && own.ordering == wanted.ordering;
}

std::optional<uint32_t> flagsForIdentity(const PDSysFontRec& font, uint32_t flags) {
  /* A viewer can find the glyphs of a standard collection without the program. */
  const bool hasStandardCIDs = collectionOf(font).isStandardCJK() &&
                               (font.fontKind == PDSysFontKind::cid || font.fontKind == PDSysFontKind::ocf);
  if (!hasStandardCIDs) flags |= kPDEFontCreateEmbedded | kPDEFontCreateToUnicode;
  if (!(flags & kPDEFontCreateEmbedded)) return flags;
  if (hasStandardCIDs && font.fontKind == PDSysFontKind::ocf) return std::nullopt;
  return font.gvFont->GetNumGlyphs() >= manyGlyphs ? flags | kPDEFontWillSubset : flags;
}

std::optional<uint32_t> flagsForOtherMultiByte(const PDSysFontRec& font, const PDSysEncodingRec& encoding,
                                               uint32_t flags) {
  const auto flagsIf = [&](bool condition) { return condition ? std::optional(flags) : std::nullopt; };
  const CIDSystemInfo& wanted = encoding.collection;
  const bool isTrueType = font.fontKind == PDSysFontKind::trueType;
  if (collectionOf(font).isStandardCJK())
    return flagsIf(isTrueType ? hasScriptOf(font, wanted) : hasCollection(font, wanted));
  if (encoding.encodingKind != PDSysEncodingKind::codePage) {
    /* A TrueType font for several scripts has no collection, but serves the CMaps of each. A CID-keyed font
     * would show other glyphs than the CMap of another collection means. */
    if (isTrueType) return flagsIf(hasScriptOf(font, wanted));
    return flagsIf(font.fontKind != PDSysFontKind::cid || !wanted.isStandardCJK());
  }
  if (!isTrueType) return flags;
  flags |= kPDEFontCreateEmbedded | kPDEFontWillSubset | kPDEFontCreateSubset | kPDEFontCreateToUnicode;
  return flagsIf(PDSysFontHasCodePage(font, encoding.codePage));
}

Verdict verifyTrueType(const PDSysFontRec& font, const PDSysEncodingRec& encoding) {
  const CIDSystemInfo& collection = encoding.collection;
  if (encoding.differences) return unusable;
  if (collection.registry == BXAtomNull) return usable;
  if (collection.registry != atoms::Adobe) return unusable;
  return usableIf(encoding.isIdentity() || hasScriptOf(font, collection), usableWhenEmbedded);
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
  if (!font.gvFont) return unusable;
  if (encoding.encodingKind == PDSysEncodingKind::codePage)
    return usableIf(
        font.fontKind != PDSysFontKind::ocf && PDSysFontHasCodePage(font, encoding.codePage),
        encoding.isMultiByte && font.fontKind == PDSysFontKind::trueType ? usableWhenEmbedded : usable);
  switch (font.fontKind) {
    case PDSysFontKind::type1:
    case PDSysFontKind::multipleMaster: return usableIf(!encoding.isMultiByte || encoding.isIdentity());
    case PDSysFontKind::trueType: return verifyTrueType(font, encoding);
    case PDSysFontKind::cid: return usableIf(hasCollection(font, encoding.collection));
    case PDSysFontKind::ocf:
      return usableIf(scriptOfOrdering(encoding.collection.ordering) == font.gvFont->GetWritingScript());
    case PDSysFontKind::composite: return verifyComponents(font, encoding);
  }
  return unusable;
}

}  // namespace

std::optional<uint32_t> tovk::PDSysFontComputeCreateFlags(const PDSysFontRec& font,
                                                          const PDSysEncodingRec& encoding,
                                                          uint32_t requested) {
  if (!font.gvFont) return std::nullopt;
  const bool isComposite = font.fontKind == PDSysFontKind::composite;
  if (!encoding.isMultiByte)
    return isComposite || font.fontKind == PDSysFontKind::cid ? std::nullopt : std::optional(requested);
  if (isComposite) return requested;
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
