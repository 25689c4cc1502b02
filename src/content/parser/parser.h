/* The parser interprets a content stream as a renderer would, but creates an element instead of painting.
 * It does not modify the document. It stops at the first error, since anything it skipped would be lost
 * when the content is written back. Only in repair mode does it skip a damaged operator.
 *
 * The operators are in files by subject: paths.cpp, graphics_state.cpp, text.cpp, xobjects.cpp and
 * marked_content.cpp. */
#pragma once

#include "content/elements/images/image.h"
#include "content/elements/marked_content.h"
#include "content/elements/path.h"
#include "content/elements/text/text.h"
#include "content/parser/ext_gstate_merger.h"
#include "content/parser/operands.h"
#include "content/parser/parse.h"

namespace tovk {

enum class ParseMode {
  whole,
  stepwise /* stops as soon as there is an element; marked content comes as begin and end markers */
};

/* What q saves. */
struct PDEParserGState {
  PDEDoubleMatrix ctm;
  /* The interned copy of the parser's `working_`; null from a change of `working_` until graphics() is
   * called. */
  GStateRef graphics;
  ClipRef clip;
  ExactTextState text;
  PDETextPlacement position; /* the text position; its matrix does not include the CTM */
  double leading = 0;
  double lineWidth = 1;                  /* the operand of `w`, before rounding to 16.16 */
  std::shared_ptr<const ExactDash> dash; /* the operands of `d`; null for a solid line, and after `gs` */
  PDEFont font = nullptr;
};

/* One nesting level of the parse: the outermost content, or an open marked-content sequence. */
struct PDEParserLevel {
  ContentRef content;
  PDEMark mark;
  ClipRef clip; /* the clip at the beginning of the sequence */
  bool painted = false;
  bool inText = false; /* the sequence began inside a text object */
  /* For each element of `content`, the length that the clip list had when the element was added. Recorded
   * only while `painted` is false. */
  Vector<size_t> clipMarkers;
};

class PDEContentParser : public BXAlloc {
 public:
  PDEContentParser(ContentRef content, ContentSource source, ParseMode mode);

  /* Appends elements to the content. Returns true at the end of the stream. */
  bool PDEContentParserStep();

 private:
  enum Paint { fill, stroke };
  struct Operator;

  /* ---- parser.cpp ---- */
  static const Operator* findOperator(std::string_view name);
  IOStm readIntoMemory(BXStmRec& source);
  bool canSkip(BXErrorCode error);
  void PDEContentParserRun();
  void PDEContentParserDispatch(std::string_view name);
  /* Looks up `name` in the `category` subdictionary of the resources. Returns the null object if it is
   * missing. */
  KelObj resource(BXAtom category, std::string_view name) const;
  /* Holds the object for as long as the parser lives. */
  template <class T>
  T* keep(const PDERef<T>& object) {
    kept_.try_emplace(object.get(), object.get());
    return object.get();
  }
  /* Adds `bytes` to the memory used by this parse, and raises tooComplex beyond the limit. */
  void charge(size_t bytes);
  /* Appends the element to the innermost open content, after the pending text element if there is one. */
  void PDEContentAppendElem(ElementRef element);
  /* Appends the text element that is collecting runs, if there is one. */
  void PDEParserFlushText();
  /* Gives the element the present matrix, graphics state and clip, and appends it. */
  void appendPainted(PDEElementRec& element);
  void noteClipInUse();
  void PDEParserAttachClip(PDEElementRec& element) const;
  void setClip(ClipList elements);
  const ClipList& clipList() const { return state_.clip->elements; }
  void opBeginCompatibility();
  void opEndCompatibility();

  /* ---- graphics_state.cpp ---- */
  /* Returns the current graphics state, interned. */
  const GStateRef& graphics();
  /* Returns the current graphics state for changing it, after adding `wasSet` to its wasSetFlags. */
  FullGState& changeGraphics(uint32_t wasSet);
  PDEColorSpec& changeColor(Paint paint);
  PDEColorSpace colorSpace(std::string_view name);
  void setPattern(PDEColorSpec& color, KelObj pattern);
  void setColorSpace(Paint paint, PDEColorSpace space);
  void setDeviceNColors(Paint paint, Vector<BXFixed> values);
  PDEColorSpace presentSpace(Paint paint) const;
  void setColor(Paint paint);
  void setDeviceColor(Paint paint, BXAtom family);
  void opSave();
  void opRestore();
  void opLineWidth();
  double exactLineWidth() const;
  /* Returns the current graphics state with its lines scaled. */
  GStateRef scaledGraphics(double factor);
  void opDash();
  void opExtGState();

