/* What a machine charges to its RunBudget. */
#include <numeric>

#include "graphics/interpreter/machine.h"
#include "graphics/resources/pattern.h"
#include "graphics/resources/soft_mask.h"
#include "objects/document.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

constexpr double usualPage = RunBudget::usualPage;

double areaOf(const graphics::Rect& box) { return holdsNothing(box) ? 0 : box.width() * box.height(); }

}  // namespace

RunBudget::RunBudget(KelDoc doc, bool printing) {
  limits::Growing limit = limits::pageWork;
  if (!printing) limit.perStoredByte /= cost::flatteningFactor;
  left_ = static_cast<double>(KelDocLimit(doc, limit));
}

void IPMachine::spend(double units) {
  if (budget->spend(units)) return;
  stopUnless(err::tooComplex, false);
  BXRaise(err::tooComplex); /* what cannot be paid is not begun */
}

void IPMachine::charge(double units) {
  units = std::max(0.0, units); /* which is 0 for a NaN */
  replayCost += units;
  spend(units);
}

void IPMachine::chargeForPaint(double units) {
  if (maskPaintCost)
    *maskPaintCost += std::max(0.0, units);
  else
    charge(units);
}

void IPMachine::chargeForCopy(size_t calls) {
  spend(cost::ofOperator * cost::recordingFactor * static_cast<double>(calls));
}

void IPMachine::chargeForResource(const CacheKey& key, size_t bytes) {
  /* Patterns and soft masks, which depend on their context, are charged while they are recorded. */
  if (!key.context) spend(cost::ofBuiltByte * static_cast<double>(bytes));
}

void IPMachine::compileAndCharge(IPParser& parser) {
  if (!parser.parsed()) {
    spend(0); /* stops the run here if the budget is already used up */
    require(!run_->stopped, err::userCanceled);
    Parse(parser);
    spend(cost::ofParsedByte * static_cast<double>(parser.content().sourceBytes));
  }
  const double units = cost::ofRunning(parser.content());
  replayCost += units;
  spend(isRecording() ? units * cost::recordingFactor : units);
}

/* Returns the area that counts as the whole page, in base space. A large page costs as much as several usual
 * ones, an annotation is a part of one, and a pattern cell is measured by its own size. */
double IPMachine::budgetedPage() const {
  constexpr double mostPages = 64;
  if (!isNull(topContext_.annotation)) return budget->page / std::fabs(clientMatrix.determinant());
  const graphics::Rect& whole = topContext_.startState->clipBounds;
  if (isUnbounded(whole)) return usualPage;
  const double area = areaOf(whole);
  return isRecording() || area < usualPage ? area : std::max(usualPage, area / mostPages);
}

void IPMachine::chargeForPath(const PathRecord& path, const graphics::Rect& bounds) {
  constexpr double mostDashes = 1 << 16; /* the most dashes a port draws along one path */
  const IEGStateRec& s = state();
  /* A stroke covers no more than its lines take. */
  const bool isStroke = path.strokes() && !path.fills();
  const double inked = isStroke ? path.length * std::max<double>(s.lineWidth, 1) / areaOf(bounds) : 1;
  chargeForArea(bounds, cost::ofPlainPaint, inked < 1 ? inked : 1);
  if (path.isRectangle && !path.strokes()) return;

  const graphics::Rect box = toRect(path.bounds), mapped = mapBounds(box, s.ctm);
  const double scale = (mapped.width() + mapped.height()) / (box.width() + box.height());
  /* A view that is zoomed in shows only a part of each line. */
  const bool isView = !isRecording() && isNull(topContext_.annotation);
  const double page = isView ? std::max(budgetedPage(), budget->page) : budgetedPage();
  const double longLines = path.length * scale / (2 * std::sqrt(page));
  double units = cost::ofLongLine * std::min<double>(longLines, 4.0 * path.segmentCount);
  const double period = std::accumulate(s.dash.lengths.begin(), s.dash.lengths.begin() + s.dash.count, 0.0);
  if (path.strokes() && period > 0)
    units += cost::ofSegment * std::min(mostDashes, s.dash.count * path.length / period);
  chargeForPaint(units);
}

void IPMachine::chargeForArea(const graphics::Rect& bounds, double costOfPage, double count) {
  if (!draws_) return;
  const IEGStateRec& s = state();
  const graphics::Rect& whole = topContext_.startState->clipBounds;
  const double most = isUnbounded(whole) ? usualPage : areaOf(whole);
  const double area = std::min({areaOf(mapBounds(bounds, s.ctm)), areaOf(s.clipBounds), most});
  const double pages = area > 0 ? area / budgetedPage() * count : 0;

  const bool isTransparent = s.softMask || IPStateIsTransparent(s) || execContext_->inKnockoutGroup;
  const bool isFlattened = isTransparent && settings.printing && !maskPaintCost;
  const double painted = isFlattened ? pages * cost::flatteningFactor : pages;
  double units = costOfPage, ofUse = 0;
  if (s.blendMode != graphics::BlendMode::normal)
    units =
        std::max(units, s.blendMode < graphics::BlendMode::hue ? cost::ofSlowPaint : cost::ofSlowestPaint);
  else if (isTransparent)
    units = std::max(units, cost::ofAlpha);
  if (execContext_->inKnockoutGroup) units = std::max(units, cost::ofSlowPaint);
  for (const IEColorRec* color : {&s.fill, &s.stroke}) {
    if (!color->pattern) continue;
    const BXPatternPrototype& pattern = *color->pattern->prototype;
    const double paint = pattern.matrix.axisParallel() ? cost::ofComplexPaint : cost::ofSlowPaint;
    units = std::max(units, paint) + pattern.replayCost;
    ofUse += pattern.costOfUse;
  }
  /* A display list draws its soft masks for each mark. A port keeps the latest one, so that its own marks pay
   * only for a change of masks. */
  if (s.softMask && isRecording()) {
    units += s.softMask->replayCost;
    ofUse += s.softMask->costOfUse;
  }
  chargeForPaint(painted * units);
  charge(ofUse);
  if (!s.softMask || isRecording()) return;
  if (const double pages = newlyMasked(painted); pages > 0)
    spend(pages * s.softMask->replayCost + s.softMask->costOfUse);
}

/* Returns for how much of a mark, whose area is `pages`, the port has yet to render the soft mask. */
double IPMachine::newlyMasked(double pages) {
  const IEGStateRec& current = state();
  PaintedMask& last = paintedMask_;
  if (last.mask != current.softMask || last.matrix != current.softMaskMatrix ||
      last.clip != current.clipBounds)
    last = {current.softMask, current.softMaskMatrix, current.clipBounds, 0};
  const double more = std::max(0.0, pages - last.pages);
  last.pages += more;
  return more;
}

}  // namespace tovk
