/* The annotations of pages that are being deleted. Fields of the form and notes of other pages may refer to
 * them, and would keep their texts in the saved file. */
#pragma once

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

class DeletedAnnots {
 public:
  /* Make it before the first page is removed. */
  explicit DeletedAnnots(PDDoc doc);
  /* Takes note of a page's annotations, apart from links, which nothing refers to. Call it when the page has
   * left the page tree. */
  void add(KelObj page);
  /* Takes note of an annotation that was taken off its page. */
  void addAnnot(KelObj annot);
  /* Destroys the annotations, apart from those that another page lists too, and takes their fields out of the
   * form.
   */
  void destroy();

 private:
  PDDoc doc_;
  Vector<KelObj> annots_;
};

/* Whether the field is a check box or a set of radio buttons whose Opt has an export value for each kid. */
bool hasExportValuesByKid(KelObj field);

}  // namespace tovk
