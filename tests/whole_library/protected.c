/* Protects a document in every way that tovk/pd/security.h offers. Each file must open with its password and
 * not without it, and have no plain text. judge_protected.sh shows the files of the handler "Standard" to
 * independent programs.
 *
 *     protected FOLDER
 */
#define _GNU_SOURCE
#include <string.h>

#include "../clients/check.h"
#include "tovk/tovk.h"

#define ATOM BXAtomFromString

/* The secret goes into both the page content and the title, so that streams and strings are both
   tested for encryption. */
static const char secret[] = "top secret", userPassword[] = "open", ownerPassword[] = "own";

/* ---- A handler of a client, whose key is the password ---- */

static const uint8_t key[16] = "0123456789abcde";
/* Shared between the ways and newKeyAndVersion: a way sets it before choosing its handler, and the
   value stays until another way changes it. */
static int32_t keyVersion; /* 0: the handler writes V itself, and has no newCryptDataEx */

/* Without a password, or with a wrong one, nothing is granted. The right one grants what was asked
   for, and printing besides. */
static uint32_t authorize(PDDoc doc, const void* password, uint32_t wanted) {
  (void)doc;
  return password && !strcmp(password, userPassword) ? wanted | kPDPermPrint : 0;
}

/* Hands out a fresh block from BXmalloc, never the static key itself, and does not free it here. */
static void newKey(PDDoc doc, uint8_t** copy, int32_t* length) {
  (void)doc;
  *copy = memcpy(BXmalloc(sizeof key), key, sizeof key);
  *length = sizeof key;
}

static void newKeyAndVersion(PDDoc doc, uint8_t** copy, int32_t* length, int32_t* version) {
  newKey(doc, copy, length);
  *version = keyVersion;
}

/* Writes the version into the dictionary directly, since this handler has no newCryptDataEx to
   report it through. */
static void writeVersion2(PDDoc doc, KelObj encryptDict) {
  (void)doc;
  KelDictPutKeyString(encryptDict, "V", KelNewInteger(NULL, false, 2));
}

/* Builds CF with one filter, "Ours", whose method is AESV2, then names that filter as the default
   for streams (StmF) and strings (StrF). The name must be the same in all three places, or the
   defaults would point to no filter. */
static void writeFilters(PDDoc doc, KelObj encryptDict) {
  KelDoc objects = PDDocGetKelDoc(doc);
  KelObj filters = KelNewDict(objects, false, 1), filter = KelNewDict(objects, false, 1);
  KelDictPutKeyString(filter, "CFM", KelNewName(objects, false, ATOM("AESV2")));
  KelDictPutKeyString(filters, "Ours", filter);
  KelDictPutKeyString(encryptDict, "CF", filters);
  KelDictPutKeyString(encryptDict, "StmF", KelNewName(objects, false, ATOM("Ours")));
  KelDictPutKeyString(encryptDict, "StrF", KelNewName(objects, false, ATOM("Ours")));
}

/* Copying is the one operation refused, whatever the object or password. */
static int32_t allowAllButCopying(PDDoc doc, int32_t object, int32_t operation, const void* password) {
  (void)doc;
  (void)object;
  (void)password;
  return operation == kPDPermOprCopy ? kPDPermDenied : kPDPermGranted;
}

static bool mayRead(KelDoc doc, BXAtom filter) {
  (void)doc;
  (void)filter;
  return true;
}

/* Unlike newKey, this lends a pointer to the static key, and the result is its length of 16 bytes. */
static int32_t getKey(KelDoc doc, BXAtom filter, const uint8_t** bytes) {
  (void)doc;
  (void)filter;
  *bytes = key;
  return sizeof key;
}

static const PDCryptFilterProcs filterProcs = {sizeof filterProcs, mayRead, getKey, NULL};

/* The order matters: main registers these by position as "Ours0" to "Ours3", and the ways choose
   them by those names. They differ in who supplies the version and the filters: the first writes
   its own V, the second only reports a version, the third writes its filters too, and the last
   leaves them to the document's setters. */
static const PDCryptHandlerRec handlers[] = {
    {.size = sizeof *handlers,
     .authorize = authorize,
     .newCryptData = newKey,
     .fillEncryptDict = writeVersion2},
    {.size = sizeof *handlers, .authorize = authorize, .newCryptDataEx = newKeyAndVersion},
    {.size = sizeof *handlers,
     .authorize = authorize,
     .newCryptDataEx = newKeyAndVersion,
     .fillEncryptDict = writeFilters,
     .permRequest = allowAllButCopying,
     .cryptFilter = &filterProcs},
    {.size = sizeof *handlers,
     .authorize = authorize,
     .newCryptDataEx = newKeyAndVersion,
     .cryptFilter = &filterProcs},
};

