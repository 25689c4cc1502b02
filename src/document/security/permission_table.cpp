/* Which bits of a permission word allow which operation. */
#include "document/security/permissions.h"

namespace tovk {
namespace {

constexpr uint32_t open = kPDPermOpen, owner = kPDPermOwner, print = kPDPermPrint, modify = kPDPermEdit,
                   copy = kPDPermCopy, annotate = kPDPermEditNotes, fill = kPDPermFillForms,
                   accessible = kPDPermAccessible, assemble = kPDPermAssemble;

/* A bit for each kPDPermOpr operation, so that a set of operations fits into an integer. */
namespace op {
#define OPERATION(name, constant) constexpr uint32_t name = 1u << kPDPermOpr##constant;
OPERATION(all, All)
OPERATION(create, Create)
OPERATION(remove, Delete)
OPERATION(modify, Modify)
OPERATION(copy, Copy)
OPERATION(accessible, Accessible)
OPERATION(select, Select)
OPERATION(open, Open)
OPERATION(secure, Secure)
OPERATION(printHigh, PrintHigh)
OPERATION(printLow, PrintLow)
OPERATION(fillIn, FillIn)
OPERATION(rotate, Rotate)
OPERATION(crop, Crop)
OPERATION(summarize, Summarize)
OPERATION(insert, Insert)
OPERATION(replace, Replace)
OPERATION(reorder, Reorder)
OPERATION(fullSave, FullSave)
OPERATION(importing, Import)
OPERATION(exporting, Export)
OPERATION(any, Any)
OPERATION(submit, SubmitStandalone)
OPERATION(spawn, SpawnTemplate)
#undef OPERATION
}  // namespace op

/* The operations that a kind of object has. */
uint32_t operationsOf(int32_t object) {
  switch (object) {
    case kPDPermObjDocument:
      return op::all | op::modify | op::copy | op::accessible | op::select | op::open | op::secure |
             op::printHigh | op::printLow | op::fullSave | op::importing | op::exporting | op::any;
    case kPDPermObjPage:
      return op::all | op::create | op::remove | op::modify | op::copy | op::rotate | op::crop | op::insert |
             op::replace | op::reorder | op::exporting | op::any;
    case kPDPermObjLink:
      return op::all | op::create | op::remove | op::modify | op::importing | op::exporting | op::any;
    case kPDPermObjBookmark:
      return op::all | op::create | op::remove | op::modify | op::select | op::exporting | op::any;
    case kPDPermObjThumbnail: return op::all | op::create | op::remove | op::select | op::exporting | op::any;
    case kPDPermObjAnnotation:
      return op::all | op::create | op::remove | op::modify | op::copy | op::select | op::summarize |
             op::importing | op::exporting | op::any;
    case kPDPermObjForm:
      return op::all | op::create | op::remove | op::modify | op::select | op::fillIn | op::importing |
             op::exporting | op::any | op::submit | op::spawn;
    case kPDPermObjSignature:
      return op::all | op::create | op::remove | op::modify | op::select | op::fillIn | op::any;
    default: return 0;
  }
}

/* An operation is allowed if the permission word has any bit of `any`, or (from revision 3 on) any bit of
 * `later`, or all bits of `all`. */
struct Rule {
  int object;
  uint32_t operations;
  uint32_t any;
  uint32_t later;
  uint32_t all;
};

constexpr uint32_t always = ~0u;

constexpr Rule rules[] = {
    {kPDPermObjDocument, op::all | op::secure, owner, 0, 0},
    {kPDPermObjDocument, op::modify | op::importing, modify, 0, 0},
    {kPDPermObjDocument, op::copy | op::exporting, copy, 0, 0},
    {kPDPermObjDocument, op::accessible, copy, accessible, 0},
    {kPDPermObjDocument, op::open, open, 0, 0},
    {kPDPermObjDocument, op::printLow, print, 0, 0},
    {kPDPermObjDocument, op::fullSave, owner | modify | annotate, fill | assemble, 0},
    {kPDPermObjDocument, op::any, print | modify | copy, 0, 0},
    {kPDPermObjPage, op::all | op::exporting, owner, 0, 0},
    {kPDPermObjPage, op::create | op::modify | op::copy | op::crop | op::replace | op::reorder, modify, 0, 0},
    {kPDPermObjPage, op::remove | op::rotate | op::insert, modify, assemble, 0},
    {kPDPermObjPage, op::any, owner | modify, assemble, 0},
    {kPDPermObjLink, op::all | op::create | op::remove | op::modify | op::importing, modify, 0, 0},
    {kPDPermObjLink, op::exporting | op::any, modify | copy, 0, 0},
    {kPDPermObjBookmark, op::all | op::create | op::remove | op::modify | op::exporting | op::any, modify,
     assemble, 0},
    {kPDPermObjThumbnail, op::all | op::create | op::remove | op::exporting | op::any, modify, assemble, 0},
    {kPDPermObjAnnotation,
     op::all | op::create | op::remove | op::modify | op::copy | op::summarize | op::importing, annotate, 0,
     0},
    {kPDPermObjAnnotation, op::exporting | op::any, annotate | copy, 0, 0},
    {kPDPermObjForm, op::any | op::submit, always, 0, 0},
    {kPDPermObjForm, op::exporting, copy, 0, modify | annotate},
    {kPDPermObjForm, op::all | op::create | op::remove | op::modify, 0, 0, modify | annotate},
    {kPDPermObjForm, op::fillIn | op::importing, modify | annotate, fill, 0},
    {kPDPermObjSignature, op::all | op::create | op::remove, 0, 0, modify | annotate},
    {kPDPermObjSignature, op::modify | op::fillIn | op::any, modify | annotate, fill, 0},
};

bool allowed(uint32_t word, int32_t revision, int32_t object, int32_t operation) {
  if (operation == kPDPermOprSelect) return true;
  if (object == kPDPermObjDocument && operation == kPDPermOprPrintHigh)
    return (word & print) && (revision < 3 || (word & kPDPermPrintHighQuality));
  if (object == kPDPermObjForm && operation == kPDPermOprSpawnTemplate)
    return (word & modify) || (word & (revision >= 3 ? fill : annotate));
  for (const Rule& rule : rules) {
    if (rule.object != object || !(rule.operations >> operation & 1)) continue;
    return rule.any == always || (word & rule.any) || (revision >= 3 && (word & rule.later)) ||
           (rule.all && (word & rule.all) == rule.all);
  }
  return false;
}

}  // namespace

bool permissionPairIsValid(int32_t object, int32_t operation) {
  return operation >= 0 && operation <= kPDPermOprSpawnTemplate && (operationsOf(object) >> operation & 1);
}

int32_t judgePermission(uint32_t word, int32_t revision, int32_t object, int32_t operation) {
  if (object < kPDPermObjDocument || object > kPDPermObjSignature) return kPDPermNoSuchObject;
  if (operation < 0 || operation > kPDPermOprSpawnTemplate) return kPDPermNoSuchOperation;
  if (!permissionPairIsValid(object, operation)) return kPDPermNotApplicable;
  return allowed(word, revision, object, operation) ? kPDPermGranted : kPDPermDenied;
}

}  // namespace tovk
