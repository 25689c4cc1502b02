/* Patterns are built in two stages. A prototype depends only on the pattern object: it is a shading, or
 * the cell of a tiling pattern recorded in a display list. A MadePattern is the paint made from a
 * prototype for one content stream, with the matrix and the line parameters that the stream started with.
 *
 * A prototype is built once per run of a machine, a MadePattern once per run of a content stream. */
#pragma once

#include "graphics/interpreter/graphics_state.h"
#include "graphics/resources/shading.h"

namespace tovk {

class IPMachine;

class BXPatternPrototype;

/* Builds the prototype of a tiling or shading pattern. The cell of a tiling pattern is run with the settings
 * of `machine`. */
Resource<BXPatternPrototype> PatternResCreate(KelObj object, IPMachine& machine);

class BXPatternPrototype : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::Pattern;
  static constexpr auto create = PatternResCreate;

  /* An uncolored pattern takes its color from the operands of scn. */
  virtual bool isUncolored() const { return false; }
  /* Returns the paint for the content that `machine` is running. */
  virtual CQELPaint MakePaint(IPMachine& machine) = 0;

  /* Pattern space to the initial user space of the content stream that uses the pattern. */
  qel::Matrix matrix;
  /* What it costs to paint with this pattern, in RunBudget units: each time, and for covering the page or
   * drawing the cell. */
  double costOfUse = 0, replayCost = 0;
};

class TilingPatternPrototype : public BXPatternPrototype {
 public:
  /* Reads the pattern dictionary without recording the cell. Raises err::invalidPattern. */
  static Resource<TilingPatternPrototype> readDictionary(KelObj stream);

  bool isUncolored() const override { return flags & qel::PatternPaint::uncolored; }
  CQELPaint MakePaint(IPMachine& machine) override;
  size_t memorySize() const override;

  CQELDisplayListPort cell;
  qel::Rect bounds;
  double xStep = 1, yStep = 1;
  uint32_t flags = 0; /* PaintType and TilingType, as qel::PatternPaint flags */
  int64_t serial = 0; /* unique on the thread; names the pattern in printed output */

 private:
  /* The paint that was made last, and the line style that it was made with. Most contents start with the same
   * style, so a form that is drawn a thousand times copies the cell only once. */
  CQELPaint lastPaint_;
  decltype(IEGStateRec().lineStyle()) lastStyle_;
};

class ShadingPatternPrototype : public BXPatternPrototype {
 public:
  CQELPaint MakePaint(IPMachine&) override { return shading->paint; }

  Resource<ShadingDict> shading;
};

class MadePattern;

/* Makes the paint of the pattern `object` for the content stream that `machine` is running. */
Resource<MadePattern> MadePatternResCreate(KelObj object, IPMachine& machine);

class MadePattern : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::M;
  /* Returns the pattern `object` as the machine's current content uses it, from the cache if possible. */
  static Resource<MadePattern> of(KelObj object, IPMachine& machine);
  static constexpr auto create = MadePatternResCreate;

  /* Makes the pattern the port's current paint. `underlying` is the space of the color's components; it
   * may be null unless the pattern is uncolored. */
  void SetPaintOnPort(const IEColorRec& color, const ColorSpace* underlying, IPMachine& machine) const;

  Resource<BXPatternPrototype> prototype;
  CQELPaint paint;    /* empty when the cell has no area */
  qel::Matrix matrix; /* the CTM that the content started with */
  /* True if the content stream started with the default line style. All such streams get the same paint
   * from the prototype. */
  bool hasInitialLineStyle = false;
};

/* Returns a copy of an uncolored pattern that paints in the given color. */
CQELPaint QELPaintServerRecolor(const CQELPaint& pattern, const CQELColorSpace& space,
                                const float* components);

}  // namespace tovk
