/* What a document says about itself stands in its file twice: in the information dictionary, and as XMP in
 * the catalog's Metadata stream. This keeps the two in step. Setting one sets the other; where they differ,
 * the one that was changed last wins.
 *
 * A Metadata stream that does not parse is left alone, and the information dictionary is all there is. */
#pragma once

#include "document/document.h"
#include "document/metadata/xmp_values.h"

namespace tovk {

/* The document's XMP, read or made from its information; null when the packet is broken. */
TXMPMeta* PDDocGetXMPMetaCache(PDDoc doc);
/* The information dictionary, made when there is none. */
KelObj PDDocGetOrCreateInfoDict(PDDoc doc);

/* Sets a string of the information dictionary, and the XMP property that stands for it. */
void PDDocSetInfoString(PDDoc doc, const char* key, std::string_view value);
void PDDocSetXMPMetadataDate(PDDoc doc, const BXTimeRec& time);

/* ---- For a save ---- */

struct MetadataOptions {
  bool packet = true;   /* a packet that can be changed in place */
  int32_t padding = 0;  /* in bytes; 0 is the default */
  bool inClear = false; /* the file is encrypted, but its metadata is not */
};

/* Brings both sides up to date, with identifiers for the saved state, and writes the Metadata stream. */
void PDDocSyncXMPForSave(PDDoc doc, const MetadataOptions& options);

}  // namespace tovk
