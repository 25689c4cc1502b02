/* The header of a file, and the document's version: that of the header, or a later one in the catalog. */
#pragma once

#include "objects/document.h"

namespace tovk {

inline constexpr std::string_view usualHeader = "%PDF-";

struct KelHeaderInfo {
  uint64_t offset = 0; /* of the header text in the file */
  KelVersion version;
  bool usual = false;    /* the header text is "%PDF-" */
  bool complete = false; /* the text was found, and no valid major version lacks its point */
};

/* Searches the first kilobyte of the file for the header text `wanted`, which junk may precede. A
 * malformed PDF version counts as 1.6. */
KelHeaderInfo findHeader(KelDoc doc, std::string_view wanted);

/* Sets the document's version. A damaged catalog is ignored here, since it is reported when it is used. */
void settleVersion(KelDoc doc, const KelHeaderInfo& header);

/* Increases the document's version to the catalog's Version, if that is later than the header's. In an
 * encrypted file the catalog may be readable only with the key. */
void KelDocTakeCatalogVersion(KelDoc doc);

}  // namespace tovk
