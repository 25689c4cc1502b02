#include "editing/forms/form_merging.h"

#include "document/text_strings.h"
#include "document/trees.h"
#include "editing/forms/arrivals.h"
#include "editing/forms/calculation_order.h"
#include "editing/forms/defaults.h"
#include "editing/forms/field_joiner.h"
#include "editing/merge/insertion.h"
#include "editing/merge/page_transfer.h"
#include "support/notifications.h"
#include "support/text/text.h"
#include "support/text/unicode.h"
#include "tovk/pd/annotations.h"

namespace tovk {
namespace {

constexpr uint32_t formsTableVersion = 0x10001;

void removeWidgets(PDDoc doc, int32_t first, int32_t count, const Visited& widgets) {
  Visited lists;
  for (int32_t index = first; index < first + count; ++index) {
    const KelObj annots = arrayOf(PDDocGetPageObjByNum(doc, index), atoms::Annots);
    if (!lists.first(annots)) continue;
    for (int32_t i = lengthOf(annots) - 1; i >= 0; --i)
      if (widgets.contains(KelArrayGet(annots, i))) PDPageRemoveAnnot(AcquiredPDPage(doc, index), i);
  }
}

/* Returns the target's copies of the source's calculated fields, in calculation order; null for those not
 * copied. */
Vector<KelObj> arrivingCalculations(const PDMergeCtx& context, KelObj sourceForm) {
  const auto isCalculated = [](const ObjectPair& pair) { return hasCalculateAction(pair.source); };
  if (!hasCalculationOrder(sourceForm) && std::ranges::none_of(context.copies(), isCalculated)) return {};
  Vector<KelObj> fields = calculationOrder(sourceForm);
  for (KelObj& field : fields) field = context.PDMergeLookupCopy(field);
  return fields;
}

/* The index that the last insertion left for the next one. */
struct LastFieldIndex final : DocumentPart {
  std::unique_ptr<FormFieldIndex> index;
};

std::unique_ptr<FormFieldIndex> indexFields(PDDoc doc, KelObj form) {
  std::unique_ptr<FormFieldIndex> last = std::move(documentPart<LastFieldIndex>(*doc).index);
  if (last && last->startInsertion(form)) return last;
  last.reset();
  return std::make_unique<FormFieldIndex>(form);
}

void mergeFields(PDMergeCtx& context, KelObj sourceForm, int32_t first, int32_t count) {
  const Vector<KelObj> widgets = widgetsOnPages(context.target, first, count);
  if (widgets.empty()) return;
  const Vector<KelObj> calculations = arrivingCalculations(context, sourceForm);
  KelObj form = FormGetFormDict(context.target);
  const bool isNewForm = !FormIsFormDict(form);
  if (isNewForm) form = FormCreateFormDict(context, sourceForm);
  ensureArray(form, atoms::Fields);
  DefaultResourceMerge resources(context, sourceForm, form);
  if (isNewForm) supplyDefaultFont(form);
  resources.addFontsOf(widgets, form);
  const InheritedValues defaults = resources.inheritedValues();

  std::unique_ptr<FormFieldIndex> index = indexFields(context.target, form);
  Vector<KelObj> ownCalculations;
  if (hasCalculationOrder(form) || !calculations.empty()) ownCalculations = calculationOrder(form);
  FieldJoiner joiner(context.target, form, *index);
  for (KelObj root : makeFieldTrees(widgets)) {
    resources.renameFontsIn(root);
    joiner.add(root, defaults);
  }
  joiner.redirectReferences(context.copies());
  extendCalculationOrder(form, *index, ownCalculations, calculations);
  const BXAtom needAppearances = atomFromText("NeedAppearances");
  if (asBoolean(KelDictGet(sourceForm, needAppearances)).value_or(false))
    putBoolean(form, needAppearances, true);
  index->finishInsertion(form);
  documentPart<LastFieldIndex>(*context.target).index = std::move(index);
  removeWidgets(context.target, first, count, joiner.rejected());
}

/* Whether the target has a script of this name. The name may be in PDFDocEncoding in one document and in
 * UTF-16 in the other. */
bool hasScript(PDDoc target, KelObj name) {
  const TextHolder text(textFromString(name));
  int32_t length = 0;
  const Owned<char> encoded(BXTextGetPDTextCopy(text.get(), &length));
  const KelObj scripts = PDDocGetNameTree(target, atoms::JavaScript);
  return nameTreeHas(scripts, String(stringBytes(name))) ||
         nameTreeHas(scripts, {encoded.get(), static_cast<size_t>(length)}) ||
         nameTreeHas(scripts, "\xFE\xFF" + writeUnicode(textUnits(text.get()), kBXTextUTF16BE));
}

/* Copies the document-level JavaScripts, except those whose name the target already uses. */
void mergeDocumentScripts(PDMergeCtx& context) {
  if (context.source == context.target) return;
  for (const DictEntry& script : treeEntries(PDDocGetNameTree(context.source, atoms::JavaScript))) {
    if (!isString(script.key) || hasScript(context.target, script.key)) continue;
    const KelObj copy = context.copy(script.value);
    if (!isNull(copy))
      PDNameTreePut(PDDocCreateNameTree(context.target, atoms::JavaScript),
                    newString(context.target->kel, String(stringBytes(script.key))), copy);
  }
}

/* Ignores the error code, since pages may have been inserted despite an error. `source` is null for a
 * newly created page. Damage is noted on the target. A listener cannot raise, so the insertion raises any
 * other error: fields that are missing because a read failed must not pass for a success. */
void didInsertPages(PDDoc target, int32_t after, PDDoc source, int32_t first, int32_t last, BXErrorCode,
                    void*) {
  PDMergeCtx* const context = source && first <= last ? announcedInsertion(target) : nullptr;
  if (!context) return;
  const auto run = [&](auto&& step) {
    keepFirstError(context->listenerError, [&] {
      if (const BXErrorCode damage = unlessDamaged(step)) PDDocNoteError(target, damage, nullptr);
    });
  };
  run([&] {
    const KelObj sourceForm = FormGetFormDict(source);
    if (!FormIsFormDict(sourceForm)) return;
    run([&] { mergeFields(*context, sourceForm, after + 1, last - first + 1); });
    mergeDocumentScripts(*context);
  });
}

}  // namespace

void formsStart() {
  if (BXGetHFTByNameAndVersion(atomFromText("Forms"), formsTableVersion)) return;
  BWExtensionMgrRegisterNotification(kBXNotifyDocDidInsertPages, nullptr, BXProcedure(didInsertPages),
                                     nullptr);
}

}  // namespace tovk
