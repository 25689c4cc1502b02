/*
 * Runs a real IPP printer for a test in child processes, and turns what it received into strings
 * and pictures to check. The constructor fills a scratch folder, starts a D-Bus daemon and then
 * ippeveprinter, and waits until each can be reached; the destructor kills both process groups
 * before the folder goes. The printer leaves the documents and the environment of its job command
 * in that folder, where the accessors read them. A forked relay can stand between client and
 * printer, and stops forwarding after a number of bytes. Raster pages are reduced to one pixel for
 * each point.
 */
#include "printing/test_printer.h"

#include <arpa/inet.h>
#include <cups/raster.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <fstream>
#include <sstream>

namespace tovk {
namespace {

sockaddr_in loopback(int port) {
  return {AF_INET, htons(static_cast<uint16_t>(port)), {htonl(INADDR_LOOPBACK)}};
}

/* Returns a socket that is bound to a free port, and the port. */
std::pair<int, int> bindToFreePort() {
  // Port 0 makes the kernel choose one, and `getsockname` then overwrites `address` with the
  // choice. The socket stays open, and the caller has to close it.
  const int bound = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address = loopback(0);
  socklen_t size = sizeof address;
  EXPECT_EQ(bind(bound, reinterpret_cast<sockaddr*>(&address), size), 0);
  getsockname(bound, reinterpret_cast<sockaddr*>(&address), &size);
  return {bound, ntohs(address.sin_port)};
}

int freePort() {
  const auto [probe, port] = bindToFreePort();
  close(probe);
  return port;
}

/* Returns the connected socket, or -1. */
int connectTo(int port) {
  const int end = socket(AF_INET, SOCK_STREAM, 0);
  const sockaddr_in address = loopback(port);
  if (connect(end, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return end;
  close(end);
  return -1;
}

bool listens(int port) {
  const int probe = connectTo(port);
  if (probe >= 0) close(probe);
  return probe >= 0;
}

/* Passes on what the two say, until the connection breaks. */
void relay(int client, int printer, bool staysSilent, std::string_view lastWords) {
  constexpr int pauseInMilliseconds = 500; /* after which the client has sent all */
  char bytes[1 << 16];
  pollfd ends[] = {{client, POLLIN, 0}, {printer, POLLIN, 0}};
  for (size_t sent = 0;;) {
    // While the connection is whole, `poll` waits for either end without a limit. Once it is
    // broken, only the client is watched, and `poll` returns 0 after 500 ms of silence. So the
    // block below runs in the broken state alone.
    const bool isBroken = sent > BrokenConnection::bytesBefore;
    if (poll(ends, isBroken ? 1 : 2, isBroken ? pauseInMilliseconds : -1) == 0) {
      const auto say = [&](std::string_view words) {
        EXPECT_EQ(write(client, words.data(), words.size()), static_cast<ssize_t>(words.size()));
      };
      // The header ends at the last newline of the words: of "HTTP/1.1 200 OK\n\nabc", "abc"
      // follows after the pause. Without a newline `rfind` gives npos, which wraps to 0 when 1 is
      // added, and the words go out in one piece.
      const size_t body = lastWords.rfind('\n') + 1; /* 0 when there are no last words */
      say(lastWords.substr(0, body));
      if (body > 0) usleep(1'500'000);
      say(lastWords.substr(body));
      // Keeps the socket open without a word until the signal to the process group ends this
      // process. Returning would disconnect the client.
      if (staysSilent) pause();
      return;
    }
    const bool fromClient = ends[0].revents != 0;
    const ssize_t size = read(fromClient ? client : printer, bytes, sizeof bytes);
    if (size <= 0) return;
    if (fromClient) sent += static_cast<size_t>(size);
    // A chunk that passes the limit is dropped whole: after 9000 bytes, a chunk of 2000 makes
    // 11000, and none of the 2000 arrives. Reading goes on only to learn when the client has
    // finished.
    if (sent > BrokenConnection::bytesBefore) continue;
    if (write(fromClient ? printer : client, bytes, static_cast<size_t>(size)) != size) return;
  }
}

/* Starts a process group of its own. The process ends with the test program at the latest. */
pid_t start(const std::string& command) {
  // The shell and env both replace themselves by exec, so the ID that `fork` returned is that of
  // the program itself. `command` may begin with options and variables for env.
  const std::string line = "PATH=$PATH:/usr/sbin exec env " + command + " >/dev/null 2>&1";
  const pid_t child = fork();
  if (child != 0) return child;
  // The group lets a signal to the negative ID reach the program's own children too. They need
  // that, because the death signal set in the next line is not inherited by children.
  setpgid(0, 0);
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  execl("/bin/sh", "sh", "-c", line.c_str(), nullptr);
  _exit(1);
}

void waitUntil(const std::function<bool()>& ready) {
  // Gives up after 3000 waits of 10 ms, about 30 seconds. The assertion returns from this function
  // only, so the caller goes on after a failure.
  for (int tries = 0; tries < 3000 && !ready(); ++tries) usleep(10000);
  ASSERT_TRUE(ready());
}

/* The red, green or blue value of pixel `x`. */
uint8_t componentOf(const cups_page_header2_t& header, const std::vector<uint8_t>& row, unsigned x,
                    unsigned c) {
  // Takes 8 bits for each component, interleaved: component 1 of pixel 2 is `row[7]` in RGB. With
  // one color, `c % 1` is 0, so gray serves as red, green and blue.
  if (header.cupsBitsPerPixel > 1) return row[x * header.cupsNumColors + c % header.cupsNumColors];
  // The leftmost pixel is the highest bit: pixel 10 is the bit 0x20 of byte 1. In the black color
  // space a set bit is ink, hence 0; otherwise it is light.
  const bool isSet = row[x / 8] & 0x80 >> x % 8;
  return isSet == (header.cupsColorSpace == CUPS_CSPACE_K) ? 0 : 255;
}

/* Describes a printer for ippeveprinter. */
constexpr const char* a4PPD = R"(*PPD-Adobe: "4.3"
*OpenUI *PageSize: PickOne
*DefaultPageSize: A4
*PageSize Letter: ""
*PageSize A4: ""
*CloseUI: *PageSize
*ImageableArea Letter: "12 12 600 780"
*ImageableArea A4: "12 12 583 830"
*PaperDimension Letter: "612 792"
*PaperDimension A4: "595 842"
)";

/* The same for a raster printer without a PPD file. It prints on both sides, and on paper of any size. */
constexpr const char* duplexAttributes = R"(ATTR mimeMediaType document-format-supported "image/pwg-raster"
ATTR keyword media-supported "iso_a4_210x297mm","custom_min_76.2x127mm","custom_max_297x431.8mm"
ATTR keyword media-default "iso_a4_210x297mm"
ATTR collection media-col-database {
  MEMBER collection media-size { MEMBER integer x-dimension 21000 MEMBER integer y-dimension 29700 }
},{
  MEMBER collection media-size { MEMBER integer x-dimension 10160 MEMBER integer y-dimension 18062 }
}
ATTR collection media-size-supported {
  MEMBER integer x-dimension 21000 MEMBER integer y-dimension 29700
},{
  MEMBER rangeOfInteger x-dimension 7620-29700 MEMBER rangeOfInteger y-dimension 12700-43180
}
ATTR keyword sides-supported "one-sided","two-sided-long-edge","two-sided-short-edge"
ATTR keyword sides-default "two-sided-long-edge"
ATTR resolution pwg-raster-document-resolution-supported 300dpi
ATTR keyword pwg-raster-document-sheet-back "rotated"
ATTR keyword pwg-raster-document-type-supported "srgb_8"
)";

/* The same for a label printer that takes PostScript. The sizes of its labels have no standard names. */
constexpr const char* labelAttributes =
    R"(ATTR mimeMediaType document-format-supported "application/postscript"
ATTR keyword media-supported "custom_4x5in_4x5in","custom_2x3in_2x3in"
ATTR keyword media-default "custom_4x5in_4x5in"
ATTR collection media-col-database {
  MEMBER collection media-size { MEMBER integer x-dimension 10160 MEMBER integer y-dimension 12700 }
},{
  MEMBER collection media-size { MEMBER integer x-dimension 5080 MEMBER integer y-dimension 7620 }
}
)";

constexpr const char* rollAttributes =
    R"(ATTR mimeMediaType document-format-supported "application/postscript"
ATTR keyword media-default "roll_current_0x0"
)";

