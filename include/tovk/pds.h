/* The logical structure of tagged documents (ISO 32000-1, 14.7): a tree of elements whose leaves are marked
 * content and objects.
 *
 *     PDSTreeRoot root;
 *     PDSElement paragraph;
 *     PDDocCreateStructTreeRoot(doc, &root);
 *     PDSElementCreate(doc, &paragraph);
 *     PDSElementSetType(paragraph, BXAtomFromString("P"));
 *     PDSTreeRootInsertKid(root, paragraph, kPDSAfterLast);
 *     PDSElementInsertMCAsKid(paragraph, PDPageGetKelObj(page), container, kPDSAfterLast);
 *     PDPageSetPDEContent(page, client);
 *
 * Functions that tag content change the MCID of a container in memory. That change reaches the file only
 * when the client writes the content back, with PDPageSetPDEContent or PDEFormSetContent. No function sets
 * the catalog's MarkInfo. tovk/pds/types.h has the rules that all functions share. */
#ifndef TOVK_PDS_H
#define TOVK_PDS_H

#include "tovk/pds/attributes.h"
#include "tovk/pds/elements.h"
#include "tovk/pds/kids.h"
#include "tovk/pds/marked_content.h"
#include "tovk/pds/role_maps.h"
#include "tovk/pds/tree_root.h"
#include "tovk/pds/user_properties.h"

#endif
