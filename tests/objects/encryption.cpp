/*
 * Checks how strings are enciphered and deciphered: in a file read with a key and saved again,
 * through crypt filters with built-in methods, and through procedures of the client. To encipher a
 * string, the filter tests set a default filter, give data under its name and open a KelCryptScope
 * for an object, since KelDocEncryptString gets no object as argument. A document holds the
 * filters in use and those for the next save side by side.
 */
#include "objects/streams/crypt_filters.h"

#include "objects/strings.h"
#include "test_doc.h"
#include "test_file.h"

using namespace tovk;

namespace {

constexpr char key[] = "sixteen byte key";

// A view of the 16 letters without the closing zero of the array.
std::span<const uint8_t> keyBytes() { return {reinterpret_cast<const uint8_t*>(key), 16}; }

KelCryptFilterData filterWith(int32_t method) {
  KelCryptFilterData filter;
  filter.method = method;
  filter.derivation = 4;
  filter.key.set(4, keyBytes());
  return filter;
}

/* The text of object 4 as it stands in a file: "<" digits ">". */
std::string enciphered(std::string_view text) {
  // The key depends on the number of the object, here 4 with generation 0, so the text has to
  // stand in the fourth object that a test file adds.
  KelCryptKey own = KelObjDerivePerObjectKey(KelCryptKey(keyBytes()), 2, {4, 0});
  std::string hex = "<";
  // The bytes are taken as unsigned, since those from 0x80 on could otherwise turn negative and
  // print as more than two digits.
  for (unsigned char c :
       KelEncryptString({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, own, kKelCryptRC4)) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02X", c);
    hex += digits;
  }
  return hex + ">";
}

/* Those of signatures are plain in a file. */
void expectContents(KelObj dict) {
  // Signature has a ByteRange and Indirect has one through a reference to object 5, so the
  // contents of both are taken as they stand: 616263 reads as abc. Note has none, and its text is
  // enciphered.
  for (auto [name, contents] : {std::pair("Signature", "abc"), {"Indirect", "def"}, {"Note", "note"}}) {
    KelObj holder = KelDictGetKeyString(dict, name);
    EXPECT_EQ(KelStringValueAsView(KelDictGetKeyString(holder, "Contents")), contents) << name;
  }
}

/* The file that a full save writes. */
std::string savedText(KelDoc doc, const KelDocSaveParams& params) {
  TempPathName path(BXGetRamFileSys());
  File file = File::Open(path, kBXFileRead | kBXFileWrite | kBXFileCreate);
  KelDocSaveToFile(doc, file.Get(), KelSaveFlagFull | KelSaveFlagKeepXref, &params);
  std::string text(static_cast<size_t>(BXFileGetEOF64(file.Get())), 0);
  BXFileSetPos(file.Get(), 0);
  BXFileRead(file.Get(), text.data(), static_cast<int32_t>(text.size()));
  return text;
}

TEST(Encryption, StringsOfAFileAreReadWithTheKey) {
  TestFile file;
  file.add("<</Type/Catalog/Pages 2 0 R/Strings 4 0 R>>")
      .add("<</Type/Pages/Kids[]/Count 0>>")
      .add("<</Filter/Standard/V 2/O(as it stands)>>");
  file.add("<</A" + enciphered("secret") + "/B[" + enciphered("inside") +
           "]/Signature<</ByteRange[0 1]/Contents<616263>>>"
           "/Indirect<</ByteRange 5 0 R/Contents<646566>>>/Note<</Contents" +
           enciphered("note") + ">>>>")
      .add("[0 1]");
  file.end("/Root 1 0 R/Encrypt 3 0 R/ID[(a)(b)]");
  OpenedText opened(file.text, false);
  KelDocSaveParams params = {};
  params.size = sizeof params;
  EXPECT_RAISE(err::notAuthorized, savedText(opened.doc, params)); /* it would hold the enciphered strings */
  KelDocSetNewCryptKey(opened.doc, 2, key, 16);
  EXPECT_FALSE(KelDocIsDirty(opened.doc));
  KelObj dict = KelDocGetObjByID(opened.doc, 4);
  EXPECT_EQ(KelStringValueAsView(KelDictGetKeyString(dict, "A")), "secret");
  // A string inside a direct array goes by the key of object 4 around it.
  EXPECT_EQ(KelStringValueAsView(KelArrayGet(KelDictGetKeyString(dict, "B"), 0)), "inside");
  expectContents(dict);
  // The strings of the encryption dictionary itself are not deciphered.
  EXPECT_EQ(KelStringValueAsView(KelDictGetKeyString(KelDocGetObjByID(opened.doc, 3), "O")), "as it stands");

  params.cryptVersion = 2;
  params.cryptKey = key;
  params.cryptKeyLength = 16;
  OpenedText saved(savedText(opened.doc, params), false);
  KelDocSetNewCryptKey(saved.doc, 2, key, 16);
  // Goes through the catalog, so the check does not depend on the numbers of objects in the saved
  // file.
  expectContents(KelDictGetKeyString(KelDocGetRoot(saved.doc), "Strings"));

  /* Without an encryption dictionary, the file would be plain whatever the key. */
  TestDoc plain;
  EXPECT_RAISE(err::badParameter, savedText(plain, params));
}

TEST(Encryption, CryptFiltersEncipherAndDecipherStrings) {
  TestDoc doc;
  KelDocSetDefaultCryptFilter(doc, atoms::Identity, atoms::Type, 4, false);
  auto* entry = asIndirect(KelObjGetEntry(doc.dict(true).value));
  KelCryptScope scope(doc, entry, false);
  // The default names a filter that has no data so far, and this is refused rather than passed on
  // as plain text.
  EXPECT_RAISE(err::unknownFilter, KelDocEncryptString(doc, "text", false));
  for (int32_t method : {kKelCryptRC4, kKelCryptAESZeroIV, kKelCryptAES}) {
    KelCryptFilterData filter = filterWith(method);
    KelDocSetCryptFilterData(doc, atoms::Type, &filter, false);
    String text = KelDocEncryptString(doc, "text", false);
    EXPECT_NE(text, "text");
    EXPECT_EQ(KelDocDecryptString(doc, text), "text");
  }
  /* A filter that lost its key must not write plain text. */
  KelCryptFilterData empty = filterWith(kKelCryptAES);
  KelDocFreeCryptKey(empty.key);
  KelDocSetCryptFilterData(doc, atoms::Type, &empty, false);
  EXPECT_RAISE(err::unknownFilter, KelDocEncryptString(doc, "text", false));
}

/* A handler that claims a longer result than it was given room for. */
int32_t boastingHandler(KelDoc, BXAtom, char* output, const char* input, int32_t, int32_t length, uint16_t,
                        uint32_t) {
  // Without output, the call asks how much room is needed, 4 for "text". With output, it copies
  // the 4 letters and claims 1048576, and the caller has to cut that down to the room it gave.
  if (!output) return length;
  std::copy_n(input, length, output);
  return 1 << 20;
}

TEST(Encryption, HandlersGetNoMoreThanTheirRoom) {
  TestDoc doc;
  KelDocSetDefaultCryptFilter(doc, atoms::Identity, atoms::Type, 4, false);
  KelCryptFilterData own;
  KelDocSetCryptFilterData(doc, atoms::Type, &own, false);
  KelCryptScope scope(doc, asIndirect(KelObjGetEntry(doc.dict(true).value)), false);
  EXPECT_RAISE(err::noDecodeFilter, KelDocDecryptString(doc, "text"));
  KelDocSetStringCryptProcs(doc, boastingHandler, boastingHandler);
  EXPECT_EQ(KelDocDecryptString(doc, "text"), "text");
  EXPECT_EQ(KelDocEncryptString(doc, "text", false), "text");
}

TEST(Encryption, TheNextSaveHasFiltersOfItsOwn) {
  TestDoc doc;
  EXPECT_FALSE(KelDocCryptFiltersChanged(doc));
  KelCryptFilterData filter = filterWith(kKelCryptRC4);
  KelDocSetCryptFilterData(doc, atoms::Type, &filter, false);
  // The last argument picks the set: false for the filters in use, true for those of the next
  // save. The same filter in both counts as no change, but another derivation does.
  KelDocSetCryptFilterData(doc, atoms::Type, &filter, true);
  EXPECT_FALSE(KelDocCryptFiltersChanged(doc));
  filter.derivation = 5;
  KelDocSetCryptFilterData(doc, atoms::Type, &filter, true);
  EXPECT_TRUE(KelDocCryptFiltersChanged(doc));
  KelDocSetDefaultCryptFilter(doc, atoms::Type, atoms::Type, 4, true);
  EXPECT_FALSE(KelDocUsesStringCryptFilter(doc, false));
  KelDocCommitCryptFilters(doc);
  EXPECT_TRUE(KelDocUsesStringCryptFilter(doc, false));
  EXPECT_FALSE(KelDocCryptFiltersChanged(doc));
  BXAtom stream, string;
  KelDocGetDefaultCryptFilter(doc, &stream, &string, nullptr, true);
  // The commit moved the next set into use and left no default behind in it. A second commit
  // therefore leaves strings with Identity.
  EXPECT_EQ(stream, BXAtomNull);
  KelDocCommitCryptFilters(doc);
  KelDocGetDefaultCryptFilter(doc, &stream, &string, nullptr, false);
  EXPECT_EQ(string, atoms::Identity);
}

}  // namespace
