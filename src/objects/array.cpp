#include "objects/array.h"

#include <algorithm>

#include "objects/document.h"
#include "objects/entries.h"
#include "objects/lifetime.h"
#include "objects/syntax/parsed_value.h"
#include "support/limits.h"

namespace tovk {

void KelArrayValue::clear() {
  settleViews();
  for (KelObj& element : elements) KelObjAdoptIntoContainer(&element, kelNullObj, false);
  elements.clear();
}

void KelArrayValue::save(BXStmRec& target) const {
  auto count = static_cast<uint32_t>(elements.size());
  target.Write(&count, sizeof count);
  target.Write(elements.data(), count * sizeof(KelObj));
}

void KelArrayValue::restore(BXStmRec& source) {
  uint32_t count;
  require(source.Read(&count, sizeof count) == sizeof count, err::memoryManager);
  elements.resize(count);
  size_t bytes = count * sizeof(KelObj);
  require(source.Read(elements.data(), bytes) == bytes, err::memoryManager);
}

void KelArrayValue::settleViews() {
  for (KelArrayView* each = view; each && !each->settled; each = each->outer) {
    each->rest.assign(elements.begin() + static_cast<ptrdiff_t>(each->next), elements.end());
    each->next = 0;
    each->settled = true;
  }
}

namespace {

/* An array, locked in memory for the lifetime of this object. */
struct OpenArray {
  explicit OpenArray(KelObj obj)
      : entry(KelObjResolve(obj, kelArray).entry),
        lock(entry),
        value(*static_cast<KelArrayValue*>(entry->record)),
        elements(value.elements),
        doc(entry->doc()) {}

  uint32_t length() const { return static_cast<uint32_t>(elements.size()); }
  bool has(int32_t index) const { return index >= 0 && static_cast<uint32_t>(index) < length(); }

  /* Grows the capacity. Call before an element is added, so that running out of memory changes nothing.
   * Refuses a length that no reader accepts, such as that for the index 0x7FFFFFFF, meant as "at the end". */
  void makeRoom(size_t length) {
    require(length <= limits::parsedValues, err::arrayBounds);
    if (length <= elements.capacity()) return;
    KelValueSizeTracker size(doc, value);
    elements.reserve(std::max(length, 2 * elements.capacity()));
  }
  void adopt(KelObj& element) { KelObjAdoptIntoContainer(&element, KelObjFromEntry(entry), true); }
  void release(KelObj& element) { KelObjAdoptIntoContainer(&element, kelNullObj, false); }

  /* Shifts the recorded indices of the elements that are weak references, when `count` elements are
   * inserted at index `from`. A negative `count` means removal. */
  void moveMarks(uint32_t from, int32_t count) {
    auto marks = doc->weakIndices.find(entry->id);
    if (marks == doc->weakIndices.end()) return;
    Set<uint32_t> moved;
    for (uint32_t index : marks->second) {
      if (index < from)
        moved.insert(index);
      else if (count > 0 || index >= from - static_cast<uint32_t>(count))
        moved.insert(index + static_cast<uint32_t>(count));
    }
    marks->second = std::move(moved);
  }

