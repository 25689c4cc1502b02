/* The hint tables of linearized files. The first bytes say what the head of the file would. */
#include <cstring>

#include "decode.h"
#include "save/linearized/hints.h"

using namespace tovk;

// Takes a fixed head off the input, makes a hint dictionary and linearization parameters from it,
// and parses the rest as hint tables. The result must hold together: page lookups stay below the
// page count and group references inside the group list, or the run aborts.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  struct Head {
    uint32_t length, pageCount, objectCount;
    uint16_t tables;
  } head;
  if (size < sizeof head) return 0;
  startLibrary();
  memcpy(&head, data, sizeof head);
  static const KelDoc doc = KelDocCreate(0);
  KelObj dict = KelNewDict(doc, false, 0);
  // Bit i of tables chooses key i, but S is put in regardless. With tables 6, binary 110, the
  // dictionary has S, T and O.
  const char* keys[] = {"S", "T", "O", "A", "V", "E", "L", "C", "R", "B", "I"};
  for (size_t i = 0; i < std::size(keys); ++i)
    if (i == 0 || head.tables >> i & 1) KelDictPutKeyString(dict, keys[i], KelNewInteger(doc, false, 1));
  LinearizationParams params;
  params.length = head.length % 0x1000000;
  params.pageCount = head.pageCount;
  params.firstPageObj = 50;
  ignoreErrors([&] {
    const Hints hints = ParseHintStream(dict, *BXMemReadStmNew(data + sizeof head, size - sizeof head),
                                        params, head.objectCount % 0x800000);
    for (uint32_t obj : {0u, 1u, 49u, 50u, UINT32_MAX}) {
      if (hints.PageOfObject(obj) >= static_cast<int32_t>(hints.pages.size())) std::abort();
    }
    for (const HintedPage& page : hints.pages) {
      for (uint32_t i = page.firstReference; i < page.firstReference + page.references; ++i)
        if (hints.usedGroups[i] >= hints.groups.size()) std::abort();
    }
  });
  // The static document outlives the run, so the dictionary is destroyed here rather than left to
  // pile up in it.
  KelObjDestroy(dict);
  return 0;
}
