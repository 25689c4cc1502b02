/* Whether one font descriptor or CIDFont can stand for another, and writing the union of both into it.
 *
 * Every test that can refuse comes before the first write, and the absorbed item is never changed. */
#pragma once

#include <optional>

#include "editing/optimize/object_digests.h"

namespace tovk {

struct PDMFFontName {
  String baseName;
  String subsetTag; /* the six letters of "ABCDEF+"; empty for a complete font */
};
/* Of a name or a string; nothing for any other object. */
std::optional<PDMFFontName> PDMFSplitFontName(KelObj name);

/* The programs that went into the one of a descriptor, so that the same need not be merged in again. */
class AbsorbedPrograms {
 public:
  /* `own` is the descriptor's program now. When somebody else has replaced it, it is known to hold nothing.
   */
  bool contains(KelObj own, KelObj program, const KelObjDigest& digest) const;
  /* `program` went into `before`, which became `after`. */
  void add(KelObj before, KelObj after, KelObj program, const KelObjDigest& digest);

 private:
  KelObj own_ = kelNullObj;
  Map<KelObjDigest, KelObj> programs_;
};

struct PDMFBase {
  KelObj obj;
  BXAtom subtype; /* of the font, or of the font that the descriptor is for */
  bool valid = false;
  PDMFFontName name;
  KelObjDigest program = {}; /* of the font program that it came with */
  AbsorbedPrograms absorbed;
};

struct PDMFDesc : PDMFBase {
  PDMFDesc(KelObj descriptor, KelObj font);
  bool MergeSubset(const PDMFDesc& other);
};

struct PDMFFont : PDMFBase {
  explicit PDMFFont(KelObj font);
  /* Only CIDFonts absorb: simple fonts share their descriptors, and keep their dictionaries and widths. */
  bool MergeSubset(const PDMFFont& other);
};

/* The key under which the descriptor has its program; BXAtomNull when it has none. */
BXAtom fontFileKey(KelObj descriptor);

}  // namespace tovk
