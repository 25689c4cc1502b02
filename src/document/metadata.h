/* What a document says about itself stands in its file twice: in the information dictionary, and as XMP in
 * the catalog's Metadata stream. This keeps the two in step. Setting one sets the other; where they differ,
 * the one that was changed last wins.
 *
 * A Metadata stream that does not parse is left alone, and the information dictionary is all there is. */
#pragma once

#include <memory>

#include "document/document.h"
#include "platform/xmp/xmp.h"

namespace tovk {

bool PDInfoKeyIsStandard(BXAtom key);
bool PDInfoKeyIsDate(BXAtom key);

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
  int32_t padding = 0;  /* 0: as much as is usual */
  bool inClear = false; /* the file is encrypted, but its metadata is not */
};

/* Brings both sides up to date, with identifiers for the saved state, and writes the Metadata stream. */
void PDDocSyncXMPForSave(PDDoc doc, const MetadataOptions& options);

/* ---- Text and dates ---- */

/* Seconds since the start of 1970, UTC. */
int64_t secondsOf(const BXTimeRec& time);
XMPDateTime toXMP(const BXTimeRec& time);
String utf8FromPDFText(std::string_view text);
String pdfTextFromUTF8(std::string_view text);
String utf8FromText(BXText text);
BXText textFromUTF8(std::string_view text);

/* The whole decoded data of a stream, up to the first error. */
String readStream(KelObj stream);

}  // namespace tovk
