/*
 * Turns runs of text elements, or plain strings, into words and hands them to a callback. An added
 * run goes into the finder's chain, the word builder reads it from there and puts finished words
 * into the extractor's list, and deliverWords empties that list into the callback. The chain, the
 * list and the count of delivered words outlive a call, so a word can grow over several runs, and
 * words left over from one call go out in the next. Both functions that add text share feed, which
 * fixes the order of these steps. Enumerating the words of a string goes straight to the finder
 * instead.
 */
#include "text/access/extractor.h"

#include "content/fonts/pending_work.h"
#include "document/document.h"
#include "fonts/records/font.h"
#include "fonts/records/font_table.h"
#include "graphics/interpreter/bounds.h"
#include "objects/type_tests.h"
#include "support/geometry/fixed.h"
#include "support/text/host_encodings.h"
#include "support/text/text.h"
#include "support/text/unicode.h"
#include "text/engine/word_builder.h"
#include "tovk/pde/colors.h"
#include "tovk/pde/fonts.h"

using namespace tovk;

// The order of the members matters: the writer is constructed from the finder and the list, and
// the builder from the writer, so they must be declared in this order. They are destroyed in
// reverse, so the builder goes before what it refers to.
struct PDWordExtractorRec : BXAlloc {
  PDWordExtractorRec(PDPage page, PDWordExtractorProc wordProc, void* data, void* extraData)
      : finder(CountedPointer<PDWordFinderRec>::adopt(PDDocCreateWordFinderUCS(page->doc, 0, 0, nullptr))),
        writer(*finder, list, page->cropBox),
        procedure(wordProc),
        clientData(data),
        extra(extraData) {
    list.inStructureOrder = true;
    builder.emplace(writer);
  }

  const CountedPointer<PDWordFinderRec> finder;
  WordList list;
  WordWriter writer;
  std::optional<WordBuilder> builder;
  size_t delivered = 0; /* number of words in `list` already passed to the callback */
  // The offset for the next run of a text element, counted in bytes of codes. Strings bring their
  // own offset and leave this one alone.
  uint32_t offset = 0;

  const PDWordExtractorProc procedure;
  void* const clientData;
  void* const extra;
};

