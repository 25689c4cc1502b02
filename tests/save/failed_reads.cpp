/* A read that fails for a moment, as on a network, or while a file is still arriving, changes no result: the
 * operation raises, and gives the right result when it is repeated. */
#include "document/metadata/xmp_values.h"
#include "document/pdf.h"
#include "save_test.h"
#include "support/files/error_codes.h"
#include "tovk/pd/annotations.h"
#include "tovk/tovk.h"

using namespace tovk;

namespace {

int readsUntilFailure = -1; /* -1: never */
// Set by the test before each round, so that it can check that this very code comes back.
BXErrorCode readError;

BXFileSys flakyFileSys() {
  // Static, because the caller keeps using the returned address. Only read is replaced; the lambda
  // can capture nothing, as it must convert to a plain function pointer, and therefore works on
  // the two globals.
  static BXFileSysRec record;
  record = *BXGetDefaultFileSys();
  record.read = [](void* buffer, int32_t size, int32_t count, BXMDFile handle, BXErrorCode* error) {
    // Counts down the reads that may still succeed. With 2, two reads pass and leave 0; the third
    // fails and leaves -1, after which reads pass again. So exactly one read fails, and a negative
    // value afterwards tells that it did.
    if (readsUntilFailure < 0 || readsUntilFailure-- > 0)
      return BXGetDefaultFileSys()->read(buffer, size, count, handle, error);
    *error = readError;
    return 0;
  };
  return &record;
}

/* A file in which each thing lies more than one read away from the others. */
std::string scatteredFile() {
  // White space between objects means nothing in a PDF, so the padding moves them apart without
  // changing the content.
  const std::string gap(20000, ' ');
  // The packet has an older date and title than the information dictionary (2020 against 2021), so
  // the right answer for the XMP title is the newer "New title".
  const std::string packet =
      "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' "
      "xmlns:dc='http://purl.org/dc/elements/1.1/'"
      " xmlns:xmp='http://ns.adobe.com/xap/1.0/'><rdf:Description rdf:about=''><dc:title>Old title</dc:title>"
      "<xmp:MetadataDate>2020-01-01T00:00:00Z</xmp:MetadataDate>" +
      gap + "</rdf:Description></rdf:RDF>";
  // Box, rotation, transition and annotation are objects of their own, the first two inherited
  // from the page tree, so that each needs further reads that can fail.
  return makePDF({{1, "<</Type/Catalog/Pages 2 0 R/Metadata 5 0 R>>"},
                  {2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox 8 0 R/Rotate 9 0 R>>" + gap},
                  {3, "<</Type/Page/Parent 2 0 R/Annots[6 0 R]/Trans 7 0 R/Contents 10 0 R>>" + gap},
                  {4, "<</Title(New title)/ModDate(D:20210101000000Z)>>" + gap},
                  {5, "<</Type/Metadata/Subtype/XML/Length " + std::to_string(packet.size()) + ">>stream\n" +
                          packet + "\nendstream"},
                  {6, "<</Type/Annot/Subtype/Text/Rect[1 2 3 4]/Contents(a note)>>" + gap},
                  {7, "<</S/Wipe/D 5>>" + gap},
                  {8, "[0 0 2384 3370]" + gap},
                  {9, "90" + gap},
                  {10, "<</Length 23>>stream\n/P<</MCID 5>>BDC f EMC \nendstream"}},
                 "/Info 4 0 R/ID[<41><42>]");
}

std::string xmpTitle(PDDoc doc) {
  const TextHolder schema(textFromUTF8(xmp::dublinCore)), name(textFromUTF8("title"));
  return std::string(
      BXTextToUnicodeString(TextHolder(PDDocGetXAPMetadataProperty(doc, schema.get(), name.get())).get()));
}

std::string infoTitle(PDDoc doc) {
  char title[40];
  return {title, static_cast<size_t>(PDDocGetInfo(doc, "Title", title, sizeof title))};
}

// Fixed-point numbers carry 16 fraction bits, which the shifts drop. The box is 2384 by 3370, and
// the rotation by 90 swaps the sides, so the width comes out as 3370.
std::string pageFacts(PDDoc doc) {
  AcquiredPDPage page(doc, 0);
  BXFixed width, height;
  PDPageGetSize(page, &width, &height);
  char note[40];
  const PDAnnot annot = PDPageGetAnnot(page, 0);
  const int32_t length = PDTextAnnotGetContents(annot, note, sizeof note);
  return std::to_string(width >> 16) + " " + std::to_string(PDPageGetRotate(page)) + " " +
         std::to_string(PDTransGetDuration(PDPageGetTransition(page)) >> 16) + " " +
         std::string(note, static_cast<size_t>(length));
}

/* Tags new content of the page, which already has an MCID of 5, and removes the tag. */
std::string newMCID(PDDoc doc) {
  PDSTreeRoot root;
  // The question is asked again on the same document, so a tree left by an earlier call, even one
  // that failed, is used again.
  if (!PDDocGetStructTreeRoot(doc, &root)) PDDocCreateStructTreeRoot(doc, &root);
  PDSElement element;
  PDSElementCreate(doc, &element);
  const KelObj page = PDDocGetPageObjByNum(doc, 0);
  const PDEContainer container = PDEContainerCreate(BXAtomFromString("P"), nullptr, false);
  // Releases the container also when one of the calls below raises because of a failed read.
  const auto release = onExit([&] { PDERelease(reinterpret_cast<PDEObject>(container)); });
  // The insertion chooses the MCID. As the page content already uses 5, the next free one is 6;
  // missing that content because of a failed read would give a number that is wrong.
  PDSElementInsertMCAsKid(element, page, container, kPDSBeforeFirst);
  KelObj properties;
  BXBool isInline;
  PDEContainerGetDict(container, &properties, &isInline);
  const int32_t mcid = KelIntegerValue(KelDictGet(properties, atoms::MCID));
  // Taking the tag away again lets a repeated call arrive at 6 once more.
  PDSElementRemoveKidMC(element, page, container);
  return std::to_string(mcid);
}

TEST(FailedReads, ChangeNoResult) {
  const struct {
    const char* name;
    std::string (*read)(PDDoc doc);
    std::string result;
  } questions[] = {{"XMP", xmpTitle, "New title"},
                   {"information", infoTitle, "New title"},
                   {"page", pageFacts, "3370 90 5 a note"},
                   {"MCID", newMCID, "6"}};
  const Folder folder;
  const std::string path = folder / "file.pdf", copy = folder / "copy.pdf";
  writeBytes(path, scatteredFile());
  // A code registered by a client must come through unchanged, just like one of the library's own.
  const BXErrorCode codeOfClient = BXRegisterErrorString(4, "The database does not answer.");
  for (const BXErrorCode error : {BXErrorCode{err::fileIO}, codeOfClient}) {
    readError = error;
    for (const auto& question : questions) {
      int failures = 0;
      // Lets the first read fail, then the second, and so on, with a fresh document each time,
      // until a run ends without reaching the failing read.
      for (bool failed = true; failed; ++failures) {
        SCOPED_TRACE(testing::Message() << readError << ", " << question.name << ", read " << failures);
        ASSERT_LT(failures, 100);
        OpenDoc doc(path, nullptr, flakyFileSys());
        // Armed only after the document is open, so that the failure hits the question and not the
        // opening.
        readsUntilFailure = failures;
        std::string result;
        const BXErrorCode code = attempt([&] { result = question.read(doc); });
        // Must be noted before the reset in the next line, which would wipe out the evidence.
        failed = readsUntilFailure < 0;
        readsUntilFailure = -1;
        // A failed read may be absorbed, but then the result has to be right; otherwise the
        // original code must arrive.
        if (code) {
          EXPECT_EQ(code, readError);
        } else {
          EXPECT_EQ(result, question.result);
        }
        // Asks the same document again with reads working, so a wrong or empty value cached during
        // the failure would show here, and in the copy saved next.
        EXPECT_EQ(question.read(doc), question.result);
        save(doc, copy);
        EXPECT_EQ(infoTitle(OpenDoc(copy)), "New title");
      }
      // The last run had no failure, so more than 2 runs means that at least two different reads
      // were made to fail; fewer would mean the file is not scattered enough.
      EXPECT_GT(failures, 2);
    }
  }
}

}  // namespace
