/*
 * Implements the color management interface as plain functions and registers them as tables of
 * procedures. A wrapper turns whatever a function raises into an error code, so the functions
 * check their arguments simply by raising. Profiles come from the built-in table, the installed
 * profiles or a caller's bytes; two of them make a transform, which then converts pixels in one of
 * several sample formats. Objects are reference-counted: each one handed out carries a reference
 * that the receiver must release through the matching method.
 */
#include "platform/color/engine.h"

#include <lcms2.h>

#include <bit>
#include <cstring>

#include "platform/color/built_in.h"
#include "platform/color/installed.h"
#include "platform/color/unsupported.h"
#include "support/errors.h"

namespace tovk {
namespace {

using namespace color;

// Returned as an ordinary result, not raised, so callers can tell an unknown option, engine or
// settings key from umvGeneralError.
constexpr uint32_t notFound = fourCharacters("none");
constexpr uint32_t compensationOption = fourCharacters("kptc");
constexpr uint32_t chunk = 256; /* pixels that are converted at a time */

/* The functions below raise when they fail. `method<function>` wraps one for the interface: it returns
 * umvGeneralError if the function raises, and otherwise the function's result (0 for void). */
template <auto function>
struct Method;

// Takes the function's signature apart, so that `call` has the same parameters but returns
// uint32_t in every case.
template <class Result, class... Parameters, Result (*function)(Parameters...)>
struct Method<function> {
  static uint32_t call(Parameters... parameters) {
    uint32_t result = 0;
    // Whatever the kind of error, the caller sees only umvGeneralError; a partly computed result
    // is dropped.
    const BXErrorCode error = attempt([&] {
      if constexpr (std::is_void_v<Result>)
        function(parameters...);
      else
        result = function(parameters...);
    });
    return error ? umvGeneralError : result;
  }
};

template <auto function>
constexpr auto method = Method<function>::call;

/* Hands an object out with a reference that belongs to the receiver. */
template <class T>
void give(T** out, const TAVRef<T>& object) {
  // A null object raises here, so makers can pass on a failed lookup unchecked. `out` is written
  // only after the check and keeps its old value on failure.
  require(out && object);
  // The caller's own TAVRef gives up its reference when it goes out of scope, so the receiver
  // needs one of its own.
  object->AddRef();
  *out = object.get();
}

template <class T>
void reference(T* object) {
  required(object).AddRef();
}

template <class T>
void release(T* object) {
  required(object).Release();
}

/* ---- Options and engines ---- */

uint32_t getOption(uint32_t code, uint32_t* value) {
  // The code is checked before `value` is touched, so an unknown code gives notFound even with a
  // null pointer.
  if (code != compensationOption) return notFound;
  required(value) = blackPointCompensation();
  return 0;
}

uint32_t setOption(uint32_t code, uint32_t value) {
  if (code != compensationOption) return notFound;
  setBlackPointCompensation(value != 0);
  return 0;
}

void engineCount(uint32_t* count) { required(count) = 1; }

uint32_t engineInfo(uint32_t index, UMVString** name) {
  if (index != 0) return notFound;
  give(name, TAVMake<UMVString>("Built-in color engine"));
  return 0;
}

// There is only one engine to choose, so any choice is accepted and ignored.
void setEngine(uint32_t /* engine */, uint32_t /* module */) {}

/* ---- Lists of profiles ---- */

void makeProfileList(UMVProfileList** list) {
  // Built-in profiles come first and keep their codes. A built-in without a description is left
  // out, since users could not tell what it is; it can still be had by its code.
  const TAVRef<UMVProfileList> made = TAVMake<UMVProfileList>();
  for (const BuiltIn& entry : builtIns)
    if (entry.description) made->items.push_back({entry.description, entry.code});
  // An installed profile with the name of a built-in is skipped, so the name is not listed a
  // second time. The others get code 0, which means that they can be requested only by
  // description. The lookup also makes the built-in profile that it finds.
  for (const InstalledProfile& profile : installedProfiles())
    if (!builtInByDescription(profile.description)) made->items.push_back({profile.description, 0});
  give(list, made);
}

const UMVProfileList::Item& itemOf(const UMVProfileList* list, uint32_t index) {
  // Raises for a null list too, so the next line can use `list` directly. The index counts from 0
  // and must be below the count.
  require(index < required(list).items.size());
  return list->items[index];
}

void profileListCount(const UMVProfileList* list, uint32_t* count) {
  required(count) = static_cast<uint32_t>(required(list).items.size());
}

void profileListItemDescription(const UMVProfileList* list, uint32_t index, UMVString** description) {
  give(description, TAVMake<UMVString>(itemOf(list, index).description));
}

void profileListItemCode(const UMVProfileList* list, uint32_t index, uint32_t* code) {
  required(code) = itemOf(list, index).code;
}

/* ---- Profiles ---- */

/* The built-in CMYK profile is only a model of a press: an installed one of the same name is preferred. */
void profileFromDescription(UMVProfile** made, const UMVString* description) {
  const ProfileRef builtIn = builtInByDescription(required(description).text);
  // A built-in of any other space wins over an installed profile of the same name, and the
  // installed ones are not searched.
  if (builtIn && builtIn->space() != Space::cmyk) return give(made, builtIn);
  const ProfileRef installed = installedByDescription(description->text);
  // Reached with a CMYK built-in or with none. If neither source knows the name, `give` raises for
  // the null profile.
  give(made, installed ? installed : builtIn);
}

void profileFromCode(UMVProfile** made, uint32_t code) { give(made, builtInByCode(code)); }
void mainMonitorProfile(UMVProfile** made) { give(made, Profile::sRgb()); }
// Every display gets the same profile, so the display number is ignored.
void monitorProfile(UMVProfile** made, uint32_t /* display */) { mainMonitorProfile(made); }

void makeBufferProfile(UMVProfile** made, const void* data, uint32_t length) {
  require(data != nullptr);
  give(made, Profile::fromIcc({static_cast<const uint8_t*>(data), length}));
}

/* Like makeBufferProfile, but takes the length from the first four bytes of the profile's header. */
void MakeROMProfile(UMVProfile** made, const uint8_t* data) {
  // Checked here as well because the header is read before makeBufferProfile sees the pointer.
  require(data != nullptr);
  // The length is big-endian: the bytes 00 00 0C 48 give 3144. The caller must supply at least
  // that many bytes, since no other length is passed.
  makeBufferProfile(made, data, uint32_t{data[0]} << 24 | data[1] << 16 | data[2] << 8 | data[3]);
}

// Reinterprets the interface's record as the engine's own structure. bit_cast rejects a difference
// in size at compile time, but not one in field order, so the two definitions must be changed
// together.
template <class Calibration, class Record>
void makeCalibrated(UMVProfile** made, const Record* record, uint32_t /* reserved */,
                    uint32_t /* reserved2 */) {
  give(made, Profile::make(std::bit_cast<Calibration>(required(record))));
}

void profileFromJPXLabParams(UMVProfile** made, const uint8_t* depths, const uint32_t* parameters) {
  // `depths` must hold three numbers and `parameters` six. A depth out of range yields a null
  // profile, for which `give` raises.
  require(depths && parameters);
  give(made, makePictureLab(depths, parameters));
}

void profileSize(const UMVProfile* profile, uint32_t* size) {
  required(size) = static_cast<uint32_t>(required(profile).data().size());
}

// Copies the whole profile without knowing the size of `buffer`, which must hold at least the
// number of bytes that profileSize reports.
void profileData(const UMVProfile* profile, void* buffer) {
  require(profile && buffer);
  std::memcpy(buffer, profile->data().data(), profile->data().size());
}

void profileOutputCapable(const UMVProfile* profile, uint32_t* capable) {
  required(capable) = required(profile).isOutput();
}

void profileColorSpace(const UMVProfile* profile, uint32_t* code) {
  // The order must follow the enumerators of Space. Codes are four characters long, so the shorter
  // names are padded with a space.
  constexpr uint32_t codes[] = {fourCharacters("GRAY"), fourCharacters("RGB "), fourCharacters("CMYK"),
                                fourCharacters("Lab ")}; /* indexed by Space */
  required(code) = codes[static_cast<int>(required(profile).space())];
}

void profileDescription(const UMVProfile* profile, UMVString** text) {
  give(text, TAVMake<UMVString>(required(profile).description()));
}

void profilesMatch(const UMVProfile* a, const UMVProfile* b, uint32_t* same) {
  required(same) = required(a).equals(required(b));
}

void extractCSA(const UMVProfile* profile, uint32_t intent, char* buffer, uint32_t* count, uint32_t size) {
  // With a null buffer, Little CMS only reports the size needed. Clients can thus call once for
  // the size and again with a buffer.
  require(profile && profile->handle() && count);
  *count = cmsGetPostScriptCSA(nullptr, profile->handle(), intent, 0, buffer, buffer ? size : 0);
  // Little CMS reports failure as a length of 0. By then `count` has already been overwritten.
  require(*count > 0);
}

/* Baseline JPEG 2000 allows only profiles without tables: one curve for gray, or curves and a matrix for
 * RGB. For any other profile, `restricted` receives a standard replacement. */
void restrictJPEG2000(UMVProfile* profile, UMVProfile** restricted, uint32_t* isRestricted) {
  // A result of 1 means that the profile can be used as it is; `restricted` is then left
  // untouched. Otherwise gray is replaced by gray, and every other space, CMYK included, by sRGB.
  required(isRestricted) = required(profile).isSimple();
  if (!*isRestricted) give(restricted, profile->space() == Space::gray ? Profile::sGray() : Profile::sRgb());
}

/* ---- Transforms ---- */

void makeTransform(UMVTransform** made, const ProfileRef& from, const ProfileRef& to, Intent intent) {
  requireStarted(); /* transforms are kept with the thread */
  // Either profile may be the null result of a failed lookup, which ends here as an error.
  require(from && to);
  const TAVRef<UMVTransform> transform = TAVMake<UMVTransform>();
  // The spaces are kept because the apply functions need them to check layouts and to count the
  // samples of a pixel.
  transform->from = from->space();
  transform->to = to->space();
  transform->colors = Transform::get(from, to, intent);
  require(static_cast<bool>(transform->colors));
  give(made, transform);
}

void makeColorTransform(UMVTransform** made, UMVProfile* from, UMVProfile* to, uint32_t intent) {
  constexpr uint32_t lastIntent = 3;
  // Larger numbers are lowered to the last intent, so 7 is treated as 3 instead of becoming a
  // value outside the enumeration.
  makeTransform(made, from, to, static_cast<Intent>(std::min(intent, lastIntent)));
}

/* The layout code 'abc ' is a wildcard that suits every space. */
bool suitsLayout(Space space, uint32_t layout) {
  if (layout == fourCharacters("abc ") || layout == umvLayoutOf(space)) return true;
  // Spaces of three channels accept both codes. A profile from makePictureLab, for instance, is of
  // space RGB although its samples are Lab.
  return channels(space) == 3 && (layout == fourCharacters("rgb ") || layout == fourCharacters("lab "));
}

void applyTransform(const UMVTransform* transform, const void* from, void* to, uint32_t pixels,
                    uint32_t fromLayout, uint32_t toLayout) {
  // The layout codes are only checked. Samples are never reordered, so both buffers must be packed
  // in the channel order of their space.
  require(transform && suitsLayout(transform->from, fromLayout) && suitsLayout(transform->to, toLayout));
  // Null buffers are accepted when there is nothing to convert.
  require(pixels == 0 || (from && to));
  transform->colors->apply(static_cast<const uint8_t*>(from), static_cast<uint8_t*>(to), pixels);
}

// Converts 16-bit samples that may lie anywhere in memory: each chunk is gathered into a packed
// buffer, converted, and scattered to its destination.
void applyGeneral(const UMVTransform* transform, const BRSampleLayout* from, const BRSampleLayout* to,
                  uint32_t pixels) {
  const uint32_t inputs = static_cast<uint32_t>(channels(required(transform).from));
  const uint32_t outputs = static_cast<uint32_t>(channels(transform->to));
  // A layout may have more components than the space. The extra ones are neither read nor written,
  // so a fourth channel beside RGB keeps its contents.
  require(required(from).components >= inputs && required(to).components >= outputs);
  // Sized for four channels, the most that a space has here: 256 * 4 = 1024 samples each.
  uint16_t in[chunk * 4], out[chunk * 4];
  auto sample = [](const BRSampleChannel& channel, uint32_t pixel) {
    // Strides are in bytes. For interleaved RGB the bases are 0, 2 and 4 and the stride is 6, so
    // green of pixel 10 is at byte 62. Multiplying as ptrdiff_t allows steps backwards and large
    // offsets.
    return static_cast<char*>(channel.base) + static_cast<ptrdiff_t>(pixel) * channel.stride;
  };
  for (uint32_t done = 0; done < pixels; done += chunk) {
    // The last chunk may be shorter: 600 pixels are converted as 256, 256 and 88.
    const uint32_t count = std::min(chunk, pixels - done);
    // memcpy is used because base and stride need not keep the samples aligned for uint16_t.
    for (uint32_t i = 0; i < count; ++i)
      for (uint32_t c = 0; c < inputs; ++c)
        std::memcpy(&in[i * inputs + c], sample(from->channels[c], done + i), sizeof *in);
    // Tests the whole request, not the chunk: of 257 pixels, the last one still goes through
    // `apply`.
    if (pixels == 1)
      transform->colors->applyToOne(in, out);
    else
      transform->colors->apply(in, out, count);
    // Writing starts only after the whole chunk has been read, so a picture can be converted in
    // place if both layouts put each pixel at the same address.
    for (uint32_t i = 0; i < count; ++i)
      for (uint32_t c = 0; c < outputs; ++c)
        std::memcpy(sample(to->channels[c], done + i), &out[i * outputs + c], sizeof *out);
  }
}

/* ---- From 16 bits to 8 ---- */

uint32_t profileCodeOf(uint32_t spaceCode) {
  // Three spaces have a different code here than in the table of built-in profiles. Any other code
  // is passed on unchanged, and an unknown one makes makeTransform raise.
  if (spaceCode == fourCharacters("sGry")) return fourCharacters("sGra");
  if (spaceCode == fourCharacters("sYCC")) return fourCharacters("sYC8");
  if (spaceCode == fourCharacters("esYC")) return fourCharacters("esY8");
  return spaceCode;
}

void newColorSpaceConverter(uint32_t spaceCode, UMVProfile* to, UMVTransform** made) {
  makeTransform(made, builtInByCode(profileCodeOf(spaceCode)), to, Intent::relativeColorimetric);
}

void newProfileConverter(UMVProfile* from, UMVProfile* to, UMVTransform** made) {
  makeTransform(made, from, to, Intent::relativeColorimetric);
}

// Both buffers are packed. The output of each chunk goes through a 16-bit buffer, because `to` has
// room for only 8 bits a sample.
void convertDepth(const UMVTransform* transform, const uint16_t* from, uint8_t* to, uint32_t pixels) {
  const int inputs = channels(required(transform).from), outputs = channels(transform->to);
  uint16_t out[chunk * 4];
  for (uint32_t done = 0; done < pixels; done += chunk) {
    const uint32_t count = std::min(chunk, pixels - done);
    // The source position is computed anew from `done`, while `to` simply moves on from chunk to
    // chunk.
    transform->colors->apply(from + static_cast<size_t>(done) * inputs, out, count);
    // Rounds to the nearest of 256 levels, since 65535 = 255 * 257: 128 gives 0, 129 gives 1 and
    // 65535 gives 255.
    for (uint32_t i = 0; i < count * outputs; ++i) *to++ = static_cast<uint8_t>((out[i] + 128u) / 257);
  }
}

/* ---- Strings ---- */

void makeString(UMVString** made, const char* text, uint32_t /* reserved */) {
  // A null text makes an empty string.
  give(made, TAVMake<UMVString>(text ? text : ""));
}

/* Copies as much as fits, and always a terminating zero. */
void copyText(const UMVString* string, char* buffer, uint32_t /* reserved */, uint32_t size) {
  require(string && buffer && size > 0);
  // `copy` returns the number of bytes copied, which is where the zero belongs: "abcdef" with a
  // size of 4 becomes "abc".
  buffer[string->text.copy(buffer, size - 1)] = 0;
}

/* Removes the first character from `text` and returns it. Clients pass UTF-8 or Latin-1, so a byte that
 * starts no UTF-8 sequence is read as Latin-1. */
char32_t takeCharacter(std::string_view& text) {
  // The text must not be empty.
  const uint8_t first = static_cast<uint8_t>(text[0]);
  // The length follows from the first byte. Continuation bytes, and the bytes C0, C1 and F5 to FF,
  // cannot start a valid sequence and count as single characters.
  const size_t length = first < 0xC2 || first > 0xF4 ? 1 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
  constexpr char32_t last = 0x10FFFF;
  // The mask keeps the payload bits of the first byte: 1F, 0F or 07 for lengths 2, 3 and 4. The
  // value last + 1 marks text that is not a sequence, including plain ASCII and a sequence cut off
  // by the end of the text.
  char32_t character = length > 1 && length <= text.size() ? first & 0xFF >> (length + 1) : last + 1;
  // Each further byte adds six bits, so C3 A9 gives E9. A byte that is no continuation sets the
  // mark, which also ends the loop.
  for (size_t i = 1; i < length && character <= last; ++i)
    character = (text[i] & 0xC0) == 0x80 ? character << 6 | (text[i] & 0x3F) : last + 1;
  const bool isSequence = character <= last;
  // After a failed sequence only one byte is taken, so those that follow are examined afresh.
  text.remove_prefix(isSequence ? length : 1);
  return isSequence ? character : first;
}

void copyUnicode(const UMVString* string, char16_t* buffer, uint32_t /* reserved */, uint32_t size) {
  require(string && buffer && size > 0);
  for (std::string_view text = string->text; !text.empty();) {
    const char32_t character = takeCharacter(text);
    const bool isPair = character > 0xFFFF;
    // `size` counts UTF-16 units. One is held back for the final zero, so a character needs 2 free
    // units and a surrogate pair 3; a pair is never split.
    if (size < 2u + isPair) break;
    size -= 1 + isPair;
    // D7C0 is D800 less the 40 that 10000 contributes after the shift, all in hexadecimal. U+1F600
    // thus becomes D83D DE00.
    if (isPair) *buffer++ = static_cast<char16_t>(0xD7C0 + (character >> 10));
    *buffer++ = static_cast<char16_t>(isPair ? 0xDC00 + (character & 0x3FF) : character);
  }
  *buffer = 0;
}

/* ---- Settings ---- */

void makeSettings(UMVSettings** made, uint32_t /* kind */) { give(made, TAVMake<UMVSettings>()); }

// One body serves profiles and strings; the template argument selects the map. The settings keep
// their own reference, and the caller receives another.
template <class T, std::map<uint32_t, TAVRef<T>> UMVSettings::* objects>
uint32_t getObject(const UMVSettings* settings, uint32_t key, T** value) {
  if (!(required(settings).*objects).contains(key)) return notFound;
  give(value, (settings->*objects).at(key));
  return 0;
}

uint32_t getNumber(const UMVSettings* settings, uint32_t key, uint32_t* value) {
  if (!required(settings).numbers.contains(key)) return notFound;
  required(value) = settings->numbers.at(key);
  return 0;
}

/* Removes the key from all three maps first, so that it never has values of two types. */
template <auto values, class Value>
void setValue(UMVSettings* settings, uint32_t key, Value value) {
  required(settings).profiles.erase(key);
  settings->strings.erase(key);
  settings->numbers.erase(key);
  (settings->*values)[key] = value;
}

/* This engine has no format for files of settings, and so no presets. */
uint32_t loadSettings(UMVSettings** /* made */, const char* /* path */) { return umvGeneralError; }
uint32_t presetFileToName(const char* /* path */, UMVString** /* name */) { return umvGeneralError; }
uint32_t presetListItemFile(const UMVPresetList*, uint32_t /* index */, UMVString** /* path */) {
  return umvGeneralError;
}
// An empty list is a valid answer, so clients that walk the presets find a count of 0 and stop.
void makePresetList(UMVPresetList** made) { give(made, TAVMake<UMVPresetList>()); }

void presetListCount(const UMVPresetList* list, uint32_t* count) {
  require(list != nullptr);
  required(count) = 0;
}

template <auto function>
void registerMethod(const char* name, const char* procedure) {
  // The cast drops the signature, so a caller must convert the procedure back to exactly the type
  // of `call` before using it.
  TAVRegisterProcAddress(UMVInterface2::interfaceName, name, procedure,
                         reinterpret_cast<BXProcedure>(method<function>));
}

/* Only plug-ins call these methods, so they have no members in UMVInterface2. */
void registerMethodsForPlugIns() {
  registerMethod<MakeROMProfile>("MakeROMProfile", "UMV_MakeROMProfileProc2");
  registerMethod<reference<UMVProfileList>>("ReferenceProfileList", "UMV_ReferenceProfileListProc2");
  registerMethod<reference<UMVProfile>>("ReferenceProfile", "UMV_ReferenceProfileProc2");
  registerMethod<reference<UMVString>>("ReferenceString", "UMV_ReferenceStringProc2");
  registerMethod<reference<UMVTransform>>("ReferenceTransform", "UMV_ReferenceTransformProc2");
  registerMethod<reference<UMVSettings>>("ReferenceSettings", "UMV_ReferenceSettingsProc2");
  registerMethod<reference<UMVPresetList>>("ReferencePresetList", "UMV_ReferencePresetListProc2");
  UMVRegisterUnsupported();
}

}  // namespace

void UMVRegister() {
  // The initializers must stay in the order in which the interface declares its members, or the
  // code does not compile.
  TAVRegisterProcs(UMVInterface2{
      .GetOption = method<getOption>,
      .SetOption = method<setOption>,
      .EngineCount = method<engineCount>,
      .EngineInfo = method<engineInfo>,
      .SetEngine = method<setEngine>,
      .MakeProfileList = method<makeProfileList>,
      .ProfileListCount = method<profileListCount>,
      .ProfileListItemDescription = method<profileListItemDescription>,
      .ProfileListItemCode = method<profileListItemCode>,
      .UnReferenceProfileList = method<release<UMVProfileList>>,
      .ProfileFromDescription = method<profileFromDescription>,
      .ProfileFromCode = method<profileFromCode>,
      .MainMonitorProfile = method<mainMonitorProfile>,
      .MonitorProfile = method<monitorProfile>,
      .MakeBufferProfile = method<makeBufferProfile>,
      .MakeCalGray = method<makeCalibrated<CalGray, BRCalGray>>,
      .MakeCalRGB = method<makeCalibrated<CalRgb, BRCalRGB>>,
      .MakeCalLab = method<makeCalibrated<CalLab, BRCalLab>>,
      .ProfileSize = method<profileSize>,
      .ProfileData = method<profileData>,
      .ProfileOutputCapable = method<profileOutputCapable>,
      .ProfileColorSpace = method<profileColorSpace>,
      .ProfileDescription = method<profileDescription>,
      .ProfilesMatch = method<profilesMatch>,
      .UnReferenceProfile = method<release<UMVProfile>>,
      .ExtractCSA = method<extractCSA>,
      .RestrictJPEG2000 = method<restrictJPEG2000>,
      .ProfileFromJPXLabParams = method<profileFromJPXLabParams>,
      .MakeColorTransform = method<makeColorTransform>,
      .ApplyTransform = method<applyTransform>,
      .ApplyGeneral = method<applyGeneral>,
      .UnReferenceTransform = method<release<UMVTransform>>,
      .MakeString = method<makeString>,
      .StringASCII = method<copyText>,
      .StringUnicode = method<copyUnicode>,
      .StringLocalized = method<copyText>,
      .UnReferenceString = method<release<UMVString>>,
      .MakeSettings = method<makeSettings>,
      .GetSettingsProfile = method<getObject<UMVProfile, &UMVSettings::profiles>>,
      .SetSettingsProfile = method<setValue<&UMVSettings::profiles, UMVProfile*>>,
      .GetSettingsString = method<getObject<UMVString, &UMVSettings::strings>>,
      .SetSettingsString = method<setValue<&UMVSettings::strings, UMVString*>>,
      .GetSettingsUnsigned32 = method<getNumber>,
      .SetSettingsUnsigned32 = method<setValue<&UMVSettings::numbers, uint32_t>>,
      .LoadSettings = method<loadSettings>,
      .MakePresetList = method<makePresetList>,
      .PresetListCount = method<presetListCount>,
      .PresetListItemFile = method<presetListItemFile>,
      .PresetFileToName = method<presetFileToName>,
      .UnReferencePresetList = method<release<UMVPresetList>>,
      .UnReferenceSettings = method<release<UMVSettings>>,
  });
  registerMethodsForPlugIns();
  TAVRegisterProcs(UMVBitDepthConverterInterface{
      .NewColorSpaceConverter = method<newColorSpaceConverter>,
      .NewProfileConverter = method<newProfileConverter>,
      .Convert = method<convertDepth>,
  });
}

// Withdraws both interfaces by type; another one added to UMVRegister needs its own line here.
void UMVUnregister() {
  TAVUnregister<UMVInterface2>();
  TAVUnregister<UMVBitDepthConverterInterface>();
}

}  // namespace tovk
