/*
 * Stores port calls as closures that run later, in order, on another port. Recorded calls also act
 * on `state_`, where path segments gather until a call of another kind takes them into the list as
 * one piece. `steps_` and `points_` count the part already taken, and `open_` tracks the states
 * and groups still open.
 */
#include "platform/graphics/ports/display_list.h"

namespace tovk::graphics {

void drawPath(const Path& path, Port& port) {
  const Point* p = path.points.data();
  for (Path::Step step : path.steps) switch (step) {
      case Path::move: port.MoveTo(*p++); break;
      case Path::line: port.LineTo(*p++); break;
      case Path::curve:
        port.CurveTo(p[0], p[1], p[2]);
        p += 3;
        break;
      case Path::close: port.ClosePath(); break;
    }
}

void DisplayListPort::recordPath() {
  const Path& path = state_.state().path;
  if (path.steps.size() == steps_) return;
  Path piece;
  piece.steps.assign(path.steps.begin() + steps_, path.steps.end());
  piece.points.assign(path.points.begin() + points_, path.points.end());
  calls_.emplace_back([piece = std::move(piece)](const Replay& replay) { drawPath(piece, replay.port); });
  pathRecorded();
}

// Must run after the call has acted on `state_`: if that emptied the path, the old counts would
// lie past its end.
void DisplayListPort::pathRecorded() {
  steps_ = state_.state().path.steps.size();
  points_ = state_.state().path.points.size();
}

void DisplayListPort::PlayDisplayList(Port& target) const {
  // Replaying onto itself would grow `calls_` while the loop walks through it.
  if (&target == this) return;
  const DrawingState* state = target.drawingState();
  const Replay replay{target, state ? state->matrix : Matrix{}};
  for (const auto& call : calls_) call(replay);
  for (size_t i = open_.size(); i-- > 0;)
    if (open_[i] == Open::group)
      target.EndTransparencyGroup();
    else
      target.GRestore();
}

/* On replay, `matrix` is relative to the matrix that the target had when the replay began. */
void DisplayListPort::SetMatrix(const Matrix& matrix) {
  keepError([&] {
    recordPath();
    // Setting the identity thus returns to the target's starting matrix, not to bare device space.
    calls_.emplace_back([=](const Replay& replay) { replay.port.SetMatrix(matrix * replay.start); });
    state_.SetMatrix(matrix);
  });
}

uint32_t DisplayListPort::PortOptions(OptionsChange change, uint32_t bits) {
  if (change != OptionsChange::read)
    keepError([&] {
      recordPath();
      calls_.emplace_back([=](const Replay& replay) { replay.port.PortOptions(change, bits); });
    });
  return state_.PortOptions(change, bits);
}

void DisplayListPort::GSave() {
  keepError([&] { open_.push_back(Open::state); });
  call(&Port::GSave);
}

void DisplayListPort::GRestore() {
  // A restore without a save in this list, or across an open group, is dropped, so a replay cannot
  // pop states that the target saved itself.
  if (open_.empty() || open_.back() != Open::state) return;
  open_.pop_back();
  call(&Port::GRestore);
}

void DisplayListPort::StartTransparencyGroup(const Rect& bounds, ColorSpaceRef space, bool isolated,
                                             bool knockout) {
  keepError([&] { open_.push_back(Open::group); });
  call(&Port::StartTransparencyGroup, bounds, space, isolated, knockout);
}

// With two saves open inside a group, this records two restores and then the end of the group.
void DisplayListPort::EndTransparencyGroup() {
  while (!open_.empty() && open_.back() == Open::state) GRestore();
  if (open_.empty()) return;
  open_.pop_back();
  call(&Port::EndTransparencyGroup);
}

}  // namespace tovk::graphics
