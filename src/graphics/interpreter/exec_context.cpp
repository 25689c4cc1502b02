/*
 * Prepares the context of one content, either from its own parser or from the content around it.
 */
#include "graphics/interpreter/exec_context.h"

#include "objects/walks/guarded_walks.h"

namespace tovk {

void IPExecContext::Reset(ParserRef content, KelObj fallbackResources) {
  parser = std::move(content);
  owner = parser->owner();
  const KelObj holder =
      findAlong(owner, atoms::Parent, [](KelObj node) { return isDict(KelDictGet(node, atoms::Resources)); });
  // The nearest holder wins; the fallback serves only when none is found, and resourceOwner is
  // then the content's owner.
  resources = isNull(holder) ? fallbackResources : KelDictGet(holder, atoms::Resources);
  resourceOwner = isNull(holder) ? owner : holder;
}

void IPExecContext::Assign(IPExecContext& enclosing) {
  // A plain pointer, so `enclosing` must outlive this context. `owner` and `kind` are not copied.
  outer = &enclosing;
  parser = enclosing.parser;
  annotation = enclosing.annotation;
  resources = enclosing.resources;
  resourceOwner = enclosing.resourceOwner;
  pageFonts = enclosing.pageFonts;
  startState = enclosing.startState;
  colors = enclosing.colors;
  blendSpace = enclosing.blendSpace;
  inKnockoutGroup = enclosing.inKnockoutGroup;
}

}  // namespace tovk
