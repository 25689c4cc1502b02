/* Small scenes that show what the drawing layer can do. They are drawn on white paper, with y growing
 * downward. */
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/graphics/ports/port.h"

struct Scene {
  std::string name;
  int width, height;
  std::function<void(tovk::graphics::Port&)> draw;
  bool inks = false; /* drawn in cyan, magenta, yellow, black and the spot ink below, and then put on paper */
};

/* The ink of scenes that need one. */
tovk::graphics::ColorSpaceRef orangeInk();

const std::vector<Scene>& scenes();
