/*
 * Wraps the default file system so that writing can run out of space. `smallDisk` replaces only
 * `write`, which draws on the shared `room`.
 */
#include "disk.h"

#include <algorithm>

#include "tovk/errors.h"

namespace {

int32_t room = plentyOfRoom;

int32_t writeWhileThereIsRoom(const void* buffer, int32_t itemSize, int32_t count, BXMDFile handle,
                              BXErrorCode* error) {
  const int32_t fits = std::min(count, room);
  // Without a limit, the number is never counted down.
  if (room != plentyOfRoom) room -= fits;
  const int32_t written = fits > 0 ? BXGetDefaultFileSys()->write(buffer, itemSize, fits, handle, error) : 0;
  // A write cut short reports an error besides its smaller count.
  if (fits < count && error) *error = kBXErrFileError;
  return written;
}

}  // namespace

BXFileSys smallDisk() {
  static const BXFileSysRec disk = [] {
    BXFileSysRec record = *BXGetDefaultFileSys();
    record.write = writeWhileThereIsRoom;
    return record;
  }();
  return &disk;
}

void setRoomOnDisk(int32_t bytes) { room = bytes; }
