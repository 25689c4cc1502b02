/* A color of the graphics state: the fill color or the stroke color. */
#pragma once

#include "graphics/resources/resource.h"

namespace tovk {

class ColorSpace;
class MadePattern;

struct IEColorRec {
  Resource<ColorSpace> space;
  float components[32] = {};
  Resource<MadePattern> pattern;
  bool overprint = false;
  float alpha = 1;
};

}  // namespace tovk
