/* View destinations: [page type operands...], and the names that stand for them. */
#include "document/destinations.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "document/document.h"
#include "document/read_ahead.h"
#include "document/trees.h"
#include "objects/document.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

/* A fit type and its operands, one letter each: l left, b bottom, r right, t top, z zoom. */
struct FitType {
  BXAtom name;
  const char* operands;
};

constexpr FitType fitTypes[] = {
    {atoms::XYZ, "ltz"},   {atoms::Fit, ""},  {atoms::FitH, "t"},  {atoms::FitV, "l"},
    {atoms::FitR, "lbrt"}, {atoms::FitB, ""}, {atoms::FitBH, "t"}, {atoms::FitBV, "l"},
};

const FitType* findFitType(BXAtom name) {
  for (const FitType& type : fitTypes) {
    if (type.name == name) return &type;
  }
  return nullptr;
}

bool isDest(KelObj obj) {
  if (!isArray(obj)) return false;
  KelType type = KelObjGetType(KelArrayGet(obj, 0));
  return type == KelTypeDict || type == KelTypeInteger;
}

/* Finds the corner of `rect` that appears at the top left of the rotated page. `single` is for the fit
 * types with one coordinate (FitH, FitV and their B forms): `left` and `top` are swapped when the page is
 * rotated by 90 or 270 degrees. Where only one of two opposite sides is specified, that one counts. */
void cornerSeen(const BXFixedRect& rect, int32_t rotation, bool single, BXFixed* left, BXFixed* top) {
  const auto sorted = [](BXFixed a, BXFixed b) {
    if (a == kPDUnspecified) a = b;
    if (b == kPDUnspecified) b = a;
    return std::minmax({a, b});
  };
  const auto [minX, maxX] = sorted(rect.left, rect.right);
  const auto [minY, maxY] = sorted(rect.top, rect.bottom);
  switch (rotation) {
    case 0:
      *left = minX;
      *top = maxY;
      break;
    case 90:
      *left = single ? minY : minX;
      *top = single ? minX : minY;
      break;
    case 180:
      *left = maxX;
      *top = minY;
      break;
    case 270:
      *left = single ? maxY : maxX;
      *top = single ? maxX : maxY;
      break;
    default: *left = *top = single ? 0 : kPDUnspecified;
  }
}

KelObj coordinate(KelDoc doc, BXFixed value) {
  if (value == kPDUnspecified) return KelNewNull();
  return KelNewInteger(doc, false, static_cast<int32_t>((int64_t{value} + 0x8000) >> 16));
}

PDViewDest create(PDDocRec& doc, PDPage page, BXAtom fitType, const BXFixedRect* given, BXFixed zoom) {
  const FitType* type = findFitType(fitType);
  require(type, err::badAction);
  PDPageRec& record = checked(page);
  constexpr BXFixedRect nowhere = {kPDUnspecified, kPDUnspecified, kPDUnspecified, kPDUnspecified};
  BXFixedRect rect = given ? *given : nowhere;
  if (type->name != atoms::FitR && given) {
    BXFixed left, top;
    cornerSeen(rect, record.rotation, type->name != atoms::XYZ, &left, &top);
    rect.left = left;
    rect.top = top;
  }
  KelObj dest = KelNewArray(doc.kel, false, 6);
  KelArrayPut(dest, 0, record.doc == &doc ? record.page : KelNewInteger(doc.kel, false, record.index));
  KelArrayPut(dest, 1, KelNewName(doc.kel, false, type->name));
  int32_t index = 2;
  for (const char* operand = type->operands; *operand; ++operand, ++index) {
    KelObj value = *operand == 'l'          ? coordinate(doc.kel, rect.left)
                   : *operand == 'b'        ? coordinate(doc.kel, rect.bottom)
                   : *operand == 'r'        ? coordinate(doc.kel, rect.right)
                   : *operand == 't'        ? coordinate(doc.kel, rect.top)
                   : zoom == kPDUnspecified ? KelNewNull()
                                            : KelNewFixed(doc.kel, false, zoom);
    KelArrayPut(dest, index, value);
  }
  return dest;
}

BXFixed fixedIn(KelObj array, int32_t index) {
  KelObj number = KelArrayGet(array, index);
  if (!isNumber(number)) return kPDUnspecified;
  return saturate<BXFixed>(static_cast<double>(KelFloatValue(number)) * 65536);
}

/* Returns -1 if the page is not in its document any more. */
int32_t pageIn(KelObj dest) {
  KelObj page = KelArrayGet(dest, 0);
  if (isInteger(page)) return KelIntegerValue(page);
  return isDict(page) ? PDPageNumFromKelObj(page) : -1;
}

