/* Writes objects: in PDF syntax for a save, and as PostScript values for printing. */
#pragma once

#include <initializer_list>

#include "objects/document.h"

namespace tovk {

/* Callbacks that are told the offset and length at which a save wrote each object that has the flag
 * kelEntryReportPosition. At most one of the two is set. */
struct KelSaveWriteNotifier {
  void (*proc64)(KelObj obj, uint64_t offset, uint64_t length, void* clientData) = nullptr;
  void (*proc32)(KelObj obj, uint32_t offset, uint32_t length, void* clientData) = nullptr;
  void* clientData = nullptr;
  uint64_t start = 0; /* position in the output that offsets are relative to */

  void report(KelObj obj, uint64_t offset, uint64_t length) const;
};

/* Writes tokens to `target`. `separate` says that a space must come before the next word or number. */
struct KelObjWriter {
  explicit KelObjWriter(IOStm target, const KelSaveWriteNotifier* notifier = nullptr)
      : target(std::move(target)), notifier(notifier) {}

  IOStm target;
  const KelSaveWriteNotifier* notifier;
  bool separate = false;
  int depth = 0; /* current nesting depth of direct objects */
};

/* Writes an object. An indirect one gets its label and "endobj" if `withLabel` is set, and its entry
 * records the offset in the output. Strings and streams are encrypted as the output requires. */
void KelWriteObject(KelObjWriter& writer, KelObj obj, bool withLabel);
/* Most objects of a large file can be written from their text there, without loading them.
 * KelPeekForWriting parses such an object into `tree`. It returns false when the object is loaded already or
 * needs more than a copy: streams, damaged objects, encrypted documents. KelWriteUnloadedObject then writes
 * it as KelWriteObject would. */
bool KelPeekForWriting(KelIndirectEntry* entry, ObjTree& tree);
void KelWriteUnloadedObject(KelObjWriter& writer, KelIndirectEntry* entry, const ObjTree& tree,
                            bool withLabel);
/* Writes a value as an element of a container: "5 0 R", or a direct object itself. */
void KelWriteObjRef(KelObjWriter& writer, KelObj obj);

void KelWriterWriteToken(KelObjWriter& writer, std::string_view word);
void KelWriterWriteInt(KelObjWriter& writer, int64_t value);
/* Writes the keys and values of a dictionary, except the given keys. */
void KelWriteDictEntries(KelObjWriter& writer, KelObj dict, std::initializer_list<BXAtom> except = {});
/* Writes a dictionary key, with its slash. */
void KelWriteKey(KelObjWriter& writer, BXAtom key);

/* ---- The end of a cross-reference section ---- */

/* What a trailer says about the previous cross-reference section. */
enum KelPreviousMode {
  kelNoPrevious,
  kelNoPreviousNorRoot,   /* no Prev, and no Root, Info or ID either */
  kelPreviousPlaceholder, /* the key Prev with blanks, for the caller to fill in */
  kelPreviousOffset
};

/* Writes "trailer" and its dictionary. `size` is one more than the highest object number in the file; with
 * 0, neither Size nor Prev is written. `previous` is the file offset for Prev. */
void KelWriteTrailer(const IOStm& target, KelDoc doc, size_t size, KelPreviousMode mode, uint64_t previous);
/* Writes Root, Encrypt, Info and ID, as far as the document has them. With `withoutRoot`, only Encrypt. */
void KelWriteTrailerEntries(KelObjWriter& writer, KelDoc doc, bool withInfoAndID, bool withoutRoot);
/* Writes "startxref", the offset and "%%EOF", and flushes the stream. */
void KelWriteStartXref(BXStmRec& target, uint64_t offset);

/* ---- PostScript ---- */

/* Writes an object as a PostScript value, following references. With `binary`, the bytes of strings are
 * not escaped. Nothing in the library calls it. */
void KelWriteDirectObject(KelObj obj, BXStmRec& target, int32_t languageLevel, bool binary);

/* ---- Streams (streams/stream_output.cpp) ---- */

/* Writes a stream's dictionary and data. The options of a save may change its filters. */
void KelStreamWriteBody(KelObjWriter& writer, KelObj stream);
/* Writes a stream's decoded data as a PostScript string. */
void KelStreamWriteAsString(KelObj stream, BXStmRec& target, int32_t languageLevel);
/* The offset of the data's first byte in the output to which the stream was last written. Nothing in the
 * library calls it. */
uint64_t KelStreamWrittenPos(KelObj stream);

}  // namespace tovk
