#include "objects/streams/object_stream.h"

#include <algorithm>

#include "objects/collection.h"
#include "objects/document.h"
#include "objects/entries.h"
#include "objects/loading.h"
#include "objects/streams/stream.h"
#include "objects/syntax/parser.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/streams/buffered.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

using Member = ObjectStreamCache::Member;

constexpr uint64_t cacheBudget = 32 << 20;  /* limit on the decoded bytes cached for one document */
constexpr uint64_t largestCached = 1 << 20; /* limit on the decoded bytes of one cached stream */
constexpr int mostDecodings = 4;            /* how often one stream may be decoded for the cache */

uint64_t readCount(ObjParser& parser) {
  ObjParserToken token;
  ObjParserNextToken(parser, token);
  require(token.type == KelTokenInteger, err::unexpectedToken);
  require(token.integer >= 0, err::parsedNegative);
  return static_cast<uint64_t>(token.integer);
}

/* Restores what a wrong byte has taken from the dictionary of an object stream; otherwise all its members
 * would be lost. The list at the beginning of the data shows how many there are, and where the first one
 * begins. */
void mendDictionary(KelObj stream, KelObj dict) {
  const KelObj filter = KelDictGet(dict, atoms::Filter);
  if (!isArray(filter) && !isName(filter, atoms::FlateDecode)) {
    const IOStm data = KelStreamGetDataStm(stream, KelStmModeDecryptedOwnData);
    const int first = data->GetByte();
    if (isZlibHeader(first, data->GetByte())) putName(dict, atoms::Filter, atoms::FlateDecode);
  }
  if (isInteger(KelDictGet(dict, atoms::N)) && isInteger(KelDictGet(dict, atoms::First))) return;
  ObjParser parser(KelStreamOpenTokens(stream));
  ObjParserToken number, offset;
  for (int32_t count = 0;; ++count) {
    ObjParserNextToken(parser, number);
    if (number.isCount()) ObjParserNextToken(parser, offset);
    if (number.isCount() && offset.isCount()) continue;
    putInteger(dict, atoms::N, count);
    return putInteger(dict, atoms::First, static_cast<int32_t>(number.offset));
  }
}

/* Returns the record of an object stream. Raises expectedObjStm for any other object. A stream that should
 * hold objects and says how many there are is taken for one, whatever its Type. */
const KelStreamRec& KelObjStmGetRec(KelObj stream) {
  require(isStream(stream), err::expectedObjStm);
  auto& record = *static_cast<KelStreamRec*>(KelObjResolve(stream, kelStream).entry->record);
  const bool hasCount = isInteger(KelDictGet(stream, atoms::N)),
             hasFirst = isInteger(KelDictGet(stream, atoms::First));
  const bool mayMend = KelObjGetDoc(stream)->mayRepair && (record.isObjStm || hasCount || hasFirst);
  if (mayMend) mendDictionary(stream, record.dictionary);
  record.isObjStm |= mayMend || (hasCount && hasFirst);
  require(record.isObjStm, err::expectedObjStm);
  return record;
}

/* Reads the pairs of object number and offset with which the data of an object stream begins. `dict` is the
 * stream's dictionary. */
Vector<Member> KelObjStmReadHeader(ObjParser& parser, KelObj dict) {
  int32_t count = KelIntegerValue(KelDictGet(dict, atoms::N));
  int32_t first = KelIntegerValue(KelDictGet(dict, atoms::First));
  require(count >= 0 && static_cast<uint32_t>(count) <= limits::objectNumber && first >= 0,
          err::badXrefStream);
  Vector<Member> members;
  for (uint32_t index = 0; index < static_cast<uint32_t>(count); ++index) {
    uint64_t number = readCount(parser);
    members.push_back(
        {static_cast<uint32_t>(number), index, static_cast<uint64_t>(first) + readCount(parser)});
  }
  return members;
}

KelObjCollection collectionWith(KelDoc doc, int32_t streamNumber) {
  for (uint32_t index = 0; index < doc->collections.size(); ++index) {
    for (KelObj stream : doc->collections[index]->streams) {
      if (KelObjGetID(stream) == streamNumber) return {0, 1, static_cast<uint8_t>(doc->slot), index};
    }
  }
  return {};
}

/* Returns the collection for the members of an object stream: the one that the stream belongs to, else
 * that of the stream named by Extends, else a new one. */
KelObjCollection KelObjStmGetCollection(KelDoc doc, KelObj stream, const KelStreamRec& record) {
  KelObjCollection found = {};
  if (record.inCollection) found = collectionWith(doc, KelObjGetID(stream));
  KelObj extended = KelDictGet(record.dictionary, atoms::Extends);
  if (!found.valid && KelObjIsIndirect(extended)) found = collectionWith(doc, KelObjGetID(extended));
  if (!found.valid) found = KelDocAddCollection(doc);
  if (!record.inCollection) KelObjCollectionAddStream(KelObjCollectionGetRec(found), stream);
  return found;
}

