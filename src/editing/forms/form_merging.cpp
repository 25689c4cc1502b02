#include "editing/forms/form_merging.h"

#include "editing/forms/arrivals.h"
#include "editing/forms/defaults.h"
#include "editing/forms/field_joiner.h"
#include "support/notifications.h"
#include "tovk/pd/annotations.h"

namespace tovk {
namespace {

constexpr uint32_t formsTableVersion = 0x10001;

void removeWidgets(PDDoc doc, int32_t first, int32_t count, const Visited& widgets) {
  for (int32_t index = first; index < first + count; ++index) {
    const KelObj annots = arrayOf(PDDocGetPageObjByNum(doc, index), atoms::Annots);
    for (int32_t i = lengthOf(annots) - 1; i >= 0; --i)
      if (widgets.contains(KelArrayGet(annots, i))) PDPageRemoveAnnot(AcquiredPDPage(doc, index), i);
  }
}

/* Writes CO when fields of the source's order arrived: the target's order, then theirs. */
void extendCalculationOrder(KelObj form, const FormFieldIndex& index, Vector<String> order,
                            const Vector<String>& sourceOrder) {
  Set<String> listed(order.begin(), order.end());
  const size_t before = order.size();
  for (const String& name : sourceOrder)
    if (index.contains(name) && listed.insert(name).second) order.push_back(name);
  if (order.size() == before) return;
  const size_t stored = isArray(KelDictGet(form, atoms::CO)) ? before : 0;
  for (size_t i = stored; i < order.size(); ++i)
    if (index.at(order[i]).indirect) append(ensureArray(form, atoms::CO, false), index.at(order[i]));
}

void mergeFields(PDMergeCtx& context, KelObj sourceForm, int32_t first, int32_t count) {
  const Vector<KelObj> widgets = widgetsOnPages(context.target, first, count);
  if (widgets.empty()) return;
  KelObj form = FormGetFormDict(context.target);
  if (isNull(form)) form = FormCreateFormDict(context, sourceForm);
  ensureArray(form, atoms::Fields, false);
  FieldJoiner joiner(context.target, form);
  const Vector<String> order = calculationOrder(form, joiner.index());
  const Vector<String> sourceOrder = calculationOrder(sourceForm, indexFields(sourceForm));
  for (KelObj root : pruneToWidgets(widgets)) {
    keepFormDefaults(context, sourceForm, form, root);
    joiner.add(root);
  }
  removeWidgets(context.target, first, count, joiner.rejected());
  extendCalculationOrder(form, joiner.index(), order, sourceOrder);
  mergeDefaultResources(context, sourceForm, form);
  const BXAtom needAppearances = atomFromText("NeedAppearances");
  if (asBoolean(KelDictGet(sourceForm, needAppearances)).value_or(false))
    putBoolean(form, needAppearances, true);
}

/* A script whose name the target has is left out. */
void mergeDocumentScripts(PDMergeCtx& context) {
  for (const DictEntry& script : treeEntries(PDDocGetNameTree(context.source, atoms::JavaScript))) {
    const KelObj tree = PDDocCreateNameTree(context.target, atoms::JavaScript);
    const String name(stringBytes(script.key));
    KelObj present = kelNullObj;
    if (isDict(script.value) &&
        !PDNameTreeGet(tree, name.data(), static_cast<int32_t>(name.size()), &present))
      PDNameTreePut(tree, newString(context.target->kel, name), context.copy(script.value));
  }
}

/* Pages may have stayed although the insertion reports an error. */
void didInsertPages(PDDoc target, int32_t after, PDDoc source, int32_t first, int32_t last, BXErrorCode,
                    void*) {
  if (!source || last < first) return;
  const BXErrorCode error = attempt([&] {
    const KelObj sourceForm = FormGetFormDict(source);
    if (isNull(sourceForm)) return;
    PDMergeCtx context(target, source);
    mergeFields(context, sourceForm, after + 1, last - first + 1);
    mergeDocumentScripts(context);
  });
  if (error) PDDocNoteError(target, error, nullptr);
}

}  // namespace

void formsStart() {
  if (BXGetHFTByNameAndVersion(atomFromText("Forms"), formsTableVersion)) return;
  BWExtensionMgrRegisterNotification(kBXNotifyDocDidInsertPages, nullptr, BXProcedure(didInsertPages),
                                     nullptr);
}

}  // namespace tovk
