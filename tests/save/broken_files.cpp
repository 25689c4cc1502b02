/* Documents whose file was cut off or damaged since they were saved, or has reached a limit. */
#include "document/pdf.h"
#include "save_test.h"

using namespace tovk;

namespace {

// The password travels to PDDocOpenEx as the opaque data of the authorize callback, which passes
// it on to PDDocAuthorize. With a null password the callback answers false without asking. The
// caller has to close the document; the tests here mostly hand it to an OpenDoc.
PDDoc open(const std::string& path, bool repair, const char* password = nullptr) {
  const PDAuthProc authorize = [](PDDoc doc, void* text) -> BXBool {
    return text && PDDocAuthorize(doc, kPDPermOpen | kPDPermOwner, text) != 0;
  };
  return PDDocOpenEx(Path(path), nullptr, authorize, const_cast<char*>(password), repair);
}

/* The next save encrypts the document with the user's password "secret". */
void encrypt(PDDoc doc) {
  PDDocSetNewCryptHandler(doc, BXAtomFromString("Standard"));
  auto* data = static_cast<StdSecData*>(PDDocNewSecurityData(doc));
  // Only the user's password is switched on; the fields for the owner stay as PDDocNewSecurityData
  // left them.
  data->newUserPassword = data->hasUserPassword = 1;
  strcpy(data->userPassword, "secret");
  PDDocSetNewSecurityData(doc, data);
}

/* As after the end of a program that was writing an update. */
TEST(BrokenFiles, AnUpdateThatBreaksOffChangesNothing) {
  for (uint32_t compression : {0u, uint32_t{kPDSaveCompressAll}}) {
    SCOPED_TRACE(compression);
    const Folder folder;
    const std::string path = folder / "file.pdf";
    const OpenDoc doc(newSample());
    save(doc, path, kPDSaveFull | kPDSaveAdopt, compression);
    const std::string before = bytesOf(path), contents = describe(doc.kel());
    std::string noise;
    // The top four bits of a wrapping 32-bit generator give characters from '0' to '?'; the first
    // three are "001". Such text compresses badly, so the update stays long enough for the cuts
    // below even in the compressed round.
    for (uint32_t n = 1; noise.size() < 100'000; n = n * 69069 + 1)
      noise += static_cast<char>('0' + (n >> 28));
    for (int page = 0; page < 3; ++page) changeSample(doc, page, noise.c_str());
    save(doc, "", 0);
    const std::string after = bytesOf(path), newContents = describe(doc.kel());
    // A cut is the length that is kept. The first three end inside the update, before its closing
    // startxref, so the old contents count. The last keeps "sta" of that word: the objects and the
    // cross-reference data are whole, and the new contents must be found.
    const struct {
      size_t cut;
      const std::string& contents;
    } cases[] = {{before.size() + 1, contents},
                 {before.size() + 2000, contents},
                 {(before.size() + after.size()) / 2, contents},
                 {after.rfind("startxref") + 3, newContents}}; /* only its last lines are missing */
    for (const auto& [cut, contents] : cases) {
      SCOPED_TRACE(cut);
      const std::string copy = folder / "copy.pdf";
      for (const bool repair : {false, true}) {
        writeBytes(copy, after.substr(0, cut));
        const OpenDoc opened(open(copy, repair));
        // Even when a repair is allowed, the broken end must be passed over without one, or the
        // document would be rebuilt from whatever objects a search finds.
        EXPECT_FALSE(opened.kel()->repaired);
        EXPECT_TRUE(describe(opened.kel()) == contents);
        // The opened document must also be fit to go on: one more update is saved into the torn
        // file, and a plain open has to read the same from it.
        changeSample(opened, 1, "later");
        save(opened, "", 0);
        EXPECT_TRUE(describe(OpenDoc(copy).kel()) == describe(opened.kel()));
      }
    }
  }
}

/* Of any length, also when it holds older copies of the file. */
TEST(BrokenFiles, AnUpdateThatBreaksOffAnywhereLeavesTheOldDocumentOrTheNewOne) {
  for (const auto& [compression, optimizations] :
       {std::pair<uint32_t, uint32_t>{0, 0}, {kPDSaveCompressAll, 0}, {kPDSaveCompressAll, kPDSaveHybrid}}) {
    SCOPED_TRACE(testing::Message() << compression << " " << optimizations);
    const Folder folder;
    const std::string path = folder / "file.pdf", copy = folder / "copy.pdf";
    const OpenDoc doc(newSample(1));
    // Puts a whole earlier file into a stream of the catalog. The bytes of the update then contain
    // further startxref lines and trailers, which belong to older states and must not be taken for
    // the end of this file.
    auto attach = [&](const char* key, const std::string& bytes) {
      const IOStm source = BXMemReadStmNew(bytes.data(), bytes.size());
      KelDictPutKeyString(PDDoc(doc)->catalog, key,
                          KelNewStream64(doc.kel(), true, source.get(), 0, true, kelNullObj, kelNullObj,
                                         static_cast<int64_t>(bytes.size()), false));
    };
    save(doc, path, kPDSaveFull | kPDSaveAdopt, compression, optimizations);
    const std::string oldest = bytesOf(path);
    changeSample(doc, 0, "once");
    save(doc, "", 0);
    const std::string before = bytesOf(path), oldContents = describe(doc.kel());
    changeSample(doc, 0, "twice");
    attach("First", oldest);
    attach("Second", before);
    save(doc, "", 0);
    const std::string after = bytesOf(path), newContents = describe(doc.kel());
    for (const bool repair : {false, true}) {
      // Goes from false to true once and stays so: after the first cut that gives the new
      // document, a longer one that gives the old document again fails the assertion.
      bool isNew = false;
      // Steps of 53 bytes until 1000 or fewer are left, then single bytes, since the change from
      // old to new happens near the end. With 10,000 bytes in all, 8,947 is followed by 9,000, and
      // that by 9,001. The last round has the whole file.
      for (size_t cut = before.size(); cut <= after.size(); cut += cut + 1000 < after.size() ? 53 : 1) {
        SCOPED_TRACE(testing::Message() << cut << " of " << after.size() << ", repair " << repair);
        std::filesystem::remove(copy);
        writeBytes(copy, after.substr(0, cut));
        std::string contents;
        const BXErrorCode code = attempt([&] { contents = describe(OpenDoc(open(copy, repair)).kel()); });
        isNew |= contents == newContents;
        ASSERT_EQ(code, 0u);
        ASSERT_TRUE(contents == (isNew ? newContents : oldContents));
      }
      EXPECT_TRUE(isNew);
    }
  }
}

TEST(BrokenFiles, EncryptedOnesAreRepairedWhereverTheirCatalogAndIdentifierAre) {
  for (uint32_t flags : {uint32_t{kPDSaveFull}, uint32_t{kPDSaveLinearized}}) {
    for (uint32_t compression : {0u, uint32_t{kPDSaveCompressAll}}) {
      SCOPED_TRACE(testing::Message() << "flags " << flags << ", compression " << compression);
      const Folder folder;
      const OpenDoc doc(newSample());
      encrypt(doc);
      save(doc, folder / "file.pdf", flags, compression);
      const std::string whole = bytesOf(folder / "file.pdf");
      std::string lost = whole;
      // A '%' in place of the 's' makes the rest of the line a comment and keeps the length, so no
      // offset shifts. The search starts from the front again and still ends, because a changed
      // word no longer matches.
      for (size_t at = lost.find("startxref"); at != lost.npos; at = lost.find("startxref")) lost[at] = '%';
      writeBytes(folder / "lost.pdf", lost);
      EXPECT_TRUE(describe(OpenDoc(open(folder / "lost.pdf", true, "secret")).kel()) == describe(doc.kel()));
      // The damage below is aimed at the last cross-reference data of the file; a linearized file
      // has some near its start as well.
      if (flags == kPDSaveLinearized) continue;
      if (compression) {
        /* The cross-reference stream, which alone tells where the catalog is, has lost its end. */
        constexpr size_t lost = 12;
        std::string torn = whole;
        // The bytes are taken out from just before the line break in front of the last endstream.
        // What follows remains but moves forward by twelve, so neither the stream's length nor
        // startxref is right any more.
        torn.erase(torn.rfind("\r\nendstream") - lost, lost);
        writeBytes(folder / "torn.pdf", torn);
        EXPECT_TRUE(describe(OpenDoc(open(folder / "torn.pdf", true, "secret")).kel()) ==
                    describe(doc.kel()));
        continue;
      }
      /* The identifier's first string is whole, and enough. */
      writeBytes(folder / "cut.pdf", whole.substr(0, whole.find("><", whole.rfind("/ID[")) + 5));
      EXPECT_TRUE(describe(OpenDoc(open(folder / "cut.pdf", true, "secret")).kel()) == describe(doc.kel()));
    }
  }
}

/* What is decoded before the error shows may call an object free that is not. */
TEST(BrokenFiles, AWrongBitInACrossReferenceStreamLosesNothing) {
  const Folder folder;
  const OpenDoc doc(newSample());
  save(doc, folder / "file.pdf", kPDSaveFull, kPDSaveCompressAll);
  const std::string whole = bytesOf(folder / "file.pdf"), contents = describe(doc.kel());
  // Eight is "stream" and its two-byte line break, so start is the first byte of the data.
  const size_t start = whole.find("stream", whole.rfind("/XRef")) + 8, end = whole.find("endstream", start);
  // Flips one bit per round, each time in a fresh copy: bit 13 is bit 5 of the second byte.
  for (size_t bit = 0; bit < (end - start) * 8; ++bit) {
    std::string damaged = whole;
    damaged[start + bit / 8] ^= static_cast<char>(1 << bit % 8);
    writeBytes(folder / "damaged.pdf", damaged);
    ASSERT_TRUE(describe(OpenDoc(open(folder / "damaged.pdf", true)).kel()) == contents) << "bit " << bit;
  }
}

/* Without cross-reference data, only the object streams tell where the catalog and the pages are. */
TEST(BrokenFiles, EncryptedObjectStreamsAreReadOnceTheKeyIsKnown) {
  // Static, because the registration gets its address and is not undone when the test ends.
  static PDCryptHandlerRec client = {};
  client.size = sizeof client;
  client.authorize = [](PDDoc, const void* password, uint32_t) {
    return password && !strcmp(static_cast<const char*>(password), "secret") ? ~0u : 0;
  };
  // The handler allocates the key with BXcalloc and hands it over; the assignment inside the call
  // sets the length for the caller as well.
  client.newCryptData = [](PDDoc, uint8_t** key, int32_t* length) {
    *key = static_cast<uint8_t*>(BXcalloc(1, static_cast<size_t>(*length = 16)));
  };
  client.fillEncryptDict = [](PDDoc doc, KelObj dict) {
    KelDictPut(dict, atoms::V, KelNewInteger(doc->kel, false, 2));
    KelDictPutKeyString(dict, "Recipients", KelNewArray(doc->kel, false, 0));
  };
  PDRegisterCryptHandler(&client, "OfAClient");
  for (const char* handler : {"Standard", "OfAClient"}) {
    for (uint32_t flags : {uint32_t{kPDSaveFull}, uint32_t{kPDSaveLinearized}}) {
      SCOPED_TRACE(testing::Message() << handler << ", flags " << flags);
      const Folder folder;
      const std::string path = folder / "file.pdf";
      const OpenDoc doc(newSample());
      if (strcmp(handler, "Standard") != 0) {
        PDDocSetNewCryptHandler(doc, BXAtomFromString(handler));
      } else {
        encrypt(doc);
      }
      save(doc, path, flags, kPDSaveCompressAll);
      const std::string whole = bytesOf(path);
      for (const bool losesLabels : {false, true}) {
        SCOPED_TRACE(losesLabels);
        std::string damaged = whole;
        // Blanks the data of one cross-reference stream per round and leaves its dictionary and
        // endstream in place. The position then lies inside the blanks, so the next search finds
        // the next stream and the loop ends.
        for (size_t at = damaged.find("/XRef"); at != damaged.npos; at = damaged.find("/XRef", at)) {
          // The nearest "obj" before the dictionary belongs to the stream's own label, which
          // becomes "?bj", so that the stream cannot be recognised as an object either.
          if (losesLabels) damaged[damaged.rfind("obj", at)] = '?';
          at = damaged.find("stream", at) + 8;
          std::fill(damaged.begin() + at, damaged.begin() + damaged.find("endstream", at), ' ');
        }
        writeBytes(path, damaged);
        // The repair must get far enough to know that the file is encrypted, and ask for the
        // password instead of calling the file damaged.
        EXPECT_RAISE(err::passwordNeeded, open(path, true, "wrong"));
        const OpenDoc opened(open(path, true, "secret"));
        EXPECT_TRUE(describe(opened.kel()) == describe(doc.kel()));
        // After this save the file must open without a repair, as the next line asks for none.
        save(opened, "", 0);
        EXPECT_TRUE(describe(OpenDoc(open(path, false, "secret")).kel()) == describe(doc.kel()));
      }
    }
  }
}

/* The catalog is only known from the trailer: its type is damaged, and its page tree is encrypted. */
TEST(BrokenFiles, EncryptedOnesOpenAsBareObjectsWithoutAKey) {
  const Folder folder;
  const std::string path = folder / "file.pdf";
  const OpenDoc doc(newSample());
  encrypt(doc);
  // Keeps the catalog out of the object streams. Otherwise "/Catalog" would not be found in the
  // bytes below.
  KelObjSetCompressibility(KelDocGetRoot(doc.kel()), false);
  save(doc, path, kPDSaveFull, kPDSaveCompressAll);
  std::string damaged = bytesOf(path);
  damaged[damaged.find("/Catalog") + 1] = '?';
  damaged[damaged.rfind("startxref")] = '?';
  writeBytes(path, damaged);
  const Path name(path);
  KelDocOpenParams params = {};
  params.size = sizeof params;
  params.flags = KelDocOpenRepair;
  params.path = name;
  // No password is given at this level, so not more than the type of the root is asked for.
  const KelDoc bare = KelDocOpenWithParams(&params);
  EXPECT_EQ(KelObjGetType(KelDocGetRoot(bare)), KelTypeDict);
  KelDocClose(bare);
}

/* Reading each of them to its end would take minutes. */
TEST(BrokenFiles, IdentifiersInsideEachOtherAreReadOnce) {
  const Folder folder;
  std::string text = "%PDF-1.5\n9 0 obj\n<</Filter/Standard/V 2/R 3/P -4/O(owner)/U(user)>>\nendobj\n";
  constexpr size_t count = 200'000;
  // Parentheses nest in a PDF string, so the first string holds all the others. A level adds five
  // bytes with its closing one; reading each string to its own end would take about 5 * 200,000² /
  // 2, or 100 billion bytes.
  for (size_t i = 0; i < count; ++i) text += "/ID(";
  writeBytes(folder / "file.pdf", text + std::string(count, ')'));
  EXPECT_RAISE(err::damaged, open(folder / "file.pdf", true));
}

/* Whether the table or the object's label is wrong, and before anything else has read the object. */
TEST(BrokenFiles, AWrongGenerationLosesNoObject) {
  const Folder folder;
  /* A linearized save completes the pages' attributes, so that every later save gives the same objects. */
  save(OpenDoc(newSample()), folder / "linearized.pdf", kPDSaveLinearized);
  const OpenDoc doc(folder / "linearized.pdf");
  save(doc, folder / "file.pdf");
  const std::string whole = bytesOf(folder / "file.pdf"), contents = describe(doc.kel());
  for (const std::string mark : {" 0 obj", "0 n"}) {
    for (size_t at = whole.find(mark); at != whole.npos; at = whole.find(mark, at + 1)) {
      SCOPED_TRACE(testing::Message() << mark << " at " << at);
      std::string damaged = whole;
      // Changes the generation to 3 and keeps the length: " 0 obj" becomes " 3 obj" in a label,
      // and "00000 n" becomes "00003 n" in the table.
      damaged[damaged.find('0', at)] = '3';
      writeBytes(folder / "damaged.pdf", damaged);
      for (uint32_t flags : {uint32_t{kPDSaveFull}, uint32_t{kPDSaveLinearized}}) {
        save(OpenDoc(open(folder / "damaged.pdf", true)), folder / "saved.pdf", flags);
        ASSERT_TRUE(describe(OpenDoc(folder / "saved.pdf").kel()) == contents) << flags;
      }
    }
  }
}

// The ten new objects need numbers although the highest is taken, so they must go into the gaps.
// Number 7 is such a gap, and the file already refers to it as Gone: a new object there must not
// bring that reference to life.
TEST(BrokenFiles, TheHighestObjectNumberLeavesRoomForOthers) {
  const Folder folder;
  const std::string path = folder / "file.pdf", number = std::to_string(8'388'607);
  std::string bytes = "%PDF-1.5\n", table = "xref\n0 1\n0000000000 65535 f \n";
  for (const auto& [object, body] :
       {std::pair<std::string, std::string>{
            "1", "<</Type/Catalog/Pages 2 0 R/Far " + number + " 0 R/Gone 7 0 R>>"},
        {"2", "<</Type/Pages/Kids[]/Count 0>>"},
        {number, "(away)"}}) {
    char row[40];
    // The offset is taken before the object is appended. Each object gets a subsection of its own
    // with one row of 20 bytes, so the millions of numbers between need no rows.
    snprintf(row, sizeof row, " 1\n%010zu 00000 n \n", bytes.size());
    table += object + row;
    bytes += object + " 0 obj" + body + "endobj\n";
  }
  writeBytes(path, bytes + table + "trailer<</Size 8388608/Root 1 0 R>>\nstartxref\n" +
                       std::to_string(bytes.size()) + "\n%%EOF\n");
  const OpenDoc doc(path);
  for (int n = 0; n < 10; ++n)
    KelDictPutKeyString(PDDoc(doc)->catalog, ("New" + std::to_string(n)).c_str(),
                        KelNewInteger(doc.kel(), true, n));
  for (uint32_t compression : {0u, uint32_t{kPDSaveCompressAll}}) {
    // The first round appends to the file itself, the second writes a compressed copy; the next
    // line opens the one just written.
    save(doc, compression ? folder / "packed.pdf" : "", compression ? uint32_t{kPDSaveFull} : 0, compression);
    const OpenDoc saved(compression ? folder / "packed.pdf" : path);
    EXPECT_EQ(describe(saved.kel()), describe(doc.kel()));
    EXPECT_EQ(KelIntegerValue(KelDictGetKeyString(PDDoc(saved)->catalog, "New9")), 9);
    EXPECT_FALSE(KelDictKnownKeyString(PDDoc(saved)->catalog, "Gone"));
  }
}

/* A file can have a certain number of cross-reference sections. Then a save begins a new one. */
TEST(BrokenFiles, AFileFullOfUpdatesIsWrittenAnew) {
  const Folder folder;
  const std::string path = folder / "file.pdf";
  std::string bytes = makePDF({{1, "<</Type/Catalog/Pages 2 0 R>>"}, {2, "<</Type/Pages/Kids[]/Count 0>>"}});
  // The "0 " after the line break tells the table from the startxref line, where an offset
  // follows.
  size_t previous = bytes.rfind("xref\n0 ");
  // With the section from makePDF this gives 16,383, each pointing to the one before through Prev.
  for (int n = 0; n < 16'382; ++n) {
    const size_t place = bytes.size();
    bytes += "xref\n0 0\ntrailer<</Size 3/Root 1 0 R/Prev " + std::to_string(previous) + ">>\nstartxref\n" +
             std::to_string(place) + "\n%%EOF\n";
    previous = place;
  }
  writeBytes(path, bytes);
  const OpenDoc doc(path);
  PDDocSetInfo(doc, "Title", "new", 3);
  save(doc, "", 0);
  // The empty sections alone take more than 62 bytes each, over a megabyte together, so a file
  // this small was written anew.
  EXPECT_LT(bytesOf(path).size(), 10'000u);
}

}  // namespace
