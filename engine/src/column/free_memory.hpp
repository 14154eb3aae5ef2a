#pragma once
// Memory of buffers that are gone, for the next ones on any thread.
//
// Rows travel: one thread makes them, and another one drops them. The system's allocator keeps what is freed for the
// thread that had taken it, so a process would come to hold several times what its queries need at once.

#include <cstddef>

namespace engine::free_memory {

/// The size that a block of at least `size` bytes needs to have.
size_t block_size(size_t size);
/// A block of just this size. Null if none is free.
void* take(size_t size);
/// Takes any memory from the system's allocator. What isn't worth keeping goes back at once.
void give(void* memory, size_t size) noexcept;

/// Gives the system what nobody has needed since the last call.
void trim();
/// Gives it all. False if nothing was free.
bool release();

}  // namespace engine::free_memory
