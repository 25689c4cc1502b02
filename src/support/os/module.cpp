/*
 * Loads shared libraries, and finds the folders of the program and of this library.
 */
#include "support/os/module.h"

#include <dlfcn.h>

#include <filesystem>

#include "support/errors.h"

namespace tovk {

Module::Module(const char* path) : handle_(dlopen(path, RTLD_NOW | RTLD_LOCAL)) {
  // Raising in the constructor means the destructor never runs with a null handle.
  require(handle_, err::internal);
}

Module::~Module() { dlclose(handle_); }

BXProcedure Module::procedure(const char* name) const {
  return reinterpret_cast<BXProcedure>(dlsym(handle_, name));
}

String executableFolder() {
  std::error_code error;
  const auto path = std::filesystem::read_symlink("/proc/self/exe", error);
  return error ? String() : String(path.parent_path().native());
}

String libraryFolder() {
  // Its address tells dladdr which loaded file to report.
  static const char inThisLibrary = 0;
  Dl_info info = {};
  if (!dladdr(&inThisLibrary, &info) || !info.dli_fname) return {};
  std::error_code error;
  const auto path = std::filesystem::canonical(info.dli_fname, error);
  // Failure gives an empty string.
  return error ? String() : String(path.parent_path().native());
}

}  // namespace tovk
