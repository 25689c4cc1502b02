/* Makes a file of many small objects, opens it, loads them all and writes them. With a path, that file is
 * measured instead. */
#include <sys/resource.h>

#include <string>

#include "large_file.h"
#include "measure.h"
#include "objects/document.h"
#include "objects/syntax/writer.h"
#include "support/files/file_classes.h"

using namespace tovk;

namespace {

// Takes one document through three passes, opening, loading and writing, and prints their times
// and the memory used. Each pass runs once, as a repeated load could find objects already in
// memory. The peak of a process never falls, so measure() asks for it before opening and again
// after the last pass to show what was there before.
double peakMB() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  // Linux gives this in kilobytes.
  return static_cast<double>(usage.ru_maxrss) / 1024;
}

void measure(const PathName& path) {
  double before = peakMB();
  KelDocOpenParams params = {};
  params.size = sizeof params;
  params.flags = KelDocOpenRepair;
  params.fileSys = path.GetFileSys();
  params.path = path.Get();
  KelDoc doc = nullptr;
  double opening = secondsFor([&] { doc = KelDocOpenWithParams(&params); }, 1);
  int count = 0, dictionaries = 0;
  double loading = secondsFor(
      [&] {
        KelDocForEachIndirect(doc, 1, [&](KelIndirectEntry* entry) {
          // Free entries are not counted, but they too return true, so that the walk goes on.
          if (entry->state == kelFree) return true;
          ++count;
          // The object is already counted, so one that fails to load still belongs to the total,
          // though not to the dictionaries.
          ignoreErrors([&] { dictionaries += KelObjGetType(KelObjFromEntry(entry)) == KelTypeDict; });
          return true;
        });
      },
      1);
  IOStm target = BXCountStmNew();
  double writing = secondsFor(
      [&] {
        KelObjWriter writer(target);
        KelDocForEachIndirect(doc, 1, [&](KelIndirectEntry* entry) {
          if (entry->state != kelFree)
            ignoreErrors([&] { KelWriteObject(writer, KelObjFromEntry(entry), true); });
          return true;
        });
      },
      1);
  // Asked before the document is closed, because the file is reached through it.
  double size = static_cast<double>(BXFileGetEOF64(doc->file)) / 1e6;
  std::printf("%.0f MB, %d objects, %d of them dictionaries\n", size, count, dictionaries);
  std::printf("opened in %.2f ms\n", opening * 1e3);
  std::printf("loaded in %.3f s: %.0f objects a second, %.0f MB a second\n", loading, count / loading,
              size / loading);
  std::printf("written in %.3f s: %.0f objects a second\n", writing, count / writing);
  std::printf("peak memory %.0f MB, %.0f MB of it before\n", peakMB(), before);
  KelDocClose(doc);
}

}  // namespace

int main(int count, char** arguments) {
  StartedLibrary library;
  if (count > 1) {
    measure(PathName(BXPathFromPlatformPath(arguments[1]), nullptr, false, true));
    return 0;
  }
  TempPathName path(BXGetDefaultFileSys());
  // The File is a temporary that lasts through the call and is gone before measure() opens the
  // same path.
  makeLargeFile(File::Open(path, kBXFileRead | kBXFileWrite | kBXFileCreate).Get());
  measure(path);
}
