/* Atoms.
 *
 * An atom is the number of an interned string. Those of the names that the library knows are the same on
 * every thread; others belong to the thread that made them. */
#ifndef TOVK_BX_ATOMS_H
#define TOVK_BX_ATOMS_H

#include "tovk/bx/types.h"

#define BXAtomNull ((BXAtom)0xFFFFFFFF) /* no atom */

/* Returns the atom of a text, which is made when it is new. It lasts until the thread's last TOVKTerm. NULL
 * counts as the empty text. */
TOVK_API BXAtom BXAtomFromString(const char* text);
/* Returns whether the text has an atom, without making one, and stores it unless `atom` is NULL. */
TOVK_API BXBool BXAtomExistsForString(const char* text, BXAtom* atom);
/* The text of an atom, which stays the library's. Empty for BXAtomNull, and NULL for a number that is no
 * atom. */
TOVK_API const char* BXAtomGetString(BXAtom atom);
/* The number of atoms; all are below it. */
TOVK_API BXAtom BXAtomGetCount(void);

#endif
