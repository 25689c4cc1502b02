/* The writer turns elements into operators. It tracks the state that a reader of the stream has, and
 * writes only what differs.
 *
 * Changes that only Q can undo are enclosed in q/Q pairs, called levels. From the outside in:
 *
 * - one level for each element of the clip, so that a prefix shared with the next clip stays in force;
 * - the state level, in a form only, so that an element can return to the inherited parameters;
 * - the element level, around an element that has a matrix.
 *
 * Only the element level changes the CTM: clip paths are written in the space of the content. So no matrix
 * has to be inverted, and parsing the output and writing it again gives the same bytes.
 *
 * The methods are in files by subject: writer.cpp, graphics_state.cpp, clips.cpp, text.cpp and images.cpp. */
#pragma once

#include "content/elements/form.h"
#include "content/elements/images/image.h"
#include "content/elements/marked_content.h"
#include "content/elements/path.h"
#include "content/elements/text/text.h"
#include "content/writer/ext_gstates.h"
#include "content/writer/resource_names.h"
#include "content/writer/text_position.h"
#include "content/writer/tokens.h"
#include "content/writer/write_buffer.h"

namespace tovk {

/* Sets of parameters, as the bits of PDEGraphicState.wasSetFlags. */
inline constexpr uint32_t fillColor = kPDEFillColorSpaceWasSet | kPDEFillColorValueWasSet;
inline constexpr uint32_t strokeColor = kPDEStrokeColorSpaceWasSet | kPDEStrokeColorValueWasSet;
inline constexpr uint32_t lineParameters =
    kPDEDashWasSet | kPDELineWidthWasSet | kPDEMiterLimitWasSet | kPDELineCapWasSet | kPDELineJoinWasSet;
inline constexpr uint32_t fillParameters = fillColor | kPDEFlatnessWasSet;
inline constexpr uint32_t strokeParameters = strokeColor | lineParameters | kPDEFlatnessWasSet;
/* The parameters that a form or a Type 3 glyph inherits from its caller. */
inline constexpr uint32_t inheritedParameters = fillColor | strokeColor | lineParameters;

/* A viewer's state at one q level. The wasSetFlags of `graphics` and `text` say what has been written. */
struct PDEWriterTrackedState {
  FullGState graphics;
  /* Keep alive the objects of the fill and stroke color in `graphics`. */
  std::array<GStateRef, 2> colorOwners;
  const WrittenExtGState* extGState = nullptr;
  ExactTextState text;
  FontRef font;
  std::optional<double> leading; /* the leading set by the last TD, if any */
};

/* What an element, or a run of text, needs before it paints. */
struct Painting {
  const SharedGState* state; /* null for the default graphics state */
  /* The wasSetFlags bits of the parameters that the element paints with. The rendering intent and the
   * ExtGState are always needed, whatever these bits say. */
  uint32_t parameters = 0;
  uint32_t passedOn = 0; /* the bits of the parameters that an invoked form or Type 3 glyph may inherit */
  const ExactTextState* text = nullptr;
  const SharedGState* fill = nullptr; /* where the fill color comes from, if not from `state` */
  bool matrixLast = false;            /* write `cm` after the other state operators, not before them */
};

/* Returns the text parameters that are not inherited, as wasSetFlags bits. */
uint32_t ownTextParameters(const ExactTextState& state);
/* Whether a soft mask of the text has a matrix, which can only be set outside text objects. */
bool hasMaskMatrix(const PDETextRec& text);
/* Whether both runs show the same glyphs in the same place. */
bool showSame(const PDETextItemRec& a, const PDETextItemRec& b);

class PDEContentWriterState : public BXAlloc {
 public:
  /* `flags` are those of PDEContentToKelObj. */
  PDEContentWriterState(KelDoc doc, uint32_t flags, const PDEContentAttrs& attrs, bool inheritsState);

  void write(PDEElementRec& element);
  void PDEContentWriterWriteElems(const PDEContentRec* content);
  void addDefaultSpaces(const PDEContentRec& content);

  /* Closes what is open, completes the resources, and returns the bytes. */
  IOStm finish();
  KelObj resources() const { return names_.resources(); }
  ResourceNames& resourceNames() { return names_; }

 private:
  enum ProcSet : uint32_t { textProcSet = 1, grayImages = 2, colorImages = 4, indexedImages = 8 };
  enum class OwnLevel { ifNeeded, always };

