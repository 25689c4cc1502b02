#pragma once
namespace tovk {
struct TextKinds {};
}  // namespace tovk
