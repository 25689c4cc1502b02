/*
 * Makes streams from memory, from files and from written objects, and compares their data in two
 * forms: as stored, and as decoded by the filters of their dictionary. StreamDoc builds the
 * attributes and the streams, with the data either taken over at once or held by reference and
 * read from the source later. Files built with TestFile add what a parser has to cope with, such
 * as wrong lengths, encryption and object streams. The decoded text is the measure throughout,
 * since a wrong filter, key or length would change it.
 */
#include "objects/streams/stream.h"

#include <filesystem>
#include <fstream>

#include "objects/streams/filters.h"
#include "objects/syntax/endstream.h"
#include "objects/syntax/tokenizer.h"
#include "objects/syntax/writer.h"
#include "support/limits.h"
#include "support/streams/kinds.h"
#include "test_doc.h"
#include "test_file.h"

using namespace tovk;

namespace {

// Reads once into a buffer of 100,000 bytes, so longer data would be cut there.
std::string all(IOStm stream) {
  std::string data(100000, 0);
  data.resize(stream->Read(data.data(), data.size()));
  return data;
}
std::string decodedData(KelObj stream) { return all(KelStreamGetDataStm(stream, KelStmModeDecoded)); }
std::string storedData(KelObj stream) { return all(KelStreamGetDataStm(stream, KelStmModeRaw)); }

struct StreamDoc : TestDoc {
  IOStm memory(std::string_view text) { return BXMemReadStmNew(text.data(), text.size()); }
  // A lone filter is entered as a name, several as an array. With none, the array is empty and can
  // be filled afterwards.
  KelObj filtered(std::initializer_list<const char*> filters) {
    KelObj attributes = dict(), list = array();
    for (const char* filter : filters) KelArrayPut(list, KelArrayLength(list), name(filter));
    KelDictPutKeyString(attributes, "Filter", filters.size() == 1 ? KelArrayGet(list, 0) : list);
    return attributes;
  }
  // The -1 stands for a length up to the end of the source. Without encode, the text is taken as
  // data to which the filters have already been applied.
  KelObj stream(std::string_view text, KelObj attributes = {}, bool encode = false,
                bool byReference = false) {
    return KelNewStreamInternal(doc, memory(text), 0, encode, attributes, kelNullObj, -1, byReference);
  }
};

const std::string text = "a text of a few words, and of a few more words, and of a few more words again";

TEST(KelStreams, KeepTheirDataAsTheyGotIt) {
  StreamDoc doc;
  KelObj stream = doc.stream(text);
  EXPECT_EQ(decodedData(stream), text);
  EXPECT_EQ(KelStreamLength(stream), static_cast<int32_t>(text.size()));
  // The stream itself can be asked for a key just like its dictionary.
  EXPECT_TRUE(
      KelObjEqual(KelDictGet(stream, atoms::Length), KelDictGet(KelStreamDict(stream), atoms::Length)));
  EXPECT_EQ(keysOf(KelStreamDict(KelNewEmptyStream(doc))), "Length ");
  EXPECT_EQ(decodedData(KelNewEmptyStream(doc)), "");

  /* Data that is encoded already is taken to its end, whatever length was given. */
  BXStm source = BXMemStmRdOpen(text.data(), text.size());
  stream = KelNewStream(doc, true, source, 2, false, kelNullObj, kelNullObj, 5);
  EXPECT_EQ(decodedData(stream), text.substr(2));
  // Position -1 means where the source stands. That is still 0, although the stream before was
  // read from 2 on. With encoding, the length of 5 counts.
  KelStreamSetData(stream, source, -1, true, kelNullObj, kelNullObj, 5);
  EXPECT_EQ(decodedData(stream), text.substr(0, 5));
  KelObj dict = doc.filtered({"FlateDecode"});
  // The text has 77 bytes, so 50 from position 70 are too many. The failure leaves the stream with
  // its old data.
  EXPECT_RAISE(err::sourceTooShort, KelStreamSetData(stream, source, 70, true, dict, kelNullObj, 50));
  EXPECT_TRUE(KelObjIsNull(KelObjGetContainer(dict))); /* it can still be used */
  EXPECT_EQ(decodedData(stream), text.substr(0, 5));
  BXStmClose(source);
  // A stream has to be indirect, but the dictionary given for it direct.
  EXPECT_RAISE(err::expectedIndirect, KelNewStream(doc, false, nullptr, 0, false, kelNullObj, kelNullObj, 0));
  EXPECT_RAISE(err::expectedDirect,
               KelNewStream(doc, true, nullptr, 0, false, doc.dict(true), kelNullObj, 0));
}

/* A small file can hold page contents of any length. */
TEST(KelStreams, PageContentsHaveALimit) {
  StreamDoc doc;
  const KelObj contents = doc.array(),
               blanks = doc.stream(std::string(1 << 20, ' '), doc.filtered({"FlateDecode"}), true);
  // One small encoded stream listed 300 times stands for 300 MiB of blanks. Looking for a token in
  // them must end in an error instead of going through them.
  for (int32_t n = 0; n < 300; ++n) KelArrayPut(contents, n, blanks);
  KelToken token;
  EXPECT_RAISE(err::tooComplex, KelReadToken(*KelContentsOpenStm(contents), true, token));
}

TEST(KelStreams, AreEncodedByTheFiltersOfTheirDictionary) {
  StreamDoc doc;
  for (auto filters : {std::initializer_list<const char*>{"FlateDecode"},
                       {"ASCII85Decode", "LZWDecode"},
                       {"AHx"},
                       {"A85", "RL", "Fl"}}) {
    // By reference, the text is encoded when it is asked for, so the length is compared only for
    // the other kind.
    for (bool byReference : {false, true}) {
      KelObj stream = doc.stream(text, doc.filtered(filters), true, byReference);
      EXPECT_EQ(decodedData(stream), text);
      EXPECT_NE(storedData(stream), text);
      if (!byReference) {
        EXPECT_EQ(KelStreamLength64(stream), static_cast<int64_t>(storedData(stream).size()));
      }
      // The stored bytes given to a new stream without encoding must decode the same way, which
      // shows that filters are applied in the order of the list.
      KelObj copy = doc.stream(storedData(stream), doc.filtered(filters));
      EXPECT_EQ(decodedData(copy), text);
    }
  }
  EXPECT_RAISE(err::noEncodeFilter2, doc.stream(text, doc.filtered({"Nonsense"}), true));
  EXPECT_RAISE(err::noDecodeFilter2, decodedData(doc.stream(text, doc.filtered({"Nonsense"}))));
  KelObj many = doc.filtered({});
  // A list of 33 filters is over the limit, even though each filter is known.
  for (int i = 0; i < 33; ++i) KelArrayPut(KelDictGet(many, atoms::Filter), i, doc.name("FlateDecode"));
  EXPECT_RAISE(err::tooComplex, decodedData(doc.stream(text, many)));
}

TEST(KelStreams, ByReferenceNeedNoParametersAfterTheCall) {
  StreamDoc doc;
  auto other = std::make_unique<StreamDoc>();
  // In the second round the parameters belong to another document, which is then closed
  // altogether.
  for (TestDoc* owner : {static_cast<TestDoc*>(&doc), static_cast<TestDoc*>(other.get())}) {
    KelObj params = owner->dict();
    KelDictPutKeyString(params, "Predictor", doc.integer(12));
    KelDictPutKeyString(params, "Columns", doc.integer(4));
    KelObj stream =
        KelNewStreamInternal(doc, doc.memory(text), 0, true, doc.filtered({"FlateDecode"}), params, -1, true);
    const std::string encoded = storedData(stream);
    // Must come before the other document goes, as that is where they live.
    KelObjDestroy(params);
    if (owner != &doc) other.reset();
    // Encodes the data anew, now from what the stream itself has kept of the parameters.
    EXPECT_EQ(storedData(stream), encoded);
  }
}

TEST(KelStreams, WhatUnfoldsWithoutEndIsCutOff) {
  StreamDoc doc;
  // The byte 0x81 repeats the next one 257 - 129 = 128 times. The 0x7F made by that means, in the
  // second pass, that 128 bytes follow as they are.
  std::string runs; /* each pair of bytes is 128 bytes, which are a run themselves */
  for (uint64_t made = 0; made < limits::filterInput + 1000; made += 128) runs += "\x81\x7F";
  KelObj stream = doc.stream(runs, doc.filtered({"RL", "RL"}));
  IOStm data = KelStreamGetDataStm(stream, KelStmModeDecoded);
  // The second filter gets input up to the limit and loses one length byte for each group of 129
  // it begins. With 130 bytes of input, (130 + 128) / 129 = 2 would be lost and 128 remain.
  EXPECT_EQ(data->Skip(toTheEnd), limits::filterInput - (limits::filterInput + 128) / 129);
  // Tells a cut from a regular end.
  EXPECT_TRUE(data->broken);
}

TEST(KelStreams, FilterParametersAreReadAndChecked) {
  StreamDoc doc;
  struct {
    const char* filter;
    const char* key;
    int32_t value;
    BXErrorCode code;
  } cases[] = {{"FlateDecode", "Predictor", 12, 0},
               {"FlateDecode", "Predictor", 3, err::flateParams},
               {"FlateDecode", "Columns", 0, err::flateParams},
               {"FlateDecode", "BitsPerComponent", 12, err::flateParams},
               {"LZWDecode", "BitsPerComponent", 12, 0},
               {"LZWDecode", "EarlyChange", 0, 0},
               {"LZWDecode", "EarlyChange", -3, err::lzwParams},
               {"LZWDecode", "Predictor", 99, err::lzwParams}};
  for (auto& c : cases) {
    KelObj params = doc.dict(), attributes = doc.filtered({"ASCII85Decode", c.filter}), list = doc.array();
    KelDictPutKeyString(params, c.key, doc.integer(c.value));
    // The parameters go with the second filter, so entry 0 stays null for ASCII85Decode, which
    // takes none.
    KelArrayPut(list, 1, params);
    BXErrorCode code = attempt([&] {
      KelObj stream = KelNewStreamInternal(doc, doc.memory(text), 0, true, attributes, list, -1, false);
      // Encoding used the list as an argument; decoding finds it only in the dictionary. An error
      // from either step ends up in code.
      KelDictPutKeyString(stream, "DecodeParms", list);
      EXPECT_EQ(decodedData(stream), text);
    });
    EXPECT_EQ(code, c.code) << c.filter << c.key << c.value;
  }
}

TEST(KelStreams, DataIsEncodedWithTheDecodeParmsOfTheDictionary) {
  StreamDoc doc;
  // Four bytes are one row in both senses used below: 4 columns of a byte for the predictor, or 32
  // of a bit for the fax filter.
  const std::string row = "\xA5\x5A\xF0\x0F";
  struct {
    const char* filter;
    std::initializer_list<std::pair<const char*, int32_t>> params;
  } cases[] = {{"FlateDecode", {{"Predictor", 12}, {"Columns", 4}}},
               {"LZWDecode", {{"EarlyChange", 0}}},
               {"CCITTFaxDecode", {{"K", -1}, {"Columns", 32}}}};
  for (const auto& c : cases) {
    for (bool byReference : {false, true}) {
      // Here the parameters stand in the dictionary from the start, and the argument for them
      // stays null, so encoding has to look there.
      const KelObj params = doc.dict(), attributes = doc.filtered({c.filter}), list = doc.array();
      for (const auto& [key, value] : c.params) KelDictPutKeyString(params, key, doc.integer(value));
      KelArrayPut(list, 0, params);
      KelDictPutKeyString(attributes, "DecodeParms", list);
      std::string rows;
      for (int i = 0; i < 500; ++i) rows += row;
      const KelObj stream = doc.stream(rows, attributes, true, byReference);
      EXPECT_EQ(decodedData(stream), rows) << c.filter;
      // Passing the stream's own dictionary keeps its filter and parameters for the new data.
      KelStreamSetDataInternal(stream, doc.memory(row), 0, true, KelStreamDict(stream), kelNullObj, -1,
                               byReference);
      EXPECT_EQ(decodedData(stream), row) << c.filter;
    }
  }
}

TEST(KelStreams, DataHeldByReferenceIsAWindowOfItsSource) {
  StreamDoc doc;
  IOStm source = doc.memory(text);
  source->SeekTo(10);
  // Position -1 takes the source from where it stands, so the window begins at 10.
  KelObj stream = KelNewStreamInternal(doc, source, -1, false, kelNullObj, kelNullObj, -1, true);
  EXPECT_EQ(KelStreamPos(stream), 10);
  EXPECT_EQ(KelStreamLength(stream), static_cast<int32_t>(text.size()) - 10);
  IOStm one = KelStreamGetDataStm(stream, KelStmModeDecoded),
        two = KelStreamGetDataStm(stream, KelStmModeDecoded);
  EXPECT_EQ(one->Tell(), 0u);
  // Reading in turn shows that both readers keep a position of their own, counted from the start
  // of the window, and leave the source's at 10.
  for (size_t i = 10; i < 20; ++i) {
    EXPECT_EQ(one->GetByte(), text[i]);
    EXPECT_EQ(two->GetByte(), text[i]);
  }
  EXPECT_EQ(source->Tell(), 10u);
  // From position 10 the source is 10 bytes short of this length.
  EXPECT_RAISE(err::sourceTooShort, KelNewStreamInternal(doc, source, 10, true, kelNullObj, kelNullObj,
                                                         static_cast<int64_t>(text.size()), true));
}

TEST(KelStreams, ASourceThatHasBecomeShorterIsNotCutOff) {
  StreamDoc doc;
  const File file = File::Open(TempPathName(BXGetRamFileSys()), kBXFileRead | kBXFileWrite | kBXFileCreate);
  const std::string data(50'000, 'x');
  BXFileWrite(file.Get(), data.data(), static_cast<int32_t>(data.size()));
  KelObj stream = KelNewStreamInternal(doc, BXFileReadStmNew(file.Get()), 0, true,
                                       doc.filtered({"FlateDecode"}), kelNullObj, -1, true);
  EXPECT_EQ(decodedData(stream), data);
  // The stream has noted 50,000 bytes. Encoding the 10 that are left would give sound but wrong
  // data, so it has to raise.
  BXFileSetEOF64(file.Get(), 10);
  EXPECT_RAISE(err::sourceTooShort, storedData(stream));
}

TEST(KelStreams, ChangingTheDataKeepsOrReplacesTheDictionary) {
  StreamDoc doc;
  KelObj stream = doc.stream(text, doc.filtered({"FlateDecode"}), true);
  KelObj dict = KelStreamDict(stream);
  // The dictionary is the stream's own, so having a container is no obstacle here.
  KelStreamSetDataInternal(stream, doc.memory("new"), 0, true, dict, kelNullObj, -1, false);
  EXPECT_EQ(decodedData(stream), "new");
  EXPECT_TRUE(KelObjEqual(KelStreamDict(stream), dict));
  EXPECT_RAISE(err::hasContainer, doc.stream("x", dict)); /* it belongs to the stream */
  // A null dictionary takes the filter away, so the data is stored as it is.
  KelStreamSetDataInternal(stream, doc.memory("plain"), 0, true, kelNullObj, kelNullObj, -1, false);
  EXPECT_EQ(storedData(stream), "plain");
  // The old dictionary has been released and can serve a new stream.
  doc.stream("x", dict);
}

/* The data of object 3 in a file, or "error" with the code. */
std::string dataInFile(const std::string& dict, const std::string& data, bool damaged,
                       const std::string& four = "5") {
  TestFile file;
  file.add("<</Type/Catalog/Pages 2 0 R>>").add("<</Kids[]/Count 0>>");
  file.add("<<" + dict + ">>stream\n" + data + "\nendstream").add(four);
  size_t table = file.end("/Root 1 0 R");
  // Spoils the word "xref" without moving any bytes, which forces a repair on opening.
  if (damaged) file.text.replace(table, 4, "xxxx");
  OpenedText opened(file.text, damaged);
  EXPECT_EQ(KelDocWasRepaired(opened.doc) != 0, damaged);
  std::string found;
  BXErrorCode code = attempt([&] {
    KelObj stream = KelDocGetObjByID(opened.doc, 3);
    found = decodedData(stream);
    // The Length must agree with the data that was found, even where the one in the file was
    // wrong.
    EXPECT_EQ(KelStreamLength(stream), static_cast<int32_t>(found.size()));
  });
  char text[20];
  std::snprintf(text, sizeof text, "error %x", code);
  return code ? text : found;
}

TEST(KelStreams, TheLengthInAFileIsOnlyBelievedWhenTheFileIsSound) {
  EXPECT_EQ(dataInFile("/Length 5", "abcdefgh", false), "abcde");
  EXPECT_EQ(dataInFile("/Length 4 0 R", "abcdefgh", false), "abcde");
  EXPECT_EQ(dataInFile("/Length 3 0 R", "abcdefgh", false), "error 40000004"); /* its own length */
  // A searched end lies right before "endstream", so the line end in front of it counts as data.
  EXPECT_EQ(dataInFile("/Length 3 0 R", "abcdefgh", true), "abcdefgh\n");
  EXPECT_EQ(dataInFile("/Length -1", "abcdefgh", false), "error 4000000c");
  EXPECT_EQ(dataInFile("/Length 5", "abcdefgh", true), "abcdefgh\n");
  // Even in a repaired file the length stands if "endstream" follows where it says, and then the
  // line end is not part of the data.
  EXPECT_EQ(dataInFile("/Length 8", "abcdefgh", true), "abcdefgh");
  // Within a line, "endstream" is data, unless "endobj" comes next, as in the case below.
  EXPECT_EQ(dataInFile("/Length 99999", "an endstream\nendstreams\nend", true),
            "an endstream\nendstreams\nend\n");
  EXPECT_EQ(dataInFile("/Length 99999", "an endstream \r\nendobj\n", true), "an ");
}

TEST(KelStreams, WhereARepairIsAllowedAWrongLengthLosesNothing) {
  TestFile file;
  file.add("<</Type/Catalog/Pages 2 0 R>>").add("<</Kids[]/Count 0>>");
  // The Length of object 3 is too small, and that of object 4 right.
  file.add("<</Length 5>>stream\nabcdefgh\nendstream").add("<</Length 8>>stream\nabcdefgh\nendstream");
  // Object 5 has a right Length but a misspelt end. A search would run on to the "endstream" of
  // object 6.
  file.add("<</Length 4>>stream\nabcd\nend?tream").add("<</Length 4>>stream\nefgh\nendstream");
  file.end("/Root 1 0 R");
  OpenedText opened(file.text, true);
  EXPECT_FALSE(KelDocWasRepaired(opened.doc));
  EXPECT_EQ(decodedData(KelDocGetObjByID(opened.doc, 3)), "abcdefgh\n");
  EXPECT_EQ(decodedData(KelDocGetObjByID(opened.doc, 4)), "abcdefgh");
  EXPECT_EQ(decodedData(KelDocGetObjByID(opened.doc, 5)), "abcd"); /* and takes nothing of the next stream */
}

/* Many streams with wrong lengths may all end at one far "endstream". */
TEST(KelStreams, ALongSearchForTheEndIsNotRepeated) {
  std::string bytes;
  while (bytes.size() < 20000) bytes += "a line\n";
  const uint64_t end = bytes.size();
  bytes += "endstream\n";
  KnownEndstreams known;
  // The end lies at 20006, the first multiple of 7 from 20000 on.
  EXPECT_EQ(KelFindEndstream(*BXMemReadStmNew(bytes.data(), bytes.size()), 700, &known), end);
  bytes.resize(end); /* from here on, only what was remembered can find the end */
  // A start of 0 lies before the stretch searched at first and 7000 within it. Both must arrive at
  // the remembered end.
  for (uint64_t start : {0, 700, 7000})
    EXPECT_EQ(KelFindEndstream(*BXMemReadStmNew(bytes.data(), bytes.size()), start, &known), end);
}

TEST(KelStreams, ADictionaryThatHasAContainerIsRefused) {
  StreamDoc doc;
  KelObj holder = doc.dict(true), attributes = doc.dict();
  KelDictPutKeyString(holder, "Inner", attributes);
  EXPECT_RAISE(err::hasContainer, doc.stream(text, attributes));
  // The refusal comes before a Length or anything else is entered.
  EXPECT_EQ(keysOf(attributes), "");
}

TEST(KelStreams, WithoutAnyEndTheLengthIsAllThereIs) {
  TestFile file;
  file.add("<</Type/Catalog/Pages 2 0 R>>")
      .add("<</Type/Pages/Kids[]/Count 0>>")
      .add("<</Length 5>>\nstream\nabcde");
  // There is no table, so the file is repaired. Object 4 claims 99 bytes but gets the six up to
  // the end of the file.
  OpenedText opened(file.text + "trailer\n<</Root 1 0 R>>\n4 0 obj\n<</Length 99>>\nstream\ncut of");
  ASSERT_TRUE(KelDocWasRepaired(opened.doc));
  char data[9] = {};
  EXPECT_EQ(KelStreamReadData(KelDocGetObjByID(opened.doc, 3), data, 8), 5);
  EXPECT_STREQ(data, "abcde");
  EXPECT_EQ(KelStreamReadData(KelDocGetObjByID(opened.doc, 4), data, 8), 6);
  EXPECT_STREQ(data, "cut of");
}

/* ---- Encryption ---- */

enum Cipher { rc4, aes };

/* Gives a document an encryption for what is read (or for the next save). */
void encrypt(KelDoc doc, Cipher cipher, bool nextSave) {
  const uint8_t key[17] = "0123456789abcdef";
  KelCryptSet& set = nextSave ? doc->crypt.next : doc->crypt.current;
  if (cipher == rc4) return set.key.set(2, {key, 16});
  KelCryptFilterData filter;
  filter.method = kKelCryptAES;
  filter.derivation = 4;
  filter.key.set(4, {key, 16});
  BXAtom name = BXAtomFromString("StdCF"), forFiles = BXAtomFromString("Files");
  KelDocSetCryptFilterData(doc, name, &filter, nextSave);
  // Leaves out the first three characters, so that embedded files have another key and a mix-up of
  // the filters shows.
  filter.key.set(4, {key + 3, 13});
  KelDocSetCryptFilterData(doc, forFiles, &filter, nextSave);
  KelDocSetDefaultCryptFilter(doc, name, name, 4, nextSave);
}

TEST(KelStreams, EncryptedDataIsDecipheredOnTheWay) {
  // The Crypt filter and an XRef stream leave the data readable. With EmbeddedFile, the filter
  // named under EFF applies instead of the default one.
  struct {
    Cipher cipher;
    const char* key;
    const char* value;
    bool plain;
  } cases[] = {{rc4, "X", "X", false},
               {aes, "X", "X", false},
               {aes, "Type", "EmbeddedFile", false},
               {aes, "Filter", "Crypt", true},
               {rc4, "Type", "XRef", true}};
  for (auto& c : cases) {
    StreamDoc source;
    KelObj made = source.stream(text), encryptDict = source.dict(true);
    KelDictPutKeyString(made, c.key, source.name(c.value));
    KelDictPutKeyString(made, "Text", source.string("a secret"));
    KelDictPutKeyString(encryptDict, "EFF", source.name("Files"));
    KelDocSetEncryptDict(source, encryptDict);
    KelRunningSave save(source);
    save.newEncrypt = encryptDict;
    encrypt(source, c.cipher, true);
    Vector<uint8_t> bytes;
    save.output = BXVectorWriteStmNew(bytes);
    KelObjWriter writer(save.output);
    KelWriteObject(writer, made, false);
    // Has to come before the bytes are copied, so that nothing is still held back.
    save.output->Finish();
    std::string body(bytes.begin(), bytes.end());
    EXPECT_EQ(body.find(text) != body.npos, c.plain) << c.value;
    // A Crypt filter frees only the data, and the strings of its dictionary stay encrypted. In the
    // XRef case, the one with rc4, they are readable too.
    EXPECT_EQ(body.find("a secret") != body.npos, c.plain && c.cipher == rc4);
    // The vector is declared after save and so destroyed before it; the stream that writes to it
    // must go first.
    save.output = nullptr;

    TestFile file;
    // The keys for both ciphers depend on the object's number, so the new file has to keep it.
    file.add("<</Type/Catalog/Pages 1 0 R>>").add(body, static_cast<size_t>(KelObjGetID(made)));
    file.add("<</EFF/Files>>", static_cast<size_t>(KelObjGetID(encryptDict)));
    file.end("/Root 1 0 R");
    OpenedText opened(file.text, false);
    KelDocSetEncryptDict(opened.doc, KelDocGetObjByID(opened.doc, KelObjGetID(encryptDict)));
    // Must come before the object is loaded, as its string is deciphered with these settings.
    encrypt(opened.doc, c.cipher, false);
    KelObj read = KelDocGetObjByID(opened.doc, KelObjGetID(made));
    EXPECT_EQ(decodedData(read), text);
    EXPECT_EQ(storedData(read) == text, c.plain);
    EXPECT_STREQ(KelStringValue(KelDictGetKeyString(read, "Text"), nullptr), "a secret");
  }
}

/* ---- Data in other files ---- */

namespace fs = std::filesystem;

// Shared with findFile, which gets no context of its own.
fs::path folder;

/* A file specification is a string with a path. */
void findFile(KelObj fileSpec, BXFileSys* fileSys, BXPathName* path) {
  *fileSys = BXGetDefaultFileSys();
  std::string_view name = KelStringValue(fileSpec, nullptr);
  // For "nowhere" the path stays as it was, which stands for a file that cannot be found.
  if (name != "nowhere") *path = BXPathFromPlatformPath((folder / name).c_str());
}

TEST(KelStreams, ADocumentReadsOnlyFilesBesideIt) {
  // An array, because mkdtemp writes the final name into it.
  char name[] = "/tmp/streams-XXXXXX";
  folder = mkdtemp(name);
  fs::create_directories(folder / "documents/data");
  for (const char* file : {"secret", "documents/beside", "documents/data/below"})
    std::ofstream(folder / file) << "data of " << file;
  // The link lies beside the document but leads out of its folder.
  fs::create_symlink(folder / "secret", folder / "documents/link");
  TestFile file;
  file.add("<</Type/Catalog/Pages 1 0 R>>").end("/Root 1 0 R");
  std::ofstream(folder / "documents/doc.pdf") << file.text;

  KelSetFileSpecProc(findFile);
  BXPathName path = BXPathFromPlatformPath((folder / "documents/doc.pdf").c_str());
  KelDocOpenParams params = {};
  params.size = sizeof params;
  params.path = path;
  KelDoc strange = KelDocOpenWithParams(&params);
  // The same parameters open the file a second time, now with other files allowed.
  params.flags = KelDocOpenExternalStreams;
  KelDoc doc = KelDocOpenWithParams(&params);
  // Gives a stream data of its own and an F entry that names a file. When the file is refused, the
  // result is empty and not "own".
  auto dataOf = [](KelDoc doc, const char* name) {
    KelObj stream =
        KelNewStreamInternal(doc, BXMemReadStmNew("own", 3), 0, false, kelNullObj, kelNullObj, -1, false);
    KelDictPutKeyString(stream, "F", KelNewString(doc, false, name, static_cast<int32_t>(strlen(name))));
    EXPECT_EQ(all(KelStreamGetDataStm(stream, KelStmModeDecodedOwnData)), "own");
    return decodedData(stream);
  };
  EXPECT_EQ(dataOf(strange, "documents/beside"), "") << "without the client's permission";
  EXPECT_EQ(dataOf(doc, "documents/beside"), "data of documents/beside");
  // A path with ".." is fine as long as it ends up inside the folder. What counts is the place it
  // leads to, as the link shows.
  EXPECT_EQ(dataOf(doc, "documents/data/../data/below"), "data of documents/data/below");
  for (const char* forbidden :
       {"secret", "documents/../secret", "documents/link", "documents/data", "documents/missing"}) {
    EXPECT_EQ(dataOf(doc, forbidden), "") << forbidden;
  }
  EXPECT_EQ(dataOf(doc, "nowhere"), "");
  EXPECT_EQ(dataOf(TestDoc(), "documents/beside"), ""); /* a new document lies nowhere */
  // The procedure is global and would otherwise serve later tests too.
  KelSetFileSpecProc(nullptr);
  KelDocClose(strange);
  KelDocClose(doc);
  BXFileSysReleasePathName(nullptr, path);
  fs::remove_all(folder);
}

/* The integers 5 to 7, which lie in the object stream 3 of a file. */
std::string compressedIntegers(const std::string& list, const std::string& objects,
                               const std::string& places = "012") {
  TestFile file;
  file.add("<</Type/Catalog/Pages 2 0 R>>").add("<</Kids[]/Count 0>>");
  file.add("<</Type/ObjStm/N 3/First " + std::to_string(list.size()) + "/Length " +
           std::to_string(list.size() + objects.size()) + ">>stream\n" + list + objects + "\nendstream");
  // The first four zero bytes are the record of object 0. The others follow by number, 4 bytes
  // each as W says.
  std::string records(4, 0);
  // The middle field has two bytes, the high one first: offset 300 becomes 1 and 44. Offsets from
  // 65536 on would not fit.
  auto record = [&](int type, size_t second, int third) {
    for (size_t byte : {size_t(type), second >> 8, second & 255, size_t(third)})
      records += static_cast<char>(byte);
  };
  for (size_t offset : file.offsets) record(1, offset, 0);
  size_t table = file.text.size();
  // Object 4 is this table itself. Its offset is known before it is added, and must be, since it
  // is part of its own data.
  record(1, table, 0);
  for (char place : places) record(2, 3, place - '0');
  file.add("<</Type/XRef/Size 8/W[1 2 1]/Root 1 0 R/Length " + std::to_string(records.size()) + ">>stream\n" +
           records + "\nendstream");
  file.text += "startxref\n" + std::to_string(table) + "\n%%EOF";
  OpenedText opened(file.text, false);
  std::string text;
  // Begins with the middle object, so that loading does not depend on going through the list from
  // its start.
  for (int32_t number : {6, 5, 7}) {
    int32_t value = 0;
    BXErrorCode code = attempt([&] { value = opened.integer(number); });
    text += code ? "error " : std::to_string(value) + " ";
  }
  EXPECT_TRUE(text.find("error") != text.npos || KelObjIsCompressed(KelDocGetObjByID(opened.doc, 5)));
  return text;
}

TEST(KelStreams, ObjectStreamsAreLoadedWhole) {
  // Offset 3 in "50 60 70" is where the 60 begins.
  EXPECT_EQ(compressedIntegers("5 0 6 3 7 6 ", "50 60 70"), "60 50 70 ");
  EXPECT_EQ(compressedIntegers("7 6 5 0 6 3 ", "50 60 70", "120"), "60 50 70 "); /* in another order */
  // An offset beyond the data spoils one object, while a name or a negative number in the list
  // spoils the whole stream.
  EXPECT_EQ(compressedIntegers("5 0 6 3 7 99 ", "50 60 70"), "60 50 error ");
  EXPECT_EQ(compressedIntegers("5 0 6 /x 7 6 ", "50 60 70"), "error error error ");
  EXPECT_EQ(compressedIntegers("5 0 6 -3 7 6 ", "50 60 70"), "error error error ");
  // Object 6 is missing from the list, which costs nothing but itself.
  EXPECT_EQ(compressedIntegers("5 0 9999999 3 7 6 ", "50 60 70"), "error 50 70 ");
}

TEST(KelStreams, ContentsMayBeSeveralStreams) {
  StreamDoc doc;
  auto contents = [&](std::initializer_list<KelObj> streams) {
    KelObj list = doc.array();
    for (KelObj stream : streams) KelArrayPut(list, KelArrayLength(list), stream);
    return all(KelContentsOpenStm(list));
  };
  KelObj q = doc.stream("q"), end = doc.stream("Q");
  // A blank comes between two streams, as otherwise the last token of one would join the first of
  // the next. Entries that are no streams add none.
  EXPECT_EQ(contents({q, end}), "q Q");
  EXPECT_EQ(contents({q}), "q");
  EXPECT_EQ(contents({}), "");
  EXPECT_EQ(contents({q, doc.integer(5), end}), "q Q");
  EXPECT_EQ(all(KelContentsOpenStm(q)), "q");
}

TEST(KelStreams, InlineImagesNameTheirFiltersInShort) {
  StreamDoc doc;
  IOStm source = doc.memory("/W 4 /H 1 /BPC 8 /CS /G /F /AHx ID 41424344>EI");
  // Reads up to and including "ID" and the blank behind it, so that the source stands at the image
  // data.
  KelObj dict = KelReadInlineImageDict(doc, source);
  EXPECT_EQ(KelIntegerValue(KelDictGetKeyString(dict, "W")), 4);
  EXPECT_EQ(all(KelStreamOpenDecodeFilters(dict, kelNullObj, true, source, true)), "ABCD");
  // The filter ends at ">" and must not have taken more from the source, because the caller reads
  // on there.
  EXPECT_EQ(all(source), "EI");
  // A number in place of a key and a text that ends before "ID" raise the same error.
  EXPECT_RAISE(err::badDictKey, KelReadInlineImageDict(doc, doc.memory("/W 4 5 ID")));
  EXPECT_RAISE(err::badDictKey, KelReadInlineImageDict(doc, doc.memory("/W 4 ")));
}

}  // namespace
