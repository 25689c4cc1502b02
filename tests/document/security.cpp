/* Files with passwords, enciphered by another program: the user's is "user", the owner's "owner". */
#include <cstddef>
#include <cstring>
#include <fstream>
#include <iterator>
#include "pdf.h"

#include "document/error_codes.h"
#include "document/host_text.h"
#include "document/security/password_keys.h"
#include "objects/accessors.h"
#include "objects/document.h"
#include "objects/streams/crypt_filters.h"
#include "objects/walks/deep_equal.h"
#include "raises.h"
#include "tovk/pd/merging.h"

using namespace tovk;

namespace {

// What a test hands to `give` through the callback's untyped pointer. Only the address is passed,
// so the struct has to live as long as the call that opens the document.
struct Given {
  const char* password;
  // If true, the callback claims success although nobody was authorised. The opening must fail
  // even so: what counts is the authorisation, not the callback's answer.
  bool answerAnyway = false;
};

// Passes the password on to PDDocAuthorize. That returns the permissions it granted, so a result
// with any bit set counts as success, and 0 as a refusal.
BXBool give(PDDoc doc, void* data) {
  auto* given = static_cast<Given*>(data);
  if (given->answerAnyway) return true;
  return PDDocAuthorize(doc, 3, given->password) != 0;
}

// Opens one of the test files and raises whatever the opening raised. `attempt` first turns the
// error into a code, so that the path is released in either case before `raiseIf` raises it again.
// `given` is a copy that ends with this call, so a document that asked for its password later
// would follow a dangling pointer.
PDDoc open(const char* name, Given given) {
  BXPathName path = BXPathFromPlatformPath((std::string("data/") + name).c_str());
  PDDoc doc = nullptr;
  BXErrorCode code = attempt([&] { doc = PDDocOpenEx(path, nullptr, give, &given, false); });
  BXFileSysReleasePathName(nullptr, path);
  raiseIf(code);
  return doc;
}

// The loops over these files expect the same title and the same start of the page contents in
// each, whatever the cipher.
const char* const files[] = {"rc4-40.pdf", "rc4-128.pdf", "aes-128.pdf"};

// Reads the title from the Info dictionary itself, below the level of PDDocGetInfo. The buffer
// holds 19 characters and the terminator, so a longer title could not be compared in full.
std::string titleOf(PDDoc doc) {
  char title[20] = "";
  PDDictCopyStringValue(KelDocGetInfoDict(PDDocGetKelDoc(doc)), "Title", title, sizeof title);
  return title;
}

TEST(Security, OnlyAPasswordOpensAFile) {
  for (const char* file : files) {
    SCOPED_TRACE(file);
    EXPECT_RAISE(err::passwordNeeded, open(file, {"wrong"}));
    EXPECT_RAISE(err::passwordNeeded, open(file, {""}));
    // The callback says yes without a password, and the error has to be the same as for a wrong
    // one.
    EXPECT_RAISE(err::passwordNeeded, open(file, {nullptr, true}));
    for (const char* password : {"user", "owner"}) {
      // Both passwords must lead to the same key: the title tests the strings of the file, and the
      // page contents test its streams.
      PDDoc doc = open(file, {password});
      char title[20];
      PDDocGetInfo(doc, "Title", title, sizeof title);
      EXPECT_STREQ(title, "A secret");
      AcquiredPDPage page(doc, 0);
      // Decoded mode undoes the encryption as well as the filters of the stream, so the bytes can
      // be compared with plain operators.
      BXStm contents =
          KelStreamOpenStm(KelDictGet(PDPageGetKelObj(page), atoms::Contents), KelStmModeDecoded);
      char data[16];
      EXPECT_EQ(BXStmRead(data, 1, sizeof data, contents), 16);
      // The 16 bytes read have no terminator, hence the explicit length. The operators take 14
      // characters and two blanks follow.
      EXPECT_EQ(std::string(data, 16), "0 0 10 10 re f  ");
      BXStmClose(contents);
      // Released by hand, because the destructor would run only at the end of the block, when the
      // document is already closed.
      page.Release();
      PDDocClose(doc);
    }
  }
}

// One question about rights. `user` tells whether the user's password is enough for it; the
// owner's password must be enough in each case.
struct PermissionCase {
  const char* file;
  int object, operation;
  bool user;
};

TEST(Security, TheOwnersPasswordLiftsWhatTheFileForbids) {
  const PermissionCase cases[] = {
      {"rc4-40.pdf", kPDPermObjDocument, kPDPermOprPrintLow, false},
      {"rc4-40.pdf", kPDPermObjDocument, kPDPermOprModify, true},
      {"rc4-128.pdf", kPDPermObjDocument, kPDPermOprPrintLow, true},
      {"rc4-128.pdf", kPDPermObjDocument, kPDPermOprPrintHigh, false},
      {"rc4-128.pdf", kPDPermObjDocument, kPDPermOprCopy, false},
      {"aes-128.pdf", kPDPermObjDocument, kPDPermOprPrintLow, false},
      {"aes-128.pdf", kPDPermObjAnnotation, kPDPermOprCreate, true},
      {"aes-128.pdf", kPDPermObjPage, kPDPermOprReplace, false},
      {"aes-128.pdf", kPDPermObjDocument, kPDPermOprSecure, false},
  };
  for (const PermissionCase& test : cases) {
    SCOPED_TRACE(std::string(test.file) + " " + std::to_string(test.object) + " " +
                 std::to_string(test.operation));
    PDDoc doc = open(test.file, {"user"});
    // PDDocPermRequest answers 0 for "granted" and something else for "refused", so the comparison
    // with 0 makes it a truth value that `user` can be held against.
    EXPECT_EQ(PDDocPermRequest(doc, test.object, test.operation, nullptr) == 0, test.user);
    // Data that authorises nobody is refused even where the user has the right. For rc4-40.pdf and
    // kPDPermOprModify, null gives 0 but "wrong" does not.
    EXPECT_NE(PDDocPermRequest(doc, test.object, test.operation, "wrong"), 0);
    EXPECT_NE(PDDocAuthorize(doc, 3, "owner"), 0u);
    EXPECT_EQ(PDDocPermRequest(doc, test.object, test.operation, nullptr), 0);
    // A failed attempt returns 0 but takes nothing away: the request that follows is still granted
    // on the strength of the owner's password given before.
    EXPECT_EQ(PDDocAuthorize(doc, 3, "wrong"), 0u);
    EXPECT_EQ(PDDocPermRequest(doc, test.object, test.operation, nullptr), 0);
    PDDocClose(doc);
  }
}

TEST(Security, WhatIsForbiddenIsRefused) {
  PDDoc doc = open("aes-128.pdf", {"user"});
  EXPECT_RAISE(err::notPermitted, PDDocSetPageMode(doc, kPDPageModeUseThumbs));
  // Not every answer other than 0 is the same. Objects 9 and 0 give 1, operation 26 gives 2, and
  // operation 20 on object 2 gives 3, so a caller has to test for 0 and not for one certain code.
  EXPECT_EQ(PDDocPermRequest(doc, 9, 1, nullptr), 1);
  EXPECT_EQ(PDDocPermRequest(doc, 0, 1, nullptr), 1);
  EXPECT_EQ(PDDocPermRequest(doc, 1, 26, nullptr), 2);
  EXPECT_EQ(PDDocPermRequest(doc, 2, 20, nullptr), 3);

  /* Only a save asks whether the encryption may be removed, so that must not free the pages before. */
  PDDocSetNewCryptHandler(doc, BXAtomNull);
  PDDoc target = PDDocCreate();
  // The refusal comes from the source. The target was just created and has no encryption that
  // could forbid anything.
  EXPECT_RAISE(err::notPermitted,
               PDDocInsertPages(target, kPDLastPage, doc, 0, 1, 0, nullptr, nullptr, nullptr, nullptr));
  PDDocClose(target);
  PDDocClose(doc);
}

TEST(Security, AFileThatIsReadAgainAsksForNoPassword) {
  for (const char* file : files) {
    SCOPED_TRACE(file);
    PDDoc doc = open(file, {"user"});
    // Reads the file anew. The `Given` that `open` passed no longer exists, so the document must
    // go on with the key it has and may not call back.
    PDDocSync(doc);
    char title[20];
    PDDocGetInfo(doc, "Title", title, sizeof title);
    EXPECT_STREQ(title, "A secret");
    // Reading again must not raise the rank of the reader either: who came in with the user's
    // password still may not change the security.
    EXPECT_EQ(PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprSecure, nullptr) == 0, false);
    PDDocClose(doc);
  }
}

