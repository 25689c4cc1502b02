/* Loading shared libraries at run time, and finding the folder of the running executable. */
#pragma once

#include "support/memory.h"

namespace tovk {

class Module : NotCopied {
 public:
  /* Loads the shared library at `path`; raises if that fails. */
  explicit Module(const char* path);
  ~Module();

  void* handle() const { return handle_; }
  BXProcedure procedure(const char* name) const; /* null if the library does not export `name` */

 private:
  void* handle_;
};

/* The folder that holds this process's executable; empty if it cannot be determined. */
String executableFolder();
/* The folder that holds the file of this library; that of the executable if it is linked statically. Empty if
 * it cannot be determined. */
String libraryFolder();

}  // namespace tovk
