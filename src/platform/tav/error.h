/* Errors of the platform layers. Their methods return a CTAVError; the empty error means success.
 *
 * The library does not check each result. It latches errors instead: the first stays pending on the thread
 * until it is taken, usually after a series of calls. */
#pragma once

#include <exception>
#include <string>

#include "platform/tav/object.h"

namespace tovk {

class CTAVError : public std::exception {
 public:
  CTAVError() = default;
  explicit CTAVError(std::string message, std::string component = {}, int32_t id = 0);

  /* Returns an error with a general message. `id` is 0 for a failed write, seek or image, and 3 for a stream
   * that could not be opened. */
  static CTAVError core(int32_t id);

  explicit operator bool() const { return static_cast<bool>(record_); }
  const char* what() const noexcept override;
  const char* GetComponent() const; /* for tests: the layer that reported the error */
  int32_t GetID() const;

 private:
  struct Record : TAVObject {
    Record(std::string message, std::string component, int32_t id)
        : message(std::move(message)), component(std::move(component)), id(id) {}
    const std::string message;
    const std::string component;
    const int32_t id;
  };
  TAVRef<Record> record_;
};

/* Keeps the error as the thread's pending one, unless it is empty or an earlier one is pending. */
void TAVLatchError(CTAVError error);
bool TAVErrorIsLatched();
/* Returns and clears the pending error; empty when there is none. */
CTAVError TAVTakePendingError();

/* Create and release the per-thread error state, when the library starts and stops on a thread. */
void TAVThreadInit();
void TAVThreadTerm();

}  // namespace tovk
