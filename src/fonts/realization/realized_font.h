/* A realized font is a PDFont bound to the gv::Font that supplies its outlines: the embedded program, an
 * installed font, or a substitute.
 *
 * Drawing takes the same steps in all three cases. Call realizedFontOf, then glyphOf for each code of the
 * text, and pass `font` and all glyphs other than noGlyph to GVNewText.
 *
 * A realized font lives until PDFontUnrealize, or until its document closes. */
#pragma once

#include "fonts/matching/font_names.h"
#include "fonts/realization/composite_spec.h"
#include "fonts/realization/warnings.h"
#include "fonts/records/widths.h"
#include "fonts/temporary/temporary_fonts.h"
#include "platform/fonts/encoding.h"

namespace tovk {

inline constexpr int32_t noRealizedFont = -1;   /* returned instead of a handle for a Type 3 font */
inline constexpr uint32_t noGlyph = UINT32_MAX; /* what glyphOf returns for a code that shows nothing */

enum RealizedFlag : uint32_t {
  kRealizedHasEncoding = 0x1,
  kRealizedEmbedded = 0x2,
  kRealizedRenamed = 0x4,   /* a substitute under another name */
  kRealizedComposite = 0x8, /* a CJK substitute made of several fonts */
  kRealizedByCID = 0x20,    /* CIDs choose glyphs directly, or through the CIDToGIDMap */
  /* An installed font, renamed with a subset tag that is unique to the document. */
  kRealizedTaggedCopy = 0x80,
  kRealizedEmbeddedCMap = 0x200,
  kRealizedDefault = 0x400,  /* no font matched; the default font is used */
  kRealizedPiFont = 0x800,   /* ZapfDingbats is substituted by a font whose glyphs are found by Unicode */
  kRealizedInstance = 0x1000 /* an instance of a multiple-master font */
};

/* An embedded program, which all fonts that refer to its stream share. */
struct PDEmbeddedFontRec;
struct EmbeddedProgramKey {
  uint32_t docSerial; /* the serial number of the document */
  uint64_t stream;    /* the KelObjIdentity of the program's stream */
  int64_t length;     /* of the stream, in bytes; tells a rewritten program from the old one */
  auto operator<=>(const EmbeddedProgramKey&) const = default;
};

class PDRealizedFont : public BXAlloc {
 public:
  explicit PDRealizedFont(PDFont owner) : pdFont(owner), warnings(owner) {}
  ~PDRealizedFont();

  bool has(RealizedFlag flag) const { return (flags & flag) != 0; }

  /* Returns the glyph of `font` for a character code, or noGlyph. */
  uint32_t glyphOf(const ShownCode& code) {
    const size_t page = code.cid / glyphsInPage;
    const uint32_t glyph =
        page < pages_.size() && pages_[page] ? pages_[page]->glyphs[code.cid % glyphsInPage] : notLookedUp;
    return glyph != notLookedUp ? glyph : lookUpGlyph(code.cid);
  }

  /* Returns the mapping from the PDFont's codes to glyphs, built on first use. For a Type 0 font the
   * mapping is just the predefined CMap, without the CIDToGIDMap. Returns null if the CMap is embedded,
   * and with kRealizedComposite. */
  const gv::EncodingRef& PDFontEncodingGet();
  void setEncoding(gv::EncodingRef encoding) { encoding_ = std::move(encoding); }

  /* Returns `stem` with a unique subset tag, reserved until this object is destroyed; see UniqueFontName. */
  const String& reserveName(std::string_view stem, uint64_t salt = 0);

  const PDFont pdFont;
  int32_t handle = 0; /* not used again before all others have been */
  gv::FontRef font;
  uint32_t flags = 0; /* RealizedFlag bits */
  /* The shear that imitates italics. In horizontal writing, a glyph's x becomes x - skew * y (y upward),
   * so a negative skew slants to the right. */
  float skew = 0;
  uint8_t style = 0; /* the simulated FontStyle: italic by `skew`, bold by thicker outlines in `font` */
  String name;       /* the name of the font actually used, if it differs from the BaseFont */
  /* The design coordinates of a multiple-master instance, one per axis; already applied to `font`. */
  std::vector<float> designVector;
  std::shared_ptr<PDEmbeddedFontRec> program; /* set only with kRealizedEmbedded */

  /* These three are set only when a Type 0 font is substituted. */
  std::optional<PDCodeReader> characters; /* from CIDs to Unicode */
  std::optional<CompositeFontSpec> composite;
  std::optional<gv::Technology> matchTechnology; /* the technology of the substitute's main installed font */

  std::optional<GlyphNameTable> glyphNames; /* cached result of PDRealizedFontGlyphNames */
  FontWarning warnings;
  std::unique_ptr<TemporaryFont> winFont; /* a TrueType font installed for printing, or null */
  bool winFontTried = false;              /* installing `winFont` is tried only once */

 private:
  static constexpr uint32_t notLookedUp = UINT32_MAX - 1;
  static constexpr size_t glyphsInPage = 256;
  struct GlyphPage : BXAlloc {
    GlyphPage() { glyphs.fill(notLookedUp); }
    std::array<uint32_t, glyphsInPage> glyphs;
  };

  uint32_t lookUpGlyph(uint16_t cid);
  uint32_t glyphOfByte(uint8_t code);
  uint32_t glyphOfCID(uint16_t cid);

  std::optional<gv::EncodingRef> encoding_;
  /* The results of glyphOf, by CID or one-byte code. A page is null until one of its codes is used, so that a
   * font with one high CID stays small. */
  Vector<std::unique_ptr<GlyphPage>> pages_;
  Vector<std::unique_ptr<UniqueFontName>> names_;
};

/* Returns the name of the font's program: a name with a subset tag if the font's dictionaries have one,
 * else the BaseFont of the font or of its CIDFont. */
std::string_view programNameOf(PDFont font);

/* Returns the realized font, creating it on first use; null for a Type 3 font. Falls back on a substitute
 * as long as any font is installed, and adds problems to the document's error list. Raises bytesNotReady
 * if the embedded program's data has not arrived yet. */
PDRealizedFont* realizedFontOf(PDFont font);

/* Null for a handle that is not, or no longer, in use. */
PDRealizedFont* PDRealizedFontLookup(int32_t handle);
/* Assigns a handle to the font and moves it into the thread's table, which owns it until
 * PDRealizedFontRelease. */
PDRealizedFont& PDRealizedFontRegister(std::unique_ptr<PDRealizedFont> font);
void PDRealizedFontRelease(int32_t handle);

/* C linkage: plug-ins call these through a function table. */
extern "C" {
/* Like realizedFontOf, but returns the realized font's handle; noRealizedFont for a Type 3 font. */
int32_t PDFontRealize(PDFont font);
void PDFontUnrealize(PDFont font);
BXBool PDFontIsRealized(PDFont font);
}

}  // namespace tovk
