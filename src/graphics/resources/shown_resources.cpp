#include "graphics/resources/shown_resources.h"

#include "objects/type_tests.h"
#include "support/atoms.h"

namespace tovk {

void ResourceEnumerator::EnumOwner(KelObj owner) {
  skippingDamage([&] {
    if (nameOf(owner, atoms::Type) == atoms::Page) return EnumPage(owner);
    const KelObj resources = entryOf(owner, atoms::Resources);
    EnumResourcesDict(isNull(resources) ? owner : resources);
  });
}

void ResourceEnumerator::enumAnnotsOf(KelObj page) {
  if (options_ & kPDWalkAnnotations) KelResourceEnumerator::enumAnnotsOf(page);
}

void ResourceEnumerator::EnumAnnot(KelObj annotation) { KelResourceEnumerator::EnumAnnot(annotation); }

void ResourceEnumerator::EnumImage(KelObj image) { KelResourceEnumerator::EnumImage(image); }

void ResourceEnumerator::enumAlternatesOf(KelObj image) {
  if (!printing()) KelResourceEnumerator::enumAlternatesOf(image);
}

}  // namespace tovk
