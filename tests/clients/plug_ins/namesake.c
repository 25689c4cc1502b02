/* Takes the name of another. */
#define PLUG_IN_NAME "TEST:maker"
#include "../plug_in.h"

static BXBool secondPhase(void) { return 1; }
