/* Removes words from the pages of a document for good.
 *
 *     redact [--password P] FILE OUT TEXT...
 *
 * Each word that TEXT is a part of goes, whole, and so does text that lies over or under it. TEXT can be
 * several words. Upper and lower case count, hyphens do not. The rest of the page stays where it is. Words in
 * hidden layers and outside the crop box are removed too. A TEXT that is found nowhere is reported.
 *
 * In the end the pages are searched again, with their annotations. If a word is still there, that is
 * reported, no file is written, and the exit status is 1. What such a search cannot see is not looked into:
 * docs/editing_content.md has a list. */
#include <ctype.h>
#include <math.h>

#include "common.h"

enum { deepestForm = 64 };

typedef struct Word {
  size_t begin, end; /* in the text of the page */
  BXFixedQuad quad;
  bool isWanted, isLastOnLine;
} Word;

/* The words of a page. One that goes on in the next line is listed twice. */
typedef struct Words {
  char* text; /* with a space where one follows a word */
  size_t length;
  Word* list;
  size_t count;
} Words;

typedef struct Job {
  const char *file, *out, *password;
  char** texts;   /* simplified */
  bool* wasFound; /* for each text */
  int textCount;
  PDDoc doc;
  int32_t page;
  Words words, left; /* before and after the page was changed */
  bool failed;
} Job;

/* ---- Finding ---- */

/* Spells a text as it is compared. At the end of a line, a hyphen of the word looks like one that cuts it, so
 * all hyphens go. The other characters are those that people type and a word finder spells otherwise. */
static void simplify(char* utf8) {
  static const char* const spellings[][2] = {{"-", ""},           {"\u00AD", ""},   {"\u2010", ""},
                                             {"\u2011", ""},      {"\u0152", "OE"}, {"\u0153", "oe"},
                                             {"\u00B5", "\u03BC"}};
  replaceRadicals(utf8);
  for (size_t n = 0; n < sizeof spellings / sizeof *spellings; ++n) {
    const char *from = spellings[n][0], *to = spellings[n][1];
    const size_t length = strlen(from), newLength = strlen(to); /* which is never longer */
    for (char* at = utf8; (at = strstr(at, from)); at += newLength) {
      memcpy(at, to, newLength);
      memmove(at + newLength, at + length, strlen(at + length) + 1);
    }
  }
}

/* Returns the text as simplified UTF-8, and destroys it. BXfree the result. */
static char* plainText(BXText text) {
  char* utf8 = BXTextGetUnicodeCopy(text, kBXTextUTF8);
  BXTextDestroy(text);
  simplify(utf8);
  return utf8;
}

static bool hasText(const Job* job, const char* utf8) {
  for (int n = 0; n < job->textCount; ++n)
    if (strstr(utf8, job->texts[n])) return job->wasFound[n] = true;
  return false;
}

static void* grown(void* array, size_t size) {
  void* larger = realloc(array, size);
  if (!larger) BXRaise(kBXErrOutOfMemory);
  return larger;
}

static BXBool takeWord(PDWordFinder finder, PDWord word, int32_t page, void* data) {
  (void)finder, (void)page;
  Words* words = data;
  BXText text = BXTextNew();
  PDWordGetBXText(word, kPDCharTypeIgnorable, text);
  char* utf8 = plainText(text);
  const size_t begin = words->length, end = begin + strlen(utf8);
  const bool isLastOnLine = PDWordGetAttrEx(word, 1) & kPDWordLastOnLine;
  const bool beforeSpace = isLastOnLine || PDWordGetAttrEx(word, 2) & kPDWordBeforeSpaceOrGap;
  words->text = grown(words->text, end + 2);
  strcpy(words->text + begin, utf8);
  if (beforeSpace) strcpy(words->text + end, " ");
  words->length = end + beforeSpace;
  BXfree(utf8);

  BXFixedQuad quad;
  for (uint16_t n = 0; PDWordGetNthQuad(word, n, &quad); ++n) {
    words->list = grown(words->list, (words->count + 1) * sizeof(Word));
    words->list[words->count++] = (Word){begin, end, quad, false, isLastOnLine};
  }
  return true;
}

/* Marks the words that lie in this part of the text, whole or in part. Returns whether there are any. */
static bool want(Words* words, size_t begin, size_t end) {
  bool any = false;
  for (Word* word = words->list; word < words->list + words->count; ++word)
    if (word->begin < end && begin < word->end) word->isWanted = any = true;
  return any;
}