/* ---- Ways to protect a document ---- */

static void byDefault(PDDoc doc) { PDDocSetNewCryptHandler(doc, ATOM("Standard")); }

/* Sets the offered security data back unchanged. No password is added, so the file must open
   without one. */
static void byOfferedSettings(PDDoc doc) {
  byDefault(doc);
  PDDocSetNewSecurityData(doc, PDDocNewSecurityData(doc));
}

/* keyLength is in bytes: 5 is 40 bits and 16 is 128 bits. Each password needs both of its flags as
   well as its text. The handler is set first, as the security data is made for it. */
static void withPasswords(PDDoc doc, int32_t revision, int32_t keyLength, int32_t method) {
  byDefault(doc);
  StdSecData* data = PDDocNewSecurityData(doc);
  data->revision = revision;
  data->keyLength = keyLength;
  data->cryptMethod = method;
  data->newUserPassword = data->hasUserPassword = 1;
  strcpy(data->userPassword, userPassword);
  data->newOwnerPassword = data->hasOwnerPassword = 1;
  strcpy(data->ownerPassword, ownerPassword);
  PDDocSetNewSecurityData(doc, data);
}

static void byRC4With40Bits(PDDoc doc) { withPasswords(doc, 2, 5, 0); }
static void byRC4With128Bits(PDDoc doc) { withPasswords(doc, 3, 16, 0); }
static void byFilterWithRC4(PDDoc doc) { withPasswords(doc, 4, 16, kPDCryptRC4); }
static void byAES(PDDoc doc) { withPasswords(doc, 4, 16, kPDCryptAES); }

/* The setters of crypt filters change nothing for "Standard". */
static void byAESAndFilterSetters(PDDoc doc) {
  byAES(doc);
  /* If these settings did count, the file would depend on the filter "Mine" and the client's key.
     It is still expected to open with the user password alone. */
  PDDocSetNewCryptFilterMethod(doc, ATOM("Mine"), ATOM("V2"));
  PDDocSetNewCryptFilterData(doc, ATOM("Mine"), key, sizeof key);
  PDDocSetNewDefaultFilters(doc, ATOM("Mine"), ATOM("Mine"));
}

static void byHandlerWithOwnVersion(PDDoc doc) { PDDocSetNewCryptHandler(doc, ATOM("Ours0")); }

/* The version is set before the handler is chosen, so that newKeyAndVersion cannot report one left
   by another way. */
static void byHandlerWithVersion2(PDDoc doc) {
  keyVersion = 2;
  PDDocSetNewCryptHandlerEx(doc, ATOM("Ours1"), NULL);
}

static void byHandlerWithFilters(PDDoc doc) {
  keyVersion = 4;
  PDDocSetNewCryptHandler(doc, ATOM("Ours2"));
}

static void byHandlerAndFilterSetters(PDDoc doc) {
  keyVersion = 4;
  PDDocSetNewCryptHandler(doc, ATOM("Ours3"));
  /* This handler writes no filters itself, so the document gets them here: "Mine" receives a
     method and a key, and is then made the default for streams and strings. */
  PDDocSetNewCryptFilterMethod(doc, ATOM("Mine"), ATOM("AESV2"));
  PDDocSetNewCryptFilterData(doc, ATOM("Mine"), key, sizeof key);
  PDDocSetNewDefaultFilters(doc, ATOM("Mine"), ATOM("Mine"));
}

/* The name becomes the file's name and is printed before the test. Only needsPassword decides how
   main opens the file; the words in the name have no effect. */
static const struct {
  const char* name;
  void (*protect)(PDDoc doc);
  bool needsPassword;
} ways[] = {
    {"free-default", byDefault, false},
    {"free-offered", byOfferedSettings, false},
    {"locked-rc4-40", byRC4With40Bits, true},
    {"locked-rc4-128", byRC4With128Bits, true},
    {"locked-rc4-filter", byFilterWithRC4, true},
    {"locked-aes", byAES, true},
    {"locked-aes-setters", byAESAndFilterSetters, true},
    {"client-version", byHandlerWithOwnVersion, true},
    {"client-no-version", byHandlerWithVersion2, true},
    {"client-filters", byHandlerWithFilters, true},
    {"client-setters", byHandlerAndFilterSetters, true},
};

/* ---- The test ---- */

