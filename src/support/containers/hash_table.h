/* A hash table of plain records, for plug-ins, which reach these functions through an HFT. Keys and values
 * have a fixed size and are copied; a stored value never moves. The library's own code uses HashMap. */
#pragma once

#include <cstdint>

#include "tovk/bx.h"

namespace tovk {

struct BXHashTable;

using BXHashProc = uint32_t (*)(const void* key, uint32_t keySize, uint32_t bucketCount);
/* Returns a value other than 0 when the keys are equal. */
using BXHashEqualProc = int32_t (*)(const void* key, const void* stored, uint32_t keySize);
using BXHashEnumProc = BXBool (*)(void* clientData, const void* key, void* value);

extern "C" {

/* If `hash` or `equal` is null, the key's bytes are hashed or compared. */
BXHashTable* BXHashTableNew(uint16_t bucketCount, uint16_t keySize, uint16_t valueSize, BXHashProc hash,
                            BXHashEqualProc equal);
void BXHashTableDispose(BXHashTable* table);

/* Does not check for duplicates: look the key up first, or the table may hold it twice. */
void BXHashTableInsert(BXHashTable* table, const void* key, const void* value);
void* BXHashTableLookup(BXHashTable* table, const void* key); /* the stored value, or null */
BXBool BXHashTableRemove(BXHashTable* table, const void* key);
/* Calls `procedure` for each entry, until it returns false. */
void BXHashTableEnum(BXHashTable* table, BXHashEnumProc procedure, void* clientData);

}  // extern "C"

}  // namespace tovk
