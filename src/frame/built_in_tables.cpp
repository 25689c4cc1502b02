#include "frame/built_in_tables.h"

#include "support/errors.h"
#include "support/streams/stream.h"
#include "support/thread_block.h"

namespace tovk {
namespace {

void build(BXHFTServer server, const ServedTable& table, bool second) {
  HFT made = HFTNewWithSelectors(server, table.selectors, table.version);
  forEachSelector(table, [&](const TableSelector& selector) {
    HFTReplaceEntryRaw(made, selector.number, second ? selector.secondProcedure : selector.procedure,
                       selector.replaceable ? kHFTEntryReplaceable : 0);
  });
}

/* Returns the server's first table (for plug-ins) or, with `second`, its table without permission checks;
 * null for an unsupported version. The first request builds all of the server's tables. */
HFT provide(BXHFTServer server, uint32_t version, const ServedTable& table, bool second) {
  if (version < table.firstVersion || version > table.lastVersion) return nullptr;
  if (server->tables.empty()) {
    const auto undo = onFailure([&] { server->tables.clear(); });
    for (int i = 0; i < table.tables; ++i) build(server, table, i == 1);
  }
  return server->tables[second]->slots.data();
}

HFT provideFirst(BXHFTServer server, uint32_t version, void* table) {
  return provide(server, version, *static_cast<const ServedTable*>(table), false);
}

HFT provideSecond(BXHFTServer server, uint32_t version, void* table) {
  return provide(server, version, *static_cast<const ServedTable*>(table), true);
}

void destroy(BXHFTServer server, void*) {
  while (!server->tables.empty()) HFTDestroy(server->tables.back()->slots.data());
}

}  // namespace

void serveTables(TableTime time) {
  for (const ServedTable& table : servedTables())
    if (table.time == time)
      BXHFTServerNewEx(table.server, provideFirst, destroy, table.tables == 2 ? provideSecond : nullptr,
                       nullptr, const_cast<ServedTable*>(&table));
}

void withdrawTables(TableTime time) {
  for (const ServedTable& table : servedTables())
    if (table.time == time) BXHFTServerDestroy(HFTServerOf(&table));
}

HFT builtTable(std::string_view name) {
  for (const ServedTable& table : servedTables()) {
    if (table.server != name) continue;
    const BXHFTServer server = HFTServerOf(&table);
    return server && !server->tables.empty() ? server->tables[0]->slots.data() : nullptr;
  }
  return nullptr;
}

}  // namespace tovk

using namespace tovk;

/* Functions that exist only as table entries. */

extern "C" void HFTDoNothing() {}
extern "C" BXBool HFTAnswerTrue() { return true; }
extern "C" int32_t HFTAnswerNone() { return -1; }

extern "C" int32_t CoreToolDecrementUnlessZero(const void*, int32_t number) {
  return number > 0 ? number - 1 : 0;
}

/* ---- Stream functions for plug-ins. They return -1 instead of raising. ---- */

extern "C" int64_t CoreToolStmTell(BXStm stream) {
  return stream ? static_cast<int64_t>(stream->Tell()) : -1;
}

/* Seeks by `distance` bytes from the start (`origin` 0), the current position (1) or the end (2). */
extern "C" int32_t CoreToolStmSeek(BXStm stream, int64_t distance, int32_t origin) {
  if (!stream || origin < 0 || origin > 2) return -1;
  return attempt([&] { stream->Seek(distance, static_cast<SeekFrom>(origin + 1)); }) ? -1 : 0;
}

/* Puts back the byte that was read last. Returns `byte`, or -1 if `byte` is not the one that was read
 * last. */
extern "C" int32_t CoreToolStmUnget(int32_t byte, BXStm stream) {
  if (!stream || byte < 0 || attempt([&] { stream->Unget(); })) return -1;
  if (stream->GetByte() != (byte & 0xFF)) return -1;
  stream->Unget();
  return byte & 0xFF;
}

int32_t BXCodeClass(int32_t code) { return code == 6 ? 1 : code >= 2 && code <= 14 ? -1 : 0; }
