/*
 * Checks the text that objects, trailers and streams become when written, as PDF and as
 * PostScript. output() collects what a function writes into a vector and makes line ends visible;
 * written() and postScript() run one object through it. For streams, saved() performs a small save
 * with chosen flags and cuts the result into dictionary, data and length, which the tests compare
 * and partly decode again. Expected object numbers follow from the order of creation, the first
 * new indirect object in a document being 2.
 */
#include "objects/syntax/writer.h"

#include <functional>

#include "objects/streams/stream.h"
#include "support/streams/kinds.h"
#include "test_doc.h"

using namespace tovk;

namespace {

/* What a function writes, with CR shown as "|" and LF left out. */
std::string output(const std::function<void(IOStm)>& write) {
  Vector<uint8_t> bytes;
  IOStm stream = BXVectorWriteStmNew(bytes);
  write(stream);
  // Keep this before the loop: a stream may hold bytes back until it is finished.
  stream->Finish();
  std::string text;
  for (uint8_t byte : bytes) {
    // CR LF and a lone CR both show as one "|", so these texts cannot tell them apart.
    if (byte != '\n') text += byte == '\r' ? '|' : static_cast<char>(byte);
  }
  return text;
}

std::string written(KelObj obj, bool withLabel = false) {
  return output([&](IOStm target) {
    KelObjWriter writer(target);
    KelWriteObject(writer, obj, withLabel);
  });
}

std::string postScript(KelObj obj, int32_t level = 2) {
  return output([&](IOStm target) { KelWriteDirectObject(obj, *target, level, false); });
}

// A destroyed object leaves null in an array, so later elements keep their index, but in a
// dictionary its key is left out. 100 is written as 100.0 to stay a real for the reader. CR in a
// string is escaped, as a raw one would be read back as LF. `gone` takes number 2, so the later
// indirect objects are 3, 4 and 5.
TEST(Writer, ValuesInPDFSyntax) {
  TestDoc doc;
  KelObj array = doc.array(), inner = doc.dict();
  KelDictPutKeyString(inner, "A B", doc.string("a(b)\r\\\xFF"));
  KelObj hex = doc.string("a)\1");
  KelStringSetHexFlag(hex, true);
  KelObj gone = doc.integer(1, true), goneInside = doc.array();
  KelDictPutKeyString(inner, "Gone", goneInside);
  for (KelObj element :
       {KelNewNull(), doc.integer(-1), KelNewFloat(doc, false, 0.5f), KelNewFloat(doc, false, 100),
        KelNewFloat(doc, false, 1234567), KelNewBoolean(doc, false, true), doc.name("Type"),
        doc.name("no such#name"), inner, KelNewInteger64(doc, false, 5000000000), hex, doc.integer(7, true),
        gone, doc.array()}) {
    KelArrayPut(array, KelArrayLength(array), element);
  }
  KelObjDestroy(gone);
  KelObjDestroy(goneInside);
  EXPECT_EQ(written(array),
            "[null -1 0.5 100.0 1234567.0 true/Type/no#20such#23name<</A#20B(a\\(b\\)\\r\\\\\xFF)>>5000000000"
            "<612901>3 0 R null[]]");
  EXPECT_EQ(written(doc.integer(7, true), true), "4 0 obj 7|endobj|");
  EXPECT_EQ(written(doc.dict(true), true), "5 0 obj<<>>|endobj|");
}

TEST(Writer, ObjectsFollowEachOtherOnLinesOfTheirOwn) {
  TestDoc doc;
  KelObj number = doc.integer(7, true);
  std::string text = output([&](IOStm target) {
    // The bare 1 leaves the line unfinished, so the first label starts a new one. After "endobj|"
    // no further break is added.
    KelObjWriter writer(target);
    KelWriterWriteInt(writer, 1);
    KelWriteObject(writer, number, true);
    KelWriteObject(writer, number, true);
  });
  EXPECT_EQ(text, "1|2 0 obj 7|endobj|2 0 obj 7|endobj|");
}

TEST(Writer, TellsWhereChangedObjectsWent) {
  TestDoc doc;
  KelObj one = doc.integer(1, true), two = doc.integer(2, true);
  // Only objects marked like this are reported; `one` is written but not told.
  KelObjSetReportPosition(two, true);
  std::string places;
  KelSaveWriteNotifier notifier;
  notifier.clientData = &places;
  notifier.proc64 = [](KelObj obj, uint64_t offset, uint64_t length, void* all) {
    *static_cast<std::string*>(all) +=
        std::to_string(KelObjGetID(obj)) + " at " + std::to_string(offset) + ", " + std::to_string(length);
  };
  output([&](IOStm target) {
    KelObjWriter writer(target, &notifier);
    KelWriteObject(writer, one, true);
    KelWriteObject(writer, two, true);
  });
  // Object 2 takes 9 bytes for "2 0 obj 1", 1 for CR, 6 for "endobj" and 1 for CR. So object 3
  // starts at 17 and is 17 long itself.
  EXPECT_EQ(places, "3 at 17, 17");
}

TEST(Writer, Trailers) {
  TestDoc doc;
  auto trailer = [&](bool withSize, KelPreviousMode mode) {
    return output([&](IOStm target) { KelWriteTrailer(target, doc, withSize ? 2 : 0, mode, 77); });
  };
  EXPECT_EQ(trailer(true, kelNoPrevious), "trailer|<</Size 2/Root 1 0 R>>|");
  // The second string comes first in the written ID array.
  KelDocSetIDStrings(doc, "\1", "\2");
  EXPECT_EQ(trailer(true, kelPreviousOffset), "trailer|<</Size 2/Root 1 0 R/ID[<02><01>]/Prev 77 >>|");
  // The placeholder mode leaves blanks where the offset would be and does not use the 77.
  EXPECT_EQ(trailer(true, kelPreviousPlaceholder),
            "trailer|<</Size 2/Root 1 0 R/ID[<02><01>]/Prev           >>|");
  EXPECT_EQ(trailer(false, kelNoPreviousNorRoot), "trailer|<<>>|");
  EXPECT_EQ(output([](IOStm target) { KelWriteStartXref(*target, 5); }), "startxref|5|%%EOF|");
}

TEST(Writer, PostScriptValues) {
  TestDoc doc;
  KelObj dict = doc.dict(), array = doc.array();
  // PostScript has no indirect references, so the value 1 is written in place. A name with a blank
  // cannot follow a slash there: as a key it becomes a string, as an element a string converted by
  // cvn.
  KelDictPutKeyString(dict, "K", doc.integer(1, true));
  KelDictPutKeyString(dict, "a b", array);
  for (KelObj element : {doc.name("x y"), KelNewFloat(doc, false, 2.5f), doc.string("s\1")})
    KelArrayPut(array, KelArrayLength(array), element);
  EXPECT_EQ(postScript(dict), "<</K 1 |(a b) [(x y) cvn cvlit |2.5 |(s\\001)]|>> ");
  KelObj stream =
      KelNewStreamInternal(doc, BXMemReadStmNew("AB", 2), 0, false, kelNullObj, kelNullObj, -1, false);
  EXPECT_EQ(postScript(stream, 1), " <4142>");
  // Level 1 has only hexadecimal strings, level 2 also ASCII85. "AB" padded with zeros is
  // 0x41420000, whose first base 85 digits are 20, 82 and 65; adding 33 to each gives "5sb".
  EXPECT_EQ(postScript(stream, 2), " <~5sb~>");
  // An array that holds itself would be written in place without end, so the writer has to give
  // up.
  KelObj circle = doc.array(true);
  for (int i = 0; i < 3; ++i) KelArrayPut(circle, i, circle);
  EXPECT_RAISE(err::tooComplex, postScript(circle));
}

/* ---- Streams ---- */

struct Saved {
  std::string dict, data;
  int32_t length;
};

/* A stream as a save with these flags writes it. */
Saved saved(KelDoc doc, KelObj stream, uint32_t flags) {
  // Declared before `save`, so it outlives the stream that writes into it.
  Vector<uint8_t> bytes;
  KelRunningSave save(doc);
  save.output = BXVectorWriteStmNew(bytes);
  save.flags = flags;
  KelObjWriter writer(save.output);
  KelWriteObject(writer, stream, true);
  save.output->Finish();
  std::string text(bytes.begin(), bytes.end());
  // The object is the first thing in the output, so the written position of its data is also an
  // index into the text.
  size_t start = KelStreamWrittenPos(stream), end = text.find("\r\nendstream\rendobj\r");
  size_t dict = text.find("<<"), length = text.find("/Length ");
  // The dictionary is cut off before /Length, which is why expected texts have no closing ">>".
  return {text.substr(dict, length - dict), text.substr(start, end - start),
          std::stoi(text.substr(length + 8))};
}

TEST(Writer, SavesMayChangeTheFiltersOfStreams) {
  TestDoc doc;
  std::string text(1000, 'x');
  auto stream = [&](std::initializer_list<const char*> filters, std::string_view data) {
    KelObj dict = doc.dict(), list = doc.array();
    for (const char* filter : filters) KelArrayPut(list, KelArrayLength(list), doc.name(filter));
    if (filters.size())
      KelDictPutKeyString(dict, "Filter", filters.size() == 1 ? KelArrayGet(list, 0) : list);
    // The data is given plain and gets encoded by the filters in the dictionary; a stream without
    // filters keeps it as it is.
    return KelNewStreamInternal(doc, BXMemReadStmNew(data.data(), data.size()), 0, true, dict, kelNullObj, -1,
                                false);
  };
  constexpr uint32_t all = KelSaveFlagDecodeASCII85 | KelSaveFlagCompressStreams | KelSaveFlagReencodeLZW;
  // Filters are listed in the order of decoding. Dropping the outer ASCII85Decode leaves
  // FlateDecode alone, while LZWDecode before RunLengthDecode is removed with nothing put in its
  // place. In the last case the first two go and [/AHx/RL] stays, short names included.
  // Compression alone does not touch a stream that already has a filter.
  struct {
    std::initializer_list<const char*> filters;
    uint32_t flags;
    const char* dict;
  } cases[] = {
      {{}, 0, "<<"},
      {{}, KelSaveFlagCompressStreams, "<</Filter/FlateDecode"},
      {{"ASCII85Decode"}, KelSaveFlagCompressStreams, "<</Filter/ASCII85Decode"},
      {{"ASCII85Decode", "FlateDecode"}, KelSaveFlagDecodeASCII85, "<</Filter/FlateDecode"},
      {{"LZWDecode"}, KelSaveFlagReencodeLZW, "<</Filter/FlateDecode"},
      {{"ASCIIHexDecode", "LZWDecode"}, KelSaveFlagReencodeLZW, "<</Filter/FlateDecode"},
      {{"RunLengthDecode", "LZWDecode", "ASCII85Decode"}, KelSaveFlagReencodeLZW, "<</Filter/FlateDecode"},
      {{"LZWDecode", "RunLengthDecode"}, KelSaveFlagReencodeLZW, "<</Filter/RunLengthDecode"},
      {{"ASCII85Decode", "LZWDecode"}, all, "<</Filter/FlateDecode"},
      {{"ASCII85Decode", "LZWDecode", "AHx", "RL"}, all, "<</Filter[/AHx/RL]"}};
  for (auto& c : cases) {
    KelObj before = stream(c.filters, text);
    Saved out = saved(doc, before, c.flags);
    EXPECT_EQ(out.dict, c.dict);
    EXPECT_EQ(out.length, static_cast<int32_t>(out.data.size()));
    /* What was written is the same data for a reader. */
    KelObj after = KelNewStreamInternal(doc, BXMemReadStmNew(out.data.data(), out.data.size()), 0, false,
                                        kelNullObj, kelNullObj, -1, false);
    if (out.dict != "<<") {
      KelObj filter = doc.array();
      // Starting at 3 skips the slash of /Filter. In "<</Filter[/AHx/RL]" the names are found at
      // 10 and 14, and the "]" at 17 ends the loop; a single name runs to the end of the text.
      size_t at = out.dict.find('/', 3);
      while (at != std::string::npos) {
        size_t next = out.dict.find_first_of("/]", at + 1);
        KelArrayPut(filter, KelArrayLength(filter), doc.name(out.dict.substr(at + 1, next - at - 1).c_str()));
        at = next == std::string::npos || out.dict[next] == ']' ? std::string::npos : next;
      }
      KelDictPutKeyString(after, "Filter", filter);
    }
    // Twice the expected size, so that too much decoded data would show as well.
    std::string decoded(2000, 0);
    decoded.resize(static_cast<size_t>(KelStreamReadData(after, decoded.data(), 2000)));
    EXPECT_EQ(decoded, text) << out.dict;
  }
  /* Too short to be worth it, not getting shorter, metadata, and data that cannot be decoded whole. */
  EXPECT_EQ(saved(doc, stream({}, text.substr(0, 19)), all).dict, "<<");
  // 26 different letters give compression nothing to repeat.
  EXPECT_EQ(saved(doc, stream({}, "abcdefghijklmnopqrstuvwxyz"), all).dict, "<<");
  KelObj metadata = stream({}, text);
  KelDictPutKeyString(metadata, "Type", doc.name("Metadata"));
  EXPECT_EQ(saved(doc, metadata, all).data, text);
  KelObj damaged = stream({}, "damaged ASCII85 data: vwxyz");
  // Set only after the stream was made, so the bytes are not encoded. v to y lie outside the
  // ASCII85 digits, so decoding fails partway, and the save must keep both filter and bytes.
  KelDictPutKeyString(damaged, "Filter", doc.name("ASCII85Decode"));
  Saved out = saved(doc, damaged, all);
  EXPECT_EQ(out.dict, "<</Filter/ASCII85Decode");
  EXPECT_EQ(out.data, "damaged ASCII85 data: vwxyz");
}

TEST(Writer, DataHeldDecodedIsWrittenWithItsEncodedLength) {
  TestDoc doc;
  std::string text(1000, 'x');
  KelObj dict = doc.dict();
  KelDictPutKeyString(dict, "Filter", doc.name("FlateDecode"));
  KelObj stream = KelNewStreamInternal(doc, BXMemReadStmNew(text.data(), text.size()), 0, true, dict,
                                       kelNullObj, -1, true);
  // Even without flags the data has to pass through its own filter. /Length must count those
  // encoded bytes, fewer than 100, and not the 1000 held in memory.
  Saved out = saved(doc, stream, 0);
  EXPECT_LT(out.length, 100);
  EXPECT_EQ(out.length, static_cast<int32_t>(out.data.size()));
}

}  // namespace
