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

  /* What the resources of the page use, asked once for each set of kPDWalk options. */
  bool IPHasTransparencyCached(uint32_t walkOptions);
  bool IPHasOverprintCached(uint32_t walkOptions);
  /* A blend mode that gives another result on white paper than on nothing. */
  bool hasPaperDependentBlending(uint32_t walkOptions);
  const SpotColorSpaceList& spotColors(uint32_t walkOptions);
  bool IPHasSpotColorsCached(uint32_t walkOptions) { return !spotColors(walkOptions).empty(); }

  const PDDoc doc;
  const ParserRef parser;
  graphics::Rect box = unboundedRect;     /* a page's crop box */
  CQELColorSpace outputIntentSpace;       /* for every run of this content; may be empty */
  PageT3Usage type3Usage;                 /* filled by runs that preload fonts */
  std::optional<graphics::Rect> marksBox; /* once it was measured */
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

using ContentRef = Resource<PDContent>;

/* The page's content, shared with its other users. The thread keeps those of the last few pages, until their
 * document changes. Without `keep`, one that is not kept yet is the caller's alone. */
ContentRef PDPageAcquirePDContent(PDPage page, bool keep = true);
/* A content that nobody shares, for a form or an appearance. */
ContentRef PDContentCreate(PDDoc doc, KelObj stream);

/* The space that the page's transparency blends in: that of its group, else its output intent. May be empty.
 */
CQELColorSpace PDPageGetOutputIntentSpace(PDPage page);
/* It lasts for as long as the content is held or kept. */
void PDPageSetOutputIntentSpace(PDPage page, CQELColorSpace space);

using AnnotationProc = bool (*)(PDAnnot annot, void* clientData);

/* How a content or a page is run. */
struct RunOptions {
  CQELPort port;                          /* empty: a null port */
  uint32_t flags = 0;                     /* kPDDraw flags */
  std::optional<graphics::Rect> bounds;   /* what needs drawing, in the port's present user space */
  double scale = 0;                       /* the zoom; 0: as the port's matrix says */
  std::optional<uint32_t> antialiasLevel; /* in place of the preference */
  RunCallbacks callbacks;                 /* their error procedure is not used */
  bool reportErrors = true;               /* faults of the content are noted on the document */
  bool mustFinish = false;                /* a run that breaks off raises, as it does when printing */
  bool measure = false;
  bool preloadFonts = false;
  bool replaceColors = true;        /* if the preferences ask for it */
  CQELColorSpace outputIntentSpace; /* in place of the content's */
  PDOCContext ocContext = nullptr;  /* null: the document's */
  bool useOCAsIs = false;           /* else a copy is used */
  const PDDrawProcs* drawProcs = nullptr;
  RunBudget* budget = nullptr; /* null: the run has its own */

  /* Of pages only. */
  bool layerOrder = true;
  uint32_t pageWidth = 0, pageHeight = 0; /* of the paper in points, for fixed watermarks; 0 when unknown */
  /* Played into the port before the contents and before each annotation, to set its matrix or clip. The
   * second takes the place of the first for a fixed watermark. Either may be empty. */
  CQELDisplayListPort contentsList, fixedPrintList;
  /* Asked before each annotation, with the monitor's client data; false skips it and all that follow. */
  AnnotationProc annotationProc = nullptr;

  /* Of an annotation's appearance only. */
  graphics::Matrix clientMatrix;
  KelObj annotation = {};
  KelObj resources = {};             /* those of its page, for an appearance without any */
  PageT3Usage* type3Usage = nullptr; /* that of its page */

  bool printing() const { return flags & (kPDDrawForPrinting | kPDDrawForPrinter); }
};

struct RunResult : PDContentDrawResult {
  graphics::Rect marks = noBounds; /* when measuring */
};

/* Runs the content. Errors of callbacks, and those that no file can cause, are raised. Any other that ends
 * the drawing is raised as err::drawingFailed when the run must finish, and is noted on the document
 * otherwise. */
RunResult PDContentDraw(PDContent& content, const RunOptions& options);

/* The same with a copy of the options' context, or with all optional content when they have none. It also
 * tests the port for an error afterwards. */
RunResult PDContentDrawWithOCContext(PDContent& content, RunOptions options);
/* Runs all of the content into a null port, to prepare printing: its fonts are loaded and `type3Usage` is
 * filled. */
void PDContentDrawOCDisabled(PDContent& content, uint32_t flags = kPDDrawForPrinting);

/* Runs a form or a glyph procedure past a monitor procedure. `resources` count when the stream has none. The
 * first fault is raised. */
void IPRunContentStream(KelObj stream, KelObj resources, PDOCContext ocContext, PDOCContext* contextUsed,
                        MonitorProc monitorProc, void* monitorData);

/* Notes a fault on the document, once for each kind. */
void PDDocNoteDrawError(PDDoc doc, BXErrorCode code, const char* detail);
/* Raises or notes err::drawingFailed when the port holds an error. */
void checkPortError(PDDoc doc, const RunOptions& options);

}  // namespace tovk
