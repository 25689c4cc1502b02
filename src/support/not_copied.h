/* A base class for what has one owner or one place: an object that undoes something at the end of its scope,
 * holds a resource, or is pointed to. */
#pragma once

namespace tovk {

struct NotCopied {
  NotCopied() = default;
  NotCopied(const NotCopied&) = delete;
  NotCopied& operator=(const NotCopied&) = delete;
};

}  // namespace tovk
