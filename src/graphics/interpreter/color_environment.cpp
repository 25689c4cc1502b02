/*
 * Decides for gray, RGB and CMYK device colors which color space and profile they use, and in
 * which space transparency is blended. IPMachineSetupColorEnvironment starts from the inherited
 * environment, or has ProfileChooser fill a new one, lays the content's default spaces over it,
 * then chooses the blend space and sends the profiles to the port. An environment in the execution
 * context is replaced, not modified, because nested contents may share it. ColorEngineScope
 * separately holds the engine's black point compensation for the length of a run.
 */
#include "graphics/interpreter/color_environment.h"

#include "document/preferences.h"
#include "frame/bindings/qel_records.h"
#include "graphics/color/color_state.h"
#include "graphics/color/monitor.h"
#include "graphics/interpreter/machine.h"
#include "graphics/interpreter/print_port.h"
#include "graphics/resources/damage.h"
#include "objects/type_tests.h"
#include "tovk/pd/preferences.h"

namespace tovk {
namespace {

constexpr uint32_t compensationOption = fourCharacters("kptc");

/* The names that belong to each device color family, indexed by WorkingSpace (gray, RGB, CMYK). */
constexpr struct {
  BXAtom defaultName;
  // Names the cache entry that dropStaleWorkingSpaces removes.
  BXAtom workingName;
  const char* portOption;
} familyNames[workingSpaces] = {{atoms::DefaultGray, atoms::__WorkingGray, "QELCCODefaultGrayProfile"},
                                {atoms::DefaultRGB, atoms::__WorkingRGB, "QELCCODefaultRGBProfile"},
                                {atoms::DefaultCMYK, atoms::__WorkingCMYK, "QELCCODefaultCMYKProfile"}};

/* Output condition identifiers, and the descriptions of the profiles that stand for them. */
constexpr std::pair<std::string_view, const char*> outputConditions[] = {
    {"CGATS TR 001", "U.S. Web Coated (SWOP) v2"},
    {"OF COM PO P1 F60", "Euroscale Coated v2"},
    {"OF COM PO P2 F60", "Euroscale Coated v2"},
    {"OF COM PO P3 F60", "Euroscale Coated v2"},
    {"OF COM PO-P3 F60", "Euroscale Coated v2"},
    {"OF COM PO P4 F60", "Euroscale Uncoated v2"},
    {"OF COM NE P1 F60", "U.S. Sheetfed Coated v2"},
    {"OF COM NE P2 F60", "U.S. Sheetfed Coated v2"},
    {"OF COM NE P3 F60", "U.S. Web Coated (SWOP) v2"},
    {"OF COM NE P4 F60", "U.S. Web Uncoated v2"},
    {"Ifra_NP_40lcm_neg+CTP_05.00", "U.S. Web Uncoated v2"},
    {"Ifra_NP_40lcm_neg+CTP", "U.S. Web Uncoated v2"},
    {"FOGRA27", "Europe ISO Coated FOGRA27"},
    {"FOGRA1", "Euroscale Coated v2"},
    {"FOGRA4", "Euroscale Uncoated v2"},
    {"JC200103", "Japan Color 2001 Coated"},
    {"JC200104", "Japan Color 2001 Uncoated"},
    {"JCN2002", "Japan Color 2002 Newspaper"}};

// The identifier must match a table entry exactly: "FOGRA27" has a profile description, "FOGRA27L"
// has none. A space that is found is cached under the identifier. A failure is not cached, so the
// next call searches again.
Resource<ColorSpace> spaceOfCondition(KelObj identifier) {
  const CacheKey key = CacheKeyInit(identifier, ColorSpace::kind);
  if (CachedRes* known = CachedResLookup(key)) return Resource<ColorSpace>(static_cast<ColorSpace*>(known));
  for (const auto& [condition, description] : outputConditions) {
    if (condition != stringBytes(identifier)) continue;
    const Resource<ColorSpace> space = ColorSpaceFromProfile(profileFromDescription(description));
    if (space) CachedResInsert(key, *space);
    return space;
  }
  return {};
}

// The flag is cleared only after the entries of all three families are gone, so later runs skip
// the work until the settings change again.
void dropStaleWorkingSpaces() {
  if (!PDGetColorSettingsChanged()) return;
  for (const auto& names : familyNames)
    CachedResRemove(CacheKeyInit(KelNewName(nullptr, false, names.workingName), ColorSpace::kind));
  PDSetColorSettingsChanged(false);
}

CQELColorSpace workingSpace(int32_t selector) { return PDAcquireColorSettings()->GetWorkingSpace(selector); }

/* Chooses the profile of each device color family, for use where no DefaultGray, DefaultRGB or DefaultCMYK
 * resource applies. */
class ProfileChooser {
 public:
  explicit ProfileChooser(const IPMachine& machine) : settings_(machine.settings) {
    if (settings_.keepBlendingFamily)
      if (const CQELColorSpace space = PortBlendSpace(machine.drawingContext.port))
        blendFamily = space->family;
    if (PDAcquireColorSettings()->GetUseOutputIntents())
      if (const Resource<ColorSpace> intent = outputIntentOf(machine.document())) intent_ = intent->space;
    if (onPrinterPath()) printer_ = IPMachineGetCMYKSpace(machine);
  }

