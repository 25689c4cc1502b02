/* Comes first by its file's name. */
#define PLUG_IN_NAME "TEST:first"
#include "../plug_in.h"

static BXBool secondPhase(void) { return 1; }
