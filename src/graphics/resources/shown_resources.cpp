/*
 * Narrows the resource walk to what a page shows or prints. From an annotation list the path goes
 * through EnumAnnot to the form of the appearance that would be drawn, and the option flags decide
 * whether that list is walked at all. Damage is contained per annotation, so one bad entry does
 * not end the walk over the others.
 */
#include "graphics/resources/shown_resources.h"

#include "graphics/drawing/annotations.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/notifications.h"
#include "tovk/pd/alternate_images.h"
#include "tovk/pd/pages.h"

namespace tovk {
namespace {

bool hasFormField(KelObj annotations) {
  bool found = false;
  // A damaged annotation leaves `found` false, so the search goes on with the next one.
  for (KelObj annotation : elementsOf(annotations))
    if (!found) unlessDamaged([&] { found = isPartOfDocument(annotation); });
  return found;
}

}  // namespace

void ResourceEnumerator::EnumOwner(KelObj owner) {
  skippingDamage([&] {
    if (nameOf(owner, atoms::Type) == atoms::Page) return EnumPage(owner);
    const KelObj resources = entryOf(owner, atoms::Resources);
    EnumResourcesDict(isNull(resources) ? owner : resources);
  });
}

void ResourceEnumerator::enumAnnotsOf(KelObj page) {
  constexpr int32_t onlyExamined = 2; /* the status passed to the AnnotDidDraw notification */
  const KelObj annotations = entryOf(page, atoms::Annots);
  if (!(options_ & kPDWalkAnnotations) || lengthOf(annotations) == 0) return;
  // The test is on the whole list: a single form field is enough for the other annotations to be
  // walked too.
  if (printing() && options_ & kPDWalkFormFieldsOnly && !hasFormField(annotations)) return;
  int32_t pageNumber = -1;
  // If the number cannot be found, the notifications get -1.
  skippingDamage([&] { pageNumber = PDPageNumFromKelObj(page); });
  for (KelObj annotation : elementsOf(annotations)) {
    if (stopped) return;
    skippingDamage([&] {
      if (!isDict(annotation)) return;
      BXNotifyAnnotWillDraw(annotation, pageNumber);
      // Set up before EnumAnnot, so that each WillDraw gets its DidDraw even when the walk of the
      // appearance raises.
      const auto tell = onExit([&] { BXNotifyAnnotDidDraw(annotation, pageNumber, onlyExamined); });
      EnumAnnot(annotation);
    });
  }
}

void ResourceEnumerator::EnumAnnot(KelObj annotation) {
  if (const KelObj form = AnnotGetDrawAppearance(annotation, printing(), withContents); !isNull(form))
    EnumForm(form);
}

void ResourceEnumerator::enumAlternatesOf(KelObj image) {
  if (!printing()) return KelResourceEnumerator::enumAlternatesOf(image);
  BXBool baseUsed = true;
  const KelObj chosen = PDImageSelectAlternate(image, true, 0, &baseUsed, nullptr);
  if (!baseUsed) EnumImage(chosen);
}

}  // namespace tovk