// Looks the function up at run time, so that the tests use the types of the CUPS header without
// being linked with the library.
#define CUPS_FUNCTION(name) reinterpret_cast<decltype(&name)>(dlsym(dlopen("libcups.so.2", RTLD_NOW), #name))

}  // namespace

ScratchFolder::ScratchFolder() : path(std::filesystem::temp_directory_path() / "printer-XXXXXX") {
  EXPECT_TRUE(mkdtemp(path.data()));
}

std::string contentsOfFile(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path, std::ios::binary).rdbuf();
  return text.str();
}

TestPrinter::TestPrinter(const char* format, bool color, const std::string& model, int secondsForJob)
    : TestPrinter(Options{std::string("-s ") + (color ? "10,10" : "10") + " -m " + model + " -f " + format},
                  secondsForJob) {}

TestPrinter TestPrinter::withA4() { return {Options{"-P a4.ppd"}, 0}; }
TestPrinter TestPrinter::withLabels() { return {Options{"-a label.conf"}, 0}; }
TestPrinter TestPrinter::withRoll() { return {Options{"-a roll.conf"}, 0}; }
TestPrinter TestPrinter::withDuplexer() { return {Options{"-a duplex.conf"}, 0}; }

TestPrinter::TestPrinter(const Options& options, int secondsForJob) {
  const std::string bus = "unix:path=" + folder_ / "bus";
  std::filesystem::create_directory(folder_ / "jobs");
  std::ofstream(folder_ / "a4.ppd") << a4PPD;
  std::ofstream(folder_ / "label.conf") << labelAttributes;
  std::ofstream(folder_ / "roll.conf") << rollAttributes;
  std::ofstream(folder_ / "duplex.conf") << duplexAttributes;
  const std::string command = folder_ / "command";
  // ippeveprinter describes the job in the environment of this command. The script writes `env`
  // first and then renames it, so whoever sees `ticket` finds it complete. The sleep prolongs the
  // job.
  std::ofstream(command) << "#!/bin/sh\ncd " << folder_.path << " && env >env && mv env ticket && sleep "
                         << secondsForJob;
  std::filesystem::permissions(command, std::filesystem::perms::owner_all);
  // `--nofork` keeps the daemon at the ID that is stored, so that the destructor can stop it. The
  // socket must exist before the printer starts, which gets this bus as its system bus.
  processes_.push_back(start("dbus-daemon --session --nofork --address=" + bus));
  waitUntil([&] { return std::filesystem::exists(folder_ / "bus"); });
  port_ = freePort();
  processes_.push_back(start("-C " + folder_.path + " DBUS_SYSTEM_BUS_ADDRESS=" + bus +
                             " ippeveprinter -r off -n localhost -p " + std::to_string(port_) + " -d " +
                             folder_ / "jobs" + " -k -c " + command + " " + options.text + " test"));
  waitUntil([&] { return listens(port_); });
  address_ = "ipp://localhost:" + std::to_string(port_) + "/ipp/print";
}

