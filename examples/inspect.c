/* Shows what a PDF file says about itself, and saves it as another one.
 *
 *     inspect [--password P] [--repair] [--pages] FILE
 *             [--save OUT [--incremental] [--compress] [--linearize]
 *              [--new-password USER OWNER] [--title TEXT]]
 */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "tovk/tovk.h"

typedef struct Options {
  const char* file;
  const char* password;
  bool repair;
  bool pages;
  const char* save;
  bool incremental; /* a copy of the file with the changes behind it */
  bool compress;
  bool linearize; /* for reading over a network */
  const char* userPassword;
  const char* ownerPassword;
  const char* title;
  BXPathName path; /* of `file` and `save`; main releases them, whatever happens */
  BXPathName savePath;
} Options;

static int usage(void) {
  fprintf(stderr,
          "usage: inspect [--password P] [--repair] [--pages] FILE\n"
          "               [--save OUT [--incremental] [--compress] [--linearize]\n"
          "                [--new-password USER OWNER] [--title TEXT]]\n");
  return 2;
}

static bool readOptions(int count, char** arguments, Options* options) {
  for (int i = 1; i < count; ++i) {
    const char* argument = arguments[i];
    if (!strcmp(argument, "--password") && i + 1 < count) {
      options->password = arguments[++i];
    } else if (!strcmp(argument, "--repair")) {
      options->repair = true;
    } else if (!strcmp(argument, "--pages")) {
      options->pages = true;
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
      return false;
    } else {
      options->file = argument;
    }
  }
  return options->file != NULL;
}

/* Texts in PDF files are in an encoding of their own, or in UTF-16 with a mark before it. Free the result. */
static char* pdfText(const char* utf8, int32_t* length) {
  BXText text = BXTextFromUnicode(utf8, kBXTextUTF8);
  char* encoded = BXTextGetPDTextCopy(text, length);
  BXTextDestroy(text);
  return encoded;
}

/* Passwords are in that encoding too. One with other characters stays as it was typed. */
static void encodePassword(const char* typed, char encoded[256]) {
  int32_t length = 0;
  char* text = pdfText(typed, &length);
  bool isUTF16 = length >= 2 && !memcmp(text, "\xFE\xFF", 2);
  snprintf(encoded, 256, "%s", isUTF16 ? typed : text);
  BXfree(text);
}

/* Some programs take every password as it was typed. */
static bool unlock(PDDoc doc, const char* password, uint32_t wanted) {
  char encoded[256];
  encodePassword(password, encoded);
  return (PDDocAuthorize(doc, wanted, encoded) & wanted) || (PDDocAuthorize(doc, wanted, password) & wanted);
}

/* The library asks for a password when a document does not open without one. */
static BXBool authorize(PDDoc doc, void* clientData) {
  const Options* options = clientData;
  return options->password && unlock(doc, options->password, kPDPermOpen | kPDPermOwner);
}

/* A password may also lift restrictions of a document that opens without one. */
static PDDoc openDocument(BXPathName path, const Options* options) {
  PDDoc doc = PDDocOpenEx(path, NULL, authorize, (void*)options, options->repair);
  if (options->password) unlock(doc, options->password, kPDPermOwner);
  return doc;
}

static void printInfo(PDDoc doc, const char* label, const char* key) {
  int32_t length = PDDocGetInfo(doc, key, NULL, 0);
  if (length <= 0) return;
  char* value = BXmalloc((size_t)length + 1);
  if (!value) return;
  PDDocGetInfo(doc, key, value, length + 1);
  BXText text = BXTextFromSizedPDText(value, length);
  char* utf8 = BXTextGetUnicodeCopy(text, kBXTextUTF8);
  printf("%s: %s\n", label, utf8);
  BXfree(utf8);
  BXTextDestroy(text);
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

static void setTitle(PDDoc doc, const char* title) {
  int32_t length = 0;
  char* value = pdfText(title, &length);
  PDDocSetInfo(doc, "Title", value, length);
  BXfree(value);
}

static void setPasswords(PDDoc doc, const char* user, const char* owner) {
  PDDocSetNewCryptHandler(doc, BXAtomFromString("Standard"));
  StdSecData* data = PDDocNewSecurityData(doc);
  data->newUserPassword = data->hasUserPassword = 1;
  data->newOwnerPassword = data->hasOwnerPassword = 1;
  encodePassword(user, data->userPassword);
  encodePassword(owner, data->ownerPassword);
  PDDocSetNewSecurityData(doc, data);
}

static void save(PDDoc doc, Options* options) {
  BXPathName path = options->savePath = BXPathFromPlatformPath(options->save);
  PDDoc target = doc;
  if (options->incremental) {
    PDDocCopyToFile(doc, path, NULL, NULL, NULL);
    target = openDocument(path, options);
  }
  if (options->title) setTitle(target, options->title);
  if (options->userPassword) setPasswords(target, options->userPassword, options->ownerPassword);
  PDDocSaveParamsRec params = {.size = sizeof params};
  params.flags = options->incremental ? 0 : options->linearize ? kPDSaveLinearized : kPDSaveFull;
  params.path = options->incremental ? NULL : path;
  params.compression = options->compress ? kPDSaveCompressAll : 0;
  PDDocSaveWithParams(target, &params);
  if (target != doc) PDDocClose(target);
}

static void inspect(Options* options) {
  options->path = BXPathFromPlatformPath(options->file);
  PDDoc doc = openDocument(options->path, options);
  uint16_t major, minor;
  PDDocGetVersion(doc, &major, &minor);
  printf("version: %d.%d\n", major, minor);
  printf("pages: %d\n", PDDocGetNumPages(doc));
  printf("encrypted: %s\n", PDDocGetCryptHandler(doc) == BXAtomNull ? "no" : "yes");
  printInfo(doc, "title", "Title");
  printInfo(doc, "author", "Author");
  printInfo(doc, "producer", "Producer");
  if (options->pages) printPages(doc);
  if (options->save) save(doc, options);
  PDDocClose(doc);
}

int main(int count, char** arguments) {
  static Options options; /* static: it keeps what it holds when an error jumps back here */
  if (!readOptions(count, arguments, &options)) return usage();

  TOVKInitRec start = {.size = sizeof start};
  if (TOVKInit(&start)) {
    fprintf(stderr, "The library does not start.\n");
    return 1;
  }
  int result = 0;
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) == 0) {
    inspect(&options);
    BXPopExceptionFrame();
  } else {
    char message[256];
    fprintf(stderr, "%s: %s\n", options.savePath ? options.save : options.file,
            BXGetErrorString(frame.code, message, sizeof message));
    result = 1;
  }
  if (options.path) BXFileSysReleasePathName(NULL, options.path);
  if (options.savePath) BXFileSysReleasePathName(NULL, options.savePath);
  TOVKTerm();
  return result;
}
