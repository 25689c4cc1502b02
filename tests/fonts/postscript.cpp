/* Fonts for PostScript jobs. */
#include "fonts/postscript/type1_charstring.h"
#include "frame/bindings/gv.h"
#include "small_font.h"

using namespace tovk;

namespace {

// Keeps all output in text, so that a test can look for fragments of it, and refuses writes once
// full is set.
struct Job : TAVSimpleStream {
  std::string text;
  CTAVError Read(size_t&, void*, size_t) override { return {}; }
  CTAVError Write(const void* bytes, size_t size) override {
    if (full) return CTAVError::core(0);
    text.append(static_cast<const char*>(bytes), size);
    return {};
  }
  bool full = false;

  /* How often something was written since the last look. */
  int count(std::string_view what) const {
    // Counts over all that the job has received, as nothing empties text: a fragment sent again
    // raises the number from 1 to 2. Overlapping matches count too, since the search resumes one
    // character on.
    int found = 0;
    for (size_t at = text.find(what); at != text.npos; at = text.find(what, at + 1)) ++found;
    return found;
  }
};

TEST(PostScriptFonts, Type1Charstrings) {
  graphics::Path path;
  path.moveTo({0.1, 0});
  path.lineTo({0.1, -0.7}); /* upward */
  path.curveTo({0.2, -0.7}, {0.3, -0.5}, {2, 0});
  path.closePath();
  Vector<uint8_t> data = Type1Charstring(path, 0.5, 1000);
  uint16_t key = 4330;
  for (uint8_t& byte : data) {
    // The next key depends on the encrypted byte, which the line below overwrites in place.
    const uint8_t cipher = byte;
    byte ^= static_cast<uint8_t>(key >> 8);
    key = static_cast<uint16_t>((cipher + key) * 52845u + 22719u);
  }
  // Path units become thousandths with y turned upward, written as differences from the point
  // before: the curve's last step from (300, 500) to (2000, 0) is 1700 -500. Numbers beyond 1131
  // take the five-byte form, so 1700 is 255 and then 0x06A4.
  const Vector<uint8_t> expected = {0,   0,   0,   0,                     /* without a meaning */
                                    139, 248, 136, 13,                    /* 0 500 hsbw */
                                    239, 139, 21,                         /* 100 0 rmoveto */
                                    139, 249, 80,  5,                     /* 0 700 rlineto */
                                    239, 139, 239, 251, 92,               /* 100 0 100 -200 ... */
                                    255, 0,   0,   6,   164, 252, 136, 8, /* 1700 -500 rrcurveto */
                                    9,   14};
  EXPECT_EQ(data, expected);
}

TEST(PostScriptFonts, GlyphsAreWrittenOnce) {
  const CGVFontDict font = gv::Font::fromBytes(makeFont(), {});
  const auto job = TAVMake<Job>();
  const CGVPSFontGenerator generator = GVNewPSFontGenerator(font, {job});
  ASSERT_TRUE(generator);
  EXPECT_GT(generator->DownloadIncr({}), 0u);
  EXPECT_EQ(job->count("/Squares currentdict end definefont"), 1);
  const uint32_t a = font->glyphOfName("A"), b = font->glyphOfName("B");
  // A is asked for twice in this call and B again in the next one; neither is sent a second time
  // until the list is cleared.
  EXPECT_GT(generator->DownloadIncr({false, std::array{a, b, a}}), 0u);
  EXPECT_EQ(job->count("/A <"), 1);
  EXPECT_EQ(job->count("dup 98/A put"), 2); /* the font's own code for it */
  EXPECT_EQ(generator->DownloadIncr({false, std::array{b}}), 0u);
  EXPECT_EQ(job->count("/B <"), 1);
  generator->ClearIncrGlyphList();
  generator->DownloadIncr({false, std::array{b}});
  EXPECT_EQ(job->count("/B <"), 2);

  /* Names and codes of the caller's. */
  std::array<uint32_t, 256> codes = {};
  codes[7] = a;
  // A bare parenthesis and a word would act as PostScript if copied. The name goes out as
  // hexadecimal digits instead, 78 for x and 29 for the parenthesis.
  const std::string names[] = {"x) quit"};
  generator->DownloadIncr({false, std::array{a}, names, &codes});
  EXPECT_EQ(job->count("quit"), 0);
  EXPECT_EQ(job->count("dup 7<7829"), 1);

  // The refused write shows up as a pending error after the call, not as one raised by it.
  job->full = true;
  generator->ClearIncrGlyphList();
  generator->DownloadIncr({true});
  EXPECT_TRUE(TAVTakePendingError());
}

TEST(PostScriptFonts, TrueTypeOutlinesStay) {
  CmapTable codes;
  codes.macintoshFormat = 0;
  codes.macintosh = {{'A', 2}};
  const CGVFontDict font = gv::Font::fromBytes(makeTrueType(codes), {"True"});
  ASSERT_TRUE(font);
  EXPECT_NEAR(font->box(2).y0, -0.5, 1e-9);
  for (bool cidKeyed : {false, true}) {
    const auto job = TAVMake<Job>();
    GVNewPSFontGenerator(font, {job, false, cidKeyed, true})->DownloadIncr({false, std::array{2u}});
    EXPECT_EQ(job->count(cidKeyed ? "/CIDFontType 2 " : "/FontType 42 "), 1);
    // FFFF is a contour count of -1, which marks a glyph composed of others. The CID form puts
    // four bytes before it, starting with 0258, a width of 600.
    EXPECT_EQ(job->count(cidKeyed ? "\ndup 2<02580000FFFF" : "\ndup 2<FFFF"),
              1); /* with its width in front */
    EXPECT_EQ(job->count(cidKeyed ? "\ndup 1<025800000001" : "\ndup 1<0001"), 1); /* which it is made of */
    EXPECT_EQ(job->count("dup 65/g2 put"), cidKeyed ? 0 : 1);
    EXPECT_EQ(job->count("/FontType 1 "), 0);
  }
  const auto job = TAVMake<Job>();
  // Without the last option used in the loop above, the same outlines are converted to Type 1.
  GVNewPSFontGenerator(font, {job})->DownloadIncr({false, std::array{2u}});
  EXPECT_EQ(job->count("/FontType 1 "), 1);
}

TEST(PostScriptFonts, FontsWithCIDs) {
  const auto job = TAVMake<Job>();
  const CGVPSFontGenerator generator = GVNewPSFontGenerator(gv::Font::fromBytes(makeFont(true), {}), {job});
  ASSERT_TRUE(generator);
  generator->DownloadIncr({true});
  EXPECT_EQ(job->count("/Squares currentdict end/CIDFont defineresource"), 1);
  EXPECT_EQ(job->count("/Squares-Identity-H /Identity-H["), 1);
  EXPECT_EQ(job->count("\ndup 20<"), 1);
  EXPECT_EQ(job->count("\ndup 15<"), 0); /* no such glyph */
  EXPECT_FALSE(GVNewPSFontGenerator(gv::Font::fromBytes(makeFont(), {}), {}));
}

}  // namespace
