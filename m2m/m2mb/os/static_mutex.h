// The kernel layer's mutex that makes itself, under this layer's name.
#pragma once

#include "core/kernel/static_mutex.h"

namespace m2mb {

using ::StaticMutex;

}  // namespace m2mb
