/* Shows what a PDF file says about itself, and saves it as another one.
 *
 *     inspect [--password P] [--repair] [--pages] [--fonts] [--outline] [--annotations] FILE
 *             [--save OUT [--incremental] [--compress] [--linearize]
 *              [--new-password USER OWNER] [--title TEXT]]
 */
#include "common.h"

/* Opens a PDF file, prints what the options ask for, and can save the document anew. main fills
   one Options, which inspect gets through runWithLibrary; inspect adds the open document to it, so
   that save finds it there. save runs under attempt: its error lands in saveError and is reported
   under the output's name, and inspect still closes the document. An incremental save works on a
   fresh copy of the file, not on the document that was inspected. */
typedef struct Options {
  const char* file;
  const char* password;
  bool repair;
  bool pages;
  bool fonts;
  bool outline;
  bool annotations;
  const char* save;
  bool incremental; /* a copy of the file with the changes behind it */
  bool compress;
  bool linearize; /* for reading over a network */
  const char* userPassword;
  const char* ownerPassword;
  const char* title;
  PDDoc doc;
  /* Stays 0 if nothing was to be saved or the save went well; main turns it into the exit status. */
  BXErrorCode saveError;
} Options;

static int usage(void) {
  fprintf(stderr,
          "usage: inspect [--password P] [--repair] [--pages] [--fonts] [--outline] [--annotations] FILE\n"
          "               [--save OUT [--incremental] [--compress] [--linearize]\n"
          "                [--new-password USER OWNER] [--title TEXT]]\n");
  return 2;
}

/* Options may stand before or after FILE. Those that matter only for saving are accepted without
   --save and then change nothing. */
static bool readOptions(int count, char** arguments, Options* options) {
  for (int i = 1; i < count; ++i) {
    const char* argument = arguments[i];
    if (!strcmp(argument, "--password") && i + 1 < count) {
      options->password = arguments[++i];
    } else if (!strcmp(argument, "--repair")) {
      options->repair = true;
    } else if (!strcmp(argument, "--pages")) {
      options->pages = true;
    } else if (!strcmp(argument, "--fonts")) {
      options->fonts = true;
    } else if (!strcmp(argument, "--outline")) {
      options->outline = true;
    } else if (!strcmp(argument, "--annotations")) {
      options->annotations = true;
    } else if (!strcmp(argument, "--save") && i + 1 < count) {
      options->save = arguments[++i];
    } else if (!strcmp(argument, "--incremental")) {
      options->incremental = true;
    } else if (!strcmp(argument, "--compress")) {
      options->compress = true;
    } else if (!strcmp(argument, "--linearize")) {
      options->linearize = true;
    } else if (!strcmp(argument, "--new-password") && i + 2 < count) {
      options->userPassword = arguments[++i];
      options->ownerPassword = arguments[++i];
    } else if (!strcmp(argument, "--title") && i + 1 < count) {
      options->title = arguments[++i];
    } else if (argument[0] == '-' || options->file) {
      /* An option without its value ends here too: a final "--save" fails its own test and starts
         with a dash. So does a second file name. */
      return false;
    } else {
      options->file = argument;
    }
  }
  return options->file != NULL;
}

static void printInfo(PDDoc doc, const char* label, const char* key) {
  /* The first call, without a buffer, only asks for the length. An entry that is missing or empty
     prints no line at all. */
  int32_t length = PDDocGetInfo(doc, key, NULL, 0);
  if (length <= 0) return;
  char* value = BXmalloc((size_t)length + 1);
  if (!value) return;
  PDDocGetInfo(doc, key, value, length + 1);
  printf("%s: ", label);
  /* The length goes along because text in a PDF may be UTF-16, where zero bytes do not end it. */
  printPDFText(value, length);
  putchar('\n');
  BXfree(value);
}

static void printPages(PDDoc doc) {
  for (int32_t i = 0, count = PDDocGetNumPages(doc); i < count; ++i) {
    PDPage page = PDDocAcquirePage(doc, i);
    BXFixedRect box;
    PDPageGetCropBox(page, &box);
    printf("page %d: %g %g %g %g %d\n", i + 1, BXFixedToFloat(box.left), BXFixedToFloat(box.bottom),
           BXFixedToFloat(box.right), BXFixedToFloat(box.top), PDPageGetRotate(page));
    PDPageRelease(page);
  }
}

/* Prints the text that `get` copies, on one line. */
static void printTextOf(KelObj obj, int32_t (*get)(KelObj obj, char* buffer, int32_t size)) {
  /* `get` is called twice, first for the length and then for the bytes; the buffer has two bytes
     more than the length. */
  int32_t size = get(obj, NULL, 0) + 2;
  char* bytes = BXmalloc((size_t)size);
  if (!bytes) BXRaise(kBXErrOutOfMemory);
  BXText text = BXTextFromSizedPDText(bytes, get(obj, bytes, size));
  char* utf8 = BXTextGetUnicodeCopy(text, kBXTextUTF8);
  /* Each line break character becomes a space, so a title with a break cannot look like two
     entries. A CR LF pair gives two spaces. */
  for (const char* c = utf8; *c; ++c) putchar(*c == '\r' || *c == '\n' ? ' ' : *c);
  BXfree(utf8);
  BXTextDestroy(text);
  BXfree(bytes);
}

