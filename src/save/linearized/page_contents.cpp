/* Page contents in a linearized file: the first page is split into streams that can be shown as they
 * arrive, and the others are scanned for where they first use each shared resource. */
#include <algorithm>

#include "objects/dictionary.h"
#include "objects/guarded_walks.h"
#include "objects/images/inline_image.h"
#include "objects/streams/filters.h"
#include "objects/streams/stream.h"
#include "objects/syntax/parser.h"
#include "save/linearized/classifier.h"
#include "support/atoms.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

constexpr uint64_t splitFrom = 8192;
constexpr size_t mostPieces = 8;

bool usesLZW(KelObj contents) {
  if (isArray(contents)) contents = KelArrayGet(contents, 0);
  if (!isStream(contents)) return false;
  KelObj filter = KelDictGet(contents, atoms::Filter);
  auto isLZW = [](KelObj obj) { return isName(obj) && KelNameValue(obj) == atoms::LZWDecode; };
  if (!isArray(filter)) return isLZW(filter);
  for (int32_t n = 0; n < KelArrayLength(filter); ++n)
    if (isLZW(KelArrayGet(filter, n))) return true;
  return false;
}

/* Returns the offsets in the decoded content at which the pieces end: after an operator, at about every
 * eighth of `length`. The end of a damaged inline image is a guess, so everything from there on stays in
 * one piece. */
Vector<uint64_t> findCuts(KelDoc doc, const IOStm& content, KelObj resources, uint64_t length) {
  Vector<uint64_t> ends;
  uint64_t start = 0;
  for (KelToken token; ends.size() + 1 < mostPieces;) {
    KelReadToken(*content, true, token);
    if (token.type == KelTokenNone) break;
    if (token.is("BI") && !skipInlineImage(doc, content, resources)) break;
    uint64_t here = content->Tell();
    if (token.type != KelTokenWord || here < start + length / mostPieces) continue;
    ends.push_back(start = here);
  }
  if (start < length) ends.push_back(length);
  return ends;
}

}  // namespace

void PDLinStateRec::LinSplitFirstPageContent(KelObj page, KelObj contents) {
  if (isNull(contents)) return;
  IOStm content;
  uint64_t length = 0;
  BXErrorCode code = attempt([&] {
    content = KelContentsOpenStm(contents);
    length = IOStmCopyBytes(toTheEnd, *content, nullptr);
  });
  if (code || length < splitFrom ||
      content->broken) { /* unreadable content is left alone: other readers may cope */
    LinClassify(contents, LinCategory::firstPageContent);
    return LinWalkResources(contents);
  }
  const Vector<uint64_t> ends =
      findCuts(kel_, KelContentsOpenStm(contents), KelDictGetInherited(page, atoms::Resources), length);
  BXAtom filter = !(compression_ & kPDSaveNoLZW) && usesLZW(contents) ? atoms::LZWDecode : atoms::FlateDecode;
  content = KelContentsOpenStm(contents);
  KelObj pieces = KelNewArray(kel_, false, 0);
  uint64_t start = 0;
  for (uint64_t end : ends) {
    Vector<uint8_t> bytes(static_cast<size_t>(end - start) + 1, ' ');
    bytes.resize(content->Read(bytes.data(), bytes.size() - 1) + 1);
    bytes.back() = ' '; /* a reader that concatenates the pieces must not join two tokens */
    start = end;
    KelObj attributes = KelNewDict(kel_, false, 0);
    KelDictPut(attributes, atoms::Filter, KelNewName(kel_, false, filter));
    int64_t size = static_cast<int64_t>(bytes.size());
    IOStm source = BXVectorReadStmNew(std::move(bytes));
    KelObj piece = KelNewStream64(kel_, true, source.get(), 0, true, attributes, kelNullObj, size, false);
    KelArrayPut(pieces, KelArrayLength(pieces), piece);
    LinClassify(piece, LinCategory::firstPageContent);
  }
  KelDictPut(page, atoms::Contents, pieces);
}

/* ---- Where shared objects are used ---- */

