/* Gets and sets the optional content membership (PDOCMD) of an element. It is stored in the OC entry of
 * the element's XObject, or as the property list of a marked-content container with the tag OC. */
#include "content/elements/marked_content.h"
#include "editing/layers/oc_entry.h"
#include "optional_content/error_codes.h"
#include "tovk/pdoc/elements.h"
#include "tovk/pdoc/memberships.h"

namespace tovk {
namespace {

bool isFormOrImage(const PDEElementRec& element) {
  return element.type == kPDEForm || element.type == kPDEImage;
}

// Removal comes through here too, with a null membership, so both setting and removing raise
// imageIsInline for an image without a stream.
void setXObjectMembership(const PDEElementRec& element, PDOCMD membership) {
  require(isStream(element.kelObj()), err::imageIsInline);
  setOCEntry(element.kelObj(), membership);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

PDOCMD PDEElementGetOCMD(PDEElement element) {
  return edge([&]() -> PDOCMD {
    // An inline image fails the stream test, is no container either, and so ends with null below.
    if (isFormOrImage(PDECheckElement(element)) && isStream(element->kelObj()))
      return PDOCMDGetFromKelObj(entryOf(element->kelObj(), atoms::OC));
    const PDEContainer container = PDEObjectAs<PDEContainerRec>(element);
    // A property list written inline in the content does not count as a membership.
    if (!container || container->mark.tag != atoms::OC || container->mark.isInline) return nullptr;
    return PDOCMDGetFromKelObj(container->mark.dict());
  });
}

void PDEElementSetOCMD(PDEElement element, PDOCMD membership) {
  edge([&] {
    require(membership);
    if (isFormOrImage(PDECheckElement(element))) return setXObjectMembership(*element, membership);
    const PDEContainer container = PDEObjectAs<PDEContainerRec>(element);
    if (!container) return;
    // The last argument marks the property list as not inline, which PDEElementGetOCMD requires.
    const PDEMark mark(atoms::OC, referenceTo(membership), false);
    // PDEElementRemoveOCMD leaves such a container behind; reusing it avoids another level of
    // nesting.
    const bool isBareLayer =
        PDEContainerGetMCTag(container) == atoms::OC && !PDEContainerGetDict(container, nullptr, nullptr);
    if (isBareLayer || PDEElementGetOCMD(element)) {
      container->mark = mark;
      return;
    }
    // Any other container keeps its own mark. Its elements move into a new OC container, which
    // becomes its only element.
    const ContentRef elements = container->content ? container->content : newContent();
    container->setContent(newContent({ElementRef(new PDEContainerRec(mark, elements))}));
  });
}

void PDEElementRemoveOCMD(PDEElement element) {
  edge([&] {
    if (isFormOrImage(PDECheckElement(element))) return setXObjectMembership(*element, nullptr);
    // The container stays in place with an empty mark, so element indexes do not shift.
    // ContentFlattening::apply relies on this, as it removes elements by recorded index
    // afterwards.
    if (PDEElementGetOCMD(element))
      static_cast<PDEContainer>(element)->mark = PDEMark(atoms::OC, kelNullObj, false);
  });
}
