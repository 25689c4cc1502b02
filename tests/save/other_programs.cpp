/* Another program writes to a document's file while the document is open. */
#include "save_test.h"
#include "support/files/error_codes.h"

using namespace tovk;

namespace {

std::string newFile(const Folder& folder, const char* name, int pages) {
  save(OpenDoc(newSample(pages)), folder / name);
  return folder / name;
}

/* With repair, an object that cannot be read becomes null. A save must not write that. */
TEST(OtherPrograms, AFileThatTheyCutOffIsNotSaved) {
  const Folder folder;
  const std::string path = newFile(folder, "file.pdf", 40), other = newFile(folder, "other.pdf", 50),
                    target = newFile(folder, "target.pdf", 1);
  const std::string bytes = bytesOf(path), targetBytes = bytesOf(target);
  // The file is found empty, cut to its first half, or holding the bytes of another complete
  // document.
  for (const std::string& found : {std::string(), bytes.substr(0, bytes.size() / 2), bytesOf(other)}) {
    SCOPED_TRACE(found.size());
    writeBytes(path, bytes);
    const OpenDoc doc(PDDocOpen(Path(path), nullptr, nullptr, true));
    writeBytes(path, found);
    // An empty name makes save() pass no path, which means the document's own file. Saving to
    // another file must fail as well, since objects not yet read would come from the changed file.
    for (const std::string& to : {target, std::string()}) {
      EXPECT_RAISE(err::fileChanged, save(doc, to));
      EXPECT_RAISE(err::fileChanged, save(doc, to, kPDSaveLinearized));
    }
    EXPECT_RAISE(err::fileChanged, save(doc, "", 0));
    EXPECT_EQ(bytesOf(target), targetBytes);
    EXPECT_EQ(bytesOf(path), found);
  }
}

TEST(OtherPrograms, WhatTheySavedMeanwhileIsKept) {
  const Folder folder;
  const std::string path = newFile(folder, "file.pdf", 2);
  const OpenDoc doc(path);
  // The rename puts another file under this name and leaves the old one as it was, so the document
  // can still read its two pages while the path now leads to three.
  std::filesystem::rename(newFile(folder, "other.pdf", 3), path);
  for (const uint32_t flags : {0u, uint32_t{kPDSaveFull}})
    EXPECT_RAISE(err::fileChanged, save(doc, "", flags));
  EXPECT_EQ(PDDocGetNumPages(OpenDoc(path)), 3);
  // Naming the path, rather than leaving it empty, permits replacing the file: the page count goes
  // from 3 back to 2.
  save(doc, path, kPDSaveFull | kPDSaveAdopt); /* the client insists */
  EXPECT_EQ(PDDocGetNumPages(OpenDoc(path)), 2);

  // The addition follows the old bytes and is a PDF comment, so the offsets in the file stay
  // valid. It still counts as a change.
  writeBytes(path, bytesOf(path) + "\n% an update\n");
  for (const uint32_t flags : {0u, uint32_t{kPDSaveFull}})
    EXPECT_RAISE(err::fileChanged, save(doc, "", flags));
  save(doc, folder / "copy.pdf"); /* it still has all that the document needs */
  EXPECT_EQ(PDDocGetNumPages(OpenDoc(folder / "copy.pdf")), 2);

  std::filesystem::remove(path);
  writeBytes(folder / "copy.pdf", "");
  save(doc, path, kPDSaveFull | kPDSaveAdopt);
  std::filesystem::remove(path);
  save(doc, "", kPDSaveFull); /* nothing is there to be lost */
  EXPECT_EQ(PDDocGetNumPages(OpenDoc(path)), 2);
}

TEST(OtherPrograms, WhatTheySaveDuringASaveIsKept) {
  for (const uint32_t flags : {uint32_t{kPDSaveFull}, uint32_t{kPDSaveLinearized}}) {
    const Folder folder;
    // Static, because a lambda without captures can use them and still become a plain function
    // pointer.
    static std::string path, other;
    path = newFile(folder, "file.pdf", 2);
    other = newFile(folder, "other.pdf", 3);
    const OpenDoc doc(path);
    PDDocSaveParamsRec params = {};
    params.size = sizeof params;
    params.flags = flags;
    params.cancel = [](void*) -> BXBool {
      // The first call replaces the file in the middle of the save; later calls find nothing to
      // move.
      if (std::filesystem::exists(other)) std::filesystem::rename(other, path);
      return false;
    };
    EXPECT_RAISE(err::fileChanged, PDDocSaveWithParams(doc, &params));
    EXPECT_EQ(PDDocGetNumPages(OpenDoc(path)), 3);
    // other.pdf has moved to path, so a count of one means that the failed save left no temporary
    // file behind.
    EXPECT_EQ(folder.files(), 1u);
    save(doc, folder / "copy.pdf");
    EXPECT_EQ(PDDocGetNumPages(OpenDoc(folder / "copy.pdf")), 2);
  }
}

/* They have the same document open, and save their changes to it first. */
TEST(OtherPrograms, TheirUpdateOfADocumentIsKept) {
  const Folder folder;
  const std::string path = newFile(folder, "file.pdf", 2), update = folder / "update";
  const OpenDoc doc(openWithUpdate(path, update));
  PDDocSetInfo(doc, "Title", "mine", 4);

  const std::string bytes = bytesOf(path);
  writeBytes(folder / "copy.pdf", bytes);
  {
    const OpenDoc theirs(openWithUpdate(folder / "copy.pdf", update));
    PDDocSetInfo(theirs, "Title", "theirs", 6);
    // This writes the update file after doc was opened. The copy has the same bytes as file.pdf,
    // so the update fits both.
    save(theirs, "", kPDSaveUpdateFile);
  }
  const std::string updateBytes = bytesOf(update);
  for (const uint32_t flags : {uint32_t{kPDSaveUpdateFile}, 0u, uint32_t{kPDSaveFull}})
    EXPECT_RAISE(err::fileChanged, save(doc, "", flags));
  EXPECT_RAISE(err::fileChanged, save(doc, update, kPDSaveUpdateFile));
  EXPECT_EQ(bytesOf(path), bytes);
  EXPECT_EQ(bytesOf(update), updateBytes);

  /* As the header says: keep what is there. */
  PDDocClearFlags(doc, kPDDocModified);
  PDDocSync(doc);
  EXPECT_EQ(infoOf(doc, "Title"), "theirs");
  // The update file is untouched this time, but the file it builds on is now another one, so
  // saving the update must fail too.
  std::filesystem::rename(newFile(folder, "other.pdf", 3), path);
  EXPECT_RAISE(err::fileChanged, save(doc, "", kPDSaveUpdateFile));
  EXPECT_EQ(bytesOf(update), updateBytes);
}

}  // namespace
