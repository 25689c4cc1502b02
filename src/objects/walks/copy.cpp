/*
 * Copies an object, its direct contents and, as far as a subclass decides, the objects it refers
 * to. CKelObjTreeCopier::run makes the first copy and then works through `containers_`, where
 * filling one container can append others. Stream data is attached last, when the dictionaries of
 * the streams are complete. The subclasses only answer what becomes of an indirect reference:
 * PlainCopier goes by a flag, AskingCopier by the caller's callbacks. `copies_` ties the parts
 * together, because each indirect source is looked up there before it is copied.
 */
#include "objects/walks/copy.h"

#include <deque>

#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/document.h"
#include "objects/lifetime.h"
#include "objects/streams/stream.h"
#include "objects/strings.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

/* These two fill a new container at once, since KelArrayPut and KelDictPutKey would look it up each time. */
void fillArray(KelObj array, Vector<KelObj> elements) {
  KelObjEntry* entry = KelObjResolve(array, kelArray).entry;
  const KelObjEntryLock lock(entry);
  auto& value = *static_cast<KelArrayValue*>(entry->record);
  const KelValueSizeTracker size(entry->doc(), value);
  // Adoption gets the address of each element, so it has to happen before the vector is moved into
  // the array.
  for (KelObj& element : elements) KelObjAdoptIntoContainer(&element, array, true);
  value.elements = std::move(elements);
  KelObjEntryMarkChanged(entry);
}

void fillDict(KelObj dict, const Vector<DictEntry>& entries) {
  KelObjEntry* entry = KelObjResolve(dict, kelDict).entry;
  const KelObjEntryLock lock(entry);
  KelDictValue& value = KelObjEntryGetDictValue(entry);
  const KelValueSizeTracker size(entry->doc(), value);
  value.reserve(entries.size());
  // The pair is taken by value because adoption needs a modifiable item, while `entries` is const.
  for (auto [key, item] : entries) {
    KelObjAdoptIntoContainer(&item, dict, true);
    value.put(KelNameObjGetStringAtom(entry->doc(), key), item);
  }
  KelObjEntryMarkChanged(entry);
}

class CKelObjTreeCopier {
 public:
  explicit CKelObjTreeCopier(KelDoc target) : target_(&required(target)) {}
  virtual ~CKelObjTreeCopier() = default;

  // The first object is copied even if it is indirect and already in the target document;
  // reference() is asked only about objects found inside containers.
  KelObj run(KelObj obj) {
    KelObj copy = obj.indirect ? copyOnce(obj) : make(obj);
    // The front is popped after it was filled, and new work goes to the back. For [[1] 2], filling
    // the outer array queues the inner one, which is filled in the next round.
    for (; !containers_.empty(); containers_.pop_front()) fill(containers_.front());
    // Only make() adds to `streams_`, and it is no longer called here, so the loop runs over a
    // fixed list.
    for (const Stream& stream : streams_) fillStream(stream);
    return copy;
  }

 protected:
  struct Place {
    KelObj parent, parentCopy, key;
    int32_t index;
  };

  virtual KelObj reference(KelObj child, const Place& place) = 0;
  virtual void noteCopied(KelObj, KelObj) {}

  // Later references to the same source return from the map, so noteCopied() runs once for each
  // indirect object.
  KelObj copyOnce(KelObj source) {
    auto known = copies_.find(KelObjIdentity(source));
    if (known != copies_.end()) return known->second;
    KelObj copy = make(source);
    copies_.emplace(KelObjIdentity(source), copy);
    noteCopied(source, copy);
    return copy;
  }

  KelDoc target_;

 private:
  struct Container {
    KelObj source, copy;
    bool ofStream; /* true for the dictionary of a stream, whose Length is set with the data and not copied */
  };
  struct Stream {
    KelObj source, copy, dictionary;
  };

  // Creates the copy with the same directness as the source. Scalars and strings are complete at
  // once, while dictionaries and arrays start empty and are queued. Null and types without a case
  // give the null object.
  KelObj make(KelObj obj) {
    bool indirect = obj.indirect;
    switch (KelObjGetInternalType(obj)) {
      case kelInteger:
      case kelInteger64: return KelNewInteger64(target_, indirect, KelInteger64Value(obj));
      case kelReal: return KelNewFloat(target_, indirect, KelFloatValue(obj));
      case kelBoolean: return KelNewBoolean(target_, indirect, KelBooleanValue(obj));
      case kelName:
      case kelLongName:
        return KelNewNameFromStringAtom(target_, indirect, KelNameObjGetStringAtom(target_, obj));
      case kelString: {
        std::string_view text = KelStringValueAsView(obj);
        return KelNewString(target_, indirect, text.data(), static_cast<int32_t>(text.size()));
      }
      case kelDict: return queue(obj, KelNewDict(target_, indirect, 0), false);
      case kelArray: return queue(obj, KelNewArray(target_, indirect, 0), false);
      case kelStream: {
        KelObj copy = KelNewEmptyStream(target_);
        // The dictionary is created as a direct object and queued like any other container. The
        // new stream receives it only in fillStream().
        streams_.push_back({obj, copy, queue(KelStreamDict(obj), KelNewDict(target_, false, 0), true)});
        return copy;
      }
      default: return kelNullObj;
    }
  }

  KelObj queue(KelObj source, KelObj copy, bool ofStream) {
    containers_.push_back({source, copy, ofStream});
    return copy;
  }

  // Chooses the value that a copied container holds. A direct scalar is used as it is, an indirect
  // child is left to the subclass, and a direct string or container is copied without an entry in
  // `copies_`.
  KelObj valueAt(KelObj child, const Place& place) {
    if (KelObjIsDirectScalar(child)) return child;
    return child.indirect ? reference(child, place) : make(child);
  }

