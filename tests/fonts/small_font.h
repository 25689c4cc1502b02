/* A font for tests. */
#pragma once

#include <gtest/gtest.h>

#include "fonts/cff/writer.h"

namespace tovk {

/* Squares of growing size, named after letters. */
inline std::vector<uint8_t> makeFont(bool cidKeyed = false) {
  FontTopDict top;
  top.name = "Squares";
  top.Registry = "Adobe";
  top.Ordering = "Identity";
  top.FDArray.resize(1);
  CffWrite writer(cidKeyed);
  writer.MergeFDs(top.FDArray);
  const char* names[] = {".notdef", "A", "B", "Aacute"};
  for (uint16_t i = 0; i < 4; ++i) {
    FontGlyphInfo info;
    info.name = names[i];
    info.CID = static_cast<uint16_t>(10 * i);
    if (i > 0) info.codes = {static_cast<uint8_t>('a' + i)};
    const double size = 100.0 * (i + 1);
    writer.Begin(info);
    writer.Width(size + 50);
    for (GlyphPoint p : {GlyphPoint{0, 0}, GlyphPoint{size, 0}, GlyphPoint{size, size}, GlyphPoint{0, size}})
      p.x == 0 && p.y == 0 ? writer.Move(p) : writer.Line(p);
    writer.End();
  }
  const Vector<uint8_t> data = writer.Write(top);
  return {data.begin(), data.end()};
}

}  // namespace tovk
