/* The connection to a print queue, or to a printer that speaks IPP. */
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/printer/capabilities.h"
#include "support/streams/stream.h"

struct _http_s;
struct cups_dest_s;
struct _cups_dinfo_s;

namespace tovk::printer {

/* What the printer is told about a job apart from its document. Printers choose the tray by this. */
struct JobTicket {
  std::string title;
  std::optional<Paper> paper; /* of all pages, in portrait orientation; empty: the printer's default */
  bool monochrome = false;
};

class Connection {
 public:
  /* `name` is a queue, an ipp:// or ipps:// address, or null for the default queue. Raises
   * err::noSuchPrinter. */
  explicit Connection(const char* name);

  /* Queries the printer. The paper is the one that `settings` request, in portrait orientation. */
  Capabilities capabilities(const PrinterSettings& settings) const;
  /* Prints a complete document. Raises err::writeError when the printer refuses it, or does not confirm that
   * it has all of it. While the printer is slow, calls `isCanceled` every second, and raises
   * err::userCanceled when that returns true. The job is then canceled. */
  void send(const JobTicket& ticket, const char* mimeType, BXStmRec& document,
            const std::function<bool()>& isCanceled);

 private:
  struct Release {
    void operator()(cups_dest_s* destination) const;
    void operator()(_http_s* http) const;
    void operator()(_cups_dinfo_s* info) const;
  };
  struct JobOption {
    std::string name, value;
  };

  /* Whether the printer supports this value of an option. */
  bool takes(const char* option, const char* value) const;

  /* The value of an option that a job does not set, as the user (see lpoptions) or the printer chose it. Null
   * if there is none. */
  const char* userDefault(const char* name) const;
  const char* printerDefault(const char* name) const;
  std::string sides() const;
  std::string attribute(const char* name) const;
  std::string model() const;
  Paper defaultPaper() const;
  std::optional<Paper> paperOfDriver(const char* name) const;
  Paper paperOfSize(int width, int length) const; /* in hundredths of a millimeter */
  void readRasterFormat(Capabilities& capabilities) const;
  std::optional<JobOption> optionOf(const Paper& paper) const;
  std::vector<JobOption> optionsOf(const JobTicket& ticket) const;
  int createJob(const JobTicket& ticket, const std::function<bool()>& isCanceled) const;

  const bool isDirect_; /* a printer reached by address, not a queue */
  std::unique_ptr<cups_dest_s, Release> destination_;
  std::unique_ptr<_http_s, Release> http_;
  std::unique_ptr<_cups_dinfo_s, Release> info_;
  std::string resource_; /* the resource path of the printer's URI */
};

inline constexpr const char* postScriptType = "application/postscript";
inline constexpr const char* rasterType = "image/pwg-raster";

}  // namespace tovk::printer
