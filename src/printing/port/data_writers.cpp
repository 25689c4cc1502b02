/*
 * Sends strings and larger data to the printer inside the PostScript of a job. Short data become
 * string literals. Longer data pass through encoders into a spool, because their final size and
 * content must be known before the code that reads them is written. At page level, the filter
 * chain goes out first, then the reading operator and the data themselves. Inside a procedure body
 * the data are stored as strings instead, since `currentfile` would there mean whichever file is
 * being executed when the body runs.
 */
#include "printing/port/data_writers.h"

#include "filters/filters.h"
#include "filters/image_filters.h"
#include "graphics/error_codes.h"
#include "printing/port/line_guard.h"
#include "support/atoms.h"
#include "support/streams/buffered.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

constexpr int32_t flateEffort = 1; /* fastest: speed matters more than size in a print job */

// Takes the name of the filter that the printer will use to decode, and returns the matching
// encoder. Names without an encoder here raise an error.
IOStm encoderFor(const PSFilter& filter, IOStm target, bool finishTarget) {
  switch (filter.name) {
    case atoms::ASCIIHexDecode: return ASCIIHexEncodeFilterNew(std::move(target), finishTarget);
    case atoms::ASCII85Decode: return ASCII85EncodeFilterNew(std::move(target), finishTarget);
    case atoms::LZWDecode: return LZWEncodeFilterNew(std::move(target), finishTarget);
    case atoms::FlateDecode:
      return FlateEncodeFilterNew(std::move(target), finishTarget, {.effort = flateEffort});
    case atoms::CCITTFaxDecode:
      return CCITTFaxEncodeFilterNew(std::move(target), finishTarget,
                                     {.k = -1, .columns = filter.columns, .rows = filter.rows});
    default: BXRaise(err::badParameter);
  }
}

/* Returns a stream that copies ASCII85 or hexadecimal data to `target` and keeps its lines from looking
 * like DSC comments: a "%" that starts a line gets a space before it, which both decoders ignore. */
IOStm guardedText(BXStmRec& target) { return newLineGuard(target, " %"); }

// Reads the stream to its end, so pass one opened for counting alone. Text without a line feed
// counts as one line, and "ab\ncd" as two.
uint64_t lineCount(BXStmRec& text) {
  uint64_t lines = 1;
  std::array<uint8_t, 4096> piece;
  while (const size_t count = text.Read(piece.data(), piece.size()))
    lines += static_cast<uint64_t>(std::count(piece.data(), piece.data() + count, '\n'));
  return lines;
}

}  // namespace

void PSWriteString(PSOutput& out, std::span<const uint8_t> bytes) {
  require(bytes.size() <= longestPSString, err::operandTooLarge);
  if (out.level() >= 2 && out.binaryOK()) {
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return writeGuardedString(out.stream(), text, true);
  }
  // Only the opening delimiter is written here. The end-of-data marks of the encodings, ">" and
  // "~>", also close the literal.
  out.write(out.level() == 1 ? "<" : "<~");
  const BXAtom name = out.level() == 1 ? atoms::ASCIIHexDecode : atoms::ASCII85Decode;
  const IOStm encoder = encoderFor({name}, guardedText(out.stream()), true);
  encoder->Write(bytes.data(), bytes.size());
  encoder->Finish();
}

PSFilterChain compressingChain(const PSOutput& out) {
  if (out.level() == 1 || !out.compresses) return {};
  return {.added = {{out.level() >= 3 ? atoms::FlateDecode : atoms::LZWDecode}}};
}

// `added` comes first because those encodings were applied last, so the printer must undo them
// first. With "dup " as `after`, a copy of each stream stays on the stack for the caller.
void PSWriteFilterChain(PSOutput& out, const PSFilterChain& chain, std::string_view after) {
  for (const Vector<PSFilter>* filters : {&chain.added, &chain.own})
    for (const PSFilter& filter : *filters) out.print("%s%Nfilter %s", filter.parameters, filter.name, after);
}

// The size is stored twice, for the encoder and as text for the printer, and both must agree: 1728
// columns and 100 rows give "<</K -1 /Rows 100 /Columns 1728>>".
PSFilter faxFilter(uint32_t columns, uint32_t rows) {
  PSFilter filter{atoms::CCITTFaxDecode, "<</K -1 /Rows ", columns, rows};
  filter.parameters.append(std::to_string(rows)).append(" /Columns ");
  filter.parameters.append(std::to_string(columns)).append(">>");
  return filter;
}

