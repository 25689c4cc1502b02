/* Rasterizes soft masks. The mask's group is drawn where its BBox intersects the target area; elsewhere
 * the mask has the value of the backdrop alone. */
#include <array>
#include <cstring>

#include "platform/graphics/paints/replay_paint.h"
#include "platform/graphics/paints/replayer.h"
#include "platform/graphics/raster/pixel_rows.h"

namespace tovk::graphics {
namespace {

/* Computes the luminosity of `count` pixels by the device color formulas. */
void luminosities(ColorSpace::Family family, const uint8_t* colors, uint8_t* out, int count) {
  const auto weighted = [](const uint8_t* color) {
    return (77 * color[0] + 151 * color[1] + 28 * color[2] + 128) >> 8;
  };
  if (family == ColorSpace::gray) {
    std::memcpy(out, colors, count);
  } else if (family == ColorSpace::rgb) {
    for (int i = 0; i < count; ++i) out[i] = static_cast<uint8_t>(weighted(colors + 3 * i));
  } else {
    for (int i = 0; i < count; ++i)
      out[i] = static_cast<uint8_t>(255 - std::min(255, weighted(colors + 4 * i) + colors[4 * i + 3]));
  }
}

/* Renders the mask as gray values, which are the opacity. Colors are converted by the device formulas, even
 * if they have a profile. Through a profile, full black ink would not give 0, and so would not mask
 * completely, and RGB colors would become mixtures of inks that the formulas take for much darker ones. */
class MaskShader : public Shader {
 public:
  MaskShader(const SoftMaskPaint::Parts& parts, const ShaderTarget& target)
      : byAlpha_(parts.kind == SoftMaskPaint::alpha) {
    const Inks inks{
        parts.space->family == ColorSpace::lab ? ColorSpace::device(ColorSpace::rgb) : parts.space, {}};
    uint8_t backdrop[4] = {};
    if (!byAlpha_) {
      const std::vector<float> color = parts.backdrop.empty() ? parts.space->initialColor() : parts.backdrop;
      Converter(parts.space, inks, target.options).one(color.data(), backdrop);
      luminosities(inks.space->family, backdrop, &outside_, 1);
    }
    if (parts.transfer) tabulate(*parts.transfer);
    const IntRect area = target.area & pixelsOf((parts.matrix * target.matrix).map(parts.box));
    if (area.empty()) return;
    ShaderTarget plain = target;
    plain.options.ignoresProfiles = true;
    Replayer replayer(newSurface(area, inks, false), plain);
    replayer.play(*parts.group, target.matrix);
    group_ = replayer.take();
  }

  void row(int x, int y, int count, uint8_t* values, uint8_t* alpha) override {
    std::memset(alpha, 255, count);
    std::memset(values, outside_, count);
    if (const IntRect part = group_.bounds & IntRect{x, y, x + count, y + 1}; !part.empty()) {
      uint8_t* to = values + (part.x0 - x);
      const uint8_t* opacity = group_.at(group_.alpha, part.x0, y);
      if (byAlpha_) {
        std::memcpy(to, opacity, part.width());
      } else {
        /* The group is composited with the backdrop as a whole: its blend modes do not see the backdrop. */
        luminosities(group_.inks.space->family, group_.at(group_.colors[0], part.x0, y), to, part.width());
        for (int i = 0; i < part.width(); ++i)
          to[i] = static_cast<uint8_t>(times(to[i], opacity[i]) + times(outside_, 255 - opacity[i]));
      }
    }
    if (transfer_)
      for (int i = 0; i < count; ++i) values[i] = (*transfer_)[values[i]];
  }

 private:
  void tabulate(const Function& transfer) {
    transfer_.emplace();
    for (int value = 0; value < 256; ++value) {
      const float in = static_cast<float>(value) / 255;
      float out = 0;
      transfer.ApplyFunction(&in, &out);
      (*transfer_)[value] = byteOf(out);
    }
  }

  const bool byAlpha_;
  uint8_t outside_ = 0;
  Surface group_;
  std::optional<std::array<uint8_t, 256>> transfer_;
};

}  // namespace

TAVRef<SoftMaskPaint> SoftMaskPaint::make(Parts parts) {
  if (!parts.group || !parts.space || !parts.space->isProcess()) return {};
  if (!parts.backdrop.empty() && static_cast<int>(parts.backdrop.size()) < parts.space->NumColorComponents())
    return {};
  if (parts.transfer && (parts.transfer->GetDimIn() != 1 || parts.transfer->GetDimOut() != 1)) return {};
  return TAVMake<SoftMaskPaint>(std::move(parts));
}

std::unique_ptr<Shader> SoftMaskPaint::shader(const ShaderTarget& target) const {
  if (target.inks.count() != 1 || target.area.empty() ||
      !mayReplay(target, std::ssize(*parts.group), target.area))
    return nullptr;
  return std::make_unique<MaskShader>(parts, target);
}

}  // namespace tovk::graphics
