/* Writes the document's XMP metadata as pdfmark operations, for devices that convert the job back to PDF. */
#include <cstring>

#include "document/metadata/info_and_xmp.h"
#include "platform/xmp/xml_name.h"
#include "printing/job/print_job.h"
#include "support/text/unicode.h"

namespace tovk {
namespace {

constexpr std::string_view endMarker = "% &end XMP packet& %";
constexpr size_t longestPacket = 65535; /* bytes; the limit of a PostScript string */

String textOf(BXText owned) { return BXTextToUnicodeString(TextHolder(owned).get()); }

String derivedPacket(PDDoc doc, bool eps, const std::optional<BXTimeRec>& created) {
  const String source = textOf(PDDocGetXAPMetadata(doc));
  const char* format = eps ? "application/eps" : "application/postscript";
  TXMPMeta metadata;
  metadata.InitializeDerivedDocument(format, source.empty() ? TXMPMeta() : TXMPMeta(source));
  if (created)
    for (const char* name : {"ModifyDate", "MetadataDate", "CreateDate"})
      metadata.SetDate(xmp::basic, name, BXTimeRecToXMPDateTime(*created));
  metadata.DeleteProperty(xmp::pdf, "Producer");
  metadata.DeleteProperty(xmp::pdf, "Trapped");
  if (const String keywords = textOf(PDDocGetMergedXAPKeywords(doc)); !keywords.empty())
    metadata.SeparateArrayItems(xmp::basic, "Keywords", XMLNameEscaper(keywords).EscapeText());
  return metadata.Serialize(XMPForm::packet);
}

/* Returns `packet` with unsafe characters replaced by XML character references. Unsafe are a "%" at the
 * start of a line (it would look like a DSC comment), control characters (they may end the job) and, with
 * `sevenBit`, all non-ASCII characters. */
String fitForChannel(std::string_view packet, bool sevenBit) {
  /* The byte order mark is dropped, not escaped. It is the value of the XMP packet's `begin` attribute,
   * which may be empty. */
  constexpr char32_t byteOrderMark = 0xFEFF;
  String result;
  while (!packet.empty()) {
    const std::string_view before = packet;
    const char32_t character = BXUTF8Decode(packet);
    const bool beginsComment = character == '%' && !result.empty() && std::strchr("\r\n", result.back());
    const bool isControl = character < ' ' && character != '\t' && character != '\n' && character != '\r';
    if (!beginsComment && !isControl && (character < 0x7F || !sevenBit))
      result.append(before.substr(0, before.size() - packet.size()));
    else if (character != byteOrderMark)
      result.append("&#").append(std::to_string(static_cast<uint32_t>(character))).append(";");
  }
  return result;
}

/* Writes the XMP metadata as the pdfmark stream object `name`. Returns false, writing nothing, if the
 * metadata is damaged or too long. */
bool PrintJobEmitXMPPacket(PrintJob& job, const char* name, const std::optional<BXTimeRec>& created) {
  String packet;
  unlessDamaged([&] {
    packet = fitForChannel(derivedPacket(job.doc(), job.params.epsMode, created), !job.params.binaryOK);
  });
  if (packet.empty() || packet.size() > longestPacket) return false;
  PSOutput& out = job.out;
  out.print("[/_objdef %s /type /stream /OBJ PDFMark5\n", name);
  out.print("[%s %d (%s) ReadByPDFMark5\n%s\n\n%s\n\n", name, packet.size(), endMarker, packet, endMarker);
  out.print("[%s 2 dict begin /Type /Metadata def /Subtype /XML def currentdict end /PUT PDFMark5\n", name);
  return true;
}

}  // namespace

void PrintJobEmitXMP(PrintJob& job, const std::optional<BXTimeRec>& created) {
  if (job.xmpState != XMPState::none) return;
  job.xmpState = XMPState::written;
  const char* name = job.params.epsMode ? "{Metadata_In_EPS}" : "{Metadata_In_PS}";
  job.out.print("\n[/NamespacePush PDFMark5\n");
  if (PrintJobEmitXMPPacket(job, name, created)) {
    if (job.params.epsMode) {
      job.out.print("[/Document 1 dict begin /Metadata %s def currentdict end /BDC PDFMark5\n", name);
      job.xmpState = XMPState::contentOpen;
    } else {
      job.out.print("[{Catalog} %s /Metadata PDFMark5\n", name);
    }
  }
  job.out.print("[/NamespacePop PDFMark5\n\n");
}

}  // namespace tovk
