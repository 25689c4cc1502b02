/* Draws pages as pictures:
 *
 *     draw [--password P] [--dpi N] [--pages A-B] [--gray] FILE OUT
 *
 * OUT ending in ".png" is PNG, anything else PPM (PGM with --gray). "%d" in it stands for the page number;
 * without that, PPM pages follow each other in one file. */
#include <math.h>
#include <zlib.h>

#include "common.h"

/* Renders a range of pages into one reused pixel buffer and writes each page as a PNG or PNM
   picture. main reads the command line into a Job, the only state the steps share, and hands it to
   drawDocument through runWithLibrary. For each page drawDocument runs drawPage under attempt, so
   an error there costs just that page, and then writePicture, whose errors end the run instead.
   The buffer and the shared output file outlive the pages and are released in main. */
typedef struct Options {
  const char* file;
  const char* out;
  const char* password;
  double dpi;
  PageRange pages;
  bool gray;
} Options;

typedef struct Job {
  Options options;
  PDDoc doc;
  /* Kept here and not in a local of drawPage, because drawDocument must release it even if an
     error leaves drawPage halfway. */
  PDPage page;
  /* Counts from 0; file names get number + 1. */
  int32_t number;
  PDPixelBuffer picture;
  size_t capacity; /* of the picture's pixels, which serve every page */
  FILE* allPages;  /* the one output file, if there is one */
  Faults faults;
  bool failed;
} Job;

/* ---- Writing pictures ---- */

static bool writePPM(FILE* out, const PDPixelBuffer* picture) {
  fprintf(out, "P%d\n%d %d\n255\n", picture->format == kPDPixelsGray ? 5 : 6, picture->width,
          picture->height);
  /* With a row as the item size, fwrite returns the number of complete rows, so anything below the
     height is a failure. */
  return fwrite(picture->pixels, picture->rowBytes, picture->height, out) == (size_t)picture->height;
}

static void putBigEndian(uint8_t* to, uint32_t value) {
  for (int n = 0; n < 4; ++n) to[n] = (uint8_t)(value >> (24 - 8 * n));
}

/* The length counts the data alone, while the checksum covers type and data. Results of fwrite are
   not looked at here; writePNG asks ferror once at the end. */
static void writeChunk(FILE* out, const char type[4], const uint8_t* data, uint32_t length) {
  uint8_t number[4];
  putBigEndian(number, length);
  fwrite(number, 1, 4, out);
  fwrite(type, 1, 4, out);
  fwrite(data, 1, length, out);
  putBigEndian(number, crc32(crc32(0, (const uint8_t*)type, 4), data, length));
  fwrite(number, 1, 4, out);
}

static void writeCompressed(FILE* out, z_stream* stream, const uint8_t* data, size_t length, int flush) {
  uint8_t chunk[1 << 16];
  stream->next_in = (uint8_t*)data;
  stream->avail_in = (uInt)length;
  /* A chunk filled to the last byte may mean that deflate has more to give, so the loop goes on
     until room is left. If nothing more comes, the test below avoids an empty IDAT chunk. */
  do {
    stream->next_out = chunk;
    stream->avail_out = sizeof chunk;
    deflate(stream, flush);
    if (stream->avail_out < sizeof chunk) writeChunk(out, "IDAT", chunk, sizeof chunk - stream->avail_out);
  } while (stream->avail_out == 0);
}

static bool writePNG(FILE* out, const PDPixelBuffer* picture) {
  /* Each row of a PNG starts with a byte that names its filter; 0 means that the samples follow
     unchanged. */
  static const uint8_t noFilter = 0;
  uint8_t header[13] = {
      [8] = 8, [9] = picture->format == kPDPixelsGray ? 0 : 2}; /* bits, and the color type */
  z_stream stream = {0};
  if (deflateInit(&stream, 3) != Z_OK) return false;
  putBigEndian(header, picture->width);
  putBigEndian(header + 4, picture->height);
  fwrite("\x89PNG\r\n\x1A\n", 1, 8, out);
  writeChunk(out, "IHDR", header, sizeof header);
  for (int32_t y = 0; y < picture->height; ++y) {
    writeCompressed(out, &stream, &noFilter, 1, Z_NO_FLUSH);
    /* The last row must finish the stream, or deflate would hold back its tail. With 3 rows that
       is y = 2; sizePicture makes sure that there is at least one row. */
    writeCompressed(out, &stream, (const uint8_t*)picture->pixels + y * picture->rowBytes, picture->rowBytes,
                    y + 1 < picture->height ? Z_NO_FLUSH : Z_FINISH);
  }
  deflateEnd(&stream);
  writeChunk(out, "IEND", header, 0);
  return !ferror(out);
}

static bool isPNG(const char* name) {
  size_t length = strlen(name);
  return length >= 4 && !strcmp(name + length - 4, ".png");
}

static void writePicture(Job* job) {
  const char* pattern = job->options.out;
  /* The name is put together by hand instead of using the pattern as a format, so other percent
     signs in it do no harm. "p%d.png" with number 4 gives "p5.png". */
  const char* mark = strstr(pattern, "%d");
  char name[4096];
  if (mark)
    snprintf(name, sizeof name, "%.*s%d%s", (int)(mark - pattern), pattern, job->number + 1, mark + 2);
  if (!mark && !job->allPages) job->allPages = fopen(pattern, "wb");
  FILE* out = mark ? fopen(name, "wb") : job->allPages;
  bool written = out && (isPNG(pattern) ? writePNG : writePPM)(out, &job->picture);
  /* Closing or flushing brings out errors of buffered data now, while the page they belong to is
     still known. */
  if (out && (mark ? fclose(out) : fflush(out)) != 0) written = false;
  if (written) return;
  perror(mark ? name : pattern);
  BXRaise(kBXErrWriteError);
}