  /* ---- writer.cpp ---- */
  void writeGlyphMetrics(const PDEContentAttrs& attrs);
  void writePath(const PDEPathRec& path);
  void writeSegments(std::span<const int32_t> data, int decimals);
  void writeUnscaledSegments(const PDEPathRec& path);
  bool mayUseInheritedFont(PDEXObjectRec& form);
  void writeForm(PDEFormRec& form);
  void writeShading(PDEXObjectElement& shading);
  void writeMark(const PDEMark& mark, std::string_view bare, std::string_view withProperties);
  void beginSequence(const PDEMark& mark);
  void endSequence();
  bool fitsInTextObject(PDEElementRec& container) const;
  void writeContainer(PDEElementRec& container);
  void writePlace(const PDEMark& mark);
  int coordinateDecimals(const PDEDoubleMatrix& matrix) const;

  /* ---- graphics_state.cpp ---- */
  void save();
  void restore();
  void closeElementLevel();
  void closeStateLevel();
  void beginPainting(const Painting& painting, const PDEDoubleMatrix& matrix, OwnLevel ownLevel);
  void regainInherited(const Painting& painting);
  void writeMatrix(const PDEDoubleMatrix& matrix);
  void writeState(const Painting& painting, const WrittenExtGState* extGState);
  void writeParameters(const Painting& painting);
  void writeColor(const SharedGState& owner, uint32_t which, bool forced);
  void writeLineParameters(const FullGState& state, uint32_t wanted, uint32_t forced);
  void writeIntent(BXAtom intent);
  void writeExtGState(const WrittenExtGState* state);

  /* ---- clips.cpp ---- */
  struct ClipNesting {
    bool inTextGroup = false; /* inside a clip group whose text is written as one text object */
    bool inSequence = false;  /* inside a marked-content sequence that is part of the clip */
  };
  void setClip(PDEClip clip);
  /* Returns whether the element narrowed the clip. */
  bool writeClipElement(PDEElementRec& element, ClipNesting nesting);
  bool writeClipElements(const PDEContentRec* content, ClipNesting nesting);
  void writeClipPath(const PDEPathRec& path);
  /* Text that was shown in a mode that paints and clips is an element, and a copy of its runs is in the clip
   * of what follows. Writes both as one text again, since viewers would find it twice otherwise. Returns
   * false, and writes nothing, if `element` is no such text or needs a level of its own. */
  bool writeClippingText(const PDEElementRec& element, const PDEElementRec& next);

  /* ---- text.cpp ---- */
  enum class TextUse { paint, clip };
  /* The runs that equal those of `clipping`, in this order, are painted and added to the clip. */
  void writeText(const PDETextRec& text, TextUse use, std::span<const TextItemRef> clipping = {});
  void writeRun(const PDETextItemRec& item, const ExactTextState& state);
  void writeTextState(const ExactTextState& state, bool forced);
  void writeActualText(std::span<const uint32_t> unicodes);
  void writePiece(const PDETextItemRec& item, const PDETextPlacement& placement, std::string_view codes);
  void writeMove(const TextMove& move);
  void beginText();
  bool penIsUnknown() const;
  void endText();
  void writePendingString();
  /* Finishes any pending Tj or TJ, and returns the output for the next operator. */
  ContentTokens& afterShowing();

  /* ---- images.cpp ---- */
  void writeImage(PDEImageRec& image);
  void noteProcSets(PDEImageRec& image);
  void writeInlineImage(PDEImageRec& image);

  const KelDoc doc_;
  const uint32_t flags_;
  const bool inheritsState_;
  /* A glyph that begins with d1 is painted in the color of its text and must not set a color. */
  const bool isStencil_;
  const GStateRef defaultState_ = PDEAttrIntern(defaultGraphicState());
  /* Uses make_unique instead of a plain `new`: in a member initializer, GCC 12 leaks the memory of a `new`
   * whose constructor throws. */
  const CountedPointer<PDEWriteBuf> buffer_{std::make_unique<PDEWriteBuf>().release()};
  ContentTokens out_{*buffer_};
  ResourceNames names_;
  WrittenExtGStates extGStates_;
  uint32_t procSets_ = 0;
  HashMap<uint64_t, bool> formsWithText_; /* whether a form's data contains "BT"; keyed by KelObjIdentity */

  PDEWriterTrackedState tracked_;
  Vector<PDEWriterTrackedState> saved_;
  ClipList clip_; /* the clip in force */
  /* What is written after the present element; null at the end of the stream. */
  const PDEElementRec* next_ = nullptr;
  bool stateLevelOpen_ = false;
  bool elementLevelOpen_ = false;

  bool inText_ = false; /* between BT and ET */
  /* The open text object must not end yet: a marked-content sequence began inside it, or its text clips,
   * which takes effect at its end. */
  bool textStaysOpen_ = false;
  bool inArray_ = false; /* the "[" of a TJ has been written, but not yet its "]" */
  String pendingCodes_;  /* codes not yet written, so that the next run can join their string */
  TextCursor cursor_;
};

}  // namespace tovk
