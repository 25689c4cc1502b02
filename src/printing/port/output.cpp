/*
 * Formats PostScript and decides which stream receives it. Text goes to `sink_`, which is the
 * buffer of the innermost Held or else `target_`, the shared stream or that of a plate. While
 * output is held, a change of target is only recorded with its position, and release replays the
 * text piece by piece. Held, Ahead and Redirect each put back what they found, so they must end in
 * the reverse order of their start.
 */
#include "printing/port/output.h"

#include <algorithm>
#include <bit>

#include "objects/entry.h"
#include "printing/port/line_guard.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/streams/buffered.h"
#include "support/streams/tokens.h"

namespace tovk {
namespace {

void writeReal(BXStmRec& stream, double value, bool binary) {
  constexpr double largest = 1e30, smallest = 1e-30;
  constexpr uint8_t realToken = 139; /* starts a binary token: a 32-bit IEEE real, low byte first */
  require(!std::isnan(value), err::outOfRange);
  // The limits lie within the range of a 32-bit float, so the cast below neither overflows nor
  // loses a tiny value by surprise. Infinities become plus or minus 1e30.
  value = std::fabs(value) < smallest ? 0 : std::clamp(value, -largest, largest);
  if (!binary) return StmWriteReal(stream, value);
  const auto bits = std::bit_cast<uint32_t>(static_cast<float>(value));
  stream.PutByte(realToken);
  // The value 1 has the bits 3F800000, so the bytes after the token are 0, 0, 128 and 63.
  for (int shift = 0; shift < 32; shift += 8) stream.PutByte(static_cast<uint8_t>(bits >> shift));
}

/* Writes a literal name. A name with a "%", which could start a DSC comment, is written as an escaped
 * string followed by `cvn`. */
void writeName(BXStmRec& stream, std::string_view name) {
  if (name.find('%') == name.npos) return StmWritePSName(stream, name, false, false);
  writeGuardedString(stream, name, false);
  StmWriteCString(stream, " cvn cvlit ");
}

// A leading "(" is refused because a reader would take it for text in parentheses. The length
// limit leaves room for the keyword on the line.
bool canStandPlainInComment(std::string_view text) {
  return !text.empty() && text.size() < 200 && text.front() != '(' &&
         std::all_of(text.begin(), text.end(), [](char byte) { return byte >= ' ' && byte <= '~'; });
}

}  // namespace

/* ---- Formats ---- */

std::string_view PSOutput::Argument::asText() const {
  return isText ? text : atomText(static_cast<BXAtom>(integer));
}

// An integer argument fills both number fields, so it suits %F as well as %d. An unknown directive
// raises.
void PSOutput::printArgument(char directive, const Argument& argument, bool binary) {
  switch (directive) {
    case 'd': return StmWriteInt64(*sink_, argument.integer);
    case 'F': return writeReal(*sink_, argument.real, binary);
    case 's':
    case 'a': return write(argument.asText());
    case 'S': return writeGuardedString(*sink_, argument.asText(), false);
    case 'N': return writeName(*sink_, argument.asText());
    case 'W':
      if (canStandPlainInComment(argument.asText())) return write(argument.asText());
      [[fallthrough]];
    case 'C': return StmWriteDSCText(*sink_, argument.asText());
    default: BXRaise(err::internal);
  }
}

void PSOutput::printList(std::string_view format, std::span<const Argument> arguments, bool binary) {
  // An estimate: one token per argument and one for the format's own text.
  tokens_ += arguments.size() + 1;
  size_t used = 0;
  for (size_t i = 0; i < format.size(); ++i) {
    const char byte = format[i];
    // A lone "%" at the end of the format gets a zero as its directive and so raises.
    const char next = i + 1 < format.size() ? format[i + 1] : '\0';
    if (byte == '\n') {
      sink_->PutByte('\r');
      sink_->PutByte('\n');
    } else if (byte == '%' && next != '%') {
      require(used < arguments.size(), err::internal);
      printArgument(next, arguments[used++], binary);
      ++i;
      const bool delimitsItself = binary && next == 'F';
      // A binary real has a fixed length and needs no delimiter, so one space after it is dropped:
      // "%F %F" takes 10 bytes, not 11.
      if (delimitsItself && i + 1 < format.size() && format[i + 1] == ' ') ++i;
    } else if (level_ == 1 && byte == next && (byte == '<' || byte == '>')) {
      write(byte == '<' ? " mark " : " pdf_dict ");
      ++i;
    } else {
      sink_->PutByte(static_cast<uint8_t>(byte));
      // Skips the second half of a "%%" pair.
      if (byte == '%') ++i;
    }
  }
}

/* ---- Where the text goes ---- */

void PSOutput::switchTo(BXStmRec* target) {
  BXStmRec* const before = std::exchange(target_, target);
  if (held_) {
    sink_ = held_->buffer_.get();
    // Marks where the new target's text begins in the buffer. No real stream is switched or
    // flushed until release.
    held_->pieces_.push_back({target, static_cast<size_t>(sink_->Tell())});
    return;
  }
  sink_ = target;
  if (before == common_ && target != common_) common_->Flush();
}

class PSOutput::Held::Buffer final : public BufferOutIOStm {
 public:
  explicit Buffer(Held& held) : BufferOutIOStm(smallestBuffer), held_(held) {}

