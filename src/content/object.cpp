/*
 * Does the work that PDE objects of any kind have in common: it links them into live lists, checks
 * the handles that clients pass, keeps their tags and prints dumps. Exported functions run inside
 * `edge` and, apart from PDERelease, which only tests for null, reach the object through
 * PDECheckObject. A dump calls the virtual `dump` of the object, which can come back through
 * PDEDump::nested for its children with one level less.
 */
#include "content/object.h"

#include <algorithm>
#include <cinttypes>
#include <clocale>
#include <cstdarg>
#include <cstdio>

#include "content/doc_data.h"

using namespace tovk;

namespace {

constexpr const char* unknownTypeName = "?Unknown?";

constexpr const char* typeNames[] = {
    "Content",   "Text",           "Path",         "Image",         "Form",       "PS",
    "XObject",   "Clip",           "Font",         "ColorSpace",    "ExtGState",  "Place",
    "Container", "SysFont",        "Pattern",      "DeviceNColors", "Shading",    "Group",
    "Unknown",   "BeginContainer", "EndContainer", "BeginGroup",    "EndGroup",   "XGroup",
    "SoftMask",  "SysEncoding",    "Doc",          "Page",          "Reader",     "Writer",
    "TextItem",  "ImageFlate",     "ImageJPX",     "ColorSpaceJPX", "PaletteJPX", unknownTypeName,
    "KelObj"};
// The type code is the index into typeNames, so the names must stand in the order of the codes.
// This catches a wrong count, but not two swapped names.
static_assert(std::size(typeNames) == kPDEKelObj + 1);

bool PDEObjectIsValid(const PDEObjectRec* object) {
  // The cast makes a negative code a huge number, so one comparison rejects codes on both sides of
  // the table.
  return object && static_cast<size_t>(object->type) < std::size(typeNames);
}

/* Returns the first tag of `object` with this client and key, or null. */
PDETag* findTag(PDEObjectRec& object, BXExtension client, uintptr_t key) {
  if (!object.tags) return nullptr;
  for (PDETag& tag : *object.tags)
    if (tag.client == client && tag.key == key) return &tag;
  return nullptr;
}

}  // namespace

PDEObjectRec::PDEObjectRec(PDEType type, KelDoc doc) : type(type) {
  BXDLListAppend(&PDELiveListGet(doc), this);
}

// The links are in the object itself, so this works for whichever list PDELiveListMove has put it
// on last.
PDEObjectRec::~PDEObjectRec() { BXDLListRemove(this); }

namespace tovk {

void PDELiveListMove(PDEObjectRec& object, KelDoc doc) {
  // Finds the new list before unlinking, so that a failure here leaves the object on its old list.
  BXDLList& list = PDELiveListGet(doc);
  BXDLListRemove(&object);
  BXDLListAppend(&list, &object);
}

PDEObjectRec& PDECheckObject(const void* handle) {
  auto* object = static_cast<PDEObject>(const_cast<void*>(handle));
  require(PDEObjectIsValid(object), err::wrongPDEObjectType);
  return *object;
}

const char* PDEObjectGetTypeName(PDEObject object) {
  return PDEObjectIsValid(object) ? typeNames[object->type] : unknownTypeName;
}

void PDEDump::print(PDEObject object, const char* format, ...) const {
  static const locale_t plainC = newlocale(LC_ALL_MASK, "C", nullptr);
  char text[512];
  va_list arguments;
  va_start(arguments, format);
  const locale_t ofHost = uselocale(plainC); /* which may write decimal commas */
  vsnprintf(text, sizeof text, format, arguments);
  // Restores the thread's locale before the callback, so that client code does not run in the C
  // locale.
  uselocale(ofHost);
  va_end(arguments);
  procedure(object, text, clientData);
}

void PDEDump::nested(PDEObject object) const {
  // A depth of 2 prints the children with depth 1, and these print no children of their own.
  if (object && depth > 1) PDEObjectDump(object, depth - 1, procedure, clientData);
}

}  // namespace tovk

int32_t PDEObjectGetType(PDEObject object) {
  return edge([&] { return PDECheckObject(object).type; });
}

void PDEAcquire(PDEObject object) {
  edge([&] { PDECheckObject(object).AddReference(); });
}

void PDERelease(PDEObject object) {
  edge([&] {
    if (object) object->DropReference();
  });
}

void PDEAddTag(PDEObject object, BXExtension client, uintptr_t key, void* value) {
  edge([&] {
    // PDEGetTag returns null for a missing tag, so a null value means the same as no tag.
    if (!value) return PDERemoveTag(object, client, key);
    auto& tags = PDECheckObject(object).tags;
    if (!tags) tags = std::make_unique<Vector<PDETag>>();
    tags->push_back({client, key, value});
  });
}

void* PDEGetTag(PDEObject object, BXExtension client, uintptr_t key) {
  return edge([&] {
    const PDETag* tag = findTag(PDECheckObject(object), client, key);
    return tag ? tag->value : nullptr;
  });
}

void PDERemoveTag(PDEObject object, BXExtension client, uintptr_t key) {
  edge([&] {
    if (const PDETag* tag = findTag(PDECheckObject(object), client, key))
      object->tags->erase(object->tags->begin() + (tag - object->tags->data()));
  });
}

void PDEObjectDump(PDEObject object, int32_t depth, PDEObjectDumpProc procedure, void* clientData) {
  edge([&] {
    PDECheckObject(object);
    require(procedure);
    const PDEDump dump = {depth, procedure, clientData};
    dump.print(object, "%s (%d) #%d 0x%" PRIxPTR "\t", PDEObjectGetTypeName(object), object->type,
               static_cast<int>(object->references), reinterpret_cast<uintptr_t>(object));
    object->dump(dump);
  });
}
