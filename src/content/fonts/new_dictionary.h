/* The entries common to all new font dictionaries. */
#pragma once

#include "content/doc_data.h"
#include "content/fonts/system/encoding.h"
#include "objects/entries.h"

namespace tovk {

/* An indirect dictionary of the scratch document, for a font or a CIDFont. */
inline KelObj newFontDict(BXAtom subtype, BXAtom name) {
  const KelObj dict = KelNewDict(PDEGetScratchKelDoc(), true, 0);
  putName(dict, atoms::Type, atoms::Font);
  putName(dict, atoms::Subtype, subtype);
  putName(dict, atoms::BaseFont, name);
  return dict;
}

inline void putCIDSystemInfo(KelObj cidFont, const CIDSystemInfo& collection) {
  require(collection.registry != BXAtomNull && collection.ordering != BXAtomNull);
  const KelObj info = KelNewDict(KelObjGetDoc(cidFont), false, 0);
  putString(info, atoms::Registry, atomText(collection.registry));
  putString(info, atoms::Ordering, atomText(collection.ordering));
  putInteger(info, atoms::Supplement, collection.supplement);
  KelDictPut(cidFont, atoms::CIDSystemInfo, info);
}

}  // namespace tovk
