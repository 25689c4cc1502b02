#include "text/walk/page_walk.h"

#include "document/pages/page.h"
#include "document/text_strings.h"
#include "fonts/records/font.h"
#include "graphics/drawing/page_run.h"
#include "graphics/interpreter/machine.h"
#include "objects/type_tests.h"
#include "support/geometry/fixed.h"
#include "support/text/text.h"
#include "text/walk/late_text.h"
#include "text/walk/tags.h"

namespace tovk {
namespace {

PDColorValueRec colorOfText(const IEGStateRec& state) {
  const IEColorRec& color = state.text.fills() ? state.fill : state.stroke;
  PDColorValueRec value = {kPDDeviceGray};
  if (!color.space) return value;
  const BXAtom family = color.space->Family();
  if (!color.space->isDevice() && family != atoms::CalGray && family != atoms::CalRGB &&
      family != atoms::ICCBased)
    return value;
  const int count = std::min(color.space->components(), 4);
  value.space = count == 4 ? kPDDeviceCMYK : count == 3 ? kPDDeviceRGB : kPDDeviceGray;
  for (int n = 0; n < count; ++n) value.components[n] = BXFloatToFixed(color.components[n]);
  return value;
}

/* Whether the form being run is the XObject n4 inside the XObject FRM. By convention that part of a
 * signature's appearance shows the validation status, which is not page text. */
bool isSignatureStatus(const IPExecContext& context) {
  const auto isNamed = [](const IPExecContext& form, std::string_view name) {
    const KelObj xObjects = entryOf(entryOf(form.outer->owner, atoms::Resources), atoms::XObject);
    return isStream(form.outer->owner) && KelObjEqual(entryOf(xObjects, atomFromText(name)), form.owner);
  };
  return context.outer && context.outer->outer && isNamed(context, "n4") && isNamed(*context.outer, "FRM");
}

/* Whether nothing stands between the operator that begins a marked-content sequence and its EMC. */
bool isEmptySequence(const Operands& begin) {
  const Vector<Instruction>& instructions = begin.content().instructions;
  const Instruction* const next = &begin.instruction() + 1;
  return next != instructions.data() + instructions.size() && next->op == Operator::endMarkedContent;
}

class PageWalk {
 public:
  PageWalk(PDPage page, PDWordFinderRec& finder, WordList& list, WordEngine& engine);
  bool run();

 private:
  /* A pending ActualText. When its marked-content sequence ends, it replaces the glyphs shown in the
   * sequence. */
  struct Replacement {
    KelObj text;
    size_t depth; /* nesting depth of its marked-content sequence */
    uint32_t firstOffset;
    PDTextRun run;
  };

  static bool PDWordFinderTextCallback(IPMachine& machine, const TextItem& item, void* walk) {
    return static_cast<PageWalk*>(walk)->PDWordFinderWalkText(machine, item);
  }
  bool PDWordFinderWalkText(IPMachine& machine, const TextItem& item);
  PDTextRun PDWordTextRunFromEvent(const IPMachine& machine, const TextItem& item, const ShownString& string);
  PDWordFontInfo& infoOf(PDFont font);
  void describe(PDTextRun& run, const IPMachine& machine);
  void coverByReplacement(const PDTextRun& run);
  void beginSequence(IPMachine& machine, const MonitorEvent& event);
  void endSequence();
  void addRun(size_t first);
  bool isUsable(const Replacement& replacement) const;