/* Returns the text behind its leading punctuation and symbols, or `end`. Stops at one with which `wanted`
 * begins. */
static const char* skipMarks(const char* text, const char* end, const char* wanted) {
  while (text < end) {
    /* The marks beyond ASCII are nearly all in U+0080 to U+00BF or U+2000 to U+2FFF. */
    const int size = *text == '\xC2' ? 2 : *text == '\xE2' ? 3 : ispunct((unsigned char)*text) ? 1 : 0;
    if (size == 0 || size > end - text || !strncmp(text, wanted, (size_t)size)) break;
    text += size;
  }
  return text;
}

/* Returns where the words from `word` on have spelled out the text, or 0: widely spaced letters are words of
 * their own, and so are the parts of a number or an address that goes on in the next line. Marks around the
 * text, such as a bracket and a comma, do not count. */
static size_t endOfSpelling(const Words* words, const Word* word, const char* text) {
  size_t end = 0;
  bool isCut = false; /* by the end of a line */
  for (; *text && word < words->list + words->count; ++word) {
    if (end > word->begin) continue; /* the same word in the next line */
    while (*text == ' ') ++text;
    const char *at = words->text + word->begin, *const behind = words->text + word->end;
    if (end == 0 && (at = skipMarks(at, behind, text)) == behind) return 0;
    end = word->end;
    size_t length = (size_t)(behind - at);
    const size_t rest = strlen(text);
    const bool mayEndAtMark = isCut || !isdigit((unsigned char)*at); /* 1 and 0.5 in a line do not spell 10 */
    if (rest < length && mayEndAtMark && skipMarks(at + rest, behind, "") > at + rest) length = rest;
    if (strncmp(text, at, length)) return 0;
    text += length;
    isCut |= word->isLastOnLine;
  }
  return *text ? 0 : end;
}

/* Reads the words of the page, and marks the wanted ones. Returns whether there are any. */
static bool findWords(const Job* job, const PDWordFinderOptionsRec* options, Words* words) {
  /* Only words within the crop box are found, but those outside are in the file too. */
  const BXFixed far = 32000 * 65536;
  const BXFixedRect everything = {-far, far, far, -far};
  BXFixedRect media, crop;
  PDPage page = PDDocAcquirePage(job->doc, job->page);
  PDPageGetMediaBox(page, &media);
  PDPageGetCropBox(page, &crop);
  PDPageSetMediaBox(page, everything);
  PDPageSetCropBox(page, everything);
  words->length = words->count = 0;
  PDWordFinder finder = PDDocCreateWordFinderEx(job->doc, 0, true, options);
  PDWordFinderEnumWords(finder, job->page, takeWord, words);
  PDWordFinderDestroy(finder);
  PDPageSetMediaBox(page, media);
  PDPageSetCropBox(page, crop);
  PDPageRelease(page);

  bool anyWanted = false;
  for (int n = 0; n < job->textCount && words->count > 0; ++n) {
    const char* text = job->texts[n];
    bool isFound = false;
    for (const char* at = words->text; (at = strstr(at, text)); ++at)
      isFound |= want(words, (size_t)(at - words->text), (size_t)(at - words->text) + strlen(text));
    for (const Word* word = words->list; word < words->list + words->count; ++word) {
      const size_t end = endOfSpelling(words, word, text);
      if (end > 0) isFound |= want(words, word->begin, end);
    }
    job->wasFound[n] |= isFound;
    anyWanted |= isFound;
  }
  return anyWanted;
}

/* Returns where the point lies in the quad, whose corners are at 0, 0 (lower left) and 1, 1 (upper right). */
static BXRealPoint placeIn(const BXFixedQuad* quad, BXFixedPoint point) {
  const double rightX = (double)quad->p3.h - quad->p2.h, rightY = (double)quad->p3.v - quad->p2.v;
  const double upX = (double)quad->p0.h - quad->p2.h, upY = (double)quad->p0.v - quad->p2.v;
  const double x = (double)point.h - quad->p2.h, y = (double)point.v - quad->p2.v;
  const double area = rightX * upY - rightY * upX;
  return (BXRealPoint){(float)((x * upY - y * upX) / area), (float)((y * rightX - x * rightY) / area)};
}

