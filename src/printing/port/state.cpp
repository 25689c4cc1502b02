/* The port's graphics state: its stack, the matrix, and line styles. */
#include <algorithm>

#include "platform/graphics/limits.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

using graphics::Matrix;

/* Whether the matrix has no inverse, or could lose it when its numbers are written with six digits. A
 * matrix that squeezes one direction absurdly more than the other counts too: a printer could not stroke with
 * it. */
bool isSingular(const Matrix& m) {
  constexpr double mostSqueeze = 1e16;
  // For a diagonal matrix this is roughly the ratio of the two scales. Scales of 1e9 and 1e-9 give
  // 1e18 / 1, which is above the limit. A zero determinant with any nonzero element is caught here
  // as well.
  if (m.a * m.a + m.b * m.b + m.c * m.c + m.d * m.d > mostSqueeze * std::fabs(m.determinant())) return true;
  constexpr double digits = 1e-6, smallest = 1e-24;
  const double size = std::fabs(m.a * m.d) + std::fabs(m.b * m.c);
  // The determinant is a difference of two products, so it is compared with their size. With a = b
  // = d = 1 and c = 0.9999995 it is 5e-7, below 2 * 1e-6, and rounding to six digits could make it
  // 0. The fixed minimum catches matrices that are tiny in all directions, including the zero
  // matrix.
  return !m.inverse() || std::fabs(m.determinant()) < std::max(size * digits, smallest);
}

/* Sets elements that are only rounding noise to 0. */
Matrix tidied(Matrix m) {
  // The threshold is relative to the largest element. In a quarter turn of scale 1, a leftover
  // cosine of 6e-17 becomes 0. The translation is left alone.
  const double noise = 1e-12 * std::max({std::fabs(m.a), std::fabs(m.b), std::fabs(m.c), std::fabs(m.d)});
  for (double* entry : {&m.a, &m.b, &m.c, &m.d})
    if (std::fabs(*entry) < noise) *entry = 0;
  return m;
}

const char* intentName(color::Intent intent) {
  switch (intent) {
    case color::Intent::perceptual: return "Perceptual";
    case color::Intent::saturation: return "Saturation";
    case color::Intent::absoluteColorimetric: return "AbsoluteColorimetric";
    default: return "RelativeColorimetric";
  }
}

}  // namespace

void PDPSPrintPortImpl::pushState() {
  // The depth is checked before either stack grows, so a failure leaves the records and the
  // StatePort stack at equal depth.
  require(records_.size() + 1 < graphics::limits::savedStates, err::tooComplex);
  records_.push_back(written());
  StatePort::GSave();
}

// Does not check the depth itself; the caller must know that a matching `pushState` was made.
void PDPSPrintPortImpl::popState() {
  records_.pop_back();
  StatePort::GRestore();
}

void PDPSPrintPortImpl::GSave() {
  guarded([&] {
    writePath();
    out.write("q\r\n");
    pushState();
  });
}

void PDPSPrintPortImpl::GRestore() {
  // A restore without a save above `floor_` is ignored: neither stack is popped and no `Q` is
  // written.
  if (records_.size() <= floor_) return;
  popState();
  guarded([&] { out.write("Q\r\n"); });
}

/* Writes `cm` with `change`, which takes the printer's matrix to the requested one. Singular matrices are
 * not written. */
void PDPSPrintPortImpl::writeMatrix(const Matrix& change) {
  // When a matrix is skipped, `written().matrix` keeps the one the printer really has. The next
  // usable matrix is then reached from there.
  if (printerHasMatrix() || isSingular(change) || isSingular(state().matrix)) return;
  out.print("%F %F %F %F %F %F cm\n", change.a, change.b, change.c, change.d, change.e, change.f);
  written().matrix = state().matrix;
}

void PDPSPrintPortImpl::Concat(const Matrix& matrix) {
  // If an earlier matrix was skipped, `matrix` alone would be applied to the wrong base, so the
  // change is computed from the printer's matrix. Otherwise the caller's numbers are written as
  // they are, without the rounding of an inversion.
  if (!printerHasMatrix()) return SetMatrix(matrix * state().matrix);
  guarded([&] {
    writePath();
    StatePort::SetMatrix(matrix * state().matrix);
    writeMatrix(matrix);
  });
}

void PDPSPrintPortImpl::SetMatrix(const Matrix& matrix) {
  guarded([&] {
    writePath();
    StatePort::SetMatrix(matrix);
    // The change times the printer's matrix gives the requested one: from scale 2 to scale 6, the
    // change is scale 3.
    writeMatrix(tidied(matrix * written().matrix.inverse().value_or(Matrix{})));
  });
}

/* Records `value` as written. Returns true if it differs from the previous value, so that the caller must
 * write it. */
