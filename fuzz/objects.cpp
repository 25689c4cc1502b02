/* What is done with the objects of a file: given a key, dumped, copied, compared with older revisions, merged
 * with an update file (behind a zero byte in the data), and cut back. */
#include <cstring>

#include "objects/lifetime.h"
#include "objects/walks/copy.h"
#include "objects/walks/walker.h"
#include "objects/xref/revisions.h"
#include "open_file.h"
#include "support/streams/kinds.h"

using namespace tovk;

static void useObjects(KelDoc doc, const uint8_t* update, size_t updateSize) {
  KelDocSetNewCryptKey(doc, 2, "0123456789abcdef", 16);
  KelObjWalker walker = KelObjWalkerNew();
  IOStm dump = BXCountStmNew();
  KelObjWalkerSetStream(walker, dump.get());
  ignoreErrors([&] { XMLDumpDocument(walker, doc); });
  KelObjWalkerDestroy(walker);

  KelDoc copy = KelDocCreate(0);
  ignoreErrors([&] { KelObjCopy(KelDocGetRoot(doc), copy, true); });
  KelDocClose(copy);

  KelRevisionChanges changes = {};
  changes.revisionEnd = 500;
  ignoreErrors([&] { KelDocGetRevisionChanges(doc, &changes); });
  for (void* items : {changes.added, changes.changed, changes.removed}) BXfree(items);

  IOStm merged = BXMemReadStmNew(update, updateSize);
  ignoreErrors([&] { KelDocReadUpdateFile(doc, merged.get()); });
  ignoreErrors([&] { KelDocDropRevisions(doc, doc->file, 1); });
  ignoreErrors([&] { KelObjDestroyDeep(KelDocGetRoot(doc)); });
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const void* zero = size ? std::memchr(data, 0, size) : nullptr;
  size_t first = zero ? static_cast<size_t>(static_cast<const uint8_t*>(zero) - data) : size;
  readDocument(data, first, [&](KelDoc doc) {
    KelDocOpen(doc, nullptr, true, 0);
    useObjects(doc, data + first + (zero != nullptr), size - first - (zero != nullptr));
  });
  return 0;
}
