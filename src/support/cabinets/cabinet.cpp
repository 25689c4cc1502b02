/* The entries of cabinets: finding them by key paths ("outer:inner"), putting, getting and detaching
 * values.
 *
 * A function that stores a value does every step that can fail first, while the value is still the caller's.
 * Old values are destroyed only when the cabinet is consistent again, since a client's destroy procedure may
 * read the cabinet. An error of that procedure is raised at the end of the call. */
#include "support/cabinets/cabinet.h"

#include <algorithm>
#include <utility>

#include "support/cabinets/value.h"
#include "support/checked.h"
#include "support/errors.h"
#include "support/limits.h"
#include "support/strings.h"
#include "support/thread_block.h"

namespace tovk {

struct CabinetState : BXAlloc {
  HashMap<void*, std::weak_ptr<BXCabPointerRec>> pointers;
  BXErrorCode lateError = 0; /* raised by a client's destroy procedure; `change` passes it on */
};

void cabinetsStart() { block().cabinets = new CabinetState; }
void cabinetsStop() {
  delete block().cabinets;
  block().cabinets = nullptr;
}

BXCabPointerRec::BXCabPointerRec(const char* typeName, void* pointer, BXCabPointerDestroyProc destroy)
    : typeName(viewOf(typeName)), pointer(pointer), destroy(destroy) {}

BXCabPointerRec::~BXCabPointerRec() {
  CabinetState& state = *block().cabinets;
  state.pointers.erase(pointer);
  if (!destroy) return;
  if (BXErrorCode error = attempt([&] { destroy(pointer); })) state.lateError = error;
}

/* Works without recursion: nested cabinets are chained through `parent` and deleted one by one. */
void CabDestroyer::operator()(BXCab cabinet) const {
  cabinet->parent = nullptr;
  while (cabinet) {
    BXCab next = cabinet->parent;
    for (auto& [key, value] : cabinet->entries) {
      CabHolder* holder = std::get_if<kBXCabCabinet>(&value);
      if (!holder) continue;
      (*holder)->parent = next;
      next = holder->release();
    }
    delete cabinet;
    cabinet = next;
  }
}

namespace {

/* `edge` for a function that may destroy values; raises what their destroy procedures raised. */
template <class Body>
auto change(Body&& body) {
  return edge([&] {
    BXErrorCode& lateError = block().cabinets->lateError;
    struct Outer {
      BXErrorCode &place, saved;
      ~Outer() { place = saved; }
    } outer{lateError, std::exchange(lateError, 0)};
    if constexpr (std::is_void_v<std::invoke_result_t<Body&>>) {
      body();
      raiseIf(lateError);
    } else {
      auto result = body();
      raiseIf(lateError);
      return result;
    }
  });
}

/* ---- Key paths ---- */

/* Removes the first name from a key path and returns it. After the last name, `path.data()` is null. */
std::string_view takeName(std::string_view& path) {
  size_t colon = path.find(':');
  std::string_view name = path.substr(0, colon);
  path = colon == path.npos ? std::string_view() : path.substr(colon + 1);
  return name;
}

bool isName(std::string_view name) {
  bool characters =
      std::all_of(name.begin(), name.end(), [](char c) { return BXisalnum(c) || c == ' ' || c == '_'; });
  return characters && !name.empty() && name.size() < 1024 && name.front() != ' ' && name.back() != ' ';
}

struct Place {
  BXCab cabinet = nullptr; /* null: there is no such entry */
  decltype(BXCabRec::entries)::iterator entry;
};

Place findPlace(BXCab cabinet, const char* key) {
  if (!key) return {};
  std::string_view path = key;
  while (cabinet) {
    auto entry = cabinet->entries.find(takeName(path));
    if (entry == cabinet->entries.end()) return {};
    if (!path.data()) return {cabinet, entry};
    CabHolder* inner = std::get_if<kBXCabCabinet>(&entry->second);
    cabinet = inner ? inner->get() : nullptr;
  }
  return {};
}

/* Returns the key for an appended entry: the first unused number, counting up from the number of entries. */
String freeName(const BXCabRec& cabinet) {
  for (size_t number = cabinet.entries.size();; ++number)
    if (String name = toString(number); !cabinet.entries.contains(name)) return name;
}

/* Makes `height` exact again. Not done at each removal, which would have to look at all other entries. */
void measureHeight(BXCab cabinet) {
  cabinet->height = 1;
  for (const auto& [key, value] : cabinet->entries) {
    const CabHolder* inner = std::get_if<kBXCabCabinet>(&value);
    if (!inner) continue;
    measureHeight(inner->get());
    cabinet->height = std::max(cabinet->height, (*inner)->height + 1);
  }
}

/* Raises when cabinets would nest too deep, or one would contain itself. */
void checkNesting(BXCab cabinet, std::string_view path, BXCab inner) {
  auto levels = std::count(path.begin(), path.end(), ':');
  for (BXCab outer = cabinet; outer; outer = outer->parent, ++levels) require(outer != inner);
  if (inner && levels + inner->height > limits::nesting) measureHeight(inner);
  require(levels + (inner ? inner->height : 0) <= limits::nesting, err::tooComplex);
}

void adopt(BXCab parent, BXCab inner) {
  inner->parent = parent;
  for (int32_t height = inner->height + 1; parent; parent = parent->parent, ++height)
    parent->height = std::max(parent->height, height);
}

/* Destroys the old value now if that can call a client's destroy procedure. */
void releaseOld(BXCab cabinet, const char* key) {
  Place place = findPlace(cabinet, key);
  int type = place.cabinet ? typeOf(place.entry->second) : int{kBXCabNone};
  if (type != kBXCabPointer && type != kBXCabCabinet) return;
  {
    BXCabEntry old = std::exchange(place.entry->second, makeValue<kBXCabNull>());
  }
  raiseIf(block().cabinets->lateError);
}

/* Returns the entry for a put, creating it and the cabinets on its path if needed. Returns an empty Place
 * if the path leads through a value that is not a cabinet. */
Place makePlace(BXCab cabinet, const char* key) {
  require(cabinet != nullptr);
  BXCabValidateKey(key);
  String appended = key ? String() : freeName(*cabinet);
  std::string_view path = key ? std::string_view(key) : appended;
  checkNesting(cabinet, path, nullptr);
  while (true) {
    String name(takeName(path));
    if (!path.data()) return {cabinet, cabinet->entries.try_emplace(name, makeValue<kBXCabNull>()).first};
    auto entry = cabinet->entries.find(name);
    if (entry == cabinet->entries.end()) {
      CabHolder made(new BXCabRec);
      adopt(cabinet, made.get());
      entry = cabinet->entries.emplace(name, BXCabEntry(std::move(made))).first;
    }
    CabHolder* inner = std::get_if<kBXCabCabinet>(&entry->second);
    if (!inner) return {};
    cabinet = inner->get();
  }
}

/* ---- Values in and out ---- */

/* Stores the value that `make` returns, and returns the old one. `make` takes ownership from the caller. */
template <class Make>
BXCabEntry put(BXCab cabinet, const char* key, Make make) {
  releaseOld(cabinet, key);
  Place place = makePlace(cabinet, key);
  BXCabEntry value = make();
  return place.cabinet ? std::exchange(place.entry->second, std::move(value)) : makeValue<kBXCabNull>();
}

template <int type, class... Scalar>
void putScalar(BXCab cabinet, const char* key, Scalar... value) {
  change([&] { put(cabinet, key, [&] { return makeValue<type>(value...); }); });
}

BXCabEntry take(Place place) {
  if (!place.cabinet) return makeValue<kBXCabNull>();
  BXCabEntry value = std::move(place.entry->second);
  place.cabinet->entries.erase(place.entry);
  return value;
}

/* Putting a null pointer removes the entry. */
void putNothing(BXCab cabinet, const char* key) {
  require(cabinet && key);
  BXCabValidateKey(key);
  take(findPlace(cabinet, key));
}

Block* blockOf(BXCabEntry& value) {
  if (Block* string = std::get_if<kBXCabString>(&value)) return string;
  return std::get_if<kBXCabBinary>(&value);
}

template <int type>
void putBlock(BXCab cabinet, const char* key, void* data, int32_t length) {
  require(length >= 0);
  if (!data) return putNothing(cabinet, key);
  BXCabEntry old = put(cabinet, key, [&] { return makeValue<type>(data, length); });
  Block* block = blockOf(old);
  /* `data` was stored here already: do not free it. */
  if (block && block->data.get() == data) block->data.release();
}

void putCabinet(BXCab cabinet, const char* key, BXCab inner) {
  if (!inner) return putNothing(cabinet, key);
  CabHolder* there = findValueOf<kBXCabCabinet>(cabinet, key);
  if (there && there->get() == inner) return;
  require(!inner->parent);
  checkNesting(cabinet, viewOf(key), inner);
  releaseOld(cabinet, key);
  Place place = makePlace(cabinet, key);
  if (!place.cabinet) return;
  place.entry->second = makeValue<kBXCabCabinet>(inner);
  adopt(place.cabinet, inner);
}

/* Returns the value under `key` as a Scalar; `defaultValue` if it is missing or not of `type`. */
template <int type, class Scalar>
Scalar get(BXCab cabinet, const char* key, Scalar defaultValue) {
  auto* value = findValueOf<type>(cabinet, key);
  return value ? static_cast<Scalar>(*value) : defaultValue;
}

template <int type>
auto* getObject(BXCab cabinet, const char* key) {
  auto* value = findValueOf<type>(cabinet, key);
  return value ? value->get() : nullptr;
}

template <int type>
void* getBlock(BXCab cabinet, const char* key, int32_t* length) {
  auto* block = findValueOf<type>(cabinet, key);
  if (length) *length = block ? block->length : 0;
  return block ? block->data.get() : nullptr;
}

/* Removes the entry and returns its value, if that is of `type`; otherwise returns the null value. */
template <int type>
BXCabEntry detach(BXCab cabinet, const char* key) {
  require(cabinet && key);
  Place place = findPlace(cabinet, key);
  return place.cabinet && typeOf(place.entry->second) == type ? take(place) : makeValue<kBXCabNull>();
}

/* Hands the memory of a string or binary value over to the caller; null if the value is not of `type`. */
template <int type>
void* releaseBlock(BXCabEntry value, int32_t* length) {
  auto* block = std::get_if<type>(&value);
  if (length) *length = block ? block->length : 0;
  return block ? block->data.release() : nullptr;
}

BXCabEntry copyOrNull(const BXCabEntry* value) { return value ? copyValue(*value) : makeValue<kBXCabNull>(); }

/* The record that all entries with this pointer share; null when there is none yet. */
SharedPointer findShared(void* pointer) {
  const auto& pointers = block().cabinets->pointers;
  auto known = pointers.find(pointer);
  return known == pointers.end() ? nullptr : known->second.lock();
}

SharedPointer share(const char* typeName, void* pointer, BXCabPointerDestroyProc destroy) {
  SharedPointer shared = std::allocate_shared<BXCabPointerRec>(Allocator<char>(), typeName, pointer, nullptr);
  block().cabinets->pointers[pointer] = shared;
  shared->destroy = destroy;
  return shared;
}

SharedPointer* findPointer(BXCab cabinet, const char* key, const char* typeName) {
  SharedPointer* shared = findValueOf<kBXCabPointer>(cabinet, key);
  return shared && (*shared)->typeName == viewOf(typeName) ? shared : nullptr;
}

}  // namespace

void BXCabValidateKey(const char* key) {
  std::string_view path = key ? std::string_view(key) : std::string_view();
  while (path.data()) require(isName(takeName(path)));
}

BXCabEntry* findValue(BXCab cabinet, const char* key) {
  Place place = findPlace(cabinet, key);
  return place.cabinet ? &place.entry->second : nullptr;
}

void putValue(BXCab cabinet, const char* key, BXCabEntry value) {
  change([&] {
    CabHolder* inner = std::get_if<kBXCabCabinet>(&value);
    if (!inner) return static_cast<void>(put(cabinet, key, [&] { return std::move(value); }));
    putCabinet(cabinet, key, inner->get());
    if ((*inner)->parent) inner->release();
  });
}

}  // namespace tovk

