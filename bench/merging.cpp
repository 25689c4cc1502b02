/* Merges many small files, and then all their pages at once, from opening to saving. Twice the pages should
 * take twice the time. qpdf and pdfunite do the same work where they are installed. */
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "measure.h"

namespace {

// Writes small files into a temporary folder and times merging them, first with the plain catalog
// and then with the rich one. For each number of pages, the small files go into large.pdf, and
// then 0.pdf and large.pdf go into copy.pdf. The second step reads what the first one wrote, so
// their order matters. The times of the other programs follow on the same line.
const char* const plainCatalog = "<</Type/Catalog/Pages 2 0 R>>";
/* With tags, a bookmark, and a destination whose name is the same in all files. */
const char* const richCatalog =
    "<</Type/Catalog/Pages 2 0 R/Outlines 6 0 R/StructTreeRoot 8 0 R/Names<</Dests<</Names[(top)[3 0 "
    "R/Fit]]>>>>>>";

/* One page with a font and a link. */
const char* const objectsAfterCatalog[] = {
    "<</Type/Pages/Kids[3 0 R]/Count 1>>",
    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>"
    "/StructParents 0/Annots[<</Subtype/Link/Rect[0 0 99 99]/Dest(top)>>]>>",
    "<</Length 54>>stream\n/P<</MCID 0>>BDC BT/F 12 Tf 72 720 Td(Hello)Tj ET EMC \nendstream",
    "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
    "<</First 7 0 R/Last 7 0 R/Count 1>>",
    "<</Title(Hello)/Parent 6 0 R/Dest(top)>>",
    "<</Type/StructTreeRoot/K 9 0 R/ParentTree<</Nums[0[9 0 R]]>>>>",
    "<</S/P/P 8 0 R/Pg 3 0 R/K 0>>"};

// Builds the objects and the table of offsets side by side, since an offset is the length of the
// file just before its object. The catalog becomes object 1 and the others follow in order, which
// the references in their text rely on. With the plain catalog, objects 6 to 9 are in the file
// too, but nothing leads to them.
std::string smallFile(const char* catalog) {
  std::vector<const char*> objects = {catalog};
  objects.insert(objects.end(), std::begin(objectsAfterCatalog), std::end(objectsAfterCatalog));
  // Entry 0 counts as well, so 9 objects give 10.
  const std::string size = std::to_string(objects.size() + 1);
  std::string file = "%PDF-1.4\n";
  std::string table = "xref\n0 " + size + "\n0000000000 65535 f \n";
  int number = 0;
  for (const char* object : objects) {
    char row[32];
    std::snprintf(row, sizeof row, "%010zu 00000 n \n", file.size());
    table += row;
    file += std::to_string(++number) + " 0 obj\n" + object + "\nendobj\n";
  }
  // The table follows the objects directly, so their total length is the place that startxref must
  // name.
  return file + table + "trailer<</Root 1 0 R/Size " + size + ">>\nstartxref\n" +
         std::to_string(file.size()) + "\n%%EOF\n";
}

void merge(const std::vector<std::string>& files, const std::string& output) {
  PDDoc target = PDDocCreate();
  for (const std::string& file : files) {
    BXPathName path = BXPathFromPlatformPath(file.c_str());
    PDDoc source = PDDocOpen(path, nullptr, nullptr, false);
    PDDocInsertPages(target, kPDLastPage, source, 0, kPDAllPages, kPDInsertAll, nullptr, nullptr, nullptr,
                     nullptr);
    // Closed before the next one is opened, so that thousands of sources are not open together.
    PDDocClose(source);
    BXFileSysReleasePathName(nullptr, path);
  }
  PDDocSaveParamsRec params = {};
  params.size = sizeof params;
  params.flags = kPDSaveFull;
  params.path = BXPathFromPlatformPath(output.c_str());
  PDDocSaveWithParams(target, &params);
  BXFileSysReleasePathName(nullptr, params.path);
  PDDocClose(target);
}

void printTimeOf(const char* program, const std::string& arguments) {
  // Raises the limit of open files as far as the system allows, since up to 4,800 inputs stand on
  // one command line. Error messages are thrown away.
  const std::string command = "ulimit -n $(ulimit -Hn); " + (program + arguments) + " 2>/dev/null";
  bool works = true;
  // After one failure the command is not tried again and no time is printed, so a program that is
  // not installed leaves no mark in the table.
  const double seconds = secondsFor([&] { works = works && std::system(command.c_str()) == 0; }, 3);
  if (works) std::printf("   %s %.3f s", program, seconds);
}

void measure(const char* what, int pages, const std::vector<std::string>& files, const std::string& output) {
  std::printf("%5d pages %-12s %.3f s", pages, what, secondsFor([&] { merge(files, output); }, 3));
  std::string list;
  for (const std::string& file : files) list += " " + file;
  printTimeOf("qpdf", " --empty --pages" + list + " -- other.pdf");
  printTimeOf("pdfunite", list + " other.pdf");
  std::printf("\n");
}

void measureWith(const char* catalog) {
  std::vector<std::string> files;
  for (int pages : {500, 1000, 2400, 4800}) {
    // The list grows from one size to the next, and only the new files are written: the step to
    // 1,000 adds 500.pdf to 999.pdf.
    while (std::ssize(files) < pages) {
      files.push_back(std::to_string(files.size()) + ".pdf");
      // The stream is a temporary, so the file is closed and complete at the end of this line.
      std::ofstream(files.back(), std::ios::binary) << smallFile(catalog);
    }
    measure("one by one", pages, files, "large.pdf");
    measure("at once", pages, {"0.pdf", "large.pdf"}, "copy.pdf");
  }
}

}  // namespace

int main() {
  StartedLibrary library;
  std::string folder = std::filesystem::temp_directory_path() / "merging-XXXXXX";
  // mkdtemp puts the real name into the buffer of folder, so remove_all below finds the directory.
  // Relative names such as large.pdf now land in it.
  std::filesystem::current_path(mkdtemp(folder.data()));
  std::puts("Plain pages");
  measureWith(plainCatalog);
  std::puts("With tags, bookmarks and named destinations, which only we keep");
  measureWith(richCatalog);
  std::filesystem::remove_all(folder);
}