/* Carries the arguments and the result of findPage through the single pointer that attempt passes
   on. */
typedef struct Jump {
  PDDoc doc;
  PDAction action;
  int32_t page;
} Jump;

static void findPage(void* data) {
  Jump* jump = data;
  BXAtom fitType;
  BXFixedRect rect;
  BXFixed zoom;
  PDViewDestGetAttr(PDViewDestResolve(PDActionGetDest(jump->action), jump->doc), &jump->page, &fitType, &rect,
                    &zoom);
}

/* Prints the page that an action leads to, or else its subtype. */
static void printAction(PDDoc doc, PDAction action) {
  BXAtom subtype = PDActionGetSubtype(action);
  Jump jump = {doc, action, -1};
  /* A destination that cannot be resolved is no reason to stop: page keeps its -1 or the error is
     caught, and the subtype is printed. Index 4 prints "-> page 5", a broken jump "-> GoTo". */
  if (subtype == BXAtomFromString("GoTo") && attempt(findPage, &jump) == 0 && jump.page >= 0)
    printf(" -> page %d", jump.page + 1);
  else if (subtype != BXAtomNull)
    printf(" -> %s", BXAtomGetString(subtype));
}

/* A damaged outline can link in a circle, so `seen` has a flag for each object number. */
static void printBookmarks(PDDoc doc, PDBookmark parent, int depth, bool* seen) {
  /* The flags in `seen` stop circles but not long chains, so this limits the recursion. Items at
     depth 200 are printed, their children are not. */
  enum { kDeepest = 200 };
  for (PDBookmark item = PDBookmarkGetFirstChild(parent); KelObjGetType(item) == KelTypeDict;
       item = PDBookmarkGetNext(item)) {
    /* An object without a number of its own cannot be flagged, so it ends this level just as a
       repeated one does. The flag is set before the children are visited, which also catches a
       child that links back to its parent. */
    if (!KelObjIsIndirect(item) || seen[KelObjGetID(item)]) return;
    seen[KelObjGetID(item)] = true;
    /* Prints an empty string padded to 2 * depth columns, so depth 3 is indented by six spaces. */
    printf("bookmark: %*s", 2 * depth, "");
    printTextOf(item, PDBookmarkGetTitle);
    printAction(doc, PDBookmarkGetAction(item));
    puts(PDBookmarkIsOpen(item) ? "" : " (closed)");
    if (depth < kDeepest) printBookmarks(doc, item, depth + 1, seen);
  }
}

static void printOutline(PDDoc doc) {
  enum { kObjectNumbers = 1 << 23 };
  /* Static because 8 MiB of flags could overflow the stack, and because it then starts out all
     false. Nothing clears it, so a second call in the same run would skip the bookmarks already
     printed. */
  static bool seen[kObjectNumbers];
  printBookmarks(doc, PDDocGetBookmarkRoot(doc), 0, seen);
}

static void printAnnotation(PDPage page, PDAnnot annot) {
  BXAtom subtype = PDAnnotGetSubtype(annot);
  BXFixedRect rect;
  PDAnnotGetRect(annot, &rect);
  printf("annotation: page %d: %s %g %g %g %g", PDPageGetNumber(page) + 1,
         subtype == BXAtomNull ? "?" : BXAtomGetString(subtype), BXFixedToFloat(rect.left),
         BXFixedToFloat(rect.bottom), BXFixedToFloat(rect.right), BXFixedToFloat(rect.top));
  if (PDTextAnnotGetContents(annot, NULL, 0) > 0) {
    putchar(' ');
    printTextOf(annot, PDTextAnnotGetContents);
  }
  /* Asked for every annotation, not just for links; printAction adds nothing if the action's
     subtype is null. */
  printAction(PDPageGetDoc(page), PDLinkAnnotGetAction(annot));
  putchar('\n');
}

static void printAnnotations(PDDoc doc) {
  for (int32_t i = 0, count = PDDocGetNumPages(doc); i < count; ++i) {
    PDPage page = PDDocAcquirePage(doc, i);
    for (int32_t index = 0; index < PDPageGetNumAnnots(page); ++index) {
      PDAnnot annot = PDPageGetAnnot(page, index);
      if (PDAnnotIsValid(annot)) printAnnotation(page, annot);
    }
    PDPageRelease(page);
  }
}

static const char* describeEncoding(PDFont font) {
  /* A name wins; only a font without one is described by its index. */
  const char* name = PDFontGetEncodingName(font);
  if (name) return name;
  int32_t index = PDFontGetEncodingIndex(font);
  if (index == kPDStandardEncoding) return "StandardEncoding";
  return index == kPDBuiltInEncoding ? "built-in encoding" : "custom encoding";
}

