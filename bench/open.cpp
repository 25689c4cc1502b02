/* Opening a large file of small objects, loading every one of them, and the memory that takes. With a path,
 * that file is measured instead. */
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "measure.h"
#include "objects/document.h"

using namespace tovk;

namespace {

// Builds a PDF of 306000 small objects, unless a path is given, then times opening it and loading
// its objects. objectText makes the body of one object from its number, and writeFile joins the
// bodies and notes their offsets for the cross-reference table. main lets a child process write
// the file and waits for it before measuring in the parent.
constexpr int pages = 3000;
constexpr int objects = 306000;

/* A page, or one of the hundred links and structure elements that go with it. */
std::string objectText(int number) {
  // Pages are objects 3 to 3002, and later numbers go round them: 6005 gives 3 + 6002 % 3000 = 5.
  // Numbers 1 and 2 return before this value is used.
  std::string page = std::to_string(3 + (number - 3) % pages) + " 0 R";
  if (number == 1) return "<< /Type /Catalog /Pages 2 0 R >>";
  if (number == 2) {
    std::string kids;
    for (int page = 0; page < pages; ++page) kids += std::to_string(3 + page) + " 0 R ";
    return "<< /Type /Pages /Count " + std::to_string(pages) + " /Kids [" + kids + "] >>";
  }
  if (number < 3 + pages)
    return "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Resources << /Font << /F1 " +
           std::to_string(number + pages) + " 0 R >> >> >>";
  if (number % 3)
    return "<< /Type /StructElem /S /Span /P " + std::to_string(number - 1) + " 0 R /Pg " + page + " /K " +
           std::to_string(number % 100) + " /Lang (en) /ActualText (The words of element " +
           std::to_string(number) +
           ", which are repeated here for readers that cannot see them on the page) >>";
  return "<< /Type /Annot /Subtype /Link /Rect [72.5 " + std::to_string(number % 700) +
         " 310.25 120] /Border [0 0 1] /P " + page +
         " /A << /S /URI /URI (https://www.example.com/a/rather/long/path/to/item" + std::to_string(number) +
         ".html) >> /Contents (Link " + std::to_string(number) + ") >>";
}

void writeFile(const char* path) {
  std::string text = "%PDF-1.6\n", xref = "0000000000 65535 f \n";
  for (int number = 1; number <= objects; ++number) {
    char record[21];
    // The offset is taken before the object is appended, so it is that of its first byte: 9 for
    // object 1, just after the header. A table entry has exactly 20 bytes, and the array one more
    // for the null.
    std::snprintf(record, sizeof record, "%010zu 00000 n \n", text.size());
    xref += record;
    text += std::to_string(number) + " 0 obj\n" + objectText(number) + "\nendobj\n";
  }
  // The size counts the free entry 0 too. The start must be taken before the table is appended,
  // since it is the offset of the word xref.
  std::string size = std::to_string(objects + 1), start = std::to_string(text.size());
  text += "xref\n0 " + size + "\n" + xref + "trailer\n<< /Size " + size + " /Root 1 0 R >>\nstartxref\n" +
          start + "\n%%EOF\n";
  std::FILE* file = std::fopen(path, "wb");
  if (!file || std::fwrite(text.data(), 1, text.size(), file) != text.size() || std::fclose(file))
    std::exit(2);
}

long peakMemory() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  // Linux counts ru_maxrss in kilobytes. It is a high-water mark, which freeing memory does not
  // lower.
  return usage.ru_maxrss / 1024;
}

KelDoc open(const char* path) {
  KelDocOpenParams params = {};
  params.size = sizeof params;
  params.path = BXPathFromPlatformPath(path);
  KelDoc doc = KelDocOpenWithParams(&params);
  BXFileSysReleasePathName(nullptr, params.path);
  return doc;
}

BXBool count(KelObj, KelObj, void* loaded) { return ++*static_cast<int*>(loaded), true; }

}  // namespace

int main(int arguments, char** argument) {
  StartedLibrary library;
  const char* path = arguments > 1 ? argument[1] : "bench-open.pdf";
  if (arguments < 2) {
    /* In a process of its own, so that its memory does not count. */
    if (pid_t child = fork()) {
      waitpid(child, nullptr, 0);
    } else {
      writeFile(path);
      // Leaves without running the destructor of the library that fork duplicated. writeFile has
      // closed its file by then, so no buffered bytes are lost.
      _exit(0);
    }
  }
  long before = peakMemory();
  KelDoc doc = nullptr;
  double opening = secondsFor([&] { doc = open(path); }, 1);
  int loaded = 0;
  double loading = secondsFor([&] { KelDocEnumIndirect(doc, count, &loaded); }, 1);
  double megabytes = static_cast<double>(BXFileGetEOF64(doc->file)) / 1e6;
  std::printf("open    %9.2f ms   (%.0f MB, %d objects)\n", opening * 1e3, megabytes, loaded);
  std::printf("load    %9.2f ms   %.0f objects/s, %.0f MB/s\n", loading * 1e3, loaded / loading,
              megabytes / loading);
  std::printf("memory  %9ld MB   at its peak, %ld MB of it before\n", peakMemory(), before);
  KelDocClose(doc);
  if (arguments < 2) unlink(path);
}
