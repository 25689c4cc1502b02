/* The platform's font layer (GV), as the rest of the library uses it.
 *
 * Objects are made by the functions below, which return an empty smart pointer on failure. Each smart
 * pointer owns one reference: `font->GetFontName()`. */
#pragma once

#include "frame/bindings/sibling_call.h"
#include "platform/fonts/interfaces.h"

namespace tovk {

using CGVFontDict = gv::FontRef;
using CGVEncoding = gv::EncodingRef;
using CGVCMap = gv::CMapRef;
using CGVFontSet = TAVRef<gv::FontSet>;
using CGVFontInstance = gv::FontInstanceRef;
using CGVText = graphics::TextRef;
using CGVTranslator = TAVRef<gv::Translator>;
using CGVPSFontGenerator = gv::PSFontGeneratorRef;

inline constexpr SiblingCall<&GVFontDictInterface::NewFont> GVFontDictNewFont;
inline constexpr SiblingCall<&GVFontDictInterface::NewFauxFont> GVFontDictNewFauxFont;
inline constexpr SiblingCall<&GVFontDictInterface::NewCompositeFont> GVFontDictNewCompositeFont;
inline constexpr SiblingCall<&GVFontDictInterface::NewCopiedFont> GVFontDictNewCopiedFont;
inline constexpr SiblingCall<&GVEncodingInterface::NewFromPreDefEncoding> GVEncodingNewFromPreDefEncoding;
inline constexpr SiblingCall<&GVEncodingInterface::NewFromGVCMap> GVEncodingNewFromGVCMap;
inline constexpr SiblingCall<&GVEncodingInterface::NewFromGlyphNames> GVEncodingNewFromGlyphNames;
inline constexpr SiblingCall<&GVEncodingInterface::NewFromCodePage> GVEncodingNewFromCodePage;
inline constexpr SiblingCall<&GVEncodingInterface::NewFromcmap> GVEncodingNewFromcmap;
inline constexpr SiblingCall<&GVFontSetInterface::NewProc> GVFontSetNew;
inline constexpr SiblingCall<&GVFontInstanceInterface::NewFontInstance> GVNewFontInstance;
inline constexpr SiblingCall<&GVTranslatorInterface::NewTranslator> GVNewTranslator;
inline constexpr SiblingCall<&GVPSFontGeneratorInterface::NewPSFontGenerator> GVNewPSFontGenerator;
inline constexpr SiblingCall<&GVNewTextInterface::NewText> GVNewText;
inline constexpr SiblingCall<&GVNewTextInterface::NewCPText> GVNewCPText;

/* An instance of a multiple master font, by a name such as "Face_400_600_". */
struct MMInstance {
  CGVFontDict font;
  std::vector<float> designVector; /* empty for an installed instance, which is a font of its own */
};
MMInstance GVFindFontWithMMInstance(const CGVFontSet& fonts, std::string_view name);

}  // namespace tovk
