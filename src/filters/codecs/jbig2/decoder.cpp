/*
 * Decodes parsed JBIG2 segments into a page, or only as far as needed to decode shared
 * dictionaries or find which symbols are used. A Decoder links each segment to the ones it refers
 * to, marks what the wanted result depends on, and then decodes the marked segments in order.
 * Results are stored in the segments, where later ones read them, and immediate regions are drawn
 * onto the page. One budget and the first error are shared by the whole run. Damage is recorded
 * rather than passed on, so a partial page can be returned together with an error.
 */
#include "filters/codecs/jbig2/decoder.h"

#include <algorithm>

#include "support/limits.h"

namespace tovk {
namespace {

using Segment = JBIG2Segment;

struct RegionInfo {
  uint32_t width, height;
  // Signed, since a region may start left of or above the page; composition clips it.
  int32_t x, y;
  JBIG2Operator how;
};

RegionInfo JBIG2ReadRegionInfo(JBIG2ByteReader& in) {
  RegionInfo info;
  info.width = in.number(4);
  info.height = in.number(4);
  info.x = static_cast<int32_t>(in.number(4));
  info.y = static_cast<int32_t>(in.number(4));
  info.how = static_cast<JBIG2Operator>(in.number(1) & 7);
  // The mask leaves 0 to 7, but only 0 to 4 name an operator. The cast needs JBIG2Operator to keep
  // its order.
  require(info.how <= JBIG2Operator::replace, JBIG2Error::damaged);
  return info;
}

/* A text region while it is decoded. */
struct TextRegion {
  JBIG2TextParameters parameters;
  Vector<JBIG2Symbol> symbols;
  JBIG2Bitmap& bitmap;
  // Shared by all refined symbols of the region, so what the coder learns from one carries over to
  // the next.
  JBIG2Contexts refinementContexts = JBIG2Contexts(JBIG2RefinementContexts);
  Vector<bool> used = {}; /* for each symbol, whether it occurs; only filled for JBIG2MarkUsedSymbols */
};

// Serves one run over two segment lists that it does not own. It keeps pointers to their elements,
// so the lists must outlive it and must not grow or move meanwhile.
class Decoder {
 public:
  Decoder(JBIG2Segments& globals, JBIG2Segments& own, JBIG2Budget budget)
      : budget_(budget), globals_(globals), own_(own) {
    JBIG2DecoderInit();
  }

  std::optional<JBIG2Bitmap> JBIG2DecodePage() {
    auto info = std::ranges::find(own_.list, Segment::pageInformation, &Segment::type);
    if (info == own_.list.end()) {
      note(JBIG2Error::damaged);
      return std::nullopt;
    }
    // The page must exist before any region is decoded, because regions draw on it and may refine
    // its pixels. If this step fails there is nothing to draw on, and only the error remains.
    guarded([&] { JBIG2DecodePageInfo(*info); });
    if (!page_) return std::nullopt;
    markNeeded([&](const Segment& segment) { return segment.isRegion() && segment.page == info->page; });
    JBIG2DecoderRun();
    return std::move(page_);
  }

  bool markUsedSymbols(JBIG2UsedSymbols& used) {
    for (const Segment& segment : own_.list)
      if (segment.type == Segment::symbolDictionary) return false;
    // Must be set before the run, as text regions check it to decide whether to record their
    // symbols. No page is made here, so the decoded regions are not drawn anywhere.
    used_ = &used;
    markNeeded([](const Segment& segment) { return segment.kind() == Segment::textRegion; });
    JBIG2DecoderRun();
    return error_ == JBIG2Error::none;
  }

  bool decodeDictionaries() {
    // Marking also reaches the code tables and dictionaries that these refer to. The results stay
    // in the segments, so a later Decoder over the same list skips them.
    markNeeded([](const Segment& segment) { return segment.type == Segment::symbolDictionary; });
    JBIG2DecoderRun();
    return error_ == JBIG2Error::none;
  }

  JBIG2Error error() const { return error_; }

