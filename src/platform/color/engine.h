/* The interface of the color engine, which callers look up by name: profiles, transforms, and a small
 * store of color settings. Clients may replace some of the methods with their own (tovk/br.h).
 *
 * No method raises. Each returns 0 or a four-character error code; a null argument, for example, gives
 * 'gen '. A new object comes with one reference, which belongs to the caller. */
#pragma once

#include <map>

#include "platform/color/transform.h"
#include "platform/tav/interfaces.h"
#include "support/big_endian.h"
#include "tovk/br.h"

namespace tovk {

using UMVProfile = color::Profile;

// Zero means success, so an error code has to be nonzero. The space at the end is part of the code
// and fills it up to four characters. Compare results with this constant, not with a three-letter
// spelling.
inline constexpr uint32_t umvGeneralError = fourCharacters("gen ");

// Immutable text behind a counted object. Because nobody can change it after construction, one
// string can be shared by several holders without a copy. To change a setting's text, make a new
// string and store that in place of the old one.
struct UMVString : TAVObject {
  // The parameter is taken by value and moved, so a temporary gives up its buffer instead of being
  // copied. Inside the parentheses `text` is the parameter, not the member. `explicit` keeps a
  // plain std::string from turning into a counted object unnoticed.
  explicit UMVString(std::string text) : text(std::move(text)) {}
  // Its size() counts bytes, so it can't serve as the length for StringUnicode, which writes
  // char16_t units. An e with an acute accent takes 2 bytes here and 1 unit there; a character
  // above U+FFFF takes 4 bytes here and 2 units there.
  const std::string text; /* UTF-8 */
};

// Both interfaces below use this type: MakeColorTransform makes one for 8-bit or described
// layouts, and the bit depth converter makes one for 16-bit input. No field records which of them
// made it, so the caller has to pass it back to the matching apply or convert method.
struct UMVTransform : TAVObject {
  // Neither field has an initializer, so whoever creates a transform must set both before handing
  // it out. Passing them to umvLayoutOf gives the codes for packed 8-bit pixels on the source and
  // destination sides.
  color::Space from, to;
  // Does the actual conversion. It must have been built for the same two spaces as `from` and
  // `to`, since nothing in this struct checks that they agree.
  color::TransformRef colors;
};

// The three maps are independent, so one key may hold a profile, a string and a number at the same
// time, and setting one leaves the others alone. The getters receive const settings and therefore
// need find(), as operator[] doesn't compile on a const map. std::map does no locking, so a setter
// must not run at the same time as another call on the same settings.
struct UMVSettings : TAVObject {
  // UMVProfile is another name for color::Profile, so the profiles passed to SetSettingsProfile
  // fit here without a wrapper or conversion.
  std::map<uint32_t, color::ProfileRef> profiles;
  // Held through a counted reference, so that a stored string can outlive the reference of the
  // caller who set it.
  std::map<uint32_t, TAVRef<UMVString>> strings;
  // Zero is an ordinary value here. Whether a key is absent has to be told from the result of
  // find(), not from reading a 0.
  std::map<uint32_t, uint32_t> numbers;
};

/* The built-in and installed profiles. */
struct UMVProfileList : TAVObject {
  struct Item {
    // Kept as plain text, while ProfileListItemDescription hands out a UMVString, so a string
    // object has to be made for the caller, who then releases it. For an item whose code is 0,
    // this text is what identifies the profile to ProfileFromDescription.
    std::string description;
    // Test for 0 before passing this to ProfileFromCode. `Item item;` leaves the field unset,
    // whereas `Item{text}` sets it to 0.
    uint32_t code; /* four-character code of a built-in profile, or 0 */
  };
  // The position in this vector is the index that the ProfileListItem methods take: with 3 items,
  // 0 to 2 are valid. Check with `index < items.size()`, because `items.size() - 1` wraps around
  // to a huge number when the list is empty. Count and item queries are separate calls, so the
  // order must stay fixed once a caller has the list.
  std::vector<Item> items;
};

/* A list of predefined color settings files. Always empty in the built-in engine. */
struct UMVPresetList : TAVObject {};

/* The layout code of packed 8-bit pixels of a space, for ApplyTransform. */
constexpr uint32_t umvLayoutOf(color::Space space) {
  // The tests run in order and the last branch takes whatever is left. For cmyk the first two fail
  // and the third gives "cmyw"; lab matches none and falls through to "lab ". A space added to the
  // enumeration would also get "lab " until it has a test of its own here.
  return space == color::Space::gray   ? fourCharacters("g8k0")
         : space == color::Space::rgb  ? fourCharacters("rgb ")
         : space == color::Space::cmyk ? fourCharacters("cmyw")
                                       : fourCharacters("lab ");
}

// Each row gives a method's name, the string it is looked up by, its result type and its
// parameters. The list is expanded by passing in another macro as METHOD, so a method is declared
// by adding one row. Callers find methods by the strings, so changing one breaks them. Each row
// but the last needs its backslash, and a `//` comment inside would swallow the rows after it.
#define UMV_METHODS(METHOD)                                                                                  \
  METHOD(GetOption, "UMV_GetOptionProc2", uint32_t, uint32_t code, uint32_t* value)                          \
  METHOD(SetOption, "UMV_SetOptionProc2", uint32_t, uint32_t code, uint32_t value)                           \
  METHOD(EngineCount, "UMV_EngineCountProc2", uint32_t, uint32_t* count)                                     \
  METHOD(EngineInfo, "UMV_EngineInfoProc2", uint32_t, uint32_t index, UMVString** name)                      \
  METHOD(SetEngine, "UMV_SetEngineProc2", uint32_t, uint32_t engine, uint32_t module)                        \
  METHOD(MakeProfileList, "UMV_MakeProfileListProc2", uint32_t, UMVProfileList** list)                       \
  METHOD(ProfileListCount, "UMV_ProfileListCountProc2", uint32_t, const UMVProfileList*, uint32_t* count)    \
  METHOD(ProfileListItemDescription, "UMV_ProfileListItemDescriptionProc2", uint32_t, const UMVProfileList*, \
         uint32_t index, UMVString** description)                                                            \
  METHOD(ProfileListItemCode, "UMV_ProfileListItemCodeProc2", uint32_t, const UMVProfileList*,               \
         uint32_t index, uint32_t* code)                                                                     \
  METHOD(UnReferenceProfileList, "UMV_UnReferenceProfileListProc2", uint32_t, UMVProfileList*)               \
  METHOD(ProfileFromDescription, "UMV_ProfileFromDescriptionProc2", uint32_t, UMVProfile** made,             \
         const UMVString*)                                                                                   \
  METHOD(ProfileFromCode, "UMV_ProfileFromCodeProc2", uint32_t, UMVProfile** made, uint32_t code)            \
  METHOD(MainMonitorProfile, "UMV_MainMonitorProfileProc2", uint32_t, UMVProfile** made)                     \
  METHOD(MonitorProfile, "UMV_MonitorProfileProc2", uint32_t, UMVProfile** made, uint32_t display)           \
  METHOD(MakeBufferProfile, "UMV_MakeBufferProfileProc2", uint32_t, UMVProfile** made, const void* data,     \
         uint32_t length)                                                                                    \
  METHOD(MakeCalGray, "UMV_MakeCalGrayProc2", uint32_t, UMVProfile** made, const BRCalGray*,                 \
         uint32_t reserved, uint32_t reserved2)                                                              \
  METHOD(MakeCalRGB, "UMV_MakeCalRGBProc2", uint32_t, UMVProfile** made, const BRCalRGB*, uint32_t reserved, \
         uint32_t reserved2)                                                                                 \
  METHOD(MakeCalLab, "UMV_MakeCalLabProc2", uint32_t, UMVProfile** made, const BRCalLab*, uint32_t reserved, \
         uint32_t reserved2)                                                                                 \
  METHOD(ProfileSize, "UMV_ProfileSizeProc2", uint32_t, const UMVProfile*, uint32_t* size)                   \
  METHOD(ProfileData, "UMV_ProfileDataProc2", uint32_t, const UMVProfile*, void* buffer)                     \
  METHOD(ProfileOutputCapable, "UMV_ProfileOutputCapableProc2", uint32_t, const UMVProfile*,                 \
         uint32_t* capable)                                                                                  \
  METHOD(ProfileColorSpace, "UMV_ProfileColorSpaceProc2", uint32_t, const UMVProfile*, uint32_t* code)       \
  METHOD(ProfileDescription, "UMV_ProfileDescriptionProc2", uint32_t, const UMVProfile*, UMVString** text)   \
  METHOD(ProfilesMatch, "UMV_ProfilesMatchProc2", uint32_t, const UMVProfile*, const UMVProfile*,            \
         uint32_t* same)                                                                                     \
  METHOD(UnReferenceProfile, "UMV_UnReferenceProfileProc2", uint32_t, UMVProfile*)                           \
  METHOD(ExtractCSA, "UMV_ExtractCSAProc2", uint32_t, const UMVProfile*, uint32_t intent, char* buffer,      \
         uint32_t* count, uint32_t size)                                                                     \
  METHOD(RestrictJPEG2000, "UMV_RestrictJPEG2000Proc2", uint32_t, UMVProfile*, UMVProfile** restricted,      \
         uint32_t* isRestricted)                                                                             \
  METHOD(ProfileFromJPXLabParams, "UMV_ProfileFromJPXLabParamsProc2", uint32_t, UMVProfile** made,           \
         const uint8_t* depths, const uint32_t* rangesAndIlluminant)                                         \
  METHOD(MakeColorTransform, "UMV_MakeColorTransformProc2", uint32_t, UMVTransform** made, UMVProfile* from, \
         UMVProfile* to, uint32_t intent)                                                                    \
  METHOD(ApplyTransform, "UMV_ApplyTransformProc2", uint32_t, const UMVTransform*, const void* from,         \
         void* to, uint32_t pixels, uint32_t fromFormat, uint32_t toFormat)                                  \
  METHOD(ApplyGeneral, "UMV_ApplyGeneralProc2", uint32_t, const UMVTransform*, const BRSampleLayout* from,   \
         const BRSampleLayout* to, uint32_t pixels)                                                          \
  METHOD(UnReferenceTransform, "UMV_UnReferenceTransformProc2", uint32_t, UMVTransform*)                     \
  METHOD(MakeString, "UMV_MakeStringProc2", uint32_t, UMVString** made, const char* text, uint32_t)          \
  METHOD(StringASCII, "UMV_StringASCIIProc2", uint32_t, const UMVString*, char* buffer, uint32_t,            \
         uint32_t size)                                                                                      \
  METHOD(StringUnicode, "UMV_StringUnicodeProc2", uint32_t, const UMVString*, char16_t* buffer, uint32_t,    \
         uint32_t size)                                                                                      \
  METHOD(StringLocalized, "UMV_StringLocalizedProc2", uint32_t, const UMVString*, char* buffer,              \
         uint32_t reserved, uint32_t size)                                                                   \
  METHOD(UnReferenceString, "UMV_UnReferenceStringProc2", uint32_t, UMVString*)                              \
  METHOD(MakeSettings, "UMV_MakeSettingsProc2", uint32_t, UMVSettings** made, uint32_t kind)                 \
  METHOD(GetSettingsProfile, "UMV_GetSettingsProfileProc2", uint32_t, const UMVSettings*, uint32_t key,      \
         UMVProfile**)                                                                                       \
  METHOD(SetSettingsProfile, "UMV_SetSettingsProfileProc2", uint32_t, UMVSettings*, uint32_t key,            \
         UMVProfile*)                                                                                        \
  METHOD(GetSettingsString, "UMV_GetSettingsStringProc2", uint32_t, const UMVSettings*, uint32_t key,        \
         UMVString**)                                                                                        \
  METHOD(SetSettingsString, "UMV_SetSettingsStringProc2", uint32_t, UMVSettings*, uint32_t key, UMVString*)  \
  METHOD(GetSettingsUnsigned32, "UMV_GetSettingsUnsigned32Proc2", uint32_t, const UMVSettings*,              \
         uint32_t key, uint32_t*)                                                                            \
  METHOD(SetSettingsUnsigned32, "UMV_SetSettingsUnsigned32Proc2", uint32_t, UMVSettings*, uint32_t key,      \
         uint32_t)                                                                                           \
  METHOD(LoadSettings, "UMV_LoadSettingsProc2", uint32_t, UMVSettings** made, const char* path)              \
  METHOD(MakePresetList, "UMV_MakePresetListProc2", uint32_t, UMVPresetList** made)                          \
  METHOD(PresetListCount, "UMV_PresetListCountProc2", uint32_t, const UMVPresetList*, uint32_t* count)       \
  METHOD(PresetListItemFile, "UMV_PresetListItemFileProc2", uint32_t, const UMVPresetList*, uint32_t index,  \
         UMVString** path)                                                                                   \
  METHOD(PresetFileToName, "UMV_PresetFileToNameProc2", uint32_t, const char* path, UMVString** name)        \
  METHOD(UnReferencePresetList, "UMV_UnReferencePresetListProc2", uint32_t, UMVPresetList*)                  \
  METHOD(UnReferenceSettings, "UMV_UnReferenceSettingsProc2", uint32_t, UMVSettings*)
// UMV_METHODS is passed by name, without parentheses, so it isn't expanded until the receiving
// macro applies it to a METHOD of its own. The object types above must be declared before this
// point, since the parameter lists use them.
TAV_INTERFACE(UMVInterface2, UMV_METHODS)

/* Converts 16-bit samples (0 to 65535, native byte order) of one profile to 8-bit samples of another. */
#define UMV_BIT_DEPTH_METHODS(METHOD)                                                                     \
  METHOD(NewColorSpaceConverter, "UMVNewBitDepthConverterColorSpaceProc", uint32_t, uint32_t space,       \
         UMVProfile* to, UMVTransform** made)                                                             \
  METHOD(NewProfileConverter, "UMVNewBitDepthConverterProfileProc", uint32_t, UMVProfile* from,           \
         UMVProfile* to, UMVTransform** made)                                                             \
  METHOD(Convert, "UMVBitDepthConverterConvertProc", uint32_t, const UMVTransform*, const uint16_t* from, \
         uint8_t* to, uint32_t pixels)
TAV_INTERFACE(UMVBitDepthConverterInterface, UMV_BIT_DEPTH_METHODS)

/* Return the registered engine, which may be a client's; null if there is none. */
inline const UMVInterface2* UMVGetInterface() { return TAVGet<UMVInterface2>(); }
// The type argument alone selects which interface is looked up. Test this result for null
// separately: having found UMVInterface2 doesn't prove that the converter is registered too.
inline const UMVBitDepthConverterInterface* UMVGetBitDepthConverterInterface() {
  return TAVGet<UMVBitDepthConverterInterface>();
}

/* Register and unregister the built-in engine under both interface names. */
void UMVRegister();
// Once this has run, the two getters above can return null, so code that may still run during
// shutdown must check their results.
void UMVUnregister();

}  // namespace tovk
