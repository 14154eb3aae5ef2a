#pragma once

/// Before a hot function: compiles it a second time for processors that have the feature, "avx2" for one. The right one
/// is picked while the program is loaded, which is too early for the thread sanitizer.
/// g++ 12 believes that a direct call of such a function can't throw: an exception from it terminates the process.
#ifdef __SANITIZE_THREAD__
#define ALSO_FOR(feature)
#else
#define ALSO_FOR(feature) [[gnu::target_clones(feature, "default")]]
#endif
