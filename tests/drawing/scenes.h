/* Small scenes that show what the drawing layer can do. They are drawn on white paper, with y growing
 * downward. */
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/graphics/port.h"

struct Scene {
  std::string name;
  int width, height;
  std::function<void(tovk::graphics::Port&)> draw;
};

const std::vector<Scene>& scenes();
