/* A printer with its driver. It accepts pages as PostScript or as drawing calls ("marks") on a port, and
 * converts them into a document that the printer understands.
 *
 * The document is spooled, and only `endDoc` sends it. Nothing is printed if the job is aborted or the
 * Printer is destroyed before `endDoc`. Methods raise when they fail. */
#pragma once

#include <optional>

#include "platform/printer/connection.h"
#include "platform/printer/page_raster.h"
#include "support/streams/kinds.h"

namespace tovk::printer {

class Printer {
 public:
  enum class Pages { asPostScript, asMarks };

  /* `name` is a queue, an ipp:// or ipps:// address, or null for the default queue. With an `outputFile`,
   * the document is written to that file instead of the printer; if `name` is then null, no server is
   * contacted. `settings` may be null. */
  static std::unique_ptr<Printer> open(const char* name, const char* outputFile,
                                       const PrinterSettings* settings);

  /* The paper size in the result is rotated if the settings ask for landscape. */
  const Capabilities& capabilities() const { return capabilities_; }
  const PrinterSettings& settings() const { return settings_; }

  /* With `keepsOrder`, the document asks print queues not to reorder its pages. */
  void startDoc(const char* title, Pages pages, bool keepsOrder = false);
  /* Sets the paper size, in points, for pages started from now on. */
  void setPaper(double width, double height);
  void startPage();
  /* Returns false if a limit kept a part of the page out. */
  bool endPage();
  /* Sends the document. A slow printer can take minutes; see Connection::send for `isCanceled`. */
  void endDoc(const std::function<bool()>& isCanceled = [] { return false; });
  void abortDoc();

  /* Writes PostScript that precedes all pages. */
  void writeHeader(std::string_view bytes);
  /* Writes PostScript for the current page. Bytes written between pages go to the next page, or to the
   * trailer. */
  void write(std::string_view bytes);

  /* The port that records the current page, in device pixels from the top left corner of the printable
   * area. */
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
  Paper sheet_;                /* in portrait orientation */
  bool choosesPaper_ = false;  /* the settings or setPaper say which paper to use */
  std::optional<Paper> paper_; /* the chosen paper, if it is the same for all pages so far */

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
