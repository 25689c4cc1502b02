/*
 * Opens small PDF files that are built in memory, most of them damaged on purpose, and checks
 * which objects can still be read. A test adds objects to a TestFile, closes it with a table or a
 * cross-reference stream, changes some bytes and passes the text to OpenedText. Its second
 * argument gives or denies leave to repair, so the same text can be tried both ways. The offsets
 * in a file must match its text, and therefore most changes keep the length. The Open tests mainly
 * cover reading through the sections, the Repair tests the search through a file whose sections
 * are no help.
 */
#include "objects/xref/open.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <cstring>

#include "objects/dictionary.h"
#include "raises.h"
#include "support/atoms.h"
#include "test_doc.h"
#include "test_file.h"

using namespace tovk;

namespace {

/* A catalog, its page tree and the integer 30. */
TestFile sample() {
  return TestFile().add("<</Type/Catalog/Pages 2 0 R>>").add("<</Kids[]/Count 0>>").add("30");
}

// Takes the file by value, so that the caller can go on adding objects to its own copy.
std::string finished(TestFile file, const std::string& trailer = "/Root 1 0 R") {
  file.end(trailer);
  return file.text;
}

// Gives 0 when the file opens, and otherwise the code of the error that was raised.
BXErrorCode openCode(const std::string& text, bool repair) {
  return attempt([&] { OpenedText(text, repair); });
}

// Changes the last occurrence, which is the newest one in a file with updates. Nested calls with
// the same words therefore work backwards through the table. When the words are not found, the
// test fails and the replacement throws.
std::string replaced(std::string text, const std::string& from, const std::string& to) {
  size_t place = text.rfind(from);
  EXPECT_NE(place, text.npos) << from;
  return text.replace(place, from.size(), to);
}

// Asks for the type of the catalog too, because a document can open without a repair and still
// have no usable catalog.
bool isSound(const OpenedText& file) {
  return !KelDocWasRepaired(file.doc) && KelObjGetType(KelDocGetRoot(file.doc)) == KelTypeDict;
}

std::string versionOf(const std::string& text) {
  OpenedText file(text);
  uint16_t major, minor;
  KelDocGetVersion(file.doc, &major, &minor);
  return std::to_string(major) + "." + std::to_string(minor);
}

std::string deflated(const std::string& data) {
  // The bound is the largest size the compressed data can have. The call then replaces the size by
  // the real one, and the rest is cut off.
  std::string out(compressBound(data.size()), 0);
  uLongf size = out.size();
  compress(reinterpret_cast<Bytef*>(out.data()), &size, reinterpret_cast<const Bytef*>(data.data()),
           data.size());
  return out.substr(0, size);
}

std::string hexadecimal(const std::string& data) {
  std::string text;
  char digits[3];
  // The bytes are taken as unsigned, since a negative one would print more than two digits. The
  // buffer has room for two digits and the zero behind them.
  for (unsigned char c : data) text.append(digits, static_cast<size_t>(std::snprintf(digits, 3, "%02X", c)));
  return text + ">";
}

std::string streamOf(const std::string& dict, const std::string& data) {
  // Length counts the data alone, without the line break that precedes endstream.
  return "<<" + dict + "/Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream";
}

/* Records with the widths [1 2 1]. */
std::string record(int type, size_t second, int third) {
  // The second field has two bytes, the high one first: type 1 with offset 300 gives 01 01 2C 00.
  // Offsets must stay below 65536, so files with these records have to be small up to the last
  // object listed.
  return {static_cast<char>(type), static_cast<char>(second >> 8), static_cast<char>(second),
          static_cast<char>(third)};
}

/* Ends the file with a cross-reference stream. It has the records of the file's objects, and then `more`. */
std::string withXRefStream(TestFile file, const std::string& entries, const std::string& more) {
  // Object 0 comes first, as a free record, so that the records behind it match the numbers of the
  // objects.
  std::string data = record(0, 0, 255);
  for (size_t offset : file.offsets) data += record(1, offset, 0);
  data += more;
  const size_t place = file.text.size();
  // The stream gets the number behind the last record when the records run on from 0. Seven
  // records are 28 bytes, and 28 / 4 makes it object 7. It has no record of its own, and the
  // caller states the Size in the entries.
  file.add(streamOf("/Type/XRef/W[1 2 1]/Root 1 0 R" + entries, data), data.size() / 4);
  return file.text + "startxref\n" + std::to_string(place) + "\n%%EOF";
}

}  // namespace

TEST(Open, ReadsObjectsOnDemand) {
  OpenedText file(finished(sample()));
  EXPECT_TRUE(isSound(file));
  EXPECT_EQ(file.integer(3), 30);
  // Object 0 counts as well as the three that were added.
  EXPECT_EQ(KelDocGetNumObjects(file.doc), 4);
}

TEST(Open, TheNewestSectionWins) {
  TestFile file = sample();
  size_t first = file.end("/Root 1 0 R/Old true");
  file.add("31", 3).add("40");
  // This table begins with object 3 and lists 3 and 4. Objects 1 and 2 are reached through Prev in
  // the first section.
  file.end("/Root 1 0 R/Prev " + std::to_string(first), 3);
  OpenedText opened(file.text);
  EXPECT_TRUE(isSound(opened));
  EXPECT_EQ(opened.integer(3), 31);
  EXPECT_EQ(opened.integer(4), 40);
}

TEST(Open, TheCatalogMayLieBehindTheStatedSize) {
  TestFile file = TestFile().add("30").add("<</Kids[]/Count 0>>").add("<</Type/Catalog/Pages 2 0 R>>");
  // The catalog is object 3, while a Size of 2 would end the numbers at 1. It has to be found
  // without a repair.
  OpenedText opened(replaced(finished(file, "/Root 3 0 R"), "/Size 4", "/Size 2"));
  EXPECT_TRUE(isSound(opened));
  EXPECT_EQ(opened.integer(1), 30);
}

TEST(Open, HeadersAndVersions) {
  const std::string text = finished(sample());
  EXPECT_EQ(versionOf(text), "1.4");
  // A version that cannot be is replaced by 1.6, and the file still opens.
  EXPECT_EQ(versionOf(replaced(text, "%PDF-1.4", "%PDF-0.9")), "1.6");
  EXPECT_EQ(versionOf(std::string(200, ' ') + "junk\n" + text), "1.4"); /* offsets count from the header */
  EXPECT_TRUE(isSound(OpenedText(std::string(200, ' ') + "junk\n" + text)));
  // The header says 1.4, but the catalog has a Version of its own, which wins.
  EXPECT_EQ(versionOf(finished(TestFile().add("<</Version/1.7/Pages 2 0 R>>").add("<<>>"))), "1.7");
  // Without the point there is no version to read. That is an error without leave to repair, and
  // with it the version becomes 1.6. A file without any PDF header is refused either way.
  EXPECT_EQ(openCode(replaced(text, "%PDF-1.4", "%PDF-14 "), false), err::noHeader);
  EXPECT_EQ(versionOf(replaced(text, "%PDF-1.4", "%PDF-14 ")), "1.6");
  EXPECT_EQ(openCode("GIF89a, and more than twelve bytes", true), err::noHeader);
  EXPECT_EQ(openCode("%PDF-1.4", true), err::noStartxref);
}

