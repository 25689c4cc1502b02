/* The registered handlers of actions or of annotations: at most one for each subtype. A built-in handler
 * serves its subtype for as long as no other handler is registered for it. */
#pragma once

#include <algorithm>

#include "support/errors.h"
#include "support/extensions/extension_unload.h"
#include "support/memory.h"

/* Whether `handler` has this procedure. It may be null, or an older, shorter record that lacks the field. */
#define TOVK_HAS_PROC(handler, procedure) \
  ((handler) && TOVK_HAS_FIELD(handler, procedure) && (handler)->procedure)

namespace tovk {

/* The list does not own the records. */
template <class Handler>
class HandlerList {
 public:
  Handler* find(BXAtom subtype) const {
    /* Indexed loop: GetType may register a handler, which invalidates iterators. */
    for (size_t i = 0; i < entries_.size(); ++i) {
      Handler* handler = entries_[i].handler;
      if (handler->GetType(handler) == subtype) return handler;
    }
    for (Handler* handler : builtIns_) {
      if (handler->GetType(handler) == subtype) return handler;
    }
    return nullptr;
  }

  /* Built-in handlers are static records without Destroy. */
  void addBuiltIn(Handler* handler) { builtIns_.push_back(handler); }

  /* Registers `handler`, and returns the handler that it replaces, or null. A handler without GetType is
   * ignored. */
  Handler* add(Handler* handler) {
    if (!TOVK_HAS_PROC(handler, GetType)) return nullptr;
    Handler* replaced = find(handler->GetType(handler));
    entries_.reserve(entries_.size() + 1);
    std::erase_if(entries_, [&](const Entry& entry) { return entry.handler == replaced; });
    entries_.push_back({handler, currentPlugIn()});
    return replaced == handler ? nullptr : replaced;
  }

  /* Drops the handlers of a plug-in without calling Destroy: it may have freed the records already. */
  void removeOwnedBy(BXExtension owner) {
    std::erase_if(entries_, [&](const Entry& entry) { return entry.owner == owner; });
  }

  void destroyAll() {
    for (const Entry& entry : std::exchange(entries_, {})) {
      if (TOVK_HAS_PROC(entry.handler, Destroy)) ignoreErrors([&] { entry.handler->Destroy(entry.handler); });
    }
  }

 private:
  struct Entry {
    Handler* handler;
    BXExtension owner;
  };
  Vector<Entry> entries_;
  Vector<Handler*> builtIns_;
};

}  // namespace tovk
