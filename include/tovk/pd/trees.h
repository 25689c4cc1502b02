/* Name trees and number trees: sorted maps from strings or integers to objects. They belong to their
 * document, and are never freed. */
#ifndef TOVK_PD_TREES_H
#define TOVK_PD_TREES_H

#include "tovk/pd/types.h"

typedef BXBool (*PDTreeEnumProc)(KelObj key, KelObj value, void* clientData); /* returns 0 to stop */

/* Returns a new empty tree, which nothing in the document refers to yet. */
TOVK_API PDNameTree PDNameTreeNew(PDDoc doc);
/* Takes a dictionary as the root of a tree; nothing is checked. */
TOVK_API PDNameTree PDNameTreeFromKelObj(KelObj obj);
/* The root dictionary. */
TOVK_API KelObj PDNameTreeGetKelObj(PDNameTree tree);
/* Whether the root is a dictionary. */
TOVK_API BXBool PDNameTreeIsValid(PDNameTree tree);
/* Whether both have the same root. */
TOVK_API BXBool PDNameTreeEqual(PDNameTree a, PDNameTree b);
/* Returns whether the tree has a key of exactly these bytes, and stores its value unless `value` is NULL. */
TOVK_API BXBool PDNameTreeGet(PDNameTree tree, const char* key, int32_t length, KelObj* value);
/* Adds a pair or replaces a value. `key` is a string object. Raises kBXErrBadParameter if `tree` is no
 * dictionary. */
TOVK_API void PDNameTreePut(PDNameTree tree, KelObj key, KelObj value);
/* Removes a pair. A missing key is not an error. Raises kBXErrBadParameter for an invalid tree. */
TOVK_API void PDNameTreeRemove(PDNameTree tree, const char* key, int32_t length);
/* Calls `procedure`, which may remove pairs, for each pair in the tree's order. Returns 0 when stopped. */
TOVK_API BXBool PDNameTreeEnum(PDNameTree tree, PDTreeEnumProc procedure, void* clientData);
/* Tells listeners of a pair that the caller added to the tree's objects itself. */
TOVK_API void PDNameTreeNotifyNameAdded(PDNameTree tree, KelObj key, KelObj value);
/* Tells listeners of a key that the caller removed from the tree's objects itself. */
TOVK_API void PDNameTreeNotifyNameRemoved(PDNameTree tree, KelObj key);

/* Returns a new empty tree, which nothing in the document refers to yet. */
TOVK_API PDNumTree PDNumTreeNew(PDDoc doc);
/* Takes a dictionary as the root of a tree; nothing is checked. */
TOVK_API PDNumTree PDNumTreeFromKelObj(KelObj obj);
/* The root dictionary. */
TOVK_API KelObj PDNumTreeGetKelObj(PDNumTree tree);
/* Whether the root is a dictionary. */
TOVK_API BXBool PDNumTreeIsValid(PDNumTree tree);
/* Whether both have the same root. */
TOVK_API BXBool PDNumTreeEqual(PDNumTree a, PDNumTree b);
/* Returns whether the tree has the key, and stores its value unless `value` is NULL. */
TOVK_API BXBool PDNumTreeGet(PDNumTree tree, int32_t key, KelObj* value);
/* Adds a pair or replaces a value. Raises as PDNameTreePut. */
TOVK_API void PDNumTreePut(PDNumTree tree, int32_t key, KelObj value);
/* Removes a pair. A missing key is not an error. Raises kBXErrBadParameter for an invalid tree. */
TOVK_API void PDNumTreeRemove(PDNumTree tree, int32_t key);
/* Calls `procedure`, which may remove pairs, for each pair in the tree's order. Returns 0 when stopped. */
TOVK_API BXBool PDNumTreeEnum(PDNumTree tree, PDTreeEnumProc procedure, void* clientData);

/* A tree of the catalog's Names dictionary, such as Dests, EmbeddedFiles or JavaScript; the null object when
 * there is none. */
TOVK_API PDNameTree PDDocGetNameTree(PDDoc doc, BXAtom name);
/* Like PDDocGetNameTree, but creates the tree when there is none. */
TOVK_API PDNameTree PDDocCreateNameTree(PDDoc doc, BXAtom name);
/* Takes a tree out of the Names dictionary. A missing tree is not an error. */
TOVK_API void PDDocRemoveNameTree(PDDoc doc, BXAtom name);

#endif
