/* Errors in a program in C++, as exceptions.
 *
 *     errors FILE
 *
 * The jump that bx.h shows for C would skip destructors, and `try` alone catches nothing: the library gives
 * its errors to the innermost exception frame. A frame whose handler throws joins the two. */
#include <cstdio>
#include <memory>
#include <stdexcept>

#include "tovk/tovk.h"

namespace {

class PDFError : public std::runtime_error {
 public:
  explicit PDFError(BXErrorCode code) : std::runtime_error(textOf(code)), code(code) {}
  const BXErrorCode code;

 private:
  static std::string textOf(BXErrorCode code) {
    char text[256];
    return BXGetErrorString(code, text, sizeof text);
  }
};

/* While it lives, functions of the library throw PDFError on this thread. */
class ThrowingErrors {
 public:
  ThrowingErrors() {
    BXPushExceptionFrame(
        &frame_, [](BXExceptionFrame*, BXErrorCode code, uint32_t) -> uintptr_t { throw PDFError(code); });
  }
  ~ThrowingErrors() { BXPopExceptionFrame(); }
  ThrowingErrors(const ThrowingErrors&) = delete;
  ThrowingErrors& operator=(const ThrowingErrors&) = delete;

 private:
  BXExceptionFrame frame_;
};

int32_t countPages(const char* file) {
  const auto release = [](BXPathName path) { BXFileSysReleasePathName(nullptr, path); };
  const std::unique_ptr<std::remove_pointer_t<BXPathName>, decltype(release)> path(
      BXPathFromPlatformPath(file), release);
  const std::unique_ptr<PDDocRec, void (*)(PDDoc)> doc(PDDocOpen(path.get(), nullptr, nullptr, true),
                                                       PDDocClose);
  return PDDocGetNumPages(doc.get());
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 2) {
    std::fputs("usage: errors FILE\n", stderr);
    return 2;
  }
  TOVKInitRec start = {};
  start.size = sizeof start;
  if (TOVKInit(&start)) return 1;
  int status = 0;
  try {
    const ThrowingErrors throwing;
    std::printf("%d pages\n", countPages(arguments[1]));
  } catch (const PDFError& error) {
    std::fprintf(stderr, "%s: %s\n", arguments[1],
                 error.code == kBXErrNewerEncryption ? "It is encrypted with AES-256." : error.what());
    status = 1;
  }
  TOVKTerm();
  return status;
}
