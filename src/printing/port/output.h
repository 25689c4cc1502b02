/* All output of a print job goes through one PSOutput, which knows the LanguageLevel and whether the
 * channel takes binary data.
 *
 * Bytes from a document must never run as PostScript, so they are written only through the format
 * directives that quote them, or through data_writers.h:
 *
 *     out.print("[/Separation %S ", inkName);
 *
 *   %d  an integer        %F  a real; within ±1e30, and NaN raises err::outOfRange
 *   %s  trusted text, unchanged
 *   %S  any bytes as a string        %N  any bytes as a name, and a space
 *   %C  any bytes as the text of a comment, in parentheses        %W  like %C, but bare where safe
 *   %a  the text of a trusted atom; %S, %N, %C and %W take atoms too        %%  a percent sign
 *
 * A line feed in the format is written as CR LF. At LanguageLevel 1, which has no "<<" and ">>", these tokens
 * in the format are replaced by `mark` and `pdf_dict`. */
#pragma once

#include <concepts>
#include <span>
#include <string_view>

#include "objects/value.h"
#include "platform/graphics/geometry.h"
#include "support/streams/stream.h"

namespace tovk {

class PSOutput : NotCopied {
 public:
  PSOutput(BXStmRec* stream, int level, bool binaryOK)
      : level_(level), binaryOK_(binaryOK), common_(stream), target_(stream), sink_(stream) {}

  int level() const { return level_; }
  bool binaryOK() const { return binaryOK_; }
  bool compresses = true; /* whether to compress data that the library generated or decoded */
  /* The stream that receives the next byte. Do not keep the reference: Redirect, Held and Ahead change it. */
  BXStmRec& stream() const { return *sink_; }

  /* Writes formatted text. Reals are written as binary tokens if the job allows that. */
  template <class... Arguments>
  void print(std::string_view format, const Arguments&... arguments) {
    const Argument list[] = {Argument(arguments)..., Argument(0)};
    printList(format, {list, sizeof...(arguments)}, binaryOK_ && level_ >= 2);
  }
  /* Like `print`, but reals are always decimal text, as comments and the job's setup code require. */
  template <class... Arguments>
  void printText(std::string_view format, const Arguments&... arguments) {
    const Argument list[] = {Argument(arguments)..., Argument(0)};
    printList(format, {list, sizeof...(arguments)}, false);
  }
  /* Writes trusted text unchanged. Never pass it bytes from the document. */
  void write(std::string_view text) { sink_->Write(text.data(), text.size()); }

  /* Sends output to one plate's stream for this object's lifetime. The stream shared by all plates is
   * flushed first, so that the client can copy the earlier output to the plates. */
  class Redirect : NotCopied {
   public:
    Redirect(PSOutput& out, BXStmRec& stream) : out_(out), before_(out.target_) { out.switchTo(&stream); }
    ~Redirect() {
      ignoreErrors([this] { out_.switchTo(before_); });
    }

   private:
    PSOutput& out_;
    BXStmRec* const before_;
  };

  /* Buffers output until `release`, and discards the output if destroyed before that. Used for PostScript
   * that runs later than it is written, such as a procedure. While the procedure is buffered, the
   * definitions it needs can be written in front of it (see `Ahead`). Raises err::tooComplex if more than
   * limits::heldPostScript bytes are buffered. */
  class Held : NotCopied {
   public:
    explicit Held(PSOutput& out);
    ~Held();

    /* Stops buffering, so that the caller can write something before the buffered text. Returns the length
     * of the buffered text in bytes. */
    size_t stop();
    void release();

   private:
    friend class PSOutput;
    class Buffer;
    struct Piece {
      BXStmRec* target;
      size_t start;
    };

    PSOutput& out_;
    Held* const outer_;
    Vector<uint8_t> text_;
    Vector<Piece> pieces_;
    IOStm buffer_;
  };

  /* For this object's lifetime, output bypasses all Held buffers and goes to the stream shared by all
   * plates, starting on a new line. */
  class Ahead : NotCopied {
   public:
    explicit Ahead(PSOutput& out);
    ~Ahead();

   private:
    PSOutput& out_;
    Held* const held_;
    BXStmRec* const target_;
  };

  /* About how many PostScript tokens `print` has written so far. */
  size_t tokens() const { return tokens_; }

  /* Whether output is being buffered by a Held. Such code may run later, so it cannot read `currentfile`. */
  bool inBody() const { return held_ != nullptr; }

  /* Replaces the stream shared by all plates. */
  void setStream(BXStmRec* stream) { common_ = target_ = sink_ = stream; }

 private:
  struct Argument {
    template <std::integral Integer>
    explicit Argument(Integer value)
        : integer(static_cast<int64_t>(value)), real(static_cast<double>(value)) {}
    explicit Argument(double value) : real(value) {}
    explicit Argument(std::string_view value) : text(value), isText(true) {}

    std::string_view asText() const;

    int64_t integer = 0;
    double real = 0;
    std::string_view text;
    bool isText = false;
  };

  void printList(std::string_view format, std::span<const Argument> arguments, bool binary);
  void printArgument(char directive, const Argument& argument, bool binary);
  void switchTo(BXStmRec* target);

  const int level_;
  const bool binaryOK_;
  BXStmRec* common_;
  BXStmRec* target_; /* the final destination: `common_` or a plate's stream */
  BXStmRec* sink_;   /* `target_`, or the buffer of `held_` */
  Held* held_ = nullptr;
  size_t heldBytes_ = 0;
  size_t tokens_ = 0;
};

inline const char* PSBoolean(bool value) { return value ? "true" : "false"; }

/* Writes "matrix " for the identity, otherwise the six numbers in brackets. */
void PSWriteMatrix(PSOutput& out, const graphics::Matrix& matrix);
/* Writes the PostScript name of a PDF object, such as "/N12 ". */
void PSWriteRefName(PSOutput& out, KelObj object);
inline void PSWriteDictEnd(PSOutput& out) { out.print(" >>\n"); }

inline constexpr double psTolerance = 0.0002;
inline bool PSNearlyEqual(double a, double b) { return std::fabs(a - b) <= psTolerance; }
/* Whether `x` is within `psTolerance` of 0, or is infinite or NaN. */
inline bool PSNearlyZero(double x) { return !std::isfinite(x) || std::fabs(x) <= psTolerance; }

}  // namespace tovk
