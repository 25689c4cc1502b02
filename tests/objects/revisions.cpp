/*
 * Builds files with several revisions in memory and checks how a document lists, compares and cuts
 * them off, and how it takes in the objects of a separate update file. ThreeRevisions writes the
 * bytes and notes where each revision ends; OpenedText then opens them as a document, and the
 * expected values are computed from those offsets. The numbers stored in the objects differ
 * between revisions and updates, so a value shows which version was read. Update files are made by
 * the same TestFile, with placeholder offsets for the objects they do not contain.
 */
#include "objects/xref/revisions.h"

#include "objects/streams/stream.h"
#include "objects/strings.h"
#include "support/streams/kinds.h"
#include "test_doc.h"
#include "test_file.h"

using namespace tovk;

namespace {

/* A file of three revisions. The second changes object 4 and adds 6, the third frees 5. */
struct ThreeRevisions {
  // The first revision holds objects 1 to 5, with 10 as object 4 and 20 as object 5. Offsets and
  // ends are counted without the junk, which is put in front at the very end.
  explicit ThreeRevisions(const std::string& junk = "", const std::string& lineEnd = "\n",
                          const std::string& padding = "")
      : lineEnd(lineEnd) {
    file.add("<</Type/Catalog/Pages 2 0 R>>")
        .add("<</Type/Pages/Kids[]/Count 0>>")
        .add("<</Length 3>>\nstream\nabc\nendstream");
    file.add("10").add("20");
    size_t first = file.end("/Root 1 0 R");
    // Goes in behind the table, so the offset held in first stays right.
    file.text.insert(file.text.rfind("startxref"), padding);
    finish();
    file.add("11", 4).add("<</A(text)>>");
    size_t second = table({4, 6}, "n", first);
    finish();
    table({5}, "f", second);
    finish();
    text = junk + file.text;
  }

  // Appends a table with one section per number, a trailer that leads to the previous table, and
  // the end marker. It returns the table's own offset for use as the next previous. Freeing object
  // 5 gives "5 1" and then "0000000000 00001 f ".
  size_t table(std::vector<size_t> numbers, const char* kind, size_t previous) {
    // Taken before "xref" is appended, since both the startxref entry and the caller need the
    // offset of that word.
    size_t place = file.text.size();
    file.text += "xref\n";
    for (size_t number : numbers) {
      char record[64];
      std::snprintf(record, sizeof record, "%zu 1\n%010zu %05d %s \n", number,
                    *kind == 'n' ? file.offsets[number - 1] : 0, *kind == 'n' ? 0 : 1, kind);
      file.text += record;
    }
    file.text += "trailer\n<</Size 7/Root 1 0 R/Prev " + std::to_string(previous) + ">>\nstartxref\n" +
                 std::to_string(place) + "\n%%EOF\n";
    return place;
  }

  // Swaps the newline behind "%%EOF" for the chosen line end, which may be empty, and notes the
  // size as the end of the revision. It has to run once after each table, before more objects are
  // added.
  void finish() {
    file.text.pop_back();
    file.text += lineEnd;
    ends.push_back(file.text.size());
  }

