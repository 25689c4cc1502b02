/* Raster ports over memory of a client. */
#pragma once

#include <span>

#include "frame/bindings/qel.h"
#include "support/memory.h"
#include "tovk/pd/drawing.h"

namespace tovk {

struct PixelMemory {
  void* pixels;
  graphics::IntRect bounds;
  size_t rowBytes;
  qel::ColorSpace::Family family;
  int bitsPerComponent = 8;
};
/* Makes a port that draws into `memory`; empty when the graphics layer cannot. RGB pixels are in the
 * display's color space. */
CQELRasterPort newMemoryPort(const PixelMemory& memory);

/* Returns the index of the `palette` entry nearest to `color`. Each entry, like `color`, has `components`
 * bytes. */
uint8_t nearestColor(std::span<const uint8_t> palette, const uint8_t* color, int components);

/* Returns the PDPixelBuffer passed as a window or display context; null when it is missing or
 * inconsistent. */
const PDPixelBuffer* pixelBufferOf(const void* record);

/* The port for a window or a display context. A pixel format that ports do not support is drawn in a
 * temporary copy, which the destructor writes back. */
class WindowPort : NotCopied {
 public:
  /* Raises err::noRasterPort when no port can be made for the target. */
  WindowPort(void* window, void* displayContext);
  ~WindowPort();

  const CQELRasterPort& port() const { return port_; }

 private:
  void readCopy();
  void writeCopyBack();

  const PDPixelBuffer* buffer_ = nullptr;
  Vector<uint8_t> copy_;
  CQELRasterPort port_;
};

}  // namespace tovk
