/* The program of a glyph, with subroutines out of the same bytes. */
#include "decode.h"
#include "fonts/cff/charstring_reader.h"
#include "fonts/cff/charstring_writer.h"

using namespace tovk;

namespace {

struct Writer : CharstringWriter {
  Vector<uint8_t> made;
  void Store(const FontGlyphInfo&, double, Vector<uint8_t> charstring) override {
    made = std::move(charstring);
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  const ByteSpan code(data, size);
  T2ParseParams params;
  ignoreErrors([&] {
    ByteReader reader(code, size / 2);
    params.localSubrs = params.globalSubrs = CffIndex(reader);
  });
  params.component = [&](uint8_t from) { return from < size ? code.subspan(from) : ByteSpan(); };
  ignoreErrors([&] {
    Writer first, second;
    const FontGlyphInfo info;
    first.Begin(info);
    T2ParseGlyph(code, params, first);
    first.End();
    /* What was written can be read, and is then written the same way. */
    second.Begin(info);
    if (attempt([&] { T2ParseGlyph(first.made, {}, second); })) std::abort();
    second.End();
  });
  return 0;
}
