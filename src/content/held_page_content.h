/* Holds the cached content of a page for one operation of the library. */
#pragma once

#include "content/page_cache.h"
#include "content/state.h"
#include "frame/extensions.h"

namespace tovk {

class HeldPageContent : NotCopied {
 public:
  enum Damage { raiseIfDamaged, nullIfDamaged };

  /* The page must stay acquired for as long as this object lives. */
  explicit HeldPageContent(PDPage page, Damage damage = raiseIfDamaged) : page_(page) {
    const BXErrorCode error =
        unlessDamaged([&] { content_ = PDPageAcquirePDEContentCanRaise(page, client_); });
    require(error == 0 || damage == nullIfDamaged, error);
  }
  ~HeldPageContent() {
    if (content_) ignoreErrors([&] { PDPageReleasePDEContent(page_, client_); });
  }

  operator PDEContent() const { return content_; }
  void writeBack() const { PDPageSetPDEContentCanRaise(page_, client_); }
  /* Drops changes that could not be written back: the next to acquire the content parses the page anew. */
  void discard() const {
    if (const auto entry = contentState().pageCache->find(page_)) entry->changed = true;
  }

 private:
  const PDPage page_;
  const BXExtension client_ = BXGetCurrentExtension();
  PDEContent content_ = nullptr;
};

}  // namespace tovk
