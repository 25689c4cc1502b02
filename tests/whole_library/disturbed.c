/* One call that fails once must not change a result. Documents lie on a client's file system, and each call
 * of it fails in turn, or each allocation: while a document is opened, read and drawn, while its pages are
 * inserted into another one, printed or flattened, and during each kind of save. The work then raises, or its
 * result is that of the undisturbed run; tried again, it is right; and the file holds the old document or the
 * new one.
 *
 *     whole-library-disturbed files|memory|moment [STEP [FIRST]]
 *
 * Only every STEPth call fails, from number FIRST on. */
#include <limits.h>
#include <stdarg.h>
#include <string.h>

#include "../clients/check.h"
#include "tovk/tovk.h"

/* Turns points into 16.16 fixed-point numbers: POINTS(1) is 65536 and POINTS(1) / 2 is 32768, one
   half. `describe` goes back to whole points with `>> 16`. */
#define POINTS(number) ((BXFixed)((number) * 65536))

/* ---- What fails ---- */

typedef enum Part { nothing, files, memory, moment } Part;

/* `nothing` outside the measured run, so preparing, describing and closing are neither disturbed
   nor counted. */
static Part disturbed;
/* `calls` counts the calls of the disturbed part in one run. `failing` is the number, from 0, of
   the first one to fail; -1 lets all succeed and only counts them. `raised` adds up the failed
   runs of one work. */
static long calls, failing, raised;

/* A call of the file system fails once. Memory is short until the work ends, or for a moment: one refused
 * allocation only makes the caches smaller. */
static bool fails(Part part) {
  /* How many calls in a row fail. With `moment` and `failing` 5, calls 5, 6 and 7 are refused and
     call 8 succeeds again; with `memory` no later call succeeds before the run ends. */
  static const long atOnce[] = {[files] = 1, [memory] = LONG_MAX, [moment] = 3};
  /* Must come before the counting, so that the numbers belong to the disturbed part alone. */
  if (disturbed != part) return false;
  const long call = calls++;
  /* `call >= failing` is tested before the subtraction, or earlier calls would give a negative
     difference and fail too. */
  return failing >= 0 && call >= failing && call - failing < atOnce[part];
}

/* The library's allocator, set in `disturb`. The test's own `malloc` and `realloc` for rows and
   handles bypass it, so they are neither counted nor refused. */
static void* allocate(void* unused, size_t size) {
  (void)unused;
  /* Asking twice does not count twice: `fails` returns before counting for the part that is not
     disturbed. */
  return fails(memory) || fails(moment) ? NULL : malloc(size);
}

static void release(void* unused, void* block) {
  (void)unused;
  free(block);
}

/* ---- A file system like a database: a file is a row, and its path the row's name ---- */

typedef struct Row {
  /* Holds at most 31 characters and the terminator; `strcpy` fills it without a check, so names
     used here must stay that short. */
  char name[32];
  char* data;
  /* The bytes in use. The block may be larger, since shrinking a row keeps it. */
  int32_t size;
} Row;

typedef struct Handle {
  /* Points to the row and not to its name, so a handle stays good when its row is renamed. Several
     handles can share a row, each with its own position. */
  Row* row;
  int32_t position;
} Handle;

/* Starts zeroed, and is zeroed again after each run, so that all rows are free at first. */
static Row rows[20];
/* Raised by `openRow`, lowered by `closeRow`; `disturb` checks that it is back at 0 after the
   library has ended. */
static int openFiles;

/* A row without a name is free. */
static Row* findRow(const char* name) {
  /* Searching for the empty name therefore yields the first free row, which `putRow` relies on. */
  for (Row* row = rows; row < rows + 20; ++row)
    if (!strcmp(row->name, name)) return row;
  return NULL;
}

/* Growing fills the new bytes with zeros: from 100 to 150, bytes 100 to 149 are cleared. Shrinking
   only lowers the size, so growing again also shows zeros and not the old bytes. */
static void setSize(Row* row, int32_t size) {
  if (size > row->size) {
    CHECK(row->data = realloc(row->data, (size_t)size));
    memset(row->data + row->size, 0, (size_t)(size - row->size));
  }
  row->size = size;
}

/* Creates a row or replaces the contents of the one with that name. The data is copied, and may be
   NULL if the size is 0. */