namespace {

enum ResourceKind : uint8_t { font, xObject, colorSpace, extGState, properties, pattern, shading };

struct Resource {
  ResourceKind kind;
  KelObj obj;
};

/* Whether the operator takes a resource of that kind. */
bool uses(const KelToken& token, ResourceKind kind) {
  switch (kind) {
    case font: return token.is("Tf");
    case xObject: return token.is("Do");
    case colorSpace: return token.is("cs") || token.is("CS");
    case extGState: return token.is("gs");
    case properties: return token.is("BDC") || token.is("DP");
    case pattern: return token.is("scn") || token.is("SCN");
    case shading: return token.is("sh");
  }
  return false;
}

struct Use {
  Resource resource;
  uint64_t offset;
};

/* Returns the first use in `content` of each resource in `wanted`, which is keyed by resource name.
 * Removes the found ones from `wanted`. */
Vector<Use> findUses(KelDoc doc, const IOStm& content, KelObj resources,
                     Map<std::string_view, Resource>& wanted) {
  Vector<Use> found;
  ObjParser parser(content);
  ObjTree tree;
  for (ObjParserToken name, next; !wanted.empty();) {
    ObjParserNextToken(parser, name);
    if (name.type == KelTokenNone) break;
    if (name.is("BI") && !skipInlineImage(doc, content, resources)) break;
    if (name.is("<<") || name.is("[")) {
      ObjParserUngetToken(parser, name);
      ObjParserReadObject(parser, tree);
      continue;
    }
    if (name.type != KelTokenWord || name.text.empty() || name.text[0] != '/') continue;
    auto resource = wanted.find(std::string_view(name.text).substr(1));
    if (resource == wanted.end()) continue;
    ObjParserNextToken(parser, next);
    if (resource->second.kind == font && next.isNumber()) ObjParserNextToken(parser, next);
    if (!uses(next, resource->second.kind)) {
      ObjParserUngetToken(parser, next);
      continue;
    }
    found.push_back({resource->second, name.offset});
    wanted.erase(resource);
  }
  return found;
}

/* Whether `font` is the dictionary of a font for Latin text. */
bool PDFontDictIsNonSymbolic(KelObj font) {
  constexpr int32_t nonsymbolicFlag = 0x20;
  constexpr std::string_view standardNames[] = {
      "Courier",     "Courier-Oblique",   "Courier-Bold",   "Courier-BoldOblique",
      "Helvetica",   "Helvetica-Oblique", "Helvetica-Bold", "Helvetica-BoldOblique",
      "Times-Roman", "Times-Italic",      "Times-Bold",     "Times-BoldItalic"};
  if (isNull(entryOf(font, atoms::BaseFont))) return false;
  const KelObj descriptor = entryOf(font, atoms::FontDescriptor);
  if (!isNull(descriptor)) return asInteger(entryOf(descriptor, atoms::Flags)).value_or(0) & nonsymbolicFlag;
  return std::ranges::count(standardNames, atomText(nameOf(font, atoms::BaseFont))) != 0;
}

}  // namespace

void PDLinStateRec::LinScanPage(LinPageCollection& page) {
  if (!page.page || page.references.empty()) return;
  HashMap<uint32_t, uint8_t*> positions;
  for (LinSORefRec& reference : page.references) positions[reference.unit] = &reference.position;
  /* Records `position`, the point of first use in eighths of the content, for a shared object and the
   * shared objects that it refers to. An object keeps the first position that it gets. */
  auto place = [&](KelObj obj, uint8_t position) {
    /* A font that can be substituted does not need its program early. */
    const bool canBeSubstituted = PDFontDictIsNonSymbolic(obj);
    for (Vector<KelObj> open = {obj}; !open.empty();) {
      KelObj next = open.back();
      open.pop_back();
      auto found = positions.find(next.value & kelNumberMask);
      if (!next.indirect || found == positions.end()) continue;
      *found->second = position;
      positions.erase(found);
      if (canBeSubstituted && nameOf(next, atoms::Type) == atoms::FontDescriptor) continue;
      KelLinEnumStrong(next, [&](KelKey, KelObj value) {
        if (value.indirect) open.push_back(value);
      });
    }
  };
  KelObj dict = KelObjFromEntry(KelDocGetLoadedEntry(kel_, page.page));
  KelObj resources = KelDictGet(dict, atoms::Resources), contents = KelDictGet(dict, atoms::Contents);
  if (!isDict(resources)) return;
  auto placeAlone = [&](KelObj obj) {
    auto found = positions.find(obj.value & kelNumberMask);
    if (obj.indirect && found != positions.end()) *found->second = 0;
  };
  placeAlone(resources);
  placeAlone(contents);
  KelObj annots = KelDictGet(dict, atoms::Annots);
  for (int32_t n = 0; isArray(annots) && n < KelArrayLength(annots); ++n) {
    KelObj annot = KelArrayGet(annots, n);
    if (!annot.indirect || !positions.count(annot.value & kelNumberMask)) continue;
    placeAlone(annot);
    KelLinEnumStrong(KelDictGet(annot, atoms::AP), [&](KelKey, KelObj value) { place(value, 0); });
  }
  constexpr struct {
    BXAtom key;
    ResourceKind kind;
  } kinds[] = {
      {atoms::Font, font},           {atoms::XObject, xObject},       {atoms::ColorSpace, colorSpace},
      {atoms::ExtGState, extGState}, {atoms::Properties, properties}, {atoms::Pattern, pattern},
      {atoms::Shading, shading}};
  Map<std::string_view, Resource> wanted;
  for (const auto& item : kinds) {
    KelObj dictionary = KelDictGet(resources, item.key);
    if (!isDict(dictionary)) continue;
    placeAlone(dictionary);
    KelLinEnumStrong(dictionary, [&](KelKey key, KelObj value) {
      if (value.indirect && positions.count(value.value & kelNumberMask))
        wanted[kel_->names.text(key)] = {item.kind, value};
    });
  }
  if (wanted.empty() || isNull(contents)) return;
  Vector<Use> found;
  uint64_t length = 0;
  /* Damaged content only makes the hints less exact. */
  unlessDamaged([&] {
    IOStm content = KelContentsOpenStm(contents);
    unlessDamaged([&] { found = findUses(kel_, content, resources, wanted); });
    length = content->Tell() + IOStmCopyBytes(toTheEnd, *content, nullptr);
  });
  /* XObjects are placed last, so that an object they share with another resource gets that resource's
   * earlier position. */
  std::stable_partition(found.begin(), found.end(),
                        [](const Use& use) { return use.resource.kind != xObject; });
  for (const auto& item : wanted)
    if (item.second.kind == colorSpace) place(item.second.obj, 0);
  for (const Use& use : found) {
    uint64_t position = use.resource.kind == xObject ? 7 : length < 7 ? 0 : use.offset / (length / 7);
    place(use.resource.obj, static_cast<uint8_t>(position));
  }
}

}  // namespace tovk
