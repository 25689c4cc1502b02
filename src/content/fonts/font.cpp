/*
 * Builds font records from font dictionaries, splits text into character codes and answers queries
 * about encoding and embedding. The constructor settles the subtype, name and standard metrics
 * and, for multi-byte fonts, the CMap reader; the system encoding follows on first need through
 * sysEncodingOf. PDEFontRec::next is the step on which counting, offsets and the recording of used
 * codes rest. Copies of a font dictionary are registered per document, so that pending embedding
 * and the codes used there can be tracked. The exported functions check their arguments and run
 * inside edge.
 */
#include "content/fonts/font.h"

#include "content/borrowed_resources.h"
#include "content/doc_data.h"
#include "content/fonts/font_source.h"
#include "content/fonts/pending_work.h"
#include "content/kel_copy.h"
#include "fonts/codes/font_cmaps.h"
#include "fonts/records/standard_fonts.h"
#include "objects/names.h"
#include "support/strings.h"

using namespace tovk;

namespace {

/* Returns the font's name, without the leading "@" that marks the vertical variant of a font. */
std::string_view baseFontOf(KelObj dict) {
  // Type 3 fonts have no BaseFont, so Name stands in for it.
  const bool isType3 = nameOf(dict, atoms::Subtype) == atoms::Type3;
  const KelObj name = entryOf(dict, isType3 ? atoms::Name : atoms::BaseFont, KelTypeName);
  const std::string_view text = isNull(name) ? std::string_view() : KelNameGetString(name);
  // The condition serves as the offset: true removes one character, so "@Abc" gives "Abc".
  return text.substr(!isType3 && text.starts_with('@'));
}

/* Falls back to Identity-H or Identity-V if the CMap cannot be read: most Type 0 fonts use two-byte codes. */
CMapRef cmapOf(KelObj encoding) {
  CMapRef cmap;
  unlessDamaged([&] { cmap = PDCMapFromKelObj(encoding); });
  if (cmap) return cmap;
  // Only a named encoding can show its direction here. For a stream the fallback is Identity-H,
  // but readEncoding still looks at the stream's WMode.
  const bool vertical = isName(encoding) && atomText(KelNameValue(encoding)).ends_with('V');
  return PDCMapFromKelObj(nameObj(atomFromText(vertical ? "Identity-V" : "Identity-H")));
}

/* Returns the names of the font's own program for an encoding without a base; nullopt when there are none. */
std::optional<gv::GlyphNames> namesOfProgram(PDEFontRec& font, const PDSysEncodingRec& encoding) {
  // Other encodings name their glyphs without help from the program.
  if (encoding.encodingKind != PDSysEncodingKind::builtIn || font.subtype == atoms::TrueType)
    return std::nullopt;
  std::optional<gv::GlyphNames> names;
  const KelObj program = PDEFontGetFontFile(font);
  // The attached system font goes before an embedded program. A damaged program leaves `names`
  // empty, and the caller then uses its tables.
  if (font.source)
    names = builtInNames(encoding, font.source->sysFont.get());
  else if (isStream(program))
    unlessDamaged([&] { names = builtInNames(encoding, PDSysFontCreateFromEmbeddedFont(program).get()); });
  return names;
}

std::string_view textOf(BXAtom atom) { return atomText(atom == BXAtomNull ? atoms::empty : atom); }

}  // namespace

// Members are initialized in the order the class declares them, so subtype and baseFont must be
// declared before standardFont, which reads both. Type 0 and Type 3 fonts never count as standard
// fonts, even if their name matches one.
PDEFontRec::PDEFontRec(KelObj dict, uint32_t createFlags)
    : PDEResource(kind, dict),
      subtype(nameOf(dict, atoms::Subtype)),
      baseFont(baseFontOf(dict)),
      standardFont(subtype == atoms::Type0 || subtype == atoms::Type3 ? nullptr
                                                                      : PDEFontStd14GetMetrics(baseFont)),
      createFlags(createFlags) {
  readEncoding();
  // Must follow readEncoding, which sets isVertical.
  wMode = isVertical;
}

PDEFontRec::~PDEFontRec() = default;
void PDEFontRec::threadStops() noexcept { source.reset(); }

void PDEFontRec::readEncoding() {
  if (!isMultiByte()) return;
  const KelObj encoding = entryOf(kelObj(), atoms::Encoding);
  reader = cmapOf(encoding);
  // Either source suffices: the parsed CMap may be vertical, or the encoding's dictionary may say
  // WMode 1.
  isVertical = reader.cmap()->vertical || asInteger(entryOf(encoding, atoms::WMode)) == 1;
}

void PDEFontRec::dump(const PDEDump& out) {
  out.print(this, "%s, %s", baseFont.c_str(), textOf(subtype).data());
}

