/* A client in plain C takes the long way of printing, with the font procedures that the library exports. It
 * logs what it is called for, and has Ghostscript run the job. */
#include <string.h>
#include <unistd.h>

#include "check.h"
#include "tovk/tovk.h"

/* Two pages share the fonts of objects 5 and 6. The missing cross-reference table is repaired. */
static const char document[] =
    "%PDF-1.4\n"
    "1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n"
    "2 0 obj <</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 200 100]"
    "/Resources<</Font<</S 5 0 R/C 6 0 R>>>>>> endobj\n"
    "3 0 obj <</Type/Page/Parent 2 0 R/Contents 7 0 R>> endobj\n"
    "4 0 obj <</Type/Page/Parent 2 0 R/Contents 7 0 R>> endobj\n"
    "5 0 obj <</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>> endobj\n"
    "6 0 obj <</Type/Font/Subtype/Type0/BaseFont/DejaVuSans/Encoding/Identity-H/DescendantFonts[<</Type/Font"
    "/Subtype/CIDFontType2/BaseFont/DejaVuSans/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)"
    "/Supplement 0>>/FontDescriptor<</Flags 4>>>>]>> endobj\n"
    "7 0 obj <</Length 63>> stream\n"
    "BT /S 40 Tf 10 10 Td (n) Tj /C 40 Tf 100 30 Td <002B002C> Tj ET\n"
    "endstream endobj\n"
    "trailer <</Root 1 0 R>>\n%%EOF\n";

/* What the callbacks share through clientData. The log must start empty, because note appends to
   it. */
typedef struct Job {
  FILE* file;
  char log[512];
} Job;

/* Adds one word to the log: "send" becomes "sendC " for a Type0 font, "sendS " for another, and a
   call without a font adds just a space. */
static void note(PrintClientRec* client, const char* what, PDFont font) {
  char* log = ((Job*)client->clientData)->log;
  strcat(log, what);
  strcat(log, !font ? " " : PDFontGetSubtype(font) == BXAtomFromString("Type0") ? "C " : "S ");
}

/* Returns the count that fwrite took, so a short write is visible to the caller. */
static int32_t writeJob(const char* bytes, int32_t count, PrintClientRec* client) {
  return (int32_t)fwrite(bytes, 1, (size_t)count, ((Job*)client->clientData)->file);
}

static BXBool downloadFont(BXStm stm, PDFont font, PrintClientRec* client, uint32_t flags) {
  CHECK(flags == 0);
  note(client, "send", font);
  /* Writes the font into the stream with the context that printTheLongWay created, so this works
     only while that context exists. */
  CHECK(PDFontStreamPS(font, stm, client->fontDownloadContext));
  CHECK(client->printerMemory > 10000);
  return true;
}

/* Translating alone sends nothing, and stops where the output is full. */
static void checkComposite(BXStm stm, PDFont font, PrintClientRec* client) {
  PDFontPSComponentList list = {0};
  PDFontPSGetComponentFontList(font, &list, client);
  CHECK(list.count == 1 && list.downloaded && !strcmp(list.components[0].cmapName, "Identity-H"));
  /* The name has something in front of the plus sign, so only its end is compared. */
  CHECK(strstr(list.components[0].fontName, "+DejaVuSans-Identity-H"));

  const uint8_t codes[] = {0, 0x30, 0, 0x31};
  /* Room for one and a half codes of two bytes. The run must stop after the first whole code: 2
     bytes consumed, 2 written, the second of them 0x30, and the third byte of room left over. */
  uint8_t translated[3];
  PDFontPSInputRun input = {.bytes = codes, .length = sizeof codes, .flags = kPDFontPSTranslateOnly};
  PDFontPSOutputRun output = {.bytes = translated, .capacity = sizeof translated};
  uint32_t consumed, written, positions;
  uint16_t component;
  CHECK(PDFontPSEmitGlyphsIncr(stm, font, &input, &output, &consumed, &written, &positions, &component,
                               client));
  CHECK(consumed == 2 && written == 2 && positions == 0 && component == 0 && translated[1] == 0x30);
  /* No printer memory is asked for here, whereas sending a font asks for more than 10000. */
  CHECK(client->printerMemory == 0);
}

static void afterEncoding(BXStm stm, PDFont font, PrintClientRec* client) {
  note(client, "encode", font);
  if (PDFontGetSubtype(font) == BXAtomFromString("Type0")) checkComposite(stm, font, client);
}

static void afterPageSetup(BXStm stm, int32_t page, PrintClientRec* client) {
  (void)stm;
  /* Pages count from 0. */
  note(client, page == 0 ? "first" : "second", NULL);
}

static void flushGlyphs(BXStm stm, PrintClientRec* client) {
  note(client, "flush", NULL);
  /* The callback takes the place of the library's own flushing, so it must pass the call on or the
     glyphs gathered for the page would not be sent. */
  PDFontPSFlushIncrGlyphList(stm, client);
}

