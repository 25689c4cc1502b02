/*
 * Runs the byte streams against clients whose behaviour the tests control: procedures that serve,
 * take or lend bytes, blocks of memory, a vector and a file. Each client keeps its state in a
 * struct that reaches its procedures through the clientData pointer, and notes there how the
 * stream used it: request sizes, pieces, calls of destroy. A test lets the stream do its work,
 * often closes it so that buffered bytes arrive, and then compares both the bytes and these notes.
 * The client must therefore outlive its stream.
 */
#include "support/streams/stream.h"

#include <algorithm>
#include <string>

#include "raises.h"
#include "support/files/error_codes.h"
#include "support/files/file_classes.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

// Gives each block of 256 bytes other contents than its neighbour, so a buffer that is repeated or
// dropped shows. 7 * 256 is 0 in a byte, so without i / 256 the blocks would be equal; with it
// byte 0 is 0, byte 256 is 1 and byte 1024 is 4.
std::string pattern(size_t length) {
  std::string bytes(length, 0);
  for (size_t i = 0; i < length; ++i) bytes[i] = static_cast<char>(i * 7 + i / 256);
  return bytes;
}

/* A client that serves a text in pieces of its own choice. */
struct Source {
  std::string data;
  // Upper limit for what one call hands over. The default is larger than the requests in these
  // tests, so the request then sets the size.
  int32_t piece = 1 << 20;
  size_t at = 0;
  // The largest size the stream has asked for, which shows how big its buffer is.
  int32_t largestBuffer = 0;
  int destroyed = 0;
  // What read returns once nothing is left: 0, or a negative number for clients that report the
  // end that way.
  int32_t atEnd = 0;

  // Hands over the smallest of what is left, what is asked for and piece, and moves on by that
  // much. With piece 100 a request for 1024 bytes gets 100, so the stream has to ask again.
  static int32_t read(void* buffer, int32_t size, void* clientData) {
    auto& self = *static_cast<Source*>(clientData);
    self.largestBuffer = std::max(self.largestBuffer, size);
    // The subtraction is unsigned, so at must not lie behind the end of data.
    size_t count = std::min<size_t>(
        {self.data.size() - self.at, static_cast<size_t>(size), static_cast<size_t>(self.piece)});
    std::copy_n(self.data.data() + self.at, count, static_cast<char*>(buffer));
    self.at += count;
    return count ? static_cast<int32_t>(count) : self.atEnd;
  }
  // Counts instead of freeing, since the sources live on the stack of their test.
  static void destroy(void* clientData) { ++static_cast<Source*>(clientData)->destroyed; }
  static void seek(int64_t position, void* clientData) {
    static_cast<Source*>(clientData)->at = static_cast<size_t>(position);
  }
  static int64_t length(void* clientData) {
    return static_cast<int64_t>(static_cast<Source*>(clientData)->data.size());
  }

  // The members are filled in whatever size says. A smaller size claims that the record ends
  // earlier, and the stream must then ignore what lies behind.
  BXProcStmRdExRec procedures(size_t size = sizeof(BXProcStmRdExRec)) {
    return {size, read, destroy, seek, length, 0};
  }
};

TEST(Streams, ReadingGivesTheSameBytesWhateverThePieces) {
  std::string data = pattern(200000);
  for (int32_t piece : {1, 100, 1 << 20}) {
    for (size_t step : {size_t{1}, size_t{3}, size_t{1000}, size_t{70000}, data.size() + 1}) {
      Source source{data, piece};
      // Both ways to report the end have to work, so the runs with single bytes use -1 and the
      // others 0.
      source.atEnd = piece == 1 ? -1 : 0;
      IOStm stream = BXProcReadStmNew(source.procedures(), &source);
      std::string got;
      std::string part(step, 0);
      // The last part can be shorter than step: of 200000 bytes in steps of 70000 at most 60000
      // remain for the third. So count says how much of part is valid.
      while (size_t count = stream->Read(part.data(), step)) {
        got.append(part, 0, count);
        ASSERT_EQ(stream->Tell(), got.size());
      }
      EXPECT_EQ(got, data) << piece << ' ' << step;
      // The end is lasting: asking again after Read has returned 0 gives -1.
      EXPECT_EQ(stream->GetByte(), -1);
    }
  }
}

