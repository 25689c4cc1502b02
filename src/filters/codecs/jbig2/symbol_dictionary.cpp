/* Reads a JBIG2 symbol dictionary: the small bitmaps, mostly letters, that text regions place on the page. */
#include <algorithm>

#include "filters/codecs/jbig2/dictionaries.h"
#include "support/limits.h"

namespace tovk {

// Which fields are present depends on flags read before them, so the reads must keep this order.
// Afterwards `in` stands at the coded data, where SymbolDictDecoder goes on.
JBIG2SymbolDictHeader::JBIG2SymbolDictHeader(JBIG2ByteReader& in) {
  uint32_t flags = in.number(2);
  huffman = flags & 1;
  aggregates = flags >> 1 & 1;
  heightTable = flags >> 2 & 3;
  widthTable = flags >> 4 & 3;
  sizeTable = flags >> 6 & 1;
  instancesTable = flags >> 7 & 1;
  // Huffman coding without aggregates uses no arithmetic contexts, so both flags are then ignored
  // and no contexts are demanded.
  takesContexts = (flags >> 8 & 1) && (!huffman || aggregates);
  keepsContexts = (flags >> 9 & 1) && (!huffman || aggregates);
  if (!huffman) {
    generic.pattern = flags >> 10 & 3;
    for (size_t i = 0; i < JBIG2AdaptivePixels(generic.pattern); ++i)
      generic.adaptive[i] = {in.offset(), in.offset()};
  }
  refinement.pattern = flags >> 12 & 1;
  if (aggregates && refinement.pattern == 0)
    for (JBIG2Offset& pixel : refinement.adaptive) pixel = {in.offset(), in.offset()};
  exported = in.number(4);
  added = in.number(4);
}

namespace {

/* Arithmetic and Huffman coding share the structure: height classes, and in each the widths of its
 * symbols. */
class SymbolDictDecoder {
 public:
  // Members are initialized in the order of their declaration, and total_, codeLength_ and
  // integers_ each build on the one before. With 30 input and 10 new symbols, total_ is 40 and an
  // ID takes 6 bits.
  SymbolDictDecoder(JBIG2Budget& budget, JBIG2ByteReader& in, const JBIG2SymbolDictHeader& header,
                    Vector<JBIG2Symbol> input, Vector<const JBIG2HuffTable*> tables,
                    const JBIG2KeptContexts* contexts)
      : budget_(budget),
        in_(in),
        header_(header),
        symbols_(std::move(input)),
        total_(symbols_.size() + uint64_t{header.added}),
        codeLength_(JBIG2CodeLength(total_)),
        integers_(header.huffman ? 0 : codeLength_) {
    budget.spend(integers_.symbols.size());
    if (header.keepsContexts) budget.spendBytes(JBIG2GenericContexts + JBIG2RefinementContexts);
    if (contexts) {
      kept_ = *contexts;
    } else {
      kept_.generic.resize(JBIG2GenericContexts);
      kept_.refinement.resize(JBIG2RefinementContexts);
    }
    JBIG2HuffTableSelect select(std::move(tables));
    if (header.huffman) {
      heights_ = select(header.heightTable, {4, 5});
      widths_ = select(header.widthTable, {2, 3});
      sizes_ = select(header.sizeTable, {1});
      instances_ = select(header.instancesTable, {1});
    } else {
      decoder_.emplace(in.rest());
    }
    // Must come last: the text source keeps references to decoder_, integers_ and kept_, so the
    // decoder must exist by now and this object must stay in place.
    if (header.aggregates) makeTextSource();
  }

  JBIG2SymbolDict decode() {
    int64_t height = 0;
    while (symbols_.size() < total_) {
      // A height class may be empty, so each round is charged, even one that adds no symbol.
      budget_.spendStep();
      height += inBand(integer(IADH, heights_));
      require(height >= 0 && height <= INT32_MAX, JBIG2Error::damaged);
      decodeHeightClass(static_cast<uint32_t>(height));
    }
    JBIG2SymbolDict result;
    // The export flags follow the last height class in the same stream, so they can be read only
    // now.
    result.symbols = exported();
    if (header_.keepsContexts) result.contexts = std::make_shared<const JBIG2KeptContexts>(std::move(kept_));
    return result;
  }

