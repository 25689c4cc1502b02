/* Lists of character offset ranges. A plug-in collects its search hits in one, and a text handler (a
 * "kind", see kinds.h) turns the list into a selection. */
#include "support/errors.h"
#include "text/access/text_access.h"

using namespace tovk;

void tovk::addRange(PDTextRangeNode& list, PDTextRangeNode range) {
  // The node may be a copy from another list, as in PDTextRangeListAddWord. Its link must go, or
  // this list would run on into nodes that the other list owns.
  range.next = nullptr;
  // The head of an empty list is filled in place, so the caller's pointer to the list stays valid.
  if (list.page == PDTextRangeNode::noPage) {
    list = range;
    return;
  }
  for (PDTextRangeNode* node = &list;; node = node->next) {
    if (node->page == range.page && node->kind == range.kind && node->part == range.part &&
        OffsetRange{node->first, node->last}.touches({range.first, range.last})) {
      // The search ends at the first match, and later nodes are not joined to the widened one.
      // Adding 5–9 to the list 0–4, 10–14 gives 0–9 and 10–14.
      node->first = std::min(node->first, range.first);
      node->last = std::max(node->last, range.last);
      return;
    }
    if (!node->next) {
      node->next = new PDTextRangeNode(range);
      return;
    }
  }
}

extern "C" {

PDTextRangeNode* PDTextRangeListNew() {
  return edge([] { return new PDTextRangeNode; });
}

void PDTextRangeListFree(PDTextRangeNode* list) { RangeListDeleter()(list); }

/* Returns the number of character offsets that the node covers when `character` is 0xFFFF, otherwise 1. */
uint32_t PDTextRangeGetLength(const PDTextRangeNode* node, uint16_t character) {
  return edge([&] {
    const bool isEmpty = required(node).page == PDTextRangeNode::noPage;
    // Both ends are inclusive, hence the 1: a node from 5 to 9 covers 5 offsets. Following nodes
    // are not counted.
    return character < UINT16_MAX ? 1u : isEmpty ? 0u : node->last - node->first + 1u;
  });
}

void PDTextRangeListAdd(PDDocTextObj object, PDTextRangeNode* list, int32_t page, uint16_t kind,
                        uint16_t part, uint16_t first, uint16_t count) {
  constexpr uint16_t firstIDWithoutWords = 3;
  edge([&] {
    require(object && list && page >= -1);
    if (count > 0 || !object->usableKind(kind) || object->kinds[kind].handler.id >= firstIDWithoutWords) {
      // The sum is formed in 32 bits, so it cannot wrap before shortOffset narrows it. From 10
      // with a count of 5, `last` is 14; a count of 0 is treated as 1 here.
      const uint16_t last = shortOffset(first + std::max<uint32_t>(count, 1) - 1);
      return addRange(*list, {{}, page, kind, part, first, last});
    }
    const PDTextWordList words = CoreToolTextAccessNewForObj(object, page, kind, part);
    // The word found below belongs to this list, so the list may be released only after the word's
    // ranges have been copied. If no word contains the offset, nothing is added.
    const auto release = onExit([&] { PDTextWordListRelease(words); });
    if (const PDTextWordRec* word = PDTextWordListFindOffset(words, kind, part, first, nullptr))
      PDTextRangeListAddWord(list, word);
  });
}

void PDTextRangeListAddWord(PDTextRangeNode* list, const PDTextWordRec* word) {
  // A word can have several ranges, and each is merged separately, so they need not end up in one
  // node.
  edge([&] {
    for (const PDTextRangeNode* range = required(word).ranges.get(); range; range = range->next)
      addRange(required(list), *range);
  });
}

void* PDDocTextObjMakeSelection(PDDocTextObj object, const PDTextRangeNode* list, BXAtom* type) {
  return edge([&]() -> void* {
    const PDDocTextObjRec::Kind* kind = required(object).usableKind(required(list).kind);
    if (!kind || !kind->handler.makeSelection || list->page == PDTextRangeNode::noPage) return nullptr;
    Vector<PDTextRange> ranges;
    // The first node decides the kind, and nodes of other kinds are left out. The array lives only
    // as long as the call, so the handler must copy what it wants to keep.
    for (const PDTextRangeNode* node = list; node; node = node->next)
      if (node->kind == list->kind) ranges.push_back({node->page, node->part, node->first, node->last});
    return kind->handler.makeSelection(kind->instance, ranges.data(), static_cast<int32_t>(ranges.size()),
                                       type);
  });
}

BXBool PDDocTextObjReleaseSelection(PDDocTextObj object, void* selection, BXAtom type) {
  return edge([&] {
    // Kinds are asked in order until one accepts the selection, so a handler must return false for
    // a type that is not its own.
    return std::ranges::any_of(required(object).kinds, [&](const PDDocTextObjRec::Kind& kind) {
      return kind.instance && kind.handler.releaseSelection &&
             kind.handler.releaseSelection(kind.instance, selection, type);
    });
  });
}

}  // extern "C"