TEST(Streams, TheLastBytesCanAlwaysBeTakenBack) {
  std::string data = pattern(5000);
  // 1024 is the size of the buffer here, so the stops lie before its border, on it, one byte
  // behind it and far behind it. None may be smaller than pushBack, or the unsigned differences
  // below would wrap.
  for (size_t stop : {size_t{8}, size_t{1024}, size_t{1025}, size_t{3000}, data.size()}) {
    Source source{data, stop == data.size() ? 3 : 700};
    // A record that ends before bufferSize gets a buffer of 1024 bytes, which 5000 bytes refill
    // several times.
    IOStm stream = BXProcReadStmNew(source.procedures(offsetof(BXProcStmRdExRec, bufferSize)), &source);
    /* The last case asks for more than there is, so that the buffer never holds the last bytes. */
    std::string part(stop == data.size() ? 2 * stop : stop, 0);
    ASSERT_EQ(stream->Read(part.data(), part.size()), stop);
    // Meeting the end must not count as a byte taken, or the Ungets below would stop one byte too
    // late.
    if (stop == data.size()) {
      EXPECT_EQ(stream->GetByte(), -1);
    }
    for (size_t i = 0; i < BXStmRec::pushBack; ++i) stream->Unget();
    EXPECT_EQ(stream->Tell(), stop - BXStmRec::pushBack);
    // Goes two bytes beyond stop where there are any, to see that reading returns from the bytes
    // taken back to the right place in the source.
    for (size_t i = stop - BXStmRec::pushBack; i < std::min(stop + 2, data.size()); ++i) {
      // Bytes come as 0 to 255, which keeps 0xFF apart from the -1 of the end. A plain char may be
      // signed, hence the cast.
      ASSERT_EQ(stream->GetByte(), static_cast<uint8_t>(data[i])) << stop;
    }
  }
}

TEST(Streams, AClientsRecordIsReadAsFarAsItsSizeReaches) {
  struct Case {
    size_t size;
    int32_t buffer;
    int destroyed;
    bool seeks;
  };
  // Each record ends one or more members earlier than the one before. Without bufferSize the
  // requests shrink from 65536 to 1024 bytes, without seek there is no seeking, and without
  // destroy nobody is told of the close.
  for (Case c : {Case{sizeof(BXProcStmRdExRec), 65536, 1, true},
                 {offsetof(BXProcStmRdExRec, bufferSize), 1024, 1, true},
                 {offsetof(BXProcStmRdExRec, seek), 1024, 1, false},
                 {offsetof(BXProcStmRdExRec, destroy), 1024, 0, false}}) {
    Source source{pattern(300000)};
    BXProcStmRdExRec record = source.procedures(c.size);
    BXStm stream = BXProcStmRdOpenEx(&record, &source);
    std::string all(source.data.size(), 0);
    EXPECT_EQ(BXStmRead(all.data(), 1000, 300, stream), 300);
    EXPECT_EQ(all, source.data);
    EXPECT_EQ(source.largestBuffer, c.buffer);
    // Zero stands for no error. A source that cannot seek must raise, not stay silently where it
    // is.
    EXPECT_EQ(attempt([&] { stream->Seek(-5, SeekFrom::end); }), c.seeks ? 0 : err::fileIO);
    if (c.seeks) {
      // Five before the end of 300000 bytes is byte 299995.
      EXPECT_EQ(stream->GetByte(), static_cast<uint8_t>(source.data[299995]));
    }
    EXPECT_EQ(BXStmClose(stream), 0);
    EXPECT_EQ(source.destroyed, c.destroyed);
  }
}

TEST(Streams, AFailingSourceIsAnErrorAndNoEnd) {
  struct Failing {
    // The first call claims 100 bytes, the second raises, and a later one would claim a byte more
    // than was asked for. The buffer is left unwritten, as only the counts matter here.
    static int32_t read(void*, int32_t size, void* calls) {
      if (++*static_cast<int*>(calls) == 1) return 100;
      if (*static_cast<int*>(calls) == 2) BXRaise(err::bytesNotReady);
      return size + 1;
    }
  };
  int calls = 0;
  BXStm stream = BXProcStmRdOpen(Failing::read, &calls);
  char buffer[400];
  // 100 bytes are three whole items of 30, and the rest of 10 does not count. The error of the
  // second call does not leave BXStmRead; it is kept in the stream.
  EXPECT_EQ(BXStmRead(buffer, 30, 10, stream), 3);
  EXPECT_TRUE(stream->broken);
  // A return of -1 would look like a proper end, so the broken stream raises.
  EXPECT_RAISE(err::fileIO, stream->GetByte());
  EXPECT_EQ(BXStmFlush(stream), -1);
  EXPECT_EQ(BXStmClose(stream), 0);
}

