/* A font program from a document: repaired, measured, drawn, and written for PDF and PostScript. */
#include "decode.h"
#include "fonts/embedding.h"
#include "fonts/repair.h"
#include "frame/bindings/gv.h"

using namespace tovk;

namespace {

// Repairs the input as a font program and makes a font of it, giving up if there is none. The font
// then answers queries, is measured through three encodings, and is written as PDF streams and as
// PostScript. The PostScript goes to a stream that drops what it gets and returns a default error
// value from each call.
struct Nowhere : TAVSimpleStream {
  CTAVError Read(size_t&, void*, size_t) override { return {}; }
  CTAVError Write(const void*, size_t) override { return {}; }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  std::vector<uint8_t> program(data, data + size);
  // The repair changes the vector in place, so it has to come before the move that hands the bytes
  // to the font.
  repairFontProgram(program);
  const CGVFontDict font = gv::Font::fromBytes(std::move(program), {{}, {}, {}, true});
  if (!font) return 0;
  font->GetFontDesc();
  font->codePages();
  font->GetPermissions();
  font->HasPropRoman();
  font->GetDefaultDesignVector();
  // One coordinate for each design axis; a font without axes gets an empty list.
  font->withDesign(std::vector<float>(font->GetNumDesignAxes(), 500));
  font->layout().NewFeatureHarvest(std::array<uint16_t, 3>{1, 2, 3});
  gv::NewGlyphAccess(font, 1);
  for (const CGVEncoding& encoding : {GVEncodingNewFromPreDefEncoding(0), GVEncodingNewFromPreDefEncoding(12),
                                      GVEncodingNewFromcmap(1, 0)}) {
    const CGVFontInstance instance = GVNewFontInstance(font, {}, true, encoding, {});
    // An encoding that gives no instance is passed over, and the remaining ones still get their
    // turn.
    if (!instance) continue;
    for (uint32_t glyph : instance->GetGlyphIDs("AB\xE9 \x01")) instance->GetBBox(glyph);
  }
  // Two PDF streams are tried, and four generators, one for each pairing of cidKeyed and
  // keepTrueType.
  for (bool cidKeyed : {false, true}) {
    ignoreErrors([&] { GVFontDictStreamForPDF(*font, cidKeyed, {1, 2, 3}, "Name"); });
    for (bool keepTrueType : {false, true})
      if (const CGVPSFontGenerator generator =
              GVNewPSFontGenerator(font, {TAVMake<Nowhere>(), false, cidKeyed, keepTrueType}))
        generator->DownloadIncr({false, std::array<uint32_t, 4>{1, 2, 3, 0x10000}});
  }
  ignoreErrors([&] { GVFontDictStreamOTForPDF(*font, {1, 2}); });
  return 0;
}
