/* Actions, for the rest of the library: attaching them to links and bookmarks, and following Next. */
#pragma once

#include <functional>

#include "objects/guarded_walks.h"
#include "tovk/pd/actions.h"

namespace tovk {

/* A dictionary goes under A, a destination under Dest, and the other key is removed. The null object removes
 * both. */
void PDDictSetAction(KelObj dict, PDAction action);
/* Dest, or else A; the null object when `dict` is no dictionary. */
KelObj PDDictGetActionOrDest(KelObj dict);
void PDDictRemoveAction(KelObj dict);

/* What stands under A, then under each key of AA; unchecked. */
Vector<KelObj> actionsOfAnnot(PDAnnot annot);

/* Whether it is a go-to dictionary whose D is a name or a string. */
bool PDActionHasNamedDest(PDAction action);
/* Does nothing unless both are valid. */
void PDActionSetNext(PDAction previous, PDAction next);

/* Returns false to stop the walk. */
using ActionVisitor = std::function<bool(PDAction action)>;

/* Visits an action and then, depth first, those that follow it; each once. Returns false when it was stopped
 * or `action` is not valid. Raises at a follower that is no action. */
bool PDActionWalkChain(PDAction action, const ActionVisitor& visit);
/* The same walk without the checks: `visit` gets whatever stands in an action's place and is not yet in
 * `visited`. */
bool walkActionObjects(KelObj first, Visited& visited, const ActionVisitor& visit);

/* Null when the subtype has no handler. */
PDActionHandler* PDGetActionHandlerByType(BXAtom subtype);

}  // namespace tovk
