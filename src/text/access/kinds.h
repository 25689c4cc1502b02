#pragma once
namespace tovk { struct TextKinds {}; }
