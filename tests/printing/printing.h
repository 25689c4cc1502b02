/* What the tests of printing share: small documents, jobs in memory, and Ghostscript as the printer. */
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "document/pdf.h"
#include "support/streams/stream.h"
#include "tovk/pd/printing.h"

namespace tovk {

using Objects = std::map<int, std::string>;

std::string pdfStream(const std::string& entries, const std::string& data);
/* `encoder` makes a filter over its argument. */
std::string encoded(const std::string& data, const std::function<IOStm(IOStm)>& encoder);
std::string deflated(const std::string& data);
/* Pages of 100 by 100 points with the same resources. They are the objects from 100 on; `more` may use 3
 * to 99. `entries` go into each page's dictionary. */
Objects pagesWith(const std::vector<std::string>& contents, const std::string& resources = "",
                  Objects more = {}, const std::string& entries = "");

/* Each page on a sheet of its size, with its annotations and all fonts, for an RGB device. */
PrintParamsRec paramsFor(int level, bool binary = false);
/* By TOVKPrintDoc, whose error is raised. */
std::string printed(PDDoc doc, PrintParamsRec params);

/* The long way. Change `client` and `params`, then call `run`. */
struct TestJob {
  explicit TestJob(PDDoc doc, int level = 3);
  TestJob(const TestJob&) = delete;
  /* Returns `text`. */
  const std::string& run();
  /* Gives the job a plate for each ink, which `run` fills. */
  void separate(const std::vector<const char*>& inks);
  static TestJob& of(PrintClientRec* client) { return *static_cast<TestJob*>(client->clientData); }

  PrintParamsRec params;
  PrintClientRec client = {};
  std::string text;
  std::string log; /* for the test's own procedures */
  std::vector<PrintPlateRec> plates;
  std::vector<std::string> plateTexts;
  PrintPlateListRec plateList = {};
};

class PDPSPrintPortImpl;
/* A job of one page, whose marks are what `write` does with the port. */
std::string jobWriting(int level, bool binary, const std::function<void(PDPSPrintPortImpl&)>& write);

/* Three bytes for each pixel, the top row first; a pixel is a point. */
struct Picture {
  int width = 0, height = 0;
  std::vector<uint8_t> pixels;
  /* y grows upward, as on the page. */
  std::array<int, 3> at(int x, int y) const;
  bool operator==(const Picture&) const = default;
};

struct Printout {
  bool ok = false;      /* no error, and both stacks ended as they began */
  std::string messages; /* all that the job or Ghostscript said */
  std::vector<Picture> pages;
};
Printout ghostscript(const std::string& job, const std::string& options = "");
/* The first page on a device that separates: a picture for each ink, in which black is the full ink. */
std::map<std::string, Picture> ghostscriptPlates(const std::string& job);

/* The library's own picture. */
Picture drawn(PDDoc doc, int page = 0);
/* The share of pixels whose color is found nowhere near in the other picture; 1 for different sizes. */
double difference(const Picture& a, const Picture& b);

/* At each of the levels, binary and 7-bit: the job runs, and every page looks as it is drawn. */
void expectPrintsAsDrawn(PDDoc doc, const std::vector<int>& levels = {1, 2, 3}, double tolerance = 0.005);

size_t occurrences(const std::string& text, const std::string& part);

}  // namespace tovk