/* What the table has wrong is found all the same, by a repair or without one. */
TEST(Open, DamagedFiles) {
  const std::string text = finished(sample());
  char offsetOf3[11];
  // Writes the offset as the table does, with ten digits, so that it can be found there; the
  // buffer has one more byte for the zero.
  std::snprintf(offsetOf3, sizeof offsetOf3, "%010zu", text.find("3 0 obj"));
  const std::string firstRecord = "0000000000 65535 f \n";
  TestFile updated = sample();
  const size_t older = updated.end("/Root 1 0 R");
  updated.add("31", 3).end("/Root 1 0 R/Prev " + std::to_string(older), 3);
  // The first flag says whether a repair takes place when it is allowed. The second says whether
  // the file opens when it is not, and follows from the first unless a case states it. Two cases
  // are true for both: they open as they are, but are repaired given leave. In the case with
  // records of 19 bytes, the calls take the space from each of the four records, beginning with
  // the last.
  const struct {
    const char* what;
    std::string text;
    bool needsRepair;
    // Needs the flag above it, so the order of these two members matters.
    bool opensAsItIs = !needsRepair;
  } cases[] = {
      {"junk behind", text + std::string(900, 'x'), false},
      {"much junk behind", text + std::string(1100, 'x'), false},
      {"nothing behind startxref", text.substr(0, text.rfind("%%EOF")), false},
      {"half of the offset", text.substr(0, text.rfind("\n%%EOF") - 1), true},
      {"startxref elsewhere", replaced(text, "startxref\n1", "startxref\n0"), true},
      {"records of 19 bytes",
       replaced(replaced(replaced(replaced(text, " \n000", "\n000"), " \n000", "\n000"), " \n000", "\n000"),
                " \ntrailer", "\ntrailer"),
       false},
      {"no Root", replaced(text, "/Root", "/Toor"), true, true},
      {"catalog elsewhere", replaced(text, "0000000009", "0000000011"), false},
      {"one object elsewhere", replaced(text, offsetOf3, "0000000091"), false},
      {"one record unreadable", replaced(text, offsetOf3, "000000-091"), false},
      {"no trailer", text.substr(0, text.find("xref")), true},
      {"startxref before the table",
       text.substr(0, text.find("xref")) + text.substr(text.find("startxref")) + "\n" +
           text.substr(text.find("xref"), text.find("startxref") - text.find("xref")),
       true},
      {"startxref of the older section", updated.text + "startxref\n" + std::to_string(older) + "\n%%EOF\n",
       false},
      {"a copy behind", text + text, false},
      {"object 0 listed last", replaced(replaced(text, firstRecord, ""), "trailer", firstRecord + "trailer"),
       true, true},
      {"only object 0 in use", replaced(text, firstRecord, "0000000001 00000 n \n"), false},
      {"object 0 listed like object 1", replaced(text, firstRecord, "0000000009 00000 n \n"), false},
      {"the word xref behind", text + "\n<p>The xref is here</p>", false},
      {"another trailer behind", text + "\n<p>The trailer is here</p>", false},
      {"Size too small", replaced(text, "/Size 4", "/Size 2"), false},
      {"first number 1", replaced(text, "0 4\n", "1 4\n"), false},
      {"loop", replaced(text, "/Root", "/Prev " + std::to_string(text.find("xref")) + "/Root"), true},
  };
  for (auto& item : cases) {
    EXPECT_EQ(openCode(item.text, false), item.opensAsItIs ? 0 : err::needsRepair) << item.what;
    OpenedText file(item.text);
    EXPECT_EQ(bool(KelDocWasRepaired(file.doc)), item.needsRepair) << item.what;
    // The right catalog and the last object must come out in every case, however the file was
    // opened.
    EXPECT_EQ(KelObjGetID(KelDocGetRoot(file.doc)), 1) << item.what;
    EXPECT_EQ(file.integer(3), 30) << item.what;
  }
}

/* Since its objects precede its section. Without leave to repair, its trailer must be whole. */
TEST(Open, AnUpdateThatBreaksOffInItsSectionIsRepaired) {
  // Cuts the update off behind every single byte, once with a table and once with a stream as its
  // section.
  for (const bool isTable : {false, true}) {
    TestFile file = sample();
    const size_t older = file.end("/Root 1 0 R/Info 3 0 R"), before = file.text.size();
    file.add("31", 3);
    const size_t section = file.text.size();
    const std::string trailer = "/Root 1 0 R/Prev " + std::to_string(older) + "/Info 3 0 R";
    if (isTable) {
      file.end(trailer, 3);
    } else {
      // The stream is object 4 and has one record, for object 3, as Index says.
      file.add(streamOf("/Type/XRef/Size 5/W[1 2 1]/Index[3 1]" + trailer, record(1, file.offsets[2], 0)));
      file.text += "startxref\n" + std::to_string(section) + "\n%%EOF";
    }
    // Up to the end of this word, the file counts as the older state and object 3 is 30. From
    // there on, a repair takes the update and finds 31. Without leave to repair, the section must
    // also reach its closing word.
    const std::string sign = isTable ? "xref" : "/Prev", end = isTable ? ">>" : "endstream";
    const size_t reached = file.text.find(sign, section) + sign.size(),
                 whole = file.text.find(end, section) + end.size();
    // Begins with the older file alone and ends with the whole text, so both ends are covered.
    for (size_t cut = before; cut <= file.text.size(); ++cut) {
      const std::string text = file.text.substr(0, cut);
      EXPECT_EQ(OpenedText(text).integer(3), cut < reached ? 30 : 31) << text.substr(before);
      EXPECT_EQ(OpenedText(text, false).integer(3), cut < whole ? 30 : 31) << text.substr(before);
      // Both trailers name object 3, so the dictionary must be known wherever the update breaks
      // off.
      EXPECT_EQ(KelObjGetID(KelDocGetInfoDict(OpenedText(text).doc)), 3) << text.substr(before);
    }
  }
}

/* Without leave to repair, a damaged one is an error; with it, what can be read is all there is. */
TEST(Open, DamagedObjects) {
  TestFile file = sample();
  // Object 4 has an array that is not closed, object 5 is no object at all, and object 6 is sound,
  // to show that reading goes on behind the damage.
  file.add("<</A[1 2>>").add("?").add("60");
  std::string text = finished(file), numbers;
  auto note = [](KelObj obj, KelObj, void* all) -> BXBool {
    *static_cast<std::string*>(all) += std::to_string(KelObjGetID(obj)) + " ";
    return true;
  };
  OpenedText strict(text, false), lenient(text);
  EXPECT_RAISE(err::unknownObjectName, KelObjGetType(KelDocGetObjByID(strict.doc, 4)));
  // The walk stops with the error at object 4, after it has reported the three before it.
  EXPECT_RAISE(err::unknownObjectName, KelDocEnumIndirect(strict.doc, note, &numbers));
  EXPECT_EQ(std::exchange(numbers, ""), "1 2 3 ");
  EXPECT_TRUE(KelDocEnumIndirect(lenient.doc, note, &numbers));
  // Object 5 is left out because nothing of it can be read, while object 4 keeps its array of two
  // numbers.
  EXPECT_EQ(numbers, "1 2 3 4 6 ");
  EXPECT_EQ(KelArrayLength(KelDictGetKeyString(KelDocGetObjByID(lenient.doc, 4), "A")), 2);
  // Reading around damage in single objects is neither a repair of the document nor a change that
  // would have to be saved.
  EXPECT_FALSE(KelDocWasRepaired(lenient.doc) || KelDocIsDirty(lenient.doc));
}

/* Both kinds are read record by record, without a look at the section's beginning. */
TEST(Open, TheMainSectionOfALinearizedFile) {
  // The records must be one run that begins with object 0. An Index of two pieces, or one that
  // begins with 1, is refused even where the numbers would join up.
  const struct {
    const char* index;
    bool table, sound;
  } cases[] = {{"", true, true},
               {"", false, true},
               {"/Index[0 4]", false, true},
               {"/Index[0 2 2 2]", false, false},
               {"/Index[1 3]", false, false}};
  for (auto& [index, table, sound] : cases) {
    SCOPED_TRACE(index);
    TestFile file = sample();
    size_t first = file.text.size();
    // The section for the first page comes first in the file and covers only object 4. The main
    // section, which has the other objects, follows.
    file.text += "xref\n4 1\n0000000009 00000 n \ntrailer\n<</Size 4/Root 1 0 R/Prev 0>>\n";
    size_t main = file.text.size(), entries = 0;
    if (table) {
      file.end("/Root 1 0 R");
      // The table is opened at its first record, behind the line that states 0 and 4, and is told
      // separately where the section begins.
      entries = file.text.find("0 4\n", main) + 4;
    } else {
      std::string data = record(0, 0, 255);
      for (size_t offset : file.offsets) data += record(1, offset, 0);
      file.add(streamOf("/Type/XRef/Size 4/W[1 2 1]/Root 1 0 R" + std::string(index), data), 9);
    }
    // The first document is opened from a sound file and then gets the file of the second. In this
    // way one section can be installed by hand, without the usual opening that would follow
    // startxref.
    OpenedText opened(finished(sample())), text(file.text + "trailer\n<</Root 1 0 R>>");
    KelDocSetFile(opened.doc, text.doc->file);
    KelDocReinit(opened.doc);
    opened.doc->firstPageSection = KelDocGetXrefSection(opened.doc, first);
    std::unique_ptr<KelXRefSection> section =
        table ? KelXRefTableSectionAt(opened.doc, entries, main) : KelXRefStreamSectionAt(opened.doc, main);
    BXErrorCode code = attempt([&section] { section->InstallAsTable(); });
    EXPECT_EQ(code, sound ? 0 : err::noXref);
    // Object 3 is read only when the section was installed; otherwise the line compares 30 with
    // itself.
    EXPECT_EQ(sound ? opened.integer(3) : 30, 30);
  }
}

