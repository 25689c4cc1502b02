#include "text/walk/tags.h"

#include "objects/type_tests.h"

namespace tovk {
namespace {

using Control = PDWordAccessControl;

/* Updates `control` for the marked-content tags and structure types that affect text extraction. */
void applyTag(Control& control, std::string_view tag, KelObj properties) {
  if (tag == "ReversedChars") control.flags |= Control::reversedChars;
  if (tag == "TagSuspect" && !isNull(properties)) control.flags |= Control::artifact | Control::suspect;
  if (tag != "Artifact") return;
  control.flags |= Control::artifact;
  control.structureType = BXAtomNull;
  if (nameOf(properties, atoms::Type) == atomFromText("Printing")) control.flags |= Control::hidden;
}

/* Whether the two are NonStruct elements side by side, as browsers write for the cells of a table without
 * borders. */
bool areCells(KelObj a, KelObj b) {
  const auto isNonStruct = [](KelObj element) {
    return nameOf(element, atoms::S) == atomFromText("NonStruct");
  };
  return !KelObjEqual(a, b) && isNonStruct(a) && isNonStruct(b) &&
         KelObjEqual(entryOf(a, atoms::P), entryOf(b, atoms::P));
}

}  // namespace

KelObj WXEStateMap::beginSequence(Control& control, BXAtom tag, KelObj properties, KelObj stream) {
  KelObj replacement = kelNullObj;
  unlessDamaged([&] {
    const int32_t mcid = asInteger(entryOf(properties, atoms::MCID)).value_or(-1);
    const KelObj owner = mcid < 0 ? kelNullObj : owners_.ownerOf(stream, mcid);
    if (isNull(owner)) return applyTag(control, atomText(tag), properties);

    control.mcid = mcid;
    control.structureType = nameOf(owner, atoms::S);
    if (control.structureType != BXAtomNull) applyTag(control, atomText(control.structureType), properties);
    blockIsPending_ |= startsBlock(owner, mcid, stream);
    const KelObj text = entryOf(owner, atoms::ActualText, KelTypeString);
    if (isNull(text)) return;
    if (replacedElements_.first(owner))
      replacement = text;
    else
      control.flags |= Control::hidden;
  });
  return replacement;
}

void WXEStateMap::MarkTextShown(Control& control) {
  if (control.mcid < 0) control.flags |= Control::artifact;
  if (control.mcid >= 0 && std::exchange(blockIsPending_, false)) control.flags |= Control::startsBlock;
}

/* Returns `element` if it is block-level, else its nearest block-level ancestor, else the null object. A
 * NonStruct element has no meaning of its own: browsers put each piece of a line that has a style of its own
 * into one, even within a word. */
KelObj WXEStateMap::blockOf(KelObj element) {
  const auto isBlock = [&](KelObj node) {
    BXAtom standard;
    return roles_.ResolveRole(nameOf(node, atoms::S), &standard) && atomText(standard) != "NonStruct" &&
           roles_.GetCategory(standard) != StructCategory::inlineLevel;
  };
  Vector<uint64_t> path;
  KelObj block = kelNullObj;
  findUpward(element, [&](KelObj node) {
    if (const auto known = blocks_.find(KelObjIdentity(node)); known != blocks_.end()) {
      block = known->second;
      return true;
    }
    path.push_back(KelObjIdentity(node));
    if (isBlock(node)) block = node;
    return !isNull(block);
  });
  for (const uint64_t node : path) blocks_.emplace(node, block);
  return block;
}

/* Returns the first marked content on this page below `element`; an unreadable kid if there is none, or if
 * the search is given up. Elements of a hostile file may share huge subtrees, so all searches for one page
 * together look at no more than `mostKids` kids. */
const StructKid& WXEStateMap::firstContentOf(KelObj element) {
  constexpr size_t deepest = 32, mostKids = 1 << 20;
  const auto [entry, isNew] = firstContents_.try_emplace(KelObjIdentity(element));
  StructKid& first = entry->second;
  const auto mayEnter = [&](KelObj node) {
    searchedKids_ += static_cast<size_t>(PDSNodeGetNumKids(node));
    return searchedKids_ <= mostKids;
  };
  if (!isNew || !mayEnter(element)) return first;
  walkKids(element, pages_.pageOf(element), [&](const StructKid& kid, const KidPlace& place) {
    if (kid.kind == KidKind::element)
      return place.depth < deepest && mayEnter(kid.value) ? WalkStep::enter : WalkStep::stop;
    if (kid.kind != KidKind::markedContent || !KelObjEqual(kid.page, page_)) return WalkStep::skip;
    first = kid;
    return WalkStep::stop;
  });
  return first;
}

/* Whether this marked content starts a new block-level element, such as a paragraph. Returning to a
 * paragraph after a nested block does not. */
bool WXEStateMap::startsBlock(KelObj owner, int32_t mcid, KelObj stream) {
  const KelObj block = blockOf(owner);
  const std::optional<KelObj> last = std::exchange(lastBlock_, block);
  const KelObj lastOwner = std::exchange(lastOwner_, owner);
  if (!last) return true;
  if (KelObjEqual(*last, block) && !areCells(entryOf(lastOwner, atoms::P), entryOf(owner, atoms::P)))
    return false;
  const StructKid& first = firstContentOf(owner);
  return first.mcid == mcid && KelObjEqual(first.content(), stream);
}

}  // namespace tovk
