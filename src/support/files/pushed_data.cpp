#include "support/files/pushed_data.h"

#include <algorithm>

#include "support/files/file_system.h"
#include "support/thread_block.h"

namespace tovk {

std::shared_ptr<PushedPages> PushedPages::ofThread() {
  std::shared_ptr<PushedPages> pages = block().files->pushedPages.lock();
  if (!pages) {
    pages.reset(new PushedPages);
    block().files->pushedPages = pages;
  }
  return pages;
}

PushedPages::PushedPages()
    : path_(BXGetTempFileSys()),
      file_(File::Open(path_, kBXFileRead | kBXFileWrite | kBXFileCreate, true, true)) {}

int32_t PushedPages::acquire(PushedData* owner, int64_t page) {
  if (free_.empty() && !grow()) {
    auto oldest = std::min_element(slots_.begin(), slots_.end(),
                                   [](const Slot& a, const Slot& b) { return a.filled < b.filled; });
    require(oldest != slots_.end(), err::fileError);
    oldest->owner->drop(oldest->page);
  }
  int32_t slot = free_.back();
  free_.pop_back();
  slots_[static_cast<size_t>(slot)] = {owner, page, ++fillings_};
  return slot;
}

void PushedPages::release(int32_t slot) { free_.push_back(slot); }

/* Grows the temporary file by about 2 MB, if twice that much space is free. The first growth may be
 * smaller. */
bool PushedPages::grow() {
  constexpr int64_t step = 2048000 / pageSize;
  int64_t room = BXFileSysGetStorageFreeSpace(path_.GetFileSys(), path_.Get()) / 2 / pageSize;
  if (room < (slots_.empty() ? 1 : step)) return false;
  int32_t old = static_cast<int32_t>(slots_.size());
  int32_t count = old + static_cast<int32_t>(std::min(room, step));
  return attempt([&] {
           BXFileSetEOF64(file_.Get(), count * pageSize);
           slots_.resize(static_cast<size_t>(count));
           free_.reserve(slots_.size()); /* so that freeing a slot never allocates */
           for (int32_t slot = count; slot > old;) free_.push_back(--slot);
         }) == 0;
}

void PushedPages::write(int32_t slot, int64_t offset, const void* data, int32_t count) {
  BXFileSetPos64(file_.Get(), slot * pageSize + offset);
  BXFileWrite(file_.Get(), data, count);
}

void PushedPages::read(int32_t slot, int64_t offset, void* buffer, int32_t count) {
  BXFileSetPos64(file_.Get(), slot * pageSize + offset);
  require(BXFileRead(file_.Get(), buffer, count) == count, err::fileRead);
}

PushedData::~PushedData() {
  for (const auto& [page, slot] : slots_) pages_->release(slot);
}

template <class F>
void PushedData::eachPage(int64_t offset, int64_t length, F&& f) {
  while (length > 0) {
    int64_t inPage = offset % PushedPages::pageSize;
    int64_t count = std::min(length, PushedPages::pageSize - inPage);
    f(offset / PushedPages::pageSize, inPage, static_cast<int32_t>(count));
    offset += count;
    length -= count;
  }
}

void PushedData::store(const void* data, int64_t offset, int64_t length) {
  for (const ByteRange& part : missingParts(held, offset, length)) {
    const char* from = static_cast<const char*>(data) + (part.offset - offset);
    eachPage(part.offset, part.end - part.offset, [&](int64_t page, int64_t inPage, int32_t count) {
      auto known = slots_.find(page);
      if (known == slots_.end()) {
        int32_t slot = pages_->acquire(this, page);
        known = slots_.emplace(page, slot).first;
      }
      pages_->write(known->second, inPage, from, count);
      BXRangeListAdd(&held, page * PushedPages::pageSize + inPage, count);
      from += count;
    });
  }
  BXRangeListRemove(&requested, offset, length);
}

void PushedData::copy(void* buffer, int64_t offset, int64_t length) {
  char* to = static_cast<char*>(buffer);
  eachPage(offset, length, [&](int64_t page, int64_t inPage, int32_t count) {
    pages_->read(slots_.at(page), inPage, to, count);
    to += count;
  });
}

void PushedData::drop(int64_t page) {
  BXRangeListRemove(&held, page * PushedPages::pageSize, PushedPages::pageSize);
  auto slot = slots_.find(page);
  pages_->release(slot->second);
  slots_.erase(slot);
}

}  // namespace tovk
