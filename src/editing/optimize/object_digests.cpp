#include "editing/optimize/object_digests.h"

#include <algorithm>

#include "editing/containers.h"
#include "objects/names.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"
#include "objects/walks/deep_equal.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/md5.h"

namespace tovk {
namespace {

/* Whether the object must stay distinct even from an equal one, as two layers with the same name must. */
bool hasIdentity(KelObj obj) {
  const BXAtom type = nameOf(obj, atoms::Type);
  return type == atoms::Page || type == atoms::Pages || type == atoms::Catalog || type == atoms::Annot ||
         type == atoms::OCG || type == atoms::StructElem;
}

KelObjDigest finish(MD5Context& context) {
  MD5Final(&context);
  return std::to_array(context.digest);
}

struct Member {
  String key; /* empty for an element of an array */
  KelObj value;
};

/* Returns the elements of an array, or the entries of a dictionary or stream sorted by key. A stream's
 * Length is left out. */
Vector<Member> membersOf(KelObj obj) {
  Vector<Member> members;
  for (KelObj element : elementsOf(obj)) members.push_back({{}, element});
  if (!isDictOrStream(obj)) return members;
  for (const DictEntry& entry : dictEntries(isStream(obj) ? KelStreamDict(obj) : obj))
    if (!isStream(obj) || !isName(entry.key, atoms::Length))
      members.push_back({String(KelNameGetString(entry.key)), entry.value});
  std::ranges::sort(members, {}, &Member::key);
  return members;
}

template <class Plain>
void addBytes(String& description, const Plain& value) {
  description.append(reinterpret_cast<const char*>(&value), sizeof value);
}

void addText(String& description, std::string_view text) {
  addBytes(description, text.size());
  description += text;
}

void collectReferences(KelObj obj, Vector<KelObj>& references, int depth = 0) {
  require(depth <= limits::nesting, err::tooComplex);
  for (const Member& member : membersOf(obj)) {
    if (member.value.indirect)
      references.push_back(member.value);
    else
      collectReferences(member.value, references, depth + 1);
  }
}

}  // namespace

KelObjDigest digestOfStreamData(KelObj stream, uint64_t mostBytes) {
  MD5Context context;
  MD5Init(&context);
  const IOStm data = KelStreamGetDataStm(stream, KelStmModeDecryptedOwnData);
  uint8_t block[4096];
  while (const size_t size = data->Read(block, std::min<uint64_t>(sizeof block, mostBytes))) {
    MD5Update(&context, block, size);
    mostBytes -= size;
  }
  return finish(context);
}

/* Appends a serialization of the object, without stream data. Counts and lengths are written as prefixes,
 * so that different values never give the same bytes. */
void ObjectDigests::describe(KelObj obj, String& description) const {
  const KelType type = KelObjGetType(obj);
  addBytes(description, type);
  switch (type) {
    case KelTypeNull: return;
    case KelTypeInteger: return addBytes(description, KelInteger64Value(obj));
    case KelTypeReal: return addBytes(description, KelFloatValue(obj));
    case KelTypeBoolean: return addBytes(description, KelBooleanValue(obj) != 0);
    case KelTypeName: return addText(description, KelNameGetString(obj));
    case KelTypeString: return addText(description, stringBytes(obj));
    default: break;
  }
  const Vector<Member> members = membersOf(obj);
  addBytes(description, members.size());
  for (const Member& member : members) {
    addText(description, member.key);
    addBytes(description, member.value.indirect);
    if (member.value.indirect)
      addBytes(description, KelObjIdentity(canonical(member.value)));
    else
      describe(member.value, description);
  }
}

/* MD5 digests can be made to collide, so two objects with the same one are compared as well. */
void ObjectDigests::findCanonical(KelObj obj) {
  String description;
  describe(obj, description);
  MD5Context context;
  MD5Init(&context);
  MD5Update(&context, description.data(), description.size());
  if (isStream(obj)) MD5Update(&context, digestOfStreamData(obj).data(), sizeof(KelObjDigest));
  const auto [first, isFirst] = firstWithDigest_.emplace(finish(context), obj);
  if (isFirst) return;
  String ofFirst;
  describe(first->second, ofFirst);
  if (ofFirst == description && (!isStream(obj) || sameEncodedData(first->second, obj)))
    canonical_[KelObjIdentity(obj)] = first->second;
}

KelObj ObjectDigests::canonical(KelObj obj) const {
  const auto found = canonical_.find(KelObjIdentity(obj));
  return found == canonical_.end() ? obj : found->second;
}

/* Finds the canonical objects for `root` and everything it refers to, depth first. An object counts as its
 * own canonical object while in progress, and permanently if it is damaged. */
void ObjectDigests::digestAllBelow(KelObj root) {
  struct Open {
    KelObj obj;
    Vector<KelObj> references; /* referenced objects not yet visited */
  };
  Vector<Open> path;
  const auto enter = [&](KelObj obj) {
    if (!canonical_.emplace(KelObjIdentity(obj), obj).second) return;
    unlessDamaged([&] {
      if (hasIdentity(obj)) return;
      Open open = {obj, {}};
      collectReferences(obj, open.references);
      path.push_back(std::move(open));
    });
  };
  for (enter(root); !path.empty();) {
    if (Vector<KelObj>& references = path.back().references; !references.empty()) {
      const KelObj next = references.back();
      references.pop_back();
      enter(next);
      continue;
    }
    const KelObj obj = path.back().obj;
    path.pop_back();
    unlessDamaged([&] { findCanonical(obj); });
  }
}

KelObj ObjectDigests::replacementFor(KelObj obj) {
  if (!obj.indirect) return obj;
  digestAllBelow(obj);
  return canonical(obj);
}

}  // namespace tovk
