/* Text elements: lists of runs. The element's own matrix is always the identity. */
#pragma once

#include "content/elements/element.h"
#include "content/elements/text/text_item.h"

struct PDETextRec final : PDEElementRec {
  static constexpr PDEType kind = kPDEText;
  PDETextRec() : PDEElementRec(kind) {}

  BXFixedRect bbox() override;
  tovk::ElementRef copy(uint32_t flags) override;
  void PDEElementEnumResources(tovk::PDEResourceVisitor& visitor) override;
  void dump(const tovk::PDEDump& out) override;

  tovk::Vector<tovk::TextItemRef> runs;
};

namespace tovk {

struct TextAddress {
  size_t run;
  size_t character; /* the character's index in the run; 0 when a whole run is addressed */
};

/* Resolves a client's `flags` and `index` to a run or character. Raises badParameter if there is none. */
TextAddress locate(const PDETextRec& text, uint32_t flags, int32_t index);

/* Inserts runs before a run or a character, splitting a run if necessary. `index` is clamped to the text. */
void PDETextAddRun(PDETextRec& text, uint32_t flags, int32_t index, std::span<const TextItemRef> items);

}  // namespace tovk