/* Keeps data in memory, and in a temporary file when they grow large. */
class EncodingWriter::Spool final : public BufferOutIOStm {
 public:
  /* Returns a stream that reads the data from the start. The spool must outlive it. */
  IOStm read() {
    // Bytes still in the buffer have not reached `Push`, and would be missing from what is read.
    Flush();
    if (!file_) return BXMemReadStmNew(memory_.data(), memory_.size());
    fileStream_->Flush();
    return BXFileReadStmNew(file_);
  }

  bool holdsExitSequence() {
    Flush();
    return matched_ == exitSequence.size();
  }

 private:
  static constexpr size_t mostInMemory = 16 << 20;

  /* Looks for `exitSequence`, the command that would end the print job, even if its bytes are spread over
   * several calls. No backtracking is needed, since the first byte of the sequence does not recur in the
   * sequence. */
  void searchExitSequence(std::string_view data) {
    // A mismatch does not advance `at`, so the same byte is tried again as a first byte. For a
    // sequence "ABC", the data "AABC" fail at the second A, restart there and match. After a full
    // match the search stops for good.
    for (size_t at = 0; at < data.size() && matched_ < exitSequence.size();) {
      if (matched_ == 0 && (at = data.find(exitSequence[0], at)) == data.npos) return;
      if (data[at] == exitSequence[matched_]) {
        ++matched_;
        ++at;
      } else {
        matched_ = 0;
      }
    }
  }

  size_t Push(const uint8_t* data, size_t count) override {
    searchExitSequence({reinterpret_cast<const char*>(data), count});
    // Data of exactly 16 MiB stay in memory; the first byte beyond moves everything to the file,
    // and `memory_` stays empty from then on.
    if (!file_ && memory_.size() + count > mostInMemory) {
      file_ = File::Open(TempPathName(BXGetTempFileSys()), kBXFileRead | kBXFileWrite | kBXFileCreate);
      fileStream_ = BXFileWriteStmNew(file_.Get(), size_t{1} << 16);
      fileStream_->Write(memory_.data(), memory_.size());
      Vector<uint8_t>().swap(memory_);
    }
    if (file_)
      fileStream_->Write(data, count);
    else
      memory_.insert(memory_.end(), data, data + count);
    return count;
  }

  Vector<uint8_t> memory_;
  File file_;
  IOStm fileStream_;
  size_t matched_ = 0; /* bytes of `exitSequence` matched so far */
};

EncodingWriter::EncodingWriter(PSOutput& out, PSFilterChain chain)
    : out_(out), chain_(std::move(chain)), spool_(new Spool), head_(spool_.get()) {
  require(out.level() >= 2 || (chain_.added.empty() && chain_.own.empty()));
  // Each encoder writes to the one before it: for the filters A and B, data pass through B, then
  // A, then into the spool. The first encoder must not finish the spool, which `finished` may
  // still pad. No encoder is made for `chain_.own`, so data must arrive already encoded for those
  // filters.
  for (const PSFilter& filter : chain_.added) head_ = encoderFor(filter, head_, head_.get() != spool_.get());
}

EncodingWriter::~EncodingWriter() = default;

// Only the first call ends the encoders, as it clears `head_`. Write all data before calling this
// or any method that uses it.
EncodingWriter::Spool& EncodingWriter::finished() {
  if (const IOStm head = std::exchange(head_, nullptr)) {
    if (head.get() != spool_.get()) head->Finish();
    /* Pad empty data with one byte: SubFileDecode takes a byte count of 0 to mean "no limit". */
    if (spool_->Tell() == 0 && out_.level() >= 2) spool_->PutByte(0);
  }
  return *spool_;
}

// Asked both for the filter chain and for the data. The answers must agree, or the printer would
// decode the data in the wrong form.
bool EncodingWriter::goesBinary() {
  return out_.level() >= 2 && out_.binaryOK() && !finished().holdsExitSequence();
}

