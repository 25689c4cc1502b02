/* A file of 306,000 small objects, all of which its 3,000 pages refer to. */
#pragma once

#include <cstdio>
#include <string>
#include <vector>

#include "support/streams/kinds.h"

namespace tovk {

// Writes a PDF in which each page has a content stream and 100 small dictionaries. makeLargeFile
// composes the bodies, and LargeFileWriter numbers them in the order they arrive, notes their
// offsets and ends with the table of these. The bodies name each other by numbers worked out
// beforehand, so the order of the add() calls must agree with that arithmetic. finish() comes
// once, after the last object.
constexpr int pages = 3000, marksPerPage = 100;

class LargeFileWriter {
 public:
  explicit LargeFileWriter(BXFile file) : out_(BXFileWriteStmNew(file, 1 << 16)) { write("%PDF-1.4\n"); }

  void add(const std::string& body) {
    // Noted before the write, so that it points at the object's number. As the list then includes
    // this object, its size is the number, starting at 1.
    offsets_.push_back(out_->Tell());
    write(std::to_string(offsets_.size()) + " 0 obj\n" + body + "\nendobj\n");
  }

  void finish() {
    uint64_t place = out_->Tell();
    // Entry 0 heads the list of free objects, hence one more than were added.
    write("xref\n0 " + std::to_string(offsets_.size() + 1) + "\n0000000000 65535 f \n");
    char record[24];
    for (uint64_t offset : offsets_) {
      // An entry must be exactly 20 bytes with its line end, because readers find it by
      // multiplying.
      std::snprintf(record, sizeof record, "%010llu 00000 n \n", static_cast<unsigned long long>(offset));
      write(record);
    }
    write("trailer\n<</Root 1 0 R/Size " + std::to_string(offsets_.size() + 1) + ">>\nstartxref\n" +
          std::to_string(place) + "\n%%EOF\n");
    out_->Finish();
  }

 private:
  void write(std::string_view text) { out_->Write(text.data(), text.size()); }

  IOStm out_;
  std::vector<uint64_t> offsets_;
};

inline std::string reference(int number) { return std::to_string(number) + " 0 R"; }

inline void makeLargeFile(BXFile file) {
  LargeFileWriter writer(file);
  std::string kids, content;
  // A page, its content and its marks make 102 objects. After the catalog and the page tree, page
  // 0 is object 3, its content 4 and its marks 5 to 104, so page 1 is 105.
  constexpr int perPage = marksPerPage + 2;
  for (int page = 0; page < pages; ++page) kids += reference(3 + page * perPage) + " ";
  for (int line = 0; line < 20; ++line) content += "BT /F1 12 Tf 72 700 Td (A line of text) Tj ET\n";
  writer.add("<</Type/Catalog/Pages 2 0 R>>");
  writer.add("<</Type/Pages/Count " + std::to_string(pages) + "/Kids[" + kids + "]>>");
  for (int page = 0; page < pages; ++page) {
    int number = 3 + page * perPage;
    std::string marks;
    for (int mark = 0; mark < marksPerPage; ++mark) marks += reference(number + 2 + mark) + " ";
    writer.add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Resources<</ProcSet[/PDF/Text]>>/Contents " +
               reference(number + 1) + "/Marks[" + marks + "]>>");
    // The length leaves out the line break before endstream.
    writer.add("<</Length " + std::to_string(content.size()) + ">>\nstream\n" + content + "\nendstream");
    for (int mark = 0; mark < marksPerPage; ++mark) {
      std::string x = std::to_string(mark) + ".25", y = std::to_string(mark * 7 % 700) + ".5";
      writer.add("<</Type/StructElem/S/Span/P " + reference(2) + "/Pg " + reference(number) + "/K[" +
                 std::to_string(mark) + "]/Lang(en-US)/A<</O/Layout/BBox[" + x + " " + y + " 540 " + y +
                 "]/Placement/Inline/WritingMode/LrTb>>/ActualText(word number " + std::to_string(mark) +
                 ")>>");
    }
  }
  writer.finish();
}

}  // namespace tovk
