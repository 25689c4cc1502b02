/* Files inside a document whose encryption changes, or holds for them alone. */
#include "document/embedded_files.h"
#include "objects/error_codes.h"
#include "save_test.h"

using namespace tovk;

namespace {

// The tests look for this text in the raw bytes of saved files, so it stands in plain ASCII and
// differs from the page text. It is 34 characters long; sizeof counts the terminating null too,
// hence the "- 1" wherever a length is needed.
constexpr char secret[] = "an attachment that nobody may read";

KelObj filesOf(PDDoc doc) { return KelDictGetKeyString(KelDocGetRoot(doc->kel), "File"); }

// Reads at most 200 bytes, enough for the 34 of the attachment, and cuts the result to the number
// really read.
std::string attachmentOf(PDDoc doc) {
  BXStm stream = PDFileAttachmentOpenStm(filesOf(doc));
  std::string text(200, 0);
  int32_t size = 0;
  // An error of the read is held back until the stream is closed, then raised again, so that
  // EXPECT_RAISE sees it and no stream stays open.
  BXErrorCode code = attempt([&] { size = BXStmRead(text.data(), 1, 200, stream); });
  BXStmClose(stream);
  raiseIf(code);
  return text.substr(0, static_cast<size_t>(size));
}

PDDoc newDocWithFile() {
  PDDoc doc = newSample(1);
  BXStm source = BXMemStmRdOpen(secret, sizeof secret - 1);
  PDFileSpec spec = PDFileAttachmentNewFromStream(doc->kel, source, "file.txt", nullptr, nullptr, nullptr,
                                                  nullptr, 0, KelNewNull(), nullptr, nullptr, nullptr);
  BXStmClose(source);
  KelDictPutKeyString(KelDocGetRoot(doc->kel), "File", spec);
  return doc;
}

// Sets up the encryption that the next save applies; nothing is written here. The handler is named
// first, because the data is then requested from the document and cast to the structure of that
// handler. The password must fit userPassword together with its terminating null.
void protectFiles(PDDoc doc, const char* password, int method, bool filesOnly) {
  PDDocSetNewCryptHandler(doc, BXAtomFromString("Standard"));
  auto* data = static_cast<StdSecData*>(PDDocNewSecurityData(doc));
  data->newUserPassword = data->hasUserPassword = 1;
  strcpy(data->userPassword, password);
  data->revision = 4;
  data->cryptMethod = method;
  data->embeddedFilesOnly = filesOnly;
  PDDocSetNewSecurityData(doc, data);
}

TEST(EmbeddedFiles, MayBeEncipheredAlone) {
  for (int method : {kPDCryptRC4, kPDCryptAES}) {
    SCOPED_TRACE(method);
    Folder folder;
    std::string path = folder / "file.pdf", copy = folder / "copy.pdf";
    OpenDoc doc(newDocWithFile());
    protectFiles(doc, "key", method, true);
    save(doc, path, kPDSaveFull | kPDSaveAdopt);
    EXPECT_EQ(attachmentOf(doc), secret);
    doc.close();
    // The attachment is gone from the raw bytes while the text of page 0 can still be found, which
    // shows that nothing but the file was enciphered.
    EXPECT_EQ(bytesOf(path).find(secret), std::string::npos);
    EXPECT_NE(bytesOf(path).find("(page 0)"), std::string::npos);

    OpenDoc again(path); /* no password is needed */
    EXPECT_EQ(PDDocGetPermissions(again) & (kPDPermPrint | kPDPermEdit | kPDPermOwner),
              uint32_t{kPDPermPrint | kPDPermEdit});
    EXPECT_FALSE(PDFileAttachmentIsAccessible(filesOf(again)));
    EXPECT_RAISE(err::notAuthorized, attachmentOf(again));
    // A copy needs the contents of the attachment, so it is refused while that is locked, and must
    // not leave a partial file behind.
    EXPECT_RAISE(err::notAuthorized, save(again, copy));
    EXPECT_FALSE(std::filesystem::exists(copy));
    changeSample(again, 0, "an update leaves the file as it is");
    // Unlike the copy above, this save has to succeed before any password is given.
    save(again, "", 0);
    EXPECT_EQ(PDDocAuthorize(again, kPDPermOpen, "wrong") & 3, 0u);
    EXPECT_RAISE(err::notAuthorized, attachmentOf(again));
    EXPECT_NE(PDDocAuthorize(again, kPDPermOpen, "key") & 3, 0u);
    EXPECT_TRUE(PDFileAttachmentIsAccessible(filesOf(again)));
    EXPECT_EQ(attachmentOf(again), secret);
    // The same copy that was refused earlier passes once the key is known, and it stays
    // enciphered.
    save(again, copy);
    EXPECT_EQ(bytesOf(copy).find(secret), std::string::npos);
  }
}

TEST(EmbeddedFiles, KeepTheOwnersPasswordWhenTheUsersChanges) {
  const Folder folder;
  const std::string path = folder / "file.pdf";
  const auto setPassword = [](PDDoc doc, bool owner, const char* password) {
    // Works on a copy of the pending settings and marks exactly one of the two passwords as new,
    // so that the other has to be kept.
    StdSecData data = *static_cast<StdSecData*>(PDDocGetNewSecurityData(doc));
    data.newUserPassword = !owner;
    data.newOwnerPassword = owner;
    (owner ? data.hasOwnerPassword : data.hasUserPassword) = 1;
    strcpy(owner ? data.ownerPassword : data.userPassword, password);
    PDDocSetNewSecurityData(doc, &data);
  };
  {
    const OpenDoc doc(newDocWithFile());
    protectFiles(doc, "key", kPDCryptAES, true);
    setPassword(doc, true, "owner");
    save(doc, path);
  }
  {
    const OpenDoc doc(path);
    EXPECT_NE(PDDocAuthorize(doc, kPDPermOwner, "owner") & kPDPermOwner, 0u);
    setPassword(doc, false, "other");
    save(doc, "");
  }
  const OpenDoc doc(path);
  // The user's new password must not open the file as its owner, while the owner's password, which
  // the second save was never given as new, still must.
  EXPECT_EQ(PDDocAuthorize(doc, kPDPermOwner, "other") & kPDPermOwner, 0u);
  EXPECT_NE(PDDocAuthorize(doc, kPDPermOwner, "owner") & kPDPermOwner, 0u);
  EXPECT_EQ(attachmentOf(doc), secret);
}

/* A stream that names the file's crypt filter is readable in files that have none, or another. */
TEST(EmbeddedFiles, FollowTheEncryptionOfTheFile) {
  Folder folder;
  std::string path = folder / "file.pdf";
  OpenDoc doc(newDocWithFile());
  // The file specification leads through its EF dictionary to the stream itself, which is then
  // marked with a Crypt filter naming StdCF.
  KelObj stream = KelDictGetKeyString(KelDictGetKeyString(filesOf(doc), "EF"), "F");
  KelObj params = KelNewDict(doc.kel(), false, 1);
  KelDictPut(params, atoms::Name, KelNewName(doc.kel(), false, atoms::StdCF));
  KelDictPut(stream, atoms::Filter, KelNewName(doc.kel(), false, atoms::Crypt));
  KelDictPut(stream, atoms::DecodeParms, params);
  struct {
    int revision, method;
    bool filesOnly;
  } const steps[] = {
      {4, kPDCryptAES, true}, {4, kPDCryptRC4, false}, {3, 0, false}, {4, kPDCryptAES, false}, {0, 0, false}};
  // Each step starts from the document as the step before left it, so the steps test changes
  // between encryptions: files only, then everything, then revision 3, then everything with AES,
  // then none.
  for (auto step : steps) {
    SCOPED_TRACE(std::to_string(step.revision) + " " + std::to_string(step.method));
    // Drops the encryption of the previous step; with revision 0 nothing replaces it and the file
    // is saved in the clear.
    PDDocSetNewCryptHandler(doc, BXAtomNull);
    if (step.revision) protectFiles(doc, "key", step.method, step.filesOnly);
    // protectFiles writes revision 4 in every case, so the step for revision 3 sets it afterwards.
    if (step.revision == 3) {
      auto* data = static_cast<StdSecData*>(PDDocNewSecurityData(doc));
      data->revision = 3;
      PDDocSetNewSecurityData(doc, data);
    }
    // This save does not adopt the new file, so the open document must still read its attachment
    // by the old encryption.
    save(doc, folder / "copy.pdf");
    EXPECT_EQ(attachmentOf(doc), secret) << "after a copy";
    save(doc, path, kPDSaveFull | kPDSaveAdopt);
    EXPECT_EQ(attachmentOf(doc), secret);
    // Compares two truths: the text is missing from the bytes exactly when the step encrypts.
    EXPECT_EQ(bytesOf(path).find(secret) == std::string::npos, step.revision != 0);
    EXPECT_EQ(PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprOpen, nullptr), 0);
    OpenDoc copy(folder / "copy.pdf", "key");
    // Where only the files are enciphered, opening needs no password, so the key is presented
    // explicitly before the attachment is read.
    PDDocAuthorize(copy, kPDPermOpen, "key");
    EXPECT_EQ(attachmentOf(copy), secret);
  }
}

TEST(EmbeddedFiles, DamageIsNoticedWhenOneIsExtracted) {
  OpenDoc doc(newDocWithFile());
  const File file = File::Open(TempPathName(BXGetRamFileSys()), kBXFileRead | kBXFileWrite | kBXFileCreate);
  PDFileAttachmentSaveToFile(filesOf(doc), file.Get());
  EXPECT_EQ(BXFileGetEOF64(file.Get()), sizeof secret - 1);

  KelObj stream = KelDictGetKeyString(KelDictGetKeyString(filesOf(doc), "EF"), "F");
  KelDictPut(stream, atoms::Filter, KelNewName(doc.kel(), false, atoms::FlateDecode)); /* which it is not */
  // The stored bytes begin with "a", 0x61, whose low four bits are 1 where a zlib header has 8 for
  // deflate, so decoding fails and the error must reach the caller.
  EXPECT_RAISE(err::damaged, PDFileAttachmentSaveToFile(filesOf(doc), file.Get()));
}

}  // namespace
