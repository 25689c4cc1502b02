/*
 * Stores the entries of dictionary objects and lets clients reach them by atom, name object or
 * string. KelDictValue holds the entries and their order, while the templates further down open a
 * dictionary through OpenDict, turn the key into a KelKey and work on the record; the public
 * functions wrap those templates in edge(). An edit has to keep three things in step: the
 * container of the value, the record under a size tracker, and the changed mark of the entry.
 * Parsed dictionaries take another way in, KelDictFromParsed, which fills a whole record before it
 * attaches it to an entry.
 */
#include "objects/dictionary.h"

#include <algorithm>

#include "objects/document.h"
#include "objects/lifetime.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

/* A dictionary with more entries gets an index; others are searched linearly. */
constexpr size_t indexFrom = 24;

// Must stay in ascending order, because grow() searches it with upper_bound. A new dictionary has
// 193 buckets, so its first growth takes it to 389. Other numbers here would change the order in
// which large dictionaries enumerate.
constexpr uint32_t bucketCounts[] = {
    53,       97,       193,      389,       769,       1543,      3079,      6151,      12289,
    24593,    49157,    98317,    196613,    393241,    786433,    1572869,   3145739,   6291469,
    12582917, 25165843, 50331653, 100663319, 201326611, 402653189, 805306457, 1610612741};

}  // namespace

// Answers items_.size() for an absent key, whichever way it searches; find() and remove() rely on
// that.
size_t KelDictValue::position(KelKey key) const {
  if (index_) {
    auto found = index_->find(key);
    return found == index_->end() ? items_.size() : found->second;
  }
  auto found =
      std::find_if(items_.begin(), items_.end(), [=](const KelDictItem& item) { return item.key == key; });
  return static_cast<size_t>(found - items_.begin());
}

KelObj* KelDictValue::find(KelKey key) {
  size_t at = position(key);
  return at < items_.size() ? &items_[at].value : nullptr;
}

// A key that is present keeps its age, and so its place in the enumeration; only the value is
// replaced. A new key goes to the end with the next age.
void KelDictValue::put(KelKey key, KelObj value) {
  if (KelObj* present = find(key)) {
    *present = value;
    return;
  }
  // With 193 entries in 193 buckets, the 194th key makes the dictionary grow first.
  if (items_.size() == buckets_) grow();
  /* Everything that needs memory comes first, so that a failure leaves the entries as they were. */
  if (items_.size() == items_.capacity()) items_.reserve(std::max<size_t>(2 * items_.size(), 2));
  // The index is built over the 24 entries present when the 25th arrives, and the next line adds
  // the new one. It is also rebuilt here if an earlier makeIndex() ran out of memory.
  if (!index_ && items_.size() >= indexFrom) makeIndex();
  if (index_) index_->emplace(key, static_cast<uint32_t>(items_.size()));
  items_.push_back({key, nextAge_++, value});
  // A single entry is trivially in order; otherwise items() has to sort before the next
  // enumeration.
  sorted_ = items_.size() == 1;
}

void KelDictValue::remove(KelKey key) {
  size_t at = position(key);
  if (at == items_.size()) return;
  if (index_) {
    index_->erase(key);
    // The last entry is about to move into the gap, so its index position changes to `at`. If the
    // removed entry is itself the last, nothing moves, and this assignment would bring the erased
    // key back.
    if (at + 1 < items_.size()) (*index_)[items_.back().key] = static_cast<uint32_t>(at);
  }
  // Filling the gap with the last entry avoids shifting the rest. The stored order is disturbed,
  // but the ages are kept, so sorting restores the right enumeration.
  items_[at] = items_.back();
  items_.pop_back();
  sorted_ = items_.size() <= 1;
}

void KelDictValue::makeIndex() {
  index_.reset(); /* if memory runs out below, look-ups still work without an index */
  auto index = std::make_unique<HashMap<KelKey, uint32_t>>();
  index->reserve(items_.size());
  for (uint32_t at = 0; at < items_.size(); ++at) index->emplace(items_[at].key, at);
  index_ = std::move(index);
}

