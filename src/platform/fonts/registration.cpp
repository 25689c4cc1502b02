#include "platform/fonts/interfaces.h"

namespace tovk {

using namespace gv;

void GVRegister() {
  TAVRegister(GVFontDictInterface{.NewFont = Font::fromData, .NewCopiedFont = Font::copy});
  TAVRegister(GVEncodingInterface{
      .NewFromPreDefEncoding = Encoding::fromPredefined,
      .NewFromGVCMap = Encoding::fromCMap,
      .NewFromGlyphNames = Encoding::fromGlyphNames,
      .NewFromCodePage = Encoding::fromCodePage,
      .NewFromcmap = Encoding::fromCmap,
  });
  TAVRegister(GVFontSetInterface{.NewProc = FontSet::make});
  TAVRegister(GVFontInstanceInterface{.NewFontInstance = FontInstance::make});
  TAVRegister(GVNewTextInterface{.NewText = makeText, .NewCPText = makeTextLine});
}

void GVUnregister() {
  TAVUnregister<GVFontDictInterface>();
  TAVUnregister<GVEncodingInterface>();
  TAVUnregister<GVFontSetInterface>();
  TAVUnregister<GVFontInstanceInterface>();
  TAVUnregister<GVNewTextInterface>();
}

}  // namespace tovk
