/* Read-only views of Flate and JPEG 2000 image streams. */
#include "content/elements/images/image.h"
#include "content/elements/images/jpx_colors.h"
#include "graphics/images/jpx_image.h"
#include "objects/streams/stream.h"

using namespace tovk;

// Holds nothing but the stream. The getters read the dictionary anew at each call, so they show
// later changes to it.
struct PDEImageFlateRec final : PDEResource {
  static constexpr PDEType kind = kPDEImageFlate;
  explicit PDEImageFlateRec(KelObj stream) : PDEResource(kind, stream) {}
  void dump(const PDEDump& out) override { out.print(this, "ImageFlate\n"); }
};

// The fields below are a snapshot of the JPEG 2000 header. Read them through `loaded`, since they
// are empty until it has run.
struct PDEImageJPXRec final : PDEResource {
  static constexpr PDEType kind = kPDEImageJPX;
  explicit PDEImageJPXRec(KelObj stream) : PDEResource(kind, stream) {}
  void dump(const PDEDump& out) override { out.print(this, "ImageJPX\n"); }

  PDEImageJPXAttrs attrs = {};
  int32_t colorSpaceCount = 0;
  PDERef<JPXColorSpaceRec> colorSpace;
  PDERef<JPXPaletteRec> palette;
};

namespace {

// Callers pass the size of their own PDEImageJPXAttrs to PDEImageJPXGetAttrs, so the layout of
// this record must not change unnoticed.
static_assert(sizeof(PDEImageJPXAttrs) == 220);

/* Returns the view, after filling its fields from the JPEG 2000 header on first use. The fields stay empty
 * if the data cannot be read. */
PDEImageJPXRec& loaded(PDEImageJPX view) {
  // `filled` is set only on success, so a view whose data could not be opened tries again at the
  // next call.
  if (checked(view).attrs.filled) return *view;
  const JPXStream data = JP2KStreamOpenImage(view->kelObj());
  if (!data) return *view;
  const jpx::Decoder& decoder = data->decoder();
  // `data` is closed when this function returns, so everything that the getters need is copied out
  // of the header here.
  view->colorSpaceCount = static_cast<int32_t>(decoder.header().colors.size());
  view->colorSpace = JPXColorSpaceListNew(decoder.header());
  view->palette = JPXPaletteNewFromImage(decoder.header());
  const jpx::Box image = decoder.GetImageResolutionBoundingBox(decoder.GetMaxRes()),
                 tile = decoder.GetTileResolutionBoundingBox(0, 0, decoder.GetMaxRes());
  // Assigned after the color spaces and the palette: if making those raises, `filled` is still 0
  // and the next call starts over.
  view->attrs = {.filled = 1,
                 .width = image.width(),
                 .height = image.height(),
                 .tileWidth = static_cast<uint32_t>(tile.width()),
                 .tileHeight = static_cast<uint32_t>(tile.height()),
                 .highestResolution = decoder.GetMaxRes(),
                 .numComponents = static_cast<int32_t>(decoder.depths().size())};
  // Depths that do not fit in the fixed array are left out, while `numComponents` still gives the
  // full number. A reader of `depths` must therefore stop at the smaller of the two.
  std::copy_n(decoder.depths().begin(), std::min(decoder.depths().size(), std::size(view->attrs.depths)),
              view->attrs.depths);
  return *view;
}

int32_t KelImageGetBitsPerComponent(KelObj image) {
  // A missing entry, or one that is not an integer, counts as 1.
  return asInteger(entryOf(image, atoms::BitsPerComponent)).value_or(1);
}

BXAtom KelImageGetIntent(KelObj image) {
  const BXAtom intent = nameOf(image, atoms::Intent);
  return intent == BXAtomNull ? atoms::RelativeColorimetric : intent;
}

template <class View>
View* acquireView(PDEImage image, BXAtom filter) {
  // PDEImageGetType checks the image and gives Unknown when it has no xObject, so a view is made
  // only for a stream with the wanted filter. The caller owns the returned reference.
  return edge([&] {
    return PDEImageGetType(image) == filter ? PDEObjectCreate<View>(image->kelObj()).detach() : nullptr;
  });
}

}  // namespace

