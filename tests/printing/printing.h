/* What the tests of printing share: small documents, jobs in memory, and Ghostscript as the printer. */
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "document/pdf.h"
#include "support/streams/stream.h"
#include "tovk/pd/drawing.h"
#include "tovk/pd/printing.h"

namespace tovk {

using Objects = std::map<int, std::string>;

std::string pdfStream(const std::string& entries, const std::string& data);
/* Returns `data` encoded by the filter that `encoder` creates. */
std::string encoded(const std::string& data, const std::function<IOStm(IOStm)>& encoder);
std::string deflated(const std::string& data);
/* Pages of 100 by 100 points with the same resources. They are the objects from 100 on; `more` may use 3
 * to 99. `entries` go into each page's dictionary. */
Objects pagesWith(const std::vector<std::string>& contents, const std::string& resources = "",
                  Objects more = {}, const std::string& entries = "");

/* Returns parameters for an RGB device that print each page on a sheet of its own size, with annotations,
 * and download all fonts. */
PrintParamsRec paramsFor(int level, bool binary = false);
/* Returns the PostScript that TOVKPrintDoc writes. Raises the error that TOVKPrintDoc returns. */
std::string printed(PDDoc doc, PrintParamsRec params);

/* A job for PDDocPrintPages. Change `client` and `params`, then call `run`. */
struct TestJob {
  explicit TestJob(PDDoc doc, int level = 3);
  TestJob(const TestJob&) = delete;
  /* Runs the job, and returns its PostScript, which is also kept in `text`. */
  const std::string& run();
  /* Gives the job a plate for each ink, which `run` fills. */
  void separate(const std::vector<const char*>& inks);
  static TestJob& of(PrintClientRec* client) { return *static_cast<TestJob*>(client->clientData); }

  PrintParamsRec params;
  PrintClientRec client = {};
  std::string text;
  std::string log; /* a test's callbacks may note their calls here */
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
  bool ok = false;      /* no error, and the operand and dictionary stacks are as before the job */
  std::string messages; /* all that the job or Ghostscript said */
  std::vector<Picture> pages;
};
Printout ghostscript(const std::string& job, const std::string& options = "");
/* The first page on a device that separates: a picture for each ink, in which black is the full ink. */
std::map<std::string, Picture> ghostscriptPlates(const std::string& job);

/* Returns the page as the library renders it, with kPDDraw flags. */
Picture drawn(PDDoc doc, int page = 0, uint32_t flags = kPDDrawForPrinting | kPDDrawAnnotations);
/* Returns the fraction of pixels whose color is not found near the same place in the other picture. Each
 * component may be off by `slack`. Returns 1 if the pictures differ in size. */
double difference(const Picture& a, const Picture& b, int slack = 24);

/* Prints at each LanguageLevel, in binary and in 7-bit form. Expects that Ghostscript runs each job, and that
 * every page looks as the library renders it. */
void expectPrintsAsDrawn(PDDoc doc, const std::vector<int>& levels = {1, 2, 3}, double tolerance = 0.005);

size_t occurrences(const std::string& text, const std::string& part);

}  // namespace tovk