TestPrinter::~TestPrinter() {
  // The folder is a member, so it is removed after this body, when the processes are gone.
  for (pid_t process : processes_) {
    kill(-process, SIGKILL); /* with the command of the last job, which may still write to the folder */
    waitpid(process, nullptr, 0);
  }
}

std::string TestPrinter::ticketEntry(const std::string& name) const {
  waitUntil([&] { return std::filesystem::exists(folder_ / "ticket"); });
  std::istringstream lines(contentsOfFile(folder_ / "ticket"));
  for (std::string line; std::getline(lines, line);)
    if (line.starts_with(name + "=")) return line.substr(name.size() + 1);
  return "";
}

// Does not wait for a job, and the order of the documents is that of the directory iterator, which
// is unspecified.
std::vector<std::string> TestPrinter::jobs() const {
  std::vector<std::string> documents;
  for (const auto& file : std::filesystem::directory_iterator(folder_ / "jobs"))
    if (file.path().extension() != ".prn") documents.push_back(contentsOfFile(file.path()));
  return documents;
}

BrokenConnection::BrokenConnection(const TestPrinter& printer, bool staysSilent, std::string_view lastWords) {
  const auto [door, port] = bindToFreePort();
  EXPECT_EQ(listen(door, SOMAXCONN), 0);
  address_ = "ipp://localhost:" + std::to_string(port) + "/ipp/print";
  process_ = fork();
  if (process_ != 0) {
    close(door);
    return;
  }
  setpgid(0, 0);
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  // Lets the kernel reap the relays, for which nothing here waits.
  signal(SIGCHLD, SIG_IGN);
  // The child stays in this loop until it is killed, so it cannot return into the test program.
  // Each connection gets a process with its own byte count and its own connection to the printer.
  for (;;) {
    const int client = accept(door, nullptr, nullptr);
    if (fork() == 0) {
      relay(client, connectTo(printer.port()), staysSilent, lastWords);
      _exit(0);
    }
    // With this copy still open, the client would not notice that the relay has exited.
    close(client);
  }
}

