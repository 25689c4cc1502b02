/* Which bits of a permission word allow which operation. */
#include "document/security/permissions.h"

namespace tovk {
namespace {

/* The library's word: two bits for who was authenticated, then the bits of the file's P entry. */
enum : uint32_t {
  open = 0x1,
  owner = 0x2,
  print = 0x4,
  modify = 0x8,
  copy = 0x10,
  annotate = 0x20,
  fill = 0x100,
  accessible = 0x200,
  assemble = 0x400,
  highPrint = 0x800,
};

constexpr uint32_t operations(std::initializer_list<int> numbers) {
  uint32_t set = 0;
  for (int number : numbers) set |= 1u << number;
  return set;
}

/* For each kind of object, the operations that it has. */
constexpr uint32_t valid[9] = {
    0,
    operations({1, 4, 5, 6, 7, 8, 9, 10, 11, 19, 20, 21, 22}),
    operations({1, 2, 3, 4, 5, 13, 14, 16, 17, 18, 21, 22}),
    operations({1, 2, 3, 4, 20, 21, 22}),
    operations({1, 2, 3, 4, 7, 21, 22}),
    operations({1, 2, 3, 7, 21, 22}),
    operations({1, 2, 3, 4, 5, 7, 15, 20, 21, 22}),
    operations({1, 2, 3, 4, 7, 12, 20, 21, 22, 24, 25}),
    operations({1, 2, 3, 4, 7, 12, 22}),
};

/* An operation is allowed by any bit of `any`, by any of `later` from revision 3 on, or by all bits of `all`.
 */
struct Rule {
  int object;
  uint32_t operations;
  uint32_t any;
  uint32_t later;
  uint32_t all;
};

constexpr uint32_t always = ~0u;

constexpr Rule rules[] = {
    {1, operations({1, 9}), owner, 0, 0},
    {1, operations({4, 20}), modify, 0, 0},
    {1, operations({5, 21}), copy, 0, 0},
    {1, operations({6}), copy, accessible, 0},
    {1, operations({8}), open, 0, 0},
    {1, operations({11}), print, 0, 0},
    {1, operations({19}), owner | modify | annotate, fill | assemble, 0},
    {1, operations({22}), print | modify | copy, 0, 0},
    {2, operations({1, 21}), owner, 0, 0},
    {2, operations({2, 4, 5, 14, 17, 18}), modify, 0, 0},
    {2, operations({3, 13, 16}), modify, assemble, 0},
    {2, operations({22}), owner | modify, assemble, 0},
    {3, operations({1, 2, 3, 4, 20}), modify, 0, 0},
    {3, operations({21, 22}), modify | copy, 0, 0},
    {4, operations({1, 2, 3, 4, 21, 22}), modify, assemble, 0},
    {5, operations({1, 2, 3, 21, 22}), modify, assemble, 0},
    {6, operations({1, 2, 3, 4, 5, 15, 20}), annotate, 0, 0},
    {6, operations({21, 22}), annotate | copy, 0, 0},
    {7, operations({22, 24}), always, 0, 0},
    {7, operations({21}), copy, 0, modify | annotate},
    {7, operations({1, 2, 3, 4}), 0, 0, modify | annotate},
    {7, operations({12, 20}), modify | annotate, fill, 0},
    {8, operations({1, 2, 3}), 0, 0, modify | annotate},
    {8, operations({4, 12, 22}), modify | annotate, fill, 0},
};

bool allowed(uint32_t word, int32_t revision, int32_t object, int32_t operation) {
  if (operation == kPDPermOprSelect) return true;
  if (object == 1 && operation == kPDPermOprPrintHigh)
    return (word & print) && (revision < 3 || (word & highPrint));
  if (object == 7 && operation == 25) return (word & modify) || (word & (revision >= 3 ? fill : annotate));
  for (const Rule& rule : rules) {
    if (rule.object != object || !(rule.operations >> operation & 1)) continue;
    return rule.any == always || (word & rule.any) || (revision >= 3 && (word & rule.later)) ||
           (rule.all && (word & rule.all) == rule.all);
  }
  return false;
}

}  // namespace

bool permissionPairIsValid(int32_t object, int32_t operation) {
  return object >= 1 && object <= 8 && operation >= 0 && operation <= 25 && (valid[object] >> operation & 1);
}

int32_t judgePermission(uint32_t word, int32_t revision, int32_t object, int32_t operation) {
  if (object < 1 || object > 8) return kPDPermNoSuchObject;
  if (operation < 0 || operation > 25) return kPDPermNoSuchOperation;
  if (!permissionPairIsValid(object, operation)) return kPDPermNotApplicable;
  return allowed(word, revision, object, operation) ? kPDPermGranted : kPDPermDenied;
}

}  // namespace tovk
