#include "platform/fonts/font_files.h"

#include <fcntl.h>
#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <tuple>

#include "support/files/shortage.h"
#include "support/os/file.h"

namespace tovk::gv {
namespace {

namespace fs = std::filesystem;

std::string textOf(FcPattern* pattern, const char* key) {
  FcChar8* text = nullptr;
  return FcPatternGetString(pattern, key, 0, &text) == FcResultMatch ? reinterpret_cast<const char*>(text)
                                                                     : "";
}

bool hasEuroSign(FcPattern* pattern) {
  FcCharSet* characters = nullptr;
  return FcPatternGetCharSet(pattern, FC_CHARSET, 0, &characters) == FcResultMatch &&
         FcCharSetHasChar(characters, U'€');
}

/* Takes `list`, which may be null. */
std::vector<std::string> textsOf(FcStrList* list) {
  std::vector<std::string> texts;
  if (!list) return texts;
  while (const FcChar8* text = FcStrListNext(list)) texts.push_back(reinterpret_cast<const char*>(text));
  FcStrListDone(list);
  return texts;
}

/* Files and folders, with the times of their last change. A folder changes when something in it is added,
 * removed or replaced. */
class Watched {
 public:
  void add(const fs::path& path) { times_.emplace_back(path, timeOf(path)); }
  void addWithFolders(const fs::path& folder) {
    add(folder);
    std::error_code error;
    fs::recursive_directory_iterator it(folder, fs::directory_options::skip_permission_denied, error), end;
    for (; !error && it != end; it.increment(error))
      if (std::error_code ignored; it->is_directory(ignored)) add(it->path());
  }
  bool isEmpty() const { return times_.empty(); }
  bool isUnchanged() const {
    return std::ranges::all_of(times_, [](const auto& entry) { return timeOf(entry.first) == entry.second; });
  }

 private:
  static fs::file_time_type timeOf(const fs::path& path) {
    std::error_code ignored; /* a path that does not exist gets the earliest time */
    return fs::last_write_time(path, ignored);
  }
  std::vector<std::pair<fs::path, fs::file_time_type>> times_;
};

constexpr size_t mostLists = 8;

/* What a list is made from. */
struct Request {
  std::vector<std::string> folders;
  bool withConfiguredFolders;
  std::string environment;
  bool operator==(const Request&) const = default;
};
struct KnownList {
  Request request;
  Watched folders; /* those of the request */
  Watched sources; /* Fontconfig's files and folders */
  FontFiles fonts;
  std::atomic<std::chrono::steady_clock::time_point> checked = std::chrono::steady_clock::now();

  /* Fontconfig may have a hundred folders, so those are not looked at for each of many new threads. */
  bool isUpToDate() {
    if (sources.isEmpty() || !folders.isUnchanged()) return false;
    const auto now = std::chrono::steady_clock::now();
    if (now - checked.load() < std::chrono::seconds(1)) return true;
    checked = now;
    return sources.isUnchanged();
  }
};
using KnownListRef = std::shared_ptr<KnownList>;

/* The variables that tell Fontconfig where its configuration and the user's fonts are. */
std::string fontconfigEnvironment() {
  std::string values;
  for (const char* name : {"HOME", "XDG_DATA_HOME", "XDG_CONFIG_HOME", "FONTCONFIG_FILE", "FONTCONFIG_PATH",
                           "FONTCONFIG_SYSROOT"}) {
    const char* value = std::getenv(name);
    values.append(value ? value : "").push_back('\n');
  }
  return values;
}

std::vector<FontFile> fontsOf(FcConfig* config, const std::vector<std::string>& folders) {
  for (const std::string& folder : folders)
    FcConfigAppFontAddDir(config, reinterpret_cast<const FcChar8*>(folder.c_str()));
  std::vector<FontFile> found;
  const FcFontSet* fonts = FcConfigGetFonts(config, FcSetApplication);
  for (int i = 0; fonts && i < fonts->nfont; ++i) {
    FcPattern* pattern = fonts->fonts[i];
    FontFile font = {0,
                     textOf(pattern, FC_FILE),
                     0,
                     textOf(pattern, FC_POSTSCRIPT_NAME),
                     textOf(pattern, FC_FAMILY),
                     textOf(pattern, FC_FONTFORMAT),
                     hasEuroSign(pattern)};
    FcBool scalable = FcFalse;
    FcPatternGetInteger(pattern, FC_INDEX, 0, &font.index);
    FcPatternGetBool(pattern, FC_SCALABLE, 0, &scalable);
    const bool isInstance = font.index > 0xFFFF; /* a named instance of a variable font */
    if (!scalable || isInstance || font.name.empty() || font.path.empty()) continue;
    while (font.folder < folders.size() && !font.path.starts_with(folders[font.folder])) ++font.folder;
    found.push_back(std::move(font));
  }
  std::ranges::sort(found, {}, [](const FontFile& font) {
    return std::tuple(font.folder, font.isOld(), std::string_view(font.path), font.index);
  });
  return found;
}

/* Fontconfig takes what it cannot open for missing, and would find no fonts while too many files are open. So
 * this makes sure of as many descriptors as a search of nested folders holds at a time. */
void requireDescriptors() {
  std::array<os::Descriptor, 4> files;
  for (os::Descriptor& file : files) {
    file = os::Descriptor(::open("/", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!file) raiseShortage(errno);
  }
}

KnownListRef makeList(const Request& request) {
  requireDescriptors();
  const auto made = std::make_shared<KnownList>();
  made->request = request;
  made->fonts = std::make_shared<std::vector<FontFile>>();
  const std::unique_ptr<FcConfig, decltype(&FcConfigDestroy)> config(FcInitLoadConfig(), FcConfigDestroy);
  if (!config) return made;
  /* The times are taken first, so that a change during the scan is noticed by the next caller. */
  for (const fs::path file : textsOf(FcConfigGetConfigFiles(config.get()))) {
    made->sources.add(file);
    made->sources.add(file.parent_path());
  }
  std::vector<std::string> folders = request.folders;
  for (const std::string& folder : folders) made->folders.addWithFolders(folder);
  if (request.withConfiguredFolders) {
    for (const std::string& folder : textsOf(FcConfigGetFontDirs(config.get()))) {
      if (std::ranges::count(folders, folder) > 0) continue;
      folders.push_back(folder);
      made->sources.addWithFolders(folder);
    }
  }
  made->fonts = std::make_shared<std::vector<FontFile>>(fontsOf(config.get(), folders));
  return made;
}

}  // namespace

FontFiles listFontFiles(const std::vector<std::string>& folders, bool withConfiguredFolders) {
  static std::mutex mutex;
  static auto& known = *new std::vector<KnownListRef>;
  const Request request = {folders, withConfiguredFolders, fontconfigEnvironment()};
  const auto find = [&] {
    return std::ranges::find_if(known, [&](const KnownListRef& list) { return list->request == request; });
  };
  KnownListRef old;
  {
    const std::lock_guard hold(mutex);
    if (const auto found = find(); found != known.end()) old = *found;
  }
  if (old && old->isUpToDate()) return old->fonts;

  /* One thread at a time: Fontconfig shares state between all its configurations. */
  const std::lock_guard hold(mutex);
  const auto found = find();
  if (found != known.end() && *found != old) return (*found)->fonts; /* another thread has just made it */
  if (found != known.end())
    known.erase(found);
  else if (known.size() == mostLists)
    known.erase(known.begin());
  return known.emplace_back(makeList(request))->fonts;
}

}  // namespace tovk::gv