namespace {

PDFont WXEGetPDFont(PDDoc doc, PDEFont font) {
  // A null document or font, or a copy that is not a dictionary, ends in a null font. The caller
  // then falls back to textOfFontlessCodes.
  const KelObj dict = doc && font ? PDEDocFontCopy(*font, doc->kel) : kelNullObj;
  return isDict(dict) ? PDFontTableFindOrAdd(doc, dict) : nullptr;
}

/* Decodes the codes of a run that has no usable font: as UTF-16 after a byte order mark, else as
 * PDFDocEncoding. */
String16 textOfFontlessCodes(std::string_view codes) {
  const bool isLittleEndian = codes.starts_with("\xFF\xFE");
  if (!isLittleEndian && !codes.starts_with("\xFE\xFF")) return fromHostEncoding(pdfDocEncoding, codes);
  String bytes(codes.substr(2));
  // Swaps little-endian pairs so that one big-endian reader serves both orders: FF FE 41 00 loses
  // its mark and becomes 00 41. The test of `at + 1` leaves an odd last byte where it is.
  for (size_t at = 0; isLittleEndian && at + 1 < bytes.size(); at += 2) std::swap(bytes[at], bytes[at + 1]);
  return readUnicode(bytes, kBXTextUTF16BE);
}

PDColorValueRec fillColorOf(PDEText text, int32_t run) {
  // If the graphics state cannot be read, the colour keeps this initial device RGB value, and the
  // run is still added.
  PDColorValueRec color = {kPDDeviceRGB};
  PDEGraphicState state;
  if (unlessDamaged([&] { PDETextGetGState(text, kPDETextRun, run, &state, sizeof state); }) == 0)
    PDEColorSpecTosRGBValues(state.fill, &color.components[0], &color.components[1], &color.components[2]);
  return color;
}

/* Returns the glyphs of `codes` with their origins, for a font size of 1. */
Vector<PlacedCode> layOut(PDFont font, std::string_view codes, TextSpacing spacing) {
  const PDFontWidthsRec& widths = PDFontFindOrMakeWidthsRec(font);
  Vector<PlacedCode> glyphs;
  // `widths.next` takes a code off the front of `codes`, which is what ends the loop. The pen
  // moves after the glyph is stored, so `glyphs.back()` is the glyph just placed. With advances of
  // 0.5 and 0.25, the first three origins lie at 0, 0.5 and 0.75, along y for a vertical font and
  // along x otherwise.
  for (double pen = 0; !codes.empty(); pen += spacing.advanceOf(glyphs.back().shown))
    glyphs.push_back(
        {widths.next(codes), widths.isVertical() ? graphics::Point{0, pen} : graphics::Point{pen, 0}});
  return glyphs;
}

/* Appends a run to the finder's chain; all its characters get the character offset `offset`. The width of
 * `box`, which may be null, is divided evenly among them. */
void PDTextRunFromText(PDWordFinderRec& finder, std::u16string_view text, const BXFixedRect* box,
                       uint32_t offset) {
  // Taken before the run is made, so that the span below covers just the new characters. The span
  // points into the chain, which must not grow while it is in use.
  const size_t first = finder.chain.chars.size();
  if (!PDTextRunFromUnicode(finder, text, offset)) return;
  const std::span characters = std::span(finder.chain.chars).subspan(first);
  PDTextRun& run = finder.chain.runs.back();
  // Without a box, or with an empty one, the run keeps the measures it already has, and the loop
  // below spreads the characters by those.
  if (const graphics::Rect place = box ? toRect(*box) : graphics::Rect(); !place.empty()) {
    run.hasBox = true;
    run.start = static_cast<float>(place.x0);
    run.end = static_cast<float>(place.x1);
    run.baseline = run.bottom = static_cast<float>(place.y0);
    run.top = static_cast<float>(place.y1);
    // A box from x = 100 to 140 around four characters gives an advance of 10 and positions 100,
    // 110, 120 and 130.
    run.spaceWidth = run.averageAdvance = (run.end - run.start) / static_cast<float>(characters.size());
  }
  float position = run.start;
  for (PDTextRunChar& character : characters) {
    character.offset = shortOffset(offset);
    // Since the characters share one offset, none may span more than one byte; a count of 0 stays
    // 0.
    character.byteCount = std::min<uint16_t>(character.byteCount, 1);
    character.position = std::exchange(position, position + run.averageAdvance);
    character.advance = run.averageAdvance;
  }
}

void PDTextRunFromPDEText(PDWordExtractorRec& extractor, PDEText text, int32_t index,
                          const graphics::Matrix& toPage) {
  PDWordFinderRec& finder = *extractor.finder;
  // The first call, without a buffer, just gives the length; the second fills the string, which
  // must already have that size.
  String codes(PDETextGetText(text, kPDETextRun, index, nullptr), 0);
  PDETextGetText(text, kPDETextRun, index, codes.data());
  // Returning before the offset moves means that an empty run takes up no offsets and leaves the
  // chain unchanged.
  if (codes.empty()) return;
  const uint32_t offset =
      std::exchange(extractor.offset, extractor.offset + static_cast<uint32_t>(codes.size()));
  const PDFont font = WXEGetPDFont(finder.doc, PDETextGetFont(text, kPDETextRun, index));
  // Without a font there are no widths to lay the glyphs out with, so the run gets neither a box
  // nor a style here. Its offset has been counted already, so later runs keep their places.
  if (!font) return PDTextRunFromText(finder, textOfFontlessCodes(codes), nullptr, offset);

  PDETextState state;
  BXFixedMatrix textMatrix;
  PDETextGetTextState(text, kPDETextRun, index, &state, sizeof state);
  PDETextGetTextMatrix(text, kPDETextRun, index, &textMatrix);
  const TextSpacing spacing = {BXFixedToFloat(state.charSpacing), BXFixedToFloat(state.wordSpacing)};
  const Vector<PlacedCode> glyphs = layOut(font, codes, spacing);
  // The text matrix applies first, then the caller's matrix. Glyph origins are laid out for size
  // 1, so the scale comes from this product.
  const graphics::Matrix identity, textToPage = toMatrix(textMatrix) * toPage;
  const ShownString string = {finder.fonts.PDWordFontInfoGet(finder, font),
                              font->wMode != 0,
                              glyphs,
                              identity,
                              textToPage,
                              spacing.character,
                              offset};
  // The run is measured and given its style before it is appended, because the append hands over
  // the finished run. The style combines the size on the page, the fill colour and the font's
  // index in the font table.
  PDTextRun run = measureRun(string);
  run.styleIndex =
      finder.styles.PDWordRegisterStyle({sizeOnPage(string), fillColorOf(text, index), font->tableIndex});
  PDWordAssemblyAppendRun(finder.chain, run, string);
}

/* Passes the finished words to the callback. If the callback stops, the rest wait for the next call. */
void deliverWords(PDWordExtractorRec& extractor) {
  WordList& list = extractor.list;
  while (extractor.delivered < list.words.size()) {
    // The count goes up before the callback runs, so the word at which the callback stops is not
    // delivered again. If it stops at the second of three words, `delivered` is 2 and the next
    // call starts with the third. The callback gets a copy, whose address does not depend on the
    // list's storage.
    PDWordRec word = list.words[extractor.delivered++];
    const String16 text = readUnicode(filteredText(word, 0), kBXTextUTF16BE);
    if (!extractor.procedure(extractor.clientData, text.c_str(), static_cast<int32_t>(text.size()), &word,
                             extractor.extra))
      return;
  }
  // Reached only when no word is waiting. The words and the string pool are emptied together, and
  // the count must return to 0 with them, or the next words would be skipped.
  list.words.clear();
  list.pool.PDWordStrPoolClear(list.isProtected);
  extractor.delivered = 0;
}

/* Adds a run to the extractor and passes the words that this completes to its callback. `makeRun` appends
 * the run to the finder's chain, or appends nothing. */
template <class MakeRun>
void feed(PDWordExtractor handle, PDWordAccessControl* control, uint32_t ocTag, MakeRun makeRun) {
  edge([&] {
    PDWordExtractorRec& extractor = required(handle);
    RunChain& chain = extractor.finder->chain;
    // These sizes serve twice: to cut the chain back after a failure, and to tell whether
    // `makeRun` added anything.
    const size_t first = chain.chars.size(), runCount = chain.runs.size();
    if (control) control->flags |= PDWordAccessControl::fromExtractor;
    // A hidden run adds nothing to the chain, but its break hint still counts and waiting words
    // are still delivered.
    if (!control || !(control->flags & PDWordAccessControl::hidden)) {
      // If `makeRun` throws halfway, its partial run must leave the chain, or the next call would
      // build words from it.
      const auto undo = onFailure([&] {
        chain.chars.resize(first);
        chain.runs.resize(runCount);
      });
      makeRun(extractor);
    }
    // Without new characters, `runs.back()` would be an earlier run, or none at all, so it must
    // not be tagged.
    if (chain.chars.size() > first) {
      chain.runs.back().ocTag = ocTag;
      if (control) applyAccessControl(chain.runs.back(), *control);
      extractor.builder->PDWordBuildAddRun(first);
    }
    // Unless a break is asked for, the last word stays open, since the next run may continue it.
    if (control && control->hint == PDWordAccessControl::breakAfter)
      extractor.builder->finish();
    else
      extractor.builder->takeFinishedWords();
    deliverWords(extractor);
  });
}

}  // namespace

