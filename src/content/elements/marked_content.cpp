/*
 * Builds the elements for marked content and lets clients read and change their tag, property
 * list, content and metadata. The exported functions for containers, beginnings and places go
 * through shared templates that differ only in the record type, and a client's tag and property
 * list become a PDEMark in markFromClient. PDEMark decides whether the property list is shared or
 * belongs to one element, and copying a container keeps to that decision.
 */
#include "content/elements/marked_content.h"

#include "content/doc_data.h"
#include "support/text/text.h"

using namespace tovk;

namespace tovk {

/* An inline property list belongs to one element alone, so it gets a new PDEKelObj. Other property lists
 * share the cached PDEKelObj that PDEKelObjCreate returns. */
PDEMark::PDEMark(BXAtom tag, KelObj dict, bool isInline) : tag(tag), isInline(isInline) {
  // A mark without a usable property list keeps `properties` empty, and `dict` then returns the
  // null object.
  if (!PDEKelObjGetDoc(dict) || isNull(dict)) return;
  properties = isInline ? PDEObjectCreate<PDEKelObj>(dict) : PDEKelObjCreate(dict);
}

PDEMarkedContent* asMarkedContent(PDEElementRec& element) {
  // The cast below is valid only because the records of these three types derive from
  // PDEMarkedContent. Add a type here only if its record does so too.
  const bool isMarked =
      element.type == kPDEContainer || element.type == kPDEBeginContainer || element.type == kPDEPlace;
  return isMarked ? static_cast<PDEMarkedContent*>(&element) : nullptr;
}

void PDEContainerSetMCInfo(PDEElement element, CountedPointer<PEMCInfoRec> info) {
  PDEMarkedContent* marked = asMarkedContent(PDECheckElement(element));
  // asMarkedContent also accepts places, which enclose no content, so they are turned away
  // separately.
  require(marked && marked->type != kPDEPlace, err::wrongPDEObjectType);
  marked->mcInfo = std::move(info);
}

}  // namespace tovk

ElementRef PDEContainerRec::copy(uint32_t flags) {
  PDEMark own = mark;
  // An inline property list must not be shared, so the copy gets a duplicate made in the same
  // document. For other lists, copying the mark shares the same PDEKelObj.
  if (mark.isInline && mark.properties) {
    const PDEKelDocDirtyGuard guard(mark.properties->doc());
    own = PDEMark(mark.tag, PDEKelCopyRecursive(mark.properties->doc(), mark.dict(), mark.dict().indirect),
                  true);
  }
  return completeCopy(*PDEObjectCreate<PDEContainerRec>(own, copyContent(content.get(), flags)), flags);
}

void PDEContainerRec::PDEElementEnumResources(PDEResourceVisitor& visitor) {
  PDEElementRec::PDEElementEnumResources(visitor);
  // Resources used by the nested content are reported as well, after those of the container
  // itself.
  PDEContentEnumResources(content.get(), visitor);
}

namespace {

PDEMark markFromClient(BXAtom tag, const KelObj* dict, BXBool isInline) {
  // Without a dictionary the mark is never inline, whatever the client passed, so `isInline`
  // implies that a dictionary was given.
  return PDEMark(tag, dict ? *dict : kelNullObj, dict && isInline);
}

template <class T>
T* create(BXAtom tag, const KelObj* dict, BXBool isInline) {
  // `detach` hands the first reference to the client, who has to release it.
  return edge([&] { return PDEObjectCreate<T>(markFromClient(tag, dict, isInline)).detach(); });
}

template <class T>
T* createMarker() {
  return edge([&] { return PDEObjectCreate<T>().detach(); });
}

template <class T>
BXAtom getTag(T* element) {
  return edge([&] { return checked(element).mark.tag; });
}

template <class T>
void setTag(T* element, BXAtom tag) {
  edge([&] { checked(element).mark.tag = tag; });
}

template <class T>
BXBool getDict(T* element, KelObj* dict, BXBool* isInline) {
  return edge([&] {
    const PDEMark& mark = checked(element).mark;
    // Both outputs are optional. An element with only a tag gives the null object here, and the
    // function returns false.
    if (dict) *dict = mark.dict();
    if (isInline) *isInline = mark.isInline;
    return isDict(mark.dict());
  });
}

template <class T>
void setDict(T* element, const KelObj* dict, BXBool isInline) {
  edge([&] {
    PDEMark& mark = checked(element).mark;
    // Replaces the whole mark, so the current tag is passed along to survive. A null `dict`
    // removes the property list.
    mark = markFromClient(mark.tag, dict, isInline);
  });
}

}  // namespace

