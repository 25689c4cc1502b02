#include "platform/graphics/convert.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace tovk::graphics {
namespace {

uint8_t byteOf(float v) { return static_cast<uint8_t>(std::clamp(v, 0.0f, 1.0f) * 255 + 0.5f); }

const ProfileRef& defaultProfile(ColorSpace::Family family, const ColorOptions& options) {
  static const ProfileRef none;
  switch (family) {
    case ColorSpace::gray: return options.gray;
    case ColorSpace::rgb: return options.rgb;
    case ColorSpace::cmyk: return options.cmyk;
    default: return none;
  }
}

/* Black is made of one number: a function of others is none for it. */
FunctionRef ofBlack(const FunctionRef& own, const FunctionRef& usual) {
  const FunctionRef& function = own ? own : usual;
  return function && function->inputs() == 1 && function->outputs() == 1 ? function : FunctionRef();
}

template <size_t inks>
void lookUpPixels(const uint8_t* table, const uint8_t* in, uint8_t* out, int count) {
  for (int i = 0; i < count; ++i) std::memcpy(out + i * inks, table + in[i] * inks, inks);
}

uint64_t bits(int count) { return (uint64_t{1} << count) - 1; }

}  // namespace

/* ---- The color engine ---- */

TAVRef<EngineTransform> EngineTransform::make(const ProfileRef& from, const ProfileRef& to,
                                              color::Intent intent) {
  const UMVInterface2* engine = TAVGet<UMVInterface2>();
  if (!engine) return {};
  const TAVRef<EngineTransform> made = TAVMake<EngineTransform>();
  made->from_ = from->space(), made->to_ = to->space();
  if (engine->MakeColorTransform(&made->transform_, from.get(), to.get(), static_cast<uint32_t>(intent)))
    return {};
  made->engine_ = engine;
  return made;
}

EngineTransform::~EngineTransform() {
  if (engine_) engine_->UnReferenceTransform(transform_);
}

void EngineTransform::one(uint16_t* in, uint16_t* out) const {
  auto layout = [](uint16_t* samples, color::Space space, BRSampleLayout& layout) {
    layout.components = static_cast<uint32_t>(color::channels(space));
    for (uint32_t i = 0; i < layout.components; ++i) layout.channels[i] = {samples + i, 8};
  };
  BRSampleLayout source, destination;
  layout(in, from_, source), layout(out, to_, destination);
  if (engine_->ApplyGeneral(transform_, &source, &destination, 1))
    std::fill_n(out, destination.components, uint16_t{0});
}

void EngineTransform::row(const uint8_t* in, uint8_t* out, int count) const {
  if (engine_->ApplyTransform(transform_, in, out, static_cast<uint32_t>(count), umvLayoutOf(from_),
                              umvLayoutOf(to_)))
    std::memset(out, 0, static_cast<size_t>(count) * color::channels(to_));
}

/* ---- Process colors ---- */

ProcessConverter::ProcessConverter(const ColorSpaceRef& from, const ColorSpaceRef& to,
                                   const ColorOptions& options)
    : from_(from),
      to_(to),
      inputs_(from->colorComponents()),
      outputs_(to->colorComponents()),
      undercolorRemoval_(ofBlack(from->undercolorRemoval, options.undercolorRemoval)),
      blackGeneration_(ofBlack(from->blackGeneration, options.blackGeneration)) {
  ProfileRef source = from->profile ? from->profile : defaultProfile(from->family, options);
  ProfileRef target = to->profile ? to->profile : options.destination;
  if (target && static_cast<ColorSpace::Family>(target->space()) != to->family) target = {};
  const bool sameFamily = from->family == to->family;
  /* Numbers that only one side explains mean the same on both, but for RGB, whose standard is known. */
  if (sameFamily && (options.keepsNumbers || (!source && !to->profile) ||
                     (from->family != ColorSpace::rgb && !(source && target))))
    copies_ = true;
  const bool isBlackInk = !source && from->family == ColorSpace::gray && to->family == ColorSpace::cmyk;
  if ((!source && !target) || isBlackInk) return;
  if (!source) source = sameFamily ? target : color::Profile::standard(spaceOf(from->family));
  if (!target) target = color::Profile::standard(spaceOf(to->family));
  if (sameFamily && source->equals(*target)) copies_ = true;
  if (copies_) return;
  transform_ = EngineTransform::make(source, target, options.intent);
}