 private:
  std::optional<int32_t> integer(JBIG2Integer kind, const JBIG2HuffTable* table) {
    return header_.huffman ? table->JBIG2HuffDecodeValue(in_) : JBIG2IntDecode(*decoder_, integers_, kind);
  }

  void decodeHeightClass(uint32_t height) {
    Vector<uint32_t> widths; /* widths of the symbols in the class's collective bitmap */
    int64_t width = 0, allWidths = 0;
    // Widths are coded as differences: 5, 3, -2 give the widths 5, 8, 6 and an allWidths of 19.
    // Out of band ends the class, and must follow even the dictionary's last symbol.
    while (std::optional<int32_t> more = integer(IADW, widths_)) {
      // The pending widths count too, since the symbols of a collective bitmap enter symbols_ only
      // after this loop.
      require(symbols_.size() + widths.size() < total_, JBIG2Error::tooManyEntries);
      width += *more;
      allWidths += width;
      // No width is negative, so the limit on their sum bounds each single width as well, and the
      // casts to 32 bits lose nothing.
      require(width >= 0 && allWidths <= INT32_MAX, JBIG2Error::damaged);
      budget_.spendRecord();
      if (header_.huffman && !header_.aggregates) {
        widths.push_back(static_cast<uint32_t>(width));
        continue;
      }
      JBIG2Bitmap symbol = JBIG2BitmapCreate(budget_, static_cast<uint32_t>(width), height);
      if (header_.aggregates)
        decodeAggregate(symbol);
      else
        JBIG2GenericDecode(*decoder_, kept_.generic, header_.generic, symbol);
      // Added at once, so that the next aggregate can refer to it, even within the same class.
      symbols_.push_back(makeSymbol(std::move(symbol)));
    }
    if (header_.huffman && !header_.aggregates)
      decodeCollective(static_cast<uint32_t>(allWidths), height, widths);
  }

  /* A collective bitmap: the symbols of a class side by side, uncompressed or MMR coded. */
  void decodeCollective(uint32_t allWidths, uint32_t height, const Vector<uint32_t>& widths) {
    int32_t size = inBand(sizes_->JBIG2HuffDecodeValue(in_));
    require(size >= 0, JBIG2Error::damaged);
    JBIG2Bitmap all = JBIG2BitmapCreate(budget_, allWidths, height);
    // Size 0 marks uncompressed rows, padded to whole bytes: 19 pixels by 10 rows take 30 bytes.
    // The copy relies on `all` having the same layout.
    if (size == 0) {
      std::ranges::copy(in_.block(all.bytes.size()), all.bytes.begin());
      JBIG2BitmapSetPadding(all, false);
    } else {
      // A reader of its own confines the MMR decoder to its block; in_ is already past it, however
      // many bytes get used.
      JBIG2ByteReader coded(in_.block(static_cast<size_t>(size)));
      JBIG2MmrDecode(coded, all);
    }
    uint32_t x = 0;
    // Widths of 5, 8 and 6 are cut out at x = 0, 5 and 13.
    for (uint32_t width : widths) {
      symbols_.push_back(makeSymbol(JBIG2BitmapExtract(budget_, all, x, 0, width, height)));
      x += width;
    }
  }

  /* A symbol made of others: a small text region, or one refined symbol. */
  void decodeAggregate(JBIG2Bitmap& symbol) {
    int32_t count = inBand(integer(IAAI, instances_));
    require(count > 0, JBIG2Error::damaged);
    JBIG2TextParameters parameters;
    parameters.refines = true;
    parameters.refinement = header_.refinement;
    parameters.instances = static_cast<uint32_t>(count);
    if (count > 1) {
      // The other parameters keep their defaults, such as strips one pixel high. The new symbol is
      // not yet in symbols_, so it cannot contain itself.
      JBIG2TextRegionDecode(budget_, *text_, parameters, symbols_, symbol);
      return;
    }
    // A single symbol has a short form without strips, positions or size differences: only its ID
    // and offset are coded, and the result has the size of `symbol`.
    uint32_t id = text_->symbol();
    int32_t x = inBand(text_->integer(IARDX)), y = inBand(text_->integer(IARDY));
    require(id < symbols_.size(), JBIG2Error::damaged);
    budget_.spendRefinement(symbol.width, symbol.height);
    text_->refine(header_.refinement, *symbols_[id], x, y, symbol);
  }

