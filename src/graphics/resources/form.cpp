/*
 * Reads a form stream into a Form resource, and supplies the matrix and rectangle readers that
 * patterns use too. Entries checked with `require` raise when bad, while those read through
 * `expect` or `optionally` may leave a default in place.
 */
#include "graphics/resources/form.h"

#include "graphics/resources/damage.h"
#include "objects/accessors.h"
#include "objects/type_tests.h"

namespace tovk {

void checkFormType(KelObj stream) {
  const KelObj type = entryOf(stream, atoms::FormType);
  expect(isNull(type) || asNumber(type) == 1.0, err::unsupportedFormType);
}

Resource<Form> FormResCreate(KelObj stream) {
  require(isStream(stream), err::wrongContentsType);
  checkFormType(stream);
  Resource<Form> form = makeResource<Form>();
  form->bounds = rectEntry(stream);
  form->matrix = matrixEntry(stream);
  const KelObj group = dictOf(stream, atoms::Group);
  if (nameOf(group, atoms::S) == atoms::Transparency) {
    form->isTransparencyGroup = true;
    form->isolated = asBoolean(entryOf(group, atoms::I)).value_or(false);
    form->knockout = asBoolean(entryOf(group, atoms::K)).value_or(false);
  }
  form->parser = IPParser::make(stream);
  return form;
}

graphics::Matrix matrixEntry(KelObj dict, BXAtom key) {
  const KelObj array = entryOf(dict, key);
  if (isNull(array)) return {};
  float m[] = {1, 0, 0, 1, 0, 0};
  // The array starts as the identity, so elements that the read does not overwrite keep their
  // identity values.
  optionally([&] { readNumbersOver(m, array); });
  return {m[0], m[1], m[2], m[3], m[4], m[5]};
}

graphics::Rect rectEntry(KelObj dict, BXAtom key) {
  const KelObj array = entryOf(dict, key);
  float r[4];
  require(KelArrayLength(array) >= std::ssize(r), err::arrayBounds2);
  readNumbersOver(r, array);
  // Corners may come in either order: [200 300 0 0] becomes the rectangle from (0, 0) to (200,
  // 300).
  return graphics::Rect{r[0], r[1], r[2], r[3]}.normalized();
}

}  // namespace tovk