PDEImageFlate PDEImageAcquireImageFlate(PDEImage image) {
  return acquireView<PDEImageFlateRec>(image, atoms::FlateDecode);
}

void PDEImageFlateGetKelObj(PDEImageFlate view, KelObj* stream) {
  edge([&] { required(stream) = checked(view).kelObj(); });
}

void PDEImageFlateGetAttrs(PDEImageFlate view, PDEImageAttrs* attrs, uint32_t size) {
  edge([&] {
    // Wraps the stream in a temporary image to reuse statedAttributes. The image is gone after
    // this statement, which is why the result is held by value.
    PDEImageAttrs stated =
        statedAttributes(*PDEObjectCreate<PDEImageRec>(PDEXObjectNew(checked(view).kelObj())));
    // The view describes the stored data, so a stencil mask is reported as a plain image; without
    // a BitsPerComponent entry it has 1 bit.
    stated.flags &= ~kPDEImageIsMask;
    stated.bitsPerComponent = KelImageGetBitsPerComponent(view->kelObj());
    stated.intent = KelImageGetIntent(view->kelObj());
    giveRecord(stated, attrs, size);
  });
}

PDEColorSpace PDEImageFlateAcquireColorSpace(PDEImageFlate view) {
  return edge([&] { return colorSpaceOf(entryOf(checked(view).kelObj(), atoms::ColorSpace)).detach(); });
}

BXStm PDEImageFlateGetDataStm(PDEImageFlate view, uint32_t flags) {
  return edge([&] {
    // Only the kPDEImageEncodedData bit is tested; other flags have no effect.
    const uint32_t mode =
        flags & kPDEImageEncodedData ? KelStmModeDecryptedOwnData : KelStmModeDecodedOwnData;
    return KelStreamOpenStm(checked(view).kelObj(), mode);
  });
}

PDEImageJPX PDEImageAcquireImageJPX(PDEImage image) {
  return acquireView<PDEImageJPXRec>(image, atoms::JPXDecode);
}

void PDEImageJPXGetKelObj(PDEImageJPX view, KelObj* stream) {
  edge([&] { required(stream) = checked(view).kelObj(); });
}

void PDEImageJPXGetAttrs(PDEImageJPX view, PDEImageJPXAttrs* attrs, uint32_t size) {
  edge([&] { giveRecord(loaded(view).attrs, attrs, size); });
}

PDEColorSpace PDEImageJPXAcquireColorSpace(PDEImageJPX view) {
  return edge([&] {
    const KelObj space = entryOf(checked(view).kelObj(), atoms::ColorSpace);
    // JPEG 2000 data can specify its own colors, so the entry may be absent. A client then gets
    // null here and can turn to PDEImageJPXAcquireJPXColorSpace.
    return isNull(space) ? nullptr : colorSpaceOf(space).detach();
  });
}

BXStm PDEImageJPXGetDataStm(PDEImageJPX view) {
  return edge([&] {
    return loaded(view).attrs.filled ? KelStreamOpenStm(view->kelObj(), KelStmModeDecodedOwnData) : nullptr;
  });
}

int32_t PDEImageJPXGetNumColorSpaces(PDEImageJPX view) {
  return edge([&] { return loaded(view).colorSpaceCount; });
}

JPXColorSpace PDEImageJPXAcquireJPXColorSpace(PDEImageJPX view) {
  // The temporary PDERef adds a reference, which `detach` hands to the caller; the view keeps its
  // own.
  return edge([&] { return PDERef<JPXColorSpaceRec>(loaded(view).colorSpace).detach(); });
}

BXBool PDEImageJPXHasPalette(PDEImageJPX view) {
  // Also false for unreadable data and for a palette that JPXPaletteNewFromImage rejects for its
  // number of columns.
  return edge([&] { return static_cast<bool>(loaded(view).palette); });
}

JPXPalette PDEImageJPXAcquirePalette(PDEImageJPX view) {
  return edge([&] { return PDERef<JPXPaletteRec>(loaded(view).palette).detach(); });
}
