/* The box around the marks of a page. */
#include "document/document.h"
#include "graphics/drawing/annotations.h"
#include "graphics/drawing/content.h"
#include "interactive/annotations/appearance.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

/* Runs the contents without drawing, and returns the bounding box of their marks. */
graphics::Rect PDPageRunContentsToDisplayList(PDContent& content, PDOCContext context, bool visibleOnly) {
  // The flag is changed on a copy, so the caller's context keeps its own setting, and useOCAsIs
  // makes the run use this very copy.
  const OCContextHolder copy(PDOCContextMakeCopy(context));
  PDOCContextSetFlags(copy.get(), kOCSkipHiddenContent, visibleOnly);
  return PDContentDraw(content, {.measure = true, .ocContext = copy.get(), .useOCAsIs = true}).marksBBox;
}

graphics::Rect marksOf(PDPage page) {
  const CompiledContentRef content = PDPageAcquirePDContent(page);
  // Measured once and kept with the compiled content. Hidden optional content counts here too, so
  // a change of layer visibility does not outdate the box.
  if (!content->marksBox)
    content->marksBox = PDPageRunContentsToDisplayList(*content, PDDocGetOCContext(page->doc), false);
  return *content->marksBox;
}

graphics::Rect visibleMarksOf(PDPage page, PDOCContext context) {
  const CompiledContentRef content = PDPageAcquirePDContent(page);
  // Must come before the test below; otherwise a box measured under earlier layer settings would
  // be returned after the context has changed.
  if (PDOCContextCheckChanged(context, &content->visibleMarksStamp)) content->visibleMarksBox.reset();
  if (!content->visibleMarksBox)
    content->visibleMarksBox = PDPageRunContentsToDisplayList(*content, context, true);
  return *content->visibleMarksBox;
}

graphics::Rect withAnnotations(graphics::Rect marks, PDPage page, PDOCContext context) {
  for (const PDAnnot annot : PDPageGetAnnotsInLayerOrder(page)) {
    // `marks` is assigned last, so an annotation that fails halfway leaves the box as it was. A
    // return inside the lambda skips only this annotation.
    unlessDamaged([&] {
      if (!isStream(AnnotGetDrawAppearance(annot, false, withContents)) ||
          !PDAnnotIsCurrentlyVisible(annot, context))
        return;
      FloatRect displayed;
      PDAnnotGetViewPlacement(&displayed, annot, 1, page->rotation, nullptr, 0, 0);
      marks = unite(marks, toRect(displayed).normalized());
    });
  }
  return marks;
}

BXFixedRect toFixedBox(const graphics::Rect& marks) {
  // A page without marks gives a box with four zeros.
  return holdsNothing(marks) ? BXFixedRect{} : toFixedRect(marks);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDPageGetBBox(PDPage page, BXFixedRect* box) {
  edge([&] {
    require(box);
    *box = toFixedBox(marksOf(page));
  });
}

void PDPageGetBBoxWithAnnots(PDPage page, BXFixedRect* box) {
  edge([&] {
    require(box);
    const PDOCContext context = PDDocGetOCContext(checked(page).doc);
    *box = toFixedBox(withAnnotations(marksOf(page), page, context));
  });
}

void PDPageGetVisibleBBox(PDPage page, PDOCContext ocContext, BXBool includeAnnotations, BXFixedRect* box) {
  edge([&] {
    require(box);
    // A null `ocContext` means the document's own context. The contents and the annotations are
    // then judged by the same one.
    const PDOCContext context = ocContext ? ocContext : PDDocGetOCContext(checked(page).doc);
    const graphics::Rect marks = visibleMarksOf(page, context);
    *box = toFixedBox(includeAnnotations ? withAnnotations(marks, page, context) : marks);
  });
}
