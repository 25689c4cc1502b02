/* Shared objects that are loaded while the program runs, and the place of the program itself. */
#pragma once

#include "support/memory.h"

namespace tovk {

class Module {
 public:
  /* Raises when the file is no shared object that can be loaded. */
  explicit Module(const char* path);
  ~Module();
  Module(const Module&) = delete;
  Module& operator=(const Module&) = delete;

  void* handle() const { return handle_; }
  BXProcedure procedure(const char* name) const; /* null when it exports no such name */

 private:
  void* handle_;
};

/* The folder of the program that this process runs; empty when it cannot be told. */
String executableFolder();

}  // namespace tovk
