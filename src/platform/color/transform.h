/* Converts pixels from one profile to another. */
#pragma once

#include <memory>

#include "platform/color/ink_table.h"
#include "platform/color/profile.h"

namespace tovk::color {

/* Numbers lie packed, 8 or 16 bits each in the machine's order, ink growing with the number. Lab is L from 0
 * to 100 and a and b from -128 on, over the whole range of the number.
 *
 * Single colors go through the profiles themselves. Rows of pixels use tables, which take milliseconds to
 * make and are therefore made when they are first needed. A transform belongs to one thread. */
class Transform : public TAVObject {
 public:
  struct Ends {
    ProfileRef from, to;
    Intent intent;
    bool compensation;
    friend bool operator==(const Ends&, const Ends&) = default;
  };

  /* Transforms are kept for the next caller. Empty when the profiles do not allow it. */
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
  using Handle = std::unique_ptr<void, Close>; /* the engine's */
  enum class Method { undecided, copy, inkTable, engine };

  Handle open(int sampleBytes, uint32_t flags) const;
  void chooseMethod() const;
  bool changesNothing() const;

  const Handle exact_;
  mutable Handle deep_, bytes_;
  mutable Method method_ = Method::undecided; /* for bytes */
  mutable std::unique_ptr<InkTable> inkTable_;
};

using TransformRef = TAVRef<Transform>;

/* The thread's own part: made when the library starts on a thread, and released when it stops. */
void start();
void stop();

/* Whether dark ends are matched, too; the thread's setting. */
bool blackPointCompensation();
void setBlackPointCompensation(bool on);

}  // namespace tovk::color
