/* A journey through the library, as an application would make it: it creates a document with tagged text in
 * an embedded font, an image, a layer, a note and a bookmark; merges it with a copy; encrypts, saves and
 * opens it; reads its words; draws it and prints it. What comes back is checked on the way; a wrong result
 * ends the program. */
#ifndef JOURNEY_H
#define JOURNEY_H

#include "tovk/tovk.h"

/* Writes PREFIX.pdf, PREFIX.ppm and PREFIX.ps. Returns the error that ended it, or 0. Either way it has given
 * back all that it held. The library must be started. */
BXErrorCode makeJourney(const char* prefix);

/* Opens PREFIX.pdf, and checks it as the journey does. */
BXErrorCode checkSavedFile(const char* prefix);

#endif
