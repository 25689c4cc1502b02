/*
 * Copies bytes to a target stream and replaces each percent sign that would open a line there. The
 * string writer sits on top of the guard, so the line breaks it adds are checked along with the
 * document's bytes. Because the guard buffers, it has to be flushed before the target is written
 * directly.
 */
#include "printing/port/line_guard.h"

#include "support/streams/buffered.h"
#include "support/streams/tokens.h"

namespace tovk {
namespace {

class LineGuard final : public BufferOutIOStm {
 public:
  LineGuard(BXStmRec& target, std::string_view replacement)
      : BufferOutIOStm(smallestBuffer), target_(target), replacement_(replacement) {}

 private:
  size_t Push(const uint8_t* data, size_t count) override {
    const uint8_t* const end = data + count;
    const uint8_t* unwritten = data;
    for (const uint8_t* at = data; (at = std::find(at, end, '%')) != end; ++at) {
      // A block may end between a line break and its "%", so the last byte of the previous block
      // is consulted.
      const uint8_t before = at == data ? last_ : at[-1];
      if (before != '\r' && before != '\n' && before != exitSequence[0]) continue;
      target_.Write(unwritten, static_cast<size_t>(at - unwritten));
      target_.Write(replacement_.data(), replacement_.size());
      unwritten = at + 1;
    }
    target_.Write(unwritten, static_cast<size_t>(end - unwritten));
    if (count > 0) last_ = end[-1];
    return count;
  }

  BXStmRec& target_;
  const std::string_view replacement_;
  uint8_t last_ = '\n';
};

}  // namespace

IOStm newLineGuard(BXStmRec& target, std::string_view replacement) {
  return makeStream<LineGuard>(target, replacement);
}

void writeGuardedString(BXStmRec& target, std::string_view bytes, bool raw) {
  constexpr int32_t longestLine = 240; /* DSC allows 255 */
  if (bytes.find('%') == bytes.npos) return StmWriteLiteralString(target, bytes, raw, longestLine);
  // 045 is the octal code of "%", so the string keeps its value.
  const IOStm guard = newLineGuard(target, "\\045");
  StmWriteLiteralString(*guard, bytes, raw, longestLine);
  guard->Flush();
}

}  // namespace tovk
