/* The resource dictionary of a content that is being written. A resource gets its name, and is copied into
 * the document, when it is first used; so nothing that is not used comes along. */
#pragma once

#include <array>

#include "content/object.h"

namespace tovk {

/* Each has a prefix and a counter of its own. */
enum class PDEResourceKind {
  otherFont,
  type1Font,
  trueTypeFont,
  cidType0Font,
  cidType2Font,
  type3Font,
  form,
  image,
  postScript,
  extGState,
  colorSpace,
  pattern,
  shading,
  properties,
  count
};

class ResourceNames {
 public:
  explicit ResourceNames(KelDoc doc) : doc_(doc), resources_(KelNewDict(doc, false, 0)) {}

  /* Raises badParameter for an object that stands for nothing. */
  BXAtom nameOf(PDEObjectRec& object, PDEResourceKind kind);
  BXAtom nameOf(PDEFontRec& font);
  /* For an object of the document. */
  BXAtom nameOf(KelObj obj, PDEResourceKind kind);

  KelObj resources() const { return resources_; }
  /* Made when it is first asked for. */
  KelObj category(BXAtom key);

 private:
  struct Named {
    PDERef<PDEObjectRec> object;
    BXAtom name;
  };

  KelDoc doc_;
  KelObj resources_;
  std::array<uint32_t, static_cast<size_t>(PDEResourceKind::count)> counters_ = {};
  Map<std::pair<PDEObject, PDEResourceKind>, Named> byObject_;
  Map<std::pair<uint64_t, PDEResourceKind>, BXAtom> byKelObj_;
};

}  // namespace tovk