template <class T>
bool PDPSPrintPortImpl::changes(std::optional<T> PrintGStateRec::* field, const T& value) {
  // An empty optional differs from every value, so the first setting is written even if it equals
  // the printer's default.
  return std::exchange(written().*field, value) != value;
}

void PDPSPrintPortImpl::SetLineWidth(double width) {
  StatePort::SetLineWidth(width);
  if (changes(&PrintGStateRec::lineWidth, width)) guarded([&] { out.print("%F w\n", width); });
}

void PDPSPrintPortImpl::SetLineCap(graphics::LineCap cap) {
  StatePort::SetLineCap(cap);
  if (changes(&PrintGStateRec::lineCap, cap))
    guarded([&] { out.print("%d J\n", std::clamp(static_cast<int>(cap), 0, 2)); });
}

void PDPSPrintPortImpl::SetLineJoin(graphics::LineJoin join) {
  StatePort::SetLineJoin(join);
  if (changes(&PrintGStateRec::lineJoin, join))
    guarded([&] { out.print("%d j\n", std::clamp(static_cast<int>(join), 0, 2)); });
}

void PDPSPrintPortImpl::SetMiterLimit(double limit) {
  StatePort::SetMiterLimit(limit);
  // PostScript rejects a miter limit below 1, so 0.5 is written as 1. The record holds the
  // unclamped request.
  if (changes(&PrintGStateRec::miterLimit, limit))
    guarded([&] { out.print("%F M\n", std::max(limit, 1.0)); });
}

void PDPSPrintPortImpl::SetLineDash(double phase, std::vector<double> dashes) {
  guarded([&] {
    StatePort::SetLineDash(phase, dashes);
    const bool isRefused =
        std::any_of(dashes.begin(), dashes.end(), [](double length) { return length < 0; });
    // One negative length discards the whole array: {3, -1} is written as an empty one, which
    // means a solid line. The StatePort has already received the original lengths.
    if (isRefused) dashes.clear();
    if (!changes(&PrintGStateRec::dash, {dashes, phase})) return;
    out.write("[");
    for (const double length : dashes) out.print("%F ", length);
    out.print("] %F d\n", phase);
  });
}

void PDPSPrintPortImpl::SetFlat(double flatness) {
  constexpr double finest = 0.2, coarsest = 100;
  StatePort::SetFlat(flatness);
  // The negated comparison also turns away NaN. A value outside the range is neither written nor
  // recorded, so the printer keeps its previous flatness.
  if (!job.params.emitFlatness || !(flatness >= finest && flatness <= coarsest) || written().inPatternCell)
    return;
  if (changes(&PrintGStateRec::flatness, flatness)) guarded([&] { out.print("%F setflat\n", flatness); });
}

void PDPSPrintPortImpl::SetSmoothness(double smoothness) {
  if (out.level() < 3 || written().inPatternCell || written().inGlyph) return;
  // NaN and negative values become 0, and 1.5 becomes 1. The clamped value is recorded, so 1.5
  // followed by 1 is written once.
  smoothness = smoothness > 0 ? std::min(smoothness, 1.0) : 0;
  if (changes(&PrintGStateRec::smoothness, smoothness))
    guarded([&] { out.print("%F setsmoothness\n", smoothness); });
}

void PDPSPrintPortImpl::SetStrokeAdjust(bool on) {
  StatePort::SetStrokeAdjust(on);
  if (changes(&PrintGStateRec::strokeAdjust, on)) guarded([&] { out.print("%s setSA\n", PSBoolean(on)); });
}

void PDPSPrintPortImpl::SetOverPrint(bool on) {
  if (written().colorForbidden) return;
  StatePort::SetOverPrint(on);
  // In host-based separation the value is recorded but no operator is written.
  if (changes(&PrintGStateRec::overprint, on) && !job.plates.onHost())
    guarded([&] { out.print("%s setoverprint\n", PSBoolean(on)); });
}

/* Accepts only image masks: PostScript has no others, and the flattener handles soft masks. */
void PDPSPrintPortImpl::SetAlphaServer(graphics::PaintRef mask, const Matrix& toUser, bool alphaIsShape) {
  // Null is passed on too. Any other kind of mask leaves the current one in place.
  if (!mask || mask->type == graphics::Paint::image)
    StatePort::SetAlphaServer(std::move(mask), toUser, alphaIsShape);
}

void PDPSPrintPortImpl::WriteRenderIntent(color::Intent intent) {
  const PrintParamsRec& params = job.params;
  if (out.level() < 2 || written().colorForbidden) return;
  if (params.useProofProfile && !params.useColorMgmtMethod)
    intent = params.proofAbsoluteIntent ? color::Intent::absoluteColorimetric
                                        : color::Intent::relativeColorimetric;
  // The comparison comes after the proof override, so different requests that end in the same
  // intent are written once.
  if (changes(&PrintGStateRec::intent, intent) && !job.plates.onHost())
    out.print("/%s ri\n", intentName(intent));
}

}  // namespace tovk