/* On a printer without fonts, both pages have their marks in the same box. */
static void checkPrintout(const char* name) {
  /* The bbox device writes its boxes to the error stream, hence the redirection into the pipe. */
  char command[256], line[256];
  snprintf(command, sizeof command,
           "gs -q -dSAFER -dBATCH -dNOPAUSE -dNOFONTMAP -dNONATIVEFONTMAP -sFONTPATH= -sDEVICE=bbox %s 2>&1",
           name);
  FILE* said = popen(command, "r");
  int pages = 0, left, bottom, right, top;
  while (fgets(line, sizeof line, said)) {
    /* Box comments begin with a percent sign; any other line is a message from Ghostscript and
       fails the test. */
    CHECK(line[0] == '%');
    /* Each pair of percent signs in the format matches one. The high-resolution box lines do not
       match and are skipped, so a page counts once. */
    if (sscanf(line, "%%%%BoundingBox: %d %d %d %d", &left, &bottom, &right, &top) != 4) continue;
    /* The first string starts at (10, 10). Td adds to that, so the second starts at (110, 40) and
       its glyphs set the right and top edges. */
    CHECK(left < 13 && bottom < 11 && right > 155 && right < 160 && top > 68 && top < 72);
    ++pages;
  }
  CHECK(pclose(said) == 0 && pages == 2);
}

/* Prints with one font policy for both font types, then compares the order of the callbacks with
   the expected log and the marks with the expected box. */
static void printTheLongWay(PDDoc doc, const char* name, uint16_t policy, bool global, const char* expected) {
  Job job = {fopen(name, "wb"), ""};
  PrintParamsRec params = PRINT_PARAMS_DEFAULTS;
  params.setPageSize = true;
  params.fontPolicyType1 = params.fontPolicyType0 = policy;
  params.useGlobalVM = global;
  PrintClientRec client = {.size = sizeof client,
                           .doc = doc,
                           .params = &params,
                           .pageSetupEndProc = afterPageSetup,
                           .encodingEndProc = afterEncoding,
                           .writeProc = writeJob,
                           .downloadFontProc = downloadFont,
                           .emitGlyphsProc = PDFontPSEmitGlyphsIncr,
                           .componentFontListProc = PDFontPSGetComponentFontList,
                           .flushGlyphListProc = flushGlyphs,
                           .clientData = &job};
  /* The context is made from the filled client and then stored in it, as downloadFont and
     PDDocPrintPages run with it. It is destroyed only after printing. */
  client.fontDownloadContext = PDFontDownloadContextCreate(&client);
  PDDocPrintPages(&client);
  PDFontDownloadContextDestroy(client.fontDownloadContext);
  /* Closing writes out what is still buffered, so it must come before Ghostscript reads the file. */
  CHECK(fclose(job.file) == 0);
  if (strcmp(job.log, expected)) fprintf(stderr, "policy %d: %s\n", policy, job.log);
  CHECK(!strcmp(job.log, expected));
  checkPrintout(name);
}

static void printInOneCall(PDDoc doc, const char* name) {
  PrintParamsRec params = PRINT_PARAMS_DEFAULTS;
  params.setPageSize = true;
  BXPathName path = BXPathFromPlatformPath(name);
  TOVKPrintDocToFile(doc, path, &params);
  BXFileSysReleasePathName(NULL, path);
  checkPrintout(name);
}

int main(void) {
  char input[] = "/tmp/printing-XXXXXX", output[] = "/tmp/printing-XXXXXX";
  const int file = mkstemp(input);
  /* The terminating zero of the string is not part of the file. The output is created here just to
     reserve its name, and each printing opens it again by that name. */
  CHECK(write(file, document, sizeof document - 1) > 0 && close(file) == 0 && close(mkstemp(output)) == 0);
  TOVKInitRec start = {.size = sizeof start};
  CHECK(TOVKInit(&start) == 0);
  BXPathName path = BXPathFromPlatformPath(input);
  PDDoc doc = PDDocOpen(path, NULL, NULL, true);
  BXFileSysReleasePathName(NULL, path);
  /* From here on the printings work from doc, without the file's name. */
  unlink(input);

  /* Fonts go out once, ahead of both pages, but each page still flushes its own glyphs. */
  printTheLongWay(doc, output, kPDSendInSetup, false,
                  "sendC encodeC sendS encodeS first flush second flush ");
  /* The same fonts are sent again for the second page. */
  printTheLongWay(doc, output, kPDSendWithPage, false,
                  "sendC encodeC sendS encodeS first flush sendC encodeC sendS encodeS second flush ");
  /* Sending waits until the page setup is done and follows the page's content, which shows S
     before C. */
  printTheLongWay(doc, output, kPDSendAtFirstUse, false,
                  "first sendS encodeS sendC encodeC flush second sendS encodeS sendC encodeC flush ");
  /* Fonts in global memory outlast the page: they are sent once, only the encoding is repeated,
     and no glyphs are left to flush. */
  printTheLongWay(doc, output, kPDSendWithPage, true,
                  "sendC encodeC sendS encodeS first encodeC encodeS second ");
  printInOneCall(doc, output);

  unlink(output);
  PDDocClose(doc);
  TOVKTerm();
  return 0;
}
