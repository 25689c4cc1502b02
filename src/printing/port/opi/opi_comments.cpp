/* Writes the OPI comments around a low-resolution proxy, which an OPI server replaces with the original
 * image. */
#include "document/document.h"
#include "printing/port/opi/opi_info.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

// Writes the keyword, then each value after a space: the size {100, 50} gives " 100 50".
template <class Number, size_t count>
void writeNumbers(PSOutput& out, const char* comment, const Number (&values)[count]) {
  // The keyword is not treated as a format, so callers pass its percent signs as they should
  // appear: one for OPI 1.3, two for 2.0.
  out.write(comment);
  // This needs printText, since print may write reals as binary tokens, which have no place in a
  // comment.
  for (const Number value : values) out.printText(std::is_integral_v<Number> ? " %d" : " %F", value);
  out.print("\n");
}

/* OPI 1.3 has some texts without parentheses, where the text allows that. */
enum class TextForm { plain, inParentheses };

// Even the plain form falls back to parentheses if the text is empty, has 200 bytes or more,
// starts with "(" or contains a byte outside printable ASCII.
void PSWriteOPIText(PSOutput& out, const char* comment, const char* text, TextForm form) {
  out.print(form == TextForm::plain ? "%s %W\n" : "%s %C\n", comment, text);
}

/* Like PSWriteOPIText, but an empty name is written as nothing, not as "()". */
void PSWriteOPIFileName(PSOutput& out, const char* comment, const char* name, TextForm form) {
  if (!*name) return out.print("%s \n", comment);
  PSWriteOPIText(out, comment, name, form);
}

void writeGrayMap(PSOutput& out, const PDOPI13Info& opi) {
  constexpr int perLine = 8;
  out.write("%ALDImageGrayMap:");
  // With 16 values, only i = 8 starts a continuation line, opened by "%%+". The test for i > 0
  // keeps the first value on the keyword's line.
  for (int i = 0; i < opi.grayMapLength; ++i)
    out.print(i > 0 && i % perLine == 0 ? "\n%%%%+ %d" : " %d", opi.grayMap[i]);
  out.print("\n");
}

void PSWriteOPI13Begin(PSOutput& out, const char* fileName, const PDOPI13Info& opi) {
  constexpr const char* colorTypes[] = {"Spot", "Process", "Separation", "Intrinsic"};
  auto has = [&](uint32_t bit) { return opi.present & bit; };
  PSWriteOPIFileName(out, "%ALDImageFileName:", fileName, TextForm::plain);
  if (has(kPDOPI13ID)) PSWriteOPIText(out, "%ALDImageID:", opi.imageID, TextForm::plain);
  if (has(kPDOPI13Comments))
    PSWriteOPIText(out, "%ALDObjectComments:", opi.comments, TextForm::inParentheses);
  writeNumbers(out, "%ALDImageDimensions:", opi.size);
  writeNumbers(out, "%ALDImageCropRect:", opi.cropRect);
  if (has(kPDOPI13CropFixed)) writeNumbers(out, "%ALDImageCropFixed:", opi.cropFixed);
  writeNumbers(out, "%ALDImagePosition:", opi.position);
  if (has(kPDOPI13Resolution)) writeNumbers(out, "%ALDImageResolution:", opi.resolution);
  // The index was produced by readChoice in the OPI parser, whose list has the same order as this
  // table. Change both together.
  if (has(kPDOPI13ColorType)) out.print("%%ALDImageColorType: %s\n", colorTypes[opi.colorType]);
  if (has(kPDOPI13Color))
    out.printText("%%ALDImageColor: %F %F %F %F %C\n", opi.color[0], opi.color[1], opi.color[2], opi.color[3],
                  opi.colorName);
  if (has(kPDOPI13Tint)) out.printText("%%ALDImageTint: %F\n", opi.tint);
  if (has(kPDOPI13Overprint)) out.print("%%ALDImageOverprint: %s\n", PSBoolean(opi.overprint));
  if (has(kPDOPI13ImageType)) writeNumbers(out, "%ALDImageType:", opi.imageType);
  if (has(kPDOPI13GrayMap)) writeGrayMap(out, opi);
  if (has(kPDOPI13Transparency)) out.print("%%ALDImageTransparency: %s\n", PSBoolean(opi.transparency));
  // The parser gives every 1.3 tag a text, so texts[0] exists.
  for (const PDOPITag& tag : std::span(opi.tags, static_cast<size_t>(opi.numTags)))
    out.print("%%ALDImageAsciiTag%d: %C\n", tag.number, tag.texts[0]);
  // Stays open around the proxy until endOPI writes the matching EndObject.
  out.print("%%%%BeginObject: image\n");
}

// Writes the kind of inks and, for monochrome, their number and the inks. The first ink shares the
// keyword's line and each further one gets a "%%+" line, so two inks take two lines.
void writeInks(PSOutput& out, const PDOPI20Info& opi) {
  constexpr const char* kinds[] = {"registration", "full_color", "monochrome"};
  out.print("%%%%ImageInks: %s ", kinds[opi.inkKind]);
  // The other kinds have no list, so the line ends here. For monochrome the loop ends it, which
  // relies on the parser's demand for at least one ink.
  if (opi.inkKind != kPDOPIMonochrome) return out.print("\n");
  out.print("%d ", opi.numInks);
  for (int32_t i = 0; i < opi.numInks; ++i)
    out.printText("%s%C %F\n", i > 0 ? "%%+ " : "", opi.inks[i].name, opi.inks[i].tint);
}

