/* Merges many small documents, and then all their pages at once. Twice the pages should take twice the time.
 */
#include <cstdio>

#include "measure.h"

static void appendAll(PDDoc target, PDDoc source) {
  PDDocInsertPages(target, kPDLastPage, source, 0, kPDAllPages, kPDInsertAll, nullptr, nullptr, nullptr,
                   nullptr);
}

int main() {
  StartedLibrary library;
  PDDoc small = PDDocCreate();
  PDPageRelease(PDDocCreatePage(small, kPDBeforeFirstPage, {0, 792 << 16, 612 << 16, 0}));
  for (int pages : {1200, 2400, 4800, 9600}) {
    PDDoc large = PDDocCreate();
    PDDoc copy = PDDocCreate();
    const double singly = secondsFor(
        [&] {
          for (int i = 0; i < pages; ++i) appendAll(large, small);
        },
        1);
    const double atOnce = secondsFor([&] { appendAll(copy, large); }, 1);
    std::printf("%5d pages: one by one in %.3f s, at once in %.3f s\n", pages, singly, atOnce);
    PDDocClose(copy);
    PDDocClose(large);
  }
  PDDocClose(small);
}
