/* Opening a file and saving it changes only what a save must change: dates, identifiers and versions. */
#include <map>

#include "document/metadata/info_and_xmp.h"
#include "document/pdf.h"
#include "save_test.h"

using namespace tovk;

namespace {

/* The information dictionary without ModDate, as text. */
std::map<std::string, std::string> infoOf(PDDoc doc) {
  // Stays empty if there is no information dictionary, so a test that compares two results should
  // also check the size.
  std::map<std::string, std::string> entries;
  const KelObj info = KelDocGetInfoDict(doc->kel);
  if (KelObjGetType(info) != KelTypeDict) return entries;
  for (const KelDictItem& item : KelDictItems(info))
    entries[std::string(KelNameGetString(KelNameFromKey(doc->kel, item.key)))] = Description(item.value).text;
  // A save sets this date anew, so it cannot take part in the comparison.
  entries.erase("ModDate");
  return entries;
}

std::string packetOf(PDDoc doc) {
  const TextHolder text(PDDocGetXAPMetadata(doc));
  return std::string(BXTextToUnicodeString(text.get()));
}

/* A sound file with this information and XMP; no XMP if the packet is empty. */
std::string fileWith(const std::string& info, const std::string& packet) {
  // The keys are the object numbers. The catalog names object 5 only when there is a packet, and
  // only then is that object added, so the reference never dangles.
  std::map<int, std::string> objects = {
      {1, "<</Type/Catalog/Pages 2 0 R" + std::string(packet.empty() ? "" : "/Metadata 5 0 R") + ">>"},
      {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
      {3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]>>"},
      {4, "<<" + info + ">>"}};
  if (!packet.empty())
    objects[5] = "<</Type/Metadata/Subtype/XML/Length " + std::to_string(packet.size()) + ">>stream\n" +
                 packet + "\nendstream";
  return makePDF(objects, "/Info 4 0 R/ID[<41><42>]");
}

// Declares the prefixes rdf, dc, xmp, pdf and e, so the properties passed in may use these without
// declaring them.
std::string packetWith(const std::string& properties) {
  return "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF "
         "xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>"
         "<rdf:Description rdf:about='uuid:12' xmlns:dc='http://purl.org/dc/elements/1.1/'"
         " xmlns:xmp='http://ns.adobe.com/xap/1.0/' xmlns:pdf='http://ns.adobe.com/pdf/1.3/'"
         " xmlns:e='urn:e'>" +
         properties + "</rdf:Description></rdf:RDF></x:xmpmeta>";
}

// Runs four cases, with and without XMP and with both kinds of save, and compares the dictionary
// after each of two saves.
TEST(Untouched, InformationOfEveryKindStaysAsItIs) {
  // Mixes encodings, zero characters, line ends, unusual key names and values that are not
  // strings. None of them may be normalized on the way through a save.
  const std::string info =
      "/Title<005400690074006C0065>/Subject(two\\000parts)/Keywords<FEFF004100000042>/Author<7F809FADFF>"
      "/Serial<00000001>/Lang<FEFF001B656E5553001B00480069>/Sjis<93FA967B8CEA>/Ended(text\\000)"
      "/UTF8<EFBBBFC3A9>/Lines(one\\r\\ntwo)/Caf#e9(x)/Caf#e8(y)/Soci#c3#a9t#c3#a9(z)/With#20space( a "
      ")/#20(s)"
      "/Number 5/List[(a)(b)]/Empty()/CreationDate(D:20200102030405+05'45')/Other(D:2020)/Trapped/True";
  const std::string dates = "/ModDate(D:20200102030405Z)";
  // The packet tells the same as the dictionary as far as XMP can: for the subject "two\000parts"
  // it has only "two", the part before the zero character. Its MetadataDate equals the ModDate
  // above, so neither side is newer.
  const std::string packet = packetWith(
      "<dc:title><rdf:Alt><rdf:li xml:lang='x-default'/></rdf:Alt></dc:title><pdf:Keywords>A</pdf:Keywords>"
      "<dc:description><rdf:Alt><rdf:li xml:lang='x-default'>two</rdf:li></rdf:Alt></dc:description>"
      "<xmp:CreateDate>2020-01-02T03:04:05+05:45</xmp:CreateDate>"
      "<xmp:MetadataDate>2020-01-02T03:04:05Z</xmp:MetadataDate><pdf:Trapped>True</pdf:Trapped>");
  const Folder folder;
  for (const std::string& xmp : {std::string(), packet}) {
    for (const uint32_t flags : {0u, uint32_t{kPDSaveFull}}) {
      const std::string path = folder / "file.pdf";
      // Written anew for each case, so that none starts from the result of another.
      writeBytes(path, fileWith(info + dates, xmp));
      const auto before = infoOf(OpenDoc(path));
      // The 21 keys without ModDate. Keys that differ in a single byte, such as Caf#e9 and Caf#e8,
      // would lower the count if they fell together under one name.
      ASSERT_EQ(before.size(), 21u);
      // The second round starts from a file that the library itself has written, with the XMP of
      // the first save in it.
      for (int round = 0; round < 2; ++round) {
        save(OpenDoc(path), "", flags);
        EXPECT_EQ(infoOf(OpenDoc(path)), before);
      }
    }
  }
}

/* A date that is none is kept in XMP as text, under another name. */
TEST(Untouched, ADateThatIsNoneStaysAsItIs) {
  const Folder folder;
  const std::string path = folder / "file.pdf";
  writeBytes(path, fileWith("/CreationDate(long ago)", ""));
  const auto before = infoOf(OpenDoc(path));
  for (int round = 0; round < 2; ++round) save(OpenDoc(path), "", kPDSaveFull);
  EXPECT_EQ(infoOf(OpenDoc(path)), before);
}

// The dictionary has a ModDate and names only Ann, while the packet has no date and names Ann and
// Bob. Bob must survive the save.
TEST(Untouched, XMPKeepsTheAuthorsThatANewerInformationLacks) {
  const Folder folder;
  const std::string path = folder / "file.pdf";
  writeBytes(path,
             fileWith("/Author(Ann)/ModDate(D:20200102030405Z)",
                      packetWith("<dc:creator><rdf:Seq><rdf:li>Ann</rdf:li><rdf:li>Bob</rdf:li></rdf:Seq>"
                                 "</dc:creator>")));
  save(OpenDoc(path), "", kPDSaveFull);
  EXPECT_NE(packetOf(OpenDoc(path)).find("<rdf:li>Bob</rdf:li>"), std::string::npos);
}

TEST(Untouched, XMPKeepsWhatTheLibraryDoesNotKnow) {
  const std::string packet = packetWith(
      "<dc:creator><rdf:Seq><rdf:li>Ann</rdf:li><rdf:li>Bob</rdf:li></rdf:Seq></dc:creator>"
      "<dc:title><rdf:Alt><rdf:li xml:lang='x-default'>One</rdf:li><rdf:li "
      "xml:lang='de'>Eins</rdf:li></rdf:Alt>"
      "</dc:title><e:literal rdf:parseType='Literal'>a &lt; <b at='&quot;'>c<e:d/></b></e:literal>"
      "<e:typed><e:Kind><e:part>1</e:part></e:Kind></e:typed>");
  const Folder folder;
  const std::string path = folder / "file.pdf";
  // Author and Title agree with the packet: both authors are joined with a semicolon, and the
  // title is the one for x-default. So the dictionary gives no reason to replace either property.
  writeBytes(path, fileWith("/Author(Ann; Bob)/Title(One)", packet));
  // Taken before the first save; the description after each round must be the same text.
  const std::string objects = describe(OpenDoc(path).kel());
  for (int round = 0; round < 2; ++round) {
    save(OpenDoc(path), "", kPDSaveFull);
    const OpenDoc saved(path);
    const std::string xmp = packetOf(saved);
    // The packet is written anew, so the expected text differs in form: quotes become double, the
    // empty e:d gets an end tag and its own namespace declaration, and the typed node e:Kind turns
    // into an rdf:type of "urn:e" and "Kind" joined. The dc:format was not in the packet and is
    // added.
    for (const char* kept :
         {"rdf:about=\"uuid:12\"", "<rdf:li>Ann</rdf:li>", "<rdf:li>Bob</rdf:li>",
          "<rdf:li xml:lang=\"de\">Eins</rdf:li>",
          "a &lt; <b at=\"&quot;\">c<e:d xmlns:e=\"urn:e\"></e:d></b>",
          "<rdf:type rdf:resource=\"urn:eKind\"/>", "<dc:format>application/pdf</dc:format>"})
      EXPECT_NE(xmp.find(kept), xmp.npos) << kept << " in " << xmp;
    EXPECT_EQ(xmp.find("xmp:Format"), xmp.npos);
    EXPECT_EQ(describe(saved.kel()), objects);
  }
}

}  // namespace
