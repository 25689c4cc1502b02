/* The support layer: errors, memory, atoms, numbers, text, files and streams. Read tovk/bx/exceptions.h
 * first: it says how errors are raised and caught. */
#ifndef TOVK_BX_H
#define TOVK_BX_H

#include "tovk/bx/atoms.h"
#include "tovk/bx/cabinets.h"
#include "tovk/bx/dates.h"
#include "tovk/bx/exceptions.h"
#include "tovk/bx/extensions.h"
#include "tovk/bx/file_systems.h"
#include "tovk/bx/files.h"
#include "tovk/bx/geometry.h"
#include "tovk/bx/memory.h"
#include "tovk/bx/progress.h"
#include "tovk/bx/streams.h"
#include "tovk/bx/text.h"
#include "tovk/bx/types.h"
#include "tovk/bx/uuids.h"

#endif
