/*
 * Builds and searches a k-d tree that has no child links: the building and the search both take
 * the middle of a range as its divider and the parts on either side as its halves, so they must
 * agree on that arithmetic. A search goes down the query's side first and visits the other side
 * only if something closer could lie there. The exported functions wrap plug-in records in points,
 * and take over the client data only after the tree is complete.
 */
#include "text/structure/point_set.h"

#include <algorithm>
#include <limits>

#include "support/errors.h"

namespace tovk {
namespace {

// Shared by split and search. A range up to this size is left unordered with no split axis set, so
// it must be scanned in full. For example, 20 points split into 10 and 9 around the divider, then
// into 5 and 4, and 4 and 4.
constexpr size_t pointsInCell = 8;

struct CPDPointData final : CPointData {
  explicit CPDPointData(const PDPointRecord& source) : CPointData({source.x, source.y}), record(source) {}
  ~CPDPointData() override {
    // An exception that leaves a destructor ends the program, so errors of the plug-in's callback
    // are contained here.
    if (owned && record.release) ignoreErrors([&] { record.release(record.clientData); });
  }
  const PDPointRecord record;
  bool owned = false; /* set once the whole set is built; until then the caller owns the client data */
};

/* The variance on one axis, times the number of points. */
template <class Nodes>
double spread(const Nodes& nodes, int axis) {
  double mean = 0;
  for (const auto& node : nodes) mean += node.point->position[axis] / static_cast<double>(nodes.size());
  double sum = 0;
  for (const auto& node : nodes)
    sum += (node.point->position[axis] - mean) * (node.point->position[axis] - mean);
  return sum;
}

}  // namespace

struct CPointDataSet::Search {
  const CPointData query;
  const CPointData* best = nullptr;
  double bestSquare = std::numeric_limits<double>::infinity();

  void consider(const CPointData& point) {
    const double dx = point.position[0] - query.position[0];
    const double dy = point.position[1] - query.position[1];
    // Compares squares to avoid the root. On a tie, the point seen first stays.
    if (dx * dx + dy * dy >= bestSquare) return;
    bestSquare = dx * dx + dy * dy;
    best = &point;
  }
};

void CPointDataSet::BuildTree(PointList points) {
  require(!points.empty());
  Vector<Node> nodes;
  for (auto& point : points) nodes.push_back({std::move(point)});
  split(nodes);
  // Replaced last, so a failure while splitting leaves the earlier points in place.
  nodes_ = std::move(nodes);
}

void CPointDataSet::split(std::span<Node> nodes) {
  if (nodes.size() <= pointsInCell) return;
  const int axis = spread(nodes, 0) <= spread(nodes, 1) ? 1 : 0;
  const size_t middle = nodes.size() / 2;
  // Puts the median at `middle`, with nothing greater before it and nothing smaller after it.
  // Equal coordinates may land on both sides.
  std::nth_element(nodes.begin(), nodes.begin() + middle, nodes.end(), [&](const Node& a, const Node& b) {
    return a.point->position[axis] < b.point->position[axis];
  });
  nodes[middle].splitAxis = axis;
  split(nodes.first(middle));
  split(nodes.subspan(middle + 1));
}

void CPointDataSet::search(std::span<const Node> nodes, Search& state) {
  if (nodes.size() <= pointsInCell) {
    for (const Node& node : nodes) state.consider(*node.point);
    return;
  }
  const size_t middle = nodes.size() / 2;
  const Node& divider = nodes[middle];
  const double beyond = state.query.position[divider.splitAxis] - divider.point->position[divider.splitAxis];
  const auto low = nodes.first(middle);
  const auto high = nodes.subspan(middle + 1);
  search(beyond <= 0 ? low : high, state);
  state.consider(*divider.point);
  // The other half is at least `beyond` away. With the query at 10 and the divider at 13, `beyond`
  // squared is 9: a best square of 4 rules that half out, one of 16 does not. Equality may be
  // skipped, since a tie would not replace the best point.
  if (beyond * beyond < state.bestSquare) search(beyond <= 0 ? high : low, state);
}

const CPointData& CPointDataSet::FindNearest(BXFixed x, BXFixed y) const {
  Search state{CPointData({x, y})};
  search(nodes_, state);
  require(state.best, err::internal);
  return *state.best;
}

CPointDataSet* CPointDataSetNewFromRecords(const PDPointRecord* records, int32_t count) {
  return edge([&] {
    require(records && count > 0);
    PointList points;
    // Plain pointers stay valid while the tree is built, because sorting moves the unique_ptrs and
    // not the points.
    Vector<CPDPointData*> made;
    for (const PDPointRecord& record : std::span(records, static_cast<size_t>(count))) {
      auto point = std::make_unique<CPDPointData>(record);
      made.push_back(point.get());
      points.push_back(std::move(point));
    }
    auto set = std::make_unique<CPointDataSet>();
    set->BuildTree(std::move(points));
    for (CPDPointData* point : made) point->owned = true;
    return set.release();
  });
}

// Only for sets made by CPointDataSetNewFromRecords, as the cast relies on their point type. The
// client data in the returned copy still belongs to the set.
PDPointRecord CPointDataSetFindNearestRecord(const CPointDataSet* set, BXFixed x, BXFixed y) {
  return edge([&] {
    require(set);
    return static_cast<const CPDPointData&>(set->FindNearest(x, y)).record;
  });
}

void CPointDataSetDelete(CPointDataSet* set) { delete set; }

}  // namespace tovk
