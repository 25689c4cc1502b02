/* Speaks an older protocol. */
#define PLUG_IN_NAME "TEST:old"
#define PLUG_IN_VERSION 0x10000
#include "../plug_in.h"

static BXBool secondPhase(void) { return 1; }
