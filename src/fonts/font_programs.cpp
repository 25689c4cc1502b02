/*
 * Reads embedded font programs fully into memory and passes the bytes to the CFF and TrueType code
 * to be inspected, merged or renamed. Errors caught on the way become a null stream or false.
 */
#include "fonts/font_programs.h"

#include "fonts/cff/merge.h"
#include "fonts/sfnt/truetype.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

// Copying stops at the limit, so a count that reaches it may mean a truncated program. That is why
// a program of exactly the limit is refused too.
Vector<uint8_t> bytesOf(BXStmRec& stream) {
  Vector<uint8_t> data;
  const IOStm target = BXVectorWriteStmNew(data);
  const uint64_t count = IOStmCopyBytes(limits::fontProgram, stream, target.get());
  target->Finish();
  requireFont(count < limits::fontProgram);
  return data;
}

// The byte vectors live only until `merge` returns, so its result must own its data.
template <class Merge>
IOStm merged(BXStmRec& first, BXStmRec& second, Merge merge) {
  Vector<uint8_t> result;
  const BXErrorCode error = unlessDamaged([&] { result = merge(bytesOf(first), bytesOf(second)); });
  return error ? IOStm() : BXVectorReadStmNew(std::move(result));
}

}  // namespace

bool isCIDKeyedCFF(BXStmRec& program) {
  bool keyed = false;
  unlessDamaged([&] { keyed = CffReadStartFont(bytesOf(program))->top.cidKeyed; });
  return keyed;
}

IOStm MergeCFFFontPrograms(BXStmRec& first, BXStmRec& second, std::string_view newName) {
  return merged(first, second, [&](const auto& a, const auto& b) {
    return CFFMergeFonts(*CffReadStartFont(a), *CffReadStartFont(b), newName);
  });
}

IOStm MergeTrueTypeFontPrograms(BXStmRec& first, BXStmRec& second, std::string_view newName) {
  return merged(first, second, [&](const auto& a, const auto& b) {
    return TTFMergeFonts(SfntReadStartFont(a), SfntReadStartFont(b), newName);
  });
}

bool WriteRenamedTrueTypeStream(BXStmRec& program, std::string_view newName, const char* path) {
  PathName place;
  bool begun = false;
  const BXErrorCode error = attempt([&] {
    const Vector<uint8_t> font = TrueTypeRename(SfntReadStartFont(bytesOf(program)), newName);
    place = PathName(BXPathFromPlatformPath(path), BXGetDefaultFileSys(), false, true);
    const File file = File::Open(place, kBXFileRead | kBXFileWrite | kBXFileCreate);
    // Set only once the file is open, so a failure before that removes nothing at `path`.
    begun = true;
    const auto size = checkedCast<int32_t>(font.size());
    // Closing is checked as well, since a write error may show up only then.
    require(BXFileWrite(file.Get(), font.data(), size) == size && file->Close() == 0, err::writeError);
  });
  if (error && begun) place->Remove();
  return !error;
}

}  // namespace tovk
