/*
 * Converts colors and rows of pixels to the inks of a surface. `Converter` picks its route when
 * constructed: it paints colorants directly on inks of the same name, mixes the colors of separate
 * channels, or converts a process color, after the tint transform if there is one.
 * `ProcessConverter` handles that last step by copying, by the color engine or by simple formulas.
 * `exact` follows the chosen route for one color, and `ConvertColors` adds shortcuts for rows.
 * Const methods fill `table_` and `labCodes_` on first use, so threads that share a converter must
 * take turns.
 */
#include "platform/graphics/convert.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/graphics/limits.h"
#include "platform/graphics/raster/pixel_rows.h"

namespace tovk::graphics {
namespace {

// This sizes the stack buffers below, so `tintRow`, and `processRow` when there are spot inks,
// must not get more pixels than this in one call.
constexpr int chunk = 256; /* pixels that are converted at a time */

/* The color engine takes L from 0 to 100, and a and b from -128 to 127, whatever range the space has. */
Interval engineRange(const ColorSpace& space, int component) {
  if (space.family != ColorSpace::lab) return space.GetRange(component);
  return component == 0 ? Interval{0, 100} : Interval{-128, 127};
}

const ProfileRef& defaultProfile(ColorSpace::Family family, const ColorOptions& options) {
  // The null profile is allocated once and never destroyed, so the returned reference stays valid
  // even while the program exits.
  static const auto& none = *new ProfileRef;
  switch (family) {
    case ColorSpace::gray: return options.gray;
    case ColorSpace::rgb: return options.rgb;
    case ColorSpace::cmyk: return options.cmyk;
    default: return none;
  }
}

/* Black generation and undercolor removal map one input to one output; other functions are ignored. */
FunctionRef blackFunction(const FunctionRef& own, const FunctionRef& usual) {
  // A space's own function takes precedence even when its dimensions are wrong; the result is then
  // null, not the usual function.
  const FunctionRef& function = own ? own : usual;
  return function && function->GetDimIn() == 1 && function->GetDimOut() == 1 ? function : FunctionRef();
}

// `count` must stay below 64, since a shift by the full width is undefined. Four inks give 15, the
// bits 0 to 3.
uint64_t lowBits(int count) { return (uint64_t{1} << count) - 1; }

}  // namespace

/* ---- The color engine ---- */

TAVRef<EngineTransform> EngineTransform::make(const ProfileRef& from, const ProfileRef& to,
                                              color::Intent intent) {
  const UMVInterface2* engine = UMVGetInterface();
  if (!engine) return {};
  const TAVRef<EngineTransform> made = TAVMake<EngineTransform>();
  made->from_ = from->space();
  made->to_ = to->space();
  // A nonzero result means failure. `engine_` is set only after success, so the destructor doesn't
  // release a transform that was never made.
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
  layout(in, from_, source);
  layout(out, to_, destination);
  // On failure the output is zeroed, so the caller doesn't read uninitialized samples.
  if (engine_->ApplyGeneral(transform_, &source, &destination, 1))
    std::fill_n(out, destination.components, uint16_t{0});
}

void EngineTransform::row(const uint8_t* in, uint8_t* out, int count) const {
  // A failed row also becomes zeros, which is black on a gray or RGB surface but blank paper in
  // CMYK.
  if (engine_->ApplyTransform(transform_, in, out, static_cast<uint32_t>(count), umvLayoutOf(from_),
                              umvLayoutOf(to_)))
    std::memset(out, 0, static_cast<size_t>(count) * color::channels(to_));
}

/* ---- Process colors ---- */

ProcessConverter::ProcessConverter(const ColorSpaceRef& from, const ColorSpaceRef& to,
                                   const ColorOptions& options)
    : from_(from),
      to_(to),
      inputs_(from->NumColorComponents()),
      outputs_(to->NumColorComponents()),
      undercolorRemoval_(blackFunction(from->undercolorRemoval, options.undercolorRemoval)),
      blackGeneration_(blackFunction(from->blackGeneration, options.blackGeneration)) {
  const bool sameFamily = from->family == to->family;
  // Without profiles, equal families copy and others use `formula`. Lab is left out because
  // `formula` has no case for it.
  if (options.ignoresProfiles && from->family != ColorSpace::lab) {
    copies_ = sameFamily;
    return;
  }
  ProfileRef source = from->profile ? from->profile : defaultProfile(from->family, options);
  ProfileRef target = to->profile ? to->profile : options.destination;
  // A destination profile for another family can't describe `to`, so it counts as missing.
  if (target && static_cast<ColorSpace::Family>(target->space()) != to->family) target = {};
  /* Within one color family, values are copied in three cases: the options ask for it; neither `source`
   * nor the space `to` has a profile; or the family is not RGB and one side lacks a profile. Otherwise the
   * side without a profile gets a default one below. */
  if (sameFamily && (options.keepsNumbers || (!source && !to->profile) ||
                     (from->family != ColorSpace::rgb && !(source && target))))
    copies_ = true;
  // Gray without a profile goes to black ink alone through `formula`: gray 0.25 becomes 0, 0, 0,
  // 0.75.
  const bool isBlackInk = !source && from->family == ColorSpace::gray && to->family == ColorSpace::cmyk;
  if ((!source && !target) || isBlackInk) return;
  // At least one profile exists here. Within one family a missing source borrows the target's
  // profile, so the comparison below turns the conversion into a copy. A missing target gets the
  // standard profile instead, so calibrated RGB is still converted.
  if (!source) source = sameFamily ? target : color::Profile::standard(spaceOf(from->family));
  if (!target) target = color::Profile::standard(spaceOf(to->family));
  if (sameFamily && source->equals(*target)) copies_ = true;
  // `one` tests `transform_` before `copies_`, so a converter that copies must not have a
  // transform.
  if (copies_) return;
  /* sGray and sRGB have the same tone curve, so `transform_` stays null and the gray value is copied to R,
   * G and B. Most pages need no other conversion. */
  if (from->family == ColorSpace::gray && target->equals(*color::Profile::sRgb()) &&
      source->equals(*color::Profile::sGray()))
    return;
  // This is null if the engine is absent or refuses the profiles, and colors then go through
  // `formula`.
  transform_ = EngineTransform::make(source, target, options.intent);
}

void ProcessConverter::one(const float* in, float* out) const {
  if (transform_) {
    uint16_t encoded[4], converted[4];
    for (int i = 0; i < inputs_; ++i) {
      const Interval range = from_->GetRange(i);
      // Values are limited to the space's own range, then measured against the engine's. With a
      // from -100 to 100, 120 becomes 100, which is 228/255 of the way from -128 to 127 and is
      // encoded as 58596.
      const float part = engineRange(*from_, i).partOf(std::clamp(in[i], range.low, range.high));
      encoded[i] = static_cast<uint16_t>(part > 0 ? std::min(part, 1.0f) * 65535 + 0.5f : 0);
    }
    transform_->one(encoded, converted);
    // These are parts of the engine's range, from 0 to 1, even for Lab; `ConvertOneColor` scales
    // them back to real units.
    for (int i = 0; i < outputs_; ++i) out[i] = static_cast<float>(converted[i]) / 65535;
    return;
  }
  float from[4];
  for (int i = 0; i < inputs_; ++i) {
    const Interval range = from_->GetRange(i);
    from[i] = std::clamp((in[i] - range.low) / (range.high - range.low), 0.0f, 1.0f);
    // A range of zero width can give 0/0, and `clamp` lets NaN through; this test is true for NaN
    // and replaces it with 0.
    if (!(from[i] >= 0)) from[i] = 0;
  }
  if (copies_)
    std::copy(from, from + inputs_, out);
  else
    formula(from, out);
  // An undercolor removal function can take away more than an ink has, such as 0.3 from 0.2, which
  // would leave a negative value.
  for (int i = 0; i < outputs_; ++i) out[i] = std::clamp(out[i], 0.0f, 1.0f);
}

void ProcessConverter::formula(const float* in, float* out) const {
  const ColorSpace::Family from = from_->family, to = to_->family;
  auto grayOf = [](float r, float g, float b) { return 0.3f * r + 0.59f * g + 0.11f * b; };
  auto toCmyk = [&](float r, float g, float b) {
    // Without functions, the shared part of the three inks moves to black: RGB 0.2, 0.5, 0.8 gives
    // C 0.8, M 0.5, Y 0.2, and then 0.6, 0.3, 0 with black 0.2.
    const float c = 1 - r, m = 1 - g, y = 1 - b, k = std::min({c, m, y});
    float black = k, removed = k;
    if (blackGeneration_) blackGeneration_->ApplyFunction(&k, &black);
    if (undercolorRemoval_) undercolorRemoval_->ApplyFunction(&k, &removed);
    std::ranges::copy(std::array{c - removed, m - removed, y - removed, black}, out);
  };
  if (to == ColorSpace::gray) {
    // The weights add up to 1, so white stays 1. CMYK adds its black to the weighted inks and
    // stops at full: 0, 1, 0, 0.2 gives 0.79 of ink, or gray 0.21.
    if (from == ColorSpace::gray)
      out[0] = in[0];
    else if (from == ColorSpace::cmyk)
      out[0] = 1 - std::min(1.0f, grayOf(in[0], in[1], in[2]) + in[3]);
    else
      out[0] = grayOf(in[0], in[1], in[2]);
  } else if (to == ColorSpace::cmyk) {
    if (from == ColorSpace::gray)
      std::ranges::copy(std::array{0.0f, 0.0f, 0.0f, 1 - in[0]}, out);
    else if (from == ColorSpace::cmyk)
      std::copy(in, in + 4, out);
    else
      toCmyk(in[0], in[1], in[2]);
  } else {
    // From CMYK, black is added to each ink and capped at 1, so cyan 0.3 with black 0.8 leaves no
    // red.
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
    // Copying implies equal families, so a pixel has the same size on both sides.
    std::memcpy(out, in, static_cast<size_t>(count) * inputs_);
    return;
  }
  // The engine takes bytes as spanning the full range. If a space's range ends at 0.5, byte 255
  // means 0.5, so such pixels must be decoded first, by `labRow` or the loop below.
  if (transform_ && from_->range.empty()) return transform_->row(in, out, count);
  if (transform_ && from_->family == ColorSpace::lab) return labRow(in, out, count);
  /* Reuse the previous result when a pixel equals its left neighbor. */
  for (int i = 0; i < count; ++i, in += inputs_, out += outputs_) {
    if (i && std::memcmp(in, in - inputs_, inputs_) == 0) {
      std::memcpy(out, out - outputs_, outputs_);
      continue;
    }
    float values[4];
    for (int c = 0; c < inputs_; ++c) values[c] = from_->GetRange(c).atByte(in[c]);
    float parts[4];
    one(values, parts);
    for (int c = 0; c < outputs_; ++c) out[c] = byteOf(parts[c]);
  }
}

void ProcessConverter::labRow(const uint8_t* in, uint8_t* out, int count) const {
  constexpr int channels = 3;
  // Each component gets a table from its byte to the engine's byte, so no pixel needs floating
  // point. Starting at the current size builds the tables only once. With a from -100 to 100, byte
  // 255 means 100, which the engine writes as 228.
  for (int c = static_cast<int>(labCodes_.size()); c < channels; ++c) {
    std::array<uint8_t, 256>& codes = labCodes_.emplace_back();
    for (int byte = 0; byte < 256; ++byte)
      codes[byte] = byteOf(engineRange(*from_, c).partOf(from_->GetRange(c).atByte(byte)));
  }
  uint8_t coded[chunk * channels];
  for (int done = 0; done < count; done += chunk) {
    const int pixels = std::min(chunk, count - done);
    for (int i = 0; i < pixels; ++i)
      for (int c = 0; c < channels; ++c) coded[i * channels + c] = labCodes_[c][*in++];
    transform_->row(coded, out + done * outputs_, pixels);
  }
}

/* ---- All color spaces ---- */

Converter::Converter(const ColorSpaceRef& from, const Inks& to, const ColorOptions& options)
    : from_(from),
      inputs_(from->NumColorComponents()),
      inks_(to.count()),
      process_(to.space->NumColorComponents()),
      additive_(to.space->family <= ColorSpace::rgb) {
  // By default a color sets the process inks and no spot inks; `matchColorants` replaces this when
  // it can paint directly.
  named_ = lowBits(process_);
  // A surface whose own space is Separation or DeviceN has no process inks. Colors that match none
  // of its colorants are turned to gray, and their darkness goes to its first ink.
  darkens_ = !to.space->isProcess();
  ColorSpaceRef source = from->family == ColorSpace::indexed ? from->base : from;
  if (!source->isProcess()) {
    // Returning here leaves `channels_` and `processes_` empty, which is how `exact` knows to use
    // `inkOf_`.
    if (matchColorants(*source, to)) return;
    source = source->base;
  }
  // Without a tint transform, each colorant gets its own converter, which may in turn match an ink
  // or use that colorant's own tint transform.
  if (from->family == ColorSpace::deviceN && !from->tint)
    for (const ColorSpaceRef& channel : from->channels) channels_.emplace_back(channel, to, options);
  else
    processes_.emplace_back(source, darkens_ ? ColorSpace::device(ColorSpace::gray) : to.space, options);
}

/* Returns the index of the ink in `to` that is named `colorant`, or -1. */
int Converter::inkNamed(const CTAVStringAtom& colorant, const ColorSpace& source, const Inks& to) const {
  const std::vector<CTAVStringAtom>& names = darkens_ ? to.space->colorants : to.spots;
  // Spot inks follow the process inks, so the second spot of a CMYK surface is ink 5.
  if (const auto found = std::ranges::find(names, colorant); found != names.end())
    return static_cast<int>(found - names.begin()) + (darkens_ ? 0 : process_);
  /* A spot color named Red must not match the red component of an RGB surface. */
  const bool mayBeProcess = !additive_ || (source.family == ColorSpace::separation && !source.isSpot);
  return mayBeProcess ? to.space->inkNamed(colorant) : -1;
}

/* Maps each colorant of `source` to an ink of `to`, in `inkOf_`. Returns whether every colorant can be
 * painted directly, so that the tint transform is not needed. */
bool Converter::matchColorants(const ColorSpace& source, const Inks& to) {
  uint64_t matched = 0;
  bool allMatched = true;
  for (const CTAVStringAtom& colorant : source.colorants) {
    const std::string_view name = colorant.text() ? colorant.text() : "";
    const int ink = name == "None" || name == "All" ? -1 : inkNamed(colorant, source, to);
    // Colorants without an ink are stored too, as -1, so that positions here match those of the
    // input components.
    inkOf_.push_back(ink);
    all_ |= name == "All";
    // None counts as matched because it paints nothing. On CMYK, Cyan and None give inks 0 and -1,
    // and `named_` is 1.
    allMatched &= ink >= 0 || name == "None";
    if (ink >= 0) matched |= uint64_t{1} << ink;
  }
  invisible_ = source.marksNothing();
  if (all_ || allMatched) named_ = all_ ? lowBits(inks_) : matched;
  return all_ || allMatched;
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
    // From here on the color is one of the base space, in the base's own units, so the routes
    // below need no Indexed case.
    const uint8_t* entry = space->entryAt(in[0]);
    space = space->base.get();
    for (int i = 0; i < space->NumColorComponents(); ++i) values[i] = space->GetRange(i).atByte(entry[i]);
    in = values;
  }
  const auto isLight = [&](int ink) { return additive_ && ink < process_; };
  for (int ink = 0; ink < inks_; ++ink) out[ink] = isLight(ink) ? 1.0f : 0.0f; /* start with blank paper */
  if (!channels_.empty()) {
    float layer[2 * mostComponents];
    for (size_t i = 0; i < channels_.size(); ++i) {
      // Each channel has a single component, so channel `i` reads just the value at `in + i`.
      channels_[i].exact(in + i, layer);
      // Light multiplies, and ink covers part of what is still bare: two layers of 0.5 leave 0.25
      // of the light, or give 0.75 of the ink. The order of the channels doesn't matter.
      for (int ink = 0; ink < inks_; ++ink)
        out[ink] = isLight(ink) ? out[ink] * layer[ink] : 1 - (1 - out[ink]) * (1 - layer[ink]);
    }
    return;
  }
  if (!processes_.empty()) {
    float alternate[mostComponents];
    if (!space->isProcess()) {
      space->tint->ApplyFunction(in, alternate);
      in = alternate;
    }
    // This fills only the process inks, so spot inks keep the 0 of blank paper. When `darkens_` is
    // set it writes one gray value, and gray 0.3 then becomes 0.7 of the first ink.
    processes_[0].one(in, out);
    if (darkens_) out[0] = 1 - out[0];
    return;
  }
  auto put = [&](int ink, float tint) {
    // The comparison also turns NaN into 0. On an additive ink, full tint means no light, so a
    // tint of 1 stores 0.
    const float part = tint > 0 ? std::min(tint, 1.0f) : 0;
    out[ink] = isLight(ink) ? 1 - part : part;
  };
  // All puts its first tint on every ink, spots included. Otherwise, if two colorants share an
  // ink, the later one wins.
  if (all_)
    for (int ink = 0; ink < inks_; ++ink) put(ink, in[0]);
  else
    for (size_t i = 0; i < inkOf_.size(); ++i)
      if (inkOf_[i] >= 0) put(inkOf_[i], in[i]);
}