TEST(Open, OddFilesAreWorthAWarning) {
  std::string heard;
  auto hear = [](uint32_t type, uintptr_t code, uintptr_t, uintptr_t, uintptr_t, const void*, void* all) {
    *static_cast<std::string*>(all) += std::to_string(type) + ":" + std::to_string(code) + " ";
  };
  BXRegisterWarningHandler(hear, ~0u, &heard);
  const std::string text = finished(sample());
  OpenedText{replaced(text, "%PDF-1.4", "%PDF-0.9")};
  // The new header is as long as the old one with its line break, so the offsets still match.
  OpenedText{replaced(text, "%PDF-1.4\n", "%PDF-1.-4")};
  OpenedText{replaced(text, "0 4\n", "1 4\n")};
  // The handler writes to a local string, so it must be gone before the test returns.
  BXUnregisterWarningHandler(hear, &heard);
  // One warning for each of the three files, in the order in which they were opened.
  EXPECT_EQ(heard, "1:5 1:6 2:2 ");
}

TEST(Open, CrossReferenceStreams) {
  for (const char* filter :
       {"", "/Filter[/FlateDecode]", "/Filter/ASCIIHexDecode", "/Filter[/ASCIIHexDecode/Fl]"}) {
    for (bool inPieces : {false, true}) {
      TestFile file = sample();
      std::string data = record(0, 0, 255);
      for (size_t offset : file.offsets) data += record(1, offset, 0);
      // The record of the stream itself. It has to be made before the stream is added, while the
      // end of the text is still the place where it will begin.
      data += record(1, file.text.size(), 0);
      // Compresses first and writes the digits second, because the filters are undone in the order
      // of the array: the digits first, then Flate.
      if (std::strstr(filter, "Fl")) data = deflated(data);
      if (std::strstr(filter, "Hex")) data = hexadecimal(data);
      // The two pieces cover objects 0 and 1, and then 2 to 4, which are the same five records as
      // without an Index.
      file.add(streamOf(
          "/Type/XRef/Size 5/W[1 2 1]/Root 1 0 R" + std::string(filter) + (inPieces ? "/Index[0 2 2 3]" : ""),
          data));
      file.text += "startxref\n" + std::to_string(file.offsets.back()) + "\n%%EOF";
      OpenedText opened(file.text, false);
      EXPECT_EQ(opened.integer(3), 30);
      EXPECT_TRUE(KelDocHasFullCompression(opened.doc));
      // The header still says 1.4, but a cross-reference stream needs 1.5, and that version is
      // reported.
      EXPECT_EQ(versionOf(file.text), "1.5");
      EXPECT_EQ(opened.doc->fileVersion, (KelVersion{1, 5})) << "another one would rule out an update";
    }
  }
}

/* These are not cached, so that all members are read at once. */
TEST(Open, AMemberOfAnObjectStreamEndsWhereTheNextBegins) {
  TestFile file = sample();
  // The list takes 8 bytes and puts object 5 at 0 and object 6 at 3. Object 5 is therefore only
  // the beginning of an array, and object 6 is the 2. If object 5 were read on past its end, it
  // would seem to be a whole array.
  file.add(streamOf("/Type/ObjStm/N 2/First 8", "5 0 6 3 [1 2 3]" + std::string(2'000'000, ' ')));
  const OpenedText opened(withXRefStream(file, "/Size 7", record(2, 4, 0) + record(2, 4, 1)), false);
  // The broken neighbour is read in the same go, and its error must not reach this object.
  EXPECT_EQ(opened.integer(6), 2);
  EXPECT_RAISE(err::endOfFile, opened.integer(5));
}

/* The second time the stream is too large for the cache, and all members are read at once. */
TEST(Open, WhatCanBeReadOfADamagedMemberStays) {
  // A dictionary that is never closed, with a name of 200 characters, which is over the limit. It
  // takes 3 + 200 + 6 = 209 bytes, so object 6 begins at 209 and object 7 at 212.
  const std::string longName(200, 'x'), damaged = "<</" + longName + " 1/K 2";
  const std::string pairs =
      "5 0 6 " + std::to_string(damaged.size()) + " 7 " + std::to_string(damaged.size() + 3) + " ";
  for (size_t padding : {1, 2'000'000}) {
    TestFile file = sample();
    file.add(streamOf("/Type/ObjStm/N 3/First " + std::to_string(pairs.size()),
                      pairs + damaged + "60 <<" + std::string(padding, ' ')));
    const std::string text =
        withXRefStream(file, "/Size 8", record(2, 4, 0) + record(2, 4, 1) + record(2, 4, 2));
    const OpenedText opened(text);
    // Both entries survive, the one with the long name and the one behind it.
    EXPECT_EQ(keysOf(KelDocGetObjByID(opened.doc, 5)), "K " + longName + " ");
    EXPECT_EQ(opened.integer(6), 60);
    // Object 7 is only the opening of a dictionary, and nothing can be kept of it.
    EXPECT_EQ(KelObjGetType(KelDocGetObjByID(opened.doc, 7)), KelTypeNull);
    // Without leave to repair, the same name is an error.
    EXPECT_RAISE(err::tokenTooLong, KelObjGetType(KelDocGetObjByID(OpenedText(text, false).doc, 5)));
  }
}

TEST(Open, ANameEndsBeforeAZeroByte) {
  TestFile file = sample();
  // The escape #00 stands for a zero byte. The second name goes on with an H behind it, which must
  // be dropped as well.
  file.add("<</F#00 7/G#00H 8/K 9>>");
  const OpenedText opened(finished(file));
  EXPECT_EQ(keysOf(KelDocGetObjByID(opened.doc, 4)), "F G K ");
}

TEST(Open, AnObjectStreamMayHaveTheWrongType) {
  for (const char* type : {"/Type/ObjStm", "/Type/Other", ""}) {
    TestFile file = sample();
    file.add(streamOf(type + std::string("/N 1/First 4"), "5 0 50"));
    // First the section leads to the object stream, then a repair has to find it without one. The
    // type may be wrong or absent both times.
    EXPECT_EQ(OpenedText(withXRefStream(file, "/Size 6", record(2, 4, 0)), false).integer(5), 50) << type;
    EXPECT_EQ(OpenedText(file.text + "trailer<</Root 1 0 R>>").integer(5), 50) << type;
  }
}

TEST(Open, AWrongByteInItsDictionaryEmptiesNoObjectStream) {
  // Each dictionary has one wrong byte: the key of the filter, its name, the key of the count, or
  // the key of the first offset. The object must be found from the data itself, and without a
  // repair.
  for (const char* dict : {"/N 1/First 4/Gilter/FlateDecode", "/N 1/First 4/Filter/FlateDecide",
                           "/M 1/First 4/Filter/FlateDecode", "/N 1/Fist 4/Filter/FlateDecode"}) {
    TestFile file = sample();
    file.add(streamOf("/Type/ObjStm" + std::string(dict), deflated("5 0 <</A 50>>")));
    const OpenedText opened(withXRefStream(file, "/Size 6", record(2, 4, 0)));
    EXPECT_EQ(KelObjGetType(KelDocGetObjByID(opened.doc, 5)), KelTypeDict) << dict;
    EXPECT_FALSE(KelDocWasRepaired(opened.doc));
  }
}

/* The first two bytes could begin compressed data. */
TEST(Open, APlainObjectStreamMayBeginWithObject80) {
  TestFile file = sample();
  // The characters 8 and 0 are the bytes 38 30. As a number, 0x3830 is a multiple of 31 and its
  // first byte names the deflate method, just what the header of zlib data requires. The data must
  // be read as it is all the same.
  file.add(streamOf("/Type/ObjStm/N 1/First 5", "80 0 8"));
  // The Index adds object 80 to the run from 0 to 4, so the record in the object stream belongs to
  // number 80.
  const std::string text = withXRefStream(file, "/Size 81/Index[0 5 80 1]", record(2, 4, 0));
  EXPECT_EQ(OpenedText(text).integer(80), 8);
}

/* What is not in its object stream is looked for there every time. That counts as reading in vain. */
TEST(Open, ObjectsThatAreNotInTheirStream) {
  TestFile file = sample();
  std::string pairs;
  // The stream lists a thousand members, all with the number 0, so object 6 is never among them.
  for (int n = 0; n < 1000; ++n) pairs += "0 0 ";
  file.add(streamOf("/Type/ObjStm/N 1000/First " + std::to_string(pairs.size()), pairs));
  std::string data = record(0, 0, 255);
  for (size_t offset : file.offsets) data += record(1, offset, 0);
  // The first record is that of the section's own stream, object 5. The second claims that object
  // 6 lies in stream 4.
  data += record(1, file.text.size(), 0) + record(2, 4, 0);
  file.add(streamOf("/Type/XRef/Size 7/W[1 2 1]/Root 1 0 R", data));
  file.text += "startxref\n" + std::to_string(file.offsets.back()) + "\n%%EOF";
  OpenedText opened(file.text, false);
  for (size_t n = 1; n < 4; ++n) {
    EXPECT_RAISE(err::badXrefStream, opened.integer(6));
    // The list has 4000 bytes and is read in full by each try, so three tries must count for at
    // least 12000.
    EXPECT_GE(opened.doc->wastedBytes, n * pairs.size());
  }
}