  void makeTextSource() {
    if (!header_.huffman) {
      text_ = std::make_unique<JBIG2TextArithmetic>(*decoder_, integers_, kept_.refinement);
      return;
    }
    const JBIG2HuffTable* distances = &JBIG2StdTable(15);
    JBIG2TextTables tables = {&JBIG2StdTable(6), &JBIG2StdTable(8), &JBIG2StdTable(11), distances,
                              distances,         distances,         distances,          &JBIG2StdTable(1),
                              nullptr,           codeLength_};
    text_ = std::make_unique<JBIG2TextHuffman>(in_, tables, kept_.refinement);
  }

  /* Returns the exported symbols. The export flags are coded as run lengths, alternately of symbols left
   * out and exported. */
  Vector<JBIG2Symbol> exported() {
    Vector<JBIG2Symbol> result;
    bool exports = false;
    size_t at = 0;
    // Runs of 26 and 4 leave out the first 26 of 30 symbols and export the last 4. Exporting from
    // the first symbol on takes an initial run of 0.
    for (int empty = 0; at < symbols_.size(); exports = !exports) {
      int32_t run = inBand(integer(IAEX, &JBIG2StdTable(1)));
      require(run >= 0 && static_cast<size_t>(run) <= symbols_.size() - at, JBIG2Error::damaged);
      // Empty runs do not advance `at`, so the fifth in a row is an error; otherwise damaged data
      // could keep the loop going.
      empty = run == 0 ? empty + 1 : 0;
      require(empty < 5, JBIG2Error::damaged);
      if (exports) result.insert(result.end(), symbols_.begin() + at, symbols_.begin() + at + run);
      at += static_cast<size_t>(run);
    }
    require(result.size() <= header_.exported, JBIG2Error::tooManyEntries);
    return result;
  }

  JBIG2Budget& budget_;
  JBIG2ByteReader& in_;
  const JBIG2SymbolDictHeader& header_;
  // The input symbols, then the new ones in the order of decoding; the index is the symbol ID.
  Vector<JBIG2Symbol> symbols_;
  uint64_t total_; /* the number of input and new symbols */
  int codeLength_;
  JBIG2IntContexts integers_;
  JBIG2KeptContexts kept_;
  const JBIG2HuffTable *heights_ = nullptr, *widths_ = nullptr, *sizes_ = nullptr, *instances_ = nullptr;
  std::optional<JBIG2MqDecoder> decoder_;
  std::unique_ptr<JBIG2TextSource> text_;
};

}  // namespace

JBIG2SymbolDict JBIG2SymbolDictDecode(JBIG2Budget& budget, std::span<const uint8_t> data,
                                      Vector<JBIG2Symbol> input, Vector<const JBIG2HuffTable*> tables,
                                      const JBIG2KeptContexts* contexts) {
  JBIG2ByteReader in(data);
  JBIG2SymbolDictHeader header(in);
  // Added in 64 bits so that the sum cannot wrap, and checked before the decoder sizes anything by
  // it.
  require(input.size() + uint64_t{header.added} <= limits::jbig2Symbols, JBIG2Error::damaged);
  require(!header.takesContexts || contexts, JBIG2Error::noContexts);
  // Contexts that the caller supplies are passed on only if the header asks for them; otherwise
  // decoding starts with fresh ones.
  return SymbolDictDecoder(budget, in, header, std::move(input), std::move(tables),
                           header.takesContexts ? contexts : nullptr)
      .decode();
}

}  // namespace tovk
