/* The Intent entry of groups and configurations: a name or an array of names, View by default. A group
 * affects visibility only if it shares an intent with the context (PDOCContext). The name All matches
 * every intent. */
#pragma once

#include <span>

#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

Vector<BXAtom> OCIntentGet(KelObj dict);

/* An empty `intent` removes the entry. Raises badLayerValue for All among several names. */
void OCIntentSet(KelObj dict, std::span<const BXAtom> intent);

/* Whether the dictionary has one of the wanted intents. Does not allocate. */
bool sharesIntent(KelObj dict, std::span<const BXAtom> wanted);

}  // namespace tovk
