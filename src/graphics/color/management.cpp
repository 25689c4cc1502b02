/* The exported color management functions. Most forward directly to the color engine. */
#include "frame/bindings/umv.h"
#include "graphics/color/color_settings.h"
#include "tovk/br.h"

namespace tovk {
namespace {

/* Casts a client's handle to the color engine object that it points to. */
template <class T, class Handle>
T* as(Handle* handle) {
  // The cast checks nothing and changes no address, so `T` has to be the engine class that stands
  // behind the handle. For an argument that returns an object, `T` is itself a pointer type:
  // `as<UMVProfile*>` turns a `BRProfile*` into a `UMVProfile**`, and the engine then writes its
  // object pointer straight into the client's variable.
  return reinterpret_cast<T*>(handle);
}

/* Compile-time check that a method of the color engine has the same parameter layout as the public C
 * function type with which a client replaces that method. */
template <class... Ours, class... Clients>
constexpr bool alike(uint32_t (*UMVInterface2::*)(Ours...), BRError (*)(Clients...)) {
  // The counts are compared first because the fold below expands both packs side by side, which
  // does not compile for packs of different length; `if constexpr` discards it in that case.
  // Parameters are alike when both or neither are pointers and their sizes agree, so `int32_t`
  // passes for `uint32_t`, but a pointer does not pass for an integer of the same size.
  if constexpr (sizeof...(Ours) != sizeof...(Clients))
    return false;
  else
    return ((std::is_pointer_v<Ours> == std::is_pointer_v<Clients> && sizeof(Ours) == sizeof(Clients)) &&
            ...);
}
// If one of these fails, a signature on one side was changed without the other, and a client's
// replacement would be called with arguments laid out differently from what it expects.
static_assert(alike(&UMVInterface2::MakeColorTransform, &BRMakeColorTransform));
static_assert(alike(&UMVInterface2::ApplyTransform, &BRApplyTransform));
// The value-initialized pointer is never called; just its type is used to deduce the parameter
// list.
static_assert(alike(&UMVInterface2::ApplyGeneral, BRApplyGeneralProc()));
static_assert(alike(&UMVInterface2::UnReferenceTransform, &BRUnReferenceTransform));

}  // namespace
}  // namespace tovk

using namespace tovk;

// A null `count` is answered here and does not reach the engine.
BRError BREngineCount(uint32_t* count) { return count ? UMVEngineCount(count) : umvGeneralError; }
BRError BREngineInfo(uint32_t index, BRString* name) { return UMVEngineInfo(index, as<UMVString*>(name)); }
BRError BRSetEngine(uint32_t engine, uint32_t module) { return UMVSetEngine(engine, module); }

BRError BRMakeProfileList(BRProfileList* list) { return UMVMakeProfileList(as<UMVProfileList*>(list)); }
BRError BRProfileListCount(BRProfileList list, uint32_t* count) {
  return UMVProfileListCount(as<UMVProfileList>(list), count);
}
BRError BRProfileListItemDescription(BRProfileList list, uint32_t index, BRString* description) {
  return UMVProfileListItemDescription(as<UMVProfileList>(list), index, as<UMVString*>(description));
}
BRError BRProfileListItemCode(BRProfileList list, uint32_t index, uint32_t* code) {
  return UMVProfileListItemCode(as<UMVProfileList>(list), index, code);
}

