/* Sharing between PDE objects and the objects of documents.
 *
 * Each document knows which PDE object stands for each of its resources, so that a font parsed on two pages
 * is one PDEFont, and which copies it has got of other documents' resources, so that each is copied once. The
 * cache holds no references: an object takes itself out when it is destroyed. */
#pragma once

#include "content/object.h"

namespace tovk {

/* The codes that a document's text uses of a font, right-aligned, each with its length in bytes. */
using PDEFontCodeUse = Map<uint32_t, uint8_t>;

struct PDEObjCache {
  /* By the identity of the object. A file may use one object as two kinds of resource. */
  Map<std::pair<uint64_t, PDEType>, PDEObject> kelToPDE;
  HashMap<PDEObject, KelObj> pdeToKel;
  /* Of fonts whose widths, ToUnicode CMap or program are still to be written. */
  HashMap<PDEObject, PDEFontCodeUse> fontCodeUse;
};

/* Null when there is none. */
PDEObject PDEObjCacheLookup(KelObj obj, PDEType type);
/* All that stand for `obj`, of whatever type. */
Vector<PDEObject> PDEObjCacheLookupAll(KelObj obj);
/* What `doc` has for the object; the null object when it has nothing, or no longer has it. */
KelObj PDEObjCacheGetKelObj(KelDoc doc, PDEObject object);
/* The first object that is entered for `obj` stays. Nothing happens for a value without a document. */
void PDEObjCacheInsert(KelObj obj, PDEObject object);
/* Notes a copy, but lets a look-up of the copy make an object of its own. */
void PDEObjCacheInsertCopy(KelObj copy, PDEObject object);
/* In all documents, or in all but one. */
void PDEObjCachePurgeObject(PDEObject object, KelDoc except = nullptr) noexcept;

/* Null unless the font was copied into `doc` while it had work pending. */
PDEFontCodeUse* PDEFontCodeUseGetTable(KelDoc doc, PDEObject font);
PDEFontCodeUse& PDEFontCodeUseRegister(KelDoc doc, PDEObject font);

}  // namespace tovk
