/*
 * Starts the library on a thread of its own to see which resource folders it keeps and in what
 * order, and checks that settings can be read and replaced by name.
 */
#include <stdlib.h>

#include <filesystem>
#include <thread>

#include "frame/configuration.h"
#include "frame/start_record.h"
#include "raises.h"
#include "support/atoms.h"
#include "tovk/tovk.h"

using namespace tovk;

namespace {

/* What a thread keeps of the folders that it was started with. */
std::vector<std::string> foldersOf(uint32_t flags, std::vector<const char16_t*> given) {
  std::vector<std::string> kept;
  // The thread is joined before the return, as it uses given and kept by reference. If the start
  // fails, ASSERT leaves only the lambda and kept stays empty.
  std::thread([&] {
    TOVKInitRec record = {};
    record.size = sizeof record;
    record.flags = flags | kTOVKInitNoPlugIns;
    record.folders = given.data();
    record.folderCount = static_cast<int32_t>(given.size());
    ASSERT_EQ(TOVKInit(&record), 0u);
    for (const ResourceFolder& folder : startRecord().folders) kept.emplace_back(folder.path);
    TOVKTerm();
  }).join();
  return kept;
}

TEST(StartRecord, HasTheClientsFoldersBeforeTheMachines) {
  const std::filesystem::path data = std::filesystem::temp_directory_path() / "tovk-start-record";
  std::filesystem::create_directories(data / "fonts");
  setenv("TOVK_DATA_DIR", data.c_str(), 1);
  using Paths = std::vector<std::string>;
  // Null and empty entries are dropped, the rest become UTF-8 in their order, and the machine's
  // folder comes last.
  EXPECT_EQ(foldersOf(0, {u"/a", nullptr, u"", u"/\u00FC"}),
            (Paths{"/a", "/\xC3\xBC", (data / "fonts").string()}));
  EXPECT_EQ(foldersOf(kTOVKInitNoSystemFonts, {u"/a"}), Paths{"/a"});
  unsetenv("TOVK_DATA_DIR");
  std::filesystem::remove_all(data);
}

TEST(Configuration, AnswersByName) {
  EXPECT_EQ(BXGetConfiguration(atoms::CanEdit), 1u);
  EXPECT_STREQ(reinterpret_cast<const char*>(BXGetConfiguration(atoms::Product)), "Zemra Tovk Library");
  const BXAtom own = BXAtomFromString("Own setting");
  // A name without a value gives the largest number, so 0 remains usable as a setting.
  EXPECT_EQ(BXGetConfiguration(own), UINTPTR_MAX);
  BXSetConfiguration(own, 7);
  BXSetConfiguration(own, 8);
  EXPECT_EQ(BXGetConfiguration(own), 8u);
}

}  // namespace
