/* Bytes in tests: from text, from a file of data/, and from and to hexadecimal digits. */
#pragma once

#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>

#include "support/memory.h"

using Bytes = tovk::Vector<uint8_t>;

inline Bytes bytesOf(std::string_view text) { return {text.begin(), text.end()}; }

inline Bytes unhex(std::string_view digits) {
  Bytes bytes;
  std::string clean;
  for (char c : digits)
    if (c != ' ' && c != '\n') clean += c;
  for (size_t i = 0; i + 1 < clean.size(); i += 2)
    bytes.push_back(static_cast<uint8_t>(std::strtol(clean.substr(i, 2).c_str(), nullptr, 16)));
  return bytes;
}

inline std::string hex(const Bytes& bytes) {
  std::string text;
  for (uint8_t byte : bytes)
    for (int digit : {byte >> 4, byte & 15}) text += "0123456789abcdef"[digit];
  return text;
}

inline Bytes readFile(const std::string& name) {
  std::ifstream file("data/" + name, std::ios::binary);
  return Bytes(std::istreambuf_iterator<char>(file), {});
}

/* The picture that the samples of fax filters hold: one bit a pixel, whole bytes a row. */
namespace fax {
inline constexpr uint32_t width = 201, height = 90;
inline constexpr size_t rowBytes = (width + 7) / 8;

inline Bytes picture() {
  const Bytes file = readFile("fax.pbm");
  return {file.end() - height * rowBytes, file.end()};
}
}  // namespace fax