// Sorts in place and only when something changed since the last sort. Ages are unique within a
// dictionary, so no two entries compare equal and the unstable sort gives one definite result.
const Vector<KelDictItem>& KelDictValue::items() {
  if (sorted_) return items_;
  const KelNames& names = doc_->names;
  auto before = [&](const KelDictItem& a, const KelDictItem& b) {
    uint32_t bucketA = names.hash(a.key) % buckets_, bucketB = names.hash(b.key) % buckets_;
    return bucketA != bucketB ? bucketA < bucketB : a.age > b.age;
  };
  std::sort(items_.begin(), items_.end(), before);
  sorted_ = true;
  // Sorting moved the entries, so the positions in the old index are stale.
  if (index_) makeIndex();
  return items_;
}

/* Raises the number of buckets, which only determine the enumeration order (see dictionary.h). The entries
 * are aged as if inserted again in their present enumeration order. */
void KelDictValue::grow() {
  // Must run before buckets_ changes, since the new ages follow the order under the old bucket
  // count. The first entry gets age 0 and so comes last among those that share its new bucket.
  items();
  buckets_ = *std::upper_bound(std::begin(bucketCounts), std::end(bucketCounts), buckets_);
  nextAge_ = 0;
  for (KelDictItem& item : items_) item.age = nextAge_++;
  sorted_ = false;
}

/* Sets the enumeration order that saved files and clients rely on: within one hash bucket, parsed entries
 * come in the order of the file. For a small dictionary it is enough to drop duplicate keys and to give
 * earlier entries a higher age. In a large one the number of buckets may grow, which reorders them; so its
 * entries are put into a first dictionary, and from the enumeration of that into this one. */
void KelDictValue::fill(Vector<KelDictItem> items) {
  // Take A and B in one bucket, in file order. `parsed` enumerates the newer B first, so B is put
  // here first and gets the lower age; this dictionary then enumerates A before B, as in the file.
  if (items.size() > indexFrom) {
    KelDictValue parsed(doc_);
    for (const KelDictItem& item : items) parsed.put(item.key, item.value);
    for (const KelDictItem& item : parsed.items()) put(item.key, item.value);
    return;
  }
  items_ = std::move(items);
  size_t count = 0;
  // Compacts in place: the first `count` entries are the distinct keys so far. A repeated key
  // overwrites the earlier item, so the last value wins at the place of the first occurrence.
  for (size_t at = 0; at < items_.size(); ++at) {
    KelDictItem item = items_[at];
    size_t known = 0;
    while (known < count && items_[known].key != item.key) ++known;
    items_[known == count ? count++ : known] = item;
  }
  items_.resize(count);
  nextAge_ = static_cast<uint32_t>(count);
  // With three entries the ages become 2, 1, 0, so that newest first means first in the file.
  for (uint32_t at = 0; at < nextAge_; ++at) items_[at].age = nextAge_ - 1 - at;
  sorted_ = items_.size() <= 1;
}

// Runs the pairs through the same fill() as a loaded dictionary, with the pair number in place of
// the value, so both orders agree. References to null are skipped, as KelDictFromParsed skips
// them. For a repeated key the number of its last pair remains.
Vector<KelDictItem> KelOrderedPairs(KelDoc doc, ObjValue dict) {
  Vector<KelDictItem> items;
  items.reserve(dict.pairs());
  for (uint32_t pair = 0; pair < dict.pairs(); ++pair) {
    const ObjValue value = dict.valueAt(pair);
    if (value.Type() == kelReference && KelObjIsNullValue(MakeKelObj(doc, value, *doc->input))) continue;
    items.push_back({doc->names.add(dict.keyAt(pair)), 0, {kelInteger, 0, 0, pair}});
  }
  KelDictValue ordered(doc);
  ordered.fill(std::move(items));
  return ordered.items();
}

void KelDictValue::reverseBuckets() {
  // Mirrors the ages: with nextAge_ 3, ages 0, 1, 2 become 2, 1, 0. They stay below nextAge_, so a
  // key added later is still the newest.
  for (KelDictItem& item : items_) item.age = nextAge_ - 1 - item.age;
  sorted_ = items_.size() <= 1;
}

