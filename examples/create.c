/* Makes a document from nothing: a poster with a shading, translucent paths, an image, and text in a standard
 * font and in embedded subsets of two fonts of the machine.
 *
 *     create OUT
 *
 * Each `add...` function creates one element and appends it to the page's content; later elements cover
 * earlier ones. Lengths are in points, from the lower left corner. */
#include <math.h>

#include "common.h"

enum { pageWidth = 720, pageHeight = 450, horizon = 120, sunX = 520, sunY = 176 };

typedef struct Color {
  double red, green, blue;
} Color;

static const Color shadow = {0.05, 0.05, 0.16}, night = {0.08, 0.11, 0.28}, dusk = {0.98, 0.53, 0.42},
                   gold = {1, 0.82, 0.56}, cream = {1, 0.96, 0.88};

/* From `a` at 0 to `b` at 1. */
static Color mix(Color a, Color b, double t) {
  return (Color){a.red + t * (b.red - a.red), a.green + t * (b.green - a.green),
                 a.blue + t * (b.blue - a.blue)};
}

typedef struct Canvas {
  KelDoc doc;
  PDEContent content;
  PDEColorSpace rgb;
} Canvas;

static BXFixed fixed(double value) { return FloatToBXFixed(value); }

/* Scales, then moves. */
static BXFixedMatrix placement(double x, double y, double scaleX, double scaleY) {
  return (BXFixedMatrix){fixed(scaleX), 0, 0, fixed(scaleY), fixed(x), fixed(y)};
}

/* The content takes its own reference to the element, so ours can go. */
static void append(Canvas* canvas, void* element) {
  PDEContentAddElem(canvas->content, kPDEAfterLast, element);
  PDERelease(element);
}

static PDEGraphicState filledWith(Canvas* canvas, Color color) {
  return (PDEGraphicState){.fill = {canvas->rgb, {{fixed(color.red), fixed(color.green), fixed(color.blue)}}},
                           .stroke = {canvas->rgb}};
}

/* ---- A shading: a dictionary of the PDF standard, built from plain objects ---- */

static KelObj newNumbers(KelDoc doc, int count, const double* values) {
  KelObj array = KelNewArray(doc, false, count);
  for (int i = 0; i < count; ++i) KelArrayPut(array, i, KelNewFloat(doc, false, (float)values[i]));
  return array;
}

static void addSky(Canvas* canvas) {
  KelDoc doc = canvas->doc;
  KelObj ramp = KelNewDict(doc, false, 0);
  KelDictPutKeyString(ramp, "FunctionType", KelNewInteger(doc, false, 2));
  KelDictPutKeyString(ramp, "Domain", newNumbers(doc, 2, (double[]){0, 1}));
  KelDictPutKeyString(ramp, "C0", newNumbers(doc, 3, (double[]){night.red, night.green, night.blue}));
  KelDictPutKeyString(ramp, "C1", newNumbers(doc, 3, (double[]){dusk.red, dusk.green, dusk.blue}));
  KelDictPutKeyString(ramp, "N", KelNewFloat(doc, false, 2.4f));

  KelObj radial = KelNewDict(doc, true, 0);
  KelDictPutKeyString(radial, "ShadingType", KelNewInteger(doc, false, 3));
  KelDictPutKeyString(radial, "ColorSpace", KelNewNameFromString(doc, false, "DeviceRGB"));
  KelDictPutKeyString(radial, "Coords",
                      newNumbers(doc, 6, (double[]){sunX - 120, -300, 880, sunX, horizon + 10, 0}));
  KelDictPutKeyString(radial, "Function", ramp);

  BXFixedMatrix matrix = placement(0, 0, 1, 1);
  append(canvas, PDEShadingCreateFromKelObj(&radial, &matrix));
}

/* ---- Paths, with transparency ---- */

static void addPoint(PDEPath path, uint32_t segment, double x, double y) {
  PDEPathAddSegment(path, segment, fixed(x), fixed(y), 0, 0, 0, 0);
}

