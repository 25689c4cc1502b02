/* The exported functions that read a structure element's kids. They parse a page only when the caller asks
 * for the PDEContainer of a marked-content kid. */
#include "document/structure/kid_edits.h"
#include "document/structure/parent_tree.h"
#include "text/structure/containers.h"
#include "tovk/pds/marked_content.h"

namespace tovk {
namespace {

BXAtom kindAtom(const StructKid& kid) {
  if (kid.kind == KidKind::element) return atoms::StructElem;
  return kid.kind == KidKind::object ? atoms::OBJR : atoms::MC;
}

PDEContainer containerOf(const StructKid& kid) {
  // The callback only stores the container; the result of the search decides whether badStructure
  // is raised.
  PDEContainer container = nullptr;
  require(PDSFindMCContainer(kid, [&](PDEContainer found) { container = found; }), err::badStructure);
  return container;
}

void PDSMCRGetInfo(const StructKid& kid, PDSMCInfo& info) {
  require(isDict(kid.page), err::badStructure);
  // The braces are evaluated before the assignment, so the caller's `size` survives while the
  // other fields are replaced. The third value tells whether the content lies directly on the page
  // rather than in a stream.
  info = {info.size, kid.mcid, isNull(kid.stream), kid.stream, kid.streamOwner, kid.page};
}

// The results a caller wants. A null pointer means that the result is not wanted, so each exported
// function fills in only the ones it offers.
struct KidOutputs {
  KelObj* kid = nullptr;
  int32_t* mcid = nullptr;
  PDSMCInfo* info = nullptr;
  PDEContainer* container = nullptr;
  KelObj* page = nullptr;
};

BXAtom getKid(PDSElement element, int32_t index, const KidOutputs& out) {
  PDSElementCheck(element);
  const StructKid kid = PDSElementGetKidInternal(element, index);
  // A kid that is a bare integer is just an MCID and means nothing without a page, so it needs one
  // even if the caller did not ask for it. Other leaves need a page only when `page` is requested.
  // The check comes before any output is written.
  const bool needsPage = isInteger(kid.value) || (out.page && kid.isLeaf());
  require(!needsPage || isDict(kid.page), err::badStructure);
  // Outputs that do not apply to the kind of kid are left untouched: `kid` for marked content;
  // `mcid`, `info` and `container` for the rest. Callers must therefore look at the returned atom
  // first. For an object reference, `kid` receives the object referred to.
  if (kid.kind == KidKind::markedContent) {
    // Goes first because the search can raise; in that case no output has been written yet.
    if (out.container) *out.container = containerOf(kid);
    if (out.info) PDSMCRGetInfo(kid, *out.info);
    if (out.mcid) *out.mcid = kid.mcid;
  } else if (out.kid) {
    *out.kid = kid.kind == KidKind::object ? kid.object : kid.value;
  }
  if (out.page) *out.page = kid.isLeaf() ? kid.page : kelNullObj;
  return kindAtom(kid);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXAtom PDSElementGetKid(PDSElement element, int32_t index, KelObj* kid, PDEContainer* container,
                        KelObj* page) {
  return edge([&] { return getKid(element, index, {.kid = kid, .container = container, .page = page}); });
}

BXAtom PDSElementGetKidEx(PDSElement element, int32_t index, KelObj* kid, int32_t* mcid,
                          PDEContainer* container, KelObj* page) {
  return edge([&] {
    return getKid(element, index, {.kid = kid, .mcid = mcid, .container = container, .page = page});
  });
}

BXAtom PDSElementGetKidWithMCInfo(PDSElement element, int32_t index, KelObj* kid, PDSMCInfo* info,
                                  PDEContainer* container, KelObj* page) {
  return edge([&] {
    return getKid(element, index, {.kid = kid, .info = info, .container = container, .page = page});
  });
}

KelObj PDSElementGetFirstPage(PDSElement element, BXAtom* kind, KelObj* object, PDEContainer* container) {
  return edge([&] {
    PDSElementCheck(element);
    StructKid first;
    walkKids(element, [&](const StructKid& kid, const KidPlace&) {
      // Passes over leaves without a usable page, so the search goes on until a leaf can name one.
      if (!kid.isLeaf() || !isDict(kid.page)) return WalkStep::enter;
      first = kid;
      return WalkStep::stop;
    });
    // `first` is still in its initial state when the walk found nothing. The outputs then stay as
    // the caller left them.
    if (!first.isLeaf()) return kelNullObj;
    if (container) *container = first.kind == KidKind::markedContent ? containerOf(first) : nullptr;
    if (kind) *kind = kindAtom(first);
    if (object) *object = first.object;
    return first.page;
  });
}

PDEContainer PDSMCGetPDEContainer(PDSMC container) { return container; }

void PDSMCGetParent(KelObj pageOrStream, PDSMC container, PDSElement* parent) {
  edge([&] {
    // Checked before the null test, so a wrong object is reported even when no parent is
    // requested.
    PDSCheckDictOrStream(pageOrStream);
    if (!parent) return;
    // The MCID serves as the index into this array, whose slots hold the owning elements.
    const KelObj owners = PDSGetStructParentsArray(pageOrStream);
    *parent = ownerInSlot(owners, PDSContainerGetMCID(container));
    require(isDict(*parent), err::badStructure);
  });
}

void PDSMCGetInfo(KelObj pageOrStream, PDSMC container, PDSMCInfo* info) {
  edge([&] {
    if (!info) return;
    PDSElement parent;
    // The details come from the parent's kid entry, not from the container, so the owner is found
    // first and then its kid with the same MCID. An MCID without an owner raises here.
    PDSMCGetParent(pageOrStream, container, &parent);
    const int32_t mcid = PDSContainerGetMCID(container);
    PDSMCRGetInfo(PDSElementGetKidInternal(parent, findMarkedContentKid(parent, pageOrStream, mcid)), *info);
  });
}
