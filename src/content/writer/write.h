/* Writes a content into a document. The exported PDEContentToKelObj is declared in tovk/pde/content.h. */
#pragma once

#include "content/elements/content.h"

namespace tovk {

struct WrittenContent {
  KelObj stream, resources;
};

/* Writes `content` into a new stream of `doc`, with a new resource dictionary. `flags` are those of
 * PDEContentToKelObj. */
WrittenContent writeContent(const PDEContentRec& content, uint32_t flags, const PDEContentAttrs& attrs,
                            KelDoc doc, const PDEFilters& filters);

/* Makes `written` the Contents and Resources of the page dictionary `page`. */
void putIntoPage(const WrittenContent& written, KelObj page);

/* Replaces the data and the Resources of a stream, such as a form's. If `shared` is a resource dictionary,
 * the new resources are added to it as well, under names that it did not have. */
void writeIntoStream(const PDEContentRec& content, KelObj stream, KelObj shared = kelNullObj);

}  // namespace tovk
