/* Reply threads, names and groups of the annotations of a page.
 *
 * A reply has its parent as IRT. A group is a leader with those of its replies whose RT is Group. The null
 * object stands for no annotation, and a name is the bytes of NM. The functions have C linkage because
 * plug-ins call them through a function table. */
#pragma once

#include "tovk/pd/types.h"

namespace tovk {
extern "C" {

/* ---- Replies, oldest first ---- */

/* -1 when the annotation is not on the page. */
int32_t PDPageAnnotInfoGetNumReplies(PDPage page, PDAnnot annot);
PDAnnot PDPageAnnotInfoGetReply(PDPage page, PDAnnot annot, int32_t index);
PDAnnot PDPageAnnotInfoGetParent(PDPage page, PDAnnot annot);
/* Returns the index of `annot` among its parent's replies; -1 when it is not a reply. */
int32_t PDPageAnnotInfoGetReplyIndex(PDPage page, PDAnnot annot);
/* A link that would leave the page or close a loop is not made. */
void PDPageAnnotInfoSetParent(PDPage page, PDAnnot annot, PDAnnot parent);
void PDPageAnnotInfoAddReply(PDPage page, PDAnnot parent, PDAnnot reply);
/* Unlinks the reply at `index` from `annot`. The reply stays on the page. */
void PDPageAnnotInfoRemoveReply(PDPage page, PDAnnot annot, int32_t index);
/* Makes `annot` a reply to the annotation named `name`. If there is none yet, the link is made as soon as
 * an annotation gets that name. An empty name removes the parent. */
void PDPageAnnotInfoSetParentByName(PDPage page, PDAnnot annot, const char* name, int32_t length);

/* The annotation that starts the reply thread. */
PDAnnot PDPageAnnotInfoGetThreadRoot(PDPage page, PDAnnot annot);
/* Gets the depth-first index of `annot` in its reply thread, and the length of the thread. Replies that
 * only set a review state, and members of groups, are not counted. Both pointers may be null. */
void PDPageAnnotInfoGetThreadPosition(PDPage page, PDAnnot annot, int32_t* index, int32_t* count);

/* ---- Names ---- */

/* Returns a copy of the name, ended by two zero bytes; free it with BXfree. Null when there is no name.
 * `length` may be null. */
char* PDPageAnnotInfoGetName(PDPage page, PDAnnot annot, int32_t* length);
/* Sets the name of `annot`. Any other annotation with this name is removed from the page. */
void PDPageAnnotInfoSetName(PDPage page, PDAnnot annot, const char* name, int32_t length);
BXBool PDPageAnnotInfoIsNameUsed(PDPage page, const char* name, int32_t length);
PDAnnot PDPageAnnotInfoGetAnnotByName(PDPage page, const char* name, int32_t length);

/* ---- Groups ---- */

BXBool PDPageAnnotInfoIsGroupMember(PDPage page, PDAnnot annot);
BXBool PDPageAnnotInfoHasGroupMembers(PDPage page, PDAnnot annot);
BXBool PDPageAnnotInfoIsInGroup(PDPage page, PDAnnot annot);
PDAnnot PDPageAnnotInfoGetGroupLeader(PDPage page, PDAnnot annot);
/* Returns the member that follows `annot` in its group; for the leader, the first member. */
PDAnnot PDPageAnnotInfoGetNextGroupMember(PDPage page, PDAnnot annot);
/* Counts the group of `annot`, including its leader; 0 when `annot` is in no group. */
int32_t PDPageAnnotInfoGetGroupSize(PDPage page, PDAnnot annot);
/* Adds `newMember` to the group of `annot`. If `annot` is in no group, it becomes the leader of a new one.
 * Returns false when `newMember` cannot be linked. */
BXBool PDPageAnnotInfoAddToGroup(PDPage page, PDAnnot annot, PDAnnot newMember);
/* Takes `annot` out of its group. If `annot` was the leader, the first member becomes the leader. */
void PDPageAnnotInfoRemoveFromGroup(PDPage page, PDAnnot annot);
/* Makes `newLeader` the leader of the group of `annot`. The former leader becomes a member. */
void PDPageAnnotInfoSetGroupLeader(PDPage page, PDAnnot annot, PDAnnot newLeader);
/* Whether all `annots` are in one group. If so, `leader`, which may be null, gets the group's leader. */
BXBool PDPageAnnotInfoGetCommonGroupLeader(PDPage page, PDAnnot* leader, const PDAnnot* annots,
                                           int32_t count);

}  // extern "C"
}  // namespace tovk
