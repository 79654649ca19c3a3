#pragma once

/// Stands before a loop over two runs that are the same or do not overlap: the compiler makes vectors of it.
#ifdef __clang__
#define IN_PLACE_LOOP _Pragma("clang loop vectorize(assume_safety)")
#else
#define IN_PLACE_LOOP _Pragma("GCC ivdep")
#endif
