/* What the library uses of text objects (BXText) in addition to the exported functions. */
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "support/memory.h"
#include "tovk/bx.h"

namespace tovk {

struct TextDestroyer {
  void operator()(BXText text) const { BXTextDestroy(text); }
};
/* Owns a text. */
using TextHolder = std::unique_ptr<BXTextRec, TextDestroyer>;

/* The characters, in the machine's byte order; valid until the text changes. */
std::u16string_view textUnits(BXText text);
BXText textFromUnits(std::u16string_view units);
void setTextUnits(BXText text, String16 units);

/* Writes the text into a buffer, cut to its size and always terminated. */
void BXTextCopyEncodedToBuffer(BXText text, uint32_t encoding, char* buffer, int32_t size);

/* Detach empties the text and returns its characters in a zero-terminated UTF-16 buffer, to be freed with
 * BXfree. Attach sets the text from such a buffer, and frees the buffer. Lengths are in bytes. */
char16_t* BXTextDetachUnicode(BXText text, int32_t* length);
void BXTextAttachUnicode(BXText text, char16_t* buffer, int32_t length);

/* A copy-on-write holder of a text. Nothing in the library needs one. */
class BXTextObj {
 public:
  BXTextObj() : text_(BXTextNew(), TextDestroyer(), Allocator<char>()) {}

  BXText GetText() const { return text_.get(); }
  /* Returns the text for modification, after copying it if another holder shares it. */
  BXText MakeUnique() {
    if (text_.use_count() > 1) text_.reset(BXTextDup(text_.get()), TextDestroyer(), Allocator<char>());
    return text_.get();
  }
  void SetSizedPDText(const char* bytes, int32_t length) {
    BXTextSetSizedPDText(MakeUnique(), bytes, length);
  }

 private:
  std::shared_ptr<BXTextRec> text_;
};

}  // namespace tovk
