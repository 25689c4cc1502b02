#include "frame/function_tables.h"

#include <algorithm>
#include <utility>

#include "support/atoms.h"
#include "support/checked.h"
#include "support/errors.h"
#include "support/extensions/extension_unload.h"
#include "support/thread_block.h"

namespace tovk {

struct HftState : BXAlloc {
  /* All servers in order of creation, including destroyed ones. */
  Vector<std::unique_ptr<BXHFTServerRec>> servers;
  Vector<HFTTable> retired; /* destroyed tables, which plug-ins may still call through */
};

namespace {

HFTTableRecord* recordOf(HFT table) { return table ? reinterpret_cast<HFTTableRecord*>(table[0]) : nullptr; }

/* The entry of a selector, or null when there is none. */
HFTEntryRecord* selectorEntry(HFT table, int32_t selector) {
  HFTTableRecord* record = recordOf(table);
  if (!record || !record->valid || selector < 1 || selector > static_cast<int32_t>(record->entries.size()))
    return nullptr;
  return &record->entries[static_cast<size_t>(selector) - 1];
}

/* Invalidates the table: points every selector at HFTEntryStub, which raises, and forgets the procedures
 * that were replaced. */
void HFTResetEntries(HFTTableRecord& table) {
  std::fill(table.slots.begin() + 1, table.slots.end(), HFTEntryStub);
  table.entries.clear();
  table.valid = false;
}

void install(HFT table, int32_t selector, BXProcedure procedure, BXExtension client, uint32_t flags) {
  HFTEntryRecord* entry = selectorEntry(table, selector);
  if (!entry) return;
  entry->earlier.push_back({table[selector], entry->client, entry->flags});
  entry->client = client;
  entry->flags = flags;
  table[selector] = procedure;
}

void uninstall(HFT table, int32_t selector, BXProcedure procedure) {
  HFTEntryRecord* entry = selectorEntry(table, selector);
  if (!entry || entry->earlier.empty()) return;
  if (table[selector] == procedure) {
    const HFTEarlierEntry& before = entry->earlier.back();
    table[selector] = before.procedure;
    entry->client = before.client;
    entry->flags = before.flags;
    entry->earlier.pop_back();
    return;
  }
  const auto found = std::ranges::find(entry->earlier.rbegin(), entry->earlier.rend(), procedure,
                                       &HFTEarlierEntry::procedure);
  if (found != entry->earlier.rend()) entry->earlier.erase(std::next(found).base());
}

/* Calls `change` for each table of the server that owns `table`. A server has a table for plug-ins, and
 * may have a second one without permission checks. A table that does not exist yet is built first. */
template <class Change>
void inBothTables(HFT table, Change change) {
  const HFTTableRecord& record = *recordOf(table);
  const auto version = static_cast<uint32_t>(record.version);
  HFT second = BXHFTServerProvideSecond(record.server, version);
  if (second) change(second);
  if (table != second) {
    change(table);
  } else if (HFT first = BXHFTServerProvide(record.server, version)) {
    change(first);
  }
}

/* Undoes every replacement that `client` made in the table. */
void HFTRemoveClientEntries(HFTTableRecord& table, BXExtension client) {
  for (size_t i = 0; i < table.entries.size(); ++i) {
    HFTEntryRecord& entry = table.entries[i];
    std::erase_if(entry.earlier, [&](const HFTEarlierEntry& earlier) { return earlier.client == client; });
    if (entry.client == client)
      uninstall(table.slots.data(), static_cast<int32_t>(i) + 1, table.slots[i + 1]);
  }
}

void BXRemoveClientReplacements(BXExtension client) {
  for (const auto& server : block().hft->servers)
    for (const HFTTable& table : server->tables) HFTRemoveClientEntries(*table, client);
}

void BXHFTServerResetTables(BXHFTServer server) {
  for (const HFTTable& table : server->tables) HFTResetEntries(*table);
}

/* Takes the table from its server. Its memory stays allocated until the library stops on this thread. */
void HFTRetire(HFTTableRecord& table) {
  auto& tables = table.server->tables;
  const auto own = std::ranges::find(tables, &table, &HFTTable::get);
  block().hft->retired.push_back(std::move(*own));
  tables.erase(own);
}

/* Unregisters the server and forgets its callbacks, without calling them. */
void BXHFTServerDisable(BXHFTServer server) {
  server->registered = false;
  server->provide = server->provideSecond = nullptr;
  server->destroy = server->destroySecond = nullptr;
  server->clientData = nullptr;
}

/* Calls `provide` to get one of the server's tables. Servers and replacements made during the call belong
 * to the server's owner, not to the plug-in that asked. */
HFT ask(BXHFTServerRec& server, BXHFTProvideProc provide, uint32_t version) {
  if (!provide) return nullptr;
  const PlugInScope scope(server.owner);
  return provide(&server, version, server.clientData);
}

BXHFTServer findServer(BXAtom name) {
  for (const auto& server : block().hft->servers)
    if (server->registered && server->name == name) return server.get();
  return nullptr;
}

}  // namespace

void HFTInit() { block().hft = new HftState; }

void BXHFTServersTerm() {
  HftState* state = block().hft;
  if (!state) return;
  for (size_t i = 0; i < state->servers.size(); ++i)
    ignoreErrors([&] { BXHFTServerDestroy(state->servers[i].get()); });
  delete state;
  block().hft = nullptr;
}

void HFTEntryStub() { BXRaise(err::selectorNotImplemented); }

HFT HFTNewWithSelectors(BXHFTServer server, int32_t selectorCount, int32_t version) {
  const HFTDescriptor descriptor = {sizeof descriptor, selectorCount, version};
  return HFTNew(server, &descriptor);
}

void HFTReplaceEntryRaw(HFT table, int32_t selector, BXProcedure procedure, uint32_t flags) {
  install(table, selector, procedure, nullptr, flags);
}

bool HFTIsEntryPresent(HFT table, int32_t selector) {
  return selectorEntry(table, selector) && table[selector] != nullptr;
}

bool HFTEntryIsReplaceable(HFT table, int32_t selector) {
  const HFTEntryRecord* entry = selectorEntry(table, selector);
  return entry && entry->flags & kHFTEntryReplaceable;
}

/* `earlier` lists the procedures that a selector had before its present one. Building the table already
 * puts HFTEntryStub there, so a client has replaced the procedure only if the list has two or more. */
bool HFTEntryIsReplacedByClient(HFT table, int32_t selector) {
  const HFTEntryRecord* entry = selectorEntry(table, selector);
  return entry && entry->earlier.size() >= 2;
}

BXHFTServer BXHFTServerNewEx(const char* name, BXHFTProvideProc provide, BXHFTDestroyProc destroy,
                             BXHFTProvideProc provideSecond, BXHFTDestroyProc destroySecond,
                             void* clientData) {
  HftState& state = *block().hft;
  std::unique_ptr<BXHFTServerRec> server(new BXHFTServerRec{
      .name = BXAtomFromString(name),
      .provide = provide,
      .destroy = destroy,
      .provideSecond = provideSecond,
      .destroySecond = destroySecond,
      .clientData = clientData,
      .owner = currentPlugIn(),
      .registered = true,
  });
  state.servers.push_back(std::move(server));
  return state.servers.back().get();
}

HFT BXHFTServerProvide(BXHFTServer server, uint32_t version) {
  return server ? ask(*server, server->provide, version) : nullptr;
}

HFT BXHFTServerProvideSecond(BXHFTServer server, uint32_t version) {
  return server ? ask(*server, server->provideSecond, version) : nullptr;
}

HFT BXGetSecondHFTByNameAndVersion(BXAtom name, uint32_t version) {
  return edge([&] { return BXHFTServerProvideSecond(findServer(name), version); });
}

BXHFTServer HFTServerOf(const void* clientData) {
  for (const auto& server : block().hft->servers)
    if (server->registered && server->clientData == clientData) return server.get();
  return nullptr;
}

void HFTClientUnload(BXExtension client) {
  for (const auto& server : block().hft->servers) {
    if (server->owner != client) continue;
    BXHFTServerResetTables(server.get());
    BXHFTServerDisable(server.get());
  }
  BXRemoveClientReplacements(client);
}

}  // namespace tovk

