/* Small PDF files made by the tests: objects by number, with a table that fits. */
#pragma once

#include <map>
#include <string>

#include "document/document.h"
#include "support/errors.h"

namespace tovk {

inline std::string makePDF(const std::map<int, std::string>& objects, const std::string& trailer = "") {
  std::string file = "%PDF-1.4\n%\xE2\xE3\xCF\xD3\n";
  std::map<int, size_t> places;
  for (const auto& [number, body] : objects) {
    places[number] = file.size();
    file += std::to_string(number) + " 0 obj\n" + body + "\nendobj\n";
  }
  const size_t table = file.size();
  const int size = objects.rbegin()->first + 1;
  file += "xref\n0 " + std::to_string(size) + "\n0000000000 65535 f \n";
  for (int number = 1; number < size; ++number) {
    char row[32];
    snprintf(row, sizeof row, "%010zu 00000 %c \n", places.count(number) ? places[number] : 0,
             places.count(number) ? 'n' : 'f');
    file += row;
  }
  return file + "trailer\n<</Size " + std::to_string(size) + "/Root 1 0 R " + trailer + ">>\nstartxref\n" +
         std::to_string(table) + "\n%%EOF\n";
}

/* A file in memory, open for as long as it lives. */
class MemoryFile {
 public:
  explicit MemoryFile(const std::string& bytes) : fileSys_(BXGetRamFileSys()) {
    path_ = BXFileSysGetTempPathName(fileSys_, nullptr);
    require(!BXFileSysOpenFile64(fileSys_, path_, kBXFileRead | kBXFileWrite | kBXFileCreate, &file_));
    BXFileWrite(file_, bytes.data(), static_cast<int32_t>(bytes.size()));
  }
  ~MemoryFile() {
    BXFileClose(file_);
    BXFileSysRemove(fileSys_, path_);
    BXFileSysReleasePathName(fileSys_, path_);
  }
  MemoryFile(const MemoryFile&) = delete;
  void write(const std::string& bytes) {
    BXFileSetPos64(file_, 0);
    BXFileWrite(file_, bytes.data(), static_cast<int32_t>(bytes.size()));
    BXFileSetEOF64(file_, static_cast<int64_t>(bytes.size()));
  }
  operator BXFile() const { return file_; }

 private:
  BXFileSys fileSys_;
  BXPathName path_;
  BXFile file_ = nullptr;
};

/* A document of such a file. */
class TestDoc {
 public:
  explicit TestDoc(const std::map<int, std::string>& objects, const std::string& trailer = "")
      : file_(makePDF(objects, trailer)), doc_(PDDocOpenFromBXFile(file_, nullptr, false)) {}
  ~TestDoc() {
    if (doc_) PDDocClose(doc_);
  }
  operator PDDoc() const { return doc_; }
  void close() { PDDocClose(std::exchange(doc_, nullptr)); }
  KelObj catalog() const { return KelDocGetRoot(PDDocGetKelDoc(doc_)); }

 private:
  MemoryFile file_;
  PDDoc doc_;
};

/* A new document with so many pages, 100 units wide and as high as their number. */
inline PDDoc newDocWithPages(int count) {
  PDDoc doc = PDDocCreate();
  for (int i = 0; i < count; ++i)
    PDPageRelease(PDDocCreatePage(doc, i - 1, {0, (i + 1) << 16, 100 << 16, 0}));
  return doc;
}

/* Tells the pages of newDocWithPages apart. */
inline int pageHeight(PDDoc doc, int index) {
  AcquiredPDPage page(doc, index);
  BXFixedRect box;
  PDPageGetMediaBox(page, &box);
  return box.top >> 16;
}

}  // namespace tovk
