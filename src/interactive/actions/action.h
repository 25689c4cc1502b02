/* Actions, for the rest of the library: attaching them to links and bookmarks, and following Next. */
#pragma once

#include <functional>

#include "objects/guarded_walks.h"
#include "tovk/pd/actions.h"

namespace tovk {

/* Stores an action dictionary as A or a destination as Dest, and removes the other key. The null object
 * removes both. */
void PDDictSetAction(KelObj dict, PDAction action);
/* Dest, or else A; the null object when `dict` is no dictionary. */
KelObj PDDictGetActionOrDest(KelObj dict);
void PDDictRemoveAction(KelObj dict);

/* The A entry, then the values of the AA dictionary. They are not checked for being actions. */
Vector<KelObj> actionsOfAnnot(PDAnnot annot);

/* Stores `next` as the Next entry of `previous`. Does nothing unless both are valid actions. */
void PDActionSetNext(PDAction previous, PDAction next);

/* Returns false to stop the walk. */
using ActionVisitor = std::function<bool(PDAction action)>;

/* Visits an action and then, depth first, the actions that follow it by Next; each once. Returns false
 * when `visit` stopped it or `action` is not valid. Raises badAction when Next holds something else. */
bool PDActionWalkChain(PDAction action, const ActionVisitor& visit);
/* The same walk without the checks: `visit` gets any object found in place of an action, unless it is in
 * `visited`. */
bool walkActionObjects(KelObj first, Visited& visited, const ActionVisitor& visit);

/* Null when the subtype has no handler. */
PDActionHandler* PDGetActionHandlerByType(BXAtom subtype);

}  // namespace tovk