void KelDictValue::clear() {
  // The values leave their container while the entries still exist; the assignment below then
  // drops the entries and returns buckets and ages to their initial state.
  for (KelDictItem& item : items_) KelObjAdoptIntoContainer(&item.value, kelNullObj, false);
  *this = KelDictValue(doc_);
}

// Writes the entries as raw memory after a head of four numbers, which restore() reads in the same
// order. The index is not written; restore() builds it again when there are more than 24 entries.
void KelDictValue::save(BXStmRec& target) const {
  uint32_t head[] = {static_cast<uint32_t>(items_.size()), buckets_, nextAge_, sorted_};
  target.Write(head, sizeof head);
  target.Write(items_.data(), items_.size() * sizeof(KelDictItem));
}

void KelDictValue::restore(BXStmRec& source) {
  uint32_t head[4];
  require(source.Read(head, sizeof head) == sizeof head, err::memoryManager);
  items_.resize(head[0]);
  buckets_ = head[1];
  nextAge_ = head[2];
  sorted_ = head[3];
  size_t bytes = items_.size() * sizeof(KelDictItem);
  require(source.Read(items_.data(), bytes) == bytes, err::memoryManager);
  if (items_.size() > indexFrom) makeIndex();
}

/* ---- Dictionary objects ---- */

namespace {

/* A dictionary (or a stream's dictionary), locked in memory for the lifetime of this object. */
struct OpenDict {
  // Members are initialised in the order of their declaration, and this order matters: the entry
  // is locked before its value is fetched, and the lock lasts as long as the reference `items` is
  // used.
  explicit OpenDict(KelObj obj)
      : entry(find(obj)),
        lock(entry),
        items(*static_cast<KelDictValue*>(KelObjEntryGetValue(entry))),
        doc(entry->doc()) {}

  // For a stream this gives the entry of its dictionary, so change marks and weak keys are
  // recorded under the dictionary and not under the stream.
  static KelObjEntry* find(KelObj obj) {
    KelObjEntry* entry = KelObjResolve(obj, kelDictOrStream).entry;
    return entry->type == kelStream
               ? KelObjResolve(static_cast<KelStreamRec*>(entry->record)->dictionary, kelDict).entry
               : entry;
  }