void Converter::fromBytes(const uint8_t* in, uint8_t* out) const {
  float values[mostComponents];
  // An index byte is the index itself, while any other byte is a fraction of its component's
  // range.
  for (int i = 0; i < inputs_; ++i)
    values[i] = from_->family == ColorSpace::indexed ? in[i] : from_->GetRange(i).atByte(in[i]);
  one(values, out);
}

void Converter::lookUpRow(const uint8_t* in, uint8_t* out, int count) const {
  // A single input byte has only 256 possible values, so each is converted once and every later
  // row is just a lookup.
  if (table_.empty()) {
    table_.resize(static_cast<size_t>(256) * inks_);
    for (int value = 0; value < 256; ++value) {
      const uint8_t byte = static_cast<uint8_t>(value);
      fromBytes(&byte, &table_[static_cast<size_t>(value) * inks_]);
    }
  }
  const uint8_t* table = table_.data();
  withPixelSize(inks_, [&](auto bytes) {
    for (int i = 0; i < count; ++i) std::memcpy(out + i * bytes, table + in[i] * bytes, bytes);
  });
}

/* Converts a row of process colors, in the source space or its alternate. The surface's spot inks are set
 * to 0. */
void Converter::processRow(const uint8_t* in, uint8_t* out, int count) const {
  if (inks_ == process_) return processes_[0].row(in, out, count);
  // The process converter writes pixels without gaps, so they go to a buffer first and are then
  // spread out. With CMYK and one spot, pixel `i` starts at byte 5 * i and its fifth byte stays 0.
  uint8_t colors[chunk * 4];
  processes_[0].row(in, colors, count);
  std::memset(out, 0, static_cast<size_t>(count) * inks_);
  for (int i = 0; i < count; ++i) std::memcpy(out + i * inks_, colors + i * process_, process_);
}

