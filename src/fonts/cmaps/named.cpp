#include "fonts/cmaps/named.h"

#include <fcntl.h>

#include <algorithm>
#include <filesystem>

#include "fonts/cmaps/builder.h"
#include "fonts/cmaps/parser.h"
#include "fonts/error_codes.h"
#include "fonts/font_sets.h"
#include "fonts/matching/font_names.h"
#include "fonts/state.h"
#include "support/files/shortage.h"
#include "support/os/file.h"
#include "support/os/module.h"
#include "support/streams/kinds.h"
#include "support/thread_block.h"

namespace tovk {
namespace {

namespace fs = std::filesystem;

constexpr int deepestFolder = 4;

/* The folders with CMaps also hold many font files, which the scan skips without opening them. */
bool isFontFile(const fs::path& path) {
  static constexpr std::string_view endings[] = {".ttf", ".ttc", ".otf", ".otc", ".pfb",
                                                 ".pfa", ".pfm", ".afm", ".t1",  ".gz"};
  return std::find(std::begin(endings), std::end(endings), path.extension().string()) != std::end(endings);
}

constexpr size_t headSize = 4000, longestName = 99; /* in bytes */

/* Returns the CMapName that a file declares in `head`, its first bytes; empty if the file is not a CMap. */
std::string_view CMapFileGetName(std::string_view head) {
  constexpr std::string_view key = "/CMapName";
  const size_t at = head.find(key);
  if (at == head.npos) return {};
  const size_t slash = head.find('/', at + key.size());
  if (slash == head.npos) return {};
  head.remove_prefix(slash + 1);
  return head.substr(0, std::min<size_t>(head.find_first_of(" \t\r\n"), longestName));
}

/* Returns false for a file that cannot be opened. Raises for a shortage. */
bool openFile(const char* path, os::Descriptor& file) {
  const int error = os::open(path, O_RDONLY, file);
  raiseShortage(error);
  return !error;
}

void CMapFileRegister(const fs::path& path) {
  char head[headSize];
  size_t size = 0;
  os::Descriptor file;
  if (!openFile(path.c_str(), file) || os::readAt(file.get(), head, sizeof head, 0, size)) return;
  const std::string_view name = CMapFileGetName({head, size});
  if (!name.empty()) block().fonts->cmapFiles.try_emplace(String(name), path.string());
}

void CMapFolderWalk(const fs::path& folder) {
  std::error_code error;
  Vector<fs::path> files;
  for (fs::recursive_directory_iterator it(folder, fs::directory_options::skip_permission_denied, error), end;
       !error && it != end; it.increment(error)) {
    if (it.depth() >= deepestFolder) it.disable_recursion_pending();
    std::error_code ignored;
    if (it->is_regular_file(ignored) && !isFontFile(it->path())) files.push_back(it->path());
  }
  raiseShortage(error.value());
  std::sort(files.begin(), files.end()); /* so that every run finds the same file first */
  for (const fs::path& path : files) CMapFileRegister(path);
}

void CMapFolderScan() {
  for (const String& home : {libraryFolder(), executableFolder()})
    for (const char* folder : {"/../Resource/CMap", "/CMap"}) CMapFolderWalk((home + folder).c_str());
  for (const String& folder : FontResourceFolders()) CMapFolderWalk(folder);
}

std::shared_ptr<const PDCMap> makeIdentity(std::string_view name) {
  CMapBuilder builder;
  CMapBuilderAddCodeSpace(builder, 0, 0xFFFF, 2);
  CMapBuilderAddRange(builder, 0, 0xFFFF, 2, 0, 2, CMapKind::cid);
  std::shared_ptr<PDCMap> made = CMapBuilderFinish(builder);
  made->name = name;
  made->registry = "Adobe";
  made->ordering = "Identity";
  made->vertical = name.back() == 'V' || name.back() == 'v';
  return made;
}

bool isIdentity(std::string_view name) {
  constexpr std::string_view prefix = "identity-";
  return name.size() > prefix.size() && equalsIgnoringCase(name.substr(0, prefix.size()), prefix);
}

}  // namespace

Vector<uint8_t> CMapFileRead(std::string_view name) {
  FontState& state = *block().fonts;
  if (state.cmapFiles.empty()) {
    auto forget = onFailure([&] { state.cmapFiles.clear(); }); /* later calls would take a part for all */
    CMapFolderScan();
  }
  const auto found = state.cmapFiles.find(String(name));
  os::Descriptor file;
  int64_t size = 0;
  if (found == state.cmapFiles.end() || !openFile(found->second.c_str(), file) ||
      os::sizeOf(file.get(), size) || size <= 0)
    return {};
  Vector<uint8_t> data(static_cast<size_t>(size));
  size_t read = 0;
  const bool isWhole = !os::readAt(file.get(), data.data(), data.size(), 0, read) && read == data.size();
  return isWhole ? data : Vector<uint8_t>();
}

void CMapFileCacheFree() {
  FontState& state = *block().fonts;
  state.cmapFiles.clear();
  state.cmaps.clear();
}

std::shared_ptr<const PDCMap> PDCMapAcquireByName(std::string_view name) {
  auto& known = block().fonts->cmaps;
  /* The new entry stays null while the CMap loads, so a CMap that names itself in usecmap fails. */
  const auto entry = known.try_emplace(String(name));
  std::shared_ptr<const PDCMap>& cmap = entry.first->second;
  /* A damaged CMap stays cached as a null entry. After other failures, such as lack of memory, `forget`
   * removes the entry. */
  auto forget = onFailure([&] { known.erase(String(name)); });
  if (entry.second && isIdentity(name)) {
    cmap = makeIdentity(name);
  } else if (entry.second) {
    const Vector<uint8_t> data = CMapFileRead(name);
    unlessDamaged([&] {
      if (!data.empty()) cmap = CMapParse(*BXMemReadStmNew(data.data(), data.size()));
    });
  }
  forget.dismiss();
  require(cmap != nullptr, err::noCMap);
  return cmap;
}

}  // namespace tovk
