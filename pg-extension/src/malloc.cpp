// The allocator's heap profile.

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
  int error = mallctl ? mallctl(key, nullptr, nullptr, &value, sizeof value) : ENOENT;
  if (error) engine::fault(std::string(failure) + ": " + strerror(error));
}

}  // namespace

void set_prof_active(bool active) {
  engine::guarded([&] {
    if (active || mallctl) control("prof.active", active, "failed to set prof");
  });
}

void dump_profile() {
  engine::guarded([] { control("prof.dump", "profile.out", "failed to dump jemalloc profile"); });
}
