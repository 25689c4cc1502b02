/*
 * Keeps the stack of graphics states and answers small questions about one state. A save only
 * counts on the current record; the first change after it copies that record into the next pool
 * slot, and a restore either takes back a count or steps down one slot. Conversions between
 * intents and names share one table.
 */
#include "graphics/interpreter/graphics_state.h"

namespace tovk {
namespace {

// The order must match color::Intent, since both conversions use the index as the enum value.
constexpr BXAtom intentNames[] = {atoms::Perceptual, atoms::RelativeColorimetric, atoms::Saturation,
                                  atoms::AbsoluteColorimetric};

}  // namespace

bool IEGStateRec::IEGStateConcat(const graphics::Matrix& matrix) {
  ctm = matrix * ctm;
  if (ctm.inverse()) return true;
  clipBounds = noBounds;
  return false;
}

bool IEGStateRec::hasInitialLineStyle() const {
  const graphics::LineStyle initial;
  return lineWidth == initial.width && miterLimit == initial.miterLimit && lineCap == initial.cap &&
         lineJoin == initial.join && dash.count == 0;
}

void IEGStateRec::ResetTransparency() {
  fill.alpha = 1;
  stroke.alpha = 1;
  softMask = nullptr;
  blendMode = graphics::BlendMode::normal;
}

IEGStackRec::IEGStackRec() {
  gstatePool.push_back(std::make_unique<Level>());
  top_ = gstatePool[0].get();
}

void IEGStackRec::Push() {
  ++top_->sharingSaves;
  ++depth_;
}

void IEGStackRec::Pop() {
  require(depth_ > 0, err::invalidRestore);
  --depth_;
  // Two saves and then one change leave a count of 1 below and a copy with 0. The first restore
  // steps down to the old record, the second lowers its count to 0.
  if (top_->sharingSaves > 0) {
    --top_->sharingSaves;
  } else {
    top_ = gstatePool[--topIndex_].get();
  }
}

void IEGStackRec::unshare() {
  if (topIndex_ + 1 == gstatePool.size()) gstatePool.push_back(std::make_unique<Level>());
  Level* copy = gstatePool[++topIndex_].get();
  copy->state = top_->state;
  copy->sharingSaves = 0;
  // The current state moves to the copy, so the old record now stands for one save fewer besides
  // itself.
  --top_->sharingSaves;
  top_ = copy;
}

color::Intent RenderIntentFromName(BXAtom name) {
  const BXAtom* found = std::find(std::begin(intentNames), std::end(intentNames), name);
  return found == std::end(intentNames) ? color::Intent::relativeColorimetric
                                        : static_cast<color::Intent>(found - intentNames);
}

BXAtom RenderIntentToAtom(color::Intent intent) {
  const auto index = static_cast<size_t>(intent);
  return index < std::size(intentNames) ? intentNames[index] : atoms::RelativeColorimetric;
}

}  // namespace tovk