/* So pages that are inserted into an encrypted document share the fonts that it has. */
TEST(Security, AStreamEqualsItsPlainCopy) {
  // One target serves all the files and is closed last, so the copies in it outlive the documents
  // that they came from.
  PDDoc target = PDDocCreate();
  for (const char* file : files) {
    SCOPED_TRACE(file);
    PDDoc doc = open(file, {"owner"});
    const KelObj contents = KelDictGet(PDDocGetPageObjByNum(doc, 0), atoms::Contents);
    // The copy belongs to a document without encryption, so the comparison has to be of the
    // decrypted data and not of the bytes as they are stored.
    EXPECT_TRUE(PDEKelDeepEqual(contents, KelObjCopy(contents, PDDocGetKelDoc(target), true)));
    PDDocClose(doc);
  }
  PDDocClose(target);
}

/* What a client holds, and what it wants of the next save. */
TEST(Security, AnotherPasswordLeavesTheRestAlone) {
  PDDoc doc = open("aes-128.pdf", {"user"});
  // Fetched before the second authorisation, which must neither invalidate the object nor decipher
  // its text a second time.
  KelObj held = KelDictGet(KelDocGetInfoDict(PDDocGetKelDoc(doc)), atomFromText("Title"));
  EXPECT_NE(PDDocAuthorize(doc, 3, "owner"), 0u);
  int32_t length;
  EXPECT_EQ(std::string(KelStringValue(held, &length)), "A secret");

  BXAtom streams;
  PDDocSetNewCryptFilterMethod(doc, atomFromText("StdCF"), atoms::V2);
  // The first filter is the one for streams, as the query below shows when it reads Identity back
  // into `streams`.
  PDDocSetNewDefaultFilters(doc, atoms::Identity, atomFromText("StdCF"));
  EXPECT_NE(PDDocAuthorize(doc, 3, "owner"), 0u);
  // The last argument, true, asks for what the next save will use. The authorisation in between
  // must not have reset it to what the file has.
  KelDocGetDefaultCryptFilter(PDDocGetKelDoc(doc), &streams, nullptr, nullptr, true);
  EXPECT_EQ(streams, atoms::Identity);
  EXPECT_TRUE(KelDocCryptFiltersChanged(PDDocGetKelDoc(doc)));
  PDDocNewSecurityData(doc); /* and is not used */
  PDDocClose(doc);
}

