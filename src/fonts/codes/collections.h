/* Data about the four standard character collections for Chinese, Japanese and Korean. A collection is
 * named by the atom of its Registry-Ordering. */
#pragma once

#include <span>

#include "tovk/bx.h"

namespace tovk {

/* Numbers for writing systems. Only those that the library treats specially have a name here. */
enum Script : int32_t {
  kScriptNone = -1,
  kScriptRoman = 0,
  kScriptJapanese = 1,
  kScriptTraditionalChinese = 2,
  kScriptKorean = 3,
  kScriptThai = 21,
  kScriptSimplifiedChinese = 25,
  kScriptUnicode = 32
};

struct CIDClassRange {
  uint16_t classes; /* CharClass bits */
  uint16_t first, last;
};

struct UnicodeCIDRange {
  uint16_t first, last; /* Unicode code points */
  uint16_t firstCID;
};

struct CJKCollection {
  BXAtom name;
  const char* ordering;
  Script script;
  int32_t lastSupplement;    /* the highest supplement that fonts are expected to cover */
  BXErrorCode supportNeeded; /* the error that asks the user to install fonts and CMaps for this collection */
  std::span<const CIDClassRange> classes;
  std::span<const UnicodeCIDRange> basicRanges;
};

/* These return null for a collection or script that is not one of the four. */
const CJKCollection* findCJKCollection(BXAtom collection);
const CJKCollection* findCJKCollectionOfScript(int32_t script);

/* The CIDs of spaces, punctuation, digits and Latin letters, in order; empty for a non-standard
 * collection. */
std::span<const CIDClassRange> CJKCollectionCIDClasses(BXAtom collection);
/* The CIDs of ASCII and of the yen sign; empty for a non-standard collection. */
std::span<const UnicodeCIDRange> CJKCollectionUnicodeRanges(BXAtom collection);
/* Returns kScriptRoman for a non-standard collection. */
Script PDCJKCollectionGetScript(BXAtom collection);

/* Returns the Windows character set of a script, including Thai; 0 if it has none. Plug-ins call this
 * through a function table. */
extern "C" uint32_t FontScriptToHostEncoding(int32_t script);
/* kScriptNone for a character set that belongs to no script. */
int32_t FontScriptFromHostEncoding(uint32_t charset);

}  // namespace tovk
