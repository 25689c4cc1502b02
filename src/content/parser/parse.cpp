/*
 * Sets up a parser for a page, a stream or a form and runs it to the end of the contents in a
 * single step. contentSourceOf first reduces the caller's objects to contents and resources; forms
 * go through parseInheriting, which adds the outer resources and the inherited state. The two
 * functions at the end wrap this for clients.
 */
#include "content/parser/parse.h"

#include "content/parser/parser.h"
#include "objects/walks/guarded_walks.h"

namespace tovk {

ContentSource contentSourceOf(KelObj contents, KelObj resources) {
  require(isNull(contents) || isArray(contents) || isDictOrStream(contents));
  const KelDoc doc = PDEKelObjGetDoc(contents);
  require(!doc || isNull(resources) || PDEKelObjGetDoc(resources) == doc);
  if (!isDict(contents)) return {contents, resources};
  return {entryOf(contents, atoms::Contents),
          isNull(resources) ? KelDictGetInherited(contents, atoms::Resources) : resources};
}

ContentRef PDEContentParse(KelObj contents, KelObj resources) {
  if (isStream(contents) && nameOf(contents, atoms::Subtype) == atoms::Form)
    return parseInheriting(contents, {resources});
  const ContentRef content = newContent();
  PDEContentParser(content, contentSourceOf(contents, resources), ParseMode::whole).PDEContentParserStep();
  return content;
}

ContentRef parseInheriting(KelObj stream, const ResourceChain& resources, const InheritedState& inherited) {
  const ContentRef content = newContent();
  // Must be set before the parser is constructed, since its constructor reads it to choose the
  // wasSet flags.
  content->inheritsState = true;
  ContentSource source = contentSourceOf(stream, resources.empty() ? kelNullObj : resources[0]);
  source.inherited = inherited;
  // The first dictionary went into `resources`; chainOf later puts it back in front of these.
  if (!resources.empty()) source.outerResources.assign(resources.begin() + 1, resources.end());
  PDEContentParser(content, std::move(source), ParseMode::whole).PDEContentParserStep();
  return content;
}

}  // namespace tovk

using namespace tovk;

PDEContent PDEContentCreateFromKelObj(const KelObj* contents, const KelObj* resources) {
  return edge(
      [&] { return PDEContentParse(required(contents), resources ? *resources : kelNullObj).detach(); });
}

void PDEEnumElements(const KelObj* contents, const KelObj* resources, uint32_t, PDEElementEnumProc procedure,
                     void* clientData) {
  edge([&] {
    require(procedure);
    // Everything is parsed before the first call of the procedure, which sees only the outermost
    // elements.
    const ContentRef content = ContentRef::adopt(PDEContentCreateFromKelObj(contents, resources));
    for (const ElementRef& element : content->elements)
      if (!procedure(element.get(), clientData)) return;
  });
}