  const PDPage page_;
  PDWordFinderRec& finder_;
  WordList& list_;
  WordEngine& engine_;
  /* Both are empty unless the structure tree is used. */
  std::optional<WXEStateMap> tags_;
  std::optional<LateText> lateText_;
  /* A stack: the default, then one for each open marked-content sequence. */
  Vector<PDWordAccessControl> controls_;
  std::optional<Replacement> replacement_;
  PDFont lastFont_ = nullptr;
  PDWordFontInfo* lastInfo_ = nullptr;
  uint32_t offset_ = 0; /* the bytes of all strings that the page has shown so far */
  bool cancelled_ = false;
};

PageWalk::PageWalk(PDPage page, PDWordFinderRec& finder, WordList& list, WordEngine& engine)
    : page_(page), finder_(finder), list_(list), engine_(engine), controls_(1) {
  if (!list.inStructureOrder) return;
  if (!finder.roleMap) finder.roleMap = std::make_unique<WXERoleMap>(finder.doc);
  tags_.emplace(*finder.roleMap, page->page);
  lateText_.emplace(finder.chain, engine);
}

bool PageWalk::run() {
  RunCallbacks callbacks = {.textData = this, .monitorData = this};
  callbacks.textProc = PDWordFinderTextCallback;
  if (!finder_.usesLegacyEngine()) {
    callbacks.sequenceProc = [](IPMachine& machine, const MonitorEvent& event, void* data) {
      PageWalk& walk = *static_cast<PageWalk*>(data);
      if (event.kind == MonitorEvent::endMarkedContent)
        walk.endSequence();
      else
        walk.beginSequence(machine, event);
      return true;
    };
  }
  PDPageParseContentsAndAnnotAppearances(page_, callbacks,
                                         finder_.options.contentsOnly ? pageContents : wholePage);
  require(finder_.chain.chars.size() <= limits::pageCharacters, err::tooComplex);
  if (lateText_) lateText_->handOn(list_.isProtected);
  return !cancelled_;
}

void PageWalk::addRun(size_t first) {
  if (lateText_)
    lateText_->add(first);
  else
    engine_.PDWordBuildAddRun(first);
}

/* Called for each shown string. Returns false to stop the interpreter. */
bool PageWalk::PDWordFinderWalkText(IPMachine& machine, const TextItem& item) {
  cancelled_ = !finder_.progress.goesOn();
  if (cancelled_ || finder_.chain.chars.size() > limits::pageCharacters) return false;
  if (!finder_.usesLegacyEngine() && isSignatureStatus(machine.execContext())) return true;
  const uint32_t firstOffset = std::exchange(offset_, offset_ + static_cast<uint32_t>(item.codes.size()));
  if (controls_.back().flags & PDWordAccessControl::hidden) return true;

  const IEGStateRec& state = machine.state();
  const graphics::Matrix toPage = state.ctm * machine.clientMatrix;
  const ShownString string = {infoOf(item.font),
                              item.font->wMode != 0,
                              item.glyphs,
                              item.matrix,
                              toPage,
                              state.text.fontSize != 0 ? state.text.charSpacing / state.text.fontSize : 0,
                              firstOffset,
                              state.text.renderMode == TextRenderMode::invisible};
  const PDTextRun run = PDWordTextRunFromEvent(machine, item, string);
  if (!run.hasBox) return true;

  if (replacement_) {
    coverByReplacement(run);
  } else {
    const size_t first = finder_.chain.chars.size();
    PDWordAssemblyAppendRun(finder_.chain, run, string);
    addRun(first);
  }
  return true;
}

/* Returns the run of a shown string, without its characters. Its `hasBox` is false if the string has no
 * usable position. */
PDTextRun PageWalk::PDWordTextRunFromEvent(const IPMachine& machine, const TextItem& item,
                                           const ShownString& string) {
  PDTextRun run = measureRun(string);
  if (!run.hasBox) return run;
  if (!finder_.options.noStyleInfo)
    run.styleIndex = finder_.styles.PDWordRegisterStyle(
        {sizeOnPage(string), colorOfText(machine.state()), item.font->tableIndex});
  describe(run, machine);
  return run;
}

PDWordFontInfo& PageWalk::infoOf(PDFont font) {
  if (font != lastFont_) {
    lastInfo_ = &finder_.fonts.PDWordFontInfoGet(finder_, font);
    lastFont_ = font;
    list_.hasType0Font |= font->isType0();
  }
  return *lastInfo_;
}

/* Records in `run` the layers and the marked content that enclose it. */
void PageWalk::describe(PDTextRun& run, const IPMachine& machine) {
  run.ocTag = PDOCContextGetVisCacheNode(machine.ocContext());
  if (!tags_) return;
  PDWordAccessControl control = controls_.back();
  tags_->MarkTextShown(control);
  applyAccessControl(run, control);
  if (control.mcid < 0) return;
  run.element = tags_->currentElement();
  run.block = tags_->currentBlock();
}

/* Adds a replaced string to the box of the pending ActualText. The first string sets the box; later ones
 * on the same line widen it. */
void PageWalk::coverByReplacement(const PDTextRun& run) {
  PDTextRun& covered = replacement_->run;
  if (!covered.hasBox) {
    const bool startsBlock = covered.startsBlock;
    covered = run;
    covered.startsBlock |= startsBlock;
  } else if (covered.hasDirectionOf(run) && !onDifferentLines(covered, run)) {
    covered.start = std::min(covered.start, run.start);
    covered.end = std::max(covered.end, run.end);
  }
}

void PageWalk::beginSequence(IPMachine& machine, const MonitorEvent& event) {
  controls_.push_back(PDWordAccessControl(controls_.back()));
  PDWordAccessControl& control = controls_.back();
  KelObj text = tags_ ? tags_->beginSequence(control, event.tag, event.object, machine.execContext().owner)
                      : kelNullObj;
  if (replacement_ || control.flags & PDWordAccessControl::hidden) return;
  /* Browsers write an empty sequence for a ligature that is clipped away. */
  if (isNull(text) && !isEmptySequence(event.operands))
    unlessDamaged([&] { text = entryOf(event.object, atoms::ActualText, KelTypeString); });
  if (isNull(text)) return;
  replacement_ = {text, controls_.size(), offset_, {}};
  if (isUsable(*replacement_) && !textUnits(TextHolder(textFromString(text)).get()).empty())
    describe(replacement_->run, machine);
}

void PageWalk::endSequence() {
  if (controls_.size() == 1) return;
  const bool endsReplacement = replacement_ && replacement_->depth == controls_.size();
  controls_.pop_back();
  if (!endsReplacement) return;
  const Replacement replacement = *std::exchange(replacement_, std::nullopt);

  if (!isUsable(replacement)) return;

  const size_t first = finder_.chain.chars.size();
  const TextHolder text(textFromString(replacement.text));
  if (PDWordReplaceWithActualText(finder_, replacement.run, textUnits(text.get()), replacement.firstOffset,
                                  offset_ - replacement.firstOffset))
    addRun(first);
}

/* An ActualText needs the box of some text that it replaces, except on a tagged page, where it may stand
 * for a picture. None is used once the page has too many characters. */
bool PageWalk::isUsable(const Replacement& replacement) const {
  return (replacement.run.hasBox || tags_) && finder_.chain.chars.size() <= limits::pageCharacters;
}

}  // namespace

bool walkPageText(PDPage page, PDWordFinderRec& finder, WordList& list, WordEngine& engine) {
  return PageWalk(page, finder, list, engine).run();
}

}  // namespace tovk