void PSWriteOPI20Begin(PSOutput& out, const char* fileName, const PDOPI20Info& opi) {
  auto has = [&](uint32_t bit) { return opi.present & bit; };
  // In a format, each pair of percent signs prints one, so four are needed for the two in the
  // output.
  out.print("%%%%BeginOPI: 2.0\n");
  PSWriteOPIFileName(out, "%%ImageFileName:", fileName, TextForm::inParentheses);
  if (has(kPDOPI20MainImage)) PSWriteOPIText(out, "%%MainImage:", opi.mainImage, TextForm::inParentheses);
  if (has(kPDOPI20Size)) writeNumbers(out, "%%ImageDimensions:", opi.size);
  if (has(kPDOPI20CropRect)) writeNumbers(out, "%%ImageCropRect:", opi.cropRect);
  if (has(kPDOPI20Overprint)) out.print("%%%%ImageOverprint: %s\n", PSBoolean(opi.overprint));
  for (const PDOPITag& tag : std::span(opi.tags, static_cast<size_t>(opi.numTags))) {
    // A tag without texts ends its line at once. Otherwise the first text ends it, and the others
    // follow on "%%+" lines.
    out.print(tag.numTexts > 0 ? "%%%%TIFFASCIITag: %d " : "%%%%TIFFASCIITag: %d\n", tag.number);
    for (int32_t i = 0; i < tag.numTexts; ++i) out.print("%s%C\n", i > 0 ? "%%+ " : "", tag.texts[i]);
  }
  if (has(kPDOPI20Inks)) writeInks(out, opi);
  out.print("%%%%BeginIncludedImage\n");
  if (has(kPDOPI20IncludedSize)) writeNumbers(out, "%%IncludedImageDimensions:", opi.includedSize);
  if (has(kPDOPI20IncludedQuality)) out.printText("%%%%IncludedImageQuality: %F\n", opi.includedQuality);
}

}  // namespace

/* Writes the opening OPI comments. Returns false, writing none, if the client's `opiProc` handled the
 * object. */
bool PDPSPrintPortImpl::beginOPI(const PDOPIInfo& info) {
  const PrintClientRec& client = job.client;
  // Nothing has been saved or pushed at this point, so returning leaves no state to undo.
  if (client.opiProc && client.opiProc(&info, job.stm(), client.clientData)) return false;
  out.print("save\n");
  job.levels.PushScope();
  // Keeps a copy of written() from just after the save, because the restore in endOPI takes the
  // printer back to this moment.
  openOPIs_.push_back({info.version == kPDOPIVersion20, written()});
  if (job.plates.onHost()) out.print("PELL6_5044_DICT /PELL6_5044_PROCS get begin\n");
  if (info.version == kPDOPIVersion20)
    PSWriteOPI20Begin(out, info.fileName, *info.fields.v20);
  else
    PSWriteOPI13Begin(out, info.fileName, *info.fields.v13);
  return true;
}

// Closes the innermost open object, undoing the steps of beginOPI in reverse order.
void PDPSPrintPortImpl::endOPI() {
  OpenOPI open = std::move(openOPIs_.back());
  openOPIs_.pop_back();
  // An entry without a saved state comes from StartOPI, for a dictionary it could not read. No
  // save was written for it, so a restore here would have no partner.
  if (!open.before) return;
  guarded([&] {
    out.print(open.isVersion2 ? "%%%%EndIncludedImage\n%%%%EndOPI\n" : "%%%%EndObject\n");
    // The PostScript restore operator leaves the dictionary stack alone, so the dictionary opened
    // by beginOPI has to be taken off explicitly.
    if (job.plates.onHost()) out.print("end\n");
    if (!out.inBody()) job.fonts.PrintJobReleasePageFonts();
    out.print("restore\n");
  });
  job.levels.PopScope();
  // After the restore the printer has its earlier graphics state again, so the record of what was
  // written must go back too. Otherwise later output would rely on settings that the restore has
  // undone.
  written() = std::move(*open.before);
  NewPath();
  SetMatrix(state().matrix);
}

/* For an unreadable OPI dictionary no comments are written, but the proxy is still drawn. */
bool PDPSPrintPortImpl::StartOPI(KelObj opi) {
  bool drawsProxy = false;
  guarded([&] {
    // Constructed in place inside the inner lambda, since OPIInfo cannot be copied, yet kept alive
    // out here for beginOPI.
    std::optional<OPIInfo> info;
    if (const BXErrorCode damage = unlessDamaged([&] { info.emplace(opi); })) {
      PDDocNoteError(job.doc(), damage, nullptr);
      // The empty entry keeps calls paired: EndOPI pops it and writes nothing, instead of closing
      // an enclosing object.
      openOPIs_.emplace_back();
      drawsProxy = true;
    } else {
      drawsProxy = beginOPI(info->get());
    }
  });
  return drawsProxy;
}

void PDPSPrintPortImpl::EndOPI(KelObj) {
  // Without an entry there is nothing to close, and endOPI may not call back() on an empty stack.
  if (!openOPIs_.empty()) endOPI();
}

}  // namespace tovk
