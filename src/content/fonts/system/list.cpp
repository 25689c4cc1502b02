#include "content/fonts/system/list.h"

#include <algorithm>

#include "content/state.h"
#include "fonts/font_sets.h"
#include "fonts/matching/font_names.h"
#include "fonts/matching/installed_fonts.h"
#include "support/strings.h"

using namespace tovk;

namespace {

constexpr PDSysFontKind kindsInSearchOrder[] = {PDSysFontKind::type1,    PDSysFontKind::multipleMaster,
                                                PDSysFontKind::trueType, PDSysFontKind::cid,
                                                PDSysFontKind::ocf,      PDSysFontKind::composite};

PDSysFontList& sysFontList() { return *contentState().sysFonts; }

bool isAnyOf(std::string_view word, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view other) { return equalsIgnoringCase(word, other); });
}

bool isBoldOrItalic(std::string_view style) { return isAnyOf(style, {"Bold", "Italic", "BoldItalic"}); }

bool isCJK(const gv::Font& font) { return font.GetWritingScript() != gv::scriptOther; }

/* The names by which a font is found besides its PostScript name. Each may be BXAtomNull. */
struct OtherNames {
  BXAtom styled = BXAtomNull, full = BXAtomNull, codePageFull = BXAtomNull;
};

OtherNames otherNamesOf(const gv::Font& font) {
  /* If the font's name differs from the name in its font file (`faceName`), the font is a substitute for a
   * standard 14 font. It gets no other names, since those should find the font listed under `faceName`. */
  if (font.GetFontName() != font.faceName()) return {};
  const String family = PDFontNameStripSpaces(font.GetFamilyName());
  const String style = PDFontNameStripSpaces(font.GetStyleName());
  const bool repeatsWeight = equalsIgnoringCase(style, "Bold") && family.size() > style.size() &&
                             equalsIgnoringCase(family.substr(family.size() - style.size()), style);
  OtherNames names;
  if (!style.empty() && !repeatsWeight) names.styled = PDSysFontMakeStyledName(family, style);
  if (family.empty() || !isBoldOrItalic(style)) {
    names.full = PDSysFontMakeStyledName(font.GetFullName());
    names.codePageFull = PDSysFontMakeStyledName(PDSysFontGetCodePageFullName(font));
  }
  return names;
}

/* Makes `font` findable by `key`, unless another font has that key already. */
void PDSysFontListAdd(PDSysFontList& list, const PDSysFontKey& key, PDSysFontRec& font) {
  if (key.name != BXAtomNull) list.names.try_emplace(key, &font);
}

/* Creates a system font and lists it under all its names. Returns false, listing nothing, if a font of the
 * same kind and writing mode has that PostScript name already. */
bool PDSysFontCreateAndList(PDSysFontList& list, const gv::FontRef& gvFont, BXAtom name, bool isVertical) {
  const SysFontRef font = PDSysFontNew(name, gvFont, isVertical);
  const OtherNames others = otherNamesOf(*gvFont);
  if (!list.registered.insert({name, isVertical, font->fontKind}).second) return false;
  (isVertical ? list.verticalFonts : list.horizontalFonts).push_back(font);
  font->isListed = true;
  if (others.styled != BXAtomNull && font->fontKind == PDSysFontKind::trueType) font->name = others.styled;
  for (BXAtom key : {name, others.styled, others.full, others.codePageFull})
    PDSysFontListAdd(list, {key, isVertical, font->fontKind}, *font);
  return true;
}

void listFont(PDSysFontList& list, const gv::FontRef& font) {
  if (sysFontKindOf(*font) == PDSysFontKind::ocf && !(font->HasOutlines() && isCJK(*font))) return;
  const BXAtom name = PDSysFontMakeStyledName(font->GetFontName());
  if (name != BXAtomNull && PDSysFontCreateAndList(list, font, name, false) && isCJK(*font))
    PDSysFontCreateAndList(list, font, name, true);
}

PDSysFontRec* findName(const PDSysFontList& list, BXAtom name, bool isVertical,
                       std::optional<PDSysFontKind> kind) {
  for (PDSysFontKind candidate : kindsInSearchOrder) {
    if (candidate != kind.value_or(candidate)) continue;
    if (const auto found = list.names.find({name, isVertical, candidate}); found != list.names.end())
      return found->second;
  }
  return nullptr;
}

/* Lists all aliases of a standard 14 font as names of one installed font. That is the font named by the
 * first alias or, failing that, the font with the standard name. The aliases are listed under the kind
 * Type 1, whatever the installed font's format. */
