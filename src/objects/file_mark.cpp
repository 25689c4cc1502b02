/*
 * Marks a file by its length and at most its last 1024 bytes, and later reads the same range again
 * to compare.
 */
#include "objects/file_mark.h"

#include <algorithm>

#include "support/files/file.h"
#include "support/streams/kinds.h"

namespace tovk {

// endIn uses length_, which is declared before end_ and so is set first.
FileMark::FileMark(BXFile file) : length_(BXFileGetEOF64(file)), end_(endIn(file)) {}

/* The last bytes that the file had when it was marked. */
String FileMark::endIn(BXFile file) const {
  constexpr int64_t longest = 1024;
  if (BXFileGetFlags(file) & (kBXFileSlow | kBXFileServedInPieces)) return {};
  String end(static_cast<size_t>(std::min(length_, longest)), '\0');
  const IOStm source = BXFileReadStmNew(file, end.size());
  // Counts from the marked length, not the present end, so growth does not matter: 5000 marked
  // bytes are compared from 3976.
  source->SeekTo(static_cast<uint64_t>(length_) - end.size());
  end.resize(source->Read(end.data(), end.size()));
  return end;
}

bool FileMark::isIn(BXFile file) const { return BXFileGetEOF64(file) >= length_ && endIn(file) == end_; }

bool FileMark::fits(BXFile file) const { return BXFileGetEOF64(file) == length_ && endIn(file) == end_; }

}  // namespace tovk