  KelObjEntry* entry;
  KelObjEntryLock lock;
  KelDictValue& items;
  KelDoc doc;
};

/* Keys come as atoms, name objects or strings. Look-ups never add a name to the document; only insertions
 * do. */
KelKey findKey(KelDoc doc, BXAtom key) { return doc->names.find(key); }
KelKey findKey(KelDoc doc, KelObj key) { return KelFindKeyOfName(doc, key); }
KelKey findKey(KelDoc doc, const char* key) { return doc->names.find(std::string_view(&required(key))); }
KelKey addKey(KelDoc doc, BXAtom key) { return doc->names.add(key); }
KelKey addKey(KelDoc doc, KelObj key) { return KelNameObjGetStringAtom(doc, key); }
KelKey addKey(KelDoc doc, const char* key) { return doc->names.add(std::string_view(&required(key))); }

template <class Key>
KelObj get(KelObj obj, Key key) {
  OpenDict dict(obj);
  const KelObj* value = dict.items.find(findKey(dict.doc, key));
  return value ? *value : kelNullObj;
}

void remove(OpenDict& dict, KelKey key) {
  KelObj* value = dict.items.find(key);
  if (!value) return;
  // Must come before the removal, because `value` points into the entries and another entry may
  // move into that place.
  KelObjAdoptIntoContainer(value, kelNullObj, false);
  {
    KelValueSizeTracker size(dict.doc, dict.items);
    dict.items.remove(key);
  }
  KelObjEntryMarkChanged(dict.entry);
}

template <class Key>
void remove(KelObj obj, Key key) {
  OpenDict dict(obj);
  remove(dict, findKey(dict.doc, key));
}

template <class Key>
void put(KelObj obj, Key key, KelObj value) {
  // A null value is not stored: putting it removes the key.
  if (KelObjIsNullValue(value)) return remove(obj, key);
  OpenDict dict(obj);
  KelKey place = addKey(dict.doc, key);
  const KelObj* present = dict.items.find(place);
  // A copy, since the pointer no longer leads to the old value once the new one is stored.
  KelObj old = present ? *present : kelNullObj;
  // Storing the identical value returns early, so the dictionary is not marked as changed.
  if (sameBits(old, value)) return;
  /* Make the dictionary the new value's container, which may raise, before releasing the old value. */
  KelObjAdoptIntoContainer(&value, KelObjFromEntry(dict.entry), true);
  {
    // If storing fails, the new value is taken out of the container again and the old one is still
    // in place.
    const auto undo = onFailure([&] { KelObjAdoptIntoContainer(&value, kelNullObj, false); });
    KelValueSizeTracker size(dict.doc, dict.items);
    dict.items.put(place, value);
  }
  KelObjAdoptIntoContainer(&old, kelNullObj, false);
  KelObjEntryMarkChanged(dict.entry);
}

template <class Key>
bool isWeak(KelObj obj, Key key) {
  OpenDict dict(obj);
  auto marks = dict.doc->weakKeys.find(dict.entry->id);
  return marks != dict.doc->weakKeys.end() && marks->second.count(findKey(dict.doc, key));
}

/* Makes the object for the value of entry number `pair` of a parsed dictionary. The Contents of a
 * signature dictionary (one with ByteRange) is never encrypted. */
KelObj valueFromParsed(KelDoc doc, ObjValue dict, uint32_t pair, BXStmRec& source) {
  if (dict.keyAt(pair) != "Contents" || dict.Get("ByteRange").Type() == kelNull)
    return MakeKelObj(doc, dict.valueAt(pair), source);
  // The scope keeps the current entry but marks its data as plain. It ends with this function, so
  // the following pairs are read under the previous context.
  KelCryptScope plain(doc, doc->cryptContext.entry, true);
  return MakeKelObj(doc, dict.valueAt(pair), source);
}

}  // namespace

KelObj KelDictFromParsed(KelDoc doc, ObjValue value, BXStmRec& source, KelObjEntry* target) {
  // The entry is settled before the values are made, because they need it as their container.
  target = KelObjEntryForParsedValue(doc, target);
  Vector<KelDictItem> items;
  items.reserve(value.pairs());
  for (uint32_t pair = 0; pair < value.pairs(); ++pair) {
    KelObj item = valueFromParsed(doc, value, pair, source);
    if (KelObjIsNullValue(item)) continue;
    KelObjSetContainer(item, target);
    items.push_back({doc->names.add(value.keyAt(pair)), 0, item});
  }
  auto record = std::make_unique<KelDictValue>(doc);
  record->fill(std::move(items));
  KelObjEntrySetValueRec(target, std::move(record), kelDict);
  return KelObjFromEntry(target);
}

bool KelDictGetIfNotNull(const KelObj* dict, BXAtom key, KelObj* value) {
  *value = KelDictGet(*dict, key);
  return !KelObjIsNull(*value);
}

bool KelDictGetKeyStringIfNotNull(const KelObj* dict, const char* key, KelObj* value) {
  *value = KelDictGetKeyString(*dict, key);
  return !KelObjIsNull(*value);
}

int32_t KelDictGetCount(KelObj dict) {
  int32_t count = 0;
  for (const KelDictItem& item : KelDictItems(dict)) count += !KelObjIsNull(item.value);
  return count;
}

// The copy is made before the temporary OpenDict, and with it the lock, goes away.
Vector<KelDictItem> KelDictItems(KelObj dict) { return OpenDict(dict).items.items(); }

Vector<DictEntry> dictEntries(KelObj obj) {
  Vector<DictEntry> entries;
  if (!isDictOrStream(obj)) return entries;
  OpenDict dict(obj);
  for (const KelDictItem& item : dict.items.items())
    if (!isKnownToBeNull(item.value)) entries.push_back({KelNameFromKey(dict.doc, item.key), item.value});
  return entries;
}