/* Returns the object table's entry for `member` if that object is still to be loaded from this stream;
 * else null. If `list` has an object number more than once, the entry's `objStmIndex` selects the member. */
KelIndirectEntry* waitingEntry(KelDoc doc, const Vector<Member>& list, const Member& member,
                               uint32_t streamNumber) {
  if (member.number == 0 || member.number >= doc->indirect.size) return nullptr;
  KelIndirectEntry* entry = KelDocGetLoadedEntry(doc, KelDocTranslateObjNum(doc, member.number));
  if (entry->state != kelInObjStm || entry->objStmNumber != streamNumber) return nullptr;
  uint32_t index = entry->objStmIndex;
  bool otherCounts = index != member.index && index < list.size() && list[index].number == member.number;
  return otherCounts ? nullptr : entry;
}

/* One member of an object stream. It ends where the next begins: hostile ones could all reach to the end. */
class MemberIOStm final : public BufferIOStm {
 public:
  /* Reads forward in `data` to the offset `place`, since decoded data cannot seek. */
  MemberIOStm(IOStm data, uint64_t place, uint64_t end)
      : BufferIOStm(smallestBuffer), data_(std::move(data)), end_(end) {
    const uint64_t before = data_->Tell();
    require(place >= before, err::badXrefStream);
    require(data_->Skip(place - before) == place - before, err::endOfFile);
  }

 private:
  size_t Pull(uint8_t* target, size_t room) override {
    return data_->Read(target, static_cast<size_t>(std::min<uint64_t>(room, end_ - data_->Tell())));
  }

  IOStm data_;
  uint64_t end_;
};

/* Decodes an object stream for the cache; null when the data is larger than largestCached. */
std::shared_ptr<ObjectStreamCache::Stream> decode(KelObj stream) {
  const KelStreamRec& record = KelObjStmGetRec(stream);
  const KelObjView view = KelObjResolve(stream, kelStream);
  KelObjEntryLock lock(view.entry);
  const IOStm source = KelStreamOpenTokens(stream);
  KelReadScope scope(view.doc, *source, 0);
  String bytes;
  const uint8_t* piece = nullptr;
  while (const size_t size = source->Peek(piece)) {
    if (bytes.size() + size > largestCached) return nullptr;
    bytes.append(reinterpret_cast<const char*>(piece), size);
    source->Consume(size);
  }
  bytes.shrink_to_fit();
  auto decoded = std::make_shared<ObjectStreamCache::Stream>();
  decoded->data = BXStringReadStmNew(std::move(bytes));
  ObjParser parser(decoded->data);
  decoded->members = KelObjStmReadHeader(parser, record.dictionary);
  decoded->collection = KelObjStmGetCollection(view.doc, view.obj, record);
  return decoded;
}

/* Returns null when the object is not at the index that the cross-reference data gives. */
const Member* findMember(const ObjectStreamCache::Stream& stream, const KelIndirectEntry* entry) {
  if (entry->objStmIndex >= stream.members.size()) return nullptr;
  const Member& member = stream.members[entry->objStmIndex];
  return member.number == entry->saveNumber && member.place < stream.data->Length() ? &member : nullptr;
}

uint64_t endOf(const ObjectStreamCache::Stream& stream, const Member& member) {
  const size_t next = member.index + size_t{1};
  return next < stream.members.size() ? stream.members[next].place : stream.data->Length();
}

/* Calls read(parser, stream, end) with the parser at the entry's object, in the cached data of its object
 * stream, and `end` where the next one begins. Returns false when the stream cannot be cached or the object
 * is not at the index that the cross-reference data gives. */
template <class Read>
bool readCachedMember(KelIndirectEntry* entry, Read&& read) {
  KelDoc doc = entry->doc();
  const auto stream = doc->objectStreams.find(doc, entry->objStmNumber);
  const Member* member = stream ? findMember(*stream, entry) : nullptr;
  if (!member) return false;
  ObjParser parser(stream->data, member->place);
  KelReadScope scope(doc, *stream->data, member->place);
  const uint64_t end = endOf(*stream, *member);
  read(parser, *stream, end);
  /* Overlapping members could make parsing quadratic, so bytes read past a member's end count as wasted. */
  if (ObjParserTell(parser) > end) doc->wastedBytes += ObjParserTell(parser) - std::max(end, member->place);
  return true;
}

KelObj objStmOf(const KelIndirectEntry* entry) {
  return KelDocGetObjByID(entry->doc(), static_cast<int32_t>(entry->objStmNumber));
}

void setLoaded(KelIndirectEntry* entry, KelObjCollection collection) {
  entry->state = kelLoaded;
  KelObjAddToCollection(collection, KelObjFromEntry(entry));
}

