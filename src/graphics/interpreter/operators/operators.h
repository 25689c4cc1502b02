/* The operators of content streams. */
#pragma once

#include <cstdint>
#include <string_view>

namespace tovk {

/* `path` stands for a whole path with its painting operator, and occurs in compiled content only. */
enum class Operator : uint8_t {
  none,
#define OPERATOR(constant, ...) constant,
#include "graphics/interpreter/operators/operators.def"
#undef OPERATOR
};

/* Operator::none for a keyword that is no operator. */
Operator IPOperatorLookup(std::string_view keyword);
const char* operatorName(Operator op);

}  // namespace tovk
