/* A circular list whose links lie in the records themselves. It is walked from the newest entry to the
 * oldest, so what was registered last is asked first. */
#pragma once

#include "tovk/bx.h"

namespace tovk {

/* First in every record, and the head. Forward leads to the next newer entry, backward to the next older. */
struct BXDLList {
  BXDLList* forward;
  BXDLList* backward;
};

using BXDLListEnumProc = BXBool (*)(BXDLList* node, void* clientData);

void BXDLListInit(BXDLList* head);
void BXDLListAppend(BXDLList* head, BXDLList* node);
void BXDLListRemove(BXDLList* node);
BXDLList* BXDLListNext(BXDLList* head,
                       BXDLList* node); /* the next older; of null, the newest; null at the end */
void BXDLListEnum(BXDLList* head, BXDLListEnumProc procedure, void* clientData); /* until it returns false */
void BXDLListFree(BXDLList* head); /* the entries and the head, all of them from BXmalloc */

}  // namespace tovk