static void curveTo(PDEPath path, double x1, double y1, double x2, double y2, double x3, double y3) {
  PDEPathAddSegment(path, kPDECurveTo, fixed(x1), fixed(y1), fixed(x2), fixed(y2), fixed(x3), fixed(y3));
}

static void addFilled(Canvas* canvas, PDEPath path, Color color, double opacity) {
  PDEGraphicState state = filledWith(canvas, color);
  state.extGState = PDEExtGStateCreateNew(canvas->doc);
  PDEExtGStateSetOpacityFill(state.extGState, fixed(opacity));
  PDEElementSetGState((PDEElement)path, &state, sizeof state);
  PDERelease((PDEObject)state.extGState);
  PDEPathSetPaintOp(path, kPDEFill);
  append(canvas, path);
}

static void addDisc(Canvas* canvas, double x, double y, double r, Color color, double opacity) {
  double k = 0.5523 * r; /* with these handles four curves make a circle */
  PDEPath path = PDEPathCreate();
  addPoint(path, kPDEMoveTo, x + r, y);
  curveTo(path, x + r, y + k, x + k, y + r, x, y + r);
  curveTo(path, x - k, y + r, x - r, y + k, x - r, y);
  curveTo(path, x - r, y - k, x - k, y - r, x, y - r);
  curveTo(path, x + k, y - r, x + r, y - k, x + r, y);
  addFilled(canvas, path, color, opacity);
}

/* A range of hills with a valley under the sun. */
static void addHills(Canvas* canvas, double height, double phase, double opacity) {
  PDEPath path = PDEPathCreate();
  addPoint(path, kPDEMoveTo, 0, 0);
  for (int x = 0; x <= pageWidth; x += 2) {
    double valley = 1 - 0.85 * exp(-pow((x - sunX) / 110.0, 2));
    double ridge = 1 + 0.25 * sin(x / 67.0 + phase) + 0.1 * sin(x / 23.0 + 3 * phase);
    addPoint(path, kPDELineTo, x, horizon + height * valley * ridge);
  }
  addPoint(path, kPDELineTo, pageWidth, 0);
  addFilled(canvas, path, shadow, opacity);
}

/* ---- An image, computed pixel by pixel ---- */

/* How much of the sun the water reflects at a point; `depth` runs from 0 at the horizon to 1 at the bottom.
 */
static double glitter(double x, double depth) {
  double distance = 1 / (depth + 0.25), across = (x - sunX) * distance;
  double wave = sin(44 * distance + 1.6 * sin(across / 41 + 9 * distance) + sin(across / 97 - 17 * distance));
  return (0.55 + 0.45 * wave) * (1 - 0.6 * depth) * exp(-pow((x - sunX + 14 * wave) / (34 + 60 * depth), 2));
}

static void addRiver(Canvas* canvas) {
  enum { width = 2 * pageWidth, height = 2 * horizon };
  static uint8_t pixels[height][width][3];
  for (int row = 0; row < height; ++row) {
    for (int column = 0; column < width; ++column) {
      double x = column / 2.0, depth = (double)row / height, sun = glitter(x, depth);
      double glow = 0.45 * (1 - depth) * exp(-pow((x - sunX) / 280, 2));
      Color water = mix(mix(night, dusk, glow), gold, sun);
      pixels[row][column][0] = (uint8_t)(255 * water.red);
      pixels[row][column][1] = (uint8_t)(255 * water.green);
      pixels[row][column][2] = (uint8_t)(255 * water.blue);
    }
  }
  PDEImageAttrs attrs = {kPDEImageExternal, width, height, .bitsPerComponent = 8, .intent = BXAtomNull};
  PDEFilterArray flate = {1, {{.name = BXAtomFromString("FlateDecode")}}};
  BXFixedMatrix matrix = placement(0, 0, pageWidth, horizon);
  append(canvas,
         PDEImageCreate(&attrs, sizeof attrs, &matrix, 0, canvas->rgb, NULL, &flate, NULL, pixels, 0));
}

/* ---- Text ----
 * New text is given in code pages, each with a font of its own. These functions cut UTF-8 text into runs, and
 * make a font for each code page that it needs. */

