/* Copies annotations, with their pop-ups and the objects they refer to, into another document.
 *
 * Copying never follows a reference to a page, the page tree, the catalog or another annotation, since
 * that would copy the whole document. A destination's page becomes a page index, and a reply names its
 * parent by NM. A layer is replaced by the target's layer of the same name, if there is exactly one. One
 * copier serves a whole export or import, so objects that annotations share are copied once. */
#pragma once

#include <optional>
#include <span>

#include "objects/walks/copy.h"
#include "objects/walks/guarded_walks.h"
#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

struct AnnotCopy {
  PDAnnot annot = {}; /* indirect; IRT is a string or missing */
  PDAnnot popup = {}; /* may be null */
  int32_t page = -1;
};

class CPDAnnotCopier {
 public:
  /* `source` is null when the annotations are those of an FDF document. */
  CPDAnnotCopier(PDDoc source, KelDoc destination) : source_(source), destination_(destination) {}

  /* Call this for the annotations of a page, or of the FDF document, before they are copied. Chooses a new
   * name (NM) for each annotation that has replies but no name, and for each duplicate name on a page. */
  void chooseNames(std::span<const PDAnnot> annots);

  /* Copies `annot` for an FDF document; the index `page` is stored as Page in the copy and in that of its
   * pop-up. */
  AnnotCopy CopyToFDF(PDAnnot annot, int32_t page);
  /* Copies `annot` into `doc`, which must be the copier's target document. Page indexes in the copy's
   * destination arrays are replaced by pages of `doc`. */
  AnnotCopy CopyToDoc(PDDoc doc, PDAnnot annot, int32_t page);
  /* Destroys all the objects that the last copy made. */
  void discardLastCopy();

 private:
  AnnotCopy CopyAnnot(PDAnnot annot, int32_t page);
  String nameOfCopy(PDAnnot annot) const;
  bool leadsToOtherPages(KelObj obj) const;
  KelObj layerOfSameName(KelObj layer);
  KelCopyAnswer decide(KelObj obj, KelObj container, int32_t index, KelObj* replacement);
  KelObj copyValue(KelObj value, KelObj container);
  KelObj newCopyOf(KelObj source);
  void copyEntries(PDAnnot from, PDAnnot to, bool withAppearance);

  PDDoc source_;
  KelDoc destination_;
  /* Both maps are keyed by the KelObjIdentity of the source object. */
  HashMap<uint64_t, KelObj> copies_;
  HashMap<uint64_t, String> chosenNames_;
  std::optional<Map<String, KelObj>> layers_; /* the target's, by name; null if several have that name */

  struct Made {
    KelObj source, copy;
  };
  Vector<Made> lastMade_;
  Vector<Made> roots_;      /* the annotation that is being copied, and its pop-up */
  Visited resolvedActions_; /* copied actions whose page indexes are resolved */
};

}  // namespace tovk