 private:
  size_t Push(const uint8_t* data, size_t count) override {
    // `heldBytes_` counts the text of all open Helds, so nested ones share the limit.
    require(held_.out_.heldBytes_ + count <= limits::heldPostScript, err::tooComplex);
    held_.text_.insert(held_.text_.end(), data, data + count);
    held_.out_.heldBytes_ += count;
    return count;
  }

  Held& held_;
};

PSOutput::Held::Held(PSOutput& out)
    : out_(out), outer_(out.held_), pieces_{{out.target_, 0}}, buffer_(makeStream<Buffer>(*this)) {
  // Done after the buffer exists, so a failure to create it leaves `out` unchanged.
  out.held_ = this;
  out.sink_ = buffer_.get();
}

PSOutput::Held::~Held() {
  ignoreErrors([this] { stop(); });
  buffer_ = nullptr;
  out_.heldBytes_ -= text_.size();
}

size_t PSOutput::Held::stop() {
  // After the first call the test fails, so release and the destructor can call this again without
  // disturbing what is now current.
  if (out_.held_ == this) {
    out_.held_ = outer_;
    out_.sink_ = outer_ ? outer_->buffer_.get() : out_.target_;
  }
  buffer_->Flush();
  return text_.size();
}

void PSOutput::Held::release() {
  // The added piece marks the end of the text. With 30 bytes for the shared stream and 50 for a
  // plate, the starts are 0, 30 and 80, which gives the ranges 0 to 30 and 30 to 80.
  pieces_.push_back({out_.target_, stop()});
  for (size_t i = 0; i + 1 < pieces_.size(); ++i) {
    // Skips targets that received nothing, which also avoids needless flushes of the shared
    // stream.
    if (pieces_[i].start == pieces_[i + 1].start) continue;
    // Inside an outer Held, this records the piece there, so targets survive nesting.
    out_.switchTo(pieces_[i].target);
    out_.sink_->Write(text_.data() + pieces_[i].start, pieces_[i + 1].start - pieces_[i].start);
  }
  out_.switchTo(pieces_.back().target);
}

PSOutput::Ahead::Ahead(PSOutput& out) : out_(out), held_(out.held_), target_(out.target_) {
  if (held_) StmWriteCRLF(*out.common_);
  out.held_ = nullptr;
  out.target_ = out.sink_ = out.common_;
}

PSOutput::Ahead::~Ahead() {
  // Lets the definitions reach the shared stream before a plate's own stream receives more.
  if (target_ != out_.common_) ignoreErrors([this] { out_.common_->Flush(); });
  out_.held_ = held_;
  out_.target_ = target_;
  out_.sink_ = held_ ? held_->buffer_.get() : target_;
}

/* ---- Values ---- */

void PSWriteMatrix(PSOutput& out, const graphics::Matrix& m) {
  if (m == graphics::Matrix{})
    out.write("matrix ");
  else
    out.print("[%F %F %F %F %F %F] ", m.a, m.b, m.c, m.d, m.e, m.f);
}

void PSWriteRefName(PSOutput& out, KelObj object) {
  char name[16];
  KelObjGetRefName(object, name, true);
  out.print("%s ", name);
}

}  // namespace tovk
