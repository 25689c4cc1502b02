/*
 * Measures content in page space: the matrix and size of a single character, and the union of the
 * boxes of a whole content tree. The union starts from the empty box, which is returned when no
 * element adds a part.
 */
#include "text/structure/content_geometry.h"

#include <cmath>

#include "content/element_walk.h"
#include "content/elements/text/text.h"

namespace tovk {

PDEDoubleMatrix WXETextGetCharMatrix(PDEText text, int32_t character, const PDEDoubleMatrix& toPage) {
  BXFixedMatrix matrix;
  PDETextGetTextMatrix(text, kPDETextChar, character, &matrix);
  return PDEMatrixFromFixed(matrix) * toPage;
}

BXFixed WXETextGetCharSize(PDEText text, int32_t character, const PDEDoubleMatrix& toPage) {
  const PDEDoubleMatrix m = WXETextGetCharMatrix(text, character, toPage);
  // The determinant is the area of the transformed unit square; divided by the length of the
  // baseline vector it gives the height. For a quarter turn at 12 points (a 0, b 12, c -12, d 0)
  // that is 144 / 12 = 12.
  return BXFloatToFixed(std::abs(m.b == 0 ? m.d : (m.a * m.d - m.b * m.c) / std::hypot(m.a, m.b)));
}

BXFixedRect WXEGetBBox(PDEContent content, const PDEDoubleMatrix& toPage) {
  BXFixedRect box = emptyBox;
  auto add = [&](const BXFixedRect& part) {
    if (!isInsideOut(part)) box = unite(box, toFixedRect(toPage.map(toRect(part))));
  };
  walkElements(content, [&](const ElementPlace& place) {
    if (place.element->innerContent()) return ElementStep::enter;
    const PDEText text = PDEObjectAs<PDETextRec>(place.element);
    if (!text) add(place.element->bbox());
    for (size_t i = 0; text && i < text->runs.size(); ++i) {
      const PDETextItemRec& run = *text->runs[i];
      if (!run.codes.empty()) add(PDETextItemGetBBox({run, 0, run.codes.size()}, 0));
    }
    return ElementStep::skip;
  });
  return box;
}

}  // namespace tovk
