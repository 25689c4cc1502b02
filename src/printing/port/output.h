/* All output of a print job goes through one PSOutput, which knows the LanguageLevel and whether the
 * channel takes binary data.
 *
 * A document must never become code. So its bytes reach the job only through the directives that quote them,
 * or through the writers of data_writers.h:
 *
 *     out.print("[/Separation %S ", inkName);
 *
 *   %d  an integer        %F  a real; within ±1e30, and NaN raises err::outOfRange
 *   %s  text of our own, as it is
 *   %S  any bytes as a string        %N  any bytes as a name, and a space
 *   %C  any bytes as the text of a comment, in parentheses        %W  the same, but plain when it can be
 *   %a  the text of an atom of our own; %S, %N, %C and %W take atoms too        %%  a percent sign
 *
 * A line feed in the format is written as CR LF. At LanguageLevel 1, which has no "<<" and ">>", those of the
 * format become procedures of the procsets. */
#pragma once

#include <concepts>
#include <span>
#include <string_view>

#include "objects/value.h"
#include "platform/graphics/geometry.h"
#include "support/streams/stream.h"

namespace tovk {

class PSOutput {
 public:
  PSOutput(BXStmRec* stream, int level, bool binaryOK)
      : level_(level), binaryOK_(binaryOK), common_(stream), target_(stream), sink_(stream) {}
  PSOutput(const PSOutput&) = delete;
  PSOutput& operator=(const PSOutput&) = delete;

  int level() const { return level_; }
  bool binaryOK() const { return binaryOK_; }
  bool compresses = true; /* data that the library has made or decoded */
  /* Where the next byte goes. Not to be kept: plates and bodies change it. */
  BXStmRec& stream() const { return *sink_; }

  /* Reals are binary tokens where the job allows them. */
  template <class... Arguments>
  void print(std::string_view format, const Arguments&... arguments) {
    const Argument list[] = {Argument(arguments)..., Argument(0)};
    printList(format, {list, sizeof...(arguments)}, binaryOK_ && level_ >= 2);
  }
  /* Reals are digits, as comments and the frame of the job need them. */
  template <class... Arguments>
  void printText(std::string_view format, const Arguments&... arguments) {
    const Argument list[] = {Argument(arguments)..., Argument(0)};
    printList(format, {list, sizeof...(arguments)}, false);
  }
  /* Text of our own, byte for byte. */
  void write(std::string_view text) { sink_->Write(text.data(), text.size()); }

  /* Until it ends, text goes to the stream of a plate. What was written before has reached
   * the client by then, who copies it to the plates. */
  class Redirect {
   public:
    Redirect(PSOutput& out, BXStmRec& stream) : out_(out), before_(out.target_) { out.switchTo(&stream); }
    ~Redirect() {
      ignoreErrors([this] { out_.switchTo(before_); });
    }
    Redirect(const Redirect&) = delete;
    Redirect& operator=(const Redirect&) = delete;

   private:
    PSOutput& out_;
    BXStmRec* const before_;
  };

  /* Text that is kept back until `release`, and dropped without it. It is for what does not run where it
   * stands, such as a procedure: meanwhile, what that needs can be sent ahead of it (see `Ahead`). Raises
   * err::tooComplex beyond limits::heldPostScript. */
  class Held {
   public:
    explicit Held(PSOutput& out);
    ~Held();
    Held(const Held&) = delete;
    Held& operator=(const Held&) = delete;

    /* Ends the holding, so that something can still be written before the text. Returns its length. */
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

  /* Until it ends, text goes ahead of all that is held, to all plates, and begins on a line of its own. */
  class Ahead {
   public:
    explicit Ahead(PSOutput& out);
    ~Ahead();
    Ahead(const Ahead&) = delete;
    Ahead& operator=(const Ahead&) = delete;

   private:
    PSOutput& out_;
    Held* const held_;
    BXStmRec* const target_;
  };

  /* Whether the text will run later, so that it cannot read `currentfile`. */
  bool inBody() const { return held_ != nullptr; }

  /* Makes another stream the one that all plates share. */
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
  BXStmRec* target_; /* where the text is meant to go */
  BXStmRec* sink_;   /* that, or the buffer of `held_` */
  Held* held_ = nullptr;
  size_t heldBytes_ = 0;
};

inline const char* PSBoolean(bool value) { return value ? "true" : "false"; }

/* "matrix " for the identity, else the six numbers in brackets. */
void PSWriteMatrix(PSOutput& out, const graphics::Matrix& matrix);
/* The name that stands for an object of the document, such as "/N12 ". */
void PSWriteRefName(PSOutput& out, KelObj object);
/* A key and its value, and a line end; nothing when the dictionary lacks the key. */
void PSWriteDictEntry(PSOutput& out, KelObj dict, BXAtom key);
/* The same, followed by "def". */
void PSWriteDef(PSOutput& out, KelObj dict, BXAtom key);
inline void PSWriteDictEnd(PSOutput& out) { out.print(">>\n"); }

inline constexpr double psTolerance = 0.0002;
inline bool PSNearlyEqual(double a, double b) { return std::fabs(a - b) <= psTolerance; }
/* True for what is not finite, too. */
inline bool PSNearlyZero(double x) { return !std::isfinite(x) || std::fabs(x) <= psTolerance; }
inline bool PSIsTiny(double x) { return std::fabs(x) < 1e-10; }

/* The length of the mapped unit vector along x when the unit square becomes wider than tall, else along y. */
double MatrixUnitLength(const graphics::Matrix& matrix);

}  // namespace tovk
