/* A set of points that finds the one nearest to a position: a k-d tree, laid out in one vector.
 *
 * A range of more than a few points is split at its middle, along the axis on which it spreads most; the
 * middle point stays there and marks the split. Building costs O(n log n), a search O(log n) as a rule. */
#pragma once

#include <span>

#include "support/memory.h"

namespace tovk {

/* A point, with whatever a derived class attaches to it. */
struct CPointData : BXAlloc {
  explicit CPointData(BXFixedPoint where)
      : position{static_cast<double>(where.h), static_cast<double>(where.v)} {}
  virtual ~CPointData() = default;
  const double position[2];
};
using PointList = Vector<std::unique_ptr<CPointData>>;

class CPointDataSet : public BXAlloc {
 public:
  /* Takes ownership of `points`, replacing any earlier ones. Raises if the list is empty. */
  void BuildTree(PointList points);
  /* Raises `internal` when the set is empty. */
  const CPointData& FindNearest(BXFixed x, BXFixed y) const;

 private:
  struct Node {
    std::unique_ptr<CPointData> point;
    int splitAxis = 0; /* 0 for x, 1 for y; used when this node splits a range */
  };
  struct Search;

  static void split(std::span<Node> nodes);
  static void search(std::span<const Node> nodes, Search& state);

  Vector<Node> nodes_;
};

/* ---- For plug-ins, which call these through an HFT ---- */

struct PDPointRecord {
  BXFixed x, y;
  void (*release)(void* clientData); /* called when the set is deleted; may be null */
  void* clientData;
};

extern "C" {
/* The new set owns the records' client data. If the call raises, the caller still owns them. */
CPointDataSet* CPointDataSetNewFromRecords(const PDPointRecord* records, int32_t count);
PDPointRecord CPointDataSetFindNearestRecord(const CPointDataSet* set, BXFixed x, BXFixed y);
void CPointDataSetDelete(CPointDataSet* set);
}

}  // namespace tovk
