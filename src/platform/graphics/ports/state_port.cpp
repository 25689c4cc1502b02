/*
 * Keeps the graphics state as a stack whose last element is current, and implements the
 * dictionary, error and rotation helpers that ports share. Saving copies the top state and
 * restoring drops it, while a transparency group adds a state of its own that only the end of the
 * group removes. Setters that affect color go through recolored(), which assigns a fresh serial;
 * the others use changed(). Matrices of paints and masks are resolved to device space when they
 * are set, so later changes of the current matrix do not move them.
 */
#include "platform/graphics/ports/state_port.h"

#include <numbers>

#include "platform/graphics/limits.h"

namespace tovk::graphics {

/* ---- Dictionaries and errors ---- */

void Dictionary::Set(const CTAVStringAtom& key, Entry entry) {
  // A linear search that replaces in place, so a name occurs at most once and keeps its first
  // position.
  for (auto& [name, value] : entries_)
    if (name == key) {
      value = std::move(entry);
      return;
    }
  entries_.emplace_back(key, std::move(entry));
}

const Dictionary::Entry* Dictionary::Get(const CTAVStringAtom& key) const {
  for (const auto& [name, value] : entries_)
    if (name == key) return &value;
  return nullptr;
}

void Dictionary::CopyEntries(const Dictionary& other) {
  // Merges rather than replaces: on equal names the other dictionary's value wins, and names found
  // only here stay.
  for (const auto& [name, value] : other.entries_) Set(name, value);
}

CTAVError Port::errorOf(BXErrorCode code) {
  return CTAVError(code == err::outOfMemory ? "Out of memory." : "A drawing error occurred.", "QEL",
                   static_cast<int32_t>(code));
}

void Port::Rotate(double degrees) {
  // For 90 degrees c is about 0 and s is 1, so the point (1, 0) goes to (0, 1). Concat puts the
  // rotation before the current matrix.
  const double angle = degrees * std::numbers::pi / 180, c = std::cos(angle), s = std::sin(angle);
  Concat({c, s, -s, c, 0, 0});
}

/* ---- The state ---- */

void takeColorOptions(const DrawingState& s, ColorOptions& options) {
  if (s.intent) options.intent = *s.intent;
  if (s.undercolorRemoval) options.undercolorRemoval = *s.undercolorRemoval;
  if (s.blackGeneration) options.blackGeneration = *s.blackGeneration;
  if (!s.colorOptions) return;
  static const auto& gray = *new CTAVStringAtom("QELCCODefaultGrayProfile");
  static const auto& rgb = *new CTAVStringAtom("QELCCODefaultRGBProfile");
  static const auto& cmyk = *new CTAVStringAtom("QELCCODefaultCMYKProfile");
  auto profile = [&](const CTAVStringAtom& key, ProfileRef& to) {
    // A missing key leaves the option as it was, but an entry that holds something other than a
    // profile sets it to null, because the cast fails.
    if (const auto* entry = s.colorOptions->Get(key)) to = dynamic_cast<color::Profile*>(entry->object.get());
  };
  profile(gray, options.gray);
  profile(rgb, options.rgb);
  profile(cmyk, options.cmyk);
}

void StatePort::SetMatrix(const Matrix& matrix) {
  DrawingState& state = changed();
  if (matrix == state.matrix) return;
  // The path is stored in user space, so it is taken to the device by the old matrix and back by
  // the inverse of the new one. A matrix without an inverse leaves the stored coordinates as they
  // are.
  if (!state.path.empty()) {
    if (const auto back = matrix.inverse()) {
      Path moved;
      moved.append(state.path, state.matrix * *back);
      state.path = std::move(moved);
    }
  }
  state.matrix = matrix;
}

uint32_t StatePort::PortOptions(OptionsChange change, uint32_t bits) {
  switch (change) {
    case OptionsChange::read: break;
    case OptionsChange::replace: options_ = bits; break;
    case OptionsChange::turnOn: options_ |= bits; break;
    case OptionsChange::turnOff: options_ &= ~bits; break;
  }
  // The result is the value after the change, not the previous one.
  return options_;
}

void StatePort::GSave() {
  keepError([&] {
    require(states_.size() < limits::savedStates, err::tooComplex);
    states_.push_back(states_.back());
  });
}

void StatePort::GRestore() {
  // Never pops the bottom state, nor the state that the innermost open group started with.
  const size_t first = groups_.empty() ? 1 : groups_.back();
  if (states_.size() <= first) return;
  states_.pop_back();
}

bool StatePort::colorIsSaved(uint64_t serial) const {
  constexpr size_t few = 8;
  // Looks at no more than the last eight states, the current one included.
  return std::any_of(states_.end() - std::min(states_.size(), few), states_.end(),
                     [&](const DrawingState& saved) { return saved.colorSerial == serial; });
}

void StatePort::SetLineDash(double phase, std::vector<double> dashes) {
  LineStyle& line = changed().line;
  line.phase = phase;
  line.dashes = std::move(dashes);
}

void StatePort::SetTransfer(FunctionList functions) {
  functions.resize(4);
  recolored().transfer = std::move(functions);
}

void StatePort::SetColorServer(PaintRef paint, const Matrix& matrix, bool) {
  DrawingState& state = recolored();
  state.color = std::move(paint);
  // The paint's matrix applies first, then the current one.
  state.colorMatrix = matrix * state.matrix;
}

void StatePort::SetAlphaServer(PaintRef paint, const Matrix& matrix, bool alphaIsShape) {
  DrawingState& state = changed();
  state.mask = std::move(paint);
  state.maskMatrix = matrix * state.matrix;
  state.maskIsShape = alphaIsShape;
}

void StatePort::SetAlpha(double alpha, bool isShape) {
  // The comparison is false for NaN, which therefore becomes 0 like negative values.
  alpha = alpha > 0 ? std::min(alpha, 1.0) : 0;
  // Returning early keeps the colorSerial, so that cached colors stay valid when nothing changes.
  if (alpha == state().alpha && isShape == state().alphaIsShape) return;
  DrawingState& state = recolored();
  state.alpha = alpha;
  state.alphaIsShape = isShape;
}

/* Saves the state, then resets opacity, soft mask and blend mode for the group's content. */
void StatePort::StartTransparencyGroup(const Rect&, ColorSpaceRef, bool, bool) {
  keepError([&] {
    require(states_.size() < limits::savedStates, err::tooComplex);
    // Reserving first means that the later push_back to `groups_` cannot fail and leave a pushed
    // state without its group.
    groups_.reserve(groups_.size() + 1);
    states_.push_back(states_.back());
    groups_.push_back(states_.size());
    DrawingState& state = recolored();
    state.alpha = 1;
    state.mask = {};
    state.blend = BlendMode::normal;
  });
}

void StatePort::EndTransparencyGroup() {
  if (groups_.empty()) return;
  // Also drops states saved within the group and not restored. If 3 states existed before the
  // start, the group recorded 4, and this returns to 3.
  states_.resize(groups_.back() - 1);
  groups_.pop_back();
}

void StatePort::SetColorConvertOptions(DictionaryRef options) {
  DictionaryRef copy;
  keepError([&] {
    if (!options) return;
    copy = TAVMake<Dictionary>();
    copy->CopyEntries(*options);
  });
  // The port keeps its own dictionary, so later Set calls on the caller's do not reach it. Null
  // options clear the setting.
  recolored().colorOptions = std::move(copy);
}

}  // namespace tovk::graphics
