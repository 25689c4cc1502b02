#include "platform/printer/connection.h"

#include <unistd.h>

#include <chrono>
#include <cstring>
#include <functional>
#include <span>
#include <string_view>
#include <thread>

#include "platform/printer/cups.h"
#include "platform/printer/error_codes.h"
#include "support/errors.h"

namespace tovk::printer {
namespace {

constexpr int connectMilliseconds = 30000;
/* How long a printer may be busy with another job, or stop within an answer, and the time between tries. */
constexpr std::chrono::seconds longestWait(60), retryInterval(1);
/* How long a printer may take nothing of a document, for instance because it is out of paper, and how long it
 * may then take to answer. */
constexpr std::chrono::minutes longestPause(60), longestAnswer(10);
constexpr int cancelSeconds = 10; /* the wait for each answer when a failed job is canceled */
constexpr int leastDPI = 72, usualDPI = 300, mostDPI = 2400;

/* Options that keep the defaults saved for a queue from turning, scaling or copying the pages again: they
 * already are as the client wants them. */
constexpr std::pair<const char*, const char*> finishedPages[] = {
    {"copies", "1"},        {"fit-to-page", "false"},       {"fitplot", "false"},
    {"landscape", "false"}, {"orientation-requested", "3"}, {"print-scaling", "none"}};

bool isAddress(std::string_view name) { return name.starts_with("ipp://") || name.starts_with("ipps://"); }

/* Returns null if there is no such queue. Its name may end in a slash and an instance, which is a set of
 * options that the user has saved for the queue. */
cups_dest_t* findQueue(const char* name) {
  const char* slash = name ? std::strchr(name, '/') : nullptr;
  return slash ? cups().cupsGetNamedDest(CUPS_HTTP_DEFAULT, std::string(name, slash).c_str(), slash + 1)
               : cups().cupsGetNamedDest(CUPS_HTTP_DEFAULT, name, nullptr);
}

using Clock = std::chrono::steady_clock;

/* How long to wait for a printer that neither takes nor sends anything. libcups by itself would wait for ever
 * to send, and 60 seconds for an answer. */
struct Patience {
  const std::function<bool()>& isCanceled;
  Clock::time_point end = {};
  BXErrorCode error = 0; /* why the waiting has ended */

