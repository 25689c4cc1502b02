/* The compiled content of a page or an appearance, and one run of it into a port. */
#pragma once

#include "fonts/records/type3.h"
#include "frame/bindings/qel.h"
#include "graphics/interpreter/machine.h"
#include "graphics/resources/shown_resources.h"
#include "tovk/pd/drawing.h"

namespace tovk {

class PDContent : public CachedRes {
 public:
  static constexpr BXAtom kind = atoms::Page;
  PDContent(PDDoc doc, KelObj owner) : doc(doc), parser(IPParser::make(owner)) {}
  size_t memorySize() const override { return typicalSize + parser->content().memorySize(); }

  /* Whether the page's resources use transparency or overprint. The result is cached until a call with
   * other `walkOptions` (kPDWalk flags). */
  bool IPHasTransparencyCached(uint32_t walkOptions);
  bool IPHasOverprintCached(uint32_t walkOptions);
  /* Whether a blend mode is used whose result on white paper differs from that on a transparent backdrop. */
  bool hasPaperDependentBlending(uint32_t walkOptions);
  const SpotColorSpaceList& spotColors(uint32_t walkOptions);
  bool IPHasSpotColorsCached(uint32_t walkOptions) { return !spotColors(walkOptions).empty(); }

  const PDDoc doc;
  const ParserRef parser;
  graphics::Rect box = unboundedRect; /* a page's crop box */
  CQELColorSpace outputIntentSpace;   /* for every run of this content; may be empty */
  /* The character codes that the page shows in Type 3 fonts; filled by runs with RunOptions::preloadFonts. */
  PageT3Usage type3Usage;
  std::optional<graphics::Rect> marksBox; /* cached bounding box of the marks */
  /* As marksBox, without hidden optional content. Valid for the state that visibleMarksStamp identifies. */
  std::optional<graphics::Rect> visibleMarksBox;
  OCContextStamp visibleMarksStamp;

 private:
  template <class Answer>
  struct Remembered {
    std::optional<uint32_t> options;
    Answer answer = {};
  };
  template <class Answer>
  const Answer& ask(Remembered<Answer>& remembered, uint32_t options, Answer (*question)(KelObj, uint32_t));

  Remembered<bool> transparency_, overprint_, blending_;
  Remembered<SpotColorSpaceList> spots_;
};

using CompiledContentRef = Resource<PDContent>;

/* Returns the page's shared content. Each thread caches the contents of the last few pages until their
 * document changes. With `keep` false, a newly made content is not added to the cache. */
CompiledContentRef PDPageAcquirePDContent(PDPage page, bool keep = true);
/* Creates an uncached content for a form XObject or an appearance stream. */
CompiledContentRef PDContentCreate(PDDoc doc, KelObj stream);

/* Returns the color space in which the page's transparency is blended: the space of the page's group, else
 * the preferred one, else the page's output intent. May be empty. */
CQELColorSpace PDPageGetOutputIntentSpace(PDPage page);
/* Sets the output intent space of the page's content. The setting is lost once that content is neither
 * referenced nor cached. */
void PDPageSetOutputIntentSpace(PDPage page, CQELColorSpace space);

using AnnotationProc = bool (*)(PDAnnot annot, void* clientData);

/* How a content or a page is run. */
struct RunOptions {
  CQELPort port;                          /* empty: a null port, which draws nothing */
  uint32_t flags = 0;                     /* kPDDraw flags */
  std::optional<graphics::Rect> bounds;   /* the area to draw, in the port's current user space */
  double scale = 0;                       /* the zoom; 0: derived from the port's matrix */
  std::optional<uint32_t> antialiasLevel; /* overrides the preference */
  RunCallbacks callbacks;                 /* errorProc is ignored */
  bool reportErrors = true;               /* record content errors on the document */
  bool mustFinish = false;                /* raise if drawing fails midway, as when printing */
  bool measure = false;                   /* compute RunResult::marksBBox */
  bool preloadFonts = false;              /* see RunSettings */
  bool replaceColors = true;        /* apply the high-contrast colors of the preferences, if any are set */
  CQELColorSpace outputIntentSpace; /* overrides PDContent::outputIntentSpace */
  PDOCContext ocContext = nullptr;  /* null: the document's optional-content context */
  bool useOCAsIs = false;           /* false: the run uses a copy of ocContext */
  const PDDrawProcs* drawProcs = nullptr;
  RunBudget* budget = nullptr; /* limit on repeated work; null: the run has its own */

  /* The following fields apply only to pages. */
  bool layerOrder = true; /* false: the annotations are run in the order of the Annots array */
  /* Paper size in points, for fixed-print watermarks; 0 when unknown. */
  uint32_t pageWidth = 0, pageHeight = 0;
  /* Display lists replayed into the port before the contents and before each annotation, to set its matrix
   * or clip. `fixedPrintList` replaces `contentsList` for a fixed-print watermark, which may then lie outside
   * the crop box. Either may be empty. */
  CQELDisplayListPort contentsList, fixedPrintList;
  /* Called before each annotation, with callbacks.monitorData. Returning false skips this annotation and
   * all later ones. */
  AnnotationProc annotationProc = nullptr;

  /* The following fields apply only to an annotation's appearance. */
  graphics::Matrix clientMatrix; /* from the appearance's space to the page's default user space */
  KelObj annotation = {};
  KelObj resources = {};             /* the page's resources, for an appearance that has none */
  PageT3Usage* type3Usage = nullptr; /* the PDContent::type3Usage of the annotation's page */

  bool printing() const { return flags & (kPDDrawForPrinting | kPDDrawForPrinter); }
};

struct RunResult : PDContentDrawResult {
  graphics::Rect marksBBox = noBounds; /* bounding box of the marks; set only with RunOptions::measure */
  bool lacksResource = false;          /* a named resource, or the font of a text, was not found */
};

/* Runs the content. Errors raised by callbacks, and errors not caused by the file (such as out of memory),
 * propagate. Any other error that ends the drawing is raised as err::drawingFailed if options.mustFinish
 * is set, and is recorded on the document otherwise. */
RunResult PDContentDraw(PDContent& content, const RunOptions& options);

/* As PDContentDraw, using a copy of options.ocContext, or showing all optional content when that is null.
 * Also checks the port for an error afterwards. */
RunResult PDContentDrawWithOCContext(PDContent& content, RunOptions options);
/* Runs all of the content into a null port, to prepare printing: its fonts are loaded and `type3Usage` is
 * filled. Nothing in the library calls it. */
void PDContentDrawOCDisabled(PDContent& content, uint32_t flags = kPDDrawForPrinting);

/* Runs a form or a glyph procedure and reports its operators to `monitorProc`. `resources` is used when
 * the stream has none. Raises the first content error. */
void IPRunContentStream(KelObj stream, KelObj resources, PDOCContext ocContext, PDOCContext* contextUsed,
                        MonitorProc monitorProc, void* monitorData);

/* Records a drawing error on the document, once for each kind of error. */
void PDDocNoteDrawError(PDDoc doc, BXErrorCode code, const char* detail);
/* If options.port holds an error, raises err::drawingFailed or records that error on `doc`. */
void checkPortError(PDDoc doc, const RunOptions& options);

}  // namespace tovk