// `description` is a string object, not plain text; a client that has plain text makes one with
// BRMakeString first.
BRError BRProfileFromDescription(BRProfile* profile, BRString description) {
  return UMVProfileFromDescription(as<UMVProfile*>(profile), as<UMVString>(description));
}
BRError BRProfileFromCode(BRProfile* profile, uint32_t code) {
  return UMVProfileFromCode(as<UMVProfile*>(profile), code);
}
BRError BRMonitorProfile(BRProfile* profile, uint32_t display) {
  return UMVMonitorProfile(as<UMVProfile*>(profile), display);
}
BRError BRMakeBufferProfile(BRProfile* profile, const void* iccData, uint32_t length) {
  return UMVMakeBufferProfile(as<UMVProfile*>(profile), iccData, length);
}
BRError BRMakeCalGray(BRProfile* profile, const BRCalGray* parts, uint32_t reserved, uint32_t reserved2) {
  // Null `parts` are refused here, as in the two functions that follow; `profile` and the reserved
  // values are passed on as they came.
  if (!parts) return umvGeneralError;
  return UMVMakeCalGray(as<UMVProfile*>(profile), parts, reserved, reserved2);
}
BRError BRMakeCalRGB(BRProfile* profile, const BRCalRGB* parts, uint32_t reserved, uint32_t reserved2) {
  if (!parts) return umvGeneralError;
  return UMVMakeCalRGB(as<UMVProfile*>(profile), parts, reserved, reserved2);
}
BRError BRMakeCalLab(BRProfile* profile, const BRCalLab* parts, uint32_t reserved, uint32_t reserved2) {
  if (!parts) return umvGeneralError;
  return UMVMakeCalLab(as<UMVProfile*>(profile), parts, reserved, reserved2);
}

// Unlike its neighbors, this function takes its answer from the current color settings and not
// from an engine call. `*profile` is written only on success, so after an error the client's
// variable keeps its old value.
BRError BRGetWorkingSpaceProfile(int32_t selector, BRProfile* profile) {
  return edge([&]() -> BRError {
    if (selector >= workingSpaces || !profile) return umvGeneralError;
    // `space` holds a reference until the lambda returns, which keeps the profile alive while its
    // own count is raised below.
    const CQELColorSpace space = PDAcquireColorSettings()->GetWorkingSpace(selector);
    // A working space can exist without a profile, for example one made from a device family. That
    // gives a different error from the one for bad arguments, so a client can tell the two apart.
    if (!space || !space->profile) return umvBadProfile;
    space->profile->AddRef(); /* the client releases this reference */
    *profile = as<BRProfileRec>(space->profile.get());
    return 0;
  });
}

BRError BRProfileColorSpace(BRProfile profile, uint32_t* code) {
  return UMVProfileColorSpace(as<UMVProfile>(profile), code);
}
BRError BRProfileDescription(BRProfile profile, BRString* description) {
  return UMVProfileDescription(as<UMVProfile>(profile), as<UMVString*>(description));
}
BRError BRProfileSize(BRProfile profile, uint32_t* bytes) {
  return UMVProfileSize(as<UMVProfile>(profile), bytes);
}
// The call carries no buffer length, so the client has to allocate the buffer beforehand, with the
// size that BRProfileSize reports.
BRError BRProfileData(BRProfile profile, void* buffer) {
  return UMVProfileData(as<UMVProfile>(profile), buffer);
}
BRError BRProfilesMatch(BRProfile a, BRProfile b, BXBool* same) {
  if (!same) return umvGeneralError;
  uint32_t matches = 0;
  // The engine answers with a `uint32_t`, which need not have the width of the client's `BXBool`,
  // so it writes to a local first. That local starts at 0: if the engine fails without writing it,
  // `*same` becomes false. `*same` is set on failure too, so a client must look at the error
  // before it trusts a false.
  const BRError error = UMVProfilesMatch(as<UMVProfile>(a), as<UMVProfile>(b), &matches);
  *same = matches == 1;
  return error;
}

// The parameters of this function, BRApplyTransform and BRUnReferenceTransform are tied to the
// engine's method table by the assertions at the top. Changing the number or size of a parameter
// here stops the build until UMVInterface2 agrees.
BRError BRMakeColorTransform(BRTransform* transform, BRProfile source, BRProfile destination,
                             uint32_t intent) {
  return UMVMakeColorTransform(as<UMVTransform*>(transform), as<UMVProfile>(source),
                               as<UMVProfile>(destination), intent);
}
BRError BRApplyTransform(BRTransform transform, const void* source, void* destination, uint32_t pixels,
                         uint32_t sourceLayout, uint32_t destinationLayout) {
  return UMVApplyTransform(as<UMVTransform>(transform), source, destination, pixels, sourceLayout,
                           destinationLayout);
}

