/*
 * Reads the version from the header text and raises it to the catalog's where that is later.
 * findHeader fills a KelHeaderInfo and leaves the document's version alone; settleVersion then
 * overwrites both version fields with it, so it has to run before KelDocTakeCatalogVersion, which
 * only raises them. While the root still needs a key, settleVersion skips the catalog.
 */
#include "objects/xref/header.h"

#include <algorithm>

#include "objects/xref/open.h"
#include "support/numbers.h"
#include "support/strings.h"
#include "support/warnings.h"

namespace tovk {
namespace {

enum VersionWarning : uint32_t { badMajorVersion = 5, badMinorVersion = 6 };

/* Tells the client's warning handlers that a version number in the header is out of range. */
void warnOfVersion(KelDoc doc, VersionWarning code) {
  constexpr uintptr_t sourceIsFile = 2;
  const struct {
    uintptr_t kind;
    BXFile file;
  } source = {sourceIsFile, doc->file};
  if (BXWarningHandlersPresent()) BXWarningDispatch(kBXWarningHeader, code, 0, 0, 0, &source);
}

}  // namespace

KelHeaderInfo findHeader(KelDoc doc, std::string_view wanted) {
  char start[1024];
  doc->input->SeekTo(0);
  // One byte is left free for the zero that stops BXParseInt32 at the end of the text.
  size_t size = doc->input->Read(start, sizeof start - 1);
  start[size] = 0;
  KelHeaderInfo header;
  header.usual = wanted == usualHeader;
  if (header.usual) header.version = {1, 6};
  size_t place = std::string_view(start, size).find(wanted);
  if (place == std::string_view::npos) return header;
  header.offset = place;
  int32_t major, minor;
  const char* point = BXParseInt32(start + place + wanted.size(), &major);
  bool isVersion = major >= 1 && major <= 0x7FFF;
  // "%PDF-1.7" is complete and gives 1.7. "%PDF-17" is incomplete, as 17 is a valid major version
  // without a point. "%PDF-0.9" counts as complete, but draws a warning and keeps 1.6.
  header.complete = !isVersion || *point == '.';
  if (!isVersion) warnOfVersion(doc, badMajorVersion);
  if (!isVersion || !header.complete) return header;
  BXParseInt32(point + 1, &minor);
  if (minor < 0 || minor > 0x7FFF) {
    warnOfVersion(doc, badMinorVersion);
  } else {
    header.version = {static_cast<uint16_t>(major), static_cast<uint16_t>(minor)};
  }
  return header;
}

void KelDocTakeCatalogVersion(KelDoc doc) {
  KelVersion stated;
  if (!KelDocGetCatalogVersion(doc, &stated)) return;
  doc->fileVersion = std::max(doc->fileVersion, stated);
  doc->version = std::max(doc->version, stated);
}

void settleVersion(KelDoc doc, const KelHeaderInfo& header) {
  doc->version = doc->fileVersion = header.version;
  if (KelObjNeedsKey(doc, doc->root)) return;
  unlessDamaged([&] { KelDocTakeCatalogVersion(doc); });
}

}  // namespace tovk
