/*
 * Makes raster ports that draw into memory owned by the caller. A WindowPort first asks the
 * graphics layer for a port, and failing that reads its argument as a PDPixelBuffer. Formats that
 * ports support are drawn in place; the others pass through a packed RGB copy, which is filled
 * before drawing and converted back on destruction. The caller's pixels must therefore outlive the
 * port, and with a copy they change only when the WindowPort is destroyed.
 */
#include "graphics/drawing/pixel_buffer.h"

#include <cstring>

#include "graphics/color/color_space.h"
#include "graphics/color/monitor.h"
#include "graphics/error_codes.h"

namespace tovk {
namespace {

constexpr int rgbBytes = 3;

// Indexed by the value of the pixel format, so the order of the rows matters. `bytes` describes
// the client's pixels but `family` the port's, which is why both copied formats are rgb.
constexpr struct {
  size_t bytes;
  qel::ColorSpace::Family family;
  bool needsCopy;
} formats[] = {{1, qel::ColorSpace::gray, false},
               {3, qel::ColorSpace::rgb, false},
               {4, qel::ColorSpace::cmyk, false},
               {4, qel::ColorSpace::rgb, true},
               {1, qel::ColorSpace::rgb, true}};

uint8_t* rowOf(const PDPixelBuffer& buffer, int32_t y) {
  return static_cast<uint8_t*>(buffer.pixels) + y * buffer.rowBytes;
}

/* Returns an image over the caller's pixels, which are not copied; null if the graphics layer refuses it. */
CQELImage QELNewImageFromPixelMap(const PixelMemory& memory) {
  const CQELColorSpace space = QELNewBaseColorSpace(memory.family, calibratedSpaceFlags);
  if (!space) return {};
  // For RGB with 8 bits per component this gives 3 * 8 = 24 bits per pixel.
  return QELNewImage(
      {.space = space,
       .bounds = memory.bounds,
       .bitsPerPixel = space->NumComponents() * memory.bitsPerComponent,
       .buffer = CTAVSharedBuff(memory.pixels, checkedMul<size_t>(memory.rowBytes, memory.bounds.height())),
       .rowBytes = static_cast<int64_t>(memory.rowBytes)});
}

}  // namespace

CQELRasterPort newMemoryPort(const PixelMemory& memory) {
  const CQELImage image = QELNewImageFromPixelMap(memory);
  const CQELRasterPort port = image ? QELNewImagePort(image) : CQELRasterPort();
  if (port) SetupWindowPortProfile(port);
  return port;
}

uint8_t nearestColor(std::span<const uint8_t> palette, const uint8_t* color, int components) {
  size_t nearest = 0;
  int least = INT32_MAX;
  // Ends early at an exact match and ignores an incomplete last entry: 8 bytes with 3 components
  // hold two entries. An empty palette gives 0.
  for (size_t index = 0; least > 0 && (index + 1) * components <= palette.size(); ++index) {
    int distance = 0;
    for (int c = 0; c < components; ++c) {
      const int difference = palette[index * components + c] - color[c];
      distance += difference * difference;
    }
    // Of equally near entries the first wins: for gray 100, entries 90 and 110 both have distance
    // 100, and 90 is kept.
    if (distance >= least) continue;
    least = distance;
    nearest = index;
  }
  return static_cast<uint8_t>(nearest);
}

const PDPixelBuffer* pixelBufferOf(const void* record) {
  const auto* buffer = static_cast<const PDPixelBuffer*>(record);
  if (!buffer || !TOVK_HAS_FIELD(buffer, format) || !buffer->pixels || buffer->width <= 0 ||
      buffer->height <= 0)
    return nullptr;
  // A negative format becomes a huge unsigned value, so the single comparison below rejects it
  // too.
  const auto format = static_cast<size_t>(buffer->format);
  if (format >= std::size(formats) || buffer->rowBytes < formats[format].bytes * buffer->width)
    return nullptr;
  // The palette fields are read only if the client's record has them, and matter only for indexed
  // pixels.
  const bool hasPalette = TOVK_HAS_FIELD(buffer, paletteCount) && buffer->palette &&
                          buffer->paletteCount >= 1 && buffer->paletteCount <= 256;
  return buffer->format != kPDPixelsIndexed || hasPalette ? buffer : nullptr;
}

WindowPort::WindowPort(void* window, void* displayContext) {
  /* A graphics layer installed by the client may support real windows, so try that first. */
  port_ = window ? QELNewWindowPort(window) : QELNewBitmapPort(displayContext);
  if (port_) {
    SetupWindowPortProfile(port_);
  } else {
    buffer_ = pixelBufferOf(window ? window : displayContext);
    require(buffer_, err::noRasterPort);
    PixelMemory memory = {buffer_->pixels,
                          {0, 0, buffer_->width, buffer_->height},
                          buffer_->rowBytes,
                          formats[buffer_->format].family};
    // The port is redirected to the copy, whose rows have no padding: a width of 100 takes 300
    // bytes per row.
    if (formats[buffer_->format].needsCopy) {
      readCopy();
      memory.pixels = copy_.data();
      memory.rowBytes = static_cast<size_t>(buffer_->width) * rgbBytes;
    }
    port_ = newMemoryPort(memory);
  }
  // If this raises, the destructor does not run, so the client's pixels stay untouched.
  require(static_cast<bool>(port_), err::noRasterPort);
}

WindowPort::~WindowPort() {
  if (!copy_.empty()) writeCopyBack();
}

void WindowPort::readCopy() {
  copy_.resize(checkedMul<size_t>(static_cast<size_t>(buffer_->width) * rgbBytes, buffer_->height));
  uint8_t* to = copy_.data();
  for (int32_t y = 0; y < buffer_->height; ++y) {
    const uint8_t* row = rowOf(*buffer_, y);
    for (size_t x = 0; x < static_cast<size_t>(buffer_->width); ++x, to += rgbBytes) {
      if (buffer_->format == kPDPixelsBGRX) {
        // Turns the bytes 10, 20, 30 into 30, 20, 10; the fourth byte is not read.
        std::reverse_copy(row + x * 4, row + x * 4 + rgbBytes, to);
      } else {
        // An index past the end takes the last entry: 200 in a palette of 16 reads entry 15.
        std::memcpy(to, buffer_->palette + std::min<int>(row[x], buffer_->paletteCount - 1) * rgbBytes,
                    rgbBytes);
      }
    }
  }
}

void WindowPort::writeCopyBack() {
  const uint8_t* from = copy_.data();
  for (int32_t y = 0; y < buffer_->height; ++y) {
    uint8_t* row = rowOf(*buffer_, y);
    for (size_t x = 0; x < static_cast<size_t>(buffer_->width); ++x, from += rgbBytes) {
      // std::reverse_copy returns the position after the three color bytes, so the unused fourth
      // byte is set to 255.
      if (buffer_->format == kPDPixelsBGRX) {
        *std::reverse_copy(from, from + rgbBytes, row + x * 4) = 255;
      } else if (x > 0 && std::memcmp(from, from - rgbBytes, rgbBytes) == 0) {
        // Equal neighbors share an index, which saves a palette search. The test for x > 0 keeps
        // this within the row.
        row[x] = row[x - 1];
      } else {
        row[x] = nearestColor({buffer_->palette, static_cast<size_t>(buffer_->paletteCount) * rgbBytes}, from,
                              rgbBytes);
      }
    }
  }
}

}  // namespace tovk
