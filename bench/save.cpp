/* Opens a file of many small objects and writes all of them into a new one, beside a copy of the same bytes.
 * With a path, that file is measured instead. */
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include "large_file.h"
#include "measure.h"
#include "objects/document.h"
#include "tovk/pd/documents.h"
#include "tovk/pd/saving.h"

using namespace tovk;

namespace {

// Times three ways of saving a PDF through the library, and sets them against each other and a
// plain copy. makeSource writes the input in a child process when no path is given; rewrite, copy
// and saveDocument then each write the same target file, one after another. Both saving functions
// open and close the document themselves, so their times include that.
constexpr const char* source = "bench-save.pdf";
constexpr const char* target = "bench-save-new.pdf";
constexpr uint16_t newFile = kBXFileRead | kBXFileWrite | kBXFileCreate;

PathName pathOf(const char* name) { return {BXPathFromPlatformPath(name), nullptr, false, true}; }

/* In a process of its own, so that its memory does not count. */
void makeSource() {
  if (pid_t child = fork()) {
    waitpid(child, nullptr, 0);
    return;
  }
  {
    // main forks before it starts the library, so the child needs one of its own. The block ends
    // its life before _exit, which runs no destructors.
    StartedLibrary library;
    makeLargeFile(File::Open(pathOf(source), newFile).Get());
  }
  _exit(0);
}

void copy(const char* path) {
  File from = File::Open(pathOf(path), kBXFileRead), to = File::Open(pathOf(target), newFile);
  IOStm written = BXFileWriteStmNew(to.Get(), 1 << 16);
  IOStmCopyBytes(toTheEnd, *BXFileReadStmNew(from), written.get());
  // Finishes the stream while both files are still open. Locals are destroyed in reverse order, so
  // the stream also goes before the files.
  written->Finish();
}

void rewrite(const char* path) {
  KelDocOpenParams params = {};
  params.size = sizeof params;
  PathName name = pathOf(path);
  params.path = name.Get();
  KelDoc doc = KelDocOpenWithParams(&params);
  File file = File::Open(pathOf(target), newFile);
  KelDocSaveWithParams(doc, file.Get(), KelSaveFlagFull | KelSaveFlagCollectGarbage, nullptr);
  KelDocClose(doc);
}

void saveDocument(const char* path, uint32_t flags) {
  PathName from = pathOf(path), to = pathOf(target);
  PDDoc doc = PDDocOpenEx(from.Get(), nullptr, nullptr, nullptr, false);
  PDDocSave(doc, flags, to.Get(), nullptr, nullptr, nullptr);
  PDDocClose(doc);
}

}  // namespace

int main(int arguments, char** argument) {
  const char* path = arguments > 1 ? argument[1] : source;
  if (arguments < 2) makeSource();
  StartedLibrary library;
  BXErrorCode code = attempt([&] {
    double saving = secondsFor([&] { rewrite(path); }, 3);
    rusage usage;
    // Read between the two timings because the peak never falls: later, it could belong to the
    // copy or to the other saves.
    getrusage(RUSAGE_SELF, &usage);
    double copying = secondsFor([&] { copy(path); }, 3);
    std::printf("opened and saved in %.3f s: %.1f times the %.3f s that a copy takes\n", saving,
                saving / copying, copying);
    std::printf("peak memory %ld MB\n", usage.ru_maxrss / 1024);
    double whole = secondsFor([&] { saveDocument(path, kPDSaveFull); }, 3);
    double linearized = secondsFor([&] { saveDocument(path, kPDSaveLinearized); }, 3);
    std::printf("linearized in %.3f s: %.2f times the %.3f s of a full save\n", linearized,
                linearized / whole, whole);
  });
  if (code) std::printf("failed: %08x\n", code);
  // Stands after attempt, so the files are removed also when it returns an error code. A file
  // given by path is kept.
  if (arguments < 2) unlink(source);
  unlink(target);
  return code != 0;
}
