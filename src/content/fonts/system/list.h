/* The thread's list of system fonts. It is filled on first use from the font context, a gv::FontSet that
 * by default holds the installed fonts. Filling opens every font; the list then stays as it is until the
 * context is replaced.
 *
 * A font is listed once under its PostScript name, a CJK font a second time for vertical writing. It is
 * also found by its full name, by "Family,Style" and by the aliases of the standard fonts. Of two fonts of
 * one kind that claim a name, the first keeps it. */
#pragma once

#include "content/fonts/system/font.h"
#include "platform/fonts/font_set.h"

namespace tovk {

struct PDSysFontKey {
  BXAtom name;
  bool isVertical;
  PDSysFontKind kind;
  auto operator<=>(const PDSysFontKey&) const = default;
};

struct PDSysFontList : BXAlloc {
  ~PDSysFontList();

  std::optional<TAVRef<gv::FontSet>> context; /* set by a client; default: the installed fonts */
  bool isBuilt = false;
  int enumerations = 0; /* the number of enumerations of the list in progress */

  Vector<SysFontRef> horizontalFonts, verticalFonts; /* grouped by family, in the font context's order */
  Set<PDSysFontKey> registered;                      /* the PostScript names of the listed fonts */
  Map<PDSysFontKey, PDSysFontRec*> names;            /* every name by which a font is found */
};

void PDSysFontInit();
void PDSysFontTerm();

/* Returns the font context in use; null if a client has set a null context. */
TAVRef<gv::FontSet> sysFontContext();

/* Returns null when no font has the name. Without a `kind`, the kinds are tried in this order: Type 1,
 * multiple master, TrueType, CID-keyed, OCF, and fonts assembled from component fonts. */
PDSysFontRec* PDSysFontListFind(std::string_view name, bool isVertical, std::optional<PDSysFontKind> kind);

/* "Base", "Base,Bold", "Base,Italic" or "Base,BoldItalic", without spaces. BXAtomNull for an empty base, and
 * for a style that is none of those four. */
BXAtom PDSysFontMakeStyledName(std::string_view base, std::string_view style = {});

}  // namespace tovk