static Row* putRow(const char* name, const char* data, int32_t size) {
  Row* row = findRow(name);
  /* A removed row still has its block and size; `setSize` reuses or enlarges that block. */
  if (!row) row = findRow("");
  CHECK(row);
  strcpy(row->name, name);
  setSize(row, size);
  if (size) memcpy(row->data, data, (size_t)size);
  return row;
}

static Handle* handleOf(BXMDFile file) { return (Handle*)file; }

static BXErrorCode openRow(BXPathName path, uint16_t mode, BXMDFile* result) {
  /* Fails before anything is changed, so a refused opening neither creates nor empties a row and
     leaves no handle to close. */
  if (fails(files)) return kBXErrFileIO;
  Row* row = findRow((char*)path);
  if (!row && !(mode & kBXFileCreate)) return kBXErrFileNotFound;
  if (!row) row = putRow((char*)path, NULL, 0);
  /* Opening with the create flag empties a row that exists already. */
  if (mode & kBXFileCreate) row->size = 0;
  Handle* handle = malloc(sizeof *handle);
  *handle = (Handle){row, 0};
  ++openFiles;
  *result = (BXMDFile)handle;
  return 0;
}

/* The handle is gone even if an error is returned, so the caller must not close it again. */
static BXErrorCode closeRow(BXMDFile file) {
  free(file);
  --openFiles;
  return fails(files) ? kBXErrFileIO : 0;
}

static BXErrorCode flush(BXMDFile file) {
  (void)file;
  return fails(files) ? kBXErrFileIO : 0;
}

static BXErrorCode setPosition(BXMDFile file, int32_t position) {
  if (fails(files)) return kBXErrFileIO;
  handleOf(file)->position = position;
  return 0;
}

static BXErrorCode getPosition(BXMDFile file, int32_t* position) {
  *position = handleOf(file)->position;
  /* The position is stored even when the call reports a failure; the caller has to go by the error
     code. */
  return fails(files) ? kBXErrFileIO : 0;
}

/* Cuts or extends the row and also moves the position to the new end. */
static BXErrorCode setEnd(BXMDFile file, int32_t end) {
  if (fails(files)) return kBXErrFileIO;
  setSize(handleOf(file)->row, end);
  handleOf(file)->position = end;
  return 0;
}

static BXErrorCode getEnd(BXMDFile file, int32_t* end) {
  *end = handleOf(file)->row->size;
  return fails(files) ? kBXErrFileIO : 0;
}

/* Takes `count` as a number of bytes and ignores the item size, as `writeRow` does. */
static int32_t readRow(void* to, int32_t itemSize, int32_t count, BXMDFile file, BXErrorCode* error) {
  (void)itemSize;
  Handle* handle = handleOf(file);
  *error = fails(files) ? kBXErrFileIO : 0;
  /* Reading at or behind the end gives 0 bytes and no error, unlike a failing call, which gives 0
     and an error. */
  if (*error || handle->position >= handle->row->size) return 0;
  /* A read across the end is shortened: at position 90 of 100, a request for 20 bytes returns 10. */
  if (count > handle->row->size - handle->position) count = handle->row->size - handle->position;
  memcpy(to, handle->row->data + handle->position, (size_t)count);
  handle->position += count;
  return count;
}

static int32_t writeRow(const void* from, int32_t itemSize, int32_t count, BXMDFile file,
                        BXErrorCode* error) {
  (void)itemSize;
  Handle* handle = handleOf(file);
  *error = fails(files) ? kBXErrFileIO : 0;
  /* A failing write stores nothing and leaves the position, so there are no half-written pieces. */
  if (*error) return 0;
  /* Writing behind the end leaves a gap of zeros: size 100, position 120 and 10 bytes give size
     130, with bytes 100 to 119 zero. */
  if (handle->position + count > handle->row->size) setSize(handle->row, handle->position + count);
  memcpy(handle->row->data + handle->position, from, (size_t)count);
  handle->position += count;
  return count;
}

static BXErrorCode removeRow(BXPathName path) {
  if (fails(files)) return kBXErrFileIO;
  Row* row = findRow((char*)path);
  if (!row) return kBXErrFileNotFound;
  /* Only the name goes. The block stays with the row until it is reused or `disturb` frees it. */
  row->name[0] = '\0';
  return 0;
}

