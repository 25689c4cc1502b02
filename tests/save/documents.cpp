/* Documents are saved, opened again and compared, through every kind of save and several in a row. */
#include <ctime>

#include "document/error_codes.h"
#include "document/pdf.h"
#include "filters/crypto/rc4.h"
#include "objects/collection.h"
#include "objects/test_file.h"
#include "objects/xref/file_places.h"
#include "save/error_codes.h"
#include "save_test.h"
#include "support/md5.h"
#include "tovk/notifications.h"

using namespace tovk;

namespace {

// One way of writing a file: the flags that a test passes to save, and whether the result must
// contain object streams. The name appears in the messages of a failed check.
struct Form {
  const char* name;
  uint32_t compression;
  uint32_t optimizations;
  bool keepsStreams; /* with object streams */
};

// The last form compresses the data of streams but makes no object streams, so its keepsStreams is
// false like that of the plain form.
constexpr Form forms[] = {
    {"plain", 0, 0, false},
    {"compressed", kPDSaveCompressAll, 0, true},
    {"hybrid", kPDSaveCompressAll, kPDSaveHybrid, true},
    {"streams", 0, kPDSaveCompressStreams | kPDSaveDecodeASCII85 | kPDSaveReencodeLZW, false},
};

/* What a reader of the file sees. A copy is opened: the file itself may be open, and would give that document
 * again. */
std::string contentsOf(const std::string& path, const char* password = nullptr) {
  Folder folder;
  std::string copy = folder / "copy.pdf";
  writeBytes(copy, bytesOf(path));
  return describe(OpenDoc(copy, password).kel());
}

// Compares with EXPECT_TRUE, so a failure names the path and does not print two long descriptions.
void expectSame(const std::string& path, const std::string& expected, const char* password = nullptr) {
  EXPECT_TRUE(contentsOf(path, password) == expected) << path;
}

/* The document goes on with a file of each form, and changes: its updates are appended, and hold everything.
 */
TEST(Save, EveryFormCanBeSavedAgain) {
  for (const Form& form : forms) {
    SCOPED_TRACE(form.name);
    Folder folder;
    std::string path = folder / "saved.pdf", copy = folder / "copy.pdf";
    OpenDoc doc(newSample());
    std::string before = describe(doc.kel()), whenCopied;
    // With kPDSaveAdopt the document goes on with the new file. The later saves with an empty path
    // depend on this: they write to the file that the document has at that time.
    save(doc, path, kPDSaveFull | kPDSaveAdopt, form.compression, form.optimizations);
    const std::string first = bytesOf(path);
    for (size_t at = first.find("trailer"); at != first.npos; at = first.find("trailer", at + 1))
      EXPECT_EQ(first.compare(first.find(">>\r\n", at) + 4, 9, "startxref"), 0); /* some readers insist */
    EXPECT_EQ(describe(doc.kel()), before) << "the open document";
    EXPECT_EQ(bytesOf(path).find("nobody wants me"), std::string::npos);
    EXPECT_EQ(bytesOf(path).find("/ObjStm") != std::string::npos, form.keepsStreams);
    // An object that nothing refers to must be gone from memory too, not just from the file. Free
    // entries are skipped before their type is asked for; returning true goes on to the next
    // entry.
    KelDocForEachIndirect(doc.kel(), 1, [&](KelIndirectEntry* entry) {
      bool isString = entry->state != kelFree && KelObjGetType(KelObjFromEntry(entry)) == KelTypeString;
      EXPECT_FALSE(isString) << "nobody wants it";
      return true;
    });
    expectSame(path, before);
    EXPECT_FALSE(PDDocGetFlags(doc) & kPDDocModified);

    // The rounds change pages 0, 1 and 2, one update each. The second round also writes a copy
    // between the change and the update.
    for (int round = 0; round < 3; ++round) {
      std::string old = bytesOf(path);
      changeSample(doc, round % 3, round == 1 ? "changed once more" : "changed");
      if (round == 1) { /* a copy between two updates takes nothing away */
        // A save to another path must not mark the change as written. If it did, the update below
        // would leave it out, and the comparison with the open document would fail.
        save(doc, copy);
        whenCopied = describe(doc.kel());
      }
      save(doc, "", 0);
      std::string now = bytesOf(path);
      EXPECT_EQ(now.compare(0, old.size(), old), 0) << "an update keeps the old bytes";
      // A loose upper limit, which shows that an update holds the changed objects and what they
      // need rather than the whole document again.
      EXPECT_LT(now.size() - old.size(), 8000u);
      expectSame(path, describe(doc.kel()));
    }
    EXPECT_NE(describe(doc.kel()), before);
    expectSame(copy, whenCopied);
    // A full save without a new path replaces the document's own file, after which the document
    // must still find all its objects.
    save(doc, "", kPDSaveFull);
    expectSame(path, describe(doc.kel()));
    EXPECT_EQ(folder.files(), 2u) << "no temporary file stays";
  }
}

/* The same with a document that was opened, so that most objects are not in memory. */
TEST(Save, WhatWasNeverLookedAtStays) {
  Folder folder;
  std::string path = folder / "file.pdf", copy = folder / "copy.pdf";
  for (const Form& form : forms) {
    SCOPED_TRACE(form.name);
    {
      OpenDoc doc(newSample(250));
      save(doc, path, kPDSaveFull, form.compression, form.optimizations);
    }
    std::string before = describe(OpenDoc(path).kel()), changed;
    {
      OpenDoc doc(path);
      changeSample(doc, 1, "changed");
      // Most of the 250 pages have not been loaded, so the copy has to fetch them from the old
      // file. It also uses object streams whatever the form of that file, and must not disturb the
      // update that follows it.
      save(doc, copy, kPDSaveFull, kPDSaveCompressAll);
      save(doc, "", 0);
      changeSample(doc, 2, "changed");
      save(doc, "", 0);
      changed = describe(doc.kel());
    }
    EXPECT_NE(before, changed);
    expectSame(path, changed);
    {
      OpenDoc doc(path);
      // Replaces the file from which the unloaded objects would still have to be read. The
      // comparison afterwards reads them all, and so fails if the document keeps looking for them
      // at their old places.
      save(doc, "", kPDSaveFull);
      EXPECT_EQ(describe(doc.kel()), changed);
      changeSample(doc, 200, "changed");
      save(doc, "", 0);
      changed = describe(doc.kel());
    }
    expectSame(path, changed);
  }
}

/* Objects that a client puts together stay so, in updates too; a file without object streams gets none for
 * them. */
TEST(Save, CollectionsOfClients) {
  Folder folder;
  std::string path = folder / "file.pdf";
  KelDoc doc = KelDocCreate(0);
  KelObjCollection collection = KelNewObjCollection(doc);
  KelObj list = KelNewArray(doc, true, 0);
  KelDictPutKeyString(KelDocGetRoot(doc), "List", list);
  for (int32_t n = 0; n < 450; ++n) {
    KelObj item = KelNewInteger(doc, true, n);
    KelArrayPut(list, n, item);
    EXPECT_TRUE(KelObjAddToCollection(collection, item));
  }
  File file = File::Open(PathName(Path(path), nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate);
  KelDocSaveWithParams(doc, file.Get(), KelSaveFlagFull | KelSaveFlagAdopt, nullptr);
  std::string text = bytesOf(path);
  auto count = [&](std::string_view part) {
    int found = 0;
    for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1)) ++found;
    return found;
  };
  // The 450 members are split into streams of 200, 200 and 50. Two of the three point to another
  // one with Extends, which keeps the collection recognisable as one.
  EXPECT_EQ(count("/N 200"), 2);
  EXPECT_EQ(count("/N 50"), 1);
  EXPECT_EQ(count("/Extends"), 2);

  // Three things must survive the update: the new value at index 5, its membership in the old
  // collection, and item 6, which leaves the collection but not the list.
  KelArrayPut(list, 5, KelNewInteger(doc, true, 77));
  EXPECT_TRUE(KelObjAddToCollection(collection, KelArrayGet(list, 5)));
  KelObjRemoveFromCollection(KelArrayGet(list, 6));
  // Without a file and without flags the changes go to the file that the full save adopted.
  KelDocSaveWithParams(doc, nullptr, 0, nullptr);
  std::string expected = describe(doc);
  KelDocClose(doc);

  KelDocOpenParams params = {};
  params.size = sizeof params;
  Path name(path);
  params.path = name;
  doc = KelDocOpenWithParams(&params);
  EXPECT_EQ(describe(doc), expected);
  EXPECT_EQ(KelIntegerValue(KelArrayGet(KelDictGetKeyString(KelDocGetRoot(doc), "List"), 5)), 77);
  KelDocClose(doc);
}

// The handles are taken before the first save and used again after it. The item of the first round
// is referred to by nothing, so that save may drop it and leave the second collection empty. The
// handles must still mean the same two collections in the next round, and the first must stay
// empty.
TEST(Save, CollectionsLastAsLongAsTheDocument) {
  for (const Form& form : forms) {
    SCOPED_TRACE(form.name);
    Folder folder;
    OpenDoc doc(newSample());
    const KelObjCollection first = KelNewObjCollection(doc.kel()), second = KelNewObjCollection(doc.kel());
    for (int round = 0; round < 2; ++round) {
      const KelObj item = KelNewDict(doc.kel(), true, 0);
      EXPECT_TRUE(KelObjAddToCollection(second, item));
      EXPECT_TRUE(KelObjCollectionEqual(KelObjGetCollection(item), second));
      EXPECT_EQ(KelObjCollectionSize(first), 0);
      save(doc, folder / "file.pdf", kPDSaveFull | kPDSaveAdopt, form.compression, form.optimizations);
    }
  }
}