using namespace tovk;

BXHFTServer BXHFTServerNew(const char* name, BXHFTProvideProc provide, BXHFTDestroyProc destroy,
                           void* clientData) {
  return edge([&] { return BXHFTServerNewEx(name, provide, destroy, nullptr, nullptr, clientData); });
}

void BXHFTServerDestroy(BXHFTServer server) {
  if (!server) return;
  const BXHFTDestroyProc destroyers[] = {server->destroy, server->destroySecond};
  void* clientData = server->clientData;
  BXHFTServerDisable(server);
  edge([&] {
    for (BXHFTDestroyProc destroy : destroyers)
      if (destroy) destroy(server, clientData);
  });
}

HFT BXGetHFTByNameAndVersion(BXAtom name, uint32_t version) {
  return edge([&] { return BXHFTServerProvide(findServer(name), version); });
}

HFT HFTNew(BXHFTServer server, const HFTDescriptor* descriptor) {
  return edge([&] {
    require(server && descriptor && TOVK_HAS_FIELD(descriptor, version) && descriptor->selectorCount >= 0);
    const auto count = static_cast<size_t>(descriptor->selectorCount);
    HFTTable table(new HFTTableRecord{{}, server, descriptor->version, true, {}, {}});
    table->entries.resize(count, {nullptr, kHFTEntryReplaceable, {}});
    table->slots.resize(count + 1, HFTEntryStub);
    table->slots[0] = reinterpret_cast<BXProcedure>(table.get());
    server->tables.push_back(std::move(table));
    return server->tables.back()->slots.data();
  });
}

