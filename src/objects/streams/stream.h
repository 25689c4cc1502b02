/* Stream objects: a dictionary, and where the bytes are. The bytes themselves are never held in memory. */
#pragma once

#include "objects/document.h"
#include "objects/lifetime.h"

namespace tovk {

/* A range of a file, or a client's stream that is read on demand. */
struct KelStreamSource {
  IOStm stream; /* set for a client's stream */
  BXFile file = nullptr;
  uint64_t start = 0;
  uint64_t length = 0;
};

struct KelStreamRec : KelValueRec {
  int64_t memorySize() const override { return 88; }
  void clear() override { KelObjAdoptIntoContainer(&dictionary, kelNullObj, false); }

  uint64_t position = 0; /* of the first byte, as KelStreamPos reports it */
  uint64_t written = 0;  /* of the first byte, where the stream was last written */
  KelStreamSource source;
  KelObj dictionary = {};
  KelObj encodeParams = {};
  bool isObjStm = false;
  bool inCollection = false;   /* an object stream that was written for a collection */
  bool encodeOnOutput = false; /* the source is not encoded yet */
  bool byReference = false;
};

KelObj KelNewStreamInternal(KelDoc doc, IOStm source, int64_t start, bool encode, KelObj dictionary,
                            KelObj encodeParams, int64_t length, bool byReference);
KelObj KelNewEmptyStream(KelDoc doc);
void KelStreamSetDataInternal(KelObj stream, IOStm source, int64_t start, bool encode, KelObj dictionary,
                              KelObj encodeParams, int64_t length, bool byReference);
bool KelStreamIsByReference(KelObj stream);
bool KelStreamIsXRefStream(KelObj obj);
bool KelStreamIsObjStm(KelObj obj);
IOStm KelStreamGetDataStm(KelObj stream, uint32_t mode);
int32_t KelStreamReadData(KelObj stream, void* buffer, int32_t size); /* decoded, from the start */
KelObj KelReadInlineImageDict(KelDoc doc, IOStm source);
KelObj KelNewObjStm(KelDoc doc); /* empty, for a save to fill */

}  // namespace tovk
