/*
 * Creates color transforms between two profiles, keeps the recent ones in a cache, and runs them
 * on 8-bit or 16-bit pixels. `start` must run before `get`, which uses the cache in the block's
 * color state. A transform opens its exact engine handle when constructed and the faster ones at
 * first use. The exact handle is also the reference for the other paths: it tests whether white is
 * kept, whether RGB can be copied, and fills the ink table.
 */
#include "platform/color/transform.h"

#include <lcms2.h>

#include <algorithm>
#include <cstring>
#include <list>
#include <utility>

#include "support/errors.h"
#include "support/thread_block.h"

namespace tovk::color {
namespace {

// When the cache is full, the least recently used transform leaves it; callers that hold a
// reference can go on using it.
constexpr size_t mostKept = 32;

cmsUInt32Number formatOf(Space space, int bytes) {
  switch (space) {
    case Space::gray: return COLORSPACE_SH(PT_GRAY) | CHANNELS_SH(1) | BYTES_SH(bytes);
    case Space::rgb: return COLORSPACE_SH(PT_RGB) | CHANNELS_SH(3) | BYTES_SH(bytes);
    case Space::cmyk: return COLORSPACE_SH(PT_CMYK) | CHANNELS_SH(4) | BYTES_SH(bytes);
    default: return COLORSPACE_SH(PT_Lab) | CHANNELS_SH(3) | BYTES_SH(bytes);
  }
}

/* The sample of white in component `component`. */
template <class Sample>
Sample whiteOf(Space space, int component) {
  // `middle` is the code for a = 0 or b = 0 in Lab: 128 for 8 bits, and 65535 / 255 * 128 = 32896
  // for 16 bits.
  constexpr Sample most = static_cast<Sample>(~0u), middle = most / 255 * 128;
  return space == Space::cmyk ? 0 : space == Space::lab && component > 0 ? middle : most;
}

}  // namespace
}  // namespace tovk::color

struct tovk::ColorState {
  std::list<color::TransformRef> kept; /* cache, most recently used first */
  bool compensation = true;
};

