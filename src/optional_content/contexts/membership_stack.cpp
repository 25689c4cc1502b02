/* A context's stack of enclosing membership dictionaries (OCMD), which tells whether the content being
 * interpreted is drawn. */
#include "optional_content/contexts/context.h"

using namespace tovk;

// Computes the record for content inside `membership` without touching the stack, so a membership
// can be tested as well as pushed. Null imposes no condition: the enclosing visibility, drawing
// state and node carry over.
OCStackRecord PDOCContextRec::ApplyOCMD(PDOCMD membership, OCStackRecord enclosing) const {
  OCStackRecord inside = enclosing;
  inside.membership = membership;
  if (!membership) return inside;
  requireMember(*registry, membership);
  inside.visible = enclosing.visible && membership->IsVisible(*this);
  // `visible` follows group states alone, while `drawn` also obeys the draw type. A hidden
  // membership under kPDOCDrawAll gives visible false but drawn true.
  inside.drawn = drawType == kPDOCDrawVisible ? inside.visible : drawType == kPDOCDrawAll;
  return inside;
}

void PDOCContextRec::PushOCMD(PDOCMD membership) {
  OCStackRecord inside = ApplyOCMD(membership, current());
  // `inside.node` still holds the enclosing node here, which becomes the parent.
  if (membership && recording) inside.node = registry->visCache.FindOrAddChild(inside.node, membership);
  stack.push_back(inside);
}

void PDOCContextRec::ResetOCMDStack() {
  stack.clear();
  outside.drawn = nonOCDrawing;
}

// Outermost first, without null entries. After pushes of A, null and B this returns A and B, while
// PDOCContextGetOCMDStackDepth gives 3.
Vector<PDOCMD> PDOCContextRec::GetOCMDStack() const {
  Vector<PDOCMD> memberships;
  for (const OCStackRecord& record : stack) {
    if (record.membership) memberships.push_back(record.membership);
  }
  return memberships;
}

uint32_t tovk::PDOCContextGetOCMDStackDepth(PDOCContext context) {
  return static_cast<uint32_t>(synced(context).stack.size());
}

PDOCMD tovk::PDOCFormXObjectGetOCMD(KelObj form) {
  const KelObj membership = entryOf(form, atoms::OC);
  if (isNull(membership) || nameOf(form, atoms::Subtype) != atoms::Form) return nullptr;
  const KelObj type = entryOf(form, atoms::Type);
  return isNull(type) || isName(type, atoms::XObject) ? PDOCMDGetFromKelObj(membership) : nullptr;
}

void PDOCContextPushOCMD(PDOCContext context, PDOCMD membership) {
  edge([&] {
    require(!synced(context).isDocContext(), err::badLayerValue);
    context->PushOCMD(membership);
  });
}

void PDOCContextPopOCMD(PDOCContext context) {
  edge([&] {
    require(!synced(context).isDocContext(), err::badLayerValue);
    if (!context->stack.empty()) context->stack.pop_back();
  });
}

void PDOCContextResetOCMDStack(PDOCContext context) {
  edge([&] {
    // A document's own context is skipped silently here, whereas push and pop raise badLayerValue
    // for it.
    if (!synced(context).isDocContext()) context->ResetOCMDStack();
  });
}

BXBool PDOCContextContentIsVisible(PDOCContext context) {
  return edge([&] { return synced(context).current().drawn; });
}

BXBool PDOCContextXObjectIsVisible(PDOCContext context, KelObj xObject) {
  return edge([&] {
    const PDOCMD membership = PDOCMDGetFromKelObj(entryOf(xObject, atoms::OC));
    return synced(context).ApplyOCMD(membership, context->current()).drawn;
  });
}

// Tests against a fresh record, so the membership stack has no influence. Without a membership the
// result is true whatever the draw type.
BXBool PDAnnotIsCurrentlyVisible(PDAnnot annot, PDOCContext context) {
  return edge([&] {
    const PDOCMD membership = PDAnnotGetOCMD(annot);
    return !membership || synced(context).ApplyOCMD(membership, {}).drawn;
  });
}
