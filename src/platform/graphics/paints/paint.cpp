/*
 * Converts one constant color to the target's inks when a shader is made, so that each row is only
 * a copy of those bytes plus one alpha value.
 */
#include "platform/graphics/paints/paint.h"

#include <cstring>

namespace tovk::graphics {

uint64_t Paint::namedInks(const ShaderTarget& target) const {
  // Without a color space there is nothing to convert, so all 64 bits are set.
  return space ? Converter(space, target.inks, target.options).named() : ~uint64_t{0};
}

TAVRef<ConstantPaint> ConstantPaint::make(ColorSpaceRef space, std::vector<float> values) {
  if (!space || static_cast<int>(values.size()) < space->NumComponents()) return {};
  // Surplus values are dropped; too few were refused above.
  values.resize(space->NumComponents());
  return TAVMake<ConstantPaint>(std::move(space), std::move(values));
}

std::unique_ptr<Shader> ConstantPaint::shader(const ShaderTarget& target) const {
  class Solid : public Shader {
   public:
    Solid(const ConstantPaint& paint, const ShaderTarget& target) : color_(target.inks.count()) {
      const Converter converter(paint.space, target.inks, target.options);
      converter.one(paint.values.data(), color_.data());
      // Rounds to nearest: an alpha of 0.5 gives 127.5 + 0.5, stored as 128.
      alpha_ =
          converter.invisible() ? 0 : static_cast<int>(std::clamp(paint.alpha(), 0.0f, 1.0f) * 255 + 0.5f);
    }
    void row(int, int, int count, uint8_t* colors, uint8_t* alpha) override {
      std::memset(alpha, alpha_, count);
      // With a single ink, pixels are single bytes and one fill does the row.
      if (color_.size() == 1)
        std::memset(colors, color_[0], count);
      else
        for (; count > 0; --count, colors += color_.size()) std::memcpy(colors, color_.data(), color_.size());
    }

   private:
    std::vector<uint8_t> color_;
    int alpha_;
  };
  return std::make_unique<Solid>(*this, target);
}

}  // namespace tovk::graphics
