#include "platform/color/engine.h"

#include <lcms2.h>

#include <bit>
#include <cstring>

#include "platform/color/built_in.h"
#include "platform/color/installed.h"
#include "support/errors.h"

namespace tovk {
namespace {

using namespace color;

constexpr uint32_t absent = fourCharacters("none");

/* Hands an object out with a reference of the receiver's; an error when there is none. */
template <class T>
uint32_t give(T** out, const TAVRef<T>& object) {
  if (!out || !object) return umvGeneralError;
  object->AddRef();
  *out = object.get();
  return 0;
}

/* Runs a method; nothing is raised to those who look up by name. */
template <class F>
uint32_t safely(F&& work) {
  uint32_t result = umvGeneralError;
  return attempt([&] { result = work(); }) ? umvGeneralError : result;
}

template <class T>
uint32_t find(const std::map<uint32_t, T>& in, uint32_t key, T& out) {
  const auto found = in.find(key);
  if (found == in.end()) return absent;
  out = found->second;
  return 0;
}

/* A key has one value, of one type. */
template <class T>
uint32_t store(UMVSettings* settings, std::map<uint32_t, T> UMVSettings::*where, uint32_t key, T value) {
  if (!settings) return umvGeneralError;
  return safely([&] {
    settings->profiles.erase(key), settings->strings.erase(key), settings->numbers.erase(key);
    (settings->*where)[key] = std::move(value);
    return 0;
  });
}

/* An installed profile is the real one, where ours only stands in for a press. */
ProfileRef profileOf(const std::string& description) {
  const ProfileRef own = builtInByDescription(description);
  if (own && own->space() != Space::cmyk) return own;
  const ProfileRef installed = installedByDescription(description);
  return installed ? installed : own;
}

uint32_t codeOf(Space space) {
  switch (space) {
    case Space::gray: return fourCharacters("GRAY");
    case Space::rgb: return fourCharacters("RGB ");
    case Space::cmyk: return fourCharacters("CMYK");
    default: return fourCharacters("Lab ");
  }
}

/* Takes one reference back. */
uint32_t release(TAVObject* object) {
  if (!object) return umvGeneralError;
  object->Release();
  return 0;
}

const UMVProfileList::Item* itemOf(const UMVProfileList* list, uint32_t index) {
  return list && index < list->items.size() ? &list->items[index] : nullptr;
}

/* Whether pixels of this space can lie so. "abc " is whatever the profile has. */
bool fits(uint32_t layout, Space space) {
  if (layout == fourCharacters("abc ") || layout == umvLayoutOf(space)) return true;
  return channels(space) == 3 && (layout == fourCharacters("rgb ") || layout == fourCharacters("lab "));
}

uint32_t makeTransform(UMVTransform** made, const ProfileRef& from, const ProfileRef& to, Intent intent) {
  if (!from || !to) return umvGeneralError;
  const TAVRef<UMVTransform> transform = TAVMake<UMVTransform>();
  transform->from = from->space(), transform->to = to->space();
  transform->colors = Transform::get(from, to, intent);
  return transform->colors ? give(made, transform) : umvGeneralError;
}

uint32_t applyGeneral(const UMVTransform* transform, const BRSampleLayout* from, const BRSampleLayout* to,
                      uint32_t pixels) {
  if (!transform) return umvGeneralError;
  const uint32_t inputs = static_cast<uint32_t>(channels(transform->from));
  const uint32_t outputs = static_cast<uint32_t>(channels(transform->to));
  if (from->components < inputs || to->components < outputs) return umvGeneralError;
  constexpr uint32_t chunk = 256;
  uint16_t in[chunk * 4], out[chunk * 4];
  auto sample = [](const BRSampleChannel& channel, uint32_t pixel) {
    return static_cast<char*>(channel.base) + static_cast<ptrdiff_t>(pixel) * channel.stride;
  };
  for (uint32_t done = 0; done < pixels; done += chunk) {
    const uint32_t now = std::min(chunk, pixels - done);
    for (uint32_t i = 0; i < now; ++i)
      for (uint32_t c = 0; c < inputs; ++c)
        std::memcpy(&in[i * inputs + c], sample(from->channels[c], done + i), 2);
    if (pixels == 1)
      transform->colors->applyToOne(in, out);
    else
      transform->colors->apply(in, out, now);
    for (uint32_t i = 0; i < now; ++i)
      for (uint32_t c = 0; c < outputs; ++c)
        std::memcpy(sample(to->channels[c], done + i), &out[i * outputs + c], 2);
  }
  return 0;
}

uint32_t convertDepth(const UMVTransform* transform, const uint16_t* from, uint8_t* to, uint32_t pixels) {
  if (!transform) return umvGeneralError;
  const int inputs = channels(transform->from), outputs = channels(transform->to);
  constexpr uint32_t chunk = 256;
  uint16_t out[chunk * 4];
  for (uint32_t done = 0; done < pixels; done += chunk) {
    const uint32_t now = std::min(chunk, pixels - done);
    transform->colors->apply(from + static_cast<size_t>(done) * inputs, out, now);
    for (uint32_t i = 0; i < now * outputs; ++i) *to++ = static_cast<uint8_t>((out[i] + 128u) / 257);
  }
  return 0;
}

uint32_t extractCsa(const UMVProfile* profile, uint32_t intent, char* buffer, uint32_t* count,
                    uint32_t size) {
  if (!profile || !profile->handle() || !count) return umvGeneralError;
  *count = cmsGetPostScriptCSA(nullptr, profile->handle(), intent, 0, buffer, buffer ? size : 0);
  return *count ? 0 : umvGeneralError;
}

/* What a baseline reader of JPEG 2000 can take: gray by a curve, RGB by curves and primaries. */
uint32_t restrictJpeg2000(UMVProfile* profile, UMVProfile** restricted, uint32_t* isRestricted) {
  if (!profile || !isRestricted) return umvGeneralError;
  *isRestricted = profile->isSimple();
  if (*isRestricted) return 0;
  return give(restricted, profile->space() == Space::gray ? Profile::sGray() : Profile::sRgb());
}

uint32_t codeOfSpace(uint32_t space) {
  if (space == fourCharacters("sGry")) return fourCharacters("sGra");
  if (space == fourCharacters("sYCC")) return fourCharacters("sYC8");
  if (space == fourCharacters("esYC")) return fourCharacters("esY8");
  return space;
}

/* Text as far as it fits, always ended by a zero. */
uint32_t copyText(const UMVString* string, char* buffer, uint32_t, uint32_t size) {
  if (!string || !buffer || size == 0) return umvGeneralError;
  const size_t length = std::min<size_t>(string->text.size(), size - 1);
  std::memcpy(buffer, string->text.data(), length);
  buffer[length] = 0;
  return 0;
}

/* Descriptions are ASCII, and clients' texts Latin-1 or UTF-8: what is no sound UTF-8 stands for itself. */
uint32_t copyUnicode(const UMVString* string, char16_t* buffer, uint32_t, uint32_t size) {
  if (!string || !buffer || size == 0) return umvGeneralError;
  const std::string& text = string->text;
  uint32_t out = 0;
  for (size_t i = 0; i < text.size() && out + 1 < size; ++i) {
    const uint8_t first = static_cast<uint8_t>(text[i]);
    auto follows = [&](size_t k) {
      return i + k < text.size() && (static_cast<uint8_t>(text[i + k]) & 0xC0) == 0x80;
    };
    auto bits = [&](size_t k) { return static_cast<uint8_t>(text[i + k]) & 0x3F; };
    if (first >= 0xC2 && first < 0xE0 && follows(1)) {
      buffer[out++] = static_cast<char16_t>((first & 0x1F) << 6 | bits(1)), i += 1;
    } else if (first >= 0xE0 && first < 0xF0 && follows(1) && follows(2)) {
      buffer[out++] = static_cast<char16_t>((first & 0x0F) << 12 | bits(1) << 6 | bits(2)), i += 2;
    } else {
      buffer[out++] = first;
    }
  }
  buffer[out] = 0;
  return 0;
}

}  // namespace

void UMVRegister() {
  constexpr uint32_t compensation = fourCharacters("kptc");
  TAVRegister(UMVInterface2{
      .GetOption =
          [](uint32_t code, uint32_t* value) {
            if (code != compensation) return absent;
            *value = blackPointCompensation();
            return 0u;
          },
      .SetOption =
          [](uint32_t code, uint32_t value) {
            if (code != compensation) return absent;
            setBlackPointCompensation(value != 0);
            return 0u;
          },
      .EngineCount = [](uint32_t* count) { return *count = 1, 0u; },
      .EngineInfo =
          [](uint32_t index, UMVString** name) {
            return index ? absent
                         : safely([&] { return give(name, TAVMake<UMVString>("Built-in color engine")); });
          },
      .SetEngine = [](uint32_t, uint32_t) { return 0u; },
      .MakeProfileList =
          [](UMVProfileList** list) {
            return safely([&] {
              const TAVRef<UMVProfileList> made = TAVMake<UMVProfileList>();
              for (const BuiltIn& entry : builtIns)
                if (entry.description) made->items.push_back({entry.description, entry.code});
              for (const InstalledProfile& profile : installedProfiles())
                if (!builtInByDescription(profile.description))
                  made->items.push_back({profile.description, 0});
              return give(list, made);
            });
          },
      .ProfileListCount =
          [](const UMVProfileList* list, uint32_t* count) {
            return list ? (*count = static_cast<uint32_t>(list->items.size()), 0u) : umvGeneralError;
          },
      .ProfileListItemDescription =
          [](const UMVProfileList* list, uint32_t index, UMVString** description) {
            const auto* item = itemOf(list, index);
            return item ? safely([&] { return give(description, TAVMake<UMVString>(item->description)); })
                        : umvGeneralError;
          },
      .ProfileListItemCode =
          [](const UMVProfileList* list, uint32_t index, uint32_t* code) {
            const auto* item = itemOf(list, index);
            return item ? (*code = item->code, 0u) : umvGeneralError;
          },
      .UnReferenceProfileList = [](UMVProfileList* list) { return release(list); },
      .ProfileFromDescription =
          [](UMVProfile** made, const UMVString* text) {
            return text ? safely([&] { return give(made, profileOf(text->text)); }) : umvGeneralError;
          },
      .ProfileFromCode =
          [](UMVProfile** made, uint32_t code) {
            return safely([&] { return give(made, builtInByCode(code)); });
          },
      .MainMonitorProfile =
          [](UMVProfile** made) { return safely([&] { return give(made, Profile::sRgb()); }); },
      .MakeBufferProfile =
          [](UMVProfile** made, const void* data, uint32_t length) {
            return safely([&] {
              return give(made, Profile::fromIcc({static_cast<const uint8_t*>(data), length}));
            });
          },
      .MakeCalGray =
          [](UMVProfile** made, const BRCalGray* parts, uint32_t, uint32_t) {
            return safely([&] { return give(made, Profile::make(std::bit_cast<CalGray>(*parts))); });
          },
      .MakeCalRGB =
          [](UMVProfile** made, const BRCalRGB* parts, uint32_t, uint32_t) {
            return safely([&] { return give(made, Profile::make(std::bit_cast<CalRgb>(*parts))); });
          },
      .MakeCalLab =
          [](UMVProfile** made, const BRCalLab* parts, uint32_t, uint32_t) {
            return safely([&] { return give(made, Profile::make(std::bit_cast<CalLab>(*parts))); });
          },
      .ProfileSize =
          [](const UMVProfile* profile, uint32_t* size) {
            return safely([&] {
              require(profile);
              return *size = static_cast<uint32_t>(profile->data().size()), 0u;
            });
          },
      .ProfileData =
          [](const UMVProfile* profile, void* buffer) {
            return safely([&] {
              require(profile && buffer);
              return std::memcpy(buffer, profile->data().data(), profile->data().size()), 0u;
            });
          },
      .ProfileOutputCapable =
          [](const UMVProfile* profile, uint32_t* capable) {
            return profile ? (*capable = profile->isOutput(), 0u) : umvGeneralError;
          },
      .ProfileColorSpace =
          [](const UMVProfile* profile, uint32_t* code) {
            return profile ? (*code = codeOf(profile->space()), 0u) : umvGeneralError;
          },
      .ProfileDescription =
          [](const UMVProfile* profile, UMVString** text) {
            return profile ? safely([&] { return give(text, TAVMake<UMVString>(profile->description())); })
                           : umvGeneralError;
          },
      .ProfilesMatch =
          [](const UMVProfile* a, const UMVProfile* b, uint32_t* same) {
            return safely([&] { return *same = a && b && a->equals(*b), 0u; });
          },
      .UnReferenceProfile = [](UMVProfile* profile) { return release(profile); },
      .ExtractCSA = extractCsa,
      .RestrictJPEG2000 = restrictJpeg2000,
      .ProfileFromJPXLabParams =
          [](UMVProfile** made, const uint8_t* depths, const uint32_t* parameters) {
            return safely([&] { return give(made, makePictureLab(depths, parameters)); });
          },
      .MakeColorTransform =
          [](UMVTransform** made, UMVProfile* from, UMVProfile* to, uint32_t intent) {
            return safely(
                [&] { return makeTransform(made, from, to, static_cast<Intent>(std::min(intent, 3u))); });
          },
      .ApplyTransform =
          [](const UMVTransform* transform, const void* from, void* to, uint32_t pixels, uint32_t fromFormat,
             uint32_t toFormat) {
            if (!transform || !fits(fromFormat, transform->from) || !fits(toFormat, transform->to))
              return umvGeneralError;
            return safely([&] {
              transform->colors->apply(static_cast<const uint8_t*>(from), static_cast<uint8_t*>(to), pixels);
              return 0u;
            });
          },
      .ApplyGeneral = applyGeneral,
      .UnReferenceTransform = [](UMVTransform* transform) { return release(transform); },
      .MakeString =
          [](UMVString** made, const char* text, uint32_t) {
            return safely([&] { return give(made, TAVMake<UMVString>(text ? text : "")); });
          },
      .StringASCII = copyText,
      .StringUnicode = copyUnicode,
      .UnReferenceString = [](UMVString* string) { return release(string); },
      .MakeSettings = [](UMVSettings** made,
                         uint32_t) { return safely([&] { return give(made, TAVMake<UMVSettings>()); }); },
      .GetSettingsProfile =
          [](const UMVSettings* settings, uint32_t key, UMVProfile** value) {
            ProfileRef profile;
            const uint32_t error = settings ? find(settings->profiles, key, profile) : umvGeneralError;
            return error ? error : give(value, profile);
          },
      .SetSettingsProfile =
          [](UMVSettings* settings, uint32_t key, UMVProfile* value) {
            return store(settings, &UMVSettings::profiles, key, ProfileRef(value));
          },
      .GetSettingsString =
          [](const UMVSettings* settings, uint32_t key, UMVString** value) {
            TAVRef<UMVString> string;
            const uint32_t error = settings ? find(settings->strings, key, string) : umvGeneralError;
            return error ? error : give(value, string);
          },
      .SetSettingsString =
          [](UMVSettings* settings, uint32_t key, UMVString* value) {
            return store(settings, &UMVSettings::strings, key, TAVRef<UMVString>(value));
          },
      .GetSettingsUnsigned32 =
          [](const UMVSettings* settings, uint32_t key, uint32_t* value) {
            return settings ? find(settings->numbers, key, *value) : umvGeneralError;
          },
      .SetSettingsUnsigned32 =
          [](UMVSettings* settings, uint32_t key, uint32_t value) {
            return store(settings, &UMVSettings::numbers, key, value);
          },
      .UnReferenceSettings = [](UMVSettings* settings) { return release(settings); },
  });
  TAVRegister(UMVBitDepthConverterInterface{
      .NewColorSpaceConverter =
          [](uint32_t space, UMVProfile* to, UMVTransform** made) {
            return safely([&] {
              return makeTransform(made, builtInByCode(codeOfSpace(space)), to, Intent::relativeColorimetric);
            });
          },
      .NewProfileConverter =
          [](UMVProfile* from, UMVProfile* to, UMVTransform** made) {
            return safely([&] { return makeTransform(made, from, to, Intent::relativeColorimetric); });
          },
      .Convert = convertDepth,
  });
}

void UMVUnregister() {
  TAVUnregister<UMVInterface2>();
  TAVUnregister<UMVBitDepthConverterInterface>();
}

}  // namespace tovk