/* A file of a few bytes may name a very high number. */
TEST(Save, NumbersThatWereNeverUsedTakeNoRoom) {
  for (const Form& form : forms) {
    for (uint32_t unused : {2'000u, 200'000u}) {
      SCOPED_TRACE(form.name);
      Folder folder;
      OpenDoc doc(newSample());
      KelDocEnsureIndirectBlocks(doc.kel(), unused);
      KelDictPutKeyString(KelDocGetRoot(doc.kel()), "Far", KelNewString(doc.kel(), true, "away", 4));
      save(doc, folder / "file.pdf", kPDSaveFull | kPDSaveAdopt, form.compression, form.optimizations);
      // A row of a classic table takes 20 bytes. Listing 2,000 unused numbers would take 40,000
      // bytes and 200,000 would take four million, so either case breaks this limit if the gap is
      // written out.
      EXPECT_LT(bytesOf(folder / "file.pdf").size(), 20'000u);
      changeSample(doc, 0, "changed");
      save(doc, "", 0);
      expectSame(folder / "file.pdf", describe(doc.kel()));
    }
  }
}

/* Readers expect the cross-reference data to end at Size, and may need a repair otherwise. */
TEST(Save, TheLastNumberIsListedEvenIfItIsFree) {
  // Remembers where the subsection reported last ends: first 10 and count 5 give 15, one more than
  // the last number. Size in a trailer counts in the same way, so the two can be compared
  // directly.
  struct Last final : KelXRefSink {
    bool Subsection(uint32_t first, uint32_t count) override {
      end = first + count;
      return true;
    }
    uint32_t end = 0;
  };
  for (const uint32_t compression : {0u, uint32_t{kPDSaveCompressAll}}) {
    SCOPED_TRACE(compression);
    Folder folder;
    const std::string path = folder / "file.pdf";
    const OpenDoc doc(newSample());
    save(doc, folder / "old.pdf", kPDSaveFull | kPDSaveAdopt, compression);
    for (int n = 0; n < 2000; ++n) KelNewInteger(doc.kel(), true, n); /* which nothing refers to */
    {
      const File file = File::Open(PathName(Path(path), nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate);
      // Collecting garbage leaves out the 2,000 integers, so the numbers end in a long free run.
      // The file must stay small, yet its cross-reference data must reach the size that the
      // trailer states.
      KelDocSaveWithParams(doc.kel(), file.Get(), KelSaveFlagFull | KelSaveFlagCollectGarbage, nullptr);
    }
    EXPECT_LT(bytesOf(path).size(), 20'000u);
    const OpenDoc saved(path);
    Last last;
    saved.kel()->newestSection->Enumerate(last);
    EXPECT_EQ(last.end, saved.kel()->trailerSize);
  }
}

// Two rules are checked in turn. A copy is written with the header 1.6 and without the catalog's
// Version, while the open document keeps that entry. And a copy leaves the document's identifier
// alone, whereas a save into its own file changes the changing string and keeps the permanent one.
TEST(Save, VersionsAndIdentifiers) {
  Folder folder;
  std::string path = folder / "file.pdf",
              text =
                  "%PDF-1.7\n1 0 obj<</Type/Catalog/Pages 2 0 R/Version/1.7>>endobj\n"
                  "2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n3 0 obj<</Type/Page/Parent 2 0 "
                  "R/MediaBox[0 0 9 9]>>endobj\n";
  std::string xref = "xref\n0 4\n0000000000 65535 f \n";
  for (int number = 1; number < 4; ++number) {
    char row[24];
    // Finds the label and not a reference, since references read "2 0 R" and not "2 0 obj".
    snprintf(row, sizeof row, "%010zu 00000 n \n", text.find(std::to_string(number) + " 0 obj"));
    xref += row;
  }
  writeBytes(path, text + xref + "trailer<</Size 4/Root 1 0 R>>\nstartxref\n" + std::to_string(text.size()) +
                       "\n%%EOF\n");
  OpenDoc doc(path);
  // The file has no identifier yet. This update gives it one, which the assertion below needs.
  save(doc, "", 0);
  String changing, permanent, newChanging, newPermanent;
  ASSERT_TRUE(KelDocCopyIDStrings(doc.kel(), &changing, &permanent));
  save(doc, folder / "copy.pdf");
  EXPECT_EQ(bytesOf(folder / "copy.pdf").substr(0, 8), "%PDF-1.6");
  EXPECT_EQ(bytesOf(folder / "copy.pdf").find("/Version"), std::string::npos);
  EXPECT_TRUE(KelDictKnown(KelDocGetRoot(doc.kel()), atoms::Version)) << "only the copy does without";
  ASSERT_TRUE(KelDocCopyIDStrings(doc.kel(), &newChanging, &newPermanent));
  EXPECT_EQ(newChanging, changing) << "the identifier of the copy is not the document's";
  save(doc, "", 0);
  ASSERT_TRUE(KelDocCopyIDStrings(doc.kel(), &newChanging, &newPermanent));
  EXPECT_EQ(newPermanent, permanent);
  EXPECT_NE(newChanging, changing);
}

/* ---- Encryption ---- */

void protect(PDDoc doc, const char* user, const char* owner, int revision, int keyLength) {
  // Asks for both passwords at once, to be used by the next save. The key length is in bytes and
  // has to suit the revision: the tests pair revision 2 with 5, and revisions 3 and 4 with 16.
  PDDocSetNewCryptHandler(doc, BXAtomFromString("Standard"));
  auto* data = static_cast<StdSecData*>(PDDocNewSecurityData(doc));
  data->newUserPassword = data->hasUserPassword = data->newOwnerPassword = data->hasOwnerPassword = 1;
  strcpy(data->userPassword, user);
  strcpy(data->ownerPassword, owner);
  data->revision = revision;
  data->keyLength = keyLength;
  PDDocSetNewSecurityData(doc, data);
}

TEST(Save, EncryptedFilesOpenAfterEveryKindOfSave) {
  struct {
    int revision, keyLength;
  } const kinds[] = {{2, 5}, {3, 16}, {4, 16}};
  for (auto kind : kinds) {
    for (const Form& form : forms) {
      SCOPED_TRACE(std::string(form.name) + " " + std::to_string(kind.revision));
      Folder folder;
      std::string path = folder / "file.pdf", plain = folder / "plain.pdf";
      OpenDoc doc(newSample());
      // The unencrypted file is written first and then left behind, as the encrypted save adopts
      // another path. That it still opens without a password is checked below.
      save(doc, plain, kPDSaveFull | kPDSaveAdopt);
      protect(doc, "user", "owner", kind.revision, kind.keyLength);
      std::string before = describe(doc.kel());
      save(doc, path, kPDSaveFull | kPDSaveAdopt, form.compression, form.optimizations);
      EXPECT_EQ(bytesOf(path).find("a \\(note"), std::string::npos);
      EXPECT_EQ(describe(doc.kel()), before);
      expectSame(plain, before);
      EXPECT_RAISE(err::passwordNeeded, contentsOf(path, "wrong"));
      expectSame(path, before, "user");

      std::string old = bytesOf(path);
      changeSample(doc, 0, "a secret");
      save(doc, "", 0);
      EXPECT_EQ(bytesOf(path).compare(0, old.size(), old), 0);
      EXPECT_EQ(bytesOf(path).find("a secret"), std::string::npos);
      std::string changed = describe(doc.kel());
      expectSame(path, changed, "owner");
      // Closed before its path is opened again, because a file that is still open would give the
      // same document, and the password would not be put to the test.
      doc.close();

      OpenDoc again(path, "owner");
      EXPECT_EQ(PDDocAuthorize(again, kPDPermOpen | kPDPermOwner, "mistyped"), 0u); /* and no save uses it */
      // An update and then a full save, both after the failed attempt above. If the mistyped
      // password had replaced the key, the text written here could not be read with "user"
      // afterwards.
      save(again, "", 0);
      save(again, "", kPDSaveFull);
      EXPECT_EQ(describe(again.kel()), changed);
      expectSame(path, changed, "user");
      // New passwords need a full save, since everything in the file has to be encrypted with a
      // new key. The old user's password must then be refused.
      protect(again, "other", "others", kind.revision, kind.keyLength);
      save(again, "", kPDSaveFull, kPDSaveCompressAll);
      EXPECT_RAISE(err::passwordNeeded, contentsOf(path, "user"));
      expectSame(path, changed, "other");
      // A null handler asks for no encryption. The document was opened with what is now an old
      // password, so the save is refused until the new owner's password has been given.
      PDDocSetNewCryptHandler(again, BXAtomNull);
      EXPECT_RAISE(err::notPermitted, save(again, folder / "copy.pdf"));
      PDDocAuthorize(again, kPDPermOwner, "others");
      // The copy is written in clear, but the document keeps its encrypted file. The request for
      // no encryption stays pending until a save into that file.
      save(again, folder / "copy.pdf");
      expectSame(folder / "copy.pdf", changed);
      EXPECT_EQ(describe(again.kel()), changed) << "the document is still the encrypted one";
      // Although the save below has no flags, nothing can be appended: the file would be half
      // encrypted and half clear. It has to be written as a whole, and then opens without a
      // password.
      changeSample(again, 1, "an update is not possible now");
      save(again, "", 0);
      expectSame(path, describe(again.kel()));
    }
  }
}

TEST(Save, AnEmptyOwnersPasswordOpensNoFile) {
  Folder folder;
  const std::string path = folder / "file.pdf";
  for (int revision : {2, 3, 4}) {
    OpenDoc doc(newSample());
    // The owner's password is marked as present but is empty. An empty password given on opening
    // must not pass as the owner's, while the user's still works.
    protect(doc, "user", "", revision, revision == 2 ? 5 : 16);
    save(doc, path);
    EXPECT_RAISE(err::passwordNeeded, contentsOf(path, ""));
    expectSame(path, describe(doc.kel()), "user");
  }
}

/* An update may take the place of earlier ones; until it is complete, those are there. */
TEST(Save, UpdatesTakeThePlaceOfOthers) {
  for (const Form& form : forms) {
    SCOPED_TRACE(form.name);
    Folder folder;
    const std::string path = folder / "file.pdf";
    OpenDoc doc(newSample());
    save(doc, path, kPDSaveFull | kPDSaveAdopt, form.compression, form.optimizations);
    const std::string whole = bytesOf(path);
    // Two updates with long runs of one letter, so that their text is easy to find in a file that
    // is not compressed.
    for (const std::string& text : {std::string(3000, 'x'), std::string(3000, 'y')}) {
      changeSample(doc, 0, text.c_str());
      save(doc, "", 0);
    }
    changeSample(doc, 1, "the last change");
    const std::string before = bytesOf(path);
    PDDocSaveParamsRec params = {};
    params.size = sizeof params;
    // Asks that the new update replace the last two. Afterwards the bytes of the first full save
    // are still there unchanged, and the run of x, which belonged to the older of the two, is
    // gone.
    params.revisions = 2;
    // Cancels at the first question. As the save is meant to cut off two updates, it must not
    // touch them before it is sure to finish; the file is compared byte for byte.
    params.cancel = [](void*) -> BXBool { return true; };
    EXPECT_RAISE(err::saveCancelled, PDDocSaveWithParams(doc, &params));
    EXPECT_TRUE(bytesOf(path) == before);
    params.cancel = nullptr;
    PDDocSaveWithParams(doc, &params);
    const std::string after = bytesOf(path);
    EXPECT_EQ(after.compare(0, whole.size(), whole), 0);
    EXPECT_EQ(after.find("xxx"), std::string::npos);
    EXPECT_EQ(folder.files(), 1u);
    const std::string last = describe(doc.kel());
    expectSame(path, last);

    OpenDoc again(path); /* what is read again comes from the newest section that has it */
    KelObj note = KelArrayGet(KelDictGet(PDDocGetPageObjByNum(again, 0), atoms::Annots), 0);
    changeSample(again, 0, "not for long");
    // Throws away the unsaved change and reads the object from the file again. True says that
    // there was a saved state to return to.
    EXPECT_TRUE(KelObjRevert(&note));
    EXPECT_TRUE(describe(again.kel()) == last);
  }
}

/* The first files with passwords: their dictionary has Owner, User and Perms. */
TEST(Save, TheOldestEncryptionStays) {
  const uint8_t padding[] = {0x28, 0xBF, 0x4E, 0x5E, 0x4E, 0x75, 0x8A, 0x41, 0x64, 0x00, 0x4E,
                             0x56, 0xFF, 0xFA, 0x01, 0x08, 0x2E, 0x2E, 0x00, 0xB6, 0xD0, 0x68,
                             0x3E, 0x80, 0x2F, 0x0C, 0xA9, 0xFE, 0x64, 0x53, 0x69, 0x7A};
  // RC4 with the first five bytes of the key. The text is a copy of the argument and is changed in
  // place. The same call would decipher it, as RC4 works alike both ways.
  auto encipher = [](std::string text, const std::string& key) {
    KelRC4State state = KelRC4New({reinterpret_cast<const uint8_t*>(key.data()), 5});
    KelRC4Crypt(state, reinterpret_cast<uint8_t*>(text.data()), reinterpret_cast<uint8_t*>(text.data()),
                text.size());
    return text;
  };
  // The key is the start of the password's MD5 digest, five bytes of it, with nothing else mixed
  // in.
  auto keyOf = [](const char* password) {
    MD5Context md5;
    MD5Init(&md5);
    MD5Update(&md5, password, strlen(password));
    MD5Final(&md5);
    return std::string(reinterpret_cast<const char*>(md5.digest), 5);
  };
  // Writes a PDF hex string: a byte of 10 gives "0A". snprintf returns 2, so append takes the two
  // digits and not the zero that ends them.
  auto hex = [](const std::string& bytes) {
    std::string text = "<";
    char digits[3];
    for (unsigned char c : bytes) text.append(digits, static_cast<size_t>(snprintf(digits, 3, "%02X", c)));
    return text + ">";
  };
  // User is the padding enciphered with the user's key. Owner is that key itself, filled up with
  // zeros from 5 to 32 bytes and enciphered with the owner's. Whoever knows the owner's password
  // can thus recover the user's key.
  const std::string key = keyOf("user"), user = encipher({padding, padding + 32}, key),
                    owner = encipher(key + std::string(27, 0), keyOf("owner"));
  // The length is given because the string contains zeros, at which it would otherwise end. The
  // four enciphered bytes are then taken as one number in the machine's byte order and written as
  // a signed one.
  const std::string word = encipher(std::string("\x04\0\0\0", 4), key); /* printing alone */
  uint32_t number;
  memcpy(&number, word.data(), 4);
  Folder folder;
  const std::string path = folder / "file.pdf", saved = folder / "saved.pdf";
  writeBytes(path, makePDF({{1, "<</Type/Catalog/Pages 2 0 R>>"},
                            {2, "<</Type/Pages/Kids[4 0 R]/Count 1>>"},
                            {3, "<</Filter/Standard/V 1/R -4/Owner" + hex(owner) + "/User" + hex(user) +
                                    "/Perms " + std::to_string(static_cast<int32_t>(number)) + ">>"},
                            {4, "<</Type/Page/Parent 2 0 R/Text" + hex("not a word") + ">>"}},
                           "/Encrypt 3 0 R/ID[<41><41>]"));
  EXPECT_RAISE(err::passwordNeeded, OpenDoc(path, "wrong"));
  OpenDoc doc(path, "owner");
  KelDictPutKeyString(KelDocGetRoot(doc.kel()), "Text", KelNewString(doc.kel(), false, "a secret", 8));
  // No handler is set, so the save has to go on with the encryption that the file came with,
  // including for the string that was just added.
  save(doc, saved);
  EXPECT_EQ(bytesOf(saved).find("a secret"), std::string::npos);
  OpenDoc again(saved, "user");
  EXPECT_STREQ(KelStringValue(KelDictGetKeyString(KelDocGetRoot(again.kel()), "Text"), nullptr), "a secret");
  // Zero means that the request is granted: the permissions built above allow printing and nothing
  // else, and must come through the save.
  EXPECT_EQ(PDDocPermRequest(again, kPDPermObjDocument, kPDPermOprPrintLow, nullptr), 0);
  EXPECT_NE(PDDocPermRequest(again, kPDPermObjDocument, kPDPermOprModify, nullptr), 0);
  EXPECT_EQ(KelObjGetType(KelDictGet(KelDocGetEncryptDict(again.kel()), atoms::Perms)), KelTypeString);
}

/* A Crypt filter without parameters stands for Identity, but some readers take it for the default filter. */
TEST(Save, StreamsThatAreNotEncryptedSaySo) {
  const Folder folder;
  const OpenDoc doc(newSample());
  const KelObj dict = KelNewDict(doc.kel(), false, 0);
  // Names the filter but gives it no parameters. The save has to add the name Identity itself.
  KelDictPutKeyString(dict, "Filter", KelNewNameFromString(doc.kel(), false, "Crypt"));
  const IOStm data = BXMemReadStmNew("in clear", 8);
  KelDictPutKeyString(PDDoc(doc)->catalog, "Clear",
                      KelNewStreamInternal(doc.kel(), data, 0, false, dict, kelNullObj, -1, false));
  protect(doc, "user", "owner", 4, 16);
  save(doc, folder / "file.pdf");
  const std::string bytes = bytesOf(folder / "file.pdf");
  const size_t place = bytes.find("in clear");
  ASSERT_NE(place, bytes.npos);
  // Looks at the 150 bytes in front of the data, where the dictionary of this stream stands, so
  // that an Identity elsewhere in the file does not count.
  EXPECT_NE(bytes.substr(place - 150, 150).find("/Name/Identity"), bytes.npos);
}

TEST(Save, MetadataMayStayInClear) {
  Folder folder;
  std::string path = folder / "file.pdf", copy = folder / "copy.pdf";
  OpenDoc doc(newSample());
  PDDocSetInfo(doc, "Title", "for everybody", 13);
  protect(doc, "user", "owner", 4, 16);
  // Works on a copy of the settings that protect has stored, and sets them again with one field
  // changed. Passwords and revision therefore stay as they were.
  auto data = *static_cast<StdSecData*>(PDDocGetNewSecurityData(doc));
  EXPECT_EQ(data.encryptMetadata, 1);
  data.encryptMetadata = 0;
  PDDocSetNewSecurityData(doc, &data);
  save(doc, path);
  std::string bytes = bytesOf(path);
  // The title appears twice in the document, in the information dictionary and in the metadata.
  // The "</" after it shows that the copy in the XML was found. The text of a page on the next
  // line stands for the rest, which must be encrypted.
  EXPECT_NE(bytes.find("for everybody</"), std::string::npos);
  EXPECT_EQ(bytes.find("(page 0)"), std::string::npos);
  const std::string filter = "/Filter/Crypt"; /* some programs leave it out */
  ASSERT_NE(bytes.find(filter), std::string::npos);
  // Blanks of the same number take the place of the filter, so all offsets stay right. The reader
  // must then find out in another way that this stream is in clear.
  writeBytes(copy, bytes.replace(bytes.find(filter), filter.size(), filter.size(), ' '));
  for (const std::string& file : {path, copy}) {
    OpenDoc again(file, "user");
    TextHolder text(KelDictGetXAPMetadata(KelDocGetRoot(again.kel())));
    EXPECT_NE(std::u16string(BXTextGetUnicode(text.get())).find(u"for everybody</"), std::u16string::npos)
        << file;
  }
}

/* As Ghostscript writes it, whose files have no crypt filters. */
TEST(Save, MetadataMayBeInClearWithoutCryptFilters) {
  Folder folder;
  const std::string path = folder / "file.pdf";
  OpenDoc doc(newSample());
  PDDocSetInfo(doc, "Title", "for everybody", 13);
  protect(doc, "user", "owner", 3, 16);
  save(doc, path);
  // Reads at most 100,000 bytes of the metadata and cuts the buffer to what came. The raw mode
  // gives the bytes as they stand in the file, still encrypted, which is why they can be searched
  // for there.
  const auto packet = [](KelDoc kel, uint32_t mode) {
    BXStm stream = KelStreamOpenStm(KelDictGetKeyString(KelDocGetRoot(kel), "Metadata"), mode);
    std::string bytes(100'000, 0);
    bytes.resize(static_cast<size_t>(BXStmRead(bytes.data(), 1, static_cast<int32_t>(bytes.size()), stream)));
    BXStmClose(stream);
    return bytes;
  };
  std::string bytes = bytesOf(path), clear;
  {
    OpenDoc encrypted(path, "user");
    const std::string raw = packet(encrypted.kel(), KelStmModeRaw);
    clear = packet(encrypted.kel(), KelStmModeDecoded);
    ASSERT_NE(bytes.find(raw), std::string::npos);
    ASSERT_NE(raw, clear);
    // Swaps the encrypted bytes for the clear ones. RC4 gives as many bytes as it gets, so the
    // objects behind stay where they are.
    bytes.replace(bytes.find(raw), raw.size(), clear);
  }
  writeBytes(path, bytes);
  OpenDoc again(path, "user");
  // The dictionaries still say that the stream is encrypted. Deciphering it blindly would turn the
  // clear text into noise, so the reader has to look at the data itself.
  EXPECT_EQ(packet(again.kel(), KelStmModeDecoded), clear);
}

/* Numbers of the new file and of the document are different things: none of its streams is taken for the
 * document's encryption dictionary, which stays readable. */
TEST(Save, NothingElseOfALinearizedFileIsReadable) {
  Folder folder;
  for (int objects = 0; objects < 12; ++objects) {
    OpenDoc doc(newSample());
    // Unused integers push the numbers in the document up, by 0 to 11 over the rounds. The
    // encryption dictionary and the streams of the new file thus meet in different ways, and some
    // clash may show in just one round.
    for (int n = 0; n < objects; ++n) KelNewInteger(doc.kel(), true, n);
    protect(doc, "user", "owner", 3, 16);
    save(doc, folder / "file.pdf", kPDSaveLinearized, kPDSaveCompressAll);
    expectSame(folder / "file.pdf", describe(doc.kel()), "user");
  }
}

/* The key is made from the identifier: a file that has none keeps having none. */
TEST(Save, AnUpdateOfAnEncryptedFileAddsNoIdentifier) {
  Folder folder;
  OpenDoc doc(newSample());
  protect(doc, "user", "owner", 3, 16);
  save(doc, folder / "file.pdf", kPDSaveFull | kPDSaveAdopt);
  KelDocSetIDStrings(doc.kel(), "", "");
  size_t old = bytesOf(folder / "file.pdf").size();
  changeSample(doc, 0, "changed");
  save(doc, "", 0);
  // Searches from the old length on, so just the appended part counts and not what the first save
  // wrote.
  EXPECT_EQ(bytesOf(folder / "file.pdf").find("/ID[", old), std::string::npos);
}

TEST(Save, CopiesTheFileAsItIs) {
  Folder folder;
  OpenDoc doc(newSample());
  // The document has no file yet, so there is nothing to copy. Later the bytes of the file are
  // copied, not the state in memory: the change made in between is missing from the copy.
  EXPECT_RAISE(err::badParameter, PDDocCopyToFile(doc, Path(folder / "copy.pdf"), nullptr, nullptr, nullptr));
  save(doc, folder / "file.pdf", kPDSaveFull | kPDSaveAdopt);
  changeSample(doc, 0, "not in the copy");
  PDDocCopyToFile(doc, Path(folder / "copy.pdf"), nullptr, nullptr, nullptr);
  EXPECT_EQ(bytesOf(folder / "copy.pdf"), bytesOf(folder / "file.pdf"));
}

/* ---- Update files ---- */

/* Some producers write the information dictionary into the trailer itself, where no string is encrypted. */
TEST(Save, InformationInTheTrailerIsProtectedToo) {
  for (const uint32_t form : {kPDSaveFull, kPDSaveLinearized}) {
    const Folder folder;
    const std::string path = folder / "file.pdf", update = folder / "update";
    save(OpenDoc(newSample()), path);
    std::string bytes = bytesOf(path);
    // Replaces the reference by a dictionary of another length. That does no harm to the offsets,
    // because the trailer stands behind the objects and the table.
    const size_t info = bytes.rfind("/Info "), end = bytes.find('R', info) + 1;
    ASSERT_NE(info, bytes.npos);
    writeBytes(path, bytes.replace(info, end - info, "/Info<</Title(Plan A)>>"));

    OpenDoc doc(path);
    EXPECT_FALSE(PDDocGetFlags(doc) & kPDDocModified);
    // Taken before the saves and used again after them. If a save moved the information into a new
    // object and left this one behind, the keywords set through it would be lost without an error.
    const KelObj held = KelDocGetInfoDict(doc.kel());
    PDDocSetInfo(doc, "Author", "Jane Doe", 8);
    protect(doc, "user", "owner", 4, 16);
    save(doc, "", form);
    PDDocSetInfo(doc, "Subject", "Plan B", 6);
    save(doc, "", 0);
    KelDictPutKeyString(held, "Keywords", KelNewString(doc.kel(), false, "Plan C", 6));
    // The third way for the text to reach the disk. All three plans and the author are searched
    // for in both files together, so a leak in either one is found.
    save(doc, update, kPDSaveUpdateFile);
    EXPECT_EQ(infoOf(doc, "Title") + infoOf(doc, "Keywords"), "Plan APlan C");
    doc.close();
    for (const char* text : {"Plan", "Jane"})
      EXPECT_EQ((bytesOf(path) + bytesOf(update)).find(text), std::string::npos) << text;
    const OpenDoc again(path, "user");
    EXPECT_EQ(infoOf(again, "Title") + infoOf(again, "Author") + infoOf(again, "Subject"),
              "Plan AJane DoePlan B");
  }
}

TEST(Save, UpdateFilesHoldEveryChange) {
  for (const char* password : {static_cast<const char*>(nullptr), "secret"}) {
    Folder folder;
    const std::string path = folder / "file.pdf", first = folder / "first", second = folder / "second";
    {
      OpenDoc doc(newSample());
      PDDocSetInfo(doc, "Title", "old", 3);
      /* The dictionary of a changed stream may refer to what the update file does not have. */
      const KelObj contents = KelDictGetKeyString(PDDocGetPageObjByNum(doc, 0), "Contents");
      KelDictPutKeyString(contents, "Type", KelNewNameFromString(doc.kel(), true, "Any"));
      KelDictPutKeyString(contents, "Filter", KelNewArray(doc.kel(), true, 0));
      if (password) protect(doc, password, password, 3, 16);
      save(doc, path);
    }
    const std::string bytes = bytesOf(path);
    OpenDoc doc(path, password);
    PDDocSetInfo(doc, "Title", "new", 3);
    for (int page = 0; page < 3; ++page) {
      changeSample(doc, page, "changed");
      KelDictPutKeyString(KelDictGetKeyString(PDDocGetPageObjByNum(doc, page), "Contents"), "New",
                          KelNewInteger(nullptr, false, page));
      save(doc, folder / "copy.pdf"); /* must not make the change count as saved */
      // Written in all three rounds to the same path. Each time it must hold the changes of the
      // earlier rounds as well, as the document's own file still has none of them.
      save(doc, first, kPDSaveUpdateFile);
    }
    const std::string inFirst = describe(doc.kel());
    // Nothing has changed since the last update file was written. The second one must nevertheless
    // be complete, because it is made against the document's own file and not against the first.
    save(doc, second, kPDSaveUpdateFile);
    const std::string inSecond = describe(doc.kel());
    EXPECT_EQ(bytesOf(path), bytes);
    doc.close();

    EXPECT_TRUE(describe(OpenDoc(openWithUpdate(path, second, password)).kel()) == inSecond);
    OpenDoc updated(openWithUpdate(path, first, password));
    EXPECT_TRUE(describe(updated.kel()) == inFirst);
    EXPECT_EQ(infoOf(updated, "Title"), "new");
    // What an update file brings counts as unsaved, since the document's own file does not have
    // it.
    EXPECT_TRUE(PDDocGetFlags(updated) & kPDDocModified);
    PDDocSync(updated); /* the changes of the update file are not lost */
    EXPECT_EQ(infoOf(updated, "Title"), "new");

    PDDocSetInfo(updated, "Subject", "more", 4);
    // A sync is accepted as long as the document is as its files have it. With a further change in
    // memory it is refused, because that change would be lost.
    EXPECT_RAISE(err::badParameter, PDDocSync(updated));
    PDDocSave(updated, kPDSaveUpdateFile, nullptr, nullptr, nullptr, nullptr); /* into the one it came with */
    updated.close();
    OpenDoc again(openWithUpdate(path, first, password));
    EXPECT_EQ(infoOf(again, "Title") + infoOf(again, "Subject"), "newmore");
    again.close();

    writeBytes(second, "");
    // An empty update file is as good as none and must open. The braces make a temporary document,
    // which is closed at the end of the line.
    OpenDoc{openWithUpdate(path, second, password)};
    const std::string update = bytesOf(first);
    // One update lacks its last 20 bytes, the other is no update at all. Both must be refused and
    // left as they are, so that nothing is lost by trying.
    for (const std::string& broken : {update.substr(0, update.size() - 20), std::string("something else")}) {
      writeBytes(second, broken);
      EXPECT_RAISE(err::damaged, openWithUpdate(path, second, password));
      EXPECT_EQ(bytesOf(second), broken);
    }
  }
}

/* It takes over what is in the update file, which must not be applied to it again. */
TEST(Save, TheDocumentsOwnFileReplacesItsUpdateFile) {
  for (const uint32_t flags : {0u, uint32_t{kPDSaveFull}, uint32_t{kPDSaveFull | kPDSaveLinearized}}) {
    SCOPED_TRACE(flags);
    const Folder folder;
    const std::string path = folder / "file.pdf", update = folder / "update";
    save(OpenDoc(newSample()), path);
    // Opens the document with the update file and sets a new title, which must have three letters
    // because the length is fixed here. The caller has to close the document.
    const auto openWith = [&](const char* title) {
      const PDDoc doc = openWithUpdate(path, update);
      PDDocSetInfo(doc, "Title", title, 3);
      return doc;
    };
    save(OpenDoc(openWith("one")), "", kPDSaveUpdateFile);
    OpenDoc doc(openWith("two"));
    // From here on the update file with the title "one" is out of date. If it were applied again
    // on the next opening, it would undo the title "two".
    save(doc, "", flags);
    PDDocSync(doc);
    EXPECT_EQ(infoOf(doc, "Title"), "two");
    // After the save, new changes go to the update file again. The second save must replace the
    // first one's subject, so that "most" is what remains.
    for (const char* subject : {"more", "most"}) {
      PDDocSetInfo(doc, "Subject", subject, 4);
      save(doc, "", kPDSaveUpdateFile);
    }
    doc.close();

    const OpenDoc again(openWithUpdate(path, update));
    EXPECT_EQ(infoOf(again, "Title") + infoOf(again, "Subject"), "twomost");
    EXPECT_EQ(PDDocGetNumPages(again), 3);
    const std::string bytes = bytesOf(update);
    // The document now belongs to another file, for which the update file was not made. Saving
    // into that other file must leave the update file's bytes alone.
    save(again, folder / "other.pdf", kPDSaveFull | kPDSaveAdopt);
    EXPECT_RAISE(err::badParameter, save(again, "", kPDSaveUpdateFile)); /* that of another file */
    save(again, "", flags);
    EXPECT_EQ(bytesOf(update), bytes);
  }
}

TEST(Save, AnUpdateFitsOnlyTheFileThatItWasMadeFor) {
  for (const bool hasID : {true, false}) {
    SCOPED_TRACE(hasID);
    const Folder folder;
    const std::string path = folder / "file.pdf", update = folder / "update";
    save(OpenDoc(newSample()), path);
    std::string bytes = bytesOf(path);
    const size_t id = bytes.find("/ID["), idEnd = bytes.find(']', id);
    // Blanks the whole identifier, brackets included, and keeps every offset. The update must then
    // recognise its file by other means.
    if (!hasID) std::fill(&bytes[id], &bytes[idEnd] + 1, ' ');
    writeBytes(path, bytes);
    {
      const OpenDoc doc(openWithUpdate(path, update));
      PDDocSetInfo(doc, "Title", "new", 3);
      save(doc, "", kPDSaveUpdateFile);
    }
    EXPECT_EQ(infoOf(OpenDoc(openWithUpdate(path, update)), "Title"), "new");

    save(OpenDoc(path), "", 0);
    std::vector<std::string> others = {bytesOf(path)};
    // Gives the changed file the identifier of the old one, or the blanks, in its new section. The
    // identifier can no longer tell the two files apart, so the check must notice the newer
    // cross-reference data.
    others[0].replace(others[0].find("/ID[", bytes.size()), idEnd + 1 - id, bytes, id, idEnd + 1 - id);
    if (hasID) others.push_back(bytes);
    // The opposite case: the bytes are those of the old file except for the last digit of the
    // identifier, which stands before ">]". Here the identifier alone gives the difference away.
    if (hasID) others.back()[idEnd - 2] = bytes[idEnd - 2] == '0' ? '1' : '0';
    for (const std::string& other : others) {
      writeBytes(path, other);
      EXPECT_RAISE(err::fileChanged, openWithUpdate(path, update));
      EXPECT_EQ(infoOf(OpenDoc(path), "Title"), "");
    }
    /* Earlier versions of the library did not say which file an update is for. */
    std::string old = bytesOf(update);
    const size_t key = old.find("/BaseXRef ");
    ASSERT_NE(key, old.npos);
    // Overwrites the entry and its value with blanks up to the next key or the end of the
    // dictionary. An update that does not name its file must still be accepted.
    std::fill(&old[key], &old[old.find_first_of("/>", key + 1)], ' ');
    writeBytes(update, old);
    EXPECT_EQ(infoOf(OpenDoc(openWithUpdate(path, update)), "Title"), "new");
  }
}

/* The program may be killed while it writes the document's file, or before it empties the update file. */
TEST(Save, AKilledSaveLosesNothingOfTheUpdateFile) {
  for (const uint32_t flags : {0u, uint32_t{kPDSaveFull}, uint32_t{kPDSaveFull | kPDSaveLinearized}}) {
    SCOPED_TRACE(flags);
    const Folder folder;
    const std::string path = folder / "file.pdf", update = folder / "update";
    save(OpenDoc(newSample()), path, kPDSaveFull | flags);
    // A whole session: opens the document with its update file, sets a title of three letters,
    // saves in the given way and closes.
    const auto saveTitle = [&](const char* title, uint32_t how) {
      const OpenDoc doc(openWithUpdate(path, update));
      PDDocSetInfo(doc, "Title", title, 3);
      save(doc, "", how);
    };
    saveTitle("one", kPDSaveUpdateFile);
    const std::string bytes = bytesOf(path), updateBytes = bytesOf(update);
    saveTitle("two", flags);
    const std::string saved = bytesOf(path);
    // Puts the old update file back, as if the program had died after writing the document and
    // before emptying the update. The document already contains it, so "two" must win over "one".
    writeBytes(update, updateBytes);
    EXPECT_EQ(infoOf(OpenDoc(openWithUpdate(path, update)), "Title"), "two");
    // The stale update file must not stand in the way of a new one, which has to be written and
    // applied as usual.
    saveTitle("six", kPDSaveUpdateFile);
    EXPECT_EQ(infoOf(OpenDoc(openWithUpdate(path, update)), "Title"), "six");
    // The rest cuts off the appended part of the file, which exists only after a save that
    // appends.
    if (flags) continue;

    writeBytes(update, updateBytes);
    // Keeps half of what was appended. The file falls back to its state before the save, and the
    // old update file must fit that state again, so its title counts.
    writeBytes(path, saved.substr(0, (bytes.size() + saved.size()) / 2));
    EXPECT_EQ(infoOf(OpenDoc(openWithUpdate(path, update)), "Title"), "one");
  }
}

/* KelDocSaveWithParams gives an update file no identity of its own. */
TEST(Save, AnUpdateOfTheObjectsAloneIsAppliedToo) {
  const Folder folder;
  const std::string path = folder / "file.pdf", next = folder / "next";
  save(OpenDoc(newSample()), path);
  OpenDoc doc(openWithUpdate(path, folder / "update"));
  changeSample(doc, 0, "new");
  // The first save goes to the update file, the second into the document's own file. What is left
  // for the file written below is therefore the last change alone.
  for (const uint32_t flags : {uint32_t{kPDSaveUpdateFile}, 0u}) save(doc, "", flags);
  changeSample(doc, 0, "later");
  const std::string expected = describe(doc.kel());
  {
    const File file = File::Open(PathName(Path(next), nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate);
    KelDocSaveWithParams(doc.kel(), file.Get(), KelSaveFlagUpdateFile, nullptr);
  }
  doc.close();
  EXPECT_TRUE(describe(OpenDoc(openWithUpdate(path, next)).kel()) == expected);
}

/* A read-only one is still there after the document was saved into its own file. */
TEST(Save, AFailedUpdateLeavesTheOlderOneFitting) {
  const Folder folder;
  const std::string path = folder / "file.pdf", update = folder / "update";
  save(OpenDoc(newSample()), path);
  {
    const OpenDoc doc(openWithUpdate(path, update));
    PDDocSetInfo(doc, "Title", "one", 3);
    save(doc, "", kPDSaveUpdateFile);
  }
  const std::string bytes = bytesOf(update);
  {
    const OpenDoc doc(openWithUpdate(path, update));
    PDDocSetInfo(doc, "Title", "two", 3);
    // The folder does not exist, so this save fails. It must not make the document forget which
    // update file it was opened with. The save after it has to record in the document's file that
    // this older update is already contained.
    EXPECT_NE(attempt([&] { save(doc, folder / "missing/update", kPDSaveUpdateFile); }), 0u);
    save(doc, "", 0);
  }
  writeBytes(update, bytes);
  EXPECT_EQ(infoOf(OpenDoc(openWithUpdate(path, update)), "Title"), "two");
}

TEST(Save, NeedsNoUpdateFile) {
  const Folder folder;
  const std::string path = folder / "file.pdf";
  save(OpenDoc(newSample()), path);
  // Neither the update file nor its folder exists. Opening must still succeed, and so must both
  // kinds of save into the document's own file, which have no update to empty.
  const OpenDoc doc(openWithUpdate(path, folder / "missing/update"));
  for (const uint32_t flags : {0u, uint32_t{kPDSaveFull}}) save(doc, "", flags);
}

/* Streams are changed, and an object is deleted to which another still refers. */
TEST(Save, UpdateFilesGoOnOverSeveralSessions) {
  for (const char* password : {static_cast<const char*>(nullptr), "secret"}) {
    SCOPED_TRACE(password ? password : "not encrypted");
    const Folder folder;
    const std::string path = folder / "file.pdf", update = folder / "update";
    {
      const OpenDoc doc(newSample());
      if (password) protect(doc, password, password, 4, 16);
      save(doc, path);
    }
    std::string expected;
    const auto contentsIn = [](PDDoc doc) {
      return KelDictGetKeyString(PDDocGetPageObjByNum(doc, 1), "Contents");
    };
    {
      const OpenDoc doc(openWithUpdate(path, update, password));
      // Destroys the annotation but leaves the reference in the page's array. The update has to
      // record the object as deleted, or the older copy in the document's file would come back.
      KelObjDestroy(KelArrayGet(KelDictGet(PDDocGetPageObjByNum(doc, 0), atoms::Annots), 0));
      const IOStm data = BXMemReadStmNew("other words", 11);
      KelObj contents = contentsIn(doc);
      KelStreamSetDataInternal(contents, data, 0, true, KelStreamDict(contents), kelNullObj, -1, false);
      save(doc, update, kPDSaveUpdateFile);
      expected = describe(doc.kel());
      EXPECT_FALSE(KelObjRevert(&contents)); /* the document's own file has an older state */
    }
    {
      const OpenDoc doc(openWithUpdate(path, update, password));
      EXPECT_TRUE(describe(doc.kel()) == expected);
      KelObj contents = contentsIn(doc);
      // In a new session too, the object cannot be taken back: its current state comes from the
      // update file, and going back to the document's own file would give an older one.
      EXPECT_FALSE(KelObjRevert(&contents));
      changeSample(doc, 2, "later");
      expected = describe(doc.kel());
      const File file =
          File::Open(PathName(Path(folder / "next"), nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate);
      // Written to a fresh file, which must hold the changes of the earlier session besides the
      // new one on page 2. It is read below without the old update file.
      KelDocSaveWithParams(doc.kel(), file.Get(), KelSaveFlagUpdateFile, nullptr);
    }
    EXPECT_TRUE(describe(OpenDoc(openWithUpdate(path, folder / "next", password)).kel()) == expected);
  }
}

TEST(Save, AnUpdateIsNotAppendedToAnotherKindOfFile) {
  Folder folder;
  OpenDoc doc(newSample());
  save(doc, folder / "file.pdf", kPDSaveFull | kPDSaveAdopt);
  save(doc, folder / "other.pdf");
  const std::string bytes = bytesOf(folder / "other.pdf");
  // An existing file that is not an update must be neither overwritten nor appended to, whatever
  // its name.
  EXPECT_RAISE(err::fileExists, save(doc, folder / "other.pdf", kPDSaveUpdateFile));
  EXPECT_EQ(bytesOf(folder / "other.pdf"), bytes);

  /* In use at the first try to open it, but not at the next. */
  static bool isInUse;
  isInUse = true;
  BXFileSysRec busy = *BXGetDefaultFileSys();
  busy.open64 = [](BXPathName path, uint16_t mode, BXMDFile* handle) -> BXErrorCode {
    // std::exchange returns true once and clears the flag, so the first try fails and a second
    // would open the file. The flag is static because a lambda without captures is needed for the
    // function pointer.
    return std::exchange(isInUse, false) ? err::fileInUse : BXGetDefaultFileSys()->open64(path, mode, handle);
  };
  EXPECT_RAISE(err::fileInUse,
               PDDocSave(doc, kPDSaveUpdateFile, Path(folder / "other.pdf"), &busy, nullptr, nullptr));
  EXPECT_EQ(bytesOf(folder / "other.pdf"), bytes);

  const std::string own = bytesOf(folder / "file.pdf");
  // Without a file an update could only go into the document's own one, which must not happen.
  // With ~0u all other flags are set too, and none of them may get past this check.
  for (const uint32_t others : {0u, ~0u})
    EXPECT_RAISE(err::badParameter,
                 KelDocSaveWithParams(doc.kel(), nullptr, KelSaveFlagUpdateFile | others, nullptr));
  EXPECT_EQ(bytesOf(folder / "file.pdf"), own);
}

// The error must be that of the missing folder, so that the user learns why the save failed.
TEST(Save, NamesTheCauseOfAFailure) {
  Folder folder;
  EXPECT_RAISE(err::fileNotFound, save(OpenDoc(newSample()), folder / "missing/file.pdf"));
}

/* A client keeps a document in memory, in a file whose name it has forgotten. */
TEST(Save, ATemporaryFileIsReplacedByATemporaryOne) {
  const Folder folder;
  save(OpenDoc(newSample()), folder / "file.pdf");
  const std::string bytes = bytesOf(folder / "file.pdf");
  const BXFileSys memory = BXGetRamFileSys();
  const PathName path(BXFileSysGetTempPathName(memory, nullptr), memory, false, true);
  const File file = File::Open(path, kBXFileRead | kBXFileWrite | kBXFileCreate | kBXFileTemporary);
  BXFileWrite(file.Get(), bytes.data(), static_cast<int32_t>(bytes.size()));
  OpenDoc doc(PDDocOpenFromBXFile(file.Get(), nullptr, false));
  // An update, then two full saves. The second full save has to replace the file that the first
  // one made, which must be as temporary as the one that the test created.
  for (const uint32_t flags : {0u, uint32_t{kPDSaveFull}, uint32_t{kPDSaveFull}}) {
    changeSample(doc, 0, "changed");
    save(doc, "", flags);
  }
  PDDocCopyToFile(doc, Path(folder / "copy.pdf"), nullptr, nullptr, nullptr);
  EXPECT_NE(bytesOf(folder / "copy.pdf").find("changed"), std::string::npos);
  doc.close();
  BXFile left = nullptr;
  // The name must be free after closing. The full saves have replaced the file, and a replacement
  // that was not temporary would still be found here.
  EXPECT_EQ(BXFileSysOpenFile64(memory, path.Get(), kBXFileRead, &left), err::fileNotFound);
}

TEST(Save, ReplacesAFileThatTheCallerOpenedForWriting) {
  Folder folder;
  writeBytes(folder / "file.pdf", "something");
  OpenDoc doc(newSample());
  const File file = File::Open(PathName(Path(folder / "file.pdf"), nullptr), kBXFileRead | kBXFileWrite);
  // The save goes through a handle that the test keeps open, over a file that already has other
  // bytes. The result is read by its path, so it has to end up in that same place and not in a
  // file beside it.
  KelDocSaveWithParams(doc.kel(), file.Get(), KelSaveFlagFull, nullptr);
  EXPECT_EQ(PDDocGetNumPages(OpenDoc(folder / "file.pdf")), 3);
  PDDocDeletePages(doc, 0, 0, nullptr, nullptr);
  // The second save has one page less. It must leave the file readable, with nothing of the longer
  // first version in its way.
  KelDocSaveWithParams(doc.kel(), file.Get(), KelSaveFlagFull, nullptr);
  EXPECT_EQ(PDDocGetNumPages(OpenDoc(folder / "file.pdf")), 2);
}

TEST(Save, KeepsWhatTheInformationSaysMoreExactlyThanXMP) {
  const std::string packet =
      "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>"
      "<rdf:Description xmlns:dc='http://purl.org/dc/elements/1.1/'><dc:creator><rdf:Seq><rdf:li>Ann</rdf:li>"
      "<rdf:li>Bob</rdf:li></rdf:Seq></dc:creator></rdf:Description></rdf:RDF>";
  const std::string created = "D:20200102030405+05'45'";
  Folder folder;
  OpenDoc doc(newSample());
  PDDocSetXAPMetadata(doc, TextHolder(BXTextFromUnicode(packet.c_str(), kBXTextUTF8)).get());
  PDDocSetInfo(doc, "Author", "Ann, Bob", 8);
  // The date has seconds and an offset of 5 hours and 45 minutes, all of which must come back
  // letter by letter.
  PDDocSetInfo(doc, "CreationDate", created.data(), static_cast<int32_t>(created.size()));
  save(doc, folder / "once.pdf");
  // The second save starts from the file of the first, so the information and the metadata have
  // been read back and compared once more. The author must still be one string in the one and two
  // list items in the other.
  save(OpenDoc(folder / "once.pdf"), folder / "twice.pdf");
  OpenDoc twice(folder / "twice.pdf");
  EXPECT_EQ(infoOf(twice, "Author"), "Ann, Bob");
  EXPECT_EQ(infoOf(twice, "CreationDate"), created);
  EXPECT_NE(bytesOf(folder / "twice.pdf").find("<rdf:li>Ann</rdf:li>"), std::string::npos);
}

/* ---- The text of a file ---- */

TEST(Save, ClassicFilesToTheByte) {
  Folder folder;
  KelDoc doc = KelDocCreate(0);
  // The root is object 1, so these become 2 and 3. Destroying number 2 leaves a gap, which gives
  // the table below a free row.
  KelObj gone = KelNewInteger(doc, true, 1), number = KelNewInteger(doc, true, 5);
  KelDictPutKeyString(KelDocGetRoot(doc), "Five", number);
  KelObjDestroy(gone);
  auto written = [&](const char* name, uint32_t flags) {
    File file =
        File::Open(PathName(Path(folder / name), nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate);
    KelDocSaveToFile(doc, file.Get(), flags, nullptr);
    return bytesOf(folder / name);
  };
  std::string body = "%PDF-1.6\r%\xE2\xE3\xCF\xD3\r\n1 0 obj<</Five 3 0 R>>\rendobj\r3 0 obj 5\rendobj\r";
  std::string start = std::to_string(body.size());
  // The two header lines take 9 and 7 bytes, so object 1 begins at 16. It is 30 bytes long, which
  // puts object 3 at 46. The free rows form a list: row 0 points to 2, and row 2 points back to 0
  // with its generation raised to 1.
  EXPECT_EQ(written("whole", KelSaveFlagFull | KelSaveFlagKeepXref),
            body +
                "xref\r\n0 4\r\n0000000002 65535 f\r\n0000000016 00000 n\r\n0000000000 00001 f\r\n0000000046 "
                "00000 n\r\n"
                "trailer\r\n<</Size 4/Root 1 0 R>>\r\nstartxref\r\n" +
                start + "\r\n%%EOF\r\n");
  // Without KelSaveFlagKeepXref the table is left out, and with it the Size and the startxref
  // line.
  EXPECT_EQ(written("without", KelSaveFlagFull), body + "trailer\r\n<</Root 1 0 R>>\r\n%%EOF\r\n");
  KelDocClose(doc);
}

/* The new file is opened after the objects have been grouped. */
TEST(Save, AFileSystemMayStillChangeTheDocument) {
  static PDDoc doc;
  static const BXFileSysRec ram = *BXGetRamFileSys();
  static BXFileSysRec changing = ram;
  changing.open64 = [](BXPathName path, uint16_t mode, BXMDFile* handle) {
    // The new dictionary belongs to no group, as these were made before it existed. The save must
    // write it nevertheless, or the catalog would refer to an object that the file lacks.
    KelDictPutKeyString(doc->catalog, "New", KelNewDict(PDDocGetKelDoc(doc), true, 1));
    return ram.open64(path, mode, handle);
  };
  const BXPathName path = BXFileSysGetTempPathName(BXGetRamFileSys(), nullptr);
  doc = newDocWithPages(1);
  PDDocSaveParamsRec params = {.size = sizeof params, .flags = kPDSaveFull, .path = path};
  params.fileSys = &changing;
  params.compression = kPDSaveCompressAll;
  PDDocSaveWithParams(doc, &params);
  PDDocClose(doc);
  doc = PDDocOpen(path, BXGetRamFileSys(), nullptr, false);
  EXPECT_EQ(KelObjGetType(KelDictGetKeyString(doc->catalog, "New")), KelTypeDict);
  PDDocClose(doc);
  BXFileSysRemove(BXGetRamFileSys(), path);
  BXFileSysReleasePathName(BXGetRamFileSys(), path);
}

/* A client's file system that waits for a server may handle events meanwhile, and so draw the document. */
TEST(Save, AFileSystemMayReadTheDocument) {
  static const BXFileSysRec real = *BXGetDefaultFileSys();
  static PDDoc shown;
  static int untilEvent;
  // Plays the event. With untilEvent at 2 the first two calls just count down and the third one
  // acts. The document is taken out of shown before anything else, because reading it calls the
  // file system and would otherwise start the event again.
  static constexpr auto wait = [] {
    if (!shown || untilEvent-- != 0) return;
    const PDDoc doc = std::exchange(shown, nullptr);
    ignoreErrors([&] { PDPageRelease(PDDocAcquirePage(doc, 1)); });
    ignoreErrors([&] { describe(doc->kel); });
    ignoreErrors([&] { /* reading a damaged file may make objects */
                       for (int i = 0; i < 5000; ++i) KelNewDict(doc->kel, true, 0);
    });
  };
  BXFileSysRec waiting = real;
  // Without these two functions the save has to manage by opening, closing and positioning, and
  // those are the calls that wait is built into.
  waiting.replace = nullptr;
  waiting.reopen = nullptr;
  waiting.open64 = [](BXPathName path, uint16_t mode, BXMDFile* handle) {
    wait();
    return real.open64(path, mode, handle);
  };
  waiting.close = [](BXMDFile handle) {
    wait();
    return real.close(handle);
  };
  waiting.setPos64 = [](BXMDFile handle, int64_t position) {
    wait();
    return real.setPos64(handle, position);
  };
  Folder folder;
  const std::string path = folder / "file.pdf";
  save(OpenDoc(newSample()), path, kPDSaveFull, kPDSaveCompressAll); /* laid out differently than below */
  const std::string original = bytesOf(path), contents = contentsOf(path);
  int event = 0;
  // Moves the event one call later each time, starting from the same file. When a save makes too
  // few calls for the event to come, shown is still set afterwards, and the loop ends after that
  // round.
  for (bool happened = true; happened; ++event) {
    SCOPED_TRACE(event);
    writeBytes(path, original);
    OpenDoc doc(path, nullptr, &waiting);
    const int32_t pages = PDDocGetNumPages(doc);
    shown = doc;
    untilEvent = event;
    save(doc, "");
    happened = !std::exchange(shown, nullptr);
    // Three things must be untouched by the event: the number of pages, the open document and the
    // file.
    EXPECT_EQ(PDDocGetNumPages(doc), pages);
    EXPECT_EQ(describe(doc.kel()), contents);
    EXPECT_EQ(contentsOf(path), contents);
  }
  // Shows that the event did come at many different places. Without this, a save that never
  // reached the waiting functions would pass unnoticed.
  EXPECT_GT(event, 10);
}

/* A page may be just being drawn with the resources that it inherits, which move into the page. */
TEST(Save, LinearizingKeepsTheObjectsThatItMoves) {
  Folder folder;
  OpenDoc doc(newDocWithPages(2));
  const KelObj pages = KelDictGet(PDDocGetPageObjByNum(doc, 0), atoms::Parent);
  // Takes the resources from both pages and gives a dictionary with fonts to their parent, so that
  // the pages inherit it. It is a direct object, which lives inside the parent.
  for (int32_t n = 0; n < 2; ++n) KelDictRemove(PDDocGetPageObjByNum(doc, n), atoms::Resources);
  const KelObj resources = KelNewDict(doc.kel(), false, 0);
  KelDictPut(resources, atoms::Font, KelNewDict(doc.kel(), false, 0));
  KelDictPut(pages, atoms::Resources, resources);
  save(doc, folder / "file.pdf", kPDSaveLinearized);
  EXPECT_FALSE(KelDictKnown(pages, atoms::Resources));
  // The handle from before the save must still lead to a dictionary with its content, although the
  // parent no longer has it.
  EXPECT_EQ(KelObjGetType(resources), KelTypeDict);
  EXPECT_TRUE(KelDictKnown(resources, atoms::Font));
}

/* An application may save what is left to save when a document closes. */
TEST(Save, WhileTheDocumentCloses) {
  const BXNotifyDocWillCloseProc saveChanges = [](PDDoc doc, void*) {
    if (PDDocGetFlags(doc) & kPDDocModified) save(doc, "", 0);
  };
  const auto procedure = reinterpret_cast<BXProcedure>(saveChanges);
  Folder folder;
  const std::string path = folder / "file.pdf";
  save(OpenDoc(newSample()), path);
  BWExtensionMgrRegisterNotification(kBXNotifyDocWillClose, nullptr, procedure, nullptr);
  // The temporary document closes at the end of this statement with an unsaved title, which sets
  // off the notification and the save in it. The procedure is registered just for this line, so
  // that no other document is saved by it.
  PDDocSetInfo(OpenDoc(path), "Title", "late", 4);
  BWExtensionMgrUnregisterNotification(kBXNotifyDocWillClose, nullptr, procedure, nullptr);
  char title[8] = "";
  PDDocGetInfo(OpenDoc(path), "Title", title, sizeof title);
  EXPECT_STREQ(title, "late");
}

}  // namespace

/* An object that is not loaded is written from its text in the file. */
TEST(Save, ObjectsAreWrittenTheSameWhetherTheyWereLoadedOrNot) {
  std::string many;
  // The keys run from Key0 to Key2093 in steps of seven.
  for (int n = 0; n < 300; ++n) many += "/Key" + std::to_string(n * 7) + " " + std::to_string(n);
  TestFile file;
  file.add("<</Type/Catalog/Values 2 0 R/Many 3 0 R>>")
      .add(
          "[1 -2 4294967296 0.5 -.0 3. true false null/A#20b/#23(a\\)\\r\\012\\200)<41FF>[99 0 R 4 0 "
          "R]<</B[]/A<<>>"
          "/C/D/A 2/N null/Gone 99 0 R/Gone 1/Old 4 7 R/ByteRange 5/Contents(x)/Number 4 0 R>>]")
      .add("<<" + many + ">>")
      .add("7")
      .end("/Root 1 0 R");
  const Folder folder;
  // Writes the same text in a new document each time. With load set, the four objects are resolved
  // first and so are written from memory; otherwise they are taken from the text.
  const auto saved = [&](const char* name, bool load) {
    const OpenedText opened(file.text, false);
    for (int number = 1; load && number <= 4; ++number)
      KelObjResolve(KelDocGetObjByID(opened.doc, number), kelAny);
    const File target =
        File::Open(PathName(Path(folder / name), nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate);
    KelDocSaveToFile(opened.doc, target.Get(), KelSaveFlagFull | KelSaveFlagKeepXref, nullptr);
    return bytesOf(folder / name);
  };
  const std::string unloaded = saved("unloaded", false);
  EXPECT_EQ(unloaded, saved("loaded", true));
  // This number is 2 to the power of 32 and does not fit into 32 bits. The equality above would
  // also hold if both ways had changed it alike.
  EXPECT_NE(unloaded.find("4294967296"), std::string::npos);
}

/* A document has numbers for eight million direct objects, and a save that loaded all objects of a large file
 * would use them up. */
TEST(Save, CompressingDoesNotLoadTheObjects) {
  constexpr int many = 300;
  std::map<int, std::string> objects = {{1, "<</Type/Catalog/Pages 2 0 R/Later 3 0 R>>"},
                                        {2, "<</Type/Pages/Kids[]/Count 0>>"}};
  for (int number = 4; number < 4 + many; ++number) {
    objects[3] += std::to_string(number) + " 0 R ";
    // The array inside each dictionary is a direct object. Loading all 300 would therefore make at
    // least 300 direct objects, and the check after the save asks for fewer.
    objects[number] = "<</Properties[(a)(b)]>>";
  }
  objects[3] = "[" + objects[3] + "]";
  const Folder folder;
  writeBytes(folder / "many.pdf", makePDF(objects));
  for (uint32_t compression : {uint32_t{kPDSaveCompressAll}, uint32_t{kPDSaveCompressStructure}}) {
    const OpenDoc doc(folder / "many.pdf");
    save(doc, folder / "compressed.pdf", kPDSaveFull, compression);
    EXPECT_LT(KelDocDirectSize(doc.kel()), uint32_t{many});
  }
}

/* Each stream begins in the data of those before. Thousands of them could fill the disk. */
TEST(Save, StreamsMayNotShareTheirData) {
  constexpr int many = 100;
  const std::string data(100'000, ' ');
  TestFile file;
  std::string list;
  for (int n = 0; n < many; ++n) list += std::to_string(n + 3) + " 0 R ";
  file.add("<</Type/Catalog/Streams 2 0 R>>").add("[" + list + "]");
  for (int n = 0; n < many; ++n) {
    file.offsets.push_back(file.text.size());
    // States a length of 100,000 but adds no data, so the next stream's header follows at once.
    // The data come once, at the end. Copied one by one, the hundred streams would take ten
    // million bytes from a file of little more than a hundred thousand.
    file.text += std::to_string(n + 3) + " 0 obj<</Length " + std::to_string(data.size()) + ">>stream\n";
  }
  file.text += data + "\nendstream endobj\n";
  file.end("/Root 1 0 R");
  const OpenedText opened(file.text, false);
  const File target = File::Open(TempPathName(BXGetRamFileSys()), kBXFileRead | kBXFileWrite | kBXFileCreate);
  EXPECT_RAISE(err::tooComplex, KelDocSaveToFile(opened.doc, target.Get(), KelSaveFlagFull, nullptr));
}

/* Object 3 is never loaded, and each save gives one of the numbers that it refers to to a new object. */
TEST(Save, AMissingObjectStaysMissingForAnObjectThatIsNotLoaded) {
  const Folder folder;
  const std::string path = folder / "dangling.pdf";
  // The new objects count up from 4. The first round takes number 4 itself, and the 40 objects of
  // the second round reach number 30.
  for (const char* reference : {"4 0 R", "30 0 R"}) {
    SCOPED_TRACE(reference);
    writeBytes(path, makePDF({{1, "<</Type/Catalog/Pages 2 0 R/Later 3 0 R>>"},
                              {2, "<</Type/Pages/Kids[]/Count 0>>"},
                              {3, std::string("<</Kept 7/Missing ") + reference + ">>"}}));
    {
      const OpenDoc doc(path);
      for (int objects : {1, 40}) {
        for (int n = 0; n < objects; ++n) KelNewDict(doc.kel(), true, 0);
        save(doc, "", 0);
      }
    }
    const OpenDoc saved(path);
    // Loaded from the saved file for the first time. Its other entry must be intact, while the
    // missing one must be null although an object with that number may exist by now.
    const KelObj later = KelDictGetKeyString(PDDoc(saved)->catalog, "Later");
    EXPECT_TRUE(KelDictKnownKeyString(later, "Kept"));
    EXPECT_EQ(KelObjGetType(KelDictGetKeyString(later, "Missing")), KelTypeNull);
  }
}

/* Each object is an array that holds a comment with all later objects in it. Parsing them all reads 80 GB. */
TEST(Save, AnUpdateDoesNotParseOverlappingObjectsWithoutEnd) {
  constexpr int objects = 40'000;
  std::string bytes = "%PDF-1.4\n", table = "0000000000 65535 f \n";
  for (int number = 1; number <= objects; ++number) {
    const std::string offset = std::to_string(bytes.size());
    // Pads the offset to the ten digits of a table row: 9 becomes 0000000009.
    table += std::string(10 - offset.size(), '0') + offset + " 00000 n \n";
    bytes += std::to_string(number) + " 0 obj";
    bytes += number == 1   ? "<</Type/Catalog/Pages 2 0 R>>endobj\n"
             : number == 2 ? "<</Type/Pages/Kids[]/Count 0>>endobj\n"
                           : "[%";
  }
  // The first line break after all those "[%" comes behind these blanks. Each comment therefore
  // runs to here, and 40,000 objects times two million bytes make the 80 GB.
  bytes += std::string(2'000'000, ' ') + "\n]endobj\n";
  const std::string size = std::to_string(objects + 1), start = std::to_string(bytes.size());
  bytes += "xref\n0 " + size + "\n" + table + "trailer<</Size " + size + "/Root 1 0 R>>\nstartxref\n" +
           start + "\n%%EOF\n";
  const Folder folder;
  const std::string path = folder / "overlapping.pdf";
  writeBytes(path, bytes);

  const OpenDoc doc(path);
  // Gives the update something to write; nothing refers to it.
  KelNewDict(doc.kel(), true, 0);
  const std::clock_t before = std::clock();
  save(doc, "", 0);
  // std::clock counts processor time and not the time on the wall, so a busy machine disturbs the
  // limit less.
  EXPECT_LT(std::clock() - before, 10 * CLOCKS_PER_SEC);
  EXPECT_TRUE(bytesOf(path).starts_with(bytes));
}

TEST(Save, AnUpdateBeginsOnALineOfItsOwn) {
  const Folder folder;
  const std::string path = folder / "open-ended.pdf";
  std::string bytes = makePDF({{1, "<</Type/Catalog/Pages 2 0 R>>"}, {2, "<</Type/Pages/Kids[]/Count 0>>"}});
  // Takes away the line break after the last %%EOF. Appended directly, the update would continue
  // that line.
  bytes.pop_back();
  writeBytes(path, bytes);
  save(OpenDoc(path), "", 0);
  EXPECT_TRUE(bytesOf(path).starts_with(bytes + "\n"));
  EXPECT_FALSE(OpenDoc(path).kel()->repaired);
}

/* A whole new file would make its signatures invalid. */
TEST(Save, AnUpdateIsAppendedEvenIfTheHeaderIsTooOldForObjectStreams) {
  const Folder folder;
  const std::string path = folder / "old-header.pdf";
  save(OpenDoc(newSample()), path, kPDSaveFull, kPDSaveCompressAll);
  std::string bytes = bytesOf(path);
  // The new header has as many bytes as the old one, so the offsets stay right and nothing but the
  // version is changed.
  bytes.replace(0, 8, "%PDF-1.4");
  writeBytes(path, bytes);
  save(OpenDoc(path), "", 0);
  EXPECT_TRUE(bytesOf(path).starts_with(bytes));
}

TEST(Save, AChangedObjectStreamKeepsItsMembers) {
  const Folder folder;
  const std::string path = folder / "packed.pdf";
  save(OpenDoc(newSample()), path, kPDSaveFull, kPDSaveCompressAll);
  const std::string expected = describe(OpenDoc(path).kel());
  {
    const OpenDoc doc(path);
    int streams = 0;
    for (int32_t number = 1; number < KelDocGetNumObjects(doc.kel()); ++number) {
      const KelObj obj = KelDocGetObjByID(doc.kel(), number);
      if (!KelStreamIsObjStm(obj)) continue;
      // A new entry makes the object stream itself a changed object, which the update has to write
      // again. The entries of its members must still lead to them afterwards. The values count the
      // streams, so the check below can tell that there were some.
      KelDictPutKeyString(obj, "Note", KelNewInteger(doc.kel(), false, ++streams));
    }
    ASSERT_GT(streams, 0);
    save(doc, "", 0);
  }
  EXPECT_EQ(describe(OpenDoc(path).kel()), expected);
}

/* The groups for object streams leave out parents, and count weak references. A save keeps what only a parent
 * leads to, and drops what only a weak reference leads to; also when nothing of the document is loaded. */
TEST(Save, CompressionKeepsWhatTheDocumentRefersTo) {
  const Folder folder;
  {
    const OpenDoc doc(newSample());
    // The catalog leads to the item, the item to its parent, and the parent alone to the text. If
    // the grouping decided what is kept, the parent and the text would be missing from the file.
    const KelObj item = KelNewDict(doc.kel(), true, 1), parent = KelNewDict(doc.kel(), true, 1);
    KelDictPutKeyString(PDDoc(doc)->catalog, "Item", item);
    KelDictPutKeyString(item, "Parent", parent);
    KelDictPutKeyString(parent, "Text", KelNewString(doc.kel(), true, "only here", 9));
    save(doc, folder / "0.pdf", kPDSaveFull, kPDSaveCompressAll);
  }
  // The item must be a dictionary, and its parent must still have the text; losing either one
  // counts as not kept.
  const auto isKept = [](const OpenDoc& doc) {
    const KelObj item = KelDictGetKeyString(PDDoc(doc)->catalog, "Item");
    return KelObjGetType(item) == KelTypeDict &&
           KelDictKnownKeyString(KelDictGetKeyString(item, "Parent"), "Text");
  };
  const std::string contents = describe(OpenDoc(folder / "0.pdf").kel());
  save(OpenDoc(folder / "0.pdf"), folder / "1.pdf", kPDSaveFull, kPDSaveCompressAll);
  const OpenDoc copy(folder / "1.pdf");
  EXPECT_TRUE(describe(copy.kel()) == contents);
  EXPECT_TRUE(isKept(copy));
  // Now the item hangs on a weak reference alone, so the next save has to drop it and all that it
  // leads to.
  KelDictSetWeakReference(PDDoc(copy)->catalog, "Item", true);
  save(copy, folder / "2.pdf", kPDSaveFull, kPDSaveCompressAll);
  EXPECT_FALSE(isKept(OpenDoc(folder / "2.pdf")));
}

TEST(Save, DropsADirectValueUnderAWeakKey) {
  const Folder folder;
  const OpenDoc doc(newSample(1));
  const KelObj catalog = PDDoc(doc)->catalog;
  KelDictPutKeyString(catalog, "Cache", KelNewString(doc.kel(), false, "fleeting", 8));
  KelDictSetWeakReference(catalog, "Cache", true);
  save(doc, folder / "copy.pdf");
  EXPECT_EQ(bytesOf(folder / "copy.pdf").find("fleeting"), std::string::npos);
  EXPECT_TRUE(KelDictKnownKeyString(catalog, "Cache"));
  // The copy above lacks the value while the document keeps it. With kPDSaveAdopt the document
  // takes on the state of the new file, and so loses the value as well.
  save(doc, folder / "own.pdf", kPDSaveFull | kPDSaveAdopt);
  EXPECT_FALSE(KelDictKnownKeyString(catalog, "Cache"));
}

TEST(Save, DropsWeakValuesInsideOthers) {
  const Folder folder;
  const OpenDoc doc(newSample(1));
  const KelObj catalog = PDDoc(doc)->catalog;
  for (const char* key : {"Cache", "Kept"}) {
    const KelObj array = KelNewArray(doc.kel(), false, 1);
    KelDictPutKeyString(catalog, key, array);
    KelArrayPut(array, 0, KelNewString(doc.kel(), false, "fleeting", 8));
    KelArraySetWeakReference(array, 0, true);
  }
  // The cached array is thus weak itself and has a weak element, so the save meets a weak value
  // inside one that it drops. The other array stays.
  KelDictSetWeakReference(catalog, "Cache", true);
  save(doc, folder / "own.pdf", kPDSaveFull | kPDSaveAdopt);
  // The array remains, and its element turns to null rather than being removed.
  EXPECT_EQ(KelObjGetType(KelArrayGet(KelDictGetKeyString(catalog, "Kept"), 0)), KelTypeNull);
}

TEST(Save, AnAcquiredObjectSurvivesTheOneAroundIt) {
  const Folder folder;
  const OpenDoc doc(newSample());
  const KelObj unused = KelNewDict(doc.kel(), true, 0), held = KelNewDict(doc.kel(), false, 0);
  KelDictPutKeyString(unused, "Held", held);
  KelDictPutKeyString(held, "Inner", KelNewInteger(doc.kel(), false, 5));
  // Nothing refers to the outer dictionary, so the save drops it. The inner one is a direct object
  // inside it and would go along, were it not acquired here. The release at the end is the
  // counterpart.
  KelObjAcquire(held);
  save(doc, folder / "file.pdf", kPDSaveFull | kPDSaveAdopt);
  EXPECT_TRUE(KelDictKnownKeyString(held, "Inner"));
  KelObjRelease(held);
}

TEST(Save, ObjectStreamsAlwaysGetTheirCrossReferences) {
  const Folder folder;
  const OpenDoc doc(newSample(1));
  const KelObj item = KelNewInteger(doc.kel(), true, 77);
  KelDictPutKeyString(PDDoc(doc)->catalog, "Item", item);
  ASSERT_TRUE(KelObjAddToCollection(KelNewObjCollection(doc.kel()), item));
  {
    const File file =
        File::Open(PathName(Path(folder / "out.pdf"), nullptr), kBXFileRead | kBXFileWrite | kBXFileCreate);
    // These flags would leave out the cross-references of a classic file. But an object in an
    // object stream has no label of its own to be found by, so the data have to be written here
    // all the same.
    KelDocSaveToFile(doc.kel(), file.Get(), KelSaveFlagFull, nullptr);
  }
  const OpenDoc saved(folder / "out.pdf");
  const int32_t number = KelObjGetID(item);
  EXPECT_TRUE(KelObjIsCompressed(KelDocGetObjByID(saved.kel(), number))); /* also before it is loaded */
  EXPECT_EQ(KelIntegerValue(KelDocGetObjByID(saved.kel(), number)), 77);
}

/* The file refers to an object that it does not have, and a new object takes that number. */
TEST(Save, AReferenceToAMissingObjectStaysNull) {
  for (uint32_t flags : {0u, uint32_t{kPDSaveFull}}) {
    const Folder folder;
    const std::string path = folder / "dangling.pdf";
    writeBytes(path, makePDF({{1, "<</Type/Catalog/Pages 2 0 R/Later 3 0 R>>"},
                              {2, "<</Type/Pages/Kids[]/Count 0>>"},
                              {3, "<</Missing 4 0 R>>"}}));
    const auto isMissing = [](PDDoc doc) {
      return !KelDictKnownKeyString(KelDictGetKeyString(doc->catalog, "Later"), "Missing");
    };
    {
      const OpenDoc doc(path);
      const KelObj made = KelNewDict(doc.kel(), true, 0);
      // The test depends on this clash: the new object has just the number that object 3 refers to
      // in vain.
      ASSERT_EQ(KelObjGetID(made), 4);
      KelDictPutKeyString(PDDoc(doc)->catalog, "New", made);
      EXPECT_TRUE(isMissing(doc));
      // An update for the first round and a full save onto the same path for the second. Object 3
      // must lose its reference or have it kept apart in both, and also in the open document.
      save(doc, flags ? path : "", flags);
      EXPECT_TRUE(isMissing(doc));
    }
    const OpenDoc saved(path);
    EXPECT_TRUE(isMissing(saved));
    // The new object itself must not suffer: the catalog's reference to number 4 is a real one.
    EXPECT_TRUE(KelDictKnownKeyString(PDDoc(saved)->catalog, "New"));
  }
}
