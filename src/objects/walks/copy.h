/* Copying objects, with what they refer to, inside a document or into another one (KelObjCopy and related
 * functions).
 *
 * A copy is created empty and filled later from a work list. So cyclic references find the copy under
 * construction, every object is copied once, and depth costs no stack. */
#pragma once

#include "objects/value.h"

namespace tovk {

/* The answer of the `decide` callback: what the copy holds where the source has an indirect reference. */
enum KelCopyAnswer : int32_t {
  kelCopyNull,     /* the null object */
  kelCopyObject,   /* a copy of the referenced object */
  kelCopyRemember, /* like kelCopyReplace, and `remembered` is called for this reference at the end */
  kelCopyReplace   /* the object that `decide` stored in `*replacement` */
};

/* Callbacks that steer a copy; each may be null. `parent` is the dictionary or array that holds a
 * reference. In a dictionary, `key` is the entry's key and `index` counts the entries from 0. In an array,
 * `key` is null and `index` is that of the element. */
struct KelCopyOptions {
  int32_t (*decide)(void* clientData, KelObj child, KelObj parent, KelObj key, int32_t index, KelDoc target,
                    KelObj* replacement);
  /* Called for each indirect object that is copied, before the copy is filled. */
  void (*copied)(void* clientData, KelObj source, KelObj copy);
  void (*remembered)(void* clientData, KelObj parentCopy, KelObj parent, KelObj key, int32_t index);
};

/* Copies an object into `target`, as `options` direct. C linkage: plug-ins call it through an HFT. */
extern "C" KelObj KelObjCopyToDoc(KelObj obj, KelDoc target, const KelCopyOptions* options, void* clientData);
/* Copies the object and its direct contents; references become null. Nothing in the library calls it. */
KelObj KelObjCopyToDocSimple(KelObj obj, KelDoc target);

}  // namespace tovk
