/* What a machine charges to its RunBudget. */
#include "graphics/interpreter/machine.h"
#include "graphics/resources/pattern.h"
#include "graphics/resources/soft_mask.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

constexpr double usualPageArea = 612 * 792; /* in square points; used when a port has no bounds */
constexpr double blendingFactor = 4;

double areaOf(const graphics::Rect& box) { return holdsNothing(box) ? 0 : box.width() * box.height(); }

double replayCostOf(const IEColorRec& color) {
  return color.pattern ? color.pattern->prototype->replayCost : 0;
}

}  // namespace

void IPMachine::spend(double units) {
  if (!budget->spend(units)) stopUnless(err::tooComplex, false);
}

void IPMachine::charge(double units) {
  replayCost += units;
  if (execContext_->repeated) spend(units);
}

void IPMachine::chargeForCopy(size_t calls) {
  if (execContext_->repeated) spend(cost::ofOperator * cost::recordingFactor * calls);
}

void IPMachine::chargeForResource(const CacheKey& key, size_t bytes) {
  /* Patterns and soft masks, which depend on their context, are charged while they are recorded. */
  if (!key.context && budget->isRepeated(key.object, key.kind)) spend(cost::ofRebuiltByte * bytes);
}

void IPMachine::compileAndCharge(IPParser& parser) {
  execContext_->repeated = isStream(parser.owner()) && budget->isRepeated(parser.owner());
  if (!parser.parsed()) {
    charge(0); /* spends nothing, but stops the run here if the budget is already used up */
    require(!run_->stopped, err::userCanceled);
    Parse(parser);
    if (execContext_->repeated) spend(cost::ofParsedByte * parser.content().sourceBytes);
  }
  const double units = cost::ofRunning(parser.content());
  replayCost += units;
  if (execContext_->repeated) spend(isRecording() ? units * cost::recordingFactor : units);
}

void IPMachine::chargeForArea(const graphics::Rect& bounds, double costOfPage, size_t count) {
  if (!countsMarks()) return;
  const IEGStateRec& current = state();
  const graphics::Rect& whole = topContext_.startState->clipBounds;
  const double area = std::min(areaOf(mapBounds(bounds, current.ctm)), areaOf(current.clipBounds));
  const double ratio = area / (isUnbounded(whole) ? usualPageArea : areaOf(whole));
  const double pages = (ratio < 1 ? ratio : 1) * count;
  const double mask = current.softMask ? current.softMask->replayCost : 0;

  /* A port keeps only the latest soft mask. So even on the content's first run, a change of masks is charged
   * as a group that is drawn anew. */
  if (!isReplayed()) return spend(newlyMasked(pages) * (cost::ofGroup + cost::ofComplexPaint + mask));

  /* Pattern cells and soft masks are replayed for each mark. */
  const double nested = replayCostOf(current.fill) + replayCostOf(current.stroke) + mask;
  const bool isPlain =
      !IPStateIsTransparent(current) && !current.softMask && !current.fill.pattern && !current.stroke.pattern;
  const double factor = current.blendMode == graphics::BlendMode::normal ? 1 : blendingFactor;
  charge(pages * (isPlain ? costOfPage : cost::ofComplexPaint * factor));
  replayCost += pages * nested;
  spend(pages * nested);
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
