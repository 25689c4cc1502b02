/* Page contents in a linearized file: the first page is split into streams that can be shown as they
 * arrive, and the others are scanned for where they first use each shared resource. */
#include <algorithm>

#include "objects/dictionary.h"
#include "objects/entries.h"
#include "objects/images/inline_image.h"
#include "objects/streams/filters.h"
#include "objects/streams/stream.h"
#include "objects/syntax/parser.h"
#include "objects/walks/guarded_walks.h"
#include "save/change_watch.h"
#include "save/linearized/classifier.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/streams/kinds.h"

namespace tovk {
namespace {

/* A first page is split if its decoded content has from `splitFrom` to `splitUpTo` bytes. */
constexpr uint64_t splitFrom = 8192, splitUpTo = limits::filterInput;
constexpr size_t mostPieces = 8;

bool LinUsesLZW(KelObj contents) {
  if (isArray(contents)) contents = KelArrayGet(contents, 0);
  if (!isStream(contents)) return false;
  KelObj filter = KelDictGet(contents, atoms::Filter);
  auto isLZW = [](KelObj obj) { return isName(obj, atoms::LZWDecode); };
  if (!isArray(filter)) return isLZW(filter);
  for (int32_t n = 0; n < KelArrayLength(filter); ++n)
    if (isLZW(KelArrayGet(filter, n))) return true;
  return false;
}

/* Returns the offsets in the decoded content at which the pieces end: after a name, an operator or a bracket,
 * at about every eighth of `length`. The end of a damaged inline image is a guess, so everything from there
 * on stays in one piece. */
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

/* The bytes of decoded content; 0 if the content is damaged or has more than `splitUpTo` bytes. */
uint64_t LinStreamLength(KelObj contents) {
  IOStm content = KelContentsOpenStm(contents);
  const uint64_t length = IOStmCopyBytes(splitUpTo + 1, *content, nullptr);
  return content->broken || length > splitUpTo ? 0 : length;
}

KelObj LinNewEncodedStream(KelDoc doc, Vector<uint8_t> bytes, BXAtom filter) {
  KelObj attributes = KelNewDict(doc, false, 0);
  putName(attributes, atoms::Filter, filter);
  const int64_t size = static_cast<int64_t>(bytes.size());
  IOStm source = BXVectorReadStmNew(std::move(bytes));
  return KelNewStream64(doc, true, source.get(), 0, true, attributes, kelNullObj, size, false);
}

}  // namespace

void PDLinStateRec::LinSplitFirstPageContent(KelObj page, KelObj contents) {
  if (isNull(contents)) return;
  Vector<uint64_t> ends;
  /* Content that cannot be read is left as it is: other readers may cope with it. */
  unlessDamaged([&] {
    const uint64_t length = LinStreamLength(contents);
    if (length < splitFrom) return;
    ends = findCuts(kel_, KelContentsOpenStm(contents), KelDictGetInherited(page, atoms::Resources), length);
  });
  if (ends.empty()) {
    LinClassify(contents, LinCategory::firstPageContent);
    return LinWalkResources(contents);
  }
  const UncountedChanges uncounted(doc_);
  BXAtom filter =
      !(compression_ & kPDSaveNoLZW) && LinUsesLZW(contents) ? atoms::LZWDecode : atoms::FlateDecode;
  IOStm content = KelContentsOpenStm(contents);
  KelObj pieces = KelNewArray(kel_, false, 0);
  uint64_t start = 0;
  for (uint64_t end : ends) {
    Vector<uint8_t> bytes(static_cast<size_t>(end - start) + 1, ' ');
    bytes.resize(content->Read(bytes.data(), bytes.size() - 1) + 1);
    bytes.back() = ' '; /* a reader that concatenates the pieces must not join two tokens */
    start = end;
    KelObj piece = LinNewEncodedStream(kel_, std::move(bytes), filter);
    append(pieces, piece);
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
Vector<Use> KelLinScanContentResources(KelDoc doc, const IOStm& content, KelObj resources,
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

/* Sets the positions of one page's shared references: where the page first uses each object, in eighths of
 * its content. */
class DivisorCalc {
 public:
  DivisorCalc(KelDoc doc, LinPageCollection& page) : doc_(doc) {
    for (LinSORefRec& reference : page.references) unplaced_[reference.unit] = &reference.position;
  }

  void run(KelObj page) {
    KelObj resources = KelDictGet(page, atoms::Resources), contents = KelDictGet(page, atoms::Contents);
    if (!isDict(resources)) return;
    placeAtStart(resources);
    placeAtStart(contents);
    placeAnnots(KelDictGet(page, atoms::Annots));
    LinScanResources(resources);
    if (!wanted_.empty() && !isNull(contents)) LinScanContent(resources, contents);
  }

 private:
  bool isUnplaced(KelObj obj) const { return obj.indirect && unplaced_.count(numberOf(obj)); }

  /* Gives position 0 to the object alone, not to what it refers to. */
  void placeAtStart(KelObj obj) {
    if (isUnplaced(obj)) *unplaced_[numberOf(obj)] = 0;
  }

  /* Gives `position` to a shared object and to the shared objects that it refers to. An object keeps the
   * first position that it gets here. */
  void place(KelObj obj, uint8_t position) {
    /* A font that can be substituted does not need its program early. */
    const bool canBeSubstituted = PDFontDictIsNonSymbolic(obj);
    for (Vector<KelObj> open = {obj}; !open.empty();) {
      KelObj next = open.back();
      open.pop_back();
      if (!isUnplaced(next)) continue;
      *unplaced_[numberOf(next)] = position;
      unplaced_.erase(numberOf(next));
      if (canBeSubstituted && nameOf(next, atoms::Type) == atoms::FontDescriptor) continue;
      KelLinEnumStrong(next, [&](KelKey, KelObj value) {
        if (value.indirect) open.push_back(value);
      });
    }
  }

  void placeAnnots(KelObj annots) {
    for (int32_t n = 0; isArray(annots) && n < KelArrayLength(annots); ++n) {
      KelObj annot = KelArrayGet(annots, n);
      if (!isUnplaced(annot)) continue;
      placeAtStart(annot);
      KelLinEnumStrong(entryOf(annot, atoms::AP), [&](KelKey, KelObj value) { place(value, 0); });
    }
  }

  /* Collects the page's shared resources in wanted_. */
  void LinScanResources(KelObj resources) {
    constexpr struct {
      BXAtom key;
      ResourceKind kind;
    } kinds[] = {
        {atoms::Font, font},           {atoms::XObject, xObject},       {atoms::ColorSpace, colorSpace},
        {atoms::ExtGState, extGState}, {atoms::Properties, properties}, {atoms::Pattern, pattern},
        {atoms::Shading, shading}};
    for (const auto& item : kinds) {
      KelObj dictionary = KelDictGet(resources, item.key);
      if (!isDict(dictionary)) continue;
      placeAtStart(dictionary);
      KelLinEnumStrong(dictionary, [&](KelKey key, KelObj value) {
        if (isUnplaced(value)) wanted_[doc_->names.text(key)] = {item.kind, value};
      });
    }
  }

  void LinScanContent(KelObj resources, KelObj contents) {
    Vector<Use> found;
    uint64_t length = 0;
    /* Damaged content only makes the hints less exact. */
    unlessDamaged([&] {
      IOStm content = KelContentsOpenStm(contents);
      unlessDamaged([&] { found = KelLinScanContentResources(doc_, content, resources, wanted_); });
      length = content->Tell() + IOStmCopyBytes(toTheEnd, *content, nullptr);
    });
    /* XObjects are placed last, so that an object they share with another resource gets that resource's
     * earlier position. */
    std::stable_partition(found.begin(), found.end(),
                          [](const Use& use) { return use.resource.kind != xObject; });
    for (const auto& item : wanted_)
      if (item.second.kind == colorSpace) place(item.second.obj, 0);
    constexpr uint8_t last = LinSORefRec::unknownPosition - 1;
    for (const Use& use : found) {
      const uint64_t position = length < last ? 0 : use.offset / (length / last);
      place(use.resource.obj, use.resource.kind == xObject ? last : static_cast<uint8_t>(position));
    }
  }

  KelDoc doc_;
  HashMap<uint32_t, uint8_t*> unplaced_;   /* object number -> the position field of the page's reference */
  Map<std::string_view, Resource> wanted_; /* by name: the shared resources whose use is not found yet */
};

}  // namespace

void LinScanPage(KelDoc doc, LinPageCollection& page) {
  if (!page.page || page.references.empty()) return;
  DivisorCalc(doc, page).run(KelObjFromEntry(KelDocGetLoadedEntry(doc, page.page)));
}

}  // namespace tovk