/* The character sets of BXText and their code pages: tovk/bx/text.h lists all. Hebrew and Arabic are not
 * here, since the library draws codes in the order in which they come. */
static const struct {
  uint32_t charset;
  int32_t codePage;
} alphabets[] = {{0, 1252}, {238, 1250}, {161, 1253}, {204, 1251}, {162, 1254}, {186, 1257}, {128, 932}};
enum { alphabetCount = sizeof alphabets / sizeof *alphabets };

enum { horizontal, vertical };

typedef struct Face {
  PDSysFont installed; /* NULL: a standard font, which has the first alphabet only */
  int16_t direction;
  PDEFont fonts[alphabetCount]; /* NULL until there is text in that alphabet */
} Face;

/* Every viewer has the 14 standard fonts, so a name is enough. */
static Face standardFace(const char* name) {
  PDEFontAttrs attrs = {.name = BXAtomFromString(name), .type = BXAtomFromString("Type1")};
  PDEFontCreateParams params = {.attrs = &attrs, .encodingName = BXAtomFromString("WinAnsiEncoding")};
  return (Face){.fonts = {PDEFontCreateWithParams(&params)}};
}

/* A font of the machine. */
static Face installedFace(const char* name, int16_t direction) {
  PDEFontAttrs wanted = {.name = BXAtomFromString(name)};
  PDSysFont found = PDFindSysFont(&wanted, sizeof wanted, 0);
  if (!found) {
    fprintf(stderr, "The font %s is not installed.\n", name);
    BXRaise(kBXErrNoFontToEmbed);
  }
  return (Face){found, direction, {NULL}};
}

static PDEFont fontFor(Face* face, int alphabet) {
  if (face->fonts[alphabet]) return face->fonts[alphabet];
  PDSysEncoding encoding = PDSysEncodingCreateFromCodePage(alphabets[alphabet].codePage, face->direction);
  face->fonts[alphabet] = PDEFontCreateFromSysFontAndEncoding(face->installed, encoding, BXAtomNull,
                                                              kPDEFontCreateSubset | kPDEFontCreateToUnicode);
  PDERelease((PDEObject)encoding);
  return face->fonts[alphabet];
}

/* Once the last text in the face is written, the document knows which glyphs it needs. */
static void embedAndRelease(Face* face, KelDoc doc) {
  for (int n = 0; n < alphabetCount; ++n) {
    if (face->fonts[n] && face->installed) PDEFontSubsetNow(face->fonts[n], doc);
    PDERelease((PDEObject)face->fonts[n]);
  }
}

static int lengthOfCharacter(const char* utf8) {
  int length = 1;
  while ((utf8[length] & 0xC0) == 0x80) ++length;
  return length;
}

static bool hasCharacter(int alphabet, const char* utf8) {
  BXText character = BXTextFromSizedUnicode(utf8, kBXTextUTF8, lengthOfCharacter(utf8));
  uint32_t charset = alphabets[alphabet].charset;
  BXText decoded = BXTextFromEncoded(BXTextGetEncoded(character, charset), charset);
  bool has = BXTextCmp(character, decoded) == 0;
  BXTextDestroy(decoded);
  BXTextDestroy(character);
  return has;
}

/* Chooses an alphabet for the first character, and returns how many bytes of the text it can hold. */
static int32_t cutRun(const Face* face, const char* utf8, int* alphabet) {
  const int count = face->installed ? alphabetCount : 1;
  for (*alphabet = 0; *alphabet < count && !hasCharacter(*alphabet, utf8);) ++*alphabet;
  if (*alphabet == count) {
    fprintf(stderr, "No alphabet of this font begins \"%s\".\n", utf8);
    BXRaise(kBXErrBadParameter);
  }
  const char* end = utf8;
  while (*end && hasCharacter(*alphabet, end)) end += lengthOfCharacter(end);
  return (int32_t)(end - utf8);
}

