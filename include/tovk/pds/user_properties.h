/* User properties (ISO 32000-1, 14.7.5.4): names and values that an element has through its attribute objects
 * or its classes. Callbacks return 0 to stop, and then the enumeration returns 0 too. A callback that adds or
 * removes elements makes the enumeration miss some. */
#ifndef TOVK_PDS_USER_PROPERTIES_H
#define TOVK_PDS_USER_PROPERTIES_H

#include "tovk/pds/types.h"

/* `ancestor` is the nearest enclosing element with user properties, or the null object. */
typedef BXBool (*PDSUserPropertiesElementProc)(PDSElement element, PDSElement ancestor, void* clientData);
/* `property` is a dictionary with the entries N (name), V (value), F (formatted value) and H (hidden). */
typedef BXBool (*PDSUserPropertyDictProc)(KelObj property, void* clientData);
/* The texts are valid only during the call. */
typedef BXBool (*PDSUserPropertyTextProc)(BXText name, BXText value, void* clientData);

/* Returns whether the catalog's MarkInfo says that the document has user properties. */
TOVK_API BXBool PDDocHasUserProperties(PDDoc doc);
/* Returns whether the element has user properties, of its own or through a class. False for the tree root. */
TOVK_API BXBool PDSElementHasUserProperties(PDSElement element);
/* Returns the nearest ancestor that has user properties, or the null object. */
TOVK_API PDSElement PDSElementFindAncestorWithUserProperties(PDSElement element);
/* Calls `procedure` for each element that has user properties, in the order of the tree. */
TOVK_API BXBool PDDocEnumElementsWithUserProperties(PDDoc doc, PDSUserPropertiesElementProc procedure,
                                                    void* clientData);
/* Calls `procedure` for the descendants of an element, or of the root, that have user properties. The search
 * does not go on below an element that was reported. */
TOVK_API BXBool PDSElementEnumKidsWithUserProperties(PDSElement element,
                                                     PDSUserPropertiesElementProc procedure,
                                                     void* clientData);
/* Calls `procedure` for each property dictionary of the element: its own first, then those of its classes.
 * Properties whose H is true are skipped unless `includeHidden` is set. */
TOVK_API BXBool PDSElementEnumUserPropertiesAsKelObj(PDSElement element, PDSUserPropertyDictProc procedure,
                                                     void* clientData, BXBool includeHidden);
/* Like PDSElementEnumUserPropertiesAsKelObj, but passes each name and value as text for display. The value is
 * the formatted one (F) where there is one. */
TOVK_API BXBool PDSElementEnumUserPropertiesAsText(PDSElement element, PDSUserPropertyTextProc procedure,
                                                   void* clientData, BXBool includeHidden);

#endif
