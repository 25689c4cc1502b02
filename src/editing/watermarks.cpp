/* Watermarks: one form XObject, placed on every page of a range. */
#include "tovk/pd/watermarks.h"

#include <cmath>
#include <cstring>
#include <numbers>

#include "content/held_page_content.h"
#include "editing/form_xobjects.h"
#include "editing/forms/defaults.h"
#include "objects/accessors.h"
#include "support/checked.h"
#include "tovk/pde/colors.h"
#include "tovk/pde/elements.h"
#include "tovk/pde/fonts.h"
#include "tovk/pde/forms.h"
#include "tovk/pde/graphics_state.h"
#include "tovk/pde/text.h"

namespace tovk {
namespace {

constexpr double fixedScale = 65536;

BXFixed fixedOf(double value) { return saturate<BXFixed>(std::round(value * fixedScale)); }

/* Fields beyond the client's size are 0. */
template <class Record>
Record completed(const Record* given) {
  Record record = {};
  std::memcpy(&record, given, std::min<size_t>(required(given).size, sizeof record));
  return record;
}

PDWatermarkParamsRec checkedParams(PDDoc doc, const PDWatermarkParamsRec* given) {
  PDDocRequirePerm(&checked(doc), kPDPermObjDocument, kPDPermOprModify);
  PDWatermarkParamsRec params = completed(given);
  int32_t count = 0;
  PDDocCheckPageRange(doc, &params.firstPage, &params.lastPage, &count);
  if (params.scale == 0) params.scale = 1;
  if (params.opacity == 0) params.opacity = 1;
  require(std::isfinite(params.scale) && std::isfinite(params.rotation) && params.opacity > 0 &&
          params.opacity <= 1);
  return params;
}

struct Center {
  explicit Center(const BXFixedRect& box)
      : x((double(box.left) + box.right) / 2 / fixedScale),
        y((double(box.bottom) + box.top) / 2 / fixedScale) {}
  double x, y;
};

/* Takes the center of the form to that of the page. Angle and offset turn against the page's Rotate. */
BXFixedMatrix placementOn(const PDPageRec& page, const BXFixedRect& bbox,
                          const PDWatermarkParamsRec& params) {
  constexpr double radiansPerDegree = std::numbers::pi / 180;
  const double upright = page.rotation * radiansPerDegree;
  const double angle = upright + params.rotation * radiansPerDegree;
  const double a = params.scale * std::cos(angle);
  const double b = params.scale * std::sin(angle);
  const double right = params.horizontalOffset / fixedScale;
  const double up = params.verticalOffset / fixedScale;
  const Center from(bbox);
  const Center to(page.cropBox);
  const double x = to.x + right * std::cos(upright) - up * std::sin(upright) - (a * from.x - b * from.y);
  const double y = to.y + right * std::sin(upright) + up * std::cos(upright) - (b * from.x + a * from.y);
  return {fixedOf(a), fixedOf(b), fixedOf(-b), fixedOf(a), fixedOf(x), fixedOf(y)};
}

/* The form becomes a transparency group, so that its parts do not show through each other. */
PDEHolder<PDEExtGState> makeTranslucent(KelDoc doc, KelObj form, float opacity) {
  putName(ensureDictEntry(KelStreamDict(form), atoms::Group), atoms::S, atomFromText("Transparency"));
  PDEHolder<PDEExtGState> state(PDEExtGStateCreateNew(doc));
  PDEExtGStateSetOpacityFill(state.get(), fixedOf(opacity));
  PDEExtGStateSetOpacityStroke(state.get(), fixedOf(opacity));
  return state;
}

void addToPages(PDDoc doc, PDEContent mark, const BXFixedRect& bbox, const PDWatermarkParamsRec& params) {
  const KelObj form = formFromContent(doc->kel, mark, bbox);
  const KelObj resources = entryOf(form, atoms::Resources);
  const auto translucent = params.opacity < 1 ? makeTranslucent(doc->kel, form, params.opacity) : nullptr;
  for (int32_t index = params.firstPage; index <= params.lastPage; ++index) {
    const AcquiredPDPage page(doc, index);
    const HeldPageContent content(page);
    const BXFixedMatrix matrix = placementOn(checked(PDPage(page)), bbox, params);
    const PDEHolder<PDEForm> placed(PDEFormCreateFromKelObj(&form, &resources, &matrix));
    const auto element = PDEElement(placed.get());
    if (translucent) {
      PDEGraphicState state;
      PDEDefaultGState(&state, sizeof state);
      const PDEHolder<PDEColorSpace> defaultSpaces[] = {PDEHolder<PDEColorSpace>(state.fill.space),
                                                        PDEHolder<PDEColorSpace>(state.stroke.space)};
      state.extGState = translucent.get();
      PDEElementSetGState(element, &state, sizeof state);
    }
    PDEContentAddElem(content, params.onTop ? kPDEAfterLast : kPDEBeforeFirst, element);
    content.writeBack();
  }
}

PDEHolder<PDEText> newLine(KelDoc doc, const PDWatermarkTextParamsRec& params) {
  constexpr BXAtom families[] = {atoms::DeviceGray, atoms::DeviceRGB, atoms::DeviceCMYK};
  require(params.text && params.fontSize > 0 && params.color.space >= kPDDeviceGray &&
          params.color.space <= kPDDeviceCMYK);
  int32_t length = 0;
  const Owned<char> codes(BXTextGetPDTextCopy(params.text, &length));
  require(length > 0 && !std::string_view(codes.get()).starts_with("\xFE\xFF"));
  const KelObj dict = newDefaultTextFont(doc);
  const PDEHolder<PDEFont> font(PDEFontCreateFromKelObj(&dict));
  const PDEHolder<PDEColorSpace> space(PDEColorSpaceCreateFromName(families[params.color.space]));
  PDEGraphicState state = {};
  state.fill.space = space.get();
  state.stroke.space = space.get();
  state.lineWidth = fixedOf(1);
  state.miterLimit = fixedOf(10);
  std::copy(std::begin(params.color.components), std::end(params.color.components), state.fill.value.color);
  const BXFixedMatrix matrix = {params.fontSize, 0, 0, params.fontSize, 0, 0};
  PDEHolder<PDEText> text(PDETextCreate());
  PDETextAdd(text.get(), kPDETextRun, 0, codes.get(), length, font.get(), &state, sizeof state, nullptr, 0,
             &matrix);
  return text;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDDocAddWatermarkFromPDPage(PDDoc doc, PDPage page, const PDWatermarkParamsRec* params) {
  edge([&] {
    const PDWatermarkParamsRec placement = checkedParams(doc, params);
    const BXFixedRect box = checked(page).cropBox;
    const PDEHolder<PDEContent> mark(PDEContentCreate());
    const BXAtom noAnnotations[] = {BXAtomNull};
    PDEContentAddPage(mark.get(), kPDEAfterLast, doc->kel, page, nullptr, noAnnotations, 0, &box);
    addToPages(doc, mark.get(), box, placement);
  });
}

void PDDocAddWatermarkFromText(PDDoc doc, const PDWatermarkTextParamsRec* text,
                               const PDWatermarkParamsRec* params) {
  edge([&] {
    const PDWatermarkParamsRec placement = checkedParams(doc, params);
    const PDEHolder<PDEText> line = newLine(doc->kel, completed(text));
    BXFixedRect box;
    PDEElementGetBBox(PDEElement(line.get()), &box);
    const PDEHolder<PDEContent> mark(PDEContentCreate());
    PDEContentAddElem(mark.get(), kPDEAfterLast, PDEElement(line.get()));
    addToPages(doc, mark.get(), box, placement);
  });
}