/* Records in the object cache that `copy`, a copy of the font dictionary, belongs to this PDEFont. The
 * PDEFont tracks what is still to be written into the copy (widths, ToUnicode, font program). */
void PDEFontRec::noteCopy(KelObj original, KelObj copy) {
  PDEObjCacheInsert(copy, this);
  // Only Type 3 fonts need Name, from which baseFontOf reads their font name.
  if (subtype != atoms::Type3 && isDict(copy)) KelDictRemove(copy, atoms::Name);
  if (!isFromSysFont(*this)) return;
  // A composite font is left out because PDEFontEmbedNow embeds its components one by one. The key
  // is the copy's identity, so noting the same copy twice leaves one entry.
  if (createFlags & kPDEFontNeedsEmbedding && !isComposite())
    PDEDocDataGet(KelObjGetDoc(copy)).cache.fontsToEmbed.insert_or_assign(KelObjIdentity(copy), copy);
  PDEFontCodeUseRegister(KelObjGetDoc(copy), this);
  PDEFontCodeUseAdopt(KelObjGetDoc(original), KelObjGetDoc(copy), this);
}

KelObj PDEFontRec::neededResources(KelObj inherited, KelDoc target) const {
  return resourcesOfGlyphs(entryOf(kelObj(), atoms::CharProcs), inherited, target);
}

// Must be called when the descriptor changes, since widths and glyph box are cached from it. It
// ends the life of the box that glyphBox returned by reference.
void PDEFontRec::forgetMetrics() {
  widths_.reset();
  measuredWidths_.clear();
  glyphBox_.reset();
}

// Takes one code off the front of `text`, which must not be empty: the one-byte branch reads its
// first byte unchecked. The result's bytes are a view into the caller's text and live no longer
// than it.
PDEFontCode PDEFontRec::next(std::string_view& text) const {
  const std::string_view before = text;
  CMapCode mapped;
  if (isMultiByte()) {
    reader.next(text, mapped);
  } else {
    mapped.value = static_cast<uint8_t>(text[0]);
    text.remove_prefix(1);
  }
  // The code's length is what the reader consumed, the size before less the size left.
  PDEFontCode code = {before.substr(0, before.size() - text.size()), 0, static_cast<uint16_t>(mapped.value)};
  // The first byte is the most significant: 0x81 0x40 gives 0x8140.
  for (char byte : code.bytes) code.code = code.code << 8 | static_cast<uint8_t>(byte);
  return code;
}

namespace tovk {

FontRef PDEFontCreateFromKelDict(KelObj dict, uint32_t createFlags) {
  require(isDict(dict));
  return PDEResourceFor<PDEFontRec>(dict, createFlags);
}

// Type 3 and composite fonts pass unchecked. A Type 0 font needs a descendant of a known CIDFont
// type, and then, like other fonts without standard metrics, a descriptor.
void requireComplete(const PDEFontRec& font) {
  if (font.subtype == atoms::Type3 || font.isComposite()) return;
  if (font.isMultiByte()) {
    const BXAtom kind = PDEFontGetDescendantSubtype(font);
    require(kind == atoms::CIDFontType0 || kind == atoms::CIDFontType2);
  }
  require(font.standardFont || !isNull(PDEFontGetFontDescriptor(font)));
}

// Created on first use and then kept by the font, so the reference stays good only while the font
// holds that encoding.
PDSysEncodingRec& sysEncodingOf(PDEFontRec& font) {
  if (!font.sysEncoding) font.sysEncoding = PDSysEncodingCreateFromPDEFont(font);
  return *font.sysEncoding;
}

KelObj descendantOf(KelObj dict) {
  if (nameOf(dict, atoms::Subtype) != atoms::Type0) return kelNullObj;
  const KelObj fonts = entryOf(dict, atoms::DescendantFonts);
  // DescendantFonts should be an array with one element; a font dictionary put there directly is
  // accepted too.
  return isArray(fonts) ? KelArrayGet(fonts, 0) : fonts;
}

KelObj descriptorOf(KelObj dict) {
  const bool isType0 = nameOf(dict, atoms::Subtype) == atoms::Type0;
  return dictOf(isType0 ? descendantOf(dict) : dict, atoms::FontDescriptor);
}

KelObj fontFileOf(KelObj dict) {
  const KelObj descriptor = descriptorOf(dict);
  for (BXAtom key : {atoms::FontFile, atoms::FontFile2, atoms::FontFile3})
    if (const KelObj file = entryOf(descriptor, key); !isNull(file)) return file;
  return kelNullObj;
}

void PDEFontSetFontDescriptor(PDEFontRec& font, KelObj descriptor) {
  // Multi-byte fonts are refused because their descriptor belongs to the descendant, and pending
  // work because it would still write to the font's dictionaries.
  require(!font.isMultiByte() && !font.isComposite() && !(font.createFlags & fontWorkPending));
  font.put(atoms::FontDescriptor, PDEResourceValueForDoc(font.doc(), descriptor));
  font.forgetMetrics();
}

size_t PDEFontCountCodes(const PDEFontRec& font, std::string_view text) {
  if (!font.isMultiByte()) return text.size();
  // Two bytes per code, with an odd last byte counted as a code of its own: 5 bytes give 3.
  if (font.reader.isIdentity()) return (text.size() + 1) / 2;
  size_t count = 0;
  for (; !text.empty(); ++count) font.next(text);
  return count;
}

// Turns an index in codes into an offset in bytes. An index equal to the number of codes is
// allowed and gives the end of the text; a larger one fails.
size_t PDEFontCodeOffset(const PDEFontRec& font, std::string_view text, size_t index) {
  require(index <= text.size());
  if (!font.isMultiByte()) return index;
  // The shortcut holds only while the offset lies within the text. For 5 bytes and index 3, 2 * 3
  // exceeds 5, so the loop below deals with the odd last byte.
  if (font.reader.isIdentity() && 2 * index <= text.size()) return 2 * index;
  std::string_view rest = text;
  for (; index > 0; --index) {
    require(!rest.empty());
    font.next(rest);
  }
  return text.size() - rest.size();
}

void PDEFontCodeUseRecord(KelDoc doc, PDEFontRec& font, std::string_view text) {
  if (!isFromSysFont(font)) return;
  PDEFontCodeUse& use = PDEFontCodeUseRegister(doc, &font);
  // Drops an incomplete code at the end, so that it is not recorded as used.
  text = text.substr(0, font.reader.completeLength(text));
  while (!text.empty()) {
    const PDEFontCode code = font.next(text);
    // Only a code new to this document restores the flags; text that repeats known codes leaves
    // the pending work as it is.
    if (use.emplace(code.code, code.bytes.size()).second) PDEFontRestoreFlags(font);
  }
}

}  // namespace tovk