PDWordExtractor PDWordExtractorNew(PDPage page, int16_t version, PDWordExtractorProc procedure,
                                   void* clientData, uint8_t* error, void* extra) {
  return edge([&] {
    // The version is tested first, so it is the fault reported when both arguments are bad. On
    // success `error` receives 0.
    const uint8_t fault = version > 1  ? kPDWordExtractorBadVersion
                          : !procedure ? kPDWordExtractorNoProcedure
                                       : 0;
    if (error) *error = fault;
    return fault ? nullptr : new PDWordExtractorRec(&checked(page), procedure, clientData, extra);
  });
}

// Does not call deliverWords, so words still waiting in the list are not passed on. To get the
// last open word, a plug-in must give `breakAfter` with its final run.
void PDWordExtractorDestroy(PDWordExtractor extractor) { delete extractor; }

void PDWordExtractorAddRun(PDWordExtractor handle, PDEText text, int32_t run, const BXFixedMatrix* matrix,
                           PDWordAccessControl* control) {
  feed(handle, control, 0, [&](PDWordExtractorRec& extractor) {
    // A null text adds no run, yet feed still delivers words left from an earlier call. A null
    // matrix means that the element is already in page space.
    if (text) PDTextRunFromPDEText(extractor, text, run, matrix ? toMatrix(*matrix) : graphics::Matrix());
  });
}

void PDWordExtractorAddString(PDWordExtractor handle, BXText text, PDWordAccessControl* control,
                              const BXFixedRect* box, uint32_t offset, uint32_t ocTag) {
  feed(handle, control, ocTag, [&](PDWordExtractorRec& extractor) {
    if (text) PDTextRunFromText(*extractor.finder, textUnits(text), box, offset);
  });
}

PDStyle PDWordExtractorGetNthCharStyle(PDWordExtractor extractor, PDWord word, int32_t byte) {
  return extractor ? PDWordGetNthCharStyle(extractor->finder.get(), word, byte) : nullptr;
}

BXBool PDWordExtractorEnumWordsStr(PDWordExtractor extractor, const uint16_t* text, uint32_t byteCount,
                                   uint32_t firstOffset, PDWordExtractorProc procedure, void* clientData) {
  struct Client {
    PDWordExtractorProc procedure;
    void *data, *extra;
  };
  return edge([&] {
    require(extractor && procedure);
    Client client = {procedure, clientData, extractor->extra};
    // The lambda captures nothing, so that it converts to a plain function pointer; the caller's
    // procedure and data travel through `client`. That local outlives its use because the
    // enumeration ends before this function returns.
    const auto passOn = [](PDWordFinder, PDWord word, int32_t, void* data) {
      const Client& to = *static_cast<Client*>(data);
      return to.procedure(to.data, nullptr, 0, word, to.extra);
    };
    return PDWordFinderEnumWordsStr(extractor->finder.get(), text, byteCount, firstOffset, passOn, &client);
  });
}
