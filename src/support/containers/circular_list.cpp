#include "support/containers/circular_list.h"

namespace tovk {

void BXDLListInit(BXDLList* head) { head->forward = head->backward = head; }

void BXDLListAppend(BXDLList* head, BXDLList* node) {
  node->backward = head->backward;
  head->backward->forward = node;
  node->forward = head;
  head->backward = node;
}

void BXDLListRemove(BXDLList* node) {
  node->forward->backward = node->backward;
  node->backward->forward = node->forward;
  node->forward = node->backward = nullptr;
}

BXDLList* BXDLListNext(BXDLList* head, BXDLList* node) {
  BXDLList* next = (node ? node : head)->backward;
  return next == head ? nullptr : next;
}

void BXDLListEnum(BXDLList* head, BXDLListEnumProc procedure, void* clientData) {
  if (!head) return;
  for (BXDLList* node = BXDLListNext(head, nullptr); node;) {
    BXDLList* next = BXDLListNext(head, node); /* fetched first: `procedure` may remove `node` */
    if (!procedure(node, clientData)) return;
    node = next;
  }
}

void BXDLListFree(BXDLList* head) {
  if (!head) return;
  while (BXDLList* node = BXDLListNext(head, nullptr)) {
    BXDLListRemove(node);
    BXfree(node);
  }
  BXfree(head);
}

}  // namespace tovk