void EncodingWriter::PSWriteBufferAsFilteredData() {
  require(!out_.inBody(), err::internal);
  const uint64_t count = finished().Tell();
  out_.write("[currentfile ");
  if (out_.level() >= 2) {
    if (goesBinary())
      out_.print("%d () /SubFileDecode filter dup ", checkedCast<int32_t>(count));
    else
      out_.write("/ASCII85Decode filter dup ");
    // At LanguageLevel 3 with Flate compression, the array ends up holding the outer stream once
    // and the Flate stream twice.
    PSWriteFilterChain(out_, chain_, "dup ");
  }
  out_.write("] ");
}

void EncodingWriter::PSWriteStreamWithBeginData(std::string_view reader) {
  require(!out_.inBody(), err::internal);
  CountedPointer<Spool> data(&finished());
  const bool isHex = out_.level() == 1;
  if (!goesBinary()) {
    // Encodes into a second spool, as the size of the text must be known for the BeginData
    // comment.
    data = CountedPointer<Spool>(new Spool);
    const IOStm encoder = isHex ? ASCIIHexEncodeFilterNew(guardedText(*data), true, false)
                                : ASCII85EncodeFilterNew(guardedText(*data), true);
    IOStmCopyBytes(toTheEnd, *spool_->read(), encoder.get());
    encoder->Finish();
  }
  // The byte count includes the reader's line and both line ends: "pdf_readstring" with 100 bytes
  // of data gives 14 + 2 + 100 + 2 = 118.
  constexpr size_t lineEnd = 2;
  if (isHex)
    out_.print("\n%%%%BeginData: %d Hex Lines\n", 1 + lineCount(*data->read()));
  else
    out_.print("\n%%%%BeginData: %d %s Bytes\n", reader.size() + lineEnd + data->Tell() + lineEnd,
               goesBinary() ? "Binary" : "ASCII");
  out_.print("%s\n", reader);
  IOStmCopyBytes(toTheEnd, *data->read(), &out_.stream());
  out_.print("\n%%%%EndData\n");
}

void EncodingWriter::PSWriteBufferAsStringProc() {
  constexpr size_t stringSize = 16384;
  const IOStm data = finished().read();
  Vector<uint8_t> piece(static_cast<size_t>(std::min<uint64_t>(stringSize, spool_->Tell())));
  // Builds a procedure that returns the next string at each call. Its counter `_i` lives in a
  // private dictionary embedded in the procedure. For 40000 bytes there are strings of 16384,
  // 16384 and 7232 bytes; the fourth call sets `_i` back to 0, so the data can be read again.
  out_.print("1 dict begin /_i 0 def currentdict end mark exch { begin {\n");
  int64_t strings = 0;
  while (const size_t count = data->Read(piece.data(), piece.size())) {
    PSWriteString(out_, {piece.data(), count});
    out_.print("\n");
    ++strings;
  }
  out_.print("} _i %d eq{ /_i 0 def pop ()}{_i get /_i _i 1 add def} ifelse\nend } bind aload pop ] cvx\n",
             strings);
  PSWriteFilterChain(out_, chain_);
}

void PSWriteStreamAsString(PSOutput& out, std::span<const uint8_t> bytes) {
  constexpr size_t worthCompressing = 4096;
  require(bytes.size() <= longestPSString, err::operandTooLarge);
  if (out.inBody() || out.level() == 1 || bytes.size() < worthCompressing) {
    PSWriteString(out, bytes);
    out.write(" ");
    return;
  }
  EncodingWriter data(out, compressingChain(out));
  data.stream().Write(bytes.data(), bytes.size());
  data.PSWriteBufferAsFilteredData();
  // This is the size after decoding, not the size of the data sent.
  out.print("%d string", bytes.size());
  data.PSWriteStreamWithBeginData("pdf_readstring");
}

// Data too long for one PostScript string become a reusable stream.
void WriteData(PSOutput& out, std::span<const uint8_t> bytes) {
  if (bytes.size() <= longestPSString) return PSWriteStreamAsString(out, bytes);
  EncodingWriter data(out, compressingChain(out));
  data.stream().Write(bytes.data(), bytes.size());
  if (out.inBody()) {
    data.PSWriteBufferAsStringProc();
    return out.print("/ReusableStreamDecode filter\n");
  }
  data.PSWriteBufferAsFilteredData();
  data.PSWriteStreamWithBeginData("pdf_readreusable");
}

}  // namespace tovk