PDEContainer PDEContainerCreate(BXAtom tag, const KelObj* dict, BXBool isInline) {
  return create<PDEContainerRec>(tag, dict, isInline);
}
BXAtom PDEContainerGetMCTag(PDEContainer container) { return getTag(container); }
void PDEContainerSetMCTag(PDEContainer container, BXAtom tag) { setTag(container, tag); }
BXBool PDEContainerGetDict(PDEContainer container, KelObj* dict, BXBool* isInline) {
  return getDict(container, dict, isInline);
}
void PDEContainerSetDict(PDEContainer container, const KelObj* dict, BXBool isInline) {
  setDict(container, dict, isInline);
}

PDEContent PDEContainerGetContent(PDEContainer container) {
  // The container keeps its reference and none is added for the caller, unlike the result of the
  // Create functions.
  return edge([&] { return checked(container).content.get(); });
}

void PDEContainerSetContent(PDEContainer container, PDEContent content) {
  // Null is accepted for `content`, but a bad object is not.
  edge([&] { checked(container).setContent(checkedOrNull(content)); });
}

BXText PDEContainerGetXAPMetadata(PDEContainer container) {
  return edge([&] {
    const KelObj dict = checked(container).mark.dict();
    // Without a property list the client still gets a text object, a new one, rather than null.
    return isDict(dict) ? KelDictGetXAPMetadata(dict) : BXTextNew();
  });
}

/* The XMP packet is a stream, which an inline property list cannot refer to. So `mark` is rebuilt with
 * `isInline` false, and its property list will be written as a Properties resource. */
void PDEContainerSetXAPMetadata(PDEContainer container, BXText metadata) {
  edge([&] {
    PDEMark& mark = checked(container).mark;
    // An element without a property list has no document to put one in, so the new dictionary is
    // made in the scratch document.
    const KelObj dict = isDict(mark.dict()) ? mark.dict() : KelNewDict(PDEGetScratchKelDoc(), true, 0);
    KelDictSetXAPMetadata(dict, metadata);
    // The metadata is already in `dict` at this point, so the rebuilt mark refers to the finished
    // dictionary. If other marks share the dictionary, they get the metadata too.
    mark = PDEMark(mark.tag, dict, false);
    // Property lists that are not inline use cached objects, so the cache has to be told that this
    // dictionary has changed.
    PDEObjCacheNoteChange(dict);
  });
}

PDEBeginContainer PDEBeginContainerCreate(BXAtom tag, const KelObj* dict, BXBool isInline) {
  return create<PDEBeginContainerRec>(tag, dict, isInline);
}
BXAtom PDEBeginContainerGetMCTag(PDEBeginContainer begin) { return getTag(begin); }
void PDEBeginContainerSetMCTag(PDEBeginContainer begin, BXAtom tag) { setTag(begin, tag); }
BXBool PDEBeginContainerGetDict(PDEBeginContainer begin, KelObj* dict, BXBool* isInline) {
  return getDict(begin, dict, isInline);
}
void PDEBeginContainerSetDict(PDEBeginContainer begin, const KelObj* dict, BXBool isInline) {
  setDict(begin, dict, isInline);
}

PDEPlace PDEPlaceCreate(BXAtom tag, const KelObj* dict, BXBool isInline) {
  return create<PDEPlaceRec>(tag, dict, isInline);
}
BXAtom PDEPlaceGetMCTag(PDEPlace place) { return getTag(place); }
void PDEPlaceSetMCTag(PDEPlace place, BXAtom tag) { setTag(place, tag); }
BXBool PDEPlaceGetDict(PDEPlace place, KelObj* dict, BXBool* isInline) {
  return getDict(place, dict, isInline);
}
void PDEPlaceSetDict(PDEPlace place, const KelObj* dict, BXBool isInline) { setDict(place, dict, isInline); }

// These three markers have no tag or property list. Nothing here checks that beginnings and ends
// match; that is up to the client who puts them in a list.
PDEEndContainer PDEEndContainerCreate() { return createMarker<PDEEndContainerRec>(); }
PDEBeginGroup PDEBeginGroupCreate() { return createMarker<PDEBeginGroupRec>(); }
PDEEndGroup PDEEndGroupCreate() { return createMarker<PDEEndGroupRec>(); }
