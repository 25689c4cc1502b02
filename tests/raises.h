/* EXPECT_RAISE(code, expression): the expression ends with this error. */
#pragma once

#include <gtest/gtest.h>

#include "support/errors.h"

#define EXPECT_RAISE(expected, ...) \
  EXPECT_EQ(::tovk::attempt([&] { (void)(__VA_ARGS__); }), BXErrorCode{expected})