bool isUnicode(std::string_view text) { return text.substr(0, 2) == "\xFE\xFF"; }

}  // namespace

int32_t PDViewDestGetValidPageNum(PDViewDest dest, PDDoc doc) {
  int32_t page = isDest(dest) ? pageIn(dest) : -1;
  return page >= 0 && page < PDDocGetNumPages(doc) ? page : -1;
}

}  // namespace tovk

using namespace tovk;

PDViewDest PDViewDestCreate(PDDoc doc, PDPage page, BXAtom fitType, const BXFixedRect* rect, BXFixed zoom) {
  return edge([&] {
    PDDocRec& it = checked(doc);
    PDDocRequirePerm(doc, kPDPermObjDocument, kPDPermOprModify);
    return create(it, page, fitType, rect, zoom);
  });
}

void PDViewDestDestroy(PDViewDest dest) {
  edge([&] { ignoreErrors([&] { KelObjDestroy(dest); }); });
}

BXBool PDViewDestIsValid(PDViewDest dest) {
  return edge([&]() -> BXBool {
    if (isArray(dest)) ignoreErrors([&] { PDDocReadAheadObject(KelArrayGet(dest, 0)); });
    return isDest(dest);
  });
}

PDViewDest PDViewDestFromKelObj(KelObj obj) {
  return edge([&] {
    require(isDest(obj), err::badAction);
    return obj;
  });
}

KelObj PDViewDestGetKelObj(PDViewDest dest) {
  return edge([&] { return isDest(dest) ? dest : KelNewNull(); });
}

void PDViewDestGetAttr(PDViewDest dest, int32_t* page, BXAtom* fitType, BXFixedRect* rect, BXFixed* zoom) {
  edge([&] {
    require(isArray(dest), err::badAction);
    KelObj name = KelArrayGet(dest, 1);
    const FitType* type = findFitType(isName(name) ? KelNameValue(name) : atoms::FitR);
    BXFixedRect seen = {kPDUnspecified, kPDUnspecified, kPDUnspecified, kPDUnspecified};
    BXFixed seenZoom = kPDUnspecified;
    int32_t index = 2;
    for (const char* operand = type ? type->operands : ""; *operand; ++operand, ++index) {
      BXFixed& target = *operand == 'l'   ? seen.left
                        : *operand == 'b' ? seen.bottom
                        : *operand == 'r' ? seen.right
                        : *operand == 't' ? seen.top
                                          : seenZoom;
      target = fixedIn(dest, index);
    }
    if (type && type->name == atoms::FitR && seen.bottom > seen.top) std::swap(seen.top, seen.bottom);
    if (page) *page = pageIn(dest);
    if (fitType) *fitType = isName(name) ? KelNameValue(name) : atoms::FitR;
    if (rect) *rect = seen;
    if (zoom) *zoom = seenZoom;
  });
}

KelObj PDViewDestResolve(KelObj dest, PDDoc doc) {
  return edge([&] {
    PDDocRec& it = checked(doc);
    KelType type = KelObjGetType(dest);
    if (type != KelTypeName && type != KelTypeString) return dest;
    PDDocReadAheadDests(doc);
    KelObj found = KelNewNull();
    if (type == KelTypeName) {
      KelObj dests = dictOf(it.catalog, atoms::Dests);
      if (isDict(dests)) found = KelDictGet(dests, KelNameValue(dest));
    } else {
      int32_t length;
      const char* bytes = KelStringValue(dest, &length);
      String key(bytes, static_cast<size_t>(length));
      found = PDNameTreeLookup(dictOf(dictOf(it.catalog, atoms::Names), atoms::Dests), key.data(), length);
    }
    return isDict(found) ? KelDictGet(found, atoms::D) : found;
  });
}

/* If `key` is not found and is not UTF-16, it is converted from the host encoding to UTF-16 and looked up
 * again. */
KelObj PDNameTreeLookup(KelObj tree, const char* key, int32_t length) {
  return edge([&] {
    KelObj value = KelNewNull();
    if (PDNameTreeGet(tree, key, length, &value) ||
        isUnicode({key, static_cast<size_t>(std::max(0, length))}))
      return value;
    int32_t size = PDXlateToExtPDFDocEnc(key, length, true, nullptr, 0);
    String converted(static_cast<size_t>(size), 0);
    PDXlateToExtPDFDocEnc(key, length, true, converted.data(), size);
    PDNameTreeGet(tree, converted.data(), size, &value);
    return value;
  });
}
