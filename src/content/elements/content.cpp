/*
 * Keeps the tree that elements form: a content holds elements, and the containers and groups among
 * them hold further contents. Adding an element or setting a holder's content first runs nest(),
 * which passes a least depth downward and refuses cycles and excessive nesting. The walks for
 * boxes, copies, resources and marked-content observers recurse through the same tree and rely on
 * those limits. Client functions run inside edge() and check the content or group they are given
 * before using it.
 */
#include "content/elements/content.h"

#include "content/elements/marked_content.h"
#include "support/limits.h"

using namespace tovk;

namespace tovk {

// The elements are moved in without a call to nest(), and the depth stays 0. Putting the content
// into a holder later walks through it, because a holder's depth is at least 1.
ContentRef newContent(Vector<ElementRef> elements) {
  ContentRef content = PDEObjectCreate<PDEContentRec>();
  content->elements = std::move(elements);
  return content;
}

void PDEContentSetAttrsRaw(PDEContentRec& content, const PDEContentAttrs& attrs) {
  // An XUID for which no document is found counts as absent and clears the one held before.
  content.xuid = PDEKelObjGetDoc(attrs.XUID) ? PDEKelObjCreate(attrs.XUID) : nullptr;
  content.attrs = attrs;
}

void readDefaultSpaces(PDEContentRec& content, KelObj resources) {
  for (size_t i = 0; i < defaultSpaceNames.size(); ++i) {
    const KelObj space = entryOf(dictOf(resources, atoms::ColorSpace), defaultSpaceNames[i]);
    // colorSpaceOf() raises for anything but a name or array, so the family is tested first. A
    // missing or malformed entry leaves its slot as it was.
    if (familyOf(space) != BXAtomNull) content.defaultSpaces[i] = colorSpaceOf(space);
  }
}

namespace {

// The two overloads call each other: one goes from a content to the holders among its elements,
// the other from a holder to its content.
void nest(ContentHolder& holder, uint32_t depth, const void* outer);

/* Makes `depth` the least depth of the content and accordingly of all that it holds. `outer` is the content
 * or the holder that is to receive it. What is deep enough already cannot lead to `outer`, which is less
 * deep. */
void nest(PDEContentRec& content, uint32_t depth, const void* outer) {
  // Both conditions are tested before the early return, so a content that is already deep enough
  // is still compared with `outer` itself.
  require(&content != outer && depth <= limits::nesting);
  if (content.depth >= depth) return;
  // If something further down raises, each content still being walked gets its former depth back.
  // Otherwise the early return would later skip it as already done, although what it holds was
  // never finished.
  const auto undo = onFailure([&, before = content.depth] { content.depth = before; });
  content.depth = depth;
  // A content at depth 2 passes 3 to its holders, and their contents get 3 as well.
  for (const ElementRef& element : content.elements)
    if (ContentHolder* holder = element->holder()) nest(*holder, depth + 1, outer);
}

void nest(ContentHolder& holder, uint32_t depth, const void* outer) {
  // `outer` is compared by address, so a holder must be passed as a ContentHolder pointer, as
  // setContent() does. In a group that part need not start at the address of the element.
  require(&holder != outer);
  if (holder.content) nest(*holder.content, depth, outer);
  // Set last, so a failure in the content leaves the holder unchanged. A depth is raised here but
  // not lowered.
  holder.depth = std::max(holder.depth, depth);
}

}  // namespace

void ContentHolder::setContent(ContentRef replacement) {
  // Runs before the assignment, so a refused replacement leaves the old content in place. Null
  // skips the check and empties the holder.
  if (replacement) nest(*replacement, depth, this);
  content = std::move(replacement);
}

BXFixedRect PDEContentGetBBox(const PDEContentRec* content) {
  BXFixedRect box = emptyBox;
  if (!content) return box;
  for (const ElementRef& element : content->elements) box = unite(box, element->bbox());
  return box;
}

void PDEContentEnumResources(const PDEContentRec* content, PDEResourceVisitor& visitor) {
  if (!content) return;
  // A resource used by several elements is visited for each of them; a visitor that wants it once
  // must filter, as PDEContentGetResources() does.
  for (const ElementRef& element : content->elements) element->PDEElementEnumResources(visitor);
}

// Copies the elements, and through groups the contents inside them. Attributes, XUID, default
// spaces and inheritsState keep the values of a new content.
ContentRef copyContent(const PDEContentRec* content, uint32_t flags) {
  if (!content) return nullptr;
  ContentRef copy = newContent();
  // The copies are nested just as the originals are, so the depth is taken over and nest() need
  // not run.
  copy->depth = content->depth;
  for (const ElementRef& element : content->elements) copy->elements.push_back(element->copy(flags));
  return copy;
}

}  // namespace tovk