static double distance(BXFixedPoint a, BXFixedPoint b) { return hypot((double)a.h - b.h, (double)a.v - b.v); }

/* Whether the point lies in the quad, or closely beside it: a glyph without a width, such as a combining
 * accent, can stand on the edge, and in slanted text a little behind it. */
static bool isInside(const BXFixedQuad* quad, BXFixedPoint point) {
  const BXRealPoint place = placeIn(quad, point);
  const double margin = 0.05 * distance(quad->p2, quad->p0) / distance(quad->p2, quad->p3);
  return place.x > -margin && place.x < 1 + margin && place.y > 0 && place.y < 1;
}

/* Whether the point lies in one of the wanted words, or in one of the others. */
static bool isInWord(const Words* words, bool wanted, BXFixedPoint point) {
  for (const Word* word = words->list; word < words->list + words->count; ++word)
    if (word->isWanted == wanted && isInside(&word->quad, point)) return true;
  return false;
}

static BXFixedPoint middleOf(BXFixedPoint a, BXFixedPoint b) {
  return (BXFixedPoint){(BXFixed)(((int64_t)a.h + b.h) / 2), (BXFixed)(((int64_t)a.v + b.v) / 2)};
}

/* Whether there is a word where one was removed, and no other was before: a part of it, for example. */
static bool hasRemains(const Job* job) {
  for (const Word* word = job->left.list; word < job->left.list + job->left.count; ++word) {
    const BXFixedPoint middle = middleOf(word->quad.p0, word->quad.p3);
    if (isInWord(&job->words, true, middle) && !isInWord(&job->words, false, middle)) return true;
  }
  return false;
}

/* ---- Removing. These functions return whether they removed anything. ---- */

/* Marked content and the elements of the logical structure can spell out what the page shows. */
static bool cleanTag(const Job* job, KelObj tag, bool always) {
  static const char* const keys[] = {"ActualText", "Alt", "E"};
  bool changed = false;
  for (size_t n = 0; n < sizeof keys / sizeof *keys; ++n) {
    KelObj value = KelDictGetKeyString(tag, keys[n]);
    if (KelObjGetType(value) != KelTypeString) continue;
    int32_t length;
    const char* bytes = KelStringValue(value, &length);
    char* utf8 = plainText(BXTextFromSizedPDText(bytes, length));
    if (always || hasText(job, utf8)) {
      KelDictRemoveKeyString(tag, keys[n]);
      changed = true;
    }
    BXfree(utf8);
  }
  return changed;
}

/* A point within the character, near its beginning and above the baseline. Do not take the middle of its box:
 * that box includes letter spacing, and some fonts state a wrong height. */
static BXFixedPoint pointOf(PDEText text, int32_t character, const BXFixedMatrix* toPage) {
  BXFixedPoint advance; /* this and the point are for a font size of 1 */
  PDETextGetAdvanceWidth(text, kPDETextChar, character, &advance);
  BXFixedPoint point = {FloatToBXFixed(0.12), FloatToBXFixed(0.2)};
  if (advance.h < 2 * point.h) point.h = advance.h / 2;
  if (advance.v != 0) point = (BXFixedPoint){0, advance.v / 2}; /* vertical writing */
  BXFixedMatrix matrix;
  PDETextGetTextMatrix(text, kPDETextChar, character, &matrix);
  BXFixedMatrixTransform(&point, &matrix, &point);
  BXFixedMatrixTransform(&point, toPage, &point);
  return point;
}

/* Whether a character fits one of the wanted words, or one of the others: its point lies there, and the
 * middle of its side is halfway up. */
static bool fitsWord(const Words* words, bool wanted, BXFixedPoint point, BXFixedPoint sideMiddle) {
  for (const Word* word = words->list; word < words->list + words->count; ++word)
    if (word->isWanted == wanted && isInside(&word->quad, point) &&
        fabs(placeIn(&word->quad, sideMiddle).y - 0.5) < 0.2)
      return true;
  return false;
}

/* Whether the character belongs to a wanted word, or lies over or under one. The quads of many fonts reach
 * into the lines above and below, but a character is not shifted up or down against its own word. */
