/* Appends pages one by one and deletes them one by one. Twice the pages should take twice the time. */
#include <cstdio>
#include <ctime>

#include "measure.h"
#include "tovk/pd/documents.h"
#include "tovk/pd/pages.h"

int main() {
  StartedLibrary library;
  const auto seconds = [] { return static_cast<double>(clock()) / CLOCKS_PER_SEC; };
  for (int32_t pages : {5000, 10000, 20000, 40000}) {
    PDDoc doc = PDDocCreate();
    const double start = seconds();
    for (int32_t i = 0; i < pages; ++i)
      PDPageRelease(PDDocCreatePage(doc, kPDLastPage, {0, 792 << 16, 612 << 16, 0}));
    const double appended = seconds();
    for (int32_t left = pages; left > 0; --left) PDDocDeletePages(doc, left / 2, left / 2, nullptr, nullptr);
    std::printf("%6d pages: appended in %.3f s, deleted in %.3f s\n", pages, appended - start,
                seconds() - appended);
    PDDocClose(doc);
  }
}
