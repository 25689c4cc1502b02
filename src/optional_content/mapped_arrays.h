/* Copies the arrays of a configuration into another document, keeping only the groups that were copied
 * there. */
#pragma once

#include "optional_content/copy.h"

namespace tovk {

struct Doc2DocOCCopyData {
  KelDoc target;
  OCMapProc map;
  void* clientData;
  mutable uint64_t work = 0;

  /* The copy of a group dictionary, or the null object. */
  KelObj operator()(KelObj source) const;
  /* Adds `items` (array elements or label bytes) to the work count, and raises tooComplex beyond a limit.
   * Configurations may share arrays and labels but each gets its own copy, so the file size does not bound
   * the work. */
  void countWork(size_t items) const;
};

enum class OCArrayKind {
  groups,      /* a flat array of groups: ON, OFF, Locked or OCGs */
  order,       /* Order: nested, with label strings; an inner array that keeps only its label is dropped */
  radioButtons /* RBGroups: an array of sets; a set of fewer than two groups is dropped */
};

/* Appends the elements of `source` to `target`, replacing each group by its copy in the target document. A
 * nested array that occurs several times is copied only the first time. */
void KelArrayCopyMapped(KelObj target, KelObj source, OCArrayKind kind, const Doc2DocOCCopyData& mapping);

/* A copy of a usage application dictionary; the null object when no group or no category is left. */
KelObj KelUsageEntryCopyMapped(KelObj source, const Doc2DocOCCopyData& mapping);

}  // namespace tovk