void ProcessConverter::one(const float* in, float* out) const {
  if (transform_) {
    uint16_t encoded[4], converted[4];
    for (int i = 0; i < inputs_; ++i) {
      const Interval range = from_->rangeOf(i);
      const float part = from_->family != ColorSpace::lab ? (in[i] - range.low) / (range.high - range.low)
                         : i == 0                         ? in[0] / 100
                                  : (std::clamp(in[i], range.low, range.high) + 128) / 255;
      encoded[i] = static_cast<uint16_t>(std::clamp(part, 0.0f, 1.0f) * 65535 + 0.5f);
    }
    transform_->one(encoded, converted);
    for (int i = 0; i < outputs_; ++i) out[i] = static_cast<float>(converted[i]) / 65535;
    return;
  }
  float from[4];
  for (int i = 0; i < inputs_; ++i) {
    const Interval range = from_->rangeOf(i);
    from[i] = std::clamp((in[i] - range.low) / (range.high - range.low), 0.0f, 1.0f);
    if (!(from[i] >= 0)) from[i] = 0;
  }
  if (copies_)
    std::copy(from, from + inputs_, out);
  else
    formula(from, out);
  for (int i = 0; i < outputs_; ++i) out[i] = std::clamp(out[i], 0.0f, 1.0f);
}

void ProcessConverter::formula(const float* in, float* out) const {
  const ColorSpace::Family from = from_->family, to = to_->family;
  auto grayOf = [](float r, float g, float b) { return 0.3f * r + 0.59f * g + 0.11f * b; };
  auto toCmyk = [&](float r, float g, float b) {
    const float c = 1 - r, m = 1 - g, y = 1 - b, k = std::min({c, m, y});
    float black = k, removed = k;
    if (blackGeneration_) blackGeneration_->apply(&k, &black);
    if (undercolorRemoval_) undercolorRemoval_->apply(&k, &removed);
    out[0] = c - removed, out[1] = m - removed, out[2] = y - removed, out[3] = black;
  };
  if (to == ColorSpace::gray) {
    if (from == ColorSpace::gray)
      out[0] = in[0];
    else if (from == ColorSpace::cmyk)
      out[0] = 1 - std::min(1.0f, grayOf(in[0], in[1], in[2]) + in[3]);
    else
      out[0] = grayOf(in[0], in[1], in[2]);
  } else if (to == ColorSpace::cmyk) {
    if (from == ColorSpace::gray)
      out[0] = out[1] = out[2] = 0, out[3] = 1 - in[0];
    else if (from == ColorSpace::cmyk)
      std::copy(in, in + 4, out);
    else
      toCmyk(in[0], in[1], in[2]);
  } else {
    if (from == ColorSpace::gray)
      out[0] = out[1] = out[2] = in[0];
    else if (from == ColorSpace::cmyk)
      for (int i = 0; i < 3; ++i) out[i] = 1 - std::min(1.0f, in[i] + in[3]);
    else
      std::copy(in, in + 3, out);
  }
}

void ProcessConverter::row(const uint8_t* in, uint8_t* out, int count) const {
  if (copies_) {
    std::memcpy(out, in, static_cast<size_t>(count) * inputs_);
    return;
  }
  if (transform_ && from_->range.empty()) return transform_->row(in, out, count);
  /* Neighbours are often alike. */
  for (int i = 0; i < count; ++i, in += inputs_, out += outputs_) {
    if (i && std::memcmp(in, in - inputs_, inputs_) == 0) {
      std::memcpy(out, out - outputs_, outputs_);
      continue;
    }
    float values[4];
    for (int c = 0; c < inputs_; ++c) {
      const Interval range = from_->rangeOf(c);
      values[c] = range.low + in[c] / 255.0f * (range.high - range.low);
    }
    float parts[4];
    one(values, parts);
    for (int c = 0; c < outputs_; ++c) out[c] = byteOf(parts[c]);
  }
}