 private:
  void note(JBIG2Error error) {
    // Keeps the first error, since later ones may only follow from it. Noting `none` changes
    // nothing.
    if (error_ == JBIG2Error::none) error_ = error;
  }

  /* Runs `body` and records what damaged data causes, so that the rest of the page can still be decoded. */
  template <class F>
  void guarded(F&& body) {
    try {
      body();
    } catch (JBIG2Error error) {
      note(error);
    } catch (const _BXExceptionInfo& error) {
      // Exceptions that do not stem from damaged data must reach the caller instead of passing for
      // a bad image.
      if (!isDamage(error.code)) throw;
      note(JBIG2Error::damaged);
    }
  }

  /* ---- Order ---- */

  /* Lists all segments in `order_`, the global ones first, and resolves their references. Segments refer only
   * to earlier ones. So one walk backwards finds the segments that are needed, and one forwards decodes them.
   */
  void JBIG2DecoderInit() {
    for (JBIG2Segments* segments : {&globals_, &own_}) {
      note(segments->error);
      for (Segment& segment : segments->list) order_.push_back(&segment);
    }
    HashMap<uint32_t, Segment*> earlier;
    for (Segment* segment : order_) {
      // Shared segments can go through several Decoders. Without this, old links would stay and
      // one reference would count as two sources.
      segment->sources.clear();
      for (uint32_t number : segment->references) {
        auto found = earlier.find(number);
        segment->sources.push_back(found == earlier.end() ? nullptr : found->second);
      }
      // Added only after its own references are looked up, so a reference to itself or to a later
      // segment becomes null. That keeps the links free of cycles.
      earlier.emplace(segment->number, segment);
    }
  }

  template <class Predicate>
  void markNeeded(Predicate isWanted) {
    // Only later segments can mark an earlier one, so a flag is final when the walk reaches it. If
    // region 5 uses dictionary 3, which uses table 1, visiting 5 marks 3, and visiting 3 marks 1.
    for (auto segment = order_.rbegin(); segment != order_.rend(); ++segment) {
      if (isWanted(**segment)) (*segment)->needed = true;
      if ((*segment)->needed)
        for (Segment* source : (*segment)->sources)
          if (source) source->needed = true;
    }
  }

  void JBIG2DecoderRun() {
    for (Segment* segment : order_) {
      if (!segment->needed || segment->decoded) continue;
      // Set before decoding, so a segment that fails is not tried again. Segments that refer to it
      // then find an empty or partial result.
      segment->decoded = true;
      guarded([&] { decodeSegment(*segment); });
    }
  }

  /* ---- Pages ---- */

  void JBIG2DecodePageInfo(const Segment& segment) {
    JBIG2ByteReader in(segment.data);
    uint32_t width = in.number(4), height = in.number(4);
    in.block(8); /* skip the page's resolution */
    const uint32_t flags = in.number(1);
    const bool striped = in.number(2) >> 15;
    if (constexpr uint32_t unknown = 0xFFFFFFFF; height == unknown) {
      // An unknown height is accepted only for a striped page, where the end-of-stripe segments
      // supply it.
      require(striped, JBIG2Error::heightMissing);
      height = stripedHeight(segment.page);
    }
    // Two bits reach only or_, and_, xor_ and xnor; a page cannot ask for replace.
    pageOperator_ = static_cast<JBIG2Operator>(flags >> 3 & 3);
    regionsChoose_ = flags >> 6 & 1;
    const bool defaultPixel = flags >> 2 & 1;
    // Assigned last, so an error in any earlier field leaves `page_` empty.
    page_ = JBIG2BitmapCreate(budget_, width, height, defaultPixel);
  }

  uint32_t stripedHeight(uint32_t page) {
    std::optional<uint32_t> height;
    // Each of these segments gives the number of its stripe's last row, counted from 0, and the
    // last one in the list decides: row 99 means 100 rows.
    for (const Segment& segment : own_.list)
      if (segment.type == Segment::endOfStripe && segment.page == page)
        height = JBIG2ByteReader(segment.data).number(4) + 1;
    require(height.has_value(), JBIG2Error::damaged);
    return *height;
  }

