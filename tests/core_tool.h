/* service(selector, function): the function, found in the table of functions that plug-ins use. */
#pragma once

#include <gtest/gtest.h>

#include "support/atoms.h"
#include "tovk/bx/extensions.h"

/* Expects `function` in its place in the CoreTool table, and returns it. */
template <class F>
F* service(int32_t selector, F* function) {
  EXPECT_EQ(BXGetHFTByNameAndVersion(BXAtomFromString("CoreTool"), 0)[selector],
            reinterpret_cast<BXProcedure>(function));
  return function;
}