namespace {

/* Returns the entry of `content.defaultSpaces` for DefaultRGB, DefaultCMYK or DefaultGray; null for any
 * other name. */
ColorSpaceRef* defaultSpaceSlot(PDEContentRec& content, BXAtom name) {
  for (size_t i = 0; i < defaultSpaceNames.size(); ++i)
    if (defaultSpaceNames[i] == name) return &content.defaultSpaces[i];
  return nullptr;
}

/* Calls `set(value)` on the observer of each marked-content sequence in `content`, at any depth. */
void tellMCInfo(const PDEContentRec& content, void (PEMCInfoRec::*set)(KelObj), KelObj value) {
  for (const ElementRef& element : content.elements) {
    // The element is told before the walk enters it, so an enclosing sequence hears before those
    // inside it. Elements without an observer are entered too.
    if (const PDEMarkedContent* marked = asMarkedContent(*element); marked && marked->mcInfo)
      (marked->mcInfo.get()->*set)(value);
    if (const PDEContent inner = element->innerContent()) tellMCInfo(*inner, set, value);
  }
}

}  // namespace

void PDEContentRec::dump(const PDEDump& out) {
  String flags;
  if (attrs.flags & kPDESetCacheDevice) flags += "cachedevice ";
  if (attrs.flags & kPDESetCharWidth) flags += "charwidth ";
  if (attrs.flags & kPDEFormMatrix) flags += "form matrix ";
  out.print(this, "Content flags: %s\tNum elems: %zu", flags.empty() ? "none" : flags.c_str(),
            elements.size());
  for (const ElementRef& element : elements) out.nested(element.get());
}

PDEContent PDEContentCreate() {
  return edge([&] { return newContent().detach(); });
}

void PDEContentGetAttrs(PDEContent content, PDEContentAttrs* attrs, uint32_t size) {
  edge([&] {
    // Works on a local copy, because the XUID given out must come from `xuid` and not from the
    // stored attributes.
    PDEContentAttrs own = checked(content).attrs;
    own.XUID = content->xuid ? content->xuid->kelObj() : kelNullObj;
    giveRecord(own, attrs, size);
  });
}

int32_t PDEContentGetNumElems(PDEContent content) {
  return edge([&] { return static_cast<int32_t>(checked(content).elements.size()); });
}

PDEElement PDEContentGetElem(PDEContent content, int32_t index) {
  return edge([&] {
    const auto& elements = checked(content).elements;
    // An index out of range gives null and raises nothing; PDEContentRemoveElem() relies on this.
    return index >= 0 && index < std::ssize(elements) ? elements[static_cast<size_t>(index)].get() : nullptr;
  });
}

void PDEContentAddElem(PDEContent content, int32_t after, PDEElement element) {
  edge([&] {
    auto& elements = checked(content).elements;
    // Worked out first, so a bad index raises before any depth is changed.
    const auto position = static_cast<ptrdiff_t>(positionAfter(after, elements.size()));
    // Must precede the insertion: if the element is a group that holds this very content, nest()
    // meets `content` again and raises while the list is still unchanged.
    if (ContentHolder* holder = PDECheckElement(element).holder()) nest(*holder, content->depth + 1, content);
    elements.emplace(elements.begin() + position, element);
  });
}