// Counts the calls of `forbidDeleting`. The test sets it back to 0 for each document, so that it
// can tell one call from several.
int asked;

/* Forbids to delete pages, after asking for the same itself. */
int32_t forbidDeleting(PDDoc doc, int32_t object, int32_t operation, const void* authData) {
  // Counted before the nested request, so that a handler which is entered again would show in the
  // number.
  ++asked;
  // The nested request must not reach this handler again, or the two would call each other without
  // end. A 7 would show that the nested request was refused; the test expects the 5 from below.
  if (PDDocPermRequest(doc, object, operation, authData) != kPDPermGranted) return 7;
  return object == kPDPermObjPage && operation == kPDPermOprDelete ? 5 : 0;
}

TEST(Security, HandlersThatADocumentNamesAreAskedToo) {
  // Static, because the records are registered by address and nothing in this test takes them
  // back. The first procedure accepts any document and the second decides on each request.
  static const PDPermHandlerRec named = {sizeof named, [](PDDoc, KelObj) -> BXBool { return true; },
                                         forbidDeleting, nullptr};
  static const PDPermHandlerRec usage = {sizeof usage, nullptr, forbidDeleting, nullptr};
  const std::map<int, std::string> objects = {{2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
                                              {3, "<</Type/Page/Parent 2 0 R>>"}};
  // Hides the function `open` of this file within the test. It takes a copy of the common objects,
  // and only the catalog differs, by what stands in its Perms dictionary.
  auto open = [&](const char* perms) {
    auto all = objects;
    all[1] = std::string("<</Type/Catalog/Pages 2 0 R/Perms<<") + perms + ">>>>";
    return all;
  };
  TestDoc before(open("/Mine<<>>"));
  // Without a registered handler an entry in Perms forbids nothing.
  EXPECT_EQ(PDDocPermRequest(before, kPDPermObjPage, kPDPermOprDelete, nullptr), 0);
  PDRegisterPermHandler("Mine", &named);
  PDRegisterUsageRightsHandler(&usage);
  EXPECT_RAISE(err::nameInUse, PDRegisterPermHandler("Mine", &named));
  TestDoc after(open("/Mine<<>>")), rights(open("/UR3<<>>")), other(open("/Other<<>>"));
  // `before` was opened before its handler was registered and is asked about again. So handlers
  // have to be looked up at the request and not once at the opening.
  for (PDDoc doc : {PDDoc{before}, PDDoc{after}, PDDoc{rights}}) {
    asked = 0;
    EXPECT_EQ(PDDocPermRequest(doc, kPDPermObjPage, kPDPermOprDelete, nullptr), 5);
    EXPECT_EQ(asked, 1);
    EXPECT_RAISE(err::notPermitted, PDDocDeletePages(doc, 0, 0, nullptr, nullptr));
    // While the scope lives, the named operation is granted and the handler is overruled. It ends
    // with each turn of the loop, before the next document is tried.
    PermissionScope scope(doc, kPDPermObjPage, kPDPermOprDelete);
    EXPECT_EQ(PDDocPermRequest(doc, kPDPermObjPage, kPDPermOprDelete, nullptr), 0);
  }
  // This variant leaves the usage rights out: the same request on the same document gave 5 above
  // and gives 0 here.
  EXPECT_EQ(PDDocPermRequestNoUB(rights, kPDPermObjPage, kPDPermOprDelete, nullptr), 0);
  EXPECT_EQ(PDDocPermRequest(other, kPDPermObjPage, kPDPermOprDelete, nullptr), 0);
}

TEST(Security, SignaturesAreFoundAndRemoved) {
  // Object 3 lists itself among its Kids, so a walk over the fields has to notice where it has
  // been. Object 4 has no type of its own and inherits Sig from its parent, while object 5
  // overrides it with Tx.
  TestDoc doc(
      {{1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</SigFlags 3/Fields[3 0 R]>>/Perms<</DocMDP 6 0 R>>>>"},
       {2, "<</Type/Pages/Kids[]/Count 0>>"},
       {3, "<</FT/Sig/Kids[3 0 R 4 0 R 5 0 R]>>"},
       {4, "<</Parent 3 0 R/V 6 0 R>>"},
       {5, "<</Parent 3 0 R/FT/Tx/V(text)>>"},
       {6, "<</Type/Sig>>"}});
  EXPECT_TRUE(PDDocIsSigned(doc));
  EXPECT_TRUE(PDDocIsCertified(doc));
  PDDocRemoveAllSignatures(doc);
  EXPECT_FALSE(PDDocIsSigned(doc));
  EXPECT_FALSE(PDDocIsCertified(doc));
  // The text field hangs below the signature field but is none itself, so its value has to
  // survive.
  EXPECT_TRUE(KelDictKnown(KelDocGetObjByID(PDDocGetKelDoc(doc), 5), atoms::V));
}

TEST(Security, WhatNobodyCanOpenIsSaidSo) {
  struct Case {
    const char* encryption;
    BXErrorCode code;
  };
  // The refusals depend on the first thing that cannot be handled: an unknown or absent handler,
  // then the version, then the key length or the method of a crypt filter. The last entry is of a
  // kind that can be handled, so there only the password is lacking.
  const Case cases[] = {
      {"<</Filter/Unheard/V 1>>", err::cannotDecrypt},
      {"<</V 1>>", err::cannotDecrypt},
      {"<</Filter/Standard/V 3>>", err::unsupportedCipher},
      {"<</Filter/Standard/V 5/R 5>>", err::newerEncryption},
      {"<</Filter/Standard/V 2/R 3/Length 1280/O()/U()/P 0>>", err::keyTooLong},
      {"<</Filter/Standard/V 4/R 4/CF<</StdCF<</CFM/V3>>>>/StmF/StdCF/O()/U()/P 0>>", err::unsupportedCipher},
      /* A word about embedded files opens nothing while the rest is enciphered. */
      {"<</Filter/Standard/V 4/R 4/CF<</StdCF<</CFM/AESV2>>>>/StmF/StdCF/StrF/StdCF/EFF/StdCF/O()/U()/P 0>>",
       err::passwordNeeded},
  };
  for (const Case& test : cases) {
    const std::map<int, std::string> objects = {
        {1, "<</Type/Catalog/Pages 2 0 R>>"}, {2, "<</Type/Pages/Kids[]/Count 0>>"}, {3, test.encryption}};
    MemoryFile file(makePDF(objects, "/Encrypt 3 0 R"));
    // No callback is given, so a file that needs a password raises passwordNeeded at once instead
    // of asking.
    EXPECT_EQ(attempt([&] { PDDocOpenFromBXFile(file, nullptr, false); }), test.code) << test.encryption;
  }
}

/* Returns a file with an empty page. `settings` are the rest of its encryption dictionary, and `title` is the
 * encrypted title of object 4. */
std::string encryptedPDF(const PasswordEntries& entries, const std::string& settings,
                         const String& title = {}) {
  // Writes bytes as a hexadecimal PDF string, high half first: the byte 0xA3 gives A from 10 and 3
  // from 3, together <A3>. This way any byte may occur without an escape.
  auto hex = [](const auto& bytes) {
    std::string text = "<";
    for (uint8_t byte : bytes) (text += "0123456789ABCDEF"[byte >> 4]) += "0123456789ABCDEF"[byte & 15];
    return text + ">";
  };
  // P is written as a signed number of 32 bits, as PDF has it: 0xFFFFF0C3 becomes -3901.
  return makePDF({{1, "<</Type/Catalog/Pages 2 0 R>>"},
                  {2, "<</Type/Pages/Kids[5 0 R]/Count 1>>"},
                  {3, "<</Filter/Standard/P " + std::to_string(static_cast<int32_t>(entries.permissions)) +
                          "/O" + hex(entries.ownerEntry) + "/U" + hex(entries.userEntry) + settings + ">>"},
                  {4, "<</Title" + hex(title) + ">>"},
                  {5, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"}},
                 "/Encrypt 3 0 R/Info 4 0 R");
}

/* Bits of P that mean nothing in files say in the library's own word who was recognised. */
TEST(Security, AFileCannotMakeItsReaderTheOwner) {
  PasswordEntries entries;
  // Both lowest bits are set. Taken over as they are, they would be mistaken for the library's
  // mark of a recognised owner.
  entries.permissions = 0xFFFFF0C3;
  // The order matters. The key is computed from the password, the owner entry and the permissions,
  // so those two must be complete before `makeKey`, and the user entry is made from the key in
  // turn.
  entries.setOwnerEntry(padPassword("owner"), padPassword(""));
  entries.setUserEntry(entries.makeKey(padPassword("")));
  MemoryFile file(encryptedPDF(entries, "/V 2/R 3/Length 128"));
  PDDoc doc = PDDocOpenFromBXFile(file, nullptr, false);
  EXPECT_NE(PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprModify, nullptr), 0);
  EXPECT_EQ(PDDocGetPermissions(doc) & kPDPermOwner, 0u);
  // The real owner's password must still do what the bits in the file could not.
  EXPECT_NE(PDDocAuthorize(doc, kPDPermOwner, "owner"), 0u);
  EXPECT_EQ(PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprModify, nullptr), 0);
  PDDocClose(doc);
}

/* With crypt filters, a key length stands in two places, and writers often fill in only one of them. */
TEST(Security, AKeyIsAsLongAsTheLongerOfItsLengths) {
  // `keyLength` counts bytes and is what the key is made with. `settings` holds the two lengths
  // that the reader has to work this out from.
  struct Case {
    int32_t keyLength;
    const char* settings;
  };
  // The outer Length is in bits, so 40 stands for 5 bytes. The one in the filter occurs in bytes
  // (16) and in bits (128), and both must give 16. AESV2 needs 16 bytes whatever the outer Length
  // says.
  const Case cases[] = {
      {16, "/Length 40/CF<</StdCF<</CFM/AESV2>>>>"},
      {16, "/Length 40/CF<</StdCF<</CFM/V2/Length 16>>>>"},
      {16, "/Length 40/CF<</StdCF<</CFM/V2/Length 128>>>>"},
      {16, "/Length 128/CF<</StdCF<</CFM/V2/Length 5>>>>"},
      {5, "/Length 40/CF<</StdCF<</CFM/V2/Length 5>>>>"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.settings);
    PasswordEntries entries;
    entries.revision = 4;
    entries.keyLength = test.keyLength;
    entries.setOwnerEntry(padPassword("owner"), padPassword(""));
    entries.setUserEntry(entries.makeKey(padPassword("")));
    MemoryFile file(encryptedPDF(entries, std::string("/V 4/R 4/StmF/StdCF/StrF/StdCF") + test.settings));
    // The opening is the whole test. With a key of another length the user entry would not match,
    // and there is no callback that could supply a password.
    PDDoc doc = PDDocOpenFromBXFile(file, nullptr, false);
    PDDocClose(doc);
  }
}

TEST(Security, CryptFiltersFillAShortKeyWithZeros) {
  BXFileSys memory = BXGetRamFileSys();
  BXPathName path = BXFileSysGetTempPathName(memory, nullptr);
  for (const int32_t keyLength : {5, 10, 16}) {
    SCOPED_TRACE(keyLength);
    PasswordEntries entries;
    entries.revision = 4;
    entries.keyLength = keyLength;
    // Everything is permitted, so the saves below are not refused to a reader who is not the
    // owner.
    entries.permissions = 0xFFFFFFFC;
    entries.setOwnerEntry(padPassword("owner"), padPassword(""));
    const DocumentKey key = entries.makeKey(padPassword(""));
    entries.setUserEntry(key);
    // The array starts as zeros and only the first `keyLength` bytes are overwritten. With a key
    // of 5 bytes, 11 zeros remain at the end.
    std::array<uint8_t, 16> filled = {};
    std::copy_n(key.bytes.begin(), keyLength, filled.begin());
    const std::array<uint8_t, 8> title = {'A', ' ', 's', 'e', 'c', 'r', 'e', 't'};
    // The key for a string depends on the object that it stands in. {4, 0} is the number and
    // generation of the Info dictionary in `encryptedPDF` and has to change together with it.
    const KelCryptKey ofTitle = KelObjDerivePerObjectKey(KelCryptKey(filled), 2, {4, 0});
    MemoryFile file(encryptedPDF(entries,
                                 "/V 4/R 4/StmF/StdCF/StrF/StdCF/Length " + std::to_string(8 * keyLength) +
                                     "/CF<</StdCF<</CFM/V2/Length " + std::to_string(keyLength) + ">>>>",
                                 KelEncryptString(title, ofTitle, kKelCryptRC4)));
    PDDoc doc = PDDocOpenFromBXFile(file, nullptr, false);
    EXPECT_EQ(titleOf(doc), "A secret");
    // The copy is not adopted, so the document stays with `file`, and the update that follows is
    // written there.
    PDDocSave(doc, kPDSaveFull, path, memory, nullptr, nullptr); /* without a filter, if the key is short */
    PDDocSave(doc, 0, nullptr, nullptr, nullptr, nullptr);       /* an update, with that of the file */
    PDDocClose(doc);
    for (const bool isUpdated : {false, true}) {
      doc = isUpdated ? PDDocOpenFromBXFile(file, nullptr, false) : PDDocOpen(path, memory, nullptr, false);
      EXPECT_EQ(titleOf(doc), "A secret");
      // An update keeps the encryption dictionary and with it version 4. The full save has 4 for
      // 16 bytes, but 2 for 5 and 10 bytes.
      EXPECT_EQ(KelDictGetIntOrDefault(KelDocGetEncryptDict(PDDocGetKelDoc(doc)), atoms::V, 0),
                isUpdated || keyLength == 16 ? 4 : 2);
      PDDocClose(doc);
    }
  }
  BXFileSysRemove(memory, path);
  BXFileSysReleasePathName(memory, path);
}

/* To fill in a form, for example, is to give the page a font. */
TEST(Security, AnyPermissionToChangePagesCoversTheirResources) {
  const struct {
    uint32_t permission;
    bool isEnough;
  } cases[] = {{kPDPermPrint, false},    {kPDPermCopy, false},     {kPDPermEdit, true},
               {kPDPermEditNotes, true}, {kPDPermFillForms, true}, {kPDPermAssemble, true}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.permission);
    PasswordEntries entries;
    // The tested permission is added to a pattern that is the same for all cases, so a different
    // result can only come from that permission.
    entries.permissions = 0xFFFFF0C0 | test.permission;
    entries.setOwnerEntry(padPassword("owner"), padPassword(""));
    entries.setUserEntry(entries.makeKey(padPassword("")));
    MemoryFile file(encryptedPDF(entries, "/V 2/R 3/Length 128"));
    PDDoc doc = PDDocOpenFromBXFile(file, nullptr, false);
    AcquiredPDPage page(doc, 0);
    // `attempt` returns 0 if nothing was raised, so one variable covers success and refusal.
    const BXErrorCode expected = test.isEnough ? 0 : err::notPermitted;
    const KelObj font = KelNewDict(PDDocGetKelDoc(doc), true, 0);
    EXPECT_EQ(attempt([&] { PDPageAddKelResource(page, "Font", "F", font); }), expected);
    EXPECT_EQ(attempt([&] { PDPageRemoveKelContents(page); }), expected);
    page.Release();
    PDDocClose(doc);
  }
}

TEST(Security, ACryptFilterMayHaveAnyName) {
  std::ifstream source("data/aes-128.pdf", std::ios::binary);
  std::string bytes((std::istreambuf_iterator<char>(source)), {});
  const std::string_view usual = "StdCF";
  // Both names have five letters, so each object stays at the offset that the file's
  // cross-reference gives for it. The search can go on from the same place, as the new name does
  // not contain the old one.
  for (size_t at = 0; (at = bytes.find(usual, at)) != std::string::npos;)
    bytes.replace(at, usual.size(), "Other");
  MemoryFile file(bytes);
  BXFileSys memory = BXGetRamFileSys();
  BXPathName path = BXFileSysGetTempPathName(memory, nullptr);
  Given password = {"owner"};
  PDDoc doc = PDDocOpenFromBXFileEx(file, give, &password, false);
  EXPECT_EQ(titleOf(doc), "A secret");
  PDDocSave(doc, kPDSaveFull, path, memory, nullptr, nullptr);
  PDDocClose(doc);
  // The second opening shows that the save wrote the renamed filter and its references so that
  // they still belong together.
  doc = PDDocOpenEx(path, memory, give, &password, false);
  EXPECT_EQ(titleOf(doc), "A secret");
  PDDocClose(doc);
  BXFileSysRemove(memory, path);
  BXFileSysReleasePathName(memory, path);
}

/* Whatever the next save will do, a password opens the file as it is now. */
TEST(Security, APasswordMayComeAfterTheNextOnesWereSet) {
  BXFileSys memory = BXGetRamFileSys();
  BXPathName path = BXFileSysGetTempPathName(memory, nullptr);
  for (const char* file : files) {
    for (bool encrypts : {true, false}) {
      SCOPED_TRACE(file);
      PDDoc doc = open(file, {"user"});
      // Set while only the user's password was given. It concerns the next save, so the owner's
      // password below must still be compared with the present file.
      PDDocSetNewCryptHandler(doc, encrypts ? BXAtomFromString("Standard") : BXAtomNull);
      if (encrypts) {
        // The data comes from the handler, is changed in place and then handed back. Until
        // PDDocSetNewSecurityData is called, the next save knows nothing of the changes.
        auto* data = static_cast<StdSecData*>(PDDocNewSecurityData(doc));
        data->revision = 4;
        data->cryptMethod = kPDCryptAES;
        data->newUserPassword = data->hasUserPassword = 1;
        strcpy(data->userPassword, "new");
        PDDocSetNewSecurityData(doc, data);
      }
      EXPECT_TRUE(PDDocAuthorize(doc, kPDPermOwner, "owner") & kPDPermOwner);
      EXPECT_EQ(titleOf(doc), "A secret");
      PDDocSave(doc, kPDSaveFull, path, memory, nullptr, nullptr);
      PDDocClose(doc);

      Given next = {"new"};
      // Without encryption no callback is passed, so the file would fail to open if the save had
      // left it enciphered.
      doc = PDDocOpenEx(path, memory, encrypts ? give : nullptr, &next, false);
      EXPECT_EQ(titleOf(doc), "A secret");
      PDDocClose(doc);
    }
  }
  BXFileSysRemove(memory, path);
  BXFileSysReleasePathName(memory, path);
}

/* A handler with as little as one needs. */
uint32_t authorizeHouse(PDDoc, const void* word, uint32_t wanted) {
  // A missing word is tested for first, since `strcmp` may not be given null.
  const bool right = word && !strcmp(static_cast<const char*>(word), "sesame");
  // Grants opening and printing but nothing else, and only to a caller who wants to open. The test
  // sees both sides of it: printing is allowed and copying is not.
  return right && (wanted & kPDPermOpen) ? uint32_t{kPDPermOpen} | kPDPermPrint : 0;
}

// A variable, so that the test can make the handler offer lengths that must be refused.
int32_t houseKeyLength = 5;

// Hands out memory from BXmalloc that nothing in the handler frees. It always holds 16 bytes, of
// which the first `length` are the key: with 5, the word "house".
void houseKey(PDDoc, uint8_t** key, int32_t* length) {
  *length = houseKeyLength;
  *key = static_cast<uint8_t*>(BXmalloc(16));
  memcpy(*key, "house and garden", 16);
}

// Version 1 stands for keys of 40 bits. That is why 5 bytes are accepted in the test and 6 are too
// many.
void describeHouse(PDDoc doc, KelObj encryption) {
  KelDictPut(encryption, atoms::V, KelNewInteger(PDDocGetKelDoc(doc), false, 1));
}

TEST(Security, ClientsMayBringTheirOwn) {
  static PDCryptHandlerRec house = {};
  // The stated size ends before `reserved9`, so the record claims none of the fields from there
  // on. The handler for vaults further down states its full size instead.
  house.size = offsetof(PDCryptHandlerRec, reserved9);
  house.authorize = authorizeHouse;
  house.newCryptData = houseKey;
  house.fillEncryptDict = describeHouse;
  PDRegisterCryptHandler(&house, "House");
  EXPECT_RAISE(err::nameInUse, PDRegisterCryptHandler(&house, "House"));

  BXFileSys memory = BXGetRamFileSys();
  BXPathName path = BXFileSysGetTempPathName(memory, nullptr);
  PDDoc made = newDocWithPages(2);
  EXPECT_RAISE(err::badParameter, PDDocSetNewCryptHandler(made, BXAtomFromString("Nobody")));
  PDDocSetNewCryptHandler(made, BXAtomFromString("House"));
  PDDocSetInfo(made, "Title", "at home", 7);
  for (int32_t length : {0, 6}) { /* no reader could open the file */
    houseKeyLength = length;
    // An empty key raises the same error as one that is too long. The document has to stay usable
    // after both failures, as the same one is saved next.
    EXPECT_RAISE(err::keyTooLong, PDDocSave(made, kPDSaveFull, path, memory, nullptr, nullptr));
  }
  houseKeyLength = 5;
  PDDocSave(made, kPDSaveFull, path, memory, nullptr, nullptr);
  house.fillEncryptDict = nullptr; /* leaves the version to the library */
  // Overwrites the file of the save before, so what is opened below is the one whose version the
  // library chose.
  PDDocSave(made, kPDSaveFull, path, memory, nullptr, nullptr);
  PDDocClose(made);

  Given wrong = {"wrong"}, right = {"sesame"};
  EXPECT_RAISE(err::passwordNeeded, PDDocOpenEx(path, memory, give, &wrong, false));
  PDDoc doc = PDDocOpenEx(path, memory, give, &right, false);
  EXPECT_EQ(PDDocGetCryptHandler(doc), BXAtomFromString("House"));
  EXPECT_EQ(titleOf(doc), "at home");
  EXPECT_EQ(PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprPrintLow, nullptr), 0);
  EXPECT_NE(PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprCopy, nullptr), 0);
  PDDocClose(doc);
  BXFileSysRemove(memory, path);
  BXFileSysReleasePathName(memory, path);
}

