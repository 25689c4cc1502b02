/* Whether one font descriptor or CIDFont can stand for another, and writing the union of both into it.
 *
 * Every test that can refuse comes before the first write, and the absorbed item is never changed. */
#pragma once

#include <optional>

#include "editing/optimize/object_digests.h"

namespace tovk {

struct PDMFFontName {
  String baseName;
  bool isSubset = false; /* a tag such as "ABCDEF+" stood before it */
};
/* Of a name or a string; nothing for any other object. */
std::optional<PDMFFontName> PDMFSplitFontName(KelObj name);

struct PDMFBase {
  KelObj obj;
  bool valid = false;
  PDMFFontName name;
  KelObjDigest program = {}; /* of the font program that it came with */
};

struct PDMFDesc : PDMFBase {
  /* `font` is the font or CIDFont that it describes. */
  PDMFDesc(KelObj descriptor, KelObj font);
  bool MergeSubset(const PDMFDesc& other) const;

  BXAtom fontSubtype = BXAtomNull;

 private:
  bool MergeFontFile(const PDMFDesc& other, BXAtom key) const;
  void MergeCharSet(const PDMFDesc& other) const;
};

struct PDMFFont : PDMFBase {
  explicit PDMFFont(KelObj font);
  /* Only CIDFonts absorb: simple fonts share their descriptors, and keep their dictionaries. */
  bool MergeSubset(const PDMFFont& other) const;

  BXAtom subtype = BXAtomNull;

 private:
  bool mergeDescriptors(const PDMFFont& other) const;
};

}  // namespace tovk