static void addText(Canvas* canvas, Face* face, double size, Color color, double x, double y,
                    const char* utf8) {
  PDEGraphicState state = filledWith(canvas, color);
  BXFixedMatrix matrix = placement(x, y, size, size);
  PDEText text = PDETextCreate();
  for (int32_t run = 0, alphabet, length; *utf8; ++run, utf8 += length) {
    length = cutRun(face, utf8, &alphabet);
    BXText characters = BXTextFromSizedUnicode(utf8, kBXTextUTF8, length);
    const char* codes = BXTextGetEncoded(characters, alphabets[alphabet].charset);
    PDETextAdd(text, kPDETextRun, run, codes, (int32_t)strlen(codes), fontFor(face, alphabet), &state,
               sizeof state, NULL, 0, &matrix);
    BXTextDestroy(characters);

    BXFixedPoint advance; /* the next run begins where this one ends */
    PDETextGetAdvance(text, kPDETextRun | kPDETextPageSpace, run, &advance);
    matrix.h += advance.h;
    matrix.v += advance.v;
  }
  append(canvas, text);
}

/* ---- The document ---- */

static void addLandscape(Canvas* canvas) {
  addSky(canvas);
  for (int ring = 3; ring > 0; --ring) addDisc(canvas, sunX, sunY, 38 + 6 * ring * (ring + 1), gold, 0.09);
  addDisc(canvas, sunX, sunY, 38, mix(gold, cream, 0.4), 1);
  addHills(canvas, 80, 0.6, 0.25);
  addHills(canvas, 48, 2.4, 0.4);
  addHills(canvas, 22, 5.0, 0.65);
  addRiver(canvas);
}

static void create(void* file) {
  PDDoc doc = PDDocCreate();
  PDPage page =
      PDDocCreatePage(doc, kPDBeforeFirstPage, (BXFixedRect){0, fixed(pageHeight), fixed(pageWidth), 0});
  Canvas canvas = {PDDocGetKelDoc(doc), PDPageAcquirePDEContent(page, NULL),
                   PDEColorSpaceCreateFromName(BXAtomFromString("DeviceRGB"))};
  Face roman = standardFace("Times-Roman"), italic = standardFace("Times-Italic");
  Face serif = installedFace("DejaVuSerif", horizontal);
  Face japanese = installedFace("DroidSansFallback", vertical);

  addLandscape(&canvas);
  addText(&canvas, &roman, 54, cream, 54, 356, "Everything flows");
  addText(&canvas, &serif, 16, gold, 56, 312, "Δις ες τον αυτόν ποταμόν ουκ αν εμβαίης.");
  addText(&canvas, &italic, 15, cream, 56, 289, "You cannot step into the same river twice. — Heraclitus");
  addText(&canvas, &serif, 11, gold, 56, 264, "Alles fließt · Vše plyne · Всё течёт · Τα πάντα ρει");
  addText(&canvas, &japanese, 16, gold, 660, 398, "ゆく河の流れは絶えずして");
  addText(&canvas, &japanese, 16, gold, 634, 398, "しかももとの水にあらず");
  addText(&canvas, &italic, 11, cream, 56, 58,
          "The river flows on without end, and its water is never the same.");
  addText(&canvas, &roman, 11, gold, 56, 42, "Kamo no Chomei, 1212");
  BXAtom flate = BXAtomFromString("FlateDecode");
  PDPageSetPDEContentFilters(page, 1, &flate);
  PDPageSetPDEContentCanRaise(page, NULL);

  Face* faces[] = {&roman, &italic, &serif, &japanese};
  for (size_t i = 0; i < sizeof faces / sizeof *faces; ++i) embedAndRelease(faces[i], canvas.doc);
  PDDocSetInfo(doc, "Title", "Everything flows", 16);
  saveDocument(doc, file, (PDDocSaveParamsRec){.flags = kPDSaveFull});

  PDERelease((PDEObject)canvas.rgb);
  PDPageReleasePDEContent(page, NULL);
  PDPageRelease(page);
  PDDocClose(doc);
}

int main(int argc, char** argv) {
  if (argc != 2 || argv[1][0] == '-') {
    fputs("usage: create OUT\n", stderr);
    return 2;
  }
  return runWithLibrary(argv[1], create, argv[1]);
}
