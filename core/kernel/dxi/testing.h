// For tests of a block without a loaded module.
#pragma once

#include <tuple>

#include "core/kernel/dxi/dxi.h"

namespace testing_dxi {

// Packs the arguments as a module's library does.
template <typename... Arguments>
std::int32_t request(kron_dxi_handler handler, std::uint32_t id, Arguments... arguments) {
    return std::apply([=](auto... words) { return handler(id, words...); },
                      dxi::to_words(arguments...));
}

}  // namespace testing_dxi
