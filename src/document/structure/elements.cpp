/* Structure elements: creating them, and their type, parent, revision, title and alternative texts. */
#include "tovk/pds/elements.h"
#include "objects/entries.h"

#include <algorithm>

#include "document/document.h"
#include "document/structure/parent_tree.h"
#include "objects/strings.h"

namespace tovk {
namespace {

// The getters below read through this function, so they raise badStructureParameter for an object
// that is not an element.
KelObj elementEntry(PDSElement element, BXAtom key) {
  PDSElementCheck(element);
  return KelDictGet(element, key);
}

BXBool hasEntry(PDSElement element, BXAtom key) {
  return edge([&] { return !isNull(elementEntry(element, key)); });
}

// Returns the length without the terminating zero, so the buffer needs one byte more: for "abc"
// the result is 3 and 4 bytes are written. A missing entry gives 0 and a lone zero byte. With a
// null buffer only the length is returned.
int32_t PDSDictGetStringCopy(PDSElement element, BXAtom key, char* buffer) {
  return edge([&] {
    const KelObj entry = elementEntry(element, key);
    const std::string_view bytes = isNull(entry) ? std::string_view() : KelStringValueAsView(entry);
    // The copy returns the position after the last byte written, which is where the zero belongs.
    if (buffer) *std::ranges::copy(bytes, buffer).out = '\0';
    return static_cast<int32_t>(bytes.size());
  });
}

void PDSDictSetString(PDSElement element, BXAtom key, const char* bytes, int32_t length) {
  edge([&] {
    PDSElementCheck(element);
    // Null bytes are accepted only with length 0. That stores an empty string and does not remove
    // the entry, so hasEntry returns true afterwards.
    requireArgument(length == 0 || (length > 0 && bytes));
    KelDictPut(element, key, KelNewString(KelObjGetDoc(element), false, bytes, length));
  });
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDSElementCreate(PDDoc doc, PDSElement* element) {
  edge([&] {
    if (!element) return;
    *element = KelNewDict(checked(doc).kel, true, 0);
    /* A placeholder until PDSElementSetType is called: a dictionary counts as a structure element only if
     * it has an S entry. */
    putInteger(*element, atoms::S, 0);
  });
}

// Returns the same object without checking it.
KelObj PDSElementGetKelObj(PDSElement element) { return element; }

// Reads S as a name, so a new element needs PDSElementSetType first: its S is still an integer.
BXAtom PDSElementGetType(PDSElement element) {
  return edge([&] { return KelNameValue(elementEntry(element, atoms::S)); });
}

void PDSElementSetType(PDSElement element, BXAtom type) {
  edge([&] {
    PDSElementCheck(element);
    putName(element, atoms::S, type);
  });
}

// Given `parent`, there are three outcomes: an element as parent is returned with false, the tree
// root gives the null object with true, and a missing P gives the null object with false.
void PDSElementGetParent(PDSElement element, PDSElement* parent, BXBool* parentIsRoot) {
  edge([&] {
    const KelObj entry = elementEntry(element, atoms::P);
    if (parentIsRoot) *parentIsRoot = false;
    if (!parent) return;
    *parent = kelNullObj;
    if (isNull(entry)) return;
    // Both outputs have been reset by now, so a P that is not a dictionary raises without leaving
    // old values in them.
    require(isDict(entry), err::badStructure);
    if (!isStructTreeRoot(entry)) *parent = entry;
    if (parentIsRoot) *parentIsRoot = isStructTreeRoot(entry);
  });
}

// The root is taken from the element's document and not by climbing P, so this also works for an
// element that has no parent yet.
BXBool PDSElementGetStructTreeRoot(PDSElement element, PDSTreeRoot* root) {
  return edge([&] {
    PDSElementCheck(element);
    requireArgument(root);
    *root = PDSKelDocGetStructTreeRoot(KelObjGetDoc(element));
    return !isNull(*root);
  });
}

// A missing R counts as revision 0.
int32_t PDSElementGetRevision(PDSElement element) {
  return edge([&] {
    const KelObj revision = elementEntry(element, atoms::R);
    return isNull(revision) ? 0 : KelIntegerValue(revision);
  });
}

void PDSElementIncrementRevision(PDSElement element) {
  edge([&] {
    // This call also checks that the object is an element. Without an R entry the revision goes
    // from 0 to 1.
    const int32_t revision = PDSElementGetRevision(element);
    // Adding 1 to INT32_MAX would overflow, so that revision raises and R stays as it is.
    require(revision < INT32_MAX, err::badStructure);
    putInteger(element, atoms::R, revision + 1);
  });
}

int32_t PDSElementGetTitle(PDSElement element, char* buffer) {
  return PDSDictGetStringCopy(element, atoms::T, buffer);
}

void PDSElementSetTitle(PDSElement element, const char* bytes, int32_t length) {
  PDSDictSetString(element, atoms::T, bytes, length);
}

// Tells whether the entry exists, not whether it has any text: an empty string counts as well.
BXBool PDSElementHasAlt(PDSElement element) { return hasEntry(element, atoms::Alt); }

int32_t PDSElementGetAlt(PDSElement element, char* buffer) {
  return PDSDictGetStringCopy(element, atoms::Alt, buffer);
}

void PDSElementSetAlt(PDSElement element, const char* bytes, int32_t length) {
  PDSDictSetString(element, atoms::Alt, bytes, length);
}

BXBool PDSElementHasActualText(PDSElement element) { return hasEntry(element, atoms::ActualText); }

int32_t PDSElementGetActualText(PDSElement element, char* buffer) {
  return PDSDictGetStringCopy(element, atoms::ActualText, buffer);
}

void PDSElementSetActualText(PDSElement element, const char* bytes, int32_t length) {
  PDSDictSetString(element, atoms::ActualText, bytes, length);
}

BXBool PDSElementHasLanguage(PDSElement element) { return hasEntry(element, atoms::Lang); }

int32_t PDSElementGetLanguage(PDSElement element, char* buffer) {
  return PDSDictGetStringCopy(element, atoms::Lang, buffer);
}

// The bytes are stored as given, without a check that they form a language tag.
void PDSElementSetLanguage(PDSElement element, const char* bytes, int32_t length) {
  PDSDictSetString(element, atoms::Lang, bytes, length);
}