  /* ---- paths.cpp ---- */
  void PDEParserAddPathSegment(PDEPathSegment segment);
  void dropLastMove();
  void closeAndPaint(uint32_t paintOp);
  bool hasLongDashes() const;
  PDEDoubleMatrix takeMatrix();
  PDERef<PDEPathRec> takePath(double scale, bool strokes);
  void PDEParserPaintPath(uint32_t paintOp);

  /* ---- text.cpp ---- */
  ExactTextState& changeText(uint32_t wasSet);
  void setFont(KelObj dict, double size);
  void moveLine(PDEDoublePoint by);
  void setTextMatrix(const PDEDoubleMatrix& matrix);
  void PDEParserShowText(std::string_view codes);
  void keepUnusedClipText(size_t saveDepth);
  void opBeginText();
  void opEndText();
  KelObj substituteFont();
  void opFont();
  void opMoveSetLeading();
  void opShowOnNextLine();
  void opShowWithSpacing();
  void opShowArray();
  void setGlyphMetrics(uint32_t flag, size_t count);

  /* ---- xobjects.cpp ---- */
  InheritedState stateForForm() const;
  void opXObject();
  void opShading();
  ImageGeometry describeInlineImage(PDEImageRec& image);
  void opInlineImage();
  void opPostScript();

  /* ---- marked_content.cpp ---- */
  enum Properties { none, given }; /* whether the operator has a property list operand */
  PDEMark popMark(Properties properties);
  void PDEParserMarkPainting();
  void appendUnpainted(ElementRef element);
  void appendAsMarkers(const ElementRef& element);
  PDEMark popMarkOfSequence(Properties properties);
  void beginSequence(Properties properties);
  void endSequence();
  void moveIntoClip(PDEParserLevel level);
  void addPlace(Properties properties);
  void opEndSequence();

  const ContentRef content_;
  const KelObj contents_; /* the stream, or the array of streams */
  const KelObj resources_;
  const ResourceChain resourceChain_; /* begins with `resources_` */
  const KelDoc doc_;
  const ParseMode mode_;
  const bool repairs_;
  const size_t budget_; /* the most that `charge` allows, in bytes */
  int32_t skippedErrors_ = 0;
  IOStm source_; /* null once the stream has been read to its end */
  KelToken token_;
  OperandStack operands_;
  const InheritedState inherited_;
  ColorSpaceRef patternSpace_; /* the color space named Pattern, once it has been used */
  HashMap<PDEObject, PDERef<PDEObjectRec>> kept_;
  Map<String, PDEFont> fonts_; /* those that Tf has set, by their resource names */
  ExtGStateMerger extGStates_;
  size_t chargedBytes_ = 0;
  size_t compatibilitySections_ = 0; /* BX operators that no EX has closed yet */
  size_t flatSequences_ = 0;         /* open sequences beyond the nesting limit, kept as begin/end markers */

  PDEParserGState state_;
  /* The current graphics state; `kept_`, `deviceNColors_` or `restored_` hold the objects it points to. */
  FullGState working_;
  std::array<PDERef<PDEDeviceNColorsRec>, 2> deviceNColors_;
  GStateRef restored_;
  Vector<PDEParserGState> saved_;
  Vector<PDEParserLevel> levels_;

  struct {
    Vector<PDEPathSegment> segments;
    Vector<double> operands;
    uint32_t clipOp = 0; /* kPDEFill after W, kPDEEoFill after W* */
  } path_;

  KelObj substituteFont_ = {};
  PDERef<PDETextRec> pendingText_; /* collects runs until an element of another kind is appended */
  PDERef<PDETextRec> clipText_;    /* the runs that clip (Tr 4 to 7); added to the clip at ET */
  /* Runs of render mode 7 (clip only) through whose clip nothing has been painted yet, each with its q
   * nesting depth. */
  Vector<std::pair<TextItemRef, size_t>> unusedClipText_;
  struct {
    bool open = false;
    bool disturbed = false; /* true if a Q or an EMC is not properly nested with this text object */
    size_t levels = 0;      /* the size of `levels_` at BT */
    ClipRef clip;           /* the clip at BT */
  } textObject_;
};

}  // namespace tovk