static PDDoc newDocument(void) {
  static const char content[] = "BT (top secret) Tj ET";
  PDDoc doc = PDDocCreate();
  KelDoc objects = PDDocGetKelDoc(doc);
  PDPage page = PDDocCreatePage(doc, kPDLastPage, (BXFixedRect){0, 100 << 16, 100 << 16, 0});
  BXStm source = BXMemStmRdOpen(content, sizeof content - 1);
  /* The stream is given no compression filter, so its text would be readable in the file if
     encryption left it alone. */
  PDPageAddKelContents(
      page, KelNewStream(objects, true, source, 0, true, KelNewNull(), KelNewNull(), sizeof content - 1));
  BXStmClose(source);
  PDPageRelease(page);
  PDDocSetInfo(doc, "Title", secret, sizeof secret - 1);
  return doc;
}

/* The password comes through the client data that openWith hands to PDDocOpenEx. */
static BXBool givePassword(PDDoc doc, void* password) {
  return (PDDocAuthorize(doc, kPDPermOpen, password) & kPDPermOpen) != 0;
}

/* Returns NULL if the file does not open. */
static PDDoc openWith(BXPathName path, const char* password) {
  BXExceptionFrame frame;
  BXPushExceptionFrame(&frame, NULL);
  if (_setjmp(frame.jump) != 0) {
    /* Only a missing or wrong password counts as not opening. A damaged file or lack of memory
       would raise another code and fail here, so it cannot pass for a refusal. */
    CHECK(frame.code == kBXErrPasswordNeeded);
    return NULL;
  }
  /* With no password there is no callback either, so the library has nothing to ask. */
  PDDoc doc = PDDocOpenEx(path, NULL, password ? givePassword : NULL, (void*)password, false);
  BXPopExceptionFrame();
  return doc;
}

static void checkContents(PDDoc doc) {
  char text[40] = "";
  PDDocGetInfo(doc, "Title", text, sizeof text);
  CHECK(!strcmp(text, secret));
  PDPage page = PDDocAcquirePage(doc, 0);
  BXStm content = KelStreamOpenStm(KelDictGetKeyString(PDPageGetKelObj(page), "Contents"), KelStmModeDecoded);
  /* Asks for 40 bytes but must get 21, which shows that the decrypted stream has neither lost its
     end nor gained padding. */
  CHECK(BXStmRead(text, 1, sizeof text, content) == 21 && !memcmp(text, "BT (top secret) Tj ET", 21));
  BXStmClose(content);
  PDPageRelease(page);
}

/* A file that filled the buffer might go on beyond it, so the size must stay below 100000 for the
   search to cover the whole file. The search leaves out the terminating zero and looks for the 10
   letters alone. */
static void checkNoPlainText(const char* name) {
  static char bytes[100000];
  FILE* file = fopen(name, "rb");
  const size_t size = fread(bytes, 1, sizeof bytes, file);
  fclose(file);
  CHECK(size > 0 && size < sizeof bytes && !memmem(bytes, size, secret, sizeof secret - 1));
}

int main(int count, char** arguments) {
  CHECK(count == 2);
  TOVKInitRec start = {.size = sizeof start, .flags = kTOVKInitNoSystemFonts};
  CHECK(!TOVKInit(&start));
  /* Registration comes before the loop, because the ways refer to the handlers by name only. */
  for (size_t n = 0; n < sizeof handlers / sizeof *handlers; ++n)
    PDRegisterCryptHandler(&handlers[n], (const char*[]){"Ours0", "Ours1", "Ours2", "Ours3"}[n]);
  for (size_t n = 0; n < sizeof ways / sizeof *ways; ++n) {
    char name[1024];
    snprintf(name, sizeof name, "%s/%s.pdf", arguments[1], ways[n].name);
    printf("%s\n", ways[n].name);
    BXPathName path = BXPathFromPlatformPath(name);
    PDDoc doc = newDocument();
    ways[n].protect(doc);
    PDDocSave(doc, kPDSaveFull, path, NULL, NULL, NULL);
    /* The document in memory is closed before the file is opened, so the checks see what was
       saved. */
    PDDocClose(doc);
    checkNoPlainText(name);

    if (ways[n].needsPassword) {
      /* Tried before the right password: first with no callback at all, then with one that gives a
         wrong password. */
      CHECK(!openWith(path, NULL));
      CHECK(!openWith(path, "wrong"));
    }
    doc = openWith(path, ways[n].needsPassword ? userPassword : NULL);
    CHECK(doc);
    checkContents(doc);
    PDDocClose(doc);
    /* The path serves the save and each opening, so it is released last. */
    BXFileSysReleasePathName(NULL, path);
  }
  TOVKTerm();
  return 0;
}
