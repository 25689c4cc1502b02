/* The writer's dispatch over the elements, the start and end of the stream, and the simpler elements:
 * paths, forms, shadings and marked content. */
#include "content/writer/writer.h"

#include "content/kel_copy.h"
#include "objects/document.h"
#include "objects/streams/stream.h"

namespace tovk {
namespace {

// The decimals at a scale of 1. Under a matrix that enlarges 100 times, coordinateDecimals adds 2
// and gets 5.
constexpr int plainDecimals = 3;

// The first entry whose bits are all present wins, so the combinations stand before their parts:
// stroke with fill gives "B", not "S". If both fill rules are set, even-odd is found first. A path
// that is not painted ends with "n".
std::string_view paintingOperator(uint32_t paintOp) {
  constexpr std::pair<uint32_t, std::string_view> operators[] = {{kPDEStroke | kPDEEoFill, "B*"},
                                                                 {kPDEStroke | kPDEFill, "B"},
                                                                 {kPDEStroke, "S"},
                                                                 {kPDEEoFill, "f*"},
                                                                 {kPDEFill, "f"}};
  for (const auto& [bits, name] : operators)
    if ((paintOp & bits) == bits) return name;
  return "n";
}

bool holdsBeginText(BXStmRec& content) {
  for (int previous = 0, byte; (byte = content.GetByte()) >= 0; previous = byte)
    if (previous == 'B' && byte == 'T') return true;
  return false;
}

}  // namespace

PDEContentWriterState::PDEContentWriterState(KelDoc doc, uint32_t flags, const PDEContentAttrs& attrs,
                                             bool inheritsState)
    : doc_(doc),
      flags_(flags),
      inheritsState_(inheritsState),
      isUncolored_(flags & kPDEContentToCharProc && attrs.flags & kPDESetCacheDevice),
      names_(doc),
      extGStates_(doc) {
  tracked_.graphics = *defaultState_;
  // Marking all parameters as written keeps the defaults out of the output. An inherited state is
  // excepted, because there the values in force come from the caller and need not be the defaults.
  if (flags & kPDEContentOmitInitial && !inheritsState)
    tracked_.graphics.wasSetFlags = tracked_.text.wasSetFlags = ~0u;
  // PDF requires d0 or d1 to be the first operator of a glyph description, so this precedes all
  // other output.
  if (flags & kPDEContentToCharProc) writeGlyphMetrics(attrs);
}

void PDEContentWriterState::writeGlyphMetrics(const PDEContentAttrs& attrs) {
  const bool hasBox = attrs.flags & kPDESetCacheDevice;
  // d1 takes the two widths and the four numbers of the box; d0 takes the widths alone.
  for (BXFixed value : std::span(attrs.cacheDevice, hasBox ? 6 : 2)) out_.fixed(value, plainDecimals);
  out_.line(hasBox ? "d1" : "d0");
}

// Writes the elements in order and keeps `next_` one ahead. For the last element of a nested
// content, `next_` is whatever follows the enclosing element, and it is restored at the end for
// the caller's loop.
void PDEContentWriterState::PDEContentWriterWriteElems(const PDEContentRec* content) {
  if (!content) return;
  const PDEElementRec* const behindContent = next_;
  const auto& elements = content->elements;
  for (size_t i = 0; i < elements.size(); ++i) {
    next_ = i + 1 < elements.size() ? elements[i + 1].get() : behindContent;
    // Text that paints and clips can only be recognized together with the element after it, whose
    // clip holds the copy. When writeClippingText returns true it has written the element, so it
    // must not be written again.
    if (!next_ || !writeClippingText(*elements[i], *next_)) write(*elements[i]);
  }
  next_ = behindContent;
}

void PDEContentWriterState::write(PDEElementRec& element) {
  if (element.type == kPDEUnknown) return;
  // A marked-content element without a clip leaves the clip in force. Setting none for it could
  // close levels that the next element would have to open again. Graphics and text without a clip
  // do need it removed.
  if (element.clip || element.isGraphic() || element.type == kPDEText) setClip(element.clip.get());
  switch (element.type) {
    case kPDEText: writeText(static_cast<PDETextRec&>(element), TextUse::paint); break;
    case kPDEPath: writePath(static_cast<PDEPathRec&>(element)); break;
    case kPDEImage: writeImage(static_cast<PDEImageRec&>(element)); break;
    case kPDEForm: writeForm(static_cast<PDEFormRec&>(element)); break;
    case kPDEShading: writeShading(static_cast<PDEXObjectElement&>(element)); break;
    case kPDEPS:
      endText();
      out_.name(names_.PDEContentGetResourceName(*static_cast<PDEPSRec&>(element).xObject,
                                                 PDEResourceKind::postScript))
          .line("Do");
      break;
    case kPDEPlace: writePlace(asMarkedContent(element)->mark); break;
    case kPDEBeginContainer: beginSequence(asMarkedContent(element)->mark); break;
    case kPDEEndContainer: endSequence(); break;
    case kPDEContainer: writeContainer(element); break;
    // Other elements add no operators of their own; only what they contain is written.
    default: PDEContentWriterWriteElems(element.innerContent());
  }
  // Ends the level that a matrix may have opened, so the next element starts in the space of the
  // content.
  closeElementLevel();
}

/* A form's content gets full precision, since the form may be painted at any scale. */
int PDEContentWriterState::coordinateDecimals(const PDEDoubleMatrix& matrix) const {
  return inheritsState_ ? exactDecimals : plainDecimals + decimalsFor(enlargement(matrix));
}

void PDEContentWriterState::writeSegments(std::span<const int32_t> data, int decimals) {
  forEachSegment(data, [&](PDEPathSegment segment, std::span<const BXFixed> operands) {
    for (BXFixed operand : operands) out_.fixed(operand, decimals);
    out_.line(pathSegmentKinds[segment].contentOperator);
  });
}

// Takes the operands as doubles, so they are not first rounded to 16.16 as those of writeSegments
// are.
void PDEContentWriterState::writeUnscaledSegments(const PDEPathRec& path) {
  const int decimals = coordinateDecimals(path.exactMatrix());
  path.forEachExactSegment([&](PDEPathSegment segment, std::span<const double> operands) {
    for (double operand : operands) out_.number(operand, decimals);
    out_.line(pathSegmentKinds[segment].contentOperator);
  });
}

// Sets up only the parameters that the painting operator uses: a path that is only filled causes
// no line width or dash to be written.
void PDEContentWriterState::writePath(const PDEPathRec& path) {
  if (path.data.empty()) return;
  endText();
  uint32_t parameters = 0;
  if (path.paintOp & kPDEStroke) parameters |= strokeParameters;
  if (path.paintOp & (kPDEFill | kPDEEoFill)) parameters |= fillParameters;
  // The unscaled version counts only while the path still has the graphics state recorded with it.
  // After a change of state, its own copy would be out of date.
  if (path.unscaled && path.unscaled->scaledGState == path.gstate) {
    beginPainting({path.unscaled->gstate.get(), parameters}, path.exactMatrix(), OwnLevel::ifNeeded);
    writeUnscaledSegments(path);
  } else {
    beginPainting({path.gstate.get(), parameters}, path.matrix, OwnLevel::ifNeeded);
    writeSegments(path.data, coordinateDecimals(path.matrix));
  }
  out_.line(paintingOperator(path.paintOp));
}

/* Whether the form seems to show text although it has no Font resources. The search for the bytes "BT" may
 * give false positives. */
bool PDEContentWriterState::mayUseInheritedFont(PDEXObjectRec& form) {
  const KelObj stream = form.kelObj();
  if (!isNull(dictOf(dictOf(stream, atoms::Resources), atoms::Font))) return false;
  // The answer is kept for each stream, as the search reads the form's data and a form may be
  // painted many times. A damaged stream stays at false.
  const auto [known, isNew] = formsWithText_.try_emplace(KelObjIdentity(stream), false);
  bool& hasText = known->second;
  if (isNew) unlessDamaged([&] { hasText = holdsBeginText(*KelStreamOpenTokens(stream)); });
  return hasText;
}

// The Tf and TL below bypass the tracked state. That works because the form always gets its own
// level: the Q that closes it also undoes them, so later text does not rely on a font the tracking
// doesn't know.
void PDEContentWriterState::writeForm(PDEFormRec& form) {
  beginPainting({.state = form.gstate.get(), .passedOn = inheritedParameters, .text = &form.textState},
                form.matrix, OwnLevel::always);
  writeTextState(form.textState, false);
  if (form.inherited.font && mayUseInheritedFont(*form.xObject)) {
    out_.name(names_.PDEContentGetResourceName(*form.inherited.font))
        .number(form.inherited.fontSize, textStateDecimals)
        .text("Tf ");
    out_.number(form.inherited.leading, exactDecimals).line("TL");
  }
  out_.name(names_.PDEContentGetResourceName(*form.xObject, PDEResourceKind::form)).line("Do");
}

void PDEContentWriterState::writeShading(PDEXObjectElement& shading) {
  beginPainting(
      {.state = shading.gstate.get(), .parameters = shading.gstate ? fillParameters : 0, .matrixLast = true},
      shading.matrix, OwnLevel::always);
  // BX and EX tell a viewer to ignore operators it does not know, so one without `sh` skips the
  // shading instead of reporting an error.
  const bool bare = flags_ & kPDEContentBareShadings;
  out_.text(bare ? "" : "BX ")
      .name(names_.PDEContentGetResourceName(*shading.xObject, PDEResourceKind::shading))
      .text(bare ? "sh " : "sh EX ");
}

/* ---- Marked content ---- */

void PDEContentWriterState::writeMark(const PDEMark& mark, std::string_view bare,
                                      std::string_view withProperties) {
  // Gives one of three forms: the tag alone with the `bare` operator, or the tag with a dictionary
  // or a resource name and the `withProperties` operator. Any pending string is finished first, so
  // that text shown earlier stays before the mark.
  afterShowing().name(mark.tag);
  const bool hasProperties = isDict(mark.dict());
  if (hasProperties && mark.isInline) out_.object(mark.dict());
  if (hasProperties && !mark.isInline)
    out_.name(names_.PDEContentGetResourceName(*mark.properties, PDEResourceKind::properties));
  out_.line(hasProperties ? withProperties : bare);
}

/* Ends the open text object first, since marked-content sequences and text objects may not overlap. */
void PDEContentWriterState::beginSequence(const PDEMark& mark) {
  endText();
  writeMark(mark, "BMC ", "BDC ");
}

void PDEContentWriterState::endSequence() {
  // Text begun inside the sequence has to end inside it too.
  endText();
  out_.line("EMC ");
}

/* Whether the container holds only text, marked-content points and containers of the same kind, all of
 * which can be written without q or Q. Those operators would end the text object. */
bool PDEContentWriterState::fitsInTextObject(PDEElementRec& container) const {
  const PDEContent content = container.innerContent();
  if (!content || inheritsState_) return false;
  return std::ranges::all_of(content->elements, [&](const ElementRef& element) {
    const PDEText text = PDEObjectAs<PDETextRec>(element.get());
    // The element must not make write() change the clip, which takes q or Q. One with a clip needs
    // the clip in force. Text without a clip fits only if none is in force, while a mark without a
    // clip leaves it as it is.
    const bool keepsClip =
        element->clip ? element->clip->elements.identity() == clip_.identity() : !text || !clip_.identity();
    if (!keepsClip) return false;
    if (text) return !hasMaskMatrix(*text);
    return element->type == kPDEPlace || (element->type == kPDEContainer && fitsInTextObject(*element));
  });
}

// Keeps the marks inside the open text object if the whole content can stay there; otherwise the
// text object ends before BMC and again before EMC, so the two nest. If the text object already
// has to stay open, that decision holds for the nested container as well.
void PDEContentWriterState::writeContainer(PDEElementRec& container) {
  const bool outerStaysInText = textStaysOpen_;
  const bool staysInText = outerStaysInText || (penIsUnknown() && fitsInTextObject(container));
  if (!staysInText) endText();
  writeMark(asMarkedContent(container)->mark, "BMC ", "BDC ");
  textStaysOpen_ = staysInText;
  PDEContentWriterWriteElems(container.innerContent());
  textStaysOpen_ = outerStaysInText;
  if (!staysInText) endText();
  // A string may still be pending when the text object stays open. It belongs to the container, so
  // it is written before EMC.
  afterShowing().line("EMC ");
}

void PDEContentWriterState::writePlace(const PDEMark& mark) { writeMark(mark, "MP", "DP"); }

/* ---- The end ---- */

void PDEContentWriterState::addDefaultSpaces(const PDEContentRec& content) {
  // The two arrays run in parallel. Viewers look these spaces up by their fixed names, so no
  // operator mentions them. A later call replaces an entry of the same name.
  for (size_t i = 0; i < defaultSpaceNames.size(); ++i) {
    if (const ColorSpaceRef& space = content.defaultSpaces[i])
      KelDictPut(names_.category(atoms::ColorSpace), defaultSpaceNames[i],
                 PDEResourceValueForDoc(doc_, space->PDEObjectCopyKelObjToDoc(doc_)));
  }
}

// Closes from the inside out: the text object, the state level, then the clip levels. The element
// level is already closed, as write() does that after each element.
IOStm PDEContentWriterState::finish() {
  endText();
  closeStateLevel();
  setClip(nullptr);
  // With the bits for text and color images, 1 + 4 = 5, the array is PDF, Text, ImageC. If no bit
  // was noted, the resources get no ProcSet.
  if (procSets_ != 0) {
    constexpr std::pair<ProcSet, BXAtom> names[] = {{textProcSet, atoms::Text},
                                                    {grayImages, atoms::ImageB},
                                                    {colorImages, atoms::ImageC},
                                                    {indexedImages, atoms::ImageI}};
    const KelObj array = KelNewArray(doc_, false, 0);
    KelArrayPut(array, 0, nameObj(atoms::PDF));
    for (const auto& [bit, name] : names)
      if (procSets_ & bit) append(array, nameObj(name));
    KelDictPut(resources(), atoms::ProcSet, array);
  }
  return buffer_->PDEWriteBufOpenReadStm();
}

}  // namespace tovk
