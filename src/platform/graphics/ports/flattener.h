/* Flattens transparency for targets that do not support it, such as printers. The page is recorded first.
 * Opaque text and paths are forwarded unchanged; everything else is rasterized into images ("pictures") in
 * the page's inks. */
#pragma once

#include "platform/graphics/ports/page_marks.h"
#include "platform/tav/streams.h"

namespace tovk::graphics {

class FlatteningPort : public DisplayListPort {
 public:
  /* `bounds` is in page units of 1/72 inch. `compositeSpace` is the space in which the pictures are
   * blended; returns null unless it is gray, RGB or CMYK. */
  static TAVRef<FlatteningPort> make(FlatSettingsRef settings, ColorSpaceRef compositeSpace,
                                     const Rect& bounds);

  const ColorSpaceRef& GetCompositeColorSpace() const { return space_; }
  /* Declares a spot color that is printed on its own plate. */
  void DefineSpotColorPlate(ColorSpaceRef ink);
  bool IsSpotColorCs(const ColorSpace& space) override;

  /* Sends the flattened page to `target`. Returns false when drawing or the target fails, or `progress`
   * cancels. A page that is too complex is sent as far as it was drawn, and leaves an error on this port. */
  bool ShowPageB(Port& target, TAVProgress* progress);

  FlatteningPort(FlatSettingsRef settings, ColorSpaceRef space, const Rect& bounds)
      : settings_(std::move(settings)), space_(std::move(space)), bounds_(bounds) {}

 private:
  bool sendPicture(Port& target, const PageLayers& layers, const IntRect& box, double scale);

  const FlatSettingsRef settings_;
  const ColorSpaceRef space_;
  const Rect bounds_;
  std::vector<ColorSpaceRef> spots_;
};

/* Gives out flattening ports for the tiles of a page, row by row. */
class FlatteningPortManager : public TAVObject {
 public:
  FlatteningPortManager(FlatSettingsRef settings, ColorSpaceRef compositeSpace, const Rect& bounds,
                        int columns, int rows)
      : settings_(std::move(settings)),
        space_(std::move(compositeSpace)),
        bounds_(bounds),
        columns_(std::clamp(columns, 1, 1000)),
        rows_(std::clamp(rows, 1, 1000)) {}

  TAVRef<FlatteningPort> GetFlatteningPortForCurrentTile() const;
  /* Advances to the next tile; returns false after the last one. */
  bool NextTile() { return ++tile_ < columns_ * rows_; }

 private:
  const FlatSettingsRef settings_;
  const ColorSpaceRef space_;
  const Rect bounds_;
  const int columns_, rows_;
  int tile_ = 0;
};

}  // namespace tovk::graphics
