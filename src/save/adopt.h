/* A document goes on with the file that was saved: see adopt.cpp. */
#pragma once

#include "save/saver.h"

namespace tovk {

class KelAdoption {
 public:
  /* Reads the finished file, which may be the document's own. The document stays as it is. */
  KelAdoption(KelDoc doc, KelSaver& saver, BXFile file, bool full);
  KelAdoption(const KelAdoption&) = delete;
  KelAdoption& operator=(const KelAdoption&) = delete;

  /* Binds the document to the file. The numbers that the save gave out are its own now. */
  void Commit();

 private:
  struct Stream {
    KelIndirectEntry* entry;
    uint64_t data, length;
    std::unique_ptr<ObjTree> dictionary; /* where it may have changed */
  };

  void readSections(BXFile file);
  bool mayHaveNewFilters(KelObj dict) const;
  void readStreams();
  void makeRoom();
  void numberAnew();
  void takeFile();
  void takeNumbers();
  void takeStreams(BXFile oldFile);
  void takeStream(const Stream& stream);
  void restoreCollection(const KelSaveGroup& group);

  KelDoc doc_;
  KelSaver& saver_;
  const bool full_;
  const uint32_t size_;      /* of the document's table before the save */
  KelDocument fileState_;    /* what a document that was just opened knows of the file */
  Vector<Stream> streams_;   /* those in memory */
  Vector<uint32_t> numbers_; /* by the new number in the file: that in the document */
};

}  // namespace tovk