/* A client that takes what it is given until it is full. */
struct Target {
  std::string data;
  // How many bytes fit in all. The default is far more than the tests write.
  size_t room = 1 << 20;
  std::vector<int32_t> pieces;
  int destroyed = 0;
  // Notes the size offered, even if not all of it fits, and returns what was taken. A return below
  // count is how the stream learns that the target is full. The subtraction cannot wrap, as data
  // stays within room.
  static int32_t write(const void* data, int32_t count, void* clientData) {
    auto& self = *static_cast<Target*>(clientData);
    self.pieces.push_back(count);
    size_t taken = std::min<size_t>(static_cast<size_t>(count), self.room - self.data.size());
    self.data.append(static_cast<const char*>(data), taken);
    return static_cast<int32_t>(taken);
  }
  static void destroy(void* clientData) { ++static_cast<Target*>(clientData)->destroyed; }
};

TEST(Streams, WritingReachesAClientInPieces) {
  std::string data = pattern(5000);
  for (int32_t step : {1, 7, 5000}) {
    Target target;
    BXStm stream = BXProcStmWrOpen(Target::write, Target::destroy, &target);
    for (int32_t at = 0; at < 5000; at += step) {
      // The last step may be short: 714 steps of 7 make 4998, which leaves 2.
      int32_t count = std::min(step, 5000 - at);
      ASSERT_EQ(BXStmWrite(data.data() + at, 1, count, stream), count);
    }
    EXPECT_EQ(BXStmClose(stream), 0);
    EXPECT_EQ(target.data, data);
    // The pieces depend on the stream's buffer of 2048 bytes and not on the step: 2048 + 2048 +
    // 904 is 5000. The last piece goes out on closing.
    EXPECT_EQ(target.pieces, (std::vector<int32_t>{2048, 2048, 904}));
    EXPECT_EQ(target.destroyed, 1);
  }
}

TEST(Streams, AFullTargetIsNeverReportedAsSuccess) {
  std::string data = pattern(5000);
  Target target;
  // The first piece of 2048 bytes fits, and of the second only 952.
  target.room = 3000;
  BXStm stream = BXProcStmWrOpen(Target::write, Target::destroy, &target);
  EXPECT_LT(BXStmWrite(data.data(), 1, 5000, stream), 5000);
  EXPECT_EQ(BXStmFlush(stream), -1);
  EXPECT_EQ(BXStmClose(stream), -1);
  // The client is told of the end once, even when the writing failed.
  EXPECT_EQ(target.destroyed, 1);

  target = {};
  target.room = 10; /* what is still buffered counts too */
  stream = BXProcStmWrOpen(Target::write, nullptr, &target);
  // Eleven bytes fit into the buffer, so the write itself looks fine. Only the close finds that
  // the target takes ten, so its result must be looked at.
  EXPECT_EQ(BXStmWrite(data.data(), 1, 11, stream), 11);
  EXPECT_EQ(BXStmClose(stream), -1);

  target = {};
  target.room = 10;
  IOStm object = BXStmToIOStm(BXProcStmWrOpen(Target::write, nullptr, &target), false);
  object->Write(data.data(), 11);
  // The object reports by raising what BXStmClose reports as -1.
  EXPECT_RAISE(err::writeError, object->Finish());
}