bool KelDictIsWeakReferenceKey(KelObj dict, KelObj key) { return isWeak(dict, key); }

/* `procedure` must not change the dictionary. */
void KelDictEnum(KelObj obj, KelObjEnumProc procedure, void* clientData) {
  OpenDict dict(obj);
  auto marks = dict.doc->weakKeys.find(dict.entry->id);
  // A copy of the marks, so the loop does not depend on the document's weakKeys map while
  // `procedure` runs.
  Set<KelKey> weak = marks == dict.doc->weakKeys.end() ? Set<KelKey>() : marks->second;
  for (const KelDictItem& item : dict.items.items())
    if (!weak.count(item.key)) procedure(item.value, kelNullObj, clientData);
}

void KelDictDestroyDirectKeys(KelObj obj, const Vector<KelKey>& keys) {
  OpenDict dict(obj);
  for (KelKey key : keys) {
    const KelObj* present = dict.items.find(key);
    // Absent keys are skipped, and indirect values stay in the dictionary.
    if (!present || present->indirect) continue;
    // Copied first, since remove() invalidates `present`. The value has to be out of the
    // dictionary before it is destroyed.
    KelObj value = *present;
    remove(dict, key);
    KelObjDestroyUnacquired(value, true);
  }
}

}  // namespace tovk

using namespace tovk;

// The last parameter is ignored; the entries take memory as they are added.
KelObj KelNewDict(KelDoc doc, BXBool indirect, int32_t) {
  return edge([&] {
    require(doc);
    return KelNewTableHeld(doc, indirect, std::make_unique<KelDictValue>(doc), kelDict);
  });
}

KelObj KelDictGet(KelObj dict, BXAtom key) {
  return edge([&] { return get(dict, key); });
}
KelObj KelDictGetKey(KelObj dict, KelObj key) {
  return edge([&] { return get(dict, key); });
}
KelObj KelDictGetKeyString(KelObj dict, const char* key) {
  return edge([&] { return get(dict, key); });
}

// A key whose value is null counts as unknown, just like a missing one.
BXBool KelDictKnown(KelObj dict, BXAtom key) {
  return edge([&]() -> BXBool { return !KelObjIsNull(get(dict, key)); });
}
BXBool KelDictKnownKey(KelObj dict, KelObj key) {
  return edge([&]() -> BXBool { return !KelObjIsNull(get(dict, key)); });
}
BXBool KelDictKnownKeyString(KelObj dict, const char* key) {
  return edge([&]() -> BXBool { return !KelObjIsNull(get(dict, key)); });
}

void KelDictPut(KelObj dict, BXAtom key, KelObj value) {
  edge([&] { put(dict, key, value); });
}
void KelDictPutKey(KelObj dict, KelObj key, KelObj value) {
  edge([&] { put(dict, key, value); });
}
void KelDictPutKeyString(KelObj dict, const char* key, KelObj value) {
  edge([&] { put(dict, key, value); });
}

void KelDictRemove(KelObj dict, BXAtom key) {
  edge([&] { remove(dict, key); });
}
void KelDictRemoveKey(KelObj dict, KelObj key) {
  edge([&] { remove(dict, key); });
}
void KelDictRemoveKeyString(KelObj dict, const char* key) {
  edge([&] { remove(dict, key); });
}

void KelDictSetWeakReference(KelObj obj, const char* key, BXBool weak) {
  edge([&] {
    OpenDict dict(obj);
    // The marks lie in the document, apart from the entries, so a key can be marked before it has
    // a value.
    Set<KelKey>& keys = dict.doc->weakKeys[dict.entry->id];
    KelKey place = addKey(dict.doc, key);
    if (weak)
      keys.insert(place);
    else
      keys.erase(place);
  });
}

BXBool KelDictIsWeakReference(KelObj dict, const char* key) {
  return edge([&]() -> BXBool { return isWeak(dict, key); });
}
