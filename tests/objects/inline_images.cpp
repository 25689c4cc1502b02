/*
 * Reads inline images from short pieces of page content and checks the samples, the error codes
 * and the place where reading stops. Each content first goes through the reader of the dictionary
 * and then, on the same stream, through the reader of the data. The word read after that must be
 * the Q behind EI, since a page can go on only if a bad image uses up exactly its own bytes.
 */
#include <gtest/gtest.h>

#include "objects/images/inline_image.h"
#include "objects/streams/stream.h"
#include "objects/syntax/tokenizer.h"
#include "support/streams/kinds.h"
#include "test_doc.h"
#include "tovk/pd/pages.h"

using namespace tovk;
using namespace std::string_literals;

namespace {

// Reads from the stream itself and moves it on, so it can check a position only once.
std::string nextWord(BXStmRec& content) {
  KelToken token;
  KelReadToken(content, true, token);
  return std::string(token.text);
}

TEST(InlineImages, EndBehindTheirEIWhateverIsWrong) {
  // In the first case W 4 wins over Width 9, and 4 x 2 bytes take in the EI that belongs to the
  // samples. With RL, ff 61 80 means 257 - 255 = 2 times the byte 61, and 80 ends the data. When
  // data is short, the samples are only those that arrived: one byte of 81,000,000 in the last
  // case.
  const struct {
    std::string content;
    std::string samples;
    BXErrorCode fault;
  } cases[] = {
      {"/W 4 /Width 9 /H 2 /CS /G /BPC 8 ID 1 EI 678 EI Q", "1 EI 678", 0},
      {"/W 9 /H 1 /IM true ID abEI Q", "ab", 0},
      {"/W 1 /H 1 /CS /RGB /BPC 8 /F /AHx ID 616263> EI Q", "abc", 0},
      {"/W 2 /H 1 /CS [/I /RGB 1 (123456)] /BPC 8 /F [/AHx /RL] ID ff6180>EI Q", "aa", 0},
      {"/W 1 /H 1 /CS /G /BPC 8 /F /Fl ID\r\n\x78\x9c\x4b\x04\x00\x00\x62\x00\x62\nEI Q"s, "a", 0},
      {"/W 1 /H 1 /CS /G /BPC 8 ID a\nstray EI Q", "a", 0},
      {"/W 1 /H 1 /CS /G /BPC 8 ID a\ntwo strays EI \x80 EI Q", "a", err::expectedEI},
      {"/W 5 /H 1 /CS /G /BPC 8 ID abc EI Q q q q", "abc", err::imageDataShort},
      {"/W 9000 /H 9000 /CS /G /BPC 8 /F /AHx ID 61> EI Q", "a", err::imageDataShort},
  };
  TestDoc doc;
  for (const auto& one : cases) {
    SCOPED_TRACE(one.content);
    const IOStm content = BXMemReadStmNew(one.content.data(), one.content.size());
    const KelObj dict = KelReadInlineImageDict(doc, content);
    const InlineImageData image = readInlineImage(content, dict, kelNullObj, InlineSamples::keep);
    EXPECT_EQ(std::string(image.samples.begin(), image.samples.end()), one.samples);
    EXPECT_EQ(image.fault, one.fault);
    EXPECT_EQ(nextWord(*content), "Q");
  }
}

TEST(InlineImages, BadDictionariesRaiseAndAreSkipped) {
  // The palette with highest index 1 needs 2 x 3 = 6 bytes and has 5. The last image would take
  // 65536 x 65536 bytes, which is 2^32 and one more than 32 bits can count.
  const struct {
    std::string entries;
    BXErrorCode code;
  } cases[] = {
      {"/H 1 /IM true", err::badImage},
      {"/W 0 /H 1 /IM true", err::numberTooSmall},
      {"/W 1 /H 1 /IM true /BPC 2", err::deepImageMask},
      {"/W 1 /H 1 /IM true /CS /RGB", err::badImage},
      {"/W 1 /H 1 /BPC 32 /CS /G", err::badImage},
      {"/W 1 /H 1 /BPC 8 /CS /I", err::badColorSpace},
      {"/W 1 /H 1 /BPC 8 /CS [/I /RGB 1 (12345)]", err::badColorSpace},
      {"/W 1 /H 1 /BPC 8 /CS /G /F /Nope", err::unknownImageFilter},
      {"/W 65536 /H 65536 /BPC 8 /CS /G", err::badImage},
  };
  TestDoc doc;
  for (const auto& one : cases) {
    SCOPED_TRACE(one.entries);
    const std::string text = one.entries + " ID a EI Q";
    const IOStm content = BXMemReadStmNew(text.data(), text.size());
    const KelObj dict = KelReadInlineImageDict(doc, content);
    EXPECT_RAISE(one.code, readInlineImage(content, dict, kelNullObj, InlineSamples::drop));
    // The error must not leave the stream inside the image, or its data would be read as
    // operators.
    EXPECT_EQ(nextWord(*content), "Q");
  }
}

TEST(InlineImages, ClientsGetSamplesAndPlace) {
  TestDoc doc;
  const KelObj resources = doc.dict(), spaces = doc.dict();
  // The content names a colour space of the resources. Only when it is looked up there are the
  // four bytes one pixel of four colours.
  KelDictPutKeyString(spaces, "Own", doc.name("DeviceCMYK"));
  KelDictPut(resources, atoms::ColorSpace, spaces);
  const std::string text = "/W 1 /H 1 /CS /Own /BPC 8 /F /AHx ID 61626364> EI Q";
  const IOStm content = BXMemReadStmNew(text.data(), text.size());
  std::string samples;
  // Captures nothing, so that it can be passed as a plain function; the string comes in through
  // the last argument.
  auto keep = [](const uint8_t* bytes, size_t count, void* to) {
    static_cast<std::string*>(to)->assign(bytes, bytes + count);
  };
  uint32_t offset = 0, length = 0;
  KelObj dict;
  // The returned position is that of the Q, the last character of the text.
  EXPECT_EQ(
      PDPageStmGetInlineImage(content.get(), 0, doc, resources, keep, &samples, &offset, &length, &dict),
      std::ssize(text) - 1);
  EXPECT_EQ(samples, "abcd");
  // The place covers the data as it is coded, with the closing > but without the space and the EI.
  EXPECT_EQ(text.substr(offset, length), "61626364>");
  EXPECT_EQ(KelIntegerValue(KelDictGet(dict, atoms::BPC)), 8);
}

}  // namespace