BrokenConnection::~BrokenConnection() {
  kill(-process_, SIGKILL);
  waitpid(process_, nullptr, 0);
}

Picture previewOf(const std::string& eps) {
  // An EPS file with a preview begins with a binary header of little-endian numbers. The sixth, at
  // byte 20, is the offset of the TIFF part, which is cut out because TIFF counts offsets from its
  // own start. `eps` must have at least 28 bytes.
  uint32_t header[7];
  memcpy(header, eps.data(), sizeof header);
  const ScratchFolder folder;
  std::ofstream(folder / "preview.tif", std::ios::binary) << eps.substr(header[5]);
  // The second picture, the mask, is copied only to check that it is there and readable.
  const std::string command = "cd " + folder.path +
                              " && tiffcp preview.tif,1 mask.tif && tiffcp preview.tif,0 picture.tif && "
                              "tiff2ps -e picture.tif > picture.eps";
  EXPECT_EQ(std::system(command.c_str()), 0);
  const Printout preview = ghostscript(contentsOfFile(folder / "picture.eps"), "-dEPSCrop");
  EXPECT_EQ(preview.pages.size(), 1u) << preview.messages;
  return preview.pages.at(0);
}

std::vector<Picture> rasterPages(const std::string& document) {
  std::istringstream source(document);
  const auto read = [](void* stream, unsigned char* bytes, size_t size) -> ssize_t {
    return static_cast<std::istream*>(stream)
        ->read(reinterpret_cast<char*>(bytes), static_cast<ssize_t>(size))
        .gcount();
  };
  cups_raster_t* raster =
      CUPS_FUNCTION(cupsRasterOpenIO)(read, static_cast<std::istream*>(&source), CUPS_RASTER_READ);
  const auto readPixels = CUPS_FUNCTION(cupsRasterReadPixels);
  std::vector<Picture> pages;
  for (cups_page_header2_t header; CUPS_FUNCTION(cupsRasterReadHeader2)(raster, &header);) {
    Picture& page = pages.emplace_back(
        Picture{static_cast<int>(header.PageSize[0]), static_cast<int>(header.PageSize[1])});
    std::vector<uint8_t> row(header.cupsBytesPerLine);
    unsigned rowsRead = 0;
    // Takes the raster line or column at the middle of a point, (point + 1/2) * resolution / 72.
    // At 300 dpi point 0 gives 300 / 144 = 2, and point 1 gives 900 / 144 = 6.
    const auto sampled = [&](int point, int axis) {
      return (2 * static_cast<unsigned>(point) + 1) * header.HWResolution[axis] / 144;
    };
    for (int y = 0; y < page.height; ++y) {
      // Raster is read forward only, so lines are read until the wanted one is in `row`: three for
      // y = 0 at 300 dpi, then four more for y = 1.
      for (; rowsRead <= sampled(y, 1); ++rowsRead) readPixels(raster, row.data(), header.cupsBytesPerLine);
      for (int x = 0; x < page.width; ++x)
        for (unsigned c = 0; c < 3; ++c) page.pixels.push_back(componentOf(header, row, sampled(x, 0), c));
    }
    // Uses up the lines below the last sample, because the next header comes behind them.
    for (; rowsRead < header.cupsHeight; ++rowsRead) readPixels(raster, row.data(), header.cupsBytesPerLine);
  }
  CUPS_FUNCTION(cupsRasterClose)(raster);
  return pages;
}

}  // namespace tovk
