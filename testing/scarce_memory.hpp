#pragma once
// Has one allocation of the whole process fail, also within libraries. For one source file of a program, or of a
// library that is preloaded into one.

#include <dlfcn.h>

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstdlib>

inline std::atomic<int64_t> until_failure = INT64_MAX;

inline bool fails() {
  if (--until_failure != 0) return false;
  errno = ENOMEM;
  return true;
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they start with a `malloc` of their own
// What libraries take fails as well.
#pragma GCC visibility push(default)
extern "C" {
void* malloc(size_t size) noexcept {
  static auto allocate = reinterpret_cast<decltype(&malloc)>(dlsym(RTLD_NEXT, "malloc"));
  return fails() ? nullptr : allocate(size);
}
void* calloc(size_t count, size_t size) noexcept {
  static auto allocate = reinterpret_cast<decltype(&calloc)>(dlsym(RTLD_NEXT, "calloc"));
  return fails() ? nullptr : allocate(count, size);
}
void* realloc(void* memory, size_t size) noexcept {
  static auto allocate = reinterpret_cast<decltype(&realloc)>(dlsym(RTLD_NEXT, "realloc"));
  return fails() ? nullptr : allocate(memory, size);
}
}
#pragma GCC visibility pop
#endif
