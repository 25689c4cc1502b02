#include "platform/color/transform.h"

#include <lcms2.h>

#include <algorithm>
#include <list>
#include <utility>

#include "support/thread_block.h"

namespace tovk::color {
namespace {

struct Kept {
  ProfileRef from, to;
  Intent intent;
  Depth depth;
  bool compensation;
  TransformRef transform;
};

constexpr size_t mostKept = 32;

cmsUInt32Number formatOf(Space space, Depth depth) {
  const int bytes = depth == Depth::bits8 ? 1 : 2;
  switch (space) {
    case Space::gray: return COLORSPACE_SH(PT_GRAY) | CHANNELS_SH(1) | BYTES_SH(bytes);
    case Space::rgb: return COLORSPACE_SH(PT_RGB) | CHANNELS_SH(3) | BYTES_SH(bytes);
    case Space::cmyk: return COLORSPACE_SH(PT_CMYK) | CHANNELS_SH(4) | BYTES_SH(bytes);
    default: return COLORSPACE_SH(PT_Lab) | CHANNELS_SH(3) | BYTES_SH(bytes);
  }
}

}  // namespace
}  // namespace tovk::color

struct tovk::ColorState {
  std::list<color::Kept> kept; /* the latest first */
  bool compensation = true;
};

namespace tovk::color {

void start() { block().color = new ColorState; }
void stop() { delete std::exchange(block().color, nullptr); }

bool blackPointCompensation() { return block().color->compensation; }
void setBlackPointCompensation(bool on) { block().color->compensation = on; }

Transform::~Transform() { cmsDeleteTransform(handle_); }

TransformRef Transform::get(const ProfileRef& from, const ProfileRef& to, Intent intent, Depth depth) {
  if (!from || !to) return {};
  auto& [kept, compensation] = *block().color;
  const bool compensates = compensation; /* lambdas of older compilers take no parts of structures */
  const auto found = std::find_if(kept.begin(), kept.end(), [&](const Kept& k) {
    return k.from == from && k.to == to && k.intent == intent && k.depth == depth &&
           k.compensation == compensates;
  });
  if (found != kept.end()) {
    kept.splice(kept.begin(), kept, found);
    return found->transform;
  }
  const cmsUInt32Number flags =
      compensates && intent != Intent::absoluteColorimetric ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0;
  cmsHTRANSFORM handle =
      cmsCreateTransform(from->handle(), formatOf(from->space(), depth), to->handle(),
                         formatOf(to->space(), depth), static_cast<cmsUInt32Number>(intent), flags);
  if (!handle) return {};
  kept.push_front({from, to, intent, depth, compensates, TAVMake<Transform>(handle)});
  if (kept.size() > mostKept) kept.pop_back();
  return kept.front().transform;
}

void Transform::apply(const void* in, void* out, size_t pixels) const {
  cmsDoTransform(handle_, in, out, static_cast<cmsUInt32Number>(pixels));
}

}  // namespace tovk::color
