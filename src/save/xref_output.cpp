/* What follows the objects: cross-reference tables and streams, and trailers. */
#include <algorithm>
#include <charconv>

#include "filters/filters.h"
#include "save/saver.h"
#include "support/atoms.h"
#include "support/files/error_codes.h"
#include "support/streams/kinds.h"
#include "support/streams/tokens.h"
#include "support/strings.h"

namespace tovk {
namespace {

/* Writes one entry of a cross-reference table, such as "0000012345 00000 n", with its line end. */
void writeRow(BXStmRec& output, uint64_t where, uint32_t generation, char kind) {
  char row[] = "0000000000 00000 n\r\n";
  auto put = [](char* last, uint64_t value) {
    for (; value; value /= 10) *last-- = static_cast<char>('0' + value % 10);
  };
  put(row + 9, where);
  put(row + 15, generation);
  row[17] = kind;
  output.Write(row, 20);
}

/* Returns the index just past the run of consecutive numbers that begins at index `first`. */
size_t endOfRun(const Vector<uint32_t>& numbers, size_t first) {
  size_t end = first + 1;
  while (end < numbers.size() && numbers[end] == numbers[end - 1] + 1) ++end;
  return end;
}

/* Returns the bytes that a field of a cross-reference stream needs to hold `value`; 0 for 0. */
uint32_t LinXrefStreamByteWidth(uint64_t value) {
  uint32_t bytes = 0;
  for (; value; value >>= 8) ++bytes;
  return bytes;
}

/* The three fields of an entry in a cross-reference stream. */
struct Fields {
  uint64_t type, second, third;
};

Fields fieldsOf(uint32_t number, const KelSavedPlace& place) {
  switch (place.kind) {
    case KelSavedPlace::free: return {0, place.where, number ? place.generation : 0u};
    case KelSavedPlace::inObjStm: return {2, place.where, place.index};
    default: return {1, place.where, place.generation};
  }
}

void writeField(BXStmRec& output, uint64_t value, uint32_t width) {
  while (width-- > 0) output.PutByte(static_cast<uint8_t>(value >> 8 * width));
}

}  // namespace

/* Links the free list: each free number names the next one, and the last names object 0. */
void KelSaver::linkFree(const Vector<uint32_t>& numbers) {
  uint32_t next = 0;
  for (size_t n = numbers.size(); n-- > 0;) {
    KelSavedPlace& place = places[numbers[n]];
    if (place.kind != KelSavedPlace::free) continue;
    place.where = next;
    next = numbers[n];
  }
}

void KelSaver::KelWriteXrefTable(const Vector<uint32_t>& numbers) {
  linkFree(numbers);
  StmWriteLine(*output_, "xref");
  if (numbers.empty()) StmWriteLine(*output_, "0 0");
  /* A table lists object streams and their members as free, linked in a chain of their own. `hidden` is
   * the number of the last one listed so far. */
  uint32_t hidden = 0;
  for (size_t first = 0; first < numbers.size();) {
    size_t end = endOfRun(numbers, first);
    StmPrintf(*output_, "%u %U\n", numbers[first], uint64_t{end - first});
    for (; first < end; ++first) {
      const KelSavedPlace& place = places[numbers[first]];
      if (place.kind == KelSavedPlace::free) {
        writeRow(*output_, place.where, place.generation, 'f');
      } else if (place.kind == KelSavedPlace::atOffset) {
        require(place.where < xrefTableLimit, err::fileTooBig);
        writeRow(*output_, place.where, place.generation, 'n');
      } else {
        writeRow(*output_, std::exchange(hidden, numbers[first]), kelLastGeneration, 'f');
      }
    }
  }
}

void KelSaver::KelWriteXRefStream(Vector<uint32_t> numbers, uint64_t previous) {
  uint32_t own = NewStreamNumber();
  auto position = std::lower_bound(numbers.begin(), numbers.end(), own);
  if (position == numbers.end() || *position != own) numbers.insert(position, own);
  WriteXrefStreamAs(own, numbers, places.size(), previous, 0);
}

void KelSaver::WriteXrefStreamAs(uint32_t own, const Vector<uint32_t>& numbers, size_t size,
                                 uint64_t previous, uint32_t leastWidth) {
  places[own] = {Here(), 0, 0, KelSavedPlace::ownStream, false};
  linkFree(numbers);

  uint64_t second = 0, third = 0;
  for (uint32_t number : numbers) {
    Fields fields = fieldsOf(number, places[number]);
    second = std::max(second, fields.second);
    third = std::max(third, fields.third);
  }
  uint32_t widths[] = {std::max(LinXrefStreamByteWidth(second), leastWidth),
                       std::max(LinXrefStreamByteWidth(third), leastWidth)};
  int32_t columns = static_cast<int32_t>(1 + widths[0] + widths[1]);
  ScratchStm data;
  IOStm encoder = FlateEncodeFilterNew(data.Target(), true, {.predictor = {12, columns}});
  for (uint32_t number : numbers) {
    Fields fields = fieldsOf(number, places[number]);
    encoder->PutByte(static_cast<uint8_t>(fields.type));
    writeField(*encoder, fields.second, widths[0]);
    writeField(*encoder, fields.third, widths[1]);
  }
  encoder->Finish();

  Vector<uint8_t> text;
  KelObjWriter writer(BXVectorWriteStmNew(text));
  StmPrintf(*writer.target, "/Type/XRef/Size %U", uint64_t{size});
  if (previous) StmPrintf(*writer.target, "/Prev %U", previous);
  /* Each stream has them: some programs only look into the last one of the file. */
  KelWriteTrailerEntries(writer, doc_, true, false);
  StmPrintf(*writer.target, "/DecodeParms<</Predictor 12/Columns %d>>/Filter/FlateDecode", columns);
  if (numbers.size() != size) {
    StmWriteCString(*writer.target, "/Index[");
    for (size_t first = 0, end; first < numbers.size(); first = end) {
      end = endOfRun(numbers, first);
      StmPrintf(*writer.target, "%s%u %U", first ? " " : "", numbers[first], uint64_t{end - first});
    }
    StmWriteChar(*writer.target, ']');
  }
  StmPrintf(*writer.target, "/W[1 %u %u]", widths[0], widths[1]);
  writer.target->Flush();
  WriteOwnStream(own, {reinterpret_cast<const char*>(text.data()), text.size()}, data.Read());
}

void KelSaver::KelSaveFinishClassic(const Vector<uint32_t>& numbers, uint64_t previous) {
  xrefOffset = Here();
  KelWriteXrefTable(numbers);
  KelWriteTrailer(output_, doc_, places.size(), previous ? kelPreviousOffset : kelNoPrevious, previous);
  KelWriteStartXref(*output_, xrefOffset);
}

void KelSaver::KelSaveFinishWithXRefStream(const Vector<uint32_t>& numbers, uint64_t previous) {
  xrefOffset = Here();
  KelWriteXRefStream(numbers, previous);
  KelWriteStartXref(*output_, xrefOffset);
}

void KelSaver::WriteHybridTrailer(uint64_t previous, uint64_t stream, bool infoAndID) {
  KelObjWriter writer(output_);
  StmPrintf(*output_, "trailer\n<</Size %U", uint64_t{places.size()});
  if (previous) StmPrintf(*output_, "/Prev %U", previous);
  if (stream) StmPrintf(*output_, "/XRefStm %U", stream);
  KelWriteTrailerEntries(writer, doc_, infoAndID, false);
  StmWriteLine(*output_, ">>");
}

void KelSaver::KelSaveFinishHybrid(const Vector<uint32_t>& numbers, uint64_t stream, uint64_t previous) {
  uint64_t table = Here();
  KelWriteXrefTable(numbers);
  WriteHybridTrailer(previous, 0, previous != 0);
  /* Some readers insist that each trailer is followed by a "startxref". That of an update leads nowhere, or
   * the file would seem complete here. */
  KelWriteStartXref(*output_, previous ? 0 : table);
  xrefOffset = Here();
  require(xrefOffset < xrefTableLimit, err::fileTooBig);
  StmPrintf(*output_, "xref\n0 0\n");
  WriteHybridTrailer(table, stream, true);
  KelWriteStartXref(*output_, xrefOffset);
}

}  // namespace tovk