BRError BRMakeString(BRString* string, const char* text, uint32_t reserved) {
  return UMVMakeString(as<UMVString*>(string), text, reserved);
}
// `size` is the last argument in all three text getters, with `reserved` between it and the
// buffer; both are `uint32_t`, so the compiler does not notice when they are swapped.
BRError BRStringASCII(BRString string, char* buffer, uint32_t reserved, uint32_t size) {
  return UMVStringASCII(as<UMVString>(string), buffer, reserved, size);
}
BRError BRStringUnicode(BRString string, char16_t* buffer, uint32_t reserved, uint32_t size) {
  return UMVStringUnicode(as<UMVString>(string), buffer, reserved, size);
}
BRError BRStringLocalized(BRString string, char* buffer, uint32_t reserved, uint32_t size) {
  return UMVStringLocalized(as<UMVString>(string), buffer, reserved, size);
}

BRError BRMakeSettings(BRSettings* settings, uint32_t kind) {
  return UMVMakeSettings(as<UMVSettings*>(settings), kind);
}
BRError BRLoadSettings(BRSettings* settings, const char* path) {
  return UMVLoadSettings(as<UMVSettings*>(settings), path);
}
// The three getters take a key in the same way and differ in what they write: a profile handle, a
// string handle, or a plain number that needs no cast.
BRError BRGetSettingsProfile(BRSettings settings, uint32_t key, BRProfile* profile) {
  return UMVGetSettingsProfile(as<UMVSettings>(settings), key, as<UMVProfile*>(profile));
}
BRError BRGetSettingsString(BRSettings settings, uint32_t key, BRString* string) {
  return UMVGetSettingsString(as<UMVSettings>(settings), key, as<UMVString*>(string));
}
BRError BRGetSettingsUnsigned32(BRSettings settings, uint32_t key, uint32_t* value) {
  return UMVGetSettingsUnsigned32(as<UMVSettings>(settings), key, value);
}

BRError BRMakePresetList(BRPresetList* list) {
  return list ? UMVMakePresetList(as<UMVPresetList*>(list)) : umvGeneralError;
}
BRError BRPresetListCount(BRPresetList list, uint32_t* count) {
  return UMVPresetListCount(as<UMVPresetList>(list), count);
}
BRError BRPresetListItemFile(BRPresetList list, uint32_t index, BRString* path) {
  return UMVPresetListItemFile(as<UMVPresetList>(list), index, as<UMVString*>(path));
}
// `path` is plain text, while BRPresetListItemFile returns a path as a string object. A client
// that goes from one to the other has to extract the text in between.
BRError BRPresetFileToName(const char* path, BRString* name) {
  return UMVPresetFileToName(path, as<UMVString*>(name));
}

// There is one release function for each kind of object because the cast depends on the handle's
// type. A handle has to go to the function of its own kind.
BRError BRUnReferencePresetList(BRPresetList list) {
  return UMVUnReferencePresetList(as<UMVPresetList>(list));
}
BRError BRUnReferenceProfileList(BRProfileList list) {
  return UMVUnReferenceProfileList(as<UMVProfileList>(list));
}
BRError BRUnReferenceProfile(BRProfile profile) { return UMVUnReferenceProfile(as<UMVProfile>(profile)); }
BRError BRUnReferenceTransform(BRTransform transform) {
  return UMVUnReferenceTransform(as<UMVTransform>(transform));
}
BRError BRUnReferenceString(BRString string) { return UMVUnReferenceString(as<UMVString>(string)); }
BRError BRUnReferenceSettings(BRSettings settings) {
  return UMVUnReferenceSettings(as<UMVSettings>(settings));
}
