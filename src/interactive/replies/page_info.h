/* An index of one page's annotations: which replies to which, in what order, and which has which name
 * (NM).
 *
 * The index enforces three rules on the page. A chain of IRT entries stays on the page and never loops. No
 * two annotations have the same name. An annotation that is added under a name in use replaces the
 * annotation that had the name, and takes over the replies to it. Pop-ups that have a parent are not
 * recorded.
 *
 * Changing IRT and removing annotations send notifications, whose listeners call back into this class
 * (page_info_cache.h). So InsertAnnot may be called twice for one change, and no reference to a Record is
 * kept across a notification. */
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "support/memory.h"
#include "tovk/pd/types.h"

namespace tovk {

/* The IRT entry, of whatever type; the null object when `annot` is not a dictionary. */
KelObj PDAnnotGetIRT(PDAnnot annot);
/* The bytes of NM; empty when it is missing or not a string, which both mean "no name". */
std::string_view PDAnnotGetNMString(PDAnnot annot);
/* Sets NM and sends the change notifications. An empty name removes NM. */
void PDAnnotSetNM(PDAnnot annot, std::string_view name);
/* A UUID, as text. */
String newAnnotName();

class CPDPageAnnotInfo {
 public:
  /* Builds the index. Annotations with duplicate names are renamed and invalid IRT entries are removed,
   * without notifications and without marking the document as modified. */
  explicit CPDPageAnnotInfo(KelObj page);

  bool ContainsAnnot(PDAnnot annot) const;
  /* Both return the null object when there is none. */
  PDAnnot GetParent(PDAnnot annot) const;
  PDAnnot GetAnnotByName(std::string_view name) const;
  /* Oldest first; none for an annotation that is not recorded. Valid until the next change. */
  std::span<const PDAnnot> replies(PDAnnot annot);
  /* -1 for an annotation that is not recorded. */
  int32_t GetNumReplies(PDAnnot annot) const;
  /* The null object for an index out of range. */
  PDAnnot GetReply(PDAnnot annot, int32_t index);
  /* Returns the index of `annot` among its parent's replies; -1 when it is not a reply. */
  int32_t GetReplyIndex(PDAnnot annot);
  /* Whether `annot` is `ancestor` or one of the replies below it. */
  bool isInThreadOf(PDAnnot annot, PDAnnot ancestor) const;

  /* Whether `annot` and `parent` are both on the page, and making `annot` a reply to `parent` would close
   * no loop. */
  bool canReplyTo(PDAnnot annot, PDAnnot parent) const;
  /* Does nothing unless `canReplyTo`. A `parent` that is not a valid annotation removes IRT. */
  void SetParent(PDAnnot annot, PDAnnot parent);
  /* Makes `annot` a reply to the annotation named `name`. If there is none yet, the link is made as soon
   * as an annotation gets that name. */
  void SetParentByName(PDAnnot annot, std::string_view name);

  /* Records an annotation that was added, or whose IRT, NM or CreationDate changed. */
  void InsertAnnot(PDAnnot annot);
  /* Forgets an annotation that is about to leave the page. Its replies are linked to the next annotation
   * that gets its name. */
  void RemoveAnnot(PDAnnot annot);

 private:
  struct Record {
    PDAnnot annot = {};
    PDAnnot parent = {};
    std::optional<int64_t> created; /* CreationDate, in seconds since 1970 */
    String name;
    String awaitedName;
    Vector<PDAnnot> replies;
    bool repliesSorted = true;
  };

  Record* find(PDAnnot annot);
  const Record* find(PDAnnot annot) const;
  bool AnnotReplyLess(PDAnnot a, PDAnnot b) const;

  Record& record(PDAnnot annot);
  void link(Record& reply, PDAnnot parent);
  void unfile(Record& record);
  void waitFor(PDAnnot annot, const String& name);
  void removeFormerOwnerOfName(PDAnnot newcomer, std::string_view name);
  void linkChains(std::span<const PDAnnot> annots);

  KelObj page_;
  HashMap<uint64_t, Record> records_; /* by KelObjIdentity */
  Map<String, PDAnnot, std::less<>> names_;
  Map<String, Vector<PDAnnot>> waiting_;
};

}  // namespace tovk
