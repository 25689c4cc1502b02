/* A client in C puts procedures of its own in the place of the color engine's, and still reaches those that
 * it replaced. */
#include <string.h>

#include "check.h"
#include "tovk/tovk.h"

/* Offers a callback to the library at start, which puts an inverting wrapper in place of one color
   procedure and keeps the pointer to the original. A conversion from a profile to itself then
   shows whether the wrapper is at work. The same conversion runs again after a plain start. CODE
   packs four characters into 32 bits, the first one highest. */
#define CODE(a, b, c, d) ((uint32_t)(a) << 24 | (b) << 16 | (c) << 8 | (d))

/* ---- An engine that turns light into darkness, and keeps all else ---- */

typedef struct {
  int offered;
  __typeof__(&BRApplyTransform) apply;
} Engine;

/* The wrapper's signature has no room for client data, so it finds the original here. */
static Engine engine;

static BRError applyInverted(BRTransform transform, const void* source, void* destination, uint32_t pixels,
                             uint32_t sourceLayout, uint32_t destinationLayout) {
  const BRError error = engine.apply(transform, source, destination, pixels, sourceLayout, destinationLayout);
  uint8_t* bytes = destination;
  /* Takes three bytes for each pixel, as in the layout that convert uses, and leaves the output
     alone after an error. */
  for (uint32_t i = 0; !error && i < 3 * pixels; ++i) bytes[i] = (uint8_t)(255 - bytes[i]);
  return error;
}

static BXProcedure replace(const char* interfaceName, const char* method, const char* procedure,
                           BXProcedure present, void* clientData) {
  Engine* own = clientData;
  own->offered += present != NULL && procedure[0] != 0;
  /* NULL keeps the present procedure. */
  if (strcmp(interfaceName, "UMVInterface2") != 0 || strcmp(method, "ApplyTransform") != 0) return NULL;
  own->apply = (__typeof__(own->apply))present;
  return (BXProcedure)applyInverted;
}

static void convert(uint8_t pixel[3]) {
  BRProfile rgb;
  BRTransform same;
  CHECK(BRProfileFromCode(&rgb, CODE('s', 'R', 'G', 'B')) == 0);
  CHECK(BRMakeColorTransform(&same, rgb, rgb, 1) == 0);
  CHECK(BRApplyTransform(same, pixel, pixel, 1, CODE('r', 'g', 'b', ' '), CODE('r', 'g', 'b', ' ')) == 0);
  CHECK(BRUnReferenceTransform(same) == 0 && BRUnReferenceProfile(rgb) == 0);
}

int main(void) {
  TOVKInitRec record = {.size = sizeof record, .flags = kTOVKInitNoPlugIns};
  const TOVKTAVContext replacements = {replace, &engine};
  uint8_t pixel[3] = {255, 0, 255};
  CHECK(TOVKInitFriends(&record, &replacements) == 0);
  CHECK(engine.apply && engine.offered > 50);
  convert(pixel);
  CHECK(pixel[0] < 3 && pixel[1] > 252 && pixel[2] < 3);
  TOVKTermFriends();

  /* The next start is without it. */
  CHECK(TOVKInit(&record) == 0);
  convert(pixel);
  /* The pixel still holds the inverted color, and a plain engine leaves it so. A wrapper still in
     place would turn it back to 255, 0, 255 and fail. */
  CHECK(pixel[0] < 3 && pixel[1] > 252 && pixel[2] < 3);
  TOVKTerm();
  return 0;
}
