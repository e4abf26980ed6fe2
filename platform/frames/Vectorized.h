#pragma once

// Put before a function whose plain loops are worth compiling for wider registers, too; the machine picks at start.
// The function must not throw, and what it calls must be inline.
#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) &&               \
    !defined(__SANITIZE_THREAD__)
#define VELA_VECTORIZED __attribute__((target_clones("avx2", "default")))
#else
#define VELA_VECTORIZED
#endif
