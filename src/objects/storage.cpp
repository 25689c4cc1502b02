/* A document's temporary file, to which loaded values are swapped out when its memory limit is exceeded. */
#include <algorithm>
#include <array>

#include "objects/document.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* Reads the temporary file. The values of one object lie in several places, which are read in turn, so the
 * blocks that were read last stay in memory. The file only grows. This stream cannot step back over the start
 * of a block; values are only read forward. */
class TempReadStm final : public BXStmRec {
 public:
  explicit TempReadStm(BXFile file) : file_(file) {}
  bool CanSeek() const override { return true; }
  void SeekTo(uint64_t target) override {
    if (SeekInBuffer(target)) return;
    base = position = readLimit = nullptr;
    offset = target;
    ended = false;
  }

 private:
  static constexpr size_t blockSize = 16384;
  struct Block {
    uint64_t start = 0;
    Vector<uint8_t> bytes; /* fewer than `blockSize` where the file ended */
  };

  /* Makes the block at `offset` the stream's buffer. */
  bool Fill() override {
    const size_t skip = offset % blockSize;
    Vector<uint8_t>& bytes = blockAt(offset - skip, skip).bytes;
    if (bytes.size() <= skip) return false;
    base = bytes.data();
    position = base + skip;
    readLimit = base + bytes.size();
    return true;
  }

  /* Returns the block that begins at `start`, with more than `wanted` bytes if the file has them. */
  Block& blockAt(uint64_t start, size_t wanted) {
    const auto oldest = std::prev(blocks_.end());
    const auto found = std::find_if(blocks_.begin(), oldest, [&](auto& each) { return each.start == start; });
    std::rotate(blocks_.begin(), found, std::next(found));
    Block& block = blocks_.front();
    if (block.start == start && block.bytes.size() > wanted) return block;
    block.bytes.resize(blockSize);
    const auto forget = onFailure([&] { block.bytes.clear(); });
    BXFileSetPos64(file_, static_cast<int64_t>(start));
    block.bytes.resize(static_cast<size_t>(BXFileRead(file_, block.bytes.data(), blockSize)));
    block.start = start;
    return block;
  }

  BXFile file_;
  std::array<Block, 16> blocks_; /* the one that was used last comes first */
};

void KelDocOpenTempStorage(KelDoc doc) {
  if (doc->tempFile) return;
  File file =
      File::Open(TempPathName(nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate | kBXFileTemporary);
  doc->tempWrite = BXFileWriteStmNew(file.Get(), 65536);
  doc->tempRead = makeStream<TempReadStm>(file.Get());
  doc->tempFile = file;
}

/* A block of an object table that was accessed since its values were last unloaded. */
struct UsedBlock {
  uint64_t stamp;
  bool indirect;
  uint32_t index;
};

/* Lists the used blocks of both object tables, least recently used first. */
Vector<UsedBlock> listUsedBlocks(KelDoc doc) {
  Vector<UsedBlock> used;
  auto add = [&](const auto& blocks, bool indirect) {
    for (uint32_t index = 0; index < blocks.size(); ++index)
      if (blocks[index].stamp) used.push_back({blocks[index].stamp, indirect, index});
  };
  add(doc->indirect.blocks, true);
  add(doc->direct.blocks, false);
  std::sort(used.begin(), used.end(), [](auto& a, auto& b) { return a.stamp < b.stamp; });
  return used;
}

template <class F>
void forEachEntry(KelDoc doc, const UsedBlock& used, F&& procedure) {
  auto walk = [&](auto& block) {
    for (KelObjEntry& entry : block.entries) procedure(&entry);
    block.stamp = 0;
  };
  if (used.indirect)
    walk(doc->indirect.blocks[used.index]);
  else
    walk(doc->direct.blocks[used.index]);
}

/* Unloads values until `wanted` bytes are freed. They leave memory only after all have been written to the
 * temporary file. */
void purge(KelDoc doc, int64_t wanted) {
  Vector<UsedBlock> blocks = listUsedBlocks(doc);
  int64_t found = 0;
  size_t count = 0;
  while (count < blocks.size() && found < wanted) {
    forEachEntry(doc, blocks[count++], [&](KelObjEntry* entry) {
      if (!KelObjEntryCanLeaveMemory(entry)) return;
      KelObjEntrySaveToTemp(entry);
      found += entry->record->memorySize();
    });
  }
  if (!found) return;
  KelDocFlushTemp(doc);
  for (size_t n = 0; n < count; ++n) {
    forEachEntry(doc, blocks[n], [](KelObjEntry* entry) {
      if (entry->state == kelSaved && KelObjEntryCanLeaveMemory(entry)) KelObjEntryDropSaved(entry);
    });
  }
}

}  // namespace

uint64_t KelDocLimit(KelDoc doc, const limits::Growing& limit) {
  if (!doc) return static_cast<uint64_t>(limit.most);
  const uint64_t stored = doc->addedBytes + (doc->input ? doc->input->Length() : 0);
  return static_cast<uint64_t>(
      std::min(limit.most, limit.least + limit.perStoredByte * static_cast<double>(stored)));
}

/* After a failed write, for example for lack of space, the stream still holds what it could not write. So the
 * next use tries again. The value that was cut off stays in memory. */
IOStm KelDocGetTempWriteStm(KelDoc doc) {
  KelDocOpenTempStorage(doc);
  doc->tempWrite->broken = false;
  return doc->tempWrite;
}

BXFile KelDocGetTempFile(KelDoc doc) {
  KelDocOpenTempStorage(doc);
  return doc->tempFile.Get();
}

uint64_t KelDocWriteTemp(KelDoc doc, const KelValueRec& record) {
  IOStm target = KelDocGetTempWriteStm(doc);
  const uint64_t place = target->Tell();
  record.save(*target);
  return place;
}

void KelDocFlushTemp(KelDoc doc) { KelDocGetTempWriteStm(doc)->Flush(); }

KelWrittenKind KelDocClassifyStm(KelDoc doc, const BXStmRec* stream) {
  if (!stream) return kelNotWritten;
  if (stream == doc->input.get()) return kelWrittenToInput;
  bool temporary = stream == doc->tempRead.get() || stream == doc->tempWrite.get();
  return temporary ? kelWrittenTemporary : kelNotWritten;
}

void KelDocAddStorage(KelDoc doc, int64_t delta) {
  doc->storage = std::max<int64_t>(0, doc->storage + delta);
  if (delta <= 0 || kelState().suspended) return;
  int64_t limit = kelState().storageLimit;
  int64_t margin = std::min<int64_t>(limit / 2, 1 << 20);
  if (doc->storage <= limit + margin / 2 || doc->storage <= doc->purgeFailedAt) return;

  KelSuspendScope suspend;
  ignoreErrors([&] { purge(doc, doc->storage - (limit - margin)); });
  /* If too little could be unloaded, do not try again until much more has been loaded. */
  doc->purgeFailedAt = doc->storage > limit ? doc->storage + margin / 4 : 0;
}

}  // namespace tovk

using namespace tovk;

void KelSetMaxDocStorage(int32_t bytes) {
  edge([&] { kelState().storageLimit = std::max<int64_t>(kelState().storageLimit, bytes); });
}
