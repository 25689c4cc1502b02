/* A multiple-master Type 1 font for tests. */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tovk {

// Type 1 encryption: a byte is XORed with the key's high byte, and the next key follows from the
// cipher byte. The key comes by value, so a call starts afresh. makeMasters nests it, with
// charstrings under 4330 inside the private part under 55665.
inline std::string encrypted(std::string text, uint16_t key) {
  for (char& c : text) {
    c = static_cast<char>(c ^ key >> 8);
    // The cast keeps bytes above 127 from going negative, and the unsigned factor holds products
    // up to 65790 * 52845, too large for an int.
    key = static_cast<uint16_t>((static_cast<uint8_t>(c) + key) * 52845u + 22719u);
  }
  return text;
}

/* A font whose glyph A is 300 wide in the lightest master and 500 in the heaviest. */
inline std::vector<uint8_t> makeMasters() {
  const std::string notdef = encrypted("0000\x8B\x8B\x0D\x0E", 4330); /* 0 0 hsbw endchar */
  // The blend starts from 300 and adds the second weight times 200, so weights 0.5 and 0.5 give
  // 400. The pop brings that result back for hsbw.
  const std::string a = encrypted("0000\x8B\xF7\xC0\xF7\x5C\x8D\x99\x0C\x10\x0C\x11\x0D\x0E",
                                  4330); /* 0 300 200 2 14 callothersubr pop */
  auto glyph = [](const char* name, const std::string& data) {
    return "/" + std::string(name) + " " + std::to_string(data.size()) + " RD " + data + " ND\n";
  };
  const std::string font =
      "%!PS-AdobeFont-1.0: Masters\n12 dict begin/FontInfo 9 dict dup begin/BlendDesignPositions[[0][1]]def\n"
      "/BlendDesignMap[[[200 0][800 1]]]def\n/BlendAxisTypes[/Weight]def end readonly def\n/FontName/Face "
      "def/Encoding StandardEncoding def\n"
      "/PaintType 0 def/FontType 1 def/WeightVector[0.5 0.5]def/FontMatrix[0.001 0 0 0.001 0 "
      "0]def/FontBBox{0 0 999 999}def\n"
      "/Blend 3 dict dup begin/Private 14 dict def end def\ncurrentdict end currentfile eexec\n" +
      encrypted(
          "0000dup/Private 8 dict dup begin/RD{string currentfile exch readstring "
          "pop}def/ND{def}def/BlueValues[]def/password 5839 def\n"
          "2 index/CharStrings 2 dict dup begin\n" +
              glyph(".notdef", notdef) + glyph("A", a) +
              "end end readonly put put dup/FontName get exch definefont pop mark currentfile closefile\n",
          55665) +
      std::string(512, '0') + "\ncleartomark\n";
  return {font.begin(), font.end()};
}

}  // namespace tovk
