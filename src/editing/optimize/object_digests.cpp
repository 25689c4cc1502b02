#include "editing/optimize/object_digests.h"

#include "objects/deep_equal.h"
#include "objects/dictionary.h"
#include "objects/names.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/md5.h"

namespace tovk {
namespace {

/* Two of these are two things even when they say the same, as two layers of one name are. */
bool hasIdentity(KelObj obj) {
  const BXAtom type = nameOf(obj, atoms::Type);
  return type == atoms::Page || type == atoms::Pages || type == atoms::Catalog || type == atoms::Annot ||
         type == atoms::OCG || type == atoms::StructElem;
}

KelObjDigest finish(MD5Context& context) {
  MD5Final(&context);
  return std::to_array(context.digest);
}

/* Calls visit(value, key) for what lies directly in the object; the key of an array element is empty. */
template <class Visit>
void forEachInside(KelObj obj, Visit&& visit) {
  for (KelObj element : elementsOf(obj)) visit(element, std::string_view());
  if (!isDictOrStream(obj)) return;
  const KelObj dict = isStream(obj) ? KelStreamDict(obj) : obj;
  for (const KelDictItem& item : KelDictItems(dict))
    visit(item.value, KelNameGetString(KelNameFromKey(KelObjGetDoc(dict), item.key)));
}

void collectReferences(KelObj obj, Vector<KelObj>& references, int depth = 0) {
  require(depth <= limits::nesting, err::tooComplex);
  forEachInside(obj, [&](KelObj value, std::string_view) {
    if (value.indirect)
      references.push_back(value);
    else
      collectReferences(value, references, depth + 1);
  });
}

}  // namespace

KelObjDigest digestOfStreamData(KelObj stream) {
  MD5Context context;
  MD5Init(&context);
  const IOStm data = KelStreamGetDataStm(stream, KelStmModeDecryptedOwnData);
  uint8_t block[4096];
  while (const size_t size = data->Read(block, sizeof block)) MD5Update(&context, block, size);
  return finish(context);
}

/* Counts and lengths stand before what they count, so that no two values give the same bytes. */
class ObjectDigests::Digester {
 public:
  explicit Digester(const ObjectDigests& digests) : digests_(digests) { MD5Init(&context_); }

  KelObjDigest digestOf(KelObj obj) {
    addValue(obj);
    if (isStream(obj)) add(digestOfStreamData(obj));
    return finish(context_);
  }

 private:
  template <class Plain>
  void add(const Plain& value) {
    MD5Update(&context_, &value, sizeof value);
  }
  void addText(std::string_view text) {
    add(text.size());
    if (!text.empty()) MD5Update(&context_, text.data(), text.size());
  }

  void addValue(KelObj obj) {
    const KelType type = KelObjGetType(obj);
    add(type);
    switch (type) {
      case KelTypeNull: return;
      case KelTypeInteger: return add(KelInteger64Value(obj));
      case KelTypeReal: return add(KelFloatValue(obj));
      case KelTypeBoolean: return add(KelBooleanValue(obj) != 0);
      case KelTypeName: return addText(KelNameGetString(obj));
      case KelTypeString: return addText(stringBytes(obj));
      default: add(type == KelTypeArray ? KelArrayLength(obj) : static_cast<int32_t>(KelDictGetCount(obj)));
    }
    forEachInside(obj, [&](KelObj value, std::string_view key) {
      addText(key);
      add(value.indirect);
      value.indirect ? add(KelObjIdentity(digests_.canonical(value))) : addValue(value);
    });
  }

  const ObjectDigests& digests_;
  MD5Context context_;
};

KelObj ObjectDigests::canonical(KelObj obj) const {
  const auto found = canonical_.find(KelObjIdentity(obj));
  return found == canonical_.end() ? obj : found->second;
}

/* An object is its own canonical one from when it is entered, and stays so when it is damaged. */
void ObjectDigests::digestAllBelow(KelObj root) {
  struct Open {
    KelObj obj;
    Vector<KelObj> references; /* that are still to be entered */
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
    unlessDamaged([&] {
      canonical_[KelObjIdentity(obj)] =
          firstWithDigest_.emplace(Digester(*this).digestOf(obj), obj).first->second;
    });
  }
}

/* MD5 digests can be made to collide, so the two are compared as well. */
KelObj ObjectDigests::replacementFor(KelObj obj) {
  if (!obj.indirect) return obj;
  digestAllBelow(obj);
  const KelObj first = canonical(obj);
  if (KelObjIdentity(first) == KelObjIdentity(obj)) return obj;
  const auto known = confirmed_.emplace(KelObjIdentity(obj), false);
  bool& equal = known.first->second;
  if (known.second) unlessDamaged([&] { equal = KelObjDeepEqual(first, obj); });
  return equal ? first : obj;
}

}  // namespace tovk