static bool mustGo(const Words* words, PDEText text, int32_t character, const BXFixedMatrix* toPage) {
  const BXFixedPoint point = pointOf(text, character, toPage);
  if (!isInWord(words, true, point)) return false;
  BXFixedQuad box;
  PDETextGetQuad(text, kPDETextChar, character, &box);
  BXFixedPoint sideMiddle = middleOf(box.p0, box.p2);
  BXFixedMatrixTransform(&sideMiddle, toPage, &sideMiddle);
  return fitsWord(words, true, point, sideMiddle) || !fitsWord(words, false, point, sideMiddle);
}

static bool cleanText(const Job* job, PDEText text, const BXFixedMatrix* toPage) {
  bool changed = false;
  for (int32_t n = PDETextGetNumChars(text) - 1; n >= 0; --n) {
    if (!mustGo(&job->words, text, n, toPage)) continue;
    /* The character goes as a run of its own. Otherwise, the rest of its run would close the gap. */
    if (n + 1 < PDETextGetNumChars(text)) PDETextSplitRunAt(text, n + 1);
    PDETextSplitRunAt(text, n);
    PDETextRemove(text, kPDETextRun, PDETextGetRunForChar(text, n), 1);
    changed = true;
  }
  return changed;
}

typedef struct ClipWork {
  const Job* job;
  const BXFixedMatrix* toPage;
  bool changed, isEmpty;
} ClipWork;

static BXBool cleanClipElement(PDEElement element, void* data) {
  ClipWork* work = data;
  if (PDEObjectGetType((PDEObject)element) != kPDEText) return true;
  work->changed |= cleanText(work->job, (PDEText)element, work->toPage);
  work->isEmpty |= PDETextGetNumRuns((PDEText)element) == 0;
  return true;
}

/* The page or form whose content is cleaned. */
typedef struct Place {
  KelObj object;
  BXFixedMatrix toPage;
  int depth;
} Place;

static bool cleanContent(const Job* job, PDEContent content, const Place* place);

static bool cleanForm(const Job* job, PDEForm form, const Place* outer) {
  if (outer->depth > deepestForm) BXRaise(kBXErrTooComplex);
  Place place = {.depth = outer->depth + 1};
  PDEFormGetKelObj(form, &place.object);
  PDEContent content = PDEFormGetContent(form);
  PDEContentAttrs attrs;
  PDEContentGetAttrs(content, &attrs, sizeof attrs);
  PDEElementGetMatrix((PDEElement)form, &place.toPage);
  BXFixedMatrixConcat(&place.toPage, &place.toPage, &attrs.matrix);
  BXFixedMatrixConcat(&place.toPage, &outer->toPage, &place.toPage);
  const bool changed = cleanContent(job, content, &place);
  if (changed) PDEFormSetContent(form, content);
  PDERelease((PDEObject)content);
  return changed;
}

typedef struct Owner {
  KelObj object;
  PDEContainer container;
  PDSElement element;
} Owner;

static void findOwner(void* data) {
  Owner* owner = data;
  PDSMCGetParent(owner->object, owner->container, &owner->element);
}

static bool cleanContainer(const Job* job, PDEContainer container, const Place* place) {
  PDEContent content = PDEContainerGetContent(container);
  const bool changed = content && cleanContent(job, content, place);
  /* Its structure element can hold a part of the text, such as one word of several. */
  Owner owner = {place->object, container, KelNewNull()};
  if (changed && !attempt(findOwner, &owner)) cleanTag(job, owner.element, true);
  KelObj tag;
  return (PDEContainerGetDict(container, &tag, NULL) && cleanTag(job, tag, changed)) || changed;
}

static bool cleanContent(const Job* job, PDEContent content, const Place* place) {
  bool changed = false;
  for (int32_t n = PDEContentGetNumElems(content) - 1; n >= 0; --n) {
    PDEElement element = PDEContentGetElem(content, n);
    ClipWork clip = {job, &place->toPage, false, false};
    if (PDEElementGetClip(element))
      PDEClipFlattenedEnumElems(PDEElementGetClip(element), cleanClipElement, &clip);
    changed |= clip.changed;
    bool isEmpty = clip.isEmpty; /* a clip without its text would show the whole element */
    switch (PDEObjectGetType((PDEObject)element)) {
      case kPDEText:
        changed |= cleanText(job, (PDEText)element, &place->toPage);
        isEmpty |= PDETextGetNumRuns((PDEText)element) == 0;
        break;
      case kPDEForm: changed |= cleanForm(job, (PDEForm)element, place); break;
      case kPDEContainer: changed |= cleanContainer(job, (PDEContainer)element, place); break;
      default: break;
    }
    if (isEmpty) PDEContentRemoveElem(content, n);
  }
  return changed;
}

