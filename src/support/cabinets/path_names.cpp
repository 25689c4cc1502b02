/* File paths in cabinets. Such a value is a nested cabinet: "FS" names the file system, "DI" and "DIText"
 * hold the device-independent path, which can be saved, and "Bundle" holds the live BXPathName. */
#include <utility>

#include "support/atoms.h"
#include "support/cabinets/value.h"
#include "support/errors.h"
#include "support/files/file_system.h"

namespace tovk {
namespace {

constexpr char bundleType[] = "PathNameBundle";

struct Bundle : BXAlloc {
  BXFileSys fileSys;
  BXPathName path;
};

void BXCabPathNameBundleDestroy(void* pointer) {
  std::unique_ptr<Bundle> bundle(static_cast<Bundle*>(pointer));
  if (bundle->path && BXFileSysIsRegistered(bundle->fileSys))
    BXFileSysReleasePathName(bundle->fileSys, bundle->path);
}

/* Stores `path` under "Bundle". The cabinet then owns it, unless this raises. */
Bundle* putBundle(BXCab value, BXFileSys fileSys, BXPathName path) {
  auto bundle = std::make_unique<Bundle>();
  bundle->fileSys = fileSys;
  bundle->path = path;
  BXCabPutPointerRaw(value, "Bundle", bundleType, bundle.get(), BXCabPathNameBundleDestroy);
  return bundle.release();
}

/* Makes a path name from the stored device-independent path; null if there is none. */
BXPathName pathFromText(BXCab value, BXFileSys fileSys) {
  if (BXText text = BXCabGetText(value, "DIText")) return BXFileSysPathFromDIPathEx(fileSys, text, nullptr);
  const char* text = BXCabGetString(value, "DI");
  return text ? BXFileSysPathFromDIPath(fileSys, text, nullptr) : nullptr;
}

}  // namespace

void BXCabGetPathName(BXCab cabinet, const char* key, BXFileSys* fileSys, BXPathName* path) {
  edge([&] {
    require(fileSys && path);
    *fileSys = nullptr;
    *path = nullptr;
    BXCab value = BXCabGetCab(cabinet, key);
    auto* bundle = static_cast<Bundle*>(BXCabGetPointerRaw(value, "Bundle", bundleType));
    if (!bundle || !BXFileSysIsRegistered(bundle->fileSys)) {
      BXAtom name = BXCabGetAtom(value, "FS", BXAtomNull);
      BXFileSys named = name == BXAtomNull ? nullptr : BXFileGetFileSysByName(name);
      BXPathName made = named ? pathFromText(value, named) : nullptr;
      if (!made) return;
      bundle = putBundle(value, named, made);
    }
    *fileSys = bundle->fileSys;
    *path = bundle->path;
  });
}

}  // namespace tovk

using namespace tovk;

void BXCabPutPathName(BXCab cabinet, const char* key, BXFileSys fileSys, BXPathName path) {
  edge([&] {
    if (!path) return BXCabPutCab(cabinet, key, nullptr);
    require(cabinet != nullptr);
    BXCabValidateKey(key);
    fileSys = orDefault(fileSys);
    CabHolder value(BXCabNew());
    BXCabPutAtom(value.get(), "FS", BXFileSysGetName(fileSys));
    if (char* text = BXFileSysDIPathFromPath(fileSys, path, nullptr)) BXCabPutString(value.get(), "DI", text);
    TextHolder text(BXTextNew());
    if (BXFileSysDIPathFromPathEx(fileSys, path, nullptr, text.get()) == 0)
      BXCabPutText(value.get(), "DIText", text.release());
    Bundle* bundle = putBundle(value.get(), fileSys, nullptr);
    BXCabPutCab(cabinet, key, value.get());
    /* Only now: if the put raises, the path stays the caller's. */
    bundle->path = path;
    if (value->parent) value.release(); /* it belongs to `cabinet` now */
  });
}

void BXCabGetPathNameCopy(BXCab cabinet, const char* key, BXFileSys* fileSys, BXPathName* path) {
  edge([&] {
    BXCabGetPathName(cabinet, key, fileSys, path);
    if (*path) *path = BXFileSysCopyPathName(*fileSys, *path);
  });
}

void BXCabDetachPathName(BXCab cabinet, const char* key, BXFileSys* fileSys, BXPathName* path) {
  edge([&] {
    BXCabGetPathNameCopy(cabinet, key, fileSys, path);
    BXCabRemove(cabinet, key);
  });
}