using namespace tovk;

/* ---- The cabinet itself ---- */

BXCab BXCabNew() {
  return edge([] { return new BXCabRec; });
}

void BXCabDestroy(BXCab cabinet) {
  change([&] {
    require(cabinet && !cabinet->parent);
    CabDestroyer()(cabinet);
  });
}

int32_t BXCabNumEntries(BXCab cabinet) {
  return edge([&] {
    require(cabinet != nullptr);
    return static_cast<int32_t>(cabinet->entries.size());
  });
}

BXBool BXCabKnown(BXCab cabinet, const char* key) { return BXCabGetType(cabinet, key) != kBXCabNone; }

int16_t BXCabGetType(BXCab cabinet, const char* key) {
  return edge([&] {
    require(cabinet && key);
    const BXCabEntry* value = findValue(cabinet, key);
    return value ? typeOf(*value) : int16_t{kBXCabNone};
  });
}

void BXCabRemove(BXCab cabinet, const char* key) {
  change([&] {
    require(cabinet && key);
    take(findPlace(cabinet, key));
  });
}

void BXCabMakeEmpty(BXCab cabinet) {
  change([&] {
    require(cabinet != nullptr);
    decltype(cabinet->entries) old;
    old.swap(cabinet->entries);
  });
}

void BXCabRename(BXCab cabinet, const char* oldName, const char* newName) {
  change([&] {
    require(cabinet && oldName && newName && isName(oldName) && isName(newName));
    if (viewOf(oldName) == newName) return;
    auto old = cabinet->entries.find(viewOf(oldName));
    if (old == cabinet->entries.end()) return;
    Place place = makePlace(cabinet, newName);
    BXCabEntry replaced = std::exchange(place.entry->second, std::move(old->second));
    cabinet->entries.erase(old);
  });
}