namespace tovk::color {

void start() { block().color = new ColorState; }
void stop() { delete std::exchange(block().color, nullptr); }

bool blackPointCompensation() { return block().color->compensation; }
void setBlackPointCompensation(bool on) { block().color->compensation = on; }

void Transform::Close::operator()(void* handle) const { cmsDeleteTransform(handle); }

// `open` reads `ends`, so `ends` must be initialized before `exact_`; the order of the members in
// the class decides that.
Transform::Transform(Ends given) : ends(std::move(given)), exact_(open(2, cmsFLAGS_NOOPTIMIZE)) {
  if (!exact_ || ends.intent == Intent::absoluteColorimetric) return;
  // 2048 of 65535, about 3 % or 8 steps of an 8-bit sample. A white that shifts further is taken
  // as intended and is not replaced.
  constexpr int slightTint = 0x0800;
  const Space from = ends.from->space(), to = ends.to->space();
  uint16_t white[4], out[4];
  for (int c = 0; c < channels(from); ++c) white[c] = whiteOf<uint16_t>(from, c);
  cmsDoTransform(exact_.get(), white, out, 1);
  keepsWhite_ = true;
  for (int c = 0; c < channels(to); ++c)
    keepsWhite_ &= std::abs(out[c] - whiteOf<uint16_t>(to, c)) <= slightTint;
}

/* Replaces the result for white. The engine does so itself only when it may use a grid of colors. */
template <class Sample>
void Transform::keepWhite(const Sample* in, Sample* out, size_t pixels) const {
  // The loop below reads `in` after the conversion, so the output must not have overwritten it.
  if (!keepsWhite_) return;
  const Space from = ends.from->space(), to = ends.to->space();
  const int inputs = channels(from), outputs = channels(to);
  for (; pixels > 0; --pixels, in += inputs, out += outputs) {
    bool isWhite = true;
    for (int c = 0; c < inputs; ++c) isWhite &= in[c] == whiteOf<Sample>(from, c);
    for (int c = 0; isWhite && c < outputs; ++c) out[c] = whiteOf<Sample>(to, c);
  }
}

Transform::Handle Transform::open(int sampleBytes, uint32_t flags) const {
  if (ends.compensation && ends.intent != Intent::absoluteColorimetric)
    flags |= cmsFLAGS_BLACKPOINTCOMPENSATION;
  // A deferred source is asked only for its quicker handle. Either handle may be null, which gives
  // a null transform.
  if (!ends.from->handleAsSource() || !ends.to->handle()) return {};
  return Handle(cmsCreateTransform(ends.from->handleAsSource(), formatOf(ends.from->space(), sampleBytes),
                                   ends.to->handle(), formatOf(ends.to->space(), sampleBytes),
                                   static_cast<cmsUInt32Number>(ends.intent), flags));
}

TransformRef Transform::get(const ProfileRef& from, const ProfileRef& to, Intent intent) {
  if (!from || !to) return {};
  std::list<TransformRef>& kept = block().color->kept;
  // The compensation setting is part of the key, so changing it never brings back a transform made
  // under the other setting.
  const Ends ends{from, to, intent, blackPointCompensation()};
  const auto found =
      std::find_if(kept.begin(), kept.end(), [&](const TransformRef& one) { return one->ends == ends; });
  if (found != kept.end()) {
    // `splice` relinks the entry without copying it, so `found` stays valid.
    kept.splice(kept.begin(), kept, found);
    return *found;
  }
  const TransformRef made = TAVMake<Transform>(ends);
  // A failed transform is not kept in the cache.
  if (!made->exact_) return {};
  kept.push_front(made);
  if (kept.size() > mostKept) kept.pop_back();
  return made;
}

void Transform::applyToOne(const uint16_t* in, uint16_t* out) const {
  cmsDoTransform(exact_.get(), in, out, 1);
  keepWhite(in, out, 1);
}

/* Keeps the tone curves out of the engine's coarse grid, which would flatten their steep dark ends. */
constexpr uint32_t separateCurves = cmsFLAGS_CLUT_PRE_LINEARIZATION | cmsFLAGS_CLUT_POST_LINEARIZATION;

void Transform::apply(const uint16_t* in, uint16_t* out, size_t pixels) const {
  /* In Lab, white and black lie between two nodes of the grid, which would tint them. */
  const bool isLab = ends.from->space() == Space::lab;
  // If this handle cannot be opened, the exact one does the work, and white is then replaced here.
  if (!deep_ && !isLab) deep_ = open(2, separateCurves);
  cmsDoTransform(deep_ ? deep_.get() : exact_.get(), in, out, static_cast<cmsUInt32Number>(pixels));
  if (!deep_) keepWhite(in, out, pixels);
}

/* Returns whether the transform leaves RGB colors practically unchanged. That is common: most RGB profiles
 * in documents are equivalent to sRGB. Only matrix profiles are tested, since a few trial colors suffice
 * for them. */
bool Transform::changesNothing() const {
  if (ends.from->space() != Space::rgb || ends.to->space() != Space::rgb) return false;
  if (!ends.from->isSimple() || !ends.to->isSimple()) return false;
  // 385, or one and a half steps of an 8-bit sample, since one step is 257.
  constexpr int tolerance = 257 * 3 / 2;
  // The bits of `corner` choose which components get the full level; the others get a quarter of
  // it. Corner 1 at level 0xFFFF tries (65535, 16383, 16383), and corner 7 tries grays. That makes
  // 7 * 16 = 112 colors at most.
  for (int corner = 1; corner < 8; ++corner)
    for (int level = 0; level <= 0xFFFF; level += 0x1111) {
      uint16_t in[3], out[3];
      for (int c = 0; c < 3; ++c) in[c] = static_cast<uint16_t>(corner >> c & 1 ? level : level / 4);
      applyToOne(in, out);
      for (int c = 0; c < 3; ++c)
        if (std::abs(in[c] - out[c]) > tolerance) return false;
    }
  return true;
}

void Transform::chooseMethod() const {
  // The copy is tested first because it is the cheapest path. The comparison with Space::rgb below
  // relies on the order of the enum and means gray or RGB.
  if (changesNothing()) {
    method_ = Method::copy;
  } else if (ends.from->space() == Space::cmyk && ends.to->space() <= Space::rgb) {
    // The callback holds `this`, so the table must not outlive the transform or be handed to
    // another one.
    inkTable_ = std::make_unique<InkTable>(
        channels(ends.to->space()), [this](const uint16_t* in, uint16_t* out) { applyToOne(in, out); });
    method_ = Method::inkTable;
  } else {
    // Lab avoids the grid for the reason given in the 16-bit `apply`, and gray keeps its curves
    // separate; other spaces take the engine's defaults.
    bytes_ = open(1, ends.from->space() == Space::lab    ? cmsFLAGS_NOOPTIMIZE
                     : ends.from->space() == Space::gray ? separateCurves
                                                         : 0);
    // The exact handle was opened from the same profiles, so a failure here is put down to memory.
    require(bytes_ != nullptr, err::outOfMemory);
    method_ = Method::engine;
  }
}

void Transform::apply(const uint8_t* in, uint8_t* out, size_t pixels) const {
  if (method_ == Method::undecided) chooseMethod();
  if (method_ == Method::copy)
    std::memmove(out, in, 3 * pixels);
  else if (method_ == Method::inkTable)
    inkTable_->apply(in, out, pixels);
  else
    cmsDoTransform(bytes_.get(), in, out, static_cast<cmsUInt32Number>(pixels));
  // Only Lab needs this: its handle uses no grid, so the engine does not restore white. Ink table
  // nodes get it through `applyToOne`.
  if (ends.from->space() == Space::lab) keepWhite(in, out, pixels);
}

}  // namespace tovk::color
