#pragma once
// Whether the limits of the process leave room. These take what is asked for and give it back. If they can't have it,
// they throw a `std::system_error` with the system's reason.

#include <cstddef>

namespace engine {

void check_room_for_descriptors(size_t count);
void check_room_for_threads(size_t count);

}  // namespace engine
