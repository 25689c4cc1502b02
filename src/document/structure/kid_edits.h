/* Inserting, removing and replacing the kids of structure elements. A kid's back link to its parent is
 * kept up to date too: the P of an element, the ParentTree entry of an MCID, or the StructParent of an
 * object.
 *
 * Each edit validates first, then creates the back link, which is the last step that can fail, and only
 * then changes K. So an edit that raises has changed nothing. Writing the MCID into the content stream is
 * up to the caller. */
#pragma once

#include "document/structure/kids.h"

namespace tovk {

/* Inserts `kid` (an element, an MCR or an OBJR) into the K entry of `parent` (the root or an element). */
void PDSNodeInsertKid(KelObj parent, KelObj kid, int32_t insertAfter);
/* Both raise missingField if the kid is not in the parent's K. Removing from a parent without kids does
 * nothing. */
void PDSNodeRemoveKid(KelObj parent, KelObj kid);
void PDSNodeReplaceKid(KelObj parent, KelObj oldKid, KelObj newKid);

/* A marked-content sequence that is about to become a kid. */
struct MarkedContent {
  static constexpr int32_t nextFree = -1;

  KelObj page = {};
  KelObj stream = {}; /* the null object for the page's own content */
  KelObj streamOwner = {};
  int32_t mcid = nextFree;
};

/* Both store a bare MCID where the element's Pg allows it, else an MCR, and return the MCID. */
int32_t insertMarkedContentKid(KelObj element, MarkedContent content, int32_t insertAfter);
int32_t replaceByMarkedContentKid(KelObj element, int32_t index, MarkedContent content);

/* Returns the index of the kid with this MCID in this page or stream, or -1. */
int32_t findMarkedContentKid(KelObj element, KelObj pageOrStream, int32_t mcid);
/* Removes the kid and its back link. A parent that is left without kids loses its Pg. */
void removeKidAt(KelObj parent, int32_t index);

}  // namespace tovk
