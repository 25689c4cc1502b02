#include "frame/start_record.h"

#include <sys/stat.h>

#include <cstdlib>

#include "support/text/unicode.h"
#include "support/thread_block.h"

namespace tovk {
namespace {

String utf8(const char16_t* text) { return text ? writeUnicode(text, kBXTextUTF8) : String(); }

bool isFolder(const String& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

}  // namespace

const StartRecord& startRecord() { return *block().startRecord; }

void startRecordInit(const TOVKInitRec& given) {
  StartRecord& record = *(block().startRecord = new StartRecord);
  for (int32_t i = 0; given.folders && i < given.folderCount; ++i)
    if (given.folders[i] && *given.folders[i])
      record.folders.push_back(
          {utf8(given.folders[i]), utf8(given.secondFolders ? given.secondFolders[i] : nullptr)});
  if (!(given.flags & kTOVKInitNoSystemFonts)) {
    for (String& folder : TOVKFontDirsDiscover()) record.folders.push_back({std::move(folder), {}});
    /* If TOVK_DATA_DIR is set, Fontconfig's font folders are not searched. */
    record.usesConfiguredFonts = !std::getenv("TOVK_DATA_DIR");
  }
  record.fontPath = utf8(given.fontPath);
  record.secondFontPath = utf8(given.secondFontPath);
  if (given.plugInReporter) record.plugInReporter = *given.plugInReporter;
}

void startRecordTerm() {
  delete block().startRecord;
  block().startRecord = nullptr;
}

Vector<String> TOVKFontDirsDiscover() {
  const char* data = std::getenv("TOVK_DATA_DIR");
  Vector<String> folders;
  for (const char* name : {"/fonts", "/poppler/cMap"}) {
    String path = String(data ? data : TOVK_DATA_DIR) + name;
    if (isFolder(path)) folders.push_back(std::move(path));
  }
  return folders;
}

}  // namespace tovk
