/* Registers the font layer's interfaces by name, so that a client can find or replace them. */
#include "platform/fonts/interfaces.h"

namespace tovk {

using namespace gv;

// Each call passes a temporary table with the functions for one interface. Members and functions
// may have different names: NewProc is FontSet::make, and NewCPText is makeTextLine.
void GVRegister() {
  TAVRegisterProcs(GVFontDictInterface{
      .NewFont = Font::fromData,
      .NewFauxFont = makeFauxFont,
      .NewCompositeFont = makeCompositeFont,
      .NewCopiedFont = Font::copy,
  });
  TAVRegisterProcs(GVEncodingInterface{
      .NewFromPreDefEncoding = Encoding::fromPredefined,
      .NewFromGVCMap = Encoding::fromCMap,
      .NewFromGlyphNames = Encoding::fromGlyphNames,
      .NewFromCodePage = Encoding::fromCodePage,
      .NewFromcmap = Encoding::fromCmap,
  });
  TAVRegisterProcs(GVFontSetInterface{.NewProc = FontSet::make});
  TAVRegisterProcs(GVFontInstanceInterface{.NewFontInstance = FontInstance::make});
  TAVRegisterProcs(GVTranslatorInterface{.NewTranslator = Translator::make});
  TAVRegisterProcs(GVNewTextInterface{.NewText = makeText, .NewCPText = makeTextLine});
}

// Works by type alone, without the tables. An interface added to GVRegister needs its line here
// too, or it stays registered after this call.
void GVUnregister() {
  TAVUnregister<GVFontDictInterface>();
  TAVUnregister<GVEncodingInterface>();
  TAVUnregister<GVFontSetInterface>();
  TAVUnregister<GVFontInstanceInterface>();
  TAVUnregister<GVTranslatorInterface>();
  TAVUnregister<GVNewTextInterface>();
}

}  // namespace tovk