/* Converts a row through the tint transform, evaluating each run of equal pixels once. */
void Converter::tintRow(const uint8_t* in, uint8_t* out, int count) const {
  const Function& tint = *from_->tint;
  // A costly function is sampled at intervals to limit the work. If its cost is three times the
  // limit, pixels 0, 4, 8 and so on are examined, and those between take the color of the run they
  // fall in. Below the limit every pixel is examined.
  const int shortestRun = 1 + tint.cost() / limits::imageStepsPerPixel;
  float tints[chunk * mostComponents], results[chunk * mostComponents];
  int starts[chunk + 1], runs = 0;
  for (int i = 0; i < count; i += shortestRun) {
    const uint8_t* pixel = in + i * inputs_;
    if (runs > 0 && std::equal(pixel, pixel + inputs_, in + starts[runs - 1] * inputs_)) continue;
    for (int c = 0; c < inputs_; ++c) tints[runs * inputs_ + c] = pixel[c] * (1.0f / 255);
    starts[runs++] = i;
  }
  // The end of the last run is stored as one more start, hence the extra element in `starts`.
  starts[runs] = count;
  tint.ApplyFunction(tints, results, runs);

  uint8_t alternates[chunk * 4], colors[chunk * 2 * mostComponents];
  const ColorSpace& alternate = *from_->base;
  // The function's results are in the alternate's units, so L 50 becomes half of the byte range.
  // They are read in steps of `GetDimOut`, which may exceed the components used.
  for (int c = 0, components = alternate.NumColorComponents(); c < components; ++c)
    for (int run = 0; run < runs; ++run)
      alternates[run * components + c] =
          byteOf(alternate.GetRange(c).partOf(results[run * tint.GetDimOut() + c]));
  processRow(alternates, colors, runs);
  withPixelSize(inks_, [&](auto bytes) {
    for (int run = 0; run < runs; ++run)
      for (int i = starts[run]; i < starts[run + 1]; ++i)
        std::memcpy(out + i * bytes, colors + run * bytes, bytes);
  });
}

