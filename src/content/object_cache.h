/* The per-document cache that maps between PDE objects and KelObjs.
 *
 * It records which PDE object wraps each resource, so that a font parsed on two pages is one PDEFont, and
 * which resources of other documents have been copied in, so that each is copied once. A copy is not used
 * again after it or its original was changed, or anything that they refer to. The cache holds no references:
 * an object removes itself when it is destroyed. */
#pragma once

#include <functional>

#include "content/object.h"

namespace tovk {

/* The character codes of a font that a document's text uses: maps each code to its length in bytes. */
using PDEFontCodeUse = Map<uint32_t, uint8_t>;

struct PDEObjCache {
  struct Known {
    KelObj obj;
    uint64_t checkedAt; /* the value of `lastChange` up to which `obj` is known to be a true copy */
  };

  /* Keyed by object identity and type, since a file may use one object as two kinds of resource. */
  Map<std::pair<uint64_t, PDEType>, PDEObject> kelToPDE;
  HashMap<PDEObject, Known> pdeToKel;
  /* The objects that setters have changed, by KelObjIdentity. The changes of a thread are numbered. */
  HashMap<uint64_t, uint64_t> changedAt;
  uint64_t lastChange = 0;
  /* The used codes of each font whose widths, ToUnicode CMap or font program are still to be written. */
  HashMap<PDEObject, PDEFontCodeUse> fontCodeUse;
  /* The dictionaries of new fonts whose program was still to be embedded when they came into the document, by
   * their identity. */
  Map<uint64_t, KelObj> fontsToEmbed;
};

/* Empties the cache, except for the fonts in `fontCodeUse`: their pending work can still be done later. */
void PDEObjCacheReset(PDEObjCache& cache);
/* Removes the entries for whose KelObj `isGone` returns true. */
void PDEObjCacheForget(PDEObjCache& cache, const std::function<bool(KelObj)>& isGone);

/* Returns the PDE object of `type` that wraps `obj`, or null. */
PDEObject PDEObjCacheLookup(KelObj obj, PDEType type);
/* Returns all PDE objects that wrap `obj`, of any type. */
Vector<PDEObject> PDEObjCacheLookupAll(KelObj obj);
/* Returns the KelObj that stands for `object` in `doc`: the wrapped original or a copy of it. Returns the
 * null object if there is none, or if it has been destroyed. */
KelObj PDEObjCacheGetKelObj(KelDoc doc, PDEObject object);
/* Records that `object` wraps `obj`. An existing entry for `obj` is kept. Does nothing if `obj` has no
 * document. */
void PDEObjCacheInsert(KelObj obj, PDEObject object);
/* Records that `copy` is a copy of the KelObj that `object` wraps. Only PDEObjCacheGetKelObj finds this
 * entry; PDEObjCacheLookup(copy) does not return `object`. */
void PDEObjCacheInsertCopy(KelObj copy, PDEObject object);
/* Removes the copies from before a change of what `object` wraps. Call this before `object` wraps something
 * in another document, where that change is not known. */
void PDEObjCacheForgetOldCopies(PDEObject object);
/* Whether a document other than `doc` and the scratch document has a copy of the KelObj that `object` wraps.
 */
bool PDEObjCacheIsCopiedElsewhere(PDEObject object, KelDoc doc);
/* `copy` wraps a copy of what `object` wraps. Lets the KelObjs that stand for `object` in any document stand
 * for `copy` too, so that it needs no copies of its own there. */
void PDEObjCacheShareCopies(PDEObject object, PDEObject copy);
/* Records that a setter has changed `obj`. */
void PDEObjCacheNoteChange(KelObj obj);
/* Removes `object`, which is being destroyed, from the caches of all documents. */
void PDEObjCachePurgeObject(PDEObject object) noexcept;

/* Returns the codes of the font that `doc` uses. Null unless the font was made from a system font and has
 * been copied into `doc` or used there. */
PDEFontCodeUse* PDEFontCodeUseGetTable(KelDoc doc, PDEObject font);
PDEFontCodeUse& PDEFontCodeUseRegister(KelDoc doc, PDEObject font);
/* Counts the codes that `source` uses as used in `target` too, since something that shows them, such as a
 * form XObject, is being copied there. Does nothing for an object that is not a new font. */
void PDEFontCodeUseAdopt(KelDoc source, KelDoc target, PDEObject font);

}  // namespace tovk
