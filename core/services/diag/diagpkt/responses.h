// The response that a completion callback waits for.
#pragma once

#include <utility>

#include "core/services/diag/diagpkt/dispatch.h"

namespace diagpkt {

struct Completion {
    diagpkt_completion call = nullptr;
    std::uint32_t parameter = 0;
};
// Of the request that is served now, until its response is allocated.
extern Completion next_completion;

}  // namespace diagpkt
