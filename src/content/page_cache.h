/* The cache of parsed page contents, shared by all clients of a thread.
 *
 * A content that no client holds stays cached until it is evicted or its document is saved. A content that a
 * client holds stays tied to its page over a save. It becomes stale when its document is read again, its page
 * is deleted, or its page is changed other than through this cache. A stale content is retired: it is no
 * longer handed out or written, but lives until no client holds any content of that page.
 *
 * Client callbacks may re-enter the cache, so entries are shared pointers and lists are copied before a
 * callback runs. */
#pragma once

#include "content/elements/content.h"
#include "tovk/pde/page_content.h"

namespace tovk {

struct PageContentHolder {
  BXExtension client;
  PDPage handle;             /* lets `release` find this holder even after the page was deleted */
  const PDEContentRec* held; /* what the client was given */
};

struct PageContentEntry {
  KelObj page;
  ContentRef content;         /* null if the content is not cached */
  Vector<ContentRef> retired; /* stale contents of the page that a client may still use */
  Vector<PageContentHolder> holders;
  Vector<GStateRef> borrowed; /* replaced graphics states, whose objects the holders may still use */
  /* The filters and the flags of PDEContentToKelObj with which the content is written back. */
  Vector<BXAtom> filters;
  uint32_t flags = 0;
  uint64_t lastUse = 0;
  bool changed = false;   /* since parsing, the page was changed other than through this cache */
  bool suspended = false; /* a client has asked to ignore such changes for now */
};

struct PageContentListener {
  PDPagePDEContentProc procedure;
  BXExtension client;
  bool operator==(const PageContentListener&) const = default;
};

class PagePDEContentCache : public BXAlloc {
 public:
  using Entry = std::shared_ptr<PageContentEntry>;

  PagePDEContentCache();
  ~PagePDEContentCache();

  /* Returns the page's content, parsing it if it is not cached, and adds `client` to its holders. Raises
   * what the parser raises. */
  PDEContent acquire(PDPage page, BXExtension client);
  /* Undoes the last `acquire` of `client`, and returns how many holders remain. */
  int32_t release(PDPage page, BXExtension client);
  /* Writes the cached content into the page, and notifies the other holders. Raises badParameter if the
   * client holds a stale content instead. */
  void writeBack(PDPage page, BXExtension client);
  /* Notifies all holders of the page's content, except `client`, of a change. */
  void announceChange(PDPage page, BXExtension client);
  /* Tells everyone that the page has got other contents. Clients can then no longer write the content that
   * they hold, which would undo that. */
  void announceNewContents(PDPage page);
  /* Evicts the document's contents that no client holds. */
  void dropIdle(PDDoc doc);
  /* Returns the page's entry, or null if its content is not cached. */
  Entry find(PDPage page) const;

  Vector<PageContentListener> changeListeners;
  Vector<PageContentListener> dropListeners;
  bool writingBack = false;

 private:
  using Key = std::pair<uint32_t, uint64_t>; /* the serial number of the document, the identity of the page */

  static Key keyOf(PDDoc doc, KelObj page);
  void makeRoom();
  void drop(const Entry& entry);
  void retireChanged(const Entry& entry);
  void forgetUnused();
  void requireCurrent(PDPage page, BXExtension client) const;
  /* Returns the cached entries of the pages of `doc` with indices from `first` to `last`, inclusive, and
   * those whose index cannot be read now. The range from -1 to INT32_MAX gives all entries of `doc`, without
   * looking up any page index. */
  Vector<Entry> entriesOf(PDDoc doc, int32_t first, int32_t last) const;
  void changedFromOutside(const Entry& entry);
  void listen(void (*change)(int32_t, BXExtension, BXProcedure, void*));

  Map<Key, Entry> entries_;
  /* The number of pages to cache. It starts above one because a walk through the logical structure
   * alternates between a few pages. It grows when clients hold all cached contents. */
  size_t capacity_ = 4;
  uint64_t useCounter_ = 0;
};

/* Like PDPageAcquirePDEContent, but raises an error instead of returning null. */
PDEContent PDPageAcquirePDEContentCanRaise(PDPage page, BXExtension self);

/* Sets LastModified of a page dictionary that has PieceInfo to now. Applications that keep private data in
 * PieceInfo tell by this date that the page has changed. */
void updateLastModified(KelObj page);

}  // namespace tovk
