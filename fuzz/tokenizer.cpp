/* Every token ends, and those that are read again from where they began are the same. */
#include "objects/syntax/tokenizer.h"

#include "decode.h"

using namespace tovk;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  IOStm stream = BXMemReadStmNew(data, size);
  ignoreErrors([&] {
    KelToken token, again;
    for (bool skipComments = true;; skipComments = !skipComments) {
      uint64_t start = stream->Tell(), passed = KelReadToken(*stream, skipComments, token);
      if (token.type == KelTokenNone) return;
      uint64_t end = stream->Tell();
      if (end <= start + passed) std::abort();
      stream->SeekTo(start + passed);
      if (KelReadToken(*stream, skipComments, again) != 0 || stream->Tell() != end) std::abort();
      if (again.type != token.type || again.text != token.text) std::abort();
    }
  });
  return 0;
}