  /* ---- Segments ---- */

  void decodeSegment(Segment& segment) {
    // The code below dereferences sources without testing for null, so this must come first. A
    // region with a missing reference is therefore not drawn at all.
    for (const Segment* source : segment.sources) require(source, JBIG2Error::missingReference);
    switch (segment.type) {
      case Segment::symbolDictionary: decodeSymbolDictionary(segment); break;
      case Segment::patternDictionary:
        segment.patterns = JBIG2DecodePatternDict(budget_, segment.data);
        break;
      case Segment::codeTable: segment.table = JBIG2DecodeTablesSegment(budget_, segment.data); break;
      default:
        if (segment.isRegion()) decodeRegion(segment);
    }
  }

  Vector<JBIG2Symbol> symbolsOf(const Segment& segment) {
    Vector<JBIG2Symbol> symbols;
    for (const Segment* source : segment.sources) {
      // Charged before the list grows, so many references to a large dictionary run into the
      // budget first. Only the shared pointers are copied, not the bitmaps. Their order, by
      // reference and then within each dictionary, gives the symbols their numbers.
      budget_.spendBytes(sizeof(JBIG2Symbol) * source->symbols.symbols.size());
      symbols.insert(symbols.end(), source->symbols.symbols.begin(), source->symbols.symbols.end());
    }
    require(symbols.size() <= limits::jbig2Symbols, JBIG2Error::damaged);
    return symbols;
  }

  static Vector<const JBIG2HuffTable*> tablesOf(const Segment& segment) {
    Vector<const JBIG2HuffTable*> tables;
    for (const Segment* source : segment.sources)
      if (source->table) tables.push_back(&*source->table);
    return tables;
  }

  static void checkSources(const Segment& segment) {
    for (const Segment* source : segment.sources)
      require(source->type == Segment::symbolDictionary || source->type == Segment::codeTable,
              JBIG2Error::wrongReference);
  }

  void decodeSymbolDictionary(Segment& segment) {
    checkSources(segment);
    const JBIG2KeptContexts* contexts = nullptr;
    // If several dictionaries kept their contexts, the last one referred to wins. The pointer is
    // borrowed from that segment.
    for (const Segment* source : segment.sources)
      if (source->symbols.contexts) contexts = source->symbols.contexts.get();
    segment.symbols =
        JBIG2SymbolDictDecode(budget_, segment.data, symbolsOf(segment), tablesOf(segment), contexts);
  }

  /* A region that fails halfway is still used, with the part that was decoded. */
  void decodeRegion(Segment& segment) {
    JBIG2ByteReader in(segment.data);
    RegionInfo info = JBIG2ReadRegionInfo(in);
    // The row count can only shorten the region: a height of 200 with 150 rows gives 150, while
    // 300 rows leave it at 200.
    if (segment.rows) info.height = std::min(info.height, *segment.rows);
    // Created outside the inner guard: if the size is refused, the error leaves this method and
    // nothing is drawn. Errors inside the guard are noted, and the code after it still uses the
    // region.
    JBIG2Bitmap region = JBIG2BitmapCreate(budget_, info.width, info.height);
    guarded([&] {
      switch (segment.kind()) {
        case Segment::textRegion: JBIG2DecodeTextRegion(segment, in, region); break;
        case Segment::halftoneRegion:
          require(segment.sources.size() == 1, JBIG2Error::wrongReference);
          JBIG2DecodeHalftoneRegion(budget_, in, segment.sources[0]->patterns, region);
          break;
        case Segment::genericRegion: JBIG2DecodeGenericRegion(in, region); break;
        case Segment::refinementRegion: JBIG2DecodeRefinementRegion(segment, info, in, region); break;
      }
    });
    if (segment.isIntermediate()) {
      // Kept for a refinement region that refers to this segment.
      segment.region = std::move(region);
    } else if (page_) {
      JBIG2Operator how = regionsChoose_ ? info.how : pageOperator_;
      // A refinement region ignores the page's setting. Without a source it has refined a copy of
      // the page's own pixels, so the result must replace them; combining with xor, for example,
      // would cancel unchanged black ones.
      if (segment.kind() == Segment::refinementRegion)
        how = segment.sources.empty() ? JBIG2Operator::replace : info.how;
      JBIG2BitmapCompose(*page_, region, info.x, info.y, how);
    }
  }