  /* The timeout callback of libcups. Returns whether to go on waiting. */
  static int lasts(http_t*, void* data) {
    Patience& self = *static_cast<Patience*>(data);
    self.error = attempt([&] {
      require(!self.isCanceled(), err::userCanceled);
      require(Clock::now() < self.end, err::writeError);
    });
    return self.error == 0;
  }
};

struct ClosePPD {
  void operator()(ppd_file_t* ppd) const { cups().ppdClose(ppd); }
};
using PPD = std::unique_ptr<ppd_file_t, ClosePPD>;

/* Returns the PPD file of a queue, or of the first printer of a class. Null if there is none. */
PPD fetchPPD(http_t* http, const char* queue) {
  const char* file = cups().cupsGetPPD2(http, queue);
  if (!file) return {};
  PPD ppd(cups().ppdOpenFile(file));
  unlink(file); /* a temporary copy */
  return ppd;
}

/* Returns a paper with this printable area, or one without margins if they leave nothing. */
Paper withMargins(double width, double height, const graphics::Rect& printable) {
  Paper paper = Paper::borderless(width, height);
  if (!(printable & paper.printable).empty()) paper.printable = printable & paper.printable;
  return paper;
}

/* Password callback that always declines; by default libcups would prompt on the application's terminal. */
const char* refusePassword(const char*, http_t*, const char*, const char*, void*) { return nullptr; }

}  // namespace

void Connection::Release::operator()(cups_dest_t* destination) const { cups().cupsFreeDests(1, destination); }
void Connection::Release::operator()(http_t* http) const { cups().httpClose(http); }
void Connection::Release::operator()(cups_dinfo_t* info) const { cups().cupsFreeDestInfo(info); }

Connection::Connection(const char* name) : isDirect_(name && isAddress(name)) {
  cups().cupsSetPasswordCB2(refusePassword, nullptr);
  destination_.reset(isDirect_ ? cups().cupsGetDestWithURI(nullptr, name) : findQueue(name));
  require(destination_ != nullptr, err::noSuchPrinter);
  char resource[1024];
  http_.reset(
      cups().cupsConnectDest(destination_.get(), isDirect_ ? CUPS_DEST_FLAGS_DEVICE : CUPS_DEST_FLAGS_NONE,
                             connectMilliseconds, nullptr, resource, sizeof resource, nullptr, nullptr));
  require(http_ != nullptr, err::noSuchPrinter);
  resource_ = resource;
  info_.reset(cups().cupsCopyDestInfo(http_.get(), destination_.get()));
  require(info_ != nullptr, err::noSuchPrinter);
  /* Has libcups list the printer's papers now. It would do so in the first search for a paper, and then look
   * for another size, since it keeps a size without a name in a buffer that the listing overwrites. */
  cups().cupsGetDestMediaCount(http_.get(), destination_.get(), info_.get(), CUPS_MEDIA_FLAGS_DEFAULT);
}

Capabilities Connection::capabilities(const PrinterSettings& settings) const {
  Capabilities capabilities;
  capabilities.model = model();
  capabilities.raster = takes("document-format", rasterType);
  /* A raw queue (one without a driver) reports no formats, so PostScript is also assumed when raster is
   * not supported. */
  capabilities.postScript = takes("document-format", postScriptType) || !capabilities.raster;
  const bool choosesPaper = settings.paperWidth > 0 && settings.paperLength > 0;
  capabilities.paper =
      choosesPaper ? paperOfSize(settings.paperWidth * 10, settings.paperLength * 10) : defaultPaper();
  if (capabilities.raster) readRasterFormat(capabilities);
  capabilities.sides = sides();
  if (capabilities.raster && capabilities.twoSided() && isDirect_)
    capabilities.sheetBack = attribute("pwg-raster-document-sheet-back");
  return capabilities;
}

bool Connection::takes(const char* option, const char* value) const {
  return cups().cupsCheckDestSupported(http_.get(), destination_.get(), info_.get(), option, value) != 0;
}

const char* Connection::userDefault(const char* name) const {
  return cups().cupsGetOption(name, destination_->num_options, destination_->options);
}

const char* Connection::printerDefault(const char* name) const {
  return cups().ippGetString(cups().cupsFindDestDefault(http_.get(), destination_.get(), info_.get(), name),
                             0, nullptr);
}

/* The `sides` of a job. Users also choose them by their name in PPD files, which then counts. */
std::string Connection::sides() const {
  if (const char* name = userDefault("Duplex")) {
    const std::string_view duplex = name;
    return duplex == "DuplexNoTumble" ? "two-sided-long-edge"
           : duplex == "DuplexTumble" ? "two-sided-short-edge"
                                      : "one-sided";
  }
  const char* sides = userDefault("sides");
  if (!sides) sides = printerDefault("sides");
  return sides ? sides : "one-sided";
}

/* Asks a printer reached by address for an attribute that libcups does not keep. Returns an empty text if it
 * has none. */
std::string Connection::attribute(const char* name) const {
  ipp_t* request = cups().ippNewRequest(IPP_OP_GET_PRINTER_ATTRIBUTES);
  cups().ippAddString(request, IPP_TAG_OPERATION, IPP_TAG_URI, "printer-uri", nullptr,
                      userDefault("device-uri"));
  cups().ippAddString(request, IPP_TAG_OPERATION, IPP_TAG_KEYWORD, "requested-attributes", nullptr, name);
  ipp_t* response = cups().cupsDoRequest(http_.get(), request, resource_.c_str()); /* frees the request */
  const auto release = onExit([&] { cups().ippDelete(response); });
  const char* value = cups().ippGetString(cups().ippFindAttribute(response, name, IPP_TAG_ZERO), 0, nullptr);
  return value ? value : "";
}

/* Returns the printer's make and model. A queue has it among its options. */
std::string Connection::model() const {
  const char* known = userDefault("printer-make-and-model");
  const std::string model = known ? known : isDirect_ ? attribute("printer-make-and-model") : "";
  return model.empty() ? destination_->name : model;
}

/* Returns the paper of a job that chooses none: the user's own default for this queue, or else the printer's.
 * cupsGetDestMediaDefault does not ask the printer, and takes Letter instead. */
Paper Connection::defaultPaper() const {
  for (const char* option : {userDefault("PageSize"), userDefault("media"), printerDefault("media")}) {
    if (!option) continue;
    const std::string paper(option, std::strcspn(option, ",")); /* a tray may follow, as in "A5,Upper" */
    const char* name = paper.c_str();
    /* Users also write the names of PPD files, such as A5, and older ones, such as iso-a5. */
    for (const auto named : {cups().pwgMediaForPPD, cups().pwgMediaForPWG, cups().pwgMediaForLegacy})
      if (const pwg_media_t* media = named(name); media && media->width > 0 && media->length > 0)
        return paperOfSize(media->width, media->length);
    if (const std::optional<Paper> paper = paperOfDriver(name)) return *paper;
  }
  /* A class of printers reports no default, and a queue may report an "unknown" one. */
  return paperOfDriver(nullptr).value_or(Paper());
}

/* Finds a paper in the PPD file. Only there have names such as Photo4x6 and w288h432 a size. Null stands for
 * the default paper. */
std::optional<Paper> Connection::paperOfDriver(const char* name) const {
  const PPD ppd = isDirect_ ? nullptr : fetchPPD(http_.get(), destination_->name);
  cups().ppdMarkDefaults(ppd.get());
  const ppd_size_t* size = cups().ppdPageSize(ppd.get(), name);
  if (!size || size->width <= 0 || size->length <= 0) return {}; /* `Custom` has no size */
  return paperOfSize(cupsUnits(size->width), cupsUnits(size->length));
}

/* Returns the printer's paper of this size, give or take 2 mm. If it lists none, the paper has no margins. */
Paper Connection::paperOfSize(int width, int length) const {
  const auto points = [](int units) { return units / cupsUnitsPerPoint; };
  cups_size_t size;
  if (cups().cupsGetDestMediaBySize(http_.get(), destination_.get(), info_.get(), width, length,
                                    CUPS_MEDIA_FLAGS_DEFAULT, &size))
    return withMargins(points(size.width), points(size.length),
                       {points(size.left), points(size.top), points(size.width - size.right),
                        points(size.length - size.bottom)});
  /* A class of printers lists no papers, but has the PPD file of its first printer. */
  constexpr int tolerance = 200;
  const PPD ppd = isDirect_ ? nullptr : fetchPPD(http_.get(), destination_->name);
  for (int i = 0; ppd && i < ppd->num_sizes; ++i) {
    const ppd_size_t& listed = ppd->sizes[i];
    if (std::abs(cupsUnits(listed.width) - width) <= tolerance &&
        std::abs(cupsUnits(listed.length) - length) <= tolerance)
      return withMargins(
          listed.width, listed.length,
          {listed.left, listed.length - listed.top, listed.right, listed.length - listed.bottom});
  }
  return Paper::borderless(points(width), points(length));
}

/* Chooses the raster format from those that the printer supports. The resolution is the lowest of at least
 * `usualDPI`, or else the highest. The color depth is the greatest. */
void Connection::readRasterFormat(Capabilities& capabilities) const {
  const auto supported = [&](const char* attribute) {
    return cups().cupsFindDestSupported(http_.get(), destination_.get(), info_.get(), attribute);
  };
  ipp_attribute_t* resolutions = supported("pwg-raster-document-resolution");
  int best = 0;
  for (int i = 0; i < cups().ippGetCount(resolutions); ++i) {
    int y = 0;
    ipp_res_t unit = IPP_RES_PER_INCH;
    const int x = cups().ippGetResolution(resolutions, i, &y, &unit);
    if (unit != IPP_RES_PER_INCH || std::min(x, y) < leastDPI || std::max(x, y) > mostDPI) continue;
    if (best >= usualDPI ? x < usualDPI || x > best : x < best) continue;
    best = capabilities.xDPI = x;
    capabilities.yDPI = y;
  }
  ipp_attribute_t* types = supported("pwg-raster-document-type");
  if (!types || cups().ippContainsString(types, "srgb_8")) return;
  capabilities.bitsPerPixel = cups().ippContainsString(types, "sgray_8") ? 8 : 1;
}

/* Returns the option that chooses a paper; empty when the printer refuses that size. */
std::optional<Connection::JobOption> Connection::optionOf(const Paper& paper) const {
  const int width = cupsUnits(paper.width), length = cupsUnits(paper.height);
  const pwg_media_t* media = cups().pwgMediaForSize(width, length);
  /* Copied, since libcups keeps the name of a custom size in a buffer that the next call overwrites. */
  std::string name = media ? media->pwg : "";
  /* A paper that the printer does not list may still fit as a custom size. */
  if (!takes("media", name.c_str())) name.replace(0, name.find('_'), "custom");
  if (!takes("media", name.c_str())) return {};
  /* Printers refuse the name of a custom size, which only queues understand. */
  if (isDirect_ && name.starts_with("custom_"))
    return JobOption{"media-col", "{media-size={x-dimension=" + std::to_string(width) +
                                      " y-dimension=" + std::to_string(length) + "}}"};
  return JobOption{"media", name};
}

/* Returns what the ticket asks for, after the user's own defaults for this queue, such as two-sided printing.
 * The server does not know those. */
std::vector<Connection::JobOption> Connection::optionsOf(const JobTicket& ticket) const {
  std::vector<JobOption> options;
  for (const cups_option_t& option :
       std::span(destination_->options, static_cast<size_t>(destination_->num_options)))
    if (!ticket.paper || option.name != std::string_view("PageSize")) /* it would override `media` */
      options.push_back({option.name, option.value});
  for (const auto& [name, value] : finishedPages)
    if (userDefault(name)) options.push_back({name, value});
  if (ticket.paper)
    if (const auto paper = optionOf(*ticket.paper)) options.push_back(*paper);
  if (ticket.monochrome && takes("print-color-mode", "monochrome"))
    options.push_back({"print-color-mode", "monochrome"});
  return options;
}

/* Waits while the printer is busy, and returns the number of the new job. */
int Connection::createJob(const JobTicket& ticket, const std::function<bool()>& isCanceled) const {
  int count = 0;
  cups_option_t* options = nullptr;
  const auto release = onExit([&] { cups().cupsFreeOptions(count, options); });
  for (const auto& [name, value] : optionsOf(ticket))
    count = cups().cupsAddOption(name.c_str(), value.c_str(), count, &options);

  int job = 0;
  const auto create = [&] {
    return cups().cupsCreateDestJob(http_.get(), destination_.get(), info_.get(), &job, ticket.title.c_str(),
                                    count, options);
  };
  ipp_status_t created = create();
  for (auto waited = retryInterval; created == IPP_STATUS_ERROR_BUSY && waited <= longestWait;
       waited += retryInterval) {
    require(!isCanceled(), err::userCanceled);
    std::this_thread::sleep_for(retryInterval);
    created = create();
  }
  require(created < IPP_STATUS_REDIRECTION_OTHER_SITE, err::writeError);
  return job;
}

void Connection::send(const JobTicket& ticket, const char* mimeType, BXStmRec& document,
                      const std::function<bool()>& isCanceled) {
  http_t* const http = http_.get();
  cups_dest_t* const destination = destination_.get();
  const int job = createJob(ticket, isCanceled);
  /* Cancel the job on failure, or the printer stays busy. The connection may be closed, or in the middle of
   * the document, so this needs a new one. */
  auto cancel = onFailure([&] {
    if (cups().httpReconnect2(http, 1000 * cancelSeconds, nullptr) == 0)
      cups().cupsCancelDestJob(http, destination, job);
  });

  Patience patience = {isCanceled, Clock::now() + longestAnswer};
  cups().httpSetTimeout(http, retryInterval.count(), Patience::lasts, &patience);
  const auto endPatience = onExit([&] { cups().httpSetTimeout(http, cancelSeconds, nullptr, nullptr); });
  http_status_t status = cups().cupsStartDestDocument(http, destination, info_.get(), job,
                                                      ticket.title.c_str(), mimeType, 0, nullptr, true);
  char block[1 << 15];
  auto asked = Clock::now();
  while (status == HTTP_STATUS_CONTINUE) {
    const size_t size = document.Read(block, sizeof block);
    if (size == 0) break;
    patience.end = Clock::now() + longestPause;
    status = cups().cupsWriteRequestData(http, block, size);
    /* A printer that takes the document steadily never lets libcups time out. */
    if (Clock::now() - asked >= retryInterval) {
      require(!isCanceled(), err::userCanceled);
      asked = Clock::now();
    }
  }
  raiseIf(patience.error);
  require(status == HTTP_STATUS_CONTINUE, err::writeError);

  /* cupsFinishDestDocument would take silence for the answer to the request before, and cupsGetResponse gives
   * up when an answer that has begun pauses for one timeout. */
  patience.end = Clock::now() + longestAnswer;
  cups().httpWrite2(http, "", 0);
  while (status == HTTP_STATUS_CONTINUE) status = cups().httpUpdate(http);
  /* ippRead would not ask for a cancel. */
  patience.end = Clock::now() + longestWait;
  while (status == HTTP_STATUS_OK && !cups().httpWait(http, 1000) && Patience::lasts(http, &patience)) {
  }
  raiseIf(patience.error);
  cups().httpSetTimeout(http, longestWait.count(), nullptr, nullptr);
  ipp_t* answer = cups().ippNew();
  const auto release = onExit([&] { cups().ippDelete(answer); });
  const bool complete = status == HTTP_STATUS_OK && cups().ippRead(http, answer) == IPP_STATE_DATA;
  require(complete && cups().ippGetStatusCode(answer) < IPP_STATUS_REDIRECTION_OTHER_SITE, err::writeError);
}

}  // namespace tovk::printer