/* ---- Everything else ---- */

Converter::Converter(const ColorSpaceRef& from, const Inks& to, const ColorOptions& options)
    : from_(from),
      inputs_(from->colorComponents()),
      inks_(to.count()),
      process_(to.space->colorComponents()),
      additive_(to.space->family <= ColorSpace::rgb) {
  ColorSpaceRef meant = from->family == ColorSpace::indexed ? from->base : from;
  named_ = bits(process_);
  /* A surface of named inks takes colors of the same names as they are, and darkness from all others. */
  ColorSpaceRef target = to.space;
  if (!target->isProcess()) target = ColorSpace::device(ColorSpace::gray), darkens_ = true;

  if (!meant->isProcess()) {
    uint64_t named = 0;
    size_t nameless = 0;
    for (const CTAVStringAtom& colorant : meant->colorants) {
      const std::string_view name = colorant.text() ? colorant.text() : "";
      int ink = -1;
      if (name == "None")
        ++nameless;
      else if (name == "All")
        all_ = true;
      else if (!to.space->isProcess()) {
        const auto& own = to.space->colorants;
        const auto found = std::find(own.begin(), own.end(), colorant);
        if (found != own.end()) ink = static_cast<int>(found - own.begin());
      } else {
        const auto spot = std::find(to.spots.begin(), to.spots.end(), colorant);
        /* A spot ink called Red is not the red light of a screen. */
        const bool mayBeProcess = !additive_ || (meant->family == ColorSpace::separation && !meant->isSpot);
        if (spot != to.spots.end())
          ink = process_ + static_cast<int>(spot - to.spots.begin());
        else if (mayBeProcess)
          ink = to.space->inkNamed(colorant);
      }
      inkOf_.push_back(ink);
      if (ink >= 0) named |= uint64_t{1} << ink;
    }
    invisible_ = nameless == meant->colorants.size();
    const bool everyOne = std::count(inkOf_.begin(), inkOf_.end(), -1) == static_cast<ptrdiff_t>(nameless);
    if (all_)
      named_ = bits(inks_);
    else if (everyOne)
      named_ = named;
    else
      inkOf_.clear();
    if (all_ || everyOne)
      target = {};
    else
      meant = meant->base;
  }
  if (target && from->family == ColorSpace::deviceN && !from->tint)
    for (const ColorSpaceRef& channel : from->channels) channels_.emplace_back(channel, to, options);
  else if (target)
    processes_.emplace_back(meant, target, options);
}

void Converter::one(const float* in, uint8_t* out) const {
  float parts[2 * mostComponents];
  exact(in, parts);
  for (int ink = 0; ink < inks_; ++ink) out[ink] = byteOf(parts[ink]);
}