static BXErrorCode renameRow(BXMDFile* file, BXPathName from, BXPathName to) {
  (void)from;
  if (fails(files)) return kBXErrFileIO;
  /* A taken name is refused and not replaced, so the row that has it must be removed first. */
  if (findRow((char*)to)) return kBXErrFileNoAccess;
  /* The row is found through the open handle, which goes on working under the new name. */
  strcpy(handleOf(*file)->row->name, (char*)to);
  return 0;
}

static BXBool isSameRow(BXMDFile file, BXPathName openPath, BXPathName otherPath) {
  (void)file;
  return !strcmp((char*)openPath, (char*)otherPath);
}

static BXErrorCode getRowName(BXPathName path, char* buffer, int32_t size) {
  snprintf(buffer, (size_t)size, "%s", (char*)path);
  return 0;
}

/* Each copy is on the heap and belongs to the caller, who gives it back through `freeName`. */
static BXPathName copyName(BXPathName path) { return (BXPathName)strdup((char*)path); }
static void freeName(BXPathName path) { free(path); }

static BXPathName getTemporaryName(BXPathName near) {
  /* Is not reset between runs, so no temporary name comes up twice in the process. */
  static int count;
  (void)near;
  char name[32];
  snprintf(name, sizeof name, "temporary%d", ++count);
  /* The name is built in a local array, hence the copy. NULL reports the failure, as there is no
     error code to return. */
  return fails(files) ? NULL : copyName((BXPathName)name);
}

static BXAtom getFileSystemName(void) { return BXAtomFromString("Rows"); }

/* Given to the library for opening the source, for saving and for reading the result back, so
   these file accesses all pass through `fails`. */
static BXFileSysRec table = {.size = sizeof table,
                             .open = openRow,
                             .close = closeRow,
                             .flush = flush,
                             .setPos = setPosition,
                             .getPos = getPosition,
                             .setEOF = setEnd,
                             .getEOF = getEnd,
                             .read = readRow,
                             .write = writeRow,
                             .remove = removeRow,
                             .rename = renameRow,
                             .isSameFile = isSameRow,
                             .getName = getRowName,
                             .getTempPathName = getTemporaryName,
                             .copyPathName = copyName,
                             .disposePathName = freeName,
                             .getFileSysName = getFileSystemName};

/* ---- The document ---- */

/* Far apart, so that each object needs a read of its own. The first is number 1, and the last one holds the
 * information. */