TEST(Streams, MemoryIsReadAndFilledInPlace) {
  std::string data = pattern(38);
  IOStm stream = BXMemReadStmNew(data.data(), data.size());
  char items[40];
  // 38 bytes hold nine whole items of 4, and 2 bytes are left over.
  EXPECT_EQ(BXStmRead(items, 4, 10, stream.get()), 9);
  // The length itself is a valid place, the end; 39 is the first that raises.
  stream->SeekTo(38);
  EXPECT_EQ(stream->GetByte(), -1);
  stream->Unget();
  EXPECT_EQ(stream->GetByte(), static_cast<uint8_t>(data[37]));
  EXPECT_RAISE(err::fileIO, stream->SeekTo(39));
  EXPECT_RAISE(err::fileIO, stream->Seek(-39, SeekFrom::end));
  // Gets to byte 0 only if the two failed seeks left the position at 38.
  stream->Seek(-38, SeekFrom::current);
  EXPECT_EQ(stream->GetByte(), static_cast<uint8_t>(data[0]));
  EXPECT_RAISE(err::fileIO, stream->PutByte(1));
  // A null pointer is an empty stream if the length is 0 and an error otherwise.
  EXPECT_EQ(BXMemReadStmNew(nullptr, 0)->GetByte(), -1);
  EXPECT_RAISE(err::badParameter, BXMemReadStmNew(nullptr, 1));

  char block[4];
  stream = BXMemWriteStmNew(block, 4);
  // The fifth byte has no room, so the count falls short and nothing is written behind the block.
  EXPECT_EQ(BXStmWrite("12345", 1, 5, stream.get()), 4);
  EXPECT_EQ(std::string(block, 4), "1234");
  EXPECT_RAISE(err::fileIO, stream->GetByte());
}

TEST(Streams, FilesAreWrittenAtTheirEndAndReadFromAnywhere) {
  std::string data = pattern(100000);
  File file = File::Open(TempPathName(BXGetRamFileSys()), kBXFileRead | kBXFileWrite | kBXFileCreate);
  BXStm out = BXFileStmWrOpen(file.Get(), 0);
  EXPECT_EQ(BXStmWrite(data.data(), 1, 50000, out), 50000);
  EXPECT_EQ(BXStmClose(out), 0);

  IOStm writer = BXFileWriteStmNew(file.Get());
  // A new writer starts at the end of the file, behind the 50000 bytes that are there.
  EXPECT_EQ(writer->Tell(), 50000u);
  writer->Write(data.data() + 50000, 50000);
  writer->SeekTo(7);
  writer->PutByte('!');
  // This writer stays open, so its bytes must be in the file before others look there.
  writer->Flush();
  EXPECT_EQ(writer->Tell(), 8u);
  EXPECT_EQ(writer->Length(), 100000u);
  data[7] = '!';

  // Place 0 is byte 40000 of the file, so its end is 60000 and place 20000 is byte 60000.
  IOStm fromThere = BXFileWriteStmNew(file.Get(), 0, false, 40000); /* positions count from there */
  EXPECT_EQ(fromThere->Tell(), 60000u);
  fromThere->SeekTo(20000);
  fromThere->PutByte('?');
  fromThere->Finish();
  data[60000] = '?';

  IOStm reader = BXFileReadStmNew(file.Get());
  IOStm other = BXFileReadStmNew(file.Get()); /* each has its own place */
  for (uint64_t at : {uint64_t{99999}, uint64_t{5}, uint64_t{8}, uint64_t{60000}}) {
    reader->SeekTo(at);
    // Moves the other reader between the seek and the read of the first. A position shared through
    // the file would spoil the next byte. Four rounds bring it to 4000.
    other->Skip(1000);
    EXPECT_EQ(reader->GetByte(), static_cast<uint8_t>(data[at]));
    EXPECT_EQ(reader->Tell(), at + 1);
  }
  EXPECT_EQ(other->Tell(), 4000u);
  EXPECT_EQ(other->GetByte(), static_cast<uint8_t>(data[4000]));
  {
    // Puts the reader back when the block ends, to 60001 after the last byte read above.
    IOStmPositionScope scope(reader, 0);
    std::string all(data.size() + 1, 0);
    EXPECT_EQ(reader->Read(all.data(), all.size()), data.size());
    EXPECT_EQ(all.substr(0, data.size()), data);
  }
  EXPECT_EQ(reader->Tell(), 60001u);
  reader->SeekTo(200000); /* behind the end there is nothing, and looking makes nothing */
  EXPECT_EQ(reader->GetByte(), -1);
  EXPECT_EQ(reader->Length(), 100000u);

  // The bare handle is kept since it is needed after the file is closed.
  const BXFile closed = file.Get();
  file->Close();
  EXPECT_RAISE(err::fileIO, BXFileStmRdOpen(closed, 0)); /* it would read as an empty file */
}