/* A handler with security data and a crypt filter of its own. The key of the filter is the password. */
struct Vault {
  uint32_t size = sizeof(Vault);
  // Filled with zeros, since all 16 bytes serve as the key and not just the letters of the
  // password.
  char password[16] = {};
};

int vaults = 0; /* that were made and not yet freed */

// Called for a document with an encryption dictionary and for one without. Only in the first case
// is there a Word to read; otherwise the password stays blank until `lockVault` fills it in.
void* newVault(PDDoc, KelObj encryption) {
  ++vaults;
  auto* vault = new Vault;
  if (KelObjGetType(encryption) == KelTypeDict)
    PDDictCopyStringValue(encryption, "Word", vault->password, sizeof vault->password);
  return vault;
}

// Has to undo exactly what `newVault` did: the count goes down, and the memory goes back by
// `delete` because it came from `new`.
void freeVault(PDDoc, void* vault) {
  --vaults;
  delete static_cast<Vault*>(vault);
}

// Compares with the data of the file as it is, not with that for the next save. So a password that
// is only planned does not open anything yet. The answer is all permissions or none.
uint32_t authorizeVault(PDDoc doc, const void* word, uint32_t) {
  auto* vault = static_cast<Vault*>(PDDocGetSecurityData(doc));
  return word && !strcmp(static_cast<const char*>(word), vault->password) ? ~0u : 0;
}

