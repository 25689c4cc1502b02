/* Cross-reference sections: where the objects of a file are.
 *
 * xref_table.cpp and xref_stream.cpp read the two kinds, open.cpp follows the chain of sections, and
 * repair.cpp does without them. A section delivers its entries to a sink (KelXRefSink). Sections are read
 * newest first, and the first entry for an object number wins. The oldest section is usually not
 * delivered: the object table reads its records one by one, when an object is needed (KelDocLoadEntry). */
#pragma once

#include <cstdint>

#include "objects/syntax/parsed_value.h"
#include "support/streams/stream.h"

namespace tovk {

struct KelXRefEntry {
  uint64_t type;   /* 0 free, 1 in use, 2 in an object stream */
  uint64_t second; /* by `type`: the next free number, the file offset, or the object stream's number */
  uint64_t third;  /* the generation; for type 2, the index in the object stream */
};

/* Receives the entries of a section. Every method returns whether to go on. */
class KelXRefSink {
 public:
  virtual ~KelXRefSink() = default;
  virtual bool InUse(uint32_t number, uint64_t offset, uint16_t generation);
  virtual bool Free(uint32_t number, uint32_t nextFree, uint16_t generation);
  virtual bool Compressed(uint32_t number, uint32_t objStmNumber, uint32_t index);
  virtual bool OtherType(uint32_t number, const KelXRefEntry& entry);
  virtual bool Subsection(uint32_t first, uint32_t count);
  virtual bool BeginSection(uint64_t position);
  virtual bool Trailer(const ObjTree& trailer);
  virtual bool FirstEntryAt(uint64_t position);

  /* Calls the method for the entry's type. */
  bool deliver(uint32_t number, const KelXRefEntry& entry);
};

/* Fills the document's table. The first entry for a number stays, so newer sections go first. Objects before
 * the file offset `revision` are older than the section. */
class KelDocTableSink : public KelXRefSink {
 public:
  explicit KelDocTableSink(KelDoc doc, uint64_t revision = 0) : doc_(doc), revision_(revision) {}
  bool InUse(uint32_t number, uint64_t offset, uint16_t generation) override;
  bool Free(uint32_t number, uint32_t nextFree, uint16_t generation) override;
  bool Compressed(uint32_t number, uint32_t objStmNumber, uint32_t index) override;
  bool OtherType(uint32_t number, const KelXRefEntry& entry) override;

 private:
  KelDoc doc_;
  uint64_t revision_;
};

/* The lines "startxref", an offset and "%%EOF", which end a revision of the file. */
struct KelEOFRecord {
  uint64_t position;  /* file offset of the keyword "startxref" */
  uint64_t startxref; /* the number after that keyword: the file offset of a section */
  uint64_t end;       /* file offset just past "%%EOF" and one byte of white space after it, if any */
};

class KelXRefSection {
 public:
  explicit KelXRefSection(KelDoc doc) : doc(doc) {}
  virtual ~KelXRefSection() = default;
  virtual bool IsStream() const = 0;
  /* Delivers all entries to the sink, then the trailer; false when the sink stopped the enumeration. */
  virtual bool Enumerate(KelXRefSink& sink) = 0;
  /* Decodes one record of `entryLength` bytes. */
  virtual KelXRefEntry DecodeEntry(const uint8_t* bytes) const = 0;
  /* Makes the section the one that the object table reads on demand. */
  virtual void InstallAsTable() = 0;

  KelDoc doc;
  ObjTree trailer;
  KelXRefSection* previous = nullptr; /* the next older section, or null */
  uint64_t offset = 0;                /* the section's file offset, as startxref or Prev gives it */
  uint64_t firstToken = 0;            /* `offset` plus any white space before the section */
  IOStm data;                         /* holds the records; the first is at offset `entries` */
  uint64_t entries = 0;
  uint32_t entryLength = 20; /* bytes per record */
  uint32_t firstNumber = 0;  /* the first object number of the first subsection */
  uint32_t firstCount = 0;   /* the number of records in the first subsection */
  uint32_t subsections = 0;
  bool prepared = false; /* `data` and `entries` are known */
  bool damaged = false;  /* decoding `data` met an error, so that records may be wrong */
};

}  // namespace tovk
