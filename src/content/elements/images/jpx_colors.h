/* The color specifications and the palette of a JPEG 2000 image, as objects that clients can inspect. */
#pragma once

#include "content/object.h"
#include "platform/jpx/header.h"
#include "tovk/jpx.h"

struct JPXColorSpaceRec : PDEObjectRec {
  static constexpr PDEType kind = kPDEColorSpaceJPX;
  JPXColorSpaceRec() : PDEObjectRec(kind) {}
  ~JPXColorSpaceRec() override;

  JPXColorSpaceType method = kJPXColorSpaceUnknown;
  JPXCSEnumAttrs attrs = {};
  tovk::Vector<uint8_t> profile;
  tovk::PDERef<JPXColorSpaceRec> next;
};

struct JPXPaletteRec : PDEObjectRec {
  static constexpr PDEType kind = kPDEPaletteJPX;
  explicit JPXPaletteRec(const tovk::jpx::Palette& palette);

  int32_t entries;
  tovk::Vector<int32_t> depths;
  tovk::Vector<uint8_t> table;
};

namespace tovk {

/* Returns the image's color specifications as a list linked by `next`, highest precedence first; null if
 * it has none. */
PDERef<JPXColorSpaceRec> JPXColorSpaceListNew(const jpx::Header& header);
/* Null when the image has no palette, or one of more than 24 columns. */
PDERef<JPXPaletteRec> JPXPaletteNewFromImage(const jpx::Header& header);

}  // namespace tovk
