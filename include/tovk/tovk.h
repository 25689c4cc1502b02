/* The whole interface. Begin with tovk/library.h (start and stop), tovk/bx.h (errors) and tovk/pd.h
 * (documents). */
#ifndef TOVK_TOVK_H
#define TOVK_TOVK_H

#include "tovk/br.h"
#include "tovk/bx.h"
#include "tovk/errors.h"
#include "tovk/filter_records.h"
#include "tovk/jpx.h"
#include "tovk/kel.h"
#include "tovk/library.h"
#include "tovk/notifications.h"
#include "tovk/pd.h"
#include "tovk/pde.h"
#include "tovk/pdoc.h"
#include "tovk/pds.h"
#include "tovk/pdtextselect.h"
#include "tovk/pdword.h"
#include "tovk/text_kinds.h"

/* The version of these headers, as TOVKGetVersion returns that of the library: major << 16 | minor << 8 |
 * revision. */
#define TOVK_VERSION 0x70000

#endif
