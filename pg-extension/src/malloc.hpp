#pragma once
// The allocator's heap profile. What switches and writes it is exported (exports.h).

/// Whether there is one: the program has to start with jemalloc, and with its option `prof`.
bool heap_has_profile();