static const struct Object {
  /* For a stream `putSource` adds the brackets and the length; any other object is written exactly
     as it stands here. */
  const char* text; /* of a stream, the entries of its dictionary */
  const char* data; /* NULL: not a stream */
} objects[] = {
    {"<</Type/Catalog/Pages 2 0 R/AcroForm 4 0 R/OCProperties 9 0 R/Metadata 10 0 R>>"},
    {"<</Type/Pages/Count 2/Kids[3 0 R 20 0 R]/Resources 11 0 R/MediaBox 12 0 R>>"},
    {"<</Type/Page/Parent 2 0 R/Contents 13 0 R/Annots[5 0 R 6 0 R 14 0 R]>>"},
    {"<</Fields[5 0 R 6 0 R]/DA(/F 0 Tf 0 g)/DR<</Font<</F 8 0 R>>>>>>"},
    {"<</Type/Annot/Subtype/Widget/FT/Tx/T(Name)/V(Ada)/Rect[10 10 90 30]/P 3 0 R/AP<</N 7 0 R>>>>"},
    {"<</Type/Annot/Subtype/Widget/FT/Tx/T(Town)/V(London)/Rect[10 50 90 70]/P 3 0 R/AP<</N 7 0 R>>>>"},
    {"/Type/XObject/Subtype/Form/BBox[0 0 80 20]/Resources<</Font<</F 8 0 R>>>>",
     "BT /F 12 Tf 2 5 Td (Filled)Tj ET"},
    {"<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>"},
    {"<</OCGs[15 0 R]/D<</OFF[15 0 R]>>>>"},
    {"/Type/Metadata/Subtype/XML",
     "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?><x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF "
     "xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
     "xmlns:pdf='http://ns.adobe.com/pdf/1.3/' pdf:Keywords='XMP'/></rdf:RDF></x:xmpmeta><?xpacket "
     "end='w'?>"},
    {"<</Font<</F 8 0 R>>/XObject<</I 16 0 R/J 25 0 R>>/ExtGState<</G 17 0 R>>/ColorSpace<</S 18 0 R>>"
     "/Shading<</H 21 0 R>>/Properties<</L 15 0 R>>>>"},
    {"[0 0 200 200]"},
    {"",
     "/G gs /S cs 1 scn 20 90 40 40 re f q 40 0 0 40 70 90 cm /I Do Q q 120 90 40 40 re W n /H sh Q "
     "q 50 0 0 25 140 20 cm /J Do Q BT /F 20 Tf 20 150 Td (Two words)Tj ET /OC /L BDC 0 g 0 140 200 60 re f "
     "EMC"},
    {"<</Type/Annot/Subtype/Text/Contents(A note)/Rect[170 170 190 190]>>"},
    {"<</Type/OCG/Name(Draft)>>"},
    {"/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/SMask 19 0 R",
     "abcxyz"},
    {"<</Type/ExtGState/ca 0.5>>"},
    {"[/Separation/Spot/DeviceRGB 22 0 R]"},
    {"/Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "~@"},
    {"<</Type/Page/Parent 2 0 R/Contents 23 0 R/Rotate 24 0 R>>"},
    {"<</ShadingType 2/ColorSpace/DeviceRGB/Coords[120 0 160 0]/Function 22 0 R>>"},
    {"<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[1 0 0]/N 1>>"},
    {"", "BT /F 20 Tf 20 100 Td (Second page)Tj ET"},
    {"90"},
    {"/Type/XObject/Subtype/Image/Width 400/Height 200/BitsPerComponent 1/ColorSpace/DeviceGray"
     "/Filter[/ASCIIHexDecode/JBIG2Decode]",
     "000000003000010000001300000190000000C800000000000000000100000000"
     "00012700010000003300000190000000C80000000000000000000803FFFDFF02"
     "FEFEFE050870E130D31406482BFDC98841B567AD821AA518FF7FFFAC>"},
    {"<</Title(Old)>>"}};
/* Each object is followed by 39000 spaces, so its own text must stay below about 1000 bytes to fit
   into its 40000. */
enum { objectCount = sizeof objects / sizeof *objects, distance = 40000 };

static void putSource(void) {
  /* One distance more than there are objects: the rest holds the header, the cross-reference table
     and the trailer. */
  static char text[(objectCount + 1) * distance];
  static int32_t length;
  /* The text is built once and then copied into the rows for each run. */
  if (!length) {
    int32_t places[objectCount];
    length = sprintf(text, "%%PDF-1.6\n");
    for (int n = 0; n < objectCount; ++n) {
      /* The offset of the object's first byte, which its entry in the table must give exactly. */
      places[n] = length;
      const struct Object* object = &objects[n];
      length += sprintf(text + length, "%d 0 obj\n", n + 1);
      if (object->data)
        length += sprintf(text + length, "<<%s/Length %d>>stream\n%s\nendstream", object->text,
                          (int)strlen(object->data), object->data);
      else
        length += sprintf(text + length, "%s", object->text);
      /* An empty string printed with a width of 39000 makes the spaces. */
      length += sprintf(text + length, "\nendobj\n%*s\n", distance - 1000, "");
    }
    const int32_t table = length;
    /* Each entry must take exactly 20 bytes, hence the space before the line end. Object 0 heads
       the list of free objects, so the table has one entry more than `objects`. */
    length += sprintf(text + length, "xref\n0 %d\n0000000000 65535 f \n", objectCount + 1);
    for (int n = 0; n < objectCount; ++n) length += sprintf(text + length, "%010d 00000 n \n", places[n]);
    length += sprintf(text + length, "trailer<</Size %d/Root 1 0 R/Info %d 0 R>>\nstartxref\n%d\n%%%%EOF\n",
                      objectCount + 1, objectCount, table);
  }
  /* Both names start with the old document. The save to another file thus replaces an existing
     one, and `before` describes that file as well. */
  putRow("source.pdf", text, length);
  putRow("copy.pdf", text, length);
}

/* ---- What a document holds, as text ---- */

typedef char Report[2000];

/* Appends to a `Report`; the buffer must have that full size, as the limit is computed from the
   type. What does not fit is cut off: with 1990 characters present, 9 more are kept. */
static void add(char* report, const char* format, ...) {
  const size_t length = strlen(report);
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(report + length, sizeof(Report) - length, format, arguments);
  va_end(arguments);
}

static BXBool addWord(PDWordFinder finder, PDWord word, int32_t page, void* report) {
  (void)finder;
  (void)page;
  char utf16[40];
  PDWordGetString(word, utf16, sizeof utf16);
  /* Keeps the second byte of each UTF-16 unit, which is the whole character for the plain letters
     of this document if the high byte comes first. */
  for (int n = 1; n < PDWordGetLength(word); n += 2) add(report, "%c", utf16[n]);
  add(report, " ");
  return true;
}

static uint32_t drawn(PDPage page) {
  /* Static and not cleared between pages, so the drawing has to cover what the previous page left;
     it is asked to draw the background too. */
  static uint8_t pixels[100][100][3];
  PDPixelBuffer buffer = {sizeof buffer, pixels, 100, 100, 300, kPDPixelsRGB};
  /* At half size a page of 200 by 200 points fills the 100 by 100 pixels. A row takes 300 bytes, 3
     for each pixel. */
  const BXFixedMatrix half = {POINTS(1) / 2, 0, 0, POINTS(1) / 2, 0, 0};
  PDPageDrawContentsToWindowEx(page, &buffer, NULL, false, &half, kPDDrawBackground, NULL, NULL, NULL);
  /* The factor makes the sum depend on the order of the bytes and not just on their values. It
     wraps around at 32 bits, which is well defined for unsigned numbers. */
  uint32_t sum = 1;
  for (const uint8_t* byte = &pixels[0][0][0]; byte < &pixels[0][0][0] + sizeof pixels; ++byte)
    sum = sum * 31 + *byte;
  return sum;
}

static void describe(PDDoc doc, char* report) {
  /* Starts afresh, so a second try does not append to what a failed first one left behind. */
  report[0] = '\0';
  char text[100] = "";
  PDDocGetInfo(doc, "Title", text, sizeof text);
  add(report, "title %s, ", text);
  PDDocGetInfo(doc, "Keywords", text, sizeof text);
  add(report, "keywords %s\n", text);

  const KelObj form = KelDictGetKeyString(KelDocGetRoot(PDDocGetKelDoc(doc)), "AcroForm");
  /* Without a form, `fields` becomes that same object, which is no array, and the loop below is
     skipped. */
  const KelObj fields = KelObjGetType(form) == KelTypeDict ? KelDictGetKeyString(form, "Fields") : form;
  /* The type is tested before the length is asked for. */
  for (int32_t n = 0; KelObjGetType(fields) == KelTypeArray && n < KelArrayLength(fields); ++n) {
    int32_t length;
    const char* value = KelStringValue(KelDictGetKeyString(KelArrayGet(fields, n), "V"), &length);
    add(report, "field %.*s\n", (int)length, value);
  }

  PDWordFinder finder = PDDocCreateWordFinderEx(doc, 0, true, NULL);
  for (int32_t n = 0; n < PDDocGetNumPages(doc); ++n) {
    PDPage page = PDDocAcquirePage(doc, n);
    BXFixed width, height;
    PDPageGetSize(page, &width, &height);
    add(report, "page %d by %d, %d annotations, drawn %08x: ", width >> 16, height >> 16,
        PDPageGetNumAnnots(page), drawn(page));
    PDWordFinderEnumVisibleWords(finder, n, NULL, addWord, report);
    add(report, "\n");
    PDPageRelease(page);
  }
  PDWordFinderDestroy(finder);
}

/* ---- The works. Each can be tried again after it raised ---- */

static PDDoc source;

static void openSource(void) {
  /* If opening raised, `source` is still NULL and the next try opens it again; otherwise the open
     one is used. */
  if (!source) source = PDDocOpen((BXPathName) "source.pdf", &table, NULL, false);
}

static void readAndDraw(char* report) {
  openSource();
  describe(source, report);
}

static void insertPages(char* report) {
  /* Each try fills a new document, so pages inserted before a failure cannot show up in the second
     result. */
  PDDoc book = PDDocCreate();
  PDDocInsertPages(book, kPDBeforeFirstPage, source, 0, kPDAllPages, kPDInsertAll, NULL, NULL, NULL, NULL);
  describe(book, report);
  PDDocClose(book);
}

/* Takes the sum of what is written to it, as the sum of a file's bytes. */
static int32_t addToSum(const void* data, int32_t count, void* sum) {
  for (int32_t n = 0; n < count; ++n) *(uint32_t*)sum = *(uint32_t*)sum * 31 + ((const uint8_t*)data)[n];
  return count;
}

static void print(char* report) {
  uint32_t sum = 1;
  TOVKPrintParamsRec params = {
      .size = sizeof params, .printToFile = true, .outStream = BXProcStmWrOpen(addToSum, NULL, &sum)};
  const BXErrorCode error = TOVKPrintDoc(source, &params);
  /* The stream is closed whether or not printing failed, and before `sum` is read, so that bytes
     still held back reach it. A failure in closing counts as a failed print. */
  const bool written = !BXStmClose(params.outStream);
  /* Printing returns its error; raising it here lets `run` treat this work like the others. */
  if (error || !written) BXRaise(error ? error : kBXErrWriteError);
  sprintf(report, "printed %08x\n", sum);
}

static void flatten(char* report) {
  /* Changes the shared source itself, so a second try starts from whatever the failed one left. */
  PDDocFlattenOC(source, NULL);
  describe(source, report);
}

/* Gives the source a new note, a third page and the title "New", so that the reports of the old
   and the new file differ. As a preparation it is not repeated before the second try: the changes
   must survive a failed save. */
static void change(void) {
  openSource();
  /* The order is left, top, right, bottom, with the top the larger number. */
  const BXFixedRect rect = {POINTS(10), POINTS(190), POINTS(30), POINTS(170)};
  const BXFixedRect box = {0, POINTS(100), POINTS(100), 0};
  PDPage page = PDDocAcquirePage(source, 0);
  PDTextAnnotSetContents(PDPageAddNewAnnot(page, kPDAfterLast, BXAtomFromString("Text"), &rect), "New", 3);
  PDPageRelease(page);
  PDPageRelease(PDDocCreatePage(source, kPDLastPage, box));
  PDDocSetInfo(source, "Title", "New", 3);
}

typedef struct Work {
  const char* name;
  void (*prepare)(void);     /* runs undisturbed */
  void (*run)(char* report); /* NULL: the source is saved, as follows */
  uint32_t flags, compression;
  const char* path; /* NULL: its own file */
} Work;

/* The first work also serves `main` to describe the unchanged document. Values left out are zero,
   so the incremental save has no flags. */
static const Work works[] = {{"opening, reading and drawing", NULL, readAndDraw},
                             {"inserting pages", openSource, insertPages},
                             {"printing", openSource, print},
                             {"flattening layers", openSource, flatten},
                             {"an incremental save", change, NULL, 0},
                             {"a full save", change, NULL, kPDSaveFull},
                             {"a compressed save", change, NULL, kPDSaveFull, kPDSaveCompressAll},
                             {"a linearized save", change, NULL, kPDSaveFull | kPDSaveLinearized},
                             {"a save to another file", change, NULL, kPDSaveFull, 0, "copy.pdf"},
                             {"an update file", change, NULL, kPDSaveUpdateFile, 0, "changes"}};

static void save(const Work* work) {
  const PDDocSaveParamsRec params = {.size = sizeof params,
                                     .flags = work->flags,
                                     .path = (BXPathName)work->path,
                                     .fileSys = &table,
                                     .compression = work->compression};
  PDDocSaveWithParams(source, &params);
}

/* ---- Running them ---- */

static BXErrorCode run(const Work* work, char* report) {
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  /* Reached a second time when the work raises. `work` and `report` are not changed after this
     point, so their values still hold. Only the normal way out removes the frame. */
  if (_setjmp(frame.jump) != 0) return frame.code;
  if (work->run)
    work->run(report);
  else
    save(work);
  BXPopExceptionFrame();
  return 0;
}

/* Describes the file as another program would find it now. "changes" holds those to the source. */
static void describeFile(const char* name, char* report) {
  const bool isUpdate = !strcmp(name, "changes");
  const Row* row = findRow(isUpdate ? "source.pdf" : name);
  CHECK(row);
  /* Opens a copy, since the source may still be open under its own name. The report then comes
     from the stored bytes alone and not from changes in memory. */
  putRow("found.pdf", row->data, row->size);
  PDDocOpenParams params = {.size = sizeof params, .fileSys = &table, .path = (BXPathName) "found.pdf"};
  if (isUpdate) {
    params.updateFileSys = &table;
    params.updatePath = (BXPathName)name;
  }
  PDDoc doc = PDDocOpenWithParams(&params);
  describe(doc, report);
  PDDocClose(doc);
}

/* Ends the whole test at the first difference, naming the work and the failed call; STEP and FIRST
   can then lead back to it. */
static void expect(const char* report, const char* wanted, const Work* work, const char* when) {
  if (!strcmp(report, wanted)) return;
  fprintf(stderr, "%s, call %ld failed: %s there is\n%sand not\n%s", work->name, failing, when, report,
          wanted);
  exit(1);
}

/* Lets call number `failing` of the work fail. Returns whether the work made so many calls. */
static bool disturb(const Work* work, Part part, const char* before, char* wanted) {
  static const BXMemProcs heap = {.allocate = allocate, .free = release};
  /* In test mode all printed jobs have the same date. */
  TOVKInitRec start = {.size = sizeof start, .flags = kTOVKInitTestMode, .memory = &heap};
  CHECK(!TOVKInit(&start));
  putSource();
  source = NULL;
  if (work->prepare) work->prepare();

  /* NULL for works that write their own report; for saves the file to look at afterwards. */
  const char* const file = work->run ? NULL : work->path ? work->path : "source.pdf";
  Report report = "";
  calls = 0;
  disturbed = part;
  const BXErrorCode error = run(work, report);
  /* Switched off before the file is described, so reading it back cannot fail and `calls` keeps
     the count of the work alone. */
  disturbed = nothing;
  /* Numbers start at 0: with 10 calls the last is number 9, so `failing` 10 was not reached. */
  const bool reached = calls > failing;

  if (file) describeFile(file, report);
  if (failing < 0) strcpy(wanted, report);
  /* Without an error only the new result is right. After a failed save the file may match `before`
     or `wanted`, but no mixture of them; other works are then judged by the second try alone. */
  if (!error)
    expect(report, wanted, work, "without an error");
  else if (file && strcmp(report, before))
    expect(report, wanted, work, "in the file");
  if (error) {
    ++raised;
    /* The same source and library are used again, now undisturbed and without preparing anew. */
    const BXErrorCode again = run(work, report);
    if (again) fprintf(stderr, "%s, call %ld: 0x%x, then 0x%x\n", work->name, failing, error, again);
    CHECK(!again);
    if (file) describeFile(file, report);
    expect(report, wanted, work, "the second time");
  }
  if (source) PDDocClose(source);
  TOVKTerm();
  /* Checked after the library has ended: files opened on a failed path must have been closed too. */
  CHECK(openFiles == 0);
  /* Also frees the blocks of removed rows, which have no name any more. */
  for (Row* row = rows; row < rows + 20; ++row) {
    free(row->data);
    *row = (Row){0};
  }
  return reached;
}

int main(int count, char** arguments) {
  CHECK(count >= 2);
  /* Any word other than "memory" and "moment" selects `files`. */
  const Part part = !strcmp(arguments[1], "memory")   ? memory
                    : !strcmp(arguments[1], "moment") ? moment
                                                      : files;
  /* STEP must be positive, or the loop below would repeat the same failure without end. */
  const long step = count > 2 ? atol(arguments[2]) : 1, first = count > 3 ? atol(arguments[3]) : 0;
  Report before = "", wanted = "";
  failing = -1;
  /* Passes `before` twice, so the description of the untouched document is stored there. */
  disturb(&works[0], part, before, before);
  printf("%s", before);
  for (const Work* work = works; work < works + sizeof works / sizeof *works; ++work) {
    failing = -1;
    raised = 0;
    disturb(work, part, before, wanted);
    /* Kept now, because each further run counts from 0 again. */
    const long total = calls;
    /* Ends with the first number the work does not reach. With 10 calls, STEP 3 and FIRST 1, calls
       1, 4 and 7 fail; the run for 10 is undisturbed and must give the wanted result as well. */
    for (failing = first; disturb(work, part, before, wanted);) failing += step;
    printf("%s: %ld calls, %ld failures raised\n", work->name, total, raised);
  }
  return 0;
}
