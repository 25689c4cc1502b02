/* Converts pixels from one profile to another. */
#pragma once

#include <memory>

#include "platform/color/ink_table.h"
#include "platform/color/profile.h"

namespace tovk::color {

/* Samples are interleaved, of 8 or 16 bits in native byte order; in CMYK, 0 is no ink. Lab spans the whole
 * sample range, with L from 0 to 100 and a and b starting at -128.
 *
 * Single colors go through the profiles themselves. Rows of pixels use lookup tables, which take milliseconds
 * to build and are made on first use. A transform belongs to one thread. */
class Transform : public TAVObject {
 public:
  struct Ends {
    ProfileRef from, to;
    Intent intent;
    bool compensation;
    /* The pages of a joined document each bring a copy of the same profile. */
    friend bool operator==(const Ends& a, const Ends& b) {
      return a.intent == b.intent && a.compensation == b.compensation && a.from->isCopyOf(*b.from) &&
             a.to->isCopyOf(*b.to);
    }
  };

  /* Returns a cached or new transform; null when the profiles allow none. */
  static TAVRef<Transform> get(const ProfileRef& from, const ProfileRef& to, Intent intent);

  void applyToOne(const uint16_t* in, uint16_t* out) const;
  void apply(const uint16_t* in, uint16_t* out, size_t pixels) const;
  void apply(const uint8_t* in, uint8_t* out, size_t pixels) const;

  explicit Transform(Ends ends);

  const Ends ends;

 private:
  struct Close {
    void operator()(void* handle) const;
  };
  using Handle = std::unique_ptr<void, Close>; /* owns a cmsHTRANSFORM */
  enum class Method { undecided, copy, inkTable, engine };

  Handle open(int sampleBytes, uint32_t flags) const;
  template <class Sample>
  void keepWhite(const Sample* in, Sample* out, size_t pixels) const;
  void chooseMethod() const;
  bool changesNothing() const;

  const Handle exact_;
  bool keepsWhite_ = false; /* white becomes exactly white, although the profiles give it a slight tint */
  mutable Handle deep_, bytes_;
  mutable Method method_ = Method::undecided; /* how 8-bit pixels are converted */
  mutable std::unique_ptr<InkTable> inkTable_;
};

using TransformRef = TAVRef<Transform>;

/* Creates and destroys the thread's transform cache, when the library starts and stops on that thread. */
void start();
void stop();

/* Get and set the thread's black point compensation. */
bool blackPointCompensation();
void setBlackPointCompensation(bool on);

}  // namespace tovk::color
