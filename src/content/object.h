/* The base of everything in the page content model: a type code, a reference count, the tags of clients, and
 * a place on a list of living objects.
 *
 * A kind of object derives from PDEObjectRec, names its code as `static constexpr PDEType kind`, and
 * overrides what applies to it. A client's handle is the object's address. The library holds objects by
 * PDERef:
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
#include "support/circular_list.h"
#include "support/counted_pointer.h"
#include "support/memory.h"
#include "tovk/pde/objects.h"

namespace tovk {

template <class T>
using PDERef = CountedPointer<T>;

/* Where the description of an object goes. */
struct PDEDump {
  int32_t depth;
  PDEObjectDumpProc procedure;
  void* clientData;

  void print(PDEObject object, const char* format, ...) const __attribute__((format(printf, 3, 4)));
  /* Describes an object that the present one holds, if there is one and the depth allows it. */
  void nested(PDEObject object) const;
};

struct PDETag {
  BXExtension client;
  uintptr_t key;
  void* value;
};

}  // namespace tovk

struct PDEObjectRec : tovk::BXAlloc, tovk::BXDLList {
  /* Links the object into the live list of `doc`, or into that of the thread. */
  explicit PDEObjectRec(PDEType type, KelDoc doc = nullptr);
  virtual ~PDEObjectRec();
  PDEObjectRec(const PDEObjectRec&) = delete;
  PDEObjectRec& operator=(const PDEObjectRec&) = delete;

  /* The object of a document that this one stands for; the null object for none. */
  virtual KelObj kelObj() const { return {}; }
  /* That object as `target` has it: itself in its own document, otherwise a copy that is made once. */
  virtual KelObj copyKelObjToDoc(KelDoc) { return {}; }
  virtual void dump(const tovk::PDEDump&) {}

  /* For objects on a document's live list. Those that stand for an object are given a copy of it before the
   * document goes; the others are told that it does. */
  virtual void setKelObj(KelObj) {}
  virtual void documentCloses() {}

  void AddReference() { ++references; }
  void DropReference() noexcept {
    if (--references == 0) lastReferenceDropped();
  }
  virtual void lastReferenceDropped() noexcept { delete this; }

  const PDEType type;
  uint32_t references = 0;
  std::unique_ptr<tovk::Vector<tovk::PDETag>> tags;
};

namespace tovk {

template <std::derived_from<PDEObjectRec> T, class... Arguments>
PDERef<T> PDEObjectCreate(Arguments&&... arguments) {
  return PDERef<T>(new T(std::forward<Arguments>(arguments)...));
}

/* Moves the object to the live list of `doc`, or to that of the thread. */
void PDELiveListMove(PDEObjectRec& object, KelDoc doc);

/* Null for a null object and for one of another kind. */
template <class T>
T* PDEObjectAs(PDEObject object) {
  return object && object->type == T::kind ? static_cast<T*>(object) : nullptr;
}

/* The object behind a client's handle. Raises wrongPDEObjectType unless it is what its type claims. */
PDEObjectRec& PDECheckObject(const void* handle);
template <std::derived_from<PDEObjectRec> T>
requires requires { T::kind; }
T& checked(T* handle) {
  PDEObjectRec& object = PDECheckObject(handle);
  require(object.type == T::kind, err::wrongPDEObjectType);
  return static_cast<T&>(object);
}
/* The same for an optional argument: null stays null. */
template <class T>
PDERef<T> checkedOrNull(T* handle) {
  return PDERef<T>(handle ? &checked(handle) : nullptr);
}

const char* PDEObjectGetTypeName(PDEObject object);

/* Copies the smaller of the two sizes and fills the rest of `target` with zeros. Raises for a null target. */
void PDECopyAttrsToBuffer(void* target, size_t targetSize, const void* source, size_t sourceSize);

/* A record for a client, and one from a client, whose size may be another than ours. */
template <class Record>
void giveRecord(const Record& record, Record* target, size_t size) {
  PDECopyAttrsToBuffer(target, size, &record, sizeof record);
}
template <class Record>
Record takeRecord(const Record* source, size_t size) {
  require(source && size > 0);
  Record record;
  PDECopyAttrsToBuffer(&record, sizeof record, source, size);
  return record;
}

}  // namespace tovk
