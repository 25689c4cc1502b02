/* A printer with its driver: takes pages as PostScript or as marks on a port, and makes of them a document
 * that the printer understands.
 *
 * The document is spooled, and only `endDoc` sends it: a job that is aborted, or a printer that is destroyed
 * before that, prints nothing. Errors are raised. */
#pragma once

#include <optional>

#include "platform/printer/connection.h"
#include "platform/printer/page_raster.h"
#include "support/streams/kinds.h"

namespace tovk::printer {

class Printer {
 public:
  enum class Pages { asPostScript, asMarks };

  /* `name` is as for Connection. An `outputFile` takes the document in place of the printer; with one and no
   * name, no server is asked. `settings` may be null. */
  static std::unique_ptr<Printer> open(const char* name, const char* outputFile,
                                       const PrinterSettings* settings);

  /* The paper is as pages see it: turned, if the settings say landscape. */
  const Capabilities& capabilities() const { return capabilities_; }
  const PrinterSettings& settings() const { return settings_; }

  void startDoc(const char* title, Pages pages);
  /* For the pages that are started from now on; in points. */
  void setPaper(double width, double height);
  void startPage();
  void endPage();
  void endDoc();
  void abortDoc();

  /* PostScript that comes before all pages. */
  void writeHeader(std::string_view bytes);
  /* PostScript of a page. What comes between two pages belongs to the next one, or to the trailer. */
  void write(std::string_view bytes);

  /* Takes the marks of the present page, in device pixels from the top left corner of the printable area. */
  const TAVRef<graphics::DisplayListPort>& port() const { return port_; }

 private:
  Printer() = default;
  BXStmRec& spooled() { return *spool_->Target(); }
  void beginPostScriptPage();
  RasterSheet recordedSheet() const;
  void writeOutputFile(BXStmRec& document) const;

  std::optional<Connection> connection_;
  std::string outputFile_;
  PrinterSettings settings_;
  Capabilities capabilities_;
  Paper sheet_; /* upright */

  std::string title_;
  std::optional<ScratchStm> spool_;
  std::optional<PWGRasterWriter> raster_; /* empty: the document is PostScript */
  Pages pages_ = Pages::asPostScript;
  int pageCount_ = 0;
  bool inPage_ = false;
  std::string betweenPages_;
  TAVRef<graphics::DisplayListPort> port_;
};

}  // namespace tovk::printer
