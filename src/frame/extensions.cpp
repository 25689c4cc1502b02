#include "frame/extensions.h"

#include <algorithm>
#include <filesystem>

#include "frame/function_tables.h"
#include "frame/start_record.h"
#include "support/atoms.h"
#include "support/errors.h"
#include "support/extensions/extension_unload.h"
#include "support/os/module.h"
#include "support/strings.h"
#include "support/thread_block.h"
#include "tovk/plugin.h"

struct BXExtensionRec : tovk::BXAlloc {
  tovk::String fileName;
  /* The plug-in's shared library; null in the record of this library itself. */
  std::unique_ptr<tovk::Module> module;
  BXAtom name = BXAtomNull;
  bool dead = false; /* the plug-in has been unloaded */
  BXExtensionHandshakeData handshake = {};
};

namespace tovk {

struct ExtensionState : BXAlloc {
  Vector<std::unique_ptr<BXExtensionRec>> all; /* the record of the library itself, then the plug-ins */
};

namespace {

constexpr char folderName[] = "pdfplug_ins";
constexpr char ending[] = ".ppi";
/* File of the plug-in that starts before all others, and stops after them. */
constexpr char firstPlugIn[] = "tovkibpi.ppi";

enum Phase : int32_t { kHandshake, kFirstPhase, kSecondPhase, kThirdPhase, kUnload };

/* Appends a record to the thread's list of extensions. */
void BXExtensionNew(std::string_view fileName, std::unique_ptr<Module> module) {
  auto extension = std::make_unique<BXExtensionRec>();
  extension->fileName = fileName;
  extension->module = std::move(module);
  block().extensions->all.push_back(std::move(extension));
}

/* The module stays loaded until BXExtensionMgrTerm: what the plug-in registered without naming an owner, and
 * the file systems of files that are still open, may be called until then. */
void BXExtensionUnload(BXExtensionRec& extension) {
  if (extension.handshake.unload) ignoreErrors([&] { extension.handshake.unload(); });
  extension.dead = true;
  HFTClientUnload(&extension);
  extensionUnloads(&extension);
}

/* Runs one start-up or unload step of a plug-in. HFT servers created and HFT entries replaced during the
 * step belong to that plug-in. A failure is reported to the client and unloads the plug-in. */
template <class Step>
void runStep(BXExtensionRec& extension, Phase phase, Step step) {
  const BXExtensionPhaseReporter& reporter = startRecord().plugInReporter;
  const BXErrorCode error = attempt([&] {
    if (reporter.before) reporter.before(&extension, phase, reporter.clientData);
    const PlugInScope scope(&extension);
    step();
  });
  if (!error) return;
  if (reporter.failed) ignoreErrors([&] { reporter.failed(&extension, phase, error, reporter.clientData); });
  if (!extension.dead) BXExtensionUnload(extension);
}

template <class Visit>
void forLivingPlugIns(Visit visit) {
  for (const auto& extension : block().extensions->all)
    if (extension->module && !extension->dead) visit(*extension);
}

void checkName(BXAtom name) {
  if (name == BXAtomNull) return;
  forLivingPlugIns([&](const BXExtensionRec& other) { require(other.name != name, err::plugInNameTaken); });
}

void BXExtensionHandshake(BXExtensionRec& extension) {
  const auto plugInMain = reinterpret_cast<decltype(&PlugInMain)>(extension.module->procedure("PlugInMain"));
  const BXPlugInModule module = {nullptr, extension.module->handle()};
  uint32_t version = 0;
  BXPlugInSetupProc setup = nullptr;
  require(plugInMain(kBXPlugInVersion, &version, &setup, &module), err::plugInLoadFailed);
  require(version == kBXPlugInVersion, err::plugInIncompatible);

  BXExtensionSetupData setupData = {version, &extension, TOVKGetCoreHFT(), nullptr};
  require(setup && setup(version, &setupData), err::plugInIncompatible);
  require(setupData.handshake, err::plugInLoadFailed);

  BXExtensionHandshakeData handshake = {version, atoms::Host, BXAtomNull, nullptr, nullptr, nullptr, nullptr};
  require(setupData.handshake(version, &handshake), err::plugInIncompatible);
  checkName(handshake.name);
  extension.name = handshake.name;
  extension.handshake = handshake;
}

void runPhase(BXExtensionRec& extension, Phase phase) {
  BXBool (*const procedures[])(void) = {nullptr, extension.handshake.firstPhase,
                                        extension.handshake.secondPhase, extension.handshake.thirdPhase};
  if (procedures[phase])
    runStep(extension, phase, [&] { require(procedures[phase](), err::plugInInitFailed); });
}

/* Runs the handshake of every plug-in, and then each start-up phase of every plug-in. */
void BXExtensionMgrInitExtensions() {
  forLivingPlugIns(
      [](BXExtensionRec& each) { runStep(each, kHandshake, [&] { BXExtensionHandshake(each); }); });
  for (Phase phase : {kFirstPhase, kSecondPhase, kThirdPhase})
    forLivingPlugIns([&](BXExtensionRec& each) { runPhase(each, phase); });
}

/* Loads one plug-in file. A file that cannot be loaded, or is not a plug-in, is skipped. */
void PlugInLoad(const std::filesystem::path& path) {
  ignoreErrors([&] {
    if (BXstricmp(path.extension().c_str(), ending) != 0) return;
    auto module = std::make_unique<Module>(path.c_str());
    if (module->procedure("PlugInMain")) BXExtensionNew(path.filename().native(), std::move(module));
  });
}

/* Loads the plug-ins in `folder` and, at `depth` 0, those in its direct subfolders. */
void PlugInScanFolder(const std::filesystem::path& folder, int depth) {
  std::error_code error;
  for (std::filesystem::directory_iterator item(folder, error), end; !error && item != end;
       item.increment(error)) {
    std::error_code unknown;
    if (item->is_regular_file(unknown)) PlugInLoad(item->path());
    if (item->is_directory(unknown) && depth == 0) PlugInScanFolder(item->path(), depth + 1);
  }
}

bool comesFirst(const BXExtensionRec& extension) {
  return BXstricmp(extension.fileName.c_str(), firstPlugIn) == 0;
}

bool comesBefore(const std::unique_ptr<BXExtensionRec>& a, const std::unique_ptr<BXExtensionRec>& b) {
  if (comesFirst(*a) != comesFirst(*b)) return comesFirst(*a);
  return BXstricmp(a->fileName.c_str(), b->fileName.c_str()) < 0;
}

}  // namespace

BXExtension BXGetCurrentExtension() { return block().extensions->all.front().get(); }

void BXExtensionMgrInit() {
  block().extensions = new ExtensionState;
  BXExtensionNew("Host", nullptr);
}

void BXExtensionMgrTerm() {
  delete block().extensions;
  block().extensions = nullptr;
}

void PlugInLoadAll() {
  const String folder = executableFolder();
  if (folder.empty()) return;
  auto& all = block().extensions->all;
  PlugInScanFolder(std::filesystem::path(folder) / folderName, 0);
  std::stable_sort(all.begin() + 1, all.end(), comesBefore);
  BXExtensionMgrInitExtensions();
}

void PlugInUnloadAll() {
  for (bool last : {false, true})
    forLivingPlugIns([&](BXExtensionRec& each) {
      if (comesFirst(each) == last) runStep(each, kUnload, [&] { BXExtensionUnload(each); });
    });
}

}  // namespace tovk

using namespace tovk;

BXExtension BXEnumExtensions(BXExtensionEnumProc procedure, void* clientData, BXBool onlyLiving) {
  return edge([&]() -> BXExtension {
    require(procedure);
    const auto& all = block().extensions->all;
    for (size_t i = 1; i < all.size(); ++i) {
      if (onlyLiving && all[i]->dead) continue;
      if (!procedure(all[i].get(), clientData)) return all[i].get();
    }
    return nullptr;
  });
}

int32_t BXExtensionGetName(BXExtension extension, char* buffer, int32_t size) {
  if (!extension) return 0;
  if (buffer && size > 0) BXstrnzcpy(buffer, extension->fileName.c_str(), static_cast<size_t>(size));
  return static_cast<int32_t>(extension->fileName.size());
}

BXAtom BXExtensionGetNameAtom(BXExtension extension) {
  return extension && extension->name ? extension->name : BXAtomNull;
}

BXProcedure BXCallbackCreate(BXExtension, BXProcedure procedure) { return procedure; }

void BXCallbackDestroy(BXProcedure) {}