void Converter::ConvertColors(const uint8_t* in, uint8_t* out, int count) const {
  // Gray, Separation and Indexed pixels all end here, so the routes below have at least two
  // components per pixel.
  if (inputs_ == 1) return lookUpRow(in, out, count);
  const bool byProcess = !processes_.empty() && !darkens_;
  // With no spot inks to clear, the row needs no buffer here and can be converted whole; the other
  // process routes go chunk by chunk.
  if (byProcess && from_->isProcess() && inks_ == process_) return processes_[0].row(in, out, count);
  if (byProcess) {
    const auto convert = from_->isProcess() ? &Converter::processRow : &Converter::tintRow;
    for (int done = 0; done < count; done += chunk)
      (this->*convert)(in + done * inputs_, out + done * inks_, std::min(chunk, count - done));
    return;
  }
  // This is left for colorants painted directly, mixed channels and surfaces without process inks.
  // Only a pixel that differs from its left neighbor is converted.
  for (int i = 0; i < count; ++i, in += inputs_, out += inks_)
    if (i && std::memcmp(in, in - inputs_, inputs_) == 0)
      std::memcpy(out, out - inks_, inks_);
    else
      fromBytes(in, out);
}

std::vector<float> ConvertOneColor(const ColorSpaceRef& from, const ColorSpaceRef& to,
                                   const std::vector<float>& color, const ColorOptions& options) {
  // A color with too few components gives an empty result; extra components are ignored.
  if (color.size() < static_cast<size_t>(from->NumColorComponents())) return {};
  std::vector<float> out(to->NumColorComponents());
  Converter(from, Inks{to, {}}, options).exact(color.data(), out.data());
  for (size_t i = 0; i < out.size(); ++i) {
    // `exact` returns parts from 0 to 1, and for Lab these refer to the engine's range, not the
    // space's own: L 0.5 becomes 50 and a 0.5 becomes -0.5.
    const Interval range = engineRange(*to, static_cast<int>(i));
    out[i] = range.low + out[i] * (range.high - range.low);
  }
  return out;
}

}  // namespace tovk::graphics