  void fill(const Container container) {
    int32_t index = 0;
    if (isArray(container.source)) {
      // This vector is a local one, so its elements can be replaced in place. Nulls stay in it,
      // which keeps the indices of the other elements.
      Vector<KelObj> elements = KelArrayElements(container.source);
      for (KelObj& element : elements)
        element = valueAt(element, {container.source, container.copy, kelNullObj, index++});
      return fillArray(container.copy, std::move(elements));
    }
    KelDoc doc = KelObjGetDoc(container.source);
    Vector<DictEntry> entries;
    for (const KelDictItem& item : KelDictItems(container.source)) {
      if (isNull(item.value)) continue;
      // The index advances before Length is skipped, so it counts that entry too. If a stream's
      // entries come as Type, Length, Filter, then Filter has index 2. Null entries of the source
      // are not counted.
      Place place = {container.source, container.copy, KelNameFromKey(doc, item.key), index++};
      if (container.ofStream && item.key == atoms::Length) continue;
      // An entry whose value became null is left out of the copy, whereas an array keeps a null
      // element in that place.
      if (const KelObj value = valueAt(item.value, place); !KelObjIsNullValue(value))
        entries.push_back({place.key, value});
    }
    fillDict(container.copy, entries);
  }

  /* Copies the data as stored: decrypted, not decoded. A client's stream that is read on demand may be closed
   * together with its document, so another document needs data of its own. */
  void fillStream(const Stream& stream) {
    IOStm data = KelStreamGetDataStm(stream.source, KelStmModeDecryptedOwnData);
    // The data can stay a reference only if source and copy share a document.
    const bool byReference = KelStreamIsByReference(stream.source) && KelObjGetDoc(stream.source) == target_;
    KelStreamSetDataInternal(stream.copy, data, -1, false, stream.dictionary, kelNullObj, -1, byReference);
  }

  HashMap<uint64_t, KelObj> copies_; /* KelObjIdentity of a source object -> its copy */
  std::deque<Container, Allocator<Container>> containers_;
  Vector<Stream> streams_;
};

/* With `follow`, copies every referenced object. Without, the copy keeps references to objects of the
 * target document, and other references become null. */
class PlainCopier final : public CKelObjTreeCopier {
 public:
  PlainCopier(KelDoc target, bool follow) : CKelObjTreeCopier(target), follow_(follow) {}

 private:
  KelObj reference(KelObj child, const Place&) override {
    if (follow_) return copyOnce(child);
    // An object of another document can't be referred to from the target, hence the null.
    return KelObjGetDoc(child) == target_ ? child : kelNullObj;
  }

  bool follow_;
};

// Puts each indirect reference to the `decide` callback. Without that callback every reference is
// followed and its object copied.
class AskingCopier final : public CKelObjTreeCopier {
 public:
  AskingCopier(KelDoc target, const KelCopyOptions& options, void* clientData)
      : CKelObjTreeCopier(target), options_(options), clientData_(clientData) {}

  /* Calls the `remembered` callback for each reference that got the answer kelCopyRemember. Call this
   * after everything is copied. */
  void tellRemembered() {
    if (!options_.remembered) return;
    for (const Place& place : remembered_)
      options_.remembered(clientData_, place.parentCopy, place.parent, place.key, place.index);
  }

 private:
  KelObj reference(KelObj child, const Place& place) override {
    // Starts as null, so a callback that answers kelCopyReplace without storing a replacement gets
    // the null object.
    KelObj replacement = kelNullObj;
    int32_t answer = kelCopyObject;
    if (options_.decide)
      answer =
          options_.decide(clientData_, child, place.parent, place.key, place.index, target_, &replacement);
    switch (answer) {
      case kelCopyNull: return kelNullObj;
      case kelCopyRemember: remembered_.push_back(place); return replacement;
      case kelCopyReplace: return replacement;
      // Covers kelCopyObject and also values outside the enumeration.
      default: return copyOnce(child);
    }
  }

  void noteCopied(KelObj source, KelObj copy) override {
    if (options_.copied) options_.copied(clientData_, source, copy);
  }

  const KelCopyOptions options_;
  void* clientData_;
  Vector<Place> remembered_;
};

}  // namespace

KelObj KelObjCopyToDoc(KelObj obj, KelDoc target, const KelCopyOptions* options, void* clientData) {
  return edge([&] {
    // Without options all callbacks are null, which makes this a full copy of everything that can
    // be reached.
    AskingCopier copier(target, options ? *options : KelCopyOptions{}, clientData);
    KelObj copy = copier.run(obj);
    copier.tellRemembered();
    return copy;
  });
}

KelObj KelObjCopyToDocSimple(KelObj obj, KelDoc target) {
  KelCopyOptions options = {};
  // With this answer a reference in a dictionary loses its entry, and one in an array becomes a
  // null element. The callback isn't asked about `obj` itself, so an indirect `obj` is still
  // copied.
  options.decide = [](void*, KelObj, KelObj, KelObj, int32_t, KelDoc, KelObj*) -> int32_t {
    return kelCopyNull;
  };
  return KelObjCopyToDoc(obj, target, &options, nullptr);
}

}  // namespace tovk

using namespace tovk;

KelObj KelObjCopy(KelObj obj, KelDoc target, BXBool copyReferences) {
  // A direct scalar is returned before a copier is created, so `target` is not checked for it.
  return edge([&] { return KelObjIsDirectScalar(obj) ? obj : PlainCopier(target, copyReferences).run(obj); });
}
