/*
 * Holds address space for a thread that is about to start. On the new thread, `claim` gives it
 * back and at once has the allocator and the loaded libraries' thread-locals take their share.
 */
#include "async/thread.hpp"

#include <link.h>
#include <sys/mman.h>

#include <cstdlib>

extern "C" void* __tls_get_addr(size_t module_and_offset[2]);

namespace engine {

constexpr size_t ample = 8 << 20;

FirstMemory::FirstMemory()
    : room_(mmap(nullptr, ample, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0),
            [](void* room) { munmap(room, ample); }) {
  if (room_.get() != MAP_FAILED) return;
  // MAP_FAILED isn't null, so the deleter would try to unmap it.
  room_.release();
  throw std::system_error(errno, std::generic_category());
}

static int claim_thread_locals(dl_phdr_info* library, size_t, void*) {
  size_t first[] = {library->dlpi_tls_modid, 0};
  // Module number 0 means a library without thread-locals.
  if (first[0] != 0) __tls_get_addr(first);
  return 0;
}

void FirstMemory::claim() {
  room_.reset();
  void* volatile first = std::malloc(1);  // or the compiler would leave it out
  std::free(first);
  dl_iterate_phdr(claim_thread_locals, nullptr);
}

}  // namespace engine
