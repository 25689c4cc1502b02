/* A font as plain records, which the CFF reader fills and the CFF writer takes as input. The fields are
 * named after the keys of CFF dictionaries. An empty string or array means that the key is absent. */
#pragma once

#include "fonts/bytes.h"

namespace tovk {

struct FontPrivateDict {
  /* Alignment zones: pairs of bottom and top y, in font units. */
  Vector<double> BlueValues, OtherBlues, FamilyBlues, FamilyOtherBlues;
  double BlueScale = 0.039625, BlueShift = 7, BlueFuzz = 1;
  double StdHW = -1, StdVW = -1; /* -1: absent */
  Vector<double> StemSnapH, StemSnapV;
  double ForceBold = 0, LanguageGroup = 0, ExpansionFactor = 0.06, initialRandomSeed = 0;

  bool operator==(const FontPrivateDict&) const = default;
};

/* A Font DICT. CID-keyed fonts can have several, and each glyph belongs to one; others have exactly one. */
struct FontFDDict {
  String FontName;
  double PaintType = 0;
  Vector<double> FontMatrix; /* empty means the default, a scale of 0.001 */
  FontPrivateDict Private;

  bool operator==(const FontFDDict&) const = default;
};

struct FontTopDict {
  bool cidKeyed = false;
  String name; /* from the Name INDEX */
  String Registry, Ordering;
  double Supplement = 0;
  String version, Notice, Copyright, FullName, FamilyName, Weight, PostScript, BaseFontName;
  double isFixedPitch = 0, ItalicAngle = 0, UnderlinePosition = -100, UnderlineThickness = 50;
  double UniqueID = -1, StrokeWidth = 0;
  Vector<double> FontBBox, XUID, BaseFontBlend;
  Vector<double> FontMatrix; /* only in CID-keyed fonts; combined with the FontMatrix of each Font DICT */
  double CIDFontVersion = 0, CIDFontRevision = 0, CIDCount = 8720, UIDBase = -1;
  int32_t FSType = -1;       /* embedding permissions, like fsType in the OS/2 table; -1: unknown */
  int32_t OrigFontType = -1; /* 0 Type 1, 1 CID, 2 TrueType, 3 OCF */
  Vector<FontFDDict> FDArray;
};

struct FontGlyphInfo {
  std::string_view name; /* used only if the font is not CID-keyed */
  Vector<uint8_t> codes; /* the glyph's codes in the built-in encoding */
  uint16_t CID = 0;
  uint8_t FD = 0; /* index in FDArray */
  ByteSpan charstring;
};

}  // namespace tovk
