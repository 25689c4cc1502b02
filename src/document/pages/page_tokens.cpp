/* Page contents token by token, for clients that do not want them parsed into elements. */
#include <algorithm>
#include <cstring>

#include "document/error_codes.h"
#include "objects/images/inline_image.h"
#include "objects/streams/stream.h"
#include "objects/syntax/tokenizer.h"
#include "support/limits.h"
#include "support/numbers.h"
#include "tovk/pd/pages.h"

namespace tovk {
namespace {

/* A string too long for the token is passed to the `overflow` callback, or truncated if there is none. */
void giveString(const KelToken& found, PDPageStmStringProc overflow, void* clientData,
                PDPageStmToken& token) {
  token.type = kPDTokenString;
  token.flags = found.hexadecimal ? kPDTokenHexadecimal : 0;
  // A string that exactly fills the token also goes to the callback. The token then has the type
  // string, zeroed text and length 0, which readToken has set before.
  if (found.text.size() >= sizeof token.text && overflow) {
    overflow(found.text.data(), checkedCast<int32_t>(found.text.size()), clientData);
    memset(token.text, 0, sizeof token.text);
    return;
  }
  // The text can fill the whole array, so no terminating zero is promised, and `length` tells
  // where it ends.
  token.length = static_cast<uint32_t>(std::min(found.text.size(), sizeof token.text));
  memcpy(token.text, found.text.data(), token.length);
}

void readToken(BXStmRec& stream, uint32_t flags, PDPageStmStringProc overflow, void* clientData,
               PDPageStmToken& token) {
  KelToken found;
  found.acceptsLongNames = true;
  // Damage is caught only so that the stream can be moved past the broken token, and is then
  // raised again. The caller sees the error and can go on with the next token. Its `token` is
  // still unchanged at that point.
  const BXErrorCode fault = unlessDamaged([&] { KelReadToken(stream, flags & kPDTokenSkipComments, found); });
  if (fault) KelSkipBrokenToken(stream); /* or the next call would raise again */
  raiseIf(fault);
  // The caller may pass the same token again, so nothing of the previous one may remain.
  token.type = kPDTokenNone;
  token.flags = token.length = 0;
  token.value = 0;
  switch (found.type) {
    case KelTokenNone: break;
    case KelTokenInteger:
      token.type = kPDTokenInteger;
      token.value = static_cast<int32_t>(found.integer);
      break;
    case KelTokenReal:
      token.type = kPDTokenReal;
      token.value = BXFloatToFixedChecked(found.real);
      break;
    case KelTokenWord:
      token.type = kPDTokenText;
      // Unlike strings, words are always terminated, which costs one byte, and longer ones are cut
      // without a callback.
      token.length = static_cast<uint32_t>(std::min(found.text.size(), sizeof token.text - 1));
      memcpy(token.text, found.text.data(), token.length);
      token.text[token.length] = 0;
      break;
    case KelTokenString: giveString(found, overflow, clientData, token); break;
    default: BXRaise(err::unknownPageToken);
  }
}

InlineImageData InlineImageParse(const IOStm& content, KelObj dict, KelObj resources,
                                 PDPageStmImageDataProc procedure, void* clientData) {
  // Samples are kept only if there is a callback to receive them.
  InlineImageData image =
      readInlineImage(content, dict, resources, procedure ? InlineSamples::keep : InlineSamples::drop);
  // The callback runs before the fault is raised, so the client gets the samples even of an image
  // that then fails.
  if (procedure) procedure(image.samples.data(), image.samples.size(), clientData);
  require(image.fault == 0, image.fault);
  return image;
}

/* Clients open page contents like any other stream, which has no limit. It counts from here, since longer
 * contents can be read token by token. */
void limitContents(BXStmRec& stream) {
  // The limit is counted from the present position and set anew by each call, so it bounds one
  // token or image, not the whole contents.
  stream.mostBytes = stream.Tell() + static_cast<uint64_t>(limits::contentBytes.most);
}

}  // namespace
}  // namespace tovk

using namespace tovk;

int32_t PDPageStmGetToken(BXStm stream, uint32_t flags, PDPageStmStringProc overflow, void* clientData,
                          PDPageStmToken* token) {
  return edge([&] {
    require(stream && token);
    limitContents(*stream);
    uint64_t start = stream->Tell();
    readToken(*stream, flags, overflow, clientData, *token);
    // The result is the number of bytes that the stream advanced, including whatever was skipped
    // before the token.
    return checkedCast<int32_t>(stream->Tell() - start);
  });
}

int32_t PDPageStmGetInlineImage(BXStm stream, uint32_t /* flags */, KelDoc doc, KelObj resources,
                                PDPageStmImageDataProc procedure, void* clientData, uint32_t* dataOffset,
                                uint32_t* dataLength, KelObj* dict) {
  return edge([&] {
    require(stream && doc);
    limitContents(*stream);
    const IOStm content(stream);
    const uint64_t start = content->Tell();
    const KelObj entries = KelReadInlineImageDict(doc, content);
    // Handed over before the image is parsed: a caller that asks for the dictionary has it even if
    // the parsing fails.
    if (dict) *dict = entries;
    // If the caller does not take the dictionary, it is destroyed on every way out, errors
    // included.
    const auto destroy = onExit([&] {
      if (!dict) KelObjDestroy(entries);
    });
    const InlineImageData image = InlineImageParse(content, entries, resources, procedure, clientData);
    // Offsets and lengths that do not fit 32 bits raise an error instead of being cut.
    if (dataOffset) *dataOffset = checkedCast<uint32_t>(image.start, err::fileTooBig);
    if (dataLength) *dataLength = checkedCast<uint32_t>(image.encodedLength, err::fileTooBig);
    return checkedCast<int32_t>(content->Tell() - start);
  });
}