  // The preferences come first and can turn profiles off for a single family, by its number of
  // components. An empty result means conversion by the device formulas.
  CQELColorProfile profileOf(int32_t family) const {
    const int32_t components = componentsOf(family);
    if (settings_.ignoreWorkingSpaces || PDPrefGetUseDefaultWorkingSpace(components) ||
        PDPrefGetSuppressICCSpaces(components))
      return {};
    const CQELColorSpace space = spaceOf(family);
    return space ? space->profile : CQELColorProfile();
  }

 private:
  bool onPrinterPath() const { return settings_.printing && settings_.usePrinterProfile; }

  /* Whether device colors of `family` are interpreted through the output intent or a working space. */
  bool IPMachineColorCheck(int32_t family) const {
    // With keepBlendingFamily, the port's own family is left alone: for a CMYK port, gray and RGB
    // pass and CMYK does not. Without it, RGB and CMYK pass on screen, and no family passes in
    // printing.
    return settings_.keepBlendingFamily ? blendFamily != family
                                        : !settings_.printing && family != workingGray;
  }

  CQELColorSpace spaceOf(int32_t family) const {
    // A space serves only its own family, so a CMYK output intent never supplies the profile for
    // RGB.
    const auto suits = [&](const CQELColorSpace& space) {
      return space && space->profile && static_cast<int32_t>(space->family) == family;
    };
    // Off the printer path such a family gets no profile. On it, the printer's space is used if it
    // suits; if it is empty or of another family, the working space takes its place.
    if (!IPMachineColorCheck(family))
      return !onPrinterPath() ? CQELColorSpace() : suits(printer_) ? printer_ : workingSpace(family);
    // The output intent is tried before the gray exception below, so a gray intent applies to
    // DeviceGray even in printing.
    if (suits(intent_)) return intent_;
    /* For printing and overprint preview, DeviceGray is the black ink and gets no profile. */
    if (family == workingGray && (settings_.printing || settings_.overprintPreview)) return {};
    return workingSpace(family);
  }