void Converter::exact(const float* in, float* out) const {
  const ColorSpace* space = from_.get();
  float values[mostComponents];
  if (space->family == ColorSpace::indexed) {
    const float place = in[0] > 0 ? std::min(in[0], 65535.0f) : 0;
    const int index = std::min(static_cast<int>(place), space->entries - 1);
    const uint8_t* entry = &space->table[static_cast<size_t>(index) * space->bytesPerEntry];
    space = space->base.get();
    for (int i = 0; i < space->colorComponents(); ++i) {
      const Interval range = space->rangeOf(i);
      values[i] = range.low + entry[i] / 255.0f * (range.high - range.low);
    }
    in = values;
  }
  const auto isLight = [&](int ink) { return additive_ && ink < process_; };
  for (int ink = 0; ink < inks_; ++ink) out[ink] = isLight(ink) ? 1.0f : 0.0f; /* paper */
  if (!channels_.empty()) {
    float layer[2 * mostComponents];
    for (size_t i = 0; i < channels_.size(); ++i) {
      channels_[i].exact(in + i, layer);
      for (int ink = 0; ink < inks_; ++ink)
        out[ink] = isLight(ink) ? out[ink] * layer[ink] : 1 - (1 - out[ink]) * (1 - layer[ink]);
    }
    return;
  }
  if (!processes_.empty()) {
    float alternate[mostComponents];
    if (!space->isProcess()) {
      space->tint->apply(in, alternate);
      in = alternate;
    }
    processes_[0].one(in, out);
    if (darkens_) out[0] = 1 - out[0];
    return;
  }
  auto put = [&](int ink, float tint) {
    const float part = tint > 0 ? std::min(tint, 1.0f) : 0;
    out[ink] = isLight(ink) ? 1 - part : part;
  };
  if (all_)
    for (int ink = 0; ink < inks_; ++ink) put(ink, in[0]);
  else
    for (size_t i = 0; i < inkOf_.size(); ++i)
      if (inkOf_[i] >= 0) put(inkOf_[i], in[i]);
}

void Converter::fromBytes(const uint8_t* in, uint8_t* out) const {
  float values[mostComponents];
  for (int i = 0; i < inputs_; ++i) {
    const Interval range = from_->rangeOf(i);
    values[i] =
        from_->family == ColorSpace::indexed ? in[i] : range.low + in[i] / 255.0f * (range.high - range.low);
  }
  one(values, out);
}

void Converter::row(const uint8_t* in, uint8_t* out, int count) const {
  if (inputs_ == 1) {
    if (table_.empty()) {
      table_.resize(static_cast<size_t>(256) * inks_);
      for (int v = 0; v < 256; ++v) {
        const uint8_t byte = static_cast<uint8_t>(v);
        fromBytes(&byte, &table_[static_cast<size_t>(v) * inks_]);
      }
    }
    const uint8_t* table = table_.data();
    if (inks_ == 1)
      for (int i = 0; i < count; ++i) out[i] = table[in[i]];
    else if (inks_ == 3)
      lookUpPixels<3>(table, in, out, count);
    else if (inks_ == 4)
      lookUpPixels<4>(table, in, out, count);
    else
      for (int i = 0; i < count; ++i, out += inks_)
        std::memcpy(out, table + static_cast<size_t>(in[i]) * inks_, inks_);
    return;
  }
  const bool direct = from_->isProcess() && !darkens_;
  if (direct && inks_ == process_) return processes_[0].row(in, out, count);
  if (direct) {
    uint8_t colors[256 * 4];
    for (int done = 0; done < count; done += 256) {
      const int now = std::min(256, count - done);
      processes_[0].row(in + done * inputs_, colors, now);
      std::memset(out, 0, static_cast<size_t>(now) * inks_);
      for (int i = 0; i < now; ++i, out += inks_) std::memcpy(out, colors + i * process_, process_);
    }
    return;
  }
  for (int i = 0; i < count; ++i, in += inputs_, out += inks_)
    if (i && std::memcmp(in, in - inputs_, inputs_) == 0)
      std::memcpy(out, out - inks_, inks_);
    else
      fromBytes(in, out);
}

std::vector<float> convertColor(const ColorSpaceRef& from, const ColorSpaceRef& to,
                                const std::vector<float>& color, const ColorOptions& options) {
  if (color.size() < static_cast<size_t>(from->colorComponents())) return {};
  std::vector<float> out(to->colorComponents());
  Converter(from, Inks{to, {}}, options).exact(color.data(), out.data());
  for (size_t i = 0; i < out.size(); ++i) {
    /* Lab numbers of the color engine have a range of their own. */
    const Interval range = to->family != ColorSpace::lab ? to->rangeOf(static_cast<int>(i))
                           : i                           ? Interval{-128, 127}
                                                         : Interval{0, 100};
    out[i] = range.low + out[i] * (range.high - range.low);
  }
  return out;
}

}  // namespace tovk::graphics
