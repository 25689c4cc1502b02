/* The IDs of elements, and the root's IDTree that finds an element by its ID. */
#include <algorithm>

#include "document/structure/parent_tree.h"
#include "support/memory.h"
#include "tovk/pd/trees.h"
#include "tovk/pds/elements.h"
#include "tovk/pds/tree_root.h"

namespace tovk {
namespace {

// Returns the root's IDTree and first adds an empty, indirect one if there is none. Raises
// badStructure if the document has no structure tree root or the tree is not valid.
PDNameTree PDSTreeRootEnsureIDTree(KelDoc doc) {
  const KelObj root = PDSKelDocGetStructTreeRoot(doc);
  require(isDict(root), err::badStructure);
  if (!KelDictKnown(root, atoms::IDTree)) KelDictPut(root, atoms::IDTree, KelNewDict(doc, true, 0));
  const PDNameTree tree = KelDictGet(root, atoms::IDTree);
  require(PDNameTreeIsValid(tree), err::badStructure);
  return tree;
}

// Returns the null object for an element without an ID, and raises badStructure for an ID that is
// not a string.
KelObj idOf(PDSElement element) {
  PDSElementCheck(element);
  const KelObj id = KelDictGet(element, atoms::ID);
  require(isNull(id) || isString(id), err::badStructure);
  return id;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

// Returns the length in bytes, so a call with a null buffer tells how much room is needed. No
// terminating zero is written, unlike in the getters for titles and alternative texts.
int32_t PDSElementGetID(PDSElement element, char* buffer) {
  return edge([&] {
    const std::string_view id = stringBytes(idOf(element));
    if (buffer) std::ranges::copy(id, buffer);
    return static_cast<int32_t>(id.size());
  });
}

void PDSElementSetID(PDSElement element, const char* id, int32_t length) {
  edge([&] {
    PDSElementCheck(element);
    requireArgument(id && length >= 0);
    // The tree has to refer to the element, which a direct object does not allow.
    require(element.indirect, err::hasContainer);
    const KelDoc doc = KelObjGetDoc(element);
    const PDNameTree tree = PDSTreeRootEnsureIDTree(doc);
    // Two strings are made because one becomes the element's ID entry and the other the key in the
    // tree.
    const KelObj ownCopy = KelNewString(doc, false, id, length);
    const KelObj key = KelNewString(doc, false, id, length);
    // Starting with the element itself lets an ID that is not in the tree pass the test below, as
    // does one already registered for this element. An ID that belongs to another element raises
    // duplicateEntry before anything is registered.
    KelObj owner = element;
    PDNameTreeGet(tree, id, length, &owner);
    require(KelObjEqual(owner, element), err::duplicateEntry);
    PDNameTreePut(tree, key, element);
    // Drops the tree entry of the previous ID. For an unchanged ID this must not run, since it
    // would remove the entry that was just put. Changing "a" to "b" adds b, removes a together
    // with the ID entry, and then stores b as the ID.
    if (stringBytes(idOf(element)) != std::string_view(id, static_cast<size_t>(length)))
      PDSElementClearID(element);
    KelDictPut(element, atoms::ID, ownCopy);
  });
}

void PDSElementClearID(PDSElement element) {
  edge([&] {
    const KelObj entry = idOf(element);
    const PDNameTree tree = PDSTreeRootEnsureIDTree(KelObjGetDoc(element));
    if (isNull(entry)) return;
    const String id(stringBytes(entry));
    const auto length = static_cast<int32_t>(id.size());
    KelObj named = kelNullObj;
    // The tree entry goes only if it leads to this element. If another element is registered under
    // the same ID, its entry stays, and only this element's ID is removed.
    if (PDNameTreeGet(tree, id.data(), length, &named) && KelObjEqual(named, element))
      PDNameTreeRemove(tree, id.data(), length);
    KelDictRemove(element, atoms::ID);
  });
}

BXBool PDSTreeRootGetElementFromID(PDSTreeRoot root, const char* id, int32_t length, PDSElement* element) {
  return edge([&]() -> BXBool {
    PDSTreeRootCheck(root);
    requireArgument(id && length > 0);
    const KelObj tree = KelDictGet(root, atoms::IDTree);
    // Go by the return value: without an IDTree, `element` is left as it was, and it is set to the
    // null object only before an actual lookup.
    if (isNull(tree)) return false;
    require(isDict(tree), err::wrongKelType);
    if (element) *element = kelNullObj;
    return PDNameTreeGet(tree, id, length, element);
  });
}
