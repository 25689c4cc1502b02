/* The header and the trailer of a job, by the Document Structuring Conventions 3.0. */
#include "printing/job/comments.h"

#include "document/document.h"
#include "graphics/interpreter/bounds.h"
#include "printing/job/global_vm.h"
#include "printing/job/placement.h"
#include "printing/job/print_job.h"
#include "support/notifications.h"
#include "support/text/unicode.h"
#include "support/time/clock.h"

namespace tovk {
namespace {

using graphics::Rect;

/* Writes a DSC comment. Print queues show its bytes, so a text in Unicode gets a question mark for each
 * character that ASCII lacks. Returns false for an empty text. */
bool writeComment(PrintJob& job, const char* comment, std::string_view text) {
  // Limits the text alone, in bytes; the keyword comes on top.
  constexpr size_t longest = 79;
  String readable(text);
  // Only a byte order mark, UTF-16BE or UTF-8, starts the conversion. Other text keeps its bytes,
  // while "Café" in Unicode becomes "Caf?".
  if (text.starts_with("\xFE\xFF") || text.starts_with("\xEF\xBB\xBF")) {
    const TextHolder unicode(BXTextFromSizedPDText(text.data(), static_cast<int32_t>(text.size())));
    const Owned<char> bytes(static_cast<char*>(BXTextGetUnicodeCopy(unicode.get(), kBXTextUTF8)));
    readable.clear();
    // The loop ends because BXUTF8Decode takes each character off the front of `left`.
    for (std::string_view left = bytes.get(); !left.empty();) {
      const char32_t character = BXUTF8Decode(left);
      const bool isSpace = character == 0xA0; /* a no-break one, as before a French colon */
      readable += isSpace ? ' ' : character < 0x80 ? static_cast<char>(character) : '?';
    }
  }
  if (readable.empty()) return false;
  job.out.print("%%%%%s: %C\n", comment, std::string_view(readable).substr(0, longest));
  return true;
}

// `length` stays 0 if reading the entry fails on damage, so a damaged entry counts as an empty
// one: no comment is written and the result is false.
bool writeInfo(PrintJob& job, const char* comment, const char* key) {
  char text[320];
  int32_t length = 0;
  unlessDamaged([&] { length = PDDocGetInfo(job.doc(), key, text, sizeof text); });
  return writeComment(job, comment, {text, static_cast<size_t>(length)});
}

void writeFileNameAsTitle(PrintJob& job) {
  const TextHolder name(BXTextNew());
  PDDocGetFileNameText(job.doc(), name.get());
  int32_t length = 0;
  const Owned<char> text(BXTextGetPDTextCopy(name.get(), &length));
  writeComment(job, "Title", {text.get(), static_cast<size_t>(length)});
}

// Must write first, since `%!PS-Adobe-3.0` has to be the first line of the job. A missing title is
// replaced by the file name; a missing author just drops the For comment.
void writeIdentity(PrintJob& job, const BXTimeRec& now) {
  PSOutput& out = job.out;
  out.print("%%!PS-Adobe-3.0%s\n", job.params.epsMode ? " EPSF-3.0" : "");
  if (!writeInfo(job, "Title", "Title")) writeFileNameAsTitle(job);
  uint16_t major = 0, minor = 0;
  PDDocGetVersion(job.doc(), &major, &minor);
  out.print("%%%%Version: %d %d\n%%%%Creator: TOVK 7.0\n", major, minor);
  out.print("%%%%CreationDate: %s %s\n", timeText(now), dateText(now));
  writeInfo(job, "For", "Author");
}

// Without pages the result is noBounds.
Rect boxOfAllPages(PrintJob& job) {
  Rect all = noBounds;
  for (const int32_t number : job.pages)
    all = unite(all, pageBoundingBox(AcquiredPDPage(job.doc(), number), job.client, job.sheet));
  return all;
}

/* Returns the DSC keyword for the list of supplied or of needed resources. */
const char* listName(bool supplied) {
  return supplied ? "DocumentSuppliedResources" : "DocumentNeededResources";
}

// Decides which of the two lists names the procsets: needed if they are never sent, supplied under
// any other policy.
bool procsetsAreSupplied(const PrintJob& job) { return job.params.procsetPolicy != kPDSendNever; }

// Writes only `%%+` continuation lines, so a heading or another entry of the same list must come
// directly before it.
void listProcsets(PrintJob& job) {
  auto list = [&](const char* name) { job.out.print("%%%%+ procset (Zemra Pellmar - %s) 1.2 0\n", name); };
  list("PDF operators");
  if (job.procsetUsage.text) list("type operators");
  if (!job.procsetUsage.images) return;
  list("general image support");
  list("monochrome image support");
  list("color image support");
  list("indexed color image support");
}

}  // namespace

// EPS mode rules out the resource policy as a reason, but not global VM.
bool pagesNeedTheirOrder(const PrintParamsRec& params) {
  return usesGlobalVM(params) || (!params.epsMode && params.resourcePolicy == kPDSendInPageSetup);
}

String timeText(const BXTimeRec& time) {
  char text[32];
  std::snprintf(text, sizeof text, "%02d:%02d:%02d", time.hour, time.minute, time.second);
  return text;
}

String dateText(const BXTimeRec& time) {
  char text[32];
  std::snprintf(text, sizeof text, "%02d/%02d/%02d", time.month, time.date, time.year % 100);
  return text;
}

String pageLabelText(PDDoc doc, int32_t page, int32_t longest) {
  // The string's own terminator gives the callee its extra byte, hence `longest + 1` below.
  // Returning through c_str() then drops the unused zeros after a short label.
  String label(static_cast<size_t>(longest), '\0');
  if (unlessDamaged([&] { PDDocGetLabelForPageNum(doc, page, label.data(), longest + 1); }))
    return std::to_string(page + 1).c_str();
  return label.c_str();
}

void writeBoundingBox(PSOutput& out, const char* prefix, const Rect& box) {
  // Adding a half rounds to the nearest point: 611.6 becomes 612.1 and then 612.
  auto whole = [](double value) { return graphics::pixelBelow(value + 0.5); };
  out.printText("%%%%%sBoundingBox: %d %d %d %d\n", prefix, whole(box.x0), whole(box.y0), whole(box.x1),
                whole(box.y1));
  out.printText("%%%%%sHiResBoundingBox: %F %F %F %F\n", prefix, box.x0, box.y0, box.x1, box.y1);
}

// Returns the time it wrote so that later stages can use the same creation date. The lists marked
// (atend) here are completed by PSEmitTrailer.
BXTimeRec PrintJobEmitHeader(PrintJob& job) {
  PSOutput& out = job.out;
  const PrintParamsRec& params = job.params;
  BXTimeRec now = {};
  BXGetLocalTimeRec(&now);
  writeIdentity(job, now);
  out.print("%%%%DocumentData: %s\n", params.binaryOK ? "Binary" : "Clean7Bit");
  if (params.psLevel >= 2) out.print("%%%%LanguageLevel: %d\n", params.psLevel);
  out.print("%%%%ZMO_ContainsXMP: MainFirst\n");

  // Kept in the job as the pages have it; only the comment of a job that is not EPS shows it
  // moved.
  job.boundingBox = boxOfAllPages(job);
  writeBoundingBox(out, "", params.epsMode ? job.boundingBox : movedIntoFirstQuadrant(job.boundingBox));
  // Counts printed pages: 3 pages in 2 copies give 6.
  out.print("%%%%Pages: %d\n", params.epsMode ? 0 : job.pages.size() * params.copies);
  if (pagesNeedTheirOrder(params)) out.print("%%%%PageOrder: Special\n");
  out.print("%%%%DocumentProcessColors: (atend)\n");
  job.colors.writeCustomColors(out, job.client.plateList);
  // A list with fonts is put off to the trailer, and its procsets go with it. A list without fonts
  // is finished here if the procsets belong to it, and otherwise gets no heading. PSEmitTrailer
  // tests the same conditions, so the two must change together.
  for (const bool supplied : {false, true}) {
    if (job.fonts.hasListedFonts(supplied)) {
      out.print("%%%%%s: (atend)\n", listName(supplied));
    } else if (supplied == procsetsAreSupplied(job)) {
      out.print("%%%%%s:\n", listName(supplied));
      listProcsets(job);
    }
  }
  // Comments added by the notification count as header comments only before EndComments.
  BXNotifyPSEmitHeaderComments(job.doc(), job.stm());
  out.print("%%%%EndComments\n");
  if (!params.epsMode) out.print("%%%%BeginDefaults\n%%%%EndDefaults\n");
  return now;
}

void PSEmitTrailer(PrintJob& job) {
  if (!job.stream || !job.params.emitDocStructure) return;
  // Without DSC comments the process colors are still written, but nothing else of the trailer.
  if (!job.params.emitDSC) return job.colors.writeProcessColors(job.out);
  job.out.print("%%%%Trailer\n");
  BXNotifyPSEmitTrailer(job.doc(), job.stm());
  job.colors.writeProcessColors(job.out);
  for (const bool supplied : {false, true}) {
    // Such a list was finished in the header or has nothing to name.
    if (!job.fonts.hasListedFonts(supplied)) continue;
    job.out.print("%%%%%s:\n", listName(supplied));
    job.fonts.PSListFontResources(supplied);
    if (supplied == procsetsAreSupplied(job)) listProcsets(job);
  }
  job.out.print("%%%%EOF\n");
}

}  // namespace tovk
