/*
 * Passes data through the filter streams in memory and compares the result with the input or with
 * fixed bytes. One helper stacks an encoder on a growing vector, the other stacks a decoder on a
 * memory stream and then reads what the decoder left in that stream. Both take the filter as a
 * function from stream to stream, so a single test body serves many filters. Generated data drives
 * the round trips, while short literals pin exact code, damaged input, predictor arithmetic and
 * refused parameters. The last test lets the target run full and expects the failure when the
 * stream is closed.
 */
#include "filters/filters.h"

#include <zlib.h>

#include <functional>
#include <string>

#include "raises.h"
#include "support/streams/kinds.h"

using namespace tovk;

namespace {

using Encoder = std::function<IOStm(IOStm target)>;
using Decoder = std::function<IOStm(IOStm source)>;

// Writes data in pieces of at most piece bytes; the default hands it over in one call. Empty data
// never reaches Write, so whatever code stands for nothing, such as an end mark, has to come from
// Finish alone.
std::string encoded(std::string_view data, const Encoder& make, size_t piece = SIZE_MAX) {
  Vector<uint8_t> bytes;
  IOStm target = BXVectorWriteStmNew(bytes);
  IOStm encoder = make(target);
  // The step is cut to what is left, so at lands exactly on data.size() even when piece is
  // SIZE_MAX.
  for (size_t at = 0; at < data.size(); at += std::min(piece, data.size() - at)) {
    encoder->Write(data.data() + at, std::min(piece, data.size() - at));
  }
  encoder->Finish();
  // An encoder's position counts the bytes it took, not the code it made: 5 bytes in hexadecimal
  // leave it at 5, though 11 characters come out.
  EXPECT_EQ(encoder->Tell(), data.size());
  target->Finish();
  return {bytes.begin(), bytes.end()};
}

// The comparison covers all three fields, so right data with a wrong flag or a wrong stopping
// place still fails.
struct Decoded {
  std::string data;
  bool broken;
  std::string rest; /* what the decoder left in its source */
  bool operator==(const Decoded&) const = default;
};
// Prints the size and the first 40 bytes only, as a failing case may hold 200001 of them.
std::ostream& operator<<(std::ostream& out, const Decoded& decoded) {
  return out << decoded.data.size() << " bytes: " << decoded.data.substr(0, 40)
             << (decoded.broken ? " broken" : "") << " rest: " << decoded.rest;
}

std::string all(BXStmRec& stream, size_t piece = 1000) {
  std::string data, part(piece, 0);
  while (size_t count = stream.Read(part.data(), piece)) data.append(part, 0, count);
  return data;
}

// The order matters: damage shows only while reading, so the flag is taken after the decoder is
// drained, and the source is read last to see where the decoder stopped.
Decoded decoded(std::string_view data, const Decoder& make, size_t piece = 1000) {
  IOStm source = BXMemReadStmNew(data.data(), data.size());
  IOStm decoder = make(source);
  Decoded result;
  result.data = all(*decoder, piece);
  result.broken = decoder->broken;
  result.rest = all(*source);
  return result;
}

// The seed is fixed, so each call gives the same bytes and a shorter sample is the beginning of a
// longer one. The top 8 bits give a count, bit 16 picks a run, bit 17 a repeat. The first seed is
// 0x3D20BDBA: the count is 61 and neither bit is set, so 61 / 4 = 15 bytes of noise come first. A
// repeat starts at the middle of the data so far and is clipped at its end.
std::string samples(size_t length) { /* runs, repeated strings and noise */
  std::string data;
  uint32_t seed = 7;
  while (data.size() < length) {
    seed = seed * 1664525 + 1013904223;
    size_t count = seed >> 24;
    if (seed & 0x10000)
      data.append(count, static_cast<char>(seed >> 8));
    else if (seed & 0x20000)
      data.append(data, data.size() / 2, count);
    else
      for (size_t i = 0; i < count / 4; ++i) data += static_cast<char>(seed = seed * 69069 + 1, seed >> 24);
  }
  data.resize(length);
  return data;
}

TEST(Filters, EveryEncoderIsReadBack) {
  // The fields are predictor, columns, colours and bits per component. Several rows do not fill
  // their bytes: 37 * 3 * 4 = 444 bits take 56 bytes with half a byte to spare, and 33 bits take 5
  // bytes.
  PredictorParams tiff{2, 37, 3, 4}, tiff16{2, 11, 3, 16}, tiff8{2, 100, 1, 8}, png{12, 5, 3, 8},
      sub{15, 9, 4, 16}, paeth{14, 33, 1, 1}, average{13, 700, 3, 8};
  struct {
    const char* name;
    Encoder encode;
    Decoder decode;
  } filters[] = {
      {"hex", [](IOStm t) { return ASCIIHexEncodeFilterNew(t, false); }, ASCIIHexDecodeFilterNew},
      {"85", [](IOStm t) { return ASCII85EncodeFilterNew(t, false); }, ASCII85DecodeFilterNew},
      {"runs", [](IOStm t) { return RunLengthEncodeFilterNew(t, false); }, RunLengthDecodeFilterNew},
      {"rows of runs", [](IOStm t) { return RunLengthEncodeFilterNew(t, false, 10); },
       RunLengthDecodeFilterNew},
      {"flate", [](IOStm t) { return FlateEncodeFilterNew(t, false); },
       [](IOStm s) { return FlateDecodeFilterNew(s); }},
      {"lzw", [](IOStm t) { return LZWEncodeFilterNew(t, false); },
       [](IOStm s) { return LZWDecodeFilterNew(s); }},
      {"late lzw", [](IOStm t) { return LZWEncodeFilterNew(t, false, {.earlyChange = false}); },
       [](IOStm s) { return LZWDecodeFilterNew(s, {.earlyChange = false}); }},
      {"lzw tiff", [&](IOStm t) { return LZWEncodeFilterNew(t, false, {tiff}); },
       [&](IOStm s) { return LZWDecodeFilterNew(s, {tiff}); }},
      {"tiff 16", [&](IOStm t) { return FlateEncodeFilterNew(t, false, {tiff16}); },
       [&](IOStm s) { return FlateDecodeFilterNew(s, tiff16); }},
      {"tiff 8", [&](IOStm t) { return FlateEncodeFilterNew(t, false, {tiff8}); },
       [&](IOStm s) { return FlateDecodeFilterNew(s, tiff8); }},
      {"png", [&](IOStm t) { return FlateEncodeFilterNew(t, false, {png}); },
       [&](IOStm s) { return FlateDecodeFilterNew(s, png); }},
      {"sub", [&](IOStm t) { return FlateEncodeFilterNew(t, false, {sub}); },
       [&](IOStm s) { return FlateDecodeFilterNew(s, sub); }},
      {"paeth", [&](IOStm t) { return FlateEncodeFilterNew(t, false, {paeth}); },
       [&](IOStm s) { return FlateDecodeFilterNew(s, paeth); }},
      {"average", [&](IOStm t) { return FlateEncodeFilterNew(t, false, {average}); },
       [&](IOStm s) { return FlateDecodeFilterNew(s, average); }},
  };
  for (auto& filter : filters) {
    // The small lengths leave each possible remainder in groups of four bytes, and lengths that
    // are no multiple of a predictor's row end in a partial row.
    for (size_t length : {0, 1, 2, 3, 4, 5, 1023, 4097, 200001}) {
      std::string data = samples(length);
      std::string code = encoded(data, filter.encode);
      // The text behind the code shows that the decoder stops at its own end and neither swallows
      // nor decodes what follows.
      EXPECT_EQ(decoded(code + "rest", filter.decode), (Decoded{data, false, "rest"}))
          << filter.name << ' ' << length;
      // Other piece sizes on both sides move the call boundaries, so state that a filter must
      // carry from one Write or Read to the next is put to the test.
      EXPECT_EQ(decoded(encoded(data, filter.encode, 1000), filter.decode, 70001).data, data) << filter.name;
    }
  }
}

/* Some decoders refuse every code but Clear once their table is full. */
TEST(Filters, LZWCodesLeaveRoomInTheTable) {
  // Follows the code lengths as a decoder would, without building strings. Here next is the code
  // that would be added next: 257 at Clear, 258 after the first code. With early change the width
  // goes to 10 bits when next is 511, without it at 512.
  for (int early : {0, 1}) {
    const std::string code = encoded(
        samples(200001), [&](IOStm t) { return LZWEncodeFilterNew(t, false, {.earlyChange = early != 0}); });
    size_t bit = 0;
    int value = 0, width = 9, next = 257, most = 0;
    // The widest code has 12 bits, so this bound keeps the inner loop within the code if no end
    // mark turns up.
    while (value != 257 && bit + 12 <= 8 * code.size()) {
      value = 0;
      for (int n = 0; n < width; ++n, ++bit) value = value * 2 + (code[bit / 8] >> (7 - bit % 8) & 1);
      next = value == 256 ? 257 : next + 1; /* the first code behind Clear adds no string */
      width = next + early < 512 ? 9 : next + early < 1024 ? 10 : next + early < 2048 ? 11 : 12;
      most = std::max(most, next);
    }
    EXPECT_LE(most, 4096) << early;
    // The lower bound makes sure that the table really gets nearly full; an encoder that cleared
    // early would pass the other check for no reason.
    EXPECT_GT(most, 4000) << early;
  }
}

TEST(Filters, EncodersWriteWhatTheStandardsSay) {
  auto hex = [](IOStm t) { return ASCIIHexEncodeFilterNew(t, false); };
  auto ascii85 = [](IOStm t) { return ASCII85EncodeFilterNew(t, false); };
  auto lzw = [](IOStm t) { return LZWEncodeFilterNew(t, false); };
  // The letter O is 4F. 32 of them fill a line of 64 digits, the line break is at 64 and the end
  // mark at 65, which is where the 33rd pair goes in.
  EXPECT_EQ(encoded(std::string(33, 'O'), hex), encoded(std::string(32, 'O'), hex).replace(65, 1, "4F>"));
  EXPECT_EQ(encoded(std::string(32, 'O'), hex).substr(60), "4F4F\n>");
  EXPECT_EQ(encoded("", ascii85), "~>");
  EXPECT_EQ(encoded(std::string(4, 0), ascii85), "z~>");
  // A partial group of n bytes gives n + 1 digits, and the short form z is for whole groups only.
  EXPECT_EQ(encoded(std::string(2, 0), ascii85), "!!!~>");
  EXPECT_EQ(encoded("Man is distinguished", ascii85), "9jqo^BlbD-BleB1DJ+*+F(f,q~>");
  // Nothing but the end code 257 in 9 bits, 100000001, padded with zeros; no Clear stands before
  // it.
  EXPECT_EQ(encoded("", lzw), "\x80\x80");
  EXPECT_EQ(encoded("-----A---B", lzw),
            "\x80\x0B\x60\x50\x22\x0C\x0C\x85\x01"); /* the example of ISO 32000 */
  // Runs do not cross a row of 10 bytes: F7 is 247, and 257 - 247 = 10 copies, twice.
  EXPECT_EQ(encoded(std::string(20, 'x'), [](IOStm t) { return RunLengthEncodeFilterNew(t, false, 10); }),
            "\xF7x\xF7x\x80");
  // 1 announces two literal bytes, 255 means 257 - 255 = 2 copies and 0 one literal. The length is
  // given because the code contains a zero byte.
  EXPECT_EQ(encoded("abccd", [](IOStm t) { return RunLengthEncodeFilterNew(t, false); }),
            std::string("\1ab\377c\0d\x80", 8));
  // Both rows of three get the tag 1 and differences from the left neighbour, which counts as 0 at
  // the start of a row; the second row starts again with a plain d.
  EXPECT_EQ(encoded("abcdef", [](IOStm t) { return PredictorNew(t, {15, 3, 1, 8}); }), "\1a\1\1\1d\1\1");
}

TEST(Filters, DamagedDataGivesWhatStoodBeforeTheDamage) {
  auto flate = [](IOStm s) { return FlateDecodeFilterNew(s); };
  auto lzw = [](IOStm s) { return LZWDecodeFilterNew(s); };
  // A missing end mark is no damage for hexadecimal and run-length data, but it is for LZW. A half
  // group at the end is completed, so 414 gives 0x41 and 0x40, while one cut off by a bad
  // character is dropped. The character that reveals the damage is already consumed: 41G2 leaves
  // only the 2.
  struct {
    Decoder decode;
    std::string_view code;
    Decoded expected;
  } cases[] = {
      {ASCIIHexDecodeFilterNew, "4 1\n4b4>x", {"AK@", false, "x"}},
      {ASCIIHexDecodeFilterNew, "414", {"A@", false, ""}},
      {ASCIIHexDecodeFilterNew, "41G2", {"A", true, "2"}},
      {ASCIIHexDecodeFilterNew, "414G", {"A", true, ""}},
      {ASCII85DecodeFilterNew, "z\b9jqo\v^~>", {std::string(4, 0) + "Man ", false, ""}},
      {ASCII85DecodeFilterNew, "9jqo^9j~", {"Man M", false, ""}},
      {ASCII85DecodeFilterNew, "9jqo^~x", {"Man ", true, ""}},
      {ASCII85DecodeFilterNew, "9jqo^9z", {"Man ", true, ""}},
      {ASCII85DecodeFilterNew, "9jqo^9~>", {"Man ", true, ""}},
      {ASCII85DecodeFilterNew, "s8W-!s8W-\"", {"\xff\xff\xff\xff", true, ""}},
      {RunLengthDecodeFilterNew, "\2abc\xFFx\x80y", {"abcxx", false, "y"}},
      {RunLengthDecodeFilterNew, "\2abc", {"abc", false, ""}},
      {RunLengthDecodeFilterNew, "\5abc", {"abc", true, ""}},
      {RunLengthDecodeFilterNew, "\xFE", {"", true, ""}},
      {lzw, "\x80\x0B\x60\x50\x22\x0C\x0C\x85", {"-----A---B", true, ""}}, /* no end mark */
      {lzw, "\x80\x7F\xFF", {"", true, ""}},
      {lzw, "\x80\x40\x80", {"", true, ""}}, /* the code being added, right behind Clear */
      {flate, "", {"", false, ""}},
      {flate, "no zlib header", {"", true, " zlib header"}},
  };
  for (auto& c : cases) EXPECT_EQ(decoded(c.code, c.decode), c.expected) << c.code;

  std::string data = samples(100000);
  std::string code = encoded(data, [](IOStm t) { return FlateEncodeFilterNew(t, false); });
  Decoded cut = decoded(code.substr(0, code.size() / 2), flate);
  EXPECT_TRUE(cut.broken);
  // Without this bound an empty result would pass as a correct beginning.
  EXPECT_GT(cut.data.size(), 10000u);
  EXPECT_EQ(cut.data, data.substr(0, cut.data.size()));
  /* A stream over a broken one is broken too. */
  EXPECT_TRUE(
      decoded(code.substr(0, 999), [&](IOStm s) { return ASCIIHexDecodeFilterNew(flate(s)); }).broken);
}

TEST(Filters, PredictorsFollowTheirStandards) {
  auto predicted = [](std::string_view data, PredictorParams params) {
    return decoded(data, [&](IOStm s) { return PredictorNew(s, params); });
  };
  using namespace std::string_literals;
  // Samples are half bytes and each adds the one before it: 1, 2, 3, 4 become 1, 3, 6, 10, hence
  // 13 6A.
  EXPECT_EQ(predicted("\x12\x34", {2, 4, 1, 4}).data, "\x13\x6A");
  EXPECT_EQ(predicted("\x12\x34\x12\x34", {2, 3, 1, 4}).data,
            "\x13\x64\x13\x64"); /* the last half byte is no sample */
  // 16-bit samples are added as a whole, so 00FF + 0001 carries into the high byte.
  EXPECT_EQ(predicted("\0\xFF\0\x01"s, {2, 2, 1, 16}).data, "\0\xFF\1\0"s);
  /* A row for each rule: none, sub, up, average, Paeth. */
  EXPECT_EQ(predicted("\0\1\2\3\1\1\1\1\2\1\1\1\3\1\1\1\4\1\1\1"s, {10, 3, 1, 8}).data,
            "\1\2\3\1\2\3\2\3\4\2\3\4\3\4\5"s);
  // Tag 5 is no rule. It is consumed, the row before it is kept and the row behind it stays in the
  // source.
  EXPECT_EQ(predicted("\0\1\2\5\1\2"s, {15, 2, 1, 8}), (Decoded{"\1\2", true, "\1\2"}));
  EXPECT_EQ(predicted("\0\1\2\1\1"s, {15, 2, 1, 8}), (Decoded{"\1\2\1", false, ""}));
  // An unknown predictor, no columns, an odd sample size and a row whose bit count overflows have
  // to be refused at construction, before any input is read.
  for (PredictorParams bad :
       {PredictorParams{3, 1, 1, 8}, {12, 0, 1, 8}, {12, 1, 1, 12}, {12, INT32_MAX, INT32_MAX, 16}}) {
    EXPECT_RAISE(err::badParameter, FlateDecodeFilterNew(BXMemReadStmNew("", 0), bad));
  }
}

TEST(Filters, AnEncoderReportsAFullTarget) {
  char small[100];
  std::string data = samples(100000);
  // The plus turns each lambda into a plain function pointer, which gives the list a single type.
  for (auto make : {+[](IOStm t) { return FlateEncodeFilterNew(t, true); },
                    +[](IOStm t) { return LZWEncodeFilterNew(t, true); },
                    +[](IOStm t) { return ASCII85EncodeFilterNew(t, true); }}) {
    BXStm stream = BXIOStmToStm(make(BXMemWriteStmNew(small, sizeof small)));
    BXStmWrite(data.data(), 1, static_cast<int32_t>(data.size()), stream);
    // The result of the write is not looked at, since an encoder may hold data back; the error
    // must still be there at closing.
    EXPECT_EQ(BXStmClose(stream), -1);
  }
}

}  // namespace