static BXBool printFont(PDFont font, PDFontFlags* flags, void* clientData) {
  (void)flags;
  (void)clientData;
  BXText name = BXTextNew();
  PDFontGetBXTextName(font, 0, name);
  char* utf8 = BXTextGetUnicodeCopy(name, kBXTextUTF8);
  BXAtom type = PDFontGetSubtype(font);
  /* The glyphs of a Type 3 font are drawn by procedures in the PDF itself, so it counts as
     embedded without a font file. This must come before the next line, which may replace the type. */
  bool hasGlyphs = PDFontIsEmbedded(font) || type == BXAtomFromString("Type3");
  /* Type0 only says that the font is composite; its descendant tells which kind of glyphs it has. */
  if (type == BXAtomFromString("Type0")) type = PDFontGetSubtype(PDFontGetDescendantInt(font));
  printf("font %s: %s, %s, %s\n", utf8, BXAtomGetString(type), describeEncoding(font),
         hasGlyphs ? "embedded" : "not embedded");
  BXfree(utf8);
  BXTextDestroy(name);
  return 1;
}

static void setTitle(PDDoc doc, const char* title) {
  int32_t length = 0;
  char* value = pdfTextFromUTF8(title, &length);
  PDDocSetInfo(doc, "Title", value, length);
  BXfree(value);
}

static void setPasswords(PDDoc doc, const char* user, const char* owner) {
  /* Asked before anything is changed, so a refusal leaves the document's security as it was. */
  if (PDDocPermRequest(doc, kPDPermObjDocument, kPDPermOprSecure, NULL) != kPDPermGranted)
    BXRaise(kBXErrNotPermitted);
  PDDocSetNewCryptHandler(doc, BXAtomFromString("Standard"));
  StdSecData* data = PDDocNewSecurityData(doc);
  data->newUserPassword = data->hasUserPassword = 1;
  data->newOwnerPassword = data->hasOwnerPassword = 1;
  encodePassword(user, data->userPassword);
  encodePassword(owner, data->ownerPassword);
  PDDocSetNewSecurityData(doc, data);
}

static void copyToFile(PDDoc doc, const char* file) {
  BXPathName path = BXPathFromPlatformPath(file);
  PDDocCopyToFile(doc, path, NULL, NULL, NULL);
  BXFileSysReleasePathName(NULL, path);
}

static void save(void* data) {
  const Options* options = data;
  PDDoc doc = options->doc;
  if (options->incremental) {
    /* The input is copied first and the copy opened, so the changes are added to the copy and the
       input stays untouched. From here `doc` is the copy, which this function closes itself;
       options->doc remains for inspect to close. */
    copyToFile(doc, options->save);
    doc = openDocument(options->save, options->password, options->repair);
  }
  if (options->title) setTitle(doc, options->title);
  /* readOptions sets both passwords together, so testing one is enough. */
  if (options->userPassword) setPasswords(doc, options->userPassword, options->ownerPassword);
  PDDocSaveParamsRec params = {.size = sizeof params};
  params.compression = options->compress ? kPDSaveCompressAll : 0;
  if (options->incremental) {
    /* The flags stay 0 on this path, so --linearize has no effect together with --incremental. */
    PDDocSaveWithParams(doc, &params);
    PDDocClose(doc);
  } else {
    params.flags = options->linearize ? kPDSaveLinearized : kPDSaveFull;
    saveDocument(doc, options->save, params);
  }
}

static void inspect(void* data) {
  Options* options = data;
  PDDoc doc = options->doc = openDocument(options->file, options->password, options->repair);
  uint16_t major, minor;
  PDDocGetVersion(doc, &major, &minor);
  printf("version: %d.%d\n", major, minor);
  printf("pages: %d\n", PDDocGetNumPages(doc));
  printf("encrypted: %s\n", PDDocGetCryptHandler(doc) == BXAtomNull ? "no" : "yes");
  printInfo(doc, "title", "Title");
  printInfo(doc, "author", "Author");
  printInfo(doc, "producer", "Producer");
  if (options->pages) printPages(doc);
  /* The range starts at page 0, which an empty document does not have. */
  if (options->fonts && PDDocGetNumPages(doc) > 0)
    PDDocEnumFonts(doc, 0, kPDLastPage, printFont, NULL, NULL, NULL);
  if (options->outline) printOutline(doc);
  if (options->annotations) printAnnotations(doc);
  /* The error is kept and not raised again, so the document gets closed below. */
  if (options->save) options->saveError = attempt(save, options);
  if (options->saveError) report(options->save, options->saveError);
  PDDocClose(doc);
}

int main(int count, char** arguments) {
  Options options = {0};
  if (!readOptions(count, arguments, &options)) return usage();
  return runWithLibrary(options.file, inspect, &options) || options.saveError;
}
