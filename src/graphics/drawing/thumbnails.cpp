/* Making thumbnails by drawing pages small, and removing them. */
#include "document/pages/thumbnails.h"

#include "document/document.h"
#include "document/progress.h"
#include "graphics/drawing/page_drawing.h"
#include "graphics/drawing/pixel_buffer.h"
#include "objects/type_tests.h"
#include "support/notifications.h"

namespace tovk {
namespace {

constexpr double longestSide = 106; /* pixels */

ThumbColors colorsOf(const PDThumbCreationRec* creation) {
  if (!creation) return PDThumbNewColorSpaceRec(atoms::DeviceRGB, 8);
  require(TOVK_HAS_FIELD(creation, bitsPerComponent));
  require(creation->colorSpace == atoms::DeviceRGB || creation->colorSpace == atoms::DeviceGray);
  const int32_t bits = creation->bitsPerComponent;
  ThumbColors colors = PDThumbNewColorSpaceRec(creation->colorSpace, bits);
  if (TOVK_HAS_FIELD(creation, lookup) && creation->lookup) {
    require((bits == 1 || bits == 2 || bits == 4 || bits == 8) && creation->hival >= 0 &&
            creation->hival < 1 << bits);
    colors.lookup.assign(creation->lookup, creation->lookup + (creation->hival + 1) * colors.components);
  } else {
    require(bits == 8 || (colors.components == 1 && (bits == 1 || bits == 2 || bits == 4)));
  }
  return colors;
}

/* The gray levels that a pixel can have, as a palette. */
ThumbColors grayLevels(ThumbColors colors) {
  const int32_t highest = (1 << colors.bitsPerComponent) - 1;
  for (int32_t level = 0; level <= highest; ++level)
    colors.lookup.push_back(static_cast<uint8_t>(level * 255 / highest));
  return colors;
}

ThumbBitmap drawSmall(PDPage page, int32_t components) {
  BXFixedMatrix flipped;
  PDPageGetFlippedMatrix(page, &flipped);
  const graphics::Rect shown = toMatrix(flipped).map(toRect(page->cropBox));
  require(!shown.empty(), err::badThumb);
  const double scale = longestSide / std::max(shown.width(), shown.height());
  constexpr uint8_t white = 255;
  const auto pixelsFor = [&](double length) { return std::max(1, saturate<int32_t>(length * scale + 0.5)); };
  ThumbBitmap bitmap =
      PDThumbAllocBitmap(pixelsFor(shown.width()), pixelsFor(shown.height()), 8 * components, white);

  const CQELRasterPort port = newMemoryPort({bitmap.pixels.data(),
                                             {0, 0, bitmap.width, bitmap.height},
                                             static_cast<size_t>(bitmap.rowBytes),
                                             components == 1 ? qel::ColorSpace::gray : qel::ColorSpace::rgb});
  require(static_cast<bool>(port), err::noRasterizerPort);
  port->Concat(toMatrix(flipped) *
               graphics::Matrix{bitmap.width / shown.width(), 0, 0, bitmap.height / shown.height(), 0, 0});
  PDPageDrawContentsCore(page, {.port = port,
                                .flags = kPDDrawAnnotations,
                                .antialiasLevel = kPDAntialiasAll,
                                .mustFinish = true,
                                .replaceColors = false});
  return bitmap;
}

ThumbBitmap toIndexes(const ThumbBitmap& direct, const ThumbColors& colors) {
  const int32_t bits = colors.bitsPerComponent;
  ThumbBitmap indexed = PDThumbAllocBitmap(direct.width, direct.height, bits, 0);
  const uint8_t* color = direct.pixels.data();
  for (int32_t y = 0; y < direct.height; ++y) {
    for (int32_t bit = 0; bit < direct.width * bits; bit += bits, color += colors.components)
      indexed.pixels[y * indexed.rowBytes + bit / 8] |= nearestColor(colors.lookup, color, colors.components)
                                                        << (8 - bits - bit % 8);
  }
  return indexed;
}

/* Returns false for a page that cannot be drawn. */
bool makeThumb(PDDoc doc, int32_t index, const ThumbColors& colors) {
  AcquiredPDPage page;
  ThumbBitmap bitmap;
  if (unlessDamaged([&] { bitmap = drawSmall(page.Acquire(doc, index), colors.components); })) return false;
  if (colors.isIndexed()) {
    bitmap = toIndexes(bitmap, colors);
  } else if (colors.bitsPerComponent < 8) {
    bitmap = toIndexes(bitmap, grayLevels(colors));
  }
  PDThumbStore(page, colors, bitmap);
  return true;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

void PDDocCreateThumbs(PDDoc doc, int32_t first, int32_t last, const PDThumbCreationRec* creation,
                       const BXProgressMonitorProcs* monitor, void* monitorData, BXCancelProc cancel,
                       void* cancelData) {
  edge([&] {
    int32_t count;
    PDDocCheckPageRange(doc, &first, &last, &count);
    const ThumbColors colors = colorsOf(creation);
    PDDocRequirePerm(doc, kPDPermObjThumbnail, kPDPermOprCreate);
    PDDocRetryThumbs(doc);

    bool changed = false;
    const auto announce = onExit([&] {
      if (!changed) return;
      ResCachePurgeDoc(doc->kel);
      BXNotifyDocDidChangeThumbs(doc);
    });
    ProgressScope progress(monitor, monitorData, last - first + 1);
    for (int32_t index = first; index <= last && !(cancel && cancel(cancelData)); ++index) {
      changed |= makeThumb(doc, index, colors);
      progress.step(index - first + 1);
    }
  });
}

void PDDocDeleteThumbs(PDDoc doc, int32_t first, int32_t last, const BXProgressMonitorProcs* monitor,
                       void* monitorData) {
  edge([&] {
    int32_t count;
    PDDocCheckPageRange(doc, &first, &last, &count);
    PDDocRequirePerm(doc, kPDPermObjThumbnail, kPDPermOprDelete);
    const auto announce = onExit([&] { BXNotifyDocDidChangeThumbs(doc); });
    ProgressScope progress(monitor, monitorData, last - first + 1);
    for (int32_t index = first; index <= last; ++index) {
      PDPageRemoveThumb(AcquiredPDPage(doc, index));
      progress.step(index - first + 1);
    }
  });
}

BXBool PDPageHasThumb(PDPage page) {
  return edge([&]() -> BXBool { return !isNull(entryOf(checked(page).page, atoms::Thumb)); });
}

void PDPageSetThumb(PDPage page, KelObj image) {
  edge([&] {
    require(isNull(image) || isStream(image));
    if (isNull(image)) return PDPageRemoveThumb(page);
    KelDictPut(checked(page).page, atoms::Thumb, image);
    PDDocTrimThumbCache(page->doc, 0);
  });
}
