/*
 * Holds the start functions of up to eight services until `pcx_fw_service` runs them in the order
 * they were added; later additions start at once.
 */
#include <algorithm>
#include <array>

#include "core/kernel/mutexes.h"
#include "core/mproc/pcx/csi.h"
#include "core/services/msg/msg.h"

namespace {

struct {
    std::array<void (*)(), 8> starts;
    std::uint32_t count;
    bool started;
} g;

}  // namespace

void pcx_fw_add_service(void (*start)()) {
    if (g.started) return start();
    if (g.count == g.starts.size()) return MSG_ERROR("too many services");
    g.starts[g.count++] = start;
}

int pcx_fw_service() {
    // Set before the loop, so that a service added by a start function starts directly and the
    // array does not change meanwhile.
    g.started = true;
    std::for_each_n(g.starts.begin(), g.count, [](void (*start)()) { start(); });
    return 0;
}
