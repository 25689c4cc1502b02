/* Helpers for paints, and for the color defaults of a port. None of them needs an IPMachine. */
#pragma once

#include "frame/bindings/qel.h"

namespace tovk {

/* Sets relative colorimetric intent, overprint mode 0, no black generation and no undercolor removal. */
void IPSetPortColorDefaults(graphics::Port& port);

/* Paints a device rectangle in the paper color of the preferences. With `behindMarks` it uses the Multiply
 * blend mode, so that existing marks stay visible, and ignores a paper color other than white. */
void IPEraseToPaperColor(graphics::Port& port, const graphics::Rect& deviceRect, bool behindMarks);
/* Fills a rectangle of the device opaquely, whatever the port's state is, and leaves that state as it was. */
void fillDeviceRect(graphics::Port& port, const graphics::Rect& deviceRect, const CQELPaint& paint,
                    graphics::BlendMode mode = graphics::BlendMode::normal);

/* Returns a paint of one solid color. Raises when the graphics layer cannot create it. */
CQELPaint constantPaint(const CQELColorSpace& space, const float* components);
/* Returns a solid paint for one of the high-contrast colors that the preferences put in place of a
 * document's. */
CQELPaint replacementPaint(const std::array<float, 3>& rgb);
CQELPaint whitePaint();
/* The colorant None, which marks nothing. */
CQELPaint invisiblePaint();

/* An empty display list, for a pattern cell or a soft mask. */
CQELDisplayListPort newRecordingPort();
inline constexpr size_t recordedCallSize = 96; /* estimated bytes per call in a display list */

void clipToRect(graphics::Port& port, const graphics::Rect& rect);

}  // namespace tovk
