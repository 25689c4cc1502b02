/* Pictures of the tests as PNG files: 8 bits, gray or RGB. */
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct Picture {
  int width = 0, height = 0, components = 3;
  std::vector<uint8_t> pixels;
};

bool writePng(const std::string& path, const Picture& picture);
/* Reads what writePng wrote. */
std::optional<Picture> readPng(const std::string& path);