TEST(Streams, CopyingStopsAtTheEndAndSkipsWithoutATarget) {
  std::string data = pattern(300000);
  Vector<uint8_t> copy;
  {
    // Both streams end with this block, before copy is looked at.
    IOStm target = BXVectorWriteStmNew(copy);
    IOStm source = BXMemReadStmNew(data.data(), data.size());
    // With no target the bytes are passed over, so the next copy starts at 1000. 1000 + 200000
    // leaves 99000 for the last.
    EXPECT_EQ(IOStmCopyBytes(1000, *source, nullptr), 1000u);
    EXPECT_EQ(IOStmCopyBytes(200000, *source, target.get()), 200000u);
    EXPECT_EQ(IOStmCopyBytes(toTheEnd, *source, target.get()), 99000u);
  }
  EXPECT_TRUE(std::equal(copy.begin(), copy.end(), data.begin() + 1000, data.end(),
                         [](uint8_t a, char b) { return char(a) == b; }));
  IOStm counter = BXCountStmNew();
  counter->Write(data.data(), 1000);
  EXPECT_EQ(counter->Tell(), 1000u);
}

TEST(Streams, AProcedureLendsItsOwnBuffers) {
  struct Lender {
    uint8_t memory[10];
    std::string data;
    size_t at = 0;
    std::string log;
    // Fills its own buffer, points the stream to it and returns how much is in it; 0 is the end.
    // count is what was used of the buffer lent before, so the first call gets 0.
    static int32_t lend(uint8_t** buffer, int32_t count, uint16_t closing, void* clientData) {
      auto& self = *static_cast<Lender*>(clientData);
      self.log += std::to_string(count) + (closing ? "! " : " ");
      *buffer = self.memory;
      size_t next = std::min<size_t>(sizeof self.memory, self.data.size() - self.at);
      std::copy_n(self.data.data() + self.at, next, self.memory);
      self.at += next;
      return static_cast<int32_t>(next);
    }
    // The same for writing: count bytes of the buffer lent before are ready to be taken, and the
    // return value is the room in the next one.
    static int32_t take(uint8_t** buffer, int32_t count, uint16_t closing, void* clientData) {
      auto& self = *static_cast<Lender*>(clientData);
      self.log += std::to_string(count) + (closing ? "! " : " ");
      // At the first call no buffer has been lent yet.
      if (*buffer) self.data.append(self.memory, self.memory + count);
      *buffer = self.memory;
      return closing ? 0 : sizeof self.memory;
    }
  };
  Lender lender{{}, "one and twenty letters"};
  BXStm stream = BXFilterStmNew(Lender::lend, 0, &lender);
  char text[30] = {};
  EXPECT_EQ(BXStmRead(text, 1, 30, stream), 22);
  EXPECT_EQ(text, lender.data);
  BXStmClose(stream);
  // The text of 22 letters comes as 10, 10 and 2. The fourth call returns 0, and after that end
  // the close makes no further call.
  EXPECT_EQ(lender.log, "0 10 10 2 ");

  lender = {};
  stream = BXFilterStmNew(Lender::lend, 0, &lender);
  // The text is set after the stream is made, which counts on no call before the first read.
  lender.data = "left unread";
  stream->GetByte();
  BXStmClose(stream);
  EXPECT_EQ(lender.log.back(), ' ');
  // Closing before the end does call the procedure, with closing set.
  EXPECT_NE(lender.log.find('!'), std::string::npos);

  lender = {};
  stream = BXFilterStmNew(Lender::take, 1, &lender);
  EXPECT_EQ(BXStmWrite("one and twenty letters", 22, 1, stream), 1);
  EXPECT_EQ(stream->Tell(), 22u);
  EXPECT_EQ(BXStmClose(stream), 0);
  EXPECT_EQ(lender.data, "one and twenty letters");
  // The last call brings the 2 letters left over and the closing mark together.
  EXPECT_EQ(lender.log, "0 10 10 2! ");
}

}  // namespace