PDEFont PDEFontCreateFromKelObj(const KelObj* dict) {
  return edge([&] {
    FontRef font = PDEFontCreateFromKelDict(required(dict));
    requireComplete(*font);
    sysEncodingOf(*font);
    // Hands the reference to the caller. If a check above fails, `font` still owns it and releases
    // it.
    return font.detach();
  });
}

void PDEFontGetKelObj(PDEFont font, KelObj* dict) {
  edge([&] {
    const KelObj own = checked(font).kelObj();
    if (dict) *dict = own;
  });
}

BXBool PDEFontIsMultiByte(PDEFont font) {
  return edge([&] { return checked(font).isMultiByte(); });
}

BXBool PDEFontIsEmbedded(PDEFont font) {
  return edge([&] { return !isNull(PDEFontGetFontFile(checked(font))); });
}

int16_t PDEFontGetNumCodeBytes(PDEFont font, const void* codes, int32_t length) {
  return edge([&]() -> int16_t {
    // One-byte fonts answer before `codes` is looked at, so it may be null for them.
    if (!checked(font).isMultiByte() && !font->isComposite()) return 1;
    require(codes && length >= 0);
    std::string_view text(static_cast<const char*>(codes), static_cast<size_t>(length));
    if (text.empty()) return 0;
    return static_cast<int16_t>(convertsText(*font) ? nextGlyph(*font, text).bytes.size()
                                                    : font->next(text).bytes.size());
  });
}

BXBool PDEFontGetOneByteEncoding(PDEFont font, BXAtom names[256]) {
  return edge([&] {
    if (checked(font).isMultiByte()) return false;
    require(names);
    PDSysEncodingRec& own = sysEncodingOf(*font);
    // An encoding built on another one takes its names from that base.
    PDSysEncodingRec& encoding = own.base ? *own.base : own;
    const GlyphNameTable* table = PDSysEncodingGetGlyphNames(encoding);
    const std::optional<gv::GlyphNames> ofProgram = namesOfProgram(*font, encoding);
    const GlyphNameTable* differences = encoding.differences.get();
    if (!ofProgram && encoding.encodingKind == PDSysEncodingKind::builtIn && font->standardFont)
      table = &glyphNamesOf(font->standardFont->encoding); /* Symbol and ZapfDingbats have their own */
    // Each code takes its name from the differences first, then from the font program, then from
    // the table. A code left without a name becomes "space" for 32 and ".notdef" otherwise.
    for (size_t code = 0; code <= UINT8_MAX; ++code) {
      std::string_view name = ofProgram ? (*ofProgram)[code] : viewOf(table ? (*table)[code] : nullptr);
      if (differences && (*differences)[code]) name = (*differences)[code];
      if (name.empty()) name = code == ' ' ? "space" : ".notdef"; /* many subsets lack the space */
      // Without a table all 256 entries are null atoms, yet the function still returns true.
      names[code] = table ? atomFromText(name) : BXAtomNull;
    }
    return true;
  });
}