  // A reference into the machine, which must outlive the chooser.
  const RunSettings& settings_;
  int32_t blendFamily = workingCMYK; /* of the space that the port renders in */
  CQELColorSpace intent_, printer_;
};

ColorEnvironment makeEnvironment(const IPMachine& machine) {
  ColorEnvironment environment;
  for (int32_t family = 0; family < workingSpaces; ++family)
    environment.families[family].selected = deviceColorSpace(componentsOf(family));
  // Without drawing, the device spaces are still selected, but the profiles stay empty and the
  // color settings are not consulted.
  if (!machine.draws()) return environment;
  // Stale entries must go before the chooser asks for any working space.
  dropStaleWorkingSpaces();
  const ProfileChooser chooser(machine);
  for (int32_t family = 0; family < workingSpaces; ++family)
    environment.families[family].profile = chooser.profileOf(family);
  return environment;
}

/* Applies a DefaultGray, DefaultRGB or DefaultCMYK resource. One that is damaged, is Lab or Indexed, or
 * has the wrong number of components is ignored. */
void applyDefaultSpace(KelObj object, int32_t selector, ColorEnvironment::Family& family) {
  const int32_t components = componentsOf(selector);
  Resource<ColorSpace> space;
  // Damage leaves `space` empty, which the next test treats like a missing resource, so the run
  // goes on.
  unlessDamaged([&] { space = Resource<ColorSpace>(object); });
  if (!space || space->components() != components || space->Family() == atoms::Lab ||
      space->Family() == atoms::Indexed || PDPrefGetSuppressICCSpaces(components))
    return;
  // A default space without a profile still has an effect: it clears the family's profile and puts
  // the plain device space back, even where an outer content had set a default.
  family.profile = space->space->profile;
  family.usesDefault = static_cast<bool>(family.profile);
  family.selected = family.usesDefault ? space : deviceColorSpace(components);
}

/* Enters the source profile for device colors of `family`, which may be empty, into a port's options. */
void IPPutColorSpaceOption(qel::Dictionary& options, int32_t family, const CQELColorProfile& profile) {
  options.Set(familyNames[family].portOption, {profile});
}

void sendConvertOptions(const ColorEnvironment& environment, graphics::Port& port) {
  const CQELDictionary options = QELNewDictionaryWrapped();
  if (!options) return;
  for (int32_t family = 0; family < workingSpaces; ++family)
    IPPutColorSpaceOption(*options, family, environment.families[family].profile);
  port.SetColorConvertOptions(options);
}

void chooseBlendSpace(IPMachine& machine, KelObj owner) {
  IPExecContext& context = machine.execContext();
  const KelObj group = dictOf(owner, atoms::Group);
  const CQELColorSpace given =
      nameOf(group, atoms::S) == atoms::Transparency ? readBlendingSpace(group) : CQELColorSpace();
  if (given) {
    // readBlendingSpace admits only gray, RGB and CMYK, so the family is a valid index here.
    const ColorEnvironment::Family& family = context.colors->families[given->family];
    // A device space has no profile of its own, so it gets the meaning that device colors have in
    // this content: the default space if there is one, else the working space.
    context.blendSpace = given->profile       ? given
                         : family.usesDefault ? family.selected->space
                                              : workingSpace(given->family);
    // Makes IPMachineGetCMYKSpace prefer this space to the output intent.
    context.blendSpaceFromGroup = true;
  } else if (!context.blendSpace) {
    // Reached only if no blend space was inherited. The output intent comes first, then the CMYK
    // working space for overprint preview, then the port's own space.
    context.blendSpace = machine.outputIntentSpace           ? machine.outputIntentSpace
                         : machine.settings.overprintPreview ? workingSpace(workingCMYK)
                                                             : PortBlendSpace(machine.drawingContext.port);
  }
}

}  // namespace

void IPMachineSetupColorEnvironment(IPMachine& machine, KelObj owner) {
  IPExecContext& context = machine.execContext();
  // Stays empty while the inherited environment can be kept. The first default space that is found
  // makes a copy, and later ones change the same copy.
  std::optional<ColorEnvironment> changed;
  if (!context.colors) changed = makeEnvironment(machine);
  const KelObj csDict = machine.draws() ? dictOf(context.resources, atoms::ColorSpace) : kelNullObj;
  for (int32_t family = 0; family < workingSpaces; ++family) {
    const KelObj object = entryOf(csDict, familyNames[family].defaultName);
    if (isNull(object)) continue;
    if (!changed) changed = *context.colors;
    applyDefaultSpace(object, family, changed->families[family]);
  }
  // Must be stored before chooseBlendSpace, which reads context.colors.
  if (changed)
    context.colors = std::allocate_shared<ColorEnvironment>(Allocator<ColorEnvironment>(), *changed);
  if (!machine.draws()) return;
  chooseBlendSpace(machine, owner);
  // A nested content without default spaces sends nothing; one with only a DefaultRGB sends the
  // profiles of all three families again. The outermost content always sends.
  if (changed || !context.outer) sendConvertOptions(*context.colors, machine.port());
}

// The result need not be CMYK, since a group may have chosen gray or RGB; ProfileChooser therefore
// checks the family before using it.
CQELColorSpace IPMachineGetCMYKSpace(const IPMachine& machine) {
  const IPExecContext& context = machine.execContext();
  return machine.outputIntentSpace && !context.blendSpaceFromGroup ? machine.outputIntentSpace
                                                                   : context.blendSpace;
}

CQELColorSpace readBlendingSpace(KelObj group) {
  const KelObj object = entryOf(group, atoms::CS);
  // A missing entry is no error, so it returns before `expect` can report one.
  if (isNull(object)) return {};
  Resource<ColorSpace> resource;
  unlessDamaged([&] { resource = Resource<ColorSpace>(object); });
  const CQELColorSpace space = resource ? resource->space : CQELColorSpace();
  // Colors are converted into a blending space as well as out of it, so an ICC profile must also
  // work as a destination. A damaged entry leaves `space` empty and is reported like an unsuitable
  // one.
  const bool blends = space && space->family <= qel::ColorSpace::cmyk &&
                      (resource->Family() != atoms::ICCBased || ProfileIsOutputCapable(space));
  return expect(blends, err::invalidTransparencyGroup) ? space : CQELColorSpace();
}

CQELColorSpace PortBlendSpace(const CQELPort& port) {
  // A raster port renders in the space of its first image. If it has no image, the tests below go
  // on.
  if (const CQELRasterPort raster = QELPortAs<qel::RasterPort>(port))
    if (const CQELImage image = raster->GetImage(0)) return image->parts.space;
  CQELColorSpace space;
  if (const auto printer = QELPortAs<PrintPort>(port))
    space = printer->conversionSpace();
  else if (const auto flattener = QELPortAs<qel::FlatteningPort>(port))
    space = flattener->GetCompositeColorSpace();
  else
    return GetMonitorColorSpace();
  // Only a printer or flattening port that names no space gets this CMYK fallback.
  return space ? space : QELNewBaseColorSpace(qel::ColorSpace::cmyk, calibratedSpaceFlags);
}

Resource<ColorSpace> outputIntentOf(KelDoc doc) {
  Resource<ColorSpace> space;
  // Damage ends the search and leaves the result empty; a damaged profile does not fall back to
  // the condition identifier.
  unlessDamaged([&] {
    for (KelObj intent : elementsOf(entryOf(KelDocGetRoot(doc), atoms::OutputIntents))) {
      const BXAtom subtype = nameOf(intent, atoms::S);
      /* GTS_PDFA1 is the name for all parts of PDF/A. */
      if (subtype != atoms::GTS_PDFX && subtype != atoms::GTS_PDFA && atomText(subtype) != "GTS_PDFA1")
        continue;
      const KelObj profile = entryOf(intent, atoms::DestOutputProfile, KelTypeStream);
      const KelObj condition = entryOf(intent, atoms::OutputConditionIdentifier, KelTypeString);
      if (!isNull(profile))
        space = Resource<ColorSpace>(profile);
      else if (!isNull(condition))
        space = spaceOfCondition(condition);
      // The first intent with an accepted subtype decides, even if it gave no space; later intents
      // are not tried. This leaves the lambda, not the function.
      return;
    }
  });
  return space;
}

ColorEngineScope::ColorEngineScope(const IPMachine& machine) {
  // The saved option stays empty, so the destructor changes nothing either.
  if (!machine.draws()) return;
  const std::shared_ptr<ColorSettingsObj> settings = PDAcquireColorSettings();
  ColorSettingsState& state = colorState();
  uint32_t engine = state.engine, module = state.engineModule;
  settings->GetEngineSelection(&engine, &module);
  // The engine is switched only when the selection differs from the recorded state, and the
  // destructor does not switch it back.
  if (engine != state.engine || module != state.engineModule) UMVSetEngine(engine, module);
  state.engine = engine;
  state.engineModule = module;
  // Read before it is overwritten below; the 1 is what would be restored if the call wrote
  // nothing.
  UMVGetOption(compensationOption, &savedColourOption.emplace(1));
  const bool printing = machine.settings.printing || machine.settings.usePrinterProfile;
  // On screen compensation is always on; only for printing or a printer profile does the setting
  // decide.
  UMVSetOption(compensationOption, !printing || settings->GetBlackPointCompensation());
}

ColorEngineScope::~ColorEngineScope() {
  // Nested scopes must end in reverse order, or an inner run's value would remain.
  if (savedColourOption) UMVSetOption(compensationOption, *savedColourOption);
}

}  // namespace tovk
