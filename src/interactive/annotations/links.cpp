/* The entries of link annotations: border, action and highlight mode. */
#include <algorithm>

#include "interactive/actions/action.h"
#include "interactive/annotations/annotation.h"
#include "objects/accessors.h"

namespace tovk {
namespace {

constexpr int32_t defaultBorderWidth = 1;
/* The index in a Border array: [horizontal radius, vertical radius, width, dashes]. */
constexpr int32_t widthInBorder = 2;
constexpr int32_t dashesInBorder = 3;
constexpr const char* oldHighlightKey = "InvisibleRect";

PDLinkAnnotBorder borderOf(KelObj width, KelObj dashes) {
  PDLinkAnnotBorder border = {};
  border.width = isNumber(width) ? KelIntegerValue(width) : defaultBorderWidth;
  border.dashCount = std::min<int32_t>(lengthOf(dashes), kPDAnnotMaxDashes);
  for (int32_t i = 0; i < border.dashCount; ++i)
    border.dashes[i] = KelNumberToFixedClamped(KelArrayGet(dashes, i));
  return border;
}

PDLinkAnnotBorder readBorder(PDAnnot annot) {
  if (const KelObj style = KelDictGet(annot, atoms::BS); isDict(style)) {
    const bool dashed = nameOf(style, atoms::S) == atoms::D;
    return borderOf(KelDictGet(style, atoms::W), dashed ? KelDictGet(style, atoms::D) : kelNullObj);
  }
  const KelObj array = KelDictGet(annot, atoms::Border);
  if (!isArray(array)) return borderOf(kelNullObj, kelNullObj);
  return borderOf(KelArrayGet(array, widthInBorder), KelArrayGet(array, dashesInBorder));
}

KelObj newDashArray(KelDoc doc, const PDLinkAnnotBorder& border) {
  const KelObj dashes = KelNewArray(doc, false, 0);
  for (int32_t i = 0; i < std::min<int32_t>(border.dashCount, kPDAnnotMaxDashes); ++i)
    KelArrayPut(dashes, i, KelNewFixed(doc, false, border.dashes[i]));
  return dashes;
}

void writeBorder(PDAnnot annot, const PDLinkAnnotBorder& border) {
  const KelDoc doc = KelObjGetDoc(annot);
  const bool dashed = border.dashCount > 0;

  const KelObj array = KelNewArray(doc, false, 4);
  const int32_t numbers[] = {0, 0, border.width};
  KelArrayPutInts(doc, array, numbers, std::size(numbers));
  if (dashed) KelArrayPut(array, dashesInBorder, newDashArray(doc, border));
  KelDictPut(annot, atoms::Border, array);

  const KelObj style = KelNewDict(doc, false, 4);
  putName(style, atoms::Type, atoms::Border);
  putInteger(style, atoms::W, border.width);
  putName(style, atoms::S, dashed ? atoms::D : atoms::S);
  if (dashed) KelDictPut(style, atoms::D, newDashArray(doc, border));
  KelDictPut(annot, atoms::BS, style);
}

}  // namespace

BXAtom PDAnnotGetHighlightMode(PDAnnot annot) {
  KelObj mode = KelDictGet(checkedAnnot(annot), atoms::H);
  if (isNull(mode)) mode = KelDictGetKeyString(annot, oldHighlightKey);
  return isName(mode) ? KelNameValue(mode) : atoms::I;
}

void PDAnnotSetHighlightMode(PDAnnot annot, BXAtom mode) {
  changeAnnot(checkedAnnot(annot), atoms::H, [&] {
    putName(annot, atoms::H, mode);
    KelDictRemoveKeyString(annot, oldHighlightKey);
  });
}

}  // namespace tovk

using namespace tovk;

void PDLinkAnnotGetBorder(PDAnnot annot, PDLinkAnnotBorder* border) {
  edge([&] {
    require(border);
    *border = readBorder(checkedAnnot(annot));
  });
}

void PDLinkAnnotSetBorder(PDAnnot annot, const PDLinkAnnotBorder* border) {
  edge([&] {
    require(border);
    checkedAnnot(annot);
    const BXErrorCode error =
        attempt([&] { changeAnnot(annot, atoms::Border, [&] { writeBorder(annot, *border); }); });
    BXNotifyAnnotDidChange(annot, atoms::BS, error);
    raiseIf(error);
  });
}

PDAction PDLinkAnnotGetAction(PDAnnot annot) {
  return edge([&] { return PDDictGetActionOrDest(checkedAnnot(annot)); });
}

void PDLinkAnnotSetAction(PDAnnot annot, PDAction action) {
  edge([&] { changeAnnot(checkedAnnot(annot), atoms::A, [&] { PDDictSetAction(annot, action); }); });
}

void PDLinkAnnotRemoveAction(PDAnnot annot) { PDLinkAnnotSetAction(annot, kelNullObj); }
