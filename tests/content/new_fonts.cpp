/* New fonts: their dictionaries, widths, ToUnicode CMaps and embedded programs. */
#include "content/fonts/new_dictionary.h"
#include "content/new_text.h"
#include "fonts/records/font.h"
#include "fonts/small_font.h"
#include "support/streams/kinds.h"

using namespace std::literals;

namespace tovk {
namespace {

// Parses the program that the font's descriptor embeds, so the tests look at what a document
// carries and not at the installed font. The result can be null, which callers check where it
// matters.
gv::FontRef layerFontOf(const FontRef& font) {
  const std::string bytes = dataOf(PDEFontGetFontFile(*font));
  return gv::Font::fromBytes({bytes.begin(), bytes.end()}, {});
}

/* The glyph that a viewer finds for a code, from the dictionary and the embedded program alone. */
uint32_t viewersGlyph(const FontRef& font, const gv::Font& program, const PDEFontCode& code) {
  // A CIDToGIDMap stream holds two bytes for each CID, high byte first: CID 20 is at offsets 40
  // and 41. A map too short for the CID makes substr or at() throw instead of yielding a wrong
  // glyph.
  if (const KelObj map = entryOf(PDEFontGetDescendantKelObj(*font), atoms::CIDToGIDMap); isStream(map)) {
    const std::string bytes = dataOf(map).substr(size_t{2} * code.cid, 2);
    return static_cast<uint32_t>(static_cast<uint8_t>(bytes.at(0)) << 8 | static_cast<uint8_t>(bytes.at(1)));
  }
  // A composite font without such a stream uses the CID itself as the glyph number.
  if (font->isMultiByte()) return code.cid;
  // With no Encoding in the dictionary, the codes mean what the program's own default encoding
  // says.
  if (!KelDictKnown(font->kelObj(), atoms::Encoding))
    return program.glyphOfName(program.GetNthDefaultT1EncGlyphName(static_cast<uint8_t>(code.code)));
  BXAtom names[256];
  // Otherwise the code is turned into a glyph name by the dictionary, and the name is looked up in
  // the program.
  PDEFontGetOneByteEncoding(font.get(), names);
  return program.glyphOfName(atomText(names[code.code]));
}

TEST(NewFonts, SubsetsShowMeasureAndTellTheirText) {
  // Each case gives the codes as typed, the text they stand for and the font type that must come
  // out. Code page 1253 has single-byte codes yet ends up as Type0, so the type does not follow
  // from the code length alone. Codes with a zero byte need the sv suffix, or they would end
  // there.
  const struct {
    const char* font;
    SysEncodingRef encoding;
    uint32_t flags;
    std::string_view codes;
    std::u16string_view text;
    const char* subtype;
  } cases[] = {
      {"DejaVuSerif", {}, 0, "A\xE4\x80", u"Aä€", "TrueType"},
      {"DejaVuSerif", {}, kPDEFontCreateDeferWidths | kPDEFontCreateOpenType, "A\xE4", u"Aä", "TrueType"},
      {"DejaVuSerif", {}, kPDEFontCreateTwoByteCodes, "A\xE4", u"Aä", "Type0"},
      {"DejaVuSerif", codePage(1253), 0, "\xEC\xB5\xD9", u"μµΩ", "Type0"},
      {"Times-Roman", {}, 0, "A\xE4", u"Aä", "Type1"},
      {"Times-Roman", {}, kPDEFontCreateOpenType, "A\xE4", u"Aä", "Type1"},
      {"Times-Roman", own(PDSysEncodingCreateFromBaseName(BXAtomNull, nullptr)), 0, "'\xAE", u"’ﬁ", "Type1"},
      {"Times-Roman", cmapEncoding("UniJIS-UTF16-H"), 0, "\0A\x04\x16"sv, u"AЖ", "Type0"},
      {"Symbol", {}, 0, "ab", u"αβ", "Type1"},
      {"DroidSansFallback", codePage(932), 0, "\x93\xFA\x96\x7B", u"日本", "Type0"},
      {"DroidSansFallback", cmapEncoding("90ms-RKSJ-H"), 0, "\x93\xFA\xB1", u"日ｱ", "Type0"},
      {"DroidSansFallback", cmapEncoding("UniJIS-UTF16-H"), 0, "\x65\xE5\x67\x2C", u"日本", "Type0"}};
  for (const auto& [name, encoding, flags, codes, text, subtype] : cases) {
    SCOPED_TRACE(name + " "s + std::string(codes));
    const NewDocument doc;
    const FontRef font = newFont(installed(name), encoding, flags | searchableSubset);
    const FontRef read = asRead(doc.finish(font, codes));
    // The codes stored in the content can differ from those typed, for instance when a one-byte
    // code page is written as a composite font. What is read back must be asked with the stored
    // ones.
    const String stored = newText(font, codes)->runs[0]->codes;
    EXPECT_EQ(atomText(read->subtype), subtype);
    // A subset's name starts with six letters and a plus sign, so the sign is at index 6.
    EXPECT_EQ(atomText(read->name())[6], '+');
    EXPECT_EQ(nameOf(PDEFontGetFontDescriptor(*read), atoms::FontName), read->name());
    EXPECT_EQ(unicodeOf(read, stored), text);
    // The font as read and the font as made must agree on the width, though each is asked with its
    // own form of the codes.
    EXPECT_EQ(PDEFontSumWidths(read.get(), stored.data(), static_cast<int32_t>(stored.size())),
              PDEFontSumWidths(font.get(), codes.data(), static_cast<int32_t>(codes.size())));
    const gv::Font& original = *installed(name)->gvFont;
    const gv::FontRef program = layerFontOf(read);
    ASSERT_TRUE(program);
    // Each call of next takes one code off the front of this view, in step with the characters of
    // the expected text.
    std::string_view rest = stored;
    for (char16_t character : text) {
      const uint32_t glyph = viewersGlyph(read, *program, read->next(rest));
      // Glyph numbers may differ between a subset and its source, so the glyphs are compared by
      // the right edge of their boxes.
      EXPECT_NEAR(program->box(glyph).x1, original.box(original.glyphOfCharacter(character)).x1, 0.001);
      // Rules out a match between two blank or missing glyphs.
      EXPECT_GT(program->box(glyph).width(), 0);
    }
    if (!(flags & kPDEFontCreateOpenType)) {
      EXPECT_LT(asInteger(entryOf(PDEFontGetFontFile(*read), atoms::Length)).value_or(0), 10000);
    }
  }
}

TEST(NewFonts, ACharacterThatTheFontLacksShowsNoOtherGlyph) {
  const NewDocument doc;
  const FontRef font =
      newFont(installed("DroidSansFallback"), cmapEncoding("UniJIS-UTF16-H"), searchableSubset);
  const FontRef read = asRead(doc.finish(font, "\0a"sv));
  std::string_view code = "\0a"sv;
  // Glyph 0 is the one that fonts reserve for missing characters. Any other number would show a
  // wrong letter for the "a".
  EXPECT_EQ(viewersGlyph(read, *layerFontOf(read), read->next(code)), 0u);
}

TEST(NewFonts, TextIsToldAsItWasTypedWhateverTheGlyphs) {
  const NewDocument doc;
  const FontRef font = newFont(installed("DroidSansFallback"), codePage(1252), searchableSubset);
  const FontRef read = asRead(doc.finish(font, "A\x92\xB5"));
  // Code 0xB5 must come back as the micro sign U+00B5 and not as the Greek letter U+03BC, which
  // can look the same.
  EXPECT_EQ(unicodeOf(read, "A\x92\xB5"), u"A’µ");
  const KelObj flags = entryOf(PDEFontGetFontDescriptor(*read), atoms::Flags);
  EXPECT_EQ(asInteger(flags).value_or(0) & kPDFontSymbolic, 0); /* else viewers ignore its Encoding */
}

TEST(NewFonts, ASaveWarnsOfTextWhoseFontIsNotEmbedded) {
  const ContentPage page("");
  Vector<uintptr_t> numbers;
  // Keeps the number of each warning, in order, in the vector passed as client data.
  const BXWarningProc hear = [](uint32_t, uintptr_t number, uintptr_t, uintptr_t, uintptr_t, const void*,
                                void* heard) { static_cast<Vector<uintptr_t>*>(heard)->push_back(number); };
  BXRegisterWarningHandler(hear, kBXWarningFont, &numbers);
  const auto writeAndSave = [&](const FontRef& font, bool embed) {
    const Written written = write(newContent({ElementRef(newText(font, "a").get())}), page.kel());
    // Ties the font to the page, so that the save meets it among the page's resources.
    KelDictPut(page.object(ContentPage::pageObject), atoms::Resources, written.resources);
    if (embed) PDEFontSubsetNow(font.get(), page.kel());
    // Drops whatever was heard while writing and embedding, leaving the warnings of the save
    // alone.
    numbers.clear();
    PDDocSave(page.doc, kPDSaveFull, nullptr, nullptr, nullptr, nullptr);
    return numbers;
  };
  const Vector<uintptr_t> one = {kPDEFontNotEmbeddedWarning}, none;
  EXPECT_EQ(writeAndSave(newFont(installed("DejaVuSans"), {}, searchableSubset), true), none);
  EXPECT_EQ(writeAndSave(newFont(installed("DejaVuSerif"), {}, searchableSubset), false), one);
  EXPECT_EQ(writeAndSave(newFont(installed("Helvetica"), {}, 0), false),
            one); /* the font is gone, the text not */
  // The handler holds a pointer to the local vector, so it must be removed before the test
  // returns.
  BXUnregisterWarningHandler(hear, &numbers);
}

TEST(NewFonts, EachDocumentGetsItsOwnSubsetAndNewCodesAskForAnother) {
  const FontRef font = newFont(installed("DejaVuSans"), codePage(1251), 0);
  // The last document is not given any text in this font, to see what the calls do when they have
  // no work to find there.
  const NewDocument first, second, same, unused;
  const BXAtom one = nameOf(first.finish(font, "ab"), atoms::BaseFont);
  EXPECT_NE(nameOf(second.finish(font, "c"), atoms::BaseFont), one);
  // The tag depends on the set of codes used and not on their order: "ba" gives the same name as
  // "ab", while "c" gives another.
  EXPECT_EQ(nameOf(same.finish(font, "ba"), atoms::BaseFont), one);
  // With an Identity map the CIDs are the glyph numbers, so the subset must keep the numbering of
  // the source font.
  EXPECT_EQ(nameOf(descendantOf(PDEDocFontCopy(*font, same.kel)), atoms::CIDToGIDMap), atoms::Identity);
  // The finished work belongs to the copies in the documents. The font itself stays pending and
  // unembedded, ready for the next document.
  EXPECT_EQ(PDEFontGetCreateNeedFlags(font.get()), fontWorkPending);
  EXPECT_FALSE(PDEFontIsEmbedded(font.get()));

  // The first document already had "ab", so finishing it with "c" makes a subset of all three,
  // under a new tag.
  const FontRef grown = asRead(first.finish(font, "c"));
  EXPECT_EQ(atomText(grown->name()).substr(6), "+DejaVuSans");
  EXPECT_NE(grown->name(), one);
  // The text is asked for with "abcd"; the missing d shows that the new subset holds what was used
  // and no more.
  EXPECT_EQ(unicodeOf(grown, newText(font, "abcd")->runs[0]->codes), u"abc");
  EXPECT_RAISE(err::badParameter, PDEFontSubsetNow(font.get(), unused.kel));
  // The expected error 0 means that nothing is raised: asking for widths in a document without the
  // font is allowed, unlike asking for a subset.
  EXPECT_RAISE(0, PDEFontCreateWidthsNow(font.get(), unused.kel));
}

TEST(NewFonts, ACopiedFormBringsItsCodesToADocumentThatHasTheFont) {
  const FontRef font = newFont(installed("DejaVuSans"), {}, searchableSubset | kPDEFontCreateTwoByteCodes);
  const NewDocument source, target;
  target.finish(font, "a");
  // The text is written to the source document without finishing the font there. Its codes reach
  // the target with the copied form alone.
  const Written form = source.write(newText(font, "bc"));
  // The form needs its own resources before the copy, since these lead from the stream to the
  // font.
  KelDictPut(form.stream, atoms::Resources, form.resources);
  PDEKelCopyRecursive(target.kel, form.stream, true);
  PDEFontSubsetNow(font.get(), target.kel);
  const FontRef subset = asRead(PDEDocFontCopy(*font, target.kel));
  // The "a" was used in the target itself and "bc" came with the form; the new subset must cover
  // both.
  EXPECT_EQ(unicodeOf(subset, newText(font, "abcd")->runs[0]->codes), u"abc");
}

TEST(NewFonts, AFontCanBeEmbeddedAfterASave) {
  const FontRef font = newFont(installed("DejaVuSans"), codePage(1251), 0);
  // Run once with the page leading to the font during the save, and once with the written
  // resources left unattached.
  for (const bool isReferenced : {true, false}) {
    const ContentPage page("");
    const auto writeText = [&](std::string_view codes) {
      return write(newContent({ElementRef(newText(font, codes).get())}), page.kel());
    };
    const Written written = writeText("ab");
    if (isReferenced) KelDictPut(page.object(ContentPage::pageObject), atoms::Resources, written.resources);
    PDDocSave(page.doc, kPDSaveFull, nullptr, nullptr, nullptr, nullptr);
    // More text after the save. The subset made next must cover it as well as the "ab" written
    // before.
    writeText("c");
    PDEFontSubsetNow(font.get(), page.kel());
    const KelObj dict = PDEDocFontCopy(*font, page.kel());
    EXPECT_EQ(unicodeOf(asRead(dict), newText(font, "abcd")->runs[0]->codes), u"abc");
    if (isReferenced) {
      // A page that was already using the font must see the embedded version, so the dictionary it
      // refers to has to be the one that was completed.
      EXPECT_TRUE(KelObjEqual(written.resource(atoms::Font, "C2_0"), dict));
    }
  }
}

TEST(NewFonts, ANewSubsetSparesTheFontsThatMergingHasJoinedToIt) {
  // Once as a simple font and once as a composite one, whose descriptor sits a level deeper.
  for (const uint32_t codes : {0u, uint32_t{kPDEFontCreateTwoByteCodes}}) {
    const NewDocument document;
    const FontRef font = newFont(installed("DejaVuSerif"), {}, kPDEFontCreateSubset | codes);
    const KelObj dict = document.finish(font, "a");
    const KelObj joined = KelObjCopy(dict, document.kel, false);
    // In a composite font the descriptor is reached through DescendantFonts, so that array is
    // copied too.
    if (codes)
      KelDictPut(joined, atoms::DescendantFonts,
                 KelObjCopy(entryOf(dict, atoms::DescendantFonts), document.kel, false));
    const auto programIn = [](KelObj font) { return dataOf(entryOf(descriptorOf(font), atoms::FontFile2)); };
    const std::string before = programIn(joined);
    document.finish(font, "b");
    // The new subset must not be written into the program that the joined font still uses, because
    // that font's text needs the old glyphs. Comparing inside EXPECT_TRUE keeps the font bytes out
    // of a failure message.
    EXPECT_TRUE(programIn(joined) == before);
    EXPECT_FALSE(programIn(dict) == before);
  }
}

TEST(NewFonts, AFontInUseLearnsOfItsNewSubset) {
  const NewDocument document;
  const FontRef font =
      newFont(installed("DejaVuSerif"), {}, kPDEFontCreateSubset | kPDEFontCreateDeferWidths);
  const PDFont inUse = PDFontFromKelObj(document.finish(font, "i"));
  int16_t widths[256];
  // Asking now makes the open font take up the widths of the first subset, in which W was not
  // used. The second call must not repeat them.
  PDFontGetWidths(inUse, widths);
  document.finish(font, "W");
  PDFontGetWidths(inUse, widths);
  // A single code's sum is its width, so the open font and the new font must agree on W.
  EXPECT_EQ(widths['W'], PDEFontSumWidths(font.get(), "W", 1));
}

TEST(NewFonts, WhatDependsOnNoTextIsThereAtOnce) {
  const FontRef standard = newFont(installed("Helvetica"), {}, 0);
  // A standard font needs no descriptor, widths or program, so the dictionary is finished as soon
  // as the font is made.
  EXPECT_EQ(show(standard->kelObj()),
            "<</BaseFont /Helvetica/Encoding /WinAnsiEncoding/Subtype /Type1/Type /Font>>");
  EXPECT_EQ(PDEFontGetCreateNeedFlags(standard.get()), 0u);
  EXPECT_EQ(PDEFontSumWidths(standard.get(), "A ", 2), 667 + 278);

  const FontRef whole = newFont(installed("DejaVuSans"), {}, kPDEFontCreateEmbed | kPDEFontCreateToUnicode);
  EXPECT_EQ(PDEFontGetCreateNeedFlags(whole.get()), 0u);
  // This letter has no code in the font's encoding. Its outline is there because the whole program
  // was embedded.
  EXPECT_GT(layerFontOf(whole)->box(layerFontOf(whole)->glyphOfCharacter(U'Ж')).width(), 0);
  // Code 1 stands for no character and is told as the replacement character, so the text keeps its
  // length.
  EXPECT_EQ(unicodeOf(whole, "z\x01"), u"z\uFFFD");
  EXPECT_EQ(stringOf(PDEFontGetFontDescriptor(*whole), atoms::FontFamily), "DejaVu Sans");
  const std::string cmap = dataOf(entryOf(whole->kelObj(), atoms::ToUnicode));
  // The 256 codes are split into blocks of at most 100: 100, 100 and 56. The third starts at code
  // 200, which is C8.
  for (const char* part :
       {"<00> <FF>\nendcodespacerange\n100 beginbfchar\n", "endbfchar\n56 beginbfchar\n<C8> <00C8>\n"})
    EXPECT_NE(cmap.find(part), cmap.npos) << part;

  const FontRef deferred =
      newFont(installed("DejaVuSans"), {}, kPDEFontCreateDeferWidths | kPDEFontCreateSubset);
  EXPECT_FALSE(KelDictKnown(deferred->kelObj(), atoms::Widths));
  int16_t widths[256];
  // Widths can be asked for while the dictionary still lacks them.
  PDEFontGetWidths(deferred.get(), widths);
  EXPECT_EQ(widths['A'], 684);
  const NewDocument doc;
  const KelObj dict = doc.finish(deferred, "AC");
  // The array runs from the first used code to the last, 65 to 67, and the unused B between them
  // gets 0.
  EXPECT_EQ(show(entryOf(dict, atoms::FirstChar)) + show(entryOf(dict, atoms::Widths)), "65[684 0 698]");
  // Replaces the subset in the same dictionary by the whole program, so the tag disappears from
  // the name and z gains an outline although it was not used.
  PDEFontEmbedNowDontSubset(deferred.get(), doc.kel);
  EXPECT_EQ(show(entryOf(dict, atoms::BaseFont)), "/DejaVuSans");
  EXPECT_GT(layerFontOf(asRead(dict))->box(layerFontOf(whole)->glyphOfCharacter('z')).width(), 0);
}

TEST(NewFonts, CIDKeyedProgramsKeepTheirCIDs) {
  // A small font whose glyphs carry the CIDs 0, 10, 20 and 30. The gaps let a test tell CIDs from
  // plain positions.
  const SysFontRef squares = sysFontOver(gv::Font::fromBytes(makeFont(true), {}));
  const FontRef font = newFont(squares.get(), {}, kPDEFontCreateGlyphIDs | kPDEFontCreateSubset);
  EXPECT_EQ(show(entryOf(PDEFontGetDescendantKelObj(*font), atoms::W)),
            "[0 [150] 10 [250] 20 [350] 30 [450]]");
  const NewDocument doc;
  // The two bytes form code 20. The subset must keep that glyph under its CID and leave out glyph
  // 10, without closing the gap.
  const FontRef read = asRead(doc.finish(font, "\0\x14"sv));
  EXPECT_EQ(nameOf(PDEFontGetFontFile(*read), atoms::Subtype), atoms::CIDFontType0C);
  EXPECT_TRUE(layerFontOf(read)->hasGlyph(20));
  EXPECT_FALSE(layerFontOf(read)->hasGlyph(10));
  EXPECT_RAISE(err::badParameter, newFont(squares.get(), codePage(1252), 0));

  const FontRef vertical = newFont(squares.get(), cmapEncoding("Identity-V"), 0);
  const KelObj cidFont = descendantOf(doc.finish(vertical, "\0\x14\0\x1E"sv));
  // The metrics of both glyphs equal the default, so no W2 array is written.
  EXPECT_EQ(show(entryOf(cidFont, atoms::DW2)) + show(entryOf(cidFont, atoms::W2)), "[880 -1000]null");
  // Four bytes are two codes, each moving down by 1000.
  EXPECT_EQ(PDEFontSumWidths(vertical.get(), "\0\x14\0\x1E", 4), -2000);
}

TEST(NewFonts, WidthArraysAreGrouped) {
  const NewDocument doc;
  // Entries are sorted by CID. Runs of one width become "first last width", as in 1 3 500, and
  // other neighbours share a list. When a CID comes twice the first entry counts: 12 keeps 300 and
  // not 400. No entries give null, so that no array is written.
  const std::pair<Vector<WEntry>, const char*> cases[] = {
      {{{5, 600}, {1, 500}, {2, 500}, {3, 500}}, "[1 3 500 5 [600]]"},
      {{{10, 100}, {11, 200}, {12, 200}, {13, 300}}, "[10 [100] 11 12 200 13 [300]]"},
      {{{10, 100}, {11, 0}, {12, 300}, {12, 400}, {65535, 1}}, "[10 [100 0 300] 65535 [1]]"},
      {{}, "null"}};
  for (const auto& [entries, expected] : cases) EXPECT_EQ(show(PDEFontBuildW(doc.kel, entries)), expected);
  // CIDs 5 and 9 share their metrics, so one range covers both, including 6 to 8, which were not
  // given. A single CID is written as a range from 10 to 10.
  EXPECT_EQ(show(PDEFontBuildW2(doc.kel, {{9, 500, 880}, {5, 500, 880}, {10, 400, 880}})),
            "[5 9 -1000 500 880 10 10 -1000 400 880]");
}

TEST(NewFonts, ContradictionsAndLicensesAreRefused) {
  const PDSysFont sans = installed("DejaVuSans");
  // These contradictions are refused when the font is made: a subset that may not be embedded,
  // glyph numbers combined with a code page, and a code page that the font cannot serve.
  EXPECT_RAISE(err::badParameter, newFont(sans, {}, kPDEFontCreateNoEmbedding | kPDEFontCreateSubset));
  EXPECT_RAISE(err::badParameter, newFont(sans, codePage(1252), kPDEFontCreateGlyphIDs));
  EXPECT_RAISE(err::badParameter, newFont(sans, codePage(932), 0));
  EXPECT_RAISE(err::wrongPDEObjectType, newFont(nullptr, {}, 0));

  const SfntReadCtx read = SfntReadStartFont(ByteSpan{sans->gvFont->program()});
  SfntTables tables;
  // The tables are copied out, so that the font can be written again with another licence and
  // otherwise the same content.
  for (const SfntTableEntry& entry : read.tables)
    tables[entry.tag].assign(read.Table(entry.tag).begin(), read.Table(entry.tag).end());
  // The embedding permissions are the two bytes at offset 8 of the OS/2 table, high byte first.
  // Both are set on each call, so nothing remains from the previous licence. Writing uses a copy
  // of the tables, which keeps them for the next call.
  const auto withLicense = [&](uint16_t type) {
    tables[fourCharacters("OS/2")][8] = static_cast<uint8_t>(type >> 8);
    tables[fourCharacters("OS/2")][9] = static_cast<uint8_t>(type);
    const Vector<uint8_t> bytes = SfntWriteFont(read.version, SfntTables(tables));
    return gv::Font::fromBytes({bytes.begin(), bytes.end()}, {});
  };
  const uint32_t noEditing = kPDEFontNoEditableEmbedding;
  // Type 2 forbids embedding and 4 forbids editing. Type 12 combines 4 with 8, and the more
  // generous of the two counts, so no protection remains.
  for (const auto& [type, protection] :
       {std::pair{0, 0u}, {2, kPDEFontNoEmbedding | noEditing}, {4, noEditing}, {8, 0u}, {12, 0u}}) {
    PDEFontAttrs attrs;
    PDSysFontGetAttrs(sysFontOver(withLicense(static_cast<uint16_t>(type))).get(), &attrs, sizeof attrs);
    EXPECT_EQ(attrs.protection, protection) << type;
  }
  const gv::FontRef restricted = withLicense(2);
  EXPECT_RAISE(err::fontNotEmbeddable,
               PDEFontCreateFromGVFont(restricted.get(), kPDEFontCreateEmbed, BXAtomNull, nullptr));
  // With embedding left for later, a restricted font can still be made. The refusal comes when the
  // document is finished, and the font goes on saying that it needs embedding.
  const PDEFontSysFontParams params = {sizeof params, kPDEFontCreateSubset, atomFromText("Mine"), 0, 1252};
  const FontRef font = own(PDEFontCreateFromSysFontWithParams(sysFontOver(restricted).get(), &params));
  const NewDocument doc;
  EXPECT_RAISE(err::fontNotEmbeddable, doc.finish(font, "a"));
  EXPECT_EQ(PDEFontGetCreateNeedFlags(font.get()), uint32_t{kPDEFontNeedsEmbedding});
  EXPECT_EQ(atomText(font->name()), "Mine");

  // With this bit the program may be embedded but not cut down. A request for a subset then embeds
  // the whole font, so b is there although just "a" was used.
  constexpr uint16_t noSubsetting = 0x100;
  for (const uint32_t codes : {0u, uint32_t{kPDEFontCreateTwoByteCodes}}) {
    const FontRef whole =
        newFont(sysFontOver(withLicense(noSubsetting)).get(), {}, kPDEFontCreateSubset | codes);
    const FontRef read = asRead(doc.finish(whole, "a"));
    EXPECT_TRUE(PDEFontIsEmbedded(read.get()));
    EXPECT_EQ(atomText(read->name()), "Small"); /* without a subset tag */
    EXPECT_TRUE(layerFontOf(read)->hasGlyph(sans->gvFont->glyphOfCharacter('b')));
    graphics::Path path;
    EXPECT_TRUE(layerFontOf(read)->outline(sans->gvFont->glyphOfCharacter('b'), path));
  }
}

TEST(NewFonts, AFontOfADocumentIsEmbeddedInAnyFormat) {
  const ContentPage page("");
  const KelObj dict = page.object(ContentPage::font);
  const FontRef courier = own(PDEFontCreateFromKelObj(&dict));
  EXPECT_EQ(PDEFontGetSysFont(courier.get()), nullptr);
  // Without a system font behind it there is no program to embed.
  EXPECT_RAISE(err::badParameter, PDEFontEmbedNow(courier.get(), page.kel()));
  PDEFontSetSysFont(courier.get(), installed("DejaVuSansMono"));
  EXPECT_RAISE(err::badParameter, PDEFontSetSysFont(courier.get(), installed("DejaVuSans")));
  PDEFontEmbedNow(courier.get(), page.kel());

  const FontRef read = asRead(dict);
  EXPECT_EQ(read->subtype, atoms::TrueType);
  // The position of m in the array equals its code, so the widths start at code 0.
  EXPECT_EQ(show(KelArrayGet(entryOf(dict, atoms::Widths), 'm')), "600");
  const PDSysFont embedded = PDEFontGetSysFont(read.get());
  ASSERT_NE(embedded, nullptr);
  // Equal glyph counts show that the program went in whole.
  EXPECT_EQ(embedded->gvFont->GetNumGlyphs(), installed("DejaVuSansMono")->gvFont->GetNumGlyphs());
}

TEST(NewFonts, AFontOfADocumentTakesNoSystemFontWithOtherCIDs) {
  const struct {
    const char *encoding, *sysFont;
    bool fits;
  } cases[] = {{"90ms-RKSJ-H", "DroidSansFallback", true},
               {"Identity-H", "DroidSansFallback", false}, /* would take the CIDs for glyph IDs */
               {"90ms-RKSJ-H", "Times-Roman", false}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.encoding + " "s + test.sysFont);
    const ContentPage page("");
    const KelObj dict = page.object(ContentPage::cidFont);
    // Turns the page's composite font into one with Japan1 CIDs, so that the encoding and the
    // system font decide whether the two fit.
    putName(dict, atoms::Encoding, atomFromText(test.encoding));
    putCIDSystemInfo(descendantOf(dict), standardCollection("Japan1", 2));
    const FontRef font = own(PDEFontCreateFromKelObj(&dict));
    const BXErrorCode error = attempt([&] { PDEFontSetSysFont(font.get(), installed(test.sysFont)); });
    EXPECT_EQ(error, test.fits ? 0 : err::badParameter);
  }
}

TEST(NewFonts, ViewersFindTheGlyphsOfAnEncodingWithoutBase) {
  // The encoding names one code, A, and has no base. What the other codes mean is left to the
  // font, which makes it easy for a viewer to disagree.
  const char* differences[256] = {};
  differences['A'] = "Omega";
  const SysEncodingRef encoding = own(PDSysEncodingCreateFromBaseName(BXAtomNull, differences));
  // The ways to reach such a font: made with the encoding, given it afterwards as a subset or
  // whole, or read from a dictionary that then gets its program by one of two calls.
  enum Way { created, changed, changedWhole, attached, completed };
  const std::pair<const char*, Way> cases[] = {{"DejaVuSans", created},   {"DejaVuSans", changed},
                                               {"DejaVuSans", attached},  {"DejaVuSans", completed},
                                               {"Times-Roman", created},  {"Times-Roman", changedWhole},
                                               {"Times-Roman", attached}, {"Times-Roman", completed}};
  for (const auto& [name, way] : cases) {
    SCOPED_TRACE(name + " "s + std::to_string(way));
    const PDSysFont sysFont = installed(name);
    const NewDocument doc;
    const bool isChanged = way == changed || way == changedWhole, isNew = isChanged || way == created;
    const uint32_t flags = way == changedWhole ? kPDEFontCreateEmbed : isNew ? kPDEFontCreateSubset : 0;
    const FontRef made = newFont(sysFont, isChanged ? codePage(1252) : encoding, flags);
    if (isChanged) PDEFontSetSysEncoding(made.get(), encoding.get());
    const KelObj dict = doc.finish(made, "A`");
    // For the last two ways the dictionary is rewritten by hand as a Type1 font with the bare
    // encoding, which gives them an unembedded font to start from.
    if (!isNew) {
      putName(dict, atoms::Subtype, atoms::Type1);
      KelDictPut(dict, atoms::Encoding, PDSysEncodingMakeKelObj(*encoding, doc.kel));
    }
    const FontRef font = asRead(dict);
    if (way == completed) PDEmbedSysFontForPDEFont(font.get(), 0);
    if (way == attached) {
      PDEFontSetSysFont(font.get(), sysFont);
      PDEFontEmbedNow(font.get(), doc.kel);
    }
    /* Viewers differ on the codes of a TrueType font that neither Differences nor a base encoding names. */
    const KelObj entry = entryOf(font->kelObj(), atoms::Encoding);
    EXPECT_EQ(KelDictKnown(entry, atoms::BaseEncoding), font->subtype == atoms::TrueType);
    // Read again, because attaching or completing the program has changed the dictionary.
    const FontRef read = asRead(font->kelObj());
    const gv::FontRef program = layerFontOf(read);
    BXAtom names[256];
    PDEFontGetOneByteEncoding(read.get(), names);
    std::string_view codes = "A`";
    // A was given the name Omega, whose character is U+2126. The grave accent code is not in
    // Differences and must show quoteleft, as in the standard encoding.
    for (const char32_t character : U"\u2126‘"sv) {
      const PDEFontCode code = read->next(codes);
      const uint32_t glyph = viewersGlyph(read, *program, code);
      EXPECT_NE(glyph, 0u);
      if (font->subtype != atoms::TrueType) { /* viewers go by the program's names */
        EXPECT_EQ(program->glyphName(glyph), atomText(names[code.code]));
      }
      EXPECT_NEAR(program->box(glyph).x1,
                  sysFont->gvFont->box(sysFont->gvFont->glyphOfCharacter(character)).x1, 0.001);
    }
  }
}

TEST(NewFonts, AFontInUseLearnsOfItsNewWritingMode) {
  const FontRef font = newFont(installed("DroidSansFallback"), cmapEncoding("90ms-RKSJ-H"), 0);
  const NewDocument doc;
  const PDFont inUse = PDFontFromKelObj(doc.finish(font, "\x93\xFA"));
  // Goes to vertical and back, so that a handle which follows the change in one direction alone
  // would fail.
  for (const bool vertical : {true, false}) {
    PDEFontSetSysEncoding(font.get(), cmapEncoding(vertical ? "90ms-RKSJ-V" : "90ms-RKSJ-H").get());
    EXPECT_EQ(inUse->wMode, vertical);
  }
}

TEST(NewFonts, AnotherEncodingReachesTheCopiesWithItsWidths) {
  const FontRef font = newFont(installed("DejaVuSans"), {}, kPDEFontCreateToUnicode);
  const NewDocument doc;
  const KelObj copy = doc.finish(font, "\x80");
  const SysEncodingRef mac = own(PDSysEncodingCreateFromBaseName(atoms::MacRomanEncoding, nullptr));
  // Opened before the encoding changes, to see that a handle already in use follows it.
  const PDFont inUse = PDFontFromKelObj(copy);
  PDEFontSetSysEncoding(font.get(), mac.get());
  EXPECT_EQ(PDFontGetEncodingIndex(inUse), kPDMacRomanEncoding);
  // The encoding is handed back as the same object, not as an equal copy.
  EXPECT_EQ(PDEFontGetSysEncoding(font.get()), mac.get());
  EXPECT_EQ(nameOf(copy, atoms::Encoding), atoms::MacRomanEncoding);
  // Code 0x80 is the euro sign in the old encoding and Ä in MacRoman, so the text shows which one
  // the copy's ToUnicode follows. The width of 684 is that of the new glyph.
  EXPECT_EQ(unicodeOf(asRead(copy), "\x80"), u"Ä");
  EXPECT_EQ(PDEFontSumWidths(asRead(copy).get(), "\x80", 1), 684);
  EXPECT_RAISE(err::badParameter, PDEFontSetSysEncoding(font.get(), cmapEncoding("Identity-H").get()));

  // What is acquired here must be given back through the same font, as is done below.
  void* encoding = PDEFontAcquireGVEncoding(font.get());
  EXPECT_EQ(static_cast<gv::Encoding*>(encoding)->GetNthName(0x80), "Adieresis");
  PDEFontReleaseGVEncoding(font.get(), encoding);
  EXPECT_RAISE(err::badParameter, PDEFontGetGVEncodingObj(font.get()));
}

/* ---- From a description ---- */

PDEFontAttrs described(const char* name, BXAtom type) {
  // The box has halves on purpose. They are rounded upwards: -1.5 becomes -1, -0.5 becomes 0 and
  // 0.5 becomes 1, which gives [-1 0 900 1] in the descriptor.
  return {.name = atomFromText(name),
          .type = type,
          .flags = 0x20,
          .fontBBox = {fix(-1.5), fix(0.5), fix(900), fix(-0.5)},
          .stemH = 7};
}

TEST(DescribedFonts, SimpleOnesHaveWhatWasGiven) {
  const int16_t widths[] = {500, 600};
  GlyphNameTable names = {};
  names[65] = "A";
  names[66] = "B";
  // Code 70 lies outside the widths, which cover 65 and 66, but its name must still reach
  // Differences.
  names[70] = "F";
  const auto create = [&](const PDEFontAttrs& attrs) {
    return own(PDEFontCreate(&attrs, 0, 65, 66, widths, names.data(), BXAtomNull, nullptr, 0, 0, 0));
  };
  EXPECT_EQ(show(create(described("Helvetica", atoms::Type1))->kelObj()),
            "<</BaseFont /Helvetica/Encoding <</Differences [65 /A /B 70 /F]/Type /Encoding>>/Subtype "
            "/Type1/Type /Font>>");
  // Arial, unlike Helvetica, gets a descriptor, and its widths are the given ones: 500 and 600
  // make 1100.
  const FontRef alias = create(described("Arial", atoms::Type1));
  EXPECT_EQ(
      show(PDEFontGetFontDescriptor(*alias)),
      "<</Ascent 0/CapHeight 0/Descent 0/Flags 32/FontBBox [-1 0 900 1]/FontName /Arial/ItalicAngle 0/StemH 7"
      "/StemV 0/Type /FontDescriptor>>");
  EXPECT_EQ(PDEFontSumWidths(alias.get(), "AB", 2), 1100);
  EXPECT_RAISE(err::badParameter, unicodeOf(alias, "A"));

  PDEFontAttrs again;
  PDEFontGetAttrs(alias.get(), &again, sizeof again);
  // Attributes read from a font must describe it fully enough to make the same descriptor again.
  EXPECT_EQ(show(PDEFontGetFontDescriptor(*create(again))), show(PDEFontGetFontDescriptor(*alias)));
  // Adds the symbolic bit, 4, to the nonsymbolic one, 32. The two exclude each other, so the font
  // is refused.
  again.flags = 0x24;
  EXPECT_RAISE(err::badParameter, create(again));
}

TEST(DescribedFonts, TheProgramGoesWhereItsFormatBelongs) {
  // The program is "0123456789" with lengths 3, length2 and 1. A Type1 program takes all three
  // parts, 3 + 2 + 1 = 6 bytes, or the first 3 as compact Type1C when length2 is 0. TrueType
  // ignores length2 and takes 3 bytes in either case.
  const struct {
    BXAtom type, cidFontType;
    int32_t length2;
    uint32_t flags;
    BXAtom key;
    const char* expected;
  } cases[] = {{atoms::Type1, 0, 2, 0, atoms::FontFile, "null012345"},
               {atoms::Type1, 0, 0, 0, atoms::FontFile3, "/Type1C012"},
               {atoms::MMType1, 0, 0, kPDEFontParamsOpenType, atoms::FontFile3, "/OpenType012"},
               {atoms::TrueType, 0, 2, 0, atoms::FontFile2, "null012"},
               {atoms::Type0, atoms::CIDFontType0, 0, 0, atoms::FontFile3, "/CIDFontType0C012"},
               {atoms::Type0, atoms::CIDFontType2, 0, 0, atoms::FontFile2, "null012"}};
  for (const auto& [type, cidFontType, length2, flags, key, expected] : cases) {
    PDEFontAttrs attrs = described("Mine", type);
    attrs.cidFontType = cidFontType;
    attrs.encoding = atoms::Identity_V;
    attrs.registry = attrs.ordering = atoms::Identity;
    // One code can stand for several characters: 0x41 is mapped to 0066 0069, the text "fi".
    const std::string_view cmap =
        "1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <41> <00660069> endbfchar";
    const IOStm program = BXMemReadStmNew("0123456789", 10),
                toUnicode = BXMemReadStmNew(cmap.data(), cmap.size());
    const PDEFontCreateParams params = {.attrs = &attrs,
                                        .encodingName = BXAtomNull,
                                        .fontStm = program.get(),
                                        .length1 = 3,
                                        .length2 = length2,
                                        .length3 = 1,
                                        .hasDW2 = true,
                                        .dw2 = {800, -900},
                                        .toUnicodeLength = -1,
                                        .toUnicodeStm = toUnicode.get(),
                                        .paramFlags = flags};
    const FontRef font = own(PDEFontCreateWithParams(&params));
    const KelObj stream = entryOf(PDEFontGetFontDescriptor(*font), key);
    ASSERT_TRUE(isStream(stream)) << expected;
    EXPECT_EQ(show(entryOf(stream, atoms::Subtype)) + dataOf(stream), expected);
    EXPECT_EQ(unicodeOf(font, "A"), u"fi");
    if (font->isMultiByte()) {
      // The encoding is vertical and takes two bytes for each code, so "ab" is one code with the
      // given default advance of -900.
      EXPECT_EQ(PDEFontSumWidths(font.get(), "ab", 2), -900);
    }
  }
}

TEST(DescribedFonts, SimpleOnesHaveOneByteCodesWhateverToUnicodeDeclares) {
  // The code space claims two bytes, but the codes of a simple font have one. The three bytes are
  // read as A, 1 and A, and the unmapped 1 adds no text, which leaves "fi" twice.
  const std::string_view cmap =
      "1 begincodespacerange <0000> <FFFF> endcodespacerange 1 beginbfchar <41> <00660069> endbfchar";
  const PDEFontAttrs attrs = described("Helvetica", atoms::Type1);
  const IOStm toUnicode = BXMemReadStmNew(cmap.data(), cmap.size());
  const PDEFontCreateParams params = {
      .attrs = &attrs, .encodingName = BXAtomNull, .toUnicodeLength = -1, .toUnicodeStm = toUnicode.get()};
  EXPECT_EQ(unicodeOf(own(PDEFontCreateWithParams(&params)), "A\x01\x41"), u"fifi");
}

TEST(DescribedFonts, CompositeOnesHaveTextWhateverToUnicodeDeclares) {
  // The bytes are 00 01 01 06. Read in pairs, 0001 is mapped and 0106 is not, which gives one a.
  // With a one-byte code space the byte 01 occurs twice, which gives two. In the last case the
  // short source <01> must still match the two-byte code 0001.
  const std::pair<const char*, std::u16string_view> cases[] = {
      {"1 beginbfchar <0001> <0061> endbfchar", u"a"},
      {"1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <01> <0061> endbfchar", u"aa"},
      {"1 begincodespacerange <0000> <FFFF> endcodespacerange 1 beginbfchar <01> <0061> endbfchar", u"a"}};
  for (const auto& [cmap, text] : cases) {
    // The CMap is passed as the content of the page's form, whose stream then serves as ToUnicode.
    const ContentPage page("", cmap);
    const KelObj dict = page.object(ContentPage::cidFont);
    KelDictPut(dict, atoms::ToUnicode, page.object(ContentPage::form));
    EXPECT_EQ(unicodeOf(own(PDEFontCreateFromKelObj(&dict)), "\0\1\1\6"sv), text) << cmap;
  }
}

}  // namespace
}  // namespace tovk
