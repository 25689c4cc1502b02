/* Object streams: streams that hold other objects. In front stands a list of pairs, the number of each object
 * and where it begins behind the list. All objects are loaded at once, from the first byte to the last, since
 * the data cannot be read backwards. */
#include <algorithm>

#include "objects/collection.h"
#include "objects/document.h"
#include "objects/streams/stream.h"
#include "objects/syntax/parser.h"
#include "support/atoms.h"
#include "support/limits.h"

namespace tovk {
namespace {

struct Member {
  uint32_t number;
  uint32_t index; /* in the list */
  uint64_t place; /* in the decoded data */
};

uint64_t readCount(ObjParser& parser) {
  ObjParserToken token;
  parser.NextToken(token);
  require(token.type == kelTokenInteger, err::unexpectedToken);
  require(token.integer >= 0, err::parsedNegative);
  return static_cast<uint64_t>(token.integer);
}

/* In the order in which they lie there. */
Vector<Member> readMembers(ObjParser& parser, KelObj dict) {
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
  std::stable_sort(members.begin(), members.end(), [](auto& a, auto& b) { return a.place < b.place; });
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

/* What was saved together stays together: the stream's own collection, that of the stream it extends, or a
 * new one. */
KelObjCollection collectionFor(KelDoc doc, KelObj stream, const KelStreamRec& record) {
  KelObjCollection found = {};
  if (record.inCollection) found = collectionWith(doc, KelObjGetID(stream));
  KelObj extended = KelDictGet(record.dictionary, atoms::Extends);
  if (!found.valid && KelObjIsIndirect(extended)) found = collectionWith(doc, KelObjGetID(extended));
  if (!found.valid) found = KelNewObjCollection(doc);
  if (!record.inCollection) KelObjCollectionAddStream(KelObjCollectionGetRec(found), stream);
  return found;
}

/* The entry of a member that is still to be loaded from here; null for any other. Where a number is listed
 * more than once, the entry says which place in the list counts. */
KelIndirectEntry* waitingEntry(KelDoc doc, const Vector<uint32_t>& list, const Member& member,
                               uint32_t streamNumber) {
  if (member.number == 0 || member.number >= doc->indirect.size) return nullptr;
  KelIndirectEntry* entry = KelDocGetLoadedEntry(doc, KelDocTranslateObjNum(doc, member.number));
  if (entry->state != kelInObjStm || entry->objStmNumber != streamNumber) return nullptr;
  uint32_t index = entry->objStmIndex;
  bool otherCounts = index != member.index && index < list.size() && list[index] == member.number;
  return otherCounts ? nullptr : entry;
}

void skipTo(BXStmRec& data, uint64_t place) {
  uint64_t before = data.Tell();
  require(place >= before, err::badXrefStream);
  require(data.Skip(place - before) == place - before, err::endOfFile);
}

}  // namespace

void KelObjStmLoadAll(KelObj stream) {
  require(KelStreamIsObjStm(stream), err::expectedObjStm);
  KelObjView view = KelObjResolve(stream, kelStream);
  auto& record = *static_cast<KelStreamRec*>(view.entry->record);
  KelObjEntryLock lock(view.entry);
  KelObjCollection collection = collectionFor(view.doc, view.obj, record);
  IOStm data = KelStreamGetDataStm(stream, KelStmModeDecodedOwnData);
  KelReadScope scope(view.doc, *data, 0);
  ObjParser parser(data);
  BXErrorCode failure = 0;
  bool loaded = false;
  const Vector<Member> members = readMembers(parser, record.dictionary);
  Vector<uint32_t> list(members.size());
  for (const Member& member : members) list[member.index] = member.number;
  for (const Member& member : members) {
    KelIndirectEntry* entry = waitingEntry(view.doc, list, member, view.entry->number());
    if (!entry) continue;
    BXErrorCode code = attempt([&] {
      skipTo(*data, member.place);
      KelObjEntryLoadFromParser(entry, parser, true);
      entry->state = kelLoaded;
      KelObjAddToCollection(collection, KelObjFromEntry(entry));
    });
    loaded |= code == 0;
    if (!failure) failure = code; /* the others may be sound */
  }
  require(!failure, failure);
  require(loaded, err::badXrefStream); /* whoever asked will ask again, in vain */
}

}  // namespace tovk
