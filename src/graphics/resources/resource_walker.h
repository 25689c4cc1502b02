/* Visits all resources reachable from a document, a page or a single resource.
 *
 * There is one virtual method for each kind of object. A subclass overrides those it needs, and calls the
 * base method to descend. An override is called every time its object is encountered, also with the null
 * object for a missing entry; the base method descends into an object only once. Damage in a resource ends
 * the walk of that resource alone. The depth is limited to limits::nesting. */
#pragma once

#include <span>

#include "graphics/resources/resource_kinds.h"
#include "objects/value.h"
#include "support/memory.h"

namespace tovk {

class KelResourceEnumerator : public BXAlloc {
 public:
  virtual ~KelResourceEnumerator() = default;

  /* The default resources of the interactive form, then the pages in order. */
  virtual void EnumDocument(KelDoc doc);
  virtual void EnumPage(KelObj page);
  /* All appearances, and the icons of a widget. */
  virtual void EnumAnnot(KelObj annotation);
  virtual void EnumResourcesDict(KelObj resources);
  /* Visits one entry of `categoryDict`; `key` is a name object. Returns false to skip the remaining
   * entries of `categoryDict`. */
  virtual bool EnumResource(KelObj key, KelObj value, BXAtom category, KelObj categoryDict);
  /* The categories that are walked, in order. */
  virtual std::span<const BXAtom> GetCategories() const;

  /* For a color space or font, `name` is the null object when it is part of another object, such as an image
   * or an ExtGState. */
  virtual void EnumColorSpace(KelObj name, KelObj space);
  virtual void EnumExtGState(KelObj state);
  virtual void EnumFont(KelObj name, KelObj font);
  virtual void EnumForm(KelObj form);
  virtual void EnumFunction(KelObj function, ResKind kind);
  virtual void EnumGroup(KelObj group);
  virtual void EnumHalftone(KelObj halftone);
  virtual void EnumImage(KelObj image);
  virtual void EnumPattern(KelObj pattern);
  virtual void EnumShading(KelObj shading);
  /* The base versions of these three do nothing. */
  virtual void EnumProcSet(KelObj key);
  virtual void EnumProperties(KelObj key, KelObj propertyList, KelObj categoryDict);
  virtual void EnumPropertyEntry(KelObj key, KelObj value);

  /* The null object always counts as visited. */
  bool WasVisited(KelObj object) const;
  void MarkVisited(KelObj object);

  bool stopped = false; /* set by a subclass to end the walk */

 protected:
  /* Set by a subclass to visit a resource category or an Annots array only once, even if many pages share
   * it. */
  bool eachListOnce = false;

  /* Runs `walk` and swallows a damaged-file error, unless PDGetRaiseOriginalErrors() is true. */
  template <class Walk>
  static void skippingDamage(Walk&& walk) {
    if (const BXErrorCode error = attempt(walk)) passOnUnlessDamage(error);
  }
  /* The steps of EnumPage and EnumImage that a subclass may override to visit fewer objects. */
  virtual void enumAnnotsOf(KelObj page);
  virtual void enumAlternatesOf(KelObj image);

 private:
  static void passOnUnlessDamage(BXErrorCode error);
  template <class Walk>
  void enter(KelObj object, Walk&& walk);
  template <class Visit>
  void forEachEntry(KelObj dict, Visit&& visit);
  void enumGroupOf(KelObj owner);
  bool skipsList(KelObj list, BXAtom key);

  HashSet<uint64_t> visited_;
  Set<std::pair<uint64_t, BXAtom>> visitedLists_;
  Vector<uint64_t> openResources_; /* dictionaries that are being walked */
  int depth_ = 0;
};

}  // namespace tovk
