/* Puts a form over or under the contents of pages. It gets a content stream of its own, and the page's
 * streams stay as they are, so a page whose contents are damaged can be marked too. */
#pragma once

#include "content/geometry.h"
#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

/* Pages often share their contents and resources, so what is made for one page serves the others. */
class PageStamp {
 public:
  /* `extGState` is a dictionary with which the form is painted, or the null object. */
  PageStamp(KelDoc doc, KelObj form, KelObj extGState, bool onTop)
      : doc_(doc), form_(form), extGState_(extGState), onTop_(onTop) {}

  /* `matrix` places the form on the page. */
  void addTo(PDPage page, const PDEDoubleMatrix& matrix);

 private:
  /* A copy of a page's resources to which the form and the ExtGState were added, with their names there. */
  struct Resources {
    /* Returns the operators that paint the form. */
    String painting(const PDEDoubleMatrix& matrix) const;

    KelObj dict;
    String form, extGState;
  };
  /* Operators that isolate the contents between them: what follows finds the initial graphics state. */
  struct Frame {
    String before, after;
  };

  Resources addToResources(KelObj pageResources) const;
  Frame frameAround(KelObj contents, KelObj resources) const;
  KelObj streamOf(const String& operators);

  const KelDoc doc_;
  const KelObj form_, extGState_;
  const bool onTop_;
  /* Keyed by the identity of the page's resources, or of its contents, if those are indirect objects. */
  HashMap<uint64_t, Resources> resources_;
  HashMap<uint64_t, Frame> frames_;
  Map<String, KelObj> streams_;
};

}  // namespace tovk