  KelObjEntry* entry;
  KelObjEntryLock lock;
  KelArrayValue& value;
  Vector<KelObj>& elements;
  KelDoc doc;
};

uint32_t checkedIndex(int32_t index) {
  require(index >= 0, err::arrayBounds);
  return static_cast<uint32_t>(index);
}

void insert(OpenArray& array, uint32_t index, KelObj element) {
  array.value.settleViews();
  array.makeRoom(size_t{array.length()} + 1);
  array.adopt(element);
  array.elements.insert(array.elements.begin() + index, element);
  array.moveMarks(index, 1);
  KelObjEntryMarkChanged(array.entry);
}

void removeNth(OpenArray& array, uint32_t index) {
  array.value.settleViews();
  array.release(array.elements[index]);
  array.elements.erase(array.elements.begin() + index);
  array.moveMarks(index, -1);
  KelObjEntryMarkChanged(array.entry);
}

void setLength(OpenArray& array, uint32_t length) {
  if (length == array.length()) return;
  array.value.settleViews();
  for (uint32_t index = length; index < array.length(); ++index) array.release(array.elements[index]);
  if (length < array.length()) array.moveMarks(length, static_cast<int32_t>(length - array.length()));
  {
    KelValueSizeTracker size(array.doc, array.value);
    array.elements.resize(length, kelNullObj);
  }
  KelObjEntryMarkChanged(array.entry);
}

void put(OpenArray& array, uint32_t index, KelObj element) {
  if (index < array.length() && sameBits(array.elements[index], element)) return;
  array.makeRoom(size_t{index} + 1);
  /* Make the array the new value's container, which may raise, before releasing the old value. */
  array.adopt(element);
  if (index >= array.length()) setLength(array, index + 1);
  array.release(array.elements[index]);
  array.elements[index] = element;
  KelObjEntryMarkChanged(array.entry);
}

/* Returns the length of the array when `value` is not in it from `start` on. */
uint32_t indexOf(const OpenArray& array, KelObj value, uint32_t start = 0) {
  const KelInternalType type = KelObjGetInternalType(value);
  const auto from = array.elements.begin() + start, to = array.elements.end();
  /* A dictionary, array or stream equals only itself, so the elements need not be looked up. */
  const auto found = type == kelDict || type == kelArray || type == kelStream
                         ? std::find_if(from, to, [&](KelObj each) { return sameObject(each, value); })
                         : std::find_if(from, to, [&](KelObj each) { return KelObjEqual(each, value) != 0; });
  return static_cast<uint32_t>(found - array.elements.begin());
}

}  // namespace

KelObj KelArrayFromParsed(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target) {
  target = KelObjEntryForParsedValue(doc, target);
  auto record = std::make_unique<KelArrayValue>();
  record->elements.reserve(value.Count());
  for (uint32_t index = 0; index < value.Count(); ++index) {
    KelObj element = MakeKelObj(doc, value.GetAt(index), source);
    KelObjSetContainer(element, target);
    record->elements.push_back(element);
  }
  KelObjEntrySetValueRec(target, std::move(record), kelArray);
  return KelObjFromEntry(target);
}

Vector<KelObj> KelArrayElements(KelObj array) { return OpenArray(array).elements; }

int32_t KelArrayIndexOf(KelObj obj, KelObj value) {
  OpenArray array(obj);
  uint32_t index = indexOf(array, value);
  return index < array.length() ? static_cast<int32_t>(index) : -1;
}

Vector<int32_t> KelArrayIndicesOf(KelObj obj, KelObj value) {
  OpenArray array(obj);
  Vector<int32_t> indices;
  for (uint32_t index = indexOf(array, value); index < array.length();
       index = indexOf(array, value, index + 1))
    indices.push_back(static_cast<int32_t>(index));
  return indices;
}

void removeElements(KelObj obj, const Vector<int32_t>& indices) {
  if (indices.empty()) return;
  OpenArray array(obj);
  array.value.settleViews();
  auto next = indices.begin();
  uint32_t kept = checkedIndex(indices.front());
  for (uint32_t index = kept; index < array.length(); ++index) {
    if (next == indices.end() || checkedIndex(*next) != index) {
      array.elements[kept++] = array.elements[index];
    } else {
      array.release(array.elements[index]);
      ++next;
    }
  }
  array.elements.resize(kept);
  for (auto index = indices.rbegin(); index != indices.rend(); ++index)
    array.moveMarks(checkedIndex(*index), -1);
  KelObjEntryMarkChanged(array.entry);
}

void KelArraySetLength(KelObj obj, int32_t length) {
  OpenArray array(obj);
  setLength(array, checkedIndex(length));
}

void KelArrayEnum(KelObj obj, KelObjEnumProc procedure, void* clientData) {
  OpenArray array(obj);
  auto marks = array.doc->weakIndices.find(array.entry->id);
  Set<uint32_t> weak = marks == array.doc->weakIndices.end() ? Set<uint32_t>() : marks->second;
  for (uint32_t index = 0; index < array.length(); ++index)
    if (!weak.count(index)) procedure(array.elements[index], kelNullObj, clientData);
}

void KelArrayDestroyDirectAt(KelObj obj, const Vector<uint32_t>& indices) {
  OpenArray array(obj);
  for (uint32_t index : indices) {
    if (index >= array.length() || array.elements[index].indirect) continue;
    KelObj element = array.elements[index];
    put(array, index, kelNullObj);
    KelObjDestroyUnacquired(element, true);
  }
}

void KelArrayCopyFixeds(KelObj obj, BXFixed* values, int32_t count) {
  OpenArray array(obj);
  for (int32_t index = 0; index < count && array.has(index); ++index)
    values[index] = KelFixedValue(array.elements[index]);
}

}  // namespace tovk

using namespace tovk;

KelObj KelNewArray(KelDoc doc, BXBool indirect, int32_t capacity) {
  return edge([&] {
    auto record = std::make_unique<KelArrayValue>();
    record->elements.reserve(checkedIndex(capacity));
    return KelNewTableHeld(doc, indirect, std::move(record), kelArray);
  });
}

int32_t KelArrayLength(KelObj obj) {
  return edge([&] { return static_cast<int32_t>(OpenArray(obj).length()); });
}

KelObj KelArrayGet(KelObj obj, int32_t index) {
  return edge([&] {
    OpenArray array(obj);
    return array.has(index) ? array.elements[static_cast<uint32_t>(index)] : kelNullObj;
  });
}

void KelArrayPut(KelObj obj, int32_t index, KelObj value) {
  edge([&] {
    OpenArray array(obj);
    put(array, checkedIndex(index), value);
  });
}

void KelArrayInsert(KelObj obj, int32_t index, KelObj value) {
  edge([&] {
    OpenArray array(obj);
    insert(array, std::min(checkedIndex(index), array.length()), value);
  });
}

void KelArrayRemove(KelObj obj, KelObj value) {
  edge([&] {
    OpenArray array(obj);
    uint32_t index = indexOf(array, value);
    if (index < array.length()) removeNth(array, index);
  });
}

void KelArrayRemoveNth(KelObj obj, int32_t index) {
  edge([&] {
    OpenArray array(obj);
    if (array.has(index)) removeNth(array, static_cast<uint32_t>(index));
  });
}

void KelArraySetWeakReference(KelObj obj, int32_t index, BXBool weak) {
  edge([&] {
    OpenArray array(obj);
    if (!array.has(index)) return;
    Set<uint32_t>& marks = array.doc->weakIndices[array.entry->id];
    if (weak)
      marks.insert(static_cast<uint32_t>(index));
    else
      marks.erase(static_cast<uint32_t>(index));
  });
}

BXBool KelArrayIsWeakReference(KelObj obj, int32_t index) {
  return edge([&]() -> BXBool {
    OpenArray array(obj);
    if (!array.has(index)) return false;
    auto marks = array.doc->weakIndices.find(array.entry->id);
    return marks != array.doc->weakIndices.end() && marks->second.count(static_cast<uint32_t>(index));
  });
}
