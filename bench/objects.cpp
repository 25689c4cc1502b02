/* Makes a file of many small objects, opens it and loads them all. */
#include <sys/resource.h>

#include <chrono>
#include <cstdio>
#include <string>

#include "objects/document.h"
#include "support/files/file_classes.h"
#include "support/streams/kinds.h"
#include "tovk/tovk.h"

using namespace tovk;

namespace {

constexpr int pages = 3000, marksPerPage = 100;

class Writer {
 public:
  explicit Writer(BXFile file) : out_(BXFileWriteStmNew(file, 1 << 16)) { write("%PDF-1.4\n"); }

  void add(const std::string& body) {
    offsets_.push_back(out_->Tell());
    write(std::to_string(offsets_.size()) + " 0 obj\n" + body + "\nendobj\n");
  }

  void finish() {
    uint64_t place = out_->Tell();
    write("xref\n0 " + std::to_string(offsets_.size() + 1) + "\n0000000000 65535 f \n");
    char record[24];
    for (uint64_t offset : offsets_) {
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

std::string reference(int number) { return std::to_string(number) + " 0 R"; }

void makeFile(BXFile file) {
  Writer writer(file);
  std::string kids, content;
  constexpr int perPage = marksPerPage + 2;
  for (int page = 0; page < pages; ++page) kids += reference(3 + page * perPage) + " ";
  for (int line = 0; line < 20; ++line) content += "BT /F1 12 Tf 72 700 Td (A line of text) Tj ET\n";
  writer.add("<</Type/Catalog/Pages 2 0 R>>");
  writer.add("<</Type/Pages/Count " + std::to_string(pages) + "/Kids[" + kids + "]>>");
  for (int page = 0; page < pages; ++page) {
    int number = 3 + page * perPage;
    writer.add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Resources<</ProcSet[/PDF/Text]>>/Contents " +
               reference(number + 1) + ">>");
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

double now() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

double peakMB() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return static_cast<double>(usage.ru_maxrss) / 1024;
}

void measure() {
  TempPathName path(BXGetDefaultFileSys());
  File file = File::Open(path, kBXFileRead | kBXFileWrite | kBXFileCreate);
  makeFile(file.Get());
  double size = static_cast<double>(BXFileGetEOF64(file.Get())) / 1e6, before = peakMB(), start = now();

  KelDocOpenParams params = {};
  params.size = sizeof params;
  params.fileSys = path.GetFileSys();
  params.path = path.Get();
  params.file = file.Get();
  KelDoc doc = KelDocOpenWithParams(&params);
  double opened = now();
  int count = 0, dictionaries = 0;
  KelDocForEachIndirect(doc, 1, [&](KelIndirectEntry* entry) {
    ++count;
    dictionaries += KelObjGetType(KelObjFromEntry(entry)) == KelTypeDict;
    return true;
  });
  double loaded = now(), seconds = loaded - opened;
  std::printf("%.0f MB, %d objects, %d of them dictionaries\n", size, count, dictionaries);
  std::printf("opened in %.2f ms\n", (opened - start) * 1e3);
  std::printf("loaded in %.3f s: %.0f objects a second, %.0f MB a second\n", seconds, count / seconds,
              size / seconds);
  std::printf("peak memory %.0f MB, %.0f MB before the file was opened\n", peakMB(), before);
  KelDocClose(doc);
}

}  // namespace

int main() {
  TOVKInitRec record = {};
  record.size = sizeof record;
  record.flags = kTOVKInitNoPlugIns;
  if (TOVKInit(&record)) return 2;
  BXErrorCode code = attempt(measure);
  if (code) std::printf("failed: %08x\n", code);
  TOVKTerm();
  return code != 0;
}
