/* Actions, for the rest of the library: attaching them to links and bookmarks, and following Next. */
#pragma once

#include <functional>

#include "objects/walks/guarded_walks.h"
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

/* Visits an action and then, depth first, the actions reached through Next; each only once. Returns false
 * when `visit` stopped the walk or `action` is not valid. Raises badAction when a Next entry holds
 * something that is not an action. */
bool PDActionWalkChain(PDAction action, const ActionVisitor& visit);
/* Like PDActionWalkChain, but without validity checks: `visit` gets whatever object stands in place of an
 * action. Objects already in `visited` are skipped. */
bool walkActionObjects(KelObj first, Visited& visited, const ActionVisitor& visit);

/* Null when the subtype has no handler. */
PDActionHandler* PDGetActionHandlerByType(BXAtom subtype);

}  // namespace tovk