/* Calls `load` for every member that is not loaded yet. */
void loadWaitingMembers(KelObj stream, void (*load)(KelIndirectEntry* entry, ObjParser& parser, bool bare)) {
  const KelStreamRec& record = KelObjStmGetRec(stream);
  const KelObjView view = KelObjResolve(stream, kelStream);
  KelObjEntryLock lock(view.entry);
  KelObjCollection collection = KelObjStmGetCollection(view.doc, view.obj, record);
  IOStm data = KelStreamOpenTokens(stream);
  KelReadScope scope(view.doc, *data, 0);
  ObjParser parser(data);
  BXErrorCode failure = 0;
  bool loaded = false;
  const Vector<Member> list = KelObjStmReadHeader(parser, record.dictionary);
  Vector<Member> members = list;
  std::stable_sort(members.begin(), members.end(), [](auto& a, auto& b) { return a.place < b.place; });
  for (const Member& member : members) {
    KelIndirectEntry* entry = waitingEntry(view.doc, list, member, view.entry->number());
    if (!entry) continue;
    const auto next = std::ranges::upper_bound(members, member.place, {}, &Member::place);
    BXErrorCode code = attempt([&] {
      ObjParser parser(
          makeStream<MemberIOStm>(data, member.place, next == members.end() ? toTheEnd : next->place));
      load(entry, parser, true);
      setLoaded(entry, collection);
    });
    loaded |= code == 0;
    if (!failure) failure = code; /* keep the first error and go on: other members may be intact */
  }
  raiseIf(failure);
  require(loaded, err::badXrefStream); /* if nothing was loaded, the caller would retry forever */
}

}  // namespace

std::shared_ptr<ObjectStreamCache::Stream> ObjectStreamCache::find(KelDoc doc, uint32_t streamNumber) {
  if (const auto known = streams_.find(streamNumber); known != streams_.end()) {
    known->second->lastUse = ++clock_;
    return known->second;
  }
  if (timesDecoded_[streamNumber] >= mostDecodings) return nullptr;
  std::shared_ptr<Stream> stream;
  unlessDamaged([&] { stream = decode(KelDocGetObjByID(doc, static_cast<int32_t>(streamNumber))); });
  timesDecoded_[streamNumber] += stream ? 1 : mostDecodings;
  if (!stream) return nullptr;
  makeRoom(stream->data->Length());
  stream->lastUse = ++clock_;
  streams_[streamNumber] = stream;
  bytes_ += stream->data->Length();
  return stream;
}

/* Evicts streams until `bytes` more fit the budget. Each round evicts the less recently used half, so that
 * eviction is rare. */
void ObjectStreamCache::makeRoom(uint64_t bytes) {
  while (bytes_ + bytes > cacheBudget) {
    Vector<uint64_t> uses;
    for (const auto& item : streams_) uses.push_back(item.second->lastUse);
    const auto median = uses.begin() + std::ssize(uses) / 2;
    std::nth_element(uses.begin(), median, uses.end());
    std::erase_if(streams_, [&](const auto& item) {
      const bool old = item.second->lastUse <= *median;
      if (old) bytes_ -= item.second->data->Length();
      return old;
    });
  }
}

void KelObjStmLoadMember(KelIndirectEntry* entry) {
  const bool loaded =
      readCachedMember(entry, [&](ObjParser& parser, const ObjectStreamCache::Stream& stream, uint64_t) {
        KelObjEntryLoadFromParser(entry, parser, true);
        setLoaded(entry, stream.collection);
      });
  if (!loaded) KelObjStmLoadAll(objStmOf(entry));
}

void KelObjStmSalvageMember(KelIndirectEntry* entry) {
  const bool loaded =
      readCachedMember(entry, [&](ObjParser& parser, const ObjectStreamCache::Stream& stream, uint64_t end) {
        const uint64_t place = ObjParserTell(parser);
        ObjParser member(makeStream<MemberIOStm>(stream.data, place, end > place ? end : toTheEnd));
        KelObjEntrySalvageFromParser(entry, member, true);
        setLoaded(entry, stream.collection);
      });
  if (!loaded) loadWaitingMembers(objStmOf(entry), KelObjEntrySalvageFromParser);
}

bool KelObjStmParseMember(KelIndirectEntry* entry, ObjTree& tree) {
  return readCachedMember(
      entry, [&](ObjParser& parser, const auto&, uint64_t) { ObjParserReadObject(parser, tree); });
}

std::string_view KelObjStmMemberText(const KelIndirectEntry* entry) {
  const auto stream = entry->doc()->objectStreams.find(entry->doc(), entry->objStmNumber);
  const Member* member = stream ? findMember(*stream, entry) : nullptr;
  const uint8_t* data = nullptr;
  if (!member) return {};
  stream->data->SeekTo(member->place);
  const size_t size = stream->data->Peek(data);
  return std::string_view(reinterpret_cast<const char*>(data), size)
      .substr(0, std::max(endOf(*stream, *member), member->place) - member->place);
}

void KelObjStmLoadAll(KelObj stream) { loadWaitingMembers(stream, KelObjEntryLoadFromParser); }

}  // namespace tovk
