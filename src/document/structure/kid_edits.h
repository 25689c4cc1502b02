/* Inserting, removing and replacing kids, with their links back: P, the slot of an MCID, StructParent.
 *
 * Each edit makes all its checks first, then the link back, which is the last step that can be refused, and
 * only then changes K. So an edit that raises has changed nothing. The MCID in the content stream is the
 * caller's matter. */
#pragma once

#include "document/structure/kids.h"

namespace tovk {

/* The parent is the root or an element; the kid an element, an MCR or an OBJR. */
void PDSNodeInsertKid(KelObj parent, KelObj kid, int32_t insertAfter);
/* These two raise missingField for a stranger. Only a parent without kids ignores a removal. */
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

/* The index of the kid with this MCID in this page or stream, or -1. */
int32_t findMarkedContentKid(KelObj element, KelObj pageOrStream, int32_t mcid);
void removeKidAt(KelObj parent, int32_t index);

}  // namespace tovk
