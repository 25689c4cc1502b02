#include "fonts/cff/reader.h"

#include "raises.h"

using namespace tovk;

namespace {

/* Writes down what it is told. */
struct Log : GlyphCallbacks {
  std::string text;

  template <class... Numbers>
  void put(const char* what, Numbers... numbers) {
    text += what;
    ((text += ' ' + std::to_string(static_cast<int>(numbers))), ...);
    text += ';';
  }
  void Width(double w) override { put("w", w); }
  void Move(GlyphPoint p) override { put("m", p.x, p.y); }
  void Line(GlyphPoint p) override { put("l", p.x, p.y); }
  void Curve(GlyphPoint p, GlyphPoint q, GlyphPoint r) override { put("c", p.x, p.y, q.x, q.y, r.x, r.y); }
  void Stem(uint8_t flags, double a, double b) override { put("s", flags, a, b); }
  void NoStems() override { put("none"); }
  void NoCounters() override { put("n"); }
  void Accented(GlyphPoint p, uint8_t base, uint8_t accent) override { put("a", p.x, p.y, base, accent); }
};

/* A charstring as a list of operators (with a leading dot) and numbers. */
std::vector<uint8_t> program(std::initializer_list<int> items) {
  std::vector<uint8_t> code;
  for (int item : items) {
    if (item >= 1000) { /* operators count from 1000 on, and from 1100 on those with two bytes */
      if (item >= 1100) code.push_back(12);
      code.push_back(static_cast<uint8_t>(item % 100));
    } else {
      code.insert(code.end(), {28, static_cast<uint8_t>(item >> 8), static_cast<uint8_t>(item)});
    }
  }
  return code;
}

std::string run(std::vector<uint8_t> code, T2ParseParams params = {}) {
  Log log;
  params.defaultWidth = 500;
  params.nominalWidth = 600;
  if (const BXErrorCode error = attempt([&] { T2ParseGlyph(code, params, log); }))
    return error == err::badFontProgram ? "bad" : "?";
  return log.text;
}

enum {
  hstem = 1001,
  vstem = 1003,
  hline = 1006,
  endchar = 1014,
  hstemhm = 1018,
  hintmask = 1019,
  cntrmask = 1020,
  rmove = 1021,
  hmove = 1022,
  vstemhm = 1023,
  callsubr = 1010,
  hvcurve = 1031,
  div_ = 1112,
  put = 1120,
  sqrt_ = 1126,
  roll = 1130,
  hflex = 1134,
  countersOn = 1138
};

TEST(Charstrings, DrawWhatTheySay) {
  EXPECT_EQ(run(program({10, 20, rmove, 5, 6, 7, hline, endchar})), "w 500;m 10 20;l 15 20;l 15 26;l 22 26;");
  EXPECT_EQ(run(program({7, 10, 20, rmove, endchar})), "w 607;m 10 20;");
  EXPECT_EQ(run(program({7, hmove, 1, 2, 3, 4, 5, hvcurve})), "w 500;m 7 0;c 8 0 10 3 15 7;");
  EXPECT_EQ(run(program({0, hmove, 1, 2, 3, 4, 5, 6, 7, hflex, endchar})),
            "w 500;m 0 0;c 1 0 3 3 7 3;c 12 3 18 0 25 0;");
  EXPECT_EQ(run(program({1, 2, 3, 1, roll, rmove, endchar})), "bad"); /* roll of more than there is */
  EXPECT_EQ(run(program({1, 2, 3, 3, 1, roll, rmove, endchar})), "w 603;m 1 2;");
  for (auto& wrong :
       {program({5, rmove}), program({-1, sqrt_}), program({1, 32, put}), program({5, callsubr}),
        program({1002}), program({0, 0, div_, 5, hmove})}) /* a width that is no number */
    EXPECT_EQ(run(wrong), "bad");
  EXPECT_EQ(run(program({32767 / 40, 0, rmove})), "w 500;m 819 0;");
  EXPECT_EQ(run({28, 0x7F, 0xFF, 22, 139 + 5, 6}), "bad"); /* too far out */
}

TEST(Charstrings, TellTheirHints) {
  /* Two horizontal stems, one vertical one that the mask implies; then one of them alone. */
  auto code = program({10, 20, 30, 40, hstemhm, 5, 6, hintmask});
  code.push_back(0xA0);
  const auto rest = program({0, hmove, hintmask});
  code.insert(code.end(), rest.begin(), rest.end());
  code.push_back(0x40);
  EXPECT_EQ(run(code), "w 500;s 0 10 30;s 1 5 11;m 0 0;s 8 60 100;");
  code.back() = 0;
  EXPECT_EQ(run(code), "w 500;s 0 10 30;s 1 5 11;m 0 0;none;");
  code.back() = 0x41; /* a bit without a stem, as some fonts have it */
  EXPECT_EQ(run(code), "w 500;s 0 10 30;s 1 5 11;m 0 0;s 8 60 100;");

  /* Three stems side by side. */
  code = program({10, 10, 10, 10, 10, 10, vstemhm, cntrmask});
  code.push_back(0xE0);
  const auto move = program({0, hmove});
  code.insert(code.end(), move.begin(), move.end());
  EXPECT_EQ(run(code), "w 500;s 5 10 20;s 5 30 40;s 5 50 60;m 0 0;");
  T2ParseParams params;
  params.countersAsGiven = true;
  const std::string asGiven = "w 500;s 19 10 20;s 3 30 40;s 3 50 60;s 1 10 20;s 1 30 40;s 1 50 60;m 0 0;";
  EXPECT_EQ(run(code, params), asGiven);
  const auto on = program({countersOn});
  code.insert(code.begin(), on.begin(), on.end());
  EXPECT_EQ(run(code), asGiven);
}

TEST(Charstrings, PutAccentsOnLetters) {
  const auto code = program({100, 200, 65, 96, endchar});
  EXPECT_EQ(run(code), "w 500;a 100 200 65 96;");
  T2ParseParams params;
  /* Both parts have a width of their own, which does not count. */
  const auto letter = program({9, 1, 2, hstem, 10, hmove, endchar}),
             accent = program({9, 3, 4, hstem, 5, hmove, endchar});
  params.component = [&](uint8_t c) {
    return c == 65 ? ByteSpan(letter) : c == 96 ? ByteSpan(accent) : ByteSpan();
  };
  EXPECT_EQ(run(code, params), "w 500;s 0 1 3;m 10 0;s 8 203 207;m 105 200;");
  EXPECT_EQ(run(program({0, 0, 65, 66, endchar}), params), "bad");

  /* The whole glyph can be a subroutine, but a part cannot have parts. */
  ByteWriter index;
  index.u16(1);
  index.u8(1);
  index.u8(1);
  index.u8(static_cast<uint32_t>(1 + code.size()));
  index.bytes(code);
  ByteReader reader(index.data);
  params.localSubrs = CffIndex(reader);
  EXPECT_EQ(run({32, 10}, params), run(code, params));
  params.component = [&](uint8_t) { return ByteSpan(code); };
  EXPECT_EQ(run(code, params), "bad");
}

TEST(Charstrings, EndWhateverTheyDo) {
  /* A subroutine that calls itself, and one that calls the next twice. */
  ByteWriter index;
  index.u16(1);
  index.u8(1);
  index.u8(1);
  index.u8(4);
  index.u8(32);
  index.u8(10);
  index.u8(11);
  ByteReader reader(index.data);
  T2ParseParams params;
  params.localSubrs = CffIndex(reader);
  EXPECT_EQ(run({32, 10}, params), "bad");

  ByteWriter tree;
  tree.u16(30);
  tree.u8(1);
  for (uint32_t i = 0; i <= 30; ++i) tree.u8(1 + 5 * i);
  for (uint32_t i = 0; i < 30; ++i) {
    tree.u8(33 + i);
    tree.u8(10);
    tree.u8(33 + i);
    tree.u8(10);
    tree.u8(11);
  }
  ByteReader treeReader(tree.data);
  params.localSubrs = CffIndex(treeReader);
  EXPECT_EQ(run({32, 10}, params), "bad");
}

}  // namespace