  void JBIG2DecodeGenericRegion(JBIG2ByteReader& in, JBIG2Bitmap& region) {
    uint32_t flags = in.number(1);
    // MMR data follows the flags directly, with no adaptive pixels and no arithmetic coding, so
    // the rest does not apply.
    if (const bool mmr = flags & 1; mmr) return JBIG2MmrDecode(in, region);
    JBIG2GenericParameters parameters;
    parameters.pattern = flags >> 1 & 3;
    parameters.typical = flags >> 3 & 1;
    // Each pixel is stored as x, then y. The braces guarantee that the two reads happen in that
    // order, which function arguments would not.
    for (size_t i = 0; i < JBIG2AdaptivePixels(parameters.pattern); ++i)
      parameters.adaptive[i] = {in.offset(), in.offset()};
    // Takes all remaining bytes, so every header field must have been read by now.
    JBIG2MqDecoder decoder(in.rest());
    JBIG2Contexts contexts(JBIG2GenericContexts);
    JBIG2GenericDecode(decoder, contexts, parameters, region);
  }

  /* Refines an intermediate region or, without one, the part of the page that this segment's region
   * covers. */
  void JBIG2DecodeRefinementRegion(const Segment& segment, const RegionInfo& info, JBIG2ByteReader& in,
                                   JBIG2Bitmap& region) {
    uint32_t flags = in.number(1);
    JBIG2RefinementParameters parameters;
    parameters.pattern = flags & 1;
    parameters.typical = flags >> 1 & 1;
    if (parameters.pattern == 0)
      for (JBIG2Offset& pixel : parameters.adaptive) pixel = {in.offset(), in.offset()};
    // Declared out here because `reference` may be bound to it until decoding ends.
    JBIG2Bitmap below;
    if (segment.sources.empty()) {
      require(page_.has_value(), JBIG2Error::damaged);
      below = JBIG2BitmapExtract(budget_, *page_, info.x, info.y, info.width, info.height);
    } else {
      const std::optional<JBIG2Bitmap>& source = segment.sources[0]->region;
      // `source` is tested before its size is read, since the segment may have failed or may not
      // be an intermediate region. The sizes must match, as the reference is not scaled or
      // clipped.
      require(segment.sources.size() == 1 && source && source->width == info.width &&
                  source->height == info.height,
              JBIG2Error::damaged);
    }
    const JBIG2Bitmap& reference = segment.sources.empty() ? below : *segment.sources[0]->region;
    // Comes on top of the charge for creating the region: a 100 by 100 region costs 30000 more.
    budget_.spendRefinement(info.width, info.height);
    JBIG2MqDecoder decoder(in.rest());
    JBIG2Contexts contexts(JBIG2RefinementContexts);
    JBIG2RefinementDecode(decoder, contexts, parameters, reference, 0, 0, region);
  }

  /* ---- Text ---- */

