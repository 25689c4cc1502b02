/* A hash table of plain records, for plug-ins and for code that hands tables to them. Keys and values have a
 * fixed size and are copied. Equal keys are not looked for: the newest is found. Code of our own uses
 * HashMap. */
#pragma once

#include <cstddef>
#include <cstdint>

#include "tovk/bx.h"

namespace tovk {

struct BXHashTable;

using BXHashProc = uint32_t (*)(const void* key, uint32_t keySize, uint32_t bucketCount);
using BXHashEqualProc = int32_t (*)(const void* key, const void* record, uint32_t keySize); /* 1 when equal */
using BXHashEnumProc = BXBool (*)(void* clientData, const void* key, void* value);

BXHashTable* BXHashTableNew(uint32_t bucketCount, uint32_t keySize, uint32_t valueSize, BXHashProc hash,
                            BXHashEqualProc equal);
void BXHashTableDispose(BXHashTable* table);
void BXHashTableInsert(BXHashTable* table, const void* key, const void* value);
void* BXHashTableLookup(BXHashTable* table, const void* key); /* the stored value, or null */
bool BXHashTableCopyValue(BXHashTable* table, const void* key, void* value);
bool BXHashTableRemove(BXHashTable* table, const void* key);
void BXHashTableEnum(BXHashTable* table, BXHashEnumProc procedure,
                     void* clientData); /* until it answers false */

}  // namespace tovk
