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

/* Loads an entry whose state is kelInObjStm, and perhaps others of its object stream. The entry stays
 * unloaded when that stream does not hold the object. */
void KelObjStmLoadMember(KelIndirectEntry* entry);
/* The same for an object that is damaged: loads as much of it as can be read. */
void KelObjStmSalvageMember(KelIndirectEntry* entry);
/* Parses the object of an entry in the state kelInObjStm into `tree`, and leaves the entry unloaded.
 * Returns false when the cache cannot supply the object; the caller must then load it. */
bool KelObjStmParseMember(KelIndirectEntry* entry, ObjTree& tree);
/* Returns the text of such an object, valid until the next object is read; empty when the cache cannot supply
 * it. */
std::string_view KelObjStmMemberText(const KelIndirectEntry* entry);
/* Loads every member that is not loaded yet. */
void KelObjStmLoadAll(KelObj stream);

/* Whether data that begins with these two bytes is in the zlib format: it names method 8 in its low four
 * bits, both bytes form a multiple of 31, and no preset dictionary is asked for, which PDF does not have. The
 * digits "80" would ask for one. */
inline bool isZlibHeader(int first, int second) {
  constexpr int presetDictionary = 0x20;
  return (first & 15) == 8 && (first * 256 + second) % 31 == 0 && !(second & presetDictionary);
}

class ObjectStreamCache {
 public:
  struct Member {
    uint32_t number;
    uint32_t index; /* position in the stream's list of members */
    uint64_t place; /* offset of the object in the decoded data */
  };
  struct Stream {
    IOStm data;
    Vector<Member> members; /* in the order in which the stream lists them */
    KelObjCollection collection;
    uint64_t lastUse;
  };

  /* Returns the decoded object stream, decoding it if necessary; null when it is too large, damaged or was
   * evicted too often. The result stays valid after an eviction. */
  std::shared_ptr<Stream> find(KelDoc doc, uint32_t streamNumber);

 private:
  void makeRoom(uint64_t bytes);

  HashMap<uint32_t, std::shared_ptr<Stream>> streams_;
  HashMap<uint32_t, int> timesDecoded_;
  uint64_t bytes_ = 0;
  uint64_t clock_ = 0;
};

}  // namespace tovk