/* ---- Drawing ---- */

static void sizePicture(Job* job, double width, double height) {
  const double mostPixels = 1 << 30, longestSide = 32767, roundingError = 0.001;
  /* Tested while the sizes are doubles, since converting one that is too large to int32_t would be
     undefined. */
  if (width > longestSide || height > longestSide || width * height > mostPixels) BXRaise(kBXErrTooComplex);
  PDPixelBuffer* picture = &job->picture;
  picture->size = sizeof *picture;
  /* Rounds up so that a partly covered pixel is kept, but 1275.0000001 stays 1275 and does not
     become 1276. An empty box still gives one pixel. */
  picture->width = (int32_t)fmax(1, ceil(width - roundingError));
  picture->height = (int32_t)fmax(1, ceil(height - roundingError));
  picture->format = job->options.gray ? kPDPixelsGray : kPDPixelsRGB;
  picture->rowBytes = (size_t)picture->width * (job->options.gray ? 1 : 3);
  size_t size = picture->rowBytes * picture->height;
  if (size > job->capacity) {
    /* The old pixels are not needed, so nothing is copied. If malloc fails, the capacity of 0
       makes the next page try again. */
    free(picture->pixels);
    picture->pixels = malloc(size);
    job->capacity = picture->pixels ? size : 0;
    if (!picture->pixels) BXRaise(kBXErrOutOfMemory);
  }
  memset(picture->pixels, 255, size);
}

static void drawPage(void* data) {
  Job* job = data;
  job->page = PDDocAcquirePage(job->doc, job->number);
  /* At 150 dpi and a unit size of 1 the scale is 2.0833, which makes 612 points 1275 pixels wide. */
  const double scale = job->options.dpi / 72 * PDPageGetUserUnitSize(job->page);
  BXFixedRect box;
  PDPageGetCropBox(job->page, &box);
  const double width = fabs((double)box.right - box.left) / 0x10000 * scale;
  const double height = fabs((double)box.top - box.bottom) / 0x10000 * scale;
  const bool sideways = PDPageGetRotate(job->page) % 180 == 90;
  sizePicture(job, sideways ? height : width, sideways ? width : height);

  BXFixedMatrix matrix;
  const BXFixedMatrix zoom = {FloatToBXFixed(scale), 0, 0, FloatToBXFixed(scale), 0, 0};
  PDPageGetFlippedMatrix(job->page, &matrix);
  BXFixedMatrixConcat(&matrix, &zoom, &matrix);
  PDPageDrawContentsToWindowEx(job->page, &job->picture, NULL, false, &matrix,
                               kPDDrawAnnotations | kPDDrawPrinterMarks, NULL, NULL, NULL);
}

static void drawDocument(void* data) {
  Job* job = data;
  job->doc = openDocument(job->options.file, job->options.password, true);
  /* Hides layers that are meant for print only. */
  PDOCContextApplyAutoStateChanges(PDDocGetOCContext(job->doc), PDDocGetOCConfig(job->doc),
                                   BXAtomFromString("View"));
  PageRange range = pagesOf(job->doc, job->options.pages);
  if (isPNG(job->options.out) && !strstr(job->options.out, "%d") && range.last > range.first) {
    fprintf(stderr, "%s: a PNG file holds one page; put %%d into its name for the others.\n",
            job->options.out);
    range.last = range.first;
  }
  PDPrefSetAntialiasLevel(kPDAntialiasAll);
  BXRegisterWarningHandler(reportFault, kBXWarningContent, &job->faults);
  for (job->number = range.first; job->number <= range.last; ++job->number) {
    job->faults = (Faults){job->options.file, job->number, 0};
    /* If acquiring the page fails, the pointer to the page before, already released, would
       otherwise be released again. */
    job->page = NULL;
    const BXErrorCode error = attempt(drawPage, job);
    if (job->page) PDPageRelease(job->page);
    if (error) {
      reportPage(job->options.file, job->number, error);
      job->failed = true;
    } else {
      writePicture(job);
    }
    showProgress(job->number, range);
  }
  PDDocClose(job->doc);
}

/* ---- The command line ---- */

static bool readOptions(int count, char** arguments, Options* options) {
  *options = (Options){.dpi = 150, .pages = ALL_PAGES};
  int n = 1;
  for (; n < count - 2; ++n) {
    const char* option = arguments[n];
    if (!strcmp(option, "--gray")) {
      options->gray = true;
    } else if (!strcmp(option, "--password")) {
      options->password = arguments[++n];
    } else if (!strcmp(option, "--dpi")) {
      options->dpi = atof(arguments[++n]);
    } else if (strcmp(option, "--pages") || !readPageRange(arguments[++n], &options->pages)) {
      return false;
    }
  }
  /* An option that took FILE as its value moves n past this position and is refused here. */
  if (n != count - 2) return false;
  options->file = arguments[n];
  options->out = arguments[n + 1];
  return options->dpi > 0;
}

int main(int count, char** arguments) {
  Job job = {0};
  if (!readOptions(count, arguments, &job.options)) {
    fprintf(stderr, "usage: draw [--password P] [--dpi N] [--pages A-B] [--gray] FILE OUT\n");
    return 2;
  }
  int status = runWithLibrary(job.options.file, drawDocument, &job);
  if (job.allPages) fclose(job.allPages);
  free(job.picture.pixels);
  return status || job.failed;
}
