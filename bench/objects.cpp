/* Makes a file of many small objects, opens it and loads them all. */
#include <sys/resource.h>

#include <chrono>
#include <cstdio>
#include <string>

#include "large_file.h"
#include "objects/document.h"
#include "support/files/file_classes.h"
#include "tovk/tovk.h"

using namespace tovk;

namespace {

double now() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

double peakMB() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return static_cast<double>(usage.ru_maxrss) / 1024;
}

void measure() {
  TempPathName path(BXGetDefaultFileSys());
  File file = File::Open(path, kBXFileRead | kBXFileWrite | kBXFileCreate);
  makeLargeFile(file.Get());
  double size = static_cast<double>(BXFileGetEOF64(file.Get())) / 1e6, before = peakMB(), start = now();

  KelDocOpenParams params = {};
  params.size = sizeof params;
  params.fileSys = path.GetFileSys();
  params.path = path.Get();
  params.file = file.Get();
  KelDoc doc = KelDocOpenWithParams(&params);
  double opened = now();
  int count = 0, dictionaries = 0;
  KelDocForEachIndirect(doc, 1, [&](KelIndirectEntry* entry) {
    ++count;
    dictionaries += KelObjGetType(KelObjFromEntry(entry)) == KelTypeDict;
    return true;
  });
  double loaded = now(), seconds = loaded - opened;
  std::printf("%.0f MB, %d objects, %d of them dictionaries\n", size, count, dictionaries);
  std::printf("opened in %.2f ms\n", (opened - start) * 1e3);
  std::printf("loaded in %.3f s: %.0f objects a second, %.0f MB a second\n", seconds, count / seconds,
              size / seconds);
  std::printf("peak memory %.0f MB, %.0f MB before the file was opened\n", peakMB(), before);
  KelDocClose(doc);
}

}  // namespace

int main() {
  TOVKInitRec record = {};
  record.size = sizeof record;
  record.flags = kTOVKInitNoPlugIns;
  if (TOVKInit(&record)) return 2;
  BXErrorCode code = attempt(measure);
  if (code) std::printf("failed: %08x\n", code);
  TOVKTerm();
  return code != 0;
}