// Describes the next save, hence the new security data. The dictionary merely names AESV2 for
// streams and strings; the enciphering itself is left to the library. Word is what `newVault`
// reads when the file is opened again.
void describeVault(PDDoc doc, KelObj encryption) {
  const KelDoc kel = PDDocGetKelDoc(doc);
  const std::string word = static_cast<Vault*>(PDDocGetNewSecurityData(doc))->password;
  auto name = [&](const char* text) { return KelNewNameFromString(kel, false, text); };
  KelObj filter = KelNewDict(kel, false, 0), filters = KelNewDict(kel, false, 0);
  KelDictPutKeyString(filter, "CFM", name("AESV2"));
  KelDictPutKeyString(filters, "VaultCF", filter);
  KelDictPutKeyString(encryption, "CF", filters);
  KelDictPutKeyString(encryption, "StmF", name("VaultCF"));
  KelDictPutKeyString(encryption, "StrF", name("VaultCF"));
  KelDictPutKeyString(encryption, "V", KelNewInteger(kel, false, 4));
  KelDictPutKeyString(encryption, "Word",
                      KelNewString(kel, false, word.data(), static_cast<int32_t>(word.size())));
}

// The key points into the vault and is no copy, so it is valid only as long as the vault. The
// length is always 16: "sesame" counts as six letters and ten zeros.
int32_t vaultKey(KelDoc kel, BXAtom, const uint8_t** key) {
  auto* vault = static_cast<Vault*>(PDDocGetNewSecurityData(PDDocFromKelDoc(kel)));
  *key = reinterpret_cast<uint8_t*>(vault->password);
  return sizeof vault->password;
}

