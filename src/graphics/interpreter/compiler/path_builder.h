/* Appends the segments of one path to a CompiledContent, and computes the path's bounds and whether it is
 * a rectangle. */
#pragma once

#include "graphics/interpreter/compiler/compiled_content.h"

namespace tovk {

class PathBuilder {
 public:
  explicit PathBuilder(CompiledContent& out) : out_(out) {}

  bool isOpen() const { return path_.segmentCount > 0; }
  /* Raises err::noCurrentPoint for a line or curve that begins a path. */
  void add(Operator segment, const float* coordinates);
  /* Ends the open path, and returns its index in CompiledContent::paths. `flags` are PathRecord::Flags. */
  uint32_t finish(uint16_t flags);

 private:
  /* Each notes one segment in the path's bounds, its length and the current point. */
  void advance(BXRealPoint to);
  void IEGStateMoveTo(BXRealPoint to);
  void IEGStateLineTo(BXRealPoint to);
  void IEGStateCurveTo(std::span<const float> coordinates);
  void IEGStateRect(BXRealPoint corner, float width, float height);
  void IEGStateClosePath() { IEGStateLineTo(subpathStart_); }

  bool IPPathIsRect() const;

  CompiledContent& out_;
  PathRecord path_ = {};
  BXRealPoint current_ = {};
  BXRealPoint subpathStart_ = {};
  uint32_t lastFilled_ = UINT32_MAX; /* the index of the last filled rectangle */
};

}  // namespace tovk
