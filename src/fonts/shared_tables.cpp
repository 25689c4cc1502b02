/*
 * Keeps one entry per object and kind in a map that belongs to the document. The parser runs only
 * when an entry has neither a live table nor a stored error.
 */
#include "fonts/shared_tables.h"

#include "document/document.h"
#include "objects/document.h"

namespace tovk {
namespace {

struct SharedTables : DocumentPart {
  struct Entry {
    std::weak_ptr<const void> table;
    BXErrorCode damage = 0;
    uint64_t changeCount = 0; /* the document's changeCount when the table was read */
  };
  Map<std::pair<uint64_t, BXAtom>, Entry> entries;
};

}  // namespace

SharedTable readSharedTable(KelObj source, BXAtom kind, const std::function<SharedTable()>& read) {
  const auto doc = static_cast<PDDoc>(KelDocGetPDDoc(KelObjGetDoc(source)));
  if (!doc || doc->closing) return read();

  SharedTables::Entry& entry = documentPart<SharedTables>(*doc).entries[{KelObjIdentity(source), kind}];
  // After any change to the document, both the table and the error are dropped, so once-damaged
  // data gets another try.
  if (entry.changeCount != doc->kel->changeCount) entry = {.changeCount = doc->kel->changeCount};
  SharedTable table = entry.table.lock();
  if (!table && !entry.damage) entry.damage = unlessDamaged([&] { table = read(); });
  raiseIf(entry.damage);
  entry.table = table;
  return table;
}

}  // namespace tovk