/* ---- Puts ---- */

void BXCabPutBool(BXCab cabinet, const char* key, BXBool value) {
  putScalar<kBXCabBool>(cabinet, key, value != 0);
}
void BXCabPutInt(BXCab cabinet, const char* key, int32_t value) { putScalar<kBXCabInt>(cabinet, key, value); }
void BXCabPutUns(BXCab cabinet, const char* key, uint32_t value) {
  putScalar<kBXCabUns>(cabinet, key, value);
}
void BXCabPutInt64(BXCab cabinet, const char* key, int64_t value) {
  putScalar<kBXCabInt64>(cabinet, key, value);
}
void BXCabPutUns64(BXCab cabinet, const char* key, uint64_t value) {
  putScalar<kBXCabUns64>(cabinet, key, value);
}
void BXCabPutAtom(BXCab cabinet, const char* key, BXAtom value) {
  putScalar<kBXCabAtom>(cabinet, key, value);
}
void BXCabPutDouble(BXCab cabinet, const char* key, double value) {
  putScalar<kBXCabDouble>(cabinet, key, value);
}
void BXCabPutNull(BXCab cabinet, const char* key) { putScalar<kBXCabNull>(cabinet, key); }

void BXCabPutString(BXCab cabinet, const char* key, char* string) {
  change([&] { putBlock<kBXCabString>(cabinet, key, string, checkedCast<int32_t>(BXstrlen(string))); });
}

