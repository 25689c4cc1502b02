/* The resource dictionary of a content that is being written. A resource gets its name, and is copied into
 * the document, when it is first used. Unused resources are therefore never copied. */
#pragma once

#include <array>
#include <string>

#include "content/object.h"

namespace tovk {

/* Each kind has its own name prefix and counter. */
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

  /* For resources that will be merged into the resource dictionary `shared`: all later names start with
   * `prefix`, and are not yet used in `shared`. Streams that share one dictionary should use different
   * prefixes, so that the search for a free name stays short. */
  void avoidNamesOf(KelObj shared, std::string prefix) {
    shared_ = shared;
    prefix_ = std::move(prefix);
  }

  /* Returns the resource name of `object`. Raises badParameter if it wraps no KelObj. */
  BXAtom PDEContentGetResourceName(PDEObjectRec& object, PDEResourceKind kind);
  BXAtom PDEContentGetResourceName(PDEFontRec& font);
  /* Returns the resource name of `obj`, which must belong to the target document. */
  BXAtom PDEContentGetKelResourceName(KelObj obj, PDEResourceKind kind);

  KelObj resources() const { return resources_; }
  /* Returns the resource subdictionary `key`, creating it on first use. */
  KelObj category(BXAtom key);

 private:
  struct Named {
    PDERef<PDEObjectRec> object; /* held so that no other object gets its address */
    BXAtom name;
  };

  /* Enters `obj` into the resources under the next name of its kind, and returns that name. */
  BXAtom PDEContentNameResource(KelObj obj, PDEResourceKind kind);

  KelDoc doc_;
  KelObj resources_;
  KelObj shared_ = {};
  std::string prefix_;
  std::array<uint32_t, static_cast<size_t>(PDEResourceKind::count)> counters_ = {};
  Map<std::pair<PDEObject, PDEResourceKind>, Named> byObject_;
  Map<std::pair<uint64_t, PDEResourceKind>, BXAtom> byKelObj_;
};

}  // namespace tovk
