/* Stream objects: a dictionary, and where the bytes are. The bytes themselves are never held in memory. */
#pragma once

#include "objects/document.h"
#include "objects/lifetime.h"

namespace tovk {

/* A range of a file, or a client's stream that is read on demand. */
struct KelStreamSource {
  IOStm stream; /* the client's stream; null when the data is in `file` */
  BXFile file = nullptr;
  uint64_t start = 0;
  uint64_t length = 0;
};

struct KelStreamRec : KelValueRec {
  int64_t memorySize() const override { return 88; }
  void clear() override { KelObjAdoptIntoContainer(&dictionary, kelNullObj, false); }

  /* The offset of the data's first byte in its source; KelStreamPos returns it. */
  uint64_t position = 0;
  /* The offset of the data's first byte in the output to which this stream was last written. */
  uint64_t written = 0;
  KelStreamSource source;
  KelObj dictionary = {};
  KelObj encodeParams = {};
  bool isObjStm = false;
  bool inCollection = false;   /* this object stream is among the `streams` of a collection */
  bool encodeOnOutput = false; /* the source holds decoded data, which is encoded when it is written */
  bool byReference = false;
};

/* KelNewStream64 and KelStreamSetData (tovk/kel.h) for a source that is an IOStm. */
KelObj KelNewStreamInternal(KelDoc doc, IOStm source, int64_t start, bool encode, KelObj dictionary,
                            KelObj encodeParams, int64_t length, bool byReference);
void KelStreamSetDataInternal(KelObj stream, IOStm source, int64_t start, bool encode, KelObj dictionary,
                              KelObj encodeParams, int64_t length, bool byReference);
KelObj KelNewEmptyStream(KelDoc doc);
/* Whether the data is read from the client's stream on demand, and was not copied. */
bool KelStreamIsByReference(KelObj stream);
/* These return false for an object that is no stream. */
bool KelStreamIsXRefStream(KelObj obj);
bool KelStreamIsObjStm(KelObj obj);
/* Whether `obj` is an object stream or a cross-reference stream. A save never copies those; it makes its
 * own. */
inline bool isFileStructure(KelObj obj) { return KelStreamIsObjStm(obj) || KelStreamIsXRefStream(obj); }
/* Opens the data for reading. `mode` is one of the KelStmMode values of tovk/kel.h. */
IOStm KelStreamGetDataStm(KelObj stream, uint32_t mode);
/* Opens the stream's own decoded data for a reader of tokens, who stops at limits::contentBytes: see
 * BXStmRec::mostBytes. */
IOStm KelStreamOpenTokens(KelObj stream);
/* Reads up to `size` bytes from the start of the decoded data, and returns how many it read. Nothing in the
 * library calls it. */
int32_t KelStreamReadData(KelObj stream, void* buffer, int32_t size);
/* Reads the entries of an inline image from after BI through ID, and returns them as a direct dictionary. */
KelObj KelReadInlineImageDict(KelDoc doc, IOStm source);
KelObj KelNewObjStm(KelDoc doc); /* an empty object stream, for a save to fill */

}  // namespace tovk
