/* Writes a linearized file: one whose first page can be shown while the rest is still arriving. Its
 * objects form two parts: the first part for the first page, and the main part.
 *
 * The front of the file (the linearization dictionary, the first cross-reference section and the hint
 * stream) holds offsets of what follows, and those depend on the front's own length. So the objects are
 * written into temporary files, and the front is regenerated until its length is stable. */
#pragma once

#include "save/linearized/hint_tables.h"
#include "save/linearized/hints.h"
#include "save/saver.h"
#include "support/streams/kinds.h"

namespace tovk {

class KelLinearizedSaver final : public KelSaver {
 public:
  KelLinearizedSaver(KelDoc doc, IOStm output, const KelSaveRequest& request);
  void Save() override;

 private:
  class PieceScope;
  /* The pieces that are regenerated until their lengths are stable. */
  struct Front {
    size_t dictionarySpace = 100, xrefSpace; /* bytes reserved for `dictionary` and `firstXref` */
    Vector<uint8_t> dictionary, firstXref, hints, mainXref;
  };

  void takeNumbers();
  uint64_t KelLinWriteSection(LinPart& part, ScratchStm& section);
  void KelLinWriteXRefStream();
  bool makeFront(Front& front);
  /* Calls `write` and returns the bytes that it writes. `offset` is the file offset that those bytes will
   * have. */
  template <class F>
  Vector<uint8_t> makePiece(uint64_t offset, F&& write);
  LinearizationParams KelLinFillLinearizationDict(const Front& front) const;
  /* In these two, `start` is the file offset of the hint stream. */
  LinPositions KelLinFillObjectOffsets(uint64_t start) const;
  void KelLinWriteHintStream(uint64_t start);
  void KelLinWriteMainXref(uint64_t firstXref);
  void KelLinWriteFirstPageXref(uint64_t mainXref);
  /* Whether the object belongs to the front, and to neither part. */
  bool isFront(uint32_t number) const {
    return number == ordering_.dictionary || number == ordering_.hintStream;
  }
  void movePart(const LinPart& part, uint64_t from, uint64_t to);
  void reportPositions() const;

  LinOrdering& ordering_;
  /* The lowest object number of the first part; the main part has the numbers below this one. */
  const uint32_t firstNumber_;
  uint64_t head_ = 0;                         /* the file offset just past the header */
  uint64_t firstLength_ = 0, mainLength_ = 0; /* bytes in the first and the main part */
  /* The file offsets of the two parts, which the object offsets in `places` currently include. */
  uint64_t firstStart_ = 0, mainStart_ = 0;
  uint32_t hybridStream_ = 0; /* the object number of the XRefStm; 0 for none */
  Vector<uint32_t> lengths_;  /* bytes in each object, by its number in the file */
};

}  // namespace tovk