  void JBIG2DecodeTextRegion(const Segment& segment, JBIG2ByteReader& in, JBIG2Bitmap& region) {
    checkSources(segment);
    uint32_t flags = in.number(2);
    const bool huffman = flags & 1;
    JBIG2TextParameters parameters;
    parameters.refines = flags >> 1 & 1;
    parameters.logStrips = flags >> 2 & 3;
    parameters.corner = static_cast<JBIG2TextParameters::Corner>(flags >> 4 & 3);
    parameters.transposed = flags >> 6 & 1;
    parameters.how = static_cast<JBIG2Operator>(flags >> 7 & 3);
    // The shift by 17 moves bit 14 to the sign bit: 0x7C00 gives -1, and 0x3C00 gives 15.
    parameters.spacing = static_cast<int32_t>(flags << 17) >> 27; /* sign-extends bits 10 to 14 */
    parameters.refinement.pattern = flags >> 15 & 1;
    // The background must be set before the symbols are combined with it.
    if (const bool defaultPixel = flags >> 9 & 1; defaultPixel) JBIG2BitmapFill(region);
    // The fields follow one another without markers: table flags, adaptive pixels, then the
    // instance count. Moving one of these reads would misread all that follow.
    uint32_t tableFlags = huffman ? in.number(2) : 0;
    if (parameters.refines && parameters.refinement.pattern == 0)
      for (JBIG2Offset& pixel : parameters.refinement.adaptive) pixel = {in.offset(), in.offset()};
    parameters.instances = in.number(4);

    TextRegion text{parameters, symbolsOf(segment), region};
    // One flag per symbol, in the order of `symbolsOf`; `noteUsed` relies on both the size and the
    // order.
    if (used_) text.used.resize(text.symbols.size());
    if (huffman)
      JBIG2TextRegionDecodeHuffman(in, selectTables(tableFlags, tablesOf(segment)), text);
    else
      JBIG2TextRegionDecodeArith(in, text);
    // Reached only if decoding succeeded, so a damaged region adds no flags.
    if (used_) noteUsed(segment, text.used);
  }

  void JBIG2TextRegionDecodeHuffman(JBIG2ByteReader& in, JBIG2TextTables tables, TextRegion& text) {
    const JBIG2HuffTable symbolCodes = readSymbolCodes(in, text.symbols.size());
    // Points to a local table, which lives until decoding returns. The symbol codes precede the
    // coded instances, so they have to be read first.
    tables.symbols = &symbolCodes;
    JBIG2TextHuffman source(in, tables, text.refinementContexts);
    JBIG2TextRegionDecode(budget_, source, text.parameters, text.symbols, text.bitmap,
                          used_ ? &text.used : nullptr);
  }

  void JBIG2TextRegionDecodeArith(JBIG2ByteReader& in, TextRegion& text) {
    JBIG2MqDecoder decoder(in.rest());
    // The code length for symbol numbers follows from the symbol count, so the list must already
    // be complete.
    JBIG2IntContexts integers(JBIG2CodeLength(text.symbols.size()));
    JBIG2TextArithmetic source(decoder, integers, text.refinementContexts);
    JBIG2TextRegionDecode(budget_, source, text.parameters, text.symbols, text.bitmap,
                          used_ ? &text.used : nullptr);
  }

  static JBIG2TextTables selectTables(uint32_t flags, Vector<const JBIG2HuffTable*> custom) {
    JBIG2HuffTableSelect select(std::move(custom));
    JBIG2TextTables tables{};
    // The numbers are those of the standard's own tables. Flags of 0x24 select entry 0 for firstS,
    // 1 for deltaS and 2 for deltaT. Custom tables are handed out in field order, so the calls
    // must keep this order. `symbols` stays null until the symbol codes are read.
    tables.firstS = select(flags & 3, {6, 7});
    tables.deltaS = select(flags >> 2 & 3, {8, 9, 10});
    tables.deltaT = select(flags >> 4 & 3, {11, 12, 13});
    tables.refinedWidth = select(flags >> 6 & 3, {14, 15});
    tables.refinedHeight = select(flags >> 8 & 3, {14, 15});
    tables.refinedX = select(flags >> 10 & 3, {14, 15});
    tables.refinedY = select(flags >> 12 & 3, {14, 15});
    tables.refinedSize = select(flags >> 14 & 1, {1});
    return tables;
  }

