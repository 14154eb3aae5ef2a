/*
 * Controls jemalloc's heap profiling through `mallctl`. The symbol is weak, so it is null under
 * another allocator, and has to be tested before a call.
 */
#include "src/malloc.hpp"

#include <cerrno>
#include <cstring>
#include <string>

#include "error.hpp"
#include "exports.h"
#include "src/sys/guard.hpp"

/// The program that loads the module may have another allocator.
extern "C" [[gnu::weak]] int mallctl(const char* name, void* oldp, size_t* oldlenp, void* newp, size_t newlen);

namespace {

template <class Value>
void control(const char* key, Value value, const char* failure) {
  // Without jemalloc this becomes ENOENT, so that both kinds of failure end in the same fault.
  int error = mallctl ? mallctl(key, nullptr, nullptr, &value, sizeof value) : ENOENT;
  if (error) engine::fault(std::string(failure) + ": " + strerror(error));
}

}  // namespace

bool heap_has_profile() {
  bool has_profile = false;
  size_t size = sizeof has_profile;
  return mallctl && mallctl("opt.prof", &has_profile, &size, nullptr, 0) == 0 && has_profile;
}

void set_prof_active(bool active) {
  engine::guarded([&] {
    // Without jemalloc, switching off has nothing to do and succeeds, while switching on fails.
    if (active || mallctl) control("prof.active", active, "failed to set prof");
  });
}

void dump_profile() {
  engine::guarded([] { control("prof.dump", "profile.out", "failed to dump jemalloc profile"); });
}
