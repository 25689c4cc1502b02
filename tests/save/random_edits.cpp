/* Random edits of a document's objects, with all kinds of saves in between. Neither a save nor opening its
 * file may change what the document says, whatever came before. */
#include <random>

#include "save_test.h"
#include "support/files/file_classes.h"

using namespace tovk;

namespace {

class Editor {
 public:
  explicit Editor(uint32_t seed) : random_(seed), doc_(KelDocCreate(0)), group_(KelNewObjCollection(doc_)) {}
  // Runs before the members are destroyed, so the document is closed while its files still exist.
  ~Editor() { KelDocClose(doc_); }

  void edit() {
    const KelObj place = anyContainer();
    if (KelObjGetType(place) == KelTypeArray) {
      KelArrayPut(place, static_cast<int32_t>(below(4)), newValue());
    } else {
      const std::string key = "Key" + std::to_string(below(6));
      // One time in four the key gets null. With just six keys, later edits often replace earlier
      // values.
      KelDictPutKeyString(place, key.c_str(), below(4) ? newValue() : kelNullObj);
    }
  }

  void saveAndCompare() {
    constexpr uint32_t flags[] = {KelSaveFlagCollectGarbage, KelSaveFlagHybrid, KelSaveFlagCompressStreams};
    const std::string expected = describe(doc_);
    KelObjAddToCollection(group_, KelDocGetRoot(doc_));
    // The first save needs a new file. After that, about half of the saves go to the document's
    // own file with no flags. Either way files_.back() holds the newest state, which the reopening
    // below relies on.
    if (files_.empty() || below(2)) {
      uint32_t chosen = KelSaveFlagFull | KelSaveFlagAdopt;
      for (uint32_t flag : flags) chosen |= below(2) ? flag : 0;
      files_.push_back(File::Open(TempPathName(BXGetRamFileSys()),
                                  kBXFileRead | kBXFileWrite | kBXFileCreate | kBXFileTemporary));
      KelDocSaveWithParams(doc_, files_.back().Get(), chosen, nullptr);
    } else {
      KelDocSaveWithParams(doc_, nullptr, 0, nullptr);
    }
    EXPECT_TRUE(describe(doc_) == expected) << "after the save";
    if (below(3)) return;

    // doc_ is null until the file is open again, so if opening raises, the destructor does not get
    // the closed document.
    KelDocClose(std::exchange(doc_, nullptr));
    KelDocOpenParams params = {};
    params.size = sizeof params;
    params.file = files_.back().Get();
    doc_ = KelDocOpenWithParams(&params);
    group_ = KelNewObjCollection(doc_);
    EXPECT_TRUE(describe(doc_) == expected) << "in the file";
  }

 private:
  uint32_t below(uint32_t count) { return static_cast<uint32_t>(random_() % count); }

  /* A dictionary, array or stream that the catalog leads to. */
  KelObj anyContainer() {
    KelObj found = KelDocGetRoot(doc_);
    for (uint32_t steps = below(8); steps > 0; --steps) {
      std::vector<KelObj> inside;
      if (KelObjGetType(found) == KelTypeArray) {
        for (int32_t n = 0; n < KelArrayLength(found); ++n) inside.push_back(KelArrayGet(found, n));
      } else {
        for (const KelDictItem& item : KelDictItems(found)) inside.push_back(item.value);
      }
      // Relies on the order of the type constants: what sorts below KelTypeDict is not a
      // container.
      std::erase_if(inside, [](KelObj obj) { return KelObjGetType(obj) < KelTypeDict; });
      if (inside.empty()) break;
      found = inside[below(static_cast<uint32_t>(inside.size()))];
    }
    return found;
  }

  KelObj newValue() {
    const std::string bytes(below(200), static_cast<char>(random_()));
    const bool indirect = below(2) != 0;
    // 5 and 6 make dictionaries, and so does 4 when the container found is direct. An indirect one
    // is used again, which can give shared objects and cycles.
    switch (below(7)) {
      // 32 random bits shifted by up to 19 stay below 2 to the 51st, so the integers are often too
      // wide for 32 bits but never overflow 64.
      case 0: return KelNewInteger64(doc_, indirect, static_cast<int64_t>(random_()) << below(20));
      case 1: return KelNewString(doc_, indirect, bytes.data(), static_cast<int32_t>(bytes.size()));
      case 2: return KelNewArray(doc_, indirect, 0);
      case 3: {
        const IOStm data = BXMemReadStmNew(bytes.data(), bytes.size());
        return KelNewStream(doc_, true, data.get(), 0, true, kelNullObj, kelNullObj, -1);
      }
      case 4: {
        const KelObj known = anyContainer();
        if (known.indirect) return known;
        [[fallthrough]];
      }
      default: {
        const KelObj dict = KelNewDict(doc_, indirect, 0);
        if (indirect && below(2)) KelObjAddToCollection(group_, dict);
        return dict;
      }
    }
  }

  std::mt19937 random_;
  std::vector<File> files_; /* the document reads the last one; the others stay open until it is closed */
  // Declared before group_, since the constructor makes the group from it.
  KelDoc doc_;
  KelObjCollection group_;
};

TEST(Save, NoOrderOfSavesLosesAChange) {
  // Each seed makes 12 saves with 8 edits before each, 96 edits in all. The loop ends after the
  // first seed that fails, and the trace names it.
  for (uint32_t seed = 0; seed < 100 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Editor editor(seed);
    for (int save = 0; save < 12; ++save) {
      for (int n = 0; n < 8; ++n) editor.edit();
      editor.saveAndCompare();
    }
  }
}

}  // namespace
