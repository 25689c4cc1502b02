#include "support/containers/hash_table.h"

#include <cstring>

#include "support/errors.h"
#include "support/memory.h"

namespace tovk {
namespace {

uint32_t hashBytes(const void* key, uint32_t keySize, uint32_t bucketCount) {
  uint32_t hash = 0;
  for (uint32_t n = 0; n < keySize; ++n)
    hash = (static_cast<const uint8_t*>(key)[n] + hash * 32) % bucketCount;
  return hash;
}

int32_t equalBytes(const void* key, const void* stored, uint32_t keySize) {
  return std::memcmp(key, stored, keySize) == 0;
}

/* In memory a node is followed by its key, then by its value at the next multiple of 8. */
struct Node {
  Node* next;
  void* key() { return this + 1; }
};

}  // namespace

struct BXHashTable : BXAlloc {
  Vector<Node*> buckets;
  uint16_t keySize, valueSize;
  BXHashProc hash;
  BXHashEqualProc equal;

  size_t valueOffset() const { return (size_t{keySize} + 7) / 8 * 8; }
  void* valueOf(Node* node) const { return static_cast<char*>(node->key()) + valueOffset(); }
  Node*& bucketOf(const void* key) {
    return buckets[hash(key, keySize, static_cast<uint32_t>(buckets.size())) % buckets.size()];
  }
  /* The link that leads to the key's node, or the null link where its bucket ends. */
  Node** find(const void* key) {
    Node** link = &bucketOf(key);
    while (*link && !equal(key, (*link)->key(), keySize)) link = &(*link)->next;
    return link;
  }
};

BXHashTable* BXHashTableNew(uint16_t bucketCount, uint16_t keySize, uint16_t valueSize, BXHashProc hash,
                            BXHashEqualProc equal) {
  return edge([&] {
    require(bucketCount > 0);
    auto table = std::make_unique<BXHashTable>();
    table->buckets.resize(bucketCount);
    table->keySize = keySize;
    table->valueSize = valueSize;
    table->hash = hash ? hash : hashBytes;
    table->equal = equal ? equal : equalBytes;
    return table.release();
  });
}

void BXHashTableDispose(BXHashTable* table) {
  if (!table) return;
  for (Node* node : table->buckets) {
    while (node) {
      Node* next = node->next;
      BXfree(node);
      node = next;
    }
  }
  delete table;
}

void BXHashTableInsert(BXHashTable* table, const void* key, const void* value) {
  edge([&] {
    require(table && key);
    Node*& first = table->bucketOf(key);
    const size_t size = sizeof(Node) + table->valueOffset() + table->valueSize;
    auto* node = static_cast<Node*>(BXcallocOrRaise(1, size));
    std::memcpy(node->key(), key, table->keySize);
    if (value) std::memcpy(table->valueOf(node), value, table->valueSize);
    Node*& link = first ? first->next : first;
    node->next = link;
    link = node;
  });
}

void* BXHashTableLookup(BXHashTable* table, const void* key) {
  Node* node = table && key ? *table->find(key) : nullptr;
  return node ? table->valueOf(node) : nullptr;
}

BXBool BXHashTableRemove(BXHashTable* table, const void* key) {
  Node** link = table && key ? table->find(key) : nullptr;
  if (!link || !*link) return false;
  Node* node = *link;
  *link = node->next;
  BXfree(node);
  return true;
}

void BXHashTableEnum(BXHashTable* table, BXHashEnumProc procedure, void* clientData) {
  if (!table || !procedure) return;
  for (Node* node : table->buckets) {
    while (node) {
      Node* next = node->next; /* fetched first: `procedure` may remove `node` */
      if (!procedure(clientData, node->key(), table->valueOf(node))) return;
      node = next;
    }
  }
}

}  // namespace tovk
