#include "graphics/drawing/content.h"

#include "document/document.h"
#include "document/preferences.h"
#include "graphics/interpreter/color_environment.h"
#include "graphics/resources/ext_gstate.h"
#include "graphics/state.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

/* Stops at a blend mode whose result on white paper differs from that on a transparent backdrop. */
class BlendingDetector : public ResourceEnumerator {
 public:
  using ResourceEnumerator::ResourceEnumerator;

  std::span<const BXAtom> GetCategories() const override {
    static constexpr BXAtom categories[] = {atoms::ExtGState, atoms::XObject, atoms::Font};
    return categories;
  }
  void EnumImage(KelObj) override {}
  void EnumExtGState(KelObj state) override {
    using graphics::BlendMode;
    const KelObj entry = entryOf(state, atoms::BM);
    const BlendMode mode = isNull(entry) ? BlendMode::normal : EffectiveBlendMode(entry);
    if (mode != BlendMode::normal && mode != BlendMode::multiply) stopped = true;
  }
};

bool findsPaperDependentBlending(KelObj owner, uint32_t options) {
  BlendingDetector detector(options);
  detector.EnumOwner(owner);
  return detector.stopped;
}

/* Caches the page's content and evicts the oldest of the recent pages: a client that draws page after page
 * rarely returns to earlier ones. */
void keepAsRecentPage(const CacheKey& key, PDContent& content) {
  auto& recent = graphicsState().recentPages;
  CachedResRemove(recent.front());
  std::rotate(recent.begin(), recent.begin() + 1, recent.end());
  recent.back() = key;
  CachedResInsert(key, content);
}

}  // namespace

template <class Answer>
const Answer& PDContent::ask(Remembered<Answer>& remembered, uint32_t options,
                             Answer (*question)(KelObj, uint32_t)) {
  if (remembered.options != options) remembered = {options, question(parser->owner(), options)};
  return remembered.answer;
}

bool PDContent::IPHasTransparencyCached(uint32_t options) {
  return ask(transparency_, options, PDPageObjHasTransparency);
}
bool PDContent::IPHasOverprintCached(uint32_t options) {
  return ask(overprint_, options, PDPageObjHasOverprint);
}
bool PDContent::hasPaperDependentBlending(uint32_t options) {
  return ask(blending_, options, findsPaperDependentBlending);
}
const SpotColorSpaceList& PDContent::spotColors(uint32_t options) {
  return ask(spots_, options, PDPageCollectSpotColorSpaces);
}

CompiledContentRef PDContentCreate(PDDoc doc, KelObj stream) { return makeResource<PDContent>(doc, stream); }

CompiledContentRef PDPageAcquirePDContent(PDPage page, bool keep) {
  const PDPageRec& record = checked(page);
  const CacheKey key = CacheKeyInit(record.page, PDContent::kind);
  if (CachedRes* kept = CachedResLookup(key)) return CompiledContentRef(static_cast<PDContent*>(kept));
  /* Asking for the type loads the object, and raises if it is damaged. Otherwise the run reports that. */
  if (PDPrefGetRaiseContentErrors()) KelObjGetType(KelDictGet(record.page, atoms::Contents));
  const CompiledContentRef content = PDContentCreate(record.doc, record.page);
  content->box = toRect(record.cropBox).normalized();
  if (keep) keepAsRecentPage(key, *content);
  return content;
}

CQELColorSpace PDPageGetOutputIntentSpace(PDPage page) {
  const KelObj group = dictOf(checked(page).page, atoms::Group);
  CQELColorSpace space;
  if (nameOf(group, atoms::S) == atoms::Transparency)
    unlessDamaged([&] { space = readBlendingSpace(group); });
  if (space) return space;
  if (void* preferred = preferences().blendingColorSpace) return static_cast<qel::ColorSpace*>(preferred);
  return PDPageAcquirePDContent(page)->outputIntentSpace;
}

void PDPageSetOutputIntentSpace(PDPage page, CQELColorSpace space) {
  PDPageAcquirePDContent(page)->outputIntentSpace = std::move(space);
}

}  // namespace tovk
