/* One content being run: a page, a form, a pattern cell, a glyph procedure. */
#pragma once

#include "graphics/interpreter/compiler/parser.h"
#include "graphics/interpreter/graphics_state.h"

namespace tovk {

class ColorEnvironment;
class PageFontInfo;

enum class ContentKind : uint8_t { topLevel, form, glyph };

/* A viewer can draw a page in two passes, so that the text appears before the images are decoded. */
enum class RunMode : uint8_t {
  normal,
  skipXObjects, /* the first pass: everything but forms and image XObjects */
  xobjectsOnly  /* the second pass: those XObjects, and the text and inline images painted over them */
};

struct IPExecContext : NotCopied {
  IPExecContext() = default;
  ~IPExecContext() { CachedResRemoveForContext(this); }

  /* Sets the context up for a top-level content. `fallbackResources` is used when neither the parser's owner
   * nor its parents have Resources. */
  void Reset(ParserRef content, KelObj fallbackResources);
  /* Sets the context up for content nested in `enclosing`, whose resources and colors it inherits. */
  void Assign(IPExecContext& enclosing);

  ContentKind kind = ContentKind::topLevel;
  IPExecContext* outer = nullptr; /* the enclosing content on the same machine */
  ParserRef parser;
  const Instruction* current = nullptr; /* the operator that is being executed */

  KelObj owner = {};         /* the page, the stream of a form or cell, or the Type 3 font */
  KelObj annotation = {};    /* the annotation, if this content is its appearance */
  KelObj resources = {};     /* the content's own or inherited resource dictionary; may be null */
  KelObj resourceOwner = {}; /* the dictionary or stream that holds `resources` */
  std::shared_ptr<PageFontInfo> pageFonts;

  /* The graphics state before the first operator, with a form's matrix and clip. Its CTM is what pattern
   * matrices refer to. */
  const IEGStateRec* startState = nullptr;

  /* The color environment and the blending space, set by IPMachineSetupColorEnvironment. A nested content
   * inherits both from the enclosing one. */
  std::shared_ptr<const ColorEnvironment> colors;
  graphics::ColorSpaceRef blendSpace;
  bool blendSpaceFromGroup = false;

  RunMode runMode = RunMode::normal; /* always normal in nested content */
  /* In RunMode::xobjectsOnly, the bounding boxes of the XObjects drawn so far, in base space. */
  Vector<graphics::Rect> xobjectBounds;

  bool inKnockoutGroup = false; /* marks go directly into a knockout group */
  bool inTextObject = false;
  bool textGroupOpen = false;       /* the text object is drawn as a knockout group */
  graphics::TextList textClipItems; /* added to the clip at ET */
  size_t textClipGlyphs = 0;        /* total glyphs in textClipItems */
  /* About where the last string that this content showed lies, and the bounds of the shape filled last,
   * in base space. */
  graphics::Rect lastText = noBounds, lastFill = noBounds;

  size_t stackFloor = 0; /* the graphics state stack depth below which Q may not pop */
  /* Count of q operators ignored beyond limits::savedStates; their Q is ignored too. */
  size_t ignoredSaves = 0;
  size_t markedContentDepth = 0; /* marked-content sequences that this content has open */
};

}  // namespace tovk
