/* Color management: profiles, the conversion of pixels between them, and color settings.
 *
 * Each call returns 0 or a four-character error code: 'gen ' for a NULL pointer, an argument out of range or
 * a missing color engine. Nothing raises, unless its comment says so. An object that a call hands out belongs
 * to the caller, who releases it with the BRUnReference call of its kind. Pass 0 for arguments named
 * `reserved`. */
#ifndef TOVK_BR_H
#define TOVK_BR_H

#include "tovk/bx.h"

typedef struct BRProfileRec* BRProfile;
typedef struct BRProfileListRec* BRProfileList;
typedef struct BRTransformRec* BRTransform;
typedef struct BRStringRec* BRString;
typedef struct BRSettingsRec* BRSettings;
typedef struct BRPresetListRec* BRPresetList;
typedef uint32_t BRError;

/* ---- Engines and installed profiles ---- */

/* Gets the number of color engines: 1 for the built-in one. */
TOVK_API BRError BREngineCount(uint32_t* count);
/* Gets the name of an engine, counted from 0. Returns 'none' for an index that has no engine. */
TOVK_API BRError BREngineInfo(uint32_t index, BRString* name);
/* Selects an engine and one of its modules. The built-in engine accepts any numbers, and stays as it is. */
TOVK_API BRError BRSetEngine(uint32_t engine, uint32_t module);

/* Lists the built-in profiles and those installed on this machine. */
TOVK_API BRError BRMakeProfileList(BRProfileList* list);
/* Gets the number of profiles in a list. */
TOVK_API BRError BRProfileListCount(BRProfileList list, uint32_t* count);
/* Gets the description of a listed profile, counted from 0, as BRProfileFromDescription takes it. */
TOVK_API BRError BRProfileListItemDescription(BRProfileList list, uint32_t index, BRString* description);
/* Gets the code of a listed profile, as BRProfileFromCode takes it; 0 for one that has none. */
TOVK_API BRError BRProfileListItemCode(BRProfileList list, uint32_t index, uint32_t* code);
/* Releases one reference to a list of profiles. */
TOVK_API BRError BRUnReferenceProfileList(BRProfileList list);

/* ---- Profiles ---- */

/* White and black points are CIE XYZ. */
typedef struct BRCalGray {
  float white[3], black[3], gamma;
} BRCalGray;
typedef struct BRCalRGB {
  float white[3], black[3], matrix[9], gamma[3]; /* `matrix`: X, Y, Z of red, of green, of blue */
} BRCalRGB;
typedef struct BRCalLab {
  float white[3], black[3], range[4]; /* `range`: lowest and highest a, lowest and highest b */
} BRCalLab;

/* Gets the built-in or installed profile that has exactly this description. */
TOVK_API BRError BRProfileFromDescription(BRProfile* profile, BRString description);
/* Gets a built-in profile by its four-character code, such as 'sRGB' or 'sGra'. */
TOVK_API BRError BRProfileFromCode(BRProfile* profile, uint32_t code);
/* Gets the profile of a display. With the built-in engine it is sRGB for every display. */
TOVK_API BRError BRMonitorProfile(BRProfile* profile, uint32_t display);
/* Makes a profile from a copy of `length` bytes of ICC data. Fails for data that is no usable profile. */
TOVK_API BRError BRMakeBufferProfile(BRProfile* profile, const void* iccData, uint32_t length);
/* Makes a profile from the parameters of a CalGray color space. Fails for numbers that describe no colors. */
TOVK_API BRError BRMakeCalGray(BRProfile* profile, const BRCalGray* parts, uint32_t reserved,
                               uint32_t reserved2);
/* Makes a profile from the parameters of a CalRGB color space. Fails for numbers that describe no colors. */
TOVK_API BRError BRMakeCalRGB(BRProfile* profile, const BRCalRGB* parts, uint32_t reserved,
                              uint32_t reserved2);
/* Makes a profile from the parameters of a Lab color space. Fails for numbers that describe no colors. */
TOVK_API BRError BRMakeCalLab(BRProfile* profile, const BRCalLab* parts, uint32_t reserved,
                              uint32_t reserved2);

/* Gets the color space of a profile: 'GRAY', 'RGB ', 'CMYK' or 'Lab '. */
TOVK_API BRError BRProfileColorSpace(BRProfile profile, uint32_t* code);
/* Gets the description of a profile. */
TOVK_API BRError BRProfileDescription(BRProfile profile, BRString* description);
/* Gets the size of a profile's ICC data, in bytes. */
TOVK_API BRError BRProfileSize(BRProfile profile, uint32_t* bytes);
/* Copies a profile's ICC data to `buffer`, which has room for as many bytes as BRProfileSize gives. */
TOVK_API BRError BRProfileData(BRProfile profile, void* buffer);
/* Gets the profile that this thread takes device colors to be in: `selector` is 0 for gray, 1 for RGB, 2 for
 * CMYK. Returns 'bPro' when there is none, and 'gen ' for a selector above 2. Raises when memory runs out. */
TOVK_API BRError BRGetWorkingSpaceProfile(int32_t selector, BRProfile* profile);
/* Chooses a working space by the description of its profile; one that begins with "Monitor RGB - " stands for
 * the monitor's. If no profile for this selector has the description, the default is chosen. Returns 'gen '
 * for another selector or a NULL description. Raises when memory runs out. */
