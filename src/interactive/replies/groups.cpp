/* Groups of annotations: a leader, and the replies to it whose RT is Group. A file may nest groups to any
 * depth, so nothing here recurses. */
#include <algorithm>

#include "interactive/annotations/annotation.h"
#include "interactive/replies/page_info_cache.h"
#include "interactive/replies/replies.h"

namespace tovk {
namespace {

/* An annotation that lost its leader, or was taken off the page and added again, keeps RT without IRT. */
bool PDAnnotIsGroupMember(PDAnnot annot) {
  // Both entries are needed: RT must be Group and IRT must lead to a dictionary.
  const KelObj dict = PDAnnotGetKelObj(annot);
  return nameOf(dict, atoms::RT) == atoms::Group && isDict(PDAnnotGetIRT(dict));
}

// Answers questions about groups, and changes them, through the page's reply information. No list
// of groups is stored: membership is read from RT and IRT each time, so a change to those entries
// is a change to the group.
class Groups {
 public:
  explicit Groups(PDPage page) : info_(CPDPageAnnotInfoCache::AcquireInfo(page)) {}

  // Returns a list of its own, not a view, because callers go on to change the replies that it was
  // made from.
  Vector<PDAnnot> membersOf(PDAnnot leader) {
    Vector<PDAnnot> members;
    for (PDAnnot reply : info_->replies(leader)) {
      if (PDAnnotIsGroupMember(reply)) members.push_back(reply);
    }
    return members;
  }

  bool hasMembers(PDAnnot annot) { return !isNull(firstMemberAmong(info_->replies(annot))); }

  // Goes up one level only. In nested groups, a member that leads a group itself gets its own
  // leader as the answer, not itself. An annotation in no group gives null.
  PDAnnot leaderOf(PDAnnot annot) {
    if (PDAnnotIsGroupMember(annot)) return info_->GetParent(annot);
    return hasMembers(annot) ? annot : kelNullObj;
  }

  // Starting from a leader and passing each result back in visits every member once and ends with
  // null.
  PDAnnot memberAfter(PDAnnot annot) {
    if (!PDAnnotIsGroupMember(annot)) return firstMemberAmong(info_->replies(annot));
    // Ordinary replies in between are passed over. With the replies [R1, M1, R2, M2], M1 has index
    // 1, the search starts at index 2, and M2 is found.
    const auto next = static_cast<size_t>(info_->GetReplyIndex(annot) + 1);
    return firstMemberAmong(info_->replies(info_->GetParent(annot)).subspan(next));
  }

  bool add(PDAnnot annot, PDAnnot newMember) {
    // If `annot` is in no group yet, it becomes the leader of a new one.
    const PDAnnot leader = isNull(leaderOf(annot)) ? annot : leaderOf(annot);
    if (PDAnnotEqual(leader, newMember)) return true;
    if (!info_->ContainsAnnot(leader) || !info_->ContainsAnnot(newMember)) return false;
    // The new member leaves its former group first. If it led one, its members stay together under
    // the first of them.
    if (PDAnnotIsGroupMember(newMember) || hasMembers(newMember)) remove(newMember);
    return attach(newMember, leader);
  }

  void remove(PDAnnot annot) {
    const Vector<PDAnnot> members = membersOf(annot);
    // When the leader of [M1, M2, M3] is removed, M1 leads M2 and M3. For an annotation without
    // members, only the detaching below remains.
    if (!members.empty()) regroup(members, members.front());
    detach(annot);
  }

  void setLeader(PDAnnot annot, PDAnnot newLeader) {
    const PDAnnot former = leaderOf(annot);
    if (!PDAnnotIsValid(former) || KelObjEqual(former, newLeader) || !info_->ContainsAnnot(newLeader)) return;
    Vector<PDAnnot> members = membersOf(former);
    // The former leader becomes an ordinary member. If L leads M1 and M2, and M2 is to lead, the
    // list is [M1, M2, L], and M1 and L end up under M2.
    members.push_back(former);
    /* If the new leader is an ordinary reply, direct or indirect, to the former leader, remove the new
     * leader's IRT first. Otherwise the IRT entries would form a loop. */
    if (!PDAnnotIsGroupMember(newLeader) && info_->isInThreadOf(newLeader, former))
      info_->SetParent(newLeader, kelNullObj);
    regroup(members, newLeader);
  }

