/* Name trees and number trees. */
#ifndef TOVK_PD_TREES_H
#define TOVK_PD_TREES_H

#include "tovk/pd/types.h"

typedef BXBool (*PDTreeEnumProc)(KelObj key, KelObj value, void* clientData); /* 0 stops */

TOVK_API PDNameTree PDNameTreeNew(PDDoc doc);
TOVK_API PDNameTree PDNameTreeFromKelObj(KelObj obj);
TOVK_API KelObj PDNameTreeGetKelObj(PDNameTree tree);
TOVK_API BXBool PDNameTreeIsValid(PDNameTree tree);
TOVK_API BXBool PDNameTreeEqual(PDNameTree a, PDNameTree b);
TOVK_API BXBool PDNameTreeGet(PDNameTree tree, const char* key, int32_t length, KelObj* value);
TOVK_API void PDNameTreePut(PDNameTree tree, KelObj key, KelObj value);
TOVK_API void PDNameTreeRemove(PDNameTree tree, const char* key, int32_t length);
TOVK_API BXBool PDNameTreeEnum(PDNameTree tree, PDTreeEnumProc procedure, void* clientData);
TOVK_API void PDNameTreeNotifyNameAdded(PDNameTree tree, KelObj key, KelObj value);
TOVK_API void PDNameTreeNotifyNameRemoved(PDNameTree tree, KelObj key);

TOVK_API PDNumTree PDNumTreeNew(PDDoc doc);
TOVK_API PDNumTree PDNumTreeFromKelObj(KelObj obj);
TOVK_API KelObj PDNumTreeGetKelObj(PDNumTree tree);
TOVK_API BXBool PDNumTreeIsValid(PDNumTree tree);
TOVK_API BXBool PDNumTreeEqual(PDNumTree a, PDNumTree b);
TOVK_API BXBool PDNumTreeGet(PDNumTree tree, int32_t key, KelObj* value);
TOVK_API void PDNumTreePut(PDNumTree tree, int32_t key, KelObj value);
TOVK_API void PDNumTreeRemove(PDNumTree tree, int32_t key);
TOVK_API BXBool PDNumTreeEnum(PDNumTree tree, PDTreeEnumProc procedure, void* clientData);

/* The trees of the document's Names dictionary, by name: "Dests", "EmbeddedFiles", "JavaScript" ... */
TOVK_API PDNameTree PDDocGetNameTree(PDDoc doc, BXAtom name);
TOVK_API PDNameTree PDDocCreateNameTree(PDDoc doc, BXAtom name);
TOVK_API void PDDocRemoveNameTree(PDDoc doc, BXAtom name);

#endif
