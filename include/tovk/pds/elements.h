/* Structure elements and their simple entries. See tovk/pds/types.h for the common rules. */
#ifndef TOVK_PDS_ELEMENTS_H
#define TOVK_PDS_ELEMENTS_H

#include "tovk/pds/types.h"

/* Makes an element without type or parent. Does nothing when `element` is NULL. */
TOVK_API void PDSElementCreate(PDDoc doc, PDSElement* element);
/* Returns its argument. */
TOVK_API KelObj PDSElementGetKelObj(PDSElement element);
/* Returns the structure type (S), before any role mapping. Raises for a new element whose type is not set
 * yet. */
TOVK_API BXAtom PDSElementGetType(PDSElement element);
/* Sets the structure type. */
TOVK_API void PDSElementSetType(PDSElement element, BXAtom type);
/* Stores the parent element. For a top-level element it stores the null object and sets `parentIsRoot` (which
 * may be NULL) to true. For an element outside any tree it stores the null object and false. With a NULL
 * `parent`, `parentIsRoot` is always false. */
TOVK_API void PDSElementGetParent(PDSElement element, PDSElement* parent, BXBool* parentIsRoot);
/* Like PDDocGetStructTreeRoot, for the element's document. */
TOVK_API BXBool PDSElementGetStructTreeRoot(PDSElement element, PDSTreeRoot* root);
/* Returns the element's revision number (R), which is 0 at first. Attribute objects and classes are stamped
 * with it when they are added. */
TOVK_API int32_t PDSElementGetRevision(PDSElement element);
/* Adds 1 to the element's revision number. */
TOVK_API void PDSElementIncrementRevision(PDSElement element);

/* ---- Texts ----
 * They are PDF text strings, passed as stored. A getter returns the length in bytes, 0 for a missing entry.
 * Unless `buffer` is NULL it also copies the bytes and a terminating zero: ask for the length first. */

/* Returns the length of the title (T), and copies it with a terminating zero unless `buffer` is NULL. */
TOVK_API int32_t PDSElementGetTitle(PDSElement element, char* buffer);
/* Sets the title to `length` bytes. A negative length raises kBXErrBadStructureParameter. */
TOVK_API void PDSElementSetTitle(PDSElement element, const char* bytes, int32_t length);
/* Returns whether the element has an alternate description (Alt). */
TOVK_API BXBool PDSElementHasAlt(PDSElement element);
/* As PDSElementGetTitle, for the alternate description (Alt). */
TOVK_API int32_t PDSElementGetAlt(PDSElement element, char* buffer);
/* As PDSElementSetTitle, for the alternate description. */
TOVK_API void PDSElementSetAlt(PDSElement element, const char* bytes, int32_t length);
/* Returns whether the element has a text that replaces its content (ActualText). */
TOVK_API BXBool PDSElementHasActualText(PDSElement element);
/* As PDSElementGetTitle, for the text that replaces the element's content (ActualText). */
TOVK_API int32_t PDSElementGetActualText(PDSElement element, char* buffer);
/* As PDSElementSetTitle, for the replacement text. */
TOVK_API void PDSElementSetActualText(PDSElement element, const char* bytes, int32_t length);
/* Returns whether the element has a language tag (Lang). */
TOVK_API BXBool PDSElementHasLanguage(PDSElement element);
/* As PDSElementGetTitle, for the language (Lang), such as "en-GB". */
TOVK_API int32_t PDSElementGetLanguage(PDSElement element, char* buffer);
/* As PDSElementSetTitle, for the language. */
TOVK_API void PDSElementSetLanguage(PDSElement element, const char* bytes, int32_t length);

/* ---- IDs ---- */

/* Returns the length of the ID, 0 for none. Unless `buffer` is NULL it copies the bytes, without a zero. */
TOVK_API int32_t PDSElementGetID(PDSElement element, char* buffer);
/* Sets the ID and enters it in the IDTree, in place of an earlier ID of the element. Raises
 * kBXErrDuplicateEntry when another element has it. The document must have a tree root. */
TOVK_API void PDSElementSetID(PDSElement element, const char* id, int32_t length);
/* Removes the ID from the element and from the IDTree. */
TOVK_API void PDSElementClearID(PDSElement element);

#endif