void BXCabPutBinary(BXCab cabinet, const char* key, void* data, int32_t length) {
  change([&] { putBlock<kBXCabBinary>(cabinet, key, data, length); });
}

void BXCabPutText(BXCab cabinet, const char* key, BXText text) {
  change([&] {
    if (!text) return putNothing(cabinet, key);
    if (getObject<kBXCabText>(cabinet, key) == text) return;
    put(cabinet, key, [&] { return makeValue<kBXCabText>(text); });
  });
}

void BXCabPutCab(BXCab cabinet, const char* key, BXCab inner) {
  change([&] { putCabinet(cabinet, key, inner); });
}

void BXCabPutPointerRaw(BXCab cabinet, const char* key, const char* typeName, void* pointer,
                        BXCabPointerDestroyProc destroy) {
  change([&] {
    /* Hold the record, which replacing the old value could otherwise destroy. */
    SharedPointer known = findShared(pointer);
    put(cabinet, key, [&] { return BXCabEntry(known ? known : share(typeName, pointer, destroy)); });
  });
}

/* ---- Gets ---- */

BXBool BXCabGetBool(BXCab cabinet, const char* key, BXBool defaultValue) {
  return get<kBXCabBool>(cabinet, key, defaultValue);
}
int32_t BXCabGetInt(BXCab cabinet, const char* key, int32_t defaultValue) {
  return get<kBXCabInt>(cabinet, key, defaultValue);
}
uint32_t BXCabGetUns(BXCab cabinet, const char* key, uint32_t defaultValue) {
  return get<kBXCabUns>(cabinet, key, defaultValue);
}
BXAtom BXCabGetAtom(BXCab cabinet, const char* key, BXAtom defaultValue) {
  return get<kBXCabAtom>(cabinet, key, defaultValue);
}

