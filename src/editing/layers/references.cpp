/*
 * Collects references to optional content by overriding the callbacks of two resource walkers. The
 * document walk returns the raw references, for callers that rewrite them; the page walk reduces
 * them to a list of distinct groups for the public functions. Both walks finish before a caller
 * sees any result.
 */
#include "editing/layers/references.h"

#include "graphics/resources/shown_resources.h"
#include "optional_content/lists.h"
#include "optional_content/memberships.h"
#include "tovk/pdoc/pages.h"

namespace tovk {
namespace {

/* Collects references to optional content; the base class `Walker` decides which objects are visited.
 * Callers make their changes afterwards, since `Walker` ignores errors, and dictionaries must not change
 * while it walks them. */
template <class Walker>
class OCEnumerator final : public Walker {
 public:
  template <class... Options>
  explicit OCEnumerator(Options... options) : Walker(options...) {
    this->eachListOnce = true;
  }

  // The base class goes first, so references found inside the annotation precede its own in the
  // list.
  void EnumAnnot(KelObj annotation) override {
    Walker::EnumAnnot(annotation);
    CheckOCEntry(annotation);
  }
  void EnumForm(KelObj form) override {
    Walker::EnumForm(form);
    CheckOCEntry(form);
  }
  void EnumImage(KelObj image) override {
    CheckOCEntry(image);
    // In the page walk, an image counts only with its own OC entry: its alternates are not
    // examined, nor is the base class called. The document walk does both.
    if (std::is_same_v<Walker, ResourceEnumerator>) return;
    for (KelObj alternate : elementsOf(entryOf(image, atoms::Alternates))) CheckOCEntry(alternate);
    Walker::EnumImage(image);
  }
  void EnumExtGState(KelObj state) override {
    if (!std::is_same_v<Walker, ResourceEnumerator>) Walker::EnumExtGState(state);
  }
  // The property list may be a group or a membership dictionary; other property lists are skipped.
  void EnumProperties(KelObj key, KelObj propertyList, KelObj properties) override {
    if (const PDOCMD membership = PDOCMDGetFromKelObj(propertyList))
      references.push_back({membership, properties, key, true});
  }
  // The empty overrides keep the walk from going through the base class into color spaces and
  // shadings.
  void EnumColorSpace(KelObj, KelObj) override {}
  void EnumShading(KelObj) override {}

  Vector<FixupDictsEntry> references;

 private:
  void CheckOCEntry(KelObj holder) {
    // The key is stored as a name object so that OC and Properties references can be rewritten in
    // the same way, by holder and key.
    if (const PDOCMD membership = PDOCMDGetFromKelObj(entryOf(holder, atoms::OC)))
      references.push_back({membership, holder, KelNewName(KelObjGetDoc(holder), false, atoms::OC), false});
  }
};

/* Returns the groups that the page refers to, each once, in the order found. */
Vector<PDOCG> groupsOf(PDPage page) {
  OCEnumerator<ResourceEnumerator> enumerator(kPDWalkAnnotations);
  enumerator.EnumPage(checked(page).page);
  Vector<PDOCG> groups;
  // One set serves both memberships and groups, by address. If one membership lists A and B and
  // the next B and C, the result is A, B, C.
  HashSet<const void*> seen;
  for (const FixupDictsEntry& reference : enumerator.references) {
    if (!seen.insert(reference.membership).second) continue;
    for (PDOCG group : GetAllOCGs(*reference.membership)) {
      if (seen.insert(group).second) groups.push_back(group);
    }
  }
  return groups;
}

}  // namespace

Vector<FixupDictsEntry> PDDocEnumOCMDs(PDDoc doc) {
  OCEnumerator<KelResourceEnumerator> enumerator;
  enumerator.EnumDocument(checked(doc).kel);
  // Set after the walk, so that a walk that raises does not leave the flag on.
  OCProperties::Get(doc).knowsMembershipsOfPages = true;
  // The move is needed because a member of a local object is not moved implicitly on return.
  return std::move(enumerator.references);
}

void notifyAllPagesChanged(PDDoc doc) {
  // Each page has its own guard, so a damaged one does not keep the later pages from being
  // notified.
  for (int32_t i = 0; i < PDDocGetNumPages(doc); ++i)
    unlessDamaged([&] { PDPageNotifyContentsDidChange(AcquiredPDPage(doc, i)); });
}

}  // namespace tovk

using namespace tovk;

void PDPageEnumOCGs(PDPage page, PDOCGEnumProc procedure, void* clientData) {
  edge([&] {
    require(procedure);
    // The list is complete before the first call, so the procedure never runs during the walk. A
    // false result ends the enumeration.
    for (PDOCG group : groupsOf(page)) {
      if (!procedure(group, clientData)) return;
    }
  });
}

PDOCG* PDPageGetOCGs(PDPage page) {
  return edge([&] { return newListUnlessEmpty(groupsOf(page)); });
}
