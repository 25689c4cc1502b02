/* A document's metadata is stored twice: in the information dictionary, and as XMP in the catalog's
 * Metadata stream. These functions keep the two in sync. Setting one sets the other; where they differ,
 * the one that was changed last wins. What nobody sets stays as the file has it, even where the two differ:
 * the library must not take away what another program wrote.
 *
 * A Metadata stream that does not parse is left unchanged, and only the information dictionary is used. */
#pragma once

#include "document/document.h"
#include "document/metadata/xmp_values.h"

namespace tovk {

/* Returns the document's XMP, parsed or built from the information dictionary; null if the packet is
 * damaged. Raises if the catalog's Metadata entry is not a stream. The document owns it. */
TXMPMeta* PDDocGetXMPMetaCache(PDDoc doc);
/* Takes over what a client has changed in the catalog's packet, before `stream` with the new packet replaces
 * the old one. What the client has left as it was may have changed in the information dictionary, or since
 * the last save, and stays so. Does nothing if the new packet is damaged. */
void PDDocTakePacket(PDDoc doc, std::string_view packet, KelObj stream);
/* Returns the information dictionary, creating it if necessary. */
KelObj PDDocGetOrCreateInfoDict(PDDoc doc);

/* Sets a string of the information dictionary, and the corresponding XMP property. */
void PDDocSetInfoString(PDDoc doc, const char* key, std::string_view value);
void PDDocSetXMPMetadataDate(PDDoc doc, const BXTimeRec& time);

/* ---- For a save ---- */

struct MetadataOptions {
  bool packet = true;   /* write a padded XMP packet that can be edited in place */
  int32_t padding = 0;  /* in bytes; 0 selects the default padding */
  bool inClear = false; /* the file is encrypted, but its metadata is not */
};

/* Sets the document and instance IDs, and writes the XMP into the Metadata stream. */
void PDDocSyncXMPForSave(PDDoc doc, const MetadataOptions& options);

}  // namespace tovk
