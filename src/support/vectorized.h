/* Marks a small function whose loops are worth compiling a second time for wider vector units; the loader
 * picks the version that the processor can run. Such a function must not raise. */
#pragma once

#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__) && !defined(TOVK_SANITIZED)
#define TOVK_VECTORIZED __attribute__((target_clones("avx2", "default")))
#else
#define TOVK_VECTORIZED
#endif
