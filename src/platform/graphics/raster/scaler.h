/* Scales an image row by row, so that a large one never has to be in memory as a whole.
 *
 * An output pixel is the mean of the samples under a window, each weighted by how much of it the window
 * covers. The two axes are filtered one after the other, in the order that leaves fewer pixels for the
 * horizontal pass, which vectorizes less well. A pixel's value does not depend on which other pixels are
 * requested. */
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

namespace tovk::graphics {

/* The scaling along one axis. Output pixel i covers `step` source samples, starting at origin + i * step. */
struct ScalerAxis {
  int low = 0, high = 0; /* the available samples; `high` is excluded */
  double origin = 0, step = 1;
  /* How many samples are averaged for a pixel: `step` for all that it covers, 1 to interpolate between the
   * nearest two, 0 to take the nearest one. */
  double window = 1;
  int first = 0, count = 0; /* the output pixels to compute: `count`, from number `first` on */
};

/* Which source samples make each output pixel along one axis. Every pixel reads the same number of
 * samples, `taps`; those that it does not need have the weight 0. */
struct ScalerTaps {
  static constexpr int fullWeight = 256;
  explicit ScalerTaps(const ScalerAxis& axis);

  const double step; /* source samples for each pixel */
  int taps = 1;
  int low = 0, high = 0;         /* the source samples that are read; `high` is excluded */
  std::vector<int> starts;       /* first sample of each pixel, counted from `low` */
  std::vector<uint16_t> weights; /* `taps` for each pixel, which add up to fullWeight */
};

class Scaler {
 public:
  /* Puts the samples of row `y` at `out`, from columns().low up to but excluding columns().high, a byte for
   * each channel. Returns false when the row is missing. Rows are asked for from the top down, each at most
   * once. */
  using ReadRow = std::function<bool(int y, uint8_t* out)>;

  Scaler(const ScalerAxis& across, const ScalerAxis& down) : columns_(across), rows_(down) {}
  const ScalerTaps& columns() const { return columns_; }
  const ScalerTaps& rows() const { return rows_; }

  void start(int channels, ReadRow read);
  /* Writes output row `index`, which is counted from the `first` of the vertical axis and must increase.
   * Returns false when the first source row that it needs is missing. Later missing rows are replaced by the
   * last available one. */
  bool row(int index, uint8_t* out);

 private:
  struct SourceRow {
    int y = 0;
    bool loaded = false, present = false;
    std::vector<uint8_t> bytes;
  };
  const uint8_t* sourceRow(int y);
  void scaleAcross(const uint8_t* from, uint8_t* to) const;

  const ScalerTaps columns_, rows_;
  int channels_ = 0;
  bool acrossFirst_ = false;
  ReadRow read_;
  SourceRow recent_[2];
  std::vector<uint8_t> unscaled_;
  std::vector<uint16_t> sums_;
};

}  // namespace tovk::graphics
