/*
 * Writes a classic cross-reference table, without its trailer, from the entries to save and those
 * to hide. KelWriteXrefTable merges both lists by save number, splits the result into runs of
 * consecutive numbers, and has writeRecord format the records. Each list must already be sorted by
 * that number, as the merge requires.
 */
#include <algorithm>

#include "objects/open.h"
#include "support/streams/tokens.h"
#include "support/strings.h"

namespace tovk {
namespace {

struct Record {
  KelSaveID id;
  const KelIndirectEntry* entry;
  bool hidden;
};

// Hidden objects appear as free, each naming the hidden one before it: with 4 and 9 hidden, 4
// names 0 and 9 names 4.
void writeRecord(BXStmRec& output, const Record& record, uint32_t hiddenBefore) {
  char text[24];
  bool free = record.hidden || record.entry->state == kelFree;
  uint64_t first = record.hidden ? hiddenBefore : free ? record.entry->nextFree : record.entry->written;
  // The modulo keeps the first field to ten digits, since a longer one would break the fixed
  // record length.
  int length = BXsnprintf(text, sizeof text, "%010llu %05u %c\r\n",
                          static_cast<unsigned long long>(first % 10000000000),
                          record.hidden ? 0xFFFFu : record.id.generation, free ? 'f' : 'n');
  output.Write(text, static_cast<size_t>(length));
}

}  // namespace

void KelWriteXrefTable(BXStmRec& output, const Vector<KelIndirectEntry*>& entries,
                       const Vector<KelIndirectEntry*>& hidden) {
  Vector<Record> records;
  records.reserve(entries.size() + hidden.size());
  for (auto* entry : entries) records.push_back({KelObjGetSaveID(entry), entry, false});
  for (auto* entry : hidden) records.push_back({KelObjGetSaveID(entry), entry, true});
  auto byNumber = [](const Record& a, const Record& b) { return a.id.number < b.id.number; };
  std::inplace_merge(records.begin(), records.begin() + static_cast<ptrdiff_t>(entries.size()), records.end(),
                     byNumber);

  StmWriteLine(output, "xref");
  uint32_t hiddenBefore = 0;
  for (size_t start = 0; start < records.size();) {
    // Numbers 0, 1, 2 and 5 give the headers "0 3" and "5 1".
    size_t end = start + 1;
    while (end < records.size() && records[end].id.number == records[end - 1].id.number + 1) ++end;
    StmPrintf(output, "%u %u\n", records[start].id.number, static_cast<uint32_t>(end - start));
    for (; start < end; ++start) {
      writeRecord(output, records[start], hiddenBefore);
      if (records[start].hidden) hiddenBefore = records[start].id.number;
    }
  }
}

}  // namespace tovk
