/* Copying a file through streams against plain read and write, and numbers as text against std::to_chars. */
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <vector>

#include "measure.h"
#include "support/memory.h"
#include "support/streams/kinds.h"
#include "support/streams/tokens.h"

using namespace tovk;

namespace {

// Compares the library's streams with plain system calls for copying a file, and with
// std::to_chars for writing numbers. Each copying function opens its own files, and compareCopies
// runs all three over one generated input. compareNumbers is given a pair of writers and runs both
// over the same numbers into the same buffer.
constexpr size_t fileSize = 100'000'000;
constexpr size_t pieceSize = 102400;

BXFile openFile(const char* path, uint16_t mode) {
  BXPathName name = BXPathFromPlatformPath(path);
  BXFile file = nullptr;
  if (BXFileSysOpenFile64(nullptr, name, mode, &file)) std::exit(2);
  BXFileSysReleasePathName(nullptr, name);
  return file;
}

void copyPlain(const char* from, const char* to) {
  static char piece[pieceSize];
  int in = ::open(from, O_RDONLY), out = ::open(to, O_WRONLY | O_CREAT | O_TRUNC, 0600);
  // Zero ends the loop at the end of the file. A failed open needs no check of its own: its -1
  // makes read or write fail, which exits, as does a short write.
  while (ssize_t count = read(in, piece, sizeof piece)) {
    if (count < 0 || write(out, piece, static_cast<size_t>(count)) != count) std::exit(2);
  }
  close(in);
  close(out);
}

void copyStreams(const char* from, const char* to) {
  IOStm target = BXFileWriteStmNew(openFile(to, kBXFileWrite | kBXFileCreate), 0, true);
  IOStm source = BXFileReadStmNew(openFile(from, kBXFileRead), 0, true);
  IOStmCopyBytes(toTheEnd, *source, target.get());
  target->Finish();
}

void copyByBytes(const char* from, const char* to) {
  IOStm target = BXFileWriteStmNew(openFile(to, kBXFileWrite | kBXFileCreate), 65536, true);
  IOStm source = BXFileReadStmNew(openFile(from, kBXFileRead), 65536, true);
  // The byte is an int so that the negative value at the end stays distinct from byte 255.
  for (int byte; (byte = source->GetByte()) >= 0;) target->PutByte(static_cast<uint8_t>(byte));
  target->Finish();
}

void compareCopies() {
  const char* from = "/dev/shm/bench-streams-in.tmp"; /* memory: a disk would be measured, not us */
  const char* to = "/dev/shm/bench-streams-out.tmp";
  {
    IOStm made = BXFileWriteStmNew(openFile(from, kBXFileWrite | kBXFileCreate), 0, true);
    for (size_t i = 0; i < fileSize; ++i) made->PutByte(static_cast<uint8_t>(i * i));
    made->Finish();
  }
  double megabytes = fileSize / 1e6;
  // Starting values longer than any real round, so the first one replaces them. The minimum is
  // kept because disturbances can only add time.
  double plain = 1e9, streams = 1e9, bytes = 1e9;
  for (int round = 0; round < 12; ++round) { /* in turns, since the machine's mood changes */
    plain = std::min(plain, secondsFor([&] { copyPlain(from, to); }, 1));
    streams = std::min(streams, secondsFor([&] { copyStreams(from, to); }, 1));
    bytes = std::min(bytes, secondsFor([&] { copyByBytes(from, to); }, 1));
  }
  compare("copy", megabytes, "MB", streams, "read, write", plain);
  compare("copy byte by byte", megabytes, "MB", bytes, "read, write", plain);
  unlink(from);
  unlink(to);
}

template <class Number, class Plain, class Ours>
void compareNumbers(const char* what, const std::vector<Number>& numbers, Plain plain, Ours ours) {
  // Far too large for the stack, hence static. The million numbers passed here are short: an
  // int32_t takes at most 11 characters and a space, so 12 MB at most.
  static char text[64 * 1'000'000];
  double theirs = secondsFor([&] {
    char* out = text;
    for (Number number : numbers) {
      out = plain(out, out + 64, number);
      *out++ = ' ';
    }
  });
  double mine = secondsFor([&] {
    IOStm stream = BXMemWriteStmNew(text, sizeof text);
    for (Number number : numbers) {
      ours(*stream, number);
      stream->PutByte(' ');
    }
  });
  compare(what, static_cast<double>(numbers.size()) / 1e6, "M", mine, "to_chars", theirs);
}

void compareAllNumbers() {
  std::vector<int32_t> integers;
  std::vector<float> floats;
  uint32_t seed = 1;
  for (int i = 0; i < 1'000'000; ++i) {
    seed = seed * 1664525 + 1013904223;
    // The low five bits choose a shift of 0 to 31, which varies the number of digits. The first
    // seed is 1015568748, whose low bits give 12, so the integer is 247941; the float below is
    // 568.748. A fixed starting seed repeats the same numbers in every run.
    integers.push_back(static_cast<int32_t>(seed) >> (seed & 31));
    floats.push_back(static_cast<float>(seed % 1'000'000) / 1000);
  }
  compareNumbers(
      "integers", integers, [](char* a, char* b, int32_t n) { return std::to_chars(a, b, n).ptr; },
      StmWriteInt32);
  compareNumbers(
      "floats", floats,
      [](char* a, char* b, float n) { return std::to_chars(a, b, n, std::chars_format::fixed).ptr; },
      StmWriteFloat);
  // The same floats again, now with six significant digits instead of the shortest text that reads
  // back exactly.
  compareNumbers(
      "reals", floats,
      [](char* a, char* b, float n) { return std::to_chars(a, b, n, std::chars_format::general, 6).ptr; },
      [](BXStmRec& stream, float n) { StmWriteReal(stream, n); });
}

}  // namespace

int main() {
  StartedLibrary library;
  compareAllNumbers();
  compareCopies();
}