 private:
  static PDAnnot firstMemberAmong(std::span<const PDAnnot> replies) {
    const auto found = std::find_if(replies.begin(), replies.end(), PDAnnotIsGroupMember);
    return found == replies.end() ? kelNullObj : *found;
  }

  /* Sets or removes RT. A failure is only reported to the did-change listeners. */
  static void markAsMember(PDAnnot annot, bool member) {
    ignoreErrors([&] {
      changeAnnot(annot, atoms::RT, [&] {
        if (!member) return KelDictRemove(annot, atoms::RT);
        putName(annot, atoms::RT, atoms::Group);
      });
    });
  }

  bool attach(PDAnnot member, PDAnnot leader) {
    // If the reply is refused, neither RT nor IRT has been touched.
    if (!info_->canReplyTo(member, leader)) return false;
    markAsMember(member, true);
    info_->SetParent(member, leader);
    return true;
  }

  void detach(PDAnnot member) {
    markAsMember(member, false);
    info_->SetParent(member, kelNullObj);
  }

  /* `leader` may be among `members`. */
  void regroup(const Vector<PDAnnot>& members, PDAnnot leader) {
    // The new leader is freed from its own leader before the others are attached. Otherwise the
    // former leader would become a reply to its own reply.
    if (PDAnnotIsGroupMember(leader)) detach(leader);
    for (PDAnnot member : members) {
      if (!KelObjEqual(member, leader)) attach(member, leader);
    }
  }

  std::shared_ptr<CPDPageAnnotInfo> info_;
};

}  // namespace

BXBool PDPageAnnotInfoIsGroupMember(PDPage, PDAnnot annot) {
  return edge([&] { return BXBool{PDAnnotIsGroupMember(annot)}; });
}

BXBool PDPageAnnotInfoHasGroupMembers(PDPage page, PDAnnot annot) {
  return edge([&] { return BXBool{Groups(page).hasMembers(annot)}; });
}

BXBool PDPageAnnotInfoIsInGroup(PDPage page, PDAnnot annot) {
  return PDPageAnnotInfoIsGroupMember(page, annot) || PDPageAnnotInfoHasGroupMembers(page, annot);
}

PDAnnot PDPageAnnotInfoGetGroupLeader(PDPage page, PDAnnot annot) {
  return edge([&] { return Groups(page).leaderOf(annot); });
}

PDAnnot PDPageAnnotInfoGetNextGroupMember(PDPage page, PDAnnot annot) {
  return edge([&] { return Groups(page).memberAfter(annot); });
}

int32_t PDPageAnnotInfoGetGroupSize(PDPage page, PDAnnot annot) {
  return edge([&] {
    Groups groups(page);
    const PDAnnot leader = groups.leaderOf(annot);
    // The leader counts too: a leader with two members gives 3, and an annotation in no group
    // gives 0.
    return PDAnnotIsValid(leader) ? 1 + static_cast<int32_t>(groups.membersOf(leader).size()) : 0;
  });
}

BXBool PDPageAnnotInfoAddToGroup(PDPage page, PDAnnot annot, PDAnnot newMember) {
  return edge([&] { return BXBool{Groups(page).add(annot, newMember)}; });
}

void PDPageAnnotInfoRemoveFromGroup(PDPage page, PDAnnot annot) {
  edge([&] { Groups(page).remove(annot); });
}

void PDPageAnnotInfoSetGroupLeader(PDPage page, PDAnnot annot, PDAnnot newLeader) {
  edge([&] { Groups(page).setLeader(annot, newLeader); });
}

BXBool PDPageAnnotInfoGetCommonGroupLeader(PDPage page, PDAnnot* leader, const PDAnnot* annots,
                                           int32_t count) {
  return edge([&]() -> BXBool {
    if (count < 1) return false;
    require(annots);
    Groups groups(page);
    // A leader is its own leader here unless it is a member of another group, so a selection may
    // include it along with its members.
    const PDAnnot first = groups.leaderOf(annots[0]);
    auto isLedByFirst = [&](PDAnnot annot) { return KelObjEqual(groups.leaderOf(annot), first); };
    // The first test is needed because ungrouped annotations all have a null leader and would
    // otherwise seem to share one.
    if (!PDAnnotIsValid(first) || !std::all_of(annots + 1, annots + count, isLedByFirst)) return false;
    // The output is written only on success and keeps its old value when the result is false.
    if (leader) *leader = first;
    return true;
  });
}

}  // namespace tovk
