#include "support/error_texts.h"

#include "support/memory.h"
#include "support/strings.h"
#include "support/text/host_encodings.h"
#include "support/text/text.h"
#include "support/thread_block.h"

namespace tovk {

struct ErrorTextState : BXAlloc {
  BXErrorStringProc procedure = TOVKErrorToString;
  Vector<String> registered;
  /* The codes that BXRaiseWithText registered, by severity and text. */
  Map<std::pair<int32_t, String>, BXErrorCode> raised;
};

namespace {

constexpr uint32_t systemOf(BXErrorCode code) { return code >> 16 & 0xFF; }
/* The subsystems are numbered 0 to 18; the numbers 14 and 15 are not assigned. */
constexpr bool hasTexts(uint32_t system) { return system <= 18 && system != 14 && system != 15; }

constexpr struct {
  BXErrorCode code;
  const char* text;
} builtIn[] = {
    {0x40000000, "No error."},
#define ERROR(name, code, text) {code, text},
#include "all_errors.inc"
#undef ERROR
};

/* The severity, in the highest bits, does not affect the message. */
const char* textOf(BXErrorCode code) {
  if (!hasTexts(systemOf(code))) return "Bad error code";
  if (systemOf(code) == registeredSubsystem) return BXLookupRegisteredErrorString(code & 0xFFFF);
  for (const auto& entry : builtIn)
    if ((entry.code & 0xFFFFFF) == (code & 0xFFFFFF)) return entry.text;
  return nullptr;
}

}  // namespace

void errorTextsInit() { block().errorTexts = new ErrorTextState; }

void errorTextsTerm() {
  delete block().errorTexts;
  block().errorTexts = nullptr;
}

char* TOVKErrorToString(BXErrorCode code, char* buffer, int32_t size) {
  const char* text = textOf(code);
  if (size > 0) BXstrnzcpy(buffer, text ? text : "", static_cast<size_t>(size));
  return buffer;
}

const char* BXLookupRegisteredErrorString(uint32_t index) {
  const ErrorTextState* state = threadBlock ? threadBlock->errorTexts : nullptr;
  return state && index < state->registered.size() ? state->registered[index].c_str() : nullptr;
}

void BXRaiseWithText(int32_t severity, BXText text) {
  BXRaise(edge([&] {
    TextHolder holder(text);
    String bytes = BXTextGetEncoded(text, hostEncoding());
    BXErrorCode& known = block().errorTexts->raised[{severity, bytes}];
    if (!known) known = BXRegisterErrorString(severity, bytes.c_str());
    return known;
  }));
}

}  // namespace tovk

using namespace tovk;

char* BXGetErrorString(BXErrorCode code, char* buffer, int32_t size) {
  const ErrorTextState* state = threadBlock ? threadBlock->errorTexts : nullptr;
  const BXErrorStringProc procedure = state ? state->procedure : TOVKErrorToString;
  if (buffer && procedure) return procedure(code, buffer, size);
  if (buffer && size > 0) *buffer = 0;
  return nullptr;
}

void BXSetErrorStringProc(BXErrorStringProc procedure) {
  edge([&] { block().errorTexts->procedure = procedure; });
}

BXErrorCode BXRegisterErrorString(int32_t severity, const char* text) {
  return edge([&] {
    auto& registered = block().errorTexts->registered;
    /* The code has 16 bits for the index. */
    require(registered.size() <= 0xFFFF, err::tooComplex);
    registered.emplace_back(viewOf(text));
    return static_cast<uint32_t>(severity) << 28 | registeredSubsystem << 16 |
           static_cast<uint32_t>(registered.size() - 1);
  });
}