/* ---- The document ---- */

static void complain(Job* job, const char* where) {
  fprintf(stderr, "%s: page %d: a word is still there%s\n", job->file, job->page + 1, where);
  job->failed = true;
}

static void redactPage(Job* job) {
  /* Without the tags, a word that is hyphenated at the end of a line is always one word. */
  const PDWordFinderOptionsRec options = {
      .size = sizeof options, .noStructureOrder = true, .contentsOnly = true, .noStyleInfo = true};
  const bool anyWanted = findWords(job, &options, &job->words);
  PDPage page = PDDocAcquirePage(job->doc, job->page);
  const Place place = {PDPageGetKelObj(page), {1 << 16, 0, 0, 1 << 16, 0, 0}, 0};
  PDEContent content = PDPageAcquirePDEContent(page, NULL);
  if (!content) BXRaise(kBXErrDamaged);
  if (cleanContent(job, content, &place)) PDPageSetPDEContentCanRaise(page, NULL);
  PDPageReleasePDEContent(page, NULL);
  PDPageRelease(page);
  if (anyWanted && (findWords(job, &options, &job->left) || hasRemains(job))) complain(job, "");
}

static BXBool cleanEntry(KelObj keyOrElement, KelObj value, void* job);

static BXBool cleanObject(KelObj object, KelObj none, void* job) {
  (void)none;
  if (KelObjGetType(object) == KelTypeDict) cleanTag(job, object, false);
  return KelObjEnum(object, cleanEntry, job);
}

static BXBool cleanEntry(KelObj keyOrElement, KelObj value, void* job) {
  KelObj object = KelObjGetType(value) == KelTypeNull ? keyOrElement : value;
  return KelObjIsIndirect(object) || cleanObject(object, value, job);
}

static void redactDocument(void* data) {
  Job* job = data;
  job->wasFound = memset(grown(NULL, (size_t)job->textCount), 0, (size_t)job->textCount);
  for (int n = 0; n < job->textCount; ++n) {
    simplify(job->texts[n]);
    if (!*job->texts[n]) BXRaise(kBXErrBadParameter);
  }
  /* Parts of a page that are damaged, and that no viewer shows, are dropped. */
  const uint16_t on = 1;
  PDEPrefSet(BXAtomFromString("RepairContent"), &on);
  job->doc = openDocument(job->file, job->password, true);
  const PageRange pages = pagesOf(job->doc, ALL_PAGES);
  for (job->page = pages.first; job->page <= pages.last; ++job->page) {
    showProgress(job->page, pages);
    redactPage(job);
  }
  KelDocEnumIndirect(PDDocGetKelDoc(job->doc), cleanObject, job);
  for (job->page = pages.first; job->page <= pages.last && !job->failed; ++job->page)
    if (findWords(job, NULL, &job->left)) complain(job, " in an annotation or a form field");
  for (int n = 0; n < job->textCount; ++n)
    if (!job->wasFound[n]) fprintf(stderr, "%s: not found: %s\n", job->file, job->texts[n]);
  if (job->failed) return;
  PDDocDeleteThumbs(job->doc, 0, kPDLastPage, NULL, NULL); /* they show the old pages */
  /* An update would leave the old pages in the file. */
  const uint32_t compression = compressionOf(job->doc);
  saveDocument(job->doc, job->out, (PDDocSaveParamsRec){.flags = kPDSaveFull, .compression = compression});
}

int main(int count, char** arguments) {
  Job job = {0};
  if (count > 2 && !strcmp(arguments[1], "--password")) {
    job.password = arguments[2];
    arguments += 2;
    count -= 2;
  }
  if (count < 4) {
    fputs("usage: redact [--password P] FILE OUT TEXT...\n", stderr);
    return 2;
  }
  job.file = arguments[1];
  job.out = arguments[2];
  job.texts = arguments + 3;
  job.textCount = count - 3;
  int status = runWithLibrary(job.file, redactDocument, &job);
  free(job.wasFound);
  free(job.words.text);
  free(job.words.list);
  free(job.left.text);
  free(job.left.list);
  return status || job.failed;
}
