/* The platform's font layer (GV), as the rest of the library uses it.
 *
 * Objects are made by the functions below, which return an empty smart pointer on failure. Each smart
 * pointer owns one reference: `font->GetFontName()`. */
#pragma once

#include "frame/bindings/platform_call.h"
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

inline constexpr PlatformCall<&GVFontDictInterface::NewFont> GVFontDictNewFont;
inline constexpr PlatformCall<&GVFontDictInterface::NewFauxFont> GVFontDictNewFauxFont;
inline constexpr PlatformCall<&GVFontDictInterface::NewCompositeFont> GVFontDictNewCompositeFont;
inline constexpr PlatformCall<&GVFontDictInterface::NewCopiedFont> GVFontDictNewCopiedFont;
inline constexpr PlatformCall<&GVEncodingInterface::NewFromPreDefEncoding> GVEncodingNewFromPreDefEncoding;
inline constexpr PlatformCall<&GVEncodingInterface::NewFromGVCMap> GVEncodingNewFromGVCMap;
inline constexpr PlatformCall<&GVEncodingInterface::NewFromGlyphNames> GVEncodingNewFromGlyphNames;
inline constexpr PlatformCall<&GVEncodingInterface::NewFromCodePage> GVEncodingNewFromCodePage;
inline constexpr PlatformCall<&GVEncodingInterface::NewFromcmap> GVEncodingNewFromcmap;
inline constexpr PlatformCall<&GVFontSetInterface::NewProc> GVFontSetNew;
inline constexpr PlatformCall<&GVFontInstanceInterface::NewFontInstance> GVNewFontInstance;
inline constexpr PlatformCall<&GVTranslatorInterface::NewTranslator> GVNewTranslator;
inline constexpr PlatformCall<&GVPSFontGeneratorInterface::NewPSFontGenerator> GVNewPSFontGenerator;
inline constexpr PlatformCall<&GVNewTextInterface::NewText> GVNewText;
inline constexpr PlatformCall<&GVNewTextInterface::NewCPText> GVNewCPText;

/* An instance of a multiple master font, by a name such as "Face_400_600_". */
struct MMInstance {
  CGVFontDict font;
  std::vector<float> designVector; /* empty for an installed instance, which is a font of its own */
};
MMInstance GVFindFontWithMMInstance(const CGVFontSet& fonts, std::string_view name);

}  // namespace tovk
