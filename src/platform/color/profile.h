/* ICC profiles, read from data or made from the parameters of a calibrated color space. */
#pragma once

#include <mutex>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "platform/tav/object.h"

namespace tovk::color {

enum class Space { gray, rgb, cmyk, lab };
inline int channels(Space space) { return space == Space::gray ? 1 : space == Space::cmyk ? 4 : 3; }

/* Rendering intents, numbered as in ICC profiles. */
enum class Intent { perceptual, relativeColorimetric, saturation, absoluteColorimetric };

/* The parameters of the calibrated spaces. White and black points are CIE XYZ. */
struct CalGray {
  float white[3], black[3], gamma;
  bool operator==(const CalGray&) const = default;
};
struct CalRgb {
  float white[3], black[3];
  float matrix[9]; /* X Y Z of red, then of green and of blue */
  float gamma[3];
  bool operator==(const CalRgb&) const = default;
};
struct CalLab {
  float white[3], black[3], range[4]; /* `range`: minimum and maximum of a, then of b */
  bool operator==(const CalLab&) const = default;
};

class Profile : public TAVObject {
 public:
  /* Returns null unless the data is an ICC profile that can be the source of a transform. */
  static TAVRef<Profile> fromIcc(std::span<const uint8_t> data);
  static TAVRef<Profile> make(const CalGray& parts);
  static TAVRef<Profile> make(const CalRgb& parts);
  static TAVRef<Profile> make(const CalLab& parts);

  /* Each of these is made once. */
  static const TAVRef<Profile>& sRgb();
  static const TAVRef<Profile>& sGray(); /* gray with the curve of sRGB */
  static const TAVRef<Profile>& lab();
  static const TAVRef<Profile>& press(); /* CMYK on coated paper */
  static const TAVRef<Profile>& standard(Space space);

  ~Profile() override;

  Space space() const { return space_; }
  const std::vector<uint8_t>& data() const; /* the bytes of the ICC file */
  std::string description() const;
  /* Whether the profile can also be the destination of a transform. */
  bool isOutput() const;
  /* Whether the profile has no tables: only a matrix and curves, or one curve for gray. */
  bool isSimple() const;
  bool equals(const Profile& other) const {
    return this == &other || (space_ == other.space_ && data() == other.data());
  }
  /* Whether both were read from equal data or made from equal parameters. Unlike `equals`, this never has to
   * compute a profile's data. */
  bool isCopyOf(const Profile& other) const {
    return this == &other ||
           (wasRead_ ? other.wasRead_ && data_ == other.data_ : parts_.index() > 0 && parts_ == other.parts_);
  }
  /* The parameters that were passed to `make`; std::monostate for any other profile. */
  const std::variant<std::monostate, CalGray, CalRgb, CalLab>& parts() const { return parts_; }

  /* The cmsHPROFILE; null when a deferred profile (see below) could not be made. */
  void* handle() const;
  /* As `handle`, but the result may be good only as the source of a transform, if that is quicker to make. */
  void* handleAsSource() const;

  Profile(void* handle, Space space, std::vector<uint8_t> data = {})
      : handle_(handle), space_(space), wasRead_(!data.empty()), data_(std::move(data)) {}

  /* A deferred profile: one that is costly to compute, and is made on first use. */
  enum class Use { any, sourceOnly };
  Profile(TAVRef<Profile> (*make)(Use use), Space space) : space_(space), make_(make) {}

 private:
  template <class Parts>
  static TAVRef<Profile> withParts(TAVRef<Profile> profile, const Parts& parts);

  mutable void* handle_ = nullptr;
  const Space space_;
  const bool wasRead_ = false; /* `data_` is what the profile was read from */
  TAVRef<Profile> (*const make_)(Use use) = nullptr;
  mutable TAVRef<Profile> source_; /* what `make_` returned for Use::sourceOnly */
  mutable std::once_flag made_, sourceMade_;
  mutable std::once_flag saved_; /* guards the filling of `data_`: threads share profiles */
  mutable std::vector<uint8_t> data_;
  std::variant<std::monostate, CalGray, CalRgb, CalLab> parts_;
};

using ProfileRef = TAVRef<Profile>;

}  // namespace tovk::color
