/* User properties (ISO 32000-1, 14.7.5.4): names and values that an element has through its attribute objects
 * or its classes. Callbacks return 0 to stop, and then the enumeration returns 0 too. */
#ifndef TOVK_PDS_USER_PROPERTIES_H
#define TOVK_PDS_USER_PROPERTIES_H

#include "tovk/pds/types.h"

/* `ancestor` is the nearest enclosing element with user properties, or the null object. */
typedef BXBool (*PDSUserPropertiesElementProc)(PDSElement element, PDSElement ancestor, void* clientData);
typedef BXBool (*PDSUserPropertyDictProc)(KelObj property, void* clientData);
/* The texts are valid only during the call. */
typedef BXBool (*PDSUserPropertyTextProc)(BXText name, BXText value, void* clientData);

/* Whether the catalog's MarkInfo says that there are some. */
TOVK_API BXBool PDDocHasUserProperties(PDDoc doc);
/* False for the tree root. */
TOVK_API BXBool PDSElementHasUserProperties(PDSElement element);
/* The nearest ancestor that has some, or the null object. */
TOVK_API PDSElement PDSElementFindAncestorWithUserProperties(PDSElement element);
/* Reports all elements that have some, in the order of the tree. */
TOVK_API BXBool PDDocEnumElementsWithUserProperties(PDDoc doc, PDSUserPropertiesElementProc procedure,
                                                    void* clientData);
/* Reports the nearest descendants of an element or of the root that have some, but not theirs in turn. */
TOVK_API BXBool PDSElementEnumKidsWithUserProperties(PDSElement element,
                                                     PDSUserPropertiesElementProc procedure,
                                                     void* clientData);
/* Reports the element's property dictionaries: its own first, then those of its classes. */
TOVK_API BXBool PDSElementEnumUserPropertiesAsKelObj(PDSElement element, PDSUserPropertyDictProc procedure,
                                                     void* clientData, BXBool includeHidden);
/* The same as texts for display. The value is the formatted one (F) where there is one. */
TOVK_API BXBool PDSElementEnumUserPropertiesAsText(PDSElement element, PDSUserPropertyTextProc procedure,
                                                   void* clientData, BXBool includeHidden);

#endif
