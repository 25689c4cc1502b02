/* The entries common to all annotations, and those of text annotations. */
#include <cstring>

#include "document/host_text.h"
#include "interactive/annotations/annotation.h"
#include "interactive/annotations/appearance.h"
#include "objects/accessors.h"
#include "support/geometry/fixed.h"
#include "support/time/clock.h"

namespace tovk {
namespace {

constexpr size_t dateBufferSize = 64;

PDColorValueRec defaultColor(PDAnnot annot) {
  constexpr PDColorValueRec lightYellow = {kPDDeviceRGB, {fixedOne, fixedOne, fixedOne * 3 / 5, 0}};
  const BXAtom subtype = nameOf(annot, atoms::Subtype);
  return subtype == atoms::Text || subtype == atoms::Popup ? lightYellow : rgbBlack;
}

bool readDate(PDAnnot annot, BXAtom key, BXTimeRec* date) {
  const PDAnnot owner = PDAnnotPopupOwner(annot);
  require(date);
  const KelObj text = KelDictGet(owner, key);
  if (isNull(text)) return false;
  require(isString(text), err::badAnnotation);
  const std::string_view bytes = stringBytes(text).substr(0, dateBufferSize - 1);
  return PDParseDateString(bytes.substr(0, bytes.find('\0')), date);
}

}  // namespace

void PDTextAnnotSetContentsInternal(PDAnnot annot, std::string_view contents) {
  putString(PDAnnotPopupOwner(annot), atoms::Contents, contents);
  BXTimeRec now;
  if (BXGetLocalTimeRec(&now)) PDAnnotSetDate(annot, &now);
}

bool PDAnnotGetCreationDate(PDAnnot annot, BXTimeRec* date) {
  return readDate(annot, atoms::CreationDate, date);
}

}  // namespace tovk

using namespace tovk;

void PDAnnotGetRect(PDAnnot annot, BXFixedRect* rect) {
  edge([&] {
    require(rect);
    PDAnnotGetRectEx(annot, rect, 0, 0);
  });
}

void PDAnnotSetRect(PDAnnot annot, const BXFixedRect* rect) {
  edge([&] {
    checkedAnnot(annot);
    require(rect);
    changeAnnot(annot, atoms::Rect, [&] { KelDictPutRect(KelObjGetDoc(annot), annot, atoms::Rect, rect); });
  });
}

uint32_t PDAnnotGetFlags(PDAnnot annot) {
  return edge([&] { return static_cast<uint32_t>(KelDictGetInt(checkedAnnot(annot), atoms::F)); });
}

void PDAnnotSetFlags(PDAnnot annot, uint32_t flags) {
  edge([&] {
    changeAnnot(checkedAnnot(annot), atoms::F, [&] {
      if (flags == 0) return KelDictRemove(annot, atoms::F);
      putInteger(annot, atoms::F, static_cast<int32_t>(flags));
    });
  });
}

BXBool PDAnnotGetColor(PDAnnot annot, PDColorValue color) {
  return edge([&] {
    const PDAnnot owner = PDAnnotPopupOwner(annot);
    require(color);
    const auto stored = colorEntry(owner);
    *color = stored.value_or(defaultColor(owner));
    return BXBool{stored.has_value()};
  });
}

void PDAnnotSetColor(PDAnnot annot, const PDColorValueRec* color) {
  edge([&] {
    checkedAnnot(annot);
    if (isSameColor(checkedRGB(color), defaultColor(annot))) {
      if (KelDictKnown(annot, atoms::C))
        changeAnnot(annot, atoms::C, [&] { KelDictRemove(annot, atoms::C); });
      return;
    }
    const auto stored = colorEntry(annot);
    if (!stored || !isSameColor(*stored, *color))
      changeAnnot(annot, atoms::C, [&] { putColorEntry(annot, *color); });
  });
}

int32_t PDAnnotGetTitle(PDAnnot annot, char* buffer, int32_t size) {
  return edge([&] {
    const PDAnnot owner = PDAnnotPopupOwner(annot);
    if (buffer && size > 0) buffer[0] = 0;
    return PDDictCopyStringValue(owner, "T", buffer, size);
  });
}

void PDAnnotSetTitle(PDAnnot annot, const char* title, int32_t length) {
  edge([&] {
    const PDAnnot owner = PDAnnotPopupOwner(annot);
    changeAnnot(owner, atoms::T, [&] {
      if (!title || length < 1) return KelDictRemove(owner, atoms::T);
      putString(owner, atoms::T, clientBytes(title, length));
    });
  });
}

BXBool PDAnnotGetDate(PDAnnot annot, BXTimeRec* date) {
  return edge([&] { return BXBool{readDate(annot, atoms::M, date)}; });
}

void PDAnnotSetDate(PDAnnot annot, const BXTimeRec* date) {
  edge([&] {
    const PDAnnot owner = PDAnnotPopupOwner(annot);
    char text[dateBufferSize];
    if (date) {
      PDFormatDateString(*date, text, sizeof text);
      BXTimeRec readBack;
      require(PDParseDateString(text, &readBack)); /* a 13th month would be stored, but not be read */
    }
    changeAnnot(owner, atoms::M, [&] {
      if (!date) return KelDictRemove(owner, atoms::M);
      putString(owner, atoms::M, text);
    });
  });
}

int32_t PDTextAnnotGetContents(PDAnnot annot, char* buffer, int32_t size) {
  return edge([&] {
    const PDAnnot owner = PDAnnotPopupOwner(annot);
    if (buffer && size > 0) memset(buffer, 0, static_cast<size_t>(size));
    return PDDictCopyStringValue(owner, "Contents", buffer, size);
  });
}

void PDTextAnnotSetContents(PDAnnot annot, const char* contents, int32_t length) {
  edge([&] {
    changeAnnot(annot, atoms::Contents, [&] {
      const PDAnnot owner = PDAnnotPopupOwner(annot);
      const std::string_view text = clientBytes(contents, length);
      /* Viewers prefer RC, the same text with styles, which may also stand without Contents. */
      const bool isStale = text.empty() || stringBytes(entryOf(owner, atoms::Contents)) != text;
      PDTextAnnotSetContentsInternal(annot, text);
      if (isStale) KelDictRemove(owner, atoms::RC);
    });
  });
}

BXBool PDTextAnnotIsOpen(PDAnnot annot) {
  return edge([&] { return BXBool{KelDictGetBool(checkedAnnot(annot), atoms::Open)}; });
}

void PDTextAnnotSetOpen(PDAnnot annot, BXBool open) {
  edge([&] {
    if (asBoolean(KelDictGet(checkedAnnot(annot), atoms::Open)) == (open != 0)) return;
    changeAnnot(annot, atoms::Open, [&] {
      const PDEKelDocDirtyGuard unmodified(KelObjGetDoc(annot));
      putBoolean(annot, atoms::Open, open);
    });
  });
}
