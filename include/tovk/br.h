/* Color management: profiles, the conversion of pixels between them, and color settings.
 *
 * Nothing here raises. Each call returns 0 or an error of four characters, "gen " when there is no color
 * engine. What a call makes is the caller's, and goes back through the BRUnReference call of its kind.
 * Arguments named `reserved` are 0. */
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

/* The number of color engines: one. */
TOVK_API BRError BREngineCount(uint32_t* count);
/* The name of an engine. */
TOVK_API BRError BREngineInfo(uint32_t index, BRString* name);
/* Chooses an engine. There is only one, so this changes nothing. */
TOVK_API BRError BRSetEngine(uint32_t engine, uint32_t module);

/* A list of the built-in profiles and those installed on the machine. */
TOVK_API BRError BRMakeProfileList(BRProfileList* list);
/* The number of profiles in the list. */
TOVK_API BRError BRProfileListCount(BRProfileList list, uint32_t* count);
/* The description of a profile, for BRProfileFromDescription. Indexes count from 0. */
TOVK_API BRError BRProfileListItemDescription(BRProfileList list, uint32_t index, BRString* description);
/* The code of a built-in profile, for BRProfileFromCode; 0 for an installed one. */
TOVK_API BRError BRProfileListItemCode(BRProfileList list, uint32_t index, uint32_t* code);
/* Releases a list. */
TOVK_API BRError BRUnReferenceProfileList(BRProfileList list);

/* ---- Profiles ---- */

/* White and black points are CIE XYZ. */
typedef struct BRCalGray {
  float white[3], black[3], gamma;
} BRCalGray;
typedef struct BRCalRGB {
  float white[3], black[3], matrix[9], gamma[3]; /* X Y Z of red, of green, of blue */
} BRCalRGB;
typedef struct BRCalLab {
  float white[3], black[3], range[4]; /* lowest and highest a, lowest and highest b */
} BRCalLab;

/* The built-in or installed profile with this description. */
TOVK_API BRError BRProfileFromDescription(BRProfile* profile, BRString description);
/* The built-in profile with this code. */
TOVK_API BRError BRProfileFromCode(BRProfile* profile, uint32_t code);
/* The profile of the monitor, which is always sRGB. */
TOVK_API BRError BRMonitorProfile(BRProfile* profile, uint32_t display);
/* A profile from a copy of ICC data. */
TOVK_API BRError BRMakeBufferProfile(BRProfile* profile, const void* iccData, uint32_t length);
/* A profile with the meaning of a CalGray color space. */
TOVK_API BRError BRMakeCalGray(BRProfile* profile, const BRCalGray* parts, uint32_t reserved,
                               uint32_t reserved2);
/* A profile with the meaning of a CalRGB color space. */
TOVK_API BRError BRMakeCalRGB(BRProfile* profile, const BRCalRGB* parts, uint32_t reserved,
                              uint32_t reserved2);
/* A profile with the meaning of a Lab color space. */
TOVK_API BRError BRMakeCalLab(BRProfile* profile, const BRCalLab* parts, uint32_t reserved,
                              uint32_t reserved2);

/* The profile's color space: 'GRAY', 'RGB ', 'CMYK' or 'Lab '. */
TOVK_API BRError BRProfileColorSpace(BRProfile profile, uint32_t* code);
/* The description that the profile gives of itself. */
TOVK_API BRError BRProfileDescription(BRProfile profile, BRString* description);
/* The length of the profile's ICC data. */
TOVK_API BRError BRProfileSize(BRProfile profile, uint32_t* bytes);
/* Copies the ICC data into a buffer of BRProfileSize bytes. */
TOVK_API BRError BRProfileData(BRProfile profile, void* buffer);
/* What device colors are taken to mean: 0 gray, 1 RGB, 2 CMYK. */
TOVK_API BRError BRGetWorkingSpaceProfile(int32_t selector, BRProfile* profile);
/* Chooses a working space by the description of its profile; one that begins with "Monitor RGB - " stands for
 * the monitor's. Returns 'gen ' for another selector or a NULL description. */
TOVK_API BRError BRSetWorkingSpace(int32_t selector, const char* description);
/* Whether two profiles define the same colors. */
TOVK_API BRError BRProfilesMatch(BRProfile a, BRProfile b, BXBool* same);
/* Releases a profile. */
TOVK_API BRError BRUnReferenceProfile(BRProfile profile);

