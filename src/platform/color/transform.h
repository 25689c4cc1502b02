/* Converts pixels from one profile to another. */
#pragma once

#include "platform/color/profile.h"

namespace tovk::color {

/* How numbers lie in memory: packed, 8 or 16 bits each in the machine's order, ink growing with the number.
 * Lab is L from 0 to 100 and a and b from -128 on, over the whole range of the number. */
enum class Depth { bits8, bits16 };

class Transform : public TAVObject {
 public:
  /* Transforms are costly to make, and kept for the next caller. Empty when the profiles do not allow it. */
  static TAVRef<Transform> get(const ProfileRef& from, const ProfileRef& to, Intent intent, Depth depth);

  void apply(const void* in, void* out, size_t pixels) const;

  explicit Transform(void* handle) : handle_(handle) {}
  ~Transform() override;

 private:
  void* const handle_;
};

using TransformRef = TAVRef<Transform>;

/* The thread's own part: made when the library starts on a thread, and released when it stops. */
void start();
void stop();

/* Whether dark ends are matched, too; the thread's setting. */
bool blackPointCompensation();
void setBlackPointCompensation(bool on);

}  // namespace tovk::color
