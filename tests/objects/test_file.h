/* Small PDF files for tests: objects in, a file with a correct table out. */
#pragma once

#include <cstdio>
#include <string>
#include <vector>

#include "objects/xref/open.h"
#include "support/files/file.h"
#include "support/files/file_classes.h"

struct TestFile {
  std::string text = "%PDF-1.4\n";
  std::vector<size_t> offsets; /* of objects 1, 2, ... */

  /* The next object, or an old number again. */
  TestFile& add(const std::string& body, size_t number = 0) {
    if (number == 0) number = offsets.size() + 1;
    if (number > offsets.size()) offsets.resize(number);
    offsets[number - 1] = text.size();
    text += std::to_string(number) + " 0 obj\n" + body + "\nendobj\n";
    return *this;
  }

  /* A table of the objects from `first` on, with its trailer. Answers where it stands. */
  size_t end(const std::string& trailer, size_t first = 0) {
    size_t place = text.size();
    text += "xref\n" + std::to_string(first) + " " + std::to_string(offsets.size() + 1 - first) + "\n";
    for (size_t number = first; number <= offsets.size(); ++number) {
      char record[32];
      std::snprintf(record, sizeof record, "%010zu %05d %c \n", number ? offsets[number - 1] : 0,
                    number ? 0 : 65535, number ? 'n' : 'f');
      text += record;
    }
    text += "trailer\n<</Size " + std::to_string(offsets.size() + 1) + trailer + ">>\n";
    text += "startxref\n" + std::to_string(place) + "\n%%EOF\n";
    return place;
  }
};

/* A document that was opened from a text. */
class OpenedText {
 public:
  explicit OpenedText(const std::string& text, bool repair = true, const char* header = nullptr) {
    path_ = tovk::TempPathName(BXGetRamFileSys());
    file_ = tovk::File::Open(path_, kBXFileRead | kBXFileWrite | kBXFileCreate);
    BXFileWrite(file_.Get(), text.data(), static_cast<int32_t>(text.size()));
    KelDocOpenParams params = {};
    params.size = sizeof params;
    params.flags = repair ? KelDocOpenRepair : 0;
    params.header = header;
    params.file = file_.Get();
    doc = KelDocOpenWithParams(&params);
  }
  ~OpenedText() { KelDocClose(doc); }
  OpenedText(const OpenedText&) = delete;
  OpenedText& operator=(const OpenedText&) = delete;

  /* The integer that an object is, or -1 for what is none. */
  int32_t integer(int32_t number) const {
    KelObj object = KelDocGetObjByID(doc, number);
    return KelObjGetType(object) == KelTypeInteger ? KelIntegerValue(object) : -1;
  }

  KelDoc doc = nullptr;

 private:
  tovk::PathName path_;
  tovk::File file_;
};
