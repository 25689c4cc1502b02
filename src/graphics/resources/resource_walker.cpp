/*
 * Walks the resource graph of a PDF by recursion through virtual methods, so that a subclass sees
 * each object in its role. Control goes from the page tree to pages, on to resource dictionaries,
 * and through EnumResource to the method for the kind, which may lead to further dictionaries. The
 * methods for single resources descend through enter(), which keeps the depth and the set of
 * visited objects and confines damage to one object. EnumResourcesDict has its own guard, the
 * stack of open dictionaries. `stopped` is tested between steps as well as in enter(), because an
 * override runs before enter() can see the flag.
 */
#include "graphics/resources/resource_walker.h"

#include "document/globals.h"
#include "objects/dictionary.h"
#include "objects/walks/guarded_walks.h"
#include "support/limits.h"

namespace tovk {
namespace {

// ProcSet is not listed, so EnumResourcesDict reaches its ProcSet branch only for a subclass whose
// GetCategories() adds it.
constexpr BXAtom categories[] = {atoms::ExtGState, atoms::ColorSpace, atoms::Pattern,   atoms::Shading,
                                 atoms::XObject,   atoms::Font,       atoms::Properties};

/* Returns a key that is equal for all handles to one object; their cached type fields may differ. */
uint64_t identityOf(KelObj object) {
  // For an indirect object just the generation and the value count; the type is set to
  // kelReference and the flag to 1. A direct object keeps all its bits.
  return std::bit_cast<uint64_t>(object.indirect ? KelObj{kelReference, 1, object.generation, object.value}
                                                 : object);
}

KelObj newerOrOlder(KelObj dict, BXAtom newer, BXAtom older) {
  const KelObj value = KelDictGet(dict, newer);
  return isNull(value) ? KelDictGet(dict, older) : value;
}

bool isPage(KelObj node) {
  const BXAtom type = nameOf(node, atoms::Type);
  // A node without a Type is taken for a page if it has no Kids. With a Type, the name alone
  // decides.
  return type == BXAtomNull ? !KelDictKnown(node, atoms::Kids) : type == atoms::Page;
}

}  // namespace

bool KelResourceEnumerator::WasVisited(KelObj object) const {
  return visited_.contains(identityOf(object)) || isNull(object);
}

void KelResourceEnumerator::MarkVisited(KelObj object) { visited_.insert(identityOf(object)); }

// Returns normally, which swallows the error, if it is damage and original errors are not asked
// for; otherwise raises it again.
void KelResourceEnumerator::passOnUnlessDamage(BXErrorCode error) {
  require(isDamage(error) && !PDGetRaiseOriginalErrors(), error);
}

template <class Walk>
void KelResourceEnumerator::enter(KelObj object, Walk&& walk) {
  // This test comes before the marking, so an object refused for its depth can still be walked
  // when a shorter path reaches it.
  if (stopped || depth_ >= limits::nesting) return;
  ++depth_;
  const auto leave = onExit([&] { --depth_; });
  skippingDamage([&] {
    if (WasVisited(object)) return;
    // Marking comes before the walk, so a cycle ends at its second encounter: a form that lists
    // itself is entered once. The mark stays if the walk fails, and the object is not tried again.
    MarkVisited(object);
    walk();
  });
}

/* Calls `visit(key, value)` for the entries that are not null, for as long as it returns true. */
template <class Visit>
void KelResourceEnumerator::forEachEntry(KelObj dict, Visit&& visit) {
  if (!isDictOrStream(dict)) return;
  const KelDoc doc = KelObjGetDoc(dict);
  bool goOn = true;
  for (const KelDictItem& item : KelDictItems(dict)) {
    if (stopped || !goOn) return;
    skippingDamage([&] {
      // If `visit` raises for a damaged entry, the assignment does not happen: goOn is still true
      // and the next entry follows.
      if (!isNull(item.value)) goOn = visit(KelNameFromKey(doc, item.key), item.value);
    });
  }
}

/* ---- Documents, pages, annotations ---- */

void KelResourceEnumerator::EnumDocument(KelDoc doc) {
  const KelObj catalog = KelDocGetRoot(doc);
  // Guarded by itself, so that damage in the default resources does not keep the pages from being
  // walked.
  skippingDamage([&] { EnumResourcesDict(entryOf(entryOf(catalog, atoms::AcroForm), atomFromText("DR"))); });
  // The callback handles one node: a page is a leaf and goes to EnumPage, another dictionary hands
  // over its Kids. Damage in a node costs that node, not the rest of the tree.
  walkTree(entryOf(catalog, atoms::Pages), [&](KelObj node, Vector<KelObj>& kids) {
    skippingDamage([&] {
      if (stopped || !isDict(node)) return;
      if (isPage(node)) return EnumPage(node);
      for (KelObj kid : elementsOf(KelDictGet(node, atoms::Kids))) kids.push_back(kid);
    });
    return !stopped;
  });
}

void KelResourceEnumerator::EnumPage(KelObj page) {
  enter(page, [&] {
    // Without this inner guard, damage met while looking up the inherited Resources would reach
    // the guard in enter() and cost the page its group and annotations too.
    skippingDamage([&] { EnumResourcesDict(KelDictGetInherited(page, atoms::Resources)); });
    if (!stopped) enumGroupOf(page);
    if (!stopped) enumAnnotsOf(page);
  });
}

bool KelResourceEnumerator::skipsList(KelObj list, BXAtom key) {
  // Asking also records the list, so ask once per encounter. The key is recorded with it: a
  // dictionary that serves as both Font and XObject is still walked for each.
  return eachListOnce && KelObjHasEntry(list) && !visitedLists_.emplace(identityOf(list), key).second;
}

void KelResourceEnumerator::enumAnnotsOf(KelObj page) {
  const KelObj annotations = KelDictGet(page, atoms::Annots);
  if (skipsList(annotations, atoms::Annots)) return;
  for (KelObj annotation : elementsOf(annotations))
    if (!stopped) skippingDamage([&] { EnumAnnot(annotation); });
}

void KelResourceEnumerator::EnumAnnot(KelObj annotation) {
  const auto enumState = [&](KelObj, KelObj form) {
    EnumForm(form);
    return true;
  };
  const KelObj appearances = entryOf(annotation, atoms::AP);
  for (BXAtom key : {atoms::N, atoms::R, atoms::D}) {
    const KelObj appearance = entryOf(appearances, key);
    // An appearance is either a form stream or a dictionary from state names to forms, such as Off
    // and Yes of a check box.
    if (isDict(appearance)) forEachEntry(appearance, enumState);
    if (isStream(appearance) && !stopped) EnumForm(appearance);
  }
  if (nameOf(annotation, atoms::Subtype) != atoms::Widget) return;
  const KelObj characteristics = entryOf(annotation, atomFromText("MK"));
  for (BXAtom key : {atoms::I, atoms::RI, atomFromText("IX")})
    if (const KelObj icon = entryOf(characteristics, key); !isNull(icon) && !stopped) EnumForm(icon);
}

/* ---- Resources dictionaries ---- */

std::span<const BXAtom> KelResourceEnumerator::GetCategories() const { return categories; }

// The dictionary is not marked as visited. Two pages that share one have it walked twice, unless
// eachListOnce skips its categories, while enter() still descends into each object just once.
void KelResourceEnumerator::EnumResourcesDict(KelObj resources) {
  /* Skip a resource dictionary that is already being walked. Thousands of forms may have as their
   * Resources the very dictionary that lists them; the outer walk already visits all of its entries. */
  if (std::ranges::count(openResources_, identityOf(resources)) > 0) return;
  openResources_.push_back(identityOf(resources));
  const auto leave = onExit([&] { openResources_.pop_back(); });
  for (BXAtom category : GetCategories()) {
    if (stopped) return;
    const KelObj entries = entryOf(resources, category);
    if (skipsList(entries, category)) continue;
    // ProcSet is an array of names, so each name serves as both key and value. The forEachEntry
    // call below then finds no dictionary and does nothing.
    if (category == atoms::ProcSet)
      for (KelObj name : elementsOf(entries))
        if (stopped || !EnumResource(name, name, category, entries)) break;
    forEachEntry(entries,
                 [&](KelObj key, KelObj value) { return EnumResource(key, value, category, entries); });
  }
}

bool KelResourceEnumerator::EnumResource(KelObj key, KelObj value, BXAtom category, KelObj categoryDict) {
  switch (category) {
    case atoms::ColorSpace: EnumColorSpace(key, value); break;
    case atoms::ExtGState: EnumExtGState(value); break;
    case atoms::Font: EnumFont(key, value); break;
    case atoms::Pattern: EnumPattern(value); break;
    case atoms::ProcSet: EnumProcSet(key); break;
    case atoms::Shading: EnumShading(value); break;
    case atoms::XObject: {
      const BXAtom subtype = KelNameValue(KelDictGet(value, atoms::Subtype));
      if (subtype == atoms::Image) EnumImage(value);
      if (subtype == atoms::Form) EnumForm(value);
      break;
    }
    case atoms::Properties:
      EnumProperties(key, value, categoryDict);
      forEachEntry(value, [&](KelObj property, KelObj content) {
        EnumPropertyEntry(property, content);
        return true;
      });
      break;
  }
  return !stopped;
}

void KelResourceEnumerator::EnumProcSet(KelObj) {}
void KelResourceEnumerator::EnumProperties(KelObj, KelObj, KelObj) {}
void KelResourceEnumerator::EnumPropertyEntry(KelObj, KelObj) {}

/* ---- Single resources ---- */

void KelResourceEnumerator::EnumColorSpace(KelObj, KelObj space) {
  enter(space, [&] {
    if (!isArray(space)) return;
    const BXAtom family = KelNameValue(KelArrayGet(space, 0));
    // The base space of Indexed and the underlying space of Pattern are both element 1. Pattern
    // needs the length test because [/Pattern] is valid without one.
    if (family == atoms::Indexed || (family == atoms::Pattern && KelArrayLength(space) >= 2))
      EnumColorSpace(kelNullObj, KelArrayGet(space, 1));
    // In these two families element 2 is the alternate space, 3 the tint transform and, for
    // DeviceN, 4 the attributes with the Colorants. The Colorants go through EnumResource, so that
    // overrides see them under their names.
    if (family != atoms::Separation && family != atoms::DeviceN) return;
    EnumColorSpace(kelNullObj, KelArrayGet(space, 2));
    if (!stopped) EnumFunction(KelArrayGet(space, 3), ResKind::tintTransform);
    if (family == atoms::DeviceN)
      forEachEntry(entryOf(KelArrayGet(space, 4), atoms::Colorants), [&](KelObj key, KelObj value) {
        return EnumResource(key, value, atoms::ColorSpace, space);
      });
  });
}

void KelResourceEnumerator::EnumExtGState(KelObj state) {
  const auto enumFunction = [&](KelObj function, ResKind kind) {
    if (!stopped && !isNull(function)) EnumFunction(function, kind);
  };
  enter(state, [&] {
    enumFunction(newerOrOlder(state, atoms::BG2, atoms::BG), ResKind::blackGeneration);
    enumFunction(newerOrOlder(state, atoms::UCR2, atoms::UCR), ResKind::undercolorRemoval);
    // One function may serve all components, or an array may give one for each; at most its first
    // four elements are visited.
    const KelObj transfer = newerOrOlder(state, atoms::TR2, atoms::TR);
    if (!isArray(transfer)) enumFunction(transfer, ResKind::transferFunction);
    for (int32_t i = 0; i < std::min(lengthOf(transfer), 4); ++i)
      enumFunction(KelArrayGet(transfer, i), ResKind::transferFunction);
    if (const KelObj halftone = KelDictGet(state, atoms::HT); !stopped && !isNull(halftone))
      EnumHalftone(halftone);
    if (const KelObj mask = dictOf(state, atoms::SMask); !stopped && !isNull(mask))
      EnumForm(KelDictGet(mask, atoms::G));
    const KelObj fontAndSize = KelDictGet(state, atoms::Font);
    if (!stopped && lengthOf(fontAndSize) > 0) EnumFont(kelNullObj, KelArrayGet(fontAndSize, 0));
  });
}

void KelResourceEnumerator::EnumFont(KelObj, KelObj font) {
  enter(font, [&] {
    // Only Type 3 fonts draw their glyphs with content streams, which can use resources of the
    // font or of their own.
    if (KelNameValue(KelDictGet(font, atoms::Subtype)) != atoms::Type3) return;
    EnumResourcesDict(KelDictGet(font, atoms::Resources));
    forEachEntry(KelDictGet(font, atoms::CharProcs), [&](KelObj, KelObj procedure) {
      EnumResourcesDict(entryOf(procedure, atoms::Resources));
      return true;
    });
  });
}

void KelResourceEnumerator::EnumForm(KelObj form) {
  enter(form, [&] {
    EnumResourcesDict(KelDictGet(form, atoms::Resources));
    if (!stopped) enumGroupOf(form);
  });
}

void KelResourceEnumerator::enumGroupOf(KelObj owner) {
  const KelObj group = entryOf(owner, atoms::Group);
  if (nameOf(group, atoms::S) == atoms::Transparency) EnumGroup(group);
}

void KelResourceEnumerator::EnumGroup(KelObj group) {
  enter(group, [&] {
    if (const KelObj space = KelDictGet(group, atoms::CS); !isNull(space)) EnumColorSpace(kelNullObj, space);
  });
}

void KelResourceEnumerator::EnumFunction(KelObj function, ResKind kind) {
  constexpr int32_t stitching = 3;
  enter(function, [&] {
    // Names such as Identity also get here, from TR for example, and have nothing to descend into.
    // The parts of a stitching function inherit `kind`: a TR function stitched from two parts
    // causes three calls with transferFunction.
    if (!isDictOrStream(function) || KelIntegerValue(KelDictGet(function, atoms::FunctionType)) != stitching)
      return;
    for (KelObj part : elementsOf(KelDictGet(function, atoms::Functions)))
      if (!stopped) EnumFunction(part, kind);
  });
}

void KelResourceEnumerator::EnumHalftone(KelObj halftone) {
  constexpr int32_t spotScreen = 1, perColorant = 5;
  enter(halftone, [&] {
    if (!isDictOrStream(halftone)) return;
    if (const KelObj transfer = KelDictGet(halftone, atoms::TransferFunction); !isNull(transfer))
      EnumFunction(transfer, ResKind::transferFunction);
    const int32_t type = KelIntegerValue(KelDictGet(halftone, atoms::HalftoneType));
    if (type == spotScreen && !stopped)
      EnumFunction(KelDictGet(halftone, atoms::SpotFunction), ResKind::spotFunction);
    // Each colorant's halftone is an entry of the dictionary itself. Entries such as HalftoneType,
    // which hold numbers or names, fail the type test.
    if (type == perColorant)
      forEachEntry(halftone, [&](KelObj, KelObj value) {
        if (isDictOrStream(value)) EnumHalftone(value);
        return true;
      });
  });
}

void KelResourceEnumerator::EnumImage(KelObj image) {
  enter(image, [&] {
    if (const KelObj space = KelDictGet(image, atoms::ColorSpace); !isNull(space))
      EnumColorSpace(kelNullObj, space);
    if (!stopped) enumAlternatesOf(image);
    if (const KelObj mask = KelDictGet(image, atoms::SMask); !stopped && !isNull(mask)) EnumImage(mask);
  });
}

void KelResourceEnumerator::enumAlternatesOf(KelObj image) {
  for (KelObj alternate : elementsOf(KelDictGet(image, atoms::Alternates)))
    if (!stopped) EnumImage(entryOf(alternate, atoms::Image));
}

void KelResourceEnumerator::EnumPattern(KelObj pattern) {
  constexpr int32_t tiling = 1, shading = 2;
  enter(pattern, [&] {
    const int32_t type = KelIntegerValue(KelDictGet(pattern, atoms::PatternType));
    if (type == tiling) EnumResourcesDict(KelDictGet(pattern, atoms::Resources));
    if (type != shading) return;
    EnumShading(KelDictGet(pattern, atoms::Shading));
    if (const KelObj state = KelDictGet(pattern, atoms::ExtGState); !stopped && !isNull(state))
      EnumExtGState(state);
  });
}

void KelResourceEnumerator::EnumShading(KelObj shading) {
  enter(shading, [&] {
    EnumColorSpace(kelNullObj, KelDictGet(shading, atoms::ColorSpace));
    const KelObj function = KelDictGet(shading, atoms::Function);
    if (stopped || isNull(function)) return;
    if (!isArray(function)) EnumFunction(function, ResKind::shadingFunction);
    for (KelObj element : elementsOf(function)) EnumFunction(element, ResKind::shadingFunction);
  });
}

}  // namespace tovk