  /* Reads the lengths of the symbols' codes, which are themselves Huffman coded: 0 to 31 are lengths, 32
   * repeats the previous length, and 33 and 34 repeat 0. */
  static JBIG2HuffTable readSymbolCodes(JBIG2ByteReader& in, size_t count) {
    uint8_t runLengths[35];
    for (uint8_t& length : runLengths) length = static_cast<uint8_t>(in.bits(4));
    JBIG2HuffTable runs = JBIG2HuffTableFromLengths(runLengths);
    Vector<uint8_t> lengths;
    while (lengths.size() < count) {
      int32_t run = runs.JBIG2HuffDecodeSymbol(in).low;
      size_t times = 1;
      uint8_t length = 0;
      if (run < 32) {
        length = static_cast<uint8_t>(run);
      } else if (run == 32) {
        // A repeat needs a length before it; `back()` on an empty list would be undefined.
        require(!lengths.empty(), JBIG2Error::damaged);
        length = lengths.back();
        times = 3 + in.bits(2);
      } else {
        // Code 33 gives 3 to 10 zeros, and code 34 gives 11 to 138.
        times = run == 33 ? 3 + in.bits(3) : 11 + in.bits(7);
      }
      // A run may not pass the last symbol: with 8 of 10 lengths known, a run of 4 is damage. The
      // loop condition keeps the subtraction from wrapping.
      require(times <= count - lengths.size(), JBIG2Error::damaged);
      lengths.insert(lengths.end(), times, length);
    }
    // Needed even without symbols, as the 35 run lengths take 140 bits, or 17 and a half bytes.
    in.rest(); /* skips to the next byte boundary */
    return JBIG2HuffTableFromLengths(lengths);
  }

  /* Distributes the flags of a text region's symbols to the dictionaries that these come from. */
  void noteUsed(const Segment& segment, const Vector<bool>& used) {
    // Walks the flags in the order in which `symbolsOf` joined the dictionaries: with 3 and 5
    // symbols, flags 0 to 2 go to the first and 3 to 7 to the second.
    auto next = used.begin();
    for (const Segment* source : segment.sources) {
      size_t count = source->symbols.symbols.size();
      Vector<bool>& flags = (*used_)[source->number];
      flags.resize(count);
      // Combined with the old value, so that flags from earlier regions, or from earlier images
      // that share `used`, are kept.
      for (size_t i = 0; i < count; ++i, ++next) flags[i] = flags[i] || *next;
    }
  }

  JBIG2Budget budget_;
  JBIG2Segments &globals_, &own_;
  Vector<Segment*> order_;
  // Empty until the page information is decoded, and throughout when only dictionaries or used
  // symbols are wanted.
  std::optional<JBIG2Bitmap> page_;
  JBIG2Operator pageOperator_ = JBIG2Operator::or_;
  bool regionsChoose_ = false; /* each region has its own combination operator */
  // Null except while used symbols are being recorded.
  JBIG2UsedSymbols* used_ = nullptr;
  JBIG2Error error_ = JBIG2Error::none;
};

}  // namespace

JBIG2Image JBIG2DecodeToBitmap(std::span<const uint8_t> globals, std::span<const uint8_t> data,
                               JBIG2Budget budget) {
  JBIG2Segments shared = JBIG2DecoderParse(globals), own = JBIG2DecoderParse(data);
  Decoder decoder(shared, own, budget);
  JBIG2Image image;
  image.bitmap = decoder.JBIG2DecodePage();
  // Read after decoding, which may add an error to those found while parsing.
  image.error = decoder.error();
  return image;
}

bool JBIG2MarkUsedSymbols(JBIG2Segments& globals, std::span<const uint8_t> data, JBIG2UsedSymbols& used) {
  JBIG2Segments own = JBIG2DecoderParse(data);
  // Each call starts with a full default budget. What it decodes in `globals` stays there for the
  // next image.
  return Decoder(globals, own, {}).markUsedSymbols(used);
}

bool JBIG2OptDecodeGlobals(JBIG2Segments& segments) {
  // An empty list stands in for the image's own segments, so only the shared ones are linked and
  // decoded.
  JBIG2Segments none;
  return Decoder(segments, none, {}).decodeDictionaries();
}

}  // namespace tovk
