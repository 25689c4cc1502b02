/* Reads family, width, weight and style out of a PostScript font name. */
#pragma once

#include <optional>
#include <string_view>

#include "support/memory.h"

namespace tovk {

/* The styles that words in a name stand for. */
enum NameStyle : uint32_t {
  nameSlanted = 0x1,
  nameOblique = 0x2,
  nameItalic = 0x4,
  nameRoman = 0x8,
  nameSwash = 0x10,
  nameExpert = 0x20,
  nameMonospace = 0x40,
  nameOutline = 0x80,
  nameSymbol = 0x100,
  nameScript = 0x200,
  nameSmallCaps = 0x400,
  nameOldStyle = 0x800,
  nameShadow = 0x1000,
  nameSansSerif = 0x2000,
  nameSerif = 0x4000
};

struct ParsedFontName {
  String family;      /* split into words, with the foundry: "ITC Avant Garde 2" */
  String shortFamily; /* without the foundry and trailing numbers: "Avant Garde" */
  int width;          /* from 1, ultra-condensed, to 9; 5 is normal */
  int weight;         /* from 100 to 900; 400 is regular */
  uint32_t styles;    /* NameStyle bits */
};

/* A subset tag with "+" is ignored. */
ParsedFontName FontNameParse(std::string_view name);

/* Returns the name without its subset tag (six capital letters and "+" or "-"); nullopt if it has no tag. */
std::optional<std::string_view> FontNameHasSubsetTag(std::string_view name);

}  // namespace tovk