/* ---- Pixels ---- */

/* Intents: 0 perceptual, 1 relative colorimetric, 2 saturation, 3 absolute colorimetric. */
TOVK_API BRError BRMakeColorTransform(BRTransform* transform, BRProfile source, BRProfile destination,
                                      uint32_t intent);
/* Packed pixels of 8 bits a component. Layouts: 'rgb ', 'g8k0' gray, 'cmyw' four inks, 'lab ', and 'abc ' for
 * whatever the profile has. */
TOVK_API BRError BRApplyTransform(BRTransform transform, const void* source, void* destination,
                                  uint32_t pixels, uint32_t sourceLayout, uint32_t destinationLayout);
/* Releases a transform. */
TOVK_API BRError BRUnReferenceTransform(BRTransform transform);

/* ---- Strings ---- */

/* A string with a copy of a zero-terminated text. */
TOVK_API BRError BRMakeString(BRString* string, const char* text, uint32_t reserved);
/* Copies the text as ASCII. `size` counts characters, the zero at the end included. */
TOVK_API BRError BRStringASCII(BRString string, char* buffer, uint32_t reserved, uint32_t size);
/* The same as UTF-16. */
TOVK_API BRError BRStringUnicode(BRString string, char16_t* buffer, uint32_t reserved, uint32_t size);
/* The same as BRStringASCII: strings have no translations. */
TOVK_API BRError BRStringLocalized(BRString string, char* buffer, uint32_t reserved, uint32_t size);
/* Releases a string. */
TOVK_API BRError BRUnReferenceString(BRString string);

/* ---- Settings ---- */

/* Empty color settings. `kind` is ignored. */
TOVK_API BRError BRMakeSettings(BRSettings* settings, uint32_t kind);
/* Always returns "gen ": files of color settings cannot be read. */
TOVK_API BRError BRLoadSettings(BRSettings* settings, const char* path);
/* The profile under a key, or an error when there is none. */
TOVK_API BRError BRGetSettingsProfile(BRSettings settings, uint32_t key, BRProfile* profile);
/* The same for a string. */
TOVK_API BRError BRGetSettingsString(BRSettings settings, uint32_t key, BRString* string);
/* The same for a number. */
TOVK_API BRError BRGetSettingsUnsigned32(BRSettings settings, uint32_t key, uint32_t* value);
/* Releases settings. */
TOVK_API BRError BRUnReferenceSettings(BRSettings settings);

/* A list of the machine's files of color settings. It is always empty. */
TOVK_API BRError BRMakePresetList(BRPresetList* list);
/* The number of presets: 0. */
TOVK_API BRError BRPresetListCount(BRPresetList list, uint32_t* count);
/* The path of a preset. Returns "gen ", since no index is valid. */
TOVK_API BRError BRPresetListItemFile(BRPresetList list, uint32_t index, BRString* path);
/* The name of a preset. Returns "gen ", since there are none. */
TOVK_API BRError BRPresetFileToName(const char* path, BRString* name);
/* Releases a list. */
TOVK_API BRError BRUnReferencePresetList(BRPresetList list);

/* ---- An engine of the client's own ----
 *
 * TOVKInitFriends (tovk/tovk.h) offers the methods of the color engine, under the interface name
 * "UMVInterface2". All pixels, also those that the library draws, go through four of them:
 *
 * - "MakeColorTransform", "ApplyTransform" and "UnReferenceTransform", of the types of the functions above;
 * - "ApplyGeneral", a BRApplyGeneralProc.
 *
 * A client can add to what one of them does. If it makes transforms of its own, it replaces all four. They
 * are asked for again and again, so it keeps what is costly to make. The profiles that it is given are the
 * library's; BRProfileData says what is in them. */

typedef struct BRSampleChannel {
  void* base;       /* of the first pixel */
  ptrdiff_t stride; /* bytes from one pixel to the next */
} BRSampleChannel;

/* Where the 16-bit samples of each component lie. They fill their range. */
typedef struct BRSampleLayout {
  uint32_t components;
  BRSampleChannel channels[64];
} BRSampleLayout;

/* "ApplyGeneral" */
typedef BRError (*BRApplyGeneralProc)(BRTransform transform, const BRSampleLayout* source,
                                      const BRSampleLayout* destination, uint32_t pixels);

#endif
