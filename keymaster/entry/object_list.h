// Objects that are registered under a uid. The list holds one reference to each.
#pragma once

#include <cstdint>

#include "platform/secure/objects/objects.h"

namespace km {

inline constexpr int kNoSuchObject = 10;

void reset_object_list();
void release_object_list();

// 0; 10 for the null object, 12 for a uid that is taken, 13 when there is no memory.
[[nodiscard]] int register_object(std::uint32_t uid, trix_object object);
// Gives a reference, or the null object and `kNoSuchObject`.
[[nodiscard]] int find_object(std::uint32_t uid, trix_object* object);

}  // namespace km