// Takes a password of at most 15 characters, as it is copied with its terminator. The vault then
// belongs to the document, which frees it through `freeVault`.
void lockVault(PDDoc doc, const char* password) {
  auto* vault = static_cast<Vault*>(PDDocNewSecurityData(doc));
  strcpy(vault->password, password);
  PDDocSetNewSecurityData(doc, vault);
}

/* The handler only describes its filter in the encryption dictionary. The file is encrypted accordingly. */
TEST(Security, ClientsMayBringTheirOwnCryptFilters) {
  static const PDCryptFilterProcs filters = {sizeof filters, [](KelDoc, BXAtom) { return true; }, vaultKey,
                                             nullptr};
  static PDCryptHandlerRec handler = {};
  handler.size = sizeof handler;
  handler.authorize = authorizeVault;
  handler.newSecurityData = newVault;
  handler.freeSecurityData = freeVault;
  handler.fillEncryptDict = describeVault;
  handler.cryptFilter = &filters;
  int clientData = 0;
  PDRegisterCryptHandlerEx(&handler, "Vault", &clientData);

  BXFileSys memory = BXGetRamFileSys();
  BXPathName path = BXFileSysGetTempPathName(memory, nullptr);
  PDDoc doc = newDocWithPages(1);
  PDDocSetNewCryptHandler(doc, BXAtomFromString("Vault"));
  lockVault(doc, "sesame");
  PDDocSetInfo(doc, "Title", "first", 5);
  // Adopting makes the document continue with the file just written. Therefore the next save, an
  // update without a path, goes to the same place.
  PDDocSave(doc, kPDSaveFull | kPDSaveAdopt, path, memory, nullptr, nullptr);
  /* Whoever encrypts a document may go on with it. */
  EXPECT_EQ(PDDocGetPermissions(doc), ~0u);
  EXPECT_EQ(PDDocGetCryptHandlerClientData(doc), &clientData);
  PDDocSetInfo(doc, "Title", "second", 6);
  PDDocSave(doc, 0, nullptr, nullptr, nullptr, nullptr);
  PDDocClose(doc);

  Given old = {"sesame"}, next = {"simsim"};
  doc = PDDocOpenEx(path, memory, give, &old, false);
  EXPECT_EQ(titleOf(doc), "second");
  // Changes the password for the next save only. The full save then enciphers everything anew, and
  // the old password must fail afterwards.
  lockVault(doc, "simsim");
  PDDocSave(doc, kPDSaveFull, nullptr, nullptr, nullptr, nullptr);
  PDDocClose(doc);
  EXPECT_RAISE(err::passwordNeeded, PDDocOpenEx(path, memory, give, &old, false));
  doc = PDDocOpenEx(path, memory, give, &next, false);
  EXPECT_EQ(titleOf(doc), "second");

  /* A key that was set for the next save goes before the handler's. */
  const uint8_t key[16] = {1, 2, 3};
  const BXAtom filter = BXAtomFromString("VaultCF");
  PDDocSetNewCryptFilterData(doc, filter, key, sizeof key);
  PDDocSave(doc, kPDSaveFull, nullptr, nullptr, nullptr, nullptr);
  KelCryptFilterData used;
  // The last argument, false, asks for what is in use. After the full save this has to be the key
  // that was set for it.
  EXPECT_TRUE(KelDocGetCryptFilterData(PDDocGetKelDoc(doc), filter, &used, false));
  EXPECT_EQ(memcmp(used.key.key().data(), key, sizeof key), 0);
  PDDocClose(doc);
  // Each vault must have been freed by now, including those of the opening that failed.
  EXPECT_EQ(vaults, 0);
  BXFileSysRemove(memory, path);
  BXFileSysReleasePathName(memory, path);
}

}  // namespace
