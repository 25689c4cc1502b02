/* Host function tables: numbered tables of procedures that plug-ins, and clients that link nothing, call
 * through.
 *
 * A table belongs to a server, which is found by name and version. Callers hold the array of procedures
 * itself: a call is one load and a jump. A replaced procedure is kept, so that the replacement can call
 * it, and is restored when the replacement is removed.
 *
 * A server may keep two tables for each version, with the same selectors: plug-ins get the first, whose
 * procedures may check permissions, and the second holds the unchecked ones. Replacements go into both.
 *
 * A destroyed table stays in memory until the library stops, with every selector raising an error, so that
 * a plug-in that kept it cannot crash. */
#pragma once

#include <memory>

#include "frame/error_codes.h"
#include "support/memory.h"

namespace tovk {

struct HFTEarlierEntry {
  BXProcedure procedure;
  BXExtension client;
  uint32_t flags;
};

struct HFTEntryRecord {
  BXExtension client; /* who installed the present procedure; null for the library */
  uint32_t flags;
  Vector<HFTEarlierEntry> earlier; /* the procedures that were replaced, oldest first */
};

struct HFTTableRecord : BXAlloc {
  BXHFTServer server;
  int32_t version;
  bool valid; /* false once the table is destroyed */
  Vector<HFTEntryRecord> entries;
  /* The array that callers hold as the HFT: slot 0 points to this record, slot n is the procedure of
   * selector n. */
  Vector<BXProcedure> slots;
};
using HFTTable = std::unique_ptr<HFTTableRecord>;

}  // namespace tovk

struct BXHFTServerRec : tovk::BXAlloc {
  BXAtom name;
  BXHFTProvideProc provide;
  BXHFTDestroyProc destroy;
  BXHFTProvideProc provideSecond;
  BXHFTDestroyProc destroySecond;
  void* clientData;
  BXExtension owner; /* the plug-in that created this server; null for the library */
  bool registered;
  tovk::Vector<tovk::HFTTable> tables;
};

namespace tovk {

/* ---- Tables ---- */

void HFTEntryStub(); /* the procedure of every unimplemented selector; raises */

/* HFTNew, with the fields of the descriptor as arguments. */
HFT HFTNewWithSelectors(BXHFTServer server, int32_t selectorCount, int32_t version);

/* Installs a procedure even if the entry is not replaceable; for building a table. */
void HFTReplaceEntryRaw(HFT table, int32_t selector, BXProcedure procedure, uint32_t flags);

bool HFTIsEntryPresent(HFT table, int32_t selector);
bool HFTEntryIsReplaceable(HFT table, int32_t selector);
/* Whether somebody replaced the procedure that the table was built with. Nothing in the library calls it. */
bool HFTEntryIsReplacedByClient(HFT table, int32_t selector);

/* ---- Servers ---- */

BXHFTServer BXHFTServerNewEx(const char* name, BXHFTProvideProc provide, BXHFTDestroyProc destroy,
                             BXHFTProvideProc provideSecond, BXHFTDestroyProc destroySecond,
                             void* clientData);
HFT BXHFTServerProvide(BXHFTServer server, uint32_t version);
HFT BXHFTServerProvideSecond(BXHFTServer server, uint32_t version);
extern "C" HFT BXGetSecondHFTByNameAndVersion(BXAtom name, uint32_t version);

/* The registered server that was made with this client data, or null. */
BXHFTServer HFTServerOf(const void* clientData);

/* Undoes a plug-in's replacements, and destroys the plug-in's servers without calling their callbacks. */
void HFTClientUnload(BXExtension client);

void HFTInit();
void BXHFTServersTerm();

}  // namespace tovk
