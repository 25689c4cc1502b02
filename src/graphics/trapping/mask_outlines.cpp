/* Traces the border of a region in a grid of cells. The tracer walks from one cell of the region to the
 * next, always trying first the neighbor to the left of its direction of travel. A pen follows the cell
 * edges that the tracer passes, and so draws the outline. */
#include "graphics/trapping/mask_outlines.h"

#include <string_view>

namespace tovk {
namespace {

/* Clockwise, with rows counted downwards. */
enum Direction { east, southEast, south, southWest, west, northWest, north, northEast, directions };

constexpr uint8_t passedCell = 1;
/* Marks a cell whose left edge has been traced, so that no new outline starts there. */
constexpr uint8_t usedAsStart = 2;

Direction turned(int direction, int eighths) {
  return static_cast<Direction>((direction + eighths) % directions);
}

/* What the pen does at a change of direction: '.' adds a vertex; e, s, w and n step along a cell edge.
 * Indexed by [old direction / 2][new direction]. */
constexpr std::string_view penMoves[4][directions] = {{"e", ".s.e", ".s", "", "", "", "", ".n"},
                                                      {"", ".e", "s", ".w.s", ".w", "", "", ""},
                                                      {"", "", "", ".s", "w", ".n.w", ".n", ""},
                                                      {".e", "", "", "", "", ".w", "n", ".e.n"}};

class Tracer {
 public:
  Tracer(std::span<uint8_t> cells, size_t width, size_t start)
      : cells_(cells),
        width_(static_cast<ptrdiff_t>(width)),
        cell_(static_cast<ptrdiff_t>(start)),
        pen_{static_cast<double>(cell_ % width_ - 1), static_cast<double>(cell_ / width_ - 2)},
        outline_{pen_} {}

  MaskOutline TraceContour() {
    Direction search = north;
    /* 8 steps per cell are enough: a cell is entered from at most four sides, and the tracer turns at most
     * four times in a cell. */
    for (size_t steps = 0; !closed_ && steps < 8 * cells_.size(); ++steps) {
      if (moveTo(turned(search, 7))) {
        search = turned(search, 6);
      } else if (!moveTo(search) && !moveTo(turned(search, 1))) {
        TracerMarkCell(turned(search, 2), search);
        search = turned(search, 2);
        TracerTurn(search);
      }
    }
    TracerAddVertex();
    return std::move(outline_);
  }

 private:
  ptrdiff_t GridNeighbour(Direction direction) const {
    const ptrdiff_t offsets[] = {1, width_ + 1, width_, width_ - 1, -1, -width_ - 1, -width_, -width_ + 1};
    return cell_ + offsets[direction];
  }

  /* Moves to the neighboring cell; returns false when that is not part of the region. */
  bool moveTo(Direction direction) {
    const ptrdiff_t next = GridNeighbour(direction);
    if (next < 0 || next >= std::ssize(cells_) || cells_[next] == backgroundCell) return false;
    TracerMarkCell(direction, direction_);
    TracerTurn(direction);
    cell_ = next;
    return true;
  }

  void TracerMarkCell(Direction to, Direction from) {
    const bool passesLeftEdge =
        to == northWest || to == north || ((to == east || to == northEast) && from >= north);
    if (cells_[cell_] != usedAsStart) cells_[cell_] = passesLeftEdge ? usedAsStart : passedCell;
  }

  void TracerTurn(Direction to) {
    for (char move : penMoves[direction_ / 2][to]) {
      if (move == '.') {
        TracerAddVertex();
      } else if (!closed_) {
        pen_.x += (move == 'e') - (move == 'w');
        pen_.y += (move == 's') - (move == 'n');
        closed_ = pen_ == outline_.front();
        vertexPending_ = true;
      }
    }
    direction_ = to;
  }

  void TracerAddVertex() {
    if (std::exchange(vertexPending_, false)) outline_.push_back(pen_);
  }

  const std::span<uint8_t> cells_;
  const ptrdiff_t width_;
  ptrdiff_t cell_;
  graphics::Point pen_;
  MaskOutline outline_;
  Direction direction_ = north;
  bool closed_ = false, vertexPending_ = false;
};

}  // namespace

Vector<MaskOutline> TraceMaskOutlines(const graphics::Matrix& matrix, std::span<uint8_t> cells,
                                      size_t width) {
  Vector<MaskOutline> outlines;
  for (size_t i = 1; width > 0 && i < cells.size(); ++i)
    if (cells[i - 1] == backgroundCell && cells[i] <= passedCell)
      outlines.push_back(Tracer(cells, width, i).TraceContour());
  std::reverse(outlines.begin(), outlines.end());
  for (MaskOutline& outline : outlines)
    for (graphics::Point& point : outline)
      point = {(point.x - matrix.e) / matrix.a, (point.y - matrix.f) / matrix.d};
  return outlines;
}

}  // namespace tovk
