/* Appends the segments of one path to a CompiledContent, and computes the path's bounds and whether it is
 * a rectangle. */
#pragma once

#include "graphics/interpreter/compiled_content.h"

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
  void addPoint(BXRealPoint point);
  void addLine(BXRealPoint to);
  bool IPPathIsRect() const;

  CompiledContent& out_;
  PathRecord path_ = {};
  BXRealPoint current_ = {};
  BXRealPoint subpathStart_ = {};
};

}  // namespace tovk
