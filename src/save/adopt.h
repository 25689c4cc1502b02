/* Adoption: after a save, the document continues with the file that was written. See adopt.cpp. */
#pragma once

#include "save/saver.h"

namespace tovk {

class KelAdoption : NotCopied {
 public:
  /* Reads the finished file, which may be the document's own. The document stays as it is. */
  KelAdoption(KelDoc doc, KelSaver& saver, BXFile file, bool full);
  ~KelAdoption() { forgetUpdate(); }

  /* Binds the document to the file, with the object numbers that the save gave out. */
  void Commit();

 private:
  struct Stream {
    KelIndirectEntry* entry;
    uint64_t data, length;
    /* The stream's dictionary as written in the new file; null unless the save may have changed the
     * filters. */
    std::unique_ptr<ObjTree> dictionary;
  };

  /* Where an object is in the new file. One that a client's file system made after the save is nowhere. */
  const KelSavedPlace& placeOf(uint32_t fileNumber) const;
  void announceDrops();
  void readSections(BXFile file);
  void readUpdate();
  void forgetUpdate();
  bool mayHaveNewFilters(KelObj dict) const;
  void readStreams();
  void makeRoom();
  void renumber();
  void emptyCollections();
  void takeFile();
  void takeSections();
  void KelDocAdoptRenumbering();
  void KelDocRebindStreams(BXFile oldFile);
  void takeStream(const Stream& stream);
  void restoreCollection(const KelSaveGroup& group);

  KelDoc doc_;
  KelSaver& saver_;
  const bool full_;
  const uint32_t size_;   /* the size of the document's object table before the save */
  KelDocument fileState_; /* holds the new file's cross-reference sections until Commit */
  /* The newest section, if the file is the document's own with an update: then the document has all sections,
   * and fileState_ has none. Null after Commit. */
  KelXRefSection* update_ = nullptr;
  uint64_t updateStart_ = 0; /* file offset of the first section that the update added */
  Vector<Stream> streams_;   /* the streams that are loaded */
  Vector<uint32_t> numbers_; /* table index by object number in the new file */
};

}  // namespace tovk