void PDSysFontListAliases(PDSysFontList& list, const StandardFont& standard) {
  const std::span<const std::string_view> group = aliasesOf(standard);
  PDSysFontRec* font = findName(list, atomFromText(group.front()), false, {});
  if (!font) font = findName(list, atomFromText(standard.name), false, {});
  if (!font) return;
  for (std::string_view alias : group)
    if (const BXAtom name = atomFromText(alias); name != font->registeredName)
      PDSysFontListAdd(list, {name, false, PDSysFontKind::type1}, *font);
}

/* Empties the list. Fonts that PDEFonts or clients still reference stay alive. */
void PDSysFontListDispose(PDSysFontList& list) {
  list.names.clear();
  list.registered.clear();
  for (Vector<SysFontRef>* fonts : {&list.horizontalFonts, &list.verticalFonts}) {
    for (const SysFontRef& font : *fonts) font->isListed = false;
    fonts->clear();
  }
  list.isBuilt = false;
}

void PDSysFontListBuild(PDSysFontList& list, gv::FontSet& installed) {
  for (const gv::FontSet::Family& family : installed.families())
    for (const gv::FontRef& font : family.fonts) unlessDamaged([&] { listFont(list, font); });
  for (const StandardFont& standard : standardFonts()) PDSysFontListAliases(list, standard);
}

PDSysFontList& PDSysFontListEnsure() {
  PDSysFontList& list = sysFontList();
  if (list.isBuilt) return list;
  auto undo = onFailure([&] { PDSysFontListDispose(list); });
  if (const TAVRef<gv::FontSet> installed = sysFontContext()) PDSysFontListBuild(list, *installed);
  list.isBuilt = true;
  return list;
}

/* Calls `visit` for each font for horizontal writing until it returns false, and returns the font for which
 * it did; else returns null. Meanwhile the font context cannot be replaced. */
template <class Visit>
PDSysFont PDSysFontListEnum(Visit visit) {
  PDSysFontList& list = PDSysFontListEnsure();
  ++list.enumerations;
  auto done = onExit([&] { --list.enumerations; });
  for (const SysFontRef& font : list.horizontalFonts)
    if (!visit(font.get())) return font.get();
  return nullptr;
}

}  // namespace

namespace tovk {

PDSysFontList::~PDSysFontList() { PDSysFontListDispose(*this); }

void PDSysFontInit() { contentState().sysFonts = std::make_unique<PDSysFontList>(); }
void PDSysFontTerm() { contentState().sysFonts.reset(); }

TAVRef<gv::FontSet> sysFontContext() {
  return sysFontList().context ? *sysFontList().context : PDGetGVFontSet();
}

PDSysFontRec* PDSysFontListFind(std::string_view name, bool isVertical, std::optional<PDSysFontKind> kind) {
  const PDSysFontList& list = PDSysFontListEnsure(); /* first: it makes the atoms of all names */
  return findName(list, findAtom(name), isVertical, kind);
}

BXAtom PDSysFontMakeStyledName(std::string_view base, std::string_view style) {
  String name = PDFontNameStripSpaces(base), word = PDFontNameStripSpaces(style);
  if (name.empty()) return BXAtomNull;
  if (word.empty() || isAnyOf(word, {"Regular", "Roman", "Normal", "Plain"})) return atomFromText(name);
  if (equalsIgnoringCase(word, "Oblique")) word = "Italic";
  if (equalsIgnoringCase(word, "BoldOblique")) word = "BoldItalic";
  return isBoldOrItalic(word) ? atomFromText(name + ',' + word) : BXAtomNull;
}

}  // namespace tovk

void PDEnumSysFonts(PDSysFontEnumProc callback, void* clientData) {
  edge([&] { PDSysFontListEnum([&](PDSysFont font) { return callback && callback(font, clientData); }); });
}

void* PDSysFontGetFontContext() {
  return edge([]() -> void* { return sysFontContext().get(); });
}

BXBool PDSysFontSetFontContext(void* fontSet) {
  return edge([&] {
    PDSysFontList& list = sysFontList();
    if (list.enumerations > 0) return true;
    PDSysFontListDispose(list);
    list.context = TAVRef<gv::FontSet>(static_cast<gv::FontSet*>(fontSet));
    return false;
  });
}

PDSysFont PDSysFontFromGVFont(void* gvFont, BXAtom name) {
  const auto isAnother = [&](PDSysFont font) {
    return font->gvFont.get() != gvFont || (name != BXAtomNull && name != font->registeredName);
  };
  return edge([&] { return PDSysFontListEnum(isAnother); });
}

PDSysFont PDSysFontCreateFromGVFont(void* gvFont, BXAtom name) {
  return edge([&] {
    gv::Font& font = required(static_cast<gv::Font*>(gvFont));
    if (const PDSysFont listed = PDSysFontFromGVFont(gvFont, name)) return SysFontRef(listed).detach();
    if (const std::string own = font.GetFontName(); name == BXAtomNull && !own.empty())
      name = atomFromText(own);
    return PDSysFontNew(name, &font).detach();
  });
}
