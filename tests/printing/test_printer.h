/* A printer for the length of a test: ippeveprinter on the loopback address, with the bus that it insists on.
 */
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>
#include <vector>

#include "printing/printing.h"

namespace tovk {

/* A folder that goes with all it holds. */
struct ScratchFolder {
  ScratchFolder();
  ~ScratchFolder() { std::filesystem::remove_all(path); }
  ScratchFolder(const ScratchFolder&) = delete;
  std::string operator/(const char* name) const { return path + "/" + name; }
  std::string path;
};

std::string contentsOfFile(const std::string& path);

class TestPrinter {
 public:
  /* `format` is the one MIME type that it takes. */
  explicit TestPrinter(const char* format, bool color = true, const std::string& model = "Plain");
  ~TestPrinter();
  TestPrinter(const TestPrinter&) = delete;

  const char* address() const { return address_.c_str(); }
  /* The documents that it got so far. */
  std::vector<std::string> jobs() const;

 private:
  ScratchFolder folder_;
  std::string address_;
  std::vector<pid_t> processes_;
};

/* The pages of PWG raster, each reduced to a pixel for each point. */
std::vector<Picture> rasterPages(const std::string& document);

}  // namespace tovk
