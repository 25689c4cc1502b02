/*
 * Answers lookups in a page's dictionaries: whether its content carries an Encrypt entry, and what
 * a resource name refers to.
 */
#include "graphics/drawing/page_queries.h"

#include "document/document.h"
#include "objects/walks/guarded_walks.h"

namespace tovk {
bool PDPageContentsHaveEncryptKey(PDPage page) {
  const KelObj contents = entryOf(checked(page).page, atoms::Contents);
  for (KelObj stream : elementsOf(contents))
    if (!isNull(entryOf(stream, atoms::Encrypt))) return true;
  // Contents may be a single stream instead of an array, so its own entry counts too.
  return !isNull(entryOf(contents, atoms::Encrypt));
}

KelObj PDGetInheritedResources(KelObj owner, BXAtom category, KelObj name) {
  const KelObj entries = dictOf(KelDictGetInherited(owner, atoms::Resources), category);
  return isNull(entries) ? kelNullObj : KelDictGetKey(entries, name);
}

}  // namespace tovk
