/*
 * Carries the objects behind a flattened picture from the flattener to the output.
 * NewTrappingDataPort attaches an empty display list to the picture and hands the same list out
 * for recording. When the picture is painted, withTrappingHints finds the list under the shared
 * key, replays it through the port ahead of the image and closes the image section afterwards. The
 * port's trappingState and trappingBounds carry the values for the header of the hints.
 */
#include "printing/port/trapping.h"

#include "frame/bindings/qel.h"
#include "printing/port/print_port.h"

namespace tovk {
namespace {

using graphics::DisplayListPort;

const CTAVStringAtom& trappingKey() {
  static const auto& key = *new CTAVStringAtom("ZKTTransparencyTrappingData");
  return key;
}

const DisplayListPort* GetTrappingDataPort(const graphics::Paint& picture) {
  return static_cast<const DisplayListPort*>(picture.NGetInstance(trappingKey()));
}

graphics::Rect boundsOfPicture(const graphics::Paint& picture) {
  const bool isComposite = picture.type == graphics::Paint::composite;
  // A composite is measured by its first image. Any other picture must be an ImagePaint, since the
  // cast does not check it.
  const graphics::ImageRef& image = isComposite
                                        ? static_cast<const graphics::CompositePaint&>(picture).images[0]
                                        : static_cast<const graphics::ImagePaint&>(picture).picture;
  const graphics::IntRect& box = image->parts.bounds;
  return {1.0 * box.x0, 1.0 * box.y0, 1.0 * box.x1, 1.0 * box.y1};
}

/* Writes `marks`, the objects that were flattened into an image, as hints for a trapping device. The
 * coordinates of `marks` are in page space. Other devices skip the hints by byte count, since text in the
 * hints could contain any end marker. */
void WriteTrappingHints(PDPSPrintPortImpl& port, const DisplayListPort& marks) {
  PSOutput& out = port.out;
  auto replay = [&] {
    const SavedPortState saved(port);
    port.trappingProxy = true;
    auto endProxy = onExit([&] { port.trappingProxy = false; });
    port.NewPath();
    port.SetMatrix({});
    marks.PlayDisplayList(port);
  };
  // The end operator is part of the counted bytes, so a device that skips the hints skips it too.
  auto replayAndEnd = [&] {
    replay();
    out.print("ZKTEndXPHints\n%%%%ZKTEndXPHints\n");
  };
  port.writeSkippable(replayAndEnd, [&](size_t length) {
    const graphics::Rect& box = port.trappingBounds;
    out.print("%%%%Begin XP Trapping Hints\n");
    out.print("%F %F %F %F %s ZKTBeginXPHints not { ", box.x0, box.y0, box.width(), box.height(),
              PSBoolean(port.trappingState == 0));
    out.print("currentfile %d () /SubFileDecode filter flushfile } if\n", length);
  });
  out.print("%%%%End   XP Trapping Hints\n");
}

}  // namespace

TAVRef<DisplayListPort> CQNBFlattenerEvents::NewTrappingDataPort(int state, graphics::Paint& picture) {
  const TAVRef<DisplayListPort> marks = QELNewDisplayListPort();
  if (!marks || GetTrappingDataPort(picture)) return {};
  picture.RegisterInstance(trappingKey(), marks.get(),
                           [](void* list) { static_cast<DisplayListPort*>(list)->Release(); });
  // This reference belongs to the picture's entry, whose callback releases it. The one in `marks`
  // goes to the caller.
  marks->AddRef();
  if (state == 0 || state == 1) port_.trappingState = state;
  return marks;
}

void withTrappingHints(PDPSPrintPortImpl& port, const graphics::Paint& picture,
                       const std::function<void()>& paint) {
  const DisplayListPort* marks = GetTrappingDataPort(picture);
  if (!marks || port.out.inBody()) return paint();
  port.trappingBounds = port.toUser(port.state().colorMatrix).map(boundsOfPicture(picture));
  {
    // The block ends before `paint` runs, so the replay's changes to the matrix and path do not
    // reach the image.
    const SavedPortState saved(port);
    WriteTrappingHints(port, *marks);
  }
  paint();
  port.out.print("ZKTEndXPImage\n%%%%End   XP Image\n");
}

}  // namespace tovk
