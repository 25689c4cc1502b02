/* Tests whether one font descriptor or CIDFont can replace another. If so, the first "absorbs" the second:
 * the union of both is written into the first.
 *
 * All tests come before the first write, and the absorbed item is never changed. */
#pragma once

#include <optional>

#include "editing/optimize/object_digests.h"

namespace tovk {

struct PDMFFontName {
  String baseName;
  String subsetTag; /* the six letters of "ABCDEF+"; empty for a complete font, and for some subsets */
};
/* Splits a name or a string into base name and subset tag; nullopt for any other object. */
std::optional<PDMFFontName> PDMFSplitFontName(KelObj name);

/* Records the font programs already merged into a descriptor's program, so that they are not merged again. */
class AbsorbedPrograms {
 public:
  /* Whether `program` was already merged into `own`, the descriptor's current program. False if other code
   * has replaced that program since. */
  bool contains(KelObj own, KelObj program, const KelObjDigest& digest) const;
  /* Records that merging `program` into `before` produced `after`. */
  void add(KelObj before, KelObj after, KelObj program, const KelObjDigest& digest);

 private:
  KelObj own_ = kelNullObj;
  Map<KelObjDigest, KelObj> programs_;
};

struct PDMFBase {
  KelObj obj;
  BXAtom subtype; /* the font's Subtype; for a descriptor, that of its font */
  bool valid = false;
  PDMFFontName name;
  KelObjDigest program = {}; /* digest of the item's original font program */
  AbsorbedPrograms absorbed;
};

struct PDMFDesc : PDMFBase {
  PDMFDesc(KelObj descriptor, KelObj font);
  bool MergeSubset(const PDMFDesc& other);
};

struct PDMFFont : PDMFBase {
  explicit PDMFFont(KelObj font);
  /* Absorbs `other` and returns true, if possible. Only CIDFonts absorb each other: simple fonts share
   * descriptors but keep their own dictionaries and widths. */
  bool MergeSubset(const PDMFFont& other);
};

/* The key under which the descriptor has its program; BXAtomNull when it has none. */
BXAtom fontFileKey(KelObj descriptor);

}  // namespace tovk