TOVK_API BRError BRSetWorkingSpace(int32_t selector, const char* description);
/* Sets `same` to 1 when both profiles describe the same colors, and to 0 otherwise, also on failure. */
TOVK_API BRError BRProfilesMatch(BRProfile a, BRProfile b, BXBool* same);
/* Releases one reference to a profile. */
TOVK_API BRError BRUnReferenceProfile(BRProfile profile);

/* ---- Pixels ---- */

/* Makes a transform between two profiles, which may be released afterwards. `intent` is 0 for perceptual, 1
 * for relative colorimetric, 2 for saturation and 3, or any higher number, for absolute colorimetric. */
TOVK_API BRError BRMakeColorTransform(BRTransform* transform, BRProfile source, BRProfile destination,
                                      uint32_t intent);
/* Converts packed pixels of 8 bits a component. The layouts are 'rgb ', 'g8k0' for gray, 'cmyw' for CMYK,
 * 'lab ', and 'abc ' for whatever the profile has. Fails when a layout does not suit its profile. */
TOVK_API BRError BRApplyTransform(BRTransform transform, const void* source, void* destination,
                                  uint32_t pixels, uint32_t sourceLayout, uint32_t destinationLayout);
/* Releases one reference to a transform. */
TOVK_API BRError BRUnReferenceTransform(BRTransform transform);

/* ---- Strings ---- */

/* Makes a string from a copy of `text`, which is UTF-8 or Latin-1. NULL makes an empty one. */
TOVK_API BRError BRMakeString(BRString* string, const char* text, uint32_t reserved);
/* Copies the bytes of a string, cut so that they fit in `size` bytes with their terminating zero. */
TOVK_API BRError BRStringASCII(BRString string, char* buffer, uint32_t reserved, uint32_t size);
/* Copies a string as UTF-16, cut so that it fits in `size` characters with its terminating zero. */
TOVK_API BRError BRStringUnicode(BRString string, char16_t* buffer, uint32_t reserved, uint32_t size);
/* As BRStringASCII, in the user's language. The built-in engine knows only one. */
TOVK_API BRError BRStringLocalized(BRString string, char* buffer, uint32_t reserved, uint32_t size);
/* Releases one reference to a string. */
TOVK_API BRError BRUnReferenceString(BRString string);

/* ---- Settings ---- */

/* Makes an empty set of settings. `kind` is a four-character code, 'AsCs' for color settings. */
TOVK_API BRError BRMakeSettings(BRSettings* settings, uint32_t kind);
/* Reads settings from a file. The built-in engine has no such files, and always fails. */
TOVK_API BRError BRLoadSettings(BRSettings* settings, const char* path);
/* Gets the profile that is stored under a four-character key. Returns 'none' when the key holds no profile.
 */
TOVK_API BRError BRGetSettingsProfile(BRSettings settings, uint32_t key, BRProfile* profile);
/* Gets the string that is stored under a four-character key. Returns 'none' when the key holds no string. */
TOVK_API BRError BRGetSettingsString(BRSettings settings, uint32_t key, BRString* string);
/* Gets the number that is stored under a four-character key. Returns 'none' when the key holds no number. */
TOVK_API BRError BRGetSettingsUnsigned32(BRSettings settings, uint32_t key, uint32_t* value);
/* Releases one reference to a set of settings. */
TOVK_API BRError BRUnReferenceSettings(BRSettings settings);

/* Lists the files of settings that came with the machine. The built-in engine's list is empty. */
TOVK_API BRError BRMakePresetList(BRPresetList* list);
/* Gets the number of files in a list of presets. */
TOVK_API BRError BRPresetListCount(BRPresetList list, uint32_t* count);
/* Gets the path of a listed preset, counted from 0. */
TOVK_API BRError BRPresetListItemFile(BRPresetList list, uint32_t index, BRString* path);
/* Gets the name under which a preset is shown to users. The built-in engine always fails. */
TOVK_API BRError BRPresetFileToName(const char* path, BRString* name);
/* Releases one reference to a list of presets. */
TOVK_API BRError BRUnReferencePresetList(BRPresetList list);

/* ---- An engine of the client's own ----
 *
 * TOVKInitFriends (tovk/library.h) offers the methods of the color engine, under the interface name
 * "UMVInterface2". All pixels, also those that the library draws, go through four of them:
 *
 * - "MakeColorTransform", "ApplyTransform" and "UnReferenceTransform", of the types of the functions above;
 * - "ApplyGeneral", a BRApplyGeneralProc.
 *
 * A client can add to what one of them does. If it makes transforms of its own, it replaces all four. They
 * are asked for again and again, so it keeps what is costly to make. The profiles that it is given are the
 * library's; BRProfileData says what is in them. */

typedef struct BRSampleChannel {
  void* base;       /* the sample of the first pixel */
  ptrdiff_t stride; /* bytes from one pixel to the next */
} BRSampleChannel;

/* Where the 16-bit samples of each component lie. 0 is a component's lowest value, 65,535 its highest. */
typedef struct BRSampleLayout {
  uint32_t components;
  BRSampleChannel channels[64];
} BRSampleLayout;

/* "ApplyGeneral" */
typedef BRError (*BRApplyGeneralProc)(BRTransform transform, const BRSampleLayout* source,
                                      const BRSampleLayout* destination, uint32_t pixels);

#endif
