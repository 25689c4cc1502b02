/* For documents whose file the client delivers in pieces, as in a download (kBXFileServedInPieces). These
 * functions ask the client for bytes before they are needed. The first three need the hint tables of a
 * linearized file, and do nothing for any other file. On a local file all do nothing.
 *
 * To see what is requested when, name a log: PDPrefSet(BXAtomFromString("ReadAheadLog"), "requests.log").
 * Each request then adds two lines to the file of this name in $XDG_DATA_HOME, or else in ~/.local/share: the
 * name of the function, and "Done". The name must stay valid, and have no "/"; NULL ends the log. */
#ifndef TOVK_PD_READ_AHEAD_H
#define TOVK_PD_READ_AHEAD_H

#include "tovk/pd/types.h"

enum {
  kPDReadAheadForm = 0x1,
  kPDReadAheadWholeFile = 0x2,
  kPDReadAheadPageLabels = 0x4,
  kPDReadAheadStructure = 0x8,
  kPDReadAheadRenditions = 0x10
};

/* Requests the objects that the kPDReadAhead flags name, each kind once. If the interactive form, the
 * structure or the renditions are named but absent or already requested, the remaining flags are ignored. So
 * request each of these three in a call of its own. */
TOVK_API void PDDocReadAhead(PDDoc doc, uint32_t flags);
/* Requests the objects of `count` pages, starting at the index `first`. */
TOVK_API void PDDocReadAheadPages(PDDoc doc, int32_t first, int32_t count);
/* Requests the data of an embedded file stream. */
TOVK_API void PDDocReadAheadEmbeddedFile(PDDoc doc, KelObj stream);
/* Requests every byte that has not arrived. The file need not be linearized. */
TOVK_API void PDDocRequestEntireFile(PDDoc doc);
/* The same as PDDocRequestEntireFile; the pages are ignored. */
TOVK_API void PDDocRequestPages(PDDoc doc, int32_t first, int32_t count);

#endif
