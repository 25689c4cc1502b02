/* The usage categories of ISO 32000-1, 8.11.4.4. Each has a handler that reads its entry in the Usage
 * dictionaries of some groups and marks them ON or OFF. */
#pragma once

#include <span>

#include "optional_content/registry.h"

namespace tovk {

/* The states that the handlers have chosen for one event. Once a group is marked OFF, it stays OFF. */
using UsageMarks = HashMap<PDOCG, bool>;

class UsageHandler {
 public:
  /* Null for an unknown category. */
  static const UsageHandler* forCategory(BXAtom category);

  /* Marks the groups ON or OFF. Skips groups without a Usage entry for this category and, for the View
   * event, groups that the user has switched. */
  void Apply(std::span<const PDOCG> groups, PDOCContext context, BXAtom event, UsageMarks& marks) const;

  struct Candidate;
  struct Request;
  const char* category;
  void (*decide)(const Request& request);
};

/* Allows automatic state changes on the calling thread. */
void PDOCInit();

}  // namespace tovk
