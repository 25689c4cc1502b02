/* The factory functions of the font layer, in interfaces that are looked up by name. All return an empty
 * reference on failure. */
#pragma once

#include "platform/fonts/composite_font.h"
#include "platform/fonts/faux_font.h"
#include "platform/fonts/font_instance.h"
#include "platform/fonts/font_set.h"
#include "platform/fonts/glyph_text.h"
#include "platform/fonts/postscript_generator.h"
#include "platform/tav/interfaces.h"

namespace tovk {

// Each list names the methods of one interface, and TAV_INTERFACE turns it into a type. An entry
// gives the member name, the string for the lookup, the return type and then the parameter types.
// Member and string can differ: NewText goes with "GVNewTextProcV3", so renaming the member leaves
// the lookup name alone, while a changed string hides the method from clients that ask for the old
// one. The preprocessor splits an entry at commas outside parentheses, even within angle brackets,
// so a return type such as std::pair<int, int> would spill into the parameters; an alias avoids
// that.
#define GV_FONT_DICT(METHOD)                                                                                \
  METHOD(NewFont, "GVFontDictNewFontProc", gv::FontRef, TAVRef<TAVDataStore>, const gv::FontValues&)        \
  METHOD(NewFauxFont, "GVFontDictNewFauxFontProc", gv::FontRef, const gv::FontDesc&, const gv::FauxValues&, \
         const TAVRef<gv::FontSet>&, const gv::FontValues&)                                                 \
  METHOD(NewCompositeFont, "GVFontDictNewCompositeFontProc", gv::FontRef, const gv::CMapRef&,               \
         const gv::ComponentFonts&, const gv::EncodingRef&, const gv::FontValues&)                          \
  METHOD(NewCopiedFont, "GVFontDictNewCopiedFontProc", gv::FontRef, const gv::FontRef&, const gv::FontValues&)
// GVRegister fills the members of this type with designated initializers, which C++ wants in the
// order of declaration. A method inserted between NewFont and NewFauxFont therefore has to go to
// the same place in registration.cpp.
TAV_INTERFACE(GVFontDictInterface, GV_FONT_DICT)

#define GV_ENCODING(METHOD)                                                                                  \
  METHOD(NewFromPreDefEncoding, "GVEncodingNewFromPreDefEncodingProc", gv::EncodingRef, int)                 \
  METHOD(NewFromGVCMap, "GVEncodingNewFromGVCMapProc", gv::EncodingRef, const gv::CMapRef&)                  \
  METHOD(NewFromGlyphNames, "GVEncodingNewFromGlyphNamesProc", gv::EncodingRef, const gv::GlyphNames&, bool) \
  METHOD(NewFromCodePage, "GVEncodingNewFromCodePageProc", gv::EncodingRef, int)                             \
  METHOD(NewFromcmap, "GVEncodingNewFromcmapProc", gv::EncodingRef, uint16_t, uint16_t)
TAV_INTERFACE(GVEncodingInterface, GV_ENCODING)

#define GV_FONT_SET(METHOD) METHOD(NewProc, "GVFontSetNewProc", TAVRef<gv::FontSet>)
TAV_INTERFACE(GVFontSetInterface, GV_FONT_SET)

#define GV_FONT_INSTANCE(METHOD)                                                                          \
  METHOD(NewFontInstance, "GVFontInstanceNewFontInstanceProcV2", gv::FontInstanceRef, const gv::FontRef&, \
         const gv::Matrix&, bool, const gv::EncodingRef&, std::span<const float>)
TAV_INTERFACE(GVFontInstanceInterface, GV_FONT_INSTANCE)

#define GV_TRANSLATOR(METHOD)                                                                            \
  METHOD(NewTranslator, "GVTranslatorNewTranslatorProc", TAVRef<gv::Translator>, const gv::EncodingRef&, \
         const gv::FontRef&)
TAV_INTERFACE(GVTranslatorInterface, GV_TRANSLATOR)

/* Implemented and registered by src/fonts, which has the font writers. */
#define GV_PS_FONT_GENERATOR(METHOD)                                                              \
  METHOD(NewPSFontGenerator, "GVPSFontGeneratorNewPSFontGeneratorProcV2", gv::PSFontGeneratorRef, \
         const gv::FontRef&, const gv::PSFontOptions&)
TAV_INTERFACE(GVPSFontGeneratorInterface, GV_PS_FONT_GENERATOR)

#define GV_NEW_TEXT(METHOD)                                                                        \
  METHOD(NewText, "GVNewTextProcV3", graphics::TextRef, const gv::FontRef&, const gv::Matrix&,     \
         std::vector<graphics::Glyph>)                                                             \
  METHOD(NewCPText, "GVNewTextCPProcV2", graphics::TextRef, const gv::FontRef&, const gv::Matrix&, \
         std::string_view, gv::Point, const gv::EncodingRef&)
TAV_INTERFACE(GVNewTextInterface, GV_NEW_TEXT)

void GVRegister();
// Takes back what GVRegister registered, which is six of the interfaces above.
// GVPSFontGeneratorInterface is outside this pair of functions, because src/fonts registers it.
void GVUnregister();

}  // namespace tovk
