/* What the tests of the logical structure share: small tagged documents, and one check of all their links. */
#pragma once

#include "document/pdf.h"
#include "document/structure/kids.h"
#include "document/structure/parent_tree.h"
#include "document/trees.h"
#include "raises.h"
#include "save/save_test.h"
#include "tovk/pds.h"

namespace tovk {

using Objects = std::map<int, std::string>;

/* The pages are objects 3 and 4, with the keys 0 and 1; the root is object 5. `objects` adds others, or
 * replaces these. */
inline Objects taggedObjects(const std::string& root, Objects objects) {
  objects.emplace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R/MarkInfo<</Marked true>>>>");
  objects.emplace(2, "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 200 200]>>");
  objects.emplace(3, "<</Type/Page/Parent 2 0 R/StructParents 0>>");
  objects.emplace(4, "<</Type/Page/Parent 2 0 R/StructParents 1>>");
  objects.emplace(5, "<</Type/StructTreeRoot" + root + ">>");
  return objects;
}

class TaggedDoc : public TestDoc {
 public:
  explicit TaggedDoc(const std::string& root = "", const Objects& objects = {})
      : TestDoc(taggedObjects(root, objects)) {}

  KelObj object(int number) const { return KelDocGetObjByID(PDDocGetKelDoc(*this), number); }
  PDSTreeRoot root() const { return entryOf(catalog(), atoms::StructTreeRoot); }
  std::string description() const { return Description(catalog()).text; }

  /* A new element at the end of the root. */
  PDSElement addElement() const {
    PDSElement element;
    PDSElementCreate(*this, &element);
    PDSElementSetType(element, atoms::P);
    PDSTreeRootInsertKid(root(), element, kPDSAfterLast);
    return element;
  }
};

inline std::string streamOf(const std::string& entries, const std::string& data) {
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + data + "\nendstream";
}

/* The kids in short: an element is its type with its kids in brackets, marked content is page.MCID (with "s"
 * in a stream), an object is page.o. */
inline std::string kidsOf(KelObj node) {
  std::string text;
  for (int32_t i = 0; i < PDSNodeGetNumKids(node); ++i) {
    const StructKid kid = PDSElementGetKidInternal(node, i);
    text += i > 0 ? " " : "";
    if (kid.kind == KidKind::element) {
      text += std::string(atomText(PDSElementGetType(kid.value))) + "[" + kidsOf(kid.value) + "]";
      continue;
    }
    text += (isDict(kid.page) ? std::to_string(PDPageNumFromKelObj(kid.page)) : "?") + ".";
    text += kid.kind == KidKind::object ? "o" : (isNull(kid.stream) ? "" : "s") + std::to_string(kid.mcid);
  }
  return text;
}

/* Every kid below `tops` leads back to its holder and has a page, and the ParentTree names no other owners.
 */
inline void expectSoundLinks(PDSTreeRoot root, std::vector<KelObj> tops = {}) {
  std::set<std::tuple<uint64_t, int32_t>> targets;
  tops.push_back(root);
  for (KelObj top : tops) {
    walkKids(top, [&](const StructKid& kid, const KidPlace& place) {
      KelObj back = entryOf(kid.value, atoms::P);
      if (kid.kind == KidKind::object) back = findInParentTree(kid.object, atoms::StructParent);
      if (kid.kind == KidKind::markedContent)
        back = ownerInSlot(findInParentTree(kid.content(), atoms::StructParents), kid.mcid);
      EXPECT_TRUE(KelObjEqual(back, place.holder));
      if (kid.isLeaf()) {
        EXPECT_TRUE(isDict(kid.page));
        targets.emplace(KelObjIdentity(kid.kind == KidKind::object ? kid.object : kid.content()), kid.mcid);
      }
      return WalkStep::enter;
    });
  }
  size_t owners = 0;
  auto count = [](KelObj, KelObj value, void* total) -> BXBool {
    *static_cast<size_t*>(total) += isDict(value);
    for (KelObj owner : elementsOf(value)) *static_cast<size_t*>(total) += isDict(owner);
    return true;
  };
  PDTreeEnum(entryOf(root, atoms::ParentTree), count, &owners);
  EXPECT_EQ(owners, targets.size());
}
inline void expectSoundLinks(const TaggedDoc& doc, const std::vector<KelObj>& tops = {}) {
  expectSoundLinks(doc.root(), tops);
}

}  // namespace tovk
