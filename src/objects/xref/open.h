/* Opening a file: the header, the last cross-reference section and the chain of older ones, and the scan that
 * rebuilds the table of a damaged file. Objects are not read; the table learns where they are. */
#pragma once

#include "objects/document.h"
#include "objects/xref/xref_section.h"

namespace tovk {

/* Opens a document after KelDocSetFile. `header` is the text that the file begins with, null for "%PDF-";
 * a file with any other header is always scanned for its objects. `xrefOffset` is the file offset of the
 * newest cross-reference section; with 0, the last "startxref" gives it. */
void KelDocOpen(KelDoc doc, const char* header, bool repair, uint64_t xrefOffset);

/* Returns the cross-reference section at a file offset. Each section is read once and kept by the
 * document. */
KelXRefSection* KelDocGetXrefSection(KelDoc doc, uint64_t offset);
/* Call for each trailer with its length in bytes. Raises when the total is too high for a sound file: in a
 * hostile one, thousands of trailers can share their text. */
void KelDocCountTrailer(KelDoc doc, uint64_t bytes);

/* In a hybrid file, the section that a table's XRefStm names: it lists the objects that the table hides
 * from old readers as free. Null for other sections. */
KelXRefSection* KelXRefSectionBeside(KelXRefSection& section);
/* Enumerates the entries of a section, after those of its XRefStm; false when the sink stopped it. */
bool KelXRefSectionEnumerate(KelXRefSection& section, KelXRefSink& sink);

/* Returns the file offset of the last cross-reference section, or the file's length if the document was
 * repaired. Each update of the file changes it, but one that broke off does not. */
uint64_t KelDocLastXrefOffset(KelDoc doc);

/* Binds the document to the file that a save has written, whose newest section is at `offset`. */
void KelDocLoadXrefSectionAt(KelDoc doc, uint64_t offset);
void KelDocLoadXrefAtStoredPos(KelDoc doc);

/* Makes the object table read the section's records when they are needed. */
void KelDocInstallLazyXref(KelXRefSection& section);

/* ---- The two kinds of section ---- */

std::unique_ptr<KelXRefSection> KelXRefTableSectionNew(KelDoc doc, uint64_t offset, uint64_t firstToken);
std::unique_ptr<KelXRefSection> KelXRefStreamSectionNew(KelDoc doc, uint64_t offset, uint64_t firstToken);

/* These make the main cross-reference section of a linearized file, which is not read until an object
 * needs it. It covers the numbers from 0 up to the Size in the first-page trailer. `offset` is the file
 * offset of the section, `entries` that of a table's first record. */
std::unique_ptr<KelXRefSection> KelXRefTableSectionAt(KelDoc doc, uint64_t entries, uint64_t offset);
std::unique_ptr<KelXRefSection> KelXRefStreamSectionAt(KelDoc doc, uint64_t offset);

/* Returns the object number with which the label at a file offset begins; -1 when there is no number. */
int64_t KelDocNumberAt(KelDoc doc, uint64_t offset);

/* Opens the data of a stream that was parsed but not loaded as an object. Image filters are not allowed. */
IOStm KelOpenParsedStream(KelDoc doc, const ObjTree& stream);

/* ---- What a trailer says ---- */

/* Sets the document's ID from a trailer's ID entry. Returns false unless `id` is an array of two strings. */
bool KelDocSetIDFromParsed(KelDoc doc, ObjValue id);

/* Whether the object lies in an object stream of an encrypted file. Until the document has its key, such an
 * object cannot be read. */
bool KelObjNeedsKey(KelDoc doc, KelObj obj);

/* ---- Repair ---- */

/* Rebuilds the object table by scanning the file for labels. */
void KelDocRepair(KelDoc doc);
/* Call when the key of an encrypted document is set. If the document was repaired and has object streams,
 * which only the key makes readable, this rebuilds the table with their members, and finds the catalog. */
void KelDocFinishRepair(KelDoc doc);
/* Links the free numbers in increasing order. */
void KelRepairRebuildFreeList(KelDoc doc);

}  // namespace tovk