TEST(Open, TheTableOfAHybridFileWinsWhereItHasAnObject) {
  TestFile file;
  file.add("<</Type/Catalog>>").add("1");
  const size_t other = file.text.size();
  // Written straight into the text, because adding it as object 2 would change the offset that the
  // table is to have.
  file.text += "2 0 obj 2 endobj\n";
  const size_t hidden = file.text.size();
  file.text += "4 0 obj 4 endobj\n";
  // The stream has another offset for object 2, and the only one for object 4. The table lists 0
  // to 3, so it decides about object 2 and leaves object 4 to the stream.
  file.add(streamOf("/Type/XRef/Size 5/W[1 2 1]/Index[2 1 4 1]", record(1, other, 0) + record(1, hidden, 0)));
  file.end("/Root 1 0 R/XRefStm " + std::to_string(file.offsets[2]));
  const OpenedText opened(file.text, false);
  EXPECT_EQ(opened.integer(2), 1);
  EXPECT_EQ(opened.integer(4), 4);
}

/* With thousands of tables, each of these would take minutes or all memory. */
TEST(Open, SectionsMayNotShareWhatTheyRead) {
  const std::string spaces(500'000, ' ');
  TestFile streams;
  // With the widths 1 0 0, every zero byte is a free record. A million of them compress to very
  // little, but cost much each time they are unpacked.
  const std::string entries = deflated(std::string(1'000'000, '\0')); /* all free */
  streams.add("<</Type/Catalog>>")
      .add(streamOf("/Type/XRef/Size 1000000/W[1 0 0]/Filter/FlateDecode", entries));
  TestFile trailers = streams, gaps = streams;
  const std::string stream = std::to_string(streams.offsets[1]);
  const std::string gap = std::to_string(gaps.text.size());
  // A small section behind half a million spaces. The offset points to the spaces, so each visit
  // has to skip them first.
  gaps.text += spaces + "xref\n0 0\ntrailer<<>>\n";

  size_t inStreams = streams.end("/Root 1 0 R"), inGaps = gaps.end("/Root 1 0 R");
  for (int n = 0; n < 200; ++n) {
    // Each of the 200 tables names the same stream, which would mean 200 million records. In the
    // other file each table leads to the same spaces, which makes 100 million bytes.
    inStreams = streams.end("/Root 1 0 R/XRefStm " + stream + "/Prev " + std::to_string(inStreams));
    inGaps = gaps.end("/Root 1 0 R/XRefStm " + gap + "/Prev " + std::to_string(inGaps));
  }
  /* Each of these tables lies in a string of the trailer before it, and its trailer ends with the file. */
  size_t inner = 0;
  for (int n = 0; n < 200; ++n) {
    const size_t table = trailers.text.size(), next = table + 100;
    inner = inner ? inner : table;
    // In its own trailer, the % hides the rest of the first line, and a string begins on the next.
    // That string ends at the bracket in the following table, where the next one begins. So every
    // trailer goes on through all the later ones.
    std::string line = "xref\n0 0\ntrailer<</Size 3/Root 1 0 R" +
                       (n < 199 ? "/Prev " + std::to_string(next) : "") + "/A %)/B\n(";
    // Every table fills exactly 100 bytes, because Prev was computed from that.
    trailers.text += line + std::string(100 - line.size(), ' ');
  }
  // Closes the last string and then all the trailers at once, behind spaces that each of them
  // would have to read.
  trailers.text += ")" + spaces + ">>\nstartxref\n" + std::to_string(inner) + "\n%%EOF\n";
  EXPECT_EQ(openCode(streams.text, false), err::needsRepair);
  EXPECT_EQ(openCode(gaps.text, false), err::needsRepair);
  EXPECT_EQ(openCode(trailers.text, false), err::needsRepair);
}

TEST(Open, ALoneSubsectionBeginsWithObject0) {
  TestFile file;
  file.add("<</Type/Catalog>>").add("7").end("/Root 1 0 R");
  // The three records are those of objects 0 to 2, though the table says 1 or 5. Taken at its word
  // with 1, it would call object 1 free and give object 2 the place of the catalog. The generation
  // of the first record varies, as it need not be 65535.
  for (const char* start : {"1 3\n0000000000 00000", "5 3\n0000000000 65535", "1 3\n0000000000 65536"}) {
    const std::string text = replaced(file.text, "0 3\n0000000000 65535", start);
    EXPECT_EQ(OpenedText(text, false).integer(2), 7) << start;
    EXPECT_EQ(OpenedText(replaced(text, "startxref", "lost")).integer(2), 7) << start;
  }
}

/* So does every update of a hybrid file in which object 1 changed and lies in an object stream. */
TEST(Open, AnUpdateMayBeginWithAFreeObject) {
  TestFile file;
  file.add("1").add("2").add("<</Type/Catalog>>");
  const size_t before = file.end("/Root 3 0 R");
  const size_t table = file.add("7", 2).end("/Root 3 0 R/Prev " + std::to_string(before), 1);
  // Replaces the 18 characters of the first record in front of its line end. The table begins with
  // 1 and a free record, just like the misnumbered ones above. But here it is an update with a
  // Prev, and object 1 really is free.
  file.text.replace(table + std::string("xref\n1 3\n").size(), 18, "0000000000 65535 f");
  const OpenedText opened(file.text, false);
  EXPECT_EQ(opened.integer(1), -1);
  EXPECT_EQ(opened.integer(2), 7);
}

/* Where a free record should name another free number, it has the object's offset. But some programs delete
 * annotations in that way. */
TEST(Open, AWrongFreeMarkHidesNoObject) {
  for (size_t number = 1; number <= 5; ++number) {
    TestFile file;
    file.add("<</Type/Catalog/Pages 2 0 R>>")
        .add("<</Type/Pages/Kids[3 0 R]/Count 1>>")
        .add("<</Type/Page/Contents 4 0 R>>")
        .add("<</Length 1>>stream\nn\nendstream")
        .add("<</Type/Annot>>");
    std::string text = finished(file);
    // Records have 20 bytes, and the letter stands 6 behind the start of the generation, so this
    // changes the record of the object with that number.
    text[text.find("65535 f") + 20 * number + 6] = 'f';
    // The second word turns startxref into startlost, which forces a repair.
    for (const char* table : {"xref", "lost"}) {
      const OpenedText opened(replaced(text, "startxref", std::string("start") + table));
      // Objects 1 to 4 are in use and must stay. Object 5 is an annotation that no page names; it
      // stays deleted unless the document is repaired.
      const bool isKept = number < 5 || KelDocWasRepaired(opened.doc);
      EXPECT_EQ(KelObjGetType(KelDocGetObjByID(opened.doc, static_cast<int32_t>(number))) != KelTypeNull,
                isKept)
          << number << table;
    }
  }
}

/* Some writers change only the letter in the record of an object that they delete. */
TEST(Open, AnUpdateMayFreeAnObjectAndKeepItsOffset) {
  TestFile file = sample();
  const size_t before = file.end("/Root 1 0 R");
  // The update lists objects 3 and 4. The record of 3 repeats the offset of the older state, while
  // object 4 is new.
  file.add("40").end("/Root 1 0 R/Prev " + std::to_string(before), 3);
  for (int number : {3, 4}) {
    std::string text = file.text;
    // Skips 9 bytes for the first two lines, 20 for each record, and 17 in the record itself to
    // reach its letter.
    text[text.rfind("xref\n3 2\n") + 9 + 20 * static_cast<size_t>(number - 3) + 17] = 'f';
    for (bool repair : {false, true})
      EXPECT_EQ(OpenedText(text, repair).integer(number), number == 3 ? -1 : 40); /* which is a new object */
  }
}

/* The first section of a linearized file is at its beginning, and names the main one at its end. */
TEST(Open, AnUpdateOfALinearizedFileMayDoSoToo) {
  TestFile file;
  const std::string row = "0000000000 65535 f \n";
  // The three zeros keep room for the offset of the main section, which is filled in later. It
  // must have three digits too, or everything behind it would move.
  file.text += "xref\n0 1\n" + row + "trailer\n<</Size 4/Root 1 0 R/Prev 000>>\nstartxref\n0\n%%EOF\n";
  const size_t first = file.text.find("xref");
  file.add("<</Type/Catalog>>").add("20").add("30");
  const std::string main = std::to_string(file.end("/Root 1 0 R"));
  file.text.replace(file.text.find("000>>"), 3, main);
  // The sections are now linked from the update to the first one and from there to the main one.
  // The update lists object 3 with its old offset, and the letter is changed below.
  file.end("/Root 1 0 R/Prev " + std::to_string(first), 3);
  file.text[file.text.rfind(" n ") + 1] = 'f';
  const OpenedText opened(file.text, false);
  EXPECT_EQ(opened.integer(2), 20);
  EXPECT_EQ(opened.integer(3), -1);
}

/* The table says which object is there. In an update, the search for another label would lead to the object's
 * older state. But a label with another object's number can also mean that the table is wrong: then the
 * object gets no value that may belong to the other, and keeps its older state. */
TEST(Open, AWrongByteInALabelHidesNoObject) {
  TestFile file = sample();
  const size_t before = file.end("/Root 1 0 R");
  file.add("33", 3).end("/Root 1 0 R/Prev " + std::to_string(before));
  // All labels are as long as the right one, 8 bytes. The first two name another object and lead
  // back to the older 30. The others are merely damaged, so the table is believed and the result
  // is 33.
  std::vector<std::string> labels = {"1 0 obj\n", "2 0 obj\n", "  0 obj\n", "3 0 obj$", "3 00obj\n"};
  // Puts an x in each of the seven places before the line break in turn.
  for (size_t place = 0; place < 7; ++place)
    labels.push_back(std::string("3 0 obj\n").replace(place, 1, "x"));
  for (const std::string& label : labels)
    for (bool repair : {false, true}) {
      const bool isOfAnother = label[0] == '1' || label[0] == '2';
      std::string text = file.text;
      EXPECT_EQ(OpenedText(text.replace(file.offsets[2], label.size(), label), repair).integer(3),
                isOfAnother ? 30 : 33)
          << label;
    }
}

/* Some writers omit the space. Older states of the object must not take its place, in a repair either. */
TEST(Open, ANumberMayFollowItsLabelAtOnce) {
  TestFile file = sample();
  const size_t before = file.end("/Root 1 0 R");
  file.add("-33", 3).end("/Root 1 0 R/Prev " + std::to_string(before));
  // Both texts have seven characters, so the offsets behind them stay right.
  const std::string text = replaced(file.text, "obj\n-33", "obj-33 ");
  EXPECT_EQ(OpenedText(text).integer(3), -33);
  // The file has two sections, so both words have to go before nothing leads to a table.
  const OpenedText repaired(replaced(replaced(text, "startxref", "lost"), "startxref", "lost"));
  EXPECT_TRUE(KelDocWasRepaired(repaired.doc));
  EXPECT_EQ(repaired.integer(3), -33);
}

/* All records are one object too early, and none is left for the last one. */
TEST(Open, AShiftedTableGivesNoObjectTheValueOfTheNext) {
  TestFile file = sample().add("40");
  // The records of objects 1, 2 and 3 now hold the offsets of 2, 3 and 4. Believing the record of
  // object 3 would give 40.
  file.offsets = {file.offsets[1], file.offsets[2], file.offsets[3]};
  const std::string text = replaced(finished(file), "/Size 4", "/Size 5");
  EXPECT_EQ(OpenedText(text).integer(3), 30);
}

/* The update has one object, and its table has the number of the next. */
TEST(Open, AMisnumberedObjectDoesNotReplaceAnother) {
  TestFile file = sample().add("40");
  const size_t before = file.end("/Root 1 0 R");
  file.add("33", 3);
  // The record for object 4 gets the offset of the new object 3, and the table lists only number
  // 4.
  file.offsets[3] = file.offsets[2];
  file.end("/Root 1 0 R/Prev " + std::to_string(before), 4);
  for (bool repair : {false, true}) EXPECT_EQ(OpenedText(file.text, repair).integer(4), 40) << repair;
}

/* The update has objects 5 and 6, but its table says 4 and 5. */
TEST(Open, AMisnumberedUpdateGivesNoObjectTheValueOfTheNext) {
  TestFile file = sample().add("40").add("50").add("60");
  const size_t before = file.end("/Root 1 0 R");
  file.add("55", 5).add("66", 6);
  // Without the fourth offset, the record of object 4 leads to the new object 5, and that of
  // object 5 to the new object 6. The first must be ignored in favour of the older 40, while the
  // 55 has to be found although no record leads to it.
  file.offsets.erase(file.offsets.begin() + 3);
  file.end("/Root 1 0 R/Prev " + std::to_string(before), 4);
  // The result must not depend on which object is asked for first, since reading one of them may
  // correct the entries of others.
  for (int first : {4, 5, 6}) {
    const OpenedText opened(replaced(file.text, "/Size 6", "/Size 7"));
    opened.integer(first);
    EXPECT_EQ(opened.integer(4), 40) << first;
    EXPECT_EQ(opened.integer(5), 55) << first;
  }
}

/* Whatever asks for the object first: a reference, its number, or a walk over all objects. */
TEST(Open, AWrongGenerationHidesNoObject) {
  TestFile file;
  file.add("<</Type/Catalog/Pages 2 0 R/Extra 3 0 R>>").add("<</Kids[]/Count 0>>").add("30");
  std::string text = finished(file);
  // Three records of 20 bytes further on is the generation of object 3. The table now says 3000,
  // while the label and the reference say 0.
  text.replace(text.find("65535 f") + 60, 5, "03000");
  auto add = [](KelObj obj, KelObj, void* sum) -> BXBool {
    if (KelObjGetType(obj) == KelTypeInteger) *static_cast<int32_t*>(sum) += KelIntegerValue(obj);
    return true;
  };
  for (int first : {0, 1, 2}) {
    const OpenedText opened(text);
    // Begins with the expected value, for the round in which nothing is read before the reference.
    int32_t sum = 30;
    if (first == 1) sum = opened.integer(3);
    // Sets the sum to 0 and passes its address in one go, so that the walk adds up only what it
    // finds.
    if (first == 2) KelDocEnumIndirect(opened.doc, add, &(sum = 0));
    EXPECT_EQ(sum, 30) << first;
    const KelObj extra = KelDictGetKeyString(KelDocGetRoot(opened.doc), "Extra");
    ASSERT_EQ(KelObjGetType(extra), KelTypeInteger) << first;
    EXPECT_EQ(KelIntegerValue(extra), 30);
  }
}

/* Otherwise records would be missing or wrong, and the next save would drop the objects. Some writers leave
 * out the checksum. */
TEST(Open, ABrokenCrossReferenceStreamNeedsRepair) {
  const struct {
    const char* what;
    size_t cut;       /* bytes that the compressed data lacks */
    int typeOfObject; /* in the record of object 3 */
    bool needsRepair;
  } cases[] = {
      {"half of the data", 12, 1, true}, {"no checksum", 4, 1, false}, {"a wrong record", 4, 7, true}};
  for (const auto& item : cases) {
    SCOPED_TRACE(item.what);
    TestFile file = sample();
    std::string data = record(0, 0, 255);
    // Only the record of object 3 gets the type of the case; 7 is not one of the three types there
    // are.
    for (size_t offset : file.offsets)
      data += record(offset == file.offsets[2] ? item.typeOfObject : 1, offset, 0);
    data = deflated(data);
    data.resize(data.size() - item.cut);
    file.add(streamOf("/Type/XRef/Size 4/W[1 2 1]/Root 1 0 R/Filter/FlateDecode", data));
    file.text += "startxref\n" + std::to_string(file.offsets.back()) + "\n%%EOF";
    const OpenedText opened(file.text);
    EXPECT_EQ(opened.integer(3), 30);
    EXPECT_EQ(bool(KelDocWasRepaired(opened.doc)), item.needsRepair);
  }
}

/* Such a document could not be saved. */
TEST(Open, AWrongObjectStreamNumberNeedsRepair) {
  TestFile file = sample();
  file.add(streamOf("/Type/ObjStm/N 1/First 4", "5 0 50"));
  // The record puts object 5 in stream 7, which does not exist; the real one is object 4. A repair
  // finds the member there.
  const OpenedText opened(withXRefStream(file, "/Size 7", record(2, 7, 0)));
  EXPECT_TRUE(KelDocWasRepaired(opened.doc));
  EXPECT_EQ(opened.integer(5), 50);
}

/* As the main section of a linearized file, whose object streams may follow the objects of the first page. */
TEST(Open, ALaterSectionMayHaveTheObjectStream) {
  TestFile file = sample();
  // Object 5 is said to lie in stream 6, though this section has a Size of 6 and knows no such
  // stream. Unlike in the test before, a newer section supplies it, so no repair may take place.
  std::string text = withXRefStream(file, "/Size 6", record(1, file.text.size(), 0) + record(2, 6, 0)) + "\n";
  const std::string previous = "/Prev " + std::to_string(file.text.size());
  file.text = text;
  // Five places are taken, so that the object stream added next becomes number 6.
  file.offsets = {0, 0, 0, 0, 0};
  file.add(streamOf("/Type/ObjStm/N 1/First 4", "5 0 50"));
  const size_t objStm = text.size(), place = file.text.size();
  file.add(streamOf("/Type/XRef/W[1 2 1]/Size 8/Index[6 1]/Root 1 0 R" + previous, record(1, objStm, 0)));
  const OpenedText opened(file.text + "startxref\n" + std::to_string(place) + "\n%%EOF");
  EXPECT_FALSE(KelDocWasRepaired(opened.doc));
  EXPECT_EQ(opened.integer(5), 50);
}

TEST(Open, AWrongSizeHidesNoRecords) {
  TestFile file = sample();
  std::string data = record(0, 0, 255);
  for (size_t offset : file.offsets) data += record(1, offset, 0);
  // There is no Index, so the number of records would follow from the Size. All four must be read
  // although it says 2.
  file.add(streamOf("/Type/XRef/Size 2/W[1 2 1]/Root 1 0 R/Filter/FlateDecode", deflated(data)));
  file.text += "startxref\n" + std::to_string(file.offsets.back()) + "\n%%EOF";
  EXPECT_EQ(OpenedText(file.text, false).integer(3), 30);
}

TEST(Repair, WhatAnUpdateDeletedStaysDeletedInStreamsToo) {
  for (int generation : {0, 1, 255})
    for (bool updatesTable : {false, true}) {
      TestFile file;
      file.add("<</Type/Catalog>>")
          .add("2")
          .add("3")
          .add(streamOf("/Type/ObjStm/N 2/First 10", "8 0 9 2   8 9"));
      if (updatesTable) file.end("/Root 1 0 R");
      // Marks object 2, which stands in the file, and object 9, a member of the object stream, as
      // free with the same generation.
      file.add(streamOf("/Type/XRef/Size 10/W[1 2 1]/Index[2 1 9 1]/Root 1 0 R/Prev 9",
                        record(0, 0, generation) + record(0, 0, generation)));
      // Byte 9 is the start of object 1 and no section, which forces the repair.
      const OpenedText opened(file.text + "startxref\n9\n%%EOF");
      const bool isDeleted =
          generation == 1; /* 0 is a number that was never used, and 255 no last generation */
      EXPECT_EQ(opened.integer(2), isDeleted ? -1 : 2) << generation << updatesTable;
      EXPECT_EQ(opened.integer(9), isDeleted ? -1 : 9) << generation << updatesTable;
      // Objects 3 and 8 are in no free record and stay, which makes 3 + 8.
      EXPECT_EQ(opened.integer(3) + opened.integer(8), 11);
    }
}

/* The table says what is in use. */
TEST(Repair, TheStreamOfAHybridFileDeletesNothing) {
  TestFile file;
  file.add("<</Type/Catalog>>").add("2");
  // The free record has generation 1, which would delete the object in the test before. But the
  // table of the same section lists object 2 as in use, and that counts.
  file.add(streamOf("/Type/XRef/Size 4/W[1 2 1]/Index[2 1]/Root 1 0 R", record(0, 0, 1)));
  file.end("/Root 1 0 R/XRefStm " + std::to_string(file.offsets[2]));
  EXPECT_EQ(OpenedText(file.text + "startxref\n9\n%%EOF").integer(2), 2);
}

TEST(Repair, WhatAnUpdateDeletedStaysDeleted) {
  // In a table any of these generations deletes the object, unlike in a stream, where only 1 does.
  for (std::string generation : {"00000", "00001", "65535"}) {
    TestFile file;
    file.add("<</Type/Catalog>>").add("2").add("3").end("/Root 1 0 R");
    file.text +=
        "xref\n2 1\n0000000000 " + generation + " f \ntrailer<</Root 1 0 R/Size 4>>\nstartxref\n9\n%%EOF";
    const OpenedText opened(file.text);
    EXPECT_EQ(opened.integer(2), -1) << generation;
    EXPECT_EQ(opened.integer(3), 3);
  }
}

/* The table of a hybrid file also lists members of object streams as free that are in use. */
TEST(Repair, WhatAnUpdateDeletedStaysDeletedInHybridFilesToo) {
  TestFile file;
  file.add("<</Type/Catalog>>").add(streamOf("/Type/ObjStm/N 2/First 10", "8 0 9 2   8 9"));
  file.add(streamOf("/Type/XRef/Size 10/W[1 2 1]/Index[8 2]", record(2, 2, 0) + record(2, 2, 1)));
  // Both members are marked free. Generation 1 means that object 8 was deleted, while 65535 only
  // hides object 9 from readers that do not know object streams.
  file.text +=
      "xref\n8 2\n0000000000 00001 f \n0000000000 65535 f \ntrailer<</Root 1 0 R/Size "
      "10>>\nstartxref\n9\n%%EOF";
  const OpenedText opened(file.text);
  EXPECT_EQ(opened.integer(8), -1);
  EXPECT_EQ(opened.integer(9), 9);
}

/* The table hides the object stream from old readers, and the stream that shows it is lost. */
TEST(Repair, AHybridFileKeepsItsObjectStreams) {
  TestFile file;
  file.add("<</Type/Catalog>>").add(streamOf("/Type/ObjStm/N 1/First 4", "9 0 9"));
  // The trailer has an XRefStm, so the free mark on object 2 may be there only to hide it. The
  // object stream and its member must stay.
  file.text +=
      "xref\n2 1\n0000000000 65535 f \ntrailer<</Root 1 0 R/Size 10/XRefStm 9>>\nstartxref\n9\n%%EOF";
  EXPECT_EQ(OpenedText(file.text).integer(9), 9);
}

TEST(Open, AStreamWithoutLengthGoesOnBehindAWordThatOnlyLooksLikeItsEnd) {
  TestFile file;
  file.add("<</Type/Catalog>>").add("<<>>stream\na\nendstream (x) more\nendstream ").end("/Root 1 0 R");
  const OpenedText opened(file.text);
  // The data up to the word before the last endstream has 20 bytes; ending at the first one would
  // leave a single byte.
  EXPECT_GE(KelStreamLength(KelDocGetObjByID(opened.doc, 2)), 20);
}

/* Takes minutes when every stream's list may be as long as the rest of the file. */
TEST(Repair, ObjectStreamsMayNotShareTheirLists) {
  std::string text = "%PDF-1.5\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<<>>endobj\n";
  // Each line begins with a %, so a list that starts in one stream skips the lines behind it as
  // comments and reaches the pairs at the end. Nearly 5000 streams would each read the same 1.2
  // million bytes.
  for (int n = 3; n < 5000; ++n)
    text += "%" + std::to_string(n) + " 0 obj<</Type/ObjStm/N 9999999/Length 1>>stream\n";
  for (int n = 0; n < 300000; ++n) text += "7 0 ";
  OpenedText opened(text);
  EXPECT_EQ(KelObjGetType(KelDocGetRoot(opened.doc)), KelTypeDict);
}

/* Each object begins in the strings of those before, and all of them go on through the same words. */
TEST(Repair, DamagedObjectsMayNotShareTheirWords) {
  constexpr int many = 20, words = 500;
  std::string text = "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<<>>endobj\n", end;
  for (int n = 0; n < many; ++n) {
    // Each string contains the beginnings of all later objects and is closed by its own bracket at
    // the end. Behind the brackets, every object has the same 500 words in its dictionary.
    text += std::to_string(n + 3) + " 0 obj<<(";
    end += ")";
  }
  text += end;
  for (int n = 0; n < words; ++n) text += " a";
  OpenedText opened(text + " /B 1>>endobj");
  for (int n = 0; n < many; ++n) EXPECT_EQ(KelObjGetType(KelDocGetObjByID(opened.doc, n + 3)), KelTypeDict);
  // The words are about 1000 bytes for each of the 20 objects, but more than 10 million must be
  // counted. A word that makes no sense thus weighs far more than its length.
  EXPECT_GT(opened.doc->wastedBytes, uint64_t{many} * words * 1000);
}

/* Each of these takes minutes when the search goes on within what was read. */
TEST(Repair, ReadsEachPartOnce) {
  constexpr int many = 40000;
  const struct {
    const char *before, *again, *after;
  } cases[] = {
      {"", "trailer<</A(", ")>>"},
      {"xref 0 9999999\n", "0 0 n %xref 0 9999999\n", ""},
      {"xref\n", "0 0 %xref\n", ""},
      {"%", "xref %", ""},
  };
  for (auto& item : cases) {
    SCOPED_TRACE(item.again);
    std::string text = std::string("%PDF-1.4\n") + item.before;
    for (int n = 0; n < many; ++n) text += item.again;
    for (int n = 0; n < many; ++n) text += item.after;
    // What has to be found behind the repeated part: object 3, the catalog and the page tree, with
    // more words between them that look like tables.
    text +=
        "\nxref 0 1 0000000000 65535 f 3 0 obj 30 endobj xref 1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 "
        "obj<<>>endobj";
    OpenedText opened(text);
    EXPECT_EQ(KelObjGetType(KelDocGetRoot(opened.doc)), KelTypeDict);
    EXPECT_EQ(opened.integer(3), 30);
  }
}

/* What is broken costs itself, not its neighbours. */
TEST(Repair, DamageStaysWhereItIs) {
  const std::string catalog = "<</Type/Catalog/Pages 2 0 R>>";
  // The third argument begins 26 characters into the stream, which turns endstream into exxxtream.
  // The stream has lost its end, and object 3 behind it must still be found.
  OpenedText word("%PDF-1.4\n1 0 obj" + catalog + "endobj\n2 0 obj<</Kids[]/Count 0>>endobj\n4 0 obj" +
                  streamOf("", "data").replace(26, 3, "xxx") + "\nendobj\n3 0 obj 30 endobj\n5 0 obj" +
                  streamOf("", "more") + "\nendobj\n");
  EXPECT_EQ(word.integer(3), 30);

  // The stream breaks off after two bytes, and its Length refers to an object that does not exist.
  // The catalog follows directly and must not be taken for data.
  OpenedText end("%PDF-1.4\n4 0 obj<</Length 9 0 R>>stream\nda3 0 obj 30 endobj\n1 0 obj" + catalog +
                 "endobj\n2 0 obj<</Kids[]/Count 0>>endobj\n5 0 obj" + streamOf("", "more") + "\nendobj\n");
  EXPECT_EQ(KelObjGetType(KelDictGet(KelDocGetRoot(end.doc), atoms::Pages)), KelTypeDict);

  /* Without its lost bytes, the stream's Length leads into object 3. */
  OpenedText lost(
      "%PDF-1.4\n1 0 obj" + catalog +
      "endobj\n2 0 obj<</Kids[]/Count 0>>endobj\n4 0 obj<</Length 29>>stream\nabc\nendstream\nendobj\n"
      "3 0 obj 30 endobj\n");
  // From abc, the end of object 4 takes 21 bytes and the label of object 3 another 8. A Length of
  // 29 therefore ends right before the 30, and following it would lose the label.
  EXPECT_EQ(lost.integer(3), 30);

  /* And here into the last words of object 3. */
  OpenedText stream("%PDF-1.4\n1 0 obj" + catalog +
                    "endobj\n2 0 obj<</Kids[]/Count 0>>endobj\n4 0 obj<</Length 39>>stream\nabc\n3 0 obj" +
                    streamOf("", "more") + "\nendobj\n");
  // The text up to the endstream of object 3 has 36 bytes, so 39 ends behind its first three
  // letters. What remains there is the word stream, and object 3 would be lost.
  EXPECT_EQ(KelObjGetType(KelDocGetObjByID(stream.doc, 3)), KelTypeStream);

  // The first member has a stray bracket and takes 8 bytes, so the catalog is listed at 8 as
  // object 3. It must be found although the member before it is broken and no trailer names it.
  const std::string first = "<</A )>>", pairs = "1 0 3 " + std::to_string(first.size()) + " ";
  OpenedText object(
      "%PDF-1.5\n2 0 obj<</Kids[]/Count 0>>endobj\n4 0 obj" +
      streamOf("/Type/ObjStm/N 2/First " + std::to_string(pairs.size()), pairs + first + catalog) +
      "\nendobj\n");
  EXPECT_EQ(KelObjGetType(KelDictGet(KelDocGetRoot(object.doc), atoms::Pages)), KelTypeDict);
}

TEST(Repair, TheObjectsOfAnAttachedFileAreNotTheDocuments) {
  // The attached file is complete, with a table and objects 1 to 4 of its own. The outer file gets
  // no table, so it has to be searched.
  const std::string attached = finished(TestFile().add(streamOf("", "data")).add("<<>>").add("31").add("41"));
  for (const bool isLengthLast : {true, false}) {
    TestFile file = sample();
    const std::string length = std::to_string(attached.size());
    // The length stands in an object before the stream or behind it. In the second case, it is not
    // known yet when a search from the front reaches the stream.
    if (!isLengthLast) file.add(length, 6);
    file.add("<</Length 6 0 R>>stream\n" + attached + "\nendstream", 5);
    if (isLengthLast) file.add(length, 6);
    const OpenedText opened(file.text);
    EXPECT_EQ(opened.integer(3), 30);
    // The outer file has no object 4, so the 41 of the attached one must not appear.
    EXPECT_EQ(opened.integer(4), -1);
    EXPECT_EQ(KelStreamLength(KelDocGetObjByID(opened.doc, 5)), static_cast<int32_t>(attached.size()));
  }
}

TEST(Repair, FindsTheInformationDictionaryWithoutATrailer) {
  const std::string info = "<</Title(T)/Producer(P)>>";
  // The dictionary is object 4 itself or object 5 in an object stream. The second trailer breaks
  // off within its reference and would lead to the object stream, so the dictionary has to be
  // recognised by its contents.
  for (const std::string& object : {info, streamOf("/Type/ObjStm/N 1/First 4", "5 0 " + info)})
    for (const char* trailer : {"", "trailer\n<</Root 1 0 R/Info 4"}) {
      const OpenedText opened(sample().add(object).text + trailer);
      EXPECT_TRUE(KelDictKnownKeyString(KelDocGetInfoDict(opened.doc), "Title")) << trailer;
    }
}

/* An older trailer may name an object that has become another one. */
TEST(Repair, TheLastTrailerMayHaveNoInformationDictionary) {
  TestFile file = sample();
  file.end("/Root 1 0 R/Info 3 0 R");
  file.add("<</Type/Page>>", 3).end("/Root 1 0 R", 3);
  // Sends the last startxref to object 1, so that the file is repaired. Object 3 is a page by
  // then, and taking Info from the first trailer would make that page the information dictionary.
  const OpenedText opened(file.text.substr(0, file.text.rfind("startxref")) + "startxref\n9\n%%EOF");
  EXPECT_TRUE(KelDocWasRepaired(opened.doc));
  EXPECT_EQ(KelObjGetType(KelDocGetInfoDict(opened.doc)), KelTypeNull);
}

TEST(Repair, TakesTheLastDefinitions) {
  TestFile file = sample();
  file.end("/Root 1 0 R/Info 3 0 R");
  file.text = replaced(file.text, "startxref", "somewhere");
  // Object 4 is a string that never ends, and it seems to contain all the objects behind it.
  // Objects 5 and 6 must be found even so.
  file.add("31", 3).add("% no streams here\n(40").add("50").add("60");
  // The 30 bytes of the stream look like another object 1, and must not replace the catalog.
  file.text += "9 0 obj\n<</Length 30>>\nstream\n1 0 obj\n(not an object)\nendobj\nendstream\nendobj\n";
  file.text += "xref\n5 1\n0000000000 00001 f \ntrailer\n<</Size 6>>\n";
  OpenedText opened(file.text);
  EXPECT_TRUE(KelDocWasRepaired(opened.doc));
  EXPECT_EQ(KelObjGetType(KelDocGetRoot(opened.doc)), KelTypeDict);
  // The first trailer names object 3, and its newest definition has the value 31.
  EXPECT_EQ(KelIntegerValue(KelDocGetInfoDict(opened.doc)), 31);
  EXPECT_EQ(opened.integer(5), -1); /* deleted later on */
  EXPECT_EQ(opened.integer(4), -1); /* it never ends */
  EXPECT_EQ(opened.integer(6), 60);
}

/* Object 7 is the encryption dictionary, and the only other thing that tells of it is the trailer. */
TEST(Repair, FindsOutAboutAnEncryption) {
  const std::string standard = "<</Filter/Standard/V 2/R 3/P -4/O(owner)/U(user)>>";
  const std::string other = "<</Filter/Other/V 4/CF<<>>>>", none = "<</Filter/FlateDecode/V 2>>";
  // Gives objects 7 and 8 the same data, one with the filter as a name and the other with it in an
  // array.
  auto twoStreams = [](const std::string& data) {
    return streamOf("/Filter/FlateDecode", data) + "\nendobj\n8 0 obj\n" +
           streamOf("/Filter[/FlateDecode]", data);
  };
  // The trailer is left open, so that each case can add a reference, close it or let it break off.
  const std::string reference = "/Encrypt 7 0 R", trailer = "trailer\n<</Root 1 0 R/ID[(first)(second)]";
  // A whole trailer without Encrypt is believed, and a dictionary in the file is then an old one.
  // When the trailer is missing or broken, the data decides: 1234 is no zlib data and suggests
  // encryption, while compressed text that unpacks speaks against it. Encryption that is certain
  // but has no usable dictionary or identifier cannot be repaired.
  const struct {
    const char* what;
    std::string dict, trailer;
    BXErrorCode code;
    bool encrypted, hasID;
  } cases[] = {
      {"all is there", standard, trailer + reference + ">>", 0, true, true},
      {"the trailer breaks off", standard, trailer + reference + "/Info [", 0, true, true},
      {"the reference is wrong", standard, trailer + "/Encrypt 9 0 R>>", 0, true, true},
      {"the reference leads nowhere", none, trailer + "/Encrypt 9 0 R>>", err::cannotRepair, true, true},
      {"the reference leads nowhere, but the data is plain",
       streamOf("/Filter/FlateDecode", deflated("text")), trailer + "/Encrypt 9 0 R>>", 0, false, true},
      {"the reference leads to null", "null", trailer + reference + ">>", 0, false, true},
      {"the trailer breaks off before", other, trailer + "/Enc", 0, false, true},
      {"the trailer breaks off before, and the data looks encrypted",
       standard + "\nendobj\n8 0 obj\n" + streamOf("/Filter/FlateDecode", "1234"), trailer + "/Enc", 0, true,
       true},
      {"no trailer, no identifier, no key", standard, "", err::cannotRepair, true, false},
      {"no trailer", other, "", 0, true, false},
      {"an old dictionary", standard, trailer + ">>", 0, false, true},
      {"no encryption", none, "", 0, false, false},
      {"a stream for a trailer", standard,
       "8 0 obj\n" + streamOf("/Type/XRef/W[1 2 1]/Size 0/Root 1 0 R/ID[(a)(b)]" + reference, "") +
           "\nendobj",
       0, true, true},
      {"no encryption, with streams", twoStreams(deflated("text")), "", 0, false, false},
      {"nothing but data that makes no sense", twoStreams("1234"), "", err::cannotRepair, true, false},
  };
  for (auto& item : cases) {
    SCOPED_TRACE(item.what);
    std::string text = sample().add(item.dict, 7).text + item.trailer;
    EXPECT_EQ(openCode(text, true), item.code);
    // Opening the text again would raise the same error, this time outside the check.
    if (item.code) continue;
    OpenedText opened(text);
    EXPECT_EQ(KelObjGetType(KelDocGetEncryptDict(opened.doc)) == KelTypeDict, item.encrypted);
    EXPECT_EQ(KelDocGetID(opened.doc, nullptr, nullptr, nullptr, nullptr) != 0, item.hasID);
  }
}

TEST(Open, LosesNoEncryptionToTheTable) {
  TestFile file = sample().add("<</Filter/Standard/V 2/R 3/P -4/O(owner)/U(user)>>");
  const std::string text = finished(file, "/Root 1 0 R/Encrypt 4 0 R/ID[(first)(second)]"),
                    freed = replaced(text, "n \ntrailer", "f \ntrailer"),
                    hidden = replaced(text, "Encrypt 4", "Encrypt 5");
  EXPECT_EQ(openCode(text, false), 0);
  // The record of object 4 is marked free, but the trailer names the object, so the dictionary is
  // used without a repair.
  EXPECT_EQ(KelObjGetType(KelDocGetEncryptDict(OpenedText(freed, false).doc)), KelTypeDict);
  // Object 5 does not exist. To open the file as plain would be wrong, so it needs a repair, which
  // finds object 4.
  EXPECT_EQ(openCode(hidden, false), err::needsRepair);
  EXPECT_EQ(KelObjGetType(KelDocGetEncryptDict(OpenedText(hidden).doc)), KelTypeDict);
}

/* What cannot be read may have been the encryption dictionary. */
TEST(Open, AnEncryptionThatIsNullIsNone) {
  for (const char* object : {"null", "nil"}) {
    const std::string text = finished(sample().add(object), "/Root 1 0 R/Encrypt 4 0 R/ID[(first)(second)]");
    const bool isNull = !std::strcmp(object, "null");
    // The word null is a readable value and means that there is no encryption. The other word
    // cannot be read, so it must not be taken for the same.
    EXPECT_EQ(openCode(text, false), isNull ? 0 : err::needsRepair) << object;
    EXPECT_EQ(openCode(text, true), isNull ? 0 : err::cannotRepair) << object;
  }
}

/* Before the key is known, the object streams cannot be read. */
TEST(Open, AnEncryptedObjectStreamMayHoldPartsOfThePageTree) {
  // Object 5 stands for the list of pages in one case and for their number in the other. It lies
  // in the encrypted stream both times.
  for (const char* root : {"<</Type/Pages/Kids 5 0 R/Count 1>>", "<</Type/Pages/Kids[3 0 R]/Count 5 0 R>>"}) {
    TestFile file = TestFile().add("<</Type/Catalog/Pages 2 0 R>>").add(root).add("<</Type/Page>>");
    // The data has no readable list, as it would be without the key.
    file.add(streamOf("/Type/ObjStm/N 1/First 4", "encrypted"));
    file.add("<</Filter/Standard/V 2/R 3/P -4/O(owner)/U(user)>>", 6);
    std::string data = record(0, 0, 255);
    for (size_t number : {1, 2, 3, 4}) data += record(1, file.offsets[number - 1], 0);
    // Object 5 is member 0 of stream 4, and object 6, the encryption dictionary, lies outside so
    // that it can be read first.
    data += record(2, 4, 0) + record(1, file.offsets[5], 0);
    const size_t place = file.text.size();
    file.add(streamOf("/Type/XRef/Size 7/W[1 2 1]/Root 1 0 R/Encrypt 6 0 R/ID[(a)(b)]", data), 7);
    file.text += "startxref\n" + std::to_string(place) + "\n%%EOF";
    for (bool repair : {false, true}) {
      const OpenedText opened(file.text, repair);
      // Only the address is used, to mark the document as belonging to another one.
      int owner = 0;
      KelDocSetPDDoc(opened.doc, &owner); /* which must have pages */
      KelDocReinit(opened.doc);
      EXPECT_EQ(attempt([&] { KelDocOpen(opened.doc, nullptr, repair, 0); }), 0) << root;
      EXPECT_FALSE(KelDocWasRepaired(opened.doc)) << root;
      // The entry still says that the object is in its stream, so it has been neither replaced nor
      // given up as null.
      EXPECT_EQ(KelDocGetLoadedEntry(opened.doc, 5)->state, kelInObjStm) << root;
    }
  }
}

/* Programs that copy what an object stream extends keep an old one, whose numbers mean other objects now. */
TEST(Repair, OldObjectStreamsHideNothing) {
  TestFile file = sample();
  // The stream claims that object 3 is 7 and object 6 is 8. The first is out of date, since object
  // 3 also stands in the file itself; the second exists nowhere else.
  file.add(streamOf("/Type/ObjStm/N 2/First 8", "3 0 6 2 7 8"));
  std::string records;
  for (size_t offset : file.offsets) records += record(1, offset, 0);
  // Lists objects 1 to 4 and knows nothing of object 6, which only a search of the stream can
  // find.
  file.add(streamOf("/Type/XRef/Size 5/Index[1 4]/W[1 2 1]/Root 1 0 R", records));
  const OpenedText opened(file.text + "startxref\n9\n%%EOF");
  EXPECT_EQ(opened.integer(3), 30);
  EXPECT_EQ(opened.integer(6), 8);
}

TEST(Repair, OtherKindsOfFile) {
  std::string text = "%ODD-1.2\n1 0 obj\n<</Data 7>>\nendobj\ntrailer\n<</Root 1 0 R>>\n";
  // The third argument is the beginning that the header must have. There is no table to read, and
  // the file is searched for its objects even though the second argument is false.
  OpenedText file(text, false, "%ODD-");
  EXPECT_TRUE(KelDocWasRepaired(file.doc));
  EXPECT_EQ(KelIntegerValue(KelDictGetKeyString(KelDocGetRoot(file.doc), "Data")), 7);
}