/* The 64-bit and double getters also accept an entry that holds a 32-bit integer. */
int64_t BXCabGetInt64(BXCab cabinet, const char* key, int64_t defaultValue) {
  return get<kBXCabInt64>(cabinet, key, get<kBXCabInt>(cabinet, key, defaultValue));
}
uint64_t BXCabGetUns64(BXCab cabinet, const char* key, uint64_t defaultValue) {
  return get<kBXCabUns64>(cabinet, key, get<kBXCabUns>(cabinet, key, defaultValue));
}
double BXCabGetDouble(BXCab cabinet, const char* key, double defaultValue) {
  double integer = get<kBXCabInt>(cabinet, key, get<kBXCabUns>(cabinet, key, defaultValue));
  return get<kBXCabDouble>(cabinet, key, integer);
}

char* BXCabGetString(BXCab cabinet, const char* key) {
  return static_cast<char*>(getBlock<kBXCabString>(cabinet, key, nullptr));
}
void* BXCabGetBinary(BXCab cabinet, const char* key, int32_t* length) {
  return getBlock<kBXCabBinary>(cabinet, key, length);
}
BXText BXCabGetText(BXCab cabinet, const char* key) { return getObject<kBXCabText>(cabinet, key); }
BXCab BXCabGetCab(BXCab cabinet, const char* key) { return getObject<kBXCabCabinet>(cabinet, key); }

char* BXCabGetStringCopy(BXCab cabinet, const char* key) {
  return edge([&] {
    return static_cast<char*>(releaseBlock<kBXCabString>(copyOrNull(findValue(cabinet, key)), nullptr));
  });
}
void* BXCabGetBinaryCopy(BXCab cabinet, const char* key, int32_t* length) {
  return edge([&] { return releaseBlock<kBXCabBinary>(copyOrNull(findValue(cabinet, key)), length); });
}

void* BXCabGetPointerRaw(BXCab cabinet, const char* key, const char* typeName) {
  SharedPointer* shared = findPointer(cabinet, key, typeName);
  return shared ? (*shared)->pointer : nullptr;
}
const char* BXCabGetPointerType(BXCab cabinet, const char* key) {
  BXCabPointerRec* record = getObject<kBXCabPointer>(cabinet, key);
  return record ? record->typeName.c_str() : nullptr;
}
BXCabPointerDestroyProc BXCabGetPointerDestroyProc(BXCab cabinet, const char* key) {
  BXCabPointerRec* record = getObject<kBXCabPointer>(cabinet, key);
  return record ? record->destroy : nullptr;
}

/* ---- Detaching ---- */

char* BXCabDetachString(BXCab cabinet, const char* key) {
  return edge([&] {
    return static_cast<char*>(releaseBlock<kBXCabString>(detach<kBXCabString>(cabinet, key), nullptr));
  });
}
void* BXCabDetachBinary(BXCab cabinet, const char* key, int32_t* length) {
  return edge([&] { return releaseBlock<kBXCabBinary>(detach<kBXCabBinary>(cabinet, key), length); });
}

BXText BXCabDetachText(BXCab cabinet, const char* key) {
  return edge([&] {
    BXCabEntry value = detach<kBXCabText>(cabinet, key);
    TextHolder* text = std::get_if<kBXCabText>(&value);
    return text ? text->release() : nullptr;
  });
}

BXCab BXCabDetachCab(BXCab cabinet, const char* key) {
  return edge([&] {
    BXCabEntry value = detach<kBXCabCabinet>(cabinet, key);
    CabHolder* inner = std::get_if<kBXCabCabinet>(&value);
    if (!inner) return BXCab{};
    (*inner)->parent = nullptr;
    return inner->release();
  });
}

void* BXCabDetachPointerRaw(BXCab cabinet, const char* key, const char* typeName, BXBool* last) {
  return change([&]() -> void* {
    if (last) *last = false;
    require(cabinet && key);
    SharedPointer* shared = findPointer(cabinet, key, typeName);
    if (!shared) return nullptr;
    bool only = shared->use_count() == 1;
    if (last) *last = only;
    if (only) (*shared)->destroy = nullptr; /* the pointer is the caller's now */
    void* pointer = (*shared)->pointer;
    take(findPlace(cabinet, key));
    return pointer;
  });
}
