/* Object streams: streams that hold other objects. The data begins with pairs of object number and offset.
 *
 * The data can only be decoded from its start, and one object should not cost the parsing of all others.
 * So a document caches the decoded data of the streams that it used last, and parses single objects out of
 * it. A stream that is large, damaged or evicted repeatedly has all its objects loaded at once. */
#pragma once

#include <memory>

#include "objects/collection.h"
#include "objects/entry.h"
#include "support/memory.h"
#include "support/streams/stream.h"

namespace tovk {

struct ObjTree;

/* Loads the entry, whose state is kelInObjStm, and perhaps others of its stream. It stays unloaded when the
 * stream does not hold it. */
void KelObjStmLoadMember(KelIndirectEntry* entry);
/* Parses such an entry and leaves it unloaded. Returns false when it can only be had by loading it. */
bool KelObjStmParseMember(KelIndirectEntry* entry, ObjTree& tree);
/* Loads every member that is not loaded yet. */
void KelObjStmLoadAll(KelObj stream);

class ObjectStreamCache {
 public:
  struct Member {
    uint32_t number;
    uint32_t index; /* in the list */
    uint64_t place; /* in the decoded data */
  };
  struct Stream {
    IOStm data;
    Vector<Member> members; /* as listed */
    KelObjCollection collection;
    uint64_t lastUse;
  };

  /* Null for a stream that is not to be kept. The result outlives its eviction. */
  std::shared_ptr<Stream> find(KelDoc doc, uint32_t streamNumber);

 private:
  void makeRoom(uint64_t bytes);

  HashMap<uint32_t, std::shared_ptr<Stream>> streams_;
  HashMap<uint32_t, int> timesDecoded_;
  uint64_t bytes_ = 0;
  uint64_t clock_ = 0;
};

}  // namespace tovk
