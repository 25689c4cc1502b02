/* The base of everything in the page content model: a type code, a reference count, the tags that clients
 * attach, and a link in a live list (the list of all existing PDE objects of one document, or of those of
 * the thread that have no document).
 *
 * A kind of object derives from PDEObjectRec, names its code as `static constexpr PDEType kind`, and
 * overrides the virtual functions that it needs. A client's handle is the object's address. The library
 * holds objects by PDERef:
 *
 *     PDERef<PDEPathRec> path = PDEObjectCreate<PDEPathRec>();
 *     return path.detach();             // a Create function gives the reference away
 *     checked(handle).paintOp = op;     // raises unless the handle is of that kind
 */
#pragma once

#include <concepts>
#include <span>

#include "content/error_codes.h"
#include "objects/value.h"
#include "support/containers/circular_list.h"
#include "support/counted_pointer.h"
#include "support/memory.h"
#include "support/records.h"
#include "tovk/pde/objects.h"

namespace tovk {

template <class T>
using PDERef = CountedPointer<T>;

/* The callback and the depth for dumping an object as text. */
struct PDEDump {
  int32_t depth;
  PDEObjectDumpProc procedure;
  void* clientData;

  void print(PDEObject object, const char* format, ...) const __attribute__((format(printf, 3, 4)));
  /* Dumps a child object, unless it is null or the depth limit is reached. */
  void nested(PDEObject object) const;
};

struct PDETag {
  BXExtension client;
  uintptr_t key;
  void* value;
};

}  // namespace tovk

struct PDEObjectRec : tovk::BXAlloc, tovk::BXDLList, tovk::NotCopied {
  /* Links the object into the live list of `doc`, or into the thread's list if `doc` is null. */
  explicit PDEObjectRec(PDEType type, KelDoc doc = nullptr);
  virtual ~PDEObjectRec();

  /* Returns the KelObj that this object wraps, or the null object. */
  virtual KelObj kelObj() const { return {}; }
  /* Returns the wrapped KelObj if it belongs to the given document, otherwise a copy there, made only
   * once. */
  virtual KelObj PDEObjectCopyKelObjToDoc(KelDoc) { return {}; }
  virtual void dump(const tovk::PDEDump&) {}

  /* Called for the objects on a document's live list when that document closes. documentCloses comes
   * first; then PDEObjectSetKelObj replaces the wrapped KelObj by its copy in the scratch document, or by the
   * null object. */
  virtual void PDEObjectSetKelObj(KelObj) {}
  virtual void documentCloses() {}
  /* Called for the objects that clients have not released when the thread stops. Their destructors do not
   * run, so this frees what is not on the thread's heap. */
  virtual void threadStops() noexcept {}

  void AddReference() { ++references; }
  void DropReference() noexcept {
    if (--references == 0) PDEObjectDestroy();
  }
  /* Called when the last reference is dropped. */
  virtual void PDEObjectDestroy() noexcept { delete this; }

  const PDEType type;
  uint32_t references = 0;
  std::unique_ptr<tovk::Vector<tovk::PDETag>> tags;
};

namespace tovk {

template <std::derived_from<PDEObjectRec> T, class... Arguments>
PDERef<T> PDEObjectCreate(Arguments&&... arguments) {
  return PDERef<T>(new T(std::forward<Arguments>(arguments)...));
}

/* Moves the object to the live list of `doc`, or to the thread's list if `doc` is null. */
void PDELiveListMove(PDEObjectRec& object, KelDoc doc);

/* Downcasts `object`. Returns null if it is null or of another kind. */
template <class T>
T* PDEObjectAs(PDEObject object) {
  return object && object->type == T::kind ? static_cast<T*>(object) : nullptr;
}

/* Returns the object behind a client's handle. Raises wrongPDEObjectType if it is not a valid PDE object. */
PDEObjectRec& PDECheckObject(const void* handle);
template <std::derived_from<PDEObjectRec> T>
  requires requires { T::kind; }
T& checked(T* handle) {
  PDEObjectRec& object = PDECheckObject(handle);
  require(object.type == T::kind, err::wrongPDEObjectType);
  return static_cast<T&>(object);
}
/* Like `checked`, for an optional argument: returns null for a null handle. */
template <class T>
PDERef<T> checkedOrNull(T* handle) {
  return PDERef<T>(handle ? &checked(handle) : nullptr);
}

const char* PDEObjectGetTypeName(PDEObject object);

}  // namespace tovk
