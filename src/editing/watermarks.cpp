/* Watermarks: one form XObject, placed on every page of a range. */
#include "tovk/pd/watermarks.h"

#include <cmath>
#include <numbers>

#include "content/fonts/font_source.h"
#include "document/document.h"
#include "editing/containers.h"
#include "editing/form_xobjects.h"
#include "editing/page_stamp.h"
#include "objects/accessors.h"
#include "objects/entries.h"
#include "objects/walks/guarded_walks.h"
#include "support/checked.h"
#include "support/geometry/fixed.h"
#include "support/records.h"
#include "support/text/text.h"
#include "text/engine/bidi.h"
#include "tovk/pde/colors.h"
#include "tovk/pde/elements.h"
#include "tovk/pde/fonts.h"
#include "tovk/pde/forms.h"
#include "tovk/pde/graphics_state.h"
#include "tovk/pde/text.h"

namespace tovk {
namespace {

PDWatermarkParamsRec checkedParams(PDDoc doc, const PDWatermarkParamsRec* given) {
  PDDocRequirePerm(&checked(doc), kPDPermObjDocument, kPDPermOprModify);
  PDWatermarkParamsRec params = takeSizedRecord(given);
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
      : x((double(box.left) + box.right) / 2 / fixedOne), y((double(box.bottom) + box.top) / 2 / fixedOne) {}
  double x, y;
};

/* Returns the matrix that centers the form on the page's crop box, then applies the scale, rotation and
 * offsets of `params`. The rotation and offsets refer to the page as displayed, so the matrix compensates
 * for the page's Rotate. */
PDEDoubleMatrix placementOn(const PDPageRec& page, const BXFixedRect& bbox,
                            const PDWatermarkParamsRec& params) {
  constexpr double radiansPerDegree = std::numbers::pi / 180;
  const double upright = page.rotation * radiansPerDegree;
  const double angle = upright + params.rotation * radiansPerDegree;
  const double a = params.scale * std::cos(angle);
  const double b = params.scale * std::sin(angle);
  const double right = double(params.horizontalOffset) / fixedOne;
  const double up = double(params.verticalOffset) / fixedOne;
  const Center from(bbox);
  const Center to(page.cropBox);
  const double x = to.x + right * std::cos(upright) - up * std::sin(upright) - (a * from.x - b * from.y);
  const double y = to.y + right * std::sin(upright) + up * std::cos(upright) - (b * from.x + a * from.y);
  return {a, b, -b, a, x, y};
}

/* Returns an ExtGState dictionary with the opacity. Also makes the form a transparency group, so that its
 * parts do not show through each other. */
KelObj makeTranslucent(KelDoc doc, KelObj form, float opacity) {
  putName(ensureDict(KelStreamDict(form), atoms::Group), atoms::S, atomFromText("Transparency"));
  const PDEHolder<PDEExtGState> state(PDEExtGStateCreateNew(doc));
  PDEExtGStateSetOpacityFill(state.get(), BXFloatToFixed(opacity));
  PDEExtGStateSetOpacityStroke(state.get(), BXFloatToFixed(opacity));
  KelObj dict;
  PDEExtGStateGetKelObj(state.get(), &dict);
  return dict;
}

/* Places the form on each page of the range. The center of `bbox` (in form space) goes to the center of
 * the page, moved by the horizontal and vertical offsets that the client gave. */
void addToPages(PDDoc doc, KelObj form, const BXFixedRect& bbox, const PDWatermarkParamsRec& params) {
  PageStamp stamp(doc->kel, form,
                  params.opacity < 1 ? makeTranslucent(doc->kel, form, params.opacity) : kelNullObj,
                  params.onTop);
  Visited marked; /* a damaged page tree may list a page more than once */
  for (int32_t index = params.firstPage; index <= params.lastPage; ++index) {
    const AcquiredPDPage page(doc, index);
    const PDPageRec& record = checked(PDPage(page));
    if (marked.first(record.page)) stamp.addTo(page, placementOn(record, bbox, params));
  }
}

/* ---- Text ---- */

uint32_t createFlagsFor(PDSysFontRec& font) {
  const PDEFontAttrs& attrs = PDSysFontComputeSummary(font);
  if (attrs.cantEmbed || PDEFontIsStd14Name(attrs.name)) return 0;
  return kPDEFontCreateSubset | kPDEFontCreateToUnicode | kPDEFontCreateDeferWidths;
}

struct EncodedText {
  FontRef font;
  String codes;
};

EncodedText encodeInNewFont(const PDWatermarkTextParamsRec& params) {
  const uint32_t flags = createFlagsFor(*params.font);
  const String16 characters = visualOrderOf(textUnits(params.text));
  auto font = FontRef::adopt(
      params.encoding ? PDEFontCreateFromSysFontAndEncoding(params.font, params.encoding, BXAtomNull, flags)
                      : PDEFontCreateFromSysFont(params.font, flags));
  std::optional<String> codes = encodeText(*font, characters);
  if (!codes && !params.encoding) {
    constexpr uint32_t byGlyphIDs = kPDEFontCreateGlyphIDs | kPDEFontCreateSubset | kPDEFontCreateDeferWidths;
    font = FontRef::adopt(PDEFontCreateFromSysFont(params.font, flags | byGlyphIDs));
    codes = encodeText(*font, characters);
  }
  require(codes && !codes->empty());
  return {font, *codes};
}

PDEHolder<PDEText> newLine(const EncodedText& line, const PDWatermarkTextParamsRec& params) {
  constexpr BXAtom families[] = {atoms::DeviceGray, atoms::DeviceRGB, atoms::DeviceCMYK};
  const PDEHolder<PDEColorSpace> space(PDEColorSpaceCreateFromName(families[params.color.space]));
  PDEGraphicState state = {.wasSetFlags = kPDEFillColorSpaceWasSet | kPDEFillColorValueWasSet};
  state.fill.space = space.get();
  state.stroke.space = space.get();
  state.lineWidth = fixedOne;
  state.miterLimit = 10 * fixedOne;
  std::copy(std::begin(params.color.components), std::end(params.color.components), state.fill.value.color);
  const BXFixedMatrix matrix = {params.fontSize, 0, 0, params.fontSize, 0, 0};
  PDEHolder<PDEText> text(PDETextCreate());
  PDETextAdd(text.get(), kPDETextRun, 0, line.codes.data(), checkedCast<int32_t>(line.codes.size()),
             line.font.get(), &state, sizeof state, nullptr, 0, &matrix);
  return text;
}

/* Returns the union of the boxes of the text's runs. The element's own box is too wide, since it allows
 * for the font's widest glyph. */
BXFixedRect lineBoxOf(PDEText text) {
  BXFixedRect line = emptyBox;
  for (int32_t run = 0; run < PDETextGetNumRuns(text); ++run) {
    BXFixedRect box;
    PDETextGetBBox(text, kPDETextRun, run, &box);
    line = unite(line, box);
  }
  return line;
}

void finishFont(PDEFont font, KelDoc doc) {
  const uint32_t needs = PDEFontGetCreateNeedFlags(font);
  if (needs & kPDEFontNeedsEmbedding) return PDEFontSubsetNow(font, doc);
  if (needs & kPDEFontNeedsWidths) PDEFontCreateWidthsNow(font, doc);
  if (needs & kPDEFontNeedsToUnicode) PDEFontCreateToUnicodeNow(font, doc);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDDocAddWatermarkFromPDPage(PDDoc doc, PDPage page, const PDWatermarkParamsRec* params) {
  edge([&] {
    const PDWatermarkParamsRec placement = checkedParams(doc, params);
    const PDEHolder<PDEContent> mark(PDEContentCreate());
    const BXAtom noAnnotations[] = {BXAtomNull};
    PDEContentAddPage(mark.get(), kPDEAfterLast, doc->kel, page, nullptr, noAnnotations, 0,
                      &checked(page).cropBox);
    /* The page was added as it is displayed: rotated, with its crop box at the origin. */
    BXFixedRect box = {};
    PDPageGetSize(page, &box.right, &box.top);
    addToPages(doc, formFromContent(doc->kel, mark.get(), box), box, placement);
  });
}

void PDDocAddWatermarkFromText(PDDoc doc, const PDWatermarkTextParamsRec* text,
                               const PDWatermarkParamsRec* params) {
  edge([&] {
    const PDWatermarkParamsRec placement = checkedParams(doc, params);
    const PDWatermarkTextParamsRec wanted = takeSizedRecord(text);
    require(wanted.text && wanted.font && wanted.fontSize > 0 && wanted.color.space >= kPDDeviceGray &&
            wanted.color.space <= kPDDeviceCMYK);
    checked(wanted.font);
    const EncodedText encoded = encodeInNewFont(wanted);
    const PDEHolder<PDEText> line = newLine(encoded, wanted);
    BXFixedRect box;
    PDEElementGetBBox(PDEElement(line.get()), &box);
    const PDEHolder<PDEContent> mark(PDEContentCreate());
    PDEContentAddElem(mark.get(), kPDEAfterLast, PDEElement(line.get()));
    const KelObj form = formFromContent(doc->kel, mark.get(), box);
    finishFont(encoded.font.get(), doc->kel);
    addToPages(doc, form, lineBoxOf(line.get()), placement);
  });
}