  std::string lineEnd;
  TestFile file;
  std::vector<size_t> ends;
  std::string text;
};

// Sets the position itself, because the document uses the same file and may have left it anywhere.
std::string contentsOfFile(BXFile file) {
  std::string text(static_cast<size_t>(BXFileGetEOF64(file)), 0);
  BXFileSetPos64(file, 0);
  BXFileRead(file, text.data(), static_cast<int32_t>(text.size()));
  return text;
}

// The result true keeps the enumeration going until the oldest end has been collected.
BXBool collectEnds(KelDoc, uint64_t end, void* ends) {
  static_cast<std::vector<size_t>*>(ends)->push_back(end);
  return true;
}

TEST(Revisions, EndsAreListedNewestFirst) {
  // With 1000 blanks between the first trailer and its "startxref", the end marker lies far behind
  // the table it belongs to.
  for (size_t padding : {0, 1000}) {
    ThreeRevisions file("", "\n", std::string(padding, ' '));
    OpenedText opened(file.text, false);
    std::vector<size_t> ends;
    EXPECT_TRUE(KelDocEnumEOFs64(opened.doc, collectEnds, &ends));
    EXPECT_EQ(ends, (std::vector<size_t>{file.ends[2], file.ends[1], file.ends[0]}));
    EXPECT_RAISE(err::badParameter, KelDocEnumEOFs64(opened.doc, nullptr, nullptr));
  }
}

TEST(Revisions, AnUpdateMayFollowWithoutALineEnd) {
  // Without a line end, the label of object 4 follows directly on "%%EOF", and the revision ends
  // right after the F.
  ThreeRevisions file("", "");
  const OpenedText opened(file.text, false);
  std::vector<size_t> ends;
  EXPECT_TRUE(KelDocEnumEOFs64(opened.doc, collectEnds, &ends));
  EXPECT_EQ(ends, (std::vector<size_t>{file.ends[2], file.ends[1], file.ends[0]}));
}

/* As for a signature, whose ranges say what it covers. */
TEST(Revisions, RangesHoldWhatWasWrittenInThem) {
  ThreeRevisions file;
  OpenedText opened(file.text, false);
  // Ranges are pairs of offset and length, and the last argument counts the numbers, not the
  // pairs. An odd count such as 1 is therefore refused.
  const int32_t first[] = {0, static_cast<int32_t>(file.ends[0])};
  /* An object does not count if it begins exactly where a range does. */
  const int64_t later[] = {0, 5, static_cast<int64_t>(file.ends[0]) - 1, static_cast<int64_t>(file.ends[2])};
  auto object = [&](int32_t number) { return KelDocGetObjByID(opened.doc, number); };
  // Object 5 is left out because the third revision frees it. Object 4 counts as new, since its
  // current version lies in the second revision.
  for (int32_t number : {1, 2, 3, 4, 6}) {
    const bool isOld = number < 4;
    EXPECT_EQ(KelDocObjIsWithinRange(object(number), first, 2), isOld) << number;
    EXPECT_EQ(KelDocObjIsWithinRange64(object(number), later, 4), !isOld) << number;
  }
  // Once changed in memory, an object no longer matches its bytes in the file, so it is within no
  // range.
  KelDictPut(object(1), atoms::Lang, KelNewInteger(nullptr, false, 1));
  EXPECT_FALSE(KelDocObjIsWithinRange(object(1), first, 2));
  EXPECT_RAISE(err::badParameter, KelDocObjIsWithinRange(object(1), first, 1));
}

std::string numbersOf(const KelObjIDItem* items, uint32_t count) {
  std::string text;
  for (uint32_t item = 0; item < count; ++item) text += std::to_string(items[item].number) + " ";
  return text;
}

TEST(Revisions, ChangesSinceThem) {
  ThreeRevisions file;
  OpenedText opened(file.text, false);
  KelNewInteger(opened.doc, true, 1); /* object 7 */
  KelDictPut(KelDocGetRoot(opened.doc), atoms::Lang, KelNewInteger(nullptr, false, 1));
  // Measured from the first revision, 6 and 7 are new, 1 and 4 changed and 5 is gone. From the
  // second on, 4 and 6 are already there. The texts also fix the order: added numbers fall,
  // changed ones rise.
  struct {
    size_t revision;
    const char *added, *changed, *removed;
  } const cases[] = {{0, "7 6 ", "1 4 ", "5 "}, {1, "7 ", "1 ", "5 "}, {2, "7 ", "1 ", ""}};
  for (const auto& each : cases) {
    KelRevisionChanges changes = {};
    changes.revisionEnd = file.ends[each.revision];
    KelDocGetRevisionChanges(opened.doc, &changes);
    EXPECT_EQ(numbersOf(changes.added, changes.addedCount), each.added) << each.revision;
    EXPECT_EQ(numbersOf(changes.changed, changes.changedCount), each.changed) << each.revision;
    EXPECT_EQ(numbersOf(changes.removed, changes.removedCount), each.removed) << each.revision;
    // The three lists belong to the caller.
    BXfree(changes.added);
    BXfree(changes.changed);
    BXfree(changes.removed);
  }
}

TEST(Revisions, ACutKeepsWhatIsNeededAndCanBeUndone) {
  for (const char* lineEnd : {"\n", "\r\n", "\r"}) {
    ThreeRevisions file("some junk\n", lineEnd);
    OpenedText opened(file.text, false);
    BXFile own = opened.doc->file;
    // The junk has 10 bytes, and the noted ends do not include it.
    size_t kept = 10 + file.ends[0];
    {
      // Two of the three revisions go. The file is shortened at once, but when the result is
      // destroyed without a commit, the old bytes come back.
      auto cut = KelDocDropRevisions(opened.doc, own, 2);
      ASSERT_TRUE(cut);
      EXPECT_EQ(contentsOfFile(own), file.text.substr(0, kept));
      // The remaining file has 10 for this object, yet the document still gives the 11 from the
      // part that was cut.
      EXPECT_EQ(opened.integer(4), 11);
    }
    EXPECT_EQ(contentsOfFile(own), file.text);
    {
      auto cut = KelDocDropRevisions(opened.doc, own, 2);
      cut->commit();
    }
    EXPECT_EQ(contentsOfFile(own), file.text.substr(0, kept));
    EXPECT_EQ(opened.integer(4), 11);
    // The remaining file still lists object 5 as 20, but for the document it stays freed.
    EXPECT_EQ(opened.integer(5), -1);
    EXPECT_EQ(KelStringValueAsView(KelDictGetKeyString(KelDocGetObjByID(opened.doc, 6), "A")), "text");
    // One revision is left, and it cannot be dropped.
    EXPECT_FALSE(KelDocDropRevisions(opened.doc, own, 1));
  }
}

/* What was changed in memory may still have its data in the part of the file that goes. */
TEST(Revisions, ACutKeepsTheDataOfChangedStreams) {
  TestFile file;
  file.add("<</Type/Catalog/Pages 2 0 R>>").add("<</Type/Pages/Kids[]/Count 0>>");
  size_t first = file.end("/Root 1 0 R");
  file.add("<</Length 3>>\nstream\nabc\nendstream");
  file.end("/Root 1 0 R/Prev " + std::to_string(first), 3);
  OpenedText opened(file.text, false);
  KelObj stream = KelDocGetObjByID(opened.doc, 3);
  KelDictPut(stream, atoms::Lang, KelNewInteger(nullptr, false, 1));
  // Object 3 stands only in the revision that goes, and its dictionary has been changed in memory,
  // so its data must be saved apart from it.
  KelDocDropRevisions(opened.doc, opened.doc->file, 1)->commit();
  char data[4] = {};
  EXPECT_EQ(KelStreamReadData(stream, data, 4), 3);
  EXPECT_STREQ(data, "abc");
}

/* ---- Update files ---- */

/* Object 4 becomes 12, 5 a stream, and 7 is new. */
std::string updateText(const std::string& trailer, const std::string& header = "%PDFUpdate-1.6\n") {
  TestFile update;
  update.text = header;
  // Three placeholders make the next object number 4, which the table then has to begin with as
  // well.
  update.offsets = {0, 0, 0};
  update.add("12").add("<</Length 3>>\nstream\nxyz\nendstream").add("13").add("14");
  update.end(trailer, 4);
  return update.text;
}

bool merge(KelDoc doc, const std::string& update) {
  IOStm stream = BXMemReadStmNew(update.data(), update.size());
  return KelDocReadUpdateFile(doc, stream.get());
}

TEST(UpdateFile, TakesThePlaceOfObjects) {
  ThreeRevisions file;
  OpenedText opened(file.text, false);
  // The update's text is a temporary that is gone after this line, while the data of object 5 is
  // read further down.
  EXPECT_TRUE(merge(opened.doc, updateText("/Root 1 0 R")));
  EXPECT_EQ(opened.integer(4), 12);
  EXPECT_EQ(opened.integer(7), 14);
  EXPECT_TRUE(KelDocIsDirty(opened.doc));
  KelObj stream = KelDocGetObjByID(opened.doc, 5);
  ASSERT_EQ(KelObjGetType(stream), KelTypeStream);
  char data[4] = {};
  EXPECT_EQ(KelStreamReadData(stream, data, 4), 3);
  EXPECT_STREQ(data, "xyz");
}

/* A document can have such names from its own file, and they come with each of its changed objects. */
TEST(UpdateFile, MayHaveNamesLongerThanTheStandardAllows) {
  ThreeRevisions file;
  OpenedText opened(file.text, true);
  TestFile update;
  update.text = "%PDFUpdate-1.6\n";
  update.offsets = {0, 0, 0};
  const std::string name(200, 'n');
  update.add("/" + name).end("/Root 1 0 R", 4);
  EXPECT_TRUE(merge(opened.doc, update.text));
  EXPECT_EQ(KelNameGetString(KelDocGetObjByID(opened.doc, 4)), name);
}

/* No repair could bring back an update that breaks off in it. The one before that counts. */
TEST(UpdateFile, MayBreakOff) {
  for (const bool repair : {false, true}) {
    ThreeRevisions file;
    OpenedText opened(file.text, repair);
    // The second update would make object 4 a 15, but its table stops before the first record, so
    // the 12 stays.
    EXPECT_TRUE(merge(opened.doc, updateText("/Root 1 0 R") + "4 0 obj\n15\nendobj\nxref\n4 1\n")) << repair;
    EXPECT_EQ(opened.integer(4), 12) << repair;
  }
}

TEST(UpdateFile, IsRefusedWhenItIsNone) {
  ThreeRevisions file;
  OpenedText opened(file.text, false);
  // A wrong or incomplete header gives false, as for something that is no update. With a proper
  // header, a missing or useless Root raises an error instead.
  for (const std::string& wrong : {std::string("%PDFUpdate"), std::string("%PDFUpdate-1.6 and no more"),
                                   updateText("/Root 1 0 R", "%PDFUpdate-1.5\n")})
    EXPECT_FALSE(merge(opened.doc, wrong));
  /* A trailer without a catalog must not take the document's. */
  EXPECT_RAISE(err::cannotRepair, merge(opened.doc, updateText("")));
  EXPECT_RAISE(err::cannotRepair, merge(opened.doc, updateText("/Root 7")));
  EXPECT_EQ(KelObjGetType(KelDocGetRoot(opened.doc)), KelTypeDict);
  EXPECT_EQ(opened.integer(4), 11);
}

/* The record of object 3 leads to object 4. That the document has that one elsewhere is no excuse. */
TEST(UpdateFile, IsRefusedWhenItsTableIsWrong) {
  OpenedText opened(ThreeRevisions().text, false);
  // Loads the document's own object 4 first, so that it is at hand when the wrong record leads to
  // that number.
  EXPECT_EQ(opened.integer(4), 11);
  TestFile update;
  update.text = "%PDFUpdate-1.6\n";
  update.offsets = {0, 0, update.text.size()};
  update.text += "4 0 obj\n12\nendobj\n";
  update.end("/Root 1 0 R", 3);
  EXPECT_RAISE(err::badLabel, merge(opened.doc, update.text));
}

/* Whoever loads the objects of a table moves the file's position while the table is read. */
TEST(Revisions, MayHaveThousandsOfObjects) {
  constexpr int32_t last = 3000;
  // The added number marks the source: object 3000 is 3001 in the document and 3002 in the update.
  const auto addNumbers = [](TestFile& file, int32_t plus) {
    for (int32_t number = 3; number <= last; ++number) file.add(std::to_string(number + plus));
  };
  TestFile file;
  file.add("<</Type/Catalog/Pages 2 0 R>>").add("<</Type/Pages/Kids[]/Count 0>>");
  const size_t first = file.end("/Root 1 0 R");
  addNumbers(file, 1);
  // 2998 records of 20 bytes make a table of nearly 60,000 bytes, so reading it takes more than
  // one small buffer.
  file.end("/Root 1 0 R/Prev " + std::to_string(first), 3);
  OpenedText opened(file.text, false);
  KelDocDropRevisions(opened.doc, opened.doc->file, 1)->commit();
  EXPECT_EQ(opened.integer(last), last + 1);

  TestFile update;
  update.text = "%PDFUpdate-1.6\n";
  update.offsets = {0, 0};
  addNumbers(update, 2);
  update.end("/Root 1 0 R", 3);
  EXPECT_TRUE(merge(opened.doc, update.text));
  EXPECT_EQ(opened.integer(last), last + 2);
}

/* The document's first revision lacks its "%%EOF", and the update has one for a table at the same offset. */
TEST(UpdateFile, DoesNotEndARevisionOfTheDocument) {
  std::string text = ThreeRevisions().text;
  // The replacement has the same length, which keeps the offsets in the tables right.
  text.replace(text.find("%%EOF"), 5, "%?EOF");
  OpenedText opened(text, false);
  // The line end in the search keeps it from finding the end of "startxref".
  const auto tableOf = [](const std::string& file) { return file.find("\nxref") + 1; };
  const std::string header = "%PDFUpdate-1.6\n";
  // The blanks move the update's table to the offset of the document's first one. This needs the
  // update's table to lie earlier at first, or the difference would wrap around.
  const size_t padding = tableOf(text) - tableOf(updateText("/Root 1 0 R", header));
  const std::string update = updateText("/Root 1 0 R", header + std::string(padding, ' '));
  ASSERT_EQ(tableOf(update), tableOf(text));
  EXPECT_TRUE(merge(opened.doc, update));
  // Dropping two revisions would need the end of the first, which has no marker of its own. The
  // one in the update must not stand in for it.
  EXPECT_FALSE(KelDocDropRevisions(opened.doc, opened.doc->file, 2));
}

/* Each of these streams holds all that follow: together far more than the file. */
TEST(UpdateFile, CannotMultiplyItsData) {
  ThreeRevisions file;
  OpenedText opened(file.text, false);
  TestFile update;
  update.text = "%PDFUpdate-1.6\n";
  update.offsets = {0, 0, 0};
  const std::string start = "<</Length 1000>>\nstream\n";
  // The first seven have no "endstream" and run on through the objects behind them. The 1200 bytes
  // of the last give each the 1000 it claims, 8000 in total.
  for (int n = 0; n < 8; ++n) update.add(start + (n < 7 ? "" : std::string(1200, 'x') + "\nendstream"));
  update.end("/Root 1 0 R", 4);
  EXPECT_RAISE(err::badXrefEntry, merge(opened.doc, update.text));
}

}  // namespace
