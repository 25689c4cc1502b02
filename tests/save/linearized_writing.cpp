/* Documents saved for reading over a network. */
#include "document/pdf.h"
#include "document/read_ahead.h"
#include "interactive/entries.h"
#include "objects/accessors.h"
#include "objects/streams/filters.h"
#include "objects/type_tests.h"
#include "save/error_codes.h"
#include "save/linearized/start.h"
#include "save_test.h"
#include "served_file.h"
#include "tovk/pd/fonts.h"

using namespace tovk;

namespace {

const uint32_t compressions[] = {0, kPDSaveCompressStructure, kPDSaveCompressAll};

/* The sample with outlines, a structure tree, thumbnails, an image on two pages and a long first page. */
PDDoc newRichSample() {
  // Feeds several of the hint tables: the image is used by pages 3 and 7, which also have a
  // thumbnail each, and the outlines and the structure tree hang on the catalog. The caller has to
  // close the document, which the tests leave to OpenDoc.
  PDDoc doc = newSample(12);
  KelDoc kel = doc->kel;
  auto text = [&](const char* value) {
    return KelNewString(kel, false, value, static_cast<int32_t>(strlen(value)));
  };
  auto stream = [&](const std::string& bytes) {
    IOStm source = BXMemReadStmNew(bytes.data(), bytes.size());
    return KelNewStream64(kel, true, source.get(), 0, true, kelNullObj, kelNullObj,
                          static_cast<int64_t>(bytes.size()), false);
  };
  KelObj outlines = KelNewDict(kel, true, 0), outline = KelNewDict(kel, true, 0);
  KelDictPutKeyString(outline, "Title", text("one"));
  KelDictPutKeyString(outline, "Parent", outlines);
  KelDictPutKeyString(outlines, "First", outline);
  KelDictPut(doc->catalog, atoms::Outlines, outlines);
  KelObj structure = KelNewDict(kel, true, 0), kids = KelNewArray(kel, true, 0), image = stream("an image");
  KelDictPutKeyString(structure, "K", kids);
  // With the tree's root and this array of kids, 250 elements make 252 objects, the number that
  // HintsNameTheObjects expects.
  for (int n = 0; n < 250; ++n) {
    KelObj element = KelNewDict(kel, true, 0);
    KelDictPutKeyString(element, "S", KelNewNameFromString(kel, false, "P"));
    KelDictPutKeyString(element, "P", structure);
    KelArrayPut(kids, n, element);
  }
  KelDictPut(doc->catalog, atoms::StructTreeRoot, structure);
  for (int page : {3, 7}) {
    KelObj resources = KelDictGet(PDDocGetPageObjByNum(doc, page), atoms::Resources),
           images = KelNewDict(kel, false, 0);
    KelDictPutKeyString(images, "Im", image);
    KelDictPut(resources, atoms::XObject, images);
    KelDictPut(PDDocGetPageObjByNum(doc, page), atoms::Thumb, stream("thumb " + std::to_string(page)));
  }
  // A line has 27 bytes, so the loop stops after 741 of them at 20007 bytes, enough for the save
  // to cut the contents into 8 streams.
  std::string words;
  while (words.size() < 20000) words += "BT /F1 9 Tf (a line) Tj ET\n";
  KelDictPut(PDDocGetPageObjByNum(doc, 0), atoms::Contents, stream(words));
  return doc;
}

/* What the pages show, however their contents are cut. */
std::string contentsOf(PDDoc doc) {
  // Leaves out spaces and line breaks, since cutting a stream may put some between the pieces. The
  // contents of a page may be an array, which KelContentsOpenStm reads as one stream.
  std::string all;
  for (int32_t page = 0; page < PDDocGetNumPages(doc); ++page) {
    IOStm stream = KelContentsOpenStm(KelDictGet(PDDocGetPageObjByNum(doc, page), atoms::Contents));
    for (int c = stream->GetByte(); c >= 0; c = stream->GetByte())
      if (c != ' ' && c != '\n') all += static_cast<char>(c);
  }
  return all;
}

TEST(LinearizedWriting, SavedFilesAreReadPageByPage) {
  Folder folder;
  OpenDoc doc(newRichSample());
  const std::string contents = contentsOf(doc);
  for (uint32_t compression : compressions) {
    SCOPED_TRACE(compression);
    save(doc, folder / "out.pdf", kPDSaveLinearized, compression);
    const std::string whole = describe(doc.kel()); /* the document was put in order on the way */
    EXPECT_EQ(bytesOf(folder / "out.pdf").find(" 0]/Length"),
              std::string::npos); /* no field without a width */
    ServedFile served((folder / "out.pdf").c_str());
    OpenDoc read(PDDocOpenFromBXFile(served.file, nullptr, false));
    EXPECT_TRUE(PDDocGetFlags(read) & kPDDocLinearized);
    ASSERT_TRUE(PDDocCanReadAhead(read));
    EXPECT_EQ(KelArrayLength(KelDictGet(PDDocGetPageObjByNum(read, 0), atoms::Contents)), 8);
    served.requests = served.unplanned = 0;
    PDDocGetPageObjByNum(read, 7);
    EXPECT_LE(served.requests, 4);
    EXPECT_LE(served.unplanned, 2);
    EXPECT_EQ(contentsOf(read), contents);
    EXPECT_EQ(describe(read.kel()), whole);
  }
}

/* Some programs read them only there. */
TEST(LinearizedWriting, TheLastCrossReferenceStreamHasInfoAndID) {
  Folder folder;
  for (uint32_t compression : {kPDSaveCompressStructure, kPDSaveCompressAll}) {
    SCOPED_TRACE(compression);
    save(OpenDoc(newRichSample()), folder / "out.pdf", kPDSaveLinearized, compression);
    const std::string bytes = bytesOf(folder / "out.pdf"), last = bytes.substr(bytes.rfind("/Type/XRef"));
    const std::string entries = last.substr(0, last.find("stream"));
    for (const char* key : {"/Root ", "/Info ", "/ID["}) EXPECT_NE(entries.find(key), last.npos) << key;
  }
}

TEST(LinearizedWriting, AFirstPageDoesNotWaitForTheOthers) {
  Folder folder;
  save(OpenDoc(newSample(1000)), folder / "out.pdf", kPDSaveLinearized);
  ServedFile served((folder / "out.pdf").c_str());
  OpenDoc read(PDDocOpenFromBXFile(served.file, nullptr, false));
  // Nothing is reset before the first round, so opening the document is part of the budget for
  // page 0, while page 500 has one of its own.
  for (int page : {0, 500}) {
    EXPECT_EQ(KelObjGetType(KelDictGet(PDDocGetPageObjByNum(read, page), atoms::Contents)), KelTypeStream);
    EXPECT_LE(served.requests + served.unplanned, 6);
    served.requests = served.unplanned = 0;
  }
}

/* The hints of a document that was opened from a file with these bytes. */
Hints hintsOf(const OpenDoc& doc, const std::string& bytes) {
  // Takes the way a reader takes: the dictionary at the head gives the place of the hint stream,
  // where the file has text such as 57 0 obj, and atoi reads the object number up to the space.
  // The bytes must be those of the file that doc was opened from, and value() throws if they do
  // not start as a linearized file.
  const LinearizationParams params =
      CheckLinearizationDict(bytes, static_cast<uint32_t>(bytes.size())).value().params;
  const KelObj stream = KelDocGetObjByID(doc.kel(), std::atoi(bytes.c_str() + params.hintOffset));
  return ParseHintStream(KelStreamDict(stream), *KelStreamGetDataStm(stream, KelStmModeDecoded), params,
                         static_cast<uint32_t>(KelDocGetNumObjects(doc.kel())));
}

/* The dictionary at the head and the hint stream say where things are; the file must agree. */
TEST(LinearizedWriting, HintsNameTheObjects) {
  Folder folder;
  OpenDoc doc(newRichSample());
  for (uint32_t compression : compressions) {
    SCOPED_TRACE(compression);
    save(doc, folder / "out.pdf", kPDSaveLinearized, compression);
    const std::string bytes = bytesOf(folder / "out.pdf");
    auto start = CheckLinearizationDict(bytes, static_cast<uint32_t>(bytes.size()));
    ASSERT_TRUE(start);
    EXPECT_EQ(start->params.length, bytes.size());
    EXPECT_EQ(start->params.pageCount, 12u);
    OpenDoc read(folder / "out.pdf");
    const Hints hints = hintsOf(read, bytes);
    // An offset is right if the label of the object stands there, for example 12 0 obj for the
    // number 12.
    auto expectObj = [&](uint32_t number, uint32_t offset) {
      std::string label = std::to_string(number) + " 0 obj";
      EXPECT_EQ(bytes.substr(offset, label.size()), label);
    };
    for (size_t page = 0; page < 12; ++page) {
      KelObj obj = PDDocGetPageObjByNum(read, static_cast<int32_t>(page));
      EXPECT_EQ(hints.pages[page].firstObj, static_cast<uint32_t>(KelObjGetID(obj)));
      expectObj(hints.pages[page].firstObj, hints.pages[page].offset);
    }
    for (const SharedGroup& group : hints.groups) expectObj(group.obj, group.offset);
    for (size_t page : {3, 7}) expectObj(hints.thumbs[page].obj, hints.thumbs[page].offset);
    ASSERT_TRUE(hints.outlines && hints.structure);
    expectObj(hints.outlines->firstObj, hints.outlines->offset);
    expectObj(hints.structure->firstObj, hints.structure->offset);
    // When compressed, the hints count the streams instead of the objects in them: 252 objects at
    // 100 to a stream need 3.
    EXPECT_EQ(hints.structure->objects, compression ? 3u : 252u); /* 100 objects to a stream */
  }
}

/* The hints say how early a page needs each shared object. A substitute can stand in for a Latin font. */
TEST(LinearizedWriting, OnlySymbolFontsNeedTheirProgramsAtOnce) {
  // Numerators as the hints give them: atOnce marks an object needed from the start of the page's
  // contents, last one that can wait until near their end.
  constexpr uint32_t atOnce = 0, last = 8;
  for (const auto& [flags, expected] : {std::pair{kPDFontSymbolic, atOnce}, {kPDFontNonsymbolic, last}}) {
    Folder folder;
    OpenDoc doc(newSample(3));
    const auto stream = [&](std::string_view bytes) {
      const IOStm source = BXMemReadStmNew(bytes.data(), bytes.size());
      return KelNewStream64(doc.kel(), true, source.get(), 0, true, kelNullObj, kelNullObj, std::ssize(bytes),
                            false);
    };
    const auto descriptorIn = [](PDDoc owner) {
      const KelObj resources = dictOf(PDDocGetPageObjByNum(owner, 1), atoms::Resources);
      return dictOf(KelDictGetKeyString(dictOf(resources, atoms::Font), "F1"), atoms::FontDescriptor);
    };
    const KelObj page = PDDocGetPageObjByNum(doc, 1), descriptor = KelNewDict(doc.kel(), true, 0);
    KelDictPut(page, atoms::Contents, stream("/F1 9 Tf BT (a line of text that is long enough) Tj ET"));
    KelDictPut(KelDictGetKeyString(dictOf(dictOf(page, atoms::Resources), atoms::Font), "F1"),
               atoms::FontDescriptor, descriptor);
    putName(descriptor, atoms::Type, atoms::FontDescriptor);
    putInteger(descriptor, atoms::Flags, flags);
    KelDictPut(descriptor, atoms::FontFile, stream("a program"));
    save(doc, folder / "out.pdf", kPDSaveLinearized);

    OpenDoc read(folder / "out.pdf");
    const Hints hints = hintsOf(read, bytesOf(folder / "out.pdf"));
    std::map<int64_t, uint32_t> positions; /* by object number */
    // The references of page 1 are a run in two parallel lists: usedGroups says which shared group
    // is meant, and numerators how early it is needed.
    for (uint32_t i = 0, first = hints.pages[1].firstReference; i < hints.pages[1].references; ++i)
      positions[hints.groups[hints.usedGroups[first + i]].obj] = hints.numerators[first + i];
    // The descriptor is needed at once in both cases; just the place of the font program depends
    // on the flags. at() throws if the page's references lack an object, so both must also be
    // hinted as shared.
    EXPECT_EQ(positions.at(KelObjGetID(descriptorIn(read))), atOnce);
    EXPECT_EQ(positions.at(KelObjGetID(entryOf(descriptorIn(read), atoms::FontFile))), expected);
  }
}

TEST(LinearizedWriting, HintsNameWhatSeveralPagesOrTheFormShareWithThem) {
  const Folder folder;
  const OpenDoc doc(newSample(5));
  // An integer that three pages refer to as an object of its own. Though so small, it has to be
  // among the shared objects of each of them.
  const KelObj rotation = KelNewInteger(doc.kel(), true, 90), form = KelNewDict(doc.kel(), false, 0),
               fields = KelNewArray(doc.kel(), false, 0);
  for (int page : {1, 2, 3}) {
    const KelObj dict = PDDocGetPageObjByNum(doc, page),
                 field = KelArrayGet(KelDictGet(dict, atoms::Annots), 0);
    KelDictPut(dict, atoms::Rotate, rotation);
    // The form holds the first annotation of pages 1 to 3, in places 0 to 2, so these belong to a
    // page and to the form.
    KelArrayPut(fields, page - 1, field);
  }
  KelDictPutKeyString(form, "Fields", fields);
  KelDictPut(PDDoc(doc)->catalog, atoms::AcroForm, form);
  save(doc, folder / "out.pdf", kPDSaveLinearized);

  const OpenDoc read(folder / "out.pdf");
  const Hints hints = hintsOf(read, bytesOf(folder / "out.pdf"));
  for (size_t page : {1, 2, 3}) {
    const KelObj dict = PDDocGetPageObjByNum(read, static_cast<int32_t>(page));
    std::set<int64_t> shared;
    for (uint32_t n = 0; n < hints.pages[page].references; ++n)
      shared.insert(hints.groups[hints.usedGroups[hints.pages[page].firstReference + n]].obj);
    EXPECT_TRUE(shared.contains(KelObjGetID(KelDictGet(dict, atoms::Rotate)))) << page;
  }
  EXPECT_TRUE(hints.form);
}

TEST(LinearizedWriting, TheDocumentGoesOnWithItsNewFile) {
  for (uint32_t compression : compressions) {
    SCOPED_TRACE(compression);
    Folder folder;
    OpenDoc doc(newRichSample());
    // Taken before the save, which puts the objects in a new order. The handle has to stand for
    // the same page afterwards.
    KelObj held = PDDocGetPageObjByNum(doc, 5);
    save(doc, folder / "out.pdf", kPDSaveLinearized | kPDSaveAdopt, compression);
    EXPECT_EQ(contentsOf(doc), contentsOf(OpenDoc(folder / "out.pdf")));
    EXPECT_TRUE(KelObjEqual(held, PDDocGetPageObjByNum(doc, 5)));
    changeSample(doc, 5, "changed");
    save(doc, "", 0); /* an update behind it */
    changeSample(doc, 6, "and again");
    // Joins the file and the update behind it into one linearized file, while the document is
    // still working with the file that is replaced.
    save(doc, "", kPDSaveLinearized, compression);
    OpenDoc read(folder / "out.pdf");
    EXPECT_EQ(describe(read.kel()), describe(doc.kel()));
    EXPECT_NE(describe(read.kel()).find("(changed)"), std::string::npos);
  }
}

TEST(LinearizedWriting, ACancelLeavesTheDocumentWhole) {
  Folder folder;
  OpenDoc doc(newRichSample());
  save(doc, folder / "first.pdf", kPDSaveLinearized);
  const std::string before = describe(doc.kel());
  int asked = 0, cancelAt = 0;
  struct Count {
    int* asked;
    int* at;
  } count = {&asked, &cancelAt};
  Path target(folder / "out.pdf");
  PDDocSaveParamsRec params = {};
  params.size = sizeof params;
  params.flags = kPDSaveLinearized;
  params.path = target;
  params.cancelData = &count;
  params.cancel = [](void* data) -> BXBool {
    auto& c = *static_cast<Count*>(data);
    // True at one question, counted from 1. With cancelAt at 0 that number is not met, so the
    // first save runs to its end and gives the number of questions.
    return ++*c.asked == *c.at;
  };
  PDDocSaveWithParams(doc, &params);
  const int all = asked;
  // Otherwise the count of files below would include the output of the counting save.
  std::filesystem::remove(folder / "out.pdf");
  for (int part = 1; part <= 4; ++part) {
    asked = 0;
    // With 100 questions the saves stop at the 20th, 40th, 60th and 80th. The first two fall into
    // the linearizing and the later two into the writing, which the expected error codes tell
    // apart.
    cancelAt = all * part / 5;
    const BXErrorCode code = attempt([&] { PDDocSaveWithParams(doc, &params); });
    EXPECT_EQ(code, part <= 2 ? err::linearizingCancelled : err::saveCancelled);
    EXPECT_EQ(folder.files(), 1u);
    EXPECT_EQ(contentsOf(doc), contentsOf(OpenDoc(folder / "first.pdf")));
  }
  cancelAt = 0;
  PDDocSaveWithParams(doc, &params);
  EXPECT_EQ(contentsOf(doc), contentsOf(OpenDoc(folder / "out.pdf")));
}

/* Hostile files have graphs in which the ways multiply. */
TEST(LinearizedWriting, SharedBranchesAreWalkedOnce) {
  Folder folder;
  OpenDoc doc(newSample(2));
  KelDoc kel = doc.kel();
  KelObj below = KelNewDict(kel, true, 0);
  // Each level can be left directly through A or by way of B, so the ways double: 60 levels make
  // 2^60 of them from a mere 121 dictionaries. A walk that does not remember where it has been
  // would not come to an end in any useful time, and that is how the test would fail.
  for (int level = 0; level < 60; ++level) {
    KelObj above = KelNewDict(kel, true, 0), other = KelNewDict(kel, true, 0);
    KelDictPutKeyString(other, "A", below);
    KelDictPutKeyString(above, "A", below);
    KelDictPutKeyString(above, "B", other);
    below = above;
  }
  for (int page : {0, 1}) {
    KelObj resources = KelDictGet(PDDocGetPageObjByNum(doc, page), atoms::Resources),
           states = KelNewDict(kel, false, 0);
    KelDictPutKeyString(states, "G", below);
    KelDictPut(resources, atoms::ExtGState, states);
  }
  save(doc, folder / "out.pdf", kPDSaveLinearized);
  EXPECT_EQ(describe(OpenDoc(folder / "out.pdf").kel()), describe(kel));
}

/* Each file leads to the next one, and each description to itself. */
TEST(LinearizedWriting, EmbeddedFilesMayLieDeepInsideEachOther) {
  constexpr int depth = 20000;
  Folder folder;
  OpenDoc doc(newSample(1));
  KelDoc kel = doc.kel();
  KelObj inner = kelNullObj;
  // Built from the inside out. One level leads from a file description over its EF dictionary and
  // stream to the description before it; the first one has no Inner, and there the count below
  // stops. A save that called itself for each level would need 20000 nested calls.
  for (int n = 0; n < depth; ++n) {
    KelObj attributes = KelNewDict(kel, false, 0), files = KelNewDict(kel, false, 0),
           spec = KelNewDict(kel, true, 0);
    if (n) KelDictPutKeyString(attributes, "Inner", inner);
    IOStm source = BXMemReadStmNew("x", 1);
    // A loop of one object, so a walk has to notice what it has seen.
    KelDictPutKeyString(spec, "Again", spec);
    KelDictPut(files, atoms::F,
               KelNewStream64(kel, true, source.get(), 0, true, attributes, kelNullObj, 1, false));
    KelDictPut(spec, atoms::Type, KelNewName(kel, false, atoms::Filespec));
    KelDictPut(spec, atoms::EF, files);
    inner = spec;
  }
  KelDictPutKeyString(static_cast<PDDoc>(doc)->catalog, "Outer", inner);
  save(doc, folder / "out.pdf", kPDSaveLinearized);
  OpenDoc read(folder / "out.pdf");
  int found = 0;
  for (KelObj spec = KelDictGetKeyString(KelDocGetRoot(read.kel()), "Outer");
       KelObjGetType(spec) == KelTypeDict; ++found)
    spec = KelDictGetKeyString(KelDictGet(KelDictGet(spec, atoms::EF), atoms::F), "Inner");
  EXPECT_EQ(found, depth);
}

/* A copy of it for each page would make a small file fill the memory. */
TEST(LinearizedWriting, PagesShareWhatTheyInherit) {
  for (bool indirect : {false, true}) {
    SCOPED_TRACE(indirect);
    Folder folder;
    OpenDoc doc(newSample(3));
    KelObj root = KelDictGet(static_cast<PDDoc>(doc)->catalog, atoms::Pages),
           resources = KelNewDict(doc.kel(), indirect, 0);
    KelDictPutKeyString(resources, "Mark", KelNewInteger(doc.kel(), false, 7));
    KelDictPut(root, atoms::Resources, resources);
    // A page's own entry would hide the one that the root hands down.
    for (int page = 0; page < 3; ++page) KelDictRemove(PDDocGetPageObjByNum(doc, page), atoms::Resources);
    save(doc, folder / "out.pdf", kPDSaveLinearized);
    OpenDoc read(folder / "out.pdf");
    KelObj first = KelDictGet(PDDocGetPageObjByNum(read, 0), atoms::Resources);
    EXPECT_EQ(KelDictGetIntOrDefault(first, BXAtomFromString("Mark"), 0), 7);
    for (int page : {1, 2}) {
      KelObj other = KelDictGet(PDDocGetPageObjByNum(read, page), atoms::Resources);
      // Holds for the direct dictionary too: the save has to make one object of it, to which the
      // pages refer, since a direct value could be given to several pages only by copying it.
      ASSERT_TRUE(KelObjIsIndirect(other));
      EXPECT_EQ(KelObjGetID(other), KelObjGetID(first));
    }
  }
}

TEST(LinearizedWriting, TheFirstPageIsCutBetweenItsInlineImages) {
  std::string image = "BI /W 600/H 1/BPC 8/CS/G ID ", content;
  // One row of 600 samples at 8 bits takes 600 bytes, and 200 times three characters fill just
  // that. A search for EI would end the image too early, so its size must be worked out from the
  // entries.
  for (int i = 0; i < 200; ++i) image += "EI "; /* samples that look like the end */
  image += "\nEI\n";
  for (int i = 0; i < 40; ++i) content += image;
  Folder folder;
  OpenDoc doc(newSample(2));
  const IOStm source = BXMemReadStmNew(content.data(), content.size());
  KelDictPut(PDDocGetPageObjByNum(doc, 0), atoms::Contents,
             KelNewStream64(doc.kel(), true, source.get(), 0, true, kelNullObj, kelNullObj,
                            std::ssize(content), false));
  save(doc, folder / "out.pdf", kPDSaveLinearized);
  OpenDoc read(folder / "out.pdf");
  const KelObj pieces = KelDictGet(PDDocGetPageObjByNum(read, 0), atoms::Contents);
  ASSERT_EQ(KelArrayLength(pieces), 8);
  // 40 images in 8 pieces make 5 for each piece. An image has 632 bytes, so a piece reads as 3160
  // bytes and one more.
  for (int32_t i = 0; i < 8; ++i)
    EXPECT_EQ(KelContentsOpenStm(KelArrayGet(pieces, i))->Skip(toTheEnd), 5 * image.size() + 1);
}

/* The contents of pages are only read for the order of things, so a save can do without. */
TEST(LinearizedWriting, ContentsThatNobodyCanDecodeStayAsTheyAre) {
  Folder folder;
  OpenDoc doc(newRichSample());
  // Page 0 would otherwise be cut, as SavedFilesAreReadPageByPage shows, so the save has to give
  // up that step without giving up the file.
  KelObj odd = KelNewNameFromString(doc.kel(), false, "NoSuchFilter");
  for (int32_t page : {0, 3})
    KelDictPut(KelDictGet(PDDocGetPageObjByNum(doc, page), atoms::Contents), atoms::Filter,
               KelObjCopy(odd, doc.kel(), false));
  save(doc, folder / "out.pdf", kPDSaveLinearized);
  OpenDoc read(folder / "out.pdf");
  // The filter is found directly on Contents, which it would not be if the stream had been cut
  // into an array.
  EXPECT_EQ(
      KelNameValue(KelDictGet(KelDictGet(PDDocGetPageObjByNum(read, 0), atoms::Contents), atoms::Filter)),
      KelNameValue(odd));
}

/* Such a file has no place for a page tree that is no object of its own. */
TEST(LinearizedWriting, APageTreeInsideTheCatalogKeepsItsPages) {
  Folder folder;
  const std::string objects[] = {"1 0 obj<</Type/Catalog/Pages<</Type/Pages/Count 1/Kids[2 0 R]>>>>endobj\n",
                                 "2 0 obj<</Type/Page/Parent 1 0 R/MediaBox[0 0 9 9]>>endobj\n"};
  std::string text = "%PDF-1.4\n", table = "xref\n0 3\n0000000000 65535 f \n";
  // The table gets the place of an object before the object is added, so the record holds the
  // offset of its first byte. A record is 20 bytes long, line break included, as the format
  // demands. The table follows the text, so the text's length is also the value for startxref.
  for (const std::string& object : objects) {
    char record[32];
    std::snprintf(record, sizeof record, "%010zu 00000 n \n", text.size());
    table += record;
    text += object;
  }
  writeBytes(folder / "in.pdf", text + table + "trailer<</Size 3/Root 1 0 R>>\nstartxref\n" +
                                    std::to_string(text.size()) + "\n%%EOF\n");
  OpenDoc doc(folder / "in.pdf");
  save(doc, folder / "out.pdf", kPDSaveLinearized);
  OpenDoc read(folder / "out.pdf");
  EXPECT_TRUE(KelObjGetType(PDDocGetPageObjByNum(read, 0)) == KelTypeDict);
  // The save does not fail but falls back to an ordinary file.
  EXPECT_EQ(bytesOf(folder / "out.pdf").find("/Linearized"), std::string::npos);
}

/* Links, bookmarks and the open action lose a page that is gone, and nothing else. */
TEST(LinearizedWriting, ActionsToPagesThatAreGoneAreLeftOut) {
  Folder folder;
  OpenDoc doc(newSample(3));
  KelDoc kel = doc.kel();
  KelObj gone = KelNewDict(kel, true, 0);
  KelDictPut(gone, atoms::Type, KelNewName(kel, false, atoms::Page));
  auto to = [&](KelObj page) {
    KelObj dest = KelNewArray(kel, false, 0);
    KelArrayPut(dest, 0, page);
    KelArrayPut(dest, 1, KelNewNameFromString(kel, false, "Fit"));
    return dest;
  };
  auto goTo = [&](KelObj dest) {
    KelObj action = KelNewDict(kel, true, 0);
    KelDictPut(action, atoms::S, KelNewName(kel, false, atoms::GoTo));
    KelDictPut(action, atoms::D, dest);
    return action;
  };
  // The value goes once into a link and once, as a copy, into a bookmark; stays says whether the
  // save must leave the key there. The destination with a page number and the one with a name are
  // kept, since neither refers to a page object that is gone.
  struct Case {
    BXAtom key;
    KelObj value;
    bool stays;
  } cases[] = {{atoms::Dest, to(gone), false},
               {atoms::A, goTo(to(gone)), false},
               {atoms::A, goTo(to(KelNewNull())), false},
               {atoms::Dest, to(PDDocGetPageObjByNum(doc, 2)), true},
               {atoms::A, goTo(to(PDDocGetPageObjByNum(doc, 1))), true},
               {atoms::Dest, to(KelNewInteger(kel, false, 1)), true},
               {atoms::A, goTo(KelNewNameFromString(kel, false, "chapter")), true}};
  KelObj outlines = KelNewDict(kel, true, 0), annots = KelNewArray(kel, false, 0), above = outlines;
  for (const Case& it : cases) {
    KelObj link = KelNewDict(kel, true, 0), bookmark = KelNewDict(kel, true, 0);
    KelDictPut(link, atoms::Subtype, KelNewName(kel, false, atoms::Link));
    KelDictPut(link, it.key, it.value);
    KelArrayPut(annots, KelArrayLength(annots), link);
    KelDictPut(bookmark, it.key, KelObjCopy(it.value, kel, false));
    // The bookmarks hang below each other, one First deeper for each case, so the loop at the end
    // walks down in the order of cases.
    KelDictPutKeyString(above, "First", bookmark);
    above = bookmark;
  }
  KelDictPut(KelDocGetRoot(kel), atoms::Outlines, outlines);
  KelDictPut(KelDocGetRoot(kel), atoms::OpenAction, to(gone));
  KelDictPut(PDDocGetPageObjByNum(doc, 0), atoms::Annots, annots);
  save(doc, folder / "out.pdf", kPDSaveLinearized);

  OpenDoc read(folder / "out.pdf");
  EXPECT_FALSE(KelDictKnown(KelDocGetRoot(read.kel()), atoms::OpenAction));
  annots = KelDictGet(PDDocGetPageObjByNum(read, 0), atoms::Annots);
  above = KelDictGet(KelDocGetRoot(read.kel()), atoms::Outlines);
  for (int32_t n = 0; n < static_cast<int32_t>(std::size(cases)); ++n) {
    SCOPED_TRACE(n);
    EXPECT_EQ(KelDictKnown(KelArrayGet(annots, n), cases[n].key), cases[n].stays);
    above = KelDictGetKeyString(above, "First");
    EXPECT_EQ(KelDictKnown(above, cases[n].key), cases[n].stays);
  }
}

TEST(LinearizedWriting, AnAcquiredObjectSurvives) {
  Folder folder;
  OpenDoc doc(newSample(2));
  // The test puts no reference to it into the document, so the acquire has to keep it. Adopting
  // the new file must leave it usable, and with it the object inside.
  const KelObj held = KelNewDict(doc.kel(), true, 0);
  KelDictPutKeyString(held, "Inner", KelNewInteger(doc.kel(), true, 5));
  KelObjAcquire(held);
  save(doc, folder / "out.pdf", kPDSaveLinearized | kPDSaveAdopt);
  EXPECT_EQ(KelIntegerValue(KelDictGetKeyString(held, "Inner")), 5);
  KelObjRelease(held);
}

/* Pages that are not in the page tree, such as templates, stay as long as something refers to them. */
TEST(LinearizedWriting, PagesOutsideThePageTreeStay) {
  Folder folder;
  // Object 4 is reached through the names, object 5 through the resources of page object 3, and
  // object 6 just as the parent of 5. None of them is in the Kids of object 2, so the document
  // still counts one page.
  writeBytes(folder / "in.pdf",
             makePDF({{1, "<</Type/Catalog/Pages 2 0 R/Names<</Templates<</Names[(a)4 0 R]>>>>>>"},
                      {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
                      {3, "<</Type/Page/Parent 2 0 R/Resources<</Properties<</P 5 0 R>>>>>>"},
                      {4, "<</Type/Page/Parent 2 0 R/Mark(named)>>"},
                      {5, "<</Type/Page/Parent 6 0 R/Mark(used)>>"},
                      {6, "<</Type/Pages/Kids[5 0 R]/Mark(above)>>"}}));
  save(OpenDoc(folder / "in.pdf"), folder / "out.pdf", kPDSaveLinearized);
  const std::string bytes = bytesOf(folder / "out.pdf");
  for (const char* mark : {"(named)", "(used)", "(above)"}) EXPECT_NE(bytes.find(mark), bytes.npos) << mark;
  EXPECT_EQ(PDDocGetNumPages(OpenDoc(folder / "out.pdf")), 1);
}

/* The array under A looks like a destination whose page is gone. */
TEST(LinearizedWriting, AStructureElementKeepsItsAttributes) {
  Folder folder;
  // Object 6 is reached through the SE entry of the bookmark. Its A is an array of attributes,
  // while the A of a link or a bookmark is an action, so the key alone does not tell the save what
  // may be left out.
  writeBytes(folder / "in.pdf",
             makePDF({{1, "<</Type/Catalog/Pages 2 0 R/PageMode/UseOutlines/Outlines 4 0 R>>"},
                      {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
                      {3, "<</Type/Page/Parent 2 0 R>>"},
                      {4, "<</First 5 0 R/Last 5 0 R>>"},
                      {5, "<</Title(one)/Parent 4 0 R/SE 6 0 R>>"},
                      {6, "<</S/P/A[<</O/Layout>>]>>"}}));
  save(OpenDoc(folder / "in.pdf"), folder / "out.pdf", kPDSaveLinearized);
  EXPECT_NE(bytesOf(folder / "out.pdf").find("/O/Layout"), std::string::npos);
}

TEST(LinearizedWriting, ALargeInheritedValueIsWrittenOnce) {
  Folder folder;
  OpenDoc doc(newSample(50));
  const KelObj box = KelNewArray(doc.kel(), false, 0);
  // The numbers 0, 100, 200 and 300 with separators take 14 bytes, so one array is about 17500
  // bytes. A copy for each of 50 pages would make about 875000, far above the limit below.
  for (int32_t n = 0; n < 5000; ++n) KelArrayPut(box, n, KelNewInteger(doc.kel(), false, 100 * (n % 4)));
  KelDictPut(PDDoc(doc)->pagesRoot, atoms::CropBox, box);
  for (int32_t page = 0; page < 50; ++page) KelDictRemove(PDDocGetPageObjByNum(doc, page), atoms::CropBox);
  save(doc, folder / "out.pdf", kPDSaveLinearized);
  EXPECT_LT(bytesOf(folder / "out.pdf").size(), 100'000u);
  OpenDoc read(folder / "out.pdf");
  EXPECT_EQ(KelArrayLength(KelDictGet(PDDocGetPageObjByNum(read, 49), atoms::CropBox)), 5000);
}

/* Weak references keep nothing in a file, wherever they stand. */
TEST(LinearizedWriting, WeakReferencesKeepNothing) {
  Folder folder;
  OpenDoc doc(newSample(2));
  KelDoc kel = doc.kel();
  auto marked = [&](const char* text) {
    KelObj dict = KelNewDict(kel, true, 0);
    KelDictPutKeyString(dict, "Mark", KelNewNameFromString(kel, false, text));
    return dict;
  };
  KelObj annots = KelDictGet(PDDocGetPageObjByNum(doc, 1), atoms::Annots),
         threads = KelNewArray(kel, true, 0);
  KelArrayPut(annots, 1, marked("WeakNote"));
  // The strong one beside it shows that the marks can be found in the bytes, and that the
  // reference decides, not the array.
  KelArrayPut(annots, 2, marked("StrongNote"));
  KelArraySetWeakReference(annots, 1, true);
  KelArrayPut(threads, 0, marked("WeakThread"));
  KelDictPut(KelDocGetRoot(kel), atoms::Threads, threads);
  // Here the whole array hangs on a weak reference, so what it refers to strongly has to go with
  // it.
  KelDictSetWeakReference(KelDocGetRoot(kel), "Threads", true);
  save(doc, folder / "out.pdf", kPDSaveLinearized);
  const std::string bytes = bytesOf(folder / "out.pdf");
  EXPECT_NE(bytes.find("StrongNote"), bytes.npos);
  EXPECT_EQ(bytes.find("WeakNote"), bytes.npos);
  EXPECT_EQ(bytes.find("WeakThread"), bytes.npos);
}

/* A file without what each save gives anew: its identifiers, and the time. */
std::string lastingBytesOf(const std::string& path) {
  std::string bytes = bytesOf(path);
  // The lengths cover what follows the marker: two hexadecimal strings of 34 characters with their
  // brackets, a UUID, the 14 digits of a date, and a date with time of 19 characters whose first
  // digit the marker already contains.
  constexpr struct {
    const char* before;
    size_t length;
  } changing[] = {{"/ID[", 68}, {"uuid:", 36}, {"(D:", 14}, {"Date>2", 18}}; /* a year, no closing tag */
  // Overwrites with as many asterisks as it removes, so differences in length elsewhere would
  // still show. Moving at past the marker keeps the search from finding it again.
  for (const auto& it : changing)
    for (size_t at = 0; (at = bytes.find(it.before, at)) != bytes.npos;)
      bytes.replace(at += strlen(it.before), it.length, it.length, '*');
  return bytes;
}

TEST(LinearizedWriting, EqualInputGivesEqualFiles) {
  Folder folder;
  std::string files[2];
  // A document of its own for each file, so an order that depended on where objects lie in memory
  // could show.
  for (std::string& file : files) {
    OpenDoc doc(newRichSample());
    save(doc, folder / "out.pdf", kPDSaveLinearized);
    file = lastingBytesOf(folder / "out.pdf");
  }
  EXPECT_EQ(files[0], files[1]);
}

}  // namespace
