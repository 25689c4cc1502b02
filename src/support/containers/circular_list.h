/* A circular list whose links lie in the records themselves. It is walked from the newest entry to the
 * oldest, so what was registered last is asked first. */
#pragma once

#include "tovk/bx.h"

namespace tovk {

/* The links: the first member of every record, and also the list's head. `forward` leads to the next newer
 * entry, `backward` to the next older. */
struct BXDLList {
  BXDLList* forward;
  BXDLList* backward;
};

using BXDLListEnumProc = BXBool (*)(BXDLList* node, void* clientData);

void BXDLListInit(BXDLList* head);
void BXDLListAppend(BXDLList* head, BXDLList* node);
void BXDLListRemove(BXDLList* node);
/* Returns the next older entry, or null after the oldest. For a null `node`, returns the newest. */
BXDLList* BXDLListNext(BXDLList* head, BXDLList* node);
/* Calls `procedure` for each entry until it returns false. Nothing in the library calls it. */
void BXDLListEnum(BXDLList* head, BXDLListEnumProc procedure, void* clientData);
/* Frees the entries and the head, which must all come from BXmalloc. Nothing in the library calls it. */
void BXDLListFree(BXDLList* head);

}  // namespace tovk
