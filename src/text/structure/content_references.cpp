/* PDSMCRef: a reference to marked content that gets its MCID before the page or stream that will hold the
 * content is known. */
#include "document/structure/kid_edits.h"
#include "support/limits.h"
#include "text/structure/containers.h"
#include "tovk/pds/marked_content.h"

/* Reference-counted: the client and the container each hold one reference. */
struct PDSMCRefRec final : tovk::PEMCInfoRec {
  // The setters record where the content lies once that is known; PDSMCRefCreate itself fills in
  // only the MCID.
  void setPage(KelObj page) override { content.page = page; }
  void setStream(KelObj stream) override { content.stream = stream; }
  void setStreamOwner(KelObj owner) override { content.streamOwner = owner; }

  tovk::MarkedContent content;
};

using namespace tovk;

PDSMCRef PDSMCRefCreate(PDEElement container, KelDoc doc, int32_t mcid) {
  return edge([&] {
    require(doc && mcid >= 0 && mcid <= limits::markedContentID);
    const int32_t type = PDECheckObject(container).type;
    require(type == kPDEContainer || type == kPDEBeginContainer);
    // The checks all come before setMCID, so a refused container stays unchanged.
    require(PDSContainerGetMCID(container) == -1, err::badStructure);
    requireTaggable(container);
    // Until detach, this pointer owns the client's reference, so the record is freed if a later
    // step raises.
    CountedPointer<PDSMCRefRec> reference(new PDSMCRefRec);
    reference->content.mcid = mcid;
    setMCID(container, doc, mcid);
    PDEContainerSetMCInfo(container, CountedPointer<PEMCInfoRec>(reference.get()));
    return reference.detach();
  });
}

// Adopts the client's reference without counting it again and drops it at once; the record lives
// on while the container holds its own.
void PDSMCRefDestroy(PDSMCRef reference) { CountedPointer<PDSMCRefRec>::adopt(reference); }

BXBool PDSElementInsertMCRefAsKid(PDSElement element, PDSMCRef reference, int32_t insertAfter) {
  return edge([&] {
    PDSElementCheck(element);
    requireArgument(reference);
    // Works on a copy, so clearing the stream does not alter the reference. Without a stream the
    // content belongs to the page itself, which must be set by now.
    MarkedContent content = reference->content;
    if (!isDictOrStream(content.stream)) {
      PDSCheckDict(content.page);
      content.stream = kelNullObj;
    }
    insertMarkedContentKid(element, content, insertAfter);
    return true;
  });
}