void PDEContentRemoveElem(PDEContent content, int32_t index) {
  edge([&] {
    // The lookup also checks the content. An index out of range removes nothing.
    if (PDEContentGetElem(content, index)) content->elements.erase(content->elements.begin() + index);
  });
}

PDEColorSpace PDEContentGetDefaultColorSpace(PDEContent content, BXAtom name) {
  return edge([&] {
    const ColorSpaceRef* slot = defaultSpaceSlot(checked(content), name);
    // Null means either that the name is not one of the three or that no space is set for it.
    return slot ? slot->get() : nullptr;
  });
}

int32_t PDEContentSetDefaultColorSpace(PDEContent content, BXAtom name, PDEColorSpace space) {
  return edge([&] {
    ColorSpaceRef* slot = defaultSpaceSlot(checked(content), name);
    // A null space clears the entry. For an unknown name the space is not looked at, and the
    // result is 1.
    if (slot) *slot = checkedOrNull(space);
    return slot ? 0 : 1;
  });
}

// Returns how many different resources of the kind there are. A client can pass null for `objects`
// to get the count, then call again with room for that many.
int32_t PDEContentGetResources(PDEContent content, int32_t kind, PDEObject* objects) {
  return edge([&] {
    constexpr PDEType types[] = {kPDEFont, kPDEXObject, kPDEColorSpace};
    checked(content);
    require(kind >= 0 && kind < std::ssize(types));
    HashSet<PDEObject> found;
    PDEResourceVisitor visitor;
    visitor.visit = [&](PDEObjectRec& object) {
      // The type is tested before the insertion so that `found` counts this kind alone, and
      // `objects` comes last so that counting works without an array.
      if (object.type == types[kind] && found.insert(&object).second && objects) *objects++ = &object;
    };
    PDEContentEnumResources(content, visitor);
    return static_cast<int32_t>(found.size());
  });
}

void PDEContentSetPage(PDEContent content, KelObj page) {
  // The page goes to the observers present now and is not kept in the content, so elements added
  // later do not get it from this call.
  edge([&] { tellMCInfo(checked(content), &PEMCInfoRec::setPage, page); });
}

void PDEContentSetContainingStream(PDEContent content, KelObj stream) {
  edge([&] { tellMCInfo(checked(content), &PEMCInfoRec::setStream, stream); });
}

void PDEContentSetStreamOwner(PDEContent content, KelObj owner) {
  edge([&] { tellMCInfo(checked(content), &PEMCInfoRec::setStreamOwner, owner); });
}

/* ---- Groups ---- */

PDEContent PDEElementRec::innerContent() {
  const ContentHolder* const inner = holder();
  return inner ? inner->content.get() : nullptr;
}

BXFixedRect PDEGroupRec::bbox() { return PDEContentGetBBox(content.get()); }

ElementRef PDEGroupRec::copy(uint32_t flags) {
  // The temporary reference keeps the new group alive until completeCopy() has made the one that
  // is returned.
  return completeCopy(*PDEObjectCreate<PDEGroupRec>(copyContent(content.get(), flags)), flags);
}

void PDEGroupRec::PDEElementEnumResources(PDEResourceVisitor& visitor) {
  PDEElementRec::PDEElementEnumResources(visitor);
  PDEContentEnumResources(content.get(), visitor);
}

PDEGroup PDEGroupCreate() {
  return edge([&] { return PDEObjectCreate<PDEGroupRec>().detach(); });
}

PDEContent PDEGroupGetContent(PDEGroup group) {
  return edge([&] { return checked(group).content.get(); });
}

void PDEGroupSetContent(PDEGroup group, PDEContent content) {
  edge([&] { checked(group).setContent(checkedOrNull(content)); });
}
