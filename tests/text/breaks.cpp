/* Where words end, and which characters they have. */
#include "text/pages.h"

using namespace tovk;

namespace {

// One page: the operators that draw its text, and the words expected from it. In words a space or
// a line break stands where the words are parted so, and a | where a word ends without either.
struct Case {
  const char* content;
  const char* words;
};

// Reads each page with the same fonts and objects. The content is printed with a failure, since
// the tables give their cases no names. Version 0 is the present engine; the legacy ones are asked
// for as 1 and 2.
void expectWords(std::initializer_list<Case> cases, const TextPageParts& parts = {}, int16_t version = 0) {
  for (const Case& c : cases) EXPECT_EQ(textOfPage(c.content, parts, version), c.words) << c.content;
}

// Letters of the page's own font are 6 wide at its size of 10. Numbers in TJ are thousandths of
// the size and move back, so -400 opens a gap of 4, while Tc adds its value behind every letter
// and Tw behind every space.
TEST(Breaks, SpacesGapsAndLines) {
  // No fixed width can tell a gap from a space. -200 ends a word in "kerned gap", but -400 does
  // not in "the cat", where all letters stand that far apart. In the same way 3 Tc parts the
  // letters of "abc" when there is nothing to compare with, and does not when a real space or a
  // wider gap is on the line. A change here must be tried against the whole table, as its cases
  // pull in opposite directions.
  expectWords({{"(  one  two ) Tj (three) '", "one two\nthree"},
               {"[(ke) 80 (rn) -100 (ed) -200 (gap)] TJ", "kerned gap"},
               {"3 Tc (abc) Tj", "a b c"},
               {"3 Tc [(ab c) 9 (d) -900 (ef)] TJ", "ab cd ef"},
               {"1 Tc (abc) Tj", "abc"},
               {"[(t)-400(h)-420(e)-400( )-410(c)-400(a)-390(t)] TJ", "the cat"},
               {"[(1)-400(2)-400(3)] TJ", "1 2 3"},
               {"[(a)-20(b)-700(c)-20(d)-20( )-20(e)] TJ", "ab cd e"},
               {"[(T)-190(E)-190(A)-100(M)-190(S)] TJ", "TEAMS"},
               {"[(a)-240(b)-240(c)] TJ", "a b c"},
               {"[(S)-300(P)-300(A)-200(C)-300(E)-700(B)-300(A)-300(R)-300(S)] TJ", "SPACE BARS"},
               {"[(A)-333(B)-333(C)-333(D)] TJ", "A B C D"},
               {"[(1)-300(2)-300(3)-300(4)] TJ", "1 2 3 4"},
               {"3 Tc [(sum)20(mary)] TJ", "summary"},
               {"3 Tc (1234) Tj", "1 2 3 4"},
               /* cells of a table, and a title */
               {"30 Tc -22 Tw (06 00) Tj", "0 6 0 0"},
               {"7 Tc [(1 3)(0)(4)] TJ", "1 3 0 4"},
               {"6 Tc (NEW YEAR) Tj", "NEW YEAR"},
               {"0.5 Tc [(the)-140(quick)-140(fox)] TJ", "the quick fox"},
               {"0.1 Tc [(so)-250(I)-250(saw)] TJ", "so I saw"},
               {"[(w)-100(e)-300(s)-100(o)] TJ", "we so"},
               {"0.01 Tc [( 12.)(9)-3000(22.)(1)-3000(24)] TJ", "12.9 22.1 24"},
               {"[( )(u)(p)-200(t)(o)-200(1)-200(k)(m)] TJ", "up to 1 km"},
               {"9 Tc [( a)880(f)880(t)880(.)] TJ", "aft."},
               {"(se) Tj 3 Tc [(eo)300(fa)300] TJ 0 Tc (ll) Tj", "see of all"},
               {"(se) Tj 3 Tc [(eabca)300] TJ 0 Tc (ll) Tj", "see a b c all"},
               /* scans */
               {"2 Tc (lette) Tj 0 Tc (r) Tj 1 Tc ( fro) Tj 0 Tc (m) Tj 3 Tc ( hom) Tj 0 Tc (e) Tj",
                "letter from home"},
               {"3 Tc (i) Tj 0 Tc (t) Tj 1 Tc ( i) Tj 0 Tc (s) Tj", "it is"},
               {"[(x)-190(d)(x)] TJ", "x dx"},
               {"[(page)-200(1)-200(2)-200(3)] TJ", "page 1 2 3"},
               {"[(ar)(e)-200(a)-200(b)(us)] TJ", "are a bus"},
               {"-3 Tc (ab cd) Tj", "abcd"},
               {"(x) Tj 3 Ts (2) Tj", "x2"},
               {"(a) Tj /U 10 Tf <0062> Tj", "a|b"},
               {"(in) Tj 600 0 Td (out) Tj -600 -12 Td (next) Tj", "in\nnext"},
               {"60 0 Td (right) Tj -60 0 Td (left) Tj", "left right"},
               {"(..........) Tj 3 0 Td (entry) Tj", ".......... entry"},
               {"0.8 0.6 -0.6 0.8 100 100 Tm [(slo) (ped) -600 (text)] TJ (below) '", "sloped text\nbelow"},
               {"0 1 -1 0 100 100 Tm [(up) -600 (wards)] TJ (next) '", "up wards\nnext"},
               {"/F 0 Tf (no size) Tj", "no size"}});
}

/* Fonts whose glyphs are numbered anew can have a letter for code 32. */
TEST(Breaks, WordSpacingEndsAWordAfterALetterToo) {
  // In this font code 32 draws a k. Tw widens code 32 whatever it looks like, so "chun lease" has
  // a k followed by a gap of 3, and the word ends after the letter. Without Tw the k is a letter
  // like others, as in "backup".
  expectWords({{"/K 10 Tf 3 Tw (chun lease) Tj", "chunk lease"},
               {"/K 10 Tf (bac up) Tj", "backup"},
               {"/K 10 Tf 3 Tw -0.01 Tc [(dis )-20(or)-300(ris )] TJ", "disk or risk"}},
              {.fonts = "/K<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding<</Differences[32/k]>>>>"});
}

/* Browsers split a variable font into several Type 3 fonts, which share its descriptor. */
TEST(Breaks, WordsGoOnInTheNextPartOfAFont) {
  // Makes a font with the letters A and B at codes 65 and 66. The glyph procedures are left empty,
  // since the words depend on codes, widths and names alone. descriptor is the number of the
  // object that several parts may share.
  const auto part = [](const std::string& name, const std::string& descriptor) {
    return "/" + name + "<</Type/Font/Subtype/Type3/FontBBox[0 0 500 700]/FontMatrix[.001 0 0 .001 0 0]" +
           "/CharProcs<<>>/Encoding<</Differences[65/A/B]>>/FirstChar 65/LastChar 66/Widths[500 500]" +
           "/FontDescriptor " + descriptor + " 0 R>>";
  };
  const std::string regular = "<</Type/FontDescriptor/FontName/R/Flags 4>>";
  // P and Q refer to the same descriptor. The one of B has the same contents but is another
  // object, so B must count as another font.
  const TextPageParts fonts = {.fonts = part("P", "10") + part("Q", "10") + part("B", "11"),
                               .objects = {{10, regular}, {11, regular}}};
  // The change from P to Q does not end the word; the change to B does.
  EXPECT_EQ(textOfPage("/P 10 Tf (A) Tj /Q 10 Tf (B) Tj /B 10 Tf (A) Tj", fonts), "AB|A");
}

/* Indexes and exponents stay on the line, however small and low or high a program sets them. */
TEST(Breaks, Formulas) {
  // Ts moves the 2 off the baseline, down by 1.5 to 3.3 or up by 5, in a smaller size. Each time
  // it must stay in the word before it, while the line drawn afterwards with the ' operator still
  // begins anew.
  for (const std::string index : {"-3.3 Ts /H 5.8 Tf", "-1.5 Ts /H 5 Tf", "-2.5 Ts /H 7 Tf", "5 Ts /H 5 Tf"})
    EXPECT_EQ(textOfPage("/H 10 Tf (CO) Tj " + index + " (2) Tj 0 Ts /H 10 Tf ( rises) Tj (below) '",
                         {.fonts = "/H<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"}),
              "CO2 rises\nbelow")
        << index;
  // The index hangs 3 below the line and the exponent stands 4.5 above it, with nothing on the
  // baseline between them. Both belong to the x.
  EXPECT_EQ(textOfPage("/H 10 Tf (x) Tj -3 Ts /H 5.8 Tf (i) Tj 4.5 Ts (2) Tj 0 Ts /H 10 Tf ( falls) Tj",
                       {.fonts = "/H<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"}),
            "xi2 falls");
}

/* Some programs write the box of the few letters that a font has left, or even a fifth of that. */
TEST(Breaks, FormulasInFontsWithSmallBoxes) {
  // The 2 hangs 5.3 below the baseline of H and O, which is far for a font of this size.
  const std::string text = "/S 12 Tf (H) Tj -5.3 Ts /S 10 Tf (2) Tj 0 Ts /S 12 Tf (O) Tj";
  // With the second box the heights do not even touch: the H would reach down to 2.9 below the
  // baseline, and the 2 would end 4.0 below it. So the box alone cannot decide what shares a line.
  for (const std::string box : {"[0 -15 495 704]", "[0 -239 187 129]"}) {
    const TextPageParts parts = {
        .fonts =
            "/S<</Type/Font/Subtype/TrueType/BaseFont/S/Encoding/WinAnsiEncoding/FontDescriptor"
            "<</Type/FontDescriptor/FontName/S/Flags 32/MissingWidth 600/FontBBox" +
            box + ">>>>"};
    EXPECT_EQ(textOfPage(text, parts), "H2O") << box;
    EXPECT_EQ(textOfPage(text, parts, 2), "H\n2\nO") << box << ": the legacy engine keeps its word numbers";
  }
}

/* TeX's large signs hang below a baseline that is a line higher. */
TEST(Breaks, FormulasWithLargeSigns) {
  // The box of the sign reaches from 2960 below its origin to 772 above it. Raised by 9.5 at size
  // 10 it covers -20.1 to 17.2 around the line, so it belongs there although its own baseline is
  // higher. The x after it begins a new word without a space.
  EXPECT_EQ(textOfPage("(r = ) Tj 9.5 Ts /S 10 Tf (S) Tj 0 Ts /F 10 Tf (x) Tj",
                       {.fonts = "/S<</Type/Font/Subtype/Type1/BaseFont/S/Encoding/WinAnsiEncoding"
                                 "/FontDescriptor<</Type/FontDescriptor/FontName/S/Flags 32/MissingWidth 600"
                                 "/FontBBox[-24 -2960 1454 772]>>>>"}),
            "r = S|x");
}

/* Some programs give letters and ideographs, or the pictures of them, boxes that have little height in
 * common. */
TEST(Breaks, FontsOnOneBaselineShareALine) {
  // Two such fonts differ in name and box only, so the result depends on the boxes.
  const auto font = [](const std::string& name, const std::string& box) {
    return "/" + name + "<</Type/Font/Subtype/Type1/BaseFont/S/Encoding/WinAnsiEncoding/FontDescriptor" +
           "<</Type/FontDescriptor/FontName/S/Flags 32/MissingWidth 600/FontBBox" + box + ">>>>";
  };
  // Around the baseline the first font covers 0 to 9 and the second -8 to 4. They have only 4 in
  // common, but stand on the same baseline.
  EXPECT_EQ(textOfPage("/H 10 Tf (high) Tj 40 0 Td /L 10 Tf (low) Tj",
                       {.fonts = font("H", "[0 0 600 900]") + font("L", "[0 -800 600 400]")}),
            "high low");
  // The space is shrunk to almost nothing, turned upside down and a thousandth above the line. It
  // still has to part the words, which stand 4 apart, and must not make a line of its own.
  EXPECT_EQ(textOfPage("(tiny) Tj .0001 0 0 -.0001 124 700.001 Tm ( ) Tj 1 0 0 1 128 700 Tm (spaces) Tj"),
            "tiny spaces");
}

/* Justified lines have gaps between ideographs, and tables wider ones. Labels are spread over their cells. */
TEST(Breaks, GapsBetweenIdeographs) {
  // The gaps are 5 and 15. The narrower one shows how far this line is spread, so the wider one
  // stands out and becomes a space.
  EXPECT_EQ(textOfPage("/U 10 Tf [<3042> -500 <3044> -1500 <3046>] TJ"), "\u3042|\u3044 \u3046");
  // The same gap of 15 is the only one here. With nothing to compare it with, it is taken for a
  // spread label and not for a space.
  EXPECT_EQ(textOfPage("/U 10 Tf [<3042> -1500 <3044>] TJ"), "\u3042|\u3044");
  // Spacing by Tc comes to the same as a gap written in TJ.
  EXPECT_EQ(textOfPage("/U 10 Tf 15 Tc <30423044> Tj"), "\u3042|\u3044");
}

TEST(Breaks, RubyStaysApartFromItsLine) {
  // The small characters are drawn between two parts of the line below them and 9 higher. They
  // come out as a line of their own, at the point where they were drawn, and do not mix with the
  // large ones.
  EXPECT_EQ(
      textOfPage("/U 10 Tf <30423044> Tj 0 9 Td /U 5 Tf <3046304830463048> Tj 10 -9 Td /U 10 Tf <304A> Tj"),
      "\u3042|\u3044\n\u3046|\u3048|\u3046|\u3048\n\u304A");
  // The same when the small characters are drawn first.
  EXPECT_EQ(textOfPage("0 9 Td /U 5 Tf <30423044> Tj 0 -9 Td /U 10 Tf <3046> Tj"), "\u3042|\u3044\n\u3046");
}

/* Fonts of older TeX documents have no accented letters, so these draw accent and letter over each other. */
TEST(Breaks, AccentsJoinTheirLetters) {
  // In the first case -111 and the accent's own width of 333 are undone by 444, so the o begins
  // where "Gr" ended and has the accent over its middle. The accent may also come after its
  // letter, and a small lowered comma is one too. An accent that stands beside its letter, or on
  // another line, stays a character of its own, as does a comma of normal size under a T.
  expectWords({{"/H 10 Tf [(Gr) -111 (\\250) 444 (obner)] TJ", "Gröbner"},
               {"/H 10 Tf [(Gro) 445 (\\250) -112 (bner)] TJ", "Gröbner"},
               {"/H 10 Tf (caf) Tj 14 0 Td (\\264) Tj -1.1 0 Td (e) Tj", "café"},
               {"/H 10 Tf [(cafe) 445 (\\264)] TJ (next) '", "café\nnext"},
               {"/P 10 Tf [(ksi) -210 (\\001) 810 (a\\273ka)] TJ", "ksi\u0105\u017Cka"}, /* Polish */
               {"/P 10 Tf [(Pawe ) 600 (l)] TJ", "Pawe\u0142"},
               {"/H 10 Tf (T) Tj /H 5 Tf 2.4 -2 Td (,) Tj /H 10 Tf 3.7 2 Td (s) Tj", "Țs"}, /* Romanian */
               {"/H 10 Tf (G) Tj /H 5 Tf 3.2 -2 Td (,) Tj /H 10 Tf 4.6 2 Td (s) Tj", "Ģs"}, /* Latvian */
               {"/H 10 Tf (os) Tj /I 5 Tf 7.4 -2 Td (,) Tj /H 10 Tf 3.2 2 Td (ie) Tj", "oșie"},
               {"/H 10 Tf (T) Tj 3.6 0 Td (,) Tj", "T,"}, /* tight kerning */
               {"/H 10 Tf (Oh,) Tj 13 -12 Td (so) Tj 0 -12 Td (`) Tj 0 -12 Td (a) Tj", "Oh,\nso\n`\na"},
               {"/H 10 Tf (`o) Tj", "`|o"}},
              {.fonts = "/H<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>"
                        "/I<</Type/Font/Subtype/Type1/BaseFont/Times-Roman/Encoding/WinAnsiEncoding>>"
                        "/P<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding<</Differences[1/ogonek 32"
                        "/suppress 187/zdotaccent]>>>>"});
}

TEST(Breaks, CapitalsAndSingleLettersDoNotSetTheWidthOfASpace) {
  // The same widths mean different things depending on what surrounds them. Gaps of 170 and 150
  // end a word between longer pieces, whereas 139 behind the capital in "maxT" does not, and even
  // gaps of 125 between single letters make one word. Positive numbers such as 80 after the W pull
  // letters together.
  expectWords({{"/T 10 Tf [(the) -170 (ACM) -170 (Press)] TJ", "the ACM Press"},
               {"/T 10 Tf [(the) -150 (PDF) -150 (file)] TJ", "the PDF file"},
               {"/T 10 Tf [(maxT) -139 (ime)] TJ", "maxTime"},
               {"/T 10 Tf [(Mr) -210 (W) 80 (ater)] TJ", "Mr Water"},
               {"/T 10 Tf [(American) -149 (C) 10 (ollege)] TJ", "American College"},
               {"/T 10 Tf [(Ne) 25 (w) -160 (Y) 110 (ork)] TJ", "New York"},
               {"/T 10 Tf [(i) -125 (l) -125 (l)] TJ", "ill"}},
              {.fonts = "/T<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>"});
}

TEST(Breaks, PunctuationAndHyphens) {
  // A hyphen at the end of a line goes, and the word continues, when a small letter of a matching
  // script follows. It stays before a capital, as in "Anglo-Saxon", after a digit, and between
  // scripts, as before the alpha. Words in capitals only are joined as well. Within a line a
  // hyphen ends a word but is kept.
  expectWords({{"(\\(it's 1,000.5\\), a.b...) Tj", "(|it's 1,000.5), a.|b..."},
               {"(well-known) Tj", "well-|known"},
               {"(exam-) Tj (ple one) '", "example\none"},
               {"(exam- ) Tj ( ple) '", "example"},
               {"(state-) Tj (of-the-art is) '", "stateof-|the-|art\nis"},
               {"(coer-) Tj (cion) ' /U 10 Tf <002C> Tj /F 10 Tf ( or) Tj", "coercion|,\nor"},
               {"(Anglo-) Tj (Saxon) '", "Anglo-\nSaxon"},
               {"(Saint-) Tj (\\311tienne) '", "Saint-\nÉtienne"},
               {"(Nord-) Tj (\\330sterdal) '", "Nord-\nØsterdal"},
               {"(\\311TUDI\\311-) Tj (E) '", "ÉTUDIÉE"},
               {"(Stra-) Tj (\\337e) '", "Straße"},
               {"/U 10 Tf <0434043E002D> Tj <043C00270457> '", "\u0434\u043E\u043C'\u0457"}, /* Cyrillic */
               {"/U 10 Tf <0438043F002D> Tj /F 10 Tf (web) ' (web-) ' /U 10 Tf <04300434> '",
                "\u0438\u043F-\nweb\nweb-\n\u0430\u0434"},
               {"(anti-) Tj /U 10 Tf <03B1> '", "anti-\n\u03B1"},
               {"/U 10 Tf <043A043E002D> Tj <006A0430> '", "\u043A\u043Ej\u0430"},
               {"/U 10 Tf <041D044C044E002D> Tj <04190440043A> '", "\u041D\u044C\u044E-\n\u0419\u0440\u043A"},
               {"/U 10 Tf <0414041E002D> Tj <041C> '", "\u0414\u041E\u041C"},
               {"(12-) Tj (ab) '", "12-\nab"}});
  // 173 is the code of the soft hyphen, 00AD. It gets the width 0, where the default is 500, so in
  // this font it cannot be seen.
  const TextPageParts fontWithoutShownSoftHyphen = {
      .fonts =
          "/Z<</Type/Font/Subtype/Type0/BaseFont/U/Encoding/Identity-H/ToUnicode 6 0 R/DescendantFonts[10 "
          "0 R]>>",
      .objects = {{10,
                   "<</Type/Font/Subtype/CIDFontType2/BaseFont/U/DW 500/W[173[0]]/CIDSystemInfo<</Registry(X)"
                   "/Ordering(Y)/Supplement 0>>>>"}}};
  // Since it has no width, it vanishes without ending the word.
  EXPECT_EQ(textOfPage("/Z 10 Tf <00610062 00AD 00630064 0020 0065> Tj", fontWithoutShownSoftHyphen),
            "abcd e")
      << "a soft hyphen within a line";
  // At the end of the line both go, and the word is joined.
  EXPECT_EQ(textOfPage("/Z 10 Tf <00610062 00AD 002D> Tj <00630064> '", fontWithoutShownSoftHyphen), "abcd")
      << "a soft hyphen with the hyphen that it became";
  // The soft hyphen comes with the c on the next line, so the join cannot depend on finding it at
  // the end of the first.
  EXPECT_EQ(textOfPage("(ab-) Tj T* /Span<</ActualText<FEFF00AD0063>>>BDC (c) Tj EMC (d) Tj"), "abcd")
      << "a soft hyphen that comes with the next letter";
  // In this font the code has a width and so shows a hyphen. It is then treated as one: kept
  // before a digit, and dropped at the end of a line where the word goes on.
  EXPECT_EQ(textOfPage("/U 10 Tf <00AD0031002C0035 0020 0032003000AD0031 0020 006100AD> Tj <0062> '"),
            "-|1,5 20-|1 ab")
      << "hyphens with the code of a soft hyphen";
  EXPECT_EQ(textOfPage("/Span<</ActualText<FEFF006100AD0062>>>BDC (ab) Tj EMC"), "ab");
  // From here on, single options switch off what the cases above rely on: the joining at hyphens
  // first, then the breaks at gaps.
  EXPECT_EQ(textOfPage("(exam-) Tj (ple) '", {}, 0, {.noHyphenJoin = true}), "exam-\nple");
  EXPECT_EQ(textOfPage("[(a) -900 (b)] TJ", {}, 0, {.noGapBreak = true}), "ab");
  EXPECT_EQ(textOfPage("(a b) Tj", {}, 0, {.spacesAsText = true}), "a b");
  // Here \240 is kept as a no-break space. Without the option, on the next line, it parts the
  // words like any space.
  EXPECT_EQ(textOfPage("(a\\240b c) Tj", {}, 0, {.nbspAsText = true}), "a\u00A0b c");
  EXPECT_EQ(textOfPage("(a\\240b c) Tj"), "a b c");
}

/* Some programs use the font's space for a joiner, and then name it so wherever it stands. */
TEST(Breaks, JoinersStayInTheirWord) {
  // The font maps A to letter and B to the joiner, U+200D. width is that of the B, and move is the
  // TJ number after it, which can take the width back.
  const auto textWithWidth = [](const std::string& width, const std::string& move = "",
                                const std::string& letter = "0DBB") {
    return textOfPage(
        "/J 10 Tf [(AB) " + move + "(A)] TJ",
        {.fonts = "/J<</Type/Font/Subtype/TrueType/BaseFont/J/FirstChar 65/LastChar 66/Widths[500 " + width +
                  "]/ToUnicode 10 0 R/FontDescriptor<</Type/FontDescriptor/FontName/J/Flags 32>>>>",
         .objects = {
             {10, streamOf("begincmap 1 begincodespacerange <00> <FF> endcodespacerange 2 beginbfchar "
                           "<41> <" +
                           letter + "> <42> <200D> endbfchar endcmap")}}});
  };
  // Without a width it is a true joiner and stays in the word.
  EXPECT_EQ(textWithWidth("0"), "\u0DBB\u200D\u0DBB");
  // The width of 250 is taken back by the same amount, so the next letter follows directly and
  // this is a joiner as well.
  EXPECT_EQ(textWithWidth("250", "250"), "\u0DBB\u200D\u0DBB");
  // The width remains, so what is called a joiner is a space.
  EXPECT_EQ(textWithWidth("250"), "\u0DBB \u0DBB");
  // Latin letters are not joined by it, so here even a width of 0 does not keep the word together.
  EXPECT_EQ(textWithWidth("0", "", "0061"), "a a");
}

TEST(Breaks, FakeBoldIsReadOnce) {
  // Td counts from the start of the line and not from the end of the text, so the second copy lies
  // over the first, shifted by these amounts and half a unit lower.
  for (const char* shift : {"0.3", "0.5", "0.7", "0.9", "1.1", "-0.7"})
    EXPECT_EQ(textOfPage("/H 10 Tf (SAINT village) Tj " + std::string(shift) + " -0.5 Td (SAINT village) Tj",
                         {.fonts = "/H<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"}),
              "SAINT village")
        << shift;
  // A copy is recognised by its place and not by its text alone: "one row" on two lines is read
  // twice. In "all" each letter is 6 wide and moved back by 5.7, so its copy lies 0.3 beside it,
  // while the second l is a full letter further on. In the last two cases the line distance is 12:
  // a shift of 0.5 makes a copy, and one of 3 makes other text.
  expectWords({{"(Hello all) Tj 0.3 0 Td (Hello all) Tj", "Hello all"},
               {"(My o) Tj /Span<</ActualText(ffi)>>BDC (x) Tj EMC (ce) Tj 0.4 0 Td "
                "(My o) Tj /Span<</ActualText(ffi)>>BDC (x) Tj EMC (ce) Tj",
                "My office"},
               {"/Span<</ActualText(one row)>>BDC (xxxxxxxxxxxxxxxxxxxxxxxx) Tj EMC "
                "/Span<</ActualText(one row)>>BDC (xxxxxxxxxxxxxxxxxxxxxxxx) ' EMC",
                "one row\none row"},
               {"[(a) 570 (a) (l) 570 (l) (l) 570 (l)] TJ", "all"},
               {"(one) Tj (two) ' 0.5 12.5 Td (one) Tj (two) '", "one\ntwo"},
               {"(one) Tj (two) ' 3 12 Td (one) Tj", "one\ntwo\none"}});
}

/* Browsers write the outlines of letters as a font of their own, whose codes are others. */
TEST(Breaks, OutlinedTextIsReadOnce) {
  // The second font has widths only through MissingWidth, and its codes have one byte where the
  // first has two. So the copies have to be matched by place and characters. Drawn 5 further on,
  // the a stands beside the first one and is read as a second.
  expectWords(
      {{"/U 10 Tf <00480069> Tj /C 10 Tf 0 0 Td (Hi) Tj", "Hi"},
       {"/U 10 Tf <0061> Tj /C 10 Tf 5 0 Td (a) Tj", "a|a"}},
      {.fonts = "/C<</Type/Font/Subtype/Type1/BaseFont/C/Encoding/WinAnsiEncoding/FirstChar 0/LastChar 0"
                "/Widths[0]/FontDescriptor<</Type/FontDescriptor/FontName/C/Flags 32/MissingWidth 500"
                "/FontBBox[0 -200 500 800]>>>>"});
}

/* The font of these has a box of 5.5 em, which must not make one line of two. */
TEST(Breaks, ScriptsAndLongCodes) {
  // A code may stand for several characters: 0002 gives three dots and 0003 two letters, while
  // 0001 gives one that needs a pair of units. The Thai marks are put in order, and 0E4D with 0E32
  // becomes 0E33. In the last case the second line starts 12 to the left at the same height, not
  // below.
  expectWords({{"/U 10 Tf <00610062> Tj <00630064> '", "ab\ncd"},
               {"/U 10 Tf <006100010062> Tj", "a|😀|b"},
               {"/U 10 Tf <00610002> Tj", "a..."},
               {"/U 10 Tf <0003> Tj", "\u0644\u0627"},
               {"/U 10 Tf <0E010E480E340E4D0E32> Tj", "\u0E01\u0E34\u0E48\u0E33"},
               {"/U 10 Tf <1234> Tj", "\U00101234"},
               {"/V 10 Tf [<3042> 300 <3044>] TJ -12 0 Td <3046> Tj", "あ|い\nう"}});
  /* A line that is sorted by place, since its space was shown first. */
  EXPECT_EQ(
      textOfPage("10 0 Td ( ) Tj -10 0 Td /T 10 Tf [(AB) 10 (A)] TJ 16 0 Td (A) Tj",
                 {.fonts = "/T<</Type/Font/Subtype/TrueType/BaseFont/T/FirstChar 65/LastChar 66"
                           "/Widths[500 0]/ToUnicode 10 0 R"
                           "/FontDescriptor<</Type/FontDescriptor/FontName/T/Flags 32>>>>",
                  .objects = {{10, streamOf("begincmap 1 begincodespacerange <00> <FF> endcodespacerange "
                                            "2 beginbfchar <41> <0E02> <42> <0E35> endbfchar endcmap")}}}),
      "\u0E02\u0E35\u0E02 \u0E02");
}

TEST(Breaks, HebrewComesInReadingOrder) {
  expectWords({{"/U 10 Tf <05D305D2002000310032002005D105D0> Tj <05D60020002805D505D40029002005D7> '",
                "\u05D0\u05D1 12 \u05D2\u05D3\n\u05D7 (|\u05D4\u05D5) \u05D6"},
               {"/U 10 Tf [<05D305D2> -400 <05D105D0>] TJ", "\u05D0\u05D1 \u05D2\u05D3"},
               {"/U 10 Tf <05D0> Tj -5 0 Td <05D1> Tj -5 0 Td <05D2> Tj", "\u05D0\u05D1\u05D2"},
               {"/U 10 Tf <0061002005D105D000200062> Tj", "a \u05D0\u05D1 b"},
               {"/U 10 Tf <0061002000310030> Tj 50 0 Td <00320030002005D0> Tj", "a 10 \u05D0 20"},
               {"/U 10 Tf <0061> Tj 30 0 Td <002005D105D0> Tj", "\u05D0\u05D1 a"},
               {"/U 10 Tf <0061002005D205D105D0> Tj 80 0 Td <0032> Tj", "2 \u05D0\u05D1\u05D2 a"},
               {"/U 10 Tf <0061> Tj 40 0 Td <05D205D105D0> Tj 80 0 Td <0032> Tj", "a \u05D0\u05D1\u05D2 2"},
               {"/U 10 Tf <062F0020062A06400628> Tj", "\u0628\u062A \u062F"},
               {"/U 10 Tf <062F062707630623> Tj", "\u0623\u0763\u0627\u062F"}, /* Arabic of Morocco */
               {"/U 10 Tf [<07AC> 500 <078D07A7> 500 <0789>] TJ", "\u0789\u07A7\u078D\u07AC"}, /* Thaana */
               {"/U 10 Tf <07170722072B072A0712> Tj", "\u0712\u072A\u072B\u0722\u0717"},       /* Syriac */
               {"/U 10 Tf <003F05D105D0002000610020 05D305D2> Tj", "\u05D2\u05D3 a \u05D0\u05D1?"},
               {"/U 10 Tf <05D105D00020000100200033> Tj", "3 \U0001F600 \u05D0\u05D1"},
               {"/U 10 Tf [<0020> 500 <05D105D0>] TJ", "\u05D0\u05D1"},
               {"/U 10 Tf <05D305D205BE05D105D0> Tj", "\u05D0\u05D1\u05BE\u05D2\u05D3"},
               {"/U 10 Tf <05D305D2> Tj /W 10 Tf <05D105D0> Tj", "\u05D0\u05D1|\u05D2\u05D3"}},
              {.fonts = "/W<</Type/Font/Subtype/Type0/BaseFont/W/Encoding/Identity-H/ToUnicode 6 0 R"
                        "/DescendantFonts[5 0 R]>>"});
}

/* Some fonts draw a lam-alef as two glyphs, and the alef has no width. */
TEST(Breaks, WeightlessArabicLetters) {
  // A is a lam of width 500, B an alef and C a vowel sign, both without width.
  const TextPageParts font = {
      .fonts =
          "/A<</Type/Font/Subtype/TrueType/BaseFont/A/FirstChar 65/LastChar 67/Widths[500 0 0]"
          "/ToUnicode 10 0 R/FontDescriptor<</Type/FontDescriptor/FontName/A/Flags 32>>>>",
      .objects = {{10, streamOf("begincmap 1 begincodespacerange <00> <FF> endcodespacerange "
                                "3 beginbfchar <41> <0644> <42> <0627> <43> <064E> endbfchar endcmap")}}};
  // Followed through, each content puts the alef at the left edge of its lam. In the first the
  // letters stand at 0, -5, -5 and -10, and in the second at 0, 5, 5 and 10. Two glyphs in the
  // same place give no order by themselves, so the alef must be put after the lam on purpose.
  for (const char* content : {"/A 10 Tf [(A) 1000 (A) 500 (B) 500 (A)] TJ", "/A 10 Tf (ABAA) Tj",
                              "/A 10 Tf [(A) -5 (B) 5 (AA)] TJ"})
    EXPECT_EQ(textOfPage(content, font), "\u0644\u0644\u0627\u0644") << content;
  /* with a vowel sign on the lam */
  for (const char* content :
       {"/A 10 Tf [(A) -5 (B) -195 (C) 200 (AA)] TJ", "/A 10 Tf [(AA) 300 (C) 200 (B) -500 (A)] TJ"})
    EXPECT_EQ(textOfPage(content, font), "\u0644\u0644\u064E\u0627\u0644") << content;
}

TEST(Breaks, StretchedArabicWords) {
  // Only A and B have characters in this font; $ and code 3 are missing from its map, and the
  // width of 500 holds for each code.
  const TextPageParts font = {
      .fonts =
          "/A<</Type/Font/Subtype/TrueType/BaseFont/A/ToUnicode 10 0 R"
          "/FontDescriptor<</Type/FontDescriptor/FontName/A/Flags 4/MissingWidth 500>>>>",
      .objects = {{10, streamOf("begincmap 1 begincodespacerange <00> <FF> endcodespacerange "
                                "2 beginbfchar <41> <0645> <42> <0642> endbfchar endcmap")}}};
  // Between Arabic letters the unmapped glyphs are strokes that lengthen the word. They leave no
  // character and no break.
  EXPECT_EQ(textOfPage("/A 10 Tf [(A) 5 ($) 200 ($) 5 (B) 5 <03> 5 (B)] TJ", font), "\u0642\u0642\u0645");
  // At the edge of the word the same code connects nothing, so it is kept as the character of its
  // code. It stands on the left and is therefore read last.
  EXPECT_EQ(textOfPage("/A 10 Tf ($AB) Tj", font), "\u0642\u0645$");
}

/* Some programs put each vowel sign onto the middle of its letter. */
TEST(Breaks, SignsOnLettersEndNoWord) {
  // A and B are letters of width 500, C and D signs without width.
  const TextPageParts font = {
      .fonts =
          "/A<</Type/Font/Subtype/TrueType/BaseFont/A/FirstChar 65/LastChar 68/Widths[500 500 0 0]"
          "/ToUnicode 10 0 R/FontDescriptor<</Type/FontDescriptor/FontName/A/Flags 32>>>>",
      .objects = {
          {10, streamOf("begincmap 1 begincodespacerange <00> <FF> endcodespacerange "
                        "4 beginbfchar <41> <0915> <42> <0932> <43> <0941> <44> <0902> endbfchar endcmap")}}};
  // The sign goes back 2.5 into the letter, and the next letter moves on by 2.5 to where the first
  // one ends. Measured from the sign this would look like a gap, so the distance must be taken
  // from the letter.
  EXPECT_EQ(textOfPage("/A 10 Tf [(A) 250 (C) -250 (B)] TJ", font), "\u0915\u0941\u0932");
  // With two signs the way forward is split: 1 and 1.5 make 2.5 again.
  EXPECT_EQ(textOfPage("/A 10 Tf [(A) 250 (C) -100 (D) -150 (B)] TJ", font), "\u0915\u0941\u0902\u0932");
  // Here the move is 6, which is 3.5 beyond the end of the letter and so a real space.
  EXPECT_EQ(textOfPage("/A 10 Tf [(A) 250 (C) -600 (B)] TJ", font), "\u0915\u0941 \u0932");
}

/* Invisible text over scans has mirrored Hebrew and Arabic words, numbers among them, in reading order. */
TEST(Breaks, MirroredHebrewOfScans) {
  // The matrix with -1 lets the text run to the left from 300, and 3 Tr makes it invisible. The
  // Hebrew codes are already in reading order here and must not be turned again. Between them "ab"
  // is written without mirroring.
  const TestDoc doc(
      onePage("/U 10 Tf 3 Tr -1 0 0 1 300 700 Tm <05D005D10020> Tj 20 0 Td <003100320020> Tj "
              "1 0 0 1 245 700 Tm <006100620020> Tj -1 0 0 1 240 700 Tm <05D205D3> Tj "
              "-1 0 0 1 300 688 Tm <05D4> Tj"));
  const Finder finder(doc);
  // Five separate pieces on the page, yet the mirrored and the plain ones join into one line by
  // their place.
  EXPECT_EQ(finder.text(), "\u05D0\u05D1 12 ab \u05D2\u05D3\n\u05D4");
  EXPECT_EQ(textOf(finder.words(true)[0]), "\u05D0\u05D1");

  /* On a page that is upside down, a Type 3 font can turn its glyphs back. */
  const std::string font =
      "/T<</Type/Font/Subtype/Type3/FontBBox[0 -700 500 0]/FontMatrix[.001 0 0 -.001 0 0]/CharProcs<<>>"
      "/Encoding<</Differences[65/afii57664/afii57665]>>/FirstChar 65/LastChar 66/Widths[500 500]>>";
  // The matrices of font and text both turn the glyphs over, which cancels out. What remains is
  // ordinary visible Hebrew: the A is on the right and read first.
  EXPECT_EQ(textOfPage("/T 10 Tf 1 0 0 -1 100 700 Tm (BA) Tj", {.fonts = font}), "\u05D0\u05D1");
}

/* Visible text is read by its place, even where it is mirrored as for a transfer print, or where only its
 * text space is, as with the bitmap fonts of old TeX documents. */
TEST(Breaks, MirroredTextThatIsVisible) {
  // With y turned over, 12 up in the text is 12 down on the page, so "two" is the lower line. The
  // Hebrew codes are in the order of the page, last letter first, and are turned into reading
  // order; invisible text with the same matrix keeps the order of its codes.
  const TestDoc doc(
      onePage("1 0 0 -1 100 700 Tm (one) Tj 0 12 Td (two) Tj "
              "/U 10 Tf -1 0 0 1 300 600 Tm <05D105D0> Tj"));
  const Finder finder(doc);
  EXPECT_EQ(finder.text(), "one\ntwo\n\u05D0\u05D1");
  EXPECT_EQ(textOf(finder.words(true)[0]), "one");
}

/* In many fonts a vowel sign has its origin to the left of the letter that it stands on. */
TEST(Breaks, ArabicVowelSignsFollowTheirLetters) {
  // A and B are letters of width 500. C and D are the same vowel sign, without a width and with
  // one of 100.
  const TextPageParts font = {
      .fonts =
          "/A<</Type/Font/Subtype/TrueType/BaseFont/A/FirstChar 65/LastChar 68/Widths[500 500 0 100]"
          "/ToUnicode 10 0 R/FontDescriptor<</Type/FontDescriptor/FontName/A/Flags 32>>>>",
      .objects = {
          {10, streamOf("begincmap 1 begincodespacerange <00> <FF> endcodespacerange "
                        "4 beginbfchar <41> <0628> <42> <062A> <43> <064E> <44> <064E> endbfchar endcmap")}}};
  // In each case the sign belongs to A, the right letter. In the first, B covers 0 to 5, the sign
  // is at 4 and A starts at 5: the sign lies inside the box of the wrong letter. The fourth gives
  // the same picture drawn from the right, with A at 0, the sign at -1 and B from -5. So neither
  // the box nor the order of drawing may decide alone.
  const char* shown[] = {"[(B) 100 (C) -100 (A)] TJ", /* from left to right */
                         "[(B) -100 (C) 100 (A)] TJ", /* with the origin on the letter */
                         "[(B) 200 (D) -100 (A)] TJ", /* a sign that has a width */
                         "[(A) 600 (C) 400 (B)] TJ",  /* as it is read */
                         "[(A) 400 (C) 600 (B)] TJ"};
  for (const char* text : shown)
    EXPECT_EQ(textOfPage(std::string("/A 10 Tf ") + text, font), "\u0628\u064E\u062A") << text;
  /* The left letter is shown last, as office programs do with letters of another font. */
  EXPECT_EQ(textOfPage("/A 10 Tf [-400 (C) -100 (A) 1000 (B)] TJ", font), "\u0628\u064E\u062A");
  // The letters stand at 5, 10 and 0, and the sign at 2. It lies well within the left letter and
  // so follows that one, the last to be read.
  EXPECT_EQ(textOfPage("/A 10 Tf [-500 (AB) 1300 (C) 200 (B)] TJ", font), "\u062A\u0628\u062A\u064E");
  /* Some programs show the letters as they are read, but each after its signs; others the other way round. */
  for (const char* text : {"[-700 (C) 200 (A) 800 (C) 200 (B)] TJ", "[(B) 300 (C) -300 (A) 300 (C)] TJ"})
    EXPECT_EQ(textOfPage(std::string("/A 10 Tf ") + text, font), "\u0628\u064E\u062A\u064E") << text;
}

/* As today's programs place them on the page. The capitals stand for Hebrew or Arabic letters. */
TEST(Breaks, NumbersAndLatinInRightToLeftText) {
  // seen is the line as it looks on the page from left to right, read the text that should come
  // out. Both use capitals for the letters of the script, which keeps them legible in an editor
  // that would reorder the real ones.
  const auto expectLine = [](char16_t firstLetter, std::u16string_view seen, std::u16string_view read) {
    // Capitals count from firstLetter, so C is 0x5D2 in Hebrew. Other characters stand for
    // themselves.
    const auto unitOf = [&](char16_t c) -> char16_t {
      return c >= 'A' && c <= 'Z' ? firstLetter + (c - 'A') : c;
    };
    std::string codes, expected;
    for (const char16_t c : seen) {
      // Four digits and the terminator; the font takes two bytes for each character.
      char code[5];
      std::snprintf(code, sizeof code, "%04X", unitOf(c));
      codes += code;
    }
    // Puts the expected text together as UTF-16 with the high byte first, for toUTF8.
    for (const char16_t c : read)
      expected += {static_cast<char>(unitOf(c) >> 8), static_cast<char>(unitOf(c))};
    std::string words = textOfPage("/U 10 Tf <" + codes + "> Tj");
    // Only the order matters here, so the marks for words that end without a space are taken out.
    std::erase(words, '|');
    EXPECT_EQ(words, toUTF8(expected)) << toUTF8(expected);
  };
  // Hebrew and Arabic are tried separately because numbers with signs between them are ordered
  // differently in the two.
  constexpr char16_t hebrew = 0x5D0, arabic = 0x628;
  // The hyphen joins the number to the word on its right, so it is read before the 10.
  expectLine(hebrew, u"DC 10-BA", u"AB-10 CD");
  expectLine(hebrew, u"DC 5- BA", u"AB -5 CD");
  // A range in Hebrew keeps the order it has on the page. The Arabic "61-03" below is read from
  // the right instead, as "03-61".
  expectLine(hebrew, u"DC 10-12 BA", u"AB 10-12 CD");
  // A number right beside a Hebrew word belongs to it. In the next line a space parts them, and
  // the number goes with the Latin word.
  expectLine(hebrew, u"FEDC abc 2BA", u"AB2 abc CDEF");
  expectLine(hebrew, u"FEDC abc 2 BA", u"AB abc 2 CDEF");
  // Latin at both ends makes the whole line run to the right, with the Hebrew as an insertion.
  expectLine(hebrew, u"abcd 2BA ef", u"abcd AB2 ef");
  expectLine(hebrew, u"DC abcdef BA", u"AB abcdef CD");
  // Even many Latin words in between do not change the direction while Hebrew stands at both ends.
  expectLine(hebrew, u"BA in a line of english words DC", u"AB in a line of english words CD");
  expectLine(hebrew, u"DC −5 BA", u"AB −5 CD");
  expectLine(arabic, u"DC 10−2 BA", u"AB 10−2 CD");
  expectLine(arabic, u"DC 12/05 BA", u"AB 12/05 CD");
  expectLine(arabic, u"61-03 BA", u"AB 03-61");
  expectLine(arabic, u"%5 BA", u"AB 5%");
  // With percent signs the range is read from the right, unlike the plain 10-12 above.
  expectLine(hebrew, u"DC 6%-5% BA", u"AB 5%-6% CD");
  expectLine(hebrew, u"DC · 12 BA", u"AB 12 · CD");
  expectLine(hebrew, u"DC 8×5 BA", u"AB 5×8 CD");
  expectLine(hebrew, u"DCBA ab ©", u"© ab ABCD");
  // The sign goes behind the Latin word whichever side it is drawn on, as the next line shows.
  expectLine(hebrew, u"DC ®abc BA", u"AB abc® CD");
  expectLine(hebrew, u"DC abc® BA", u"AB abc® CD");
}

/* A mirrored bracket has the name of its looks in some fonts, and that of its meaning in others. An
 * ActualText gives its meaning. */
TEST(Breaks, BracketsOfHebrewOpenBeforeTheyClose) {
  // The first two cases differ only in which bracket has which code, and both must give an opening
  // bracket before the letter and a closing one after it. A single bracket has no partner to tell
  // by and is simply mirrored. The > of the ActualText is taken as it is. In the last case the
  // spaces tie each bracket to an outer letter, so they do not enclose the middle one.
  expectWords(
      {{"/U 10 Tf <002805D1002905D0> Tj", "\u05D0(|\u05D1)"},
       {"/U 10 Tf <002905D1002805D0> Tj", "\u05D0(|\u05D1)"},
       {"/U 10 Tf <00BB05D100AB05D0> Tj", "\u05D0|\u00AB|\u05D1|\u00BB"},
       {"/U 10 Tf <05D1002805D0> Tj", "\u05D0)|\u05D1"},
       {"/U 10 Tf <05D1> Tj /Span<</ActualText<FEFF003E>>>BDC <003C> Tj EMC <05D0> Tj", "\u05D0>|\u05D1"},
       {"/U 10 Tf <05D20029002005D100200028 05D0> Tj", "\u05D0) \u05D1 (|\u05D2"}});
}

TEST(Breaks, ALongWordLosesNothing) {
  // 300 letters, more than twice what one word holds.
  std::string word;
  for (int n = 0; n < 300; ++n) word += static_cast<char>('a' + n % 26);
  // Size 1 keeps the letters on one short line. A word ends after 127 characters, so the pieces
  // have 127, 127 and 46, and nothing is lost or repeated at the cuts.
  EXPECT_EQ(textOfPage("/F 1 Tf (" + word + ") Tj"),
            word.substr(0, 127) + "|" + word.substr(127, 127) + "|" + word.substr(254));
}

TEST(Fonts, GlyphNames) {
  // rest holds what follows the subtype, so a case can leave out the encoding.
  const auto font = [](const std::string& name, const std::string& rest) {
    return "/" + name + "<</Type/Font/Subtype/Type1" + rest + ">>";
  };
  // The names take the codes from 65 on, so they are shown by the letters A to H.
  const std::string names = "/Ccaron/alpha/uni0416/fi/f_f_l/Asmall/OE/uni004B0416";
  const TextPageParts parts = {
      .fonts = font("D", "/BaseFont/Courier/Encoding<</Differences[65" + names + "]>>") +
               font("S", "/BaseFont/Symbol") + font("B", "/BaseFont/SymbolMT,Bold") +
               font("Z", "/BaseFont/ZapfDingbats") + font("E", "/BaseFont/Express/Encoding/WinAnsiEncoding")};
  // Eight codes give thirteen characters: an underscore joins several names, and uni may be
  // followed by more than one group of four digits. The ending of Asmall is dropped. A name with a
  // style behind it, as in SymbolMT,Bold, is still taken for Symbol.
  expectWords({{"/D 10 Tf (ABCDEFGH) Tj", "ČαЖfifflAOEKЖ"},
               {"/S 10 Tf (ab) Tj", "αβ"},
               {"/B 10 Tf (ab) Tj", "αβ"},
               {"/Z 10 Tf (4) Tj", "✔"},
               {"/E 10 Tf (ab) Tj", "ab"}},
              parts);
}

TEST(Fonts, CodesWithoutCharactersStillFormWords) {
  // One font is marked as symbolic without an encoding, the other has a map without entries and
  // widths for two codes only. The third name used below is in no resource at all.
  const TextPageParts parts = {
      .fonts =
          "/S<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FontDescriptor<</Flags 4>>>>"
          "/E<</Type/Font/Subtype/TrueType/BaseFont/None/FirstChar 32/LastChar 33/Widths[500 500]"
          "/FontDescriptor<</Type/FontDescriptor/FontName/None/Flags 4>>/ToUnicode 10 0 R>>",
      .objects = {{10, streamOf("begincmap 0 beginbfchar endbfchar endcmap")}}};
  // In each case the codes themselves serve as characters, and code 32 still parts the words.
  expectWords({{"/S 10 Tf (this text) Tj", "this text"},
               {"/E 10 Tf (this text) Tj", "this text"},
               {"/Missing 10 Tf (this text) Tj", "this text"}},
              parts);
}

TEST(MarkedContent, ActualTextReplacesItsGlyphs) {
  // The form opens a sequence with replacement text and does not close it before it ends.
  const TextPageParts withForm = {
      .resources = "/XObject<</Open 10 0 R>>",
      .objects = {{10, streamOf("/Span<</ActualText(new)>>BDC BT/F 10 Tf 100 600 Td(old)Tj ET",
                                "/Subtype/Form/BBox[0 0 600 800]")}}};
  // The replacement appears once, however many strings the sequence shows, and an MP inside does
  // not end it. An empty one removes its glyphs. EMCs without a beginning are passed over. What
  // the form leaves open ends with the form, or "after" would be swallowed too.
  expectWords({{"/Span<</ActualText(Hello all)>>BDC (x)Tj (y)Tj EMC ( end)Tj", "Hello all end"},
               {"(a)Tj /Span<</ActualText(b)>>BDC (x)Tj /M MP (y)Tj EMC (c)Tj", "abc"},
               {"/Span<</ActualText()>>BDC (x)Tj EMC EMC EMC (c)Tj", "c"},
               {"ET /Open Do BT 100 500 Td (after)Tj", "new\nafter"}},
              withForm);
}

/* Ten sequences of marked content, MCID 0 to 9. Those with MCID 1, 4, 5, 8 and 9 are of one paragraph. */
const TextPageParts tagged = {.catalog = "/MarkInfo<</Marked true>>/StructTreeRoot 10 0 R",
                              .page = "/StructParents 0",
                              .objects = {{10,
                                           "<</Type/StructTreeRoot/K[11 0 R 12 0 R 13 0 "
                                           "R]/ParentTree<</Nums[0[11 0 R 12 0 R 13 0 R 13 0 R 14 0 R 15 0 "
                                           "R 18 0 R 19 0 R 21 0 R 21 0 R]]>>>>"},
                                          {11, "<</S/P/P 10 0 R/Pg 3 0 R/K 0>>"},
                                          {12, "<</S/P/P 10 0 R/Pg 3 0 R/K 1>>"},
                                          {13, "<</S/Span/P 13 0 R/Pg 3 0 R/K[2 3]/ActualText(once)>>"},
                                          {14, "<</S/NonStruct/P 12 0 R/Pg 3 0 R/K 4>>"},
                                          {15, "<</S/NonStruct/P 12 0 R/Pg 3 0 R/K 5>>"},
                                          {16, "<</S/NonStruct/P 20 0 R/K 18 0 R>>"},
                                          {17, "<</S/NonStruct/P 20 0 R/K[19 0 R]>>"},
                                          {18, "<</S/NonStruct/P 16 0 R/Pg 3 0 R/K 6>>"},
                                          {19, "<</S/NonStruct/P 17 0 R/Pg 3 0 R/K[7]>>"},
                                          {20, "<</S/NonStruct/P 10 0 R/K[16 0 R 17 0 R]>>"},
                                          {21, "<</S/NonStruct/P 12 0 R/Pg 3 0 R/K[8 9]>>"}}};

// A number leads to its element through the parent tree: entry 0 is object 11, entry 1 object 12,
// and so on. Entries 2 and 3 are the same element, so its text "once" replaces both sequences
// together.
TEST(MarkedContent, Tags) {
  // Tags settle what would otherwise be guessed. Letters set 3 apart stay one word in "wide", and
  // the hyphen of "here-" stays at the end of its line. Pieces of one paragraph join without a
  // space, as in "unreal", and those of different ones do not, as in "one two". A number without
  // an entry, such as 99, is read like untagged text. An Artifact is left out when it has the type
  // Printing and kept when it has none.
  expectWords(
      {{"/P<</MCID 0>>BDC (one)Tj EMC /P<</MCID 1>>BDC (two)Tj EMC", "one two"},
       {"/P<</MCID 0>>BDC [(no) -600 (spaces)]TJ (here-)' (too)' EMC", "no spaces\nhere-\ntoo"},
       {"/P<</MCID 0>>BDC 3 Tc (wide)Tj EMC", "wide"},
       {"/P<</MCID 2>>BDC (x)Tj EMC /P<</MCID 3>>BDC (y)Tj EMC", "once"},
       {"/P<</MCID 99>>BDC (no owner)Tj EMC EMC EMC (more)'", "no owner\nmore"},
       {"/P<</MCID 0>>BDC (cut o)Tj /Span<</ActualText(ff)>>BDC EMC EMC "
        "/P<</MCID 1>>BDC /Span<</ActualText(fl)>>BDC EMC (next)Tj EMC",
        "cut o next"},
       {"/P<</MCID 0>>BDC /Span<</ActualText(A)>>BDC ET 9 9 9 9 re f BT /F 10 Tf 100 600 Td EMC (nd)Tj EMC",
        "And"},
       {"(no owner)Tj ET /Span<</ActualText(logo)>>BDC 9 9 9 9 re f EMC BT /F 10 Tf 148 700 Td (here)Tj",
        "no owner logo here"},
       {"/Artifact<</Type/Printing>>BDC (mark)Tj EMC /Artifact BMC (head)' EMC", "head"},
       {"/P<</MCID 4>>BDC (un)Tj EMC /P<</MCID 5>>BDC (real)Tj EMC", "unreal"},
       {"/P<</MCID 6>>BDC (cell)Tj EMC /P<</MCID 7>>BDC (next)Tj EMC", "cell next"},
       {"/P<</MCID 0>>BDC (shadow here)Tj 0.6 -0.6 Td (shadow here, once)Tj EMC", "shadow here, once"},
       {"/P<</MCID 0>>BDC [(one ) -2400 ( three)]TJ 24 0 Td (two)Tj EMC", "one two three"},
       {"24 0 Td /P<</MCID 0>>BDC (first)Tj EMC -24 0 Td /P<</MCID 1>>BDC (2nd)Tj EMC", "first 2nd"},
       /* Office programs draw right-to-left lines in pieces. */
       {"/U 10 Tf /P<</MCID 1>>BDC <05D105D0>Tj EMC 0 -15 Td /P<</MCID 4>>BDC <00310032>Tj EMC "
        "-5 0 Td /P<</MCID 5>>BDC <00B7>Tj EMC",
        "\u05D0\u05D1\n12 \u00B7"},
       {"/P<</MCID 0>>BDC /ReversedChars BMC (cba)Tj EMC EMC", "abc"},
       {"/U 10 Tf -5 Tc /P<</MCID 0>>BDC /ReversedChars BMC <06270644>Tj EMC EMC", "\u0644\u0627"},
       {"/U 10 Tf 10 0 Td /TagSuspect<</TagSuspect/Ordering>>BDC /P<</MCID 0>>BDC <05D105D0>Tj EMC EMC "
        "-10 0 Td /P<</MCID 0>>BDC <00310032>Tj EMC",
        "\u05D0\u05D1|12"},
       {"/U 10 Tf /P<</MCID 0>>BDC <0061002000310030>Tj EMC 50 0 Td /P<</MCID 1>>BDC <00320030002005D0>Tj "
        "EMC",
        "a 10 \u05D0 20"},
       {"/U 10 Tf 50 0 Td /P<</MCID 0>>BDC <002E0031>Tj EMC -50 0 Td /P<</MCID 1>>BDC <00610062002005D0>Tj "
        "EMC",
        "1|. \u05D0 ab"}},
      tagged);

  const TestDoc doc(onePage("/P<</MCID 0>>BDC (one)Tj EMC", tagged));
  const Finder finder(doc);
  // Reading once before the change makes sure that the next call meets words that already exist.
  EXPECT_EQ(finder.text(), "one");
  // Object 11 owns MCID 0. The same finder must notice the new text and not return what it found
  // before.
  PDSElementSetActualText(KelDocGetObjByID(PDDocGetKelDoc(doc), 11), "new", 3);
  EXPECT_EQ(finder.text(), "new");

  /* Text without an owner is not reordered together with tagged text, so one word can run both ways. */
  const TestDoc mixed(onePage("/U 10 Tf /P<</MCID 0>>BDC <05D105D0>Tj EMC <00310032>Tj", tagged));
  // Without breaks at gaps the two strings end up in one word, which is needed to have both
  // directions in it.
  const Finder mixedFinder(mixed, 0, {.noGapBreak = true});
  // Uses at, so that an empty list fails here and is not read beyond its end.
  const PDWord bothWays = mixedFinder.words().at(0);
  ASSERT_EQ(textOf(bothWays), "\u05D0\u05D112");
  BXFixedQuad quad;
  // The place is counted in bytes of UTF-16: 4 passes over the two Hebrew letters and gives the
  // quad of the 1.
  PDWordGetCharQuad(bothWays, 4, &quad);
  EXPECT_EQ(extentOf(quad), std::pair(115, 110));
}

/* What a browser draws before or after all other text goes back into its paragraph. */
TEST(MarkedContent, LateText) {
  // The moves of Td add up, so the place must be followed from the start. In the first case 0 -20
  // and 6 25 lead to 6 right and 5 up, where the H ends and a gap of 6 waits for the digit. That
  // alone is not enough: the piece returns because its MCID belongs to the same paragraph. A piece
  // that fits no gap stays where it was drawn: of the two buttons, A at 33 lies between "from" and
  // "to", and B at 69 is behind the end of the line at 60.
  expectWords(
      {/* A raised digit, drawn after the next paragraph. */
       {"/P<</MCID 1>>BDC [(H)-600(O)]TJ EMC 0 -20 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "6 25 Td /P<</MCID 4>>BDC (2)Tj EMC",
        "H2O\nnext"},
       {"/P<</MCID 1>>BDC [(H)-600(O)]TJ EMC 0 -20 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "6 25 Td /P<</MCID 4>>BDC (2)Tj EMC 0 -45 Td /P<</MCID 5>>BDC (part)Tj EMC",
        "H2O\nnext\npart"},
       /* The bullet of a list, also in two strings. */
       {"12 0 Td /P<</MCID 1>>BDC (item)Tj EMC -12 -20 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "0 20 Td /P<</MCID 4>>BDC (* )Tj EMC",
        "* item\nnext"},
       {"12 0 Td /P<</MCID 1>>BDC (item)Tj EMC -12 -20 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "0 20 Td /P<</MCID 4>>BDC (*)Tj ( )Tj EMC",
        "* item\nnext"},
       /* A raised digit, drawn right after its paragraph. */
       {"/P<</MCID 1>>BDC [(H)-600(O)]TJ EMC 6 5 Td /P<</MCID 4>>BDC (2)Tj EMC", "H2O"},
       /* Two pieces that belong to different lines. */
       {"/P<</MCID 1>>BDC [(H)-600(O)]TJ 24 -15 Td (tail)Tj EMC -18 20 Td /P<</MCID 4>>BDC (2)Tj EMC "
        "34 -5 Td /P<</MCID 5>>BDC (two)Tj -40 -15 Td (its )Tj EMC",
        "H2O two\nits tail"},
       /* A link of two lines. */
       {"/P<</MCID 1>>BDC (see)Tj EMC 0 -40 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "18 40 Td /P<</MCID 8>>BDC ( two)Tj EMC -18 -15 Td /P<</MCID 9>>BDC (lines)Tj EMC",
        "see two\nlines\nnext"},
       /* "5 m² wide", whose ² is drawn last of all. */
       {"/P<</MCID 1>>BDC (see)Tj EMC 0 -40 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "18 40 Td /P<</MCID 4>>BDC ( 5 m)Tj EMC 30 0 Td /P<</MCID 5>>BDC ( wide)Tj EMC "
        "-6 5 Td /P<</MCID 8>>BDC (2)Tj EMC",
        "see 5 m2 wide\nnext"},
       /* A link that begins in a gap and ends on a line of its own. */
       {"/P<</MCID 1>>BDC [(see)-2400( more)]TJ EMC 0 -40 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "18 40 Td /P<</MCID 8>>BDC ( two)Tj EMC -18 -15 Td /P<</MCID 9>>BDC (below)Tj EMC",
        "see two more\nnext\nbelow"},
       /* Drop caps, drawn before all other text. */
       {"/F 30 Tf /P<</MCID 4>>BDC (D)Tj EMC /F 10 Tf 0 40 Td /P<</MCID 0>>BDC (first)Tj EMC "
        "18 -30 Td /P<</MCID 1>>BDC (rop caps begin)Tj EMC",
        "first\nDrop caps begin"},
       {"/F 30 Tf /P<</MCID 1>>BDC (D)Tj EMC /F 10 Tf 0 40 Td /P<</MCID 4>>BDC (title)Tj EMC "
        "18 -30 Td /P<</MCID 5>>BDC (rop caps begin)Tj EMC",
        "title\nDrop caps begin"},
       {"/F 30 Tf /P<</MCID 4>>BDC (D)Tj EMC /F 10 Tf 0 40 Td /P<</MCID 0>>BDC (first)Tj EMC "
        "18 -30 Td /P<</MCID 1>>BDC (o )Tj 0 -10 Td (it)Tj EMC",
        "first\nDo\nit"},
       /* What is raised beside a large number, or on its baseline. */
       {"/F 30 Tf /P<</MCID 1>>BDC (9)Tj EMC /F 10 Tf 0 -20 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "17 30 Td /P<</MCID 4>>BDC (50)Tj EMC",
        "950\nnext"},
       {"/F 30 Tf /P<</MCID 1>>BDC (9)Tj EMC /F 10 Tf 0 -20 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "17 30 Td /P<</MCID 4>>BDC (th)Tj -17 -50 Td (of May)Tj EMC",
        "9th\nof May\nnext"},
       {"/F 30 Tf /P<</MCID 1>>BDC (9)Tj EMC /F 10 Tf 0 -20 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "17 20 Td /P<</MCID 4>>BDC (each)Tj EMC",
        "9each\nnext"},
       /* Buttons in the gaps of a sentence. */
       {"/P<</MCID 1>>BDC [(press)-3000(twice)]TJ EMC 0 -20 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "39 20 Td /P<</MCID 4>>BDC (OK)Tj EMC",
        "press OK twice\nnext"},
       {"/P<</MCID 1>>BDC [(from)-2400(to)]TJ EMC 0 -20 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "33 20 Td /P<</MCID 4>>BDC (A)Tj EMC 36 0 Td /P<</MCID 5>>BDC (B)Tj EMC",
        "from A to\nnext\nB"},
       {"/P<</MCID 1>>BDC [(to)-2400(so)]TJ 24 -15 Td (is)Tj EMC -24 -15 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "21 30 Td /P<</MCID 8>>BDC (A)Tj EMC -21 -15 Td /P<</MCID 9>>BDC (B)Tj EMC",
        "to A so\nis\nnext\nB"},
       /* The first word of a paragraph. */
       {"24 0 Td /P<</MCID 1>>BDC ( more)Tj -24 -15 Td (below)Tj EMC 0 15 Td /P<</MCID 4>>BDC (once)Tj EMC",
        "once more\nbelow"},
       /* A raised digit, and text above it that belongs elsewhere. */
       {"/F 30 Tf /P<</MCID 1>>BDC (9)Tj EMC /F 10 Tf 0 -20 Td /P<</MCID 0>>BDC (next)Tj EMC "
        "0 60 Td /P<</MCID 4>>BDC (two left)Tj EMC 17 -30 Td /P<</MCID 5>>BDC (50)Tj EMC",
        "950\nnext\ntwo left"}},
      tagged);
}

TEST(LegacyEngine, Breaks) {
  // Both legacy versions must agree on these. They drop a hyphen at the end of a line and a return
  // character that is shown as text.
  for (const int16_t version : {1, 2})
    expectWords({{"(one 3.14  two,three) Tj (next) '", "one 3.14 two,|three\nnext"},
                 {"[(ke) 80 (rned,) -300 (gap)] TJ", "kerned, gap"},
                 {"(exam-) Tj (ple) '", "example"},
                 {"-3 Tc (ab cd) Tj", "abcd"},
                 {"(a) Tj (\\r) Tj (b) '", "a\nb"},
                 {"/U 10 Tf <3042304400200061> Tj", "あ|い a"}},
                {}, version);
}

TEST(LegacyEngine, JoinsThePiecesOfRoff) {
  // The name of the program in the document's information sets this joining off, so the object is
  // named in the trailer. "Un" is 12 wide, and 12 12 Td returns from the second line to the point
  // right behind it.
  const TestDoc doc(
      onePage("(Un) Tj (other) ' 12 12 Td 1 g (usual) Tj", {.objects = {{10, "<</Creator(groff)>>"}}}),
      "/Info 10 0 R");
  const Finder finder(doc, 2);
  // The joined word comes where its last piece was drawn, and so after the line below it.
  EXPECT_EQ(finder.text(), "other\nUnusual");
  // The capital is in the first piece, so the attributes must cover both.
  EXPECT_TRUE(PDWordGetAttr(finder.words()[1]) & kPDWordHasUpperCase);
  uint16_t styles[4];
  // The piece drawn after 1 g has another colour, so the word has a second style. It begins after
  // two characters of two bytes, hence the 4.
  EXPECT_EQ(PDWordGetStyleTransition(finder.words()[1], styles, 4), 2);
  EXPECT_EQ(styles[1], 4) << "in bytes of UTF-16";
}

}  // namespace
