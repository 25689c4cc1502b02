/* The whole interface. Begin with tovk/library.h (start and stop), tovk/bx.h (errors) and tovk/pd.h
 * (documents).
 *
 * YARV70 is the library's name as a package, tovk that of its headers. Files that it writes name the "Zemra
 * Tovk Library" as their producer, and "Pellmar" in the text of an error is this library too. Names begin
 * with BX for what everything rests on (errors, text, files), Kel for the objects of a PDF file, PD for
 * documents and pages, PDE for page content, PDS for the logical structure, PDOC for layers. */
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
