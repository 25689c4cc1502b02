/*
 * Mirrors the IRT and NM entries of one page's annotations in records that link replies to
 * parents, and in a map from names to annotations. The constructor records the annotations, makes
 * names unique, then links the chains. Later changes pass through InsertAnnot, which unfiles an
 * annotation and files it again, or RemoveAnnot, which leaves its replies waiting for its name.
 * SetParent changes the document first and lets the notification update the index.
 */
#include "interactive/replies/page_info.h"

#include <algorithm>

#include "document/date_record.h"
#include "document/pages/page.h"
#include "document/pages/page_matrices.h"
#include "interactive/annotations/annotation.h"

namespace tovk {
namespace {

// Gives no value if the date is missing or unreadable. An empty optional compares less than any
// time, which AnnotReplyLess relies on.
std::optional<int64_t> creationTime(PDAnnot annot) {
  BXTimeRec date;
  if (!isString(KelDictGet(annot, atoms::CreationDate)) || !PDAnnotGetCreationDate(annot, &date))
    return std::nullopt;
  return PDDateRec(date).GetTime();
}

bool isSame(KelObj a, KelObj b) { return KelObjIdentity(a) == KelObjIdentity(b); }

void eraseObject(Vector<PDAnnot>& annots, PDAnnot annot) {
  // Searches from the back, where link() appends. base() points one element further on: for the
  // last of three elements it is end(), and std::prev gives index 2.
  const auto found =
      std::find_if(annots.rbegin(), annots.rend(), [&](PDAnnot other) { return isSame(other, annot); });
  if (found != annots.rend()) annots.erase(std::prev(found.base()));
}

void changeParent(PDAnnot annot, PDAnnot parent) {
  changeAnnot(annot, atoms::IRT, [&] { KelDictPut(annot, atoms::IRT, parent); });
}

}  // namespace

KelObj PDAnnotGetIRT(PDAnnot annot) { return entryOf(annot, atoms::IRT); }

std::string_view PDAnnotGetNMString(PDAnnot annot) { return stringBytes(entryOf(annot, atoms::NM)); }

void PDAnnotSetNM(PDAnnot annot, std::string_view name) {
  changeAnnot(checkedAnnot(annot), atoms::NM, [&] {
    if (name.empty()) return KelDictRemove(annot, atoms::NM);
    putString(annot, atoms::NM, name);
  });
}

String newAnnotName() {
  BXUUID uuid;
  require(BXUUIDGenUnique(&uuid), err::internal);
  // The literal only supplies the size: 36 characters and the terminating zero.
  char text[sizeof "12345678-1234-1234-1234-123456789012"];
  BXUUIDToCString(text, &uuid);
  return text;
}

CPDPageAnnotInfo::CPDPageAnnotInfo(KelObj page) : page_(page) {
  Vector<PDAnnot> annots;
  for (PDAnnot annot : elementsOf(KelDictGet(page, atoms::Annots))) {
    if (!isDict(annot) || PDAnnotIsPopupWithParent(annot) || ContainsAnnot(annot)) continue;
    record(annot);
    annots.push_back(annot);
  }
  // Makes the renaming independent of the order in Annots. If objects 12 and 30 share a name, 12
  // keeps it and 30 gets a new one.
  std::sort(annots.begin(), annots.end(), [](PDAnnot a, PDAnnot b) { return a.value < b.value; });

  // Must live until linkChains has returned, because that also writes to the document.
  const PDEKelDocDirtyGuard unmodified(KelObjGetDoc(page));
  for (PDAnnot annot : annots) {
    String& name = find(annot)->name;
    if (name.empty()) continue;
    if (names_.contains(name)) {
      name = newAnnotName();
      putString(annot, atoms::NM, name);
    }
    names_.emplace(name, annot);
  }
  linkChains(annots);
}

/* Links every reply to its parent, and removes IRT entries that point off the page or close a loop. Takes
 * linear time: each IRT chain is followed only up to an annotation that was met before. If that annotation
 * was met in the current chain, the chain is a loop. */
void CPDPageAnnotInfo::linkChains(std::span<const PDAnnot> annots) {
  HashMap<uint64_t, size_t> metInWalk;
  for (size_t walk = 0; walk < annots.size(); ++walk) {
    for (PDAnnot annot = annots[walk]; metInWalk.emplace(KelObjIdentity(annot), walk).second;) {
      const PDAnnot parent = PDAnnotGetIRT(annot);
      if (isNull(parent)) break;
      const auto met = metInWalk.find(KelObjIdentity(parent));
      // If A and B have each other as IRT, the walk from A links A to B, then meets A again and
      // removes B's IRT, so B becomes the root. An annotation that has itself as IRT is caught the
      // same way.
      if (!ContainsAnnot(parent) || (met != metInWalk.end() && met->second == walk)) {
        KelDictRemove(annot, atoms::IRT);
        break;
      }
      link(*find(annot), parent);
      annot = parent;
    }
  }
}

const CPDPageAnnotInfo::Record* CPDPageAnnotInfo::find(PDAnnot annot) const {
  if (!KelObjHasEntry(annot)) return nullptr;
  const auto found = records_.find(KelObjIdentity(annot));
  return found == records_.end() ? nullptr : &found->second;
}

CPDPageAnnotInfo::Record* CPDPageAnnotInfo::find(PDAnnot annot) {
  return const_cast<Record*>(std::as_const(*this).find(annot));
}

bool CPDPageAnnotInfo::ContainsAnnot(PDAnnot annot) const { return find(annot) != nullptr; }

PDAnnot CPDPageAnnotInfo::GetParent(PDAnnot annot) const {
  const Record* found = find(annot);
  return found ? found->parent : kelNullObj;
}

PDAnnot CPDPageAnnotInfo::GetAnnotByName(std::string_view name) const {
  const auto found = names_.find(name);
  return found == names_.end() ? kelNullObj : found->second;
}

/* Replies without a date come first. Names, then object numbers, decide between equal dates. */
bool CPDPageAnnotInfo::AnnotReplyLess(PDAnnot a, PDAnnot b) const {
  const Record& first = *find(a);
  const Record& second = *find(b);
  if (first.created != second.created) return first.created < second.created;
  if (first.name != second.name) return first.name < second.name;
  return a.value < b.value;
}

std::span<const PDAnnot> CPDPageAnnotInfo::replies(PDAnnot annot) {
  Record* found = find(annot);
  if (!found) return {};
  // Sorting waits until the order is needed, so a run of link() calls costs one sort. After a
  // change of date or name, InsertAnnot links the reply again, which resets the flag.
  if (!std::exchange(found->repliesSorted, true))
    std::sort(found->replies.begin(), found->replies.end(),
              [&](PDAnnot a, PDAnnot b) { return AnnotReplyLess(a, b); });
  return found->replies;
}

int32_t CPDPageAnnotInfo::GetNumReplies(PDAnnot annot) const {
  const Record* found = find(annot);
  return found ? static_cast<int32_t>(found->replies.size()) : -1;
}

PDAnnot CPDPageAnnotInfo::GetReply(PDAnnot annot, int32_t index) {
  const auto all = replies(annot);
  return index >= 0 && index < std::ssize(all) ? all[static_cast<size_t>(index)] : kelNullObj;
}

int32_t CPDPageAnnotInfo::GetReplyIndex(PDAnnot annot) {
  const auto siblings = replies(GetParent(annot));
  // Also returns here for an unrecorded annotation, which has no parent; AnnotReplyLess needs
  // recorded ones.
  if (siblings.empty()) return -1;
  const auto place = std::lower_bound(siblings.begin(), siblings.end(), annot,
                                      [&](PDAnnot a, PDAnnot b) { return AnnotReplyLess(a, b); });
  return static_cast<int32_t>(place - siblings.begin());
}

bool CPDPageAnnotInfo::isInThreadOf(PDAnnot annot, PDAnnot ancestor) const {
  const Record* wanted = find(ancestor);
  if (!wanted) return false;
  /* If `ancestor` has no replies, `annot` is in its thread only by being `ancestor`. This shortcut avoids
   * walking up the parents each time a reply is added to a long thread. */
  if (wanted->replies.empty()) return find(annot) == wanted;
  // Ends at a root, because the links never form a loop.
  const Record* current = find(annot);
  while (current && current != wanted) current = find(current->parent);
  return current != nullptr;
}

bool CPDPageAnnotInfo::canReplyTo(PDAnnot annot, PDAnnot parent) const {
  // If B replies to A, then A cannot become a reply to B, because B is in the thread of A. For the
  // same reason nothing can reply to itself.
  return ContainsAnnot(annot) && parent.indirect && ContainsAnnot(parent) && !isInThreadOf(parent, annot);
}

void CPDPageAnnotInfo::SetParent(PDAnnot annot, PDAnnot parent) {
  parent = PDAnnotGetKelObj(parent);
  if (isNull(parent) ? !ContainsAnnot(annot) : !canReplyTo(annot, parent)) return;
  changeParent(annot, parent);
  /* The notification sent by changeParent normally updates this index. But if several pages list the
   * annotation, the notification reaches the index of only one page, so this index may still need the
   * update. */
  if (ContainsAnnot(annot) && !isSame(GetParent(annot), parent)) InsertAnnot(annot);
}

void CPDPageAnnotInfo::SetParentByName(PDAnnot annot, std::string_view name) {
  // names_ has no empty key, so an empty name yields the null object and SetParent removes IRT.
  if (name.empty() || names_.contains(name))
    SetParent(annot, GetAnnotByName(name));
  else
    waitFor(annot, String(name));
}

void CPDPageAnnotInfo::waitFor(PDAnnot annot, const String& name) {
  Record* found = find(annot);
  if (!found) return;
  waiting_[name].push_back(annot);
  // Only the latest name counts. An annotation that waited for x and now waits for y stays listed
  // under x, but InsertAnnot skips it there.
  found->awaitedName = name;
}

CPDPageAnnotInfo::Record& CPDPageAnnotInfo::record(PDAnnot annot) {
  const std::optional<int64_t> created = creationTime(annot);
  String name(PDAnnotGetNMString(annot));
  Record& entry = records_[KelObjIdentity(annot)];
  // Must come before the new values are stored, since unfile looks up names_ by the old name.
  // Filing the entry again is left to the caller.
  unfile(entry);
  entry.annot = annot;
  entry.created = created;
  entry.name = std::move(name);
  return entry;
}

void CPDPageAnnotInfo::link(Record& reply, PDAnnot parent) {
  Record& owner = *find(parent);
  owner.replies.push_back(reply.annot);
  owner.repliesSorted = false;
  reply.parent = owner.annot;
}

/* Removes `entry` from its parent's replies and from `names_`. The replies to `entry` stay linked.
 * `waiting_` is not cleaned: an annotation listed there is ignored once its `awaitedName` is cleared. */
void CPDPageAnnotInfo::unfile(Record& entry) {
  if (Record* parent = find(std::exchange(entry.parent, kelNullObj)))
    eraseObject(parent->replies, entry.annot);
  // The name may have passed to a newcomer while this former owner could not be removed. Without
  // the test, the newcomer would lose its entry.
  if (!entry.name.empty() && isSame(GetAnnotByName(entry.name), entry.annot)) names_.erase(entry.name);
  entry.awaitedName.clear();
}

void CPDPageAnnotInfo::removeFormerOwnerOfName(PDAnnot newcomer, std::string_view name) {
  const PDAnnot former = GetAnnotByName(name);
  if (isNull(former)) return;
  const AcquiredPDPage page(PDPageAcquireFromKelObj(page_));
  if (!page) return;
  const PDAnnot popup = dictOf(former, atoms::Popup);
  for (PDAnnot annot : {former, popup}) {
    if (isNull(annot) || KelObjEqual(annot, newcomer) ||
        KelObjEqual(annot, KelDictGet(newcomer, atoms::Popup)))
      continue;
    // Each removal has its own guard, so that one failure does not prevent the other. The index is
    // looked up each time because a removal can shift it.
    ignoreErrors([&] {
      if (const int32_t index = PDPageGetAnnotIndex(page, annot); index >= 0) PDPageRemoveAnnot(page, index);
    });
  }
}

void CPDPageAnnotInfo::InsertAnnot(PDAnnot annot) {
  // A copy, because the record may be gone after the notifications that follow.
  const String name = record(annot).name;
  removeFormerOwnerOfName(annot, name);
  if (!ContainsAnnot(annot)) return; /* a listener removed it meanwhile */

  // Records again, because listeners may have changed or linked the annotation meanwhile. Unfiling
  // it first prevents a second entry among its parent's replies.
  Record& entry = record(annot);
  if (!entry.name.empty()) names_[entry.name] = annot;
  const PDAnnot parent = PDAnnotGetIRT(annot);
  // A valid IRT is already in the document, so only the index needs the link. Removing an invalid
  // one notifies listeners, so `entry` must not be used afterwards.
  if (canReplyTo(annot, parent))
    link(entry, parent);
  else if (!isNull(parent))
    changeParent(annot, kelNullObj);

  // Taken out of the map first, because SetParent can lead to nested calls that change waiting_.
  const auto waiting = waiting_.extract(name);
  if (!waiting) return;
  for (PDAnnot reply : waiting.mapped()) {
    const Record* found = find(reply);
    if (found && found->awaitedName == name) SetParent(reply, annot);
  }
}

void CPDPageAnnotInfo::RemoveAnnot(PDAnnot annot) {
  if (!ContainsAnnot(annot)) return;
  // Name and replies are saved before the record is erased. The replies lose their parent in the
  // index before the first notification goes out.
  const String name = find(annot)->name;
  const Vector<PDAnnot> orphans = std::exchange(find(annot)->replies, {});
  for (PDAnnot reply : orphans) find(reply)->parent = kelNullObj;
  unfile(*find(annot));
  records_.erase(KelObjIdentity(annot));
  for (PDAnnot reply : orphans) {
    if (!isDict(reply)) continue; /* the reply was destroyed while still on the page */
    SetParent(reply, kelNullObj);
    // Must follow SetParent, whose notification leads to unfile and so clears awaitedName. If B
    // replied to an annotation named n, the next one inserted as n becomes B's parent.
    if (!name.empty()) waitFor(reply, name);
  }
}

}  // namespace tovk
