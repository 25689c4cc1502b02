/* Errors, inside the library and at its edge.
 *
 * Inside, an error is a C++ exception: BXRaise throws _BXExceptionInfo, and stacks unwind as in any C++
 * program. Clients see frames instead: a jump for programs in C, a callback for plug-ins. The two meet in
 * `edge`, through which every exported function that raises runs its body:
 *
 *     PDPage PDDocAcquirePage(PDDoc doc, int32_t number) {
 *       return edge([&] { return pages(doc).acquire(number); });
 *     }
 *
 * When the innermost frame is a client's, `edge` puts up a guard, lets the exception clear our own stack, and
 * only then hands the code to the client's frame: no jump ever crosses a destructor. Called from inside the
 * library it costs one comparison.
 *
 * What follows from it: code that wants to go on after an error says which errors it means, with `attempt`,
 * `unlessDamaged`, `ignoreErrors` or `onFailure`; destructors do not raise; callbacks that run under C
 * libraries let no exception through.
 */
#pragma once

#include <exception>
#include <new>
#include <type_traits>
#include <utility>

#include "support/error_codes.h"
#include "support/not_copied.h"
#include "tovk/bx.h"

/* What the library throws. */
struct _BXExceptionInfo {
  BXErrorCode code;
  uint32_t extra;
};

namespace tovk {

/* The handler that marks an exception frame as the library's own. It throws the error as a C++ exception. */
uintptr_t BXCxxExceptionFrameHandler(BXExceptionFrame* frame, BXErrorCode code, uint32_t extra);

extern thread_local constinit BXExceptionFrame* exceptionFrames __attribute__((tls_model("initial-exec")));

inline bool insideLibrary() {
  return exceptionFrames != nullptr && exceptionFrames->handler == &BXCxxExceptionFrameHandler;
}

/* While a guard lives, BXRaise throws C++ exceptions. Its destructor restores the chain of exception
 * frames, dropping any that a callback left on it. */
class BXExceptionFrameGuard : NotCopied {
 public:
  BXExceptionFrameGuard() : saved_(exceptionFrames) {
    frame_.previous = saved_;
    frame_.handler = &BXCxxExceptionFrameHandler;
    exceptionFrames = reinterpret_cast<BXExceptionFrame*>(&frame_);
  }
  ~BXExceptionFrameGuard() { exceptionFrames = saved_; }

 private:
  struct Head { /* the frame without its jump buffer, which a guard never uses */
    BXExceptionFrame* previous;
    BXExceptionHandler handler;
    uint32_t extra = 0;
    BXErrorCode code = 0;
  };
  Head frame_;
  BXExceptionFrame* saved_;
};

/* Returns the error code for the exception that is being handled. Call it only from a catch clause. */
_BXExceptionInfo currentError() noexcept;

/* Raises err::notStarted on a thread where the library is not running. */
void requireStarted();

/* Gives an error to the client's innermost frame. */
[[noreturn]] void handToClient(_BXExceptionInfo error);

/* Runs the body of an exported function, and passes its errors to the client (see the top of this file). */
template <class F>
auto edge(F&& body) -> std::invoke_result_t<F&> {
  if (insideLibrary()) return body();
  _BXExceptionInfo error;
  {
    BXExceptionFrameGuard guard;
    try {
      requireStarted();
      return body();
    } catch (...) {
      error = currentError();
    }
  }
  handToClient(error);
}

/* Runs `body` and returns the code of the error that ended it, or 0 when none did. */
template <class F>
[[nodiscard]] BXErrorCode attempt(F&& body) noexcept {
  BXExceptionFrameGuard guard;
  try {
    body();
    return 0;
  } catch (...) {
    const BXErrorCode code = currentError().code;
    return code != 0 ? code : err::internal;
  }
}

/* Runs `body` and drops every error. For destructors and clean-up, which have nobody to tell. */
template <class F>
void ignoreErrors(F&& body) noexcept {
  static_cast<void>(attempt(body));
}

/* Whether a broken file can be the cause. False for 0, out of memory, cancelling, failures to read or write,
 * "bytes not ready" among them, and the codes of clients, whose file systems and callbacks raise them. */
bool isDamage(BXErrorCode code);

/* Runs `body`. If it raises an error for which isDamage is true, returns that code; other errors are raised
 * again. Returns 0 after success. */
template <class F>
BXErrorCode unlessDamaged(F&& body) {
  const BXErrorCode code = attempt(body);
  if (code != 0 && !isDamage(code)) BXRaise(code);
  return code;
}

/* See `onFailure` and `onExit`. */
template <class F, bool onlyOnFailure>
class [[nodiscard]] ScopeAction : NotCopied {
 public:
  explicit ScopeAction(F action) : action_(std::move(action)) {}
  ~ScopeAction() {
    if (active_ && (!onlyOnFailure || std::uncaught_exceptions() > errorsUnderWay_)) ignoreErrors(action_);
  }

  /* Cancels the action: it will not run. */
  void dismiss() { active_ = false; }

 private:
  F action_;
  bool active_ = true;
  const int errorsUnderWay_ = onlyOnFailure ? std::uncaught_exceptions() : 0;
};

/* Undoes a step when the scope is left by an error, which then goes on. Errors of `undo` are dropped.
 *
 *     auto undo = onFailure([&] { KelObjDestroy(dict); });
 */
template <class F>
ScopeAction<F, true> onFailure(F undo) {
  return ScopeAction<F, true>(std::move(undo));
}

/* Like onFailure, but `cleanUp` runs on every exit from the scope. */
template <class F>
ScopeAction<F, false> onExit(F cleanUp) {
  return ScopeAction<F, false>(std::move(cleanUp));
}

/* Raises `code` unless `condition` holds. */
inline void require(bool condition, BXErrorCode code = err::badParameter) {
  if (!condition) [[unlikely]]
    BXRaise(code);
}

/* Raises the code that a function returned, unless it is 0. */
inline void raiseIf(BXErrorCode code) { require(code == 0, code); }

/* What a client's pointer points to. Raises "Bad parameter." for null. */
template <class T>
T& required(T* pointer) {
  require(pointer != nullptr);
  return *pointer;
}

}  // namespace tovk
