/* The usage categories of ISO 32000-1, 8.11.4.4. Each has a handler that reads its entry in the Usage
 * dictionaries of some groups and marks them ON or OFF. */
#pragma once

#include <span>

#include "optional_content/registry.h"

namespace tovk {

/* What the handlers have decided during one search. OFF is final. */
using UsageMarks = HashMap<PDOCG, bool>;

class UsageHandler {
 public:
  /* Null for an unknown category. */
  static const UsageHandler* forCategory(BXAtom category);

  /* Leaves alone groups without an entry of its category, and on the event View those that the user has
   * switched. */
  void Apply(std::span<const PDOCG> groups, PDOCContext context, BXAtom event, UsageMarks& marks) const;

  struct Candidate;
  struct Request;
  const char* category;
  void (*decide)(const Request& request);
};

/* Allows automatic state changes on the calling thread. */
void PDOCInit();

}  // namespace tovk