HFT HFTNewSimple(BXHFTServer server, int32_t selectorCount) {
  constexpr int32_t noVersion = -1;
  return HFTNewWithSelectors(server, selectorCount, noVersion);
}

void HFTDestroy(HFT table) {
  if (!HFTIsValid(table)) return;
  edge([&] {
    HFTRetire(*recordOf(table));
    HFTResetEntries(*recordOf(table));
  });
}

BXBool HFTIsValid(HFT table) { return table && recordOf(table)->valid; }

int32_t HFTGetVersion(HFT table) { return HFTIsValid(table) ? recordOf(table)->version : -1; }

void HFTReplaceEntry(HFT table, int32_t selector, BXProcedure procedure, uint32_t flags) {
  HFTReplaceEntryEx(table, selector, procedure, nullptr, flags);
}

/* With a null `client`, a replacement made during a plug-in's start-up belongs to that plug-in, and is
 * undone when the plug-in is unloaded. */
void HFTReplaceEntryEx(HFT table, int32_t selector, BXProcedure procedure, BXExtension client,
                       uint32_t flags) {
  if (!table) return;
  edge([&] {
    require(HFTEntryIsReplaceable(table, selector), err::selectorNotReplaceable);
    if (!client) client = currentPlugIn();
    inBothTables(table, [&](HFT each) { install(each, selector, procedure, client, flags); });
  });
}

void HFTUnreplaceEntry(HFT table, int32_t selector, BXProcedure procedure) {
  if (!HFTIsValid(table)) return;
  edge([&] { inBothTables(table, [&](HFT each) { uninstall(each, selector, procedure); }); });
}

BXProcedure HFTGetReplacedEntry(HFT table, int32_t selector, BXProcedure procedure) {
  const HFTEntryRecord* entry = selectorEntry(table, selector);
  if (!entry) return nullptr;
  BXProcedure present = table[selector];
  for (auto earlier = entry->earlier.rbegin(); earlier != entry->earlier.rend(); ++earlier) {
    if (present == procedure) return earlier->procedure;
    present = earlier->procedure;
  }
  return nullptr;
}
