#include "platform/fonts/interfaces.h"

namespace tovk {

using namespace gv;

void GVRegister() {
  TAVRegister(GVFontDictInterface{
      .NewFont = Font::fromData,
      .NewFauxFont = makeFauxFont,
      .NewCompositeFont = makeCompositeFont,
      .NewCopiedFont = Font::copy,
  });
  TAVRegister(GVEncodingInterface{
      .NewFromPreDefEncoding = Encoding::fromPredefined,
      .NewFromGVCMap = Encoding::fromCMap,
      .NewFromGlyphNames = Encoding::fromGlyphNames,
      .NewFromCodePage = Encoding::fromCodePage,
      .NewFromcmap = Encoding::fromCmap,
  });
  TAVRegister(GVFontSetInterface{.NewProc = FontSet::make});
  TAVRegister(GVFontInstanceInterface{.NewFontInstance = FontInstance::make});
  TAVRegister(GVTranslatorInterface{.NewTranslator = Translator::make});
  TAVRegister(GVNewTextInterface{.NewText = makeText, .NewCPText = makeTextLine});
}

void GVUnregister() {
  TAVUnregister<GVFontDictInterface>();
  TAVUnregister<GVEncodingInterface>();
  TAVUnregister<GVFontSetInterface>();
  TAVUnregister<GVFontInstanceInterface>();
  TAVUnregister<GVTranslatorInterface>();
  TAVUnregister<GVNewTextInterface>();
}

}  // namespace tovk
