/* Finds the structure elements that have user properties, and lists their properties. */
#include "tovk/pds/user_properties.h"

#include <charconv>

#include "document/document.h"
#include "document/metadata/xmp_values.h"
#include "document/structure/attributes.h"
#include "document/structure/kids.h"
#include "document/structure/parent_tree.h"
#include "document/structure/values.h"
#include "document/text_strings.h"
#include "objects/names.h"
#include "tovk/pds/tree_root.h"

namespace tovk {
namespace {

// Finds user properties by collecting an element's attribute objects whose owner is
// UserProperties, then reading the property dictionaries in their P arrays. That collection
// decides both whether an element counts as having properties and what the enumerators report, so
// the two agree on the source. The tree root is accepted as a starting point but has no properties
// itself. Callbacks steer the walks: a false result ends the enumeration.
void checkElementOrRoot(KelObj node) {
  if (!isStructTreeRoot(node)) PDSElementCheck(node);
}

/* The attribute objects owned by UserProperties: the element's own, then those of its classes. */
Vector<KelObj> propertyAttributesOf(KelObj element) {
  Vector<KelObj> found;
  if (isStructTreeRoot(element)) return found;
  auto consider = [&](KelObj attributes) {
    if (isDict(attributes) && nameOf(attributes, atoms::O) == atomFromText("UserProperties"))
      found.push_back(attributes);
  };
  for (const RevisedValue& own : revisedValuesOf(element, atoms::A)) consider(own.value);
  // Without a tree root or ClassMap this is the null object, and only the element's own attributes
  // can be found.
  const KelObj classMap = dictOf(PDSKelDocGetStructTreeRoot(KelObjGetDoc(element)), atoms::ClassMap);
  Set<BXAtom> classes;
  for (const RevisedValue& listed : revisedValuesOf(element, atoms::C)) {
    // The set lets a class that is listed twice, for instance under two revisions, contribute its
    // attributes once. Entries that are not names are ignored.
    if (!isName(listed.value) || !classes.insert(KelNameValue(listed.value)).second) continue;
    const BXAtom name = KelNameValue(listed.value);
    // One class can stand for several attribute objects, and each of them is tested for its owner.
    for (int32_t i = 0; i < PDSDictCountValues(classMap, name); ++i)
      consider(PDSDictGetNthValue(classMap, name, i));
  }
  return found;
}

bool hasUserProperties(KelObj element) { return !propertyAttributesOf(element).empty(); }

// Returns false only if the visitor stopped the enumeration; an element without properties gives
// true.
template <class Visit>
bool enumProperties(PDSElement element, bool includeHidden, Visit&& visit) {
  checkElementOrRoot(element);
  for (KelObj attributes : propertyAttributesOf(element)) {
    for (KelObj property : elementsOf(entryOf(attributes, atoms::P))) {
      // A missing H, or one that is not a boolean, counts as visible.
      const bool hidden = asBoolean(entryOf(property, atoms::H)).value_or(false);
      // The order of the tests matters: damaged and hidden entries are passed over before the
      // visitor is called, so they cannot end the enumeration.
      if (isDict(property) && (includeHidden || !hidden) && !visit(property)) return false;
    }
  }
  return true;
}

template <class... NumberAndFormat>
BXText textFromNumber(NumberAndFormat... arguments) {
  // Enough for both uses: a 64-bit integer takes at most 20 characters, and a real with 7
  // significant digits takes fewer.
  char digits[32];
  return textFromUTF8({digits, std::to_chars(digits, std::end(digits), arguments...).ptr});
}

BXText PDSKelValueToText(KelObj value) {
  constexpr int FormatDoubleDigits = 7;
  switch (KelObjGetType(value)) {
    case KelTypeInteger: return textFromNumber(KelInteger64Value(value));
    case KelTypeReal:
      // General format drops trailing zeros and turns to an exponent for large values: 0.5 stays
      // 0.5, 1234567.8 becomes 1234568, and 12345678 becomes 1.234568e+07.
      return textFromNumber(KelFloatValue(value), std::chars_format::general, FormatDoubleDigits);
    case KelTypeBoolean: return textFromUTF8(KelBooleanValue(value) ? "true" : "false");
    case KelTypeName: return textFromUTF8(KelNameGetString(value));
    // Containers are shown as fixed placeholders; their contents are not expanded.
    case KelTypeDict: return textFromUTF8("<< ... >>");
    case KelTypeArray: return textFromUTF8("[ ... ]");
    case KelTypeStream: return textFromUTF8("<< ... >> ...");
    default: return textFromString(value);
  }
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXBool PDDocHasUserProperties(PDDoc doc) {
  return edge([&] {
    const KelObj markInfo = dictOf(checked(doc).catalog, atoms::MarkInfo);
    // Reports the flag in the catalog's MarkInfo without searching the tree, so it can differ from
    // what the enumeration finds. A missing or non-boolean flag is false.
    return asBoolean(entryOf(markInfo, atomFromText("UserProperties"))).value_or(false);
  });
}

BXBool PDSElementHasUserProperties(PDSElement element) {
  return edge([&] {
    checkElementOrRoot(element);
    return hasUserProperties(element);
  });
}

PDSElement PDSElementFindAncestorWithUserProperties(PDSElement element) {
  return edge([&] {
    checkElementOrRoot(element);
    if (isStructTreeRoot(element) || isNull(PDSKelDocGetStructTreeRoot(KelObjGetDoc(element))))
      return kelNullObj;
    return findUpward(element, [&](KelObj node) {
      // The element itself is excluded, so one with its own properties still gets the next one
      // above it.
      if (!KelObjEqual(node, element) && hasUserProperties(node)) return true;
      // P is the parent link here, not the property array. A missing link is accepted, but one
      // that is no dictionary raises badStructure instead of passing for the top of the tree.
      require(!KelDictKnown(node, atoms::P) || isDict(KelDictGet(node, atoms::P)), err::badStructure);
      return false;
    });
  });
}

BXBool PDDocEnumElementsWithUserProperties(PDDoc doc, PDSUserPropertiesElementProc procedure,
                                           void* clientData) {
  return edge([&] {
    requireArgument(procedure);
    PDSTreeRoot root;
    // No structure tree means nothing to report, which counts as a completed enumeration.
    if (!PDDocGetStructTreeRoot(doc, &root)) return true;
    /* For each depth of the walk, the nearest ancestor with user properties. */
    Vector<KelObj> ancestors{kelNullObj};
    return walkKids(root, [&](const StructKid& kid, const KidPlace& place) {
      if (kid.kind != KidKind::element) return WalkStep::skip;
      // Cuts off what earlier siblings and their descendants pushed, leaving the parent's entry
      // last. A kid at depth 2 keeps three entries, the third pushed by its parent at depth 1.
      ancestors.resize(place.depth + 1);
      const KelObj ancestor = ancestors.back();
      const bool hasOwn = hasUserProperties(kid.value);
      // An element without properties passes on its ancestor's entry, so its kids still find the
      // nearest one above.
      ancestors.push_back(hasOwn ? kid.value : ancestor);
      return hasOwn && !procedure(kid.value, ancestor, clientData) ? WalkStep::stop : WalkStep::enter;
    });
  });
}

BXBool PDSElementEnumKidsWithUserProperties(PDSElement element, PDSUserPropertiesElementProc procedure,
                                            void* clientData) {
  return edge([&] {
    requireArgument(procedure);
    // One ancestor serves all calls: the walk does not go below a reported kid, so no other
    // element with properties lies between.
    const KelObj ancestor =
        PDSElementHasUserProperties(element) ? element : PDSElementFindAncestorWithUserProperties(element);
    return walkKids(element, [&](const StructKid& kid, const KidPlace&) {
      if (kid.kind != KidKind::element || !hasUserProperties(kid.value)) return WalkStep::enter;
      // Skipping leaves the descendants of a reported kid out, unlike the walk over the whole
      // document, which enters them.
      return procedure(kid.value, ancestor, clientData) ? WalkStep::skip : WalkStep::stop;
    });
  });
}

BXBool PDSElementEnumUserPropertiesAsKelObj(PDSElement element, PDSUserPropertyDictProc procedure,
                                            void* clientData, BXBool includeHidden) {
  return edge([&] {
    requireArgument(procedure);
    return enumProperties(element, includeHidden,
                          [&](KelObj property) { return procedure(property, clientData); });
  });
}

BXBool PDSElementEnumUserPropertiesAsText(PDSElement element, PDSUserPropertyTextProc procedure,
                                          void* clientData, BXBool includeHidden) {
  return edge([&] {
    requireArgument(procedure);
    return enumProperties(element, includeHidden, [&](KelObj property) {
      // The formatted text in F takes precedence over the raw value in V whenever the key is
      // present.
      const BXAtom valueKey = KelDictKnown(property, atoms::F) ? atoms::F : atoms::V;
      // The holders keep both texts alive during the callback, so a procedure that needs them
      // later must copy them.
      const TextHolder name(PDSKelValueToText(KelDictGet(property, atoms::N)));
      const TextHolder value(PDSKelValueToText(KelDictGet(property, valueKey)));
      return procedure(name.get(), value.get(), clientData);
    });
  });
}
