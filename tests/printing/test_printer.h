/* A printer that exists during one test: ippeveprinter on the loopback address, and the D-Bus daemon that it
 * needs. */
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>
#include <vector>

#include "printing/printing.h"

namespace tovk {

/* A temporary folder. The destructor removes it with its contents. */
struct ScratchFolder {
  ScratchFolder();
  ~ScratchFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
  }
  ScratchFolder(const ScratchFolder&) = delete;
  std::string operator/(const char* name) const { return path + "/" + name; }
  std::string path;
};

std::string contentsOfFile(const std::string& path);

class TestPrinter {
 public:
  /* `format` is the only MIME type that the printer accepts. */
  explicit TestPrinter(const char* format, bool color = true, const std::string& model = "Plain",
                       int secondsForJob = 0);
  /* A printer that takes PostScript, and has A4 paper unless a job asks for Letter. */
  static TestPrinter withA4();
  /* A printer that takes PostScript, and has labels of 288 by 360 points unless a job asks for others. */
  static TestPrinter withLabels();
  /* A printer that takes PostScript, and whose default paper is a roll of unknown size. */
  static TestPrinter withRoll();
  /* A raster printer that prints on both sides, and wants back sides upside down. */
  static TestPrinter withDuplexer();
  ~TestPrinter();
  TestPrinter(const TestPrinter&) = delete;

  const char* address() const { return address_.c_str(); }
  int port() const { return port_; }
  /* Returns the documents that the printer has received. */
  std::vector<std::string> jobs() const;
  /* Returns what the last job said apart from its document, such as IPP_MEDIA; empty if it did not. */
  std::string ticketEntry(const std::string& name) const;

 private:
  /* Options for ippeveprinter, which runs in the printer's folder. */
  struct Options {
    std::string text;
  };

  TestPrinter(const Options& options, int secondsForJob);

  ScratchFolder folder_;
  int port_;
  std::string address_;
  std::vector<pid_t> processes_;
};

/* A connection to a printer that breaks: of what a client sends after `bytesBefore` bytes, nothing arrives.
 * When the client has sent all, it gets `lastWords` as the answer, with a pause behind the HTTP header, and
 * is disconnected unless the connection stays silent. */
class BrokenConnection {
 public:
  static constexpr size_t bytesBefore = 10000; /* enough to create and cancel jobs */
  BrokenConnection(const TestPrinter& printer, bool staysSilent, std::string_view lastWords = {});
  ~BrokenConnection();
  BrokenConnection(const BrokenConnection&) = delete;

  const char* address() const { return address_.c_str(); }

 private:
  std::string address_;
  pid_t process_;
};

/* The pages of PWG raster, each reduced to a pixel for each point. */
std::vector<Picture> rasterPages(const std::string& document);

/* The first picture of an EPS file's TIFF preview, as the TIFF tools read it. */
Picture previewOf(const std::string& eps);

}  // namespace tovk
